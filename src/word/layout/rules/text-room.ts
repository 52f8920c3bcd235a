import { type DrawingElement, presetGeometry, presetName } from '@/graphics/shapes'
import type { WordDrawingElement, WordStyle } from '@/word/model'
import { blockContentBounds } from '../tables/content-bounds'

/** Pixels from the sides of a shape's box. */
export interface Sides {
  readonly top: number
  readonly right: number
  readonly bottom: number
  readonly left: number
}

/** Between a shape's text area and its text, where the file says nothing. */
const TEXT_MARGINS: Sides = { top: 4.8, right: 9.6, bottom: 4.8, left: 9.6 }

export const textMarginsOf = ({ textMargins }: Pick<DrawingElement, 'textMargins'>): Sides => ({
  ...TEXT_MARGINS,
  ...textMargins,
})

type Outlined = Pick<DrawingElement, 'width' | 'height' | 'shapeType' | 'textDirection'> &
  Pick<WordDrawingElement, 'shapeAdjustments' | 'flipH' | 'flipV'>

/**
 * What the outline of a shape leaves free around its text area. Nothing for rectangles, whose area is the whole box, and
 * for text that runs downwards, which takes it, too.
 */
export function outlineSides(shape: Outlined): Sides | undefined {
  const { width, height, shapeType = 'rect', shapeAdjustments, textDirection = 'horizontal', flipH, flipV } = shape
  if (shapeType === 'rect' || textDirection !== 'horizontal') return undefined
  const area = presetGeometry(presetName(shapeType), width, height, shapeAdjustments)?.textRect
  if (!area) return undefined
  const [top, bottom] = [Math.min(area.top, area.bottom), height - Math.max(area.top, area.bottom)]
  const [left, right] = [Math.min(area.left, area.right), width - Math.max(area.left, area.right)]
  const sides = {
    top: flipV ? bottom : top,
    right: flipH ? left : right,
    bottom: flipV ? top : bottom,
    left: flipH ? right : left,
  }
  return Object.values(sides).some((side) => side > 0) ? sides : undefined
}

/**
 * The same with less at the sides where a long word needs it, so that small diamonds don't break their words. At most the
 * whole box is taken.
 */
export function sidesAroundText(shape: Outlined & TextIn, styles: readonly WordStyle[]): Sides | undefined {
  const around = outlineSides(shape)
  const aside = around ? around.left + around.right : 0
  if (!around || aside === 0 || !shape.textBlocks?.length) return around
  const { left, right } = textMarginsOf(shape)
  const longest = Math.max(...shape.textBlocks.map((block) => blockContentBounds(block, styles).min))
  const spare = shape.width - left - right - Math.ceil(longest) - 1
  const share = Math.min(1, Math.max(0, spare / aside))
  return { ...around, left: around.left * share, right: around.right * share }
}
type TextIn = Pick<WordDrawingElement, 'textBlocks' | 'textMargins'>

/** Around the text of a new shape. Most outlines leave it room already, and small ones have none to spare. */
export function marginsOfNewShape(shape: Outlined): Sides {
  const { top, right, bottom, left } = TEXT_MARGINS
  const around = outlineSides(shape)
  if (!around) return TEXT_MARGINS
  return {
    top: Math.max(0, top - around.top),
    right: Math.max(0, right - around.right),
    bottom: Math.max(0, bottom - around.bottom),
    left: Math.max(0, left - around.left),
  }
}
