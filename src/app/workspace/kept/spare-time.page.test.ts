/*
 * Runs inSpareTime on fake timers with real window events, checking when work starts, restarts and
 * fails.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { inSpareTime } from './spare-time'

afterEach(() => vi.useRealTimers())

test('work waits while somebody types, is given up when somebody begins again, and is done at the next rest', async () => {
  vi.useFakeTimers()
  const type = () => dispatchEvent(new KeyboardEvent('keydown', { key: 'a' }))
  const begun: AbortSignal[] = []
  type()
  const done = inSpareTime(async (signal) => {
    begun.push(signal)
    await new Promise((resolve) => setTimeout(resolve, 500))
    signal.throwIfAborted()
    return 'picture'
  })
  await vi.advanceTimersByTimeAsync(1000)
  type()
  // The key at 1000 ms moves the start from 1500 to 2500, so nothing has begun at 2400.
  await vi.advanceTimersByTimeAsync(1400)
  expect(begun).toHaveLength(0)
  await vi.advanceTimersByTimeAsync(200)
  dispatchEvent(new PointerEvent('pointermove'))
  expect(begun.map(({ aborted }) => aborted)).toEqual([false])
  type()
  // Aborted at 2600, the first run throws at 3000; the second runs from 4100 to 4600.
  await vi.advanceTimersByTimeAsync(2100)
  expect(begun.map(({ aborted }) => aborted)).toEqual([true, false])
  expect(await done).toBe('picture')
})

test('a failure of its own ends the work', async () => {
  vi.useFakeTimers()
  // The expectation is attached before time advances, so the rejection never goes unhandled.
  const failed = expect(inSpareTime(() => Promise.reject(new Error('No room')))).rejects.toThrow('No room')
  await vi.advanceTimersByTimeAsync(10_000)
  await failed
})
