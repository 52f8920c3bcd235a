/*
 * Checks that hiding the page wakes work waiting in `yieldToPage` without a further task, and that
 * its next slice then has no time limit.
 */
import { expect, test, vi } from 'vitest'
import { keepingSlice, yieldToPage } from './task-scope'

test('what keeps people’s work is done at once when the page gets hidden, as it may be closing', async () => {
  const slices: number[] = []
  const work = (async () => {
    await yieldToPage()
    slices.push(keepingSlice())
  })()
  // Must be in place before the event, because the resumed work reads it.
  const state = vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('hidden')
  document.dispatchEvent(new Event('visibilitychange'))
  // No further task, only what follows from the event.
  await Promise.resolve().then(() => {})
  state.mockRestore()
  expect(slices).toEqual([Infinity])
  await work
})
