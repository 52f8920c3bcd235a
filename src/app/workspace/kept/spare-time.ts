/** Somebody who hasn't touched anything for this long, in milliseconds, reads or thinks. */
const REST_TIME = 1500

/** Unknown until the first work waits for a rest. */
let lastUse: number | undefined
let undisturbed = new AbortController()

function used(event: Event) {
  // A mouse that only moves over the page is no work.
  if (event.type === 'pointermove' && !(event as PointerEvent).buttons) return
  lastUse = performance.now()
  undisturbed.abort()
  undisturbed = new AbortController()
}
const USES = [
  'keydown',
  'beforeinput',
  'pointerdown',
  'pointermove',
  'pointerup',
  'touchmove',
  'wheel',
  'change',
  'drop',
]

function lastUsed(): number {
  if (lastUse === undefined) {
    for (const name of USES) addEventListener(name, used, { capture: true, passive: true })
    lastUse = performance.now()
  }
  return lastUse
}

/**
 * Does work that may make the page stand still when nobody uses it. Its signal ends as soon as somebody does; what
 * failed for that is begun again at the next rest.
 */
export async function inSpareTime<T>(work: (signal: AbortSignal) => Promise<T>): Promise<T> {
  for (;;) {
    const rest = lastUsed() + REST_TIME - performance.now()
    if (rest > 0) {
      await new Promise((resolve) => setTimeout(resolve, rest))
      continue
    }
    const { signal } = undisturbed
    try {
      return await work(signal)
    } catch (error) {
      if (!signal.aborted) throw error
    }
  }
}
