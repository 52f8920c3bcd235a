/*
 * Brings an answer to an AI caller within a byte budget. `deliverAiResponse` settles on a short
 * form first, then serializes the answer: it goes back untouched if it fits, else the JSON is
 * stored and the short form returned with the store's descriptor. The short form comes first
 * because every failure receipt needs it too. `summarizeAiResponse` steps in when the caller's own
 * summary can't be used or is too long.
 */
import { aiError, type AiErrorFactory } from './error'
import { aiResponseByteLength } from './json-size'
import type { AiResourceDescriptor } from '../resources/resource-host'

export const AI_DEFAULT_MAX_RESPONSE_BYTES = 131_072
/**
 * With 1024 bytes set aside for the record, the smallest budget leaves 1024 for the summary, and
 * one made here takes at most 768.
 */
const minResponseBytes = 2048
/** What a delivery record needs beside the summary. */
const recordBytes = 1024
const maxSummaryBytes = 768
const maxSummaryText = 128

const defaultReadHint =
  'Read the complete current response via resource.materialize with fullContent.handle, or the Host resource-save facility.'

type Summary = Readonly<Record<string, unknown>>

/** Refuses a budget that couldn't hold the receipt of a write. To be called before anything runs. */
export function assertAiDeliveryBudget(maxResponseBytes: unknown, error: AiErrorFactory = aiError): void {
  // `isSafeInteger` is false for strings too, so `'4096'` is refused before the comparison could
  // convert it.
  if (Number.isSafeInteger(maxResponseBytes) && (maxResponseBytes as number) >= minResponseBytes) return
  throw error(
    'InvalidArgument',
    `maxResponseBytes must be an integer of at least ${minResponseBytes} bytes to hold a delivery receipt. Validate this before executing writes.`,
  )
}

export interface DeliverAiResponseOptions {
  readonly maxBytes: number
  /** The family's short form of the answer. */
  readonly summary: Summary
  /** The call changed the document. Then it never fails for its answer, so that nobody repeats the write. */
  readonly committed?: boolean
  /** Stores the whole answer; absent when resources can't be delivered. */
  readonly store?: (blob: Blob) => Promise<AiResourceDescriptor>
  readonly readHint?: string
  readonly error?: AiErrorFactory
}

/** The answer itself when it fits, else its summary with the place where the whole answer is kept. */
export async function deliverAiResponse<Response>(
  response: Response,
  { maxBytes, summary, committed, store, readHint, error = aiError }: DeliverAiResponseOptions,
): Promise<Response | Summary> {
  assertAiDeliveryBudget(maxBytes, error)
  const summaryBytes = aiResponseByteLength(summary)
  let inline = summary
  // Infinity marks a summary that can't be used at all, so the fields are picked from the answer
  // instead. A summary that is merely too long is shortened itself: at a budget of 2048, that
  // begins with 1025 bytes.
  if (summaryBytes === Infinity) inline = summarizeAiResponse(response)
  else if (summaryBytes > maxBytes - recordBytes) inline = summarizeAiResponse(summary)

  // Throws for a read, but returns a receipt for a committed write. Callers therefore have to
  // return its result.
  const fail = (code: string, lead = 'The complete response could not be stored', cause?: unknown) => {
    if (!committed) {
      const advice = 'Configure Host resource delivery or repair its storage, then retry the read.'
      throw error(code, `${lead}. ${advice}`, cause === undefined ? undefined : { cause })
    }
    const message =
      'The operation completed, but response delivery failed. Do not repeat the write; query its operation receipt or reread the affected state.'
    return { ...inline, delivery: 'failed', complete: false, deliveryError: { code, retryWrite: false, message } }
  }

  let blob: Blob
  try {
    const text = JSON.stringify(response) as string | undefined
    // `JSON.stringify` gives undefined for undefined or a function: there is no text to measure or
    // store.
    if (text === undefined) return response
    blob = new Blob([text], { type: 'application/json' })
  } catch (cause) {
    const lead = 'The response is not JSON-serializable; the Host must repair its response projection'
    return fail('ResourceDeliveryFailed', lead, cause)
  }
  // The blob's size is the length in UTF-8 bytes of the very text that would be stored; an answer
  // of exactly `maxBytes` still fits.
  if (blob.size <= maxBytes) return response
  if (!store) return fail('ResourceDeliveryUnavailable')
  let fullContent: AiResourceDescriptor
  try {
    fullContent = await store(blob)
  } catch (cause) {
    return fail('ResourceDeliveryFailed', undefined, cause)
  }
  const notice = `Inline fields are a summary. ${readHint ?? defaultReadHint} Query pagination inside the snapshot is unchanged.`
  const record = { ...inline, delivery: 'resource', complete: true, fullContent, notice }
  // The descriptor's length is known only after storing, so the finished record is measured as
  // well: a handle of 3000 characters can't fit into 2048 bytes.
  return aiResponseByteLength(record) <= maxBytes ? record : fail('ResourceDescriptorTooLarge')
}

/**
 * The order is a ranking: when room runs short, earlier names have already taken theirs.
 */
const scalarFields = [
  'success',
  'ok',
  'revision',
  'wrote',
  'noop',
  'replayed',
  'artifactId',
  'format',
  'operationId',
  'status',
  'beforeRevision',
  'afterRevision',
]
const idFields = ['createdIds', 'affectedIds', 'deletedIds']

/** What matters most of any answer, in at most 768 bytes. */
export function summarizeAiResponse(value: unknown, depth = 0): Summary {
  const summary: Record<string, unknown> = {}
  if (typeof value !== 'object' || value === null || Array.isArray(value) || depth > 2) return summary
  const record = value as Summary
  const add = (name: string, entry: unknown) => {
    // Measures the whole summary with the new entry, names and punctuation included. An entry that
    // doesn't fit is skipped, and a smaller one after it may still get in.
    if (aiResponseByteLength({ ...summary, [name]: entry }) <= maxSummaryBytes) summary[name] = entry
  }
  for (const name of scalarFields) {
    const entry = record[name]
    const isShort = typeof entry === 'string' && entry.length <= maxSummaryText
    if (isShort || typeof entry === 'number' || typeof entry === 'boolean') add(name, entry)
  }
  const { persistence } = record
  if (typeof persistence === 'object' && persistence !== null) {
    const { persisted, reason } = persistence as { persisted?: unknown; reason?: unknown }
    const shortReason = typeof reason === 'string' && { reason: reason.slice(0, maxSummaryText) }
    // Anything but `true` counts as not persisted, so `{}` becomes `{ persisted: false }`. A long
    // reason is cut, unlike the scalar fields, which are dropped.
    add('persistence', { persisted: persisted === true, ...shortReason })
  }
  for (const name of [...idFields, 'effects', 'values']) {
    const list = record[name]
    if (!Array.isArray(list)) continue
    // The count goes in before the list, so that it can remain when the list is too long. For
    // `effects` and `values` it is all that is told.
    add(`${name}Count`, list.length)
    if (idFields.includes(name) && aiResponseByteLength(list) <= maxSummaryText) add(name, list)
  }
  for (const name of ['result', 'operation']) {
    // Nesting ends after two steps, such as `result.operation`. A nested summary has to fit into
    // what is left of the outer 768 bytes, or it is left out whole.
    if (record[name] !== undefined && depth < 2) add(name, summarizeAiResponse(record[name], depth + 1))
  }
  return summary
}
