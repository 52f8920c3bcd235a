/*
 * Turns the comments part of a package into threads, and reads the list of their authors
 * separately. What companion parts say of a comment is gathered first, under the identifier of the
 * comment's last paragraph, and looked up as each comment is read in file order. Bodies go through
 * the block reader, which shares the context's list of revisions, so that list is cut back after
 * each body. A reply joins a thread only when its parent was read before it.
 */
import type { CommentPerson, CommentReply, WordComment } from '@/word/model'
import { childOf, childrenNamed, descendants, isOn, parseElement, type XmlElement } from '../xml/element'
import { BlockReader } from './blocks'
import { commentIdOf } from './comment-anchors'
import { openPart, pathOf, type ReadContext } from './context'
import { defined } from './formats'
import { richText, richTextOf } from './rich-text'

interface CommentFacts {
  /**
   * Names the last paragraph of the comment that is answered, not that comment's number.
   */
  readonly parent?: string
  readonly isDone?: boolean
  readonly durableId?: string
  readonly dateUtc?: string
}

/** Records of the comments' companion parts, by the identifier of a comment's last paragraph. */
function readFacts(context: ReadContext, mainPath: string): ReadonlyMap<string, CommentFacts> {
  const facts = new Map<string, CommentFacts>()
  const root = (kind: string) => {
    const path = context.file.relatedPart(mainPath, kind)
    const source = path && context.file.load(path)
    return source ? parseElement(source) : undefined
  }
  // Facts for one paragraph come from several parts, so new ones are laid over those already
  // there: a durable identifier joins the parent and the done mark instead of replacing them.
  const add = (id: string | undefined, more: CommentFacts) => {
    if (id !== undefined) facts.set(id, { ...facts.get(id), ...defined(more) })
  }
  for (const { attributes } of childrenNamed(root('commentsExtended'), 'w15:commentEx')) {
    add(attributes['w15:paraId'], {
      parent: attributes['w15:paraIdParent'],
      isDone: isOn(attributes['w15:done'] ?? '0'),
    })
  }
  // The extensible part names comments by durable identifier only. These pairs lead back from it
  // to the paragraph, so this loop has to run before the next one.
  const byDurableId = new Map<string, string>()
  for (const { attributes } of childrenNamed(root('commentsIds'), 'w16cid:commentId')) {
    const { 'w16cid:paraId': id, 'w16cid:durableId': durableId } = attributes
    add(id, { durableId })
    if (id !== undefined && durableId !== undefined) byDurableId.set(durableId, id)
  }
  for (const { attributes } of childrenNamed(root('commentsExtensible'), 'w16cex:commentExtensible')) {
    // A durable identifier without a pair gives undefined here, and `add` passes over that.
    const id = byDurableId.get(attributes['w16cex:durableId'] ?? '')
    add(id, { dateUtc: attributes['w16cex:dateUtc'] })
  }
  return facts
}

/** Dates of comments are written without a time zone, or with one that isn't meant: both are taken as they stand. */
export function timeOf(date: string | undefined): number | undefined {
  if (date === undefined) return undefined
  // A date and time without a zone would be parsed as local time and so differ between machines.
  // With the added Z, a time of 10:00:00 is 10:00 UTC everywhere, while a written offset such as
  // +02:00 is still applied.
  const time = Date.parse(/(?:Z|[+-]\d\d:\d\d)$/.test(date) ? date : `${date}Z`)
  return Number.isFinite(time) ? time : undefined
}

type Thread = Omit<WordComment, 'replies'> & { replies?: CommentReply[] }

export function readComments(context: ReadContext, mainPath: string): readonly WordComment[] {
  const path = context.file.relatedPart(mainPath, 'comments')
  const part = path === undefined ? undefined : openPart(context.file, path)
  if (!part?.source) return []
  const facts = readFacts(context, mainPath)
  const threads: Thread[] = []
  // Leads to the outermost thread, also from the paragraph of a reply. If B answers A and C
  // answers B, C is found through B and lands beside it in the replies of A: threads are one level
  // deep.
  const threadOfParagraph = new Map<string, Thread>()
  const numbers = new Set<string>()
  // The index counts all children, also those that are no comments, so that paths name the
  // element's real place in the part.
  for (const [index, element] of parseElement(part.source).children.entries()) {
    if (element.name !== 'w:comment') continue
    // Programs that put documents together give some numbers twice; the text means the first.
    const { 'w:id': number = '' } = element.attributes
    if (numbers.has(number)) continue
    numbers.add(number)
    const paragraphs = descendants(element, 'w:p')
    // Without this identifier a comment has no facts, and no later comment can find it as its
    // parent.
    const paragraphId = paragraphs.at(-1)?.attributes['w14:paraId']
    const known = paragraphId === undefined ? undefined : facts.get(paragraphId)
    const changes = context.revisions.length
    const blocks = new BlockReader(context, part).readAll(element.children, pathOf(part.path, index)).finish()
    // Older programs also track how a comment was worded, which is no change of the document.
    context.revisions.length = changes
    const comment: Thread = readComment(element, known, richText(blocks))
    // A reply whose parent is unknown, or stands further down, becomes a thread of its own, so its
    // text isn't lost.
    const thread = known?.parent === undefined ? undefined : threadOfParagraph.get(known.parent)
    if (thread) {
      // A thread tells `resolved` in either case, a reply only when it is true.
      const { resolved, ...reply } = comment
      ;(thread.replies ??= []).push({ ...reply, ...(resolved && { resolved }) })
      if (paragraphId !== undefined) threadOfParagraph.set(paragraphId, thread)
    } else {
      threads.push(comment)
      if (paragraphId !== undefined) threadOfParagraph.set(paragraphId, comment)
    }
  }
  return threads
}

function readComment(
  element: XmlElement,
  facts: CommentFacts | undefined,
  body: ReturnType<typeof richText>,
): Omit<WordComment, 'replies'> {
  const { 'w:id': number = '', 'w:author': author = '', 'w:initials': initials, 'w:date': date } = element.attributes
  // The comment's own date counts only when the companion part gives no UTC date. If the chosen
  // one can't be read, the comment is marked as undated.
  const createdAt = timeOf(facts?.dateUtc ?? date)
  return {
    id: commentIdOf(number),
    author,
    ...(initials !== undefined && { initials }),
    ...(createdAt === undefined ? { undated: true } : { createdAt }),
    ...(facts?.dateUtc !== undefined && { dateUtc: facts.dateUtc }),
    text: richTextOf(body),
    body,
    resolved: facts?.isDone ?? false,
    ...(facts?.durableId !== undefined && { durableId: facts.durableId }),
    sourceId: number,
  }
}

/**
 * People stay in file order. One without presence information keeps just the author's name, and a
 * missing part gives an empty list.
 */
export function readPeople(context: ReadContext, mainPath: string): readonly CommentPerson[] {
  const path = context.file.relatedPart(mainPath, 'people')
  const source = path && context.file.load(path)
  if (!source) return []
  return childrenNamed(parseElement(source), 'w15:person').map((person) => {
    const presence = childOf(person, 'w15:presenceInfo')?.attributes
    return {
      author: person.attributes['w15:author'] ?? '',
      ...(presence?.['w15:providerId'] !== undefined && { providerId: presence['w15:providerId'] }),
      ...(presence?.['w15:userId'] !== undefined && { userId: presence['w15:userId'] }),
    }
  })
}
