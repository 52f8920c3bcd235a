/*
 * Checks that the anchored button carries the open state in its ARIA attributes and that the pages
 * are placed from its box.
 */
import { expect, test } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import { usePagesAnchor } from './use-pages-anchor'

test("the pages open below a host's own button, which tells so", async () => {
  const button = document.createElement('button')
  button.style.cssText = 'position: fixed; top: 10px; right: 0; width: 40px; height: 40px'
  document.body.append(button)
  const isOpen = ref(false)
  const scope = effectScope()
  const { anchor, place } = scope.run(() => usePagesAnchor(isOpen, 'pages-1'))!
  anchor.value = button
  isOpen.value = true
  await nextTick()
  expect(button.getAttribute('aria-expanded')).toBe('true')
  expect(button.getAttribute('aria-controls')).toBe('pages-1')
  // The button ends at 10 + 40 = 50, so the pages start 8 lower. Their right edge stays 12 inside
  // the window, though the button touches it.
  const { top, left, width } = place(new DOMRect(0, 0, innerWidth, innerHeight), 1)
  expect(top).toBe('58px')
  expect(parseFloat(left!) + parseFloat(width!)).toBe(innerWidth - 12)
  button.remove()
  expect(place(new DOMRect(), 1)).toEqual({})
  scope.stop()
})
