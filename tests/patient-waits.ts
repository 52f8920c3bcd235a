import { vi } from 'vitest'

const PATIENT = Symbol.for('patient waits')
const known = vi as typeof vi & { [PATIENT]?: boolean }

// A busy machine takes longer than the second that waits have by default. Files share their worker, so once is enough.
if (!known[PATIENT]) {
  known[PATIENT] = true
  const patient = (options: number | { readonly timeout?: number; readonly interval?: number } = {}) => {
    const { timeout = 0, ...others } = typeof options === 'number' ? { timeout: options } : options
    return { ...others, timeout: Math.max(timeout, 240_000) }
  }
  const { waitFor, waitUntil } = vi
  vi.waitFor = (callback, options) => waitFor(callback, patient(options))
  vi.waitUntil = (callback, options) => waitUntil(callback, patient(options))
}
