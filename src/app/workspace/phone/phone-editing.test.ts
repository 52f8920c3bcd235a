/*
 * Checks rounding (299.6 gives 300), the 96-pixel threshold (80 gives 0) and negative differences
 * (0).
 */
import { expect, test } from 'vitest'
import { keyboardInset } from './phone-editing'

test.each([
  [844, 844, 0],
  [844, 764, 0],
  [844, 544.4, 300],
  [600, 700, 0],
])('of %i pixels %f are left: the keyboard covers %i', (layout, visible, inset) => {
  expect(keyboardInset(layout, visible)).toBe(inset)
})
