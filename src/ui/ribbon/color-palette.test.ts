import { expect, test } from 'vitest'
import { themeColors, tint, tintRows } from './color-palette'

test.each([
  ['#156082', 0.8, '#D0DFE6'],
  ['#156082', -0.5, '#0B3041'],
])('%s with %d of white or black is %s', (color, share, expected) => expect(tint(color, share)).toBe(expected))

test('white gets darker tints, as it has no lighter ones', () => {
  const white = themeColors.indexOf('#FFFFFF')
  expect(tintRows.map((row) => row[white])).toEqual(['#F2F2F2', '#D9D9D9', '#BFBFBF', '#A6A6A6', '#808080'])
})
