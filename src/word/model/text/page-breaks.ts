import type { ParagraphBlock } from '../records/block'
import { type BreakNode, childrenOf, type InlineNode, isDeletion } from '../records/inline'
import type { WordPosition } from '../records/position'
import { inlineLength, inlineNodeLength } from './text'

/** Whether a node ends a page or a column. */
export const isPageBreak = (node: InlineNode): node is BreakNode => node.type === 'break' && node.breakType !== 'line'

/** The breaks of pages and columns that stay in the text, in order. */
export function pageBreaksOf(
  nodes: readonly InlineNode[],
  from = 0,
): readonly (Pick<BreakNode, 'id' | 'breakType'> & { readonly offset: number })[] {
  let start = from
  return nodes.flatMap((node) => {
    const offset = start
    start += inlineNodeLength(node)
    if (isPageBreak(node)) return [{ id: node.id, breakType: node.breakType, offset }]
    return isDeletion(node) ? [] : pageBreaksOf(childrenOf(node) ?? [], offset)
  })
}

/** Whether the paragraph's mark stands beside the page break that it ends with. A column's end has it in the next one. */
export function endsWithPage({ children }: ParagraphBlock): boolean {
  const last = pageBreaksOf(children).at(-1)
  return last?.breakType === 'page' && last.offset === inlineLength(children)
}

/**
 * The breaks of pages and columns that a range covers in its first and last paragraph. They have no length: a place beside
 * them says how many stand before it, or it is beside the text.
 */
export function breaksAtEnds(
  { start, end }: { readonly start: WordPosition; readonly end: WordPosition },
  first: ParagraphBlock,
  last: ParagraphBlock,
): readonly { readonly blockId: string; readonly id: string }[] {
  return [...new Set([first, last])].flatMap(({ id: blockId, children }) => {
    const all = pageBreaksOf(children)
    const length = inlineLength(children)
    const before = ({ offset, breaks }: WordPosition) =>
      all.filter((one) => one.offset < offset).length +
      (breaks ?? (offset < length ? all.filter((one) => one.offset === offset).length : 0))
    const from = blockId === start.blockId ? before(start) : 0
    const to = blockId === end.blockId ? before(end) : all.length
    return all.slice(Math.min(from, to), Math.max(from, to)).map(({ id }) => ({ blockId, id }))
  })
}
