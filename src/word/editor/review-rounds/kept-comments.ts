import {
  collectCommentAnchors,
  type CommentAnchorNode,
  type DocxCommand,
  inlineLength,
  mapParagraphs,
  paragraphsOf,
  planDocumentRestore,
  splitInlines,
  type WordComment,
  type WordDocument,
  type WordPosition,
} from '@/word/model'

/** Where a place of one document is in a later one: in the paragraph that is left, or in the nearest one. */
function placeIn(
  after: WordDocument,
  before: WordDocument,
  { blockId, offset }: WordPosition,
): WordPosition | undefined {
  const places = new Map(paragraphsOf(before).map(({ id }, index) => [id, index]))
  const wanted = places.get(blockId) ?? -1
  const far = (id: string) => (id === blockId ? -1 : Math.abs((places.get(id) ?? -1) - wanted))
  const [nearest] = paragraphsOf(after).toSorted((a, b) => far(a.id) - far(b.id))
  return nearest && { blockId: nearest.id, offset: Math.min(offset, inlineLength(nearest.children)) }
}

/**
 * Brings comments back whose text has gone since, such as by accepting its deletion: each stands at the point where that
 * was. Nothing when all of them are there.
 */
export function restoreComments(
  comments: readonly WordComment[],
  before: WordDocument,
  after: WordDocument,
): DocxCommand | undefined {
  const anchors = collectCommentAnchors(before.blocks)
  let { blocks } = after
  const restored = comments.flatMap((comment): WordComment[] => {
    const known = after.comments.find(({ id }) => id === comment.id)
    if (known) return [known]
    const range = anchors.get(comment.id)?.range
    const at = range && placeIn(after, before, range.anchor)
    if (!at) return []
    const mark: CommentAnchorNode = {
      id: `${comment.id}-retained-point`,
      type: 'commentAnchor',
      commentId: comment.id,
      rangeRole: 'single',
      children: [],
    }
    blocks = mapParagraphs(blocks, (paragraph) => {
      if (paragraph.id !== at.blockId) return paragraph
      const [start, rest] = splitInlines(paragraph.children, at.offset)
      return { ...paragraph, children: [...start, mark, ...rest] }
    })
    return [{ ...comment, range: { anchor: at, focus: at } }]
  })
  if (blocks === after.blocks) return undefined
  const changed = blocks.flatMap((block, index) => (block === after.blocks[index] ? [] : [block.id]))
  const plan = planDocumentRestore({ ...after, blocks, comments: restored }, after, new Set(changed))
  return { type: 'document.restore', plan: { ...plan, expectedBodyIds: after.blocks.map(({ id }) => id) } }
}
