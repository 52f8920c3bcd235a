import { cellLines } from './cell-lines'
import type { OfficeTableCell, OfficeTablePayload } from './payload'

/** The table with its columns in the order in which they are seen, for editors whose tables all run from left to right. */
export function asSeenFromLeft(table: OfficeTablePayload): OfficeTablePayload {
  const { isRightToLeft, ...rest } = table
  return isRightToLeft ? mirrored(rest) : table
}

/** Arabic and Hebrew tables of slides look the same, and begin where their readers do, for editors that know such tables. */
export function asReadFromItsStart(table: OfficeTablePayload): OfficeTablePayload {
  if (table.source !== 'pptx' || table.isRightToLeft) return table
  const lines = table.rows.flat().flatMap(cellLines)
  const written = lines.filter(({ runs }) => runs.some(({ text }) => /\p{L}/u.test(text)))
  const isTurned = 2 * written.filter(({ isRightToLeft }) => isRightToLeft).length > written.length
  return isTurned ? { ...mirrored(table), isRightToLeft: true } : table
}

function mirrored(table: OfficeTablePayload): OfficeTablePayload {
  const { rows, columnWidthsPx } = table
  const count = Math.max(...rows.map(({ length }) => length))
  const turned = rows.map((row) => {
    const cells = Array.from({ length: count }, (_, column): OfficeTableCell => row[count - 1 - column] ?? { text: '' })
    // A merged cell stands at the left end of its columns.
    for (const [column, cell] of row.entries()) {
      const last = count - 1 - column
      const first = Math.max(0, last + 1 - (cell.columnSpan ?? 1))
      if (first < last) [cells[first], cells[last]] = [cell, cells[first]!]
    }
    return cells
  })
  const widths = columnWidthsPx?.length === count && { columnWidthsPx: columnWidthsPx.toReversed() }
  return { ...table, rows: turned, ...widths }
}
