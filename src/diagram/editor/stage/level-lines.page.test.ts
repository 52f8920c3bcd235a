/*
 * Checks levelLineActions with a connector at y 125 that leaves the right side of a box 100 wide
 * and 50 high, and reads the changes of the first action that comes back for a box of another
 * height.
 */
import { expect, test } from 'vitest'
import type { VsdxElement } from '../../model'
import { levelLineActions } from './level-lines'

test('a line that holds on to the middle of a side stays straight when its shape gets higher, and comes back to the middle', () => {
  const step = (shapeType: string) =>
    ({ id: 'step', sourceShapeId: 1, kind: 'shape', shapeType, x: 100, y: 100, width: 100, height: 50 }) as VsdxElement
  const line = { id: 'line', kind: 'connector', connectorType: 'elbow', x: 200, y: 125, width: 100, height: 0 }
  const held = (y: number, path = 'M 200 125 L 300 125') =>
    ({ ...line, path, fromShapeId: 1, toShapeId: 2, fromConnectionPosition: { x: 1, y } }) as VsdxElement
  const positionAfter = (height: number, shapeType = 'rect', one = held(0.5)) => {
    const page = { id: 0, name: '', width: 800, height: 600, elements: [step(shapeType), one] }
    const [action] = levelLineActions(page, [{ ...step(shapeType), height }])
    return action?.type === 'element.update' ? action.changes : undefined
  }
  // The line stays at y 125, now 25 pixels down a side that is 100 high, so its place becomes 25 /
  // 100 = 0.25.
  expect(positionAfter(100)).toMatchObject({
    fromConnectionSite: 1,
    fromConnectionPosition: { y: expect.closeTo(0.25) },
  })
  // At height 50 the middle is y 125 again, which brings the end back to 0.5.
  expect(positionAfter(50, 'rect', held(0.25))).toMatchObject({ fromConnectionPosition: { x: 1, y: 0.5 } })
  expect(positionAfter(100, 'flowChartDecision')).toBeUndefined()
  expect(positionAfter(100, 'rect', held(0.5, 'M 200 125 L 250 125 L 250 150 L 300 150'))).toBeUndefined()
})
