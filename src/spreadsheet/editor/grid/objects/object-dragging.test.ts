/*
 * Checks how pulled sides change a box: one side, a corner, a kept ratio, the least size and a
 * turned box, all compared in whole pixels.
 */
import { expect, test } from 'vitest'
import { resizedBox } from './object-dragging'

const box = { left: 100, top: 100, width: 200, height: 100 }
/**
 * Math.round can give -0, which toEqual tells apart from 0; adding 0 drops the sign.
 */
const rounded = (value: object) =>
  Object.fromEntries(Object.entries(value).map(([key, number]) => [key, Math.round(number as number) + 0]))

test.each([
  ['e', 50, 10, 0, false, { left: 100, top: 100, width: 250, height: 100 }],
  ['nw', -20, -30, 0, false, { left: 80, top: 70, width: 220, height: 130 }],
  ['se', 100, 0, 0, true, { left: 100, top: 100, width: 300, height: 150 }],
  ['w', 500, 0, 0, false, { left: 288, top: 100, width: 12, height: 100 }],
  // Turned by a right angle, its right side looks down.
  ['e', 0, 40, 90, false, { left: 80, top: 120, width: 240, height: 100 }],
] as const)('pulled at %s by %i, %i', (sides, dx, dy, rotation, keepsRatio, expected) => {
  expect(rounded(resizedBox(box, sides, dx, dy, rotation, keepsRatio))).toEqual(expected)
})
