/*
 * Writes the comments of a document into its package: first the comments part, then the part that
 * says which comment answers which, then the one with durable ids. Threads are flattened into one
 * list of messages, each thread ahead of its replies, and all three parts are written from that
 * list. Writing the comments part fills a map from message id to the paragraph id of its last
 * paragraph. The other two parts name comments by that map, so they have to be written afterwards.
 * A comment that says the same as before keeps its markup, and one that is gone is dropped.
 */
import { type EditableElement, EditablePart } from '@/ooxml'
import type { CommentReply, WordComment } from '@/word/model'
import { openPart } from '../read/context'
import { descendants } from '../xml/element'
import { BlockWriter } from './block-writer'
import { withPrefixes } from './paragraph-ids'
import { PartWriter, type SaveContext } from './part-writer'
import { tag } from './property-table'
import { bodyOf, richTextBlocks } from './rich-text'
import { NAMESPACES } from '../package/new-package'

const WORD = 'http://schemas.microsoft.com/office/word'
const TYPES = 'application/vnd.openxmlformats-officedocument.wordprocessingml'
const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'

/** UTC, with milliseconds only where there are any. */
export const writeTime = (time: number) => new Date(time).toISOString().replace('.000Z', 'Z')

/**
 * For the first comment of a thread, record and thread are the same object. That identity, not an
 * id, is how writeThreads tells it from a reply.
 */
interface Message {
  readonly record: CommentReply
  readonly thread: WordComment
}

/** All comments, replies behind their thread, with the parts that say how they belong together. */
export function writeComments(
  save: SaveContext,
  mainPath: string,
  comments: readonly WordComment[],
  original: readonly WordComment[],
): void {
  const { editor, file, isStrict, paragraphIds } = save
  const known = file.relatedPart(mainPath, 'comments')
  const path = known ?? 'word/comments.xml'
  const source = openPart(file, path)
  // Where there is no comments part yet, an empty root stands in, so new and existing parts go
  // through the same editing.
  const text = source.source || `${HEAD}<w:comments${NAMESPACES}></w:comments>`
  const part = new PartWriter(save, path, text, source.relationships)
  const edited = new EditablePart(text)
  const { root } = edited
  // The first of each number, as they are read.
  const elements = new Map(root.children.toReversed().map((element) => [element.attributes['w:id'], element]))
  const messages = comments.flatMap((thread): Message[] => [
    { record: thread, thread },
    ...(thread.replies ?? []).map((record) => ({ record, thread })),
  ])
  const before = new Map<string, CommentReply>(
    original.flatMap((thread) => [thread, ...(thread.replies ?? [])].map((one) => [one.id, one])),
  )
  // Elements that some message has claimed. What is not in here after the loop belongs to a
  // deleted comment.
  const kept = new Set<EditableElement>()
  /** The last paragraph of each comment, by which the other parts name it. */
  const paragraphs = new Map<string, string>()
  for (const { record } of messages) {
    const number = save.comments.of(record.id)
    // The number that the comment is saved with may differ from the one it was read with. The
    // second look-up takes the number out of the id: word-comment-7 gives 7.
    const element = elements.get(number) ?? elements.get(/^word-comment-(.*)$/.exec(record.id)?.[1])
    if (element) kept.add(element)
    const old = before.get(record.id)
    const last = element && descendants(element, 'w:p').at(-1)?.attributes['w14:paraId']
    // An element whose last paragraph has no w14:paraId is written anew even if its message is
    // unchanged, since the other parts would have nothing to name it by.
    if (element && last !== undefined && old && isSameMessage(old, record)) {
      paragraphs.set(record.id, last)
      // The element may have been found by the number in its id. Then only the number is changed,
      // and the rest of its markup stays.
      if (element.attributes['w:id'] !== number) element.set('w:id', number)
      continue
    }
    const body = bodyOf(record)
    const blocks = richTextBlocks(body, record.id)
    const date = record.undated || record.createdAt === undefined ? undefined : writeTime(record.createdAt)
    const attributes = {
      'w:id': number,
      'w:author': save.authorName(record.author, date) ?? record.author,
      'w:date': date,
      'w:initials': record.initials,
    }
    // The tag comes closed in itself, so its last two characters are cut off to make room for the
    // paragraphs.
    const xml = `${tag('w:comment', attributes).slice(0, -2)}>${BlockWriter.write(part, blocks)}</w:comment>`
    // Relies on richTextBlocks giving at least one block, also for a message without text.
    paragraphs.set(record.id, paragraphIds.named(blocks.at(-1)!.id))
    if (element) root.replace(element, xml)
    else root.insert(xml)
  }
  // An element without a number can't be matched to a message, so it is left where it stands.
  for (const [number, element] of elements) if (number !== undefined && !kept.has(element)) root.drop(element)
  const written = edited.write().replace(/<(?:[\w.-]+:)?comments\b[^>]*>/, (root) => withPrefixes(root, isStrict))
  // A part that exists is written even when its last comment is gone. A new one is added only when
  // there is something to put in it, and then needs its relationship from the main part as well.
  if (known) editor.write(path, written)
  else if (comments.length > 0) {
    editor.add({ path, contentType: `${TYPES}.comments+xml`, content: written })
    editor.relate(mainPath, 'comments', path)
  }
  writeThreads(save, mainPath, messages, paragraphs)
  writeDurableIds(save, mainPath, messages, paragraphs)
}

/** Names of comments that other programs keep while a document goes from hand to hand. */
function writeDurableIds(
  save: SaveContext,
  mainPath: string,
  messages: readonly Message[],
  paragraphs: ReadonlyMap<string, string>,
): void {
  const { editor, file } = save
  const known = file.relatedPart(mainPath, 'commentsIds')
  // A part that exists is written again even without messages, so that it names no comments that
  // are gone.
  if (!known && messages.length === 0) return
  const path = known ?? 'word/commentsIds.xml'
  const entries = messages.map(({ record }) =>
    tag('w16cid:commentId', { 'w16cid:paraId': paragraphs.get(record.id), 'w16cid:durableId': save.durableId(record) }),
  )
  const content = `${HEAD}<w16cid:commentsIds xmlns:w16cid="${WORD}/2016/wordml/cid">${entries.join('')}</w16cid:commentsIds>`
  if (known) editor.write(path, content)
  else {
    editor.add({ path, contentType: `${TYPES}.commentsIds+xml`, content })
    editor.relate(mainPath, 'http://schemas.microsoft.com/office/2016/09/relationships/commentsIds', path)
  }
}

/**
 * The body is compared by identity: one that was built again with equal content counts as changed.
 * Whether a thread is resolved is not compared, because that is written to another part and leaves
 * the markup of the comment as it is.
 */
const isSameMessage = (a: CommentReply, b: CommentReply) =>
  a === b ||
  (a.text === b.text &&
    a.body === b.body &&
    a.author === b.author &&
    a.createdAt === b.createdAt &&
    a.initials === b.initials)

/** Which comment answers which, and which threads are done. */
function writeThreads(
  save: SaveContext,
  mainPath: string,
  messages: readonly Message[],
  paragraphs: ReadonlyMap<string, string>,
): void {
  const { editor, file } = save
  const known = file.relatedPart(mainPath, 'commentsExtended')
  // A document with neither replies nor resolved comments needs no such part, unless it already
  // has one.
  if (!known && !messages.some(({ record, thread }) => record !== thread || record.resolved)) return
  const path = known ?? 'word/commentsExtended.xml'
  // A thread with one reply gives two entries, and the second names the paragraph of the first as
  // its parent.
  const entries = messages.map(({ record, thread }) =>
    tag('w15:commentEx', {
      'w15:paraId': paragraphs.get(record.id),
      'w15:paraIdParent': record === thread ? undefined : paragraphs.get(thread.id),
      'w15:done': record.resolved ?? false,
    }),
  )
  const content = `${HEAD}<w15:commentsEx xmlns:w15="${WORD}/2012/wordml">${entries.join('')}</w15:commentsEx>`
  if (known) editor.write(path, content)
  else {
    editor.add({ path, contentType: `${TYPES}.commentsExtended+xml`, content })
    editor.relate(mainPath, 'http://schemas.microsoft.com/office/2011/relationships/commentsExtended', path)
  }
}
