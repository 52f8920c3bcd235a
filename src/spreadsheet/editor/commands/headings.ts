import { type CellPosition, cellAt, plainCellValue, type WorksheetState } from '../../session'

/** So many blank cells may part a heading from its numbers. */
const MOST_BLANK = 3

/**
 * Whether a cell is one of several years in a line, such as 2026 and 2027, texts between them or not, or the only one in a
 * line that looks unlike the next, or whose other cells name numbers, such as months. Before them stands nothing at all, or the same years head another list. The line is a
 * row or a column; `start` is the row, or column, with which their list begins.
 */
export function isYearHeading(
  sheet: Pick<WorksheetState, 'cells'>,
  cell: CellPosition,
  axis: 'row' | 'column',
  start = 0,
): boolean {
  const across = axis === 'row' ? 'column' : 'row'
  const contentAt = (index: number, line = cell[axis]) => {
    const at: CellPosition = { ...cell, [across]: index, [axis]: line }
    return index < 0 ? undefined : cellAt(sheet.cells, at.row, at.column)
  }
  const valueAt = (index: number, line?: number) => plainCellValue(contentAt(index, line)) ?? ''
  const isHeading = (year: unknown, index: number) => {
    if (typeof year !== 'number' || year < 1990 || year > 2100) return false
    let line = start
    while (valueAt(index, line) === '') line++
    return valueAt(index, line) === year
  }
  if (!isHeading(valueAt(cell[across]), cell[across])) return false
  let first = cell[across]
  while (valueAt(first - 1) !== '') first--
  const namesNumbers = (index: number) => {
    let line = cell[axis] + 1
    while (line < cell[axis] + MOST_BLANK && valueAt(index, line) === '') line++
    return typeof valueAt(index, line) === 'number'
  }
  const years: number[] = []
  let names = 0
  let looksOther = valueAt(first + 1) !== ''
  for (let index = first, value = valueAt(index); value !== ''; value = valueAt(++index)) {
    looksOther &&= contentAt(index)?.style !== contentAt(index, cell[axis] + 1)?.style
    if (typeof value === 'string') {
      if (namesNumbers(index)) names++
      continue
    }
    if (!isHeading(value, index)) return false
    years.push(Number(value))
  }
  const [oldest = 0, next] = years
  if (next === undefined) return looksOther || names > 1
  return Math.abs(next - oldest) === 1 && years.every((year, index) => year === oldest + (next - oldest) * index)
}
