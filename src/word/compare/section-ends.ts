import { createParagraph, isEmptyInlines, type WordBlock } from '@/word/model'
import type { ChangeMarks } from './change-marks'

const isBreak = ({ type }: WordBlock) => type === 'sectionBreak'

const markOf = (block: WordBlock | undefined) => (block?.type === 'paragraph' ? block.markRevision?.type : undefined)

/**
 * In the file a section ends with the paragraph before its break. Where that one may go with what is decided on it, the
 * section would go as well: its end gets a line of its own, which isn't seen.
 */
export function withSectionEnds(
  blocks: readonly WordBlock[],
  original: readonly WordBlock[],
  marks: ChangeMarks,
): readonly WordBlock[] {
  const count = blocks.filter(isBreak).length
  const areOld = count === original.filter(isBreak).length
  if (count === 0) return blocks
  const out: WordBlock[] = []
  for (const block of blocks) {
    const mark = isBreak(block) ? markOf(out.at(-1)) : undefined
    if (mark === 'delete' || (mark === 'insert' && areOld)) {
      const last = out.findLastIndex((one) => markOf(one) !== 'delete')
      const own = out[last]
      if (own?.type === 'paragraph' && own.sectionBreakCarrier && isEmptyInlines(own.children)) {
        const { markRevision, ...line } = own
        if (markRevision) marks.withdraw(markRevision.id)
        out.splice(last, 1)
        out.push(line)
      } else {
        out.push({ ...createParagraph(marks.freeId(`word-section-end-${marks.next()}`)), sectionBreakCarrier: true })
      }
    }
    out.push(block)
  }
  return out
}
