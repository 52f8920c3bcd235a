import {
  colorCss,
  type ParagraphBlock,
  type ParagraphBorder,
  type ResolvedFormats,
  resolveParagraphFormats,
  type WordBlock,
  type WordStyle,
} from '@/word/model'
import {
  borderedOf,
  borderLineStyle,
  borderWidth,
  effectiveParagraphBorders,
  isVisibleBorder,
  sharesBorders,
} from '../../layout'
import { type Declarations, drawnWidth, pt, px, PX_PER_PT } from '../declarations'

export { effectiveParagraphBorders, sharesBox } from '../../layout'

function borderCss(border: ParagraphBorder | undefined): string {
  if (!border || !isVisibleBorder(border)) return 'none'
  return `${pt(borderWidth(border))} ${borderLineStyle(border.val)} ${lineColor(border)}`
}

const lineColor = (border: ParagraphBorder): string => colorCss(border.color) ?? themeColor(border) ?? '#000'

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
  let top = borders.find(({ side }) => side === 'top')
  let bottom = borders.find(({ side }) => side === 'bottom')
  if (sharesBorders(previous, paragraph, styles)) {
    top = borderedOf(previous, styles)?.borders.find(({ side }) => side === 'between')
    style['border-top'] = borderCss(top)
    style['padding-top'] = paddingCss(top)
  }
  if (sharesBorders(paragraph, next, styles)) {
    bottom = undefined
    style['border-bottom'] = 'none'
    style['padding-bottom'] = undefined
  }
  const hasSides = borders.some((border) => isVisibleBorder(border) && /left|right/.test(border.side))
  return hasSides ? style : { ...style, ...rules(top, bottom, resolveParagraphFormats(styles, paragraph)) }
}

/** Lines above and below reach a little beyond the text, and over the indent that a list's markers stand in. */
function rules(
  top: ParagraphBorder | undefined,
  bottom: ParagraphBorder | undefined,
  { paragraphFormat: { firstLineIndentPt = 0, rightToLeft } }: ResolvedFormats,
): Declarations {
  const [above, below] = [top, bottom].map((border) => (border && isVisibleBorder(border) ? border : undefined))
  if ((!above && !below) || [above, below].some((border) => border && borderLineStyle(border.val) !== 'solid'))
    return {}
  const [upper, lower] = [above ?? below, below ?? above].map((border) => lineColor(border!))
  const hanging = 1.5 - Math.min(0, firstLineIndentPt)
  // Browsers draw nothing of an image that is thinner than a pixel of the page, on dense screens neither.
  const width = (border: ParagraphBorder | undefined) =>
    border ? px(Math.max(1, drawnWidth(borderWidth(border) * PX_PER_PT))) : '0'
  return {
    'border-image-source': `linear-gradient(${upper} 0 50%, ${lower} 50% 100%)`,
    'border-image-slice': 1,
    'border-image-width': `${width(above)} 0 ${width(below)} 0`,
    'border-image-outset': rightToLeft ? `0 ${pt(hanging)} 0 ${pt(1.5)}` : `0 ${pt(1.5)} 0 ${pt(hanging)}`,
  }
}

/** How far the left and right borders stand outside the text. Points. */
export function borderOutset(borders: readonly ParagraphBorder[] | undefined, side: 'left' | 'right'): number {
  const border = borders?.find((one) => one.side === side)
  return border && isVisibleBorder(border) ? (border.space ?? 0) + borderWidth(border) : 0
}
