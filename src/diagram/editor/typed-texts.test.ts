/*
 * Types into the slots of one shape, each time on top of the last result, and follows the initials
 * in its third slot.
 */
import { expect, test } from 'vitest'
import type { VsdxShape } from '../model'
import { textChangesAt } from './typed-texts'

test('the initials in the box of a person are those of the name, until somebody writes others', () => {
  const slots = ['Name', 'Manager', 'AB'].map((text, i) => ({ id: `${i}`, x: 0, y: 0, width: 9, height: 9, text }))
  const look = { id: 'a', sourceShapeId: 1, kind: 'shape', shapeType: 'rect', x: 0, y: 0, width: 9, height: 9 } as const
  let person: VsdxShape = {
    ...look,
    zIndex: 0,
    sourceStencilId: 'basicorgchart_initials_u',
    geometry: { width: 9, height: 9, paths: [], textSlots: slots },
  }
  const typed = (text: string, slotId: string) => {
    person = { ...person, ...textChangesAt(person, text, slotId) } as VsdxShape
    return person.geometry!.textSlots![2]!.text
  }
  // "AB" counts as nobody's initials, so the first name replaces it. An empty name gives no
  // initials, so "JB" stays until "Mia Lund" brings "ML".
  expect(['J', 'Jon', 'Jon Berg', '', 'Mia Lund'].map((name) => typed(name, '0'))).toEqual(['J', 'J', 'JB', 'JB', 'ML'])
  expect(typed('Mia Lund\nHead of the ward', '0')).toBe('ML')
  expect(typed('Surgery', '1')).toBe('ML')
  expect([typed('MX', '2'), typed('Eva Roth', '0')]).toEqual(['MX', 'MX'])
})
