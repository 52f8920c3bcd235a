/*
 * Checks moving, aligning, turning and resizing with small numbers that can be followed by hand.
 * Connectors get cases of their own: their width and height may be negative, since they lead from
 * one end to the other, and glued ones are left out when shapes are lined up.
 */
import { expect, test } from 'vitest'
import { alignElements, resizeKeepingAspect, rotateElements, scaleElements, translateElements } from './arrangement'
import type { AlignmentMode, HandleDirection } from './arrangement'
import type { DrawingElement } from './drawing-element'

const shape = (x: number, y: number, width: number, height: number, fields = {}): DrawingElement => ({
  id: `${x}`,
  kind: 'shape',
  x,
  y,
  width,
  height,
  ...fields,
})
const places = (elements: readonly DrawingElement[]) => elements.map(({ x, y }) => `${x},${y}`).join(' ')

// The bounds are 100×60 and the shapes fill 40 each way. Distributing across leaves gaps of (100 -
// 40) / 2 = 30, so the middle shape starts at 10 + 30 = 40; downwards the gaps are 10. Results
// keep the given order, not that of the places.
test.each<[AlignmentMode, string]>([
  ['left', '0,0 0,40 0,10'],
  ['center', '45,0 40,40 45,10'],
  ['right', '90,0 80,40 90,10'],
  ['top', '90,0 30,0 0,0'],
  ['bottom', '90,50 30,40 0,50'],
  ['distributeHorizontal', '90,0 40,40 0,10'],
  ['distributeVertical', '90,0 30,40 0,20'],
])('aligns %s', (mode, expected) => {
  const elements = [shape(90, 0, 10, 10), shape(30, 40, 20, 20), shape(0, 10, 10, 10)]
  expect(places(alignElements(elements, mode))).toBe(expected)
  expect(places(alignElements(elements.slice(0, 1), mode))).toBe('90,0')
})

test('glued connectors count for nothing among the shapes that are lined up', () => {
  const line = shape(-20, -20, 200, 100, { kind: 'connector', toElementId: 'b' })
  const elements = [shape(0, 0, 10, 10), line, shape(20, 5, 10, 10), shape(90, 9, 10, 10)]
  // Without the line the gap is (100 - 30) / 2 = 35, which puts the middle shape at 10 + 35 = 45.
  expect(places(alignElements(elements, 'distributeHorizontal'))).toBe('0,0 -20,-20 45,5 90,9')
  expect(places(alignElements(elements, 'top'))).toBe('0,0 -20,-20 20,0 90,0')
  // Where all are glued connectors, none is left out, and they align with each other.
  expect(places(alignElements([line, shape(0, 0, 10, 10, { ...line, x: 0 })], 'left'))).toBe('-20,-20 -20,-20')
})

test('rotates shapes with the selection and connectors by their ends', () => {
  const route = [{ x: 5, y: 5 }]
  const elements = [
    shape(10, -5, 10, 10, { rotation: 350 }),
    shape(10, 0, 10, 0, { kind: 'connector', routePoints: route }),
  ]
  const [turned, connector] = rotateElements(elements, { x: 0, y: 0 }, 90)
  // The centre goes from (15, 0) to (0, 15), and 350 + 90 = 440 wraps to 80.
  expect([turned!.x, turned!.y, turned!.rotation].map((value) => Math.round(value!))).toEqual([-5, 10, 80])
  expect(
    [connector!.x, connector!.y, connector!.width, connector!.height].map((value) => Math.round(value) || 0),
  ).toEqual([0, 10, 0, 10])
  expect(connector!.routePoints).toBe(route)
})

// A side handle keeps the middle of the other axis: at "e" the height doubles to 100, so y becomes
// -25. At a corner the larger change wins: 3 over 2 gives 300×150, and "nw" holds the lower right
// at (100, 50).
test.each<[HandleDirection, number, number, string]>([
  ['e', 200, 50, '0,-25 200×100'],
  ['s', 100, 25, '25,0 50×25'],
  ['se', 200, 150, '0,0 300×150'],
  ['nw', 200, 150, '-200,-100 300×150'],
])('keeps the proportions of 100×50 at the handle %s', (direction, width, height, expected) => {
  const box = resizeKeepingAspect({ x: 0, y: 0, width: 100, height: 50 }, { x: 0, y: 0, width, height }, direction)
  expect(`${box.x},${box.y} ${box.width}×${box.height}`).toBe(expected)
})

test('connectors keep their direction and route when moved and scaled', () => {
  const connector = shape(100, 100, -50, 20, { kind: 'connector', routePoints: [{ x: 75, y: 100 }] })
  expect(translateElements([connector], 1, 2)[0]).toMatchObject({ x: 101, y: 102, routePoints: [{ x: 76, y: 102 }] })
  // The connector runs left from 100 to 50, so its box starts at 50. Doubling the width takes its
  // start to (100 - 50) × 2 = 100 and its width to -100.
  const before = { x: 50, y: 100, width: 50, height: 20 }
  expect(scaleElements([connector], before, { x: 0, y: 0, width: 100, height: 20 })[0]).toMatchObject({
    x: 100,
    y: 0,
    width: -100,
    height: 20,
    routePoints: [{ x: 50, y: 0 }],
  })
})
