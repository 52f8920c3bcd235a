import {
  childrenOf,
  type CommentAnchorNode,
  type CommentReply,
  insertInlineAt,
  type InlineNode,
  inlineNodeLength,
  mapParagraphs,
  type ParagraphBlock,
  paragraphsOf,
  walkBlocks,
  type WordComment,
  type WordDocument,
} from '@/word/model'
import { wholeScope } from './scope'
import { diffTokens, similarity, type Token, Tokenizer } from './tokens'

/** A stretch of a paragraph. Its places count deleted text, too: comments on struck words keep them. */
interface Stretch {
  readonly paragraph: ParagraphBlock
  readonly from: number
  readonly to: number
}

const tokenizer = new Tokenizer(wholeScope, 'word')

const partsOf = (node: InlineNode) => (node.type === 'field' ? undefined : childrenOf(node))

const lengthOf = (node: InlineNode): number =>
  partsOf(node)?.reduce((sum, child) => sum + lengthOf(child), 0) ?? inlineNodeLength(node)

/** What stands in a paragraph, deleted text included. Where a change begins or ends, so does a token. */
function tokensOf(nodes: readonly InlineNode[]): readonly Token[] {
  const tokens: Token[] = []
  let plain: InlineNode[] = []
  const flush = () => tokens.push(...tokenizer.inlines(plain.splice(0)))
  const visit = (node: InlineNode) => {
    const parts = partsOf(node)
    if (!parts) return plain.push(node)
    if (node.type === 'revision') flush()
    parts.forEach(visit)
    if (node.type === 'revision') flush()
  }
  nodes.forEach(visit)
  flush()
  return tokens
}

/** The words that comments stand at, paragraph by paragraph. */
function commentedWords({ blocks }: WordDocument): ReadonlyMap<string, readonly Stretch[]> {
  const found = new Map<string, Stretch[]>()
  walkBlocks(blocks, (paragraph) => {
    if (paragraph.type !== 'paragraph') return
    const visit = (nodes: readonly InlineNode[], start: number) => {
      let from = start
      for (const node of nodes) {
        const to = from + lengthOf(node)
        if (node.type === 'commentAnchor') {
          const all = found.get(node.commentId) ?? []
          const last = all.at(-1)
          if (last?.paragraph === paragraph) all[all.length - 1] = { ...last, to }
          else all.push({ paragraph, from, to })
          found.set(node.commentId, all)
        }
        visit(partsOf(node) ?? [], from)
        from = to
      }
    }
    visit(paragraph.children, 0)
  })
  return found
}

/** Paragraphs that were cut in two or joined may have the words a little further up or down. */
const NEAR = 3

/** The same words where they stand now: mostly in the paragraph that their own one became. */
function foundAgain(words: Stretch, place: number, paragraphs: readonly ParagraphBlock[]) {
  const textOf = ({ paragraph, from, to }: Stretch) => {
    let at = 0
    return tokensOf(paragraph.children).filter(({ length }) => (at += length) > from && at <= to)
  }
  const sought = textOf(words)
  let best = foundIn(paragraphs[place]!, words)
  let most = similarity(sought, textOf(best))
  for (let away = 1; away <= NEAR && most < 1; away++) {
    for (const paragraph of [paragraphs[place - away], paragraphs[place + away]]) {
      const found = paragraph && foundIn(paragraph, words)
      const value = found ? similarity(sought, textOf(found)) : 0
      if (value > most) [best, most] = [found!, value]
    }
  }
  return { ...best, isKnown: most > 0 }
}

/** The same words in another form of their paragraph, with what stands in the place of those that aren't there. */
function foundIn(paragraph: ParagraphBlock, { paragraph: { children }, from, to }: Stretch): Stretch {
  const differences = diffTokens(tokensOf(children), tokensOf(paragraph.children))
  const placeOf = (at: number, isEnd: boolean) => {
    let shift = 0
    for (const { from: start, to: end, revisedFrom, revisedTo } of differences) {
      if (isEnd ? start >= at : start > at) break
      if (isEnd ? at <= end : at < end) return isEnd ? revisedTo : revisedFrom
      shift = revisedTo - end
    }
    return at + shift
  }
  const start = placeOf(from, false)
  return { paragraph, from: start, to: from < to ? Math.max(start, placeOf(to, true)) : start }
}

/**
 * What two records of one comment have in common. Files keep whole seconds, and name comments when they are written: other
 * copies may have given the same name to another one.
 */
function identitiesOf({ durableId, author, createdAt, text }: WordComment): readonly string[] {
  const origin = [author, createdAt === undefined ? '' : Math.floor(createdAt / 1000)]
  const named = durableId === undefined ? [] : [JSON.stringify([durableId, ...origin])]
  return [...named, JSON.stringify([...origin, text])]
}

/** Finds the comment of one document that is also in another one. */
export function findSameComment<Comment extends WordComment>(comments: readonly Comment[]) {
  const known = new Map(comments.toReversed().flatMap((comment) => identitiesOf(comment).map((key) => [key, comment])))
  return (comment: WordComment): Comment | undefined =>
    identitiesOf(comment)
      .map((key) => known.get(key))
      .find(Boolean)
}

/** A comment with further answers, each in its time, but for those that it has already. */
export function withReplies(comment: WordComment, given: readonly CommentReply[] = []): WordComment {
  const known = findSameComment(comment.replies ?? [])
  const added = given.filter((reply) => !known(reply))
  if (added.length === 0) return comment
  const replies = [...(comment.replies ?? [])]
  let number = replies.length
  for (const { sourceId: _, ...reply } of added) {
    let id = ''
    do id = `${comment.id}-merged-${++number}`
    while (replies.some((one) => one.id === id))
    const next = replies.findIndex(({ createdAt = 0 }) => createdAt > (reply.createdAt ?? Infinity))
    replies.splice(next < 0 ? replies.length : next, 0, { ...reply, id })
  }
  return { ...comment, replies }
}

/**
 * Adds the comments that only the original has, each where its text stands now, or at the start when that is left out, and
 * what it has answered to the others. `places` tells where paragraphs of the original are in the result.
 */
export function withComments(
  original: WordDocument,
  result: WordDocument,
  places: ReadonlyMap<string, string>,
): WordDocument {
  const sameAs = findSameComment(result.comments)
  const words = commentedWords(original)
  const paragraphs = [...paragraphsOf(result)]
  const numbers = new Map(paragraphs.map(({ id }, index) => [id, index]))
  const taken = new Set(result.comments.map(({ id }) => id))
  const changed = new Map<string, ParagraphBlock>()
  const answered = new Map<string, WordComment>()
  const comments: WordComment[] = []
  let number = 0
  for (const comment of original.comments) {
    const same = sameAs(comment)
    if (same) {
      answered.set(same.id, withReplies(answered.get(same.id) ?? same, comment.replies))
      continue
    }
    let id = ''
    do id = `word-compare-comment-${++number}`
    while (taken.has(id))
    const found = (words.get(comment.id) ?? []).flatMap((stretch) => {
      const place = numbers.get(places.get(stretch.paragraph.id) ?? '')
      return place === undefined ? [] : [foundAgain(stretch, place, paragraphs)]
    })
    const place = found[0]?.paragraph ?? paragraphs[0]
    if (!place) break
    // One word may have become another; of several paragraphs, one may be gone.
    const shown = found.filter(({ from, to, isKnown }) => from < to && (isKnown || found.length === 1))
    const anchored = shown.length > 0 ? shown : [{ paragraph: place, from: 0, to: 0 }]
    const anchors = new CommentAnchors(id)
    const change = ({ id: blockId }: ParagraphBlock, next: (nodes: readonly InlineNode[]) => readonly InlineNode[]) => {
      const index = numbers.get(blockId)!
      paragraphs[index] = { ...paragraphs[index]!, children: next(paragraphs[index]!.children) }
      changed.set(blockId, paragraphs[index])
    }
    for (const { paragraph, from, to } of anchored) change(paragraph, (nodes) => anchors.put(nodes, from, to))
    for (const { paragraph } of anchored) change(paragraph, (nodes) => anchors.withRoles(nodes))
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
  const own = result.comments.map((comment) => answered.get(comment.id) ?? comment)
  if (comments.length === 0 && own.every((comment, at) => comment === result.comments[at])) return result
  const withAnchors = (paragraph: ParagraphBlock) => changed.get(paragraph.id) ?? paragraph
  return { ...result, blocks: mapParagraphs(result.blocks, withAnchors), comments: [...own, ...comments] }
}

/** Puts anchors of one comment round stretches of text, in their order. */
class CommentAnchors {
  private count = 0

  constructor(private readonly commentId: string) {}

  put(nodes: readonly InlineNode[], from: number, to: number): readonly InlineNode[] {
    if (from === to) return insertInlineAt(nodes, from, this.anchor([]))
    const out: InlineNode[] = []
    const inside: InlineNode[] = []
    const flush = () => void (inside.length > 0 && out.push(this.anchor(inside.splice(0))))
    let start = 0
    for (const node of nodes) {
      const end = start + lengthOf(node)
      const parts = partsOf(node)
      const [a, b] = [Math.max(0, from - start), Math.min(end, to) - start]
      if (end <= from || start >= to) {
        flush()
        out.push(node)
      } else if (parts && b - a < end - start) {
        flush()
        out.push({ ...node, children: this.put(parts, a, b) } as InlineNode)
      } else if (node.type === 'text') {
        const part = (name: string, text: string) => (text ? [{ ...node, id: `${node.id}${name}`, text }] : [])
        out.push(...part('', node.text.slice(0, a)))
        inside.push(...part(a > 0 ? `-${this.commentId}` : '', node.text.slice(a, b)))
        if (b < node.text.length) flush()
        out.push(...part(`-after-${this.commentId}`, node.text.slice(b)))
      } else inside.push(node)
      start = end
    }
    flush()
    return out
  }

  /** Where each of them begins or ends, once all have been put. */
  withRoles(nodes: readonly InlineNode[]): readonly InlineNode[] {
    return nodes.map((node) => {
      const children = childrenOf(node)
      if (!children) return node
      const own = { ...node, children: this.withRoles(children) } as InlineNode
      if (node.type !== 'commentAnchor' || node.commentId !== this.commentId) return own
      const isFirst = node.id === this.idOf(0)
      const isLast = node.id === this.idOf(this.count - 1)
      const rangeRole = isFirst && isLast ? 'single' : isFirst ? 'start' : isLast ? 'end' : 'middle'
      return { ...own, rangeRole } as InlineNode
    })
  }

  private anchor(children: readonly InlineNode[]): CommentAnchorNode {
    return {
      id: this.idOf(this.count++),
      type: 'commentAnchor',
      commentId: this.commentId,
      rangeRole: 'single',
      children,
    }
  }

  private idOf(index: number): string {
    return `${this.commentId}-anchor${index > 0 ? `-${index}` : ''}`
  }
}
