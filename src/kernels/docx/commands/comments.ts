/*
 * Carries out the comment commands: each handler takes a document edit and the command's fields,
 * finds the thread or answer it means, and writes a new comment list back. What is said lives in
 * that list, while the place in the text is made of anchor nodes that share the comment's id, so
 * adding and deleting touch both. Threads are replaced and not changed in place. Adding and
 * removing places put the selection back as it was, because a comment should not move the cursor.
 * The one command that changes the document's words keeps the edit's tracking state; the others
 * switch it off first.
 */
import { KernelFailure } from '@/kernels/frame'
import {
  type CommentReply,
  type CommentSuggestion,
  collectCommentAnchors,
  collectSideComments,
  type InlineNode,
  mapNodes,
  mapParagraphs,
  reviewSelectionText,
  type RichTextParagraph,
  type RichTextRun,
  type TextRange,
  type WordComment,
} from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { unwrapNodes, type Wrap, wrapRange, wrapStruckNodes } from '../edit/inline-nodes'
import { richTextOf } from '../read/rich-text'
import { deleteRange } from './delete-range'
import type { CommandFamily } from './family'
import { insertLines, replaceWithin } from './text'

/** What a comment or note says, as plain text and as paragraphs. */
export interface Content {
  readonly text?: string
  readonly body?: readonly RichTextParagraph[]
}

/**
 * A given body wins and the text is derived from it; otherwise the body is made from the text, one
 * paragraph a line. 'a\r\nb' becomes 'a\nb' and two paragraphs, and empty or absent text gives one
 * paragraph without runs.
 */
export function contentOf({ text, body }: Content): {
  readonly text: string
  readonly body: readonly RichTextParagraph[]
} {
  if (body) return { text: richTextOf(body), body }
  const plain = (text ?? '').replace(/\r\n?/g, '\n')
  return { text: plain, body: plain.split('\n').map((line) => ({ runs: line ? [{ text: line }] : [] })) }
}

/**
 * Shared by new threads and answers. The author, initials and time come from the edit's settings,
 * and the id is reported as affected here, so callers need not do it.
 */
function newMessage(edit: DocumentEdit, content: Content): CommentReply {
  const { actor, initials, timestamp } = edit.settings
  const id = edit.ids.next('created')
  edit.affected.add(id)
  return {
    id,
    author: actor,
    ...(initials !== undefined && { initials }),
    createdAt: timestamp,
    ...contentOf(content),
  }
}

/**
 * When the id names the thread itself, `thread` and `message` are the same object. Callers tell a
 * thread from an answer by that identity, so neither may be copied on the way.
 */
interface FoundMessage {
  readonly thread: WordComment
  readonly message: CommentReply
}

/**
 * Looks through threads and their answers alike and throws when nothing matches, so callers can
 * rely on a result.
 */
function findMessage(edit: DocumentEdit, id: string): FoundMessage {
  for (const thread of edit.get('comments')) {
    const message = thread.id === id ? thread : thread.replies?.find((reply) => reply.id === id)
    if (message) return { thread, message }
  }
  throw new KernelFailure('NotFound', `Comment ${id} not found.`)
}

function replaceThread(edit: DocumentEdit, next: WordComment): void {
  edit.affected.add(next.id)
  edit.set(
    'comments',
    edit.get('comments').map((thread) => (thread.id === next.id ? next : thread)),
  )
}

function replaceMessage(edit: DocumentEdit, { thread, message }: FoundMessage, next: CommentReply): void {
  edit.affected.add(message.id)
  // The cast holds because callers spread the found message into `next`, which keeps a thread's
  // range, answers and other fields.
  if (message === thread) return replaceThread(edit, next as WordComment)
  const replies = thread.replies!.map((reply) => (reply === message ? next : reply))
  replaceThread(edit, { ...thread, replies })
}

/** Removes threads with their places in the text, and those that files give their answers. */
function removeThreads(edit: DocumentEdit, threads: readonly WordComment[]): void {
  removePlaces(edit, new Set(threads.flatMap(({ id, replies = [] }) => [id, ...replies.map((reply) => reply.id)])))
  edit.set(
    'comments',
    edit.get('comments').filter(({ id }) => !threads.some((thread) => thread.id === id)),
  )
}

/**
 * Frees the text of the given ids in three kinds of places: anchors in body paragraphs, anchors in
 * text boxes, and id lists on the runs of notes. The words inside an anchor stay, as the anchor is
 * unwrapped and not cut out.
 */
function removePlaces(edit: DocumentEdit, ids: ReadonlySet<string>): void {
  const anchors = collectCommentAnchors(edit.document.blocks)
  const { selection } = edit
  const isGone = (node: InlineNode) => node.type === 'commentAnchor' && ids.has(node.commentId)
  // `free` and `freeBox` call each other: a paragraph may hold a drawing, whose text consists of
  // paragraphs again.
  const free = (nodes: readonly InlineNode[]) => mapNodes(unwrapNodes(nodes, isGone), freeBox)
  const freeBox = (node: InlineNode): InlineNode => {
    if (node.type !== 'inlineDrawing') return node
    const elements = node.elements.map((element) => {
      // Elements without a meant anchor are handed back as the same object. The check below
      // compares by identity, and a copy would make an untouched drawing look changed.
      if (!element.textBlocks || ![...collectCommentAnchors(element.textBlocks).keys()].some((id) => ids.has(id)))
        return element
      return {
        ...element,
        textBlocks: mapParagraphs(element.textBlocks, (one) => ({ ...one, children: free(one.children) })),
      }
    })
    return elements.every((element, index) => element === node.elements[index]) ? node : { ...node, elements }
  }
  // An id without an anchor in the body may belong to a box or a note, or to an answer that was
  // made here and has no place yet. Side places and notes are searched just in that case.
  const isElsewhere = [...ids].some((id) => !anchors.has(id))
  const boxes = isElsewhere ? collectSideComments(edit.document) : undefined
  for (const id of ids) {
    const range = anchors.get(id)?.range ?? boxes?.get(id)
    if (!range) continue
    for (const { paragraph } of edit.spans(range)) {
      // Read again by id, since the round for an earlier comment may already have written this
      // paragraph, and with all ids freed at once there may be nothing left to do.
      const current = edit.paragraph(paragraph.id)
      const children = free(current.children)
      if (children !== current.children) edit.setContent(current, children)
    }
  }
  for (const kind of isElsewhere ? (['footnotes', 'endnotes'] as const) : []) {
    const isMeant = ({ comments = [] }: RichTextRun) => comments.some((id) => ids.has(id))
    // Of ['a', 'b'] with 'a' removed, ['b'] stays; when the last id goes, the property goes too,
    // so the run looks like one that never had a comment.
    const freeRun = ({ comments = [], ...run }: RichTextRun): RichTextRun => {
      const left = comments.filter((id) => !ids.has(id))
      return left.length > 0 ? { ...run, comments: left } : run
    }
    const notes = edit.get(kind)
    if (!notes.some(({ body = [] }) => body.some(({ runs }) => runs.some(isMeant)))) continue
    const next = notes.map((note) =>
      note.body?.some(({ runs }) => runs.some(isMeant))
        ? { ...note, body: note.body.map((line) => ({ ...line, runs: line.runs.map(freeRun) })) }
        : note,
    )
    edit.set(kind, next)
  }
  for (const id of ids) edit.affected.add(id)
  edit.selection = selection
}

/**
 * Infinity means the end of the last paragraph, however long it is.
 */
const wholeParagraphs = ({ anchor, focus }: TextRange): TextRange => ({
  anchor: { ...anchor, offset: 0 },
  focus: { ...focus, offset: Infinity },
})

/** Also lone halves of characters, and the two that are none. */
// oxlint-disable-next-line no-control-regex -- that is what it looks for
const UNPRINTABLE = /[\0-\x1f\x7f\ufffe\uffff]|\p{Surrogate}/u

/**
 * Takes `unknown` because a command can bring something else at run time. The length counts UTF-16
 * units, so an emoji takes two of the 256 but passes the pattern, which with the `u` flag matches
 * unpaired halves.
 */
function checkExternalId(id: unknown): void {
  if (typeof id === 'string' && id.trim() !== '' && id.length <= 256 && !UNPRINTABLE.test(id)) return
  const message = 'A comment externalId must be a non-blank string of at most 256 printable characters.'
  throw new KernelFailure('InvalidArgument', message)
}

/** Comments have no mark as tracked changes: they are simply made. */
export const commentCommands = {
  'comment.add'(edit, { range, scope, text, body, suggestion, externalId, marker }) {
    edit.isTracked = false
    if (externalId !== undefined) checkExternalId(externalId)
    const { selection } = edit
    const message = newMessage(edit, { ...(text !== undefined && { text }), ...(body && { body }) })
    const covered = scope === 'block' ? wholeParagraphs(range) : range
    // A range over several pieces gets one anchor node for each. The nodes have ids of their own
    // and are tied together by `commentId`; a piece that is the whole range carries no role.
    const anchored: Wrap = (children, rangeRole) => ({
      id: edit.ids.next('node'),
      type: 'commentAnchor',
      commentId: message.id,
      ...(rangeRole !== 'single' && { rangeRole }),
      children,
    })
    const spans = edit.spans(covered)
    const { paragraph, from, to } = spans[0]!
    // A range without width may stand at struck words, which take up no offsets. If there are
    // some, they are wrapped so that the comment holds them; otherwise the place is wrapped as
    // usual.
    const isPlace = spans.length === 1 && from === to
    const struck = isPlace && wrapStruckNodes(paragraph.children, from, (nodes) => anchored(nodes, 'single'))
    if (struck) edit.setContent(paragraph, struck)
    else wrapRange(edit, covered, anchored)
    // The range is read back from the anchors just made, which may differ from what was asked for.
    // The set drops repeated paragraphs when several spans lie in one.
    const place = collectCommentAnchors([...new Set(edit.spans(covered).map(({ paragraph }) => paragraph))])
    const thread: WordComment = {
      ...message,
      resolved: false,
      range: place.get(message.id)?.range ?? covered,
      ...(suggestion && { suggestion: { ...suggestion, status: 'pending' } }),
      ...(externalId !== undefined && { externalId }),
      ...(marker !== undefined && { marker }),
    }
    edit.set('comments', [...edit.get('comments'), thread])
    edit.selection = selection
  },

  'comment.edit'(edit, { commentId, text, body, suggestionStatus }) {
    edit.isTracked = false
    const found = findMessage(edit, commentId)
    const { suggestion } = found.message
    // Checked against undefined, so an empty text does count as a rewrite. A command with just a
    // suggestion status leaves the words and `modifiedBy` as they are, and the status is ignored
    // on a message without a suggestion.
    const isRewritten = text !== undefined || body !== undefined
    const content = contentOf({ ...(text !== undefined && { text }), ...(body && { body }) })
    const { actor: modifiedBy, timestamp: modifiedAt } = edit.settings
    replaceMessage(edit, found, {
      ...found.message,
      ...(isRewritten && { ...content, modifiedBy, modifiedAt }),
      ...(suggestionStatus &&
        suggestion && { suggestion: { ...suggestion, status: suggestionStatus } satisfies CommentSuggestion }),
    })
  },

  'comment.reply'(edit, { commentId, text, body }) {
    edit.isTracked = false
    // An answer to an answer lands in the same thread, at the end of its flat list.
    const { thread } = findMessage(edit, commentId)
    const reply = newMessage(edit, { ...(text !== undefined && { text }), ...(body && { body }) })
    replaceThread(edit, { ...thread, replies: [...(thread.replies ?? []), reply] })
  },

  'comment.resolve'(edit, { commentId, resolved }) {
    edit.isTracked = false
    const found = findMessage(edit, commentId)
    replaceMessage(edit, found, { ...found.message, resolved })
  },

  'comment.delete'(edit, { commentId }) {
    edit.isTracked = false
    const { thread, message } = findMessage(edit, commentId)
    if (message === thread) return removeThreads(edit, [thread])
    removePlaces(edit, new Set([commentId]))
    const replies = thread.replies!.filter((reply) => reply !== message)
    // `replies` is taken off first and put back when some are left, so a thread whose last answer
    // goes has no empty list.
    const { replies: _, ...rest } = thread
    replaceThread(edit, replies.length > 0 ? { ...rest, replies } : rest)
  },

  'comment.deleteAll'(edit, { authors, resolved }) {
    edit.isTracked = false
    // Both filters must hold, and a missing one lets all threads pass. A thread without a resolved
    // state counts as unresolved, and the authors of answers are not looked at.
    const meant = edit
      .get('comments')
      .filter(
        (thread) =>
          (!authors || authors.includes(thread.author)) &&
          (resolved === undefined || Boolean(thread.resolved) === resolved),
      )
    removeThreads(edit, meant)
  },

  'comment.replaceAnchoredContent'(edit, { commentId, expectedText, text }) {
    const { thread } = findMessage(edit, commentId)
    // The id of an answer leads to its thread's place. Comments in boxes and notes are not among
    // these anchors and end in NotFound.
    const range = collectCommentAnchors(edit.document.blocks).get(thread.id)?.range
    if (!range) throw new KernelFailure('NotFound', `Comment ${commentId} has no place in the text.`)
    if (reviewSelectionText(edit.document, range) !== expectedText) {
      throw new KernelFailure('RevisionConflict', 'The commented text has changed.')
    }
    const spans = edit.spans(range)
    const { paragraph, from, to } = spans[0]!
    const isPlain = spans.length === 1 && !/[\r\n]/.test(text)
    // Several spans or a text with line breaks change the paragraphs themselves, so they go
    // through the general replacement, which inserts line by line.
    if (!isPlain) return replaceWithin(edit, range, (at) => insertLines(edit, at, text))
    edit.checkRange(range)
    if (!edit.isTracked) return edit.replaceText(paragraph.id, from, to, text)
    // The struck words hold the comment's place, and the new ones stand behind them.
    deleteRange(edit, range)
    // The offset is still `from`, because struck words take up none: for 'two' at 4 to 7 the new
    // text goes in at 4. The comment's id is passed along so that the text at the edge of the
    // anchor belongs to the comment.
    edit.insertText({ blockId: paragraph.id, offset: from }, text, undefined, { commentId: thread.id })
  },
} satisfies CommandFamily
