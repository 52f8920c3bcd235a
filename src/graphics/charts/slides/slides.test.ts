import { expect, test } from 'vitest'
import { parseXmlString } from '@/ooxml'
import type { RenderChart, RenderSeries } from '../model/render-chart'
import { renderChartNode } from './render-chart-node'
import { chartTickValues, computeChartValueScale } from './value-scale'

const context = { document: parseXmlString('<page/>') }
const draw = (chart: RenderChart, more = {}) => renderChartNode(context, { chart, ...more })
const withClass = (root: Element, name: string) =>
  Array.from(root.getElementsByTagName('*')).filter((one) =>
    (one.getAttribute('class') ?? '').split(' ').includes(`qrn-kit-pptx-${name}`),
  )
const numbers = (elements: readonly Element[], name: string) => elements.map((one) => Number(one.getAttribute(name)))
const texts = (elements: readonly Element[]) => elements.map(({ textContent }) => textContent)
const series = (values: RenderSeries['values'], more: Partial<RenderSeries> = {}): RenderSeries => ({ values, ...more })
const categories = ['A', 'B', 'C']

test.each<[values: number[], axis: object | undefined, range: unknown[]]>([
  [[0, 100], undefined, [0, 120, 20]],
  [[3, 37], undefined, [0, 40, 5]],
  [[-12, 47], undefined, [-20, 50, 10]],
  [[5, 5], undefined, [0, 6, 1]],
  [[1002, 1005, 1001, 1009, 1012], undefined, [994, 1014, 2]],
  [[-1012, -1001], undefined, [-1014, -994, 2]],
  [[1002, 1012], { min: 0 }, [0, 1200, 200]],
  [[], undefined, [0, 1, 0.2]],
  [[3, 4200], { logBase: 10 }, [1, 10000, undefined]],
  [[3, 80], { min: 10, majorUnit: 25 }, [10, 100, 25]],
])('%j has its scale', (values, axis, range) => {
  const { min, max, majorUnit } = computeChartValueScale([{ values }], axis)
  expect([min, max, majorUnit]).toEqual(range)
})

test.each([
  [0, 100, 20, undefined, [100, 80, 60, 40, 20, 0]],
  [0, 100, 5, undefined, [100, 90, 80, 70, 60, 50, 40, 30, 20, 10, 0]],
  [3, 4200, undefined, 10, [4200, 1000, 100, 10, 3]],
])('an axis from %d to %d in steps of %s names what fits', (min, max, unit, base, ticks) =>
  expect(chartTickValues(min, max, unit, base)).toEqual(ticks),
)

test.each([
  ['barChart', 'col', 'height', [10, 20, 40]],
  ['barChart', 'bar', 'width', [10, 20, 40]],
])('a %s in the direction "%s" is as long as its values', (type, barDirection, length, values) => {
  const bars = withClass(draw({ type, barDirection, series: [series(values, { categories })] }), 'chart-series')
  const lengths = numbers(bars, length)
  expect(lengths.map((one) => Math.round((one / lengths[0]!) * 10))).toEqual(values)
  // The first bar that lies on its side is the lowest.
  const places = numbers(bars, barDirection === 'bar' ? 'y' : 'x')
  expect(places.toSorted((a, b) => (barDirection === 'bar' ? b - a : a - b))).toEqual(places)
})

test('the number behind the longest bar stands beside it, within the chart', () => {
  const axis = { numberFormat: '£#,##0.00' }
  const labels = { showValue: true, numberFormat: '£#,##0.00' }
  const one = series([1580807.76, 75391.92], { categories: ['A', 'B'], dataLabels: labels })
  const node = draw({ type: 'barChart', barDirection: 'bar', axes: { value: axis }, series: [one] })
  const bar = withClass(node, 'chart-series')[0]!
  const [end] = numbers([bar], 'x').map((x) => x + Number(bar.getAttribute('width')))
  expect(numbers(withClass(node, 'chart-data-label'), 'x')[0]).toBeCloseTo(end! + 1.4, 1)
})

test.each(['barChart', 'pieChart', 'doughnutChart'])(
  'the outline of a series in a %s is that of its points',
  (type) => {
    const one = series([1, 3], { line: { color: '#FF0000' }, dataPoints: [{ index: 1, line: { color: '#00FF00' } }] })
    const points = withClass(draw({ type, series: [one] }), 'chart-series')
    expect(points.map((point) => point.getAttribute('stroke'))).toEqual(['#FF0000', '#00FF00'])
  },
)

test('stacks grow from each other, in percent up to the whole', () => {
  const stacked = [series([1, 3]), series([3, -3])]
  const ends = (grouping: string) =>
    numbers(withClass(draw({ type: 'barChart', grouping, series: stacked }), 'chart-series'), 'data-chart-stack-end')
  expect(ends('stacked')).toEqual([1, 4, 3, -3])
  expect(ends('percentStacked')).toEqual([25, 100, 100, -100])
})

test.each([
  ['gap', 'M', 2],
  ['span', 'M', 1],
  ['zero', 'M', 1],
])('a blank is shown as %s', (displayBlanksAs, _command, runs) => {
  const chart = { type: 'lineChart', displayBlanksAs, series: [series([1, 2, null, 3, 4])] }
  const line = withClass(draw(chart), 'chart-series').find((one) => one.hasAttribute('data-chart-blank-indices'))!
  expect(line.getAttribute('d')!.match(/M/g)).toHaveLength(runs)
})

test('slices add up to a disc, and a single one is whole', () => {
  const slices = withClass(draw({ type: 'pieChart', series: [series([3, 0, -2, null, 5])] }), 'chart-series')
  expect(numbers(slices, 'data-chart-point-index')).toEqual([0, 4])
  const [only] = withClass(draw({ type: 'pieChart', series: [series([7])] }), 'chart-series')
  expect(only!.getAttribute('d')!.match(/A \S+ \S+ 0 1 1/g)).toHaveLength(2)
})

test('a doughnut has a labelled ring for each series, the first one innermost', () => {
  const rings = [series([1, 3]), series([2, 2])]
  const node = draw({ type: 'doughnutChart', holeSize: 50, dataLabels: { showValue: true }, series: rings })
  const labels = withClass(node, 'chart-data-label')
  expect(texts(labels)).toEqual(['2', '2', '1', '3'])
  const fromMiddle = labels.map((one) =>
    Math.hypot(...['x', 'y'].map((at, i) => Number(one.getAttribute(at)) - (i ? 30 : 50))),
  )
  expect(Math.min(...fromMiddle.slice(0, 2))).toBeGreaterThan(Math.max(...fromMiddle.slice(2)))
})

test.each<[shape: RenderChart['barShape'], top: number]>([
  ['pyramid', 0],
  ['pyramidToMax', 0.5],
])('a %s is as thick at its value as it should be', (barShape, top) => {
  const draw3D = (more: Partial<RenderChart>) =>
    withClass(draw({ type: 'bar3DChart', series: [series([5, 10])], ...more }), 'chart-series')[0]!
  const outline = draw3D({ ...(barShape && { barShape }) }).getAttribute('d')!
  const corners = outline
    .slice(1, -1)
    .split('L')
    .map((corner) => corner.split(' ').map(Number))
  const highest = Math.min(...corners.map(([, y]) => y!))
  const across = corners.flatMap(([x, y]) => (y === highest ? [x!] : []))
  const width = Number(draw3D({}).getAttribute('width'))
  expect((Math.max(...across) - Math.min(...across)) / width).toBeCloseTo(top, 1)
})

test.each([
  ['stand side by side', 12, 800, { every: 1, isAngled: false }],
  ['slant', 12, 100, { every: 1, isAngled: true }],
  ['stand upright between narrow columns', 20, 100, { every: 1, isAngled: true }],
  ['are left out only where slanting ones have no room', 36, 100, { every: 5, isAngled: false }],
  ['don’t run into one another where there are thousands', 7000, 100, { every: 799, isAngled: false }],
])('names of months %s', (_, count, width, { every, isAngled }) => {
  const months = Array.from({ length: count }, (_, month) => `${(month % 12) + 1}/26`)
  const values = months.map((_, month) => month)
  const chart = { type: 'barChart', series: [series(values, { categories: months })] }
  const named = withClass(draw(chart, { width, height: 300 }), 'chart-category')
  expect(texts(named)).toEqual(months.filter((_, month) => month % every === 0))
  expect(named[0]!.hasAttribute('transform')).toBe(isAngled)
})

test('a legend names the bars of a single series that have a colour each', () => {
  const dataPoints = ['#112233', '#445566', '#778899'].map((color, index) => ({ index, color }))
  const one = series([3, 0, 2], { name: 'Cake', categories, dataPoints })
  const legendOf = (chart: Partial<RenderChart>) => {
    const node = draw({ type: 'barChart', legend: { position: 'b' }, series: [one], ...chart })
    const keys = withClass(node, 'chart-legend').map((key) => key.getAttribute('fill'))
    return [texts(withClass(node, 'chart-legend-label')), keys]
  }
  expect(legendOf({ varyColors: true })).toEqual([categories, dataPoints.map(({ color }) => color)])
  expect(legendOf({})[0]).toEqual(['Cake'])
})

test('names in a legend take the room of their letters, whatever the script', () => {
  const names = ['二〇二六年第一季度实际完成', 'Plan', '上年同期']
  const chart = { type: 'barChart', legend: { position: 'b' }, series: names.map((name) => series([1], { name })) }
  const node = draw(chart, { width: 640, height: 360 })
  const labels = withClass(node, 'chart-legend-label')
  const keys = numbers(withClass(node, 'chart-legend'), 'x')
  const [first, , last] = labels.map((label) => Number(label.getAttribute('x')))
  const size = Number(labels[0]!.getAttribute('font-size'))
  expect(texts(labels)).toEqual(names)
  expect(keys[1]! - first!).toBeGreaterThan(names[0]!.length * size)
  expect(last! + names[2]!.length * size).toBeLessThan(107)
})

test.each<[type: string, values: (number | null)[], name: string, facts: (number | string | null)[]]>([
  ['waterfallChart', [10, -4, 6], 'data-chart-waterfall-end', [10, 6, 12]],
  ['histogramChart', [0, 0.2, 0.4, 0.6], 'data-chart-bin-count', [3, 1]],
  ['boxWhiskerChart', [1, 2, 3, 4], 'data-chart-q3', [3.25]],
  ['funnelChart', [100, 0, 50], 'data-chart-value', [100, 50]],
  ['treemapChart', [1, 3], 'height', [11.63, 34.88]],
  ['sunburstChart', [1, 1], 'data-chart-end-angle', [1.57, 4.71]],
  ['bubbleChart', [1, 2], 'data-chart-bubble-size', [1, 1]],
  ['surfaceChart', [0, 1], 'fill', ['#156082', '#4EA72E']],
])('a %s draws its values', (type, values, name, facts) => {
  const shapes = withClass(draw({ type, series: [series(values)] }), 'chart-series')
  expect(shapes.map((one) => one.getAttribute(name))).toEqual(facts.map(String))
})

test.each([
  [{ chartLoadError: 'Damaged' }, 'missing', 'Damaged'],
  [{ chartPath: '/ppt/charts/chart7.xml?x#y' }, 'missing', 'chart7.xml'],
  [{ chart: { type: 'regionMapChart', series: [series([1])] } }, 'unsupported', 'regionMapChart'],
  [{ chart: { type: 'barChart', series: [series([])] } }, 'empty', 'barChart'],
])('what can’t be drawn says why: %j', (element, reason, detail) => {
  const node = renderChartNode(context, element)
  expect(node.getAttribute('data-chart-fallback')).toBe(reason)
  expect(texts(withClass(node, 'chart-fallback-detail'))).toEqual([detail])
})

test('labels of thin slices stand outside, one below another, with a line to each', () => {
  const parts = series([95, 1, 1, 1, 1, 1], { categories: ['Copper', 'Tin', 'Lead', 'Zinc', 'Iron', 'Traces'] })
  const node = draw({ type: 'pieChart', dataLabels: { showCategoryName: true }, series: [parts] })
  const labels = withClass(node, 'chart-data-label')
  expect(texts(labels).toSorted()).toEqual(parts.categories!.toSorted())
  expect(withClass(node, 'chart-leader-line')).toHaveLength(5)
  const heights = numbers(labels.slice(1), 'y').toSorted((one, other) => one - other)
  expect(Math.min(...heights.slice(1).map((y, index) => y - heights[index]!))).toBeGreaterThan(3.4)
})

test('percentages in broad slices are as large as somebody wants them, also larger than other texts may be', () => {
  const halves = series([1, 1])
  const sizeAt = (fontSize: number) => {
    const dataLabels = { showPercent: true, textStyle: { fontSize } }
    const node = draw({ type: 'pieChart', dataLabels, series: [halves] }, { width: 640, height: 400 })
    return numbers(withClass(node, 'chart-data-label'), 'font-size')[0]!
  }
  expect(sizeAt(40) / sizeAt(20)).toBeCloseTo(2, 1)
})

test('where a chart’s font is missing, its numbers come from a font for words, and emoji from the further letters', () => {
  const dataLabels = { showValue: true, textStyle: { fontFamily: 'Corbel' } }
  const node = draw({ type: 'pieChart', dataLabels, series: [series([1, 2])] })
  const [label] = withClass(node, 'chart-data-label')
  expect(label!.getAttribute('font-family')).toMatch(/^"Corbel", .*"Noto Sans", "Further Letters", sans-serif$/)
})

test('a number that is wider than its slice where it would stand is beside the pie', () => {
  const boats = series([312, 1045, 1210, 1580, 1655, 1020])
  const dataLabels = { showValue: true, textStyle: { fontFamily: 'Verdana', fontSize: 12 } }
  const node = draw({ type: 'pieChart', dataLabels, series: [boats] }, { width: 1100, height: 446 })
  const inside = withClass(node, 'chart-data-label').filter((one) => one.getAttribute('text-anchor') === 'middle')
  expect(texts(inside)).toEqual(['1045', '1210', '1580', '1655', '1020'])
})

test('in a slice at the side a number stands along it, not beside the pie, where the legend is', () => {
  const seasons = series([120, 80, 205, 310], { categories: ['Spring', 'Summer', 'Autumn', 'Winter'] })
  const textStyle = { fontSize: 18 }
  const chart = { type: 'pieChart', legend: { position: 'r', textStyle }, dataLabels: { showPercent: true, textStyle } }
  const labels = withClass(draw({ ...chart, series: [seasons] }, { width: 380, height: 381 }), 'chart-data-label')
  expect(labels.map((one) => one.getAttribute('text-anchor'))).toEqual(labels.map(() => 'middle'))
})

test('a long name with its share runs on more lines in a broad slice, and keeps its size', () => {
  const known = series([47, 84], { categories: ['Contains Known Vulnerabilities', 'None'] })
  const textStyle = { fontFamily: 'Calibri', fontSize: 12 }
  const dataLabels = { showCategoryName: true, showPercent: true, separator: '\n', textStyle }
  const node = draw({ type: 'pieChart', dataLabels, series: [known] }, { width: 392, height: 364 })
  const [label] = withClass(node, 'chart-data-label')
  expect(label!.getAttribute('text-anchor')).toBe('middle')
  expect(texts(Array.from(label!.children))).toEqual(['Contains', 'Known', 'Vulnerabilities', '35.9%'])
})

test('labels written by hand follow the values', () => {
  const overrides = [
    { index: 1, text: '[CATEGORYNAME]: [VALUE] of 12,\n[PERCENTAGE]' },
    { index: 0, text: '[sic]' },
  ]
  const doors = series([3, 9], { categories: ['Front', 'Cellar'] })
  const node = draw({ type: 'pieChart', dataLabels: { showValue: true, overrides }, series: [doors] })
  expect(texts(withClass(node, 'chart-data-label'))).toEqual(['[sic]', 'Cellar: 9 of 12,75%'])
})

test('a label of a pie that was moved by hand stands there', () => {
  const overrides = [{ index: 0, position: 'ctr', offset: { x: -0.2, y: 0.1 } }]
  const node = draw({ type: 'pieChart', dataLabels: { showValue: true, overrides }, series: [series([1, 1])] })
  const [, x, y, radius] = /^M (\S+) (\S+) .* A (\S+)/
    .exec(withClass(node, 'chart-series')[0]!.getAttribute('d')!)!
    .map(Number) as [number, number, number, number]
  const [, , width, height] = node.getAttribute('viewBox')!.split(' ').map(Number) as [number, number, number, number]
  const [label] = withClass(node, 'chart-data-label')
  expect(Number(label!.getAttribute('x'))).toBeCloseTo(x + radius / 2 - 0.2 * width, 1)
  expect(Number(label!.getAttribute('y'))).toBeCloseTo(y + 0.1 * height, 1)
})

test('a legend beside a pie has room for its longest name, wherever it stands', () => {
  const names = ['Amir Haddad', 'Beth Stone', 'Carlos Ruiz', 'Dana Weiss', 'Eli Okafor', 'Maria Fernanda Lindqvist']
  const slices = series([1, 2, 3, 4, 5, 6], { categories: names })
  const node = draw({ type: 'pieChart', legend: { position: 'r' }, series: [slices] }, { width: 480, height: 288 })
  expect(texts(withClass(node, 'chart-legend-label'))).toEqual(names)
  const [, x, radius] = /^M (\S+) .* A (\S+)/.exec(withClass(node, 'chart-series')[0]!.getAttribute('d')!)!.map(Number)
  expect(x! + radius!).toBeLessThan(Math.min(...numbers(withClass(node, 'chart-legend'), 'x')) - 2)
})

test.each<[position: string, layout?: Readonly<Record<'x' | 'y' | 'width' | 'height', number>>]>([
  ['b'],
  ['r'],
  ['t'],
  ['b', { x: 0.1, y: 0.7, width: 0.8, height: 0.2 }],
])('long names in a legend keep legible letters: %s', (position, layout) => {
  const names = [
    'Revenue from subscriptions',
    'Costs of the data centre in Frankfurt',
    'Provisions for pending disputes',
  ]
  const legend = { position, textStyle: { fontSize: 9 }, ...(layout && { layout }) }
  const chart = { type: 'barChart', legend, series: names.map((name) => series([1], { name })) }
  const node = draw(chart, { width: 460, height: 270 })
  const labels = withClass(node, 'chart-legend-label')
  expect(texts(labels)).toEqual(names)
  expect(Math.min(...numbers(labels, 'font-size')) * 4).toBeGreaterThan(7)
  const bars = withClass(node, 'chart-series').map(
    (bar) => Number(bar.getAttribute('y')) + Number(bar.getAttribute('height')),
  )
  const tops = withClass(node, 'chart-series').map((bar) => Number(bar.getAttribute('y')))
  if (position === 't') expect(Math.min(...tops)).toBeGreaterThan(Math.max(...numbers(labels, 'y')))
  if (position === 'b' && !layout)
    expect(Math.max(...bars)).toBeLessThan(Math.min(...numbers(withClass(node, 'chart-legend'), 'y')))
})

test('all columns keep their names beside a legend of long ones', () => {
  const categories = ['Harbour', 'Millfield', 'Old Town', 'Station']
  const one = (name: string) => series([4e6, 1e6, 3e6, 2e6], { name, categories })
  const textStyle = { fontSize: 10 }
  const legend = { position: 'r', textStyle }
  const axes = { value: { numberFormat: '"£"#,##0.00', textStyle }, category: { textStyle } }
  const all = ['Card - Sum of Total', 'Transfer - Sum of Margin'].map(one)
  const node = draw({ type: 'barChart', legend, axes, series: all }, { width: 480, height: 288 })
  expect(texts(withClass(node, 'chart-category'))).toEqual(categories)
})

test('a legend beside a pie names all of a dozen slices, within the chart', () => {
  const categories = Array.from({ length: 12 }, (_, index) => `Shop ${index + 1}`)
  const slices = series(
    categories.map(() => 1),
    { categories },
  )
  const node = draw({ type: 'pieChart', legend: { position: 'r' }, series: [slices] }, { width: 480, height: 288 })
  const labels = withClass(node, 'chart-legend-label')
  expect(texts(labels)).toEqual(categories)
  expect(Math.max(...numbers(labels, 'y'))).toBeLessThan(59)
})

test('long legends end with how many more there are', () => {
  const chart = { type: 'barChart', legend: { position: 'b' }, series: Array.from({ length: 20 }, () => series([1])) }
  expect(texts(withClass(draw(chart), 'chart-legend-more'))).toEqual(['+14 more'])
  expect(withClass(draw({ ...chart, legend: { visible: false } }), 'chart-legend')).toHaveLength(0)
})

test('legends by hand may name their far edges', () => {
  const layout = { x: 0.2, y: 0.9, width: 0.8, height: 0.95, widthMode: 'edge', heightMode: 'edge' }
  const legend = { position: 'b', fill: '#ffffff', layout }
  const node = draw({ type: 'barChart', legend, series: [series([1])] })
  const ground = Array.from(node.getElementsByTagName('rect')).find((one) => one.getAttribute('fill') === '#ffffff')!
  expect(['width', 'height'].map((name) => Number(ground.getAttribute(name)))).toEqual([60, 3])
})

test('standard columns with depth stand behind each other, the first one in front', () => {
  const node = draw({ type: 'bar3DChart', grouping: 'standard', series: [series([1]), series([2])] })
  const bars = withClass(node, 'chart-series')
  expect(numbers(bars, 'data-chart-series-index')).toEqual([1, 0])
  expect(new Set(numbers(bars, 'x')).size).toBe(1)
})

test('a trend line goes on, and error bars reach up and down', () => {
  const one = series([1, 2, 3], { trendlines: [{ forward: 0.5 }], errorBars: [{ valueType: 'percentage', value: 10 }] })
  const node = draw({ type: 'barChart', series: [one] })
  expect(withClass(node, 'chart-trendline')[0]!.getAttribute('data-trendline-rendered')).toBe('linear')
  expect(numbers(withClass(node, 'chart-error-bars'), 'data-error-bars-delta')).toEqual([0.1, 0.2, 0.3])
})

test('totals of a waterfall stand on the ground', () => {
  const chart = { type: 'waterfallChart', series: [series([10, 5, 15], { subtotals: [2] })] }
  const bars = withClass(draw(chart), 'chart-waterfall-bar')
  expect(numbers(bars, 'data-chart-waterfall-start')).toEqual([0, 10, 0])
  expect(numbers(bars, 'data-chart-waterfall-end')).toEqual([10, 15, 15])
})

test('texts have their size on the screen, whatever the size of the chart', () => {
  const axes = { value: { textStyle: { fontSize: 12 } } }
  const pixels = [240, 480].map((height) => {
    const node = draw({ type: 'barChart', axes, series: [series([1])] }, { width: 2 * height, height })
    const [label] = withClass(node, 'chart-value-axis').filter(({ localName }) => localName === 'text')
    return Math.round((Number(label!.getAttribute('font-size')) * height) / 60)
  })
  expect(pixels).toEqual([16, 16])
})

test('areas, columns and lines of a combined chart are drawn as such, each on its axis', () => {
  const chart: RenderChart = {
    type: 'barChart',
    axes: { value: { id: '1' }, secondaryValue: { id: '2' } },
    series: [
      series([10, 20], { chartType: 'barChart', valueAxisId: '1' }),
      series([1, 2], { chartType: 'lineChart', valueAxisId: '2', marker: { symbol: 'none' } }),
      series([5, 5], { chartType: 'areaChart', valueAxisId: '1' }),
    ],
  }
  const shapes = withClass(draw(chart), 'chart-series')
  expect(shapes.map((one) => [one.localName, one.getAttribute('data-chart-value-max')])).toEqual([
    ['path', '25'],
    ['rect', '25'],
    ['rect', '25'],
    ['polyline', '2.5'],
  ])
})

test.each([
  ['linear', [3, 5, 7], ['y = 2x + 1', 'R² = 1']],
  ['polynomial', [1, 4, 9], ['y = 1x²', 'R² = 1']],
  ['exponential', [2, 4, 8], ['y = 1e^(0.69315x)', 'R² = 1']],
  ['power', [1, 4, 9], ['y = 1x^2', 'R² = 1']],
  ['movingAverage', [1, 4, 9], []],
])('a %s trend line says what it is', (type, values, said) => {
  const trendlines = [{ type, displayEquation: true, displayRSquared: true }]
  const node = draw({ type: 'lineChart', series: [series(values, { trendlines })] })
  expect(texts(withClass(node, 'chart-trendline-label'))).toEqual(said)
})

test.each([
  [undefined, ['rotate(-90'], 'Sales in Tromsø'],
  ['level', [], 'Sales in|Tromsø'],
  ['stacked', [], 'S|a|l|e|s| |i|n| |T|r|o|m|s|ø'],
] as const)('a title beside a plot that runs "%s" stands clear of it', (titleRuns, turned, lines) => {
  const value = { title: 'Sales in Tromsø', titleRuns, titleStyle: { fontSize: 12 } }
  const node = draw({ type: 'barChart', series: [series([1, 2], { categories })], axes: { value } })
  const [title] = withClass(node, 'chart-axis-title')
  expect((title!.getAttribute('transform') ?? '').match(/^rotate\(-90/g) ?? []).toEqual(turned)
  const parts = Array.from(title!.getElementsByTagName('tspan'))
  expect(parts.length ? texts(parts).join('|') : title!.textContent).toBe(lines)
})

test('of thousands of points those that are seen are drawn, many at once', () => {
  const values = Array.from({ length: 3000 }, (_, index) => index % 3)
  const node = draw({ type: 'scatterChart', series: [series(values, { xValues: values })] })
  const [marker, ...others] = withClass(node, 'chart-marker')
  expect(others).toEqual([])
  expect(marker!.getAttribute('d')!.match(/M /g)).toHaveLength(3)
})
