/*
 * Gathers the comments of pages and shapes into one flat list and writes them into the comments
 * part, starting from the file's own part or an empty one. Entries already in the file are matched
 * by comment number and changed as little as possible; the rest are made anew, with authors added
 * when needed. The result also maps replies to the comments they answer, by the numbers finally
 * written, because numbers can change on the way.
 */
import type { VsdxComment, VsdxPage } from '@/diagram/model'
import { type EditableElement, editableFragment, EditablePart, escapeXml10Text, newEditableElement, tag } from '@/ooxml'

/**
 * Without a shape number, the comment belongs to the page itself.
 */
export interface CommentPlace {
  readonly pageId: number
  readonly shapeId: number | undefined
}

export interface WrittenComment extends CommentPlace {
  readonly comment: VsdxComment
}

/** All comments of the pages; `numberOf` gives a shape's number in the file. */
export function commentsOf(
  pages: readonly VsdxPage[],
  numberOf: (pageId: number, elementId: string) => number,
): WrittenComment[] {
  // Page by page, comments on the page come before those on its shapes; this order becomes the
  // order of the entries in the file.
  return pages.flatMap((page) => [
    ...(page.comments ?? []).map((comment) => ({ pageId: page.id, shapeId: undefined, comment })),
    ...page.elements.flatMap((element) =>
      (element.comments ?? []).map((comment) => ({ pageId: page.id, shapeId: numberOf(page.id, element.id), comment })),
    ),
  ])
}

const EMPTY =
  '<?xml version="1.0" encoding="utf-8"?>\n<Comments ShowCommentTags="1" ' +
  'xmlns="http://schemas.microsoft.com/office/visio/2012/main" ' +
  'xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships" xml:space="preserve">' +
  '<AuthorList></AuthorList><CommentList></CommentList></Comments>'

export interface CommentsPart {
  readonly text: string
  /** Each reply's number with that of the comment it answers. */
  readonly replies: ReadonlyMap<string, string>
}

/** The part with these comments. Entries that stay keep all that else is in them. */
export function writeComments(text: string | undefined, comments: readonly WrittenComment[]): CommentsPart {
  const part = new EditablePart(text ?? EMPTY)
  const { root } = part
  const authors = root.ensure('AuthorList')
  const list = root.ensure('CommentList')
  const entries = new Map(list.all('CommentEntry').map((one) => [`comment-${one.attributes.CommentID}`, one]))
  // Numbers of entries about to be dropped count too, so a new comment never takes over the number
  // of a deleted one.
  const taken = new Set(Array.from(entries.values(), (one) => Number(one.attributes.CommentID)))
  const authorId = (name: string): string => {
    const known = authors.all('AuthorEntry').find((one) => one.attributes.Name === name)
    if (known) return known.attributes.ID ?? ''
    // One above the highest ID, or 1 for the first author. The entry is inserted at once, so the
    // next comment by the same name finds it.
    const ID = Math.max(0, ...authors.all('AuthorEntry').map((one) => Number(one.attributes.ID) || 0)) + 1
    const Initials = name
      .split(/\s+/)
      .map((word) => word.charAt(0))
      .join('')
    authors.insert(newEditableElement('AuthorEntry', { Name: name, Initials, ResolutionID: '', ID }))
    return String(ID)
  }
  const used = new Set<EditableElement>()
  const written = comments.map(({ pageId, shapeId, comment }) => {
    const known = entries.get(comment.id)
    // Cuts the trailing Z and any fraction of a second: 10:20:30.123Z ends as 10:20:30.
    const Date = comment.createdAt.replace(/(?:\.\d+)?Z$/, '')
    // An entry serves one comment only, and only on its own page. A second comment with the same
    // id, or one moved to another page, gets a new entry.
    if (known && !used.has(known) && Number(known.attributes.PageID) === pageId) {
      used.add(known)
      const old = known.toString()
      const inner = escapeXml10Text(comment.text)
      const isSameText = old.replace(/^<[^>]*>|<\/[^>]*>$/g, '') === inner
      // Changed text keeps the old opening tag with its attributes; only what stands between the
      // tags is replaced.
      const next = isSameText ? known : editableFragment(`${/^<[^>]*?(?=\/?>)/.exec(old)![0]}>${inner}</CommentEntry>`)
      const isDone = next.attributes.Done === '1'
      if (isDone !== Boolean(comment.resolved)) next.set('Done', comment.resolved ? 1 : 0)
      return next
    }
    const wanted = Number(/^comment-(\d{1,9})$/.exec(comment.id)?.[1])
    // A new comment-7 keeps number 7 if it is free. With 7 taken and 9 the highest, it becomes 10.
    const CommentID = wanted && !taken.has(wanted) ? wanted : Math.max(0, ...taken) + 1
    taken.add(CommentID)
    const attributes = {
      AuthorID: authorId(comment.author),
      PageID: pageId,
      ShapeID: shapeId,
      Date,
      Done: comment.resolved ? 1 : undefined,
      CommentID,
      AutoCommentType: 0,
    }
    return editableFragment(tag('CommentEntry', attributes, escapeXml10Text(comment.text)))
  })
  // Replaces the whole list, which drops entries whose comments are gone.
  list.setChildren(written)
  const numberOf = (index: number) => written[index]!.attributes.CommentID ?? ''
  const replies = new Map<string, string>()
  // Needs all numbers settled, as a reply may stand before its parent. A parent that isn't on the
  // same page leaves the reply out of the map.
  for (const [index, { pageId, comment }] of comments.entries()) {
    const parent = comments.findIndex((one) => one.pageId === pageId && one.comment.id === comment.parentId)
    if (parent >= 0) replies.set(numberOf(index), numberOf(parent))
  }
  return { text: part.write(), replies }
}
