/**
 * Brings whatever storage, editors and cancelled work throw into one error type, whose `code`
 * callers can branch on. `normalizeRecoveryError` looks only at the name and code of what it gets,
 * keeps the original as `cause` and falls back to 'store-failed'. The fixed messages leave out
 * 'migration-failed', whose text depends on whether another tab blocks the upgrade, so the store
 * builds that one.
 */
export type RecoveryErrorCode =
  | 'indexeddb-unavailable'
  | 'migration-failed'
  | 'corrupt-record'
  | 'aborted'
  | 'quota-exceeded'
  | 'store-failed'

const MESSAGES: Readonly<Record<Exclude<RecoveryErrorCode, 'migration-failed'>, string>> = {
  'indexeddb-unavailable': 'IndexedDB is unavailable in this environment.',
  'corrupt-record': 'The local recovery record is invalid and was removed.',
  aborted: 'Recovery operation was cancelled.',
  'quota-exceeded': 'Local recovery storage is full.',
  'store-failed': 'Local recovery storage failed.',
}

export class RecoveryError extends Error {
  override readonly name = 'RecoveryError'

  constructor(
    readonly code: RecoveryErrorCode,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}

export const recoveryError = (code: keyof typeof MESSAGES, cause?: unknown): RecoveryError =>
  new RecoveryError(code, MESSAGES[code], { cause })

/** What errors of databases, fetches and hosts tell about themselves. */
export function errorFacts(cause: unknown): {
  readonly name?: unknown
  readonly code?: unknown
  readonly status?: unknown
} {
  return typeof cause === 'object' && cause !== null ? cause : {}
}

export const isAbort = (cause: unknown): boolean => {
  const { name, code } = errorFacts(cause)
  return name === 'AbortError' || code === 'ABORT_ERR'
}

const QUOTA_CODES: readonly unknown[] = ['QuotaExceededError', 22, 1014]

export function normalizeRecoveryError(cause: unknown): RecoveryError {
  // The store normalizes its errors, and the controller does so again. Passing them through keeps
  // a code such as 'corrupt-record', which would otherwise become 'store-failed' here.
  if (cause instanceof RecoveryError) return cause
  if (isAbort(cause)) return recoveryError('aborted', cause)
  const { name, code } = errorFacts(cause)
  const isFull = name === 'QuotaExceededError' || QUOTA_CODES.includes(code)
  return recoveryError(isFull ? 'quota-exceeded' : 'store-failed', cause)
}
