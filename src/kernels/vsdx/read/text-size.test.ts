/*
 * Checks that growthOf widens the ratio of two estimates by a reserve that grows with the share of
 * letters not measured before.
 */
import { expect, test } from 'vitest'
import { growthOf, widthOf } from './text-size'

test.each([
  ['Harbour plan 2031', 1.02],
  ['Somebody else’s', 1.06],
])('a title that becomes %j keeps room only for letters whose width nobody has measured', (text, reserve) => {
  const measured = 'Harbour plan'
  const { width } = growthOf({ text: measured }, { text })
  expect(width / (widthOf(text, 1) / widthOf(measured, 1))).toBeCloseTo(reserve, 2)
})
