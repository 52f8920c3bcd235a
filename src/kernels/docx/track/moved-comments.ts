/*
 * Carries comments over from text that is about to go to an equal stretch of text that stays. It
 * reads the pending revisions from the document, so it has to run while they still stand there;
 * `goes` tells which of them lose their text. A first pass over all paragraphs collects the
 * changed stretches and the places of comments. Each comment left without staying words is then
 * merged into its twin, or anchored anew on the matching stretch if it has none.
 */
import {
  childrenOf,
  type CommentReply,
  type InlineNode,
  inlineText,
  type ParagraphBlock,
  paragraphsOf,
  type RangeRole,
  type RevisionNode,
  type WordComment,
} from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { cutText } from '../edit/inline-edit'
import { unwrapNodes } from '../edit/inline-nodes'

/** By letters of a paragraph, struck ones included. */
interface Stretch {
  readonly blockId: string
  readonly from: number
  readonly to: number
}

interface ChangedStretch extends Stretch {
  readonly text: string
  readonly goes: boolean
  /** What comments in it are about. */
  readonly comments: ReadonlyMap<string, Stretch>
}

/** Fields are never cut. */
const partsOf = (node: InlineNode) => (node.type === 'field' ? undefined : childrenOf(node))

/** Text that goes now, and text of pending changes that stays, each in one piece. */
function changedStretches(
  { id: blockId, children }: ParagraphBlock,
  goes: (change: RevisionNode) => boolean,
  /** Hears of the places of comments, and of those that are about words which stay. */
  note: (commentId: string, hasWords: boolean) => void,
): readonly ChangedStretch[] {
  const stretches: (Omit<ChangedStretch, 'comments'> & { readonly comments: Map<string, Stretch> })[] = []
  // Counts the letters of the whole paragraph, unchanged and struck ones too, as `wrapLetters`
  // does; the offsets of both have to agree.
  let at = 0
  const visit = (nodes: readonly InlineNode[], comments: readonly string[], state: 'goes' | 'stays' | undefined) => {
    for (const node of nodes) {
      const inner = partsOf(node)
      if (inner) {
        // A change of format leaves the text in place, so it opens no stretch. Inside a change
        // that goes, nested changes aren't asked about, since they go with it.
        const isChange = node.type === 'revision' && node.changeType !== 'format' && state !== 'goes'
        const about = node.type === 'commentAnchor' ? [...comments, node.commentId] : comments
        if (node.type === 'commentAnchor') note(node.commentId, false)
        visit(inner, about, isChange ? (goes(node) ? 'goes' : 'stays') : state)
        continue
      }
      const text = inlineText([node])
      const from = at
      at += text.length
      if (state !== 'goes') for (const id of comments) note(id, true)
      if (!state) continue
      const last = stretches.at(-1)
      // Leaves that touch and share the same fate make one stretch, so text split up by formats
      // can still be compared as a whole.
      const continues = last?.to === from && last.goes === (state === 'goes')
      const own = continues ? last.comments : new Map<string, Stretch>()
      // The range starts at the comment's first leaf and grows with later ones: leaves at 3 to 5
      // and 5 to 9 give 3 to 9.
      for (const id of comments) own.set(id, { blockId, from: own.get(id)?.from ?? from, to: at })
      const next = { blockId, from, to: at, text, goes: state === 'goes', comments: own }
      if (continues) stretches[stretches.length - 1] = { ...next, from: last.from, text: last.text + text }
      else stretches.push(next)
    }
  }
  visit(children, [], undefined)
  return stretches
}

function wrapLetters(
  nodes: readonly InlineNode[],
  { from, to }: Stretch,
  wrap: (node: InlineNode) => InlineNode,
): InlineNode[] {
  let at = 0
  const visit = (list: readonly InlineNode[]): InlineNode[] =>
    list.flatMap((node) => {
      const inner = partsOf(node)
      if (inner) return [{ ...node, children: visit(inner) } as InlineNode]
      const start = at
      at += inlineText([node]).length
      // The range is clipped to this leaf and counted from its start: for a leaf at 10 to 20 and a
      // range of 14 to 17, `first` is 4 and `end` is 7, so three letters are wrapped.
      const [first, end] = [Math.max(from, start) - start, Math.min(to, at) - start]
      if (first >= end) return [node]
      // Leaves other than text can't be cut and are wrapped whole, even if the range covers them
      // in part.
      if (node.type !== 'text') return [wrap(node)]
      const [before, rest] = cutText(node, first)
      const [middle, after] = cutText(rest, end - first)
      return [...(before.text ? [before] : []), wrap(middle), ...(after.text ? [after] : [])]
    })
  return visit(nodes)
}

/** What a comment has in common with its copy. */
const keyOf = ({ author, createdAt, text }: CommentReply) => JSON.stringify([author, createdAt, text])

/**
 * Text that is moved while changes are tracked stands in two places until one of them goes. What was said there meanwhile
 * goes over to the other one.
 */
export function keepMovedComments(edit: DocumentEdit, goes: (change: RevisionNode) => boolean): void {
  const comments = edit.get('comments')
  if (comments.length === 0) return
  const staying = new Set<string>()
  const places = new Map<string, Set<string>>()
  const stretches = paragraphsOf(edit.document).flatMap((paragraph) =>
    changedStretches(paragraph, goes, (id, hasWords) => {
      places.set(id, (places.get(id) ?? new Set()).add(paragraph.id))
      if (hasWords) staying.add(id)
    }),
  )
  const going = stretches.filter((one) => one.goes)
  for (const comment of comments) {
    const blockIds = places.get(comment.id)
    if (!blockIds || staying.has(comment.id)) continue
    // A twin has to be among the staying comments, so a comment can't be found as its own twin.
    const twin = comments.find((one) => staying.has(one.id) && keyOf(one) === keyOf(comment))
    if (!twin) {
      if (going.some((one) => one.comments.has(comment.id))) move(edit, comment.id, going, stretches)
      continue
    }
    // The list is read again instead of using `comments`, as earlier rounds may have joined or
    // removed threads.
    edit.set(
      'comments',
      edit.get('comments').map((thread) => (thread.id === twin.id ? joined(thread, comment) : thread)),
    )
    edit.affected.add(twin.id)
    // A comment on deleted words stays at their place, but this one has gone with them.
    remove(edit, comment.id, blockIds)
  }
}

/** The thread of a copy with what was said and decided in the other one, and what hosts know that by. */
function joined(thread: WordComment, { replies = [], resolved, externalId }: WordComment): WordComment {
  // Replies are compared by content, so those copied along with the thread aren't added twice.
  const known = new Set(thread.replies?.map(keyOf))
  const missing = replies.filter((reply) => !known.has(keyOf(reply)))
  return {
    ...thread,
    ...(missing.length > 0 && { replies: [...(thread.replies ?? []), ...missing] }),
    ...(resolved && { resolved }),
    ...(externalId !== undefined && thread.externalId === undefined && { externalId }),
  }
}

/**
 * `blockIds` holds each paragraph with an anchor of the comment, even one without words, so no
 * anchor outlives the thread.
 */
function remove(edit: DocumentEdit, commentId: string, blockIds: ReadonlySet<string>): void {
  for (const id of blockIds) {
    const paragraph = edit.paragraph(id)
    const isPlace = (node: InlineNode) => node.type === 'commentAnchor' && node.commentId === commentId
    edit.setContent(paragraph, unwrapNodes(paragraph.children, isPlace))
  }
  edit.set(
    'comments',
    edit.get('comments').filter(({ id }) => id !== commentId),
  )
  edit.affected.add(commentId)
}

function move(
  edit: DocumentEdit,
  commentId: string,
  going: readonly ChangedStretch[],
  stretches: readonly ChangedStretch[],
): void {
  const places = going.flatMap((stretch): Stretch[] => {
    const about = stretch.comments.get(commentId)
    const text = stretch.text.trim()
    // Blank text matches nothing. Otherwise the first staying stretch with the same trimmed text
    // is taken.
    const other = about && text && stretches.find((one) => !one.goes && one.text.trim() === text)
    if (!other) return []
    // Only the spaces at its ends may differ.
    const shift = other.from + other.text.indexOf(text) - stretch.from - stretch.text.indexOf(text)
    // If " abc" goes at 20 and "abc" stays at 50, the shift is 29. A comment on 20 to 24 would
    // land on 49 to 53 and is clipped to 50, because the leading space has no counterpart.
    const [from, to] = [Math.max(about.from + shift, other.from), Math.min(about.to + shift, other.to)]
    return from < to ? [{ blockId: other.blockId, from, to }] : []
  })
  // This first pass only counts the pieces and changes nothing: the role of an anchor depends on
  // how many there are over all places.
  const pieces: InlineNode[] = []
  for (const place of places) {
    wrapLetters(edit.paragraph(place.blockId).children, place, (node) => {
      pieces.push(node)
      return node
    })
  }
  let index = 0
  const anchored = (node: InlineNode): InlineNode => {
    const last = pieces.length - 1
    const rangeRole: RangeRole = last === 0 ? 'single' : index === 0 ? 'start' : index === last ? 'end' : 'middle'
    index++
    const id = edit.ids.next('node')
    return { id, type: 'commentAnchor', commentId, ...(last > 0 && { rangeRole }), children: [node] }
  }
  for (const place of places) {
    // The paragraph is fetched anew for each place, so that a second one in it builds on the
    // anchors just set. Anchors add no letters, and the offsets still hold.
    const paragraph = edit.paragraph(place.blockId)
    edit.setContent(paragraph, wrapLetters(paragraph.children, place, anchored))
  }
}
