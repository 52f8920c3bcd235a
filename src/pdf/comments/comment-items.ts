/*
 * Turns the flat list of comments into display items, in three steps: order them depth first, find
 * each one's root, then derive the rights from the comment, its root and its answers. Parent ids
 * come from the file and may be missing or circular, so each walk along them remembers where it
 * has been.
 */
import type { CommentItem } from '@/ui/canvas'
import type { PdfComment } from '../editing/records'

/** Comments by threads, each followed by its answers, with what may be done to them. */
export function toPdfCommentItems(
  comments: readonly PdfComment[],
  unnamedAuthor: string,
  readonly: boolean,
): CommentItem[] {
  const byId = new Map(comments.map((comment) => [comment.id, comment]))
  const answersOf = (id: string) => comments.filter(({ parentId }) => parentId === id)
  const order: PdfComment[] = []
  const placed = new Set<string>()
  const place = (comment: PdfComment) => {
    // Ends the recursion in a circle, and lets the second pass over the list skip what already has
    // its place.
    if (placed.has(comment.id)) return
    placed.add(comment.id)
    order.push(comment)
    answersOf(comment.id).forEach(place)
  }
  // A comment whose parent isn't in the list starts a thread of its own.
  for (const comment of comments) if (!comment.parentId || !byId.has(comment.parentId)) place(comment)
  // What is left answers itself in a circle.
  comments.forEach(place)

  const rootOf = (comment: PdfComment): PdfComment => {
    const seen = new Set<string>()
    let root = comment
    while (root.parentId && byId.has(root.parentId) && !seen.has(root.id)) {
      seen.add(root.id)
      root = byId.get(root.parentId)!
    }
    return root
  }
  // Deleting is allowed only if the comment and everything below it are editable. An id seen
  // before counts as free, so a circle ends and the others decide.
  const isFree = (comment: PdfComment, seen = new Set<string>()): boolean => {
    if (seen.has(comment.id)) return true
    seen.add(comment.id)
    return comment.editable && answersOf(comment.id).every((answer) => isFree(answer, seen))
  }
  return order.map((comment, index) => {
    const root = rootOf(comment)
    const { id, parentId, contents, author, date, editable } = comment
    // The parent id is passed on only if the parent stands earlier in the result, so a reader of
    // the items never meets an answer before its parent.
    const isAnswer = parentId !== undefined && order.slice(0, index).some((earlier) => earlier.id === parentId)
    return {
      id,
      text: contents,
      authorName: author || unnamedAuthor,
      date,
      ...(isAnswer && { parentId }),
      done: root.done,
      canEdit: !readonly && editable,
      canDelete: !readonly && isFree(comment),
      canReply: !readonly && root.editable && !root.done,
      canResolve: !readonly && editable && root === comment,
      anchorStatus: 'valid',
    }
  })
}
