export interface QueuedRender<Result> {
  /** Nothing when it was cancelled before its turn. */
  readonly promise: Promise<Result | undefined>
  cancel(): void
}

/** A task that `yields` begins only while no other kind is running or waiting. */
export type RenderQueue = <Result>(
  task: (signal: AbortSignal) => Promise<Result>,
  options?: { readonly yields?: boolean },
) => QueuedRender<Result>

/** Lets so many tasks run at once; the others wait in the order in which they came. */
export function createPdfRenderQueue(limit = 2): RenderQueue {
  /** What starts each one, and whether it yields. */
  const waiting = new Map<() => void, boolean>()
  let running = 0
  /** Of those running and waiting, the ones that others yield to. */
  let urgent = 0
  const pump = () => {
    for (const [start, yields] of waiting) {
      if (running >= limit) return
      if (yields && urgent > 0) continue
      waiting.delete(start)
      start()
    }
  }
  return <Result>(
    task: (signal: AbortSignal) => Promise<Result>,
    { yields = false }: { readonly yields?: boolean } = {},
  ): QueuedRender<Result> => {
    const controller = new AbortController()
    const { promise, resolve, reject } = withResolvers<Result | undefined>()
    const start = () => {
      running++
      Promise.resolve()
        .then(() => task(controller.signal))
        .then(resolve, reject)
        .finally(() => {
          running--
          if (!yields) urgent--
          pump()
        })
    }
    waiting.set(start, yields)
    if (!yields) urgent++
    queueMicrotask(pump)
    return {
      promise,
      cancel() {
        controller.abort()
        if (!waiting.delete(start)) return
        if (!yields) urgent--
        resolve(undefined)
        // What takes its place may come at once.
        queueMicrotask(pump)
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
