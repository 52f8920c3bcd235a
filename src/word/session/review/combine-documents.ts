/*
 * Merges the tracked changes of a copy into the open document. The copy is read in an auxiliary
 * session, which hands over its document and media; the result then goes through bringIn as one
 * transaction.
 */
import { combineDocuments } from '@/word/compare'
import { throwIfAborted, WordEditorError } from '@/word/model'
import { type AuxiliarySource, withAuxiliarySession } from '../insertion/auxiliary-document'
import { CarriedMedia } from '../insertion/carried-media'
import type { ExecuteCommand } from '../insertion/document-insertion'
import type { MediaLibrary } from '../media/media-library'
import type { WordTransaction } from '../model'
import { type EditingState, requireKernel } from '../state'
import { bringIn } from './bring-in'
import type { CompareOptions } from './compare-documents'

const OPERATION = 'DOCX combination'
let combinations = 0

/**
 * Adds the tracked changes of another copy to those of the open document, as one step. Nothing when the copy has none that
 * are missing here.
 */
export async function combineWithCopy(
  state: EditingState,
  library: MediaLibrary,
  execute: ExecuteCommand,
  copy: AuxiliarySource,
  options: CompareOptions = {},
): Promise<WordTransaction | undefined> {
  const { signal, transaction, date = new Date().toISOString() } = options
  const { document: current } = state
  const assertCurrent = library.guard()
  requireKernel(state, 'combining documents')
  const other = await withAuxiliarySession(copy, options, (session) =>
    new CarriedMedia(session, () => library.newId()).carry(session.document),
  )
  throwIfAborted(signal, OPERATION)
  assertCurrent()
  // Loading the copy takes time, and the combination builds on the document captured at the start.
  // Another document object means an edit came in between.
  if (state.document !== current) {
    throw new WordEditorError('RevisionConflict', 'The document changed while it was being combined.')
  }
  // The counter keeps the names of two combinations apart even within one millisecond.
  const name = `word-combine-${Date.now().toString(36)}-${++combinations}`
  let number = 0
  const combined = combineDocuments(other.document, current, { ...options, date }, () => `${name}-${++number}`)
  // Comments count too: a copy may bring a new comment without adding any tracked change.
  const isSame = combined.added === 0 && combined.document.comments === current.comments
  return isSame ? undefined : bringIn(combined.document, current, library, other.assets, execute, transaction)
}
