/*
 * Mounts the chart component in a real browser, since the tests measure drawn shapes and text
 * boxes that exist only after layout. Clicks and typing go in through the page, and the events
 * that the component emits are compared with what a user should have caused. The two series below
 * are shared by most of the tests, which do not change them.
 */
import { disableAutoUnmount, enableAutoUnmount, mount } from '@vue/test-utils'
import { afterAll, afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import type { ChartCanvasRecord } from '../canvas'
import UiChartCanvas from './UiChartCanvas.vue'

enableAutoUnmount(afterEach)
// Vue Test Utils refuses to enable automatic unmounting twice, so it is switched off again when
// these tests are done.
afterAll(disableAutoUnmount)

/**
 * Attached to the document, because a detached element has no layout and would measure as zero.
 */
const show = (data: ChartCanvasRecord, more = {}) =>
  mount(UiChartCanvas, { props: { width: 480, height: 288, data, ...more }, attachTo: document.body })
const series = [
  { id: 'a', name: 'Tea', categories: ['Q1', 'Q2'], values: [10, 20] },
  { id: 'b', name: 'Coffee', values: [5, 40] },
]

test('columns are as high as their values, and choose their series', async () => {
  const chart = show({ kind: 'column', series, legend: { visible: true } })
  const heights = chart.findAll<SVGPathElement>('[data-point]').map(({ element }) => element.getBBox().height)
  // Heights count relative to the first column, whose value is 10, so the result reads as the
  // values themselves whatever the scale of the axis. Rounding absorbs fractions of a pixel.
  expect(heights.map((height) => Math.round((height / heights[0]!) * 10))).toEqual([10, 20, 5, 40])
  await chart.get('[data-series="1"]').trigger('click')
  await chart.findAll('.qrn-kit-ui-chart__legend')[0]!.trigger('click')
  // Series are named by their id and not by their place: the column at index 1 gives "b", the
  // first legend entry "a".
  expect(chart.emitted('selectSeries')).toEqual([['b'], ['a']])
})

test('no text leaves the chart or lies over another', () => {
  const long = ['A region with quite a long name', 'Another one', 'North', 'South', 'East']
  for (const kind of ['column', 'bar', 'line', 'pie', 'doughnut', 'scatter']) {
    const data = {
      kind,
      title: 'Sales',
      series: [{ id: 'a', name: 'A series of this year', categories: long, values: [123_456, 98_000, 1, 7000, 9] }],
    }
    const chart = show({ ...data, legend: { visible: true, position: 'right' } })
    const frame = chart.element.getBoundingClientRect()
    const boxes = chart
      .findAll('text')
      .map(({ element }) => ({ text: element.textContent, box: element.getBoundingClientRect() }))
    for (const [index, { text, box }] of boxes.entries()) {
      const isInside = box.left >= frame.left - 1 && box.right <= frame.right + 1 && box.bottom <= frame.bottom + 1
      expect(isInside, `${kind}: ${text} is cut`).toBe(true)
      // Looking only at later texts compares each pair once and keeps a text from being compared
      // with itself.
      const under = boxes.slice(index + 1).find(({ box: other }) => {
        const width = Math.min(box.right, other.right) - Math.max(box.left, other.left)
        const height = Math.min(box.bottom, other.bottom) - Math.max(box.top, other.top)
        // Boxes are taller than the letters in them, so lines may share up to 4 pixels of height,
        // but hardly any width.
        return width > 1 && height > 4
      })
      expect(under?.text, `${kind}: lies over ${text}`).toBeUndefined()
    }
    chart.unmount()
  }
})

test('the title is edited in place, unless the chart is read-only', async () => {
  const chart = show({ kind: 'line', title: 'Sales', series })
  await chart.get('[data-chart-text="title"]').trigger('dblclick')
  await userEvent.keyboard('Revenue{Enter}')
  // The typed word replaces the old title as a whole; "SalesRevenue" would mean that the text was
  // not selected on opening.
  expect(chart.emitted('updateTitle')).toEqual([['Revenue']])
  await chart.setProps({ readonly: true })
  await chart.get('[data-chart-text="title"]').trigger('dblclick')
  expect(chart.find('input').exists()).toBe(false)
})

test('other kinds say that they are not shown', () => {
  const chart = show({ kind: 'unsupported', series })
  expect([chart.findAll('path').length, chart.findAll('text').length, chart.find('.unsupported').exists()]).toEqual([
    0,
    1,
    true,
  ])
})

test('a chart of another kind is drawn as on slides, and chooses its series too', async () => {
  // The drawn series carry no ids, so a click on the second area has to find "b" at the same place
  // in the series of the chart.
  const drawing = { type: 'areaChart', series: [{ values: [1, 2] }, { values: [3, 4] }] }
  const chart = show({ kind: 'unsupported', series, drawing })
  expect(chart.find('.unsupported').exists()).toBe(false)
  const areas = chart.element.querySelectorAll('.qrn-kit-pptx-chart-area')
  areas[1]!.dispatchEvent(new MouseEvent('click', { bubbles: true }))
  expect([areas.length, chart.emitted('selectSeries')]).toEqual([2, [['b']]])
})
