import {
  lineHeightRule,
  type ParagraphBlock,
  type ParagraphFormat,
  resolveParagraphFormats,
  type TextFormat,
  type WordStyle,
} from '@/word/model'
import { createRunMeasurer, type RunMeasurer } from '../measure/run-measurer'
import type { LayoutPiece } from '../piece'
import { lineHeightFactor } from '../rules/line-metrics'
import { inlineObjectHeights, pictureLinePlan } from '../rules/objects'
import { flattenMeasurePieces, inlineOffsetText, type MeasurePiece } from '../rules/offset-text'
import { bulletMarkerGlyph } from '../rules/symbols'
import { resolveFontSlots } from '../rules/text-runs'
import { breakLines } from './line-breaker'
import { measureWithTabs } from './tab-measure'

export interface PlannedLine {
  readonly start: number
  /** Behind its spaces, or behind the line break that ends it. */
  readonly end: number
  readonly height: number
  /** Part of the height that a multiple of single spacing adds. It may hang over the end of a page. */
  readonly leading?: number
}

export interface ParagraphPlan {
  /** Offsets count the paragraph's text. */
  readonly lines: readonly PlannedLine[]
  /** Of all lines, without the space before and after. */
  readonly height: number
}

const PX_PER_PT = 96 / 72
const NARROWEST = 8

/** Breaks a paragraph into lines, as the page will. `width` is that of the column; `gridPitch` of the lines it snaps to. */
export function planParagraph(
  paragraph: LayoutPiece<ParagraphBlock>,
  width: number,
  styles: readonly WordStyle[],
  view: string,
  gridPitch?: number,
): ParagraphPlan {
  const { paragraphFormat: format, textFormat } = resolveParagraphFormats(styles, paragraph)
  const text = inlineOffsetText(paragraph.children, view)
  const pictures = pictureLinePlan(paragraph, width, styles, view, text)
  if (pictures) return planOf(pictures.map((line, index) => ({ start: pictures[index - 1]?.end ?? 0, ...line })))

  const pieces = flattenMeasurePieces(paragraph.children, view, styles, textFormat)
  const measurer = createRunMeasurer(pieces, textFormat, { isGeneratedList: paragraph.generatedList !== undefined })
  const room = Math.max(NARROWEST, width - ((format.leftIndentPt ?? 0) + (format.rightIndentPt ?? 0)) * PX_PER_PT)
  const firstIndent = paragraph.__layoutContinuation ? 0 : firstLineTextStartPx(paragraph, styles, format, textFormat)
  const heightOf = lineHeights(paragraph, format, textFormat, measurer, gridPitch)
  const objects = inlineObjectHeights(paragraph.children, view)
  const lines: PlannedLine[] = []
  let offset = 0
  let object = 0
  for (const [index, segment] of text.split('\n').entries()) {
    const measure = (start: number, end: number) =>
      measurer?.width(offset + start, offset + end) ?? estimatedWidth(segment.slice(start, end), textFormat)
    const isFirst = index === 0
    const broken = breakLines({
      text: segment,
      width: room,
      firstWidth: isFirst ? Math.max(NARROWEST, room - firstIndent) : room,
      measure: measureWithTabs(segment, measure, format, isFirst ? firstIndent : 0, room),
    })
    for (const { start, end } of broken) {
      const count = segment.slice(start, end).split('\ufffc').length - 1
      const tallest = Math.max(0, ...objects.slice(object, object + count))
      object += count
      lines.push({
        start: offset + start,
        end: offset + end,
        height: Math.max(tallest, heightOf(offset + start, offset + end)),
      })
    }
    offset += segment.length + 1
    // The break belongs to the line that it ends.
    const last = lines.at(-1)!
    if (offset <= text.length) lines[lines.length - 1] = { ...last, end: offset }
  }
  return planOf(lines)
}

const planOf = (lines: readonly PlannedLine[]): ParagraphPlan => ({
  lines,
  height: lines.reduce((sum, { height }) => sum + height, 0),
})

const estimatedWidth = (text: string, { fontSizePt = 10 }: TextFormat): number =>
  text.length * fontSizePt * PX_PER_PT * 0.5

/** How high each line is, by the paragraph's rule, the fonts in it and the grid of the page. */
function lineHeights(
  paragraph: ParagraphBlock,
  format: ParagraphFormat,
  textFormat: TextFormat,
  measurer: RunMeasurer | undefined,
  gridPitch: number | undefined,
): (start: number, end: number) => number {
  const rule = lineHeightRule(paragraph, format)
  if (rule?.rule === 'exact') return () => rule.pt * PX_PER_PT
  const multiple = rule ? 1 : (format.lineSpacing ?? 1)
  const { fontSizePt = 10, bold, italic } = { ...textFormat, ...paragraph.__paragraphMarkFormat }
  const family = resolveFontSlots(paragraph.__paragraphMarkFormat ?? {}, textFormat).ascii
  const own = fontSizePt * PX_PER_PT * lineHeightFactor(family, bold, italic)
  const natural = (start: number, end: number) =>
    (start < end ? measurer?.lineHeightForRange(start, end, 0, 1) : undefined) || own
  const least = (rule?.pt ?? 0) * PX_PER_PT
  const snaps = gridPitch !== undefined && gridPitch > 0 && format.__snapToGrid !== false
  return (start, end) => {
    const height = natural(start, end)
    const onGrid = snaps ? Math.ceil(height / gridPitch - 0.001) * gridPitch : height
    return Math.max(least, onGrid * multiple)
  }
}

/** Where the text of the first line starts, from the left indent: behind the marker of a list. */
export function firstLineTextStartPx(
  paragraph: ParagraphBlock,
  styles: readonly WordStyle[],
  format: ParagraphFormat,
  textFormat: TextFormat,
): number {
  const indent = (format.firstLineIndentPt ?? 0) * PX_PER_PT
  const { numbering } = paragraph
  if (!numbering) return indent
  const marker: TextFormat = { ...textFormat, ...paragraph.__paragraphMarkFormat, ...numbering.__textFormat }
  const glyph = bulletMarkerGlyph(paragraph, marker.fontSlots?.ascii ?? marker.fontFamily)
  const { fontSlots: _, ...plain } = marker
  const drawn = glyph?.unicodeFont ? { ...plain, fontFamily: glyph.unicodeFont } : marker
  const text = `${glyph?.text ?? numbering.marker}${numbering.suffix === 'space' ? ' ' : ''}`
  const piece: MeasurePiece = { text, format: drawn }
  const width =
    createRunMeasurer([piece], drawn)?.width(0, text.length) ?? text.length * (marker.fontSizePt ?? 10) * 0.8
  if (numbering.suffix === 'space' || numbering.suffix === 'nothing') return indent + width
  const own = numbering.__tabStopPt
  const hasOwn =
    own === undefined || (format.tabStops ?? []).some(({ positionPt }) => Math.abs(positionPt - own) < 0.05)
  const tabStops = hasOwn
    ? format.tabStops
    : [...(format.tabStops ?? []), { positionPt: own, alignment: 'left' as const }]
  const measure = measureWithTabs('\t', () => 0, { ...format, ...(tabStops && { tabStops }) }, indent + width, Infinity)
  return indent + width + measure(0, 1, true)
}
