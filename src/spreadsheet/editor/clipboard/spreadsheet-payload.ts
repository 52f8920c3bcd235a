import { type DateSystem, isDateFormat } from '@/text/numbers'
import {
  type Axis,
  type CellPosition,
  type CellRange,
  type CellRecord,
  type CellStyle,
  type ConditionalFormat,
  cellAt,
  formatCellAddress,
  mergeCellStyle,
  parseRangeAddress,
  plainCellValue,
  type WorkbookSnapshot,
  type WorksheetState,
} from '../../session'
import { moveFormulaText } from '../formula/move-references'
import { coveredCells, tokenizeFormula } from '../formula/tokens'

export const SPREADSHEET_MIME_TYPE = 'application/x-quarnel-spreadsheet+json'

/** A merged area inside what was copied, counted from its first cell. */
export interface CopiedMerge {
  readonly row: number
  readonly column: number
  readonly rowSpan: number
  readonly columnSpan: number
}

/** Copied cells as they are, for another place of this or another workbook. */
export interface SpreadsheetPayload {
  readonly version: 1
  /** Of the open workbook, not of its file: a copy of the file is another one. */
  readonly workbookId: string
  /** What formulas of the workbook may call beside cells, in lower case. */
  readonly names?: readonly string[]
  readonly sheetId: string
  /** From which year the workbook counts the days of its dates, if not from 1900. */
  readonly dateSystem?: 1904
  readonly range: string
  /** Rows of cells; absent when the range is too large to travel: then only this workbook can paste it. */
  readonly cells?: readonly (readonly CellRecord[])[]
  /** The workbook's revision, for a range without cells. */
  readonly revision?: number
  readonly merges: readonly CopiedMerge[]
  /** What rules of the sheet make of the cells. Other workbooks don't have the rules, nor all that these read. */
  readonly ruledStyles?: RuledStyles
  readonly marks?: readonly CopiedMark[]
  /** Of columns that were copied whole, in letters; null for the usual one. */
  readonly columnWidths?: readonly (number | null)[]
}

/** Bars or icons that a rule draws into cells, with the areas of the rule counted from the first copied cell. */
export interface CopiedMark {
  readonly areas: readonly CellRange[]
  readonly rule: Omit<ConditionalFormat, 'id' | 'ranges' | 'priority'>
}

/** By row and column of the copy, from 0: "3,1". */
export type RuledStyles = Readonly<Record<string, CellStyle>>

export function mergesWithin({ merges }: WorksheetState, { start, end }: CellRange): readonly CopiedMerge[] {
  return merges.map(parseRangeAddress).flatMap((merge) => {
    const isInside =
      merge.start.row >= start.row &&
      merge.end.row <= end.row &&
      merge.start.column >= start.column &&
      merge.end.column <= end.column
    if (!isInside) return []
    return [
      {
        row: merge.start.row - start.row,
        column: merge.start.column - start.column,
        rowSpan: merge.end.row - merge.start.row + 1,
        columnSpan: merge.end.column - merge.start.column + 1,
      },
    ]
  })
}

/** `rows` and `columns` are where the copied cells stand in the sheet. */
export function marksWithin(
  { conditionalFormatting }: WorksheetState,
  rows: readonly number[],
  columns: readonly number[],
): readonly CopiedMark[] {
  return conditionalFormatting.flatMap((format) => {
    const { id: _, priority: __, x14: ___, ranges, ...rule } = format
    if (rule.type !== 'dataBar' && rule.type !== 'iconSet') return []
    const areas = ranges.map(parseRangeAddress).flatMap(({ start, end }) => {
      const stretch = (axis: Axis, places: readonly number[]) => {
        const isIn = (place: number) => place >= start[axis] && place <= end[axis]
        return [places.findIndex(isIn), places.findLastIndex(isIn)] as const
      }
      const [[top, bottom], [left, right]] = [stretch('row', rows), stretch('column', columns)]
      return top < 0 || left < 0 ? [] : [{ start: { row: top, column: left }, end: { row: bottom, column: right } }]
    })
    return areas.length ? [{ areas, rule }] : []
  })
}

export function cellMatrix({ cells }: WorksheetState, { start, end }: CellRange): readonly (readonly CellRecord[])[] {
  return Array.from({ length: end.row - start.row + 1 }, (_, row) =>
    Array.from(
      { length: end.column - start.column + 1 },
      (__, column) => cellAt(cells, start.row + row, start.column + column) ?? {},
    ),
  )
}

/** A range without the rows that a filter hides, as if the others had always been neighbours. */
export function shownPart(
  sheet: WorksheetState,
  { start, end }: CellRange,
  hidden: readonly number[],
): { readonly sheet: WorksheetState; readonly range: CellRange; readonly rows: readonly number[] } {
  const skipped = new Set(hidden)
  const rows = Array.from({ length: end.row - start.row + 1 }, (_, index) => start.row + index).filter(
    (row) => !skipped.has(row),
  )
  if (!rows.length || rows.length === end.row - start.row + 1) return { sheet, range: { start, end }, rows }
  const cells: Record<string, CellRecord> = {}
  rows.forEach((from, index) => {
    const row = start.row + index
    for (let column = start.column; column <= end.column; column++) {
      const cell = cellAt(sheet.cells, from, column)
      if (!cell) continue
      const { formula } = cell
      cells[formatCellAddress({ row, column })] =
        formula === undefined ? cell : { ...cell, formula: moveFormulaText(formula, row - from, 0) }
    }
  })
  const last = { row: start.row + rows.length - 1, column: end.column }
  return { sheet: { ...sheet, cells, merges: [] }, range: { start, end: last }, rows }
}

/** Cells of a sheet that were moved together, with the rows and columns where they stand. */
export interface JoinedPart {
  readonly sheet: WorksheetState
  readonly range: CellRange
  readonly rows: readonly number[]
  readonly columns: readonly number[]
}

/**
 * Areas of the same rows, or of the same columns, as if nothing lay between them; others fit into no rectangle. Formulas
 * would read other cells there, so that their results go along.
 */
export function joinedPart(
  sheet: WorksheetState,
  areas: readonly CellRange[],
  hidden: readonly number[],
): JoinedPart | undefined {
  const isSame = (axis: Axis) =>
    areas.every(({ start, end }) => start[axis] === areas[0]!.start[axis] && end[axis] === areas[0]!.end[axis])
  if (!isSame('row') && !isSame('column')) return undefined
  const indexes = (axis: Axis) => {
    const all = areas.flatMap(({ start, end }) =>
      Array.from({ length: end[axis] - start[axis] + 1 }, (_, index) => start[axis] + index),
    )
    return [...new Set(all)].toSorted((one, other) => one - other)
  }
  const skipped = new Set(hidden)
  const rows = indexes('row').filter((row) => !skipped.has(row))
  const columns = indexes('column')
  if (!rows.length) return undefined
  const start = { row: rows[0]!, column: columns[0]! }
  const cells: Record<string, CellRecord> = {}
  rows.forEach((row, down) =>
    columns.forEach((column, right) => {
      const cell = cellAt(sheet.cells, row, column)
      const address = formatCellAddress({ row: start.row + down, column: start.column + right })
      if (cell) cells[address] = cell.formula === undefined ? cell : withResult(cell)
    }),
  )
  const end = { row: start.row + rows.length - 1, column: start.column + columns.length - 1 }
  return { sheet: { ...sheet, cells, merges: [] }, range: { start, end }, rows, columns }
}

export function createSpreadsheetPayload(
  { workbook, revision }: WorkbookSnapshot,
  workbookId: string,
  sheet: WorksheetState,
  range: CellRange,
  address: string,
  withCells: boolean,
): SpreadsheetPayload {
  return {
    version: 1,
    workbookId,
    names: [
      ...workbook.definedNames.map(({ name }) => name.toLowerCase()),
      ...workbook.worksheets.flatMap(({ tables }) => tables.map(({ name }) => name.toLowerCase())),
    ],
    sheetId: sheet.id,
    ...(workbook.locale?.dateSystem === 1904 && { dateSystem: 1904 }),
    range: address,
    merges: mergesWithin(sheet, range),
    ...(withCells ? { cells: cellMatrix(sheet, range) } : { revision }),
  }
}

/** Whether a formula reads more than cells of its own sheet, so that it would read others in another workbook. */
function readsWorkbook(formula: string, names: ReadonlySet<string>): boolean {
  return tokenizeFormula(formula).some(({ kind, text }) => {
    if (kind === 'string') return false
    return text.includes('!') || text === '[' || (kind === 'name' && names.has(text.toLowerCase()))
  })
}

const WHOLE_SHEET = { rowCount: 1_048_576, columnCount: 16_384 }

/**
 * Whether a formula that moves from one range to another of the same size would read others in the place of the cells that
 * move with it, or these in the place of others, or none at all. What "$" fixes doesn't move along.
 */
function losesCells(formula: string, from: CellRange, to: CellRange): boolean {
  const within = (reference: string, { start, end }: CellRange) => {
    const { start: first, end: last } = coveredCells(reference, WHOLE_SHEET)
    if (first.row > end.row || first.column > end.column || last.row < start.row || last.column < start.column)
      return ''
    const [top, left] = [Math.max(first.row, start.row), Math.max(first.column, start.column)]
    const [bottom, right] = [Math.min(last.row, end.row), Math.min(last.column, end.column)]
    return [top - start.row, left - start.column, bottom - start.row, right - start.column].join()
  }
  return tokenizeFormula(formula).some(({ kind, text }) => {
    if (kind !== 'reference' || text.includes('!')) return false
    const moved = moveFormulaText(`=${text}`, to.start.row - from.start.row, to.start.column - from.start.column).slice(
      1,
    )
    if (moved.includes('#')) return true
    return within(moved, to) !== within(text, from)
  })
}

/**
 * The cells for another workbook, as they look, from the cell `at` on. Formulas that would read its sheets, names or
 * cells instead become their results.
 */
export function cellsForOtherWorkbook(
  { cells: own = [], names = [], ruledStyles = {}, range, dateSystem }: SpreadsheetPayload,
  at: CellPosition,
  system?: DateSystem,
): {
  readonly cells: readonly (readonly CellRecord[])[]
  readonly hasResults: boolean
} {
  const cells = own.map((row, down) =>
    row.map((cell, right) => {
      const style = mergeCellStyle(cell.style, ruledStyles[`${down},${right}`])
      return inDateSystem(style === cell.style ? cell : { ...cell, style: style! }, dateSystem, system)
    }),
  )
  const known = new Set(names)
  const from = parseRangeAddress(range)
  const end = { row: at.row + own.length - 1, column: at.column + from.end.column - from.start.column }
  // Columns of tables have the same formula in thousands of rows.
  const read = new Map<string, boolean>()
  const isBound = ({ formula }: CellRecord) => {
    if (formula === undefined) return false
    const found = read.get(formula) ?? (readsWorkbook(formula, known) || losesCells(formula, from, { start: at, end }))
    read.set(formula, found)
    return found
  }
  const all = cells.flat()
  // What a formula filled stays when that formula doesn't come along to fill it.
  const filling = all.filter((cell) => cell.formula !== undefined && cell.dynamicArray && !isBound(cell))
  const filled = new Set(filling.map(({ formulaRange }) => formulaRange))
  const resultOf = (cell: CellRecord): CellRecord => {
    const isLeft = cell.formulaType === 'spill' && !filled.has(cell.formulaRange)
    return isBound(cell) || isLeft ? withResult(cell) : cell
  }
  return { cells: cells.map((row) => row.map(resultOf)), hasResults: all.some(isBound) }
}

/** Days between the first ones of both ways to count. */
const BETWEEN_SYSTEMS = 1462

/** The same date where days are counted from another year. Times of a day and spans stay as they are. */
export function inDateSystem(cell: CellRecord, from: DateSystem = 1900, to: DateSystem = 1900): CellRecord {
  const { value, cachedValue, style } = cell
  const format = style?.numberFormat
  if (from === to || !format || !isDateFormat(format) || !/[yd]|mmm/i.test(format)) return cell
  const days = from === 1904 ? BETWEEN_SYSTEMS : -BETWEEN_SYSTEMS
  return {
    ...cell,
    ...(typeof value === 'number' && { value: value + days }),
    ...(typeof cachedValue === 'number' && { cachedValue: cachedValue + days }),
  }
}

function withResult(cell: CellRecord): CellRecord {
  const { formula: _, formulaType: __, cachedValue: ___, dynamicArray: ____, ...rest } = cell
  return { ...rest, value: plainCellValue(cell) }
}

/** The cells for another sheet, where formulas that read their own row of a table would read another one. */
export const cellsForOtherSheet = (cells: readonly (readonly CellRecord[])[]): readonly (readonly CellRecord[])[] =>
  cells.map((row) => row.map((cell) => (/\[@|#This Row/i.test(cell.formula ?? '') ? withResult(cell) : cell)))

/** A record that another program may have written: nothing unless it has the form of ours. */
export function readSpreadsheetPayload(text: string | undefined): SpreadsheetPayload | undefined {
  if (!text) return undefined
  try {
    const payload = JSON.parse(text) as Partial<SpreadsheetPayload> | null
    const { version, range, cells, merges, sheetId } = payload ?? {}
    if (version !== 1 || typeof range !== 'string' || typeof sheetId !== 'string' || !Array.isArray(merges))
      return undefined
    if (
      cells !== undefined &&
      !(Array.isArray(cells) && cells.length && cells.every((row) => Array.isArray(row) && row.length))
    ) {
      return undefined
    }
    parseRangeAddress(range)
    return payload as SpreadsheetPayload
  } catch {
    return undefined
  }
}
