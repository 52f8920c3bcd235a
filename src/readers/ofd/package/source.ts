/*
 * Turns whatever a caller offers as a document, be it a blob, a buffer or an address, into one
 * byte array and holds it to a size budget. Local input is measured before and after reading; a
 * download is measured by its announced length and then chunk by chunk. Each measurement also
 * looks at the abort signal, so a cancelled load stops there. The names and the validation of the
 * wider set of limits stand here too.
 */
import { throwIfEditorTaskAborted } from '@/core/artifacts'

export type OfdSource = Blob | ArrayBuffer | Uint8Array | string

/** Limits that every way into a document takes. */
export interface OfdLimits {
  readonly maxSourceBytes?: number
  readonly maxExpandedBytes?: number
  readonly maxEntries?: number
  readonly maxPages?: number
  readonly maxObjects?: number
  readonly maxSvgBytes?: number
}

export const limitNames = [
  'maxSourceBytes',
  'maxExpandedBytes',
  'maxEntries',
  'maxPages',
  'maxObjects',
  'maxSvgBytes',
] as const

const usualSourceBytes = 64 * 2 ** 20

/** The limits among the options, which must be whole numbers. */
export function checkedLimits(options: OfdLimits): OfdLimits {
  // Limits left undefined get no key in the result, and other options drop out: { maxPages: 5,
  // signal } gives { maxPages: 5 }.
  const given = limitNames.filter((name) => options[name] !== undefined)
  for (const name of given) {
    const limit = options[name]!
    if (!Number.isSafeInteger(limit) || limit < 1) throw new RangeError(`${name} must be a positive safe integer.`)
  }
  return Object.fromEntries(given.map((name) => [name, options[name]]))
}

/** People read that the document is too large. */
export const beyondBudget = (message: string) => Object.assign(new RangeError(message), { code: 'LimitExceeded' })

export interface OfdSourceOptions {
  readonly maxSourceBytes?: number
  readonly signal?: AbortSignal
}

/** The bytes of a document, from wherever it is. */
export async function loadOfdSource(
  source: OfdSource,
  { maxSourceBytes = usualSourceBytes, signal }: OfdSourceOptions = {},
): Promise<Uint8Array> {
  const check = (size: number) => {
    if (size > maxSourceBytes) throw beyondBudget('Document exceeds the source size budget.')
    throwIfEditorTaskAborted(signal)
  }
  throwIfEditorTaskAborted(signal)
  // NaN has to be refused here, because no size is greater than NaN and the check would let
  // everything pass.
  if (!Number.isSafeInteger(maxSourceBytes) || maxSourceBytes < 1) throw new RangeError('Invalid source size budget.')
  if (typeof source === 'string') return download(source, check, signal)
  check(source instanceof Blob ? source.size : source.byteLength)
  // A Uint8Array goes through as it is and an ArrayBuffer is only wrapped, so the result shares
  // the caller's memory.
  const bytes =
    source instanceof Uint8Array ? source : new Uint8Array(source instanceof Blob ? await source.arrayBuffer() : source)
  check(bytes.length)
  return bytes
}

async function download(url: string, check: (size: number) => void, signal?: AbortSignal): Promise<Uint8Array> {
  const response = await fetch(url, signal && { signal })
  if (!response.ok) throw new Error(`Unable to load OFD: HTTP ${response.status}`)
  // A missing or unreadable length counts as 0 and passes; the loop below counts what really
  // arrives.
  check(Number(response.headers.get('content-length')) || 0)
  if (!response.body) throw new Error('The OFD response has no body.')
  const reader = response.body.getReader()
  const chunks: Uint8Array[] = []
  let length = 0
  try {
    for (let next = await reader.read(); !next.done; next = await reader.read()) {
      chunks.push(next.value)
      length += next.value.length
      check(length)
    }
  } finally {
    // After a failed check this stops the rest of the download. It must come before releaseLock,
    // since a released reader can't cancel.
    reader.cancel().catch(() => {})
    reader.releaseLock()
  }
  const bytes = new Uint8Array(length)
  let offset = 0
  for (const chunk of chunks) {
    bytes.set(chunk, offset)
    offset += chunk.length
  }
  return bytes
}
