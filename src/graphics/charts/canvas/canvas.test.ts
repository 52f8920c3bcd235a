import { expect, test } from 'vitest'
import { chartCanvasErrorAmount, chartCanvasTrendlinePoints, chartCanvasTrendlineStatistics } from './analysis'
import type { ChartCanvasRecord, ChartCanvasSeries } from './chart-record'
import { drawChart } from './draw-chart'
import { chartCanvasLinePath, chartCanvasPieSlices, pieSlicePath } from './paths'
import { chartCanvasNiceScale, chartCanvasValueRange, chartCanvasValueScale } from './scales'
import {
  chartCanvasAxisValues,
  chartCanvasCategoryLabels,
  chartCanvasPointColor,
  chartCanvasSeriesColor,
  chartCanvasStackBase,
} from './series-values'

const series = (values: ChartCanvasSeries['values'], more: Partial<ChartCanvasSeries> = {}): ChartCanvasSeries => ({
  id: 'a',
  values,
  ...more,
})
const chart = (...all: ChartCanvasSeries[]): ChartCanvasRecord => ({ kind: 'column', series: all })

test('colours come from the point, the series, the palette of the chart', () => {
  const record = chart(series([1], { color: 'FF156082', pointColors: { 1: 'teal' } }), series([1]))
  expect([0, 1].map((point) => chartCanvasPointColor(record, 0, point))).toEqual(['#156082', 'teal'])
  expect(chartCanvasSeriesColor(record, 1)).toBe('#ED7D31')
  expect(chartCanvasSeriesColor({ ...record, appearance: { palette: ['112233'] } }, 1)).toBe('#112233')
})

test('stacked values add up by their sign', () => {
  const record = { ...chart(series([4, 3]), series([-2, -1]), series([1, 0])), stacked: true }
  expect(chartCanvasAxisValues(record, 'primary')).toEqual([5, -2, 3, -1])
  expect([0, 1].map((point) => chartCanvasStackBase(record, 2, point))).toEqual([4, 3])
  expect(chartCanvasCategoryLabels({ ...record, series: [series([1, 2], { categories: ['Q1'] })] })).toEqual([
    'Q1',
    '2',
  ])
})

const axis = { showMajorGridlines: true }
test.each<[name: string, axis: object, values: number[], ticks: number[] | undefined, target?: number]>([
  ['starts at 0', axis, [3, 5, 9], [0, 2, 4, 6, 8, 10]],
  ['leaves 0 when all values are far from it', axis, [102, 108], [98, 100, 102, 104, 106, 108, 110]],
  ['goes below 0', axis, [-4, 8], [-6, -4, -2, 0, 2, 4, 6, 8, 10]],
  ['has as many ticks as fit', axis, [1, 9], [0, 5, 10], 3],
  ['keeps a given range', { ...axis, min: 0, max: 100, majorUnit: 50 }, [7], [0, 50, 100]],
  ['has no ticks when they would fill it', { ...axis, min: 0, max: 1000, majorUnit: 1 }, [7], []],
  ['needs a description', {}, [1, 2], undefined],
  ['needs a range', { ...axis, min: 5, max: 5 }, [1], undefined],
])('a scale %s', (_name, record, values, ticks, target) =>
  expect(chartCanvasNiceScale(record, values, target)?.ticks).toEqual(ticks),
)

test('an axis without a description still has room for its values', () => {
  const record = chart(series([3, null, -9]))
  expect(chartCanvasValueScale(record)).toBeUndefined()
  expect(chartCanvasValueRange(record)).toEqual({ min: -9, max: 1 + 2, span: 12 })
})

test('lines break at blanks, unless they span them', () => {
  const points = [{ x: 0, y: 0 }, undefined, { x: 6, y: 6 }, { x: 12, y: 0 }]
  expect(chartCanvasLinePath(points)).toBe('M 0 0 M 6 6 L 12 0')
  expect(chartCanvasLinePath(points, false, true)).toBe('M 0 0 L 6 6 L 12 0')
  expect(chartCanvasLinePath(points, true, true)).toBe('M 0 0 C 2 2 4 6 6 6 C 8 6 10 2 12 0')
})

test('slices follow each other, and a single one is a whole disc', () => {
  const quarter = Math.PI / 2
  const ends = chartCanvasPieSlices(series([1, -5, 1, 2])).map(({ end }) => Math.round(end / quarter))
  expect(ends).toEqual([0, 0, 1, 3])
  const [only] = chartCanvasPieSlices(series([7]))
  const path = pieSlicePath(only!, { x: 0, y: 0 }, 10)
  expect(path.match(/A 10 10 0 1 1/g)).toHaveLength(2)
  expect(pieSlicePath(only!, { x: 0, y: 0 }, 10, 5).match(/A 5 5 0 1 0/g)).toHaveLength(2)
})

test.each<[type: string, values: number[], equation: string | undefined, points: (readonly [number, number])[]]>([
  [
    'linear',
    [2, 4, 6],
    'y = 2x + 0',
    [
      [0, 2],
      [2, 6],
    ],
  ],
  [
    'linear',
    [1, 0],
    'y = -1x + 2',
    [
      [0, 1],
      [1, 0],
    ],
  ],
  [
    'exponential',
    [2, 4, 6],
    undefined,
    [
      [0, 2],
      [2, 6],
    ],
  ],
  [
    'movingAverage',
    [1, 3, 5],
    undefined,
    [
      [1, 2],
      [2, 4],
    ],
  ],
])('a trend line of the kind %s through %j', (type, values, equation, points) => {
  const one = series(values, { trendline: { type } })
  expect(chartCanvasTrendlineStatistics(one)?.equation).toBe(equation)
  expect(chartCanvasTrendlinePoints(one).map(({ index, value }) => [index, Number(value.toFixed(9))])).toEqual(points)
})

test.each([
  ['percentage', undefined, 10],
  ['fixedValue', -3, 0],
  ['standardDeviation', 2, 200],
  ['standardError', undefined, 50],
])('error bars by %s', (type, value, amount) => {
  const one = series([100, 300, 100, 300, 200], { errorBars: { type, ...(value !== undefined && { value }) } })
  expect(chartCanvasErrorAmount(one, 200)).toBeCloseTo(type === 'standardError' ? 100 / Math.sqrt(5) : amount)
})

test('series that are stacked by their shares fill the plot', () => {
  const record = {
    ...chart(series([1, 30]), series([3, 10])),
    stacked: 'percent' as const,
    dataLabels: { showValue: true },
  }
  const drawing = drawChart(record, { width: 480, height: 288, viewWidth: 480, viewHeight: 288 })!
  const shares = drawing.marks.map(({ value }) => value)
  expect(shares).toEqual([0.25, 0.75, 0.75, 0.25])
  expect(drawing.texts.filter(({ kind }) => kind === 'data').map(({ text }) => text)).toEqual(['1', '30', '3', '10'])
  expect(drawing.texts.find(({ kind, text }) => kind === 'value' && text === '100%')).toBeDefined()
})

test('a legend under the plot names every series, in as many rows as it needs', () => {
  const many = Array.from({ length: 12 }, (_, index) => ({ ...series([1]), id: `${index}`, name: `Region ${index}` }))
  const record = { ...chart(...many), legend: { visible: true, position: 'bottom' as const } }
  const { legend, plot } = drawChart(record, { width: 480, height: 288, viewWidth: 480, viewHeight: 288 })!
  expect(legend!.entries.map(({ label }) => label)).toEqual(many.map(({ name }) => name))
  expect(Math.min(...legend!.entries.map(({ y }) => y))).toBeGreaterThan(plot.y + plot.height)
})
