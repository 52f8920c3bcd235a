/*
 * Feeds colour texts to `normalizeHexColor` and hex colours to `hexToHsv`, one table for each, and
 * compares the exact results; undefined stands for texts that are refused.
 */
import { expect, test } from 'vitest'
import { hexToHsv, normalizeHexColor } from './color'

test.each([
  [' #abc ', '#AABBCC'],
  ['#12fe90', '#12FE90'],
  ['rgb(255, 128, 0)', '#FF8000'],
  ['rgba(300 0 0 / 0.5)', '#FF0000'],
  ['RGBA(1,2,3,0.4)', '#010203'],
  ['red', undefined],
  ['#abcd', undefined],
  ['rgb(50%, 0%, 0%)', undefined],
  ['rgb(1.5, 2, 3)', undefined],
])('%s is %s', (text, hex) => expect(normalizeHexColor(text)).toBe(hex))

// `toEqual` allows no rounding, so grey is given as the same division that the code does, 128 /
// 255.
test.each([
  ['#FF0000', 0, 1, 1],
  ['#00FF00', 120, 1, 1],
  ['#0000FF', 240, 1, 1],
  ['#FF00FF', 300, 1, 1],
  ['#808080', 0, 0, 128 / 255],
  ['#000000', 0, 0, 0],
])('%s has hue %d, saturation %d, value %d', (hex, hue, saturation, value) =>
  expect(hexToHsv(hex)).toEqual({ hue, saturation, value }),
)
