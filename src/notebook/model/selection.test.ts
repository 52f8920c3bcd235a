/*
 * Runs the model's editing operations on small hand-made pages: moving a selection, rerouting
 * arrows, scaling and path erasing. The helpers build plain records, each test passes them through
 * one operation and compares the resulting numbers. Coordinates are chosen so that the expected
 * values can be worked out by hand.
 */
import { describe, expect, test } from 'vitest'
import {
  connectorArrowPoints,
  createNotebookPage,
  draftPage,
  elementBounds,
  isConnector,
  type NotebookElement,
  type NotebookPage,
  PathEraser,
  rerouteConnectors,
  scaleElementsToBox,
  shapeStrokePoints,
  snapSelectionMove,
  type StrokeElement,
} from './index'

/**
 * The changes are spread last and win over the defaults, which is how a rectangle can pass no
 * points here and bring its own.
 */
const stroke = (id: string, points: readonly (readonly [number, number])[], changes: Partial<StrokeElement> = {}) =>
  ({
    id,
    kind: 'stroke',
    tool: 'pen',
    color: '#222b40',
    width: 2,
    opacity: 1,
    pressure: false,
    points: points.map(([x, y]) => ({ x, y, pressure: 0.5 })),
    ...changes,
  }) as StrokeElement
/** Its bounds are exactly the given box. */
const rectangle = (id: string, x: number, y: number, width: number, height: number) =>
  stroke(id, [], {
    shape: 'rectangle',
    points: shapeStrokePoints('rectangle', { x: x + 1, y: y + 1 }, { x: x + width - 1, y: y + height - 1 }),
  })
const page = (...elements: NotebookElement[]): NotebookPage => {
  // The page is a sheet, not a board, because a new page is not infinite unless asked; the case
  // that stops at the edge needs this.
  const empty = createNotebookPage({ width: 600, height: 800 })
  return { ...empty, layers: [{ ...empty.layers[0]!, elements }] }
}

describe('a moved selection', () => {
  const rules = { threshold: 6, grid: false, guides: true }
  // It spans 31 to 71 across. Moved by 69 its left edge meets b at 100; moved by 99 it spans 130
  // to 170, leaving 30 to b's end at 100 and 30 to c's start at 200.
  const a = rectangle('a', 31, 300, 40, 40)
  test.each<[string, NotebookElement[], number, object, number]>([
    ['snaps to a neighbour’s edge', [a, rectangle('b', 100, 500, 50, 20)], 66, rules, 69],
    ['keeps equal gaps', [a, rectangle('b', 60, 300, 40, 9), rectangle('c', 200, 331, 400, 9)], 102, rules, 99],
    ['goes on the grid', [a], 1, { ...rules, guides: false, grid: true }, 9],
    ['stays on the sheet', [a], -900, { ...rules, guides: false }, -31],
    ['goes where it is put', [a], 3, { ...rules, guides: false }, 3],
  ])('%s', (_, elements, dx, given, expected) => {
    const moved = snapSelectionMove(page(...elements), new Set(['a']), { x: dx, y: 0 }, { ...rules, ...given })
    expect(moved.dx).toBeCloseTo(expected)
  })
})

test('arrows follow their shapes and go with them', () => {
  // The single point is a placeholder that rerouting has to replace with an arrow between the
  // middles of the facing sides.
  const arrow = stroke('c', [[0, 0]], {
    connector: { from: { elementId: 'a', side: 'right' }, to: { elementId: 'b', side: 'left' } },
  })
  const draft = draftPage(page(rectangle('a', 0, 0, 40, 40), rectangle('b', 100, 0, 40, 40), arrow))
  rerouteConnectors(draft)
  expect(draft.layers[0]!.elements.find(isConnector)!.points).toEqual(
    connectorArrowPoints({ x: 40, y: 20 }, { x: 100, y: 20 }),
  )
  // Takes out b, the arrow's target, so rerouting must drop the arrow as well.
  draft.layers[0]!.elements.splice(1, 1)
  rerouteConnectors(draft)
  expect(draft.layers[0]!.elements.map(({ id }) => id)).toEqual(['a'])
})

test('scaling keeps the ink’s width and stretches erased bands', () => {
  const erased = stroke(
    'a',
    [
      [0, 0],
      [100, 0],
    ],
    { erasures: [{ width: 10, points: [{ x: 50, y: 0 }] }] },
  )
  const from = elementBounds(erased)
  const [scaled] = scaleElementsToBox([erased], from, { ...from, width: from.width * 2 })
  expect(scaled).toMatchObject({ width: 2, erasures: [{ width: 20, height: 10 }] })
})

describe('the path eraser', () => {
  const line = stroke('a', [
    [0, 0],
    [100, 0],
  ])
  // The second move starts where the first ended, so it extends that band, and 45 falls out as a
  // point on a straight way. The jump from 50 to 80 starts a new band.
  test('cuts one band for each time it comes across', () => {
    const eraser = new PathEraser([line], 10)
    for (const [from, to] of [
      [40, 45],
      [45, 50],
      [80, 82],
    ])
      eraser.add({ x: from!, y: 0 }, { x: to!, y: 0 })
    eraser.finish()
    expect(eraser.updates.get('a')!.erasures!.map(({ points }) => points.map(({ x }) => x))).toEqual([
      [40, 50],
      [80, 82],
    ])
    expect(eraser.removed.size).toBe(0)
  })
  test('leaves no invisible strokes', () => {
    const eraser = new PathEraser([line], 10)
    eraser.add({ x: -10, y: 0 }, { x: 110, y: 0 })
    eraser.finish()
    expect([...eraser.removed]).toEqual(['a'])
  })
  test('passes by what it doesn’t touch', () => {
    // The eraser reaches 5 and the ink 1 from their middles, together 6, which is less than the
    // distance of 7.
    expect(new PathEraser([line], 10).add({ x: 0, y: 7 }, { x: 100, y: 7 })).toBe(false)
  })
})
