import { childrenOf, type CommentAnchorNode, type InlineNode, type RangeRole } from '@/word/model'
import type { ReadContext } from './context'

/** The model's id of a comment, from its number in the package. */
export const commentIdOf = (number: string) => `word-comment-${number}`

const isMark = (node: InlineNode) =>
  node.sourceType === 'commentRangeStart' ||
  node.sourceType === 'commentRangeEnd' ||
  node.sourceType === 'commentReference'

const holdsMark = (node: InlineNode): boolean => isMark(node) || (childrenOf(node)?.some(holdsMark) ?? false)

/**
 * Puts anchors round the text that comments stand at, in place of the marks of the file. A range that goes over several
 * paragraphs or containers becomes several anchors.
 */
export function anchorComments(context: ReadContext, nodes: readonly InlineNode[]): readonly InlineNode[] {
  const anchored = anchorWithin(context, nodes)
  // A range that begins at the paragraph's end takes that in.
  const begun = [...context.openComments].flatMap(([id, state]) => {
    if (state.hasBegun) return []
    state.hasBegun = true
    return anchorOf(context, id, 'start', [])
  })
  return begun.length > 0 ? [...anchored, ...begun] : anchored
}

const anchorOf = (
  context: ReadContext,
  commentId: string,
  rangeRole: RangeRole,
  children: readonly InlineNode[],
): CommentAnchorNode => ({
  id: `${commentId}-anchor-${context.nextAnchor(commentId)}`,
  type: 'commentAnchor',
  commentId,
  rangeRole,
  children,
})

function anchorWithin(context: ReadContext, nodes: readonly InlineNode[]): readonly InlineNode[] {
  if (context.openComments.size === 0 && !nodes.some(holdsMark)) return nodes
  const open = context.openComments
  const out: InlineNode[] = []
  let stretch: InlineNode[] = []
  const flush = (closing?: string) => {
    if (stretch.length === 0 && closing === undefined) return
    let pieces: InlineNode[] = stretch
    stretch = []
    for (const [id, state] of open) {
      if (pieces.length === 0 && id !== closing) continue
      const isEnd = id === closing
      const role = state.hasBegun ? (isEnd ? 'end' : 'middle') : isEnd ? 'single' : 'start'
      pieces = [anchorOf(context, id, role, pieces)]
      state.hasBegun = true
    }
    out.push(...pieces)
  }
  for (const node of nodes) {
    const id = node.sourceId === undefined ? undefined : commentIdOf(node.sourceId)
    if (node.sourceType === 'commentRangeStart' && id) {
      if (context.endlessComments.has(node.sourceId!)) continue
      flush()
      open.set(id, { hasBegun: false })
    } else if (node.sourceType === 'commentRangeEnd' && id) {
      if (!open.has(id)) continue
      flush(id)
      open.delete(id)
    } else if (node.sourceType === 'commentReference' && id) {
      // Most references stand behind their range; one without a range is a place of its own.
      if (context.rangedComments.has(node.sourceId!)) continue
      flush()
      out.push(anchorOf(context, id, 'single', []))
    } else if (holdsMark(node)) {
      flush()
      out.push({ ...node, children: anchorWithin(context, childrenOf(node)!) } as InlineNode)
    } else stretch.push(node)
  }
  flush()
  return out
}
