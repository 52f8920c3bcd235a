/*
 * Drags rows about on a page with two lists and checks where everything ends up. `after` turns a
 * drag into actions, replays them on copies of the elements and reports only those whose rectangle
 * differs, so a case names what moves, closes up or grows. The last test covers copied rows, where
 * the actions themselves are compared.
 */
import { expect, test } from 'vitest'
import type { VsdxElement } from '../../model'
import { placeForRow, rowDropActions, rowMoveActions } from './row-moves'

const shape = (id: string, x: number, y: number, width: number, height: number, role?: string) =>
  ({ id, kind: 'shape', shapeType: 'rect', x, y, width, height, zIndex: 0, semanticRole: role }) as VsdxElement

/** A class of three attributes below its name, one of two, and a box. */
const elements = [
  shape('hut', 0, 0, 100, 90, 'list'),
  shape('a', 0, 30, 100, 20),
  shape('b', 0, 50, 100, 20),
  shape('c', 0, 70, 100, 20),
  shape('warden', 200, 0, 120, 70, 'list'),
  shape('d', 200, 30, 120, 20),
  shape('e', 200, 50, 120, 20),
  shape('box', 0, 200, 90, 50),
  shape('lost', 0, 300, 100, 20),
]
const page = { id: 0, name: '', width: 800, height: 600, elements }

/** Where everything lies then that was moved or got another size. */
function after(ids: string, x: number, y: number) {
  const dragged = elements.filter((one) => ids.split(' ').includes(one.id))
  const actions = rowMoveActions(page, dragged, { x, y }, false)
  const places: Record<string, readonly number[]> = {}
  for (const { id, ...one } of elements) {
    const now = { ...one }
    for (const action of actions ?? []) {
      if (action.type === 'elements.move' && action.elementIds.includes(id)) {
        now.x += action.dx
        now.y += action.dy
      }
      if (action.type === 'element.update' && action.elementId === id) Object.assign(now, action.changes)
    }
    const [is, was] = [now, one].map(({ x, y, width, height }) => [x, y, width, height])
    if (is!.join() !== was!.join()) places[id] = is!
  }
  // `undefined` means that the drag was not taken as one of rows, while an empty record means that
  // the rows stay in place.
  return actions && places
}

// Middles decide the order. In the second case a goes from 30 to 52, so its middle of 62 passes
// that of b at 60: b closes up to 30 and a lands at 50. With a way of 8 its middle is only at 48
// and nothing changes.
test.each([
  ['a little', 'a', 0, 8, {}],
  ['down past the next one', 'a', 3, 22, { a: [0, 50, 100, 20], b: [0, 30, 100, 20] }],
  ['to the top', 'c', 0, -48, { a: [0, 50, 100, 20], b: [0, 70, 100, 20], c: [0, 30, 100, 20] }],
  [
    'into another class',
    'a',
    210,
    15,
    {
      hut: [0, 0, 100, 70],
      b: [0, 30, 100, 20],
      c: [0, 50, 100, 20],
      warden: [200, 0, 120, 90],
      a: [200, 50, 120, 20],
      e: [200, 70, 120, 20],
    },
  ],
  ['out of its class', 'b', 0, 150, { hut: [0, 0, 100, 70], b: [0, 200, 100, 20], c: [0, 50, 100, 20] }],
  ['back into it', 'lost', 0, -225, { hut: [0, 0, 100, 110], lost: [0, 90, 100, 20] }],
  ['down with the next one', 'a b', 0, 22, { a: [0, 50, 100, 20], b: [0, 70, 100, 20], c: [0, 30, 100, 20] }],
  ['up with one further away', 'a c', 0, -30, { c: [0, 50, 100, 20], b: [0, 70, 100, 20] }],
  [
    'into another class with one further away',
    'a c',
    210,
    15,
    {
      hut: [0, 0, 100, 50],
      b: [0, 30, 100, 20],
      warden: [200, 0, 120, 110],
      a: [200, 50, 120, 20],
      c: [200, 70, 120, 20],
      e: [200, 90, 120, 20],
    },
  ],
  ['with its class', 'hut a', 0, 20, undefined],
  ['as anything else', 'box', 0, -160, undefined],
])('an attribute is dragged %s', (_, id, x, y, expected) => expect(after(id, x, y)).toEqual(expected))

test('a copied attribute comes below the chosen one of another class, or below the one on which it is dropped', () => {
  const [, a, , , warden, d, e, box] = elements
  const room = [
    { elementIds: ['e'], dy: 20 },
    { elementId: 'warden', changes: { height: 90 } },
  ]
  // The row d ends at 50, so the copy goes there with that row's width, e moves down by 20 and
  // warden grows from 70 to 90.
  expect(placeForRow(page, a!, d, false)).toMatchObject({ x: 200, y: 50, width: 120, actions: room })
  expect(placeForRow(page, a!, warden, false)).toMatchObject({ y: e!.y + e!.height })
  // Heights of 50 and 20 are too far apart, so neither call finds a place. `??` would hand on a
  // place from either.
  expect(placeForRow(page, box!, d, false) ?? placeForRow(page, a!, box, false)).toBeUndefined()
  const identity = { id: 'copy', sourceShapeId: -1 }
  // With its middle at 55, a comes below d, whose middle is 40. From 0, 30 to 200, 50 the offsets
  // are 200 and 20.
  expect(rowDropActions(page, a!, { x: 210, y: 15 }, identity, false)).toMatchObject([
    { elementIds: ['a'], offsetX: 200, offsetY: 20 },
    { elementId: 'copy', changes: { width: 120 } },
    ...room,
  ])
  expect(rowDropActions(page, a!, { x: 0, y: 400 }, identity, false)).toBeUndefined()
})
