import { expect, test } from 'vitest'
import type { DrawingElement } from '@/graphics/shapes'
import { pastedDrawingActions } from './pasted-drawing'

test('lines keep their heads, and their box has room for them', () => {
  const line = {
    id: 'a',
    kind: 'connector',
    x: 10,
    y: 20,
    width: 100,
    height: 0,
    stroke: '#112233',
    endArrow: 'triangle',
  }
  const elements = [line as DrawingElement]
  const place = { row: 0, column: 0 }
  const [action] = pastedDrawingActions({ kind: 'office-drawing', version: 1, elements }, 'Sheet1', place, () => place)
  expect(action).toMatchObject({
    options: {
      anchor: { width: 100, height: 7 },
      customGeometry: {
        width: 10_000,
        height: 700,
        paths: [{ fill: 'none' }, { commands: [{ x: 10_000 }, {}, {}, {}] }],
      },
      style: { fillEnabled: true, fill: '#112233', lineColor: '#112233' },
    },
  })
})
