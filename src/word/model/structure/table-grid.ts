import type { DocxCommand } from '../commands'
import type { TableBlock, TableCell, TableRow } from '../records/block'
import { rowGridWidth } from '../text/walk'

/** A cell's place in its table's grid; all indexes are inclusive. */
export interface TableGridEntry {
  readonly cell: TableCell
  readonly rowIndex: number
  readonly rowEndIndex: number
  readonly columnStart: number
  readonly columnEnd: number
}

const grids = new WeakMap<TableBlock, readonly TableGridEntry[]>()

export function tableCellGrid(table: TableBlock): readonly TableGridEntry[] {
  let grid = grids.get(table)
  if (!grid) grids.set(table, (grid = makeGrid(table)))
  return grid
}

function makeGrid(table: TableBlock): TableGridEntry[] {
  const entries: TableGridEntry[] = []
  /** For each column, the first row that no span from above covers. */
  const freeFrom: number[] = []
  for (const [rowIndex, row] of table.rows.entries()) {
    const before = row.gridBefore ?? 0
    let column = Number.isFinite(before) && before >= 1 ? Math.floor(before) : 0
    for (const cell of row.cells) {
      while ((freeFrom[column] ?? 0) > rowIndex) column++
      const [columnSpan, rowSpan] = [Math.max(1, cell.columnSpan ?? 1), Math.max(1, cell.rowSpan ?? 1)]
      const columnEnd = column + columnSpan - 1
      for (let covered = column; covered <= columnEnd; covered++) freeFrom[covered] = rowIndex + rowSpan
      entries.push({ cell, rowIndex, rowEndIndex: rowIndex + rowSpan - 1, columnStart: column, columnEnd })
      column = columnEnd + 1
    }
  }
  return entries
}

/** Deletes columns, and leaves the caret in its row: in the cell that takes their place, or the last one before them. */
export function columnDeletion(table: TableBlock, row: number, columnIndexes: readonly number[]): DocxCommand[] {
  const isGone = ({ columnStart, columnEnd }: TableGridEntry) =>
    columnIndexes.filter((column) => column >= columnStart && column <= columnEnd).length ===
    columnEnd - columnStart + 1
  const left = tableCellGrid(table).filter(
    (entry) => entry.rowIndex <= row && entry.rowEndIndex >= row && !isGone(entry),
  )
  const beside = left.find(({ columnEnd }) => columnEnd >= Math.min(...columnIndexes)) ?? left.at(-1)
  const paragraph = beside?.cell.blocks.find(({ type }) => type === 'paragraph')
  const place = paragraph && { blockId: paragraph.id, offset: 0 }
  return [
    { type: 'table.column.delete', tableId: table.id, columnIndexes },
    ...(place ? [{ type: 'selection.set', selection: { anchor: place, focus: place } } as const] : []),
  ]
}

const hasMerge = (row: TableRow) =>
  row.cells.some((cell) => (cell.rowSpan ?? 1) > 1 || cell.verticalMerge !== undefined)

/** Whether a row is shorter than the full one above it and could take over the width of one of its cells. */
export function isTableRepairable(table: TableBlock): boolean {
  const width = Math.max(table.columns?.length ?? 0, ...table.rows.map(rowGridWidth))
  return table.rows.some((row, index) => {
    const above = table.rows[index - 1]
    const covered = row.cells.reduce((sum, cell) => sum + Math.max(1, cell.columnSpan ?? 1), 0)
    if (!above || covered === 0 || covered >= width || rowGridWidth(above) !== width) return false
    if (hasMerge(row) || hasMerge(above) || above.cells.length < 2) return false
    return above.cells.filter((cell) => Math.max(1, cell.columnSpan ?? 1) === covered).length === 1
  })
}
