/*
 * Opens a Visio package within fixed size limits, finds its main part and tells drawings,
 * templates and stencils apart by that part's content type. Errors thrown while reading pass
 * through one mapping to KernelFailure, which the plain and the stepwise wrapper share, so callers
 * handle a single kind of error.
 */
import { OpenXmlPackage, ZipError } from '@/ooxml'
import { KernelFailure, type Steps } from '@/kernels/frame'

const MAIN_TYPE = /^application\/vnd\.ms-visio\.(drawing|template|stencil)(?:\.macroEnabled)?\.main\+xml$/i

export type DrawingKind = 'drawing' | 'template' | 'stencil'

const LIMITS = { entries: 20_000, entryBytes: 256 * 2 ** 20, totalBytes: 2 ** 30 }
const MOST_BYTES = 256 * 2 ** 20

/** Opens the file, or says in the kernel's own words why it can't. */
export function openDrawingPackage(bytes: Uint8Array, kinds: readonly DrawingKind[]) {
  if (bytes.length > MOST_BYTES) {
    throw new KernelFailure('LimitExceeded', `The file has ${bytes.length} bytes; at most ${MOST_BYTES} can be opened.`)
  }
  const file = inOwnWords(() => new OpenXmlPackage(bytes, { limits: LIMITS }))
  const mainPart = inOwnWords(() => file.relatedPart(null, 'document'))
  const kind = mainPart === undefined ? undefined : MAIN_TYPE.exec(file.contentType(mainPart))?.[1]?.toLowerCase()
  // A missing main part and a content type that doesn't match both leave `kind` undefined, which
  // no list of kinds contains, so both end as UnsupportedFormat.
  if (!mainPart || !kinds.includes(kind as DrawingKind)) {
    const wanted = kinds.includes('drawing') ? 'drawing' : 'stencil'
    throw new KernelFailure('UnsupportedFormat', `The file is no Visio ${wanted}.`)
  }
  return { file, mainPart, kind: kind as DrawingKind }
}

/** Whether the file is a drawing. Never fails. */
export function isDrawing(bytes: Uint8Array): boolean {
  try {
    openDrawingPackage(bytes, ['drawing', 'template'])
    return true
  } catch {
    return false
  }
}

/** Errors of archives and of XML as this kernel reports them. */
export function inOwnWords<T>(read: () => T): T {
  try {
    return read()
  } catch (cause) {
    throw ownFailure(cause)
  }
}

/**
 * A generator's body runs only while somebody iterates it, so `inOwnWords` around the call would
 * catch nothing. The `yield*` has to stand inside the `try`.
 */
export function* inOwnWordsInSteps<T>(steps: Steps<T>): Steps<T> {
  try {
    return yield* steps
  } catch (cause) {
    throw ownFailure(cause)
  }
}

function ownFailure(cause: unknown): KernelFailure {
  // Wrappers may be nested: a failure that is already in the kernel's words keeps its code.
  if (cause instanceof KernelFailure) return cause
  const message = cause instanceof Error ? cause.message : String(cause)
  if (!(cause instanceof ZipError)) return new KernelFailure('MalformedDocument', message, undefined, { cause })
  const codes = { encrypted: 'EncryptedDocument', limit: 'LimitExceeded', foreign: 'UnsupportedFormat' }
  // Archive errors with any other code count as a malformed document.
  const code = codes[cause.code as keyof typeof codes] ?? 'MalformedDocument'
  return new KernelFailure(code, message, undefined, { cause })
}
