import { inspectDeckLayout, type LayoutFinding } from '../../ai'
import { isInheritedProjection, paragraphText, type PptxDocument, type PptxElement } from '../../model'

const KINDS = [
  'textOverflow',
  'outOfBounds',
  'outsideSafeArea',
  'lowContrast',
  'belowMinFontSize',
  'overlap',
  'misalignedEdge',
  'unevenSpacing',
] as const

export interface LayoutIssue extends LayoutFinding {
  /** Where things stand is for people to judge, one by one. */
  readonly isTaste: boolean
}

type Metrics = LayoutFinding['metrics']

const hasText = (element: PptxElement) =>
  element.type === 'text' &&
  !isInheritedProjection(element) &&
  element.paragraphs.some((one) => paragraphText(one).trim())
const placeOf = (element: PptxElement) => element.placeholder?.type

/** Whether something that reaches beyond the slide does so on both sides, as photos do that cover it. */
function coversSlide({ left = 0, right = 0, top = 0, bottom = 0, canvasWidth = 0, canvasHeight = 0 }: Metrics) {
  const isWithin = (from: number, to: number, size: number) => from >= 0 && to <= size
  const isAcross = (from: number, to: number, size: number) => from <= 0 && to >= size
  return [[left, right, canvasWidth] as const, [top, bottom, canvasHeight] as const].every(
    (stretch) => isWithin(...stretch) || isAcross(...stretch),
  )
}

/** Whether something is small enough for where it should stand. */
function hasRoom({ left = 0, right = 0, top = 0, bottom = 0, canvasWidth = 0, canvasHeight = 0, ...safe }: Metrics) {
  const { safeLeft = 0, safeRight = canvasWidth, safeTop = 0, safeBottom = canvasHeight } = safe
  return right - left <= safeRight - safeLeft && bottom - top <= safeBottom - safeTop
}

const ACROSS = /^(?:left|center|right)$/

/** Whether two things of almost the same size share another edge or their middles: they can't share all of them. */
function areInLine([one, other]: readonly (PptxElement | undefined)[], mode: string): boolean {
  if (!one || !other) return false
  const span = ({ x, y, width, height }: PptxElement) =>
    (ACROSS.test(mode) ? [x, width] : [y, height]) as [number, number]
  const [[start, size], [from, length]] = [span(one), span(other)]
  return [0, 0.5, 1].some((part) => Math.abs(start + size * part - from - length * part) < 0.5)
}

/** What a designer would mend on the slides, without what looks like that on purpose. */
export function layoutIssues(
  deck: PptxDocument,
  measure?: Parameters<typeof inspectDeckLayout>[2],
): readonly LayoutIssue[] {
  // Twelve points on a slide of the usual height; text of small slides is small.
  const minFontSize = Math.min(12, Math.round((deck.slideSize.height / 540) * 12))
  // Large text is read with less contrast, and slides are mostly large text.
  const options = { includeKinds: KINDS, minFontSize, minContrastRatio: 3 }
  const elements = deck.slides.flatMap((slide) => slide.elements)
  const idsOf = (matches: (element: PptxElement) => boolean) => new Set(elements.filter(matches).map(({ id }) => id))
  const texts = idsOf(hasText)
  const footers = idsOf((element) => /^(?:dt|ftr|sldNum)$/.test(placeOf(element) ?? ''))
  const titles = idsOf((element) => /^(?:title|ctrTitle)$/.test(placeOf(element) ?? ''))
  const known = new Map(elements.map((element) => [element.id, element]))
  const isMeant = ({ kind, elementIds, metrics, suggestion }: LayoutFinding) =>
    (suggestion?.type === 'alignElements' &&
      areInLine(
        elementIds.map((id) => known.get(id)),
        suggestion.mode,
      )) ||
    // Footers look as the layout wants it.
    elementIds.every((id) => footers.has(id)) ||
    // Captions lie on pictures on purpose; texts on texts don't.
    (kind === 'overlap' && !elementIds.every((id) => texts.has(id))) ||
    (kind === 'outOfBounds' && !elementIds.some((id) => texts.has(id)) && coversSlide(metrics)) ||
    // So do photos that fill the slide, or one side of it, from edge to edge.
    (kind === 'outsideSafeArea' && !elementIds.some((id) => texts.has(id)) && !hasRoom(metrics)) ||
    // What stands between title and footer is no column with them.
    (kind === 'unevenSpacing' && elementIds.some((id) => footers.has(id) || titles.has(id)))
  return inspectDeckLayout(deck, options, measure)
    .slides.flatMap(({ issues }) => issues.filter((one) => !isMeant(one)))
    .map((one) => ({
      ...one,
      // No other place would do.
      suggestion: 'left' in one.metrics && !hasRoom(one.metrics) ? undefined : one.suggestion,
      isTaste:
        one.kind === 'outsideSafeArea' ||
        one.kind === 'misalignedEdge' ||
        one.kind === 'unevenSpacing' ||
        // Pictures may fill the slide and more.
        (one.kind === 'outOfBounds' && !one.elementIds.some((id) => texts.has(id))),
    }))
}
