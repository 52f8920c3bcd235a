/*
 * Checks drawn shapes by asking the browser about the finished path, so these tests need a page
 * with real geometry and layout. The context holds just a document, which is enough for shapes
 * without pictures.
 */
import { expect, test } from 'vitest'
import { paintShape } from './shape-layer'

test('where parts of one path lie upon each other is a hole, whichever way round they run', () => {
  // Both squares run the same way round. Under the nonzero rule the inner one would be filled too;
  // only the even-odd rule leaves a hole at 45.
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

test('the arrow of a line that is all but level isn’t stretched', () => {
  const commands = [
    { type: 'move', x: 0, y: 0 },
    { type: 'line', x: 300, y: 4 },
    { type: 'line', x: 600, y: 0 },
  ] as const
  const line = { color: '#123456', width: 2, tailEnd: { type: 'triangle' } } as const
  const box = { x: 0, y: 0, width: 6, height: 0.04 }
  const customGeometry = { width: 600, height: 4, paths: [{ fill: 'none', commands }], commands } as const
  const node = document.body.appendChild(document.createElement('div'))
  node.style.cssText = 'position: absolute; width: 6px; height: 0.04px'
  const context = { document } as Parameters<typeof paintShape>[0]
  const shape = { id: 'arrow', ...box, customGeometry, border: line.color, borderWidth: 2, line }
  const layer = paintShape(context, node, shape) as SVGSVGElement
  // The layer becomes 6 by 1 pixels. A view box 0.04 high would be stretched 25 times to fill
  // that, so the box has to be at least 1 high as well.
  layer.style.cssText = 'width: 100%; height: 100%; min-width: 1px; min-height: 1px'
  // The direct child is the line itself, not the path inside an arrow's marker.
  const { a, d } = layer.querySelector<SVGPathElement>(':scope > path')!.getScreenCTM()!
  expect(d / a).toBeCloseTo(1)
  node.remove()
})
