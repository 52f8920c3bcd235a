import {
  type ParagraphBlock,
  type ParagraphBorder,
  paragraphStyleId,
  resolveParagraphFormats,
  type WordBlock,
  type WordStyle,
} from '@/word/model'
import { colorCss, type Declarations, pt } from '../declarations'

const SIDES = ['top', 'right', 'bottom', 'left'] as const

export const isVisibleBorder = ({ val }: ParagraphBorder): boolean => val !== 'none' && val !== 'nil'

/** A paragraph's own borders, else those of the nearest style that has any. */
export function effectiveParagraphBorders(
  paragraph: ParagraphBlock,
  styles: readonly WordStyle[],
  preset?: string,
): readonly ParagraphBorder[] | undefined {
  const borders = ownOrInherited(paragraph, styles)
  if (!borders || preset === undefined) return borders
  const sides = borders.filter(isVisibleBorder).map(({ side }) => side)
  const isExactly = (...wanted: string[]) =>
    sides.length === wanted.length && wanted.every((side) => sides.includes(side as never))
  const matches = { none: isExactly(), box: isExactly(...SIDES), bottom: isExactly('bottom') }[preset]
  return matches ? borders : undefined
}

function ownOrInherited(paragraph: ParagraphBlock, styles: readonly WordStyle[]) {
  if (paragraph.__paragraphBorders) return paragraph.__paragraphBorders
  if (paragraph.format.borderPreset) return undefined
  const visited = new Set<string>()
  let id: string | undefined = paragraphStyleId(paragraph, styles)
  while (id !== undefined && !visited.has(id)) {
    visited.add(id)
    const style = styles.find((one) => one.id === id)
    if (style?.__paragraphBorders) return style.__paragraphBorders
    if (style?.paragraphFormat?.borderPreset) return undefined
    id = style?.basedOn
  }
  return undefined
}

const lineStyle = (kind: string): string => {
  if (kind === 'double' || /^(?:thin|thick|triple)/.test(kind)) return 'double'
  if (kind.includes('dot')) return 'dotted'
  return /dash/i.test(kind) ? 'dashed' : 'solid'
}

/** Points; a hair line is still seen, and two lines need room between them. */
const borderWidth = ({ sz = 4, val }: ParagraphBorder): number =>
  Math.max(lineStyle(val) === 'double' ? 2.25 : 0.25, Math.min(sz, 96) / 8)

function borderCss(border: ParagraphBorder | undefined): string {
  if (!border || !isVisibleBorder(border)) return 'none'
  const color = colorCss(border.color) ?? themeColor(border) ?? '#000'
  return `${pt(borderWidth(border))} ${lineStyle(border.val)} ${color}`
}

const themeColor = ({ themeColor: slot }: ParagraphBorder): string | undefined =>
  slot && /^\w+$/.test(slot) ? `var(--qrn-kit-docx-${slot}-color, #000)` : undefined

export function borderSidesCss(borders: readonly ParagraphBorder[]): Declarations {
  const style: Record<string, string> = {}
  for (const border of borders) {
    const { side, space = 0 } = border
    if (side === 'between') continue
    style[`border-${side}`] = borderCss(border)
    if (space > 0 && isVisibleBorder(border)) style[`padding-${side}`] = pt(space)
  }
  return style
}

const lookOf = ({
  side,
  val,
  sz = 4,
  space = 0,
  color = 'auto',
  themeColor: theme,
  themeTint,
  themeShade,
}: ParagraphBorder) => JSON.stringify([side, val, sz, space, color.toLowerCase(), theme, themeTint, themeShade])

interface Bordered {
  readonly paragraph: ParagraphBlock
  readonly borders: readonly ParagraphBorder[]
}

/** Borders and edges by which Word decides whether two neighbours stand in one box. */
function groupKey({ paragraph, borders }: Bordered, styles: readonly WordStyle[]): string {
  const { paragraphFormat: format } = resolveParagraphFormats(styles, paragraph)
  const { leftIndentPt = 0, rightIndentPt = 0, firstLineIndentPt = 0, shading } = format
  const looks = borders.filter((border) => isVisibleBorder(border) && border.side !== 'between').map(lookOf)
  return JSON.stringify([leftIndentPt + Math.min(0, firstLineIndentPt), rightIndentPt, shading, looks.toSorted()])
}

const borderedOf = (block: WordBlock | undefined, styles: readonly WordStyle[]): Bordered | undefined => {
  if (block?.type !== 'paragraph') return undefined
  const borders = effectiveParagraphBorders(block, styles)
  return borders?.some(isVisibleBorder) ? { paragraph: block, borders } : undefined
}

/** Whether two paragraphs that follow each other share one box, with a line between them at most. */
export function sharesBorders(
  upper: WordBlock | undefined,
  lower: WordBlock | undefined,
  styles: readonly WordStyle[],
): boolean {
  const below = borderedOf(lower, styles)
  const above = below && borderedOf(upper, styles)
  if (!above || !below || resolveParagraphFormats(styles, below.paragraph).paragraphFormat.pageBreakBefore) return false
  return groupKey(above, styles) === groupKey(below, styles)
}

/** Whether the space between two paragraphs belongs to them: to their common box, or to a shading that goes on. */
export function sharesBox(
  upper: WordBlock | undefined,
  lower: WordBlock | undefined,
  styles: readonly WordStyle[],
): boolean {
  if (upper?.type !== 'paragraph' || lower?.type !== 'paragraph') return false
  const [above, below] = [upper, lower].map((one) => resolveParagraphFormats(styles, one).paragraphFormat)
  const isShaded = !!below!.shading && above!.shading === below!.shading
  const edges = [upper, lower].map((paragraph) => groupKey({ paragraph, borders: [] }, styles))
  if (isShaded && edges[0] === edges[1] && !borderedOf(upper, styles) && !borderedOf(lower, styles)) return true
  return sharesBorders(upper, lower, styles)
}

/**
 * The borders of a paragraph's element. Neighbours with the same borders are one box: its top belongs to the first, its
 * bottom to the last, and lines "between" stand above those that follow.
 */
export function paragraphBorderStyle(
  paragraph: ParagraphBlock,
  styles: readonly WordStyle[],
  preset: string | undefined,
  previous: WordBlock | undefined,
  next: WordBlock | undefined,
): Declarations {
  const borders = effectiveParagraphBorders(paragraph, styles, preset)
  if (!borders?.length) return {}
  const style: Record<string, string | number | undefined> = { ...borderSidesCss(borders) }
  if (sharesBorders(previous, paragraph, styles)) {
    const between = borderedOf(previous, styles)?.borders.find(({ side }) => side === 'between')
    style['border-top'] = borderCss(between)
    style['padding-top'] = between?.space && isVisibleBorder(between) ? pt(between.space) : undefined
  }
  if (sharesBorders(paragraph, next, styles)) {
    style['border-bottom'] = 'none'
    style['padding-bottom'] = undefined
  }
  return style
}

/** How far the left and right borders stand outside the text. Points. */
export function borderOutset(borders: readonly ParagraphBorder[] | undefined, side: 'left' | 'right'): number {
  const border = borders?.find((one) => one.side === side)
  return border && isVisibleBorder(border) ? (border.space ?? 0) + borderWidth(border) : 0
}
