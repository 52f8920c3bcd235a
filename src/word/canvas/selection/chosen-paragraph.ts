import { inlineLength, locateBlock, type WordDocument, type WordSelection } from '@/word/model'
import { isTextSelection } from './document-ranges'

export interface ChosenParagraph {
  /** A click chose this paragraph as one thing, or none. */
  note(blockId: string | undefined): void
  /** What goes elsewhere, or gives way, with a selection: such a paragraph goes with its end. */
  withEnd(document: WordDocument, selection: WordSelection): WordSelection
}

/**
 * A paragraph that is chosen by a triple click moves whole, as a step of a list should. What is typed over it, and its
 * formats, leave the next one alone: so the selection itself ends with its text.
 */
export function createChosenParagraph(): ChosenParagraph {
  let chosen: string | undefined
  return {
    note: (blockId) => void (chosen = blockId),
    withEnd(document, selection) {
      const { anchor, focus } = selection
      if (chosen === undefined || !isTextSelection(selection)) return selection
      if (anchor.blockId !== chosen || focus.blockId !== chosen) return selection
      const { blocks, index } = locateBlock(document.blocks, chosen) ?? { blocks: [], index: 0 }
      const [paragraph, next] = [blocks[index], blocks[index + 1]]
      if (paragraph?.type !== 'paragraph' || next?.type !== 'paragraph') return selection
      const length = inlineLength(paragraph.children)
      const isWhole = Math.min(anchor.offset, focus.offset) === 0 && Math.max(anchor.offset, focus.offset) === length
      if (!isWhole || length === 0) return selection
      return { ...selection, anchor: { blockId: chosen, offset: 0 }, focus: { blockId: next.id, offset: 0 } }
    },
  }
}
