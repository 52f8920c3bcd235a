/*
 * Reads the deck's comment authors and the comments of a slide, bringing two forms of markup into
 * one kind of record. The root's name picks the reader: `p:cmLst` is the classic form, and other
 * roots are read as threads. Both readers build an id from author and index, so that replies can
 * point at their parent, and both take names from the authors map, which has to be read
 * beforehand.
 */
import type { PptxComment, PptxCommentAuthor } from '@/presentation/model'
import type { OpenXmlPackage } from '@/ooxml'
import { childOf, childrenNamed, defined, extensionOf, numberOf, parseElement, type XmlElement } from '../xml/element'

/** Places of comments count 576 to the inch. */
export const COMMENT_UNITS = 6

/** The extension in which comments of the older form say that they are settled. */
export const DONE_EXTENSION = '{6B0E7E3C-7D1F-4B53-9C0A-7E1B0B2B61F5}'

export function readAuthors(
  file: OpenXmlPackage,
  presentation: string,
): Readonly<Record<string, PptxCommentAuthor>> | undefined {
  const authors: Record<string, PptxCommentAuthor> = {}
  for (const { kind, partPath } of file.loadRelationships(presentation)) {
    // Authors of both forms go into one map. Where an id occurs twice, the later entry replaces
    // the earlier one.
    if ((kind !== 'commentAuthors' && kind !== 'authors') || partPath === undefined) continue
    for (const { attributes } of parseElement(file.load(partPath)!).children) {
      const { id, name, initials } = attributes
      if (id !== undefined) authors[id] = defined({ id, name, initials })
    }
  }
  return Object.keys(authors).length > 0 ? authors : undefined
}

type Authors = Readonly<Record<string, PptxCommentAuthor>> | undefined

/** The comments of a slide, in either form that files have. */
export function readComments(source: string, authors: Authors): PptxComment[] {
  const root = parseElement(source)
  return root.name === 'p:cmLst' ? readClassic(root, authors) : readThreaded(root, authors)
}

/**
 * An author that the map lacks still leaves the id, with name and initials undefined, so the
 * comment is kept.
 */
const authorOf = (authors: Authors, authorId: string) => {
  const author = authors?.[authorId]
  return { authorId, authorName: author?.name, initials: author?.initials }
}

/** The file has the clock of the author, and sometimes its distance from the world's in minutes. */
function worldTime(date: string | undefined, bias: number | undefined): string | undefined {
  // A bias of 60 turns 10:00 into 11:00 UTC. Without a bias, or where the date can't be parsed
  // with a `Z` added (as when it ends in one already), the result is NaN and the date is returned
  // as written.
  const time = bias === undefined ? NaN : Date.parse(`${date}Z`) + bias * 60_000
  return Number.isNaN(time) ? date : new Date(time).toISOString()
}

/**
 * The parent's id is put together from its author and idx in the same pattern as the comment's own
 * id, so the two match as strings without a lookup.
 */
function readClassic(root: XmlElement, authors: Authors): PptxComment[] {
  return childrenNamed(root, 'p:cm').map((comment, order) => {
    // Without an idx, the comment's place counted from 1 stands in: the third comment, by author
    // 2, becomes `2:3`.
    const { authorId = '0', dt, idx = String(order + 1) } = comment.attributes
    const place = childOf(comment, 'p:pos')?.attributes
    const threading = extensionOf(comment, 'p15:threadingInfo')
    const parent = childOf(threading, 'p15:parentCm')?.attributes
    const done = childOf(comment, 'p:extLst')?.children.find(({ attributes }) => attributes.uri === DONE_EXTENSION)
    return defined({
      id: `${authorId}:${idx}`,
      x: (numberOf(place?.x) ?? 0) / COMMENT_UNITS,
      y: (numberOf(place?.y) ?? 0) / COMMENT_UNITS,
      ...authorOf(authors, authorId),
      text: childOf(comment, 'p:text')?.text ?? '',
      date: worldTime(dt, numberOf(threading?.attributes.timeZoneBias)),
      done: done ? true : undefined,
      parentId: parent && `${parent.authorId}:${parent.idx}`,
      index: numberOf(idx),
    })
  })
}

/**
 * Children without an `a:t` add nothing. Line breaks and the ends of paragraphs both become a
 * newline.
 */
const plainText = (body: XmlElement | undefined): string =>
  childrenNamed(body, 'a:p')
    .map((paragraph) =>
      paragraph.children.map((child) => (child.name === 'a:br' ? '\n' : (childOf(child, 'a:t')?.text ?? ''))).join(''),
    )
    .join('\n')

function readThreaded(root: XmlElement, authors: Authors): PptxComment[] {
  const comments: PptxComment[] = []
  // The index counts the whole list, replies included: a thread with two replies takes 1 to 3 and
  // the next one starts at 4. Replies stand where their parent stands.
  const add = (element: XmlElement, parent?: PptxComment): PptxComment => {
    const { id, authorId = '', created, status } = element.attributes
    const place = childOf(element, 'p188:pos')?.attributes
    const index = comments.length + 1
    const comment: PptxComment = defined({
      id: `${authorId}:${index}`,
      x: parent?.x ?? (numberOf(place?.x) ?? 0) / 9525,
      y: parent?.y ?? (numberOf(place?.y) ?? 0) / 9525,
      ...authorOf(authors, authorId),
      text: plainText(childOf(element, 'p188:txBody')),
      date: worldTime(created, 0),
      done: status === 'resolved' || status === 'closed' ? true : undefined,
      extensionId: id,
      parentId: parent?.id,
      index,
    })
    comments.push(comment)
    return comment
  }
  // A comment is added before its replies, because they need its id and place. Each thread
  // therefore stays together in the list.
  for (const element of childrenNamed(root, 'p188:cm')) {
    const comment = add(element)
    for (const reply of childrenNamed(childOf(element, 'p188:replyLst'), 'p188:reply')) add(reply, comment)
  }
  return comments
}
