import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { readSystemClipboard } from './system-clipboard'

test('what is typed while the browser asks whether the clipboard may be read comes behind what is pasted', async () => {
  let answer!: (items: ClipboardItems) => void
  const read = vi.spyOn(navigator.clipboard, 'read').mockReturnValue(new Promise((resolve) => (answer = resolve)))
  const field = document.body.appendChild(document.createElement('input'))
  field.focus()
  const pasting = readSystemClipboard().then(({ plainText }) => document.execCommand('insertText', false, plainText))
  await userEvent.keyboard(' at sea')
  expect(field.value).toBe('')
  answer([new ClipboardItem({ 'text/plain': new Blob(['Ships'], { type: 'text/plain' }) })])
  await pasting
  await expect.poll(() => field.value).toBe('Ships at sea')
  field.remove()
  read.mockRestore()
})
