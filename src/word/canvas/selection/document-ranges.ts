import {
  coveredParagraphs,
  isListItem,
  locateBlock,
  type ParagraphBlock,
  paragraphsOf,
  type TextRange,
  type WordBlock,
  type WordDocument,
  type WordPosition,
  type WordSelection,
} from '@/word/model'
import { paragraphsJoinedWith, shownParagraphs } from '@/word/layout'

/** Letters that are selected, or a caret. */
export type TextSelection = WordSelection & { readonly kind?: 'text' }

export const isTextSelection = (selection: WordSelection | null | undefined): selection is TextSelection =>
  !!selection && (selection.kind ?? 'text') === 'text'

/** Whether the browser shows both at one place. */
export const isSamePosition = (a: WordPosition, b: WordPosition): boolean =>
  a.blockId === b.blockId && a.offset === b.offset && a.breaks === b.breaks

/** Whether a range holds no text. */
export const isCollapsed = ({ anchor, focus }: TextRange): boolean =>
  anchor.blockId === focus.blockId && anchor.offset === focus.offset

export const caretAt = (position: WordPosition): TextRange => ({ anchor: position, focus: position })

export interface DocumentRanges {
  /** In reading order, those in tables included. */
  documentParagraphs(): readonly ParagraphBlock[]
  /** -1 when there is no such paragraph. */
  blockOrder(blockId: string): number
  startOfRange(range: TextRange): WordPosition
  endOfRange(range: TextRange): WordPosition
  /** Those that the range covers; where several are shown as one, their first. */
  selectedListParagraphIds(range: TextRange): string[]
  /** The paragraphs that are shown as one with another, it included; none when it stands for itself. */
  joinedWith(blockId: string): readonly ParagraphBlock[]
  /** The list that directly holds a block. */
  paragraphContainer(blockId: string): { readonly blocks: readonly WordBlock[]; readonly index: number } | undefined
  /** Both ends count as inside. */
  positionInsideRange(range: TextRange, position: WordPosition): boolean
}

/** Questions about ranges of the document that is open at the moment. */
export function createDocumentRanges(
  current: () => Pick<WordDocument, 'blocks' | 'styles'> | undefined,
  revisionsView = () => 'markup',
): DocumentRanges {
  let known: readonly ParagraphBlock[] | undefined
  let order = new Map<string, number>()

  const documentParagraphs = () => {
    const document = current()
    return document ? paragraphsOf(document) : []
  }
  function blockOrder(blockId: string): number {
    const paragraphs = documentParagraphs()
    if (paragraphs !== known) {
      known = paragraphs
      order = new Map()
      for (const [index, { id }] of paragraphs.entries()) if (!order.has(id)) order.set(id, index)
    }
    return order.get(blockId) ?? -1
  }
  const compare = (a: WordPosition, b: WordPosition) =>
    a.blockId === b.blockId ? a.offset - b.offset : blockOrder(a.blockId) - blockOrder(b.blockId) || a.offset - b.offset
  const startOfRange = ({ anchor, focus }: TextRange) => (compare(anchor, focus) <= 0 ? anchor : focus)
  const endOfRange = ({ anchor, focus }: TextRange) => (compare(anchor, focus) <= 0 ? focus : anchor)

  function selectedParagraphs(range: TextRange): readonly ParagraphBlock[] {
    const end = endOfRange(range)
    const [startIndex, endIndex] = [blockOrder(startOfRange(range).blockId), blockOrder(end.blockId)]
    if (startIndex < 0 || endIndex < 0) return []
    return coveredParagraphs({ end, startIndex, endIndex, paragraphs: documentParagraphs() })
  }

  const joinedWith = (blockId: string) => {
    const document = current()
    return document ? paragraphsJoinedWith(document, blockId, revisionsView()) : []
  }

  return {
    documentParagraphs,
    joinedWith,
    blockOrder,
    startOfRange,
    endOfRange,
    selectedListParagraphIds(range) {
      const document = current()
      const shown = document ? shownParagraphs(document, selectedParagraphs(range), revisionsView()) : []
      return shown.filter(isListItem).map(({ id }) => id)
    },
    paragraphContainer: (blockId) => locateBlock(current()?.blocks ?? [], blockId),
    positionInsideRange(range, position) {
      const ids = [range.anchor.blockId, range.focus.blockId, position.blockId]
      if (ids.some((id) => blockOrder(id) < 0)) return false
      return compare(startOfRange(range), position) <= 0 && compare(position, endOfRange(range)) <= 0
    },
  }
}
