import type { ParagraphBlock, ParagraphBorder, WordBlock, WordStyle } from '@/word/model'
import {
  borderedOf,
  borderLineStyle,
  borderWidth,
  effectiveParagraphBorders,
  isVisibleBorder,
  sharesBorders,
} from '../../layout'
import { colorCss, type Declarations, drawnWidth, pt, PX_PER_PT } from '../declarations'

export { effectiveParagraphBorders, sharesBox } from '../../layout'

function borderCss(border: ParagraphBorder | undefined): string {
  if (!border || !isVisibleBorder(border)) return 'none'
  const color = colorCss(border.color) ?? themeColor(border) ?? '#000'
  return `${pt(borderWidth(border))} ${borderLineStyle(border.val)} ${color}`
}

const themeColor = ({ themeColor: slot }: ParagraphBorder): string | undefined =>
  slot && /^\w+$/.test(slot) ? `var(--qrn-kit-docx-${slot}-color, #000)` : undefined

/** The room between a border and the text, less what the screen's whole pixels add to the line. */
function paddingCss(border: ParagraphBorder | undefined): string | undefined {
  if (!border || !isVisibleBorder(border)) return undefined
  const width = borderWidth(border)
  const room = (border.space ?? 0) + width - drawnWidth(width * PX_PER_PT) / PX_PER_PT
  return room > 0 ? pt(room) : undefined
}

export function borderSidesCss(borders: readonly ParagraphBorder[]): Declarations {
  const style: Record<string, string | undefined> = {}
  for (const border of borders) {
    const { side } = border
    if (side === 'between') continue
    style[`border-${side}`] = borderCss(border)
    style[`padding-${side}`] = paddingCss(border)
  }
  return style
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
    style['padding-top'] = paddingCss(between)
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
