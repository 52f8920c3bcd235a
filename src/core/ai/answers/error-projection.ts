import { aiResponseByteLength } from './json-size'
import { containsSecret, redactAiDiagnostics } from './redaction'
import type { AiResourceDescriptor } from '../resources/resource-host'

/** A failure as an AI caller gets it: small, plain and free of secrets. */
export interface AiErrorPayload {
  readonly code: string
  readonly message: string
  /** Diagnostics, and what is known of where the failure happened and whether anything was committed. */
  readonly details: Readonly<Record<string, unknown>>
}

const contextFields = ['commandIndex', 'path', 'commandType', 'commitState', 'operationId', 'hint'] as const
const defaultMaxBytes = 32_768
const maxBoundedText = 128

type Fields = Readonly<Record<string, unknown>>

function fieldsOf(value: unknown): Fields {
  return typeof value === 'object' && value !== null ? (value as Fields) : {}
}

export function aiErrorPayload(thrown: unknown): AiErrorPayload {
  const error = fieldsOf(thrown)
  const details: Record<string, unknown> = { ...fieldsOf(redactAiDiagnostics(error.details)) }
  for (const field of contextFields) {
    if (error[field] !== undefined && details[field] === undefined) details[field] = redactAiDiagnostics(error[field])
  }
  details.commitState ??= 'unknown'
  return {
    code: typeof error.code === 'string' ? error.code : 'ActionFailed',
    message: thrown instanceof Error ? thrown.message : String(thrown),
    details,
  }
}

/** The projected record, or only its short fields when it is larger than `maxBytes`. */
export function boundAiErrorPayload(thrown: unknown, maxBytes = defaultMaxBytes): AiErrorPayload {
  const payload = aiErrorPayload(thrown)
  if (aiResponseByteLength(payload) <= maxBytes) return payload
  const details: Record<string, unknown> = { diagnosticsTruncated: true }
  for (const field of contextFields) {
    const value = payload.details[field]
    const isShort = typeof value === 'string' && value.length <= maxBoundedText
    if (isShort || typeof value === 'number' || typeof value === 'boolean') details[field] = value
  }
  return {
    code: payload.code.slice(0, maxBoundedText),
    message: firstCharacters(payload.message, maxBoundedText),
    details,
  }
}

/** Never splits a surrogate pair. */
function firstCharacters(text: string, count: number): string {
  return Array.from(text.slice(0, 2 * count))
    .slice(0, count)
    .join('')
}

/** Keeps what is too large to send, and tells callers how to read it. */
export interface AiJsonStore {
  store(blob: Blob): Promise<AiResourceDescriptor>
  readonly readHint: string
}

export interface ProjectAiErrorOptions {
  /** The session's largest answer. */
  readonly maxBytes: number
  readonly delivery?: AiJsonStore
}

/** Notes that the document is as it was before the call that failed. */
export function markUnchanged(failure: unknown): void {
  if (failure instanceof Error && !('commitState' in failure)) Object.assign(failure, { commitState: 'unchanged' })
}

/**
 * The error to throw in place of a failure that leaves an editor. A failure within the budget stays as it is, apart
 * from its secrets; a larger one is cut down and its full diagnostics stored.
 */
export async function projectAiError(thrown: unknown, { maxBytes, delivery }: ProjectAiErrorOptions): Promise<unknown> {
  const payload = aiErrorPayload(thrown)
  if (aiResponseByteLength(payload) <= maxBytes) return withoutSecrets(thrown)
  const bounded = boundAiErrorPayload(thrown, maxBytes - 512)
  const withDetails = (details: Fields): AiErrorPayload => ({ ...bounded, details: { ...bounded.details, ...details } })
  if (!delivery) return errorLike(thrown, withDetails({ diagnosticsDelivery: 'unavailable' }))
  try {
    const fullContent = await delivery.store(new Blob([JSON.stringify(payload)], { type: 'application/json' }))
    const complete = withDetails({ fullContent, hint: delivery.readHint })
    const fits = aiResponseByteLength(complete) <= maxBytes
    return errorLike(thrown, fits ? complete : withDetails({ diagnosticsDelivery: 'descriptorTooLarge' }))
  } catch {
    // The failure being reported matters more than the one of the store.
    return errorLike(thrown, withDetails({ diagnosticsDelivery: 'failed' }))
  }
}

function withoutSecrets(thrown: unknown): unknown {
  if (!holdsSecret(thrown)) return thrown
  const { code, details, commandIndex, path } = fieldsOf(thrown)
  return errorLike(thrown, {
    ...(typeof code === 'string' && { code }),
    message: thrown instanceof Error ? thrown.message : String(thrown),
    ...(details !== undefined && { details: redactAiDiagnostics(details) as Fields }),
    ...(commandIndex !== undefined && { commandIndex }),
    ...(path !== undefined && { path }),
  })
}

/** Looks along the causes too, since consoles print them. */
function holdsSecret(thrown: unknown): boolean {
  const seen = new Set<unknown>()
  for (let error = thrown; typeof error === 'object' && error !== null && !seen.has(error);) {
    seen.add(error)
    if (containsSecret({ ...error, cause: undefined })) return true
    error = (error as { cause?: unknown }).cause
  }
  return false
}

/** A new error of the same class and name, without the old one's cause and stack. */
function errorLike(
  original: unknown,
  { message, ...fields }: Partial<AiErrorPayload> & { readonly message: string },
): Error {
  const error = new Error(message)
  const isError = original instanceof Error
  if (isError) Object.setPrototypeOf(error, Object.getPrototypeOf(original))
  const define = (name: string, value: unknown, enumerable: boolean) =>
    Object.defineProperty(error, name, { value, enumerable, configurable: true, writable: true })
  define('name', isError ? original.name : 'Error', false)
  // Defined rather than assigned: some classes have getters of these names.
  for (const [name, value] of Object.entries(fields)) define(name, value, true)
  return error
}
