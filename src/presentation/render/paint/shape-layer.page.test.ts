import { expect, test } from 'vitest'
import { paintShape } from './shape-layer'

test('where parts of one path lie upon each other is a hole, whichever way round they run', () => {
  const square = (from: number, to: number) =>
    [
      { type: 'move', x: from, y: from },
      { type: 'line', x: to, y: from },
      { type: 'line', x: to, y: to },
      { type: 'line', x: from, y: to },
      { type: 'close' },
    ] as const
  const customGeometry = { width: 90, height: 90, commands: [...square(0, 90), ...square(30, 60)] }
  const shape = { id: 'window', x: 0, y: 0, width: 90, height: 90, fill: '#123456', customGeometry }
  const node = document.body.appendChild(document.createElement('div'))
  paintShape({ document } as Parameters<typeof paintShape>[0], node, shape)
  const path = node.querySelector('path')!
  expect([10, 45, 80].map((at) => path.isPointInFill(new DOMPoint(at, at)))).toEqual([true, false, true])
  node.remove()
})
