export interface QueuedRender<Result> {
  /** Nothing when it was cancelled before its turn. */
  readonly promise: Promise<Result | undefined>
  cancel(): void
}

export type RenderQueue = <Result>(task: (signal: AbortSignal) => Promise<Result>) => QueuedRender<Result>

/** Lets so many tasks run at once; the others wait in the order in which they came. */
export function createPdfRenderQueue(limit = 2): RenderQueue {
  const waiting = new Set<() => void>()
  let running = 0
  const pump = () => {
    for (const start of waiting) {
      if (running >= limit) return
      waiting.delete(start)
      start()
    }
  }
  return <Result>(task: (signal: AbortSignal) => Promise<Result>): QueuedRender<Result> => {
    const controller = new AbortController()
    const { promise, resolve, reject } = withResolvers<Result | undefined>()
    const start = () => {
      running++
      Promise.resolve()
        .then(() => task(controller.signal))
        .then(resolve, reject)
        .finally(() => {
          running--
          pump()
        })
    }
    waiting.add(start)
    queueMicrotask(pump)
    return {
      promise,
      cancel() {
        controller.abort()
        if (waiting.delete(start)) resolve(undefined)
      },
    }
  }
}

function withResolvers<Value>() {
  let resolve!: (value: Value) => void
  let reject!: (reason: unknown) => void
  const promise = new Promise<Value>((...settle) => ([resolve, reject] = settle))
  return { promise, resolve, reject }
}
