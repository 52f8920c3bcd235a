import { expect, test } from 'vitest'
import type { VsdxElement, VsdxPage } from '../model'
import { flowOrder } from './flow-layout'

const shape = (id: number, y: number) =>
  ({ id: `shape-${id}`, sourceShapeId: id, kind: 'shape', x: 0, y, width: 9, height: 9 }) as unknown as VsdxElement
const line = (fromShapeId: number, toShapeId: number) =>
  ({ kind: 'connector', fromShapeId, toShapeId }) as unknown as VsdxElement

test('a flow is read from its beginning along its connectors, circles too', () => {
  const shapes = [shape(1, 0), shape(2, 100), shape(3, 200), shape(4, 300)]
  const order = (...lines: VsdxElement[]) =>
    flowOrder({ elements: [...shapes, ...lines] } as unknown as VsdxPage, shapes).map((one) => one.sourceShapeId)
  expect(order(line(3, 2), line(2, 1))).toEqual([3, 2, 1, 4])
  expect(order(line(3, 2), line(2, 1), line(1, 3))).toEqual([4, 1, 3, 2])
})
