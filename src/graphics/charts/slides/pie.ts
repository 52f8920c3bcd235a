import type { RenderChart, RenderDataLabels, RenderSeries } from '../model/render-chart'
import {
  applyDataLabelOverride,
  chartDataLabelText,
  chartPositivePointsOf,
  chartPositiveTotal,
  drawnFontSize,
  mergeChartDataLabels,
} from './label-texts'
import { appendCategoryLegend } from './legend'
import { appendChartDataLabel, type ChartLabelPlace } from './markers-and-labels'
import { applyChartLineStyle, applyPointLineStyle, chartDataPoint, chartPointColor } from './series-styles'
import { appendSvg, type ChartContext, chartSize, clamped, classes, factOf, rounded } from './svg'

const CENTER = { x: 42, y: 28 }
const RADIUS = 21

/** The first series as one pie, ring or main pie of two. */
export function appendPieChart(
  context: ChartContext,
  svg: Element,
  series: readonly RenderSeries[],
  holeSize: number | undefined,
  dataLabels: RenderDataLabels | undefined,
  prefix: string,
  firstSliceAngle: number | undefined,
  chart: RenderChart,
): void {
  const [first] = series
  const total = first ? chartPositiveTotal(first.values) : 0
  if (!first || total === 0) return
  const labels = mergeChartDataLabels(dataLabels, first)
  const isRing = holeSize !== undefined
  let angle = (((firstSliceAngle ?? 0) - 90) * Math.PI) / 180
  const drawnLabels: (() => void)[] = []
  for (const [slice, { value, categoryIndex }] of chartPositivePointsOf(first).entries()) {
    const start = angle
    const sweep = (2 * Math.PI * value) / total
    angle += sweep
    const middle = start + sweep / 2
    const own = chartDataPoint(first, categoryIndex)?.explosion
    const explosion = own ?? first.explosion ?? 0
    const shift = explosion > 0 ? (RADIUS * Math.min(400, explosion)) / 400 : 0
    const center = { x: CENTER.x + shift * Math.cos(middle), y: CENTER.y + shift * Math.sin(middle) }
    const at = (distance: number, to: number) => ({
      x: center.x + distance * Math.cos(to),
      y: center.y + distance * Math.sin(to),
    })
    const path = appendSvg(context, svg, 'path', {
      class: classes(prefix, 'chart-series'),
      'data-chart-type': first.chartType ?? factOf(svg, 'chartType') ?? 'pieChart',
      'data-chart-point-index': categoryIndex,
      'data-chart-point-explosion': explosion || own,
      'data-chart-series-explosion': own === undefined ? first.explosion : undefined,
      d: slicePath(center, at(RADIUS, start), at(RADIUS, angle), sweep),
      fill: chartPointColor(first, categoryIndex, slice),
    })
    applyPointLineStyle(path, first, categoryIndex, '#ffffff', 0.8, true)
    const text = chartDataLabelText(labels, first, categoryIndex, value, total)
    // Thin slices have no room for a label.
    if (text === undefined || sweep < 0.12) continue
    const ownStyle = applyDataLabelOverride(labels, categoryIndex)?.textStyle
    const { fontSize, bold } = ownStyle ?? {}
    const width = text.length * (fontSize ? drawnFontSize(svg, fontSize) : 3.4) * (bold ? 0.58 : 0.52)
    const chord = 1.45 * RADIUS * Math.sin(Math.min(sweep, Math.PI) / 2)
    const isInside = isRing || width < chord || sweep > Math.PI
    // A long name has more room near the middle of the pie.
    const distance = isRing ? 0.78 : sweep > Math.PI && width > 0.7 * chord ? 0.35 : 0.62
    const outside = besideSlice(at(RADIUS * 1.08, middle), middle)
    const room = isInside ? chord : outside.anchor === 'end' ? outside.x - 1 : chartSize(svg).width - outside.x - 1
    const place = isInside
      ? ({ ...at(RADIUS * distance, middle), anchor: 'middle', baseline: 'middle' } as const)
      : outside
    const source = at(RADIUS * (isRing ? 1.05 : 0.82), middle)
    const color = isInside && isDark(chartPointColor(first, categoryIndex, slice)) ? '#ffffff' : '#24292f'
    // A label that is too long for its place is written smaller.
    const fitted = fontSize && !isRing ? { fontSize: fontSize * clamped(room / width, 0.5, 1) } : {}
    const textStyle = { color, ...ownStyle, ...fitted }
    const overrides = labels?.overrides?.map((one) => (one.index === categoryIndex ? { ...one, textStyle } : one))
    const settings = labels && { ...labels, textStyle, ...(overrides && { overrides }) }
    const facts = { settings, point: categoryIndex, source }
    drawnLabels.push(() => appendChartDataLabel(context, svg, place, text, prefix, facts))
  }
  if (isRing) {
    const r = rounded((RADIUS * clamped(holeSize, 0, 90)) / 100)
    appendSvg(context, svg, 'circle', { cx: CENTER.x, cy: CENTER.y, r, fill: '#ffffff' })
  }
  for (const draw of drawnLabels) draw()
  if (chart.type === 'ofPieChart' && chart.seriesLine) appendOfPieLines(context, svg, prefix, chart)
  appendCategoryLegend(context, svg, [first])
}

/** Where a label stands that has no room in its slice. */
const besideSlice = ({ x, y }: Place, angle: number): ChartLabelPlace => ({
  x,
  y,
  anchor: Math.cos(angle) >= 0 ? 'start' : 'end',
  baseline: 'middle',
})

function isDark(color: string): boolean {
  const [red, green, blue] = [1, 3, 5].map((at) => parseInt(color.slice(at, at + 2), 16))
  return /^#[\da-f]{6}$/i.test(color) && 0.3 * red! + 0.59 * green! + 0.11 * blue! < 140
}

type Place = { readonly x: number; readonly y: number }

function slicePath(center: Place, from: Place, to: Place, sweep: number): string {
  if (sweep >= 2 * Math.PI - 1e-6) {
    // A whole disc needs two arcs: one would end where it starts, and vanish.
    const opposite = { x: 2 * center.x - from.x, y: 2 * center.y - from.y }
    const arc = (end: Place) => `A ${RADIUS} ${RADIUS} 0 1 1 ${end.x} ${end.y}`
    return `M ${from.x} ${from.y} ${arc(opposite)} ${arc(from)} Z`
  }
  const large = sweep > Math.PI ? 1 : 0
  return `M ${center.x} ${center.y} L ${from.x} ${from.y} A ${RADIUS} ${RADIUS} 0 ${large} 1 ${to.x} ${to.y} Z`
}

/** From the main pie to where the second one would stand. */
function appendOfPieLines(context: ChartContext, svg: Element, prefix: string, chart: RenderChart): void {
  const second = (RADIUS * clamped(chart.secondPieSize ?? 75, 5, 200)) / 100
  const x = Math.min(92 - second, CENTER.x + RADIUS + second + 7)
  for (const [index, edge] of ['upper', 'lower'].entries()) {
    const side = index === 0 ? -1 : 1
    const on = (cx: number, radius: number, angle: number) =>
      `${rounded(cx + radius * Math.cos(angle))} ${rounded(CENTER.y + radius * Math.sin(angle))}`
    const line = appendSvg(context, svg, 'path', {
      class: classes(prefix, 'chart-series-line', 'chart-of-pie-series-line'),
      'data-chart-analysis-line': 'series',
      'data-chart-of-pie-edge': edge,
      'data-chart-series-line-index': index,
      'data-chart-of-pie-type': chart.ofPieType,
      'data-chart-split-type': chart.splitType,
      'data-chart-split-position': chart.splitPosition,
      'data-chart-second-pie-size': chart.secondPieSize,
      d: `M${on(CENTER.x, RADIUS, (side * Math.PI) / 5)}L${on(x, second, side * 0.78 * Math.PI)}`,
      fill: 'none',
    })
    applyChartLineStyle(line, chart.seriesLine, '#8c959f', 0.8)
  }
}
