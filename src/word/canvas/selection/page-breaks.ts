import {
  type BreakNode,
  childrenOf,
  endsWithPage,
  type InlineNode,
  inlineLength,
  inlineNodeLength,
  isDeletion,
  type ParagraphBlock,
  type WordPosition,
} from '@/word/model'

/** The breaks of pages and columns at a place of a paragraph, in order. */
export function pageBreaksAt({ children }: ParagraphBlock, offset: number): BreakNode[] {
  const found: BreakNode[] = []
  const look = (nodes: readonly InlineNode[], from: number) => {
    let start = from
    for (const node of nodes) {
      if (start > offset) return
      const end = start + inlineNodeLength(node)
      if (node.type === 'break' && node.breakType !== 'line' && start === offset) found.push(node)
      const inner = isDeletion(node) || end < offset ? undefined : childrenOf(node)
      if (inner) look(inner, start)
      start = end
    }
  }
  look(children, 0)
  return found
}

/** The break that stands right before or behind a caret between two pages. */
export function breakBeside(paragraph: ParagraphBlock, at: WordPosition, side: -1 | 1): string | undefined {
  const breaks = pageBreaksAt(paragraph, at.offset)
  return breaks[placeAmong(paragraph, at, breaks) + (side < 0 ? -1 : 0)]?.id
}

/** The next place at the same offset: letters stand at both sides of a break. */
export function besideBreak(paragraph: ParagraphBlock, at: WordPosition, side: -1 | 1): WordPosition | undefined {
  const breaks = pageBreaksAt(paragraph, at.offset)
  const count = breaks.length
  const next = placeAmong(paragraph, at, breaks) + side
  if (count === 0 || next < 0 || next > count) return undefined
  const { blockId, offset } = at
  if (next < count) return { blockId, offset, breaks: next }
  // Nothing can stand behind the page break that ends a paragraph.
  return placeAmong(paragraph, { blockId, offset }, breaks) === count ? { blockId, offset } : undefined
}

/** The place that one comes to from the letters before it. */
export const beforeBreaks = (paragraph: ParagraphBlock, { blockId, offset }: WordPosition): WordPosition =>
  pageBreaksAt(paragraph, offset).length > 0 ? { blockId, offset, breaks: 0 } : { blockId, offset }

function placeAmong(paragraph: ParagraphBlock, { offset, breaks }: WordPosition, { length }: readonly BreakNode[]) {
  if (breaks !== undefined) return Math.min(breaks, length)
  return offset < inlineLength(paragraph.children) || !endsWithPage(paragraph) ? length : 0
}
