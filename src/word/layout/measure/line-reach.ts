import { entryOfFont, expandFontFamilyStack } from '@/text/fonts'
import { lineHeightRule, type ParagraphBlock, type ParagraphFormat } from '@/word/model'
import { pointsToPx } from '../rules/lengths'
import { firstFontFamily, lineHeightFactor } from '../rules/line-metrics'
import { type DrawnExtent, measurementState } from './measurement-state'
import { measuringContext } from './text-width'

/** How far something reaches above and below the line that letters stand on. Pixels. */
export interface LineReach {
  readonly above: number
  readonly below: number
}

export interface SizedFont {
  readonly family: string
  /** Pixels. */
  readonly size: number
  readonly bold?: boolean
  readonly italic?: boolean
  /** Pixels above the line where the letters stand; negative for lowered ones. */
  readonly raise?: number
}

/** How far letters reach below the line, in ems, with what the font leaves free there. */
const DESCENTS: ReadonlyMap<string, number> = new Map(
  (
    [
      [0.207, 'tahoma'],
      [0.21, 'verdana'],
      [0.211, 'wingdings'],
      [0.212, 'arial', 'helvetica'],
      [0.216, 'times new roman', 'times'],
      [0.219, 'georgia'],
      [0.22, 'symbol'],
      [0.222, 'cambria', 'trebuchet ms'],
      [0.251, 'consolas', 'segoe ui', 'segoe ui symbol', 'segoe ui historic'],
      [0.269, 'calibri', 'calibri light', 'aptos'],
      [0.289, 'simsun', '宋体', 'nsimsun', '新宋体', 'simhei', '黑体', 'fangsong', '仿宋', 'kaiti', '楷体'],
      [0.289, 'ms mincho', 'ms pmincho', 'ｍｓ 明朝', 'ｍｓ ｐ明朝', 'ms gothic', 'ms pgothic', 'ｍｓ ゴシック'],
      [0.291, 'batang', '바탕', 'gulim', '굴림', 'dotum', '돋움', 'mingliu', 'pmingliu', '新細明體'],
      [0.3, 'courier new', 'courier'],
      [0.442, 'malgun gothic', '맑은 고딕'],
      [0.46, 'microsoft yahei', '微软雅黑'],
      [0.665, 'meiryo', 'メイリオ'],
    ] as const
  ).flatMap(([descent, ...keys]) => keys.map((key) => [key, descent] as const)),
)

/** How high and deep the page draws a font, in whole pixels. */
export function drawnExtent(
  { family, size, bold, italic }: SizedFont,
  stack = expandFontFamilyStack(family),
): DrawnExtent | undefined {
  const context = measuringContext()
  if (!context) return undefined
  const { extents, stacks } = measurementState()
  const font = `${italic ? 'italic ' : ''}${bold ? 'bold ' : ''}${size}px ${stack}`
  let extent = extents.get(font)
  if (!extent) {
    context.font = font
    const { fontBoundingBoxAscent, fontBoundingBoxDescent } = context.measureText('x')
    extent = { ascent: Math.round(fontBoundingBoxAscent), descent: Math.round(fontBoundingBoxDescent) }
    extents.set(font, extent)
    stacks.add(font)
  }
  return extent
}

/** The room of a font's letters in a line set solid. */
export function fontReach(font: SizedFont): LineReach {
  const { family, size, bold, italic, raise = 0 } = font
  const height = size * lineHeightFactor(family, bold, italic)
  const descent = entryOfFont(DESCENTS, firstFontFamily(family) ?? '')
  let below: number
  if (descent !== undefined) below = size * descent
  else {
    // A font that is drawn itself says it best.
    const drawn = drawnExtent(font)
    below = drawn ? (height - drawn.ascent + drawn.descent) / 2 : height * 0.2
  }
  return { above: height - below + raise, below: below - raise }
}

export const heightOf = ({ above, below }: LineReach): number => above + below

/** A line that holds both. */
export const joinedReach = (one: LineReach | undefined, other: LineReach): LineReach =>
  one ? { above: Math.max(one.above, other.above), below: Math.max(one.below, other.below) } : other

const wholeSteps = (height: number, pitch: number): number => Math.ceil(height / pitch - 0.001) * pitch

/** What a paragraph's line spacing, or the grid of the page, makes of the room that letters take. */
export class LineSpacing {
  /** The height of all lines, whatever stands in them. */
  readonly exact: number | undefined
  readonly least: number
  readonly multiple: number
  readonly pitch: number

  constructor(paragraph: ParagraphBlock, format: ParagraphFormat, gridPitch = 0) {
    const rule = lineHeightRule(paragraph, format)
    this.exact = rule?.rule === 'exact' ? pointsToPx(rule.pt) : undefined
    this.least = pointsToPx(rule?.pt)
    this.multiple = rule ? 1 : (format.lineSpacing ?? 1)
    this.pitch = format.__snapToGrid === false ? 0 : gridPitch
  }

  /**
   * Letters stand at the top of wide lines and at the foot of those that have a least height. `deepest` is how far the
   * deepest letters of the paragraph reach, so that lines with other fonts in them stay as high as they must.
   */
  room({ above, below }: LineReach, deepest = below): LineReach {
    const { exact, least, multiple, pitch } = this
    if (exact !== undefined) return { above: 0.8 * exact, below: 0.2 * exact }
    if (least <= 0 && pitch <= 0) return { above, below: below + (multiple - 1) * (above + below) }
    const natural = above + deepest
    // Small letters don't take another line of the grid for what others reach down elsewhere.
    if (pitch > 0 && wholeSteps(above + below, pitch) < wholeSteps(natural, pitch)) return this.room({ above, below })
    const height = Math.max(least, pitch > 0 ? wholeSteps(natural, pitch) : natural)
    return { above: height - deepest, below: deepest + (multiple - 1) * height }
  }

  /** The room of an object in a line without letters. Such that could stand there have their room below it. */
  roomOfObject(height: number, letters: LineReach): LineReach {
    const { above, below } = letters
    if (this.exact !== undefined) return this.room({ above: height, below })
    if (this.pitch > 0) return { above: wholeSteps(height, this.pitch), below: 0 }
    if (this.least > 0) return { above: Math.max(this.least, height), below: 0 }
    return { above: Math.max(height, above), below: below + this.extraBelow(letters) }
  }

  /** What wide lines have below their letters. */
  extraBelow({ above, below }: LineReach): number {
    return Math.max(0, this.multiple - 1) * (above + below)
  }
}
