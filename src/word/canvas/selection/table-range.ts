/*
 * Translates between ranges picked in a table, selections made of ids, and the cells and text they
 * stand for. A range becomes a list of ids with the table's own id in front; `selectedCells` reads
 * such a list back, and `firstCellText` builds on its first cell. The search for a table around an
 * id goes down through nested tables by two functions that call each other.
 */
import {
  findTable,
  inlineLength,
  paragraphsOf,
  selectedCellPoint,
  type TableBlock,
  type TableCell,
  tableCellGrid,
  type TableGridEntry,
  type TextRange,
  type WordBlock,
  type WordDocument,
  type WordPosition,
  type WordSelection,
} from '@/word/model'
import type { TableRange } from '../canvas-props'

/** Where something stands in a table. Column indexes count the grid. */
export interface TablePlace {
  readonly table: TableBlock
  /**
   * Missing if the id that was looked up is the table's own.
   */
  readonly rowId?: string
  readonly cellId?: string
  /**
   * Both column indexes come only together with `cellId`; they differ where a cell spans several
   * columns, and the end is inclusive.
   */
  readonly columnIndex?: number
  readonly columnEndIndex?: number
}

/**
 * All bounds are inclusive, so one shared row and column is enough: a cell over columns 1 to 2
 * overlaps a range over 2 to 3.
 */
const overlaps = (entry: TableGridEntry, top: number, bottom: number, left: number, right: number) =>
  entry.rowIndex <= bottom && entry.rowEndIndex >= top && entry.columnStart <= right && entry.columnEnd >= left

function coveredIds(table: TableBlock, range: TableRange): string[] {
  const grid = tableCellGrid(table)
  const [a, b] = [range.anchorIndex ?? 0, range.focusIndex ?? 0]
  const [first, last] = [Math.min(a, b), Math.max(a, b)]
  if (range.kind === 'table') return grid.map(({ cell }) => cell.id)
  // Rows are given by their own ids, not by those of their cells. The clamp matters because
  // `slice` would count a negative start from the end.
  if (range.kind === 'row') return table.rows.slice(Math.max(0, first), last + 1).map(({ id }) => id)
  if (range.kind === 'column') {
    return grid.filter((entry) => overlaps(entry, 0, Infinity, first, last)).map(({ cell }) => cell.id)
  }
  const anchor = grid.find(({ cell }) => cell.id === range.anchorCellId)
  const focus = grid.find(({ cell }) => cell.id === range.focusCellId)
  if (!anchor || !focus) return []
  // The two corners may be picked in any order: row 2, column 3 and row 0, columns 1 to 2 give
  // rows 0 to 2 and columns 1 to 3. Merged cells that reach into this box are taken, but don't
  // widen it.
  const top = Math.min(anchor.rowIndex, focus.rowIndex)
  const bottom = Math.max(anchor.rowEndIndex, focus.rowEndIndex)
  const left = Math.min(anchor.columnStart, focus.columnStart)
  const right = Math.max(anchor.columnEnd, focus.columnEnd)
  return grid.filter((entry) => overlaps(entry, top, bottom, left, right)).map(({ cell }) => cell.id)
}

/** The selection that a range of cells, rows or columns means; nothing without its table. */
export function tableRangeCellIds(document: WordDocument, range: TableRange): WordSelection | undefined {
  const table = findTable(document, range.tableId)
  if (!table) return undefined
  // The earlier ids start with their table, as `objectIds` below does. Those of another table are
  // dropped, since a selection stays within one.
  const [earlierTable, ...earlier] = range.additiveObjectIds ?? []
  const kept = earlierTable === table.id ? earlier : []
  const place = { blockId: table.id, offset: 0 }
  const objectIds = [...new Set([table.id, ...kept, ...coveredIds(table, range)])]
  return { kind: 'table', anchor: place, focus: place, objectIds }
}

/** The cells that are selected, in their order. */
export function selectedCells(document: WordDocument, { anchor, objectIds }: WordSelection): readonly TableCell[] {
  const table = findTable(document, anchor.blockId)
  if (!table) return []
  const ids = new Set(objectIds)
  const chosen = table.rows.flatMap((row) => row.cells.filter((cell) => ids.has(row.id) || ids.has(cell.id)))
  // Without a chosen row or cell, the whole table counts as selected.
  return chosen.length > 0 ? chosen : table.rows.flatMap(({ cells }) => cells)
}

/** Where people look for what is selected: long tables stand on several pages. */
export function placeOfSelection(document: WordDocument, selection: WordSelection): WordPosition {
  return selectedCellPoint(document, selection) ?? selection.focus
}

/** What is written over selected cells: as in workbooks, the text of the first one only. Tables within it stay. */
export function firstCellText(document: WordDocument, selection: WordSelection): TextRange | undefined {
  const [cell] = selectedCells(document, selection)
  const [first] = cell ? paragraphsOf(cell) : []
  if (!cell || !first) return undefined
  // A cell that holds anything but paragraphs gets an empty range at its start, so that no nested
  // table falls into it.
  const last = cell.blocks.every(({ type }) => type === 'paragraph') ? paragraphsOf(cell).at(-1) : undefined
  const anchor = { blockId: first.id, offset: 0 }
  return { anchor, focus: last ? { blockId: last.id, offset: inlineLength(last.children) } : anchor }
}

/** The innermost table around a table, row, cell or block of a cell. */
export function findTableContaining(blocks: readonly WordBlock[], id: string): TablePlace | undefined {
  if (blocks.some((block) => block.id === id && block.type !== 'table')) return undefined
  for (const table of blocks) {
    const found = table.type === 'table' ? placeInTable(table, id) : undefined
    if (found) return found
  }
  return undefined
}

function placeInTable(table: TableBlock, id: string): TablePlace | undefined {
  if (table.id === id) return { table }
  for (const row of table.rows) {
    if (row.id === id) return { table, rowId: row.id }
    for (const cell of row.cells) {
      // Nested tables are searched first, so the innermost one wins; a block directly in this cell
      // isn't found there and falls to the check below.
      if (cell.id !== id) {
        const inner = findTableContaining(cell.blocks, id)
        if (inner) return inner
        if (!cell.blocks.some((block) => block.id === id)) continue
      }
      const entry = tableCellGrid(table).find((one) => one.cell === cell)!
      return {
        table,
        rowId: row.id,
        cellId: cell.id,
        columnIndex: entry.columnStart,
        columnEndIndex: entry.columnEnd,
      }
    }
  }
  return undefined
}
