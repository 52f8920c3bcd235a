import type { PptxDocument } from './deck'
import type { PptxElement } from './element'
import { isInheritedProjection, paragraphText } from './rules'
import type { PptxSlide } from './slide'

/** Of a place's width and height on each side: neighbours may reach so far into it. */
const EDGE = 0.1

const liesIn = ({ x, y, width, height }: PptxElement, place: PptxElement): boolean => {
  const [across, down] = [place.width * EDGE, place.height * EDGE]
  return (
    x < place.x + place.width - across &&
    x + width > place.x + across &&
    y < place.y + place.height - down &&
    y + height > place.y + down
  )
}

const isEmptyPlace = (element: PptxElement): boolean =>
  element.type === 'text' &&
  element.placeholder !== undefined &&
  element.paragraphs.every((paragraph) => paragraphText(paragraph) === '')

/** So far something new is moved that would lie on what is there. */
const STEP = 24

/** The box, moved until it doesn't lie quite on any of these, which would be overlooked below it. */
export function besideOthers<Place extends Pick<PptxElement, 'x' | 'y' | 'width'>>(
  elements: readonly PptxElement[],
  place: Place,
): Place {
  const { x, y, width } = place
  // Boxes that have shrunk around their middle since are still in the way.
  const isTaken = elements.some(
    (one) =>
      !isInheritedProjection(one) &&
      Math.abs(one.y - y) < 1 &&
      (Math.abs(one.x - x) < 1 || Math.abs(one.x + one.width / 2 - x - width / 2) < 1),
  )
  return isTaken ? besideOthers(elements, { ...place, x: x + STEP, y: y + STEP }) : place
}

/** The placeholders of a slide's layout that the slide has none for, because they were deleted there. */
export function unusedPlaces(
  { layouts }: Pick<PptxDocument, 'layouts'>,
  { layoutId, elements }: Pick<PptxSlide, 'layoutId' | 'elements'>,
): readonly PptxElement[] {
  const used = new Set(elements.flatMap((one) => (one.placeholder ? [one.placeholder.idx] : [])))
  const layout = layouts?.find(({ id }) => id === layoutId)
  return layout?.elements.filter(({ placeholder }) => placeholder && !used.has(placeholder.idx)) ?? []
}

/**
 * What gives its room to something new of one of these kinds of placeholders: the empty ones of a slide, then unused ones
 * of its layout where nothing else lies now.
 */
export function openPlaces(
  deck: Pick<PptxDocument, 'layouts'>,
  slide: Pick<PptxSlide, 'layoutId' | 'elements'>,
  kinds: readonly string[],
): readonly PptxElement[] {
  const own = slide.elements.filter((one) => !isInheritedProjection(one))
  const isFree = (place: PptxElement) => !own.some((one) => liesIn(one, place))
  return [...own.filter(isEmptyPlace), ...unusedPlaces(deck, slide).filter(isFree)].filter(({ placeholder }) =>
    kinds.includes(placeholder!.type),
  )
}
