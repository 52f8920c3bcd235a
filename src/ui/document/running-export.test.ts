/*
 * Takes quick work through fake time, once past the moment and once ending before it.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { MOMENT, useRunningExport } from './running-export'

afterEach(() => vi.useRealTimers())

test('a save says that it goes on once it lasts longer than a moment', async () => {
  vi.useFakeTimers()
  const { run, isSaving, isExporting } = useRunningExport()
  let end = () => {}
  const saved = run(() => new Promise((resolve) => (end = resolve)), true)
  expect(isSaving.value).toBe(false)
  vi.advanceTimersByTime(MOMENT)
  expect([isSaving.value, isExporting.value]).toEqual([true, false])
  end()
  await saved
  expect(isSaving.value).toBe(false)
  await run(async () => {}, true)
  // The run has ended and cleared its timer, so the moment passes without `isSaving` turning true.
  vi.advanceTimersByTime(MOMENT)
  expect(isSaving.value).toBe(false)
})
