/*
 * Adds, changes, removes and copies the comments of slides, and keeps the deck's list of authors
 * in step with them. A comment's id is usually its author's id, a colon and a number that counts
 * up per author across the whole deck. An id that was given beforehand wins, and its number is
 * read back out of it. Authors are looked up by name and entered in the deck before the next
 * look-up, as free ids are worked out from that list.
 */
import { KernelFailure } from '@/kernels/frame'
import type { PptxComment, PptxSlide } from '@/presentation/model'
import type { DeckEdit, GivenIds } from '../edit/deck-edit'
import { withFields } from '../edit/themed'
import type { ActionTable } from './action'

function commentOf(slide: PptxSlide, commentId: string): PptxComment {
  const comment = slide.comments?.find(({ id }) => id === commentId)
  if (!comment) throw new KernelFailure('NotFound', `The slide "${slide.id}" has no comment "${commentId}".`)
  return comment
}

/** The highest comment number of one author in the deck. */
function nextCommentNumber({ deck }: DeckEdit, authorId: string): number {
  // The number may stand in the index, in the id or in both, and the higher one counts: an index
  // of 3 with the id "2:7" gives 7.
  const numbers = deck.slides.flatMap(({ comments = [] }) =>
    comments
      .filter((one) => one.authorId === authorId)
      .map(({ id, index = 0 }) => Math.max(index, Number(/:(\d+)$/.exec(id)?.[1] ?? 0))),
  )
  // The result is one past the highest number, so an author without comments starts at 1.
  return Math.max(0, ...numbers) + 1
}

/** The id of an author by the name, or the next free one. */
function authorIdOf({ deck }: DeckEdit, name: string): string {
  const authors = deck.commentAuthors ?? {}
  const known = Object.values(authors).find((one) => one.name === name)
  if (known) return known.id
  // Ids that aren't plain digits count as -1 and never raise the result: "0", "4" and "abc" lead
  // to "5", and an empty list leads to "0".
  const numbers = Object.keys(authors).map((id) => (/^\d+$/.test(id) ? Number(id) : -1))
  return String(Math.max(-1, ...numbers) + 1)
}

/**
 * At most three letters, one per word: "Slide Review Team West" gives "SRT".
 */
const initialsOf = (name: string) =>
  name
    .split(/\s+/)
    .map((word) => word.charAt(0))
    .join('')
    .slice(0, 3)
    .toUpperCase()

/**
 * An author who is already listed keeps the name and initials on record.
 */
function noteAuthor(edit: DeckEdit, id: string, name: string, initials: string): void {
  if (edit.deck.commentAuthors?.[id]) return
  edit.updateDeck({ commentAuthors: { ...edit.deck.commentAuthors, [id]: { id, name, initials } } })
}

/** The author and the number that an id was given for. */
function partsOfId(id: string | undefined): { readonly authorId?: string; readonly number?: number } {
  // The last colon divides the id, so "a:b:12" gives the author "a:b" and the number 12.
  const [, authorId, number] = /^(.+):(\d+)$/.exec(id ?? '') ?? []
  return authorId === undefined ? {} : { authorId, number: Number(number) }
}

/** Comments for copies of slides, which may come from another deck: each by the author of its name in this one. */
export function copiedComments(
  edit: DeckEdit,
  slides: readonly Pick<PptxSlide, 'comments'>[],
  given: GivenIds,
): readonly (readonly PptxComment[] | undefined)[] {
  // The copies aren't in the deck yet, so counting there again would give the same number twice.
  // The map is shared by all slides for that reason.
  const numbers = new Map<string, number>()
  return slides.map(({ comments }) => {
    // Old ids lead to new ones within a single slide. Parents are filled in by a second pass,
    // because a reply may come before the comment it answers.
    const ids = new Map<string, string>()
    const copies = comments?.map((original) => {
      const { extensionId: _, ...comment } = original
      const { authorName = 'Author', initials = initialsOf(authorName) } = comment
      const carried = given.take()
      // The same author id can mean someone else in another deck, so it is kept only if this deck
      // lists it under the same name.
      const isKnown =
        comment.authorId !== undefined && edit.deck.commentAuthors?.[comment.authorId]?.name === authorName
      const authorId = partsOfId(carried).authorId ?? (isKnown ? comment.authorId! : authorIdOf(edit, authorName))
      noteAuthor(edit, authorId, authorName, initials)
      const index = partsOfId(carried).number ?? numbers.get(authorId) ?? nextCommentNumber(edit, authorId)
      numbers.set(authorId, index + 1)
      const id = carried ?? `${authorId}:${index}`
      ids.set(comment.id, id)
      return { ...comment, id, authorId, index }
    })
    return copies?.map((copy) => {
      const parentId = copy.parentId === undefined ? undefined : ids.get(copy.parentId)
      return { ...copy, ...(parentId !== undefined && { parentId }) }
    })
  })
}

export const commentActions: ActionTable = {
  addSlideComment(edit, action) {
    const { slideId, text, x, y, parentId, authorName = 'Author', date } = action
    const slide = edit.slide(slideId)
    const authorId = action.authorId ?? authorIdOf(edit, authorName)
    const parent = parentId === undefined ? undefined : commentOf(slide, parentId)
    // Answers name what they answer by it in the file.
    const index = partsOfId(action.id).number ?? nextCommentNumber(edit, authorId)
    const { timestamp } = { timestamp: action.timestamp ?? edit.facts.timestamp }
    // A given date wins over the timestamp; with neither, the comment gets no date.
    const written = date ?? (timestamp === undefined ? undefined : new Date(timestamp).toISOString())
    const initials = action.initials ?? edit.deck.commentAuthors?.[authorId]?.initials ?? initialsOf(authorName)
    const comment: PptxComment = {
      id: action.id ?? `${authorId}:${index}`,
      // Replies have the place of what they answer.
      x: parent?.x ?? x ?? 10,
      y: parent?.y ?? y ?? 10,
      authorId,
      authorName,
      initials,
      text,
      index,
      ...(written !== undefined && { date: written }),
      ...(parentId !== undefined && { parentId }),
    }
    noteAuthor(edit, authorId, authorName, initials)
    edit.updateSlide(slideId, { comments: [...(slide.comments ?? []), comment] })
  },

  updateSlideComment(edit, { slideId, commentId, patch }) {
    const slide = edit.slide(slideId)
    const comment = commentOf(slide, commentId)
    // A "done" of false becomes null, while a patch without "done" leaves the field out
    // altogether.
    const fields = { ...patch, ...('done' in patch && { done: patch.done || null }) }
    const next = withFields(comment, fields, undefined)
    // Direct replies share the place of their comment, so they move when it does.
    const isMoved = next.x !== comment.x || next.y !== comment.y
    const comments = slide.comments!.map((one) =>
      one === comment ? next : isMoved && one.parentId === commentId ? { ...one, x: next.x, y: next.y } : one,
    )
    edit.updateSlide(slideId, { comments })
  },

  removeSlideComment(edit, { slideId, commentId }) {
    const slide = edit.slide(slideId)
    commentOf(slide, commentId)
    const gone = new Set([commentId])
    // One pass is enough as long as replies come after what they answer: with 2 answering 1 and 3
    // answering 2, removing 1 takes all three.
    for (const { id, parentId } of slide.comments!) if (parentId !== undefined && gone.has(parentId)) gone.add(id)
    const comments = slide.comments!.filter(({ id }) => !gone.has(id))
    edit.updateSlide(slideId, { comments: comments.length > 0 ? comments : null })
  },
}
