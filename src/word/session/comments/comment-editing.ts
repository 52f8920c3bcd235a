/*
 * Applies, rejects, reopens and undoes the suggestions in comments, and replaces the text at which
 * a comment stands. The class keeps no document of its own: it looks up threads through its ports,
 * checks the status and hands commands to transact. An applied suggestion can be neither rejected
 * nor reopened here; it has to be undone, which works only while its transaction is the latest on
 * the undo stack.
 */
import type { DocxCommand, RichTextParagraph, TextRange, WordDocument } from '@/word/model'
import { WordEditorError } from '@/word/model'
import type { HistoryEntry, TransactionOptions, WordTransaction } from '../model'
import { type CommentThreadSnapshot, findThread } from './comment-threads'
import { suggestionCommands, suggestionOf } from './comment-suggestions'

/**
 * document has to give the current state at each call, since replaceAnchoredContent asks for it
 * again after its transaction to describe the result.
 */
export interface CommentEditingPorts {
  document(): WordDocument
  undoStack(): readonly HistoryEntry[]
  transact(commands: readonly DocxCommand[], options?: TransactionOptions): WordTransaction
  undo(): WordTransaction
  snapshot(commentId: string): CommentThreadSnapshot
}

/**
 * expectedText goes into the command unchanged, while expectedRevision becomes the baseRevision of
 * the transaction.
 */
export interface ReplaceAnchoredRequest {
  readonly commentId: string
  readonly expectedText: string
  readonly text: string
  readonly expectedRevision?: number
  readonly reply?: { readonly text: string; readonly body?: readonly RichTextParagraph[] }
}

/**
 * range is left out when neither the snapshot's anchor nor the thread has one, and replyId when
 * the transaction reports no reply.
 */
export interface ReplacedAnchoredContent {
  readonly transaction: WordTransaction
  readonly threadId: string
  readonly externalId?: string
  readonly range?: TextRange
  readonly replyId?: string
  readonly snapshot: CommentThreadSnapshot
}

/** Changes that comments propose, and changes of the text that they stand at. */
export class CommentEditing {
  constructor(private readonly ports: CommentEditingPorts) {}

  applySuggestion(commentId: string, options?: TransactionOptions): WordTransaction {
    // Checks in suggestionCommands throw before transact is called, so a suggestion that can't be
    // applied leaves the document as it is.
    const document = this.ports.document()
    return this.ports.transact(suggestionCommands(document, findThread(document, commentId)), options)
  }

  rejectSuggestion(commentId: string, options?: TransactionOptions): WordTransaction {
    const thread = findThread(this.ports.document(), commentId)
    // Only applied is refused, because marking it rejected would leave its edits in the text.
    if (suggestionOf(thread).status === 'applied') {
      throw new WordEditorError('InvalidArgument', 'An applied suggestion must be undone before it can be rejected.')
    }
    return this.ports.transact([{ type: 'comment.edit', commentId: thread.id, suggestionStatus: 'rejected' }], options)
  }

  reopenSuggestion(commentId: string, options?: TransactionOptions): WordTransaction {
    const thread = findThread(this.ports.document(), commentId)
    if (suggestionOf(thread).status !== 'rejected') {
      throw new WordEditorError('InvalidArgument', 'Only a rejected suggestion can be reopened.')
    }
    return this.ports.transact([{ type: 'comment.edit', commentId: thread.id, suggestionStatus: 'pending' }], options)
  }

  /** Whether applying it was the last thing that happened. */
  canUndoSuggestion(commentId: string): boolean {
    // An empty stack gives no commands and so false. A later entry hides the suggestion's own,
    // even if it concerns other text.
    const commands = this.ports.undoStack().at(-1)?.transaction.commands ?? []
    return commands.some(
      (command) =>
        command.type === 'comment.edit' && command.commentId === commentId && command.suggestionStatus === 'applied',
    )
  }

  undoSuggestion(commentId: string): WordTransaction {
    // One undo takes back text and status together, because suggestionCommands returns both for
    // the same transaction.
    if (this.canUndoSuggestion(commentId)) return this.ports.undo()
    const message = 'Only the most recent document transaction can be undone from a comment suggestion.'
    throw new WordEditorError('RevisionConflict', message)
  }

  /** Puts other text where a comment stands, and answers the comment if asked to, in one transaction. */
  replaceAnchoredContent(request: ReplaceAnchoredRequest, options: TransactionOptions = {}): ReplacedAnchoredContent {
    const { commentId, expectedText, text, expectedRevision, reply } = request
    // With expectedRevision 7 and no baseRevision, 7 is used; with baseRevision 8 beside it, the
    // call throws; baseRevision 8 alone stays 8.
    const { baseRevision = expectedRevision } = options
    if (expectedRevision !== undefined && baseRevision !== expectedRevision) {
      throw new WordEditorError('InvalidArgument', 'expectedRevision and options.baseRevision disagree.')
    }
    const { ports } = this
    const transaction = ports.transact(
      [
        { type: 'comment.replaceAnchoredContent', commentId, expectedText, text },
        ...(reply ? [{ type: 'comment.reply', commentId, ...reply } as const] : []),
      ],
      { ...options, ...(baseRevision !== undefined && { baseRevision }) },
    )
    // Snapshot and thread are read only now, since before the transaction they would describe the
    // replaced text.
    const snapshot = ports.snapshot(commentId)
    const thread = findThread(ports.document(), commentId)
    const range = snapshot.anchor.range ?? thread.range
    // The request can't name the new reply's id, so it is taken from what the transaction reports.
    const replied = transaction.commentLifecycle?.find(
      ({ action, reason }) => action === 'replied' && reason === 'command',
    )
    return {
      transaction,
      threadId: thread.id,
      ...(thread.externalId !== undefined && { externalId: thread.externalId }),
      ...(range && { range }),
      ...(replied && { replyId: replied.commentId }),
      snapshot,
    }
  }
}
