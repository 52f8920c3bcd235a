/*
 * Reads comment threads out of a document as plain records: what each message is called, which
 * thread it belongs to and what text that thread stands at. A snapshot starts from the id of a
 * thread or a reply, resolves it to the thread, joins the messages with their names from the map
 * that is passed in, and works out the anchor from the document's blocks. No state is kept between
 * calls, so the caller has to pass the names that fit the document.
 */
import {
  collectCommentAnchors,
  type CommentReply,
  paragraphText,
  type ParagraphBlock,
  reviewSelectionText,
  type TextRange,
  walkBlocks,
  type WordComment,
  type WordDocument,
  WordEditorError,
} from '@/word/model'
import type { SavedCommentIdentity } from '../model'

/** How messages are called in the package that was last read or written, by their ids here. */
export type SavedComments = ReadonlyMap<string, Pick<SavedCommentIdentity, 'wordId' | 'durableId'>>

/**
 * The root comment is the first message, so a thread without replies gives a list of one.
 * commentIdentities relies on getting the same object back to tell the root from its replies.
 */
const messagesOf = (thread: WordComment): readonly CommentReply[] => [thread, ...(thread.replies ?? [])]

/** The names that comments had in the package that they were read from. */
export const readComments = ({ comments }: WordDocument): SavedComments =>
  new Map(
    comments
      .flatMap(messagesOf)
      .map(({ id, sourceId, durableId }) => [id, { wordId: sourceId ?? id, ...(durableId && { durableId }) }]),
  )

/** One record for each message, replies after their threads. Only saved ones have names in the package. */
export function commentIdentities({ comments }: WordDocument, saved: SavedComments): SavedCommentIdentity[] {
  return comments.flatMap((thread) =>
    messagesOf(thread).map((message): SavedCommentIdentity => {
      // A message that isn't in the map yields the empty object, so both names are undefined and
      // their keys are left out below.
      const { wordId, durableId } = saved.get(message.id) ?? {}
      return {
        commentId: message.id,
        threadId: thread.id,
        reply: message !== thread,
        ...(thread.externalId !== undefined && { externalId: thread.externalId }),
        ...(wordId !== undefined && { wordId }),
        ...(wordId !== undefined && durableId !== undefined && { durableId: durableId.toUpperCase() }),
      }
    }),
  )
}

/**
 * Takes the id of a thread or of a reply. Threads are searched first, so a thread wins over a
 * reply with the same id.
 */
export const findThread = ({ comments }: WordDocument, commentId: string): WordComment => {
  const thread =
    comments.find(({ id }) => id === commentId) ??
    comments.find(({ replies }) => replies?.some(({ id }) => id === commentId))
  if (thread) return thread
  throw new WordEditorError('NotFound', `Comment not found: ${commentId}`)
}

export interface CommentAnchorSnapshot {
  /** "missing": nothing in the text bears the comment any more. */
  readonly validity: 'missing' | 'collapsed' | 'valid'
  /**
   * Left out when validity is "missing".
   */
  readonly range?: TextRange
  readonly text: string
  readonly blockIds: readonly string[]
  /**
   * True as soon as one covered paragraph stands in a table cell, even if others don't.
   */
  readonly inTable: boolean
  readonly context: {
    readonly before: string
    readonly after: string
    readonly truncatedBefore: boolean
    readonly truncatedAfter: boolean
  }
}

export interface CommentThreadSnapshot {
  readonly revision: number
  readonly threadId: string
  readonly externalId?: string
  readonly resolved: boolean
  readonly anchor: CommentAnchorSnapshot
  readonly messages: readonly (Omit<CommentReply, 'id' | 'range' | 'resolved'> & {
    readonly identity: SavedCommentIdentity
    readonly resolved: boolean
  })[]
}

/**
 * A larger request is lowered to this without an error, whereas a negative or fractional one
 * throws.
 */
const MOST_CONTEXT = 4000

/** A thread with the text that it stands at, and some of the text around it. */
export function commentThreadSnapshot(
  document: WordDocument,
  saved: SavedComments,
  commentId: string,
  { contextLength = 400 }: { readonly contextLength?: number } = {},
): CommentThreadSnapshot {
  if (!Number.isSafeInteger(contextLength) || contextLength < 0) {
    throw new WordEditorError('InvalidArgument', 'contextLength must be a non-negative integer.')
  }
  const thread = findThread(document, commentId)
  // Covers all threads of the document, this one included, which is what the non-null assertion on
  // the lookup below rests on.
  const identities = new Map(commentIdentities(document, saved).map((identity) => [identity.commentId, identity]))
  return {
    revision: document.revision,
    threadId: thread.id,
    ...(thread.externalId !== undefined && { externalId: thread.externalId }),
    resolved: thread.resolved === true,
    anchor: anchorOf(document, thread.id, Math.min(contextLength, MOST_CONTEXT)),
    messages: messagesOf(thread).map((message) => {
      // Takes off what the snapshot gives elsewhere: the id is in identity, the range in anchor,
      // and the replies are messages of their own.
      const { id, range: _, resolved = false, replies: __, ...rest } = message as WordComment
      return { ...rest, identity: identities.get(id)!, resolved }
    }),
  }
}

function anchorOf(document: WordDocument, threadId: string, length: number): CommentAnchorSnapshot {
  const range = collectCommentAnchors(document.blocks).get(threadId)?.range
  const paragraphs: ParagraphBlock[] = []
  const inCells = new Set<ParagraphBlock>()
  walkBlocks(document.blocks, (block, cell) => {
    if (block.type !== 'paragraph') return
    paragraphs.push(block)
    if (cell) inCells.add(block)
  })
  const placeOf = (blockId: string | undefined) => paragraphs.findIndex(({ id }) => id === blockId)
  const [first, last] = [placeOf(range?.anchor.blockId), placeOf(range?.focus.blockId)]
  // An id that isn't found gives -1, so the second check also catches a missing focus: -1 is less
  // than any valid first.
  if (!range || first < 0 || last < first) {
    const context = { before: '', after: '', truncatedBefore: false, truncatedAfter: false }
    return { validity: 'missing', text: '', blockIds: [], inTable: false, context }
  }
  const covered = paragraphs.slice(first, last + 1)
  const texts = (from: number, to: number) => paragraphs.slice(from, to).map(paragraphText)
  const { anchor, focus } = range
  const [before, truncatedBefore] = lastUnits(
    texts(0, first),
    paragraphText(covered[0]!).slice(0, anchor.offset),
    length,
  )
  const [after, truncatedAfter] = firstUnits(
    texts(last + 1, paragraphs.length),
    paragraphText(covered.at(-1)!).slice(focus.offset),
    length,
  )
  const isCollapsed = first === last && anchor.offset === focus.offset
  return {
    validity: isCollapsed ? 'collapsed' : 'valid',
    range,
    text: isCollapsed ? '' : reviewSelectionText(document, range),
    blockIds: covered.map(({ id }) => id),
    inTable: covered.some((paragraph) => inCells.has(paragraph)),
    context: { before, after, truncatedBefore, truncatedAfter },
  }
}

/** The end of a text and of the paragraphs before it, and whether there is more. */
function lastUnits(earlier: readonly string[], own: string, length: number): [text: string, isCut: boolean] {
  let text = own
  let left = earlier.length
  // Whole paragraphs are put in front until there is enough. For a length of 9, "The " (4 units)
  // takes "Before" and a break, 11 units, of which the last 9 stay: "fore\nThe ".
  while (left > 0 && text.length < length) text = `${earlier[--left]}\n${text}`
  // slice(-0) would return the whole text, hence the check for a length of zero. Paragraphs not
  // reached count as more, even empty ones.
  return [length > 0 ? text.slice(-length) : '', text.length > length || left > 0]
}

/**
 * Mirrors lastUnits at the other end. Here a length of zero needs no check, as slice(0, 0) is
 * empty.
 */
function firstUnits(later: readonly string[], own: string, length: number): [text: string, isCut: boolean] {
  let text = own
  let used = 0
  while (used < later.length && text.length < length) text += `\n${later[used++]}`
  return [text.slice(0, length), text.length > length || used < later.length]
}
