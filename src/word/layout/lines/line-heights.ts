import { symbolFontFamily } from '@/text/fonts'
import {
  type ParagraphBlock,
  type ParagraphFormat,
  resolveRunTextFormat,
  type TextFormat,
  type WordStyle,
} from '@/word/model'
import { fontReach, heightOf, type LineReach, LineSpacing, type SizedFont } from '../measure/line-reach'
import type { RunMeasurer } from '../measure/run-measurer'
import type { LayoutPiece } from '../piece'
import { pointsToPx } from '../rules/lengths'
import { resolveFontSlots } from '../rules/text-runs'
import { markerTextFormat } from './list-marker'

const NOTHING: LineReach = { above: 0, below: 0 }

export interface LineHeight {
  readonly height: number
  /** What may hang over the end of a page: the spacing below the letters, and the room for letters below an object. */
  readonly leading: number
}

/** How high the lines of a paragraph are: by its rule, the fonts in them, its marker and the grid of the page. */
export class LineHeights {
  /** A line without text. */
  readonly empty: LineHeight
  /** How far letters reach below the line, which objects stand on. */
  readonly descent: number
  private readonly spacing: LineSpacing
  private readonly mark: LineReach
  private readonly marker: LineReach | undefined

  constructor(
    paragraph: LayoutPiece<ParagraphBlock>,
    format: ParagraphFormat,
    private readonly textFormat: TextFormat,
    private readonly styles: readonly WordStyle[],
    private readonly measurer: RunMeasurer | undefined,
    gridPitch = 0,
  ) {
    this.spacing = new LineSpacing(paragraph, format, gridPitch)
    this.mark = fontReach(
      formatFont(resolveRunTextFormat(styles, paragraph.__paragraphMarkFormat, textFormat), textFormat),
    )
    const hasMarker = !!paragraph.numbering?.marker && !paragraph.__layoutContinuation
    this.marker = hasMarker ? fontReach(markerFont(styles, paragraph, textFormat)) : undefined
    this.descent = this.spacing.exact === undefined ? this.mark.below : 0
    this.empty = this.of(0, 0, false)
  }

  /** A line with nothing but the break that ends it. */
  ofBreak(format: TextFormat): LineHeight {
    const { spacing, styles, textFormat } = this
    const font = formatFont(resolveRunTextFormat(styles, format, textFormat), textFormat)
    return { height: heightOf(spacing.room(fontReach(font))), leading: 0 }
  }

  /** From one offset to another, with objects that stand on the line. */
  of(start: number, end: number, isFirst: boolean, objects: LineReach = NOTHING): LineHeight {
    const { spacing, mark, marker } = this
    const text = start < end ? this.measurer?.reachOfRange(start, end) : undefined
    const letters = text ?? mark
    const isObject = !text && objects.above > 0
    const room = isObject ? spacing.roomOfObject(objects.above, mark) : spacing.room(letters)
    if (spacing.exact !== undefined) {
      // Objects are shown whole, however tight the lines are.
      const height = Math.max(room.above, objects.above) + Math.max(room.below, objects.below)
      return { height: objects.above > 0 ? height : spacing.exact, leading: 0 }
    }
    // A marker may make its line higher, but never deeper.
    const above = Math.max(room.above, objects.above, isFirst && marker ? marker.above : 0)
    // Tight lines end above the foot of their letters.
    const below = objects.below > 0 ? Math.max(room.below, objects.below) : room.below
    const leading = isObject ? room.below : spacing.multiple > 1 ? room.below - letters.below : 0
    return { height: above + below, leading: below > room.below ? 0 : leading }
  }
}

/** The font of a format's Latin letters. */
export function formatFont(format: TextFormat, paragraph: TextFormat): SizedFont {
  const { fontSizePt = paragraph.fontSizePt ?? 10, bold = false, italic = false, baselineOffsetPt } = format
  const { ascii: family } = resolveFontSlots(format, paragraph)
  return { family, size: pointsToPx(fontSizePt), bold, italic, raise: pointsToPx(baselineOffsetPt) }
}

/** The font of a list's number or bullet. */
export function markerFont(styles: readonly WordStyle[], paragraph: ParagraphBlock, textFormat: TextFormat): SizedFont {
  const font = formatFont(markerTextFormat(styles, paragraph, textFormat), textFormat)
  return { ...font, family: symbolFontFamily(font.family, paragraph.numbering?.marker ?? '') }
}
