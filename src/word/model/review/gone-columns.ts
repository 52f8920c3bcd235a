import type { TableBlock, TableCell, TableRow } from '../records/block'
import { type CellPlace, coversColumn, TableDraft, twipsOf } from '../structure'
import { changesOfMark } from './mark-changes'

interface ColumnChange {
  /** Whether a row or cell goes by its change. */
  readonly isGone: (part: TableRow | TableCell) => boolean
  /** The other columns share the width of those that go, as before an insertion. */
  readonly keepsWidth: boolean
  /** Gives cells the looks that they have afterwards. */
  readonly settle?: (cell: TableCell) => TableCell
}

/** A table without the columns whose cells all go, or the others would take their widths. Nothing when no column stays. */
export function withoutGoneColumns(
  table: TableBlock,
  { isGone, keepsWidth, settle = (cell) => cell }: ColumnChange,
): TableBlock | undefined {
  const hasWidths = table.columns?.every(({ width }) => twipsOf(width) !== undefined)
  if (!hasWidths || !table.rows.some((row) => row.cells.some(isGone))) return table
  const draft = new TableDraft(table, 0)
  for (const place of draft.places) place.cell = settle(place.cell)
  const left = draft.places.filter(({ row }) => !isGone(table.rows[row]!))
  // New rows have cells in new columns without a mark of their own. A table may have no others.
  const known = left.filter(({ row }) => changesOfMark(table.rows[row]!.revision)[0]?.type !== 'insert')
  const places = known.length > 0 ? known : left
  const gone = draft.widths.flatMap((_, column) => {
    const over = places.filter((place) => coversColumn(place, column))
    const goes = over.some(({ cell }) => isGone(cell)) && over.every(({ cell, columns }) => columns > 1 || isGone(cell))
    return goes ? [column] : []
  })
  const loses = ({ columns, ...place }: CellPlace) =>
    gone.filter((column) => coversColumn({ columns, ...place }, column)).length === columns
  if (gone.length === 0 || places.some((place) => !isGone(place.cell) && loses(place))) return table
  if (gone.length === draft.columnCount) return undefined
  draft.removeColumns(gone, keepsWidth)
  return draft.toTable()
}
