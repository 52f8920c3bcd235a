/*
 * Checks that a wait under a signal ends with the signal's own reason, and that a task scope keeps
 * one live task until it is disposed.
 */
import { describe, expect, it } from 'vitest'
import { createEditorTaskScope, throwIfEditorTaskAborted, withEditorTaskAbort } from './task-scope'

/**
 * The third argument of `setTimeout` is handed to `resolve`, so the promise yields the value after
 * about a millisecond.
 */
const later = <T>(value: T) => new Promise<T>((resolve) => setTimeout(resolve, 1, value))

describe('waiting under a signal', () => {
  it('ends with the abort, whatever the work does', async () => {
    const reason = new Error('enough')
    // Work that succeeds, work that fails and work that never settles: the abort has to win over
    // each.
    for (const work of [later(1), later(1).then(() => Promise.reject(new Error('own'))), new Promise(() => {})]) {
      const controller = new AbortController()
      const wait = withEditorTaskAbort(work, controller.signal)
      controller.abort(reason)
      await expect(wait).rejects.toBe(reason)
      // Here the signal has aborted before the wait begins, so no abort event will come and the
      // state itself must be checked.
      await expect(withEditorTaskAbort(work, controller.signal)).rejects.toBe(reason)
    }
    expect(() => throwIfEditorTaskAborted(AbortSignal.abort(reason))).toThrow(reason)
  })

  it('otherwise settles like the work', async () => {
    const { signal } = new AbortController()
    expect(await withEditorTaskAbort(later(7), signal)).toBe(7)
    await expect(withEditorTaskAbort(Promise.reject(new Error('own')), signal)).rejects.toThrow('own')
  })
})

describe('a task scope', () => {
  it('aborts the older task, which already sees the newer one', () => {
    const scope = createEditorTaskScope()
    expect(scope.signal).toBeUndefined()
    const first = scope.begin()
    let seen: AbortSignal | undefined
    // Abort listeners run synchronously inside the second `begin`, so `seen` shows which signal
    // the scope exposes at that moment.
    first.addEventListener('abort', () => (seen = scope.signal))
    const second = scope.begin()
    expect([first.aborted, second.aborted, seen === second]).toEqual([true, false, true])
    expect(first.reason).toMatchObject({ name: 'AbortError', message: 'The editor task was aborted.' })
  })

  it('refuses tasks once disposed', () => {
    const scope = createEditorTaskScope()
    const signal = scope.begin()
    scope.dispose()
    // Disposing again must do nothing, not throw.
    scope.dispose()
    expect([signal.aborted, scope.signal]).toEqual([true, undefined])
    expect(() => scope.begin()).toThrow(expect.objectContaining({ name: 'AbortError' }))
  })
})
