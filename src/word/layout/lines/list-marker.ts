import {
  clearsTabStop,
  mergeFormats,
  type ParagraphBlock,
  type ParagraphFormat,
  resolveRunTextFormat,
  tabAlignmentFraction,
  type TextFormat,
  type WordStyle,
} from '@/word/model'
import { createRunMeasurer } from '../measure/run-measurer'
import { pointsToPx } from '../rules/lengths'
import type { MeasurePiece } from '../rules/offset-text'
import { bulletMarkerGlyph } from '../rules/symbols'
import { layoutSettings } from '../settings'
import { measureWithTabs } from './tab-measure'

/** What a list's number or bullet takes its look from: the paragraph's mark and the list's level. */
export function markerTextFormat(
  styles: readonly WordStyle[],
  paragraph: ParagraphBlock,
  textFormat: TextFormat,
): TextFormat {
  const mark = resolveRunTextFormat(styles, paragraph.__paragraphMarkFormat)
  return mergeFormats<TextFormat>(textFormat, mark, paragraph.numbering?.__textFormat)
}

/**
 * Pixels that a drawn marker takes beyond the start of its text. With less, one that hangs before its text would stand
 * alone beside objects that leave no room at all.
 */
export const MARKER_OVERHANG = 0.05

/** Where the text of the first line starts, from the left indent: behind the marker of a list. */
export const firstLineTextStartPx = (...facts: Parameters<typeof firstLineStart>): number =>
  firstLineStart(...facts).textPx

/** Where the marker starts and ends and the text of the first line starts, from the left indent. */
export function firstLineStart(
  paragraph: ParagraphBlock,
  styles: readonly WordStyle[],
  format: ParagraphFormat,
  textFormat: TextFormat,
): { readonly markerPx: number; readonly markerEndPx: number; readonly textPx: number } {
  const indent = pointsToPx(format.firstLineIndentPt)
  const { numbering } = paragraph
  if (!numbering) return { markerPx: indent, markerEndPx: indent, textPx: indent }
  const marker = markerTextFormat(styles, paragraph, textFormat)
  const glyph = bulletMarkerGlyph(paragraph, marker.fontSlots?.ascii ?? marker.fontFamily)
  const { fontSlots: _, ...plain } = marker
  const drawn = glyph?.unicodeFont ? { ...plain, fontFamily: glyph.unicodeFont } : marker
  const text = `${glyph?.text ?? numbering.marker}${numbering.suffix === 'space' ? ' ' : ''}`
  const piece: MeasurePiece = { text, format: drawn }
  const width =
    createRunMeasurer([piece], drawn)?.width(0, text.length) ?? text.length * (marker.fontSizePt ?? 10) * 0.8
  // A number may also end at the indent, or have its middle there.
  const markerPx = indent - width * tabAlignmentFraction(numbering.alignment ?? 'left')
  const markerEndPx = markerPx + width
  if (numbering.suffix === 'space' || numbering.suffix === 'nothing')
    return { markerPx, markerEndPx, textPx: markerEndPx }
  const own = numbering.__tabStopPt
  const hasOwn =
    own === undefined ||
    (format.tabStops ?? []).some(({ positionPt }) => Math.abs(positionPt - own) < 0.05) ||
    clearsTabStop(styles, paragraph, own)
  const tabStops = hasOwn
    ? format.tabStops
    : [...(format.tabStops ?? []), { positionPt: own, alignment: 'left' as const }]
  const measure = measureWithTabs('\t', () => 0, { ...format, ...(tabStops && { tabStops }) }, markerEndPx, Infinity)
  const stopPx = markerEndPx + measure(0, 1, true)
  // The hanging indent is a stop too: the nearer one counts.
  const isIndentNearer = markerEndPx < -0.01 && stopPx > 0 && !layoutSettings().ignoresIndentAsNumberingTab
  return { markerPx, markerEndPx, textPx: isIndentNearer ? 0 : stopPx }
}
