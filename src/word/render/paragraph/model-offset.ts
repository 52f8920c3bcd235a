import { childrenOf, type InlineNode, type ParagraphBlock, inlineNodeLength, isDeletion } from '@/word/model'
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

/** The place in a piece's own text of a letter that pages show there; nothing for a deleted one. */
export function ownPlace(piece: LayoutPiece<ParagraphBlock>, place: number, view: string): number | undefined {
  if (view !== 'markup') return place
  let [shown, own] = [0, 0]
  const find = (nodes: readonly InlineNode[], isDeleted: boolean): number | 'deleted' | undefined => {
    for (const node of nodes) {
      const children = childrenOf(node)
      if (children) {
        const found = find(children, isDeleted || isDeletion(node))
        if (found !== undefined) return found
        continue
      }
      const length = shownLength(node)
      if (place < shown + length) return isDeleted ? 'deleted' : own + place - shown
      shown += length
      if (!isDeleted) own += length
    }
    return undefined
  }
  const found = find(piece.children, false)
  return found === 'deleted' ? undefined : (found ?? own + place - shown)
}
