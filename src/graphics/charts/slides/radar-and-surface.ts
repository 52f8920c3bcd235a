/*
 * Draws radar charts and surface charts as SVG elements appended to the paper's drawing. Both take
 * a value's blank treatment from the chart, turn values into places or colours through a scale,
 * and append shapes in painting order, so that later ones lie over earlier ones. A radar settles
 * its scale and geometry first, then draws rings, spokes, names, series and numbers. A surface is
 * a grid of coloured cells with a row for each series, over which some types also get wires that
 * rise with the values. Its legend explains bands of colour instead of series.
 */
import type { RenderChart, RenderSeries } from '../model/render-chart'
import { formatChartAxisValue, formatChartCategoryAxisValue } from '../value-formats'
import { appendCategoryAxisLabels, categoryAxisOf } from './category-axis'
import { appendScaleLabels, fontSizeOf, ticksOf } from './axis-parts'
import { applyChartSvgTextStyle, chartCategoriesOf } from './label-texts'
import { appendChartLegend, renderChartLegend } from './legend'
import { appendLineChart } from './lines'
import { appendChartMarker, appendPointDataLabel } from './markers-and-labels'
import {
  blankFacts,
  chartBlankAwarePath,
  chartBlankIndices,
  chartDisplayedValue,
  chartPointRuns,
  chartPolylinePath,
  isPlaced,
} from './point-paths'
import { applyChartLineStyle, applySeriesLineStyle, chartSeriesFillColor, chartSurfaceRampColor } from './series-styles'
import {
  appendSvg,
  type ChartBox,
  type ChartContext,
  type ChartPaper,
  clamped,
  classes,
  rounded,
  setFacts,
} from './svg'
import { lettersIn, truncateChartText, widestOf } from './text-width'
import {
  chartCategoryCount,
  chartTickValues,
  type ChartValueScale,
  computeChartValueScale,
  isFiniteValue,
} from './value-scale'

/**
 * Category 0 points straight up and the others follow clockwise, as y grows downwards in SVG: of
 * four categories, number 1 lies to the right. Values outside the scale are clamped to the middle
 * or the outer ring; on a scale from 0 to 10, the value 5 lies at half the radius. The category
 * count must not be 0, since the angles are divided by it.
 */
function radarGeometry(plot: ChartBox, { min, max }: ChartValueScale, categoryCount: number) {
  const [cx, cy] = [plot.x + plot.width / 2, plot.y + plot.height / 2]
  const radius = Math.max(6, Math.min(plot.width, plot.height) / 2 - 4)
  const angleAt = (category: number) => -Math.PI / 2 + (2 * Math.PI * category) / categoryCount
  const polar = (category: number, distance: number) => ({
    x: cx + distance * Math.cos(angleAt(category)),
    y: cy + distance * Math.sin(angleAt(category)),
  })
  const pointAt = (value: number, category: number) =>
    polar(category, radius * clamped((value - min) / Math.max(1, max - min), 0, 1))
  return { categoryCount, min, max, cx, cy, radius, angleAt, polar, pointAt }
}

const GRID_COLOR = '#d0d7de'
const pairs = (points: readonly { x: number; y: number }[]): string =>
  points.map(({ x, y }) => `${rounded(x)},${rounded(y)}`).join(' ')

export function appendRadarChart(paper: ChartPaper, series: readonly RenderSeries[], chart: RenderChart): void {
  const { context, svg, plot, prefix } = paper
  const { dataLabels, radarStyle } = chart
  const count = chartCategoryCount(series)
  // Fewer than three spokes enclose no area, so such a chart is drawn as lines. Only the series,
  // the blank treatment and the data labels go along; the axes and the chart's type don't.
  if (count < 3) {
    const { displayBlanksAs } = chart
    const plain = { series, ...(displayBlanksAs && { displayBlanksAs }), ...(dataLabels && { dataLabels }) }
    return appendLineChart(paper, series, plain)
  }
  const { numberFormat } = categoryAxisOf(chart) ?? {}
  const categories = chartCategoriesOf(series).map((category) =>
    String(formatChartCategoryAxisValue(category, numberFormat, chart.date1904)),
  )
  // The names stand beside the web.
  const names = Math.min(0.3 * plot.width, 1.5 * Math.max(0, ...categories.map(({ length }) => length)))
  // The same room is taken from both sides, which keeps the web in the middle of the plot. In a
  // plot 100 wide, a longest name of 12 letters takes 18 on each side, and one of 30 letters is
  // held to 30.
  const web = { ...plot, x: plot.x + names, width: plot.width - 2 * names }
  const axis = chart.axes?.value
  const plain = computeChartValueScale(series, axis)
  const spokeOf = (height: number) => ({ svg, plot: { x: 0, y: 0, width: 0, height } })
  // As many rings as have room for their numbers, the last one around them all.
  const [outer = 0, next = 0] = ticksOf(spokeOf(Math.min(web.width, web.height) / 2 - 4), axis, plain, 'up')
  // The distance between the first two ticks becomes the unit of the final scale. Ticks of a
  // logarithmic axis differ by factors and have no such common distance, so that axis keeps the
  // plain scale, as does one without ticks.
  const majorUnit = axis?.logBase ? undefined : Math.abs(outer - next) || undefined
  const scale = majorUnit ? computeChartValueScale(series, { ...axis, majorUnit }) : plain
  const geometry = radarGeometry(web, scale, count)
  const { radius, polar, cx, cy, angleAt } = geometry
  /** Upwards from the middle. */
  const spoke = { ...paper, plot: { x: cx, y: cy - radius, width: 0, height: radius } }
  const all = Array.from({ length: count }, (_, category) => category)
  const ticks = ticksOf(spokeOf(radius + 4), { ...axis, ...(majorUnit && { majorUnit }) }, scale, 'up')
  for (const value of ticks) {
    // A ring joins the same value on every spoke by straight lines, so it has as many corners as
    // there are categories.
    const grid = appendSvg(context, svg, 'polygon', {
      class: classes(prefix, 'chart-radar-grid'),
      'data-gridline-value': value,
      points: pairs(all.map((category) => geometry.pointAt(value, category))),
      fill: 'none',
    })
    applyChartLineStyle(grid, axis?.majorGridline, GRID_COLOR, 0.19)
  }
  for (const category of all) {
    const end = polar(category, radius)
    const line = appendSvg(context, svg, 'path', {
      class: classes(prefix, 'chart-radar-axis'),
      'data-category-index': category,
      d: `M ${rounded(cx)} ${rounded(cy)} L ${rounded(end.x)} ${rounded(end.y)}`,
      fill: 'none',
    })
    applyChartLineStyle(line, axis?.line, GRID_COLOR, 0.19)
    // The cosine tells the side of the web: near 0 is above or below it, positive is right,
    // negative is left. Names are anchored so that they grow away from the web; four categories
    // give middle, start, middle and end.
    const side = Math.cos(angleAt(category))
    const label = polar(category, radius + 4)
    // A category without a name keeps its spoke, which is already drawn, and gets no text.
    if (!categories[category]) continue
    const look = {
      'text-anchor': Math.abs(side) < 0.2 ? 'middle' : side > 0 ? 'start' : 'end',
      'font-size': 3,
      fill: '#57606a',
    }
    const place = { x: rounded(label.x), y: rounded(label.y + 1.1) }
    const facts = { class: classes(prefix, 'chart-category'), 'data-category-index': category }
    const name = appendSvg(context, svg, 'text', { ...facts, ...place, ...look }, categories[category])
    applyChartSvgTextStyle(name, categoryAxisOf(chart)?.textStyle)
  }

  const blanksAs = chart.displayBlanksAs
  for (const [index, one] of series.entries()) {
    // Points are made for every category and not for every value of the series, so each one stays
    // on its own spoke even if the series is shorter than the others.
    const points = all.map((category) => {
      const value = chartDisplayedValue(one.values[category], blanksAs)
      return { category, value, ...(value === undefined ? { x: NaN, y: NaN } : geometry.pointAt(value, category)) }
    })
    // Missing values at the end are filled up with null to count as blanks: a series with 4 values
    // among 6 categories has the blanks 4 and 5.
    const blanks = chartBlankIndices({ ...one, values: all.map((category) => one.values[category] ?? null) })
    const isFilled = radarStyle === 'filled'
    const fill = chartSeriesFillColor(one, index)
    const facts = {
      'data-chart-type': 'radarChart',
      'data-chart-series-index': index,
      'data-chart-radar-style': radarStyle,
      'data-chart-value-min': geometry.min,
      'data-chart-value-max': geometry.max,
    }
    const { outline, area } = radarPaths(points, blanksAs, { x: cx, y: cy })
    // With blanks, fill and line need separate elements, because the area is closed while the line
    // may have to stay open. Without blanks, the one polygon below carries both. The area comes
    // first so that the line lies over it.
    if (blanks.length > 0 && isFilled) {
      const look = { d: area, fill, stroke: 'none' }
      appendSvg(context, svg, 'path', { class: classes(prefix, 'chart-radar-fill'), ...facts, ...look })
    }
    const shape = appendSvg(context, svg, blanks.length > 0 ? 'path' : 'polygon', {
      class: classes(prefix, 'chart-series'),
      ...facts,
      ...blankFacts(blanks, blanksAs),
      ...(blanks.length > 0 ? { d: outline } : { points: pairs(points) }),
      fill: isFilled && blanks.length === 0 ? fill : 'none',
      'stroke-linejoin': 'round',
      'stroke-linecap': 'round',
    })
    applySeriesLineStyle(shape, one, index, 1.4)
    for (const point of points) {
      // A point that isn't shown has NaN coordinates, which no marker or label could use. A blank
      // shown as 0 passes and gets both.
      if (point.value === undefined) continue
      if (radarStyle === 'marker' || one.marker) {
        const defaults = { color: fill, lineColor: '#ffffff', size: 4 }
        appendChartMarker(context, svg, point, one, point.category, index, prefix, defaults)
      }
      const request = {
        series: one,
        pointIndex: point.category,
        value: point.value,
        point,
        dataLabels,
        className: prefix,
      }
      appendPointDataLabel(context, svg, { ...request, defaultPosition: 't' })
    }
  }
  // Numbers that reach past the web would lie over the names around it.
  const texts = ticks.map((tick) => formatChartAxisValue(tick, axis?.numberFormat))
  // With a radius of 30 the limit is 24, so the widest number may take about 19 units. If it's
  // wider, the axis is still passed on, but with no ticks to label.
  const fits = 1.15 * widestOf(texts, fontSizeOf(svg, axis?.textStyle)) + 2 < 0.8 * radius
  appendScaleLabels(spoke, axis, { name: 'value', runs: 'up', at: cx, isFar: false }, scale, {
    role: 'value',
    className: 'chart-value-axis',
    ticks: fits ? ticks : [],
  })
  appendChartLegend(context, svg, series, chart.type)
}

/** A series with gaps isn't closed: it begins behind its first gap. */
function radarPaths(
  points: readonly { readonly x: number; readonly y: number }[],
  blanksAs: string | undefined,
  center: { readonly x: number; readonly y: number },
): { outline: string; area: string } {
  // Blanks shown as 0 are placed, so they make no gap here and the series stays closed.
  const gap = points.findIndex((point) => !isPlaced(point))
  const isClosed = gap < 0 || blanksAs === 'span'
  // Starting behind the first gap joins the end of the list to its beginning: with six points and
  // a gap at 2, the order is 3, 4, 5, 0, 1, 2, and the line runs unbroken from 5 to 0. In the
  // given order it would be split there.
  const ordered = isClosed ? points : [...points.slice(gap + 1), ...points.slice(0, gap + 1)]
  const runs = chartPointRuns(ordered, blanksAs).map(chartPolylinePath)
  // Each run of an open series is filled as a wedge that goes back through the middle of the web.
  // Closing it directly would cut straight across from its last point to its first.
  const toCenter = isClosed ? '' : ` L ${rounded(center.x)} ${rounded(center.y)}`
  return {
    outline: runs.map((run) => run + (isClosed ? ' Z' : '')).join(' '),
    area: runs.map((run) => `${run}${toCenter} Z`).join(' '),
  }
}

/**
 * Cells come first, then the wires over them, then the category names and the legend. Rows are
 * series and columns are categories, as many as the count taken over all series, so a shorter
 * series has blanks at its end.
 */
export function appendSurfaceChart(paper: ChartPaper, series: readonly RenderSeries[], chart: RenderChart): void {
  const { context, svg, plot, prefix } = paper
  const type = chart.type ?? 'surfaceChart'
  const isWireframe = type.startsWith('wireframe')
  const isContour = /contour/i.test(type)
  const is3D = type.includes('3D')
  const columns = chartCategoryCount(series)
  const [width, height] = [plot.width / columns, plot.height / Math.max(1, series.length)]
  const blanksAs = chart.displayBlanksAs
  const shownAt = (row: number, column: number) => chartDisplayedValue(series[row]?.values[column], blanksAs)
  const values = series
    .flatMap((_, row) => Array.from({ length: columns }, (__, column) => shownAt(row, column)))
    .filter(isFiniteValue)
  // The range covers the values as shown, so a blank shown as 0 can widen it. With nothing to
  // show, it is 0 to 1.
  const least = values.length > 0 ? values.reduce((low, value) => Math.min(low, value)) : 0
  const most = values.length > 0 ? values.reduce((high, value) => Math.max(high, value)) : 1
  // Between 20 and 60, the value 30 has the ratio 0.25. If all values are equal the ratio is 0, as
  // the divisor is at least 1.
  const ratioOf = (value: number) => (value - least) / Math.max(1, most - least)
  // The 3D name wins over the others, so a 3D wireframe is still called a 3D grid here; the
  // separate facts below record each trait by itself.
  const approximation = is3D
    ? 'surface-3d-grid'
    : isWireframe
      ? isContour
        ? 'wireframe-contour-grid'
        : 'wireframe-surface-grid'
      : isContour
        ? 'contour-grid'
        : 'surface-heat-grid'
  setFacts(svg, {
    chartApproximation: approximation,
    chartSurfaceWireframe: isWireframe || undefined,
    chartSurfaceContour: isContour || undefined,
    chartSurface3D: is3D || undefined,
  })

  for (const [row, one] of series.entries()) {
    for (let column = 0; column < columns; column++) {
      const value = shownAt(row, column)
      // A value that isn't shown leaves a hole in the grid.
      if (value === undefined) continue
      // A blank gets this far only when blanks are shown as 0, which is why the attribute below
      // can name "zero" outright.
      const isBlank = !isFiniteValue(one.values[column])
      appendSvg(context, svg, 'rect', {
        class: classes(prefix, 'chart-series', 'chart-surface-cell'),
        'data-chart-type': type,
        'data-chart-series-index': row,
        'data-chart-category-index': column,
        'data-chart-value': value,
        ...(isBlank && { 'data-chart-surface-blank': true, 'data-chart-display-blanks-as': 'zero' }),
        'data-chart-value-min': least,
        'data-chart-value-max': most,
        'data-chart-surface-ratio': rounded(ratioOf(value)),
        'data-chart-surface-row': row,
        'data-chart-surface-column': column,
        x: rounded(plot.x + column * width),
        y: rounded(plot.y + row * height),
        width: rounded(width),
        height: rounded(height),
        fill: isWireframe ? 'transparent' : chartSurfaceRampColor(ratioOf(value)),
        'fill-opacity': is3D && !isWireframe ? 0.82 : undefined,
        stroke: isWireframe ? '#64748B' : '#ffffff',
        'stroke-width': isWireframe ? 0.65 : 0.4,
      })
    }
    if (!one.name) continue
    const place = { x: rounded(plot.x - 2), y: rounded(plot.y + (row + 0.5) * height + 1.1) }
    const facts = { class: classes(prefix, 'chart-surface-series-label'), 'data-chart-series-index': row }
    const look = { 'text-anchor': 'end', 'font-size': 2.8, fill: '#57606a' }
    const textStyle = categoryAxisOf(chart)?.textStyle
    // The name ends 2 units left of the plot, so that strip is all the room it has. At least 5
    // letters are allowed, however narrow the strip.
    const letters = Math.max(5, lettersIn(plot.x - 2, fontSizeOf(svg, textStyle), textStyle))
    const label = appendSvg(context, svg, 'text', { ...facts, ...place, ...look }, truncateChartText(one.name, letters))
    applyChartSvgTextStyle(label, textStyle)
  }

  if (isWireframe || isContour || is3D) {
    // A wire passes through the middle of each cell, raised by up to 0.42 of the row's height. In
    // a row 10 high, the least value lies 5 below the row's top and the greatest 0.8, so a wire
    // never leaves its own row.
    const wirePoint = (row: number, column: number) => {
      const value = shownAt(row, column)
      const y = value === undefined ? NaN : plot.y + (row + 0.5) * height - ratioOf(value) * height * 0.42
      return { x: plot.x + (column + 0.5) * width, y, blank: !isFiniteValue(series[row]?.values[column]) }
    }
    const wire = { context, svg, prefix, type, blanksAs, isWireframe }
    for (const row of series.keys()) {
      const points = Array.from({ length: columns }, (_, column) => wirePoint(row, column))
      appendSurfaceWire(wire, 'row', row, points)
    }
    // Both directions take their points from wirePoint, so the wires of rows and columns meet
    // exactly in each cell.
    for (let column = 0; column < columns; column++) {
      const points = series.map((_, row) => wirePoint(row, column))
      appendSurfaceWire(wire, 'column', column, points)
    }
  }
  const centers = Array.from({ length: columns }, (_, column) => rounded(plot.x + (column + 0.5) * width))
  appendCategoryAxisLabels(paper, series, centers, categoryAxisOf(chart), chart.date1904)
  // The colours say how large a value is, not whose it is.
  const { min, max, majorUnit } = computeChartValueScale(series, chart.axes?.value)
  // Rising order makes each pair of neighbours one band of the legend, from its lower to its upper
  // end.
  const steps = chartTickValues(min, max, majorUnit).toSorted((a, b) => a - b)
  const named = steps.map((value) => formatChartAxisValue(value, chart.axes?.value?.numberFormat))
  renderChartLegend(context, svg, {
    family: 'series',
    // There is one entry fewer than there are steps: 0, 10, 20, 30 give three, the first reading
    // "0 – 10" with the colour of the value 5.
    indices: () => [...steps.slice(1).keys()],
    color: (index) => chartSurfaceRampColor(ratioOf((steps[index]! + steps[index + 1]!) / 2)),
    text: (index) => `${named[index]} – ${named[index + 1]}`,
  })
}

function appendSurfaceWire(
  wire: {
    readonly context: ChartContext
    readonly svg: Element
    readonly prefix: string
    readonly type: string
    readonly blanksAs: string | undefined
    readonly isWireframe: boolean
  },
  direction: 'row' | 'column',
  index: number,
  points: readonly { readonly x: number; readonly y: number; readonly blank: boolean }[],
): void {
  const isRow = direction === 'row'
  // Positions along the wire, so they number categories in a row and series in a column. They come
  // from the blank flag and not from y, which keeps blanks shown as 0 on record.
  const blanks = points.flatMap(({ blank }, at) => (blank ? [at] : []))
  appendSvg(wire.context, wire.svg, 'path', {
    class: classes(wire.prefix, 'chart-surface-wire'),
    'data-chart-type': wire.type,
    'data-chart-surface-wire': direction,
    [isRow ? 'data-chart-series-index' : 'data-chart-category-index']: index,
    ...blankFacts(blanks, wire.blanksAs),
    d: chartBlankAwarePath(points, wire.blanksAs),
    fill: 'none',
    stroke: wire.isWireframe ? '#334155' : isRow ? '#475569' : '#64748B',
    'stroke-width': wire.isWireframe ? 0.8 : 0.55,
  })
}
