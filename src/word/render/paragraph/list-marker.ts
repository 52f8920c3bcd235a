/*
 * Works out the text and the declarations of a paragraph's number or bullet. One function decides
 * whether there is anything to draw and picks the glyph; the other builds the style from the
 * marker's own format, from layout's measure of the first line and, where given, from the
 * paragraph's line heights.
 */
import { officeFontCustomProperties } from '@/text/fonts'
import {
  colorCss,
  type ParagraphBlock,
  type ParagraphFormat,
  type ResolvedFormats,
  type TextFormat,
  type WordStyle,
} from '@/word/model'
import {
  bulletMarkerGlyph,
  firstLineStart,
  type LayoutPiece,
  MARKER_OVERHANG,
  markerTextFormat,
  resolveFontSlots,
} from '../../layout'
import { automaticColorCss, type Declarations, isAutomaticColor, pt, px, PX_PER_PT } from '../declarations'
import type { ParagraphLines } from './line-heights'
import { familyStyle } from '../runs/run-style'

/** The number or bullet as it is drawn. */
export interface ListMarker {
  readonly text: string
  readonly style: Declarations
}

export function listMarker(
  styles: readonly WordStyle[],
  paragraph: LayoutPiece<ParagraphBlock>,
  { paragraphFormat, textFormat }: ResolvedFormats,
  lines?: ParagraphLines,
): ListMarker | undefined {
  const { numbering } = paragraph
  if (!numbering) return undefined
  const format = markerTextFormat(styles, paragraph, textFormat)
  const glyph = bulletMarkerGlyph(paragraph, format.fontSlots?.ascii ?? format.fontFamily)
  const text = `${glyph?.text ?? numbering.marker}${numbering.suffix === 'space' ? ' ' : ''}`
  // An empty marker is dropped only without a space after it: with the suffix 'space' the text is
  // ' ' and is still drawn.
  if (!text) return undefined
  const style = listMarkerStyle(styles, paragraph, paragraphFormat, textFormat, lines)
  if (!glyph) return { text, style }
  // The glyph's family is spread last, so that it replaces the one that the marker's format asked
  // for.
  return { text, style: { ...style, ...familyStyle(glyph.unicodeFont ?? textFormat.fontFamily) } }
}

/** A marker takes the room up to the text of the first line, so that lines begin where layout measured them. */
export function listMarkerStyle(
  styles: readonly WordStyle[],
  paragraph: LayoutPiece<ParagraphBlock>,
  paragraphFormat: ParagraphFormat,
  textFormat: TextFormat,
  lines?: ParagraphLines,
): Declarations {
  const format = markerTextFormat(styles, paragraph, textFormat)
  const slots = resolveFontSlots(format, textFormat)
  const { suffix } = paragraph.numbering ?? {}
  // Here the text follows the marker directly, so the box gets no least width. Any other suffix,
  // even a missing one, reserves the room up to the text.
  const followsText = suffix === 'space' || suffix === 'nothing'
  const indent = (paragraphFormat.firstLineIndentPt ?? 0) * PX_PER_PT
  // Both count in pixels, as `indent` does. With the marker at -30, the text at 0 and an indent of
  // -24, the box is at least 30 wide plus the overhang, and its margin is -6: only the difference
  // from the indent is added.
  const { markerPx, textPx } = firstLineStart(paragraph, styles, paragraphFormat, textFormat)
  // Lines in parts are as wide as their column already.
  const more = paragraph.__layoutLineParts ? 0 : MARKER_OVERHANG
  return {
    ...familyStyle(slots.ascii),
    ...officeFontCustomProperties(slots, '--qrn-kit-docx-font-'),
    'font-size': format.fontSizePt ? pt(format.fontSizePt) : undefined,
    'font-weight': format.bold ? '700' : '400',
    'font-style': format.italic ? 'italic' : 'normal',
    color: isAutomaticColor(format.color) ? automaticColorCss : colorCss(format.color),
    'min-width': followsText ? undefined : px(textPx - markerPx + more),
    'margin-inline-start': markerPx === indent ? undefined : px(markerPx - indent),
    'line-height': lines?.markerHeight,
    'margin-top': lines?.markerAbovePx && px(lines.markerAbovePx),
    position: format.baselineOffsetPt && 'relative',
    top: format.baselineOffsetPt && pt(-format.baselineOffsetPt),
  }
}
