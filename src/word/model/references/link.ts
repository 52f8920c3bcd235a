/*
 * Finds the link that a selection lies in, going down through nested nodes with running offsets.
 * Hyperlinks and fields with a link target both count. A selection across two paragraphs has no
 * link.
 */
import { fieldLinkTarget } from '../fields'
import type { WordDocument } from '../records/document'
import { childrenOf, type InlineNode } from '../records/inline'
import type { WordSelection } from '../records/position'
import { inlineLength } from '../text/text'
import { findParagraph } from '../text/walk'

export interface LinkHere {
  /** An address, or "#name" for a place in the document. */
  readonly target: string
  /** Links that are fields have none: they can't be edited. */
  readonly linkId?: string
}

/** The innermost link around the whole selection. */
export function linkAt(document: WordDocument, { anchor, focus }: WordSelection): LinkHere | undefined {
  const paragraph = anchor.blockId === focus.blockId ? findParagraph(document, anchor.blockId) : undefined
  const [from, to] = [Math.min(anchor.offset, focus.offset), Math.max(anchor.offset, focus.offset)]
  const visit = (nodes: readonly InlineNode[], offset: number): LinkHere | undefined => {
    let start = offset
    for (const node of nodes) {
      const end = start + inlineLength([node])
      const children = childrenOf(node)
      // Both ends have to lie within the node, and nodes without length are passed over. A caret
      // between two adjoining links belongs to the first, because the walk stops there.
      if (children && start <= from && to <= end && start < end) {
        // Children go first, so a link within a field wins over the field's own target.
        const inner = visit(children, start)
        if (inner) return inner
        if (node.type === 'hyperlink') {
          const target = `${node.url ?? ''}${node.anchor ? `#${node.anchor}` : ''}`
          return { target, linkId: node.id }
        }
        const target = node.type === 'field' ? fieldLinkTarget(node) : undefined
        if (target) return { target }
      }
      start = end
    }
    return undefined
  }
  return visit(paragraph?.children ?? [], 0)
}
