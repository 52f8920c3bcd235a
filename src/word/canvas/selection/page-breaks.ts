import {
  childrenOf,
  type InlineNode,
  inlineLength,
  inlineNodeLength,
  isDeletion,
  type ParagraphBlock,
  type WordPosition,
} from '@/word/model'

/** The breaks of pages and columns at a place of a paragraph, in order. */
export function pageBreaksAt({ children }: ParagraphBlock, offset: number): string[] {
  const found: string[] = []
  const look = (nodes: readonly InlineNode[], from: number) => {
    let start = from
    for (const node of nodes) {
      if (start > offset) return
      const end = start + inlineNodeLength(node)
      if (node.type === 'break' && node.breakType !== 'line' && start === offset) found.push(node.id)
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
  return breaks[placeAmong(paragraph, at, breaks.length) + (side < 0 ? -1 : 0)]
}

/** The next place at the same offset: letters stand at both sides of a break. */
export function besideBreak(paragraph: ParagraphBlock, at: WordPosition, side: -1 | 1): WordPosition | undefined {
  const count = pageBreaksAt(paragraph, at.offset).length
  const next = placeAmong(paragraph, at, count) + side
  if (count === 0 || next < 0 || next > count) return undefined
  const { blockId, offset } = at
  if (next < count) return { blockId, offset, breaks: next }
  // Nothing can stand behind the last break of a paragraph: its mark is beside the break.
  return offset < inlineLength(paragraph.children) ? { blockId, offset } : undefined
}

/** The place that one comes to from the letters before it. */
export const beforeBreaks = (paragraph: ParagraphBlock, { blockId, offset }: WordPosition): WordPosition =>
  pageBreaksAt(paragraph, offset).length > 0 ? { blockId, offset, breaks: 0 } : { blockId, offset }

function placeAmong(paragraph: ParagraphBlock, { offset, breaks }: WordPosition, count: number): number {
  if (breaks !== undefined) return Math.min(breaks, count)
  return offset < inlineLength(paragraph.children) ? count : 0
}
