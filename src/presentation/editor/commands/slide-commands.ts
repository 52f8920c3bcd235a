import { computed, type ComputedRef } from 'vue'
import { type EditorAction, followingLayout, type PptxFill, type PptxLayout, type PptxSection } from '../../model'
import type { DeckBinding } from '../deck-binding'
import type { DeckSelection } from '../deck-selection'

/** What is done with whole slides. All commands work on the slides that are selected in the list. */
export interface SlideCommands {
  readonly layouts: ComputedRef<readonly PptxLayout[]>
  readonly layout: ComputedRef<PptxLayout | undefined>
  readonly sections: ComputedRef<readonly PptxSection[]>
  /** After the current slide, with the layout that usually follows unless one is given; on phones it is empty. */
  add(layoutId?: string): void
  duplicate(): void
  remove(): void
  /** The selected slides stand at this place of the deck afterwards, counted without them. */
  moveTo(index: number): void
  /** One place up or down. */
  step(by: 1 | -1): void
  canStep(by: 1 | -1): boolean
  /** A presentation keeps at least one slide here. */
  readonly canRemove: ComputedRef<boolean>
  setLayout(layoutId: string): void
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

  function moveTo(index: number) {
    const ids = chosen()
    const moving = new Set(ids)
    const rest = slides().filter(({ id }) => !moving.has(id))
    const order = slides().map(({ id }) => id)
    const wanted = [...rest.slice(0, index).map(({ id }) => id), ...ids, ...rest.slice(index).map(({ id }) => id)]
    if (wanted.every((id, at) => id === order[at])) return
    const first = wanted.indexOf(ids[0]!)
    // Each goes behind the one before it; those that move down make room first.
    const isDown = order.indexOf(ids[0]!) < first
    const actions = ids.map((slideId, at): EditorAction => ({ type: 'moveSlide', slideId, index: first + at }))
    deck.run(
      isDown ? actions.toReversed().map((action, at) => ({ ...action, index: first + ids.length - 1 - at })) : actions,
    )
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
      const isEmpty = isPhone() && layouts.value.some(({ type }) => type === 'blank')
      const usual = () => (isEmpty ? undefined : followingLayout(layouts.value, selection.slide.value)?.id)
      const id = layoutId ?? usual()
      if (isPhone() && performance.now() - lastAdded < TAP_LENGTH) return
      lastAdded = performance.now()
      runAndShow([
        { type: 'createSlide', index: selection.slideIndex.value + 1, ...(id !== undefined && { layoutId: id }) },
      ])
    },
    duplicate() {
      const { value: index } = selection.afterSlides
      const names = new Map(slides().map(({ id, name }) => [id, name]))
      runAndShow(
        chosen().map((slideId, at) => {
          const name = names.get(slideId)
          return { type: 'duplicateSlide', slideId, index: index + at, ...(name && { name: `${name} Copy` }) }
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
      moveTo(Math.max(0, before + by))
    },
    setLayout: (layoutId) =>
      void deck.run(chosen().map((slideId) => ({ type: 'applySlideLayout', slideId, layout: layoutId }))),
    reset() {
      const ids = new Set(chosen())
      const actions = slides().flatMap(({ id, layoutId }): EditorAction[] =>
        ids.has(id) && layoutId ? [{ type: 'applyDeckLayout', slideId: id, layoutId, reconcile: true }] : [],
      )
      deck.run(actions)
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
      deck.run(slides().map(({ id: slideId }) => ({ type: 'updateSlideBackgroundFill', slideId, fill })))
    },
    addSection(name) {
      const order = slides().map(({ id }) => id)
      const first = order.indexOf(chosen()[0]!)
      const starts = sections.value
        .map(({ slideIds }) => order.findIndex((id) => slideIds.includes(id)))
        .filter((start) => start >= 0)
      // The section takes everything up to the next one.
      const end = Math.min(order.length, ...starts.filter((start) => start > first))
      const index = starts.filter((start) => start < first).length
      deck.run([{ type: 'createSection', name, slideIds: order.slice(first, end), index }])
    },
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
