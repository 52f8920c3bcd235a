/*
 * Finds values in tables and turns addresses, names and offsets into references. Searches work on
 * a `Vector` with places from 0 and -1 for nothing found; the functions around them add 1 or cut
 * out the matching part with `sliceOf`. Functions that build references check sheet and bounds
 * themselves. Most failures are returned as error values, but the shared search throws for modes
 * it does not know.
 */
import { columnIndexToName, sheetPrefixText } from '@/spreadsheet/session/model'
import { CellError, LAST_COLUMN, LAST_ROW, type Scalar } from '../../store'
import { pivotDataAt } from '../../pivots/built-pivot'
import { itemValue } from '../../pivots/pivot-source'
import { parseFormula } from '../syntax/parse'
import { SyntaxFault } from '../syntax/token'
import {
  type Evaluation,
  isOneCell,
  Matrix,
  NOT_AVAILABLE,
  Reference,
  REFERENCE_ERROR,
  type Value,
  VALUE_ERROR,
} from '../value'
import { resolveArea } from '../compile/resolve'
import { type FunctionTable, inCell } from './definition'
import { findEmpty, findExactly, findNearest, findSorted, sizeOf, sliceOf, type Vector, vectorOf } from './vector'

function match(e: Evaluation, value: Scalar, list: Value, type = 1): Value {
  const vector = vectorOf(e, list)
  // Type 0 takes the first exact match, with wildcards. Otherwise the list must be sorted, rising
  // for a positive type and falling for a negative one.
  const place = type === 0 ? findExactly(e, vector, value, { wildcards: true }) : findSorted(e, vector, value, type < 0)
  return place < 0 ? NOT_AVAILABLE : place + 1
}

/** Looks in the first row or column of a table and gives what stands beside. */
function lookUpBeside(
  e: Evaluation,
  value: Scalar,
  table: Value,
  index: number,
  isSorted: boolean,
  inRow: boolean,
): Value {
  if (table instanceof CellError) return table
  const { rows, columns } = sizeOf(e, table)
  // Callers count from 1. Below 1 is a wrong value, while beyond the table is a wrong reference,
  // so the two checks give different errors.
  const place = Math.trunc(index) - 1
  if (place < 0) return VALUE_ERROR
  if (place >= (inRow ? rows : columns)) return REFERENCE_ERROR
  // Only the first row or column is searched; the index merely picks what is returned.
  const first = inRow ? sliceOf(table, e, [0, 0], [0, columns - 1]) : sliceOf(table, e, [0, rows - 1], [0, 0])
  const vector = vectorOf(e, first)
  const found = isSorted ? findSorted(e, vector, value) : findExactly(e, vector, value, { wildcards: true })
  if (found < 0) return NOT_AVAILABLE
  return e.read(
    inRow ? sliceOf(table, e, [place, place], [found, found]) : sliceOf(table, e, [found, found], [place, place]),
  )
}

function lookUp(e: Evaluation, value: Scalar, list: Value, results?: Value): Value {
  const { rows, columns } = sizeOf(e, list)
  const isOneRow = rows === 1 || columns === 1
  // A table wider than it is high is searched along its first row, any other, square ones
  // included, down its first column. The answer then comes from the opposite edge.
  const searched = isOneRow
    ? list
    : columns > rows
      ? sliceOf(list, e, [0, 0], [0, columns - 1])
      : sliceOf(list, e, [0, rows - 1], [0, 0])
  const found = findSorted(e, vectorOf(e, searched), value)
  if (found < 0) return NOT_AVAILABLE
  // Separate results are matched by position alone, whatever their direction.
  if (results !== undefined) return vectorOf(e, results).at(found)
  if (isOneRow) return vectorOf(e, list).at(found)
  return e.read(
    columns > rows
      ? sliceOf(list, e, [rows - 1, rows - 1], [found, found])
      : sliceOf(list, e, [found, found], [columns - 1, columns - 1]),
  )
}

/** The search that XLOOKUP and XMATCH share; -1 when nothing is found. */
function search(e: Evaluation, vector: Vector, value: Scalar, matchMode: number, searchMode: number): number {
  if (![-1, 0, 1, 2, 3].includes(matchMode) || ![-2, -1, 1, 2].includes(searchMode)) throw VALUE_ERROR
  const fromEnd = searchMode === -1
  // A blank value looks for an empty cell, whatever the modes are, and so must come before the
  // other searches.
  if (value === null) return findEmpty(e, vector, fromEnd)
  if (searchMode === 2 || searchMode === -2) return searchSorted(e, vector, value, matchMode, searchMode === -2)
  if (matchMode === 3) {
    // The pattern ignores case and may match anywhere within a text, not just all of it.
    const pattern = new RegExp(e.text(value), 'i')
    for (let step = 0; step < vector.length; step++) {
      const index = fromEnd ? vector.length - 1 - step : step
      const one = vector.at(index)
      if (typeof one === 'string' && pattern.test(one)) return index
    }
    return -1
  }
  // An exact match is preferred over a near one, even if the near one would come first. Only modes
  // -1 and 1 go on to the nearest value.
  const exact = findExactly(e, vector, value, { wildcards: matchMode === 2, fromEnd })
  if (exact >= 0 || matchMode === 0 || matchMode === 2) return exact
  return findNearest(e, vector, value, matchMode === -1 ? -1 : 1, fromEnd)
}

/** The end of a run of equal values. */
function lastEqual(e: Evaluation, { length, at }: Vector, place: number, step: 1 | -1): number {
  let found = place
  while (found + step >= 0 && found + step < length && e.coercion.compare(at(found + step), at(place)) === 0)
    found += step
  return found
}

/** Halves sorted values until one place is left. Blank cells among them stand in no order. */
function searchSorted(e: Evaluation, { length, at }: Vector, value: Scalar, matchMode: number, falls: boolean): number {
  // Wildcards have no place in a sort order, so halving cannot serve them.
  if (matchMode === 2) throw VALUE_ERROR
  let [low, high] = [0, length - 1]
  while (low <= high) {
    const middle = (low + high) >>> 1
    // A blank in the middle says nothing about direction, so the nearest filled place to its left
    // within the range is compared instead.
    let filled = middle
    while (filled >= low && at(filled) === null) filled--
    const order = filled < low ? undefined : e.coercion.compare(at(filled), value)
    // Halving may hit any one of several equal values. A rising list gives the first of them, a
    // falling one the last.
    if (order === 0) return lastEqual(e, { length, at }, filled, falls ? 1 : -1)
    // If all places from `low` to the middle are blank, the value can only be further right.
    // Otherwise `falls` turns the comparison round.
    if (order === undefined || order < 0 !== falls) low = middle + 1
    else high = filled - 1
  }
  // Now `high` is the last one before the value's place, `low` the first one behind.
  if (matchMode !== -1 && matchMode !== 1) return -1
  // For 25 in 10, 20, 30 the loop ends with `high` at 1 and `low` at 2, so mode -1 gives 20 and
  // mode 1 gives 30. In a falling list the smaller value stands behind, which swaps the two.
  const isBefore = (matchMode === -1) !== falls
  let place = isBefore ? high : low
  // Blanks beside the place are stepped over, away from it; running off the list means that
  // nothing was found.
  while (place >= 0 && place < length && at(place) === null) place += isBefore ? -1 : 1
  return place >= 0 && place < length ? place : -1
}

function xLookUp(
  e: Evaluation,
  value: Scalar,
  list: Value,
  results: Value,
  otherwise?: Value,
  matchMode?: number,
  searchMode?: number,
): Value {
  if (results instanceof CellError) return results
  const { rows, columns } = sizeOf(e, results)
  const searched = sizeOf(e, list)
  // A single cell counts as a column, so its results may be one row of any width.
  const isAcross = searched.rows === 1 && searched.columns > 1
  // Only the searched direction has to agree in length; the other one decides how many values come
  // back.
  if (isAcross ? searched.columns !== columns : searched.rows !== rows) return VALUE_ERROR
  const place = search(e, vectorOf(e, list), value, matchMode ?? 0, searchMode ?? 1)
  // The replacement is used only when nothing is found, not when the found cell holds an error.
  if (place < 0) return otherwise ?? NOT_AVAILABLE
  return isAcross
    ? sliceOf(results, e, [0, rows - 1], [place, place])
    : sliceOf(results, e, [place, place], [0, columns - 1])
}

function index(e: Evaluation, table: Value, row?: number | null, column?: number | null, area = 1): Value {
  if (table instanceof CellError) return table
  // The area number matters only for a reference with several areas; otherwise it is ignored.
  const chosen =
    table instanceof Reference && table.areas.length > 1
      ? table.areas[Math.trunc(area) - 1]
        ? new Reference([table.areas[Math.trunc(area) - 1]!])
        : undefined
      : table
  if (chosen === undefined) return REFERENCE_ERROR
  const { rows, columns } = sizeOf(e, chosen)
  // A number left out becomes 0, which stands for all rows or all columns.
  let [y, x] = [Math.trunc(row ?? 0), Math.trunc(column ?? 0)]
  // In a single row, one number counts columns.
  if (column === undefined && rows === 1 && columns > 1) [y, x] = [0, y]
  if (y < 0 || x < 0) return VALUE_ERROR
  if (y > rows || x > columns) return REFERENCE_ERROR
  // In a table of 3 rows and 4 columns, row 2 with column 0 gives rows [1, 1] and columns [0, 3],
  // the whole second row. Slicing keeps this one path for single cells and whole lines.
  return sliceOf(chosen, e, y ? [y - 1, y - 1] : [0, rows - 1], x ? [x - 1, x - 1] : [0, columns - 1])
}

function offset(
  _: Evaluation,
  reference: Value,
  rows: number,
  columns: number,
  height?: number,
  width?: number,
): Value {
  if (reference instanceof CellError) return reference
  const area = reference instanceof Reference ? reference.areas[0] : undefined
  if (!area) return VALUE_ERROR
  const side = (from: number, to: number, move: number, size: number | null | undefined): [number, number] => {
    const start = from + Math.trunc(move)
    // A size that is left out or skipped keeps that of the reference.
    const length = Math.trunc(size ?? to - from + 1)
    // A negative size reaches backwards and includes the start: start 5 with size -3 gives 3 to 5.
    // Size 0 gives an end before the start, which the check on order below turns into an error.
    return length < 0 ? [start + length + 1, start] : [start, start + length - 1]
  }
  const [top, bottom] = side(area.top, area.bottom, rows, height)
  const [left, right] = side(area.left, area.right, columns, width)
  const isOnSheet =
    top >= 0 && left >= 0 && top <= bottom && left <= right && bottom <= LAST_ROW && right <= LAST_COLUMN
  return isOnSheet ? new Reference([{ sheet: area.sheet, top, left, bottom, right }]) : REFERENCE_ERROR
}

/** "R2C[-1]" as an address; the row or column of the formula stands for what is left out. */
function readNumberedAddress(e: Evaluation, text: string): string | undefined {
  const corner = (part: string) => {
    const found = /^R(\d+|\[-?\d+\])?C(\d+|\[-?\d+\])?$/i.exec(part.trim())
    if (!found) return undefined
    // Brackets count from the formula's own place, bare numbers from 1. For a formula in C5,
    // "R2C[-1]" gives row 1 and column 1 from 0, hence "B2".
    const place = (written: string | undefined, own: number) =>
      written === undefined ? own : written.startsWith('[') ? own + Number(written.slice(1, -1)) : Number(written) - 1
    const [row, column] = [place(found[1], e.row), place(found[2], e.column)]
    // Offsets may lead above or left of the sheet, where no address exists.
    return row < 0 || column < 0 ? undefined : columnIndexToName(column) + (row + 1)
  }
  // The last "!" divides, since a sheet name may contain one too. The sheet part is kept as
  // written.
  const split = text.lastIndexOf('!')
  const corners = text
    .slice(split + 1)
    .split(':')
    .map(corner)
  // One unreadable corner spoils the whole range.
  return corners.includes(undefined) ? undefined : text.slice(0, split + 1) + corners.join(':')
}

function indirect(e: Evaluation, text: string, isLettered = true): Value {
  // Both styles end up as lettered text, so one parser serves them.
  const address = isLettered ? text : readNumberedAddress(e, text)
  if (!address?.trim()) return REFERENCE_ERROR
  try {
    const expression = parseFormula(address, e.row, e.column)
    const { sheets, names } = e.workbook.content
    const sheetKey = (name: string) => sheets.find((sheet) => sheet.name.toLowerCase() === name.toLowerCase())?.key
    // An area in another workbook or across several sheets is not taken here and ends as a
    // reference error.
    if (expression.type === 'area' && expression.span?.book === undefined && expression.span?.lastSheet === undefined) {
      const sheet = expression.span ? sheetKey(expression.span.sheet) : e.sheet
      if (sheet === undefined) return REFERENCE_ERROR
      return new Reference([{ sheet, ...resolveArea(expression.area, e.row, e.column) }])
    }
    if (expression.type === 'name') {
      const name = expression.name.toLowerCase()
      const own = names.filter((one) => one.name.toLowerCase() === name)
      // A name that belongs to the formula's sheet hides one of the same spelling for the whole
      // workbook.
      const record = own.find((one) => one.sheet === e.sheet) ?? own.find((one) => one.sheet === undefined)
      // Tables are called by bare name as well, so they are tried once no defined name fits.
      if (!record) return tableArea(e, name, undefined)
      // A name whose source is just the text being resolved would lead back to itself. Other
      // sources are resolved in turn, through `nest`.
      const target = record.source === address ? undefined : record.source
      return target ? e.nest(() => indirect(e, target)) : REFERENCE_ERROR
    }
    if (expression.type === 'table') return tableArea(e, expression.part.table, expression.part.firstColumn)
    return REFERENCE_ERROR
  } catch (error) {
    // Text that does not parse is an ordinary bad reference; other errors, such as those from a
    // nested step, must pass.
    if (error instanceof SyntaxFault) return REFERENCE_ERROR
    throw error
  }
}

function tableArea(e: Evaluation, name: string, columnName: string | undefined): Value {
  for (const { key, tables } of e.workbook.content.sheets) {
    const table = tables.find((one) => one.name.toLowerCase() === name.toLowerCase())
    if (!table) continue
    const { area, headerRows, totalsRows, columns } = table
    // Without a column name nothing matches and -1 stands for the full width. With a name, -1
    // means an unknown column, so the next check looks at both.
    const column = columns.findIndex((one) => one.name.toLowerCase() === columnName?.toLowerCase())
    if (columnName !== undefined && column < 0) return REFERENCE_ERROR
    const [left, right] = column < 0 ? [area.left, area.right] : [area.left + column, area.left + column]
    // Only the data rows count: rows 0 to 10 with one header and one totals row give 1 to 9.
    return new Reference([{ sheet: key, top: area.top + headerRows, bottom: area.bottom - totalsRows, left, right }])
  }
  return REFERENCE_ERROR
}

function address(_: Evaluation, row: number, column: number, kind = 1, isLettered = true, sheet?: string): Value {
  const [y, x] = [Math.trunc(row), Math.trunc(column)]
  if (y < 1 || x < 1 || y > LAST_ROW + 1 || x > LAST_COLUMN + 1 || kind < 1 || kind > 4) return VALUE_ERROR
  // Kind 1 fixes both parts, 2 the row, 3 the column and 4 neither. Row 2, column 3 and kind 2
  // give "C$2", or "R2C[3]" in the numbered style.
  const [fixesRow, fixesColumn] = [kind <= 2, kind === 1 || kind === 3]
  const text = isLettered
    ? `${fixesColumn ? '$' : ''}${columnIndexToName(x - 1)}${fixesRow ? '$' : ''}${y}`
    : `R${fixesRow ? y : `[${y}]`}C${fixesColumn ? x : `[${x}]`}`
  return sheet === undefined ? text : (sheet ? sheetPrefixText(sheet) : '!') + text
}

/** Places that ROW and COLUMN give, one for each row or column of the reference. */
function placesOf(e: Evaluation, reference: Value | undefined, axis: 'row' | 'column'): Value {
  if (reference === undefined) return (axis === 'row' ? e.row : e.column) + 1
  if (reference instanceof CellError) return reference
  const area = reference instanceof Reference ? reference.areas[0] : undefined
  if (!area) return VALUE_ERROR
  if (isOneCell(area)) return (axis === 'row' ? area.top : area.left) + 1
  if (axis === 'column') return Matrix.fill(1, area.right - area.left + 1, (_, column) => area.left + column + 1)
  // Rows run only over the used part, which keeps a reference to whole columns from filling a
  // matrix with every row of the sheet.
  const { top, bottom } = e.used(area)
  // A used part of one row gives a plain number instead of a matrix.
  return top === bottom ? top + 1 : Matrix.fill(bottom - top + 1, 1, (row) => top + row + 1)
}

function formulaText(e: Evaluation, reference: Value): Value {
  const area = reference instanceof Reference ? reference.areas[0] : undefined
  const number = area ? (e.workbook.sheet(area.sheet)?.cells.formula(area.top, area.left) ?? 0) : 0
  // Number 0 stands for a cell without a formula. A positive number also proves that `area`
  // exists, as it is 0 otherwise.
  return number > 0 ? e.formulaText(number, area!.top, area!.left) : NOT_AVAILABLE
}

const REFERENCES = { asksPlace: true }

/** Names of fields and their items follow in pairs. */
function pivotData(e: Evaluation, dataField: string, place: Value, ...pairs: readonly Scalar[]): Value {
  const area = place instanceof Reference ? place.areas[0] : undefined
  const sheet = area && e.workbook.sheet(area.sheet)
  // An odd count leaves a field without its item.
  if (!area || !sheet || pairs.length % 2) return REFERENCE_ERROR
  // Even positions hold fields and the next ones their items, so four values become two pairs.
  const wishes = pairs.flatMap((field, index) =>
    index % 2 ? [] : [[itemValue(field), itemValue(pairs[index + 1]!)] as const],
  )
  return pivotDataAt(e.workbook, sheet, area.top, area.left, dataField, wishes)
}

/**
 * OFFSET and INDIRECT are volatile because the cells they lead to follow from computed values, not
 * from the written formula. OFFSET also takes skipped arguments, so that an empty height can still
 * be followed by a width.
 */
export const LOOKUP: FunctionTable = {
  MATCH: inCell('vr|n', match),
  VLOOKUP: inCell('vrn|b', (e, value: Scalar, table: Value, column: number, isSorted = true) =>
    lookUpBeside(e, value, table, column, isSorted, false),
  ),
  HLOOKUP: inCell('vrn|b', (e, value: Scalar, table: Value, row: number, isSorted = true) =>
    lookUpBeside(e, value, table, row, isSorted, true),
  ),
  LOOKUP: inCell('vr|r', lookUp, { takesArrays: true }),
  XLOOKUP: inCell('vrr|rnn', xLookUp),
  XMATCH: inCell('vr|nn', (e, value: Scalar, list: Value, matchMode = 0, searchMode = 1) => {
    // Shares the search with XLOOKUP but gives the place itself, counted from 1.
    const place = search(e, vectorOf(e, list), value, matchMode, searchMode)
    return place < 0 ? NOT_AVAILABLE : place + 1
  }),
  INDEX: inCell('r|nnn', index),
  OFFSET: inCell('rnn|nn', offset, { isVolatile: true, asksPlace: true, takesSkipped: true }),
  INDIRECT: inCell('s|b', indirect, { isVolatile: true, asksPlace: true }),
  ADDRESS: inCell('nn|nbs', address),
  ROW: inCell('|r', (e, reference?: Value) => placesOf(e, reference, 'row'), REFERENCES),
  COLUMN: inCell('|r', (e, reference?: Value) => placesOf(e, reference, 'column'), REFERENCES),
  ROWS: inCell('r', (e, value: Value) => (value instanceof CellError ? value : sizeOf(e, value).rows)),
  COLUMNS: inCell('r', (e, value: Value) => (value instanceof CellError ? value : sizeOf(e, value).columns)),
  AREAS: inCell('r', (_, value: Value) => (value instanceof Reference ? value.areas.length : VALUE_ERROR)),
  TRANSPOSE: inCell(
    'r',
    (e, value: Value) => {
      // Rows and columns change places in the size as well as in each lookup, so a table of 2 by 3
      // gives 3 by 2.
      const table = e.table(value)
      return Matrix.fill(table.columns, table.rows, (row, column) => table.at(column, row))
    },
    { givesArray: true, takesArrays: true },
  ),
  FORMULATEXT: inCell('r', formulaText, REFERENCES),
  HYPERLINK: inCell('s|v', (_, url: string, text?: Scalar) => text ?? url),
  GETPIVOTDATA: inCell('sr||v', pivotData),
}
