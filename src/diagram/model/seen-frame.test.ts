/*
 * Checks when an element counts as a line and which frame is then seen around it and its members.
 */
import { expect, test } from 'vitest'
import type { VsdxElement } from './element'
import { lineAxis, seenFrame } from './seen-frame'

const shape = (x: number, y: number, width: number, height: number, more: object = {}) =>
  ({
    id: `${x}`,
    sourceShapeId: 1,
    kind: 'shape',
    shapeType: '',
    x,
    y,
    width,
    height,
    zIndex: 0,
    ...more,
  }) as VsdxElement
const rounded = (element: VsdxElement) => {
  const { x, y, width, height, rotation } = seenFrame(element)
  return [x, y, width, height, rotation].map((value) => Math.round(value))
}

test('the frame of a device that stands on a line lies around the device, also when it is turned', () => {
  // The hidden child is far larger than the rest, so any frame that took it in would fail.
  const children = [shape(100, 80, 80, 20), shape(0, 0, 500, 500, { hidden: true })]
  const device = { children, fill: 'none' }
  expect(lineAxis(shape(100, 100, 80, 0.004, device))).toBe('x')
  // Turned by 90 below, the frame's middle (140, 90) goes round the line's middle (140, 100) to
  // (150, 100), which puts the unturned corner at (110, 90).
  expect(rounded(shape(100, 100, 80, 0.004, device))).toEqual([100, 80, 80, 20, 0])
  // Standing on end, it lies to the right of its line.
  expect(rounded(shape(100, 100, 80, 0.004, { ...device, rotation: 90 }))).toEqual([110, 90, 80, 20, 90])
  // Flat but without children, so no line.
  expect(lineAxis(shape(100, 100, 80, 0))).toBeUndefined()
  expect(rounded(shape(100, 100, 80, 30, device))).toEqual([100, 100, 80, 30, 0])
})
