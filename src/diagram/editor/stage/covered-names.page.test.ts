/*
 * Checks when coveredNameActions brings the name of a box to its top: a shape newly put inside the
 * box must make its name unreadable, and the name must be free once it stands at the top. Squares
 * on a bare page are enough for that. The band of a lane is the exception and gets a test of its
 * own.
 */
import { expect, test } from 'vitest'
import type { VsdxPage, VsdxShape } from '../../model'
import { coveredNameActions } from './covered-names'

const shape = (id: string, x: number, y: number, size: number, more: Partial<VsdxShape> = {}): VsdxShape => ({
  id,
  x,
  y,
  width: size,
  height: size,
  sourceShapeId: 1,
  zIndex: 1,
  kind: 'shape',
  shapeType: 'rect',
  fill: '#ffffff',
  ...more,
})
const room = shape('room', 0, 0, 200, { text: 'Surgery', zIndex: 0 })
const pageOf = (...elements: readonly VsdxShape[]): VsdxPage => ({ id: 0, name: '', width: 800, height: 600, elements })

test.each([
  ['is put onto it', shape('desk', 60, 60, 80), 'top'],
  ['shows it', shape('desk', 60, 60, 80, { fill: 'none' }), undefined],
  ['stands beside it', shape('desk', 5, 120, 70), undefined],
  ['only hangs over its box', shape('desk', 60, 60, 180), undefined],
  ['leaves no room above', shape('desk', 0, 0, 200), undefined],
])('the name of a box moves to its top when something %s', (_, desk, expected) => {
  const elsewhere = { ...desk, x: 400 }
  // The desk is either new or moved here from x 400. Elements are compared by identity, so both
  // count as put onto the room.
  for (const before of [pageOf(room), pageOf(room, elsewhere)]) {
    const [raised] = coveredNameActions(before, pageOf(room, desk))
    expect(raised?.type === 'element.update' ? raised.changes.verticalAlignment : undefined).toBe(expected)
  }
})

test('the name of a lane stays in the middle of its band when a step hangs over that', () => {
  const look = { shapeType: 'crossFunctionalSwimlaneVertical', semanticRole: 'container' } as const
  // The bottom margin of 364 leaves a band 36 high, which a step at y 16 overlaps by 20.
  const lane = { ...room, ...look, height: 400, textMargins: { left: 4, right: 4, top: 0, bottom: 364 } }
  expect(coveredNameActions(pageOf(lane), pageOf(lane, shape('step', 60, 16, 80)))).toEqual([])
})
