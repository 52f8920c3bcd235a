import type { MentionProvider, MentionRange } from '@/ui/canvas'
import type { ThreadedComment, TransactionResult } from '../../session'

/** A comment that somebody has just written here, for a host that tells others of it. */
export interface WorkbookCommentSubmission {
  /** Empty for a workbook that the host hasn't named. */
  readonly documentId: string
  readonly format: 'xlsx'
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

/** What a host does for comments. Its failures are reported and don't undo the comment. */
export interface WorkbookCommentHost {
  /** Whom comments can mention. */
  readonly mentions?: MentionProvider
  readonly commentSubmitted?: (submission: WorkbookCommentSubmission) => unknown
}

export interface CommentReports {
  readonly mentions: () => MentionProvider | undefined
  /** Tells the host of a comment that the workbook has taken. */
  report(comment: ThreadedComment, mentions: readonly MentionRange[], result: TransactionResult): Promise<void>
}

export function createCommentReports(
  host: () => WorkbookCommentHost | undefined,
  documentId: () => string | undefined,
  onError: (error: Error) => void,
): CommentReports {
  return {
    mentions: () => host()?.mentions,
    async report({ id, parentId, text, author }, mentions, { revision, transactionId }) {
      try {
        await host()?.commentSubmitted?.({
          documentId: documentId()?.trim() ?? '',
          format: 'xlsx',
          kind: parentId === undefined ? 'thread' : 'reply',
          threadId: parentId ?? id,
          messageId: id,
          transactionId,
          revision,
          text,
          mentions,
          source: 'composer',
          actor: author,
        })
      } catch (error) {
        onError(error instanceof Error ? error : new Error(String(error)))
      }
    },
  }
}
