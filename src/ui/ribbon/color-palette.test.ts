/*
 * Pins down how tints are mixed and which rows a document's theme yields, down to rounding.
 */
import { expect, test } from 'vitest'
import { themeColors, themePalette, tint, tintRows } from './color-palette'

test.each([
  ['#156082', 0.8, '#D0DFE6'],
  ['#156082', -0.5, '#0B3041'],
])('%s with %d of white or black is %s', (color, share, expected) => expect(tint(color, share)).toBe(expected))

test('white gets darker tints, as it has no lighter ones', () => {
  const white = themeColors.indexOf('#FFFFFF')
  expect(tintRows.map((row) => row[white])).toEqual(['#F2F2F2', '#D9D9D9', '#BFBFBF', '#A6A6A6', '#808080'])
})

test("a document's theme gives its own colours, and greys for those that it lacks", () => {
  const rows = themePalette({ lt1: 'FFFFFF', dk1: '#000000', accent1: '#c00000' })
  const [first, second] = rows.map((row) => row.map(({ color }) => color))
  expect(rows).toHaveLength(6)
  // The missing lt2 is 90% white in black text: 229.5, rounded to 230, or E6. Its first tint adds
  // 80% of the remaining 25, which makes 250, or FA.
  expect(first!.slice(0, 5)).toEqual(['#FFFFFF', '#000000', '#E6E6E6', '#404040', '#C00000'])
  expect(second!.slice(0, 5)).toEqual(['#F2F2F2', '#808080', '#FAFAFA', '#D9D9D9', '#F2CCCC'])
})
