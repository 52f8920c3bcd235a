/**
 * The cancellation rules of every long task: a newer request of the same kind aborts the older one, and a failure
 * named "AbortError" is a silent cancellation.
 */

function abortError(message: string): Error {
  return new DOMException(message, 'AbortError')
}

/** What a task stopped by `signal` fails with: the signal's own reason, or an "AbortError". */
export function editorTaskAbortError(signal: AbortSignal): unknown {
  return signal.reason ?? abortError('The editor task was aborted.')
}

export function throwIfEditorTaskAborted(signal?: AbortSignal): void {
  if (signal?.aborted) throw editorTaskAbortError(signal)
}

/**
 * Stops waiting for `promise` as soon as `signal` aborts. The work itself goes on: a caller that may still receive a
 * resource from it has to close that resource.
 */
export function withEditorTaskAbort<T>(promise: Promise<T>, signal?: AbortSignal): Promise<T> {
  if (!signal) return promise
  return new Promise((resolve, reject) => {
    const stop = () => reject(editorTaskAbortError(signal))
    if (signal.aborted) stop()
    else signal.addEventListener('abort', stop, { once: true })
    promise.then(
      (value) => {
        signal.removeEventListener('abort', stop)
        if (signal.aborted) stop()
        else resolve(value)
      },
      (error: unknown) => {
        signal.removeEventListener('abort', stop)
        if (signal.aborted) stop()
        else reject(error)
      },
    )
  })
}

/** Between the parts of long work: the page draws and answers its reader first. Timers would be slow in hidden pages. */
export async function yieldToPage(signal?: AbortSignal): Promise<void> {
  const page = globalThis.document as Document | undefined
  await new Promise<void>((resolve) => {
    const { port1, port2 } = new MessageChannel()
    const goOn = () => {
      port1.close()
      page?.removeEventListener('visibilitychange', goOn)
      resolve()
    }
    port1.onmessage = goOn
    // A page that is being closed runs no further task.
    page?.addEventListener('visibilitychange', goOn)
    port2.postMessage(undefined)
  })
  throwIfEditorTaskAborted(signal)
}

/** Short enough that nobody notices it while typing or scrolling. */
export const SLICE_MS = 12

/** A slice of work that keeps what people have done: a page that nobody sees may end at any time, so there it is all. */
export const keepingSlice = (): number => (globalThis.document?.visibilityState === 'hidden' ? Infinity : SLICE_MS)

/**
 * Does long work piece by piece, as long as `next` says that there is more. The page lives on meanwhile; what takes no
 * longer than a slice is done at once.
 */
export async function workInSlices(next: () => boolean, signal?: AbortSignal): Promise<void> {
  for (;;) {
    const end = performance.now() + SLICE_MS
    do if (!next()) return
    while (performance.now() < end)
    await yieldToPage(signal)
  }
}

/** One running task at a time: beginning the next aborts the one before. */
export interface EditorTaskScope {
  /** The signal of the task now running; nothing before the first task and after disposal. */
  readonly signal: AbortSignal | undefined
  /** Starts a new task and aborts the previous one, whose abort handlers already see the new `signal`. */
  begin(): AbortSignal
  /** Aborts the running task for good; `begin` then throws an "AbortError". */
  dispose(): void
}

export function createEditorTaskScope(): EditorTaskScope {
  let current: AbortController | undefined
  let disposed = false
  const abort = (controller: AbortController | undefined) =>
    controller?.abort(abortError('The editor task was aborted.'))
  return {
    get signal() {
      return current?.signal
    },
    begin() {
      if (disposed) throw abortError('The editor task scope is disposed.')
      const previous = current
      current = new AbortController()
      const { signal } = current
      abort(previous)
      return signal
    },
    dispose() {
      if (disposed) return
      disposed = true
      const last = current
      current = undefined
      abort(last)
    },
  }
}
