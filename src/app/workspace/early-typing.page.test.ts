import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { keepEarlyTyping } from './early-typing'

test.each([
  ['its ribbon', 'Tea!'],
  ['something else', '!'],
])('what was typed for a new document, before %s is pressed', async (pressed, expected) => {
  const page = document.body.appendChild(document.createElement('div'))
  keepEarlyTyping()
  page.innerHTML =
    '<button>Files</button><div data-document-id="new"><button>Insert</button><textarea></textarea></div>'
  const [files, insert] = page.querySelectorAll('button')
  const text = page.querySelector('textarea')!
  await userEvent.keyboard('Tea')
  const button = pressed === 'its ribbon' ? insert! : files!
  button.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  text.focus()
  await userEvent.keyboard('!')
  await vi.waitFor(() => expect(text.value).toBe(expected))
  page.remove()
})
