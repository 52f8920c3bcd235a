import {
  boxedCaptionsOf,
  childrenOf,
  formatListNumber,
  headingLevelOf,
  type InlineNode,
  parseSeqInstruction,
  type ParagraphBlock,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import type { CaptionNumbering } from './caption-preferences'

export const writeCaptionNumber = (value: number, format: string) =>
  formatListNumber(value, format === 'arabic' ? 'decimal' : format)

/** "Chapter 2." counts as "2". */
function chapterNumberOf({ numbering }: ParagraphBlock): string | undefined {
  const marker = (numbering?.marker ?? '').trim().replace(/[.)\]]+$/, '')
  return marker.replace(/^\S+\s+/, '') || undefined
}

const countersIn = (nodes: readonly InlineNode[], label: string): number =>
  nodes.reduce((sum, node) => {
    const sequence = node.type === 'field' ? parseSeqInstruction(node.instruction) : undefined
    const counts = sequence?.behavior === 'next' && sequence.identifier.toLowerCase() === label.toLowerCase()
    return sum + (counts ? 1 : 0) + countersIn(childrenOf(node) ?? [], label)
  }, 0)

/** The number that a new caption beside a block will have. */
export function nextCaptionNumber(
  document: WordDocument,
  target: { readonly id: string; readonly position: 'above' | 'below' },
  label: string,
  { format, includeChapter, chapterLevel, separator }: CaptionNumbering,
): string {
  let count = 0
  let chapter: string | undefined
  /** Answers whether the place of the caption was reached. */
  const visit = (all: readonly WordBlock[]): boolean =>
    all.some((block) => {
      if (block.id === target.id && target.position === 'above') return true
      if (block.type === 'paragraph') {
        const level = includeChapter ? headingLevelOf(document, block) : undefined
        if (level !== undefined && level <= chapterLevel) {
          count = 0
          if (level === chapterLevel) chapter = chapterNumberOf(block)
        }
        for (const { children } of [block, ...boxedCaptionsOf(block)]) count += countersIn(children, label)
      } else if (block.type === 'table' && block.rows.some(({ cells }) => cells.some((cell) => visit(cell.blocks)))) {
        return true
      }
      return block.id === target.id
    })
  visit(document.blocks)
  return (includeChapter ? (chapter ?? '1') + separator : '') + writeCaptionNumber(count + 1, format)
}
