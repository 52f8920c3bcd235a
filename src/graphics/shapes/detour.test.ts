/*
 * Checks the bends that `detour` gives for lines between boxes, with and without other shapes in
 * the way. Expected numbers follow from the clearance of 24 around boxes and from the middles of
 * the gaps between them. Undefined means that the usual way can stay.
 */
import { expect, test } from 'vitest'
import { detour, type LeavingEnd } from './detour'

const UP = { x: 0, y: -1 }
const DOWN = { x: 0, y: 1 }
const RIGHT = { x: 1, y: 0 }
const LEFT = { x: -1, y: 0 }

/** A box of 100 by 50, held in the middle of one side. */
const held = (x: number, y: number, direction: { readonly x: number; readonly y: number }): LeavingEnd => ({
  point: { x: x + 50 + direction.x * 50, y: y + 25 + direction.y * 25 },
  direction,
  box: { x, y, width: 100, height: 50 },
})

// In the second row, 274 is the lower edge at 250 plus 24, and -24 lies as far beyond the upper
// and left edges at 0.
test.each<[string, LeavingEnd, LeavingEnd, string | undefined]>([
  ['straight down', held(0, 0, DOWN), held(0, 200, UP), undefined],
  ['outside of both, above each other', held(0, 200, DOWN), held(20, 0, UP), '50,274 -24,274 -24,-24 70,-24'],
  ['between them, side by side', held(0, 200, DOWN), held(300, 0, UP), '50,274 200,274 200,-24 350,-24'],
  ['back to back in one row', held(300, 0, RIGHT), held(0, 10, LEFT), '424,25 424,-24 -24,-24 -24,35'],
  ['round a corner that is behind', held(0, 0, RIGHT), held(-300, 200, UP), '124,25 124,125 -250,125'],
])('a line that joins two shapes runs %s', (_, start, end, expected) => {
  const bends = detour(start, end, [start.point, end.point])
  expect(bends?.map(({ x, y }) => `${x},${y}`).join(' ')).toBe(expected)
})

test('a line to a shape right above its own edge has no dead end', () => {
  const [start, end] = [held(0, 200, RIGHT), held(50, 0, DOWN)]
  // Runs right to 128 and straight back to 100. It crosses neither box, so only the turning back
  // calls for a detour.
  const usual = [start.point, { x: 128, y: 225 }, { x: 100, y: 225 }, end.point]
  const bends = detour(start, end, usual)
  expect(bends?.map(({ x, y }) => `${x},${y}`).join(' ')).toBe('174,225 174,125 100,125')
})

test('other shapes are passed by, where there is a way', () => {
  const [start, end] = [held(0, 0, DOWN), held(0, 400, UP)]
  const usual = [start.point, end.point]
  const between = { x: -20, y: 200, width: 100, height: 50 }
  expect(detour(start, end, usual, [{ ...between, x: 200 }])).toBeUndefined()
  // The line turns at 125 and 325, the middles of the gaps from 50 to 200 and from 250 to 400. It
  // passes on the right at 100 + 24, as the left side, at -44, is further away.
  expect(detour(start, end, usual, [between])).toEqual([
    { x: 50, y: 125 },
    { x: 124, y: 125 },
    { x: 124, y: 325 },
    { x: 50, y: 325 },
  ])
})

test('a line runs between shapes that overlap sideways, not round them all', () => {
  const [start, end] = [held(0, 600, RIGHT), held(220, 0, LEFT)]
  const usual = [start.point, { x: 160, y: 625 }, { x: 160, y: 25 }, end.point]
  const bends = detour(start, end, usual, [{ x: 40, y: 400, width: 200, height: 50 }])
  // Seen along x, the boxes overlap without a gap, so the line turns at 264, just beside the one
  // in the way, instead of going round all three.
  expect(bends?.map(({ x, y }) => `${x},${y}`).join(' ')).toBe('264,625 264,225 196,225 196,25')
})

test('of two gaps on ways of one length, a line takes the one beside its usual way', () => {
  const [start, end] = [held(400, 600, UP), held(0, 0, RIGHT)]
  const usual = [start.point, { x: 450, y: 25 }, end.point]
  const others = [
    { x: 400, y: 300, width: 100, height: 50 },
    { x: 200, y: 300, width: 100, height: 50 },
  ]
  // The gaps have their middles at 150 and 350, and both ways are equally long; 350 is nearer to
  // the usual way at 450.
  expect(detour(start, end, usual, others)?.[1]?.x).toBe(350)
})

test('a line takes no gap that is too narrow to see it in', () => {
  const [start, end] = [held(0, 0, RIGHT), held(300, 400, LEFT)]
  const usual = [start.point, { x: 190, y: 25 }, { x: 190, y: 425 }, end.point]
  const others = [
    { x: 110, y: 200, width: 90, height: 50 },
    { x: 202, y: 200, width: 110, height: 50 },
  ]
  // The gap from 200 to 202 is below the least width of 8, so the line takes the one from 100 to
  // 110.
  expect(detour(start, end, usual, others)?.[0]?.x).toBe(105)
})
