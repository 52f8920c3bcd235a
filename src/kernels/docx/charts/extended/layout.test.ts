/*
 * Checks the geometry of extended charts without a page. Texts are first collected with
 * `extendedChartTexts`, given a made-up size, and passed back to `layoutExtendedChart`; the tests
 * then compare the rectangles and texts that come out.
 */
import { expect, test } from 'vitest'
import { extendedChartTexts, layoutExtendedChart } from './layout'
import type { Box } from './scene'

/**
 * One size for any text, so a letter of a title also counts as 10 wide.
 */
const size = { width: 10, ascent: 8, height: 10 }
const chartOf = (layout: string, categories: string[], values: number[], more: object = {}) => ({
  layout,
  plot: { type: `${layout}Chart`, series: [{ categories, values, ...more }] },
})

function boxes(chart: ReturnType<typeof chartOf>): Box[] {
  const metrics = extendedChartTexts(chart).map(() => size)
  // The margin of 8 on each side leaves 300 by 200 for the plot.
  const { graphics } = layoutExtendedChart(chart, 316, 216, metrics)
  return graphics.flatMap((one) => (one.kind === 'rect' ? [one.rect as Box] : []))
}

test('treemaps share out their area', () => {
  const areas = boxes(chartOf('treemap', ['a', 'b', 'c'], [1, 6, 3])).map(({ width, height }) => width * height)
  expect(areas.map((area) => Math.round((10 * area) / (300 * 200)))).toEqual([1, 6, 3])
})

test('waterfalls go on where the bar before ended, totals begin at nothing', () => {
  // The running sum goes 4, 6, 5, and the total stands from 0 to 5. A smaller `y` is higher up.
  const [first, second, , total] = boxes(chartOf('waterfall', ['a', 'b', 'c', 'd'], [4, 2, -1, 5], { subtotals: [3] }))
  expect(second!.y + second!.height).toBeCloseTo(first!.y)
  expect(total!.y + total!.height).toBeCloseTo(first!.y + first!.height)
})

test('histograms count each value once, those on a border in the range before', () => {
  // The range of 4 is cut into two bins of 2. The 3 lies on the border and counts in the first,
  // giving 3 values against 2.
  const texts = extendedChartTexts(chartOf('histogram', [], [1, 2, 3, 4, 5]))
  expect(texts.map(({ value }) => value).filter((value) => /^[[(]/.test(value))).toEqual(['[1, 3]', '(3, 5]'])
  const [low, high] = boxes(chartOf('histogram', [], [1, 2, 3, 4, 5]))
  expect(low!.height / high!.height).toBeCloseTo(3 / 2)
})

test.each(['treemap', 'sunburst', 'waterfall', 'histogram', 'boxWhisker', 'funnel', 'regionMap'])(
  'long titles of %s charts wrap, and the drawing begins under them',
  (layout) => {
    const chart = { ...chartOf(layout, ['a', 'b'], [3, 4]), title: 'Sales of all regions and years' }
    const texts = extendedChartTexts(chart)
    const { graphics } = layoutExtendedChart(
      chart,
      216,
      216,
      texts.map(() => size),
    )
    // The title is the first text added, so its lines carry id 0. The width of 200 holds 20
    // letters, exactly "Sales of all regions".
    const lines = graphics.filter(({ id }) => id === 0)
    expect(lines.map(({ value, y }) => [value, y])).toEqual([
      ['Sales of all regions', 8],
      ['and years', 18],
    ])
    // The second line ends at 28. Shapes with neither a rectangle nor a `y` count as 36, the top
    // of the area left under the title.
    const tops = graphics.flatMap(({ id, y, rect }) => (id === 0 ? [] : [(rect as Box | undefined)?.y ?? y ?? 36]))
    expect(Math.min(...(tops as number[]))).toBeGreaterThanOrEqual(28)
  },
)
