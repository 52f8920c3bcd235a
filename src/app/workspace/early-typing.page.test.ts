import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { keepEarlyTyping } from './early-typing'

test.each([
  ['a button', 'Tea!'],
  ['its page', 'Teas!'],
  ['something else', '!'],
])('what was typed for a new document, before %s is pressed', async (pressed, expected) => {
  const page = document.body.appendChild(document.createElement('div'))
  keepEarlyTyping()
  page.innerHTML =
    '<button>Files</button><div data-document-id="new"><button>Insert</button><textarea></textarea></div>'
  const [files, insert] = page.querySelectorAll('button')
  const places: Record<string, Element> = { 'a button': insert!, 'its page': insert!.parentElement! }
  const text = page.querySelector('textarea')!
  await userEvent.keyboard('Tea')
  const place = places[pressed] ?? files!
  place.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  // A pressed button is done with the keys before that.
  await new Promise((resolve) => setTimeout(resolve))
  await userEvent.keyboard('s')
  text.focus()
  await userEvent.keyboard('!')
  await vi.waitFor(() => expect(text.value).toBe(expected))
  page.remove()
})
