import { expect, test } from 'vitest'
import { createDefaultWorkbookState, createWorksheetState } from '../../../session'
import { participantPresence, remotePresence } from '../presence'
import { isSlicerItemPressed, toggleSlicerItem } from './slicer-items'

test('the areas of others are shown on their sheet', () => {
  const sheet = { ...createWorksheetState('Sheet1', { merges: ['B2:C3'] }), id: 'sheet-4' }
  const person = (selection: object) => ({ participantId: 'ada', displayName: 'Ada', color: '#123456', selection })
  const shown = (selection: { sheetId: number; ranges?: string[]; active?: string }) =>
    participantPresence([{ ...person(selection), selection }], sheet).map(({ range, isActive }) => [
      range.end.row,
      range.end.column,
      isActive,
    ])
  expect(shown({ sheetId: 4, ranges: ['A1:A9', 'nonsense!'], active: 'B2' })).toEqual([
    [8, 0, false],
    [2, 2, true],
  ])
  expect(shown({ sheetId: 5, active: 'B2' })).toEqual([])

  const presence = { participantId: 'ada', sheetId: 'sheet-4', range: 'B2' }
  const collaboration = {
    participants: [{ id: 'ada', name: 'Ada', color: '' }],
    presence: [presence, { ...presence, status: 'offline' }, { ...presence, participantId: 'nobody' }],
  }
  expect(remotePresence({ ...createDefaultWorkbookState('w'), collaboration }, sheet)).toMatchObject([
    { name: 'Ada', color: '#C239B3' },
  ])
})

test('a slicer without a selection lets everything through', () => {
  const items = ['A', 1, '1']
  expect(toggleSlicerItem('1', [], items)).toEqual(['A', 1])
  expect(toggleSlicerItem('1', ['A', 1], items)).toEqual([])
  expect(items.map((item) => isSlicerItemPressed(item, ['1']))).toEqual([false, false, true])
  expect(isSlicerItemPressed(null, [])).toBe(true)
})
