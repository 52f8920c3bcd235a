import { buildRedlineDocument, type ComparisonOptions, type RedlineDocument } from '@/word/compare'
import { type PictureNode, throwIfAborted, type WordDocument, WordEditorError } from '@/word/model'
import { type AuxiliaryOptions, type AuxiliarySource, withAuxiliarySession } from '../insertion/auxiliary-document'
import { CarriedMedia } from '../insertion/carried-media'
import type { ExecuteCommand } from '../insertion/document-insertion'
import { WordModelSession } from '../kernel/model-session'
import type { WordMediaAsset } from '../media/media-asset'
import { type MediaLibrary, sameBytes } from '../media/media-library'
import type { TransactionOptions, WordTransaction } from '../model'
import { type EditingState, requireKernel } from '../state'
import { bringIn } from './bring-in'

export interface CompareOptions extends AuxiliaryOptions, ComparisonOptions {
  readonly transaction?: TransactionOptions
  /** Marks differences in locked content controls too, as in a copy made to be read. */
  readonly marksLocked?: boolean
}

export interface ComparedDocuments extends Omit<RedlineDocument, 'document'> {
  /** Absent when the documents don't differ. */
  readonly transaction?: WordTransaction
}

const OPERATION = 'DOCX comparison'

/** The document as it would be with all its pending changes accepted. */
export function settledDocument(kernel: WordModelSession): WordDocument {
  const { document } = kernel
  if (document.revisions.length === 0) return document
  try {
    return kernel.execute([{ type: 'revision.accept' }], { intents: [{ tracked: false }], hold: true }).document
  } finally {
    kernel.abortHeld()
  }
}

/** Pictures are the same when their bytes are: their names and places differ from file to file. */
function pictureKeys(
  { session }: WordModelSession,
  library: MediaLibrary,
  carried: readonly WordMediaAsset[],
): ComparisonOptions['pictureKey'] {
  const paths = new Map(
    session.request<'packageRelationships'>({ op: 'packageRelationships' }).map((one) => [one.id, one.resolvedPath]),
  )
  const bytesOf = ({ assetId, relationshipId = '' }: PictureNode) => {
    if (assetId !== undefined) return (carried.find(({ id }) => id === assetId) ?? library.get(assetId))?.data
    const path = paths.get(relationshipId)
    try {
      return path === undefined ? undefined : session.readPackagePart(path)
    } catch {
      // A damaged file names parts that it doesn't have.
      return undefined
    }
  }
  const known: Uint8Array[] = []
  return (picture) => {
    const bytes = bytesOf(picture)
    if (!bytes) return ''
    const index = known.findIndex((one) => sameBytes(one, bytes))
    return String(index < 0 ? known.push(bytes) - 1 : index)
  }
}

let comparisons = 0

/**
 * Marks as tracked changes how the document differs from an older file, as one transaction. Changes that were pending in
 * either count as accepted.
 */
export async function compareDocuments(
  state: EditingState,
  library: MediaLibrary,
  execute: ExecuteCommand,
  original: AuxiliarySource,
  options: CompareOptions = {},
): Promise<ComparedDocuments> {
  const { signal, transaction, date = new Date().toISOString() } = options
  const { document: current } = state
  const assertCurrent = library.guard()
  const old = await withAuxiliarySession(original, options, (session) =>
    new CarriedMedia(session, () => library.newId()).carry(settledDocument(new WordModelSession(session))),
  )
  throwIfAborted(signal, OPERATION)
  assertCurrent()
  if (state.document !== current) {
    throw new WordEditorError('RevisionConflict', 'The document changed while it was being compared.')
  }
  const name = `word-redline-${Date.now().toString(36)}-${++comparisons}`
  let number = 0
  const kernel = requireKernel(state, 'comparing documents')
  const revised = settledDocument(kernel)
  const { document: result, ...counts } = buildRedlineDocument(
    old.document,
    revised,
    { ...options, date, pictureKey: pictureKeys(kernel, library, old.assets) },
    () => `${name}-${++number}`,
  )
  const isSame =
    result.revisions.length === 0 &&
    current.revisions.length === 0 &&
    result.comments.length === current.comments.length
  if (isSame) return counts
  return {
    ...counts,
    transaction: bringIn(result, current, library, old.assets, execute, transaction, options.marksLocked),
  }
}
