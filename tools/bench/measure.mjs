// Runs in Node and in Chromium alike.

/** Texts, sorting, maps and number arrays in fixed amounts: what one millisecond is worth on this machine right now. */
export function referenceWork() {
  const numbers = new Float64Array(60_000)
  let seed = 1
  for (let index = 0; index < numbers.length; index++) {
    seed = (seed * 48_271) % 2_147_483_647
    numbers[index] = seed
  }
  numbers.sort()
  const counts = new Map()
  for (let index = 0; index < numbers.length; index += 3) {
    const key = `k${numbers[index] % 1000}`
    counts.set(key, (counts.get(key) ?? 0) + 1)
  }
  return counts.size
}

const SECONDS = 1.5
const FEWEST = 5
const MOST = 60

/**
 * Times each run, with the reference work in between, so that both feel the same disturbances.
 *
 * @returns {Promise<Record<string, { milliseconds: number, reference: number }>>} medians
 */
export async function measure(work) {
  const runs = typeof work === 'function' ? { '': work } : work
  const results = {}
  for (const [name, run] of Object.entries(runs)) {
    await run()
    referenceWork()
    const times = []
    const references = []
    const end = performance.now() + SECONDS * 1000
    while (times.length < FEWEST || (times.length < MOST && performance.now() < end)) {
      times.push(await time(run))
      references.push(await time(referenceWork))
    }
    results[name] = { milliseconds: median(times), reference: median(references) }
  }
  return results
}

async function time(run) {
  const start = performance.now()
  const answer = run()
  if (answer instanceof Promise) await answer
  return performance.now() - start
}

export function median(values) {
  const sorted = [...values].sort((a, b) => a - b)
  const middle = sorted.length >> 1
  return sorted.length % 2 ? sorted[middle] : (sorted[middle - 1] + sorted[middle]) / 2
}
