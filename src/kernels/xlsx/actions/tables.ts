/*
 * Creates, changes, restyles and deletes the tables of a workbook, and looks them up and checks
 * their names for other code. Table records are replaced in `sheet.tables` rather than changed in
 * place, so a record held across a step may be out of date, and later steps find it again by its
 * id. Steps that insert cells come first, because areas, headings and formulas must be read where
 * the cells finally stand. Cell contents and table records are written side by side: headings
 * match the column names, and a total stands both as a formula in the last row and as a function
 * in its column's record.
 */
import {
  type CellStyle,
  tableLooks,
  TOTALS_FUNCTIONS,
  type TotalsFunction,
  withoutFill,
  withTableLook,
} from '@/spreadsheet/session/model'
import { numberKind } from '@/text/numbers'
import { finish, type Steps } from '@/kernels/frame'
import { lookOfSum, sumFormatOf } from '../formula'
import { areaName } from '../package/references'
import { type Area, intersection, type Sheet, type SheetTable, type TableColumnRecord } from '../store'
import { effectiveStyle, ownNumberFormat, writeFormula, writeStyle, writeValue } from './cell-input'
import { clearContents } from './cells'
import { type ActionContext, type ActionHandlers, areaOf } from './context'
import { removeTableFilter } from './filters'
import { followChange } from './follow-change'
import { leaveTable } from './pivots'
import { changeCells } from './structure'
import { formulaOfAll, headingText, takeInRows, withoutTotal } from './table-growth'

const DEFAULT_STYLE = 'TableStyleMedium2'
/** Leaves headings the colour of their letters, which the other one makes white. */
const PLAIN_STYLE = 'TableStyleLight1'
/** These do so, too. */
const HAS_PLAIN_HEADINGS = /^TableStyleLight(?:[1-7]|1[5-9]|2[01])$/i

export const tableHandlers: ActionHandlers = {
  *'table.create'({ sheet: reference, range, options = {} }, context) {
    // Fetched again below once a totals row has been made room for, since that may insert cells.
    let sheet = context.edit(reference)
    const { headerRow = true, totalsRow = false } = options
    let area = areaOf(range)
    refuseOverlap(sheet, area)
    // Headings alone leave no row for data, so a range of row 5 becomes rows 5 to 6.
    if (headerRow && area.bottom === area.top) area = { ...area, bottom: area.bottom + 1 }
    const name = options.name ?? freeName(context)
    checkName(context, name)
    // A last row that sums up already becomes the totals row with its formulas untouched.
    // Otherwise the area gets one more row: with totals, rows 0 to 3 become rows 0 to 4, and that
    // larger area is checked for overlaps again.
    const isTotalsAdded = totalsRow && !holdsTotals(context, sheet, area)
    if (isTotalsAdded) {
      yield* changeTotalsRow(context, sheet.key, area, true)
      sheet = context.edit(reference)
      area = { ...area, bottom: area.bottom + 1 }
      refuseOverlap(sheet, area)
    }
    // This may write to the heading cells, so it needs the final area.
    const columns = readHeaders(context, sheet, area, headerRow, [])
    const coloured = headerRow ? colouredHeadings(context, sheet, area) : []
    // Whoever names a style wants to see it.
    if (options.style && !HAS_PLAIN_HEADINGS.test(options.style)) {
      // With such a style named, the headings give up their own fill. With no style named they
      // keep it, and the table gets the plain style instead.
      for (const { column, index, plain } of coloured) {
        sheet.cells.setStyle(area.top, column, context.styleIndex(plain, index))
      }
    }
    const table: SheetTable = {
      id: context.newId('table'),
      name,
      area,
      headerRows: headerRow ? 1 : 0,
      totalsRows: totalsRow ? 1 : 0,
      columns: yield* withFormulas(context, sheet, area, headerRow ? 1 : 0, totalsRow ? 1 : 0, columns),
      style: {
        name: options.style ?? (coloured.length > 0 ? PLAIN_STYLE : DEFAULT_STYLE),
        showRowStripes: true,
        showColumnStripes: false,
        showFirstColumn: false,
        showLastColumn: false,
      },
    }
    // The table has to be in the list before its totals are written, because `changeColumn` finds
    // it there by id to record them.
    sheet.tables = [...sheet.tables, table]
    if (isTotalsAdded) writeTotals(context, sheet, table)
    context.created.add(table.id)
    return 1
  },

  *'table.update'({ table: reference, patch }, context) {
    const { sheet, table: before } = findTable(context, reference)
    // What the patch leaves out keeps its present value.
    const { name = before.name, headerRow = before.headerRows > 0, totalsRow = before.totalsRows > 0 } = patch
    if (name !== before.name) {
      // Passing the table itself lets a name change in letter case alone, as from "sales" to
      // "Sales", which would otherwise count as taken.
      checkName(context, name, before)
      const change = { type: 'renameTable', from: before.name, to: name } as const
      // Formulas that use the old name follow the new one. No cell moves, so the callback gives
      // back the position it gets.
      finish(followChange(context, change, -1, (row, column) => [row, column]))
    }
    // Its formulas may name it.
    const isHeaderAdded = !patch.range && headerRow && !before.headerRows
    // A range in the patch is taken as it is, headings and totals included, so room is made for
    // neither. Without one, a cell insertion may push the table down, which is why it is looked up
    // again on the next line.
    if (isHeaderAdded) yield* makeRoomForHeadings(context, sheet.key, before.area)
    const { table } = findTable(context, before.id)
    let area = patch.range ? areaOf(patch.range) : table.area
    const isTotalsChanged = !patch.range && totalsRow !== table.totalsRows > 0
    if (isTotalsChanged) yield* changeTotalsRow(context, sheet.key, area, totalsRow)
    // The record still has the old area here. With rows 4 to 9, adding totals gives 4 to 10, and
    // removing them gives 4 to 8.
    if (isTotalsChanged) area = { ...area, bottom: area.bottom + (totalsRow ? 1 : -1) }
    // New headings take the row above, so rows 4 to 9 become 3 to 9; without headings the area
    // starts one row lower.
    if (!patch.range && headerRow !== table.headerRows > 0) area = { ...area, top: area.top + (headerRow ? -1 : 1) }
    // Headings and totals alone are no table.
    const least = area.top + (headerRow ? 1 : 0) + (totalsRow ? 1 : 0)
    // With headings and totals, a table from row 4 reaches at least to row 6.
    if (area.bottom < least) area = { ...area, bottom: least }
    const edited = context.workbook.edit(sheet.key)
    // Its buttons stand in the headings.
    if (!headerRow && table.headerRows > 0) yield* removeTableFilter(context, edited, table)
    refuseOverlap(edited, area, table)
    // Compares objects, not numbers: `area` is still the table's own only if no step above
    // replaced it. A range in the patch therefore has the headings read again even if it is the
    // same range.
    const isMoved = area !== table.area || headerRow !== table.headerRows > 0
    const next: SheetTable = {
      ...table,
      name,
      area,
      headerRows: headerRow ? 1 : 0,
      totalsRows: totalsRow ? 1 : 0,
      columns: isMoved ? readHeaders(context, edited, area, headerRow, table.columns) : table.columns,
      hidesFilter: patch.filterButtons === undefined ? table.hidesFilter : !patch.filterButtons,
    }
    const { top, left, bottom, right } = table.area
    const isLonger = area.bottom > bottom && area.top === top && area.left === left && area.right === right
    // A table that merely gets longer takes in its new rows like one that grows by typing, so they
    // get the look and formulas of those above. Going from rows 0 to 4 to rows 0 to 7 fills rows 5
    // to 7.
    if (patch.range && isLonger && !totalsRow && headerRow === table.headerRows > 0) {
      // `takeInRows` works out the new rows from the old area and swaps the record by identity, so
      // this very object, with the old area, must be in the list first.
      const grown = { ...next, area: table.area }
      edited.tables = edited.tables.map((one) => (one.id === table.id ? grown : one))
      takeInRows(context, edited, grown, area.bottom)
    } else edited.tables = edited.tables.map((one) => (one.id === table.id ? next : one))
    if (isTotalsChanged && totalsRow) writeTotals(context, edited, next)
    // Comes after the default totals, so that a total asked for by name wins in its column. The
    // column is counted from the left edge of the table, starting at 0.
    if (patch.total) setTotal(context, edited, next, patch.total.column, patch.total.function)
    return 1
  },

  'table.style.set'(action, context) {
    const { sheet, table } = findTable(context, action.table)
    const members = ['name', 'showRowStripes', 'showColumnStripes', 'showFirstColumn', 'showLastColumn'] as const
    // Tests for undefined, so that a `false` switches a stripe off instead of being passed over.
    const style = Object.fromEntries(
      members.flatMap((name) => (action[name] === undefined ? [] : [[name, action[name]]])),
    )
    context.workbook.edit(sheet.key).tables = sheet.tables.map((one) =>
      one === table ? { ...table, style: { ...table.style, ...style } } : one,
    )
    return 1
  },

  *'table.delete'({ table: reference }, context) {
    const { sheet, table } = findTable(context, reference)
    leaveTable(context, table.name)
    // Formulas that name the table are changed while it is still in the list; the cells stay where
    // they are.
    yield* followChange(context, { type: 'deleteTable', name: table.name }, -1, (row, column) => [row, column])
    const edited = context.workbook.edit(sheet.key)
    // The look has to be written into the cells before the table goes, or they would lose it.
    yield* keepLook(context, edited, table)
    edited.tables = edited.tables.filter((one) => one.id !== table.id)
    context.deleted.add(table.id)
    return 1
  },
}

/**
 * How many rows pass between two yields, each of which reports the share done: with 4096 rows that
 * is 0, 0.25, 0.5 and 0.75.
 */
const ROWS_AT_ONCE = 1024

/** Gives the cells of a table the look that they have from it. */
function* keepLook(context: ActionContext, sheet: Sheet, table: SheetTable): Steps<void> {
  const { area, headerRows, totalsRows, style } = table
  const { workbook, looks } = context
  const range = { start: { row: area.top, column: area.left }, end: { row: area.bottom, column: area.right } }
  const lookAt = tableLooks(
    { range, headerRow: headerRows > 0, totalsRow: totalsRows > 0, style },
    workbook.content.theme,
  )
  const plain = looks.full(0).font?.color
  // Many cells share the same style and table look, so each pair is merged once and its style
  // number reused.
  const known = new Map<string, number>()
  let isStriped = true
  for (let row = area.top; row <= area.bottom; row++) {
    if ((row - area.top) % ROWS_AT_ONCE === 0) yield (row - area.top) / (area.bottom - area.top + 1)
    for (let column = area.left; column <= area.right; column++) {
      const look = lookAt(row, column, isStriped)
      if (Object.keys(look).length === 0) continue
      const before = effectiveStyle(context, sheet, row, column)
      const key = `${before} ${JSON.stringify(look)}`
      let after = known.get(key)
      if (after === undefined) {
        // Style numbers are one higher than their place in the looks, and 0 stands for the first
        // look.
        after = context.styleIndex(withTableLook(looks.full(before ? before - 1 : 0), look, plain), before)
        known.set(key, after)
      }
      sheet.cells.setStyle(row, column, after)
    }
    const { hidden, filtered } = workbook.rowFormats.get(sheet.cells.rowFormat(row))
    // The stripe changes after visible data rows only. If the second of four data rows is hidden,
    // the first is striped, the third is not and the fourth is, so that the rows in sight
    // alternate.
    if (row >= area.top + headerRows && !hidden && !filtered) isStriped = !isStriped
  }
}

/** Columns that hold one formula all the way down have it from now on. */
function* withFormulas(
  context: ActionContext,
  sheet: Sheet,
  area: Area,
  headerRows: number,
  totalsRows: number,
  columns: readonly TableColumnRecord[],
): Steps<TableColumnRecord[]> {
  const [first, last] = [area.top + headerRows, area.bottom - totalsRows]
  const found: TableColumnRecord[] = []
  for (const [offset, column] of columns.entries()) {
    // Reading a long column takes time, so work may pause before each one.
    yield
    const calculatedFormula = formulaOfAll(context, sheet, area.left + offset, first, last)
    found.push(calculatedFormula === undefined ? column : { ...column, calculatedFormula })
  }
  return found
}

/** Headings with a ground of their own, on which a style's letters may not be read, and their looks without it. */
function colouredHeadings(context: ActionContext, sheet: Sheet, { top, left, right }: Area) {
  const found: { readonly column: number; readonly index: number; readonly plain: CellStyle }[] = []
  for (let column = left; column <= right; column++) {
    const index = effectiveStyle(context, sheet, top, column)
    const style = context.looks.full(index ? index - 1 : 0)
    const plain = withoutFill(style)
    // A heading counts as coloured only if `withoutFill` returns another object than the one it
    // was given.
    if (plain !== style) found.push({ column, index, plain })
  }
  return found
}

/** Whether the last row sums up what is above it, so that it is the totals row already. */
function holdsTotals({ engine }: ActionContext, sheet: Sheet, { top, left, bottom, right }: Area): boolean {
  // One such column is enough. With data above row 10, `=SUM(B2:B9)` in B10 makes it a totals row;
  // `=A10*2` does not, as it reads nothing above it in its own column.
  for (let column = left; column <= right; column++) {
    if (sheet.cells.formula(bottom, column) <= 0) continue
    const above = { top, bottom: bottom - 1, left: column, right: column }
    const read = engine.precedents({ sheet: sheet.key, row: bottom, column })
    if (read.some((area) => area.sheet === sheet.key && intersection(area, above))) return true
  }
  return false
}

/** The row above an area becomes its headings if nothing stands there but these; all else stays where it is. */
function* makeRoomForHeadings(context: ActionContext, key: number, area: Area): Steps<void> {
  // With three columns, an empty row above is used as it is, and so are three texts, which become
  // the headings. One or two texts, a number or a formula lead to an insertion instead, as does a
  // table in the sheet's first row.
  const { cells } = context.workbook.sheet(key)!
  let texts = 0
  let others = 0
  if (area.top > 0) {
    cells.forEachIn({ ...area, top: area.top - 1, bottom: area.top - 1 }, (row, column) => {
      if (typeof cells.value(row, column) === 'string' && !cells.formula(row, column)) texts++
      else others++
    })
    if (!others && (!texts || texts === area.right - area.left + 1)) return
  }
  // Inserts one row as wide as the table, at its top, and not across the whole sheet.
  yield* changeCells(context, key, [{ ...area, bottom: area.top }], 'row', 'insert')
}

/** Makes room for a totals row below an area, or empties the one that goes. */
function* changeTotalsRow(context: ActionContext, key: number, area: Area, isAdded: boolean): Steps<void> {
  // The row is emptied but not removed from the sheet; the caller makes the area shorter.
  if (!isAdded) {
    yield* clearContents(context, context.workbook.edit(key), { ...area, top: area.bottom }, false)
    return
  }
  const below = { ...area, top: area.bottom + 1, bottom: area.bottom + 1 }
  let isFree = true
  context.workbook.sheet(key)!.cells.forEachIn(below, () => (isFree = false))
  if (!isFree) yield* changeCells(context, key, [below], 'row', 'insert', { isTotal: true })
}

/**
 * A new totals row says what it said before, else it adds up the last column that holds no dates, or counts it if that
 * holds texts only.
 */
function writeTotals(context: ActionContext, sheet: Sheet, table: SheetTable): void {
  const { area, columns } = table
  // Column records keep their function or label while the totals row is switched off, which is how
  // it can come back the same.
  const isKnown = columns.some(({ totalsFunction, totalsLabel }) => totalsFunction ?? totalsLabel)
  columns.forEach(({ totalsFunction, totalsLabel }, offset) => {
    if (totalsLabel) writeValue(context, sheet, area.bottom, area.left + offset, totalsLabel)
    else if (totalsFunction && totalsFunction in TOTALS_FUNCTIONS) {
      setTotal(context, sheet, table, offset, totalsFunction as TotalsFunction)
    }
  })
  if (isKnown) return
  const first = area.top + table.headerRows
  // The number format of the first data row decides for the whole column.
  const holdsDates = (offset: number) =>
    numberKind(ownNumberFormat(context, sheet, first, area.left + offset)) === 'date'
  let last = columns.length - 1
  while (last > 0 && holdsDates(last)) last--
  // The search stops at the first column without testing it. If all others hold dates, the last
  // column is used after all, and its dates are counted.
  if (last === 0) last = columns.length - 1
  const isDated = holdsDates(last)
  // What is still empty gets numbers more often than names.
  let isSummed = !isDated
  // One number settles it for a sum, even after texts: "a", empty, 3 is summed, while "a", "b" is
  // counted. A column with nothing in it is summed.
  for (let row = first; !isDated && row < area.bottom; row++) {
    const value = sheet.cells.value(row, area.left + last)
    if (typeof value === 'number') {
      isSummed = true
      break
    }
    if (value !== null && value !== undefined && value !== '') isSummed = false
  }
  // If the total itself stands in the first column, there is no cell left for a label.
  if (last > 0) {
    const label = context.workbook.content.locale.locale.startsWith('zh') ? '汇总' : 'Total'
    writeValue(context, sheet, area.bottom, area.left, label)
    changeColumn(sheet, table, 0, (column) => ({ ...column, totalsLabel: label }))
  }
  setTotal(context, sheet, table, last, isSummed ? 'sum' : 'count')
}

function setTotal(
  context: ActionContext,
  sheet: Sheet,
  { id, area, columns, headerRows, totalsRows }: SheetTable,
  offset: number,
  kind: TotalsFunction | 'none',
): void {
  const column = columns[offset]
  // An offset outside the table, or a table without a totals row, is refused before anything is
  // written.
  if (!column || !totalsRows) throw new Error('The table has no such total')
  const at = area.left + offset
  if (kind === 'none') writeValue(context, sheet, area.bottom, at, null)
  else {
    // These characters have a meaning in references to columns, so each gets an apostrophe before
    // it: `Cost [EUR]` becomes `Cost '[EUR']`.
    const name = column.name.replace(/['#[\]]/g, "'$&")
    writeFormula(context, sheet, area.bottom, at, `=SUBTOTAL(${TOTALS_FUNCTIONS[kind]},[${name}])`)
    // What is counted is no money; all else looks like its column.
    const summed = { top: area.top + headerRows, bottom: area.bottom - 1, left: at, right: at }
    const { row, numberFormat } = lookOfSum(context.workbook, sheet.cells, summed)
    const ofColumn = numberFormat ?? ownNumberFormat(context, sheet, row, at)
    const ofSum = sumFormatOf(ofColumn)
    const own = ownNumberFormat(context, sheet, area.bottom, at)
    const isCounted = kind === 'count' || kind === 'countNums'
    const wanted = isCounted ? undefined : kind === 'min' || kind === 'max' ? ofColumn : ofSum
    // Replaces a format only if it is missing or one that a total here would have: going from sum
    // to count turns a money format into General. Any other format was set apart from this and
    // stays.
    if (own !== wanted && [undefined, ofColumn, ofSum].includes(own)) {
      writeStyle(context, sheet, area.bottom, at, { numberFormat: wanted ?? 'General' })
    }
  }
  // The old function and label both go first, so a column has one or the other.
  changeColumn(sheet, { id }, offset, (old) =>
    kind === 'none' ? withoutTotal(old) : { ...withoutTotal(old), totalsFunction: kind },
  )
}

function changeColumn(
  sheet: Sheet,
  { id }: Pick<SheetTable, 'id'>,
  offset: number,
  change: (column: TableColumnRecord) => TableColumnRecord,
): void {
  // Matches by id, because an earlier change may already have replaced the record that the caller
  // holds.
  sheet.tables = sheet.tables.map((table) =>
    table.id === id
      ? { ...table, columns: table.columns.map((column, index) => (index === offset ? change(column) : column)) }
      : table,
  )
}

/** By id, then by name in any letter case. */
export function findTable(
  context: ActionContext,
  reference: string,
): { readonly sheet: Sheet; readonly table: SheetTable } {
  const { sheets } = context.workbook.content
  // Looks through all sheets, as the reference does not say which one. The sheet returned is the
  // one in the content; handlers fetch it through `edit` before they change it.
  const all = sheets.flatMap((sheet) => sheet.tables.map((table) => ({ sheet, table })))
  const found =
    all.find(({ table }) => table.id === reference) ??
    all.find(({ table }) => table.name.toLowerCase() === reference.toLowerCase())
  if (!found) throw new Error(`Table not found: ${reference}`)
  context.affected.add(`sheet-${found.sheet.key}`)
  return found
}

function refuseOverlap(sheet: Sheet, area: Area, self?: SheetTable): void {
  // Without `self`, as for a new table, each table on the sheet counts. Merged cells and array
  // formulas are refused in either case.
  const other = sheet.tables.find((table) => table.id !== self?.id && intersection(table.area, area))
  if (other) throw new Error(`The range overlaps the table "${other.name}"`)
  const merge = sheet.merges.find((one) => intersection(one, area))
  if (merge) throw new Error(`A table can’t hold merged cells: separate ${areaName(merge)} first`)
  if ([...sheet.arrays.values()].some((array) => intersection(array, area)))
    throw new Error('A table can’t hold an array formula')
}

/** The header cells' texts, made unique and written back. Columns keep their other settings by name. */
function readHeaders(
  context: ActionContext,
  sheet: Sheet,
  area: Area,
  headerRow: boolean,
  old: readonly TableColumnRecord[],
): TableColumnRecord[] {
  const taken = new Set<string>()
  return Array.from({ length: area.right - area.left + 1 }, (_, offset) => {
    const value = headerRow ? sheet.cells.value(area.top, area.left + offset) : null
    const heading = headerRow ? headingText(context, sheet, area.top, area.left + offset) : ''
    // An empty heading takes the old name at the same position, and failing that a numbered one.
    const wanted = heading || (old[offset]?.name ?? '')
    let name = wanted || `Column${offset + 1}`
    // Names must differ in more than letter case: "Price", "price" and an empty heading become
    // "Price", "price2" and "Column3".
    for (let number = 2; taken.has(name.toLowerCase()); number++) name = `${wanted || 'Column'}${number}`
    taken.add(name.toLowerCase())
    // A number such as 2024 is not equal to its text, so it is written back as the text "2024".
    if (headerRow && value !== name) writeValue(context, sheet, area.top, area.left + offset, name)
    // Settings follow the name and not the position: a column that moved keeps its formula and
    // total, while one with a new name starts without them.
    return { ...old.find((column) => column.name === name), name }
  })
}

/** Tables and defined names share one list of names. */
export function checkName(context: ActionContext, name: string, self?: SheetTable): void {
  if (!isValidName(name))
    throw new Error(`"${name}" is no valid name: use letters, digits, "_" and ".", and no cell address`)
  const { sheets, names } = context.workbook.content
  // Names that belong to a single sheet do not count as taken here.
  const isTaken =
    sheets.some(({ tables }) =>
      tables.some((table) => table.id !== self?.id && table.name.toLowerCase() === name.toLowerCase()),
    ) || names.some((one) => one.sheet === undefined && one.name.toLowerCase() === name.toLowerCase())
  if (isTaken) throw new Error(`The name "${name}" is taken`)
}

/** A word that is no cell address, row or column. */
export function isValidName(name: string): boolean {
  if (name.length > 255 || !/^[\p{L}_\\][\p{L}\p{M}\p{N}_.\\?]*$/u.test(name)) return false
  // Refuses "R", "C" and addresses such as "R1C1", whose numbers may be left out.
  if (/^[rc]$/i.test(name) || /^r\d*c\d*$/i.test(name)) return false
  const cell = /^([a-z]{1,3})\d+$/i.exec(name)
  // Columns end at XFD, so "Tax2024" is a cell address and refused, while "XFE1" and "Year2024"
  // are not. Comparing as text works because both sides have three capital letters.
  return !cell || (cell[1]!.length === 3 && cell[1]!.toUpperCase() > 'XFD')
}

function freeName({ workbook }: ActionContext): string {
  const taken = new Set(
    workbook.content.sheets.flatMap(({ tables }) => tables.map((table) => table.name.toLowerCase())),
  )
  // Counts the names of single sheets as well, which is stricter than `checkName`, so what comes
  // out passes there. With "Table1" and "table2" in use, the result is "Table3".
  for (const { name } of workbook.content.names) taken.add(name.toLowerCase())
  let number = 1
  while (taken.has(`table${number}`)) number++
  return `Table${number}`
}
