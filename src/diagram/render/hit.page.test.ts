/*
 * Checks what a press on a page means: which member of a group, which element among several, and
 * how many words are hidden beneath others. Most presses are at (100, 100), and the boxes are laid
 * around that point so that a few units decide the result.
 */
import { expect, test } from 'vitest'
import type { VsdxConnector, VsdxElement, VsdxShape } from '../model'
import { hiddenVsdxWords, vsdxElementAt, vsdxMemberWithText } from './hit'

/**
 * A filled square on the page's diagonal, as `x` also serves as `y`: 50 and 100 give one from 50
 * to 150 with the press in its middle. The `zIndex` is the same for all, so what lies above
 * follows from the order in the lists.
 */
const box = (id: string, x: number, size: number, more: Partial<VsdxShape> = {}): VsdxShape => ({
  id,
  sourceShapeId: 1,
  kind: 'shape',
  shapeType: 'rect',
  x,
  y: x,
  width: size,
  height: size,
  zIndex: 1,
  fill: '#d5e8d4',
  stroke: '#000000',
  ...more,
})
/** Upright, a little beside the place that is pressed. */
const line: VsdxConnector = {
  id: 'line',
  sourceShapeId: 1,
  kind: 'connector',
  connectorType: 'straight',
  x: 103,
  y: 60,
  width: 0,
  height: 80,
  zIndex: 1,
  path: 'M 103 60 L 103 140',
}
/**
 * It has no fill and no line of its own, so a hit has to come from its members or its text.
 */
const group = (children: readonly VsdxElement[], more?: Partial<VsdxShape>) =>
  box('group', 0, 200, { fill: 'none', stroke: 'none', children, ...more })

test.for([
  ['what has a text', group([box('frame', 0, 200), box('label', 50, 100, { text: 'Shop' })]), 'label'],
  [
    'what was placed without one',
    group([box('frame', 0, 200, { masterId: 1 }), box('inner', 50, 100, { masterId: 2 })]),
    'inner',
  ],
  [
    'the box that covers the letters of another',
    group([box('frame', 0, 200, { masterId: 1, text: 'Office' }), box('inner', 50, 100, { masterId: 2 })]),
    'inner',
  ],
  ['a connector without a label', group([box('decision', 0, 50, { text: 'Paid?' }), group([line])]), 'line'],
  ['no line of a device', group([group([line])], { masterId: 3 }), undefined],
  ['no part of a device', group([box('case', 0, 200), box('disk', 50, 100)], { masterId: 3 }), undefined],
  [
    'letters that stand upright',
    group([
      box('name', 75, 50, { y: 45, fill: 'none', text: 'Cabinet', textRotation: 90, textFormat: { fontSizePt: 20 } }),
    ]),
    'name',
  ],
  ['the letters of the group', group([box('inner', 50, 100, { masterId: 2 })], { text: 'Shop' }), undefined],
] as const)('a press on a group means %s', ([, element, meant]) => {
  // `undefined` stands for no member at all. With a reach of 4 the line at 103 counts as pressed.
  // The box of the upright letters ends at y 95, 5 away, so only letters that run past it can be
  // met.
  expect(vsdxMemberWithText(element, { x: 100, y: 100 }, 4)?.id).toBe(meant)
})

test('of two lines side by side the nearest is chosen, unless a shape covers it', () => {
  const other: VsdxConnector = { ...line, id: 'other', x: 107, path: 'M 107 60 L 107 140' }
  const at = (x: number, ...elements: VsdxElement[]) => vsdxElementAt(elements, { x, y: 100 }, 8)?.element.id
  expect([102, 104, 106, 108].map((x) => at(x, line, other))).toEqual(['line', 'line', 'other', 'other'])
  // The cover lies above the first line and below the second, so the second wins although it is 4
  // away and the first is right there.
  expect(at(103, line, box('cover', 50, 100), other)).toBe('other')
})

test('the empty middle of a screen is the screen, unless something stands in it', () => {
  // The inner outline runs the other way round and leaves a hole, which lies from 60 to 140 on the
  // page, around the press.
  const d = 'M 0 0 H 100 V 100 H 0 Z M 10 10 V 90 H 90 V 10 Z'
  const screen = box('screen', 50, 100, { geometry: { width: 100, height: 100, paths: [{ d }] } })
  const at = (...elements: VsdxElement[]) => vsdxElementAt(elements, { x: 100, y: 100 })
  // The room shows through the hole but reaches beyond the screen, so the screen is meant. The
  // mouse at 90 lies wholly within the hole and wins, although it is beneath.
  expect(at(box('room', 0, 200), screen)).toMatchObject({ element: { id: 'screen' }, isPainted: true })
  expect(at(box('room', 0, 300), group([screen]))?.element.id).toBe('group')
  expect(at(box('mouse', 90, 20), screen)?.element.id).toBe('mouse')
  expect(at(box('mouse', 110, 20), screen)).toMatchObject({ element: { id: 'screen' }, isPainted: false })
})

test('letters win over a shape above them that is only near, not over one that covers them', () => {
  const name = group([box('name', 50, 100, { fill: 'none', stroke: 'none', text: 'Housing' })])
  const at = (person: VsdxElement) => vsdxElementAt([name, person], { x: 100, y: 100 }, 4)?.element.id
  // At 102 the person starts 2 beyond the press, within reach but not over the letters; at 98 it
  // covers them.
  expect([at(box('person', 102, 50)), at(box('person', 98, 50))]).toEqual(['group', 'person'])
})

test('words in the middle of a box stand beneath what covers them there, not beneath a frame or a box beside them', () => {
  const room = box('room', 0, 200, { text: 'Hull' })
  // The room's words stand around (100, 100). The groups around it show that it is found by its id
  // at any of these depths.
  const hidden = (above: VsdxShape) => hiddenVsdxWords([group([group([room, above])])], 'room')
  expect(hidden(box('desk', 50, 100))).toBe(1)
  expect(hidden(group([box('desk', 50, 100)]))).toBe(1)
  expect(hidden(box('frame', 50, 100, { fill: 'none' }))).toBe(0)
  expect(hidden(box('corner', 0, 50))).toBe(0)
})
