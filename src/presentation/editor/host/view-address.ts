/*
 * Carries the state of the editor's view between the page's address and the editor. Some
 * parameters become properties, unless the host gives them itself; the others are applied once
 * during set-up, except the slide, which has to wait for the document. After that a watcher writes
 * the state back into the address while syncUrl is on.
 */
import { watch } from 'vue'
import type { PresentationEditor } from '../editor-context'
import { REPORTS } from '../dock/dock-panels'
import type { PptxEditorProps } from '../editor-props'
import { NOTES_HEIGHT, PANEL_WIDTH, RAIL_WIDTH } from '../layout-sizes'
import { ZOOM_RANGE } from '../stage/stage-view'

interface Range {
  readonly min: number
  readonly max: number
  readonly usual: number
}

/** A whole number within its range; anything else counts as not given. */
export function numberIn(text: string | null, { min, max, usual }: Range): number {
  // Zero counts as not given, like text without a number. With a range of 132 to 320 and 168 as
  // usual, '90' gives 132, '999' gives 320 and '0' gives 168.
  const value = Number.parseInt(text ?? '', 10)
  return value ? Math.min(max, Math.max(min, value)) : usual
}

type Addressed = Pick<
  PptxEditorProps,
  | 'autoHideEmptyComments'
  | 'chrome'
  | 'defaultRibbonTab'
  | 'editor'
  | 'menus'
  | 'readonly'
  | 'ribbon'
  | 'slidePanel'
  | 'sync'
  | 'wrapper'
>

/** What the page's address asks for, where the host says nothing about it. */
export function addressedProperties(given: Readonly<Record<string, unknown>>): Addressed {
  const start = new URLSearchParams(location.search)
  const tab = start.get('ribbon')
  // Each switch answers to one value only. Anything else, such as hideMenus=0, leaves the property
  // out instead of setting its opposite, so the default stays in force.
  const asked: Addressed = {
    ...(start.get('hideMenus') === '1' && { menus: false }),
    ...(start.get('hideRibbon') === '1' && { ribbon: false }),
    ...(start.get('readonly') === '1' && { readonly: true }),
    ...(start.get('editor') === '0' && { editor: false }),
    ...(start.get('chrome') === '0' && { chrome: false }),
    ...(start.get('slidePanel') === '0' && { slidePanel: false }),
    ...(start.get('wrapper') === '0' && { wrapper: false }),
    ...(start.get('sync') === '1' && { sync: true }),
    ...(start.get('autoHideEmptyComments') === '1' && { autoHideEmptyComments: true }),
    ...(tab && { defaultRibbonTab: tab }),
  }
  // Vue templates may write defaultRibbonTab as default-ribbon-tab, and either spelling counts as
  // given by the host. The presence of the name decides, even when its value is undefined.
  const kebab = (name: string) => name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)
  return Object.fromEntries(Object.entries(asked).filter(([name]) => !(name in given) && !(kebab(name) in given)))
}

type Ports = Pick<PresentationEditor, 'deck' | 'regions' | 'selection' | 'view'>

/** Makes the view what the page's address says, and keeps the address in step if the host wants that. */
export function useViewAddress(
  { deck, regions, selection, view }: Ports,
  props: Readonly<Pick<PptxEditorProps, 'syncUrl'> & Addressed>,
  ribbonTab: () => string,
) {
  const start = new URLSearchParams(location.search)
  regions.railWidth.value = numberIn(start.get('railWidth'), RAIL_WIDTH)
  regions.dockWidth.value = numberIn(start.get('inspectorWidth'), PANEL_WIDTH)
  regions.notesHeight.value = numberIn(start.get('notesHeight'), NOTES_HEIGHT)
  if (start.has('notes')) regions.notes.value = start.get('notes') === '1'
  if (start.get('view') === 'sorter') regions.isSorting.value = true
  if (start.has('zoom')) view.setZoom(numberIn(start.get('zoom'), { ...ZOOM_RANGE, usual: 100 }))
  // The first panel set to 1 wins, reports before comments, and it also goes before the inspector
  // parameter.
  const panel = [...REPORTS, 'comments' as const].find((id) => start.get(id) === '1')
  if (panel) regions.dock.value = panel
  else if (start.has('inspector') && start.get('inspector') !== '0') regions.dock.value = 'format'

  // Slides count from 1 in the address, so slide=3 means index 2. A missing or unreadable number
  // becomes NaN, which finds no slide and leaves the selection as it is.
  const first = Number.parseInt(start.get('slide') ?? '', 10)
  // Only the first document follows the address; one opened later keeps its own selection. The
  // watcher isn't immediate, so stop is assigned before the callback can call it.
  const stop = watch(deck.document, (document) => {
    if (!document) return
    stop()
    const slide = document.slides[first - 1]
    if (slide) selection.selectSlide(slide.id)
  })

  // A false or undefined field is removed from the address, while the text '0' is truthy and gets
  // written. That is why notes=0 stays visible but a usual width disappears.
  const fields = (): Readonly<Record<string, string | number | false | undefined>> => {
    const { value: dock } = regions.dock
    const { value: zoom } = view.zoom
    const isEditor = props.editor !== false
    // A rail 200 wide yields 200, and one of the usual 168 yields false. Outside the editor the
    // sizes are left out altogether.
    const unless = (value: number, usual: number) => isEditor && value !== usual && value
    return {
      slide: selection.slideIndex.value >= 0 && selection.slideIndex.value + 1,
      ...Object.fromEntries([...REPORTS, 'comments'].map((id) => [id, dock === id && '1'])),
      notes: regions.notes.value ? '1' : '0',
      hideMenus: props.menus === false && '1',
      hideRibbon: props.ribbon === false && '1',
      readonly: props.readonly === true && '1',
      editor: !props.readonly && (isEditor ? '1' : '0'),
      ribbon: isEditor && ribbonTab() !== 'home' && ribbonTab(),
      view: isEditor && regions.isSorting.value && 'sorter',
      zoom: !view.isFitted.value && unless(zoom, 100),
      inspector: isEditor && (dock ? '1' : '0'),
      railWidth: unless(regions.railWidth.value, RAIL_WIDTH.usual),
      inspectorWidth: unless(regions.dockWidth.value, PANEL_WIDTH.usual),
      notesHeight: unless(regions.notesHeight.value, NOTES_HEIGHT.usual),
    }
  }
  // The getter reads the fields itself, so a change to any of them runs the callback. Until there
  // is a document it yields undefined, which keeps the slide parameter from being overwritten
  // before it has been used.
  watch(
    () => (props.syncUrl && deck.document.value ? fields() : undefined),
    (wanted) => {
      if (!wanted) return
      const address = new URL(location.href)
      // Parameters that aren't among the fields stay as they are.
      for (const [name, value] of Object.entries(wanted)) {
        if (value) address.searchParams.set(name, String(value))
        else address.searchParams.delete(name)
      }
      // Replaces the current history entry, so changing slides adds no steps to the back button,
      // and passes on the state that other code may keep there.
      if (address.href !== location.href) history.replaceState(history.state, '', address)
    },
  )
}
