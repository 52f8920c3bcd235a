import type { AiCommandInput } from '@/core/ai'
import { cellsIn, formatCellAddress, parseRangeAddress, plainCellValue, type SheetCells } from '../model'

interface Place {
  readonly row: number
  readonly column: number
}

type Cell = { readonly value?: unknown; readonly formula?: string } | null | undefined

/** What a command writes into cells, each at its place. A range that a smaller matrix fills has it more than once. */
function writtenCells({ type, address, range, cell, cells }: AiCommandInput): (Place & { readonly cell: Cell })[] {
  const lines = type === 'cell.set' ? [[cell as Cell]] : type === 'range.setCells' ? (cells as Cell[][]) : []
  if (!lines.length) return []
  const { start } = parseRangeAddress(String(address ?? range).replaceAll('$', ''))
  return lines.flatMap((line, down) =>
    line.map((one, right) => ({ row: start.row + down, column: start.column + right, cell: one })),
  )
}

const listed = (found: readonly string[]) =>
  `${found.slice(0, 3).join(', ')}${found.length > 3 ? ` and ${found.length - 3} more` : ''}`

/** What callers should know of cells that they have written beneath a merged one: nobody sees them, but sums count them. */
export function notesOnCoveredCells(
  commands: readonly AiCommandInput[],
  mergesOf: (sheet: string) => readonly string[],
): string[] {
  const found = commands.flatMap((command) => {
    const written = writtenCells(command).filter(
      ({ cell }) => cell?.formula !== undefined || (cell?.value ?? '') !== '',
    )
    const merges = written.length ? mergesOf(command.sheet as string).map(parseRangeAddress) : []
    return written.flatMap(({ row, column }) => {
      const merge = merges.find(
        ({ start, end }) => row >= start.row && row <= end.row && column >= start.column && column <= end.column,
      )
      const isCovered = merge && (merge.start.row !== row || merge.start.column !== column)
      return isCovered ? [`${formatCellAddress({ row, column })} beneath ${formatCellAddress(merge.start)}`] : []
    })
  })
  return found.length ? [`Written where merged cells cover it, so that nobody sees it: ${listed(found)}.`] : []
}

/** A cell that moves along when a formula is continued: not $A$1, and nothing in quotes. */
const MOVING_CELL = /(?<![$\w.])(?:\$?[A-Z]{1,3}\d|[A-Z]{1,3}\$\d)/i

/** What callers should know of formulas that fill a range: as they are written, they name the same cells everywhere. */
export function notesOnRepeatedFormulas(commands: readonly AiCommandInput[]): string[] {
  return commands.flatMap((command) => {
    const { type, range, cells, options } = command as AiCommandInput & {
      readonly options?: { readonly translateFormulas?: boolean; readonly sourceStart?: string }
    }
    if (type !== 'range.setCells' || options?.translateFormulas || options?.sourceStart) return []
    const { start, end } = parseRangeAddress(String(range).replaceAll('$', ''))
    const lines = cells as Cell[][]
    const [rows, columns] = [end.row - start.row + 1, end.column - start.column + 1]
    const width = Math.max(1, ...lines.map((line) => line.length))
    const isWhole = rows % lines.length === 0 && columns % width === 0
    const isRepeated = isWhole && (rows > lines.length || columns > width)
    const formula = lines.flat().find((cell) => MOVING_CELL.test(cell?.formula?.replace(/"[^"]*"/g, '') ?? ''))?.formula
    if (!isRepeated || formula === undefined) return []
    return [
      `${formula} names the same cells all over ${String(range)}. To continue it from cell to cell, use range.fill from the first one.`,
    ]
  })
}

/** What callers should know of a sorted range with a filter. */
export function notesOnFilteredSorts(
  commands: readonly AiCommandInput[],
  hiddenRowsOf: (sheet: string) => readonly number[],
): string[] {
  return commands.flatMap(({ type, sheet, range }) => {
    if (type !== 'range.sort') return []
    const { start, end } = parseRangeAddress(String(range).replaceAll('$', ''))
    const hidden = hiddenRowsOf(sheet as string).filter((row) => row >= start.row && row <= end.row).length
    return hidden
      ? [`Rows that a filter hides stayed where they were: ${hidden}. To sort all, use filter.clear before.`]
      : []
  })
}

/** What callers should know of a filter that leaves nothing to see. */
export function notesOnEmptyFilters(
  commands: readonly AiCommandInput[],
  hiddenRowsOf: (sheet: string) => readonly number[],
  cellsOf: (sheet: string) => SheetCells,
): string[] {
  return commands.flatMap(({ type, sheet, range, column, hasHeader }) => {
    if (type !== 'filter.apply') return []
    const { start, end } = parseRangeAddress(String(range).replaceAll('$', ''))
    const body = { start: { ...start, row: start.row + (hasHeader === false ? 0 : 1) }, end }
    const filled = new Set([...cellsIn(cellsOf(sheet as string), body)].map(({ row }) => row))
    const hidden = new Set(hiddenRowsOf(sheet as string))
    if (filled.size === 0 || [...filled].some((row) => !hidden.has(row))) return []
    const place = formatCellAddress({ row: start.row, column: start.column + (column as number) })
    return [
      `The filter hides every row of ${String(range)}: no cell below ${place} is like that, or only such whose row another column’s filter hides. filter.clear shows all.`,
    ]
  })
}

/** What callers should know of links on cells that hold nothing. */
export function notesOnEmptyLinks(
  commands: readonly AiCommandInput[],
  valueOf: (sheet: string, address: string) => unknown,
): string[] {
  const found = commands.flatMap(({ type, sheet, address, hyperlink }) =>
    type === 'hyperlink.set' && hyperlink && (valueOf(sheet as string, address as string) ?? '') === ''
      ? [String(address)]
      : [],
  )
  return found.length ? [`Nobody sees the link of an empty cell: ${listed(found)}. cell.set gives it words.`] : []
}

/** What callers should know of charts that draw nothing. */
export function notesOnEmptyCharts(
  commands: readonly AiCommandInput[],
  cellsOf: (sheet: string) => SheetCells,
): string[] {
  const found = commands.flatMap(({ type, sheet, range }) => {
    if (type !== 'chart.create' || String(range).includes('!')) return []
    const areas = String(range).replaceAll('$', '').split(/[,;]/).map(parseRangeAddress)
    const cells = areas.flatMap((area) => [...cellsIn(cellsOf(sheet as string), area)])
    return cells.some(({ cell }) => typeof plainCellValue(cell) === 'number') ? [] : [String(range)]
  })
  return found.length ? [`The chart shows nothing as long as there are no numbers in ${listed(found)}.`] : []
}
