import type { EditorAction, PptxDocument } from '../model'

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
