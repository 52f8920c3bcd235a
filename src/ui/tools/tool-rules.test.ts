/*
 * Pins down rules that editors share: undo, find and palette keys, history entries, outlines,
 * presence, initials and table borders. Most checks call plain functions with small literal inputs
 * and compare what comes back, while the key tests pass a hand-made event and read from its marks
 * what the handler did to it. The tables hold one case per row, so a new rule usually means a new
 * row. No component is mounted; the last test merely borrows an app's context.
 */
import { expect, test } from 'vitest'
import { createApp, shallowRef } from 'vue'
import { historyMenuItems, useHistoryMenu } from './history-menu'
import { outlineLabel, visibleOutlineRows } from './outline'
import { presenceFaces, presenceInitials } from './presence'
import { handleCommandPaletteShortcut, handleFindShortcut, handleUndoRedoShortcut } from './shortcuts'
import { EditorI18n } from '@/ui/base'
import { tableBorderMenuItems } from './table-borders'
import { outlineAncestors } from './outline-ancestors'

/** "Ctrl+Shift+Z" as a key event that records what was done to it. */
function press(keys: string) {
  // The last part is the key with its case kept, so "Ctrl+Shift+Z" carries "Z" and matches only
  // because the handlers lower it.
  const parts = keys.split('+')
  const marks = { isPrevented: false, isStopped: false }
  const event = {
    key: parts.at(-1)!,
    ctrlKey: parts.includes('Ctrl'),
    metaKey: parts.includes('Cmd'),
    altKey: parts.includes('Alt'),
    shiftKey: parts.includes('Shift'),
    preventDefault: () => (marks.isPrevented = true),
    stopPropagation: () => (marks.isStopped = true),
  } as unknown as KeyboardEvent
  return { event, marks }
}

// Shift turns z into redo but rules y out, and Alt rules out both.
test.each([
  ['Ctrl+z', 'undo'],
  ['Ctrl+Shift+Z', 'redo'],
  ['Ctrl+y', 'redo'],
  ['Cmd+z', 'undo'],
  ['Ctrl+Alt+z', undefined],
  ['Ctrl+Shift+Y', undefined],
  ['z', undefined],
])('%s means %s', (keys, meaning) => {
  const done: string[] = []
  const target = (isPossible: boolean) => ({
    canUndo: () => isPossible,
    canRedo: () => isPossible,
    undo: () => done.push('undo'),
    redo: () => done.push('redo'),
  })
  const { event, marks } = press(keys)
  // A readonly editor refuses before touching the event, so the marks are still unset for the
  // checks that follow.
  expect(handleUndoRedoShortcut(event, target(true), true)).toBe(false)
  expect(handleUndoRedoShortcut(event, target(false))).toBe(!!meaning)
  // With no step possible the key is still claimed, but nothing is done. This must come before the
  // next call, which shares the list and the marks.
  expect([done, marks.isPrevented, marks.isStopped]).toEqual([[], !!meaning, !!meaning])
  handleUndoRedoShortcut(event, target(true))
  expect(done).toEqual(meaning ? [meaning] : [])
})

// Cmd+h stays free because h needs Ctrl itself, while f takes either key.
test.each([
  ['Ctrl+f', 'find'],
  ['Cmd+F', 'find'],
  ['Ctrl+h', 'find'],
  ['Cmd+h', undefined],
  ['Ctrl+Shift+F', undefined],
  ['Ctrl+Alt+f', undefined],
  ['Ctrl+Shift+P', 'palette'],
  ['Ctrl+Alt+Shift+P', undefined],
  ['Ctrl+p', undefined],
])('%s opens %s', (keys, opens) => {
  const opened: string[] = []
  const { event, marks } = press(keys)
  handleFindShortcut(event, () => opened.push('find'))
  // Both handlers get the same event, and only this one asks to stop it, so isStopped also tells
  // which of them acted.
  handleCommandPaletteShortcut(event, () => opened.push('palette'), { stopPropagation: true })
  expect(opened).toEqual(opens ? [opens] : [])
  expect(marks).toEqual({ isPrevented: !!opens, isStopped: opens === 'palette' })
})

test('undo and redo as buttons', () => {
  const state = { canUndo: false, canRedo: true }
  expect(historyMenuItems({ ...state, readonly: true })).toEqual([])
  expect(historyMenuItems(state, { redo: 'Again', redoShortcut: '' })).toEqual([
    { id: 'undo', label: 'Undo last action', icon: 'undo', title: 'Undo (Ctrl+Z)', disabled: true },
    { id: 'redo', label: 'Again', icon: 'redo', disabled: false },
  ])
})

/**
 * Ids are positions, so a collapsed '1' means the second heading.
 */
const headings = (...levels: number[]) => levels.map((level, index) => ({ id: `${index}`, level, text: '' }))
test.each([
  ['levels may leave numbers out', [1, 3, 4], [], '0:0+ 1:1+ 2:2'],
  ['the first may be deep', [2, 1, 1], [], '0:0 1:0 2:0'],
  ['a collapsed heading hides what is below it', [1, 2, 3, 1, 2], ['0'], '0:0+ 3:0+ 4:1'],
  ['a branch within stays collapsed', [1, 2, 3, 2], ['1'], '0:0+ 1:1+ 3:1'],
])('outline: %s', (_, levels, collapsed, expected) => {
  const rows = visibleOutlineRows(headings(...levels), new Set(collapsed))
  // Written as id:depth, with + for a heading that has children: levels 1, 3, 4 give depths 0, 1,
  // 2.
  const shown = rows.map(({ item, visualDepth, hasChildren }) => `${item.id}:${visualDepth}${hasChildren ? '+' : ''}`)
  expect(shown.join(' ')).toBe(expected)
})

test('a heading is called by its numbering and text', () => {
  expect(outlineLabel({ id: '', level: 1, marker: '1.2  ', text: '  Aims' })).toBe('1.2 Aims')
  expect(outlineLabel({ id: '', level: 1, marker: '', text: 'Aims' })).toBe('Aims')
})

test.each([
  ['Ada Berg', 'AB'],
  ['ada maria berg', 'AB'],
  ['林晓', '林'],
  ['林 晓', '林'],
  ['  ', ''],
  ['Jo', 'J'],
  ['(guest)', 'G'],
])('the initials of "%s" are "%s"', (name, initials) => expect(presenceInitials(name)).toBe(initials))

test('the user comes first, who has left is missing, the later record counts', () => {
  const person = (participantId: string, fields = {}) => ({ participantId, displayName: participantId, ...fields })
  const { self, peers } = presenceFaces(
    [
      person('a', { username: 'a@b ', email: ' a@b' }),
      person('me', { connected: false }),
      person('gone', { connected: false }),
      person('a', { displayName: 'new', username: ' u ', email: 'e' }),
    ],
    'me',
  )
  // The second 'a' replaces the first, and its trimmed user name and e-mail make "u · e". 'me' is
  // found though disconnected; 'gone' is filtered out.
  expect([self?.id, self?.self, peers.map(({ name, account }) => `${name}: ${account}`)]).toEqual([
    'me',
    true,
    ['new: u · e'],
  ])
})

test('the borders menu', () => {
  const items = tableBorderMenuItems(new EditorI18n(), (id) => id === 'top')
  expect(items.filter(({ checked }) => checked).map(({ label }) => label)).toEqual(['Top Border'])
  expect(items.filter(({ separatorBefore }) => separatorBefore).map(({ id }) => id)).toEqual([
    'none',
    'inside-horizontal',
  ])
  // The key must be absent: even checked: false would fail here.
  expect(items.find(({ id }) => id === 'none')).not.toHaveProperty('checked')
})

// The chain runs from the outermost entry to the entry itself. In the first row, position 3 is the
// nearest level 1 above position 4, so position 1 is passed over.
test.each([
  [[0, 1, 2, 1, 2], 4, [0, 3, 4]],
  [[0, 0, 1], 1, [1]],
  [[2, 1, 3], 2, [1, 2]],
])('in an outline of levels %j, %i stands below %j', (levels, index, chain) => {
  const entries = levels.map((level, position) => ({ level, position }))
  expect(outlineAncestors(entries, index).map((entry) => entry.position)).toEqual(chain)
})

test('the buttons say why nothing can be undone in a shared document that keeps no steps', () => {
  const no = () => false
  const target = shallowRef({ canUndo: no, canRedo: no, undo: no, redo: no, keepsNoSteps: () => true })
  // Running inside an app's context lets inject work without a component.
  const { items } = createApp({}).runWithContext(() => useHistoryMenu(target))
  expect(items.value[0]).toMatchObject({ disabled: true, title: expect.stringContaining('others share') })
})
