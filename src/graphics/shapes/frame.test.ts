/*
 * Checks the frame geometry with small boxes whose results can be worked out by hand. Tables drive
 * the resize and rotation-snapping cases, while one test covers scaling, turning and bounding a
 * selection's members.
 */
import { expect, test } from 'vitest'
import type { HandleDirection } from './arrangement'
import {
  drawnBounds,
  type Frame,
  outerBox,
  resizeFrame,
  type ResizeRules,
  scaledInto,
  snappedRotation,
  turnedAround,
} from './frame'

const frame = (x: number, y: number, width: number, height: number, rotation = 0): Frame => ({
  x,
  y,
  width,
  height,
  rotation,
})
/**
 * Turning by 90 degrees leaves tiny floating-point remainders, so both sides are compared in
 * hundredths. This also makes the flat frame's untouched height of 0.004 equal 0.
 */
const near = ({ x, y, width, height, rotation }: Frame) =>
  [x, y, width, height, rotation].map((value) => Math.round(value * 100) / 100)

test.each<[name: string, from: Frame, direction: HandleDirection, dx: number, dy: number, ResizeRules, to: Frame]>([
  ['the lower right corner', frame(0, 0, 100, 50), 'se', 10, 20, {}, frame(0, 0, 110, 70)],
  ['the upper left corner', frame(0, 0, 100, 50), 'nw', 10, 20, {}, frame(10, 20, 90, 30)],
  ['keeping proportions', frame(0, 0, 100, 50), 'se', 100, 0, { keepsAspect: true }, frame(0, 0, 200, 100)],
  ['about the middle', frame(0, 0, 100, 50), 'e', 10, 0, { isCentred: true }, frame(-10, 0, 120, 50)],
  ['past the other side', frame(0, 0, 100, 50), 'e', -500, 0, {}, frame(0, 0, 1, 50)],
  ['its ends alone when it is flat', frame(0, 0, 100, 0.004), 'e', 10, 5, {}, frame(0, 0, 110, 0)],
  // Turned by 90 degrees, the right side looks down, and the left side stays at the top.
  ['a turned frame', frame(0, 0, 100, 50, 90), 'e', 0, 20, {}, frame(-10, 10, 120, 50, 90)],
])('resizes by %s', (_, from, direction, dx, dy, rules, to) => {
  expect(near(resizeFrame(from, direction, dx, dy, rules))).toEqual(near(to))
})

test('members of a selection are scaled and turned with it', () => {
  const [before, after] = [frame(0, 0, 100, 100), frame(0, 0, 200, 100)]
  expect(near(scaledInto(frame(50, 0, 10, 20), before, after))).toEqual([100, 0, 20, 20, 0])
  // At 90 degrees the member's height runs along x, so doubling the selection's width turns 20
  // into 40 and leaves its width at 10.
  expect(near(scaledInto(frame(50, 0, 10, 20, 90), before, after))).toEqual([105, -10, 10, 40, 90])
  expect(near(turnedAround(frame(0, 0, 10, 10), { x: 10, y: 10 }, 90))).toEqual([10, 0, 10, 10, 90])
  expect(outerBox(frame(0, 0, 100, 50, 90))).toMatchObject({ width: 50 })
  const line = { ...frame(40, 0, 10, 0), routePoints: [{ x: 40, y: 90 }] }
  // The turned box spans y from -25 to 75, and the bend at y 90 stretches that to 115.
  expect(drawnBounds([frame(0, 0, 100, 50, 90), line])).toMatchObject({ width: 50, height: 115 })
})

// Without Shift, only angles within 3 degrees of a quarter turn snap, and 358 wraps round to 0.
// With Shift, -10 first becomes 350, whose nearest step of 15 is 345.
test.each([
  [2, false, 0],
  [358, false, 0],
  [47.26, false, 47.3],
  [50, true, 45],
  [-10, true, 345],
])('%d degrees, with Shift %s, become %d', (degrees, isStepped, expected) => {
  expect(snappedRotation(degrees, isStepped)).toBe(expected)
})
