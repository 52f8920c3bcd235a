import {
  captureClipboardFragment,
  type ClipboardFragment,
  createParagraph,
  type DocxCommand,
  findParagraph,
  type InlineNode,
  inlineLength,
  inlineNodeLength,
  locateBlock,
  objectsBeside,
  orderSelection,
  type ParagraphBlock,
  pastObjects,
  textRemoval,
  type TextRange,
  tracksChanges,
  withLastEnd,
  type WordDocument,
  type WordSelection,
} from '@/word/model'
import { isTextSelection } from './document-ranges'

export interface ChosenParagraph {
  /** A click chose this paragraph as one thing, or none. */
  note(blockId: string | undefined): void
  /** What goes elsewhere, or gives way, with a selection: such a paragraph goes with its end. */
  withEnd(document: WordDocument, selection: WordSelection): WordSelection
  /**
   * What keys delete of a selection. Where that is only marked, whole paragraphs go with their end: the last one's number
   * would be left once the deletion is accepted. New text goes at once, and leaves its line for other words.
   */
  struck(document: WordDocument, selection: TextRange): TextRange
  /** Marks a paragraph before a table as deleted whole: no selection reaches its end. Nothing where `struck` does. */
  struckAtTable(document: WordDocument, selection: WordSelection): readonly DocxCommand[] | undefined
  /** What moves with a selection. */
  fragment(document: WordDocument, selection: WordSelection): ClipboardFragment | undefined
  /** What is copied of a selection: not the objects beside the text that stay where it is cut. */
  copied(document: WordDocument, selection: WordSelection): ClipboardFragment | undefined
  /** What cutting a selection of text takes away. */
  removal(document: WordDocument, selection: WordSelection): readonly DocxCommand[]
}

/**
 * A paragraph that is chosen by a triple click moves whole, as a step of a list should. What is typed over it, and its
 * formats, leave the next one alone: so the selection itself ends with its text.
 */
export function createChosenParagraph(isAll: (range: TextRange) => boolean = () => false): ChosenParagraph {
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
    const [from, to] = [Math.min(anchor.offset, focus.offset), Math.max(anchor.offset, focus.offset)]
    const isWhole = pastObjects(paragraph, from, -1) === 0 && pastObjects(paragraph, to, 1) === length
    if (!isWhole || length === 0) return undefined
    const next = place!.blocks[place!.index + 1]
    const start = { blockId: chosen, offset: 0 }
    const end = next?.type === 'paragraph' ? { blockId: next.id, offset: 0 } : { blockId: chosen, offset: length }
    return { blocks: place!.blocks, paragraph, next, start, end }
  }
  function withEnd(document: WordDocument, selection: WordSelection): WordSelection {
    const place = placeIn(document, selection)
    return place ? { ...selection, anchor: place.start, focus: place.end } : selection
  }
  /** Whether a selection is taken with all that belongs to its paragraphs. */
  const isWhole = (document: WordDocument, selection: WordSelection) =>
    !isTextSelection(selection) || isAll(selection) || placeIn(document, selection) !== undefined
  function fragment(document: WordDocument, selection: WordSelection, left?: ReadonlySet<string>) {
    const range = withEnd(document, selection)
    const captured = captureClipboardFragment(document, range, left)
    // The last one, or one before a table, has no paragraph behind it to end at. A cell's stays text for other cells.
    const isAlone = range.focus.blockId === chosen && placeIn(document, selection)?.blocks === document.blocks
    if (!captured || !isAlone) return captured
    return { ...captured, blocks: [...captured.blocks, createParagraph(`${chosen}-clipboard-after`)], hasEnd: true }
  }
  const isNew = (node: InlineNode) => node.type === 'revision' && node.changeType === 'insert'
  /** Whether a paragraph that is struck with its end is still seen, and nothing beside its text would go as well. */
  const isStruckWhole = (paragraph: ParagraphBlock | undefined) =>
    !!paragraph?.children.some((node) => inlineNodeLength(node) > 0 && !isNew(node)) &&
    objectsBeside(paragraph).length === 0
  function struckAtTable(document: WordDocument, selection: WordSelection): readonly DocxCommand[] | undefined {
    const place = tracksChanges(document) ? placeIn(document, selection) : undefined
    if (place?.next?.type !== 'table' || !isStruckWhole(place.paragraph)) return undefined
    const { start, paragraph } = place
    const caret = { type: 'selection.set', selection: { anchor: start, focus: start } } as const
    return [{ type: 'paragraph.delete', blockIds: [paragraph.id] }, caret]
  }
  return {
    note: (blockId) => void (chosen = blockId),
    struckAtTable,
    withEnd,
    struck(document, selection) {
      if (!tracksChanges(document)) return selection
      const { anchor, focus } = selection
      const { blockId } = anchor.blockId === focus.blockId ? anchor : orderSelection(document, selection).end
      if (!isStruckWhole(findParagraph(document, blockId))) return selection
      return withLastEnd(document, withEnd(document, selection))
    },
    fragment,
    copied(document, selection) {
      if (isWhole(document, selection)) return fragment(document, selection)
      const { range, staying } = textRemoval(document, selection)
      return fragment(document, { ...selection, ...range }, staying)
    },
    removal(document, selection) {
      const whole = struckAtTable(document, selection)
      if (whole) return whole
      const { anchor, focus } = withEnd(document, selection)
      const given = { anchor, focus }
      const range = isTextSelection(selection) && tracksChanges(document) ? withLastEnd(document, given) : given
      return isWhole(document, selection) ? [{ type: 'text.delete', range }] : textRemoval(document, range).commands
    },
  }
}
