import {
  lineHeightRule,
  type ParagraphBlock,
  type ParagraphFormat,
  resolveRunTextFormat,
  type TextFormat,
  type WordStyle,
} from '@/word/model'
import type { RunMeasurer } from '../measure/run-measurer'
import type { LayoutPiece } from '../piece'
import { pointsToPx } from '../rules/lengths'
import { lineHeightFactor } from '../rules/line-metrics'
import { resolveFontSlots } from '../rules/text-runs'
import { markerTextFormat } from './list-marker'
import { descentOf, mixedHeight, type SizedFont } from './mixed-height'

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
  private readonly exact: LineHeight | undefined
  private readonly least: number
  private readonly multiple: number
  private readonly pitch: number
  private readonly markFont: SizedFont
  private readonly marker: SizedFont | undefined

  constructor(
    paragraph: LayoutPiece<ParagraphBlock>,
    format: ParagraphFormat,
    textFormat: TextFormat,
    styles: readonly WordStyle[],
    private readonly measurer: RunMeasurer | undefined,
    gridPitch = 0,
  ) {
    const rule = lineHeightRule(paragraph, format)
    this.exact = rule?.rule === 'exact' ? { height: pointsToPx(rule.pt), leading: 0 } : undefined
    this.least = pointsToPx(rule?.pt)
    this.multiple = rule ? 1 : (format.lineSpacing ?? 1)
    this.pitch = format.__snapToGrid === false ? 0 : gridPitch
    this.markFont = fontOf(resolveRunTextFormat(styles, paragraph.__paragraphMarkFormat, textFormat), textFormat)
    const hasMarker = !!paragraph.numbering?.marker && !paragraph.__layoutContinuation
    this.marker = hasMarker ? fontOf(markerTextFormat(styles, paragraph, textFormat), textFormat) : undefined
    this.descent = this.exact ? 0 : descentOf(this.markFont)
    this.empty = this.spaced(heightOf(this.markFont))
  }

  /** From one offset to another, with objects that stand on the line. */
  of(start: number, end: number, isFirst: boolean, objectHeight = 0): LineHeight {
    if (this.exact) return this.exact
    const text = start < end ? this.measurer?.lineHeightForRange(start, end, 0, 1) : undefined
    let height = text || heightOf(this.markFont)
    if (isFirst && this.marker) height = Math.max(height, mixedHeight(this.markFont, this.marker))
    const line = this.spaced(height)
    if (objectHeight <= 0 || objectHeight + this.descent <= line.height) return line
    if (this.pitch > 0 && !text) return { height: wholeSteps(objectHeight, this.pitch), leading: 0 }
    return { height: objectHeight + this.descent, leading: text ? 0 : this.descent }
  }

  private spaced(natural: number): LineHeight {
    if (this.exact) return this.exact
    const height = this.pitch > 0 ? wholeSteps(natural, this.pitch) : natural
    const spaced = Math.max(this.least, height * this.multiple)
    return { height: spaced, leading: this.multiple > 1 ? Math.max(0, spaced - height) : 0 }
  }
}

const wholeSteps = (height: number, pitch: number): number => Math.ceil(height / pitch - 0.001) * pitch

function fontOf(format: TextFormat, paragraph: TextFormat): SizedFont {
  const { fontSizePt = paragraph.fontSizePt ?? 10, bold = false, italic = false } = format
  return { family: resolveFontSlots(format, paragraph).ascii, size: pointsToPx(fontSizePt), bold, italic }
}

const heightOf = ({ family, size, bold, italic }: SizedFont): number => size * lineHeightFactor(family, bold, italic)
