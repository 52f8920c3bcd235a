import { expect, test } from 'vitest'
import type { VsdxShape } from '../model'
import { vsdxMemberWithText } from './hit'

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
const group = (children: readonly VsdxShape[], more?: Partial<VsdxShape>) =>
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
  ['no part of a device', group([box('case', 0, 200), box('disk', 50, 100)], { masterId: 3 }), undefined],
  ['the letters of the group', group([box('inner', 50, 100, { masterId: 2 })], { text: 'Shop' }), undefined],
] as const)('a press on a group means %s', ([, element, meant]) => {
  expect(vsdxMemberWithText(element, { x: 100, y: 100 })?.id).toBe(meant)
})
