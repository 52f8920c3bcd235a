/*
 * Carries out what people and hosts do with comments. New threads and replies run through `add`
 * and `write`, changes through `update` and `remove`; these check permissions, send a command to
 * the editor and then tell the collaboration and the host of it. The `host` methods wrap the same
 * functions and throw where those only answer false. Threads are read afresh from the snapshot at
 * each lookup, because a write replaces the document and an object found earlier still shows the
 * old state. Assignees and readers go through the collaboration's metadata instead of a document
 * command.
 */
import type { CommentParagraph, MentionRange } from '@/ui/canvas'
import {
  type CommentReply,
  type DocxCommand,
  type RichTextParagraph,
  stableStringify,
  type TextRange,
  type WordComment,
} from '@/word/model'
import type { WordTransaction } from '@/word/session'
import type { DocxEditorController } from '../editor-context'
import type { DocxEditorEmit, DocxUser } from '../editor-props'
import type { CommentAnchorStatus, CommentCollaborationEvent, DocxCommentCollaboration } from './comment-collaboration'
import { buildCommentNotification, type CommentSubmission } from './comment-notification'
import type { CommentPermissions } from './comment-permissions'
import { richTextToCommentBody } from './comment-text'
import { reviewRangeText } from '../review-rounds/report'
import { asError } from '../writing/write-dispatch'

/** Asked before a thread is added; it gives the thread its identity outside of the document. */
export type CommentThreadAdmission = (request: {
  readonly documentId: string
  readonly range: TextRange
  readonly text: string
  readonly fields?: Readonly<Record<string, string>>
}) => Promise<{ readonly externalId: string; readonly range?: TextRange }>

export interface NewComment {
  readonly text: string
  /** A thread, or an answer in it. */
  readonly parentId?: string
  readonly richText?: readonly CommentParagraph[]
  /**
   * Paragraphs that are already in the form of the model; they win over `richText` when both are
   * given.
   */
  readonly body?: readonly RichTextParagraph[]
  readonly mentions?: readonly MentionRange[]
  /**
   * For a new thread only: they are shown to the admission and reported with the thread, while a
   * reply leaves them out.
   */
  readonly fields?: Readonly<Record<string, string>>
  /**
   * Without it a new thread stands where `target` of the ports says. A reply ignores it and goes
   * by the place of its thread.
   */
  readonly range?: TextRange
  /** "api" for a host, which hears of every failure. */
  readonly source?: 'composer' | 'api'
}

export interface CommentOperations {
  /** The new comment's id; nothing when the text was empty or the write was refused without a reason to tell. */
  add(comment: NewComment): Promise<string | undefined>
  /** Answers whether anything was sent. */
  update(id: string, text: string, isDone: boolean, richText?: readonly CommentParagraph[]): boolean
  /**
   * Answers whether the comment is gone; false when it is unknown, when a permission is missing or
   * when the write was refused.
   */
  remove(id: string): boolean
  /**
   * Replaces the whole list of assignees. Fails when the metadata can't be written or the thread
   * is unknown.
   */
  assign(threadId: string, assigneeIds: readonly string[]): Promise<void>
  markRead(threadId: string): Promise<void>
  readonly host: CommentHostOperations
}

/** What a host does with comments from outside of the editor. */
export interface CommentHostOperations {
  addComment(text: string, options?: Pick<NewComment, 'range' | 'body'>): Promise<string | undefined>
  addCommentReply(commentId: string, text: string): Promise<string | undefined>
  editComment(commentId: string, text: string): void
  resolveComment(commentId: string, resolved?: boolean): void
  deleteComment(commentId: string): void
  assignComment(threadId: string, assigneeIds: readonly string[]): Promise<void>
}

/**
 * What the operations need from their surroundings. Most are functions, so that each call sees the
 * user, the hooks and the active comment of that moment and not those of the setup.
 */
export interface CommentOperationPorts {
  readonly collaboration: DocxCommentCollaboration
  readonly user: () => DocxUser
  readonly emit: DocxEditorEmit
  readonly admit: () => CommentThreadAdmission | undefined
  readonly allows: (commentId: string, action: keyof CommentPermissions) => boolean
  readonly canCommentRange: (range: TextRange) => boolean
  readonly target: (range?: TextRange) => TextRange | undefined
  readonly anchorStatus: (threadId: string) => CommentAnchorStatus
  readonly rangeOf: (thread: WordComment) => TextRange | undefined
  readonly activate: (id: string) => void
  readonly activeId: () => string
}

const SELECT_TEXT = 'Select text before adding a comment.'

export function createCommentOperations(editor: DocxEditorController, ports: CommentOperationPorts): CommentOperations {
  const { collaboration } = ports
  const comments = () => editor.snapshot.value.document.comments
  // Takes the id of a thread or of one of its replies and gives the thread for both. Comparing the
  // found thread's id with the given one afterwards tells which of the two it was.
  const threadOf = (id: string) =>
    comments().find((thread) => thread.id === id || thread.replies?.some((reply) => reply.id === id))
  const commentOf = (id: string): CommentReply | undefined =>
    comments()
      .flatMap((thread): readonly CommentReply[] => [thread, ...(thread.replies ?? [])])
      .find((comment) => comment.id === id)
  // A range that can't be read gives undefined, which `admit` compares like any other text: what
  // was readable before its wait and isn't any more counts as changed.
  const textAt = (range: TextRange) => {
    try {
      return reviewRangeText(editor.snapshot.value.document, range)
    } catch {
      return undefined
    }
  }
  // `more` follows the computed anchor status and may replace it, which `remove` needs because its
  // thread no longer exists by then. Type and id come last, so `more` can't change them.
  const notify = (
    type: CommentCollaborationEvent['type'],
    commentId: string,
    more: Partial<CommentCollaborationEvent> = {},
  ) =>
    collaboration.notifyCommentCollaboration({
      anchorStatus: ports.anchorStatus(commentId),
      ...more,
      type,
      commentId,
    })
  // Undefined means that nothing was written, whether the editor threw or returned nothing.
  // Callers have to stop there and must not notify anybody.
  function run(command: DocxCommand): WordTransaction | undefined {
    try {
      return editor.applyChange(command)
    } catch {
      // The status bar says why.
      return undefined
    }
  }

  // Gives out the event first and then tells the host without waiting, so a slow host doesn't hold
  // up the writer.
  function reportSubmission(transaction: WordTransaction, { text, mentions, fields, source }: NewComment) {
    const submission = buildCommentNotification(transaction, {
      documentId: collaboration.commentCollaborationScope().documentId,
      text,
      ...(mentions?.length && { mentions }),
      ...(fields && { fields }),
      ...(source && { source }),
      actor: ports.user(),
    })
    if (!submission) return
    ports.emit('commentSubmitted', submission)
    void tellHost(submission)
  }
  /** The comment is written whatever becomes of this. */
  async function tellHost(submission: CommentSubmission) {
    try {
      // Awaited inside the `try`, so that a rejected promise is caught here just like an immediate
      // throw. The caller drops this promise and couldn't handle either.
      await editor.props.commentHost?.commentSubmitted?.(submission)
    } catch (error) {
      ports.emit('commentCollaborationError', asError(error))
    }
  }

  // Gives the part of the "comment.add" command that depends on the host: the range, and the outer
  // identity where an admission is set. Without one the range comes back unchanged.
  async function admit(range: TextRange, { text, fields }: NewComment, isCurrent: () => boolean) {
    const ask = ports.admit()
    if (!ask) return { range }
    const [revision, content] = [editor.snapshot.value.revision, textAt(range)]
    const { documentId } = collaboration.commentCollaborationScope()
    const answer = await ask({ documentId, range, text, ...(fields && { fields }) })
    // Both must differ. If the revision goes from 7 to 8 because somebody typed in another
    // paragraph, the text at the range is still the same and the comment goes on; if the words at
    // the range themselves changed, it is given up.
    const hasMoved = editor.snapshot.value.revision !== revision && textAt(range) !== content
    if (!isCurrent() || hasMoved) {
      throw new Error('The document changed while the comment was being prepared. Try again.')
    }
    if (!answer?.externalId) throw new Error('The comment host returned no thread identity.')
    // The host may answer with a range of its own, which then takes the place of the one that was
    // asked about.
    return { range: answer.range ?? range, externalId: answer.externalId }
  }

  // Runs after the comment is in the document. The thread may be deleted, or the scope may change,
  // during each wait, so `isThere` is asked again before anything further is stored or told.
  async function shareMentions(comment: NewComment, threadId: string, isCurrent: () => boolean) {
    const isThere = () => isCurrent() && threadOf(threadId) !== undefined
    const mentionIds = await collaboration.mentionsIn(comment.text)
    if (!mentionIds || !isThere()) return
    if (mentionIds.length > 0) {
      // A reply adds to the mentions that its thread has: with "a" known and "b" mentioned in the
      // reply, the update carries "a" and "b". A new thread begins with none.
      const known = comment.parentId
        ? (collaboration.commentCollaborationMetadata.value.get(threadId)?.mentionIds ?? [])
        : []
      await collaboration.updateCommentCollaborationMetadata(threadId, { mentionIds: [...known, ...mentionIds] })
      if (!isThere()) return
    }
    const { text } = comment
    // For a reply the event bears the id of the thread, both as the comment and as the parent,
    // since mentions are kept for each thread and not for each reply.
    if (comment.parentId) notify('comment-replied', threadId, { parentId: threadId, text, mentionIds })
    else notify('comment-added', threadId, { text, mentionIds })
  }

  // Throws for each refusal with its reason, and leaves it to `add` whether the caller hears of
  // it. Undefined is returned only when the write went through but the new comment can't be found
  // afterwards.
  async function write(comment: NewComment): Promise<string | undefined> {
    const { text, parentId, richText, source } = comment
    const isHost = source === 'api'
    // An answer to a reply ends up in the thread around it, because `threadOf` gives the thread
    // for both kinds of id. From here on the thread's state and permission count.
    const parent = parentId === undefined ? undefined : threadOf(parentId)
    if (parentId !== undefined) {
      if (!parent) throw new Error(`Comment not found: ${parentId}`)
      if (parent.resolved || !ports.allows(parent.id, 'canReply')) {
        throw new Error(`Replying to comment ${parentId} is not allowed.`)
      }
    }
    // A reply is checked at the place of its thread. That thread may have no place, and then the
    // only question left is whether the document can be written at all.
    const checked = parent ? ports.rangeOf(parent) : ports.target(comment.range)
    if (!parent && !checked) throw new Error(SELECT_TEXT)
    const mayComment = checked ? ports.canCommentRange(checked) : !editor.readonlySurface.value
    if (!mayComment) throw new Error(isHost || checked ? 'Comments cannot be added here.' : SELECT_TEXT)
    // Taken before the first wait, so that `admit` and `shareMentions` can tell whether they still
    // work for the scope in which the comment was begun.
    const { isCurrent } = collaboration.commentCollaborationScope()
    const body = comment.body ?? (richText && richTextToCommentBody(richText))
    const content = { text, ...(body && { body }) }
    // The ids from before the write. The new thread or reply is recognised later as the one whose
    // id isn't in this set, so it has to be built before `run`.
    const known = new Set(
      comments()
        .flatMap((thread) => [thread, ...(thread.replies ?? [])])
        .map(({ id }) => id),
    )
    // Only a new thread waits for the host here. What `admit` returns is spread into the command,
    // and an error from it leaves `write` before anything is written.
    const written = parent
      ? run({ type: 'comment.reply', commentId: parent.id, ...content })
      : run({ type: 'comment.add', ...content, ...(await admit(checked!, comment, isCurrent)) })
    if (!written) throw new Error('The comment could not be added. Try again.')
    // Comes before the search for the new thread, so the submission is reported even if that
    // search finds nothing.
    reportSubmission(written, comment)
    // The parent is looked up again by its id, since the `parent` from above belongs to the
    // earlier document and lacks the new reply.
    const thread = parent ? comments().find(({ id }) => id === parent.id) : comments().find(({ id }) => !known.has(id))
    if (!thread) return undefined
    ports.activate(thread.id)
    // Not awaited: the id goes back to the caller while the mentions are still being looked up and
    // stored.
    void shareMentions(comment, thread.id, isCurrent)
    return parent ? thread.replies?.find(({ id }) => !known.has(id))?.id : thread.id
  }

  // Blank text ends here before any host is asked. Anything else goes to `write`, whose errors are
  // sorted below.
  async function add(comment: NewComment): Promise<string | undefined> {
    if (!comment.text.trim()) return undefined
    try {
      return await write(comment)
    } catch (error) {
      // A thread that needed admission reports its failure as an event and throws as well, so its
      // composer can keep the text. A host's own call just throws. A reply from the composer, or a
      // thread without admission, resolves to undefined.
      const isAdmitted = comment.parentId === undefined && ports.admit() !== undefined
      if (isAdmitted) ports.emit('commentCollaborationError', asError(error))
      if (isAdmitted || comment.source === 'api') throw error
      return undefined
    }
  }

  // May send two commands, first the new text and then the resolved state, each with its own
  // permission. A missing permission skips its part; a refused command ends the whole call, so a
  // failed edit doesn't go on to resolve the thread.
  function update(id: string, text: string, isDone: boolean, richText?: readonly CommentParagraph[]): boolean {
    const [thread, comment] = [threadOf(id), commentOf(id)]
    if (!thread || !comment) return false
    const said = text.trim()
    // The old body goes along because the rich text carries no paragraph formats; they are taken
    // over from there.
    const body = richText && richTextToCommentBody(richText, comment.body)
    // The bodies are compared as strings because the new one is a fresh object each time. This can
    // be true with blank text too, for a body that differs, which is why the next condition asks
    // for text once more.
    const isReworded =
      (said !== '' && said !== comment.text) || (body && stableStringify(body) !== stableStringify(comment.body))
    let isSent = false
    if (isReworded && said !== '' && ports.allows(id, 'canEdit')) {
      if (!run({ type: 'comment.edit', commentId: id, text: said, ...(body && { body }) })) return false
      notify('comment-edited', id, { text: said })
      isSent = true
    }
    // A reply can't be resolved: its id differs from the thread's. A missing `resolved` counts as
    // open, so an open thread that is to stay open sends nothing.
    if (thread.id === id && isDone !== (thread.resolved === true) && ports.allows(id, 'canResolve')) {
      if (!run({ type: 'comment.resolve', commentId: id, resolved: isDone })) return false
      notify(isDone ? 'comment-resolved' : 'comment-reopened', id)
      isSent = true
    }
    return isSent
  }

  function remove(id: string): boolean {
    const thread = threadOf(id)
    if (!thread) return false
    // A thread takes its replies with it, so each of them has to be deletable. A single protected
    // reply keeps the whole thread.
    const goes = thread.id === id ? [thread, ...(thread.replies ?? [])] : [{ id }]
    if (!goes.every((comment) => ports.allows(comment.id, 'canDelete'))) return false
    // Read before the command runs, as the thread's place can't be found once the thread is
    // deleted.
    const anchorStatus = ports.anchorStatus(id)
    if (!run({ type: 'comment.delete', commentId: id })) return false
    if (thread.id !== id) {
      // Whoever was at the deleted reply is now at its thread, so the active id doesn't point to
      // something that is gone.
      if (ports.activeId() === id) ports.activate(thread.id)
      return true
    }
    collaboration.forgetThread(id)
    notify('comment-deleted', id, { anchorStatus })
    // `goes` still holds the replies from before the deletion, so the active comment is cleared
    // when it was one of them as well as when it was the thread.
    if (goes.some((comment) => comment.id === ports.activeId())) ports.activate('')
    return true
  }

  async function assign(threadId: string, assigneeIds: readonly string[]): Promise<void> {
    if (!collaboration.commentCollaborationScope().adapter?.updateMetadata) {
      throw new Error('Comment collaboration metadata is read-only.')
    }
    if (!comments().some(({ id }) => id === threadId)) throw new Error(`Comment not found: ${threadId}`)
    // Empty ids and repetitions are dropped: "a", an empty id and "a" again leave a single "a".
    // The event below names this shortened list, and it is sent only if the update succeeds.
    const ids = [...new Set(assigneeIds.filter(Boolean))]
    if (await collaboration.updateCommentCollaborationMetadata(threadId, { assigneeIds: ids })) {
      notify('comment-assigned', threadId, { assigneeIds: ids })
    }
  }

  /** A comment that a host may change in this way; fails with the reason why it may not. */
  function changeable(id: string, action: keyof CommentPermissions): CommentReply {
    // The order of the checks settles which reason a host hears first: an unknown comment, then a
    // readonly document, then the missing permission.
    const comment = commentOf(id)
    if (!comment) throw new Error(`Comment not found: ${id}`)
    if (editor.readonlySurface.value) throw new Error('Comments cannot be changed in a readonly document.')
    if (!ports.allows(id, action)) throw new Error(`${action} is not allowed on comment ${id}.`)
    return comment
  }

  return {
    add,
    update,
    remove,
    assign,
    async markRead(threadId) {
      const { id, name } = ports.user()
      const actor = id ?? name ?? ''
      const unread = collaboration.commentCollaborationMetadata.value.get(threadId)?.unreadByActorIds ?? []
      // Someone who isn't listed as unread has nothing to take away, so opening a thread again
      // causes neither an update nor an event.
      if (!unread.includes(actor)) return
      const unreadByActorIds = unread.filter((reader) => reader !== actor)
      if (await collaboration.updateCommentCollaborationMetadata(threadId, { unreadByActorIds })) {
        notify('comment-read', threadId)
      }
    },
    host: {
      // The options are spread first, so that they can't replace the text or the source.
      addComment: (text, options) => add({ ...options, text, source: 'api' }),
      addCommentReply: (parentId, text) => add({ parentId, text, source: 'api' }),
      editComment(id, text) {
        const comment = changeable(id, 'canEdit')
        if (!text.trim()) throw new Error('A comment cannot be empty.')
        // An unchanged text is a success without a write. It has to be caught here, because
        // `update` answers false for it and the next line would take that for a failure.
        if (text.trim() === comment.text) return
        // Passes the resolved state that the comment has, so that only its text is changed.
        if (!update(id, text, comment.resolved === true)) throw new Error('The comment could not be edited. Try again.')
      },
      resolveComment(id, resolved = true) {
        const comment = changeable(id, 'canResolve')
        if (threadOf(id)!.id !== id) throw new Error('Only a thread is resolved or reopened, not a reply.')
        // Already in the wanted state: done without a write, for the same reason as in
        // `editComment`.
        if ((comment.resolved === true) === resolved) return
        if (!update(id, comment.text, resolved)) throw new Error('The comment could not be updated. Try again.')
      },
      deleteComment(id) {
        changeable(id, 'canDelete')
        // `remove` checks the replies too but merely answers false. Checking them here lets the
        // host hear that a reply is what stands in the way. A reply itself has none to check.
        const replies = threadOf(id)!.id === id ? (threadOf(id)!.replies ?? []) : []
        if (!replies.every((reply) => ports.allows(reply.id, 'canDelete'))) {
          throw new Error(`canDelete is not allowed on a reply of comment ${id}.`)
        }
        if (!remove(id)) throw new Error('The comment could not be deleted. Try again.')
      },
      assignComment: assign,
    },
  }
}
