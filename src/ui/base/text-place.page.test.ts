/*
 * Drives fields with real clicks and keys, as what a browser selects by itself is the matter here.
 * The handlers are attached to the field as an editor would do it, and the outcome is read from
 * its text or the selection.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { leaveNextLine, selectAlongLine } from './text-place'

test.each<[kind: string, read: (field: HTMLElement) => string]>([
  ['textarea', (field) => (field as HTMLTextAreaElement).value],
  ['div', (field) => field.textContent],
])('in a %s a line that a triple click chose is typed over alone, and deleted whole', async (kind, read) => {
  const field = document.body.appendChild(document.createElement(kind))
  field.textContent = 'one\n\ntwo'
  if (kind === 'div') field.contentEditable = 'plaintext-only'
  field.style.whiteSpace = 'pre-wrap'
  field.addEventListener('beforeinput', leaveNextLine)
  const chooseFirst = () => userEvent.tripleClick(field, { position: { x: 10, y: 10 } })
  await chooseFirst()
  await userEvent.keyboard('new')
  expect(read(field)).toBe('new\n\ntwo')
  await chooseFirst()
  // Deleting is no insertion, so `leaveNextLine` keeps out of it and the line goes with its break.
  await userEvent.keyboard('{Delete}')
  expect(read(field)).toBe('\ntwo')
  field.remove()
})

// Two steps select two letters. In the last case the line begins from the left, though the field's
// first line doesn't.
test.each([
  ['مرحبا بكم', 'Left', 'مر'],
  ['Hello\nمرحبا بكم', 'Left', 'مر'],
  ['مرحبا بكم\nHello', 'Right', 'He'],
])('in %j Shift and an arrow select along the last line', async (text, way, selected) => {
  const field = document.body.appendChild(document.createElement('div'))
  field.textContent = text
  field.contentEditable = 'plaintext-only'
  field.style.cssText = 'white-space: pre-wrap; unicode-bidi: plaintext'
  field.addEventListener('keydown', selectAlongLine)
  // Without a line break `lastIndexOf` gives -1, so the caret starts at 0; after `Hello` and its
  // break it starts at 6.
  getSelection()!.collapse(field.firstChild, text.lastIndexOf('\n') + 1)
  await userEvent.keyboard(`{Shift>}{Arrow${way}}{Arrow${way}}{/Shift}`)
  expect(String(getSelection())).toBe(selected)
  field.remove()
})
