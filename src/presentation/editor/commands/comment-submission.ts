import type { MentionProvider, MentionRange } from '@/ui/canvas'
import type { PptxComment } from '../../model'

/** A comment that somebody has just written here, for a host that tells others of it. */
export interface SlideCommentSubmission {
  /** Empty for a presentation that the host hasn't named. */
  readonly documentId: string
  readonly format: 'pptx'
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
export interface SlideCommentHost {
  /** Whom comments can mention. */
  readonly mentions?: MentionProvider
  readonly commentSubmitted?: (submission: SlideCommentSubmission) => unknown
}

export function slideCommentSubmission(
  { id, parentId, text }: PptxComment,
  from: Pick<SlideCommentSubmission, 'documentId' | 'mentions' | 'actor' | 'transactionId' | 'revision'>,
): SlideCommentSubmission {
  return Object.freeze({
    ...from,
    format: 'pptx',
    kind: parentId === undefined ? 'thread' : 'reply',
    threadId: parentId ?? id,
    messageId: id,
    text,
    source: 'composer',
  })
}
