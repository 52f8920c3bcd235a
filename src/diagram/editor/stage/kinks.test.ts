/*
 * Checks how far a moved or new shape must still go to straighten a line, with a tolerance
 * measured in screen pixels, so zoom decides the outcome.
 */
import { expect, test } from 'vitest'
import type { VsdxElement } from '../../model'
import { hangingLines, kinksIn, wayIntoLine } from './kinks'

// The step of 8 is 4 pixels at zoom 0.5, within the limit of 6, but 8 pixels at zoom 1.
test.each([
  ['a small step in its line', 'M 100 30 L 150 30 L 150 38 L 200 38', 0.5, { y: { way: -8, level: 30 } }],
  ['a step that can be seen to be meant', 'M 100 30 L 150 30 L 150 38 L 200 38', 1, {}],
  ['a small step in an upright line', 'M 50 60 L 50 90 L 46 90 L 46 120', 1, { x: { way: 4, level: 50 } }],
  ['a straight line', 'M 100 30 L 200 30', 1, {}],
])('a moved step with %s', (_, path, zoom, expected) => {
  const box = (sourceShapeId: number) => ({ id: `box ${sourceShapeId}`, sourceShapeId, kind: 'shape' }) as VsdxElement
  const held = { fromShapeId: 1, toShapeId: 2 }
  const line = { id: 'line', kind: 'connector', connectorType: 'elbow', path, ...held } as VsdxElement
  // Only the line's target end moved, so the way is the step negated and the level is that of the
  // first bend.
  const lines = hangingLines({ elements: [box(1), box(2), line] }, new Set(['box 2']))
  expect(kinksIn(new Map([['line', line]]), lines, zoom)).toEqual(expected)
})

test('a new shape comes to stand level with others, or right below them, where it hardly misses that', () => {
  const step = { kind: 'shape', shapeType: 'rect', x: 0, y: 0, width: 100, height: 60 } as VsdxElement
  const wayOf = (x: number, y: number) => wayIntoLine([step], { x, y, width: 80, height: 40 }, 0.5)
  // Centres are compared: 30 against 38 gives -8, or 4 pixels.
  expect(wayOf(200, 18)).toEqual({ y: -8 })
  expect(wayOf(0, 200)).toEqual({ x: 10 })
  expect(wayOf(200, 30)).toEqual({})
})
