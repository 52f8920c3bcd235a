/*
 * Checks which sides passedLines gives to connectors once their boxes have moved. The cases build
 * small pages with boxes of 100 by 60, tell by a callback how far each box goes, and compare the
 * connection positions in the returned updates. The later ones add a second line at the same box,
 * where the choice also depends on which line is longer and whether its ends are fixed.
 */
import { expect, test } from 'vitest'
import type { VsdxConnector, VsdxElement } from '../../model'
import { passedLines } from './passed-lines'

/**
 * The index is the number of the side, so that odd ones are right and left, and adding 2 modulo 4
 * gives the opposite side.
 */
const SIDES = [
  { x: 0.5, y: 0 },
  { x: 1, y: 0.5 },
  { x: 0.5, y: 1 },
  { x: 0, y: 0.5 },
]
const box = (sourceShapeId: number, x: number, y: number) =>
  ({ id: `box-${sourceShapeId}`, sourceShapeId, kind: 'shape', x, y, width: 100, height: 60 }) as VsdxElement
const lineBetween = (fromConnectionPosition: object, toConnectionPosition: object) =>
  ({
    id: 'line',
    kind: 'connector',
    connectorType: 'elbow',
    fromShapeId: 1,
    toShapeId: 2,
    fromConnectionPosition,
    toConnectionPosition,
  }) as VsdxElement

// With a way of y 150 the second box stands 90 below the first, enough for a line from bottom to
// top. With y 65 the gap is 5, less than the 16 that a line needs, so both ends take the side
// where the line started.
test.each([
  // Sides are 0 top, 1 right, 2 bottom and 3 left; the second box stands to the right of the first.
  ['stays beyond the side', [1, 3], { x: 0, y: 150 }, undefined],
  ['goes below the first', [1, 3], { x: -180, y: 150 }, [2, 0]],
  ['goes right beneath the first', [1, 3], { x: -180, y: 65 }, [1, 1]],
  ['goes to the other side', [1, 3], { x: -400, y: 0 }, [3, 1]],
  ['goes partly beneath the first, whose foot still leads to its side', [2, 3], { x: -130, y: 0 }, undefined, 300],
  ['was led elsewhere', [0, 0], { x: -180, y: 150 }, undefined],
  ['passes the foot on which the line ends round the first', [2, 2], { x: -200, y: 250 }, [2, 0], -50],
  ['goes above the first, but not quite beside it', [1, 0], { x: -90, y: -300 }, [1, 2], 300],
  ['comes level again with the first, whose foot it had left', [2, 3], { x: 0, y: -50 }, [1, 3], 150],
])('a line to a box that %s', (_, [start, end], way, expected, top = 100) => {
  const elements = [box(1, 200, 100), box(2, 400, top), lineBetween(SIDES[start!]!, SIDES[end!]!)]
  const [action] = passedLines({ id: 0, elements }, (id) => (id === 'box-2' ? way : undefined))
  // When no sides are expected there must be no action at all, and `expected &&` then compares
  // with undefined.
  expect(action).toEqual(
    expected && {
      type: 'element.update',
      pageId: 0,
      elementId: 'line',
      changes: expect.objectContaining({
        fromConnectionPosition: SIDES[expected[0]!],
        toConnectionPosition: SIDES[expected[1]!],
      }),
    },
  )
})

// The place 0.83 down still counts as the middle of the bottom, because only x is compared with
// 0.5 on that side.
test.each([
  ['take the other sides, also from the edge of a document', 100, [{ x: 0.5, y: 0.83 }, SIDES[0]!], [0, 2]],
  ['leave their step on the other side and arrive as before', 300, [SIDES[2]!, SIDES[3]!], [0, 3]],
])('lines between lanes that change places %s', (_, x, [start, end], expected) => {
  const elements = [box(1, 100, 100), box(2, x, 300), lineBetween(start!, end!)]
  const ways = new Map([
    ['box-1', { x: 0, y: 200 }],
    ['box-2', { x: 0, y: -200 }],
  ])
  expect(passedLines({ id: 0, elements }, (id) => ways.get(id))).toMatchObject([
    { changes: { fromConnectionPosition: SIDES[expected[0]!], toConnectionPosition: SIDES[expected[1]!] } },
  ])
})

test.each([
  // Box 1 has a neighbour on each side, and changes places with the one to the left.
  ['leave it together', [1, 2], [1, 3], { 'line-3': { fromConnectionPosition: SIDES[2] } }],
  ['leave and reach it', [1, 2], [3, 1], { 'line-3': { toConnectionPosition: SIDES[0] } }],
  ['reach it together', [2, 1], [3, 1], {}],
])('of two lines that would %s on one side the longer one takes another', (_, near, far, expected) => {
  // The boxes stand in the order 2, 1, 3 before the move, so each line starts out between the
  // sides that face each other.
  const join = (id: string, [from, to]: readonly number[]) => {
    const isToTheRight = to! === 3 || from === 2
    const [start, end] = isToTheRight ? [SIDES[1]!, SIDES[3]!] : [SIDES[3]!, SIDES[1]!]
    return { ...lineBetween(start, end), id, fromShapeId: from, toShapeId: to } as VsdxElement
  }
  const elements = [box(1, 200, 100), box(2, 0, 100), box(3, 400, 100), join('line-2', near), join('line-3', far)]
  const ways = new Map([
    ['box-1', { x: -200, y: 0 }],
    ['box-2', { x: 200, y: 0 }],
  ])
  // After the swap line-2 turns to the right side of box 1, where line-3 already is. Line-3 spans
  // 400 against 200 and has to give way, unless both have their arrowheads there.
  const actions = passedLines({ id: 0, elements }, (id) => ways.get(id))
  const others = actions.flatMap((one) => (one.type === 'element.update' && one.elementId !== 'line-2' ? [one] : []))
  expect(Object.fromEntries(others.map(({ elementId, changes }) => [elementId, changes]))).toMatchObject(expected)
  // An empty expected object would match whatever was found, so the count proves that line-3 kept
  // its ends.
  expect(others).toHaveLength(Object.keys(expected).length)
})

test('a line that turns to the other side leaves its step beside one that found its way there by itself', () => {
  const line = lineBetween(SIDES[3]!, SIDES[1]!)
  // Without a position at its beginning this end isn't fixed, and its side is worked out from the
  // line's own x and y.
  const { fromConnectionPosition: _, ...free } = lineBetween(SIDES[1]!, SIDES[3]!) as VsdxConnector
  const other = { ...free, id: 'free', toShapeId: 3, x: 300, y: 130, width: 300, height: 0 } as VsdxElement
  const elements = [box(1, 200, 100), box(2, 0, 100), box(3, 600, 100), line, other]
  const actions = passedLines({ id: 0, elements }, (id) => (id === 'box-2' ? { x: 400, y: 80 } : undefined))
  // The free line is longer, 400 against 280, but can't be given a side, so the turned one moves.
  // It takes the bottom, as the other box now lies 20 below.
  expect(actions).toMatchObject([{ elementId: 'line', changes: { fromConnectionPosition: SIDES[2] } }])
})
