/*
 * Counts what each sheet holds and turns the counts into rows of text for the active sheet and the
 * whole workbook. Every sheet is counted once per call, and both columns are drawn from that one
 * result.
 */
import type { TextIn } from '@/ui/base'
import { cellsIn, formatCellAddress, type WorkbookState, type WorksheetState } from '../../../session'

/**
 * Sets the order of the rows and, through the type below, what countSheet has to return.
 */
const COUNTS = ['cells', 'formulas', 'tables', 'pivotTables', 'charts', 'images', 'comments', 'notes'] as const
type Counts = Readonly<Record<(typeof COUNTS)[number], number>>

/** `id` is "end", "sheets" or the name of a count; a side without a figure is empty. */
export interface StatisticsRow {
  readonly id: TextIn<'xlsx.stats'>
  readonly sheet: string
  readonly workbook: string
}

/**
 * Row and column of the last cell are sought separately: data in B7 and D2 gives D7, though that
 * cell may be empty. A sheet without data gives A1.
 */
function countSheet(sheet: WorksheetState): Counts & { readonly end: string } {
  let [cells, formulas, notes, row, column] = [0, 0, 0, 0, 0]
  for (const { cell, ...place } of cellsIn(sheet.cells)) {
    // Comes before the check for content, so that a note on an empty cell counts too.
    if (cell.note) notes++
    // A formula counts even while its result is empty, and so do 0 and false as values.
    if (cell.formula === undefined && (cell.value ?? '') === '') continue
    cells++
    if (cell.formula !== undefined) formulas++
    row = Math.max(row, place.row)
    column = Math.max(column, place.column)
  }
  // Replies have a parent, so a thread counts as one comment however long it is.
  return {
    cells,
    formulas,
    notes,
    tables: sheet.tables.length,
    pivotTables: sheet.pivotTables.length,
    charts: sheet.charts.length,
    images: sheet.drawings.filter(({ type }) => type === 'image').length,
    comments: sheet.threadedComments.filter(({ parentId }) => !parentId).length,
    end: formatCellAddress({ row, column }),
  }
}

/** What the active sheet and the whole workbook hold, hidden sheets included. */
export function workbookStatistics(workbook: WorkbookState, activeId: string): readonly StatisticsRow[] {
  const counted = workbook.worksheets.map((sheet) => ({ id: sheet.id, ...countSheet(sheet) }))
  // An unknown id gives no sheet: its counts then read 0 and its last cell stays empty.
  const active = counted.find(({ id }) => id === activeId)
  return [
    { id: 'end', sheet: active?.end ?? '', workbook: '' },
    { id: 'sheets', sheet: '', workbook: String(counted.length) },
    ...COUNTS.map((id) => ({
      id,
      sheet: String(active?.[id] ?? 0),
      workbook: String(counted.reduce((sum, one) => sum + one[id], 0)),
    })),
  ]
}
