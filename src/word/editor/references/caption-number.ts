/*
 * Works out how captions with a label are numbered and which number a new one gets, without
 * changing the document. One function reads the format and chapter prefix from the last matching
 * sequence field; the other is given such a numbering and counts the matching fields before a
 * place. Labels match regardless of case.
 */
import {
  boxedCaptionsOf,
  childrenOf,
  fieldTypeOf,
  formatListNumber,
  headingLevelOf,
  type InlineNode,
  isDeletion,
  numberAlone,
  paragraphsOf,
  parseSeqInstruction,
  withBoxedCaptions,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import { type CaptionNumbering, USUAL_NUMBERING } from './caption-preferences'

export const writeCaptionNumber = (value: number, format: string) =>
  formatListNumber(value, format === 'arabic' ? 'decimal' : format)

/**
 * Goes down into child nodes, too; only fields that advance the sequence count, not those that
 * repeat or reset it.
 */
const countersIn = (nodes: readonly InlineNode[], label: string): number =>
  nodes.reduce((sum, node) => {
    const sequence = node.type === 'field' ? parseSeqInstruction(node.instruction) : undefined
    const counts = sequence?.behavior === 'next' && sequence.identifier.toLowerCase() === label.toLowerCase()
    return sum + (counts ? 1 : 0) + countersIn(childrenOf(node) ?? [], label)
  }, 0)

/** How the last caption with a label is numbered. */
export function numberingInDocument(document: WordDocument, label: string): CaptionNumbering | undefined {
  // Overwritten by each later match, so the last one holds. Nodes inside a deletion are not looked
  // at.
  let found: CaptionNumbering | undefined
  const visit = (nodes: readonly InlineNode[]) => {
    for (const [index, node] of nodes.entries()) {
      const sequence = node.type === 'field' ? parseSeqInstruction(node.instruction) : undefined
      if (sequence?.behavior === 'next' && sequence.identifier.toLowerCase() === label.toLowerCase()) {
        const { numberFormat: format, chapterLevel } = sequence
        // A chapter prefix is the two nodes right before the number: a STYLEREF field and the text
        // between, as in "2", "-", "1".
        const [chapter, between] = index > 1 ? nodes.slice(index - 2, index) : []
        const hasChapter = chapter?.type === 'field' && fieldTypeOf(chapter) === 'STYLEREF' && between?.type === 'text'
        found =
          hasChapter && chapterLevel !== undefined
            ? { format, includeChapter: true, chapterLevel, separator: between.text.replace('\u2011', '-') }
            : { ...USUAL_NUMBERING, format }
      } else if (!isDeletion(node)) visit(childrenOf(node) ?? [])
    }
  }
  for (const { children } of paragraphsOf(withBoxedCaptions(document))) visit(children)
  return found
}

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
      // Above the target, its own captions must not count; below it, they do, as the walk stops
      // only after them.
      if (block.id === target.id && target.position === 'above') return true
      if (block.type === 'paragraph') {
        const level = includeChapter ? headingLevelOf(document, block) : undefined
        // A higher heading restarts the count as well, but only one of the chapter's own level
        // gives the number.
        if (level !== undefined && level <= chapterLevel) {
          count = 0
          if (level === chapterLevel) chapter = block.numbering && numberAlone(block.numbering)
        }
        for (const { children } of [block, ...boxedCaptionsOf(block)]) count += countersIn(children, label)
      } else if (block.type === 'table' && block.rows.some(({ cells }) => cells.some((cell) => visit(cell.blocks)))) {
        // The target was inside a cell, so the outer walk has to stop, too.
        return true
      }
      return block.id === target.id
    })
  visit(document.blocks)
  // After a chapter numbered 2 with one caption, the next is "2-2" with a hyphen. Without a
  // numbered chapter heading, "1" stands in.
  return (includeChapter ? (chapter ?? '1') + separator : '') + writeCaptionNumber(count + 1, format)
}
