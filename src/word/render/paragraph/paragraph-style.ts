import type { CSSProperties } from 'vue'
import { officeFontCustomProperties } from '@/text/fonts'
import {
  collectTextSpans,
  colorCss,
  contrastingTextColor,
  inlineText,
  isEmptyInlines,
  type ParagraphBlock,
  type ResolvedFormats,
  resolveRunTextFormat,
  type TextFormat,
  type WordStyle,
} from '@/word/model'
import {
  type Exclusion,
  HAIR,
  isJustified,
  keepsWordsWhole,
  kerningMode,
  type LayoutPiece,
  resolveFontSlots,
} from '../../layout'
import { automaticColorCss, type Declarations, groundStyle, isAutomaticColor, pt, px, PX_PER_PT } from '../declarations'
import { decorationStyle, familyStyle } from '../runs/run-style'
import type { BlockSurroundings } from './block-surroundings'
import { borderOutset, effectiveParagraphBorders } from './borders'
import type { ParagraphLines } from './line-heights'

const EAST_ASIAN_MARK = /[\u2018-\u201d\u3001-\u301f\u30fb\uff08-\uff5d]/

const ALIGNMENTS: Readonly<Record<string, string>> = {
  both: 'justify',
  distribute: 'justify',
  thaiDistribute: 'justify',
  start: 'start',
  end: 'end',
}

export interface ParagraphLook {
  readonly paragraph: LayoutPiece<ParagraphBlock>
  readonly formats: ResolvedFormats
  readonly styles: readonly WordStyle[]
  readonly lines: ParagraphLines
  readonly surroundings: BlockSurroundings
  /** Nothing of it is seen, nor its end. */
  readonly isHidden: boolean
}

/** The declarations of a paragraph's element. */
export function paragraphBlockStyle(look: ParagraphLook): Declarations {
  const { paragraph, formats, styles, lines, surroundings } = look
  const { paragraphFormat: format, textFormat } = formats
  const mark = resolveRunTextFormat(styles, paragraph.__paragraphMarkFormat, textFormat)
  // Without text the place of the caret looks like the paragraph's mark.
  const isEmpty = isEmptyInlines(paragraph.children)
  const box: TextFormat = isEmpty && !paragraph.numbering ? mark : textFormat
  const slots = resolveFontSlots(box === mark ? (paragraph.__paragraphMarkFormat ?? {}) : {}, textFormat)
  const borders = effectiveParagraphBorders(paragraph, styles)
  const continues = paragraph.__layoutParagraphContinues === true
  const alignment = format.alignment && (ALIGNMENTS[format.alignment] ?? format.alignment)
  const isSpread = format.alignment === 'distribute' || (alignment === 'justify' && continues)
  const isContinued = paragraph.__layoutContinuation === true
  const { rightToLeft } = format
  const text = inlineText(paragraph.children)
  const hanging = hangingInside(look)
  const padded = rightToLeft ? 'padding-right' : 'padding-left'
  return {
    display: look.isHidden ? 'none' : undefined,
    ...familyStyle(slots.ascii),
    ...officeFontCustomProperties(slots, '--qrn-kit-docx-font-'),
    'font-size': pt(box.fontSizePt ?? 10),
    '--qrn-kit-docx-word-run-font-size': pt(textFormat.fontSizePt ?? 10),
    'font-weight': box.bold ? '700' : undefined,
    'font-style': box.italic ? 'italic' : undefined,
    'text-transform': box.allCaps ? 'uppercase' : undefined,
    'font-variant': box.smallCaps ? 'small-caps' : undefined,
    'font-kerning': kerningMode({}, box) === 'normal' ? 'normal' : undefined,
    'letter-spacing': box.characterSpacingPt ? pt(box.characterSpacingPt) : undefined,
    color:
      colorCss(box.color) ??
      contrastingTextColor(format.shading) ??
      (isAutomaticColor(box.color) ? automaticColorCss : undefined),
    ...groundStyle(format.shading),
    ...decorationStyle(box),
    'text-align': alignment,
    'word-break': keepsWordsWhole(text, format) ? 'keep-all' : undefined,
    // Marks that meet share their room in straight lines only.
    'text-spacing-trim': !isJustified(format) && EAST_ASIAN_MARK.test(text) ? 'space-all' : undefined,
    'text-align-last': isSpread ? 'justify' : undefined,
    direction: rightToLeft === undefined ? undefined : rightToLeft ? 'rtl' : 'ltr',
    ...sideMargins(
      look,
      borderOutset(borders, 'left') + (rightToLeft ? 0 : hanging),
      borderOutset(borders, 'right') + (rightToLeft ? hanging : 0),
    ),
    'text-indent':
      paragraph.__layoutFirstIndentPx !== undefined
        ? px(paragraph.__layoutFirstIndentPx)
        : format.firstLineIndentPt && !isContinued
          ? pt(format.firstLineIndentPt)
          : isEmpty && paragraph.__layoutPageExclusions
            ? // Without a width its line would find room beside objects that take the whole column.
              '1px'
            : undefined,
    'line-height': lines.height,
    'background-color': colorCss(format.shading),
    ...presetBorders(format.borderPreset, surroundings),
    ...surroundings.borders,
    ...(hanging > 0 && { [padded]: `calc(${surroundings.borders?.[padded] ?? '0pt'} + ${pt(hanging)})` }),
    ...frameStyle(paragraph.__layoutFrame),
    ...(surroundings.isCollapsed ? { height: '0', 'line-height': '0' } : spacing(lines, surroundings)),
    ...(paragraph.__layoutFrame && {
      'margin-bottom': px(paragraph.__layoutFrame.below - Math.max(0, lines.shiftPt) * PX_PER_PT),
    }),
    ...(paragraph.__layoutPlace && {
      position: 'absolute',
      top: px(paragraph.__layoutPlace.top),
      left: px(paragraph.__layoutPlace.left),
      right: px(paragraph.__layoutPlace.right),
      'margin-top': pt(lines.shiftPt),
      'margin-bottom': undefined,
    }),
    // Paragraphs that share their lines have no margins by which to move.
    ...(paragraph.__layoutInlineParagraphRun !== undefined &&
      lines.shiftPt !== 0 && { position: 'relative', top: pt(lines.shiftPt) }),
  }
}

/** A paragraph with text beside it. Those that follow each other stand below each other. */
function frameStyle(frame: LayoutPiece['__layoutFrame']): Declarations {
  if (!frame) return {}
  const { side, offset, width, distance } = frame
  const [near, far] = [px(offset), px(distance)]
  return {
    float: side,
    clear: side,
    width: px(width),
    'margin-left': side === 'left' ? near : far,
    'margin-right': side === 'left' ? far : near,
  }
}

/**
 * Keep places free beside the text, for objects that stand on the page. Those of one side share a float, since floats
 * would stand beside each other where the objects overlap.
 */
export const exclusionStyles = (
  exclusions: readonly Exclusion[] = [],
  columnPx = Infinity,
  /** How far the text around them stands from the column's edges, from which their widths count. */
  { left, right }: { readonly left: number; readonly right: number } = { left: 0, right: 0 },
  untilPx = Infinity,
): CSSProperties[] =>
  exclusionFloats(exclusions.flatMap(seenUntil(untilPx)), columnPx).map((style) =>
    style.float === 'left'
      ? { ...style, marginLeft: left ? px(-left) : undefined }
      : { ...style, marginRight: right ? px(-right) : undefined },
  )

/** What a paragraph keeps free itself: not what is above it, nor what the next one keeps free. */
const seenUntil =
  (untilPx: number) =>
  ({ top, bottom, ...one }: Exclusion): Exclusion[] =>
    top < untilPx && bottom > HAIR && (one.from ?? 0) < untilPx
      ? [{ ...one, top: top > 0 ? top + HAIR : 0, bottom: Math.min(bottom, untilPx) - HAIR }]
      : []

function exclusionFloats(exclusions: readonly Exclusion[], columnPx: number): CSSProperties[] {
  const filled = filledTop(exclusions, columnPx)
  const below = filled > 0 ? exclusions.filter(({ bottom }) => bottom > filled) : []
  if (below.length > 0) {
    // As a part of theirs it would be as wide down to the lowest one, and keep out the floats of other paragraphs.
    const [first, ...others] = exclusionFloats(below.map(loweredBy(filled)), columnPx)
    const top: CSSProperties = { float: 'left', width: px(columnPx), height: px(filled) }
    return first ? [top, { ...first, clear: 'left' }, ...others] : [top]
  }
  const sides = (['left', 'right'] as const).map((side) => exclusions.filter((one) => one.side === side))
  if (sides.reduce((sum, own) => sum + widest(own), 0) > columnPx) return exclusionSteps(sides, columnPx)
  const starts = [...new Set(exclusions.map(({ from = 0 }) => from))]
  // A float can't begin above an earlier one.
  const inOrder = starts
    .sort((a, b) => a - b)
    .flatMap((from) => sides.map((own) => own.filter((one) => (one.from ?? 0) === from)))
  return inOrder.flatMap((all) => {
    const from = all[0]?.from ?? 0
    const own = all.map((one) => ({ ...one, top: one.top - from, bottom: one.bottom - from }))
    const [first] = own
    if (!first || first.side === 'middle') return []
    const { side } = first
    const width = widest(own)
    const height = Math.max(...own.map(({ bottom }) => bottom))
    const inset = first.top > 0 ? `inset(${px(first.top)} 0 0 0)` : undefined
    const shapeOutside = own.length > 1 ? commonOutline(own, side, width) : inset
    const float: CSSProperties = { float: side, width: px(width), height: px(height), shapeOutside }
    return from > 0
      ? [
          { float: side, width: '0', height: px(from) },
          { ...float, clear: side },
        ]
      : [float]
  })
}

/** How far down from its top objects fill the column. */
const filledTop = (exclusions: readonly Exclusion[], columnPx: number): number =>
  Math.max(
    0,
    ...exclusions
      .filter(({ side, top, width }) => side !== 'middle' && top <= 0 && width >= columnPx)
      .map(({ bottom }) => bottom),
  )

const loweredBy =
  (y: number) =>
  ({ top, bottom, from = 0, ...one }: Exclusion): Exclusion => ({
    ...one,
    top: Math.max(0, top - y),
    bottom: bottom - y,
    from: Math.max(0, from - y),
  })

const widest = (exclusions: readonly Exclusion[]): number => Math.max(0, ...exclusions.map(({ width }) => width))

/** Two floats that don't fit beside each other would stand below each other: at each height they are as wide as needed. */
function exclusionSteps(sides: readonly (readonly Exclusion[])[], columnPx: number): CSSProperties[] {
  const edges = new Set([0, ...sides.flat().flatMap(({ top, bottom }) => [top, bottom])])
  const heights = [...edges].sort((a, b) => a - b)
  return heights.slice(1).flatMap((end, index) => {
    const start = heights[index]!
    const [left, right] = sides.map((own) => widest(own.filter((one) => one.top < end && one.bottom > start)))
    const step = (float: 'left' | 'right', width: number): CSSProperties => ({
      float,
      clear: index > 0 ? float : undefined,
      width: px(width),
      height: px(end - start),
    })
    // The page would keep an earlier width rather than take a negative one.
    return [step('left', left!), step('right', Math.max(0, Math.min(right!, columnPx - left!)))]
  })
}

function commonOutline(exclusions: readonly Exclusion[], side: 'left' | 'right', width: number): string {
  const heights = [...new Set(exclusions.flatMap(({ top, bottom }) => [top, bottom]))].sort((a, b) => a - b)
  const at = (reach: number, y: number) => `${px(side === 'left' ? reach : width - reach)} ${px(y)}`
  const steps = heights.slice(1).flatMap((end, index) => {
    const start = heights[index]!
    const reach = Math.max(
      0,
      ...exclusions.filter((one) => one.top < end && one.bottom > start).map((one) => one.width),
    )
    return [at(reach, start), at(reach, end)]
  })
  return `polygon(${[at(0, heights[0]!), ...steps, at(0, heights.at(-1)!)].join(', ')}) border-box`
}

/** Beside an object a word isn't broken: it goes below, unless it is too long for the paragraph itself. */
export function keepsWordsBeside(
  { children }: ParagraphBlock,
  { textFormat: { fontSizePt = 10 }, paragraphFormat: { leftIndentPt = 0, rightIndentPt = 0 } }: ResolvedFormats,
  widthPx: number,
): boolean {
  const sizes = collectTextSpans(children).map(({ format }) => format.fontSizePt ?? fontSizePt)
  // Hardly a letter is wider than it is high.
  const most = Math.floor((widthPx / PX_PER_PT - leftIndentPt - rightIndentPt) / Math.max(fontSizePt, ...sizes))
  return inlineText(children)
    .split(/\s+/)
    .every((word) => word.length <= most)
}

/** The letters of all lines move together, without moving what follows. */
function spacing(
  { shiftPt }: ParagraphLines,
  { abovePt = 0, belowPt = 0, loweredAbovePt = 0, isJoined, borders }: BlockSurroundings,
): Declarations {
  const inside = (side: 'top' | 'bottom', own: number) => {
    const border = Number.parseFloat(String(borders?.[`padding-${side}`] ?? 0))
    return own || border ? pt(Math.max(0, border + own)) : undefined
  }
  const own = abovePt + shiftPt
  // Where the paragraph above ends with a negative margin as well, the page would take the larger one only.
  const above = own < 0 ? own - loweredAbovePt : own
  const below = belowPt - Math.max(0, shiftPt)
  return {
    'margin-top': isJoined || !above ? undefined : pt(above),
    'padding-top': inside('top', isJoined ? above : 0),
    'padding-bottom': inside('bottom', Math.max(0, -shiftPt)),
    'margin-bottom': below ? pt(below) : undefined,
  }
}

/** Borders on the sides stand outside the text, which keeps its indents. */
function sideMargins({ formats }: ParagraphLook, left: number, right: number): Declarations {
  const { leftIndentPt = 0, rightIndentPt = 0, rightToLeft } = formats.paragraphFormat
  const [atLeft, atRight] = rightToLeft ? [rightIndentPt, leftIndentPt] : [leftIndentPt, rightIndentPt]
  return {
    '--qrn-kit-docx-word-paragraph-left-indent': pt(atLeft),
    'margin-left': atLeft - left ? pt(atLeft - left) : undefined,
    'margin-right': atRight - right ? pt(atRight - right) : undefined,
  }
}

/** Ground and frame begin where the first line does, so that a list's numbers stand inside. Points before the text. */
function hangingInside({ formats, surroundings: { borders = {} } }: ParagraphLook): number {
  const { firstLineIndentPt = 0, shading, borderPreset } = formats.paragraphFormat
  const hasFrame = borderPreset === 'box' || (borders['border-left'] ?? 'none') !== 'none'
  // Lines above and below reach over the indent by themselves.
  const isSeen = hasFrame || (shading !== undefined && !borders['border-image-source'])
  return isSeen ? Math.max(0, -firstLineIndentPt) : 0
}

function presetBorders(preset: string | undefined, { borders }: BlockSurroundings): Declarations {
  if (!preset || Object.keys(borders ?? {}).length > 0) return {}
  const line = '1px solid currentColor'
  if (preset === 'box') return { border: line }
  if (preset === 'bottom') return { 'border-bottom': line }
  return preset === 'top-bottom' ? { 'border-top': line, 'border-bottom': line } : {}
}
