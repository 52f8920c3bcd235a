import { expect, test } from 'vitest'
import type { VsdxShape } from '../model'
import { heightAtWidth, heightForText, TEXT_BOX } from './new-elements'

const title = 'How we lend musical instruments'
const box: VsdxShape = {
  ...TEXT_BOX,
  id: 'box',
  sourceShapeId: 1,
  x: 0,
  y: 0,
  width: 120,
  height: 20,
  zIndex: 0,
  text: title,
}

test.each([
  ['that is as high as its text goes with that', {}, true],
  ['that was made higher stays so', { height: 200 }, false],
  ['with a frame stays as high as it is', { stroke: '#000000' }, false],
] as const)('a text box %s when it is made wider', (_, more, isFitted) => {
  const shape = { ...box, height: heightForText(box), ...more }
  const height = heightAtWidth(shape, 400)
  expect(height !== undefined && height < shape.height).toBe(isFitted)
})
