/*
 * Checks the geometry and texts of slides and reports what looks off, where possible with an edit
 * that mends it. `inspectSlideLayout` sorts out which elements count and passes them to one
 * inspector after another; these share no state but the `report` callback, which filters, rounds
 * and collects their findings. The helpers above work on plain boxes and on colours, and
 * `textBackdropColor` joins both to find what a text is read against. Nothing is edited here:
 * suggestions are actions that a caller may apply. Text overflow is only found when a measurer is
 * given.
 */
import {
  type EditorAction,
  isElementHidden,
  isInheritedProjection,
  type PptxDocument,
  type PptxElement,
  type PptxSlide,
  type PptxTextElement,
} from '../model'
import { parseCssColor, type ParsedColor } from '../render/paint/colors'
import type { TextMeasurement, TextMeasurer } from '../session/measuring'
import { backgroundOf, paragraphsOf } from './summaries'

/**
 * The list at run time and the source of `FindingKind`, so a new kind is added here alone.
 */
export const FINDING_KINDS = [
  'outOfBounds',
  'outsideSafeArea',
  'overlap',
  'textOverflow',
  'belowMinFontSize',
  'lowContrast',
  'misalignedEdge',
  'unevenSpacing',
] as const

export type FindingKind = (typeof FINDING_KINDS)[number]

export interface InspectionOptions {
  /** Pixels that stay free at the edges. */
  readonly safeAreaMargin?: number | Readonly<Partial<Record<'left' | 'top' | 'right' | 'bottom', number>>>
  /**
   * Compared with the `fontSize` of runs, in points; 12 when left out.
   */
  readonly minFontSize?: number
  /**
   * Contrast goes from 1 to 21; 4.5 when left out.
   */
  readonly minContrastRatio?: number
  readonly alignmentTolerance?: number
  readonly spacingTolerance?: number
  /** Part of the smaller element from which on an overlap counts. */
  readonly overlapAreaRatio?: number
  readonly includeKinds?: readonly FindingKind[]
}

/** Something that a designer would want to look at. */
export interface LayoutFinding {
  readonly kind: FindingKind
  readonly severity: 'error' | 'warning' | 'info'
  readonly slideId: string
  readonly elementIds: readonly string[]
  readonly message: string
  /**
   * Rounded to two decimals by `report`, so don't compute on with them.
   */
  readonly metrics: Readonly<Record<string, number>>
  /** An edit that would mend it. */
  readonly suggestion?: EditorAction
}

interface Box {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

const round = (value: number) => Math.round(value * 100) / 100
const rounded = (metrics: Record<string, number>) =>
  Object.fromEntries(Object.entries(metrics).map(([name, value]) => [name, round(value)]))
const edgesOf = ({ x, y, width, height }: Box) => ({ left: x, top: y, right: x + width, bottom: y + height })

const areaOf = ({ width, height }: Box) => width * height

/** But for what rounding moved. */
function isInside(inner: Box, outer: Box): boolean {
  const [a, b] = [edgesOf(inner), edgesOf(outer)]
  // The largest of the four overhangs decides. A box that starts at -0.005 still counts as inside,
  // one at -0.02 doesn't.
  return Math.max(b.left - a.left, b.top - a.top, a.right - b.right, a.bottom - b.bottom) < 0.01
}

export function safeAreaRect(
  { slideSize: { width, height } }: PptxDocument,
  margin: InspectionOptions['safeAreaMargin'],
): Box {
  // Without a number the margin is 5% of the shorter side: 27 on a slide of 960 × 540. Sides that
  // an object leaves out get this value as well.
  const usual = typeof margin === 'number' ? margin : Math.min(width, height) * 0.05
  const { left = usual, top = usual, right = usual, bottom = usual } = typeof margin === 'object' ? margin : {}
  // Margins that exceed the slide leave an area of size 0 instead of a negative one.
  return { x: left, y: top, width: Math.max(0, width - left - right), height: Math.max(0, height - top - bottom) }
}

/** The smallest move that brings a box into an area, or to its upper left corner when it is too large. */
const movedInto = (box: Box, area: Box) => ({
  x: round(Math.max(area.x, Math.min(box.x, area.x + area.width - box.width))),
  y: round(Math.max(area.y, Math.min(box.y, area.y + area.height - box.height))),
})

/**
 * Lays a half transparent colour over another. `back` is taken as opaque, whatever its own `a`
 * says, so the result always is: black with an alpha of 0.5 on white gives 127.5 in each channel.
 */
const over = (front: ParsedColor, back: ParsedColor): ParsedColor => {
  const mix = (one: number, other: number) => one * front.a + other * (1 - front.a)
  return { r: mix(front.r, back.r), g: mix(front.g, back.g), b: mix(front.b, back.b), a: 1 }
}

/**
 * Relative luminance as WCAG defines it, from 0 for black to 1 for white. Channels are made linear
 * before they are weighted, and `a` is ignored, so mix transparent colours with `over` first.
 */
function luminance({ r, g, b }: ParsedColor): number {
  const [red, green, blue] = [r, g, b].map((value) => {
    const share = value / 255
    return share <= 0.039_28 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4
  }) as [number, number, number]
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue
}

/**
 * The order of the two doesn't matter. White and black give 1.05 / 0.05 = 21, equal colours give
 * 1.
 */
function contrast(one: ParsedColor, other: ParsedColor): number {
  const [a, b] = [luminance(one), luminance(other)]
  return (Math.max(a, b) + 0.05) / (Math.min(a, b) + 0.05)
}

const WHITE: ParsedColor = { r: 255, g: 255, b: 255, a: 1 }
const BLACK: ParsedColor = { r: 0, g: 0, b: 0, a: 1 }

const fillOf = (element: PptxElement) => parseCssColor('fill' in element ? element.fill : undefined)

/** Pictures, and what has more than one colour. */
const isColourful = (element: PptxElement) =>
  (element.type !== 'text' && element.type !== 'shape') || Boolean(element.fillGradient || element.fillImage)

/** Whether so much of a text's box lies over it that its words may, too. */
function isBehind(one: Box, text: Box): boolean {
  const [a, b] = [edgesOf(one), edgesOf(text)]
  const [width, height] = [
    Math.min(a.right, b.right) - Math.max(a.left, b.left),
    Math.min(a.bottom, b.bottom) - Math.max(a.top, b.top),
  ]
  // Measured by the text's box, not the other one: a text of 200 × 50 needs 1,500 square pixels of
  // something before that counts as lying behind it.
  return width > 0 && height > 0 && width * height >= 0.15 * areaOf(text)
}

/**
 * The colour behind a text: its own fill, what lies under it, or the slide. There is none on pictures and gradients, and
 * where a text lies half on something.
 */
export function textBackdropColor(
  slide: PptxSlide,
  element: PptxElement,
  below: readonly PptxElement[],
): ParsedColor | undefined {
  // The type is tested first because `isColourful` is true for tables, too, and those must go on
  // to have their cells checked.
  if (element.type === 'text' && isColourful(element)) return undefined
  const own = fillOf(element)
  // An opaque fill of its own hides all that lies below, so nothing else needs a look.
  if (own?.a === 1) return own
  // `below` runs from back to front, so the last match is the one directly under the text.
  // Elements without a fill, or with a wholly transparent one, are looked through.
  const under = below.findLast((one) => (isColourful(one) || fillOf(one)?.a) && isBehind(one, element))
  const fill = under && fillOf(under)
  // The colour is only certain if one opaque fill lies under the entire text. With half on a box
  // and half on the slide, two colours would be right.
  if (under && (isColourful(under) || fill?.a !== 1 || !isInside(element, under))) return undefined
  // Only matters when no element lies between, as an opaque one would hide the slide's picture.
  if (!under && (slide.backgroundFill ?? slide.inheritedBackgroundFill)?.type === 'image') return undefined
  const backdrop = fill ?? parseCssColor(backgroundOf(slide)) ?? WHITE
  // What is left of `own` here isn't opaque, so the backdrop shines through and both are mixed.
  return own ? over(own, backdrop) : backdrop
}

/** The texts of an element with the colour behind each. Those on gradients are left to the eye. */
function textsOf(element: PptxElement, backdrop: ParsedColor) {
  if (element.type !== 'table') return [{ paragraphs: paragraphsOf(element), behind: backdrop }]
  // Cells have fills of their own, so each is paired with its own colour; those without one show
  // what is behind the table.
  return element.rows.flatMap(({ cells }) =>
    cells.flatMap(({ text, merged, fill, fillGradient }) => {
      if (merged || fillGradient) return []
      const own = parseCssColor(fill)
      return [{ paragraphs: text, behind: own ? over(own, backdrop) : backdrop }]
    }),
  )
}

/** Connectors go where their shapes go. */
const isHeldByShapes = (element: PptxElement) =>
  element.type === 'shape' && [element.connector?.start, element.connector?.end].some((one) => one?.elementId)

/**
 * The first word is a key of `edgesOf`, the second the `mode` of `alignElements`. They happen to
 * be equal but belong to different vocabularies.
 */
const EDGES = [
  ['left', 'left'],
  ['top', 'top'],
  ['right', 'right'],
  ['bottom', 'bottom'],
] as const

type Report = (
  kind: FindingKind,
  severity: LayoutFinding['severity'],
  elements: readonly PptxElement[],
  message: string,
  metrics: Record<string, number>,
  suggestion?: EditorAction,
) => void

/** Looks at a slide as a designer would. What layouts and masters show on it can't be mended there. */
export function inspectSlideLayout(
  deck: PptxDocument,
  slideIndex: number,
  options: InspectionOptions = {},
  measure?: TextMeasurer,
) {
  // The index must be that of an existing slide; the `!` doesn't check it.
  const slide = deck.slides[slideIndex]!
  const slideId = slide.id
  // Two lists are needed: `visible` keeps what comes from layouts and masters, since it can lie
  // behind a text, while `elements` has only what can be changed on this slide.
  const visible = slide.elements.filter((element) => !isElementHidden(element))
  const elements = visible.filter((element) => !isInheritedProjection(element))
  const issues: LayoutFinding[] = []
  const report: Report = (kind, severity, concerned, message, metrics, suggestion) => {
    // Filtering happens here, so the inspectors do their work for unwanted kinds as well.
    if (options.includeKinds && !options.includeKinds.includes(kind)) return
    const elementIds = concerned.map(({ id }) => id)
    // One locked element among those concerned is enough to withhold a move, as the suggestion
    // would touch them all. The finding is still reported, and suggestions for fonts or colours
    // stay.
    const isHeld = concerned.some(({ locks }) => locks?.noMove || locks?.noResize)
    const canMend = suggestion && !(isHeld && MOVES.has(suggestion.type))
    issues.push({
      kind,
      severity,
      slideId,
      elementIds,
      message,
      metrics: rounded(metrics),
      ...(canMend && { suggestion }),
    })
  }
  // The order of these calls is the order of the issues; they aren't sorted by severity.
  inspectBounds(deck, slideId, elements, options, report)
  inspectOverlaps(deck, elements, options, report)
  inspectTexts(deck, slide, visible, options, report, measure)
  // A connector bound to a shape at either end can't be lined up by itself, so it would only add
  // findings that nobody can mend.
  const placed = elements.filter((element) => !isHeldByShapes(element))
  inspectEdges(slideId, placed, options, report)
  inspectSpacing(slideId, placed, options, report)
  return { slideId, slideIndex, issues }
}

function inspectBounds(
  deck: PptxDocument,
  slideId: string,
  elements: readonly PptxElement[],
  { safeAreaMargin }: InspectionOptions,
  report: Report,
) {
  const { width: canvasWidth, height: canvasHeight } = deck.slideSize
  const canvas = { x: 0, y: 0, width: canvasWidth, height: canvasHeight }
  const safe = safeAreaRect(deck, safeAreaMargin)
  const { left: safeLeft, top: safeTop, right: safeRight, bottom: safeBottom } = edgesOf(safe)
  for (const element of elements) {
    const { id } = element
    // What is larger than the area would only cover something else there.
    const move = (area: Box): EditorAction | undefined =>
      element.width <= area.width && element.height <= area.height
        ? { type: 'updateElementGeometry', slideId, elements: [{ elementId: id, ...movedInto(element, area) }] }
        : undefined
    // At most one of the two findings is made for an element, the graver one first. The suggested
    // move only reaches the canvas: a box at x = -10 goes to 0, and may be reported for the safe
    // area the next time.
    if (!isInside(element, canvas)) {
      const metrics = { ...edgesOf(element), canvasWidth, canvasHeight }
      report('outOfBounds', 'error', [element], `Element ${id} extends past the slide canvas.`, metrics, move(canvas))
    } else if (!isInside(element, safe)) {
      const metrics = { ...edgesOf(element), safeLeft, safeTop, safeRight, safeBottom }
      const message = `Element ${id} sits outside the slide safe area.`
      report('outsideSafeArea', 'warning', [element], message, metrics, move(safe))
    }
  }
}

/** What locks can forbid. */
const MOVES: ReadonlySet<EditorAction['type']> = new Set(['updateElementGeometry', 'alignElements'])

function inspectOverlaps(
  { slideSize }: PptxDocument,
  elements: readonly PptxElement[],
  { overlapAreaRatio = 0.15 }: InspectionOptions,
  report: Report,
) {
  const canvas = slideSize.width * slideSize.height
  // What covers 85% of the slide or more serves as a background and would overlap with everything.
  // Boxes without an area, such as level lines, are left out, too, as the ratio below would divide
  // by zero.
  const solid = elements.filter((one) => areaOf(one) > 0 && areaOf(one) < canvas * 0.85)
  for (const [index, one] of solid.entries()) {
    // Starting behind `index` takes each pair once and never an element with itself.
    for (const other of solid.slice(index + 1)) {
      const groupId = one.tags?.editorGroupId
      // The test for `undefined` is needed, as two elements without any group would otherwise seem
      // to share one.
      if (groupId !== undefined && groupId === other.tags?.editorGroupId) continue
      const [a, b] = [edgesOf(one), edgesOf(other)]
      const width = Math.min(a.right, b.right) - Math.max(a.left, b.left)
      const height = Math.min(a.bottom, b.bottom) - Math.max(a.top, b.top)
      // Boxes that merely touch have a width or height of 0 here.
      if (width <= 0 || height <= 0) continue
      // Seen from the smaller element, so a label inside a large box gives 1. With 2,000 of 4,000
      // square pixels covered it is 0.5, a warning; from 0.6 on it is an error.
      const overlapRatio = (width * height) / Math.min(areaOf(one), areaOf(other))
      if (overlapRatio < overlapAreaRatio) continue
      const message = `Elements ${one.id} and ${other.id} overlap by ${Math.round(overlapRatio * 100)}% of the smaller one.`
      const metrics = { overlapArea: width * height, overlapRatio }
      report('overlap', overlapRatio >= 0.6 ? 'error' : 'warning', [one, other], message, metrics)
    }
  }
}

/** Which way a text spills over its box, and what would mend it. */
function overflowOf(slideId: string, element: PptxTextElement, found: TextMeasurement) {
  const { id: elementId, height, width, autoFit } = element
  const { overflowsY, suggestedHeight, suggestedFontScale: fontScale, requiredWidth, availableWidth } = found
  // Only the given measures are set; the position stays out of the edit.
  const resized = (size: object): EditorAction => ({
    type: 'updateElementGeometry',
    slideId,
    elements: [{ elementId, ...size }],
  })
  // Texts that were made smaller to fit do so at that size.
  const shown = autoFit?.type === 'normal' ? (autoFit.fontScale ?? 100) : 100
  // Five points of slack keep small differences in measuring quiet: a text stored at 60% is left
  // alone if 58% would be needed, and reported if 50% would.
  if (overflowsY && shown > fontScale + 5) {
    const smaller = { type: 'updateTextBoxFormat', slideId, elementIds: [elementId] } as const
    return {
      needs: suggestedHeight,
      has: height,
      suggestion:
        fontScale < 100
          ? { ...smaller, autoFit: { type: 'normal', fontScale } as const }
          : resized({ height: suggestedHeight }),
    }
  }
  // Fonts differ a little in width from place to place.
  if (requiredWidth <= availableWidth * 1.05 + 2) return undefined
  // Adds just what is missing, so the space between box and text stays. A box of 200 with 180
  // available for a text that needs 220 becomes 240 wide.
  const wider = width + requiredWidth - availableWidth
  return { needs: requiredWidth, has: availableWidth, suggestion: resized({ width: round(wider) }) }
}

function inspectTexts(
  deck: PptxDocument,
  slide: PptxSlide,
  visible: readonly PptxElement[],
  { minFontSize = 12, minContrastRatio = 4.5 }: InspectionOptions,
  report: Report,
  measure: TextMeasurer | undefined,
) {
  const slideId = slide.id
  for (const [index, element] of visible.entries()) {
    const runs = paragraphsOf(element).flatMap((paragraph) => paragraph.runs)
    // Inherited elements are passed over only now, since the loop's index must fit `visible` for
    // the backdrop below. `every` is true for an empty list, so elements without any runs are
    // passed over as well.
    if (isInheritedProjection(element) || runs.every(({ text }) => !text)) continue
    const { id } = element
    const one = { slideId, elementIds: [id] }
    const found = element.type === 'text' ? measure?.(deck, slide, element) : undefined
    // The cast holds because `found` exists only for elements of type `text`.
    const overflow = found && overflowOf(slideId, element as PptxTextElement, found)
    if (overflow) {
      const { suggestedHeight, requiredWidth, availableWidth } = found
      const { needs, has, suggestion } = overflow
      const message = `Text in ${id} needs ${Math.round(needs)}px but the frame provides ${Math.round(has)}px.`
      const heights = { requiredHeight: suggestedHeight, availableHeight: element.height, suggestedHeight }
      const metrics = { ...heights, requiredWidth, availableWidth }
      report('textOverflow', 'error', [element], message, metrics, suggestion)
    }
    const fontSizes = runs.flatMap((run) => run.fontSize ?? [])
    // Runs without a size of their own were dropped above. If none is left, the minimum is
    // `Infinity`, which is below no limit, so nothing is reported.
    const fontSize = Math.min(...fontSizes)
    if (fontSize < minFontSize) {
      const message = `Text in ${id} uses ${fontSize}pt, below the ${minFontSize}pt legibility floor.`
      // One size for all would make larger letters smaller.
      const suggestion: EditorAction | undefined =
        Math.max(...fontSizes) > minFontSize ? undefined : { type: 'updateTextStyle', ...one, fontSize: minFontSize }
      report('belowMinFontSize', 'warning', [element], message, { fontSize, minFontSize }, suggestion)
    }
    // Elements before this one are drawn beneath it. Without a single known colour there is no
    // contrast to compute, and the text is skipped.
    const backdrop = textBackdropColor(slide, element, visible.slice(0, index))
    if (!backdrop) continue
    // Each colour is compared once for each backdrop, however many runs use it, and transparent
    // letters are mixed with what is behind them first. Colours that can't be parsed drop out.
    const worst = textsOf(element, backdrop)
      .flatMap(({ paragraphs, behind }) =>
        [...new Set(paragraphs.flatMap((paragraph) => paragraph.runs.map(({ color }) => color)))].flatMap((color) => {
          const parsed = parseCssColor(color)
          return parsed ? [{ color, ratio: contrast(over(parsed, behind), behind) }] : []
        }),
      )
      .toSorted((a, b) => a.ratio - b.ratio)[0]
    // Only the least readable colour is reported, so an element gets one finding of this kind at
    // most.
    if (worst && worst.ratio < minContrastRatio) {
      const { color, ratio: contrastRatio } = worst
      const message = `Text color ${color} in ${id} has a ${contrastRatio.toFixed(2)}:1 contrast ratio against its background.`
      // On a middle grey of 128 white reaches about 3.95 and black about 5.32, so black is
      // suggested.
      const better = contrast(WHITE, backdrop) > contrast(BLACK, backdrop) ? '#FFFFFF' : '#000000'
      // One colour for a whole table would be wrong for its other cells.
      const suggestion: EditorAction | undefined =
        element.type === 'table' ? undefined : { type: 'updateTextStyle', ...one, color: better }
      report('lowContrast', 'warning', [element], message, { contrastRatio, minContrastRatio }, suggestion)
    }
  }
}

function inspectEdges(
  slideId: string,
  elements: readonly PptxElement[],
  { alignmentTolerance: tolerance = 6 }: InspectionOptions,
  report: Report,
) {
  // Each edge is looked at by itself, so a pair can be reported up to four times.
  for (const [edge, mode] of EDGES) {
    for (const [index, one] of elements.entries()) {
      for (const other of elements.slice(index + 1)) {
        const delta = Math.abs(edgesOf(one)[edge] - edgesOf(other)[edge])
        // Less than 0.5 counts as aligned, more than the tolerance as simply apart. With the usual
        // 6, tops at 100 and 104 are reported, those at 100 and 107 aren't.
        if (delta < 0.5 || delta > tolerance) continue
        const message = `Elements ${one.id} and ${other.id} are ${round(delta)}px from sharing a ${edge} edge.`
        const elementIds = [one.id, other.id]
        const suggestion: EditorAction = { type: 'alignElements', slideId, elementIds, mode, relativeTo: 'selection' }
        report('misalignedEdge', 'info', [one, other], message, { delta, tolerance }, suggestion)
      }
    }
  }
}

function inspectSpacing(
  slideId: string,
  elements: readonly PptxElement[],
  { spacingTolerance: tolerance = 4 }: InspectionOptions,
  report: Report,
) {
  // Twice the tolerance, so 8 pixels as a rule. The lower limit of 1 keeps a tolerance of 0 from
  // dividing by zero.
  const band = Math.max(1, tolerance * 2)
  for (const isRow of [true, false]) {
    const bands = new Map<number, PptxElement[]>()
    for (const element of elements) {
      const { x, y, width, height } = element
      // Elements belong to one row or column when their centres round to the same band: with 8
      // pixels, 100 and 107 both give 13. Sizes may differ, as only centres count.
      const key = Math.round((isRow ? y + height / 2 : x + width / 2) / band)
      bands.set(key, [...(bands.get(key) ?? []), element])
    }
    for (const members of bands.values()) {
      // Two elements have a single gap, and there is nothing to compare it with.
      if (members.length < 3) continue
      const run = members.toSorted((a, b) => (isRow ? a.x - b.x : a.y - b.y))
      // `slice(1)` shifts the index by one, so `run[index]` is the neighbour before `element`.
      const gaps = run.slice(1).map((element, index) => {
        const before = edgesOf(run[index]!)
        return isRow ? element.x - before.right : element.y - before.bottom
      })
      const [minGap, maxGap] = [Math.min(...gaps), Math.max(...gaps)]
      // A negative gap means that neighbours overlap, so this isn't a row to space out. Gaps of 10
      // and 20 differ by more than 4 and are reported, 10 and 13 aren't.
      if (minGap < 0 || maxGap - minGap <= tolerance) continue
      const message = `${run.length} elements in a ${isRow ? 'horizontal' : 'vertical'} run have gaps between ${round(minGap)}px and ${round(maxGap)}px.`
      report(
        'unevenSpacing',
        'info',
        run,
        message,
        { minGap, maxGap, tolerance },
        {
          type: 'alignElements',
          slideId,
          elementIds: run.map(({ id }) => id),
          mode: isRow ? 'distributeHorizontal' : 'distributeVertical',
          relativeTo: 'selection',
        },
      )
    }
  }
}

/**
 * Results stand in the order of the slides, with an entry also for those without issues.
 */
export const inspectDeckLayout = (deck: PptxDocument, options?: InspectionOptions, measure?: TextMeasurer) => ({
  slides: deck.slides.map((_, index) => inspectSlideLayout(deck, index, options, measure)),
})
