/*
 * Hands a comment that the workbook has taken to the host, and offers the host's mentions; host
 * and document id are asked for at each call, so later changes count.
 */
import { buildCommentSubmission, type CommentHost, type MentionProvider, type MentionRange } from '@/ui/canvas'
import type { ThreadedComment, TransactionResult } from '../../session'

export interface CommentReports {
  readonly mentions: () => MentionProvider | undefined
  /** Tells the host of a comment that the workbook has taken. */
  report(comment: ThreadedComment, mentions: readonly MentionRange[], result: TransactionResult): Promise<void>
}

export function createCommentReports(
  host: () => CommentHost<'xlsx'> | undefined,
  documentId: () => string | undefined,
  onError: (error: Error) => void,
): CommentReports {
  return {
    mentions: () => host()?.mentions,
    async report(comment, mentions, { revision, transactionId }) {
      const facts = { documentId: documentId()?.trim() ?? '', mentions, actor: comment.author, revision, transactionId }
      try {
        // Awaiting inside the try also brings a rejected promise of the host to `onError`. Without
        // a host or its callback, the submission isn't even built.
        await host()?.commentSubmitted?.(buildCommentSubmission('xlsx', comment, facts))
      } catch (error) {
        onError(error instanceof Error ? error : new Error(String(error)))
      }
    },
  }
}
