import type { MentionRange } from '@/ui/canvas'
import type { VsdxComment, VsdxTransactionResult } from '../../model'

/** A comment that somebody has just written here, for a host that tells others of it. */
export interface DrawingCommentSubmission {
  /** Empty for a drawing that the host hasn't named. */
  readonly documentId: string
  readonly format: 'vsdx'
  readonly kind: 'thread' | 'reply'
  readonly threadId: string
  readonly messageId: string
  readonly transactionId: string
  readonly revision: number
  readonly text: string
  readonly mentions: readonly MentionRange[]
  readonly source: 'composer'
  readonly actor: { readonly id: string; readonly name: string }
}

export function buildCommentSubmission(
  { id, parentId, text }: VsdxComment,
  { transactionId = crypto.randomUUID(), revision }: Pick<VsdxTransactionResult, 'transactionId' | 'revision'>,
  from: Pick<DrawingCommentSubmission, 'documentId' | 'mentions' | 'actor'>,
): DrawingCommentSubmission {
  return Object.freeze({
    ...from,
    format: 'vsdx',
    kind: parentId === undefined ? 'thread' : 'reply',
    threadId: parentId ?? id,
    messageId: id,
    transactionId,
    revision,
    text,
    source: 'composer',
  })
}
