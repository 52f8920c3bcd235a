/** A cell's place, counted from 0. */
export interface CellPosition {
  readonly row: number
  readonly column: number
}

/** A rectangle of cells, both corners inside; `start` is the upper left one. */
export interface CellRange {
  readonly start: CellPosition
  readonly end: CellPosition
}

/** 0 gives "A", 26 "AA". Letters have no upper bound. */
export function columnIndexToName(index: number): string {
  if (!Number.isInteger(index) || index < 0) {
    throw new RangeError(`Column index must be a non-negative integer; received ${index}`)
  }
  let name = ''
  // Letters count from 1 with no zero, hence the `- 1` before each division. 701 starts as 702:
  // 701 % 26 is 25, "Z"; the rest is 26, which gives "Z" again and then 0, so "ZZ".
  for (let rest = index + 1; rest > 0; rest = Math.floor((rest - 1) / 26)) {
    name = String.fromCharCode(65 + ((rest - 1) % 26)) + name
  }
  return name
}

/** Takes "$" signs and both letter cases. */
export function columnNameToIndex(name: string): number {
  const letters = name.replaceAll('$', '').toUpperCase()
  if (!/^[A-Z]+$/.test(letters)) throw new Error(`Invalid column name: ${name}`)
  let number = 0
  // "A" counts as 1: "AA" gives 1, then 26 + 1 = 27, and the final `- 1` makes it 26.
  for (let i = 0; i < letters.length; i++) number = number * 26 + letters.charCodeAt(i) - 64
  return number - 1
}

/**
 * The row may not start with 0, so "B0" and "B03" fail. Neither part has an upper bound.
 */
const CELL_ADDRESS = /^\$?([A-Za-z]+)\$?([1-9]\d*)$/

export function parseCellAddress(address: string): CellPosition {
  const match = CELL_ADDRESS.exec(address.trim())
  if (!match) throw new Error(`Invalid cell address: ${address}`)
  return { row: Number(match[2]) - 1, column: columnNameToIndex(match[1]!) }
}

export function formatCellAddress({ row, column }: CellPosition): string {
  if (!Number.isInteger(row) || row < 0) {
    throw new RangeError(`Row index must be a non-negative integer; received ${row}`)
  }
  return columnIndexToName(column) + (row + 1)
}

const LINES = /^\$?([A-Z]+|[1-9]\d*):\$?([A-Z]+|[1-9]\d*)$/i
/**
 * Zero-based, so the last cell is XFD1048576.
 */
const WHOLE_SHEET = { lastRow: 1_048_575, lastColumn: 16_383 }

/** Whole columns such as "J:J", or whole rows such as "2:5". */
function parseLines(address: string): CellRange | undefined {
  // Without a match both parts are empty, and the next check returns undefined.
  const [, from = '', to = ''] = LINES.exec(address.trim()) ?? []
  const areRows = /\d/.test(from)
  // Both sides must be of one kind; "2:C" is left to the cell parser, which throws.
  if (!from || areRows !== /\d/.test(to)) return undefined
  const { lastRow, lastColumn } = WHOLE_SHEET
  return areRows
    ? rangeOf({ row: Number(from) - 1, column: 0 }, { row: Number(to) - 1, column: lastColumn })
    : rangeOf({ row: 0, column: columnNameToIndex(from) }, { row: lastRow, column: columnNameToIndex(to) })
}

/** "B2", "A1:C3" or any two corners, whole columns or rows. */
export function parseRangeAddress(address: string): CellRange {
  // Has to come first, since "J" or "2" alone is no cell address.
  const lines = parseLines(address)
  if (lines) return lines
  const corners = address.trim().split(':')
  if (corners.length > 2) throw new Error(`Invalid range address: ${address}`)
  const one = parseCellAddress(corners[0]!)
  // "A1:" has an empty second corner and gives the single cell A1.
  const other = corners[1]?.trim() ? parseCellAddress(corners[1]) : one
  return rangeOf(one, other)
}

/** The rectangle between any two corners. */
export function rangeOf(one: CellPosition, other: CellPosition): CellRange {
  // Sorts rows and columns apart, so "A3:C1" becomes A1:C3.
  return {
    start: { row: Math.min(one.row, other.row), column: Math.min(one.column, other.column) },
    end: { row: Math.max(one.row, other.row), column: Math.max(one.column, other.column) },
  }
}

export function formatRangeAddress({ start, end }: CellRange): string {
  const first = formatCellAddress(start)
  // A single cell is written without a colon.
  return start.row === end.row && start.column === end.column ? first : `${first}:${formatCellAddress(end)}`
}

export function rangesIntersect(one: CellRange, other: CellRange): boolean {
  // Ends are inclusive, hence `<=`: ranges that share one edge cell intersect.
  return (
    one.start.row <= other.end.row &&
    other.start.row <= one.end.row &&
    one.start.column <= other.end.column &&
    other.start.column <= one.end.column
  )
}
