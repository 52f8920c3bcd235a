/*
 * Checks the frame and the crop that come out when a handle of a picture is dragged, also for a
 * turned picture and at the picture's edge.
 */
import { expect, test } from 'vitest'
import type { HandleDirection } from '@/graphics/shapes'
import { cropped } from './crop'

const picture = { x: 100, y: 50, width: 200, height: 100 }
/**
 * Adding 0 turns -0 into 0, which the comparison would tell apart.
 */
const rounded = (record: object): unknown =>
  JSON.parse(JSON.stringify(record), (_, value: unknown) =>
    typeof value === 'number' ? Math.round(value * 1000) / 1000 + 0 : value,
  )
const none = { left: 0, top: 0, right: 0, bottom: 0 }

// In the last row, 200 visible at a crop of 0.2 means a whole width of 250. The drag asks for a
// left crop of 0.2 - 2, which stops at 0, so x goes back by 50 only.
test.each<[string, object, HandleDirection, [number, number], object]>([
  [
    'the right side goes in',
    {},
    'e',
    [-50, 9],
    { x: 100, y: 50, width: 150, height: 100, crop: { ...none, right: 0.25 } },
  ],
  [
    'turned by 90°, it follows the way down',
    { rotation: 90 },
    'e',
    [9, -50],
    { x: 125, y: 25, width: 150, height: 100, crop: { ...none, right: 0.25 } },
  ],
  [
    'a corner moves two sides',
    {},
    'nw',
    [20, 10],
    { x: 120, y: 60, width: 180, height: 90, crop: { ...none, left: 0.1, top: 0.1 } },
  ],
  ['nothing is gained beyond the picture', { crop: { left: 0.2 } }, 'w', [-500, 0], { x: 50, width: 250, crop: none }],
])('%s', (_, fields, direction, [dx, dy], expected) => {
  expect(rounded(cropped({ ...picture, ...fields }, direction, dx, dy))).toMatchObject(expected)
})
