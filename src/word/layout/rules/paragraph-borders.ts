import {
  bordersInForce,
  type ParagraphBlock,
  type ParagraphBorder,
  presetParagraphBorders,
  resolveParagraphFormats,
  type WordBlock,
  type WordStyle,
} from '@/word/model'

export const isVisibleBorder = ({ val }: ParagraphBorder): boolean => val !== 'none' && val !== 'nil'

/** A paragraph's own borders, else those of the nearest style that has any. */
export function effectiveParagraphBorders(
  paragraph: ParagraphBlock,
  styles: readonly WordStyle[],
  preset?: string,
): readonly ParagraphBorder[] | undefined {
  const borders = bordersInForce(paragraph, styles)
  if (!borders || preset === undefined) return borders
  const sides = borders.filter(isVisibleBorder).map(({ side }) => side)
  const isExactly = (...wanted: string[]) =>
    sides.length === wanted.length && wanted.every((side) => sides.includes(side as never))
  return isExactly(...(presetParagraphBorders(preset) ?? []).map(({ side }) => side)) ? borders : undefined
}

export const borderLineStyle = (kind: string): string => {
  if (kind === 'double' || /^(?:thin|thick\w|triple)/.test(kind)) return 'double'
  if (kind.includes('dot')) return 'dotted'
  return /dash/i.test(kind) ? 'dashed' : 'solid'
}

/** Points; a hair line is still seen, and two lines need room between them. */
export const borderWidth = ({ sz = 4, val }: ParagraphBorder): number =>
  Math.max(borderLineStyle(val) === 'double' ? 2.25 : 0.25, Math.min(sz, 96) / 8)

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

export const borderedOf = (block: WordBlock | undefined, styles: readonly WordStyle[]): Bordered | undefined => {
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

/** Points that a paragraph's box takes above or below its text. */
export function borderExtentPt(
  previous: WordBlock | undefined,
  paragraph: ParagraphBlock,
  styles: readonly WordStyle[],
  side: 'top' | 'bottom',
): number {
  const borders = borderedOf(paragraph, styles)?.borders
  if (!borders) return 0
  const isJoined = side === 'top' && sharesBorders(previous, paragraph, styles)
  const border = borders.find((one) => one.side === (isJoined ? 'between' : side))
  return border && isVisibleBorder(border) ? (border.space ?? 0) + borderWidth(border) : 0
}
