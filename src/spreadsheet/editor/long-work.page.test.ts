/*
 * Mounts the overlay that covers the page during long work and checks, in a real browser, where
 * the focus goes and what becomes of clicks and keys meanwhile.
 */
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { holdKeys } from '@/ui/base'
import LongWorkOverlay from './LongWorkOverlay.vue'

test.each([
  ['the find box keeps', '<div role="search"><button>All</button></div>', 'All'],
  ['the sheet leaves it', '<button>A1</button>', 'Stop'],
])('long work and the keyboard: %s', (_, before, expected) => {
  const host = document.body.appendChild(document.createElement('div'))
  host.innerHTML = before
  // The focus is set before mounting, because the overlay leaves it in a search box but takes it
  // from elsewhere.
  host.querySelector('button')!.focus()
  const work = { progress: 0.5, stop: () => {} }
  const overlay = mount(LongWorkOverlay, { attachTo: document.body, props: { work } })
  expect(document.activeElement?.textContent).toContain(expected)
  overlay.unmount()
  host.remove()
})

test('what is pressed and typed during long work comes after it, but Stop works at once', async () => {
  const cell = document.body.appendChild(document.createElement('input'))
  cell.style.cssText = 'position: fixed; inset: 20px auto auto 20px'
  const stop = vi.fn()
  const release = holdKeys(600_000, stop)
  const overlay = mount(LongWorkOverlay, { attachTo: document.body, props: { work: { progress: 0.5, stop } } })
  Object.assign(overlay.element.style, { position: 'fixed', inset: '0' })
  // The overlay fills the window, so this point lies right above the input.
  await userEvent.click(overlay.element, { position: { x: 30, y: 30 } })
  await userEvent.keyboard('42')
  await userEvent.click(overlay.get('button').element)
  expect(stop).toHaveBeenCalledOnce()
  expect(cell.value).toBe('')
  overlay.unmount()
  release()
  // The test never focuses the input itself, so "42" arrives there only if the click is repeated
  // before the digits.
  await vi.waitFor(() => expect(cell.value).toBe('42'))
  cell.remove()
})
