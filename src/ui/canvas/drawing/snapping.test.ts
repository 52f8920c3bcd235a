/*
 * Checks the snapping rules for dragged and resized boxes by exact numbers. Small builders make
 * plain boxes and elements on a canvas of 1000 by 1000, and the cases read the corrected offset or
 * bounds together with the guides to draw. Gap detection is compared with a slow search over
 * pairs, on boxes from a seeded generator, so a failure there repeats on the next run.
 */
import { expect, test } from 'vitest'
import type { Box, DrawingElement, HandleDirection } from '@/graphics/shapes'
import {
  equalSpacingCandidates,
  isAlongLine,
  prepareMoveSnapping,
  resizeGuides,
  sizeRelationLine,
  snapMove,
  snapMoveTo,
  snapResize,
} from './snapping'

const box = (x: number, y: number, width: number, height: number): Box => ({ x, y, width, height })
/**
 * The id comes from the position, so two shapes at one place need an id passed in `fields`, which
 * are spread last and win.
 */
const shape = (bounds: Box, fields: Partial<DrawingElement> = {}): DrawingElement => ({
  id: `${bounds.x},${bounds.y}`,
  kind: 'shape',
  ...bounds,
  ...fields,
})
/**
 * The canvas brings lines of its own at 0, 500 and 1000, and several cases below rely on them.
 */
const canvas = { canvasWidth: 1000, canvasHeight: 1000, snapEnabled: true }
/**
 * The moving element is among the elements too, as in a real drag; `movingIds` keeps it from
 * snapping to its own old place.
 */
const move = (bounds: Box, dx: number, dy: number, others: DrawingElement[], fields = {}) => {
  const moving = shape(bounds, { id: 'moving', ...fields })
  return snapMove({ ...canvas, bounds, dx, dy, elements: [moving, ...others], movingIds: new Set(['moving']) })
}

test('a box finds the edge of another within 5 units', () => {
  const other = shape(box(100, 700, 50, 50))
  expect(move(box(300, 100, 33, 33), -146, 0, [other])).toEqual({ dx: -150, dy: 0, vertical: 150 })
  expect(move(box(300, 100, 33, 33), -144, 0, [other])).toEqual({ dx: -144, dy: 0 })
  const off = { ...canvas, bounds: other, dx: 3, dy: 3, elements: [other], movingIds: new Set<string>() }
  expect(snapMove({ ...off, snapEnabled: false })).toEqual({ dx: 3, dy: 3 })
})

test('an equal gap wins over a line as near, but not for connectors', () => {
  // The gap of 100 repeats at 502, as far from 501 as the middle of the canvas.
  const others = [shape(box(102, 300, 100, 40)), shape(box(302, 300, 100, 40))]
  const snapped = move(box(0, 310, 60, 13), 501, 0, others)
  expect(snapped).toMatchObject({ dx: 502, verticalSpacing: true })
  // 313.5 is the middle of the moved box after `dy` has snapped as well: its bottom at 323 goes up
  // 3 to the others' middle at 320.
  expect(snapped.spacingGuides).toEqual([
    { x1: 202, y1: 320, x2: 302, y2: 320 },
    { x1: 402, y1: 313.5, x2: 502, y2: 313.5 },
  ])
  const connector = move(box(0, 310, 60, 13), 501, 0, others, { kind: 'connector' })
  expect(connector).toMatchObject({ dx: 500, vertical: 500 })
  expect(connector).not.toHaveProperty('verticalSpacing')
})

test('a part of a flow that is moved along its lines keeps them straight, whatever is near', () => {
  const joins = [
    { from: 'a', to: 'b', width: 100, height: 0 },
    { from: 'b', to: 'c', width: 0, height: 140 },
  ]
  const isAlong = (ids: string[], dx: number, dy: number, zoom = 1) => isAlongLine(joins, new Set(ids), dx, dy, zoom)
  // The sideways drift allowed is in screen terms: 9 units are too many at zoom 1 but pass at 0.5,
  // where they look like 4.5.
  expect([isAlong(['a'], 80, 4), isAlong(['a'], 80, 9), isAlong(['a'], 80, 9, 0.5)]).toEqual([true, false, true])
  // Only lines with one end in the moved set count. With a and b moved that is the vertical one to
  // c; with all three moved none is left to keep straight.
  expect([isAlong(['a'], 4, 80), isAlong(['a', 'b'], 4, 80), isAlong(['a', 'b', 'c'], 4, 80)]).toEqual([
    false,
    true,
    false,
  ])
  const references = prepareMoveSnapping([shape(box(600, 102, 50, 50))], new Set(), 1000, 1000)
  expect(snapMoveTo(references, box(100, 100, 33, 33), 80, 0, true).dy).toBe(0)
  expect(snapMoveTo(references, box(100, 100, 33, 33), 80, 0).dy).toBe(2)
})

/** As the rule is told, pair by pair. */
function spacingsPairByPair(references: readonly Box[], moving: Box, delta: number, deltaAcross: number) {
  // Sorting puts `a` left of `b`, so a negative gap means that they overlap in x and the pair is
  // skipped.
  const sorted = references.toSorted((a, b) => a.x - b.x)
  const moved = { ...moving, x: moving.x + delta, y: moving.y + deltaAcross }
  const beside = (a: Box, b: Box) => a.y < b.y + b.height && b.y < a.y + a.height
  const found: string[] = []
  sorted.forEach((a, index) => {
    for (const b of sorted.slice(index + 1)) {
      const gap = b.x - a.x - a.width
      if (gap < 0 || !beside(a, b)) continue
      const room = gap - moving.width
      // Distances come on top of `delta`. With `a` at 0 and `b` at 30, both 10 wide, the gap is
      // 20; a box moved to 57 needs 3 more to stand at 60.
      if (beside(b, moved)) found.push(`after ${b.x + b.width + gap - moved.x}`)
      if (beside(a, moved)) found.push(`before ${a.x - gap - moved.x - moved.width}`)
      if (room >= 0 && beside(a, moved) && beside(b, moved)) found.push(`between ${a.x + a.width + room / 2 - moved.x}`)
    }
  })
  return found
}

test('gaps are found as if every pair had been looked at', () => {
  let seed = 7
  // The product stays far below 2^53, so the sequence is exact. Whole numbers also let the
  // distances be compared as strings.
  const random = (most: number) => (seed = (seed * 16807) % 2147483647) % most
  for (let round = 0; round < 50; round++) {
    const references = Array.from({ length: 12 }, () => box(random(300), random(60), 1 + random(40), 1 + random(40)))
    const moving = box(random(300), random(60), 1 + random(40), 1 + random(40))
    const found = equalSpacingCandidates(references, moving, 3, 4, 'x')
    expect(found.map(({ distance, spacing }) => `${spacing.placement} ${distance}`).toSorted()).toEqual(
      spacingsPairByPair(references, moving, 3, 4).toSorted(),
    )
  }
})

const resize = (bounds: Box, direction: HandleDirection, ...others: DrawingElement[]) =>
  snapResize({ ...canvas, bounds, direction, elements: others, movingIds: new Set() })

test('a resized box takes the size of another, rather than a line as near', () => {
  const other = shape(box(600, 600, 80, 30))
  const snap = resize(box(100, 100, 77, 50), 'e', other)
  expect(snap.bounds).toEqual(box(100, 100, 80, 50))
  expect(snap.widthMatch).toMatchObject({ x: 600 })
  expect(resizeGuides(snap, snap.bounds, 'e')).toEqual({
    matches: [snap.widthMatch],
    sizeRelations: [{ x1: 180, y1: 150, x2: 600, y2: 150 }],
  })
  // The guides are checked against the bounds passed in: at a width of 90 the match with 80 no
  // longer holds.
  expect(resizeGuides(snap, box(100, 100, 90, 50), 'e')).toEqual({ matches: [], sizeRelations: [] })
})

test('from the left the right edge stays, and nothing gets thinner than a unit', () => {
  const line = shape(box(200, 0, 0, 0), { kind: 'connector' })
  expect(resize(box(203, 100, 50, 50), 'w', line)).toEqual({ bounds: box(200, 100, 53, 50), vertical: 200 })
  // Snapping to 200 would leave a width of 0.5, as the right edge is at 200.5, so the line is
  // dropped.
  expect(resize(box(197, 100, 3.5, 50), 'w', line)).toEqual({ bounds: box(197, 100, 3.5, 50) })
})

// In the last row the right edge is 1 from 500 and the bottom 3 from 1000. The width becomes 100,
// and at 1 to 6 the height follows to 600, past the lower line.
test.each<[string, Box, HandleDirection, Box]>([
  ['both lines where both fit', box(800, 400, 196, 98), 'se', box(800, 400, 200, 100)],
  ['the only line', box(4, 102, 796, 398), 'nw', box(0, 100, 800, 400)],
  ['the nearer line', box(400, 403, 99, 594), 'se', box(400, 403, 100, 600)],
])('a box that keeps its proportions finds %s at a corner', (_, bounds, direction, expected) => {
  const snap = snapResize({ ...canvas, bounds, direction, elements: [], movingIds: new Set(), keepsAspect: true })
  // Scaling by a ratio can leave rounding errors, hence no exact comparison.
  for (const key of ['x', 'y', 'width', 'height'] as const) expect(snap.bounds[key]).toBeCloseTo(expected[key])
})

test.each<['width' | 'height', HandleDirection, number[]]>([
  ['width', 'ne', [100, 0, 200, 0]],
  ['width', 'se', [100, 50, 200, 50]],
  ['height', 'sw', [0, 50, 0, 300]],
])('the line for an equal %s at %s', (dimension, direction, expected) => {
  const { x1, y1, x2, y2 } = sizeRelationLine(box(0, 0, 100, 50), box(200, 300, 100, 50), dimension, direction)
  expect([x1, y1, x2, y2]).toEqual(expected)
})
