import {
  type ParagraphBlock,
  type ResolvedFormats,
  resolveParagraphFormats,
  type TextFormat,
  type WordStyle,
} from '@/word/model'
import { autoHyphenationText, hyphenatedLineEnds } from '../measure/hyphenation'
import { letterGaps } from '../measure/letter-gaps'
import { createRunMeasurer } from '../measure/run-measurer'
import type { Exclusion, LayoutPiece, LinePart, TabRoom } from '../piece'
import { pointsToPx } from '../rules/lengths'
import { keepsWordsWhole } from '../rules/line-units'
import { isJustified } from '../rules/punctuation'
import { flattenMeasurePieces, inlineOffsetText, loneBreaks } from '../rules/offset-text'
import { layoutSettings } from '../settings'
import {
  type LineRoom,
  mirroredExclusions,
  nextFreeHeight,
  ownExclusions,
  partsBeside,
  takenAt,
  textSides,
} from './exclusions'
import { type InlineObject, inlineObjects } from './inline-objects'
import { LineBreaker, type RangeMeasure, type TextLine } from './line-breaker'
import { type LineHeight, LineHeights } from './line-heights'
import { firstLineStart } from './list-marker'
import { hangingLatinStops, type PunctuationFit, PunctuationRoom } from './punctuation-fit'
import { type LineBeside, measureWithTabs } from './tab-measure'

export interface PlannedLine {
  readonly start: number
  /** Behind its spaces, or behind the line break that ends it. */
  readonly end: number
  /** With the room above it where no text has room beside an object. */
  readonly height: number
  /** Part of the height that may hang over the end of a page. */
  readonly leading: number
  /** Where it stands at the sides of an object. */
  readonly parts?: readonly LinePart[]
  /** Of its tabs, where objects stand beside it or lines above it. */
  readonly tabs?: readonly TabRoom[]
}

export interface ParagraphPlan {
  /** Offsets count the paragraph's text. */
  readonly lines: readonly PlannedLine[]
  /** Of all lines, without the space before and after. */
  readonly height: number
  /** Objects of the paragraph that text flows around, also that of the paragraphs below. */
  readonly exclusions: readonly Exclusion[]
  /** What marks give up of their room, so that lines end where they do. */
  readonly punctuation?: PunctuationFit
  /** Where the first line begins beside an object that its marker or first word would hang over, from the others' start. */
  readonly firstIndentPx?: number
  /** How far bands of the paragraphs above push down a text that has objects. */
  readonly pushedPx?: number
}

/** No text is broken into narrower lines. */
const NARROWEST = 8
const OBJECT = '\ufffc'

/**
 * Breaks a paragraph into lines, as the page will. `width` is that of the column, `gridPitch` the distance of the lines it
 * snaps to, `exclusions` are those of paragraphs above it.
 */
export function planParagraph(
  paragraph: LayoutPiece<ParagraphBlock>,
  width: number,
  styles: readonly WordStyle[],
  view: string,
  gridPitch?: number,
  exclusions: readonly Exclusion[] = [],
  hasBothSides = false,
  isCell = false,
): ParagraphPlan {
  const resolved = resolveParagraphFormats(styles, paragraph)
  const { paragraphFormat: format, textFormat } = resolved
  const text = inlineOffsetText(paragraph.children, view)
  const pieces = flattenMeasurePieces(paragraph.children, view, styles, textFormat)
  const spacing = letterGaps(paragraph, styles, format, textFormat, view)
  const measurer = createRunMeasurer(pieces, textFormat, {
    isGeneratedList: paragraph.generatedList !== undefined,
    keepsMarks: !isJustified(format),
    ...(spacing && { spacing }),
  })
  const measureText: RangeMeasure = (start, end) =>
    measurer?.width(start, end) ?? estimatedWidth(text.slice(start, end), textFormat)
  const [left, right] = [pointsToPx(format.leftIndentPt), pointsToPx(format.rightIndentPt)]
  const objects = text.includes(OBJECT)
    ? placesOf(text, inlineObjects(paragraph.children, view, textFormat, width - left - right))
    : []
  const measure = objects.length > 0 ? withObjects(measureText, objects) : measureText
  const heights = new LineHeights(paragraph, format, textFormat, styles, measurer, gridPitch)

  const own =
    objects.length > 0
      ? ownExclusions(
          paragraph,
          width,
          { ...textSides(format), above: pointsToPx(format.spaceBeforePt) },
          view,
          hasBothSides,
        )
      : []
  const physical = own.length > 0 ? [...exclusions, ...own] : exclusions
  const around = format.rightToLeft ? mirroredExclusions(physical, width) : physical
  const { markerPx, textPx: firstIndent } = paragraph.__layoutContinuation
    ? { markerPx: 0, textPx: 0 }
    : firstLineStart(paragraph, styles, format, textFormat)
  const pushedPx =
    exclusions.length > 0 && objects.length > 0
      ? roomAt(exclusions, 0, { width: 1, height: heights.empty.height }, width, left, right, 0).gap
      : 0
  const markerWidth = markerPx < 0 ? firstIndent - markerPx : 0
  let firstIndentPx: number | undefined
  const hyphenated =
    layoutSettings().automaticHyphenation && around.length === 0
      ? hyphenatedEnds(paragraph, styles, resolved, width - left - right, firstIndent)
      : undefined
  const latinStops = hangingLatinStops(isCell ? [] : pieces, textFormat, format)
  const marks = hyphenated ? undefined : PunctuationRoom.of(text, format, measure, latinStops, spacing)
  const punctuation = new Map<number, number>()
  const trim = (end: number) => measurer?.trimBefore(end) ?? 0
  const roomIn = (start: number, end: number) => trim(end) + (marks?.between(start, end) ?? 0)
  const keepsWords = keepsWordsWhole(text, format)
  const pictures = objects.filter(({ isPicture }) => isPicture).map((one) => one.offset)
  const breaks = text.includes('\n') ? loneBreaks(paragraph, view) : undefined
  const lines: PlannedLine[] = []
  let beside: LineBeside | undefined
  let isNarrowed = false
  let y = 0
  let offset = 0
  for (const [index, segment] of text.split('\n').entries()) {
    const isStart = index === 0
    const from = offset
    const measureSegment = measureWithTabs(
      segment,
      (start, end) => measure(from + start, from + end),
      format,
      isStart ? firstIndent : 0,
      width - left - right,
      () => beside,
    )
    /** Takes down where the tabs of a line or its part stand. */
    const tabsOf = ({ start, end }: TextLine, { left, right }: LineBeside): TabRoom[] => {
      const found: TabRoom[] = []
      for (let at = segment.indexOf('\t', start); at >= 0 && at < end; at = segment.indexOf('\t', at + 1))
        found.push({ offset: from + at, left, right, beginsLine: at === start && at > 0 })
      return found
    }
    const inSegment = (start: number, end: number) => roomIn(from + start, from + end)
    const shown = pictures.flatMap((at) => (at >= from && at < from + segment.length ? at - from : []))
    const breaker = new LineBreaker(segment, measureSegment, isStart, inSegment, keepsWords, shown)
    /** How high the next line is at least. */
    let known = 0
    while (breaker.hasMore) {
      const isFirst = lines.length === 0
      const indent = isFirst ? firstIndent : 0
      const heightOf = (text: TextLine) => (around.length > 0 ? tallestOf(objectsBetween(objects, offset, text)) : 0)
      const tallest = Math.max(heights.empty.height, heightOf(breaker.firstUnit), known)
      // A tab to the right takes what room there is.
      if (around.length > 0) beside = { left: left + indent, right: left + indent }
      const least = { width: Math.max(NARROWEST, breaker.leastWidth), height: tallest }
      const {
        gap,
        room,
        parted,
        pushed = 0,
      } = roomAt(around, y, least, width, left + indent, right, isFirst ? markerWidth : 0)
      if (pushed && markerPx < 0 && isFirst) {
        const marker = left + markerPx + pushed
        firstIndentPx = pointsToPx(format.firstLineIndentPt) + pushed - Math.max(0, marker - left)
      }
      if (parted) {
        const tabs: TabRoom[] = []
        const placed = placeParts(breaker, parted, offset, gap, (line, text) => {
          beside = line
          if (text) tabs.push(...tabsOf(text, line))
        })
        isNarrowed = true
        const [start, end] = [placed[0]!.start, placed.at(-1)!.end]
        const { height, leading } = heightWithObjects(heights, objects, start, end, isFirst)
        lines.push({ start, end, height: gap + height, leading, parts: placed, ...(tabs.length > 0 && { tabs }) })
        y += gap + height
        known = 0
        continue
      }
      if (around.length > 0) beside = { left: left + indent + pushed, right: left + indent + pushed + room }
      isNarrowed ||= pushed > 0 || room < width - left - indent - right - 0.5
      const end = hyphenated?.[lines.length]
      const line = end === undefined ? breaker.nextLine(Math.max(NARROWEST, room)) : breaker.endAt(end)
      // A high object behind the first words may reach down to what stands beside the text.
      const reach = heightOf(line)
      if (reach > tallest) {
        known = reach
        breaker.takeBack()
        continue
      }
      known = 0
      const [start, stop] = [offset + line.start, offset + line.end]
      if (marks) {
        const seen = segment.slice(0, line.end).trimEnd().length
        const excess = measureSegment(line.start, seen, isStart && line.start === 0) - trim(from + seen) - room
        if (excess > 0.05) for (const [at, given] of marks.fit(start, from + seen, excess)) punctuation.set(at, given)
      }
      const lone = segment === '' && !(isFirst && paragraph.numbering) ? breaks?.get(offset)?.format : undefined
      const { height, leading } = lone
        ? heights.ofBreak(lone)
        : heightWithObjects(heights, objects, start, stop, isFirst)
      const tabs = beside && isNarrowed ? tabsOf(line, beside) : []
      lines.push({ start, end: stop, height: gap + height, leading, ...(tabs.length > 0 && { tabs }) })
      y += gap + height
    }
    offset += segment.length + 1
    // The break belongs to the line that it ends.
    const last = lines.at(-1)!
    if (offset <= text.length) lines[lines.length - 1] = endedAt(last, offset)
  }
  return {
    lines,
    height: y,
    exclusions: own,
    ...(punctuation.size > 0 && { punctuation }),
    ...(firstIndentPx !== undefined && { firstIndentPx }),
    ...(pushedPx > 0 && { pushedPx }),
  }
}

const endedAt = (line: PlannedLine, end: number): PlannedLine => ({
  ...line,
  end,
  ...(line.parts && { parts: line.parts.with(-1, { ...line.parts.at(-1)!, end }) }),
})

/** A line between two edges, in as many parts as objects in the middle of the column leave. */
interface PartedRoom {
  readonly from: number
  readonly to: number
  readonly parts: readonly LineRoom[]
}

/**
 * The width that objects leave for a line, and how far below `y` it must begin to have room. `before` stands before
 * `left` and makes way with it.
 */
function roomAt(
  around: readonly Exclusion[],
  y: number,
  least: { readonly width: number; readonly height: number },
  width: number,
  left: number,
  right: number,
  before: number,
): { gap: number; room: number; parted?: PartedRoom; pushed?: number } {
  let top = y
  let isBelow = false
  while (around.length > 0) {
    const [gap, bottom] = [top - y, top + least.height]
    const taken = takenAt(around, top, bottom)
    const [from, to] = [Math.max(left, taken.left && taken.left + before), width - Math.max(right, taken.right)]
    const pushed = from - left
    const room = to - from
    const beside = partsBeside(around, top, bottom, from, to)
    const parts = beside?.filter((part) => part.width >= least.width)
    if (parts?.length) return { gap, room, parted: { from, to, parts }, pushed }
    if (!beside && (taken.left + taken.right === 0 || room >= least.width)) {
      // Nothing on the page itself keeps text below an object in the middle.
      return { gap, room, pushed, ...(isBelow && { parted: { from, to, parts: [{ left: from, width: room }] } }) }
    }
    isBelow ||= beside !== undefined
    top = nextFreeHeight(around, top)
  }
  return { gap: 0, room: width - left - right }
}

/** Fills the parts of a line one after the other. `measures` hears of each before its text is measured, and of its text. */
function placeParts(
  breaker: LineBreaker,
  { from, to, parts }: PartedRoom,
  offset: number,
  above: number,
  measures: (line: LineBeside, text?: TextLine) => void,
): readonly LinePart[] {
  const placed: LinePart[] = []
  let end = from
  for (const [index, { left, width }] of parts.entries()) {
    measures({ left, right: left })
    if (!breaker.hasMore || (placed.length > 0 && breaker.leastWidth > width)) break
    const room = { left, right: left + width, goesOn: index < parts.length - 1 }
    measures(room)
    const line = breaker.nextLine(width)
    measures(room, line)
    placed.push({ start: offset + line.start, end: offset + line.end, gap: left - end, width })
    end = left + width
  }
  const first = above > 0 ? placed.with(0, { ...placed[0]!, above }) : placed
  return first.with(-1, { ...first.at(-1)!, rest: to - end })
}

const tallestOf = (objects: readonly PlacedObject[]) =>
  Math.max(0, ...objects.map(({ isAlone, height }) => (isAlone ? 0 : height)))

const objectsBetween = (objects: readonly PlacedObject[], from: number, { start, end }: TextLine) =>
  objects.filter(({ offset }) => offset >= from + start && offset < from + end)

/** Objects make their line higher; those that stand alone take lines of their own above it. */
function heightWithObjects(
  heights: LineHeights,
  objects: readonly PlacedObject[],
  start: number,
  end: number,
  isFirst: boolean,
): LineHeight {
  const onLine = objects.filter(({ offset }) => offset >= start && offset < end)
  const alone = onLine.reduce((sum, one) => sum + (one.isAlone ? one.height : 0), 0)
  const reaches = onLine.map((one) => (one.isAlone ? 0 : one.height - (one.isText ? heights.descent : 0)))
  const depth = Math.max(0, ...onLine.map((one) => one.depth ?? 0))
  const { height, leading } = heights.of(start, end, isFirst, { above: Math.max(0, ...reaches), below: depth })
  // An equation is its paragraph's line. Pictures and boxes, which have no width here, leave an empty one below them.
  const isEquation =
    alone > 0 && onLine.length === end - start && onLine.every(({ isAlone, width }) => isAlone && width)
  return { height: isEquation ? Math.max(alone, height) : alone + height, leading }
}

/** Where lines end whose words the page hyphenates. */
function hyphenatedEnds(
  paragraph: LayoutPiece<ParagraphBlock>,
  styles: readonly WordStyle[],
  { paragraphFormat, textFormat }: ResolvedFormats,
  width: number,
  firstIndent: number,
): readonly number[] | undefined {
  const candidate = autoHyphenationText(paragraph, styles, paragraphFormat, textFormat)
  return candidate && hyphenatedLineEnds(candidate, width, width - firstIndent)
}

const estimatedWidth = (text: string, { fontSizePt = 10 }: TextFormat): number =>
  text.length * pointsToPx(fontSizePt) * 0.5

type PlacedObject = InlineObject & { readonly offset: number }

function placesOf(text: string, objects: readonly InlineObject[]): PlacedObject[] {
  let offset = -1
  return objects.map((object) => {
    offset = text.indexOf(OBJECT, offset + 1)
    return { ...object, offset }
  })
}

/** Objects count with their own width instead of that of the letter that stands for them. */
function withObjects(measure: RangeMeasure, objects: readonly PlacedObject[]): RangeMeasure {
  const sized = objects.filter(({ width }) => width !== undefined)
  if (sized.length === 0) return measure
  return (start, end) => {
    let width = 0
    let from = start
    for (const object of sized) {
      if (object.offset < start) continue
      if (object.offset >= end) break
      width += measure(from, object.offset) + object.width!
      from = object.offset + 1
    }
    return width + measure(from, end)
  }
}
