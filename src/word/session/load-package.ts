import { type AuthorIdentity, throwIfAborted, type WordDocument, WordEditorError, type WordZone } from '@/word/model'
import { CompactWordSession } from './kernel/compact-session'
import { compileCompactWordKernel } from './kernel/kernel-module'
import { WordModelSession } from './kernel/model-session'
import type { ProcessingOptions } from './kernel/processing-progress'
import type { ImportRepair } from './model'

export interface LoadOptions extends ProcessingOptions {
  readonly documentName?: string
  /** Turns embedded chunks in other formats into blocks. */
  readonly autoConvertAltChunks?: boolean
  readonly paragraphAnchorAttributes?: readonly string[]
  /** The host's zones, which the document takes over. */
  readonly zones?: readonly WordZone[]
  /** The content was never saved under this name, so it is unsaved from the start. */
  readonly restoreAsDraft?: boolean
}

/** A package that was opened, with the kernel that holds it. */
export interface LoadedPackage {
  /** The bytes as they were read, after repairs. */
  readonly bytes: Uint8Array
  readonly kernel: WordModelSession
  readonly document: WordDocument
  readonly repairs: readonly ImportRepair[]
  readonly authorIdentities: readonly AuthorIdentity[]
}

const OPERATION = 'DOCX loading'

/** Opens a package, and mends it first where that is needed. */
export async function loadPackage(source: Blob | Uint8Array, options: LoadOptions = {}): Promise<LoadedPackage> {
  const { signal } = options
  throwIfAborted(signal, OPERATION)
  const [given, module] = await Promise.all([
    source instanceof Blob ? source.arrayBuffer().then((buffer) => new Uint8Array(buffer)) : source,
    compileCompactWordKernel(),
  ])
  throwIfAborted(signal, OPERATION)
  const session = await CompactWordSession.create(module)
  try {
    throwIfAborted(signal, OPERATION)
    return session.withProcessing('load', options, () => openPackage(session, given, options))
  } catch (error) {
    session.close()
    throw error
  }
}

function openPackage(
  session: CompactWordSession,
  given: Uint8Array,
  { documentName, autoConvertAltChunks, paragraphAnchorAttributes, zones }: LoadOptions,
): LoadedPackage {
  const { bytes, repairs, authorIdentities } = mendPackage(session, given)
  session.open(bytes, {
    ...(documentName !== undefined && { documentName }),
    ...(autoConvertAltChunks && { autoConvertAltChunks }),
    ...(paragraphAnchorAttributes && { paragraphAnchorAttributes }),
    ...(zones && { zones }),
  })
  const kernel = new WordModelSession(session)
  return { bytes, kernel, document: kernel.document, repairs, authorIdentities }
}

function mendPackage(session: CompactWordSession, given: Uint8Array) {
  try {
    const repair = session.binary('repairImport', { colors: true }, given)
    const repairs = repair.header.repairsApplied
    const repaired = repairs.length > 0 ? repair.bytes : given
    const restored = session.binary('restoreAuthorIdentity', {}, repaired)
    const { changed, identities } = restored.header
    return { bytes: changed ? restored.bytes : repaired, repairs, authorIdentities: identities }
  } catch (error) {
    if (!(error instanceof WordEditorError)) throw error
    throw new WordEditorError('InvalidDocument', error.message, error.details, { cause: error })
  }
}
