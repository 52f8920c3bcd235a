/*
 * Builds the context menu of the editor and shares it with the components inside. Opening it
 * gathers the entries that suit the selection and the place, stores them in shared state, and then
 * sends a synthetic contextmenu event to the trigger inside the container, which must be mounted
 * by then. Pointer and keyboard take the same path, as the key handler just works out a point and
 * calls one of the two open methods. The root component has to provide the menu before others ask
 * for it.
 */
import type { TextKey } from '@/ui/base'
import { inject, type InjectionKey, nextTick, provide, type Ref, ref, type ShallowRef, shallowRef } from 'vue'
import { type Command, type CommandItem, runMenuItem } from '@/ui/commands'
import type { MenuItem } from '@/ui/menu'
import { isSelectable } from '../deck-selection'
import type { PresentationEditor } from '../editor-context'
import type { EditorFiles } from '../editor-files'
import { hostMenuItems, type HostMenuSource } from './host-menu'
import { commandsOf, DECK_COMMANDS } from './index'

export interface ContextMenu {
  readonly items: Readonly<ShallowRef<readonly CommandItem[]>>
  readonly isOpen: Ref<boolean>
  openOnSlide(place: { readonly clientX: number; readonly clientY: number }): Promise<void>
  openOnRail(place: { readonly clientX: number; readonly clientY: number }): Promise<void>
  /** At what is selected, on the slide or among the small pictures. */
  openByKey(): void
  /** Where `DeckMenu` stands. */
  readonly container: ShallowRef<HTMLElement | null>
  choose(item: MenuItem): void
}

const menuKey: InjectionKey<ContextMenu> = Symbol('DeckMenu')

/** Fails with the name of the component that stands outside of the editor. */
export function useDeckMenu(component: string): ContextMenu {
  // The explicit default stops Vue from warning about a missing injection, as the error below says
  // more.
  const menu = inject(menuKey, undefined)
  if (!menu) throw new Error(`${component} must be rendered inside PptxEditor`)
  return menu
}

export const isInRail = (target: Element) => target.closest('.qrn-kit-pptx-slide-list') !== null

/** To be called by the editor's root component. */
export function provideDeckMenu(
  editor: PresentationEditor,
  files: Pick<EditorFiles, 'deliverSlides' | 'deliverPicture'>,
  hostItems: () => HostMenuSource,
): ContextMenu {
  const { deck, selection, arrange, slides } = editor
  const { menu: itemsOf, whyNot } = commandsOf(editor)
  const items = shallowRef<readonly CommandItem[]>([])
  const container = shallowRef<HTMLElement | null>(null)
  const isOpen = ref(false)

  // The items are set first and the event waits a tick, so that the trigger meets a menu rendered
  // with the new entries. Without a container the event is left out, though the state still says
  // open.
  async function open(found: readonly CommandItem[], { clientX, clientY }: { clientX: number; clientY: number }) {
    items.value = found
    isOpen.value = true
    await nextTick()
    container.value
      ?.querySelector('.qrn-kit-ui-context-menu__trigger')
      ?.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true, clientX, clientY }))
  }

  // Copies the command with another text for this menu, and leaves the shared one as it is.
  const renamed = (id: keyof typeof DECK_COMMANDS, text: TextKey): Command<PresentationEditor> => ({
    ...DECK_COMMANDS[id],
    text,
  })
  // The ids are fixed when the menu is built, but the slide is read when the entry is chosen.
  // Without ids no elements are named, and the request is for the slide as such.
  const savePicture = (elementIds?: readonly string[]): Command<PresentationEditor> => ({
    id: 'file.savePicture',
    text: 'pptx.command.savePicture',
    icon: 'image',
    run: () => files.deliverPicture(selection.slide.value!.id, elementIds ? { elementIds } : {}),
  })
  const saveSlides: Command<PresentationEditor> = {
    id: 'file.saveSlides',
    text: 'pptx.command.saveSlides',
    icon: 'save-as',
    run: () => files.deliverSlides(selection.slideIds.value),
  }

  // Empty unless table cells are selected in a deck that can be edited.
  const tableSections = () =>
    selection.cells.value && deck.isEditable.value
      ? ([
          ['insert.rowAbove', 'insert.rowBelow', 'insert.columnLeft', 'insert.columnRight'],
          ['edit.deleteRows', 'edit.deleteColumns'],
          ['format.mergeCells', 'format.splitCells'],
        ] as const)
      : []

  // Entries that don't suit the selection are false in these lists. The kind of element is judged
  // by the first one selected.
  function elementSections() {
    if (!deck.isEditable.value) return []
    const [only] = selection.elements.value
    // No reason against a command means that it can run. One of the two is enough to show the
    // grouping entry.
    const canGroup = whyNot('arrange.group') === undefined || whyNot('arrange.ungroup') === undefined
    return [
      [
        only?.type === 'chart' && renamed('edit.chartData', 'pptx.chart.edit'),
        only?.type === 'diagram' && 'edit.smartArtText',
      ],
      [
        canGroup && 'arrange.grouping',
        arrange.canChange.value && 'arrange.order',
        renamed('edit.altText', 'pptx.altText.edit'),
        renamed('edit.link', 'pptx.link.edit'),
        renamed('view.inspector', 'pptx.command.format'),
      ],
      ['edit.duplicate', 'edit.delete'],
    ] as const
  }

  const slideSections = () =>
    deck.isEditable.value
      ? ([
          ['slides.new', 'slides.duplicate', 'slides.moveUp', 'slides.moveDown', 'slides.delete'],
          [slides.layouts.value.length > 0 && 'slides.layout', 'slides.reset', 'slides.toggleHidden', 'slides.format'],
          ['slides.addSection'],
        ] as const)
      : []

  const menu: ContextMenu = {
    items,
    isOpen,
    container,
    // Focus decides the place: on a small picture in the rail the menu opens near its upper right
    // corner, otherwise in the middle of the selection frame. Without a frame it is the middle of
    // the sheet, and without a sheet the point 0, 0.
    openByKey() {
      const thumbnail = document.activeElement?.closest('[data-slide-id]')
      if (thumbnail && isInRail(thumbnail)) {
        const { right, top } = thumbnail.getBoundingClientRect()
        return void menu.openOnRail({ clientX: right - 8, clientY: top + 28 })
      }
      const { value: sheet } = editor.view.sheet
      const target = sheet?.closest('.qrn-kit-pptx-stage')?.querySelector('.qrn-kit-ui-selection-overlay') ?? sheet
      const { left = 0, top = 0, width = 0, height = 0 } = target?.getBoundingClientRect() ?? {}
      void menu.openOnSlide({ clientX: left + width / 2, clientY: top + height / 2 })
    },
    // The selection is read before the wait for the host's items, so a change in the meantime
    // doesn't mix two selections in the element entries. Host items come last.
    async openOnSlide(place) {
      const hasElements = selection.elementIds.value.length > 0
      const { value: slide } = selection.slide
      const [element] = selection.elements.value
      // A function, so that whether the deck can be edited is read when the context is asked for,
      // while slide and element stay those of the opening.
      const context = () => ({
        slideId: slide?.id ?? '',
        ...(element && { element }),
        selection: selection.record.value,
        readonly: !deck.isEditable.value,
        isCoauthoring: deck.session.value?.coauthoring !== undefined,
      })
      const added = await hostMenuItems(hostItems(), context)
      const isFree = deck.isEditable.value
      // Copying and saving a picture remain in a deck that is only read. With elements selected
      // the picture is of them, otherwise of the slide.
      const own = itemsOf([
        [isFree && 'edit.cut', 'edit.copy', isFree && 'edit.paste'],
        ...tableSections(),
        ...(hasElements ? elementSections() : slideSections()),
        [slide?.elements.some(isSelectable) && 'arrange.all'],
        [slide && savePicture(hasElements ? selection.elementIds.value : undefined)],
      ])
      return open([...own, ...added], place)
    },
    // Needs no host items and so opens without waiting for them.
    openOnRail(place) {
      const isFree = deck.isEditable.value
      const own = itemsOf([
        [isFree && 'slides.cut', 'slides.copy', isFree && 'slides.paste', isFree && 'slides.pasteWithLook'],
        ...slideSections(),
        [savePicture(), !deck.giantFile.value && saveSlides],
      ])
      return open(own, place)
    },
    choose: (item) => void runMenuItem(item),
  }
  provide(menuKey, menu)
  return menu
}
