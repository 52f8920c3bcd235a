/*
 * Turns a caret or a dragged range into table commands and selections, without changing the
 * document itself. A caret's block id is resolved to a table cell, and that context, with a whole
 * row or column selection where there is one, decides which commands are returned. Range
 * selections and their reading back share one convention: whole rows are listed by row id, columns
 * and cell ranges by cell id. After a deletion, the caret's new place is worked out from the table
 * as it was before and the document as it is after.
 */
import type { TableRange } from '@/word/canvas'
import {
  columnDeletion,
  type DocxCommand,
  findTable,
  type TableBlock,
  tableCellGrid,
  type TableGridEntry,
  walkBlocks,
  type WordBlock,
  type WordDocument,
  type WordSelection,
} from '@/word/model'
import type { WordEditorController } from '@/word/session'

/** Rows or columns that are selected as a whole. */
export interface TablePart {
  readonly kind: 'row' | 'column'
  readonly tableId: string
  readonly rowIds: readonly string[]
  readonly columnIndexes: readonly number[]
}

export interface TableContext extends TableGridEntry {
  readonly table: TableBlock
}

/**
 * Looks through tables nested to any depth, but compares block ids alone: the id of a nested row
 * or cell isn't found here.
 */
const holds = (blocks: readonly WordBlock[], id: string): boolean =>
  blocks.some(
    (block) =>
      block.id === id ||
      (block.type === 'table' && block.rows.some((row) => row.cells.some((cell) => holds(cell.blocks, id)))),
  )

/** The innermost table around the caret, and the cell that it's in; of a row, its first cell. */
export function tableContext(document: WordDocument, blockId: string | undefined): TableContext | undefined {
  // A later match replaces an earlier one, so the innermost table wins as long as the walk reaches
  // a table before those nested in it.
  let found: TableContext | undefined
  if (blockId === undefined) return undefined
  walkBlocks(document.blocks, (block) => {
    if (block.type !== 'table') return
    const entry = tableCellGrid(block).find(
      ({ cell, rowIndex }) =>
        cell.id === blockId || block.rows[rowIndex]!.id === blockId || holds(cell.blocks, blockId),
    )
    if (entry) found = { table: block, ...entry }
  })
  return found
}

/** What the handles of a table, or dragging over its cells, select. */
export function tableRangeSelection(document: WordDocument, range: TableRange): WordSelection | undefined {
  const table = findTable(document, range.tableId)
  if (!table) return undefined
  const place = { blockId: table.id, offset: 0 }
  // Dragging upwards or to the left gives the indexes in reverse, so they are sorted: anchor 3 and
  // focus 1 become 1 and 3, and the slice below takes rows 1 to 3. Without a focus the anchor
  // stands for both ends.
  const [first, last] = [range.anchorIndex ?? 0, range.focusIndex ?? range.anchorIndex ?? 0].toSorted((a, b) => a - b)
  const grid = tableCellGrid(table)
  const corners = grid.filter(({ cell }) => cell.id === range.anchorCellId || cell.id === range.focusCellId)
  const side = (name: 'columnStart' | 'rowIndex') => corners.map((corner) => corner[name])
  // Without corners the bounds are Infinity and -Infinity, so no cell matches.
  const isIn = (value: number, values: readonly number[]) =>
    value >= Math.min(...values) && value <= Math.max(...values)
  const ids =
    range.kind === 'row'
      ? table.rows.slice(first, last! + 1).map(({ id }) => id)
      : grid
          .filter(({ columnStart, rowIndex }) =>
            range.kind === 'column'
              ? columnStart >= first! && columnStart <= last!
              : range.kind === 'cell' && isIn(columnStart, side('columnStart')) && isIn(rowIndex, side('rowIndex')),
          )
          .map(({ cell }) => cell.id)
  // The table's own id comes first, and the set drops ids that an additive selection repeats.
  const objectIds = [...new Set([table.id, ...(range.additiveObjectIds ?? []), ...ids])]
  return { kind: 'table', anchor: place, focus: place, objectIds }
}

/** The rows or columns that are selected from end to end. */
export function selectedTablePart(controller: WordEditorController): TablePart | undefined {
  const selection = controller.getSelection()
  const table = selection?.kind === 'table' ? findTable(controller.getDocument(), selection.anchor.blockId) : undefined
  const ids = new Set(selection?.objectIds)
  if (!table) return undefined
  // Row ids settle it before any cell is looked at. They come in the table's order, not that of
  // the selection, so the first is the topmost.
  const rowIds = table.rows.flatMap(({ id }) => (ids.has(id) ? [id] : []))
  if (rowIds.length) return { kind: 'row', tableId: table.id, rowIds, columnIndexes: [] }
  const grid = tableCellGrid(table)
  const columns = [...new Set(grid.filter(({ cell }) => ids.has(cell.id)).map(({ columnStart }) => columnStart))]
  // One unselected cell that starts in the column is enough to rule it out: in three plain rows,
  // all three cell ids are needed.
  const isWhole = (column: number) => grid.every(({ cell, columnStart }) => columnStart !== column || ids.has(cell.id))
  const columnIndexes = columns.filter(isWhole).toSorted((a, b) => a - b)
  return columnIndexes.length ? { kind: 'column', tableId: table.id, rowIds: [], columnIndexes } : undefined
}

/** The paragraph for the caret once selected rows or columns are gone; nothing when they were the whole table. */
export function paragraphBeside(before: TableBlock, part: TablePart, after: WordDocument): string | undefined {
  const table = findTable(after, before.id)
  if (!table) return undefined
  const isRow = part.kind === 'row'
  // The index comes from the old table, since the deleted row has none in the new one. The row
  // that moved up now has it; if rows 2 and 3 of four are gone, 2 is clamped to 1, the last one
  // left.
  const row = isRow ? before.rows.findIndex(({ id }) => id === part.rowIds[0]) : 0
  // Columns give way to their left neighbour, or to column 0 when the first one went. This relies
  // on the indexes being sorted.
  const column = isRow ? 0 : Math.max(0, part.columnIndexes[0]! - 1)
  const rowIndex = Math.min(row, table.rows.length - 1)
  const entry = tableCellGrid(table).find((cell) => cell.rowIndex === rowIndex && cell.columnEnd >= column)
  return entry?.cell.blocks.find(({ type }) => type === 'paragraph')?.id
}

export type TableCommandId =
  | 'row-before'
  | 'row-after'
  | 'column-before'
  | 'column-after'
  | 'row-delete'
  | 'column-delete'
  | 'table-delete'

/** Rows and columns around the caret, or those that are selected. */
export function tableCommand(
  id: TableCommandId,
  { table, rowIndex, rowEndIndex, columnStart, columnEnd }: TableContext,
  part?: TablePart,
): readonly DocxCommand[] {
  const tableId = table.id
  // In a cell that spans rows these differ, so that a new row goes above or below the whole cell.
  const [first, last] = [table.rows[rowIndex]!.id, table.rows[rowEndIndex]!.id]
  switch (id) {
    case 'row-before':
      return [{ type: 'table.row.insert', tableId, beforeRowId: first }]
    case 'row-after':
      return [{ type: 'table.row.insert', tableId, afterRowId: last }]
    case 'column-before':
      return [{ type: 'table.column.insert', tableId, columnIndex: columnStart }]
    case 'column-after':
      return [{ type: 'table.column.insert', tableId, afterColumn: columnEnd }]
    case 'row-delete':
      // A part of the other kind is ignored in favour of the caret's place. The part's table isn't
      // compared, so it must belong to the same table as the context.
      return [{ type: 'table.row.delete', tableId, rowIds: part?.kind === 'row' ? part.rowIds : [first] }]
    case 'column-delete':
      return columnDeletion(table, rowIndex, part?.kind === 'column' ? part.columnIndexes : [columnStart])
    case 'table-delete':
      return [{ type: 'table.delete', tableId }]
  }
}
