import { childrenOf, type InlineNode, inlineNodeLength, isDeletion } from '@/word/model'
import { type LayoutPiece, sourceOf } from '../../layout'

/** Length in the lines of pages that show deleted text. */
const shownLength = (node: InlineNode): number => {
  const children = childrenOf(node)
  return children ? children.reduce((sum, child) => sum + shownLength(child), 0) : inlineNodeLength(node)
}

/**
 * Where a piece of a paragraph begins in the paragraph's own text. Pages that show deleted text count it, the document
 * doesn't.
 */
export function modelOffset(piece: LayoutPiece, view: string): number {
  const offset = piece.__layoutStartOffset ?? 0
  const source = sourceOf(piece)
  if (offset === 0 || view !== 'markup' || source.type !== 'paragraph') return offset
  let [shown, own] = [0, 0]
  const walk = (nodes: readonly InlineNode[], isDeleted: boolean): void => {
    for (const node of nodes) {
      if (shown >= offset) return
      const children = childrenOf(node)
      if (children) walk(children, isDeleted || isDeletion(node))
      else {
        const length = Math.min(shownLength(node), offset - shown)
        shown += length
        if (!isDeleted) own += length
      }
    }
  }
  walk(source.children, false)
  return own
}
