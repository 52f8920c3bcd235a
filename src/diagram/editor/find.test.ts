import { expect, test } from 'vitest'
import type { VsdxAction, VsdxElement } from '../model'
import type { DrawingBinding } from './drawing-binding'
import type { DrawingSelection } from './drawing-selection'
import { createDrawingFindSource } from './find'

test('words are replaced at every depth of a group, and in the fields of an outline', () => {
  const box = { x: 0, y: 0, width: 100, height: 50, zIndex: 0, kind: 'shape', shapeType: 'rect' } as const
  const shape = (id: string, text: string, ...children: object[]) =>
    ({ ...box, id, text, children }) as unknown as VsdxElement
  const field = { id: 'top', x: 0, y: 0, width: 9, height: 9, text: 'Old field' }
  const geometry = { width: 9, height: 9, paths: [], textSlots: [field] }
  const inner = { ...shape('b', 'Old and old', shape('c', 'An old one')), geometry } as VsdxElement
  let element = shape('a', 'Old', inner, shape('d', 'New'))
  // Applies the actions in turn to the same top element. A later action brings a whole new list of
  // children, so it must already contain what the earlier ones changed.
  const run = (actions: readonly VsdxAction[]) => {
    for (const action of actions)
      if (action.type === 'element.update') element = { ...element, ...action.changes } as never
    return true
  }
  const drawing = { session: {}, pages: { value: [{ id: 1, name: 'Page', elements: [element] }] }, run }
  const source = createDrawingFindSource(drawing as unknown as DrawingBinding, {} as DrawingSelection)
  // One match in the group, two in "b", one in its field and one in "c" make five, though they
  // take just four actions.
  expect(source.replaceAll!('old', 'new')).toBe(5)
  expect(element).toMatchObject({
    text: 'new',
    children: [
      { text: 'new and new', geometry: { textSlots: [{ text: 'new field' }] }, children: [{ text: 'An new one' }] },
      { text: 'New' },
    ],
  })
})

test('places are found in the order in which they are read, not in which they were made', async () => {
  const step = (id: string, x: number, y: number) =>
    ({ id, x, y, width: 100, height: 50, zIndex: 0, kind: 'shape', shapeType: 'rect', text: 'the step' }) as const
  // The group has no words itself, so its members are the places. Both they and the top elements
  // are listed from the bottom up, against the order of reading.
  const group = {
    ...step('group', 0, 0),
    height: 250,
    text: '',
    children: [step('lower', 0, 200), step('upper', 10, 0)],
  }
  const elements = [step('lowest', 0, 300), group]
  const drawing = { session: {}, pages: { value: [{ id: 1, name: 'Page', elements }] } }
  const source = createDrawingFindSource(drawing as unknown as DrawingBinding, {} as DrawingSelection)
  const { matches } = await source.search('the', { limit: 9 } as never)
  expect(matches.map(({ elementId, memberId }) => memberId ?? elementId)).toEqual(['upper', 'lower', 'lowest'])
})
