/*
 * Checks that the bounds take in a text turned on its own inside a turned shape, far from the
 * shape's box.
 */
import { expect, test } from 'vitest'
import type { VsdxShape } from '../model'
import { vsdxPaintBounds } from './paint-bounds'

test('a name that is turned and stands away from its shape is painted whole', () => {
  const place = { x: 0, y: 100, width: 200, height: 0, rotation: 90, zIndex: 0 }
  // The text's area runs from x 110 to 290 at y 50, so its middle is 200, 50 before the shape's
  // turn.
  const textMargins = { left: 110, right: -90, top: -50, bottom: 50 }
  const name = { text: 'Cabinet of the second floor', textFormat: { fontSizePt: 8 }, textMargins, textRotation: 270 }
  const shape: VsdxShape = { ...place, ...name, id: 'a', sourceShapeId: 1, kind: 'shape', shapeType: 'Shape' }
  const { x, y, width, height } = vsdxPaintBounds(shape)!
  // Its middle lies at 150, 200.
  expect([x < 95, x + width > 205, y < 195, y + height > 205]).toEqual([true, true, true, true])
})
