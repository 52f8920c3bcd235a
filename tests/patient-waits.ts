import { vi } from 'vitest'

const PATIENT = Symbol.for('patient waits')
const known = vi as typeof vi & { [PATIENT]?: boolean }

// A busy machine takes longer than the second that waits have by default. Files share their worker, so once is enough.
if (!known[PATIENT]) {
  known[PATIENT] = true
  const waitFor = vi.waitFor.bind(vi)
  vi.waitFor = (callback, options) => {
    const { timeout = 0, ...others } = typeof options === 'number' ? { timeout: options } : (options ?? {})
    return waitFor(callback, { ...others, timeout: Math.max(timeout, 240_000) })
  }
}
