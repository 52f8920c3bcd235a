/*
 * Turns the trend lines and error bars of a chart's series into marks, and the facts about a trend
 * line into texts. The numbers come from the analysis module as values; here they get their places
 * through the frame's scales. Marks and texts of a trend line both start from trendlinePlaces, so
 * the text stays at the end of the line that is drawn. Where the chart is stacked by percent, the
 * frame's series already hold shares, and the analysis works on those.
 */
import { chartCanvasErrorAmount, chartCanvasTrendlinePoints, chartCanvasTrendlineStatistics } from './analysis'
import type { ChartMark, ChartText } from './chart-drawing'
import type { ChartCanvasSeries } from './chart-record'
import type { ChartPoint } from './paths'
import type { PlotFrame } from './plot-frame'
import { chartCanvasMap } from './scales'
import { chartCanvasSeriesColor, chartCanvasStackBase, isFiniteNumber } from './series-values'
import { marginFactors } from './margins'
import { columnPlaces } from './marks'

/** Where a value of a series stands on the category or x axis. */
function placeOf(frame: PlotFrame, series: ChartCanvasSeries, point: number): number {
  const { x } = frame.scales
  const { kind, series: all } = frame.chart
  // Columns of several series stand side by side, so the place is the middle of this series' own
  // column. The series is found by identity: it must be the very object in frame.chart.series, not
  // a copy.
  if (kind === 'column' || kind === 'bar') return columnPlaces(frame).middle(all.indexOf(series), point)
  if (!x) return frame.category(point)
  // A point without an x counts from 1, as it does in the fit of the trend line.
  const value = series.xValues?.[point] ?? point + 1
  return chartCanvasMap(value, x.min, x.max, frame.box.x, frame.box.x + frame.box.width, false)
}

export function analysisMarks(frame: PlotFrame): ChartMark[] {
  return frame.chart.series.flatMap((series, index) => [
    ...trendline(frame, series, index),
    ...errorBars(frame, series, index),
  ])
}

function trendlinePlaces(frame: PlotFrame, series: ChartCanvasSeries): ChartPoint[] {
  // Trend line indexes count finite values only, and this leads them back to points. Values 5,
  // null, 7 give [0, 2], so index 1 stands at point 2.
  const known = series.values.flatMap((value, point) => (isFiniteNumber(value) ? [point] : []))
  return chartCanvasTrendlinePoints(series).map(({ index, value }) =>
    frame.at(placeOf(frame, series, known[index] ?? index), frame.value(value, series.axis, false)),
  )
}

function trendline(frame: PlotFrame, series: ChartCanvasSeries, index: number): ChartMark[] {
  const places = trendlinePlaces(frame, series)
  if (places.length === 0) return []
  const path = `M ${places.map(({ x, y }) => `${x} ${y}`).join(' L ')}`
  return [{ series: index, path, fill: 'none', stroke: chartCanvasSeriesColor(frame.chart, index), strokeWidth: 1.5 }]
}

function errorBars(frame: PlotFrame, series: ChartCanvasSeries, index: number): ChartMark[] {
  const { errorBars: bars } = series
  if (!bars) return []
  const cap = 3 * marginFactors(frame.size).h
  const path = series.values.flatMap((value, point) => {
    if (!isFiniteNumber(value)) return []
    const amount = chartCanvasErrorAmount(series, value)
    // In a stack the bar sits on the top of its part, though its length follows from the value
    // alone: a value of 3 on a base of 4 with an amount of 1 runs from 6 to 8.
    const top = value + chartCanvasStackBase(frame.chart, index, point)
    const place = placeOf(frame, series, point)
    // A missing direction means both. With "plus" or "minus" one end stays at the value itself and
    // still gets its cap.
    const ends = [bars.direction === 'plus' ? 0 : -amount, bars.direction === 'minus' ? 0 : amount]
    const [low, high] = ends.map((end) => frame.value(top + end, series.axis, false)) as [number, number]
    const line = (from: ChartPoint, to: ChartPoint) => `M ${from.x} ${from.y} L ${to.x} ${to.y}`
    return [
      line(frame.at(place, low), frame.at(place, high)),
      ...[low, high].map((end) => line(frame.at(place - cap, end), frame.at(place + cap, end))),
    ]
  })
  const stroke = chartCanvasSeriesColor(frame.chart, index)
  return [{ series: index, path: path.join(' '), fill: 'none', stroke, strokeWidth: 1 }]
}

/** The equation and the goodness of fit, at the end of the line and inside the plot. */
export function trendlineTexts(frame: PlotFrame): ChartText[] {
  const { box, size } = frame
  return frame.chart.series.flatMap((series, index): ChartText[] => {
    const { displayEquation, displayRSquared } = series.trendline ?? {}
    const facts = displayEquation || displayRSquared ? chartCanvasTrendlineStatistics(series) : undefined
    const end = trendlinePlaces(frame, series).at(-1)
    if (!facts || !end) return []
    const isRight = end.x > box.x + box.width / 2
    const line = 12 * marginFactors(size).v
    // The first baseline is held far enough above the bottom for a second row. With a line of 12,
    // a box from 0 to 200 and an end at 195, 177 is cut to 176, and the rows stand at 176 and 188.
    const text = (content: string, row: number): ChartText => ({
      text: content,
      kind: 'trendline',
      x: end.x + (isRight ? -4 : 4),
      y: Math.min(box.y + box.height - 2 * line, Math.max(box.y + line, end.y - 1.5 * line)) + row * line,
      anchor: isRight ? 'end' : 'start',
      size: 11,
      color: chartCanvasSeriesColor(frame.chart, index),
    })
    return [
      ...(displayEquation ? [text(facts.equation, 0)] : []),
      ...(displayRSquared ? [text(` R² = ${facts.rSquared.toFixed(4)}`, displayEquation ? 1 : 0)] : []),
    ]
  })
}
