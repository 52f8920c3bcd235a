import { computed, type ComputedRef, type ShallowRef, shallowRef } from 'vue'
import type { TextIn } from '@/ui/base'
import { openPanel } from '@/ui/shell'
import {
  type EditorAction,
  followingLayout,
  movesOfSlides,
  type PptxFill,
  type PptxLayout,
  type PptxSection,
} from '../../model'
import type { DeckBinding } from '../deck-binding'
import type { DeckSelection } from '../deck-selection'
import type { PresentationEditor } from '../editor-context'
import { deckCommands, hasSlide, isWritable } from './conditions'
import { withFittedPlaces } from './fitted-places'

/** What is done with whole slides. All commands work on the slides that are selected in the list. */
export interface SlideCommands {
  readonly layouts: ComputedRef<readonly PptxLayout[]>
  readonly layout: ComputedRef<PptxLayout | undefined>
  readonly sections: ComputedRef<readonly PptxSection[]>
  /** After the current slide, with the layout that usually follows unless one is given; on phones it is empty. */
  add(layoutId?: string): void
  duplicate(): void
  remove(): void
  /**
   * The selected slides stand at this place of the deck afterwards, counted without them, and in the section of the slide
   * that is named: between two sections both are beside them.
   */
  moveTo(index: number, besideId: string): void
  /** One place up or down. */
  step(by: 1 | -1): void
  canStep(by: 1 | -1): boolean
  /** A presentation keeps at least one slide here. */
  readonly canRemove: ComputedRef<boolean>
  setLayout(layoutId: string): void
  /** Texts of these slides, or of all, fit their places again after the actions, where the deck wants that. */
  runAndFit(actions: readonly EditorAction[], slideIds?: readonly string[]): void
  /** Puts placeholders back to where the layout has them. */
  reset(): void
  /** Shows leave out all selected slides. */
  readonly areHidden: ComputedRef<boolean>
  /** All of them at once: they are hidden unless they all are. */
  toggleHidden(): void
  /** All slides of the presentation get the background of the current one. */
  spreadBackground(): void
  /** Begins with the first selected slide. */
  addSection(name: string): void
  /** The section that was just added, until the list asks for its name. */
  readonly sectionToName: ShallowRef<PptxSection | undefined>
  renameSection(id: string, name: string): void
  removeSection(id: string, withSlides?: boolean): void
  /** Not with all slides of the presentation. */
  canRemoveWithSlides(section: PptxSection): boolean
  moveSection(id: string, by: 1 | -1): void
}

/** A second tap within these milliseconds belongs to the first. */
const TAP_LENGTH = 450

export function useSlideCommands(
  deck: DeckBinding,
  selection: DeckSelection,
  isPhone: () => boolean = () => false,
): SlideCommands {
  let lastAdded = -Infinity
  const slides = () => deck.document.value?.slides ?? []
  const layouts = computed(() => deck.document.value?.layouts ?? [])
  const sections = computed(() => deck.document.value?.sections ?? [])
  const chosen = () => selection.slideIds.value
  const sectionToName = shallowRef<PptxSection>()

  /** Selects what the actions brought. */
  function runAndShow(actions: readonly EditorAction[]) {
    const before = new Set(slides().map(({ id }) => id))
    if (!deck.run(actions)) return
    selection.selectSlides(
      slides()
        .filter(({ id }) => !before.has(id))
        .map(({ id }) => id),
    )
  }

  function runAndFit(actions: readonly EditorAction[], slideIds: readonly string[] = slides().map(({ id }) => id)) {
    const { value: session } = deck.session
    if (session) deck.run(withFittedPlaces(actions, new Set(slideIds), session))
  }

  function moveTo(index: number, besideId: string) {
    const ids = chosen()
    const moving = new Set(ids)
    const rest = slides().filter(({ id }) => !moving.has(id))
    const order = slides().map(({ id }) => id)
    const above = rest.slice(0, index).map(({ id }) => id)
    const wanted = [...above, ...ids, ...rest.slice(index).map(({ id }) => id)]
    const isInOrder = wanted.every((id, at) => id === order[at])
    const { id: sectionId, slideIds } = sections.value.find((one) => one.slideIds.includes(besideId)) ?? {}
    if (sectionId !== undefined && slideIds) {
      if (isInOrder && ids.every((id) => slideIds.includes(id))) return
      const own = above.filter((id) => slideIds.includes(id))
      // Slides that move by themselves join the one above.
      if (isInOrder || own.at(-1) !== above.at(-1))
        return void deck.run([{ type: 'moveSectionSlides', sectionId, slideIds: ids, index: own.length }])
    }
    if (isInOrder) return
    const below = rest[index]
    deck.run(movesOfSlides({ slides: slides() }, ids, below && slides().indexOf(below)))
  }

  /** Something that isn't selected stands above or below. */
  function canStep(by: 1 | -1): boolean {
    const ids = chosen()
    const moving = new Set(ids)
    const order = slides().map(({ id }) => id)
    const rest = by < 0 ? order.slice(0, order.indexOf(ids[0]!)) : order.slice(order.indexOf(ids.at(-1)!) + 1)
    return deck.isEditable.value && ids.length > 0 && rest.some((id) => !moving.has(id))
  }

  const canRemove = computed(() => deck.isEditable.value && chosen().length > 0 && chosen().length < slides().length)
  const areHidden = computed(() => {
    const ids = new Set(chosen())
    return ids.size > 0 && slides().every(({ id, hidden }) => hidden === true || !ids.has(id))
  })
  const canRemoveWithSlides = ({ slideIds }: PptxSection) => slideIds.length < slides().length
  return {
    canStep,
    canRemove,
    canRemoveWithSlides,
    layouts,
    layout: computed(() => layouts.value.find(({ id }) => id === selection.slide.value?.layoutId)),
    sections,
    add(layoutId) {
      // Phones add empty slides, where the deck has a layout for these.
      const empty = isPhone() ? layouts.value.find(({ type }) => type === 'blank') : undefined
      const id = layoutId ?? (empty ?? followingLayout(layouts.value, selection.slide.value))?.id
      if (isPhone() && performance.now() - lastAdded < TAP_LENGTH) return
      lastAdded = performance.now()
      runAndShow([
        { type: 'createSlide', index: selection.slideIndex.value + 1, ...(id !== undefined && { layoutId: id }) },
      ])
    },
    duplicate() {
      const { value: index } = selection.afterSlides
      const names = new Map(slides().map(({ id, name }) => [id, name]))
      const originals = chosen()
      runAndShow(
        originals.map((slideId, at) => {
          const name = names.get(slideId)
          // A single copy stands behind its slide, also where others move that at the same time.
          const place = originals.length > 1 && { index: index + at }
          return { type: 'duplicateSlide', slideId, ...place, ...(name && { name: `${name} Copy` }) }
        }),
      )
    },
    remove: () => canRemove.value && void deck.run(chosen().map((slideId) => ({ type: 'deleteSlide', slideId }))),
    moveTo,
    step(by) {
      const ids = chosen()
      const moving = new Set(ids)
      const order = slides()
      const first = order.findIndex(({ id }) => id === ids[0])
      const before = order.slice(0, first).filter(({ id }) => !moving.has(id)).length
      const passed = order.filter(({ id }) => !moving.has(id))[by < 0 ? before - 1 : before]
      moveTo(Math.max(0, before + by), (passed ?? order[first]!).id)
    },
    runAndFit,
    setLayout(layoutId) {
      const ids = chosen()
      runAndFit(
        ids.map((slideId) => ({ type: 'applySlideLayout', slideId, layout: layoutId })),
        ids,
      )
    },
    reset() {
      const ids = new Set(chosen())
      const actions = slides().flatMap(({ id, layoutId }): EditorAction[] =>
        ids.has(id) && layoutId ? [{ type: 'applyDeckLayout', slideId: id, layoutId, reconcile: true }] : [],
      )
      runAndFit(actions, chosen())
    },
    areHidden,
    toggleHidden() {
      const hidden = !areHidden.value
      deck.run(chosen().map((slideId) => ({ type: 'updateSlideVisibility', slideId, hidden })))
    },
    spreadBackground() {
      const { backgroundFill, background: color } = selection.slide.value ?? {}
      const plain: PptxFill | null = color && color !== 'none' ? { type: 'solid', color } : null
      const fill = backgroundFill ?? plain
      deck.run(
        slides().map(({ id: slideId }) => ({ type: 'updateSlideBackgroundFill', slideId, fill, keepLegible: true })),
      )
    },
    addSection(name) {
      const order = slides().map(({ id }) => id)
      const first = order.indexOf(chosen()[0]!)
      const starts = sections.value.map(({ slideIds }) => order.findIndex((id) => slideIds.includes(id)))
      // The section takes everything up to the next one.
      const end = Math.min(order.length, ...starts.filter((start) => start > first))
      const index = starts.findLastIndex((start) => start >= 0 && start < first) + 1
      const slideIds = order.slice(first, end)
      if (!deck.run([{ type: 'createSection', name, slideIds, index }])) return
      sectionToName.value = sections.value.find((section) => section.slideIds[0] === slideIds[0])
    },
    sectionToName,
    renameSection(sectionId, name) {
      // It may be gone by the time that its name is given.
      if (sections.value.some(({ id }) => id === sectionId)) deck.run([{ type: 'renameSection', sectionId, name }])
    },
    removeSection(sectionId, deleteSlides = false) {
      const section = sections.value.find(({ id }) => id === sectionId)
      if (!section || (deleteSlides && !canRemoveWithSlides(section))) return
      deck.run([{ type: 'deleteSection', sectionId, deleteSlides }])
    },
    moveSection(sectionId, by) {
      const index = sections.value.findIndex(({ id }) => id === sectionId) + by
      if (index >= 0 && index < sections.value.length) deck.run([{ type: 'moveSection', sectionId, index }])
    },
  }
}

type Several = 'copy' | 'cut' | 'delete' | 'duplicate' | 'hide' | 'reset' | 'show'
/** Menus and buttons say whether it is done with several slides. */
const numbered =
  (key: Several | ((editor: PresentationEditor) => Several)) =>
  (editor: PresentationEditor): string => {
    const one = typeof key === 'string' ? key : key(editor)
    const text: TextIn<'pptx.slide'> = editor.selection.slideIds.value.length > 1 ? `${one}Several` : one
    return editor.i18n.value.t(`pptx.slide.${text}`)
  }
const leavesOne = ({ slides }: PresentationEditor) => slides.canRemove.value || 'pptx.cannot.lastSlide'
const canStep = (by: 1 | -1) => (editor: PresentationEditor) =>
  editor.slides.canStep(by) || (by < 0 ? 'pptx.cannot.firstAlready' : 'pptx.cannot.lastAlready')

/** What people do with the slides that are selected in the list. */
export const wholeSlideCommands = {
  ...deckCommands(
    {
      'slides.new': {
        text: 'pptx.slide.new',
        icon: 'new-slide',
        keys: ['Ctrl+M'],
        can: [isWritable],
        run: ({ slides }) => slides.add(),
      },
      'slides.duplicate': {
        text: numbered('duplicate'),
        fullText: 'pptx.slide.duplicate',
        icon: 'duplicate',
        run: ({ slides }) => slides.duplicate(),
      },
      'slides.delete': {
        text: numbered('delete'),
        fullText: 'pptx.slide.delete',
        icon: 'trash',
        isDanger: true,
        can: [isWritable, hasSlide, leavesOne],
        run: ({ slides }) => slides.remove(),
      },
      'slides.reset': {
        text: numbered('reset'),
        fullText: 'pptx.slide.reset',
        icon: 'reset-slide',
        run: ({ slides }) => slides.reset(),
      },
    },
    { can: [isWritable, hasSlide] },
  ),
  ...deckCommands(
    {
      'slides.selectAll': {
        text: 'pptx.command.selectAll',
        icon: 'pane-selection',
        can: [hasSlide],
        run: ({ deck, selection }) => selection.selectSlides(deck.document.value!.slides.map(({ id }) => id)),
      },
      'slides.cut': {
        text: numbered('cut'),
        icon: 'cut',
        can: [isWritable, hasSlide, leavesOne],
        run: ({ clipboard }) => clipboard.run('cut', 'slides'),
      },
      'slides.copy': {
        text: numbered('copy'),
        icon: 'copy',
        can: [hasSlide],
        run: ({ clipboard }) => clipboard.run('copy', 'slides'),
      },
      'slides.paste': {
        text: 'pptx.slide.pasteSeveral',
        icon: 'paste',
        can: [isWritable],
        run: ({ clipboard }) => clipboard.run('paste', 'slides'),
      },
      'slides.pasteWithLook': {
        text: 'pptx.command.pasteWithLook',
        can: [isWritable],
        run: ({ clipboard }) => clipboard.run('paste', 'slides', 'source'),
      },
      'slides.moveUp': {
        text: 'pptx.slideMenu.up',
        icon: 'arrow-up',
        can: [isWritable, hasSlide, canStep(-1)],
        run: ({ slides }) => slides.step(-1),
      },
      'slides.moveDown': {
        text: 'pptx.slideMenu.down',
        icon: 'arrow-down',
        can: [isWritable, hasSlide, canStep(1)],
        run: ({ slides }) => slides.step(1),
      },
      'slides.toggleHidden': {
        text: numbered(({ slides }) => (slides.areHidden.value ? 'show' : 'hide')),
        icon: 'eye-off',
        run: ({ slides }) => slides.toggleHidden(),
      },
      'slides.layout': {
        text: 'pptx.slide.layout',
        children: ({ slides }) => [
          slides.layouts.value.map(({ id, name = id }) => ({
            id: `layout:${id}`,
            text: () => name,
            isOn: ({ selection }) => selection.slide.value?.layoutId === id,
            run: () => slides.setLayout(id),
          })),
        ],
      },
      'slides.spreadBackground': {
        text: 'pptx.design.backgroundAll',
        icon: 'transition-apply-all',
        run: ({ slides }) => slides.spreadBackground(),
      },
      'slides.resetBackground': {
        text: 'pptx.design.backgroundReset',
        icon: 'reset-slide',
        run: ({ run, selection }) =>
          run(
            selection.slideIds.value.map((slideId) => ({
              type: 'updateSlideBackground',
              slideId,
              background: null,
              keepLegible: true,
            })),
          ),
      },
      'slides.addSection': {
        text: 'pptx.section.add',
        run: ({ slides, i18n }) =>
          slides.addSection(i18n.value.t('pptx.section.numbered', { number: slides.sections.value.length + 1 })),
      },
      'slides.format': {
        text: 'pptx.command.formatSlide',
        icon: 'pane-slide',
        run: ({ regions }) => openPanel(regions.dock, 'format'),
      },
    },
    { can: [isWritable, hasSlide], isUnlisted: true },
  ),
}
