/*
 * Plays three days on one device: every fresh import of the module is a new day, while the Map
 * behind the stubbed `localStorage` outlives them all.
 */
import { afterEach, expect, it, vi } from 'vitest'

afterEach(() => {
  vi.unstubAllGlobals()
  // The next file of tests would go on from what was decided here.
  vi.resetModules()
})

it('fingers draw until a pen comes, on later days, too, unless somebody decides', async () => {
  const storage = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => storage.get(key) ?? null,
    setItem: (key: string, value: string) => storage.set(key, value),
  })
  const nextDay = () => {
    // Without this the import would give the same module again, and its stored choice would not be
    // read anew.
    vi.resetModules()
    return import('./finger-use')
  }
  const first = await nextDay()
  expect(first.fingerDraw.value).toBe(true)
  first.notePen()
  expect(first.fingerDraw.value).toBe(false)
  const second = await nextDay()
  expect(second.fingerDraw.value).toBe(false)
  second.fingerDraw.value = true
  const third = await nextDay()
  third.notePen()
  expect(third.fingerDraw.value).toBe(true)
})
