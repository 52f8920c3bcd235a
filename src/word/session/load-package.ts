import type { KernelModule } from '@/core/kernels'
import { openWithMending } from '@/ooxml'
import {
  applyHostAuthorNames,
  type AuthorIdentity,
  authorNameAt,
  createNewDocument,
  isAuthorId,
  throwIfAborted,
  type WordDocument,
  WordEditorError,
  type WordZone,
} from '@/word/model'
import { CompactWordSession, errorOf } from './kernel/compact-session'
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
  /** What the host calls the people who work on its documents. */
  readonly authorNames?: readonly AuthorName[]
  /** Asked for the names of those whom neither document nor host names. Where it fails they stay unnamed. */
  readonly resolveAuthorNames?: (
    actorIds: readonly string[],
    options: { readonly signal?: AbortSignal },
  ) => Promise<readonly AuthorName[] | undefined>
  /** The content was never saved under this name, so it is unsaved from the start. */
  readonly restoreAsDraft?: boolean
}

export interface AuthorName {
  readonly actorId: string
  readonly name: string
}

/** A package that was opened, with the kernel that holds it. */
export interface LoadedPackage {
  /** The bytes as they were read, after repairs; nothing for a new document. */
  readonly bytes: Uint8Array | undefined
  readonly kernel: WordModelSession
  readonly document: WordDocument
  readonly repairs: readonly ImportRepair[]
}

/** A document that was never in a file, as people who read the language begin one. */
export async function newPackage(documentName: string, locale?: string): Promise<LoadedPackage> {
  const region = new Intl.NumberFormat().resolvedOptions().locale
  const kernel = await WordModelSession.create(
    await compileCompactWordKernel(),
    createNewDocument(documentName, locale, region),
  )
  return { bytes: undefined, kernel, document: kernel.document, repairs: [] }
}

const OPERATION = 'DOCX loading'
const DAMAGED = 'The part was damaged. What could be read of it was kept.'

/** Opens a package, and mends it first where that is needed. */
export async function loadPackage(source: Blob | Uint8Array, options: LoadOptions = {}): Promise<LoadedPackage> {
  const { signal } = options
  throwIfAborted(signal, OPERATION)
  const [given, module] = await Promise.all([
    source instanceof Blob ? source.arrayBuffer().then((buffer) => new Uint8Array(buffer)) : source,
    compileCompactWordKernel(),
  ])
  throwIfAborted(signal, OPERATION)
  const { opened, mendedParts } = await openWithMending(given, (bytes) => loadBytes(module, bytes, options))
  const damage = mendedParts.map((partPath): ImportRepair => ({ code: 'damagedPart', partPath, message: DAMAGED }))
  return { ...opened, repairs: [...damage, ...opened.repairs] }
}

async function loadBytes(module: KernelModule, given: Uint8Array, options: LoadOptions): Promise<LoadedPackage> {
  const { signal } = options
  const session = await CompactWordSession.create(module)
  try {
    throwIfAborted(signal, OPERATION)
    const mended = await session.withProcessing('repair', options, () => mendPackage(session, given, signal))
    const identities = await nameAuthors(mended.identities, options)
    throwIfAborted(signal, OPERATION)
    await session.withProcessing('load', options, () => openPackage(session, mended.bytes, identities, options))
    const kernel = new WordModelSession(session)
    return { bytes: mended.bytes, kernel, document: kernel.document, repairs: mended.repairs }
  } catch (error) {
    session.close()
    throwIfAborted(signal, OPERATION)
    throw error
  }
}

async function openPackage(
  session: CompactWordSession,
  bytes: Uint8Array,
  identities: readonly AuthorIdentity[],
  { documentName, autoConvertAltChunks, paragraphAnchorAttributes, zones, signal }: LoadOptions,
): Promise<void> {
  const options = {
    ...(documentName !== undefined && { documentName }),
    ...(autoConvertAltChunks && { autoConvertAltChunks }),
    ...(paragraphAnchorAttributes && { paragraphAnchorAttributes }),
    ...(zones && { zones }),
  }
  await session.openInSteps(bytes, options, signal).catch(refuseDocument)
  if (identities.length === 0) return
  const authorIdentities = { entries: identities, order: identities.map(({ actorId }) => actorId) }
  const plan = { removeBlockIds: [], insert: [], units: {}, clearUnits: [], authorIdentities }
  const { receipt } = session.request<'execute'>({
    op: 'execute',
    commands: [{ type: 'document.restore', plan }],
    loadTime: true,
  })
  if (receipt.error) throw errorOf(receipt.error)
}

async function mendPackage(session: CompactWordSession, given: Uint8Array, signal: AbortSignal | undefined) {
  const repair = await session.binaryInSteps('repairImport', { colors: true }, given, signal).catch(refuseDocument)
  const repairs = repair.header.repairsApplied
  const repaired = repairs.length > 0 ? repair.bytes : given
  const restored = await session.binaryInSteps('restoreAuthorIdentity', {}, repaired, signal).catch(refuseDocument)
  const { changed, identities } = restored.header
  return { bytes: changed ? restored.bytes : repaired, repairs, identities }
}

/** Why a document can't be read tells people more: one behind a password isn't damaged. */
function refuseDocument(error: unknown): never {
  if (!(error instanceof WordEditorError) || error.code === 'InvalidDocument') throw error
  const details = { reason: error.code, ...error.details }
  throw new WordEditorError('InvalidDocument', error.message, details, { cause: error })
}

async function nameAuthors(
  identities: readonly AuthorIdentity[],
  { authorNames = [], resolveAuthorNames, signal }: LoadOptions,
): Promise<readonly AuthorIdentity[]> {
  const known = new Set(identities.map(({ actorId }) => actorId))
  const named = applyHostAuthorNames(identities, authorNames, (id) => known.has(id) || isAuthorId(id))
  const nameless = named.map(({ actorId }) => actorId).filter((id) => authorNameAt(named, id) === undefined)
  if (!resolveAuthorNames || nameless.length === 0) return named
  const answer = await resolveAuthorNames(nameless.toSorted(), signal ? { signal } : {}).catch(() => undefined)
  const asked = new Set(nameless)
  return Array.isArray(answer) ? applyHostAuthorNames(named, answer, (id) => asked.has(id)) : named
}
