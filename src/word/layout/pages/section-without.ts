import {
  createParagraph,
  mapInlineNodes,
  type SectionBreakBlock,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import { WordPaginator } from './paginator'

/** Text as it would be without some of its objects. */
export const withoutObjects = (blocks: readonly WordBlock[], ids: ReadonlySet<string>): readonly WordBlock[] =>
  mapInlineNodes(blocks, (node) => (ids.has(node.id) ? { id: node.id, type: 'text', text: '', format: {} } : node))

/**
 * How much higher the part of a section that a page shows ends without one of its objects. Pixels; 0 where no other section
 * follows it. `isShown` tells which blocks stand on the page.
 */
export function heightWithout(
  document: WordDocument,
  paragraphId: string,
  nodeId: string,
  isShown: (block: WordBlock) => boolean,
): number {
  const { blocks, sections } = document
  const at = blocks.findIndex(({ id }) => id === paragraphId)
  const isBreak = (block: WordBlock | undefined): block is SectionBreakBlock => block?.type === 'sectionBreak'
  const start = blocks.findLastIndex((block, index) => isBreak(block) && index < at)
  const end = blocks.findIndex((block, index) => isBreak(block) && index > at)
  const [begun, next] = [blocks[start], blocks[end]]
  const section = isBreak(begun) ? begun.section : sections[0]
  if (!section || !isBreak(next)) return 0
  const own = blocks.slice(start + 1, end).filter(isShown)
  const heightOf = (some: readonly WordBlock[]) => {
    const trial = { ...document, blocks: [...some, next, createParagraph('')], sections: [section, next.section] }
    return new WordPaginator().paginate(trial)[0]?.sectionBands?.[0]?.height ?? 0
  }
  return heightOf(own) - heightOf(withoutObjects(own, new Set([nodeId])))
}
