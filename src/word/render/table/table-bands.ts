/** A row or column of a drawn table, in pixels of the page from the table's top left corner. */
export interface Band {
  readonly start: number
  readonly end: number
}

export interface TableBands {
  readonly width: number
  readonly height: number
  readonly rows: readonly Band[]
  readonly columns: readonly Band[]
}

/** Where the rows and columns of a table lie. `scale` is how large its page is shown. */
export function measureTable(table: HTMLTableElement, scale: number): TableBands {
  const box = table.getBoundingClientRect()
  const band = (start: number, end: number): Band => ({ start: start / scale, end: end / scale })
  const rows = Array.from(table.rows, (row) => {
    const { top, bottom } = row.getBoundingClientRect()
    return band(top - box.top, bottom - box.top)
  })
  const edges = columnEdges(table, box)
  const columns = edges.slice(1).map((end, index) => band(edges[index]!, end))
  return { width: box.width / scale, height: box.height / scale, rows, columns }
}

/** The edges of the grid's columns as cells show them; evenly spread where none does. */
function columnEdges(table: HTMLTableElement, box: DOMRect): number[] {
  const count = Math.max(1, table.querySelectorAll(':scope > colgroup > col').length)
  const edges: (number | undefined)[] = Array.from({ length: count + 1 })
  edges[0] = 0
  edges[count] = box.width
  for (const cell of Array.from(table.rows).flatMap((row) => Array.from(row.cells))) {
    const column = Number(cell.dataset.wordColumnIndex ?? Number.NaN)
    if (!Number.isInteger(column)) continue
    const { left, right } = cell.getBoundingClientRect()
    edges[column] ??= left - box.left
    edges[column + cell.colSpan] ??= right - box.left
  }
  return edges.map((edge, index) => edge ?? (box.width * index) / count)
}

/** The band at a position; the nearest one outside of all. */
export function bandAt(bands: readonly Band[], position: number): number {
  const index = bands.findIndex(({ end }) => position < end)
  return index < 0 ? Math.max(0, bands.length - 1) : index
}
