/*
 * Checks that a connector's label point lies half way along its drawn path.
 */
import { expect, test } from 'vitest'
import type { VsdxConnector } from './element'
import { connectorMiddle } from './connector-route'

test('the words of a curve stand on it, not on the straight way between its ends', () => {
  const line = { id: 'a', sourceShapeId: 1, kind: 'connector', zIndex: 0, x: 0, y: 0, width: 100, height: 0 } as const
  const middleOf = (connectorType: string, path: string) => {
    const { x, y } = connectorMiddle({ ...line, connectorType, path } as VsdxConnector)
    return [Math.round(x), Math.round(y)]
  }
  // By symmetry the middle is at t = 0.5, where y = (3·80 + 3·80) / 8 = 60.
  expect(middleOf('curved', 'M 0 0 C 0 80 100 80 100 0')).toEqual([50, 60])
  // Half of 40 + 100 + 40 is 90: 50 into the level piece.
  expect(middleOf('elbow', 'M 0 0 L 0 40 L 100 40 L 100 0')).toEqual([50, 40])
})
