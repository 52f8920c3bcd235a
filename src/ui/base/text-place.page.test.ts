import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { leaveNextLine } from './text-place'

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
  await userEvent.keyboard('{Delete}')
  expect(read(field)).toBe('\ntwo')
  field.remove()
})
