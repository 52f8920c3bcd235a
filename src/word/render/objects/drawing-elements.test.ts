/*
 * Checks that canvasElements mirrors a horizontally flipped shape even when it has a gradient,
 * which otherwise goes without a geometry.
 */
import { expect, test } from 'vitest'
import type { DrawingNode, WordDrawingElement } from '@/word/model'
import { canvasElements } from './drawing-elements'

test.each(['rightArrow', 'triangle'])('a shape seen in a mirror is drawn so: %s', (shapeType) => {
  const gradient = { fillGradient: { stops: [{ offset: 0, color: '#ff0000' }] } }
  const element: WordDrawingElement = {
    id: 'a',
    kind: 'shape',
    x: 0,
    y: 0,
    width: 80,
    height: 40,
    shapeType,
    ...gradient,
  }
  const draw = (one: WordDrawingElement) =>
    canvasElements({ id: 'd', type: 'inlineDrawing', elements: [one] } as DrawingNode, () => undefined)[0]!.geometry
  // Unflipped, the gradient leaves no geometry, so the whole chain is undefined.
  expect(draw(element)?.paths[0]!.transform).toBeUndefined()
  // The transform maps x to 80 - x, which keeps the shape inside its box.
  expect(draw({ ...element, flipH: true })!.paths[0]!.transform).toBe('translate(80 0) scale(-1 1)')
})
