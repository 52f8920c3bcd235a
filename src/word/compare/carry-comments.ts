import {
  type BookmarkNode,
  childrenOf,
  type CommentAnchorNode,
  type CommentReply,
  insertInlineAt,
  type InlineNode,
  inlineNodeLength,
  mapParagraphs,
  type ParagraphBlock,
  paragraphsOf,
  parseFieldInstruction,
  walkBlocks,
  walkInlineNodes,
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

/** What an anchor names: comments and bookmarks stand round words. */
const anchoredName = {
  commentAnchor: (node: InlineNode) => (node.type === 'commentAnchor' ? node.commentId : undefined),
  bookmark: (node: InlineNode) => (node.type === 'bookmark' ? node.name : undefined),
}

/** The words that comments or bookmarks stand at, paragraph by paragraph. */
function anchoredWords(
  { blocks }: WordDocument,
  type: keyof typeof anchoredName,
): ReadonlyMap<string, readonly Stretch[]> {
  const found = new Map<string, Stretch[]>()
  walkBlocks(blocks, (paragraph) => {
    if (paragraph.type !== 'paragraph') return
    const visit = (nodes: readonly InlineNode[], start: number) => {
      let from = start
      for (const node of nodes) {
        const to = from + lengthOf(node)
        const name = anchoredName[type](node)
        if (name !== undefined) {
          const all = found.get(name) ?? []
          const last = all.at(-1)
          if (last?.paragraph === paragraph) all[all.length - 1] = { ...last, to }
          else all.push({ paragraph, from, to })
          found.set(name, all)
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
  const words = anchoredWords(original, 'commentAnchor')
  const text = new AnchoredText(result, places)
  const taken = new Set(result.comments.map(({ id }) => id))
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
    const found = text.find(words.get(comment.id))
    const place = found[0]?.paragraph ?? text.paragraphs[0]
    if (!place) break
    // One word may have become another; of several paragraphs, one may be gone.
    const shown = found.filter(({ from, to, isKnown }) => from < to && (isKnown || found.length === 1))
    const anchored = shown.length > 0 ? shown : [{ paragraph: place, from: 0, to: 0 }]
    text.put(new Anchors(id, { type: 'commentAnchor', commentId: id }), anchored)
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
  return { ...result, blocks: text.blocks, comments: [...own, ...comments] }
}

/** Adds the bookmarks that only the original has and to which references of the result lead. */
export function withReferredBookmarks(
  original: WordDocument,
  result: WordDocument,
  places: ReadonlyMap<string, string>,
): WordDocument {
  const known = new Set<string>()
  const wanted = new Set<string>()
  walkInlineNodes(result.blocks, (node) => {
    if (node.type === 'bookmark') known.add(node.name)
    const target =
      node.type === 'hyperlink' ? node.anchor : node.type === 'field' && parseFieldInstruction(node.instruction).target
    if (target) wanted.add(target)
  })
  const missing = [...wanted].filter((name) => !known.has(name))
  if (missing.length === 0) return result
  const words = anchoredWords(original, 'bookmark')
  const text = new AnchoredText(result, places)
  for (const name of missing) {
    text.put(new Anchors(`word-compare-${name}`, { type: 'bookmark', name }), text.find(words.get(name)))
  }
  return { ...result, blocks: text.blocks }
}

/** A document into which anchors of the original come. */
class AnchoredText {
  readonly paragraphs: ParagraphBlock[]
  private readonly numbers: ReadonlyMap<string, number>
  private readonly changed = new Map<string, ParagraphBlock>()

  constructor(
    private readonly document: WordDocument,
    private readonly places: ReadonlyMap<string, string>,
  ) {
    this.paragraphs = [...paragraphsOf(document)]
    this.numbers = new Map(this.paragraphs.map(({ id }, index) => [id, index]))
  }

  get blocks() {
    return mapParagraphs(this.document.blocks, (paragraph) => this.changed.get(paragraph.id) ?? paragraph)
  }

  find(words: readonly Stretch[] = []) {
    return words.flatMap((stretch) => {
      const place = this.numbers.get(this.places.get(stretch.paragraph.id) ?? '')
      return place === undefined ? [] : [foundAgain(stretch, place, this.paragraphs)]
    })
  }

  put(anchors: Anchors, stretches: readonly Stretch[]): void {
    for (const { paragraph, from, to } of stretches) this.change(paragraph, (nodes) => anchors.put(nodes, from, to))
    for (const { paragraph } of stretches) this.change(paragraph, (nodes) => anchors.withRoles(nodes))
  }

  private change({ id }: ParagraphBlock, next: (nodes: readonly InlineNode[]) => readonly InlineNode[]): void {
    const index = this.numbers.get(id)!
    const paragraph = this.paragraphs[index]!
    this.changed.set(id, (this.paragraphs[index] = { ...paragraph, children: next(paragraph.children) }))
  }
}

/** Puts anchors of one comment or bookmark round stretches of text, in their order. */
class Anchors {
  private readonly ids: string[] = []

  constructor(
    private readonly name: string,
    private readonly what: Pick<CommentAnchorNode, 'type' | 'commentId'> | Pick<BookmarkNode, 'type' | 'name'>,
  ) {}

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
        inside.push(...part(a > 0 ? `-${this.name}` : '', node.text.slice(a, b)))
        if (b < node.text.length) flush()
        out.push(...part(`-after-${this.name}`, node.text.slice(b)))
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
      const at = this.ids.indexOf(node.id)
      if (at < 0) return own
      const [isFirst, isLast] = [at === 0, at === this.ids.length - 1]
      const rangeRole = isFirst && isLast ? 'single' : isFirst ? 'start' : isLast ? 'end' : 'middle'
      return { ...own, rangeRole } as InlineNode
    })
  }

  private anchor(children: readonly InlineNode[]): CommentAnchorNode | BookmarkNode {
    const { length } = this.ids
    const id = `${this.name}-anchor${length > 0 ? `-${length}` : ''}`
    this.ids.push(id)
    return { ...this.what, id, rangeRole: 'single', children }
  }
}
