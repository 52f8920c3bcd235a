/*
 * Pins how many marks and labels a ruler gets, and which marks a window lets through.
 */
import { expect, test } from 'vitest'
import { createRulerTicks } from './ruler-ticks'

// 816 pixels are 8.5 inches. At a zoom of 0.5 an inch takes 48 pixels and gets four parts, so 34
// steps make 35 marks.
test.each([
  // Length, zoom, marks, and the labels that fit.
  [816, 1, 69, '0 1 2 3 4 5 6 7 8'],
  [816, 0.5, 35, '0 1 2 3 4 5 6 7 8'],
  [816, 0.25, 18, '0 2 4 6 8'],
  [816, 0.1, 9, '0 5'],
  [300 * 96, 1, 301, undefined],
  [2500 * 96, 0.1, 2000, undefined],
])('a ruler of %d pixels at a zoom of %d has %d marks', (length, zoom, count, labels) => {
  const ticks = createRulerTicks(length, zoom)
  expect(ticks).toHaveLength(count)
  if (labels) expect(ticks.flatMap(({ label }) => label ?? []).join(' ')).toBe(labels)
})

test('only marks in the window are made', () => {
  const places = createRulerTicks(9600, 1, [480, 576]).map(({ position }) => position)
  expect([places[0], places.at(-1)]).toEqual([480, 576])
})
