import { isEqual } from '@/schema'
import { type EditorAction, movesOfSlides, type PptxDocument } from '../model'

/** New slides, and those that are moved, stay behind the slide that they were put behind. */
export function withSlidePlace(action: EditorAction, before: PptxDocument, now: PptxDocument): EditorAction {
  switch (action.type) {
    case 'createSlide':
    case 'duplicateSlide':
    case 'pasteSlides':
    case 'moveSlide': {
      const { index: given } = action
      if (given === undefined) return action
      const moved = action.type === 'moveSlide' ? action.slideId : undefined
      const [old, present] = [before, now].map(({ slides }) => slides.flatMap(({ id }) => (id === moved ? [] : id)))
      const behind = present!.indexOf(old![given - 1] ?? '')
      const next = present!.indexOf(old![given] ?? '')
      const index = behind >= 0 ? behind + 1 : next >= 0 ? next : given
      return index === given ? action : { ...action, index }
    }
    default:
      return action
  }
}

/** Copies have what stood there when they were made, whatever others have done to the originals since. */
export function withOriginals(action: EditorAction, before: PptxDocument, now: PptxDocument): EditorAction {
  if (action.type === 'duplicateElements') {
    const { elementIds, type: _, ...place } = action
    const [originals = [], present] = [before, now].map(({ slides }) =>
      slides.find(({ id }) => id === action.slideId)?.elements.filter(({ id }) => elementIds.includes(id)),
    )
    if (originals.length === 0 || !present || isEqual(originals, present)) return action
    return { offsetX: 16, offsetY: 16, ...place, type: 'pasteElements', elements: originals, fromThisDeck: true }
  }
  if (action.type !== 'duplicateSlide' || action.id === undefined) return action
  const { type: _, slideId, id, name, index, ...ids } = action
  const [original, present] = [before, now].map(({ slides }) => slides.find((slide) => slide.id === slideId))
  if (!original || isEqual(original, present)) return action
  return {
    ...ids,
    type: 'pasteSlides',
    slides: [{ ...original, ...(name && { name }) }],
    index: index ?? before.slides.indexOf(original) + 1,
    fromThisDeck: true,
    newSlideIds: [id],
  }
}

/**
 * Slides that were cut and pasted are moved instead where the cut was taken back meanwhile, because somebody else has
 * changed them: they would stand twice.
 */
export function withSlidesMoved(
  actions: readonly EditorAction[],
  before: PptxDocument,
  now: PptxDocument,
): readonly EditorAction[] {
  const isIn = ({ slides }: PptxDocument, { id }: { readonly id: string }) => slides.some((one) => one.id === id)
  const isBack = (action: EditorAction) =>
    action.type === 'pasteSlides' &&
    action.fromThisDeck === true &&
    action.slides.every((slide) => !isIn(before, slide) && isIn(now, slide))
  if (!actions.some(isBack)) return actions
  return actions.flatMap((action) =>
    action.type === 'pasteSlides' && isBack(action)
      ? movesOfSlides(
          now,
          action.slides.map(({ id }) => id),
          action.index,
        )
      : action,
  )
}
