/*
 * Two fixed lists pair a type name with the icon that stands for it, one for shapes and one for
 * charts. Three flow chart shapes share their icon with a plain shape, so an icon doesn't identify
 * an entry; only the name does.
 */
import type { IconName } from '@/ui/base'

/** Shapes that can be put on a page, by the names that drawings give them. */
export const SHAPES: readonly (readonly [shapeType: string, icon: IconName])[] = [
  ['textBox', 'text-box'],
  ['rectangle', 'shape-rect'],
  ['roundedRectangle', 'shape-round-rect'],
  ['ellipse', 'shape-ellipse'],
  ['triangle', 'shape-triangle'],
  ['rightTriangle', 'shape-right-triangle'],
  ['diamond', 'shape-diamond'],
  ['parallelogram', 'shape-parallelogram'],
  ['trapezoid', 'shape-trapezoid'],
  ['pentagon', 'shape-pentagon'],
  ['hexagon', 'shape-hexagon'],
  ['chevron', 'shape-chevron'],
  ['rightArrow', 'shape-right-arrow'],
  ['leftArrow', 'shape-left-arrow'],
  ['upArrow', 'shape-up-arrow'],
  ['downArrow', 'shape-down-arrow'],
  ['plus', 'shape-plus'],
  ['star5', 'shape-star'],
  ['heart', 'shape-heart'],
  ['cloud', 'shape-cloud'],
  ['flowChartDecision', 'shape-decision'],
  ['flowChartProcess', 'shape-rect'],
  ['flowChartTerminator', 'shape-round-rect'],
  ['flowChartData', 'shape-parallelogram'],
]

/**
 * The first entry has the general `chart` icon, the others one of their own. Labels aren't kept
 * here.
 */
export const CHART_KINDS: readonly (readonly [kind: string, icon: IconName])[] = [
  ['column', 'chart'],
  ['bar', 'chart-bar'],
  ['line', 'chart-line'],
  ['area', 'chart-area'],
  ['pie', 'chart-pie'],
  ['doughnut', 'chart-doughnut'],
]
