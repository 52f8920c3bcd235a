import { computed, type ComputedRef } from 'vue'
import { isDateFormat, serialFromDate } from '@/text/numbers'
import {
  filtersOf,
  type CellPosition,
  type CellRange,
  cellAt,
  formatCellAddress,
  formatRangeAddress,
  isSpreadsheetErrorValue,
  parseRangeAddress,
  patchSheetCells,
  plainCellValue,
  rangesIntersect,
  type SpreadsheetAction,
  TOTALS_FUNCTIONS,
  type TotalsFunction,
  type WorksheetState,
} from '../../session'
import { type GridSelection } from '../grid/grid-selection'
import { isInRange, lastUsedCell, withColumnsBeside } from '../grid/sheet-areas'
import { tokenizeFormula } from '../formula/tokens'
import type { FilterArea } from '../panels/filter-state'
import type { WorkbookBinding } from '../workbook-binding'
import { isYearHeading } from './headings'
import { pivotSorting } from './pivot-sorting'

export type FillDirection = 'down' | 'up' | 'right' | 'left'

/** Works on the data around the selection: sums, fills, sorts, filters. */
export interface DataCommands {
  /**
   * Writes a function over the numbers above or beside the cell, or in the first free row below the selected columns.
   * Writes nothing, and says so, where there are none.
   */
  aggregate(name: string): boolean
  fill(direction: FillDirection): void
  /** Goes on with what the selected columns begin with, or the rows where there are more columns. */
  fillSeries(): void
  sort(direction: 'ascending' | 'descending'): void
  /** Turns the filter buttons on or off. */
  toggleFilter(): void
  /** Whether there are such buttons where the active cell is. */
  readonly hasFilter: ComputedRef<boolean>
  clearFilter(): void
  stamp(kind: 'date' | 'time'): void
  /** Reads the source of a pivot table anew, or those of all. Says which ones had to stay as they were. */
  refreshPivots(id?: string): Promise<void>
}

interface Summary {
  readonly isTotal: boolean
  readonly addends: string
  /** The rows or columns where these begin and end. */
  readonly first: number
  readonly last: number
}
type SumCell = Extract<SpreadsheetAction, { readonly type: 'cell.set' }>

const SUMMARIES = /(SUM|AVERAGE|COUNT|MAX|MIN|SUBTOTAL(?=\((\d+),))\((?:\d+,)?([^()!]+)\)/gi
const SUMMARY = new RegExp(`^=${SUMMARIES.source}$`, 'i')
const AREA = /\$?[A-Z]+\$?[1-9]\d*(?::\$?[A-Z]+\$?[1-9]\d*)?/gi
/** A reference to cells of the same sheet. Others may be called as cells are, such as Q1. */
const OWN_CELLS = new RegExp(`^(?:${AREA.source})$`, 'i')
/** The functions of SUBTOTAL, which leaves out rows that a filter hides. */
const SUBTOTALS: Readonly<Record<string, number>> = { AVERAGE: 1, COUNT: 2, MAX: 4, MIN: 5, SUM: 9 }
/** So many blank rows or columns may part a total from its numbers. */
const MOST_BLANK = 2

const isFilled = (sheet: WorksheetState, row: number, column: number) => {
  const cell = cellAt(sheet.cells, row, column)
  return cell !== undefined && (cell.formula !== undefined || (plainCellValue(cell) ?? '') !== '')
}

const areWholeColumns = (sheet: WorksheetState, { start, end }: CellRange) =>
  start.row === 0 && end.row >= sheet.rowCount - 1

/** The block of data around a cell. A larger range is what somebody chose, and stays; whole columns end with their data. */
export function findDataRegion(sheet: WorksheetState, range: CellRange): CellRange {
  const { start: cell } = range
  if (areWholeColumns(sheet, range)) return withoutBlankEnd(sheet, range)
  if (formatRangeAddress(range).includes(':')) return range
  const filter = filtersOf(sheet)
    .map((one) => parseRangeAddress(one.range))
    .find((area) => isInRange(area, cell))
  if (filter) return withoutBlankEnd(sheet, withColumnsBeside(sheet, filter))
  let [top, left, bottom, right] = [cell.row, cell.column, cell.row, cell.column]
  const last = lastUsedCell(sheet)
  const hasRow = (row: number) => {
    if (row < 0 || row > last.row) return false
    for (let column = Math.max(0, left - 1); column <= right + 1; column++)
      if (isFilled(sheet, row, column)) return true
    return false
  }
  const hasColumn = (column: number) => {
    if (column < 0 || column > last.column) return false
    for (let row = Math.max(0, top - 1); row <= bottom + 1; row++) if (isFilled(sheet, row, column)) return true
    return false
  }
  for (let isGrowing = true; isGrowing;) {
    isGrowing = false
    while (hasRow(top - 1)) [top, isGrowing] = [top - 1, true]
    while (hasRow(bottom + 1)) [bottom, isGrowing] = [bottom + 1, true]
    while (hasColumn(left - 1)) [left, isGrowing] = [left - 1, true]
    while (hasColumn(right + 1)) [right, isGrowing] = [right + 1, true]
  }
  // An empty cell beside the data has led here, but its row and column hold none of it.
  const isEmpty = (from: CellPosition, to: CellPosition) => {
    for (let { row } = from; row <= to.row; row++)
      for (let { column } = from; column <= to.column; column++) if (isFilled(sheet, row, column)) return false
    return true
  }
  const at = (row: number, column: number): CellPosition => ({ row, column })
  if (top < bottom && isEmpty(at(top, left), at(top, right))) top++
  if (top < bottom && isEmpty(at(bottom, left), at(bottom, right))) bottom--
  if (left < right && isEmpty(at(top, left), at(bottom, left))) left++
  if (left < right && isEmpty(at(top, right), at(bottom, right))) right--
  return { start: { row: top, column: left }, end: { row: bottom, column: right } }
}

/** The last row of a range that holds anything; its first one at least. */
function lastFilledRow(sheet: WorksheetState, { start, end }: CellRange): number {
  const isBlank = (row: number) => {
    for (let { column } = start; column <= end.column; column++) if (isFilled(sheet, row, column)) return false
    return true
  }
  let row = Math.min(end.row, lastUsedCell(sheet).row)
  while (row > start.row && isBlank(row)) row--
  return Math.max(row, start.row)
}

/**
 * An area without its last rows and columns that hold nothing: filters can be drawn larger than their list. One that is
 * blank below its first row stays.
 */
function withoutBlankEnd(sheet: WorksheetState, area: CellRange): CellRange {
  const { start } = area
  const last = lastFilledRow(sheet, area)
  const end = { ...area.end, row: last > start.row ? last : area.end.row }
  const isBlank = (column: number) => {
    for (let { row } = start; row <= end.row; row++) if (isFilled(sheet, row, column)) return false
    return true
  }
  let { column } = end
  while (column > start.column && isBlank(column)) column--
  return { start, end: { ...end, column } }
}

/** What is sorted or cleaned as a whole: rows with all that belongs to them. */
export interface DataList {
  readonly range: CellRange
  readonly hasHeader: boolean
}

/**
 * The list that a selection means. One that covers some columns of a list only would tear its rows apart: it gets the
 * others too, and a selection of whole columns all rows. `isFiltering` leaves a filter its own columns.
 */
export function findList(sheet: WorksheetState, selected: CellRange, isFiltering = false): DataList {
  const { start } = selected
  const isWholeColumn = areWholeColumns(sheet, selected)
  let cell = start
  if (isWholeColumn) {
    const last = lastUsedCell(sheet)
    while (cell.row < last.row && !isFilled(sheet, cell.row, cell.column)) cell = { ...cell, row: cell.row + 1 }
  }
  const table = sheet.tables.find(({ range }) => isInRange(parseRangeAddress(range), cell))
  const isMany = formatRangeAddress(selected).includes(':')
  const isChosen = isMany && !isWholeColumn
  if (table) {
    const { start: first, end } = parseRangeAddress(table.range)
    const body = { start: first, end: { ...end, row: end.row - (table.totalsRow ? 1 : 0) } }
    if (!isChosen) return { range: body, hasHeader: table.headerRow }
    const rows = { from: Math.max(start.row, body.start.row), to: Math.min(selected.end.row, body.end.row) }
    const range = { start: { ...body.start, row: rows.from }, end: { ...body.end, row: rows.to } }
    return { range, hasHeader: table.headerRow && rows.from === first.row }
  }
  const filter = filtersOf(sheet).find(({ range }) => isInRange(parseRangeAddress(range), cell))
  const isOwn = filter && isFiltering
  const found = isOwn ? parseRangeAddress(filter.range) : findDataRegion(sheet, { start: cell, end: cell })
  const untitled = withoutTitle(sheet, found)
  const connected = filter ? untitled : fromHeadings(sheet, untitled, isWholeColumn ? Infinity : cell.row)
  const isWhole = selected.start.column <= connected.start.column && selected.end.column >= connected.end.column
  const whole = isWholeColumn && isWhole && !filter ? withRowsBelow(sheet, connected) : connected
  const region = isFiltering ? whole : withoutTotals(sheet, whole)
  if (!isChosen) {
    const hasHeader = filter ? filter.hasHeader !== false : looksLikeHeader(sheet, region)
    const group = filter || isFiltering || isWholeColumn ? undefined : summedGroup(sheet, whole, cell.row)
    const first = region.start.row + Number(hasHeader)
    const label = filter || isFiltering || isWholeColumn ? undefined : labelBeside(sheet, region, cell.row)
    if (label && label.start.row >= first) {
      return { range: withoutLabels(sheet, withRows(region, label.start.row, label.end.row)), hasHeader: false }
    }
    return group && (group.total <= region.end.row || group.first > first)
      ? { range: withRows(region, group.first, group.last), hasHeader: false }
      : { range: region, hasHeader }
  }
  // Somebody chose the rows.
  const range = {
    start: { row: start.row, column: Math.min(start.column, region.start.column) },
    end: { row: selected.end.row, column: Math.max(selected.end.column, region.end.column) },
  }
  const list = isFiltering ? range : withoutLabels(sheet, range)
  return { range: list, hasHeader: looksLikeHeader(sheet, list) }
}

/** The merged cell at the edge of a list that names several of its rows, among them the given one. */
const labelBeside = (sheet: WorksheetState, { start, end }: CellRange, row: number) =>
  sheet.merges
    .map(parseRangeAddress)
    .find(
      (merge) =>
        merge.start.row <= row &&
        merge.end.row >= row &&
        merge.end.row > merge.start.row &&
        merge.end.row <= end.row &&
        (merge.start.column === start.column || merge.end.column === end.column),
    )

/** A merged cell beside all rows of a range, such as the name of a department, stays beside them in any order. */
function withoutLabels(sheet: WorksheetState, { start, end }: CellRange): CellRange {
  const labels = sheet.merges
    .map(parseRangeAddress)
    .filter((merge) => merge.start.row <= start.row && merge.end.row >= end.row && end.row > start.row)
  const isLabel = (column: number) => labels.some((label) => label.start.column <= column && label.end.column >= column)
  let [left, right] = [start.column, end.column]
  while (left < right && isLabel(left)) left++
  while (left < right && isLabel(right)) right--
  return { start: { ...start, column: left }, end: { ...end, column: right } }
}

const withRows = ({ start, end }: CellRange, first: number, last: number): CellRange => ({
  start: { ...start, row: first },
  end: { ...end, row: last },
})

/**
 * The rows around one that the next total below adds up, or the next one above it: in a budget, those of its department.
 */
function summedGroup(sheet: WorksheetState, { start, end }: CellRange, row: number) {
  const below = Math.max(0, Math.min(end.row - row, ROWS_COMPARED))
  const above = Math.max(0, Math.min(row - start.row, ROWS_COMPARED))
  const rows = [
    ...Array.from({ length: below }, (_, index) => row + 1 + index),
    ...Array.from({ length: above }, (_, index) => row - 1 - index),
  ]
  for (const total of rows) {
    for (let { column } = start; column <= end.column; column++) {
      const { formula } = cellAt(sheet.cells, total, column) ?? {}
      const [, , , summed = ''] = (formula && SUMMARY.exec(formula)) || []
      const [area, ...others] = summed.match(AREA)?.map(parseRangeAddress) ?? []
      if (!area || others.length > 0 || area.start.column !== column || area.end.column !== column) continue
      const [first, last] = [area.start.row, area.end.row]
      const isApart = total > last || total < first
      if (first >= start.row && first <= row && last >= row && isApart) return { first, last, total }
    }
  }
  return undefined
}

/**
 * Rows that sum up the columns above them end a list, such as its total and a reserve of 5 % before that: among its rows
 * they would leave some out.
 */
export function withoutTotals(sheet: WorksheetState, { start, end }: CellRange): CellRange {
  const isTotal = (row: number, column: number) =>
    [...(cellAt(sheet.cells, row, column)?.formula ?? '').matchAll(SUMMARIES)].some(([, , , summed = '']) => {
      const [area, ...others] = summed.match(AREA)?.map(parseRangeAddress) ?? []
      if (!area || others.length > 0 || area.start.column !== column || area.end.column !== column) return false
      return area.start.row <= start.row + 1 && area.end.row > area.start.row && area.end.row < row
    })
  const hasTotal = (row: number) => {
    for (let { column } = start; column <= end.column; column++) if (isTotal(row, column)) return true
    return false
  }
  let { row } = end
  while (row > start.row + 2 && hasTotal(row)) row--
  return { start, end: { ...end, row } }
}

/** As far as anything stands in its columns: rows without content part a list whose columns somebody chose no more. */
function withRowsBelow(sheet: WorksheetState, { start, end }: CellRange): CellRange {
  const row = lastFilledRow(sheet, { start, end: { ...end, row: lastUsedCell(sheet).row } })
  return { start, end: { ...end, row: Math.max(row, end.row) } }
}

const isOver = (filter: FilterArea, table: { readonly range: string }) =>
  rangesIntersect(parseRangeAddress(filter.range), parseRangeAddress(table.range))

/** The filter that a sheet has beside those of its tables. */
const ownFilter = (sheet: WorksheetState) =>
  filtersOf(sheet).find((filter) => !sheet.tables.some((table) => isOver(filter, table)))

/** Ranges whose headings have buttons: the sheet's filtered one, and its tables. */
export function filterAreas(sheet: WorksheetState): readonly FilterArea[] {
  const filters = filtersOf(sheet)
  const ofTables = sheet.tables.flatMap(({ range, headerRow, totalsRow, hidesFilter }) => {
    const { start, end } = parseRangeAddress(range)
    const area = formatRangeAddress({ start, end: { ...end, row: end.row - (totalsRow ? 1 : 0) } })
    return headerRow && !hidesFilter && filters.every((filter) => filter.range !== area) ? [{ range: area }] : []
  })
  return [...filters.filter(({ hasHeader }) => hasHeader !== false), ...ofTables]
}

/** A merged title right above a list isn't part of it. Headings may be merged, too, but fewer than stand alone. */
function withoutTitle(sheet: WorksheetState, { start, end }: CellRange): CellRange {
  const merges = sheet.merges
    .map(parseRangeAddress)
    .filter((merge) => merge.end.column >= start.column && merge.start.column <= end.column)
  for (let { row } = start; ;) {
    const titles = merges.filter((merge) => merge.start.row <= row && merge.end.row >= row && merge.end.row < end.row)
    let alone = 0
    for (let { column } = start; column <= end.column; column++) {
      const isMerged = titles.some((title) => title.start.column <= column && title.end.column >= column)
      if (!isMerged && (plainCellValue(cellAt(sheet.cells, row, column)) ?? '') !== '') alone++
    }
    if (titles.length === 0 || alone > titles.length) return { start: { ...start, row }, end }
    row = Math.max(...titles.map((title) => title.end.row)) + 1
  }
}

const MOST_ABOVE_HEADINGS = 4

/**
 * The list around a row without what stands right above its headings, such as a title and a sum: rows with gaps over one
 * full of names, of which some stand over numbers alone. Below a title, some columns may have no name. Of several rows of
 * headings the last one begins the list.
 */
function fromHeadings(sheet: WorksheetState, { start, end }: CellRange, around: number): CellRange {
  const columns = Array.from({ length: end.column - start.column + 1 }, (_, offset) => start.column + offset)
  const last = Math.min(start.row + MOST_ABOVE_HEADINGS, around, end.row - 2)
  const rows = Array.from({ length: Math.max(0, last - start.row + 1) }, (_, offset) => start.row + offset)
  const namedIn = (row: number) => columns.filter((column) => isFilled(sheet, row, column))
  const areHeadings = (row: number) => {
    const named = namedIn(row)
    const areNames = named.every((column) => isName(sheet, { row, column }, { ...start, row }))
    return areNames && named.some((column) => hasNumbersBelow(sheet, row, column, end.row))
  }
  const full = rows.find((row) => namedIn(row).length === columns.length)
  const first = rows.find((row) => !isTitle(sheet, { start: { ...start, row }, end }))
  let row = [full, first].find((one) => one !== undefined && areHeadings(one)) ?? start.row
  while (row < last && isOverNumbers(sheet, { start: { ...start, row: row + 1 }, end })) row++
  return { start: { ...start, row }, end }
}

/** Whether the first row of a range is blank or has one text alone, while most columns go on below. */
function isTitle(sheet: WorksheetState, range: CellRange): boolean {
  const [column, ...others] = namedColumns(sheet, range)
  if (column === undefined) return true
  const text = plainCellValue(cellAt(sheet.cells, range.start.row, column))
  return others.length === 0 && typeof text === 'string' && range.end.column - range.start.column > 1
}

const ROWS_COMPARED = 500

/** Whether nothing but numbers, several of them, stands below a cell. */
function hasNumbersBelow(sheet: WorksheetState, row: number, column: number, last: number): boolean {
  const below = Array.from(
    { length: Math.min(last - row, ROWS_COMPARED) },
    (_, at) => plainCellValue(cellAt(sheet.cells, row + 1 + at, column)) ?? '',
  )
  const filled = below.filter((value) => value !== '')
  return filled.length > 1 && filled.every((value) => typeof value === 'number')
}

/** Whether the first row has gaps, and else only texts over numbers, as units below the names of columns. */
function isOverNumbers(sheet: WorksheetState, range: CellRange): boolean {
  const { start, end } = range
  const isText = (column: number) => typeof plainCellValue(cellAt(sheet.cells, start.row, column)) === 'string'
  const named = namedColumns(sheet, range)
  const hasGaps = named.length > 0 && named.length <= end.column - start.column
  return hasGaps && named.every((column) => isText(column) && hasNumbersBelow(sheet, start.row, column, end.row))
}

const namedColumns = (sheet: WorksheetState, { start, end }: CellRange) =>
  Array.from({ length: end.column - start.column + 1 }, (_, offset) => start.column + offset).filter((column) =>
    isFilled(sheet, start.row, column),
  )

const repeatsOf = (sheet: WorksheetState, range: CellRange) =>
  namedColumns(sheet, range).map((column) => repeatsBelow(sheet, column, range.start.row, range.end.row))

/** Whether the first texts stand alone in their columns, over others that come again, as the towns of a list do. */
function isOverRepeated(sheet: WorksheetState, range: CellRange): boolean {
  const repeats = repeatsOf(sheet, range)
  return repeats.includes(true) && !repeats.includes(undefined)
}

/** Whether texts come again below the first one of a column; nothing when that one does so itself. */
function repeatsBelow(sheet: WorksheetState, column: number, first: number, last: number): boolean | undefined {
  const head = plainCellValue(cellAt(sheet.cells, first, column))
  const seen = new Set<unknown>()
  let comesAgain = false
  for (let row = first + 1; row <= Math.min(last, first + ROWS_COMPARED); row++) {
    const value = plainCellValue(cellAt(sheet.cells, row, column))
    if (value === head) return undefined
    comesAgain ||= !!value && seen.has(value)
    seen.add(value)
  }
  return comesAgain
}

/** Whether a row of words begins a list of several columns. Below its first row such a list has no headings. */
function beginsList(sheet: WorksheetState, { start, end }: CellRange): boolean {
  if (start.column === end.column || isAmidRows(sheet, { start, end })) return false
  for (let { column } = start; column <= end.column; column++) {
    if (/[\d@]/.test(String(plainCellValue(cellAt(sheet.cells, start.row, column))))) return false
  }
  return repeatsOf(sheet, { start, end }).every((repeats) => repeats !== undefined)
}

const isBelowTitle = (sheet: WorksheetState, { start, end }: CellRange) =>
  start.row > 0 && isTitle(sheet, { start: { ...start, row: start.row - 1 }, end })

/** Whether something other than a merged title stands right above. */
function isAmidRows(sheet: WorksheetState, { start, end }: CellRange): boolean {
  const above = { start: { ...start, row: start.row - 1 }, end: { ...end, row: start.row - 1 } }
  if (start.row === 0 || sheet.merges.some((merge) => rangesIntersect(parseRangeAddress(merge), above))) return false
  return namedColumns(sheet, above).length > 0
}

/**
 * Whether the first row names the columns: texts, and years or months among them, over something that isn't all text, or
 * over texts that come again, or the words that begin a list of texts. Some columns may have no name, as the first one of
 * a list of costs by month.
 */
export function looksLikeHeader(sheet: WorksheetState, range: CellRange): boolean {
  const { start, end } = range
  if (end.row === start.row) return false
  const named = namedColumns(sheet, range)
  if (!named.length || !named.every((column) => isName(sheet, { row: start.row, column }, start))) return false
  const unnamed = end.column - start.column + 1 - named.length
  if (isOverNumbers(sheet, range)) return true
  // A row of data may have gaps, too.
  if (unnamed > named.length || (unnamed > 0 && isAmidRows(sheet, range) && !isBelowTitle(sheet, range))) return false
  let differs = unnamed > 0 && named.some((column) => hasNumbersBelow(sheet, start.row, column, end.row))
  for (const column of unnamed > 0 ? [] : named) {
    const below = cellAt(sheet.cells, start.row + 1, column)
    differs ||= typeof plainCellValue(below) !== 'string'
    differs ||= cellAt(sheet.cells, start.row, column)?.style !== below?.style
  }
  if (differs || named.length < Math.min(2, end.column - start.column + 1)) return differs
  return isOverRepeated(sheet, range) || beginsList(sheet, range)
}

/** Whether a cell may head a column of the list that begins at `start`: a text or, beside one, a year or a month over amounts. */
function isName(sheet: WorksheetState, { row, column }: CellPosition, start: CellPosition): boolean {
  const isText = (at: number, line = row) => {
    const value = plainCellValue(cellAt(sheet.cells, line, at))
    return typeof value === 'string' && value !== ''
  }
  if (isText(column)) return true
  const isCorner = !isFilled(sheet, row, start.column) && isText(start.column, row + 1)
  if ((!isText(start.column) && !isCorner) || !isFilled(sheet, row, column)) return false
  const isDate = (at: number) => isDateFormat(cellAt(sheet.cells, at, column)?.style?.numberFormat)
  return isDate(row) ? !isDate(row + 1) : isYearHeading(sheet, { row, column }, 'row', start.row)
}

/** What a new filter covers. Chosen cells that begin below the headings of a list mean all of it. */
function filteredRange(sheet: WorksheetState, selected: CellRange): CellRange {
  const { start } = selected
  const around = findDataRegion(sheet, { start, end: start })
  const list = fromHeadings(sheet, withoutTitle(sheet, around), start.row)
  const isChosen = formatRangeAddress(selected).includes(':')
  const isBelowHeadings =
    start.row > list.start.row && !looksLikeHeader(sheet, selected) && looksLikeHeader(sheet, list)
  return isChosen && !isBelowHeadings ? findDataRegion(sheet, selected) : list
}

/** The same areas in another row or column. */
const inLine = (areas: string, line: Partial<CellPosition>): string =>
  areas.replace(AREA, (one) => {
    const { start, end } = parseRangeAddress(one)
    return formatRangeAddress({ start: { ...start, ...line }, end: { ...end, ...line } })
  })

export function useDataCommands(workbook: WorkbookBinding, selection: GridSelection): DataCommands {
  const { snapshot } = workbook
  /** The sheet with the sums of earlier areas while those of later ones are sought: a total counts no total's numbers again. */
  let planned: WorksheetState | undefined
  const sheet = {
    get value() {
      return planned ?? workbook.sheet.value
    },
  }

  /** What a cell adds to a sum along an axis: dates and years are headings of numbers, and numbers none of them. */
  function addendAt(position: CellPosition, axis: 'row' | 'column'): 'number' | 'heading' | undefined {
    const { row, column } = position
    const cell = row < 0 || column < 0 ? undefined : cellAt(sheet.value.cells, row, column)
    const value = plainCellValue(cell)
    // A sum that left out what can't be calculated would look right.
    if (cell?.formula && isSpreadsheetErrorValue(value)) return 'number'
    if (typeof value !== 'number') return undefined
    return isDateFormat(cell?.style?.numberFormat) || isYearHeading(sheet.value, position, axis) ? 'heading' : 'number'
  }

  /**
   * Where the numbers begin that end right above cells of a row, or right before cells of a column, but for some blank
   * ones: what is blank for some of them ends no list.
   */
  function startOfNumbers(cells: readonly CellPosition[], axis: 'row' | 'column', blanks = 0): number | undefined {
    const kindsAt = (index: number) =>
      new Set(cells.flatMap((cell) => addendAt({ ...cell, [axis]: index }, axis) ?? []))
    const isBlank = (index: number) =>
      cells.every((cell) => {
        const at: CellPosition = { ...cell, [axis]: index }
        return !isFilled(sheet.value, at.row, at.column)
      })
    let end = cells[0]![axis]
    for (let left = blanks; left > 0 && end > 0 && isBlank(end - 1); left--) end--
    const [kind] = kindsAt(end - 1)
    let first = end
    for (let kinds = kindsAt(first - 1); kind && kinds.size === 1 && kinds.has(kind); kinds = kindsAt(first - 1))
      first--
    return first < end ? first : undefined
  }

  /**
   * What a cell says about cells before it in its own row or column, such as their total. That in the heading of a section
   * is about those after it.
   */
  function summaryAt(
    cell: CellPosition,
    axis: 'row' | 'column',
    isHeading = false,
    seen = new Set<string>(),
  ): Summary | undefined {
    const { formula = '' } = cellAt(sheet.value.cells, cell.row, cell.column) ?? {}
    const [, name = '', code, summed = ''] = SUMMARY.exec(formula) ?? []
    const areas = summed.match(AREA)?.map(parseRangeAddress) ?? []
    const across = axis === 'row' ? 'column' : 'row'
    const isOnSide = areas.every(
      ({ start, end }) =>
        (isHeading ? start[axis] > cell[axis] : end[axis] < cell[axis]) &&
        start[across] <= cell[across] &&
        end[across] >= cell[across],
    )
    if (!areas.length || !isOnSide) return summaryBeside(cell, axis, formula, isHeading, seen)
    const first = Math.min(...areas.map(({ start }) => start[axis]))
    return {
      isTotal: code === undefined ? name.toUpperCase() === 'SUM' : Number(code) % 100 === 9,
      addends: summed.trim(),
      // A total of totals begins where the first of them does.
      first: summaryAt({ ...cell, [axis]: first }, axis)?.first ?? first,
      last: Math.max(...areas.map(({ end }) => end[axis])),
    }
  }

  /** What is calculated from totals beside it, such as their year or share, is one of the cells of its own line. */
  function summaryBeside(
    cell: CellPosition,
    axis: 'row' | 'column',
    formula: string,
    isHeading: boolean,
    seen: Set<string>,
  ): Summary | undefined {
    const across = axis === 'row' ? 'column' : 'row'
    const address = formatCellAddress(cell)
    if (seen.has(address)) return undefined
    seen.add(address)
    for (const { kind, text } of tokenizeFormula(formula)) {
      if (kind !== 'reference' || !OWN_CELLS.test(text)) continue
      const { start, end } = parseRangeAddress(text)
      if (start[axis] !== cell[axis] || end[axis] !== cell[axis]) continue
      const summary = summaryAt(start, axis, isHeading, seen)
      if (!summary) continue
      return { ...summary, addends: inLine(summary.addends, { [across]: cell[across] }) }
    }
    return undefined
  }

  /**
   * What a function takes of the numbers before a cell, so that none counts twice: those after the last total. Right
   * below totals a sum adds them up, and an average is one of the same cells.
   */
  function addendsOf(
    name: string,
    cell: CellPosition,
    axis: 'row' | 'column',
    from: number,
    totalsFrom = from,
  ): string {
    const at = (index: number) => ({ ...cell, [axis]: index })
    const summary = (index: number) => summaryAt(at(index), axis)
    let last = cell[axis] - 1
    while (last > from && !isFilled(sheet.value, at(last).row, at(last).column)) last--
    const nearest = summary(last)
    if (!nearest) {
      let first = last
      while (first > from && !summary(first - 1)) first--
      const range = { start: at(first), end: at(cell[axis] - 1) }
      return addendsBelowHeadings(name, range, axis) ?? formatRangeAddress(range)
    }
    if (name !== 'SUM' || !nearest.isTotal) return nearest.addends
    const totals: string[] = []
    for (let index = last; index >= totalsFrom; index--) {
      const found = summary(index)
      if (!found && addendAt(at(index), axis)) break
      if (!found?.isTotal) continue
      totals.unshift(formatCellAddress(at(index)))
      index = found.first
    }
    return totals.join(',')
  }

  /**
   * What a function takes of sections that have their totals in their headings: a sum adds these up, an average is one of
   * the cells below them. Nothing where no heading has a total.
   */
  function addendsBelowHeadings(name: string, { start, end }: CellRange, axis: 'row' | 'column'): string | undefined {
    const cells = Array.from({ length: end[axis] - start[axis] + 1 }, (_, index): CellPosition => ({
      ...start,
      [axis]: start[axis] + index,
    }))
    const headings = cells.map((cell) => summaryAt(cell, axis, true))
    if (!headings.some(Boolean)) return undefined
    const rangesOf = (takesTotals: boolean) => {
      const ranges: CellRange[] = []
      let isOpen = false
      for (let index = 0; index < cells.length; index++) {
        const [cell, heading] = [cells[index]!, headings[index]]
        const isTotal = takesTotals && heading?.isTotal
        if (!heading && isOpen) ranges.push({ ...ranges.pop()!, end: cell })
        else if (isTotal || (!heading && isFilled(sheet.value, cell.row, cell.column)))
          ranges.push({ start: cell, end: cell })
        isOpen = !heading && (isOpen || isFilled(sheet.value, cell.row, cell.column))
        if (isTotal) index = heading!.last - start[axis]
      }
      return ranges
    }
    const totals = name === 'SUM' ? rangesOf(true) : []
    const ranges = totals.length > 1 ? totals : rangesOf(false)
    return ranges.map(formatRangeAddress).join(',') || undefined
  }

  /** Where the months begin: the whole of last year before them is no part of their sum. */
  function afterLastYear(cell: CellPosition, first: number): number {
    for (let row = cell.row - 1; row >= 0; row--) {
      const valueAt = (column: number) => plainCellValue(cellAt(sheet.value.cells, row, column)) ?? ''
      const isDate = (column: number) => isDateFormat(cellAt(sheet.value.cells, row, column)?.style?.numberFormat)
      const isYear = (column: number) => {
        const value = valueAt(column)
        return typeof value === 'number' && value >= 1990 && value <= 2100 && Number.isInteger(value) && !isDate(column)
      }
      const isMonth = (column: number) =>
        column < cell.column && valueAt(column) !== '' && (typeof valueAt(column) === 'string' || isDate(column))
      let column = first
      while (isYear(column)) column++
      if (column > first && [0, 1, 2].every((offset) => isMonth(column + offset))) return column
    }
    return first
  }

  function addendsIn(
    name: string,
    cells: readonly CellPosition[],
    axis: 'row' | 'column',
    blanks = 0,
  ): [cell: CellPosition, addends: string][] {
    const start = startOfNumbers(cells, axis, blanks)
    if (start === undefined) return []
    const first = axis === 'column' ? afterLastYear(cells[0]!, start) : start
    const across = axis === 'row' ? 'column' : 'row'
    const nearest = cells.map((cell) => {
      let index = cell[axis] - 1
      while (index >= first && !addendAt({ ...cell, [axis]: index }, axis)) index--
      return index
    })
    // A line without numbers of its own yet, maybe below an earlier total, adds up the same cells as those beside it.
    const last = Math.max(...nearest)
    const model = cells[nearest.indexOf(last)]!
    const addends = last >= first ? addendsOf(name, model, axis, first, 0) : ''
    return cells.flatMap((cell, index) => {
      const at = nearest[index]!
      const isBelowTotal = at >= first && at < last && summaryAt({ ...cell, [axis]: at }, axis)?.isTotal
      if (at >= first && !isBelowTotal) return [[cell, addendsOf(name, cell, axis, first, 0)]]
      const isWaiting = isBelowTotal || (axis === 'row' && last >= first && takesNumbers(cell, cells, first))
      return isWaiting ? [[cell, inLine(addends, { [across]: cell[across] })]] : []
    })
  }

  /** Whether a column is blank only for now: numbers stand further above, or its name beside those of other numbers. */
  function takesNumbers({ row, column }: CellPosition, beside: readonly CellPosition[], first: number): boolean {
    let above = row - 1
    while (above >= 0 && !isFilled(sheet.value, above, column)) above--
    if (above < 0 || above >= first) return false
    const kind = addendAt({ row: above, column }, 'row')
    return kind ? kind === 'number' : !beside.some((cell) => addendAt({ ...cell, row: above }, 'row') === 'number')
  }

  /** The sums that a line of totals still lacks: what stands in it already calculates with them. */
  function restOfTotals(name: string, { start, end }: CellRange): [cell: CellPosition, addends: string][] {
    const axis = start.row === end.row ? 'row' : 'column'
    const across = axis === 'row' ? 'column' : 'row'
    if (start[axis] !== end[axis]) return []
    const line = Array.from({ length: end[across] - start[across] + 1 }, (_, offset): CellPosition => ({
      ...start,
      [across]: start[across] + offset,
    }))
    const filled = line.filter(({ row, column }) => isFilled(sheet.value, row, column))
    const blank = line.filter(({ row, column }) => !isFilled(sheet.value, row, column))
    const waitsForBlank = ({ row, column }: CellPosition) =>
      tokenizeFormula(cellAt(sheet.value.cells, row, column)?.formula ?? '').some(
        ({ kind, text }) =>
          kind === 'reference' &&
          OWN_CELLS.test(text) &&
          blank.some((cell) => isInRange(parseRangeAddress(text), cell)),
      )
    return blank.length && filled.every(waitsForBlank) ? addendsIn(name, blank, axis) : []
  }

  const filteredOut = () => workbook.session.value?.view.getFilteredOutRows(sheet.value.id) ?? []

  /** Below a filtered list, what one sees is added up. */
  function isFiltered(addends: string): boolean {
    if (!/^[A-Z]+\d+:[A-Z]+\d+$/.test(addends)) return false
    const { start, end } = parseRangeAddress(addends)
    return filteredOut().some((row) => row >= start.row && row <= end.row)
  }

  /** Where a filter hides the totals that would be added up, the list's cells instead: they count what one sees. */
  function withoutHiddenTotals(addends: string): string {
    const areas = addends.match(AREA)?.map(parseRangeAddress) ?? []
    const hidden = new Set(filteredOut())
    const column = areas[0]?.start.column
    const areHidden = areas.every(({ start, end }) => start.row === end.row && hidden.has(start.row))
    if (column === undefined || !areHidden) return addends
    const list = filtersOf(sheet.value)
      .map(({ range }) => parseRangeAddress(range))
      .find((area) => areas.every(({ start }) => start.column === column && isInRange(area, start)))
    if (!list) return addends
    const [first, last] = [list.start.row + 1, Math.max(...areas.map(({ end }) => end.row))]
    for (let row = first; row <= last; row++)
      if (!hidden.has(row) && summaryAt({ row, column }, 'row')?.isTotal) return addends
    return formatRangeAddress({ start: { row: first, column }, end: { row: last, column } })
  }

  function set(position: CellPosition, name: string, given: string): SumCell {
    const addends = name in SUBTOTALS ? withoutHiddenTotals(given) : given
    const formula =
      name in SUBTOTALS && isFiltered(addends) ? `=SUBTOTAL(${SUBTOTALS[name]},${addends})` : `=${name}(${addends})`
    // As if it were typed: the sum of money looks like money.
    return {
      type: 'cell.set',
      sheet: sheet.value.id,
      address: formatCellAddress(position),
      cell: { formula },
      validateInput: true,
    }
  }

  /** What the totals row of a table says of a whole column is the table's own total: it follows filters and new rows. */
  function ofTable(name: string, sum: SumCell): SpreadsheetAction {
    const { start: cell } = parseRangeAddress(sum.address)
    const table = sheet.value.tables.find(({ range, totalsRow }) => {
      const area = parseRangeAddress(range)
      return totalsRow && area.end.row === cell.row && isInRange(area, cell)
    })
    const [, , , summed = ''] = SUMMARY.exec(sum.cell.formula ?? '') ?? []
    const known = Object.keys(TOTALS_FUNCTIONS) as TotalsFunction[]
    const total = known.find((one) => TOTALS_FUNCTIONS[one] === 100 + SUBTOTALS[name]!)
    if (!table || !total || !/^[A-Z]+\d+:[A-Z]+\d+$/.test(summed)) return sum
    const { start, end } = parseRangeAddress(summed)
    const isWhole = !addendAt({ ...start, row: start.row - 1 }, 'row')
    if (start.column !== cell.column || end.column !== cell.column || !isWhole) return sum
    const column = cell.column - parseRangeAddress(table.range).start.column
    return { type: 'table.update', table: table.id, patch: { total: { column, function: total } } }
  }

  /** What a further row of a list adds up whose rows have their own sums. A row of totals is none of them. */
  function addendsAsAbove({ row, column }: CellPosition): string | undefined {
    const above = { row: row - 1, column }
    const isSummary = row > 0 && SUMMARY.test(cellAt(sheet.value.cells, above.row, column)?.formula ?? '')
    const summary = isSummary ? summaryAt(above, 'column') : undefined
    if (!summary) return undefined
    const cells = Array.from({ length: column - summary.first }, (_, index) => ({ row, column: summary.first + index }))
    const isFurther = cells.some((cell) => addendAt(cell, 'column')) && !cells.some((cell) => summaryAt(cell, 'row'))
    return isFurther ? inLine(summary.addends, { row }) : undefined
  }

  /** Whether a cell goes on with a row of totals, whose numbers may stand a blank row further up. */
  function continuesTotals({ row, column }: CellPosition): boolean {
    const before = { row, column: column - 1 }
    const { formula = '' } = cellAt(sheet.value.cells, before.row, before.column) ?? {}
    return column > 0 && SUMMARY.test(formula) && summaryAt(before, 'row') !== undefined
  }

  /** The sums that a selected area asks for; none where it has no numbers. */
  function sumsFor(name: string, area: CellRange): SumCell[] {
    const { start, end } = area
    if (!formatRangeAddress(area).includes(':')) {
      const asAbove = addendsAsAbove(start)
      if (asAbove) return [set(start, name, asAbove)]
      // The numbers right above the cell, else those right before it.
      const found = (continuesTotals(start) ? [MOST_BLANK] : [0, MOST_BLANK])
        .flatMap((blanks) => [addendsIn(name, [start], 'row', blanks), addendsIn(name, [start], 'column', blanks)])
        .find(({ length }) => length)
      return found ? [set(start, name, found[0]![1])] : []
    }
    const used = lastUsedCell(sheet.value)
    const last = {
      row: Math.max(start.row, Math.min(end.row, used.row + 1)),
      column: Math.max(start.column, Math.min(end.column, used.column + 1)),
    }
    const span = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, index) => from + index)
    const columns = span(start.column, last.column)
    const isEmptyRow = (row: number) => !columns.some((column) => isFilled(sheet.value, row, column))
    const isEmptyColumn = (column: number) =>
      !span(start.row, last.row).some((row) => isFilled(sheet.value, row, column))
    if (span(start.row, last.row).every(isEmptyRow)) {
      // An empty row below the numbers, or an empty column beside them.
      const isColumn = start.column === last.column && start.row < last.row
      const besides = isColumn ? span(start.row, last.row).map((row) => ({ row, column: start.column })) : []
      const below = columns.map((column) => ({ row: start.row, column }))
      const found = (continuesTotals(start) ? [MOST_BLANK] : [0, MOST_BLANK])
        .flatMap((blanks) => [
          besides.length ? addendsIn(name, besides, 'column', blanks) : [],
          addendsIn(name, below, 'row', blanks),
          addendsIn(name, below, 'column', blanks),
        ])
        .find(({ length }) => length)
      if (found) return found.map(([cell, addends]) => set(cell, name, addends))
    }
    const rest = restOfTotals(name, { start, end: last })
    if (rest.length) return rest.map(([cell, addends]) => set(cell, name, addends))
    // Empty cells at the end of the selection take the sums. That of one full row goes to the next one beside it.
    const hasSumsBeside =
      columns.length > 1 && !isEmptyRow(last.row) && (isEmptyColumn(last.column) || start.row === last.row)
    if (hasSumsBeside) {
      let beside = last.column
      while (!isEmptyColumn(beside)) beside++
      return span(start.row, last.row).map((row) => {
        const summed = { row, column: Math.min(beside, last.column + 1) }
        return set({ row, column: beside }, name, addendsOf(name, summed, 'column', start.column))
      })
    }
    let bottom = last.row
    while (bottom > start.row && isEmptyRow(bottom)) bottom--
    // Else the next row that holds nothing yet there.
    let row = bottom + 1
    while (!isEmptyRow(row)) row++
    const summed = columns.filter((column) =>
      span(start.row, bottom).some((one) => addendAt({ row: one, column }, 'row')),
    )
    const firstIn = (column: number) => {
      const kind = addendAt({ row: bottom, column }, 'row')
      let top = start.row
      // Headings may be dates or years.
      while (kind && top < bottom && addendAt({ row: top, column }, 'row') !== kind) top++
      return top
    }
    const below = (summed.length ? summed : columns).map((column) =>
      set({ row, column }, name, addendsOf(name, { row: bottom + 1, column }, 'row', firstIn(column))),
    )
    // With an empty column beside them as well, the rows get theirs, and the totals too.
    const { column } = last
    const isBothWays = summed.length > 0 && row <= last.row && isEmptyColumn(column)
    const besides = isBothWays
      ? [...span(Math.min(...summed.map(firstIn)), bottom).filter((one) => !isEmptyRow(one)), row].map((one) =>
          set({ row: one, column }, name, addendsOf(name, { row: one, column }, 'column', summed[0]!)),
        )
      : []
    return [...below, ...besides]
  }

  /** The next row up or down that a filter shows. */
  function shownRow(row: number, step: 1 | -1): number {
    const hidden = filteredOut()
    let next = row + step
    while (hidden.includes(next)) next += step
    return next
  }

  /** One row alone is filled from the next one that its filter shows, one column from the one beside it. */
  function withSourceBefore(direction: FillDirection, { start, end }: CellRange): CellRange {
    const axis = direction === 'down' || direction === 'up' ? 'row' : 'column'
    if (end[axis] > start[axis]) return { start, end }
    const isBefore = direction === 'down' || direction === 'right'
    const step = isBefore ? -1 : 1
    const index = axis === 'row' ? shownRow(start.row, step) : start.column + step
    return isBefore ? { start: { ...start, [axis]: index }, end } : { start, end: { ...end, [axis]: index } }
  }

  const fillFrom = (source: CellRange, target: CellRange, mode: 'auto' | 'copy' | 'series'): SpreadsheetAction => ({
    type: 'range.fill',
    sheet: sheet.value.id,
    sourceRange: formatRangeAddress(source),
    targetRange: formatRangeAddress(target),
    options: { mode },
  })

  /** Each line counts on from its first cell, or goes on by what lies between its first two. */
  function seriesIn({ start, end }: CellRange): SpreadsheetAction[] {
    const [along, across] =
      end.row - start.row >= end.column - start.column ? (['row', 'column'] as const) : (['column', 'row'] as const)
    const second = along === 'row' ? shownRow(start.row, 1) : start.column + 1
    const last = Math.min(end[across], lastUsedCell(sheet.value)[across])
    const actions: SpreadsheetAction[] = []
    for (let line = start[across]; line <= last; line++) {
      const first = { ...start, [across]: line }
      const next = { ...first, [along]: second }
      if (!isFilled(sheet.value, first.row, first.column)) continue
      const isPair = second <= end[along] && isFilled(sheet.value, next.row, next.column)
      const isText = typeof plainCellValue(cellAt(sheet.value.cells, first.row, first.column)) === 'string'
      const target = { start: first, end: { ...end, [across]: line } }
      actions.push(fillFrom({ start: first, end: isPair ? next : first }, target, isText ? 'auto' : 'series'))
    }
    return actions
  }

  return {
    aggregate(name) {
      const areas = selection.ranges.value.toSorted(
        ({ start: one }, { start: other }) => one.row - other.row || one.column - other.column,
      )
      const written: SpreadsheetAction[] = []
      try {
        for (const area of areas) {
          const sums = sumsFor(name, area)
          written.push(...sums.map((sum) => ofTable(name, sum)))
          const cells = Object.fromEntries(
            sums.map(({ address, cell: { formula } }) => [address, { value: null, formula, cachedValue: 0 }]),
          )
          planned = { ...sheet.value, cells: patchSheetCells(sheet.value.cells, cells) }
        }
      } finally {
        planned = undefined
      }
      if (written.length) workbook.apply(written)
      return written.length > 0
    },
    fill(direction) {
      const filled = selection.ranges.value.map((area) => {
        const { start, end } = withSourceBefore(direction, area)
        const source = {
          down: { start, end: { ...end, row: start.row } },
          up: { start: { ...start, row: end.row }, end },
          right: { start, end: { ...end, column: start.column } },
          left: { start: { ...start, column: end.column }, end },
        }[direction]
        return fillFrom(source, { start, end }, 'copy')
      })
      void workbook.run(filled)
    },
    fillSeries() {
      const filled = selection.ranges.value.flatMap(seriesIn)
      if (filled.length > 0) void workbook.run(filled)
    },
    sort(direction) {
      const pivot = sheet.value.pivotTables.find(
        ({ outputRange }) => outputRange && isInRange(parseRangeAddress(outputRange), selection.active.value),
      )
      const sorting = pivot && pivotSorting(workbook.session.value!.view, pivot, selection.active.value, direction)
      if (sorting) {
        void workbook.run([sorting])
        return
      }
      const { range, hasHeader } = findList(sheet.value, selection.range.value)
      const { start, end } = range
      // From an empty cell beside the list it goes by the column next to that.
      const column = Math.max(start.column, Math.min(selection.active.value.column, end.column))
      void workbook.run([
        {
          type: 'range.sort',
          sheet: sheet.value.id,
          range: formatRangeAddress(range),
          keys: [{ column: column - start.column, direction }],
          hasHeader,
        },
      ])
    },
    hasFilter: computed(
      () =>
        ownFilter(sheet.value) !== undefined ||
        filterAreas(sheet.value).some(({ range }) => isInRange(parseRangeAddress(range), selection.active.value)),
    ),
    toggleFilter() {
      const { id, tables } = sheet.value
      const remove = (filter: FilterArea | undefined) =>
        filter ? [{ type: 'filter.remove', sheet: id, range: filter.range } as const] : []
      const table = tables.find(({ range }) => isInRange(parseRangeAddress(range), selection.active.value))
      if (table?.headerRow) {
        void workbook.run([
          ...remove(filtersOf(sheet.value).find((filter) => isOver(filter, table))),
          { type: 'table.update', table: table.id, patch: { filterButtons: table.hidesFilter === true } },
        ])
        return
      }
      const own = ownFilter(sheet.value)
      if (own) {
        void workbook.run(remove(own))
        return
      }
      const { value: selected } = selection.range
      const range = formatRangeAddress(filteredRange(sheet.value, selected))
      void workbook.run([{ type: 'filter.apply', sheet: id, range, column: 0, criteria: {}, hasHeader: true }])
    },
    async refreshPivots(only) {
      const ids = snapshot.value.workbook.worksheets.flatMap(({ pivotTables }) => pivotTables.map(({ id }) => id))
      const wanted = ids.filter((id) => only === undefined || id === only)
      const refresh = (tables: readonly string[]) =>
        workbook.attemptInSteps(tables.map((pivotTable) => ({ type: 'pivot.refresh', pivotTable })))
      if (!(await refresh(wanted)) || wanted.length === 1) return
      // One that has no room, or lacks a column, keeps none of the others from it. What it lacks is said last.
      const refused: string[] = []
      for (const id of wanted) if (await refresh([id])) refused.push(id)
      await refresh(refused.slice(0, 1))
    },
    clearFilter: () => void workbook.run([{ type: 'filter.clear', sheet: sheet.value.id }]),
    stamp(kind) {
      const now = new Date()
      const { dateSystem = 1900 } = snapshot.value.workbook.locale ?? {}
      const value =
        kind === 'date'
          ? serialFromDate(now.getFullYear(), now.getMonth() + 1, now.getDate(), dateSystem)
          : (now.getHours() * 3600 + now.getMinutes() * 60) / 86400
      const numberFormat = kind === 'date' ? 'm/d/yyyy' : 'h:mm AM/PM'
      workbook.apply([
        {
          type: 'cell.set',
          sheet: sheet.value.id,
          address: selection.activeAddress.value,
          cell: { value, style: { numberFormat } },
          validateInput: true,
        },
      ])
    },
  }
}
