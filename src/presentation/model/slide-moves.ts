import type { EditorAction } from './actions'
import type { PptxDocument } from './deck'

/** Brings slides together before the one that stands at `index`, in the order in which they are named. */
export function movesOfSlides(
  { slides }: Pick<PptxDocument, 'slides'>,
  slideIds: readonly string[],
  index = slides.length,
): EditorAction[] {
  const next = slides.slice(index).find(({ id }) => !slideIds.includes(id))
  let order = slides.map(({ id }) => id)
  return slideIds.map((slideId): EditorAction => {
    order = order.filter((id) => id !== slideId)
    const place = next ? order.indexOf(next.id) : order.length
    order.splice(place, 0, slideId)
    return { type: 'moveSlide', slideId, index: place }
  })
}
