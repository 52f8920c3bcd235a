/*
 * Takes a table's rows apart into plain cells and a list of merges, and puts the flags back from
 * that list. Between `gridOf` and `cellsOf` rows and columns can be moved without minding flags,
 * while `insertedMerges` and `deletedMerges` keep the merges in step with the lines. Rows and
 * columns count from 0, and each function gives new values instead of changing its input.
 */
import type { PptxTable, PptxTableCell } from '@/presentation/model'

/** Cells that show as one: the first of them holds the content. */
export interface Merge {
  readonly row: number
  readonly column: number
  readonly rows: number
  readonly columns: number
}

/**
 * Both ends belong to the range, so a single cell has the same start and end.
 */
export interface CellRange {
  readonly startRow: number
  readonly startColumn: number
  readonly endRow: number
  readonly endColumn: number
}

/** A table's cells without their merging flags, which `cellsOf` puts back. */
export interface TableGrid {
  readonly cells: readonly (readonly PptxTableCell[])[]
  readonly merges: readonly Merge[]
}

function plainCell(flagged: PptxTableCell): PptxTableCell {
  const { rowSpan: _, colSpan: __, merged: ___, hMerge: ____, vMerge: _____, ...cell } = flagged
  return cell
}

/**
 * Only the first cell of a merge makes an entry; covered cells are skipped, and a missing span
 * counts as 1.
 */
export function gridOf({ rows }: Pick<PptxTable, 'rows'>): TableGrid {
  const merges = rows.flatMap(({ cells }, row) =>
    cells.flatMap(({ rowSpan = 1, colSpan = 1, merged }, column) =>
      !merged && (rowSpan > 1 || colSpan > 1) ? [{ row, column, rows: rowSpan, columns: colSpan }] : [],
    ),
  )
  return { cells: rows.map(({ cells }) => cells.map(plainCell)), merges }
}

export function cellsOf({ cells, merges }: TableGrid): PptxTableCell[][] {
  const flagged = cells.map((row) => [...row])
  for (const { row, column, ...wanted } of merges) {
    // Files may speak of cells beyond the table.
    const rows = Math.min(wanted.rows, flagged.length - row)
    // The width is measured in the merge's first row. A merge that starts below the table gets 0
    // here.
    const columns = Math.min(wanted.columns, (flagged[row]?.length ?? 0) - column)
    // A merge cut down to one cell leaves no flags.
    if (rows <= 1 && columns <= 1) continue
    for (let r = row; r < row + rows; r++) {
      for (let c = column; c < column + columns; c++) {
        const cell = flagged[r]?.[c]
        if (!cell) continue
        const isFirst = r === row && c === column
        // For two by two cells, the first gets both spans, its right neighbour `hMerge`, the one
        // below `vMerge`, and the last both of these; all but the first are `merged`.
        flagged[r]![c] = {
          ...cell,
          ...(isFirst && rows > 1 && { rowSpan: rows }),
          ...(isFirst && columns > 1 && { colSpan: columns }),
          ...(c > column && { hMerge: true }),
          ...(r > row && { vMerge: true }),
          ...(!isFirst && { merged: true }),
        }
      }
    }
  }
  return flagged
}

/** The range with all merged cells in it that it touches. */
export function wholeRange(range: CellRange, merges: readonly Merge[]): CellRange {
  let { startRow, startColumn, endRow, endColumn } = range
  // Growing may reach a merge that was passed over earlier, so the list is walked until nothing
  // changes. From row 0, columns 0 to 1, a merge over rows 0 to 1 in column 1 brings in row 1, and
  // then one over rows 1 to 2 in column 0 brings in row 2.
  for (let isGrowing = true; isGrowing;) {
    isGrowing = false
    for (const { row, column, rows, columns } of merges) {
      const [lastRow, lastColumn] = [row + rows - 1, column + columns - 1]
      if (row > endRow || lastRow < startRow || column > endColumn || lastColumn < startColumn) continue
      if (row >= startRow && lastRow <= endRow && column >= startColumn && lastColumn <= endColumn) continue
      startRow = Math.min(startRow, row)
      endRow = Math.max(endRow, lastRow)
      startColumn = Math.min(startColumn, column)
      endColumn = Math.max(endColumn, lastColumn)
      isGrowing = true
    }
  }
  return { startRow, startColumn, endRow, endColumn }
}

type Axis = 'row' | 'column'
const SPANS = { row: 'rows', column: 'columns' } as const

/** Merges after lines were put in: one that spans the place grows. */
export function insertedMerges(merges: readonly Merge[], axis: Axis, index: number, count: number): Merge[] {
  const span = SPANS[axis]
  return merges.map((merge) => {
    // A merge that starts at the place moves as a whole. With rows 2 to 4 merged, a row put in at
    // 2 moves the merge to 3, one at 4 makes it four rows high, and one at 5 changes nothing.
    if (merge[axis] >= index) return { ...merge, [axis]: merge[axis] + count }
    return merge[axis] + merge[span] > index ? { ...merge, [span]: merge[span] + count } : merge
  })
}

/** Merges after lines were taken out: they shrink, and those with nothing left go. */
export function deletedMerges(merges: readonly Merge[], axis: Axis, index: number, count: number): Merge[] {
  const span = SPANS[axis]
  return merges.flatMap((merge) => {
    const [first, last] = [merge[axis], merge[axis] + merge[span]]
    // The overlap of the merge with the lines taken out. For rows 2 to 5 without rows 1 and 2, one
    // row is lost and one went before it, so the merge now starts at 1 with three rows.
    const lost = Math.max(0, Math.min(last, index + count) - Math.max(first, index))
    if (lost === merge[span]) return []
    const before = Math.max(0, Math.min(first, index + count) - index)
    return [{ ...merge, [axis]: first - before, [span]: merge[span] - lost }]
  })
}
