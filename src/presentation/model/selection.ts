/*
 * Checks a wanted selection against the slides that the deck has now and builds a new one from
 * what is found. The slide is settled first, then its elements; text editing and table cells last
 * only while their element stays selected.
 */
import type { PptxDocument } from './deck'

export interface PptxCellSelection {
  readonly elementId: string
  /**
   * Rows and columns count from 0, and the focus may lie before the anchor: normalizing never
   * swaps them.
   */
  readonly anchorRow: number
  readonly anchorColumn: number
  readonly focusRow: number
  readonly focusColumn: number
}

export interface PptxDeckSelection {
  readonly slideId?: string
  readonly elementIds: readonly string[]
  readonly editingElementId?: string
  readonly tableCellSelection?: PptxCellSelection
}

/**
 * Without columns `last` is -1, and the result is 0.
 */
const clamped = (value: number, last: number) => Math.min(Math.max(0, value), Math.max(0, last))

/** The selection as far as the deck has what it names. */
export function normalizeDeckSelection(
  deck: Pick<PptxDocument, 'slides'>,
  selection: Partial<PptxDeckSelection>,
): PptxDeckSelection {
  // Only a missing id falls back to the first slide; an unknown one empties the selection.
  const slide =
    selection.slideId === undefined ? deck.slides[0] : deck.slides.find(({ id }) => id === selection.slideId)
  if (!slide) return { elementIds: [] }
  const elements = new Map(slide.elements.map((element) => [element.id, element]))
  // The set drops repeated ids, keeps their order and takes a missing list as empty.
  const elementIds = [...new Set(selection.elementIds)].filter((id) => elements.has(id))
  const { editingElementId, tableCellSelection: cells } = selection
  const table = cells && elementIds.includes(cells.elementId) ? elements.get(cells.elementId) : undefined
  const isKept = cells && table?.type === 'table' && table.rows.length > 0
  const [lastRow, lastColumn] = isKept ? [table.rows.length - 1, table.colWidths.length - 1] : [0, 0]
  return {
    slideId: slide.id,
    elementIds,
    ...(editingElementId !== undefined && elementIds.includes(editingElementId) && { editingElementId }),
    ...(isKept && {
      tableCellSelection: {
        elementId: cells.elementId,
        anchorRow: clamped(cells.anchorRow, lastRow),
        anchorColumn: clamped(cells.anchorColumn, lastColumn),
        focusRow: clamped(cells.focusRow, lastRow),
        focusColumn: clamped(cells.focusColumn, lastColumn),
      },
    }),
  }
}
