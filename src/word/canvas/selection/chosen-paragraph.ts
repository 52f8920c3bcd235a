import {
  captureClipboardFragment,
  type ClipboardFragment,
  createParagraph,
  inlineLength,
  locateBlock,
  type WordDocument,
  type WordSelection,
} from '@/word/model'
import { isTextSelection } from './document-ranges'

export interface ChosenParagraph {
  /** A click chose this paragraph as one thing, or none. */
  note(blockId: string | undefined): void
  /** What goes elsewhere, or gives way, with a selection: such a paragraph goes with its end. */
  withEnd(document: WordDocument, selection: WordSelection): WordSelection
  /** What is copied of a selection. */
  fragment(document: WordDocument, selection: WordSelection): ClipboardFragment | undefined
}

/**
 * A paragraph that is chosen by a triple click moves whole, as a step of a list should. What is typed over it, and its
 * formats, leave the next one alone: so the selection itself ends with its text.
 */
export function createChosenParagraph(): ChosenParagraph {
  let chosen: string | undefined
  /** The chosen paragraph's place, while the selection is all of its text. */
  function placeIn(document: WordDocument, selection: WordSelection) {
    const { anchor, focus } = selection
    if (chosen === undefined || !isTextSelection(selection)) return undefined
    if (anchor.blockId !== chosen || focus.blockId !== chosen) return undefined
    const place = locateBlock(document.blocks, chosen)
    const paragraph = place?.blocks[place.index]
    if (paragraph?.type !== 'paragraph') return undefined
    const length = inlineLength(paragraph.children)
    const isWhole = Math.min(anchor.offset, focus.offset) === 0 && Math.max(anchor.offset, focus.offset) === length
    return isWhole && length > 0 ? { id: chosen, ...place! } : undefined
  }
  function withEnd(document: WordDocument, selection: WordSelection): WordSelection {
    const place = placeIn(document, selection)
    const next = place?.blocks[place.index + 1]
    if (next?.type !== 'paragraph') return selection
    return { ...selection, anchor: { blockId: place!.id, offset: 0 }, focus: { blockId: next.id, offset: 0 } }
  }
  return {
    note: (blockId) => void (chosen = blockId),
    withEnd,
    fragment(document, selection) {
      const range = withEnd(document, selection)
      const fragment = captureClipboardFragment(document, range)
      // The last one, or one before a table, has no paragraph behind it to end at. A cell's stays text for other cells.
      const isAlone = range === selection && placeIn(document, selection)?.blocks === document.blocks
      if (!fragment || !isAlone) return fragment
      return { ...fragment, blocks: [...fragment.blocks, createParagraph(`${chosen}-clipboard-after`)] }
    },
  }
}
