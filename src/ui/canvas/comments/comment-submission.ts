import type { MentionProvider } from './mentions'
import type { MentionRange } from './rich-text'

/** A comment that somebody has just written here, for a host that tells others of it. */
export interface SubmittedComment<Format extends string> {
  /** Empty for a document that the host hasn't named. */
  readonly documentId: string
  readonly format: Format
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
export interface CommentHost<Format extends string> {
  /** Whom comments can mention. */
  readonly mentions?: MentionProvider
  readonly commentSubmitted?: (submission: SubmittedComment<Format>) => unknown
}

export function buildCommentSubmission<Format extends string>(
  format: Format,
  { id, parentId, text }: { readonly id: string; readonly parentId?: string; readonly text: string },
  from: Pick<SubmittedComment<Format>, 'documentId' | 'mentions' | 'actor' | 'transactionId' | 'revision'>,
): SubmittedComment<Format> {
  const kind = parentId === undefined ? 'thread' : 'reply'
  return Object.freeze({ ...from, format, kind, threadId: parentId ?? id, messageId: id, text, source: 'composer' })
}
