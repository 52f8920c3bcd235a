/** A row or column of a drawn table, in pixels of the page from the table's top left corner. */
export interface Band {
  readonly start: number
  readonly end: number
}

export interface GridBand extends Band {
  /** Where the line at its end is drawn, along that line: merged cells interrupt it. */
  readonly lines: readonly Band[]
}

export interface TableBands {
  readonly width: number
  readonly height: number
  readonly rows: readonly GridBand[]
  readonly columns: readonly GridBand[]
  /** The first column stands at the right. */
  readonly isRightToLeft: boolean
}

/** Where the rows and columns of a table lie. `scale` is how large its page is shown. */
export function measureTable(table: HTMLTableElement, scale: number): TableBands {
  const box = table.getBoundingClientRect()
  const band = (start: number, end: number): Band => ({ start: start / scale, end: end / scale })
  const isRightToLeft = getComputedStyle(table).direction === 'rtl'
  const edges = columnEdges(table, box, isRightToLeft)
  const rows = Array.from(table.rows, (row) => {
    const { top, bottom } = row.getBoundingClientRect()
    return { ...band(top - box.top, bottom - box.top), lines: [] as Band[] }
  })
  const columns = edges.slice(1).map((end, index) => {
    const start = edges[index]!
    const place = isRightToLeft ? band(box.width - end, box.width - start) : band(start, end)
    return { ...place, lines: [] as Band[] }
  })
  Array.from(table.rows).forEach((row, index) => {
    for (const cell of row.cells) {
      const { left, right, top, bottom } = cell.getBoundingClientRect()
      rows[index + cell.rowSpan - 1]?.lines.push(band(left - box.left, right - box.left))
      columns[columnOf(cell) + cell.colSpan - 1]?.lines.push(band(top - box.top, bottom - box.top))
    }
  })
  return { width: box.width / scale, height: box.height / scale, rows, columns, isRightToLeft }
}

const columnOf = (cell: HTMLTableCellElement) => Number(cell.dataset.wordColumnIndex ?? Number.NaN)

/**
 * The edges of the grid's columns as cells show them, from the side of the first; evenly spread where no cell shows them.
 */
function columnEdges(table: HTMLTableElement, box: DOMRect, isRightToLeft: boolean): number[] {
  const count = Math.max(1, table.querySelectorAll(':scope > colgroup > col').length)
  const edges: (number | undefined)[] = Array.from({ length: count + 1 })
  edges[0] = 0
  edges[count] = box.width
  for (const cell of Array.from(table.rows).flatMap((row) => Array.from(row.cells))) {
    const column = columnOf(cell)
    if (!Number.isInteger(column)) continue
    const { left, right } = cell.getBoundingClientRect()
    edges[column] ??= isRightToLeft ? box.right - right : left - box.left
    edges[column + cell.colSpan] ??= isRightToLeft ? box.right - left : right - box.left
  }
  return edges.map((edge, index) => edge ?? (box.width * index) / count)
}

/** The band at a position; the nearest one outside of all. */
export function bandAt(bands: readonly Band[], position: number): number {
  const distances = bands.map(({ start, end }) => Math.max(start - position, position - end, 0))
  return Math.max(0, distances.indexOf(Math.min(...distances)))
}
