/*
 * Checks the reading order of a flow and the sides at which hierarchy lines attach. The records
 * are bare, with only the fields that a case needs, hence the casts.
 */
import { expect, test } from 'vitest'
import type { VsdxConnector, VsdxElement, VsdxPage } from '../model'
import { flowOrder, inFlowOrder } from './flow-layout'

const shape = (id: number, y: number, x = 0, height = 9) =>
  ({ id: `shape-${id}`, sourceShapeId: id, kind: 'shape', x, y, width: 9, height }) as unknown as VsdxElement
const line = (fromShapeId: number, toShapeId: number) =>
  ({ kind: 'connector', fromShapeId, toShapeId }) as unknown as VsdxElement

test('a flow is read from its beginning along its connectors, circles too', () => {
  const shapes = [shape(1, 0), shape(2, 100), shape(3, 200), shape(4, 300)]
  const order = (lines: VsdxElement[], all = shapes) =>
    flowOrder({ elements: [...all, ...lines] } as unknown as VsdxPage, all).map((one) => one.sourceShapeId)
  // Nothing leads to 3 or 4. Shape 3 stands higher, so its whole chain comes before 4.
  expect(order([line(3, 2), line(2, 1)])).toEqual([3, 2, 1, 4])
  // Now 1, 2 and 3 form a circle without a beginning. Shape 4 goes first, then the circle from its
  // topmost shape.
  expect(order([line(3, 2), line(2, 1), line(1, 3)])).toEqual([4, 1, 3, 2])
  // Both middles are at 104.5, so they share a row and x decides, although 6 has the higher top
  // edge.
  const besideDecision = [shape(5, 100), shape(6, 90, 50, 29)]
  expect(order([line(5, 6), line(6, 5)], besideDecision)).toEqual([5, 6])
})

test('lines of a hierarchy leave below, but not through the name that stands there', () => {
  const named = { ...shape(1, 0), text: 'Web', textMargins: { top: 9, bottom: -9 } } as VsdxElement
  for (const [first, site] of [
    [shape(1, 0), 2],
    [named, undefined],
  ] as const) {
    const elements = [first, shape(2, 100), { ...line(1, 2), id: 'line' }]
    const laidOut = inFlowOrder({ elements } as unknown as VsdxPage, { kind: 'hierarchy', elements } as never)
    // Connectors stay behind the shapes in the result, so the line is last.
    const { fromConnectionSite, toConnectionSite } = laidOut.at(-1) as VsdxConnector
    expect([fromConnectionSite, toConnectionSite]).toEqual([site, 0])
  }
})

test('a line that holds on to another line leads from the shape where that one begins', () => {
  const between = (id: number, fromShapeId: number, toShapeId: number, y: number) =>
    ({
      ...line(fromShapeId, toShapeId),
      id: `line-${id}`,
      sourceShapeId: id,
      x: 9,
      y: 5,
      width: 90,
      height: y,
    }) as never
  const shapes = [shape(3, 100), shape(2, 100, 99), shape(1, 300)]
  const elements = [...shapes, between(8, 9, 3, 100), between(9, 1, 2, 0)]
  const order = flowOrder({ elements } as unknown as VsdxPage, shapes)
  expect(order.map(({ sourceShapeId }) => sourceShapeId)).toEqual([1, 3, 2])
})
