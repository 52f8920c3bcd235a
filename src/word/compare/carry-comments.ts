import {
  childrenOf,
  collectCommentAnchors,
  type CommentAnchorNode,
  findParagraph,
  insertInlineAt,
  type InlineNode,
  inlineNodeLength,
  mapParagraphs,
  type ParagraphBlock,
  paragraphsOf,
  paragraphText,
  type TextRange,
  type WordComment,
  type WordDocument,
} from '@/word/model'
import { spanText } from './span-text'

function rangeText(document: WordDocument, range: TextRange): string {
  const paragraphs = paragraphsOf(document)
  const placeOf = (blockId: string) => paragraphs.findIndex(({ id }) => id === blockId)
  const [first, last] = [placeOf(range.anchor.blockId), placeOf(range.focus.blockId)]
  if (first < 0 || last < first) return ''
  const start = { paragraph: 0, offset: range.anchor.offset }
  const end = { paragraph: last - first, offset: range.focus.offset }
  return spanText(paragraphs.slice(first, last + 1).map(paragraphText), start, end)
}

/** What two records of one comment have in common. Files keep whole seconds, and name comments when they are written. */
const identitiesOf = ({ durableId, author, createdAt, text }: WordComment): readonly string[] => [
  ...(durableId === undefined ? [] : [durableId]),
  [author, createdAt === undefined ? '' : Math.floor(createdAt / 1000), text].join('\u0000'),
]

/** Finds the comment of one document that is also in another one. */
export function findSameComment<Comment extends WordComment>(comments: readonly Comment[]) {
  const known = new Map(comments.toReversed().flatMap((comment) => identitiesOf(comment).map((key) => [key, comment])))
  return (comment: WordComment): Comment | undefined =>
    identitiesOf(comment)
      .map((key) => known.get(key))
      .find(Boolean)
}

/**
 * Adds the comments that only the original has, each where its text stands now, or at the start when that is left out.
 * `places` tells where paragraphs of the original are in the result.
 */
export function withComments(
  original: WordDocument,
  result: WordDocument,
  places: ReadonlyMap<string, string>,
): WordDocument {
  const sameAs = findSameComment(result.comments)
  const anchors = collectCommentAnchors(original.blocks)
  const taken = new Set(result.comments.map(({ id }) => id))
  const changed = new Map<string, ParagraphBlock>()
  const comments: WordComment[] = []
  const [first] = paragraphsOf(result)
  let number = 0
  for (const comment of original.comments) {
    if (sameAs(comment)) continue
    const range = anchors.get(comment.id)?.range
    const place = range && findParagraph(result, places.get(range.anchor.blockId) ?? '')
    const target = place ?? first
    if (!target) break
    const paragraph = changed.get(target.id) ?? target
    let id = ''
    do id = `word-compare-comment-${++number}`
    while (taken.has(id))
    const text = place ? rangeText(original, range!).split('\n')[0]! : ''
    const start = text ? Math.max(0, paragraphText(paragraph).indexOf(text)) : 0
    const end = text && paragraphText(paragraph).startsWith(text, start) ? start + text.length : start
    changed.set(paragraph.id, { ...paragraph, children: anchorText(paragraph.children, start, end, id) })
    const { sourceId: _, headerFooter: __, range: ___, ...rest } = comment
    comments.push({
      ...rest,
      id,
      ...(comment.replies && {
        replies: comment.replies.map(({ sourceId: ____, ...reply }, index) => ({
          ...reply,
          id: `${id}-reply-${index + 1}`,
        })),
      }),
    })
  }
  if (comments.length === 0) return result
  const withAnchors = (paragraph: ParagraphBlock) => changed.get(paragraph.id) ?? paragraph
  return { ...result, blocks: mapParagraphs(result.blocks, withAnchors), comments: [...result.comments, ...comments] }
}

/** Puts a comment's anchor round some text. What the text lies only partly in is taken in whole. */
function anchorText(nodes: readonly InlineNode[], from: number, to: number, commentId: string): readonly InlineNode[] {
  const anchorOf = (children: readonly InlineNode[]): CommentAnchorNode => {
    return { id: `${commentId}-anchor`, type: 'commentAnchor', commentId, rangeRole: 'single', children }
  }
  if (from === to) return insertInlineAt(nodes, from, anchorOf([]))
  const inside: InlineNode[] = []
  const out: InlineNode[] = []
  let start = 0
  for (const node of nodes) {
    const end = start + inlineNodeLength(node)
    const children = childrenOf(node)
    if (children && node.type !== 'field' && start <= from && to <= end && end > start) {
      const inner = anchorText(children, from - start, to - start, commentId)
      return nodes.map((one) => (one === node ? ({ ...node, children: inner } as InlineNode) : one))
    }
    if (end <= from || start >= to) {
      if (start >= to && inside.length > 0) out.push(anchorOf(inside.splice(0)))
      out.push(node)
    } else if (node.type === 'text') {
      const [a, b] = [Math.max(0, from - start), Math.min(node.text.length, to - start)]
      if (a > 0) out.push({ ...node, text: node.text.slice(0, a) })
      inside.push({ ...node, id: `${node.id}-${commentId}`, text: node.text.slice(a, b) })
      if (b < node.text.length) {
        out.push(anchorOf(inside.splice(0)), { ...node, id: `${node.id}-after-${commentId}`, text: node.text.slice(b) })
      }
    } else inside.push(node)
    start = end
  }
  return inside.length > 0 ? [...out, anchorOf(inside)] : out
}
