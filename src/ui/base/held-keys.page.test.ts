import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { holdKeys } from './held-keys'

test('a press elsewhere comes after all that was typed before', async () => {
  const field = document.body.appendChild(document.createElement('input'))
  const release = holdKeys()
  field.focus()
  await userEvent.keyboard('Harbour')
  expect(field.value).toBe('')
  release()
  // The letters come back one after the other.
  await new Promise((resolve) => setTimeout(resolve))
  field.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  expect(field.value).toBe('Harbour')
  field.remove()
})
