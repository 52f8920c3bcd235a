/*
 * Checks where the buttons around one fixed shape land at zoom 1, as neighbours are added that
 * take up their usual places.
 */
import { expect, test } from 'vitest'
import type { VsdxElement, VsdxShape } from '../../model'
import { growButtons } from './grow-buttons'

const shape = (x: number, y: number, width = 100, height = 60): VsdxShape => {
  return { id: `${x} ${y}`, sourceShapeId: x, kind: 'shape', shapeType: 'rect', x, y, width, height, zIndex: 0 }
}

test('buttons that add a shape hide neither the next one nor the label of a line', () => {
  const only = shape(200, 200)
  const placesWith = (...others: VsdxElement[]) =>
    Object.fromEntries(growButtons(only, [only, ...others], 1).map(({ direction, x, y }) => [direction, [x, y]]))
  expect(placesWith()).toEqual({ up: [250, 152], right: [330, 230], down: [250, 290], left: [170, 230] })
  const label = { ...shape(300, 230, 80, 0), kind: 'connector', path: 'M 300 230 L 380 230', text: 'delivered' }
  // A line without a label gets it in its middle.
  const bare = { ...label, text: undefined, width: 56, path: 'M 300 230 L 356 230' } as unknown as VsdxElement
  // The unlabelled line's middle (328, 230) blocks both places level with the shape, at x 330 and
  // 320, so the button steps 24 aside.
  expect(placesWith(bare)).toMatchObject({ right: [330, 254] })
  const places = placesWith(shape(200, 293), shape(200, 270, 400, 200), label as unknown as VsdxElement)
  expect(places).toMatchObject({ left: [170, 230], right: [330, 254] })
  // The shape at y 293 alone would still leave the nearer place, since a button centred at 280
  // ends at 291. The one starting at 270 takes that too, and every step aside up to 48.
  expect(places).not.toHaveProperty('down')
  // A line between phases runs down the whole page.
  const geometry = { width: 10, height: 900, paths: [{ d: 'M 5 0 V 900', noFill: true }] }
  expect(placesWith({ ...shape(170, 0, 10, 900), geometry })).toMatchObject({ left: [170, 230] })
  // The group surrounds the shape, so its members count instead of its whole box; the second one
  // blocks everything below.
  const members = [shape(0, 0, 900, 40), shape(200, 270)]
  const title = { ...shape(0, 0, 900, 900), shapeType: 'group', children: members } as VsdxShape
  const onTitle = placesWith(title)
  expect(onTitle).toMatchObject({ up: [250, 152], right: [330, 230], left: [170, 230] })
  expect(onTitle).not.toHaveProperty('down')
})
