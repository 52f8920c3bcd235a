/*
 * Guards that refuse bad arguments and oversized work by throwing, before memory is taken.
 * Estimates are plain arithmetic on lengths and counts; they end in one budget check, whose error
 * carries the numbers and says that a retry won't help. Nothing here allocates in proportion to
 * the input except the exact JSON size, which really serialises its value.
 */
import { WordEditorError } from './error'

/** Checks that run before the work that needs the memory. Estimates and limits are bytes. */

const ELEMENT_BYTES = 8
const NODE_BYTES = 256
/**
 * Compared with a string's length, so it counts UTF-16 units, not bytes.
 */
const STRING_LIMIT = 100_000

export function throwIfAborted(signal: AbortSignal | undefined, operation: string): void {
  if (signal?.aborted) throw new WordEditorError('Aborted', `${operation} was aborted.`)
}

export function assertString(value: unknown, name: string, mayBeAbsent = false): void {
  if (value === undefined && mayBeAbsent) return
  if (typeof value !== 'string') throw new WordEditorError('InvalidArgument', `${name} must be a string.`)
  if (value.length > STRING_LIMIT) throw new WordEditorError('LimitExceeded', `${name} is too long.`)
}

export function assertKnownProperties(record: object, allowed: readonly string[], label: string): void {
  const unknown = Object.keys(record).find((key) => !allowed.includes(key))
  if (unknown === undefined) return
  throw new WordEditorError('InvalidArgument', `${label} contains an unsupported property: ${unknown}.`)
}

export function assertMemoryBudget(estimate: number, limit: number, operation: string): void {
  // An estimate that equals the limit still passes.
  if (estimate <= limit) return
  throw new WordEditorError(
    'LimitExceeded',
    `${operation} requires an estimated ${estimate} bytes of working memory, over the ${limit}-byte DOCX resource memory budget.`,
    { budget: 'docxResourceMemory', actualBytes: estimate, limitBytes: limit, retryable: false },
  )
}

export function assertElementBudget(elements: number, limit: number, operation: string): void {
  assertMemoryBudget(elements * ELEMENT_BYTES, limit, operation)
}

/**
 * Rounds down to whole elements: a limit of 1000 with 100 reserved gives 112. The result is
 * negative if more is reserved than the limit allows.
 */
export function memoryBudgetElements(limit: number, reserved = 0): number {
  return Math.floor((limit - reserved) / ELEMENT_BYTES)
}

const [QUOTE, BACKSLASH] = [0x22, 0x5c]
const STRUCTURAL: ReadonlySet<number> = new Set([...'{[,:'].map((character) => character.charCodeAt(0)))

/** What parsing a JSON payload and replaying it takes, beside what is taken already. */
export function estimateJsonReplayMemory(json: Uint8Array, committed: number, limit: number): number {
  const operation = 'Document insertion replay'
  let estimate = committed + ELEMENT_BYTES * json.length
  // Refuses by length alone, before the bytes are scanned.
  assertMemoryBudget(estimate, limit, operation)
  let inString = false
  // Each brace, bracket, comma or colon outside strings counts as a node: {"a":[1,2]} has 11 bytes
  // and 4 such signs, so it adds 88 + 1024 = 1112. A backslash skips the byte after it, or an
  // escaped quotation mark would end the string too early.
  for (let i = 0; i < json.length; i++) {
    const byte = json[i]!
    if (byte === QUOTE) inString = !inString
    else if (inString && byte === BACKSLASH) i++
    else if (!inString && STRUCTURAL.has(byte)) estimate += NODE_BYTES
  }
  assertMemoryBudget(estimate, limit, operation)
  return estimate
}

/** The bytes of a text as a JSON string, quotation marks included. */
export function jsonStringByteEstimate(text: string): number {
  let bytes = 2
  for (let i = 0; i < text.length; i++) {
    const unit = text.charCodeAt(i)
    // Takes the longest escape for control characters and surrogates, so the sum may exceed the
    // real size: an emoji counts 12.
    if (unit < 0x20 || (unit >= 0xd800 && unit <= 0xdfff)) bytes += 6
    else if (unit === QUOTE || unit === BACKSLASH) bytes += 2
    else bytes += unit < 0x80 ? 1 : unit < 0x800 ? 2 : 3
  }
  return bytes
}

export function jsonByteSize(value: unknown): number {
  // JSON.stringify gives undefined for a value such as undefined itself, which counts as 0 bytes
  // here.
  return new TextEncoder().encode(JSON.stringify(value) ?? '').length
}

/** A delivery receipt must fit into every answer, so this is checked before anything is written. */
export function assertMaxResponseBytes(bytes: number): void {
  if (Number.isSafeInteger(bytes) && bytes >= 2048) return
  const message =
    'maxResponseBytes must be an integer of at least 2048 bytes to hold a delivery receipt. Validate this before executing writes.'
  throw Object.assign(new Error(message), { code: 'InvalidArgument' })
}
