import {
  type Area,
  contains,
  displayText,
  hasContentIn,
  intersection,
  type Sheet,
  type SheetTable,
  type TableColumnRecord,
} from '../store'
import { ownNumberFormat, writeFormula, writeStyle, writeValue } from './cell-input'
import type { ActionContext } from './context'
import { copyCell } from './copy'
import { inheritRules } from './rules'

/**
 * What a table does when somebody types into or beside it: it takes in a new row or column, and a formula typed into an
 * empty column, or into one that holds one formula all the way down, fills the column.
 */
export function growTable(context: ActionContext, sheet: Sheet, row: number, column: number): void {
  if (!hasContent(sheet, row, column)) return
  for (const table of sheet.tables) {
    const { area, totalsRows } = table
    const isInColumns = column >= area.left && column <= area.right
    const isInRows = row >= area.top && row <= area.bottom
    if (isInColumns && row === area.bottom + 1 && !totalsRows) addRow(context, sheet, table, row, column)
    else if (isInRows && column === area.right + 1) addColumn(context, sheet, table, row, column)
    else if (totalsRows && row === area.bottom && isInColumns) return
    else if (contains(area, row, column)) fillColumn(context, sheet, table, row, column)
    else continue
    return
  }
}

/** What is written over the end of a table, in its columns, makes it longer. A row of sums at the end stays below it. */
export function growTableUnder(context: ActionContext, sheet: Sheet, written: Area): void {
  const { top, left, right } = written
  const columns = Array.from({ length: right - left + 1 }, (_, offset) => left + offset)
  const table = sheet.tables.find(
    ({ area, totalsRows }) =>
      !totalsRows &&
      top >= area.top &&
      top <= area.bottom &&
      written.bottom > area.bottom &&
      left >= area.left &&
      right <= area.right,
  )
  if (!table) return
  let { bottom } = written
  while (bottom > table.area.bottom && !columns.some((column) => hasContent(sheet, bottom, column))) bottom--
  const area = { ...table.area, bottom: bottom - 1 }
  const isSum = columns.some((column) => sumsUp(context, sheet, { ...table, area }, bottom, column))
  if (!isSum) area.bottom++
  if (area.bottom <= table.area.bottom || !mayGrow(sheet, table, area)) return
  for (let row = table.area.bottom + 1; row <= area.bottom; row++) {
    for (let column = area.left; column <= area.right; column++) {
      if ((column < left || column > right) && hasContent(sheet, row, column)) return
    }
  }
  takeInRows(context, sheet, table, area.bottom)
}

export function withoutTotal(column: TableColumnRecord): TableColumnRecord {
  const { totalsFunction: _, totalsLabel: __, ...rest } = column
  return rest
}

function hasContent(sheet: Sheet, row: number, column: number): boolean {
  const page = sheet.cells.pageAt(row, column)
  return page !== undefined && hasContentIn(page, row & 255)
}

function replace(sheet: Sheet, table: SheetTable, next: SheetTable): void {
  sheet.tables = sheet.tables.map((one) => (one === table ? next : one))
}

/** A table takes in only what lies free around it. */
function mayGrow(sheet: Sheet, table: SheetTable, area: SheetTable['area']): boolean {
  return (
    !sheet.tables.some((other) => other !== table && intersection(other.area, area)) &&
    !sheet.merges.some((merge) => intersection(merge, area)) &&
    ![...sheet.arrays.values()].some((array) => intersection(array, area))
  )
}

function addRow(context: ActionContext, sheet: Sheet, table: SheetTable, row: number, typed: number): void {
  const area = { ...table.area, bottom: row }
  for (let column = area.left; column <= area.right; column++) {
    if (column !== typed && hasContent(sheet, row, column)) return
  }
  if (!mayGrow(sheet, table, area) || sumsUp(context, sheet, table, row, typed)) return
  takeInRows(context, sheet, table, row)
}

/** A formula below a table that reads all of a column is about the table, and no row of it. */
function sumsUp({ engine }: ActionContext, { key, cells }: Sheet, table: SheetTable, row: number, at: number): boolean {
  if (cells.formula(row, at) <= 0) return false
  const { area, headerRows } = table
  const first = area.top + headerRows
  return engine
    .precedents({ sheet: key, row, column: at })
    .some(
      (read) =>
        read.sheet === key &&
        read.top <= first &&
        read.bottom === area.bottom &&
        read.top < read.bottom &&
        read.left <= area.right &&
        read.right >= area.left,
    )
}

/** Columns that hold one formula all the way down calculate with it, however it came there. */
function columnsNow(context: ActionContext, sheet: Sheet, table: SheetTable): readonly TableColumnRecord[] {
  const { area, headerRows, totalsRows } = table
  const [first, last] = [area.top + headerRows, area.bottom - totalsRows]
  const columns = table.columns.map((one, offset) => {
    const now = first > last ? undefined : formulaOfAll(context, sheet, area.left + offset, first, last)
    return now === undefined || now === one.calculatedFormula ? one : { ...one, calculatedFormula: now }
  })
  return columns.some((one, offset) => one !== table.columns[offset]) ? columns : table.columns
}

/** Tables learn what their columns calculate before new rows part them there. */
export function noteFormulas(context: ActionContext, sheet: Sheet, row: number): void {
  for (const table of sheet.tables) {
    if (row <= table.area.top || row > table.area.bottom) continue
    const columns = columnsNow(context, sheet, table)
    if (columns !== table.columns) replace(sheet, table, { ...table, columns })
  }
}

/** A table without totals takes in the rows below it. They look and calculate like those above; what they hold stays. */
export function takeInRows(context: ActionContext, sheet: Sheet, table: SheetTable, bottom: number): void {
  const { area: before, headerRows } = table
  const [first, top] = [before.top + headerRows, before.bottom + 1]
  const isFirst = top === first
  const columns = columnsNow(context, sheet, table)
  replace(sheet, table, { ...table, area: { ...before, bottom }, columns })
  if (!isFirst) inheritRules(context, sheet, 'row', top, bottom - before.bottom, { ...before, top: first })
  columns.forEach(({ calculatedFormula }, offset) => {
    const column = before.left + offset
    const numberFormat = isFirst ? undefined : ownNumberFormat(context, sheet, before.bottom, column)
    for (let row = top; row <= bottom; row++) {
      if (!isFirst && !sheet.cells.style(row, column)) {
        copyCell(context, sheet, before.bottom, column, sheet, row, column, { style: true })
      }
      if (calculatedFormula === undefined || hasContent(sheet, row, column)) continue
      // The formula stands as the first row has it.
      const place = { sheet: sheet.key, row: first, column }
      const source = context.engine.translate(calculatedFormula, place, { ...place, row })
      writeFormula(context, sheet, row, column, context.engine.textOf(source))
      // Cells that once held something else may have a look of their own.
      if (numberFormat && !ownNumberFormat(context, sheet, row, column))
        writeStyle(context, sheet, row, column, { numberFormat })
    }
  })
}

/** Headings are texts: months, years and amounts become what is seen of them. */
export function headingText({ workbook }: ActionContext, sheet: Sheet, row: number, column: number): string {
  const value = sheet.cells.value(row, column)
  // Formats for money put blanks around texts, too.
  return typeof value === 'string' ? value : displayText(workbook, sheet, row, column).trim()
}

function addColumn(context: ActionContext, sheet: Sheet, table: SheetTable, typed: number, column: number): void {
  const area = { ...table.area, right: column }
  for (let row = area.top; row <= area.bottom; row++) {
    if (row !== typed && hasContent(sheet, row, column)) return
  }
  if (!mayGrow(sheet, table, area)) return
  const isHeader = table.headerRows > 0 && typed === area.top
  const taken = new Set(table.columns.map(({ name }) => name.toLowerCase()))
  const wanted = isHeader ? headingText(context, sheet, typed, column) : ''
  let name = wanted || `Column${table.columns.length + 1}`
  for (let number = 2; taken.has(name.toLowerCase()); number++) name = `${wanted || 'Column'}${number}`
  if (table.headerRows && sheet.cells.value(area.top, column) !== name)
    writeValue(context, sheet, area.top, column, name)
  const next = { ...table, area, columns: [...table.columns, { name }] }
  replace(sheet, table, next)
  if (isHeader) return
  const formula = sheet.cells.formula(typed, column)
  const text = formula > 0 ? context.engine.text(formula, typed, column) : ''
  // Columns that it names alone are those of this table now.
  if (text.includes('[')) writeFormula(context, sheet, typed, column, text)
  fillColumn(context, sheet, next, typed, column)
}

/** The formula that all rows of a column have, as the first one has it; nothing when they differ. One row may be left out. */
export function formulaOfAll(
  { engine }: ActionContext,
  { key, cells }: Sheet,
  column: number,
  first: number,
  last: number,
  except?: number,
): string | undefined {
  const top = first === except ? first + 1 : first
  const formula = cells.formula(top, column)
  if (formula <= 0) return undefined
  const source = engine.source(formula, top, column)
  const place = { sheet: key, row: top, column }
  for (let row = top + 1; row <= last; row++) {
    const own = cells.formula(row, column)
    if (row === except || own === formula) continue
    if (own <= 0 || engine.source(own, row, column) !== engine.translate(source, place, { ...place, row }))
      return undefined
  }
  return source
}

function fillColumn(context: ActionContext, sheet: Sheet, table: SheetTable, typed: number, column: number): void {
  const { area, headerRows, totalsRows } = table
  const [first, last] = [area.top + headerRows, area.bottom - totalsRows]
  const formula = sheet.cells.formula(typed, column)
  if (formula <= 0 || typed < first || typed > last || first === last) return
  const isCalculated = table.columns[column - area.left]?.calculatedFormula !== undefined
  if (!isCalculated || formulaOfAll(context, sheet, column, first, last, typed) === undefined) {
    for (let row = first; row <= last; row++) if (row !== typed && hasContent(sheet, row, column)) return
  }
  const numberFormat = ownNumberFormat(context, sheet, typed, column)
  for (let row = first; row <= last; row++) {
    if (row === typed) continue
    copyCell(context, sheet, typed, column, sheet, row, column, { content: 'formulas' })
    if (numberFormat && !ownNumberFormat(context, sheet, row, column))
      writeStyle(context, sheet, row, column, { numberFormat })
  }
  const calculatedFormula = context.engine.source(formula, first, column)
  const columns = table.columns.map((one, index) =>
    area.left + index === column ? { ...one, calculatedFormula } : one,
  )
  replace(sheet, table, { ...table, columns })
}
