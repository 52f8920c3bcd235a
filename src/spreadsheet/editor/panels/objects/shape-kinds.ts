import type { IconName, TextIn } from '@/ui/base'

/** Shapes that can be put on a sheet, by the names that workbooks give them. */
export const SHAPES: readonly (readonly [shape: TextIn<'xlsx.shape.kind'>, icon: IconName])[] = [
  ['rectangle', 'shape-rect'],
  ['roundedRectangle', 'shape-round-rect'],
  ['ellipse', 'shape-ellipse'],
  ['triangle', 'shape-triangle'],
  ['rtTriangle', 'shape-right-triangle'],
  ['diamond', 'shape-diamond'],
  ['parallelogram', 'shape-parallelogram'],
  ['trapezoid', 'shape-trapezoid'],
  ['pentagon', 'shape-pentagon'],
  ['hexagon', 'shape-hexagon'],
  ['plus', 'shape-plus'],
  ['star5', 'shape-star'],
  ['heart', 'shape-heart'],
  ['cloud', 'shape-cloud'],
  ['rightArrow', 'shape-right-arrow'],
  ['leftArrow', 'shape-left-arrow'],
  ['upArrow', 'shape-up-arrow'],
  ['downArrow', 'shape-down-arrow'],
  ['chevron', 'shape-chevron'],
  ['line', 'line'],
  ['arrow', 'line-arrow-triangle'],
]
