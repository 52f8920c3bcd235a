import { findBlock, selectionSnapshot, type WordDocument, type WordSelection } from '@/word/model'
import { readComments } from './comments/comment-threads'
import { DetachedReplay } from './kernel/detached-replay'
import { type EditingState, requireKernel } from './state'

/** How a session knew its document: ids are no part of a file. Plain JSON data. */
export interface SessionIdentity {
  /** An outline of the document with all ids. */
  readonly identity?: unknown
  /** In place of the outline: the document itself. */
  readonly document?: WordDocument
  /** The number last used for a new id. */
  readonly idSequence?: number
  readonly selection?: WordSelection
}

export function serializeIdentity(state: EditingState): SessionIdentity {
  const { session } = requireKernel(state, 'storing a session')
  const { document, selection, sequence } = state
  return {
    identity: new DetachedReplay(session).captureIdentity(document),
    idSequence: sequence,
    ...(selection && {
      selection: {
        anchor: selection.anchor,
        focus: selection.focus,
        ...(selection.kind && { kind: selection.kind }),
        ...(selection.objectIds && { objectIds: selection.objectIds }),
      },
    }),
  }
}

export function restoreSessionIdentity(
  state: EditingState,
  { identity, document, idSequence, selection }: SessionIdentity,
): void {
  const kernel = requireKernel(state, 'restoring a session')
  const from = identity === undefined ? document && { previous: document } : { identity }
  if (from) {
    const model = new DetachedReplay(kernel.session).restoreIdentity(kernel.document, from)
    kernel.session.request<'rekey'>({ op: 'rekey', model })
    state.document = kernel.document
    state.savedComments = readComments(state.document)
  }
  if (Number.isSafeInteger(idSequence)) state.sequence = Math.max(state.sequence, idSequence!)
  const isThere = (blockId: string) => findBlock(state.document, blockId) !== undefined
  const isSound = selection && isThere(selection.anchor.blockId) && isThere(selection.focus.blockId)
  state.selection = isSound ? selectionSnapshot(state.document, selection) : null
}
