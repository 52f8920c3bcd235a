/*
 * Draws the major and minor gridlines of value axes in both orientations and of the category axis.
 * Each exported function goes through the two levels, skips those the axis doesn't ask for, turns
 * values or category centres into positions and passes them to one shared appender. That appender
 * writes a path for each line, bent along the side when the chart has depth, and gives it the
 * axis' line style or a default grey.
 */
import type { RenderAxis, RenderChart, RenderLine, RenderSeries } from '../model/render-chart'
import { type Direction, type Level, lineThrough, placeOnScale, skipOf, ticksOf } from './axis-parts'
import { categoryAxisOf, chartCategoryCenters, horizontalCenters } from './category-axis'
import { chartCategoriesOf } from './label-texts'
import { applyChartLineStyle } from './series-styles'
import { type ChartDepth, chartDepth } from './depth'
import { appendSvg, type ChartBox, type ChartPaper, classes, rounded } from './svg'
import { chartMinorValues, type ChartValueScale } from './value-scale'

interface Gridline {
  readonly value: number
  readonly at: number
}

/**
 * `runs` is the direction of the line itself, at right angles to its axis: a value axis that goes
 * up has lines that run across.
 */
function appendGridlines(
  { context, svg, plot, prefix }: ChartPaper,
  level: Level,
  line: RenderLine | undefined,
  runs: Direction,
  lines: readonly Gridline[],
  axis?: 'value' | 'category',
): void {
  const depth = chartDepth(svg)
  const own = axis ? [`chart-${axis}-${level === 'minor' ? 'minor-' : ''}gridline`] : []
  for (const { value, at } of lines) {
    const element = appendSvg(context, svg, 'path', {
      class: classes(prefix, ...own, level === 'major' ? 'chart-gridline' : 'chart-minor-gridline'),
      'data-axis': axis,
      'data-gridline-level': level,
      'data-gridline-value': value,
      d: depth && axis !== 'category' ? lineAround(plot, runs, at, depth) : lineThrough(plot, runs, at),
      fill: 'none',
    })
    if (level === 'major') applyChartLineStyle(element, line, '#e0e0e0', 0.12)
    else applyChartLineStyle(element, line, '#f1f3f5', 0.08)
  }
}

/** A value's line in a room: back along the side, then across the wall. */
function lineAround({ x, y, width, height }: ChartBox, runs: Direction, at: number, { dx, dy }: ChartDepth): string {
  // With x 10, width 80, at 50, dx 4 and dy 3, a line across is `M10 50l4 -3H94`: it ends at the
  // right edge moved by dx.
  return runs === 'up'
    ? `M${rounded(at)} ${rounded(y + height)}l${dx} ${-dy}V${rounded(y - dy)}`
    : `M${rounded(x)} ${rounded(at)}l${dx} ${-dy}H${rounded(x + width + dx)}`
}

/**
 * Here `runs` is the direction of the axis, the opposite of what the appender gets.
 */
function valueLines(paper: ChartPaper, level: Level, axis: RenderAxis, scale: ChartValueScale, runs: Direction) {
  const placeOf = placeOnScale(scale, paper.plot, runs)
  const values = level === 'major' ? ticksOf(paper, axis, scale, runs) : chartMinorValues(axis, scale)
  return values.map((value) => ({ value, at: placeOf(value) }))
}

/** The lines of a value axis that goes up, as far as it wants some. */
export function appendValueGridlines(paper: ChartPaper, axis: RenderAxis | undefined, scale: ChartValueScale): void {
  // Minor comes first because later elements of an SVG paint over earlier ones, so major lines
  // stay on top.
  for (const level of ['minor', 'major'] as const) {
    if (!axis?.[`${level}Gridlines`]) continue
    appendGridlines(paper, level, axis[`${level}Gridline`], 'across', valueLines(paper, level, axis, scale, 'up'))
  }
}

/** The same for bars that lie on their side. */
export function appendHorizontalValueGridlines(
  paper: ChartPaper,
  axis: RenderAxis | undefined,
  scale: ChartValueScale,
): void {
  for (const level of ['minor', 'major'] as const) {
    if (!axis?.[`${level}Gridlines`]) continue
    const lines = valueLines(paper, level, axis, scale, 'across')
    appendGridlines(paper, level, axis[`${level}Gridline`], 'up', lines, 'value')
  }
}

/** Lines through the categories, and between them. */
export function appendChartCategoryGridlines(
  paper: ChartPaper,
  series: readonly RenderSeries[],
  chart: RenderChart,
  isHorizontal: boolean,
): void {
  const axis = categoryAxisOf(chart)
  if (chartCategoriesOf(series).length === 0) return
  for (const level of ['minor', 'major'] as const) {
    if (!axis?.[`${level}Gridlines`]) continue
    // Both helpers give centres in category order, which the major lines need for counting their
    // skip.
    const centers = (isHorizontal ? horizontalCenters : chartCategoryCenters)(paper.plot, series, chart)
    const skip = skipOf(axis.tickMarkSkip)
    const sorted = centers.toSorted((a, b) => a - b)
    // Centres 10, 30 and 50 with a skip of 2 give major lines at 10 and 50, but minor ones at 20
    // and 40: the skip doesn't touch the midpoints. After `slice(1)`, `sorted[index]` is the
    // neighbour before `center`.
    const places =
      level === 'major'
        ? centers.filter((_, index) => index % skip === 0)
        : sorted.slice(1).map((center, index) => rounded((center + sorted[index]!) / 2))
    // The value is the line's place in this list, not its category: with a skip of 2, the line at
    // category 2 has value 1.
    const lines = places.map((at, value) => ({ value, at }))
    appendGridlines(paper, level, axis[`${level}Gridline`], isHorizontal ? 'across' : 'up', lines, 'category')
  }
}
