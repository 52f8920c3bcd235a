import type { IconName } from '@/ui/base'

/** Shapes of the gallery, by their preset names. */
export const SHAPE_KINDS: readonly (readonly [shapeType: string, icon: IconName, name: readonly [string, string]])[] = [
  ['rect', 'shape-rect', ['Rectangle', '矩形']],
  ['roundRect', 'shape-round-rect', ['Rounded rectangle', '圆角矩形']],
  ['ellipse', 'shape-ellipse', ['Ellipse', '椭圆']],
  ['triangle', 'shape-triangle', ['Triangle', '三角形']],
  ['rtTriangle', 'shape-right-triangle', ['Right triangle', '直角三角形']],
  ['diamond', 'shape-diamond', ['Diamond', '菱形']],
  ['parallelogram', 'shape-parallelogram', ['Parallelogram', '平行四边形']],
  ['trapezoid', 'shape-trapezoid', ['Trapezoid', '梯形']],
  ['pentagon', 'shape-pentagon', ['Pentagon', '五边形']],
  ['hexagon', 'shape-hexagon', ['Hexagon', '六边形']],
  ['chevron', 'shape-chevron', ['Chevron', '燕尾形']],
  ['rightArrow', 'shape-right-arrow', ['Right arrow', '右箭头']],
  ['leftArrow', 'shape-left-arrow', ['Left arrow', '左箭头']],
  ['upArrow', 'shape-up-arrow', ['Up arrow', '上箭头']],
  ['downArrow', 'shape-down-arrow', ['Down arrow', '下箭头']],
  ['plus', 'shape-plus', ['Plus', '加号']],
  ['star5', 'shape-star', ['Star', '五角星']],
  ['heart', 'shape-heart', ['Heart', '心形']],
  ['cloud', 'shape-cloud', ['Cloud', '云形']],
  ['flowChartDecision', 'shape-decision', ['Decision', '决策']],
  ['flowChartDocument', 'shape-document', ['Document', '文档']],
]
