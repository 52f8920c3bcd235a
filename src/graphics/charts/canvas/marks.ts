/*
 * Turns the series of a chart into shapes: SVG path strings with their colours, each tagged with
 * its series and, apart from lines, its point. Columns, lines and scatter points get their places
 * from a PlotFrame, which must hold the scales and margins already. Pies do without one: pieFrame
 * fits a circle into a box and pieMarks cuts it into slices. A blank value yields no column, while
 * its effect on a line depends on displayBlanksAs.
 */
import type { ChartBox, ChartMark } from './chart-drawing'
import type { ChartCanvasRecord, ChartCanvasSeries } from './chart-record'
import { type ChartPoint, chartCanvasLinePath, chartCanvasPieSlices, pieSlicePath } from './paths'
import type { PlotFrame } from './plot-frame'
import { chartCanvasMap } from './scales'
import { chartCanvasPointColor, chartCanvasSeriesColor, chartCanvasStackBase, isFiniteNumber } from './series-values'

const rectangle = ({ x, y, width, height }: ChartBox): string => `M ${x} ${y} h ${width} v ${height} h ${-width} Z`

/** How thick columns are, and where the middle of one stands along the axis. */
export function columnPlaces(frame: PlotFrame) {
  const { chart, band, isBar } = frame
  const beside = chart.stacked ? 1 : Math.max(1, chart.series.length)
  // gapWidth is a percentage of one column's thickness, so a band holds the columns side by side
  // plus that gap. With a band of 70, two series and a gap of 150, the thickness is 70 / (2 + 1.5)
  // = 20 and the middles lie 10 to either side of the centre.
  const thickness = band / (beside + (chart.gapWidth ?? 150) / 100)
  // Bars turn the sign round because y grows downwards; this puts the first series lowest, as the
  // first category is.
  const middle = (series: number, point: number) =>
    frame.category(point) + (isBar ? -1 : 1) * ((chart.stacked ? 0 : series) - (beside - 1) / 2) * thickness
  return { thickness, middle }
}

/** Columns, and bars that lie on their side. */
export function columnMarks(frame: PlotFrame): ChartMark[] {
  const { chart } = frame
  const { thickness, middle } = columnPlaces(frame)
  return chart.series.flatMap((series, index) =>
    series.values.flatMap((value, point): ChartMark[] => {
      if (!isFiniteNumber(value)) return []
      // Both ends are mapped separately, so the length stays right on a scale that doesn't start
      // at zero. The minimum and the absolute value below keep a negative value from giving a
      // negative width or height.
      const base = chartCanvasStackBase(chart, index, point)
      const from = frame.value(base, series.axis)
      const to = frame.value(base + value, series.axis)
      const side = middle(index, point) - thickness / 2
      const length = Math.abs(to - from)
      const box = frame.isBar
        ? { x: Math.min(from, to), y: side, width: length, height: thickness }
        : { x: side, y: Math.min(from, to), width: thickness, height: length }
      return [{ series: index, point, value, path: rectangle(box), fill: chartCanvasPointColor(chart, index, point) }]
    }),
  )
}

export function lineMarks(frame: PlotFrame): ChartMark[] {
  const { chart } = frame
  const blanks = chart.displayBlanksAs ?? 'gap'
  return chart.series.flatMap((series, index) => {
    const color = chartCanvasSeriesColor(chart, index)
    // Blanks become 0 or undefined here; whether undefined breaks the line or is bridged is
    // settled by chartCanvasLinePath, through its last argument.
    const points = series.values.map((given, point): ChartPoint | undefined => {
      const value = isFiniteNumber(given) ? given : blanks === 'zero' ? 0 : undefined
      if (value === undefined) return undefined
      return {
        x: frame.category(point),
        y: frame.value(chartCanvasStackBase(chart, index, point) + value, series.axis),
      }
    })
    const isSmooth = series.scatter?.smooth ?? chart.smooth ?? false
    const path = chartCanvasLinePath(points, isSmooth, blanks === 'span')
    // Markers would run together on narrow bands: 40 points across a plot of 400 have bands of 10
    // and get none. Blanks stay in the list so that the index still matches the values of the
    // series.
    const markers = frame.band >= 14 && series.marker?.symbol !== 'none' ? points : []
    return [
      { series: index, path, fill: 'none', stroke: color, strokeWidth: 2.25 },
      ...markers.flatMap((at, point): ChartMark[] =>
        at
          ? [
              {
                series: index,
                point,
                path: marker('circle', at, 3),
                fill: chartCanvasPointColor(chart, index, point),
                value: series.values[point] ?? 0,
              },
            ]
          : [],
      ),
    ]
  })
}

/** The places of a scatter series on the screen; `undefined` is a blank. */
export function scatterPoints(frame: PlotFrame, series: ChartCanvasSeries): (ChartPoint | undefined)[] {
  const { chart, scales, box } = frame
  // Only scatter charts have an x scale, so this must not be called for other kinds.
  const { min, max } = scales.x!
  return cachedPoints(series).map((point) => {
    // A point without an x is a blank whatever displayBlanksAs says; that setting can only replace
    // a missing y.
    if (!point || !isFiniteNumber(point.x)) return undefined
    const y = isFiniteNumber(point.y) ? point.y : chart.displayBlanksAs === 'zero' ? 0 : undefined
    if (y === undefined) return undefined
    return {
      x: chartCanvasMap(point.x, min, max, box.x, box.x + box.width, false),
      y: frame.value(y, series.axis, false),
    }
  })
}

type GivenPoint = { readonly x?: number | null | undefined; readonly y?: number | null | undefined }

function cachedPoints({ scatter, values, xValues }: ChartCanvasSeries): (GivenPoint | undefined)[] {
  const cache = scatter?.pointCache
  // Without a cache, a missing x is the point's number counted from 1, so the values 5 and 7
  // become (1, 5) and (2, 7).
  if (!cache) return values.map((y, index) => ({ x: xValues?.[index] ?? index + 1, y }))
  // A jump in the indices marks a blank, and one undefined stands for a jump of any length:
  // indices 0, 1 and 4 give two points, a blank and a point. This relies on the points being in
  // ascending order.
  let before = -1
  const points = cache.points.flatMap((point) => {
    const isBehindBlank = point.index > before + 1
    before = point.index
    return isBehindBlank ? [undefined, point] : [point]
  })
  return cache.trailingBlank ? [...points, undefined] : points
}

const HEX = /^[\da-f]{6}$/i

export function scatterMarks(frame: PlotFrame): ChartMark[] {
  const { chart } = frame
  const style = chart.scatterStyle ?? 'marker'
  return chart.series.flatMap((series, index) => {
    const { scatter: look = {} } = series
    const color = chartCanvasSeriesColor(chart, index)
    const points = scatterPoints(frame, series)
    const isSmooth = look.smooth ?? (chart.smooth || style === 'smooth' || style === 'smoothMarker')
    // The marker style gets a line just when the series has a line colour or is smooth; the colour
    // 'none' overrules everything.
    const hasLine = look.lineColor !== 'none' && (style !== 'marker' || look.lineColor !== undefined || isSmooth)
    const symbol = look.marker?.symbol ?? (style === 'line' || style === 'smooth' ? 'none' : 'circle')
    const size = look.marker?.sizePt
    // From a diameter in points to a radius in pixels: 6 points are 8 pixels across, so 6 / 1.5 =
    // 4, the same as the default.
    const radius = size && size > 0 ? Math.min(72, size) / 1.5 : 4
    const markerColor = look.marker?.color && HEX.test(look.marker.color) ? `#${look.marker.color}` : color
    const line: ChartMark = {
      series: index,
      path: chartCanvasLinePath(points, isSmooth, chart.displayBlanksAs === 'span'),
      fill: 'none',
      stroke: look.lineColor && HEX.test(look.lineColor) ? `#${look.lineColor}` : color,
      strokeWidth: Math.min(100, Math.max(0, look.lineWidthPt ?? 1.5)) / 0.75,
    }
    const isDrawn = ['x', 'star', 'plus'].includes(symbol)
    const markers = points.flatMap((at, point): ChartMark[] =>
      at && symbol !== 'none'
        ? [
            {
              series: index,
              point,
              path: marker(symbol, at, radius),
              fill: isDrawn ? 'none' : markerColor,
              ...(isDrawn && { stroke: markerColor, strokeWidth: 1.5 }),
            },
          ]
        : [],
    )
    return [...(hasLine ? [line] : []), ...markers]
  })
}

/** The format's symbols; one that isn't known is a circle. */
export function marker(symbol: string, { x, y }: ChartPoint, r: number): string {
  const cross = `M ${x - r} ${y - r} l ${2 * r} ${2 * r} M ${x + r} ${y - r} l ${-2 * r} ${2 * r}`
  const upright = `M ${x} ${y - r} v ${2 * r}`
  const shapes: Readonly<Record<string, string>> = {
    square: rectangle({ x: x - r, y: y - r, width: 2 * r, height: 2 * r }),
    diamond: `M ${x} ${y - r} L ${x + r} ${y} L ${x} ${y + r} L ${x - r} ${y} Z`,
    triangle: `M ${x} ${y - r} L ${x + r} ${y + r} L ${x - r} ${y + r} Z`,
    dash: rectangle({ x: x - r, y: y - r / 4, width: 2 * r, height: r / 2 }),
    dot: rectangle({ x: x - r / 2, y: y - r / 4, width: r, height: r / 2 }),
    x: cross,
    star: `${cross} ${upright}`,
    plus: `${upright} M ${x - r} ${y} h ${2 * r}`,
  }
  // Two half circles, because an arc back to its own start draws nothing. 'none' would end up here
  // as well, so scatterMarks and lineMarks filter it out first.
  return shapes[symbol] ?? `M ${x - r} ${y} a ${r} ${r} 0 1 1 ${2 * r} 0 a ${r} ${r} 0 1 1 ${-2 * r} 0 Z`
}

export interface PieFrame {
  readonly center: ChartPoint
  readonly radius: number
  readonly labelRoom: number
}

export function pieFrame(chart: ChartCanvasRecord, box: ChartBox, isCompact: boolean): PieFrame {
  const side = Math.min(box.width, box.height)
  const labelRoom = chart.dataLabels ? (side + 88 / 3) / 16 : 0
  // A compact pie fills its box up to the labels: a side of 200 keeps (200 + 29.3) / 16 = 14.3 for
  // them and gets a radius of 85.7. Otherwise the radius is 86, with labels or without.
  return {
    center: { x: box.x + box.width / 2, y: box.y + box.height / 2 },
    radius: isCompact ? Math.max(0, side / 2 - labelRoom) : 0.43 * side,
    labelRoom,
  }
}

/** The first series only: a pie has one. */
export function pieMarks(chart: ChartCanvasRecord, { center, radius }: PieFrame): ChartMark[] {
  const [series] = chart.series
  if (!series) return []
  return chartCanvasPieSlices(series).flatMap((slice): ChartMark[] => {
    // Negative and blank values arrive here as 0 and are dropped, while slice.index still counts
    // them, which keeps the colours in step with legendColors.
    if (slice.value <= 0) return []
    const path = pieSlicePath(slice, center, radius, chart.kind === 'doughnut' ? 0.55 * radius : 0)
    const fill = chartCanvasPointColor(chart, 0, slice.index, slice.index)
    return [{ series: 0, point: slice.index, value: slice.value, path, fill, stroke: '#fff', strokeWidth: 1 }]
  })
}
