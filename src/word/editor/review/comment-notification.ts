/*
 * Turns a finished transaction, together with what its writer typed, into a frozen record of one
 * new comment for others to be told of. The transaction supplies the identities and the revision,
 * the details supply text, mentions, fields and actor. Whether there is anything to tell is
 * decided here from the transaction, so a caller may pass one of its transactions without looking
 * into it first and only has to handle undefined.
 */
import { type MentionRange, normalizeMentionRanges } from '@/ui/canvas'
import type { WordTransaction } from '@/word/session'
import type { DocxUser } from '../editor-props'

export interface CommentDetails {
  readonly documentId: string
  readonly text: string
  readonly mentions?: readonly MentionRange[]
  /**
   * Falls back to "composer" when it is left out.
   */
  readonly source?: string
  readonly fields?: Readonly<Record<string, string>>
  readonly actor?: DocxUser
}

/** A comment that somebody has just written here, for whoever tells others of it. */
export interface CommentSubmission {
  readonly documentId: string
  readonly format: 'docx'
  readonly kind: 'thread' | 'reply'
  readonly threadId: string
  readonly messageId: string
  readonly transactionId: string
  readonly externalId?: string
  readonly revision: number
  readonly text: string
  readonly mentions: readonly MentionRange[]
  readonly source: string
  readonly fields?: Readonly<Record<string, string>>
  readonly actor?: DocxUser
  readonly status: 'local'
}

/** Nothing for a transaction that added no comment by the person's own command. */
export function buildCommentNotification(
  transaction: Pick<WordTransaction, 'id' | 'revision' | 'source' | 'dryRun' | 'commentLifecycle'>,
  { documentId, text, mentions = [], source = 'composer', fields, actor }: CommentDetails,
): CommentSubmission | undefined {
  if (transaction.dryRun || transaction.source !== 'user') return undefined
  // The first matching entry decides alone: "added" makes the record a thread, "replied" a reply.
  // Entries that came about for another reason than a command are passed over.
  const entry = transaction.commentLifecycle?.find(
    ({ reason, action }) => reason === 'command' && (action === 'added' || action === 'replied'),
  )
  if (!entry) return undefined
  const isThread = entry.action === 'added'
  // Optional keys are left out instead of being set to undefined. Fields go along for a thread
  // only, so those given with a reply are dropped. Fields and actor are copied before they are
  // frozen, which keeps the caller's own objects changeable.
  return Object.freeze({
    documentId,
    format: 'docx',
    kind: isThread ? 'thread' : 'reply',
    threadId: entry.threadId,
    messageId: entry.commentId,
    transactionId: transaction.id,
    ...(entry.externalId !== undefined && { externalId: entry.externalId }),
    revision: transaction.revision,
    text,
    mentions: Object.freeze(normalizeMentionRanges(text, mentions).map((mention) => Object.freeze(mention))),
    source,
    ...(isThread && fields && { fields: Object.freeze({ ...fields }) }),
    ...(actor && { actor: Object.freeze({ ...actor }) }),
    status: 'local',
  })
}
