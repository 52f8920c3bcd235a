import { afterAll, vi } from 'vitest'
import type { App } from 'vue'

// Files share their page or thread: the next one would meet whatever this one put there and didn't take away.
afterAll(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
  if (!globalThis.document) return
  const places: Iterable<Element & { __vue_app__?: App }> = document.querySelectorAll('*')
  for (const { __vue_app__: app } of places) app?.unmount()
  const { body } = document
  body.replaceChildren()
  for (const name of body.getAttributeNames()) body.removeAttribute(name)
  localStorage.clear()
  sessionStorage.clear()
})
