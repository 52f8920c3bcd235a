/*
 * Mounts charts in a real page and measures what the browser lays out: gaps in the legend, heights
 * of columns, and texts that are cut or overlap. `show` writes a chart as markup and reads it back
 * before mounting it, so those tests go through the writer and the reader as well. The last test
 * draws a picture of a chart onto a canvas and looks for the theme's colour among its pixels.
 */
import { disableAutoUnmount, enableAutoUnmount, mount } from '@vue/test-utils'
import { afterAll, afterEach, expect, test } from 'vitest'
import { parseXmlElement } from '@/ooxml'
import { MADE_CHART_KINDS } from '../kinds'
import { readRenderChart } from '../model'
import { newChartMarkup } from '../write'
import { chartPicture } from './picture'
import UiChart from './UiChart.vue'

// Components are attached to the body, so each has to go before the next test measures. The hook
// can be enabled only once until it is disabled, which the next line does for whatever runs later.
enableAutoUnmount(afterEach)
afterAll(disableAutoUnmount)

/**
 * The height follows the width: 480 gives 288. All series share the same categories.
 */
const show = (type: string, categories: readonly string[], values: readonly number[][], width = 480) => {
  const series = values.map((one, index) => ({ name: `Series ${index + 1} of this year`, values: one, categories }))
  const axes = { category: { title: 'Region' }, value: { title: 'Tins' } }
  const markup = newChartMarkup({ type, title: 'Sales', legend: { position: 'b' }, axes, series })
  const chart = readRenderChart(parseXmlElement(markup))
  return mount(UiChart, { props: { width, height: 0.6 * width, chart }, attachTo: document.body })
}

// The names mix wide and narrow letters, so a width that is guessed from the number of letters
// would show as a gap that is too small.
test.each(['Calibri', 'Arial', 'Verdana'])('names in the legend end before the next key, also in %s', (fontFamily) => {
  const names = ['Mended', 'Swimming women', 'Given up', 'MMWW', 'Illicit lilies']
  const chart = {
    type: 'barChart',
    legend: { position: 'b', textStyle: { fontFamily, fontSize: 12 } },
    series: names.map((name) => ({ name, values: [1] })),
  }
  const element = mount(UiChart, { props: { width: 900, height: 400, chart }, attachTo: document.body })
    .element as HTMLElement
  const edges = (part: string) =>
    Array.from(element.querySelectorAll(`.qrn-kit-pptx-chart-legend${part}`), (one) => one.getBoundingClientRect())
  const [keys, labels] = [edges(''), edges('-label')]
  // `slice(1)` shifts the places by one: the key at `index + 1` is measured against the label at
  // `index`, the one before it.
  const gaps = keys.slice(1).map(({ left }, index) => left - labels[index]!.right)
  expect(gaps).toHaveLength(names.length - 1)
  expect(Math.min(...gaps)).toBeGreaterThan(3)
})

test('columns are as high as their values, and choose their series', () => {
  const chart = show(
    'column',
    ['Q1', 'Q2'],
    [
      [10, 20],
      [5, 40],
    ],
  )
  const bars = Array.from(
    (chart.element as HTMLElement).querySelectorAll<SVGGraphicsElement>('rect.qrn-kit-pptx-chart-series'),
  )
  const heights = bars.map((bar) => bar.getBBox().height)
  // Heights are scaled so that the first bar counts as 10, its value. The others then equal their
  // values only if bars start at zero and share one scale. Bars come series by series, not
  // category by category.
  expect(heights.map((height) => Math.round((height / heights[0]!) * 10))).toEqual([10, 20, 5, 40])
  // The third bar is the first of the second series, hence the index 1 below.
  bars[2]!.dispatchEvent(new MouseEvent('click', { bubbles: true }))
  expect(chart.emitted('selectSeries')).toEqual([[1]])
})

const SIZES = MADE_CHART_KINDS.flatMap(({ name }) => [480, 320].map((width) => ({ name, width })))

test.each(SIZES)('no text of a $name chart $width wide leaves it or lies over another', ({ name, width }) => {
  const long = ['A region with quite a long name', 'Another one', 'North', 'South', 'East']
  const values = [123_456, 98_000, 1, 7000, 9]
  // A stock chart gets three series, the other kinds one.
  const element = show(name, long, name === 'stock' ? [values, values, values] : [values], width).element as HTMLElement
  const frame = element.getBoundingClientRect()
  const boxes = Array.from(element.querySelectorAll('text'), (text) => ({
    text: text.textContent,
    isTurned: text.hasAttribute('transform'),
    box: text.getBoundingClientRect(),
  }))
  for (const [index, { text, box, isTurned }] of boxes.entries()) {
    // One pixel of tolerance allows for rounding. The upper edge isn't checked.
    const isInside = box.left >= frame.left - 1 && box.right <= frame.right + 1 && box.bottom <= frame.bottom + 1
    expect(isInside, `${text} is cut`).toBe(true)
    // The box around a slanted text also covers corners where it has no letters, so turned texts
    // are left out on both sides of the comparison.
    if (isTurned) continue
    const under = boxes.slice(index + 1).find(({ box: other, isTurned: turns }) => {
      const width = Math.min(box.right, other.right) - Math.max(box.left, other.left)
      const height = Math.min(box.bottom, other.bottom) - Math.max(box.top, other.top)
      // Above and below its letters, a line has room: how much, the font decides.
      return !turns && width > 1 && height > 0.4 * Math.min(box.height, other.height)
    })
    expect(under?.text, `lies over ${text}`).toBeUndefined()
  }
})

test('a picture of a chart has the colours of the theme that it was copied from', async () => {
  const chart = newChartMarkup({ type: 'column', series: [{ name: 'A', values: [1], categories: ['B'] }] })
  // Without its own shape properties, the series has to take its colour from the theme.
  const markup = chart.replaceAll(/<c:spPr>.*?<\/c:spPr>/gs, '')
  const image = new Image()
  // If the picture fails, `chartPicture` gives undefined, and decoding that as an address makes
  // the test fail.
  image.src = (await chartPicture(markup, { width: 90, height: 60, themeColors: { accent1: '#FF0000' } }))!
  await image.decode()
  // The picture has three pixels for each of the page's: 90 by 60 becomes 270 by 180.
  const context = Object.assign(document.createElement('canvas'), { width: 270, height: 180 }).getContext('2d')!
  context.drawImage(image, 0, 0)
  const { data } = context.getImageData(0, 0, 270, 180)
  // Each pixel has four bytes, so `at` steps by 4. Edges are blended with what is behind them, but
  // one pure red pixel is enough.
  const isRed = (at: number) => data[at] === 255 && data[at + 1] === 0 && data[at + 2] === 0
  expect(Array.from({ length: data.length / 4 }, (_, index) => isRed(index * 4))).toContain(true)
})
