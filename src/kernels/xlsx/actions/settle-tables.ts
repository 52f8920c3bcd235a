import type { Steps } from '@/kernels/frame'
import { type AutoFilter, filtersOf, TOTALS_FUNCTIONS, type TotalsFunction } from '@/spreadsheet/session/model'
import type { ReferenceChange } from '../calculation'
import { columnIndex } from '../formula'
import { areaName, parseArea } from '../package/references'
import { filteredArea } from '../package/sheet-filters'
import { intersection, type Sheet, type SheetTable, type TableColumnRecord, type WorkbookContent } from '../store'
import { writeValue } from './cell-input'
import type { ActionContext } from './context'
import { filterRows, setFilters } from './filters'
import { followChange, growWithTable } from './follow-change'
import { insertRows } from './structure'
import { headingText, takeInRows, withoutTotal } from './table-growth'

/**
 * What holds for tables after every batch, whatever wrote into their cells: the headings name the columns, columns know
 * their totals, and filters over a table, charts and formulas about it reach as far as the table.
 */
export function* settleTables(context: ActionContext, before: WorkbookContent): Steps<void> {
  yield* settleRows(context, before)
  yield* settleNames(context, before)
  if (context.workbook.content.moves === before.moves) settleReaders(context, before)
  for (const { key } of context.workbook.content.sheets) {
    const old = before.sheets.find((sheet) => sheet.key === key)
    const sheet = context.workbook.sheet(key)!
    if (sheet === old || !sheet.tables.length) continue
    for (const table of sheet.tables) {
      const known = old?.tables.find(({ id }) => id === table.id)
      yield* settleHeadings(context, key, table, known && old && strangeHeadings(old, known))
      settleTotals(context, key, table.id, old, known)
    }
    yield* settleFilters(context, context.workbook.sheet(key)!, old)
  }
}

/** A table that lost all its rows keeps an empty one: other programs take headings alone for damage. */
function* settleRows(context: ActionContext, before: WorkbookContent): Steps<void> {
  const { workbook } = context
  const isBare = ({ area, headerRows, totalsRows }: SheetTable) => area.bottom - totalsRows < area.top + headerRows
  for (const { key, tables } of before.sheets) {
    for (const { id } of tables.filter((table) => !isBare(table))) {
      const find = () => workbook.sheet(key)?.tables.find((one) => one.id === id)
      const table = find()
      if (!table || !isBare(table)) continue
      const row = table.area.top + table.headerRows
      let isFree = !table.totalsRows
      workbook.sheet(key)!.cells.forEachIn({ ...table.area, top: row, bottom: row }, () => (isFree = false))
      if (!isFree) yield* insertRows(context, `sheet-${key}`, row, 1)
      const now = find()!
      if (isBare(now)) takeInRows(context, workbook.edit(key), now, row)
    }
  }
}

/**
 * Formulas name no table or column that has gone, which other programs take for damage. Where a table has other cells now, its
 * columns may have got other names.
 */
function* settleNames(context: ActionContext, before: WorkbookContent): Steps<void> {
  const { content } = context.workbook
  const tables = content.sheets.flatMap((sheet) => sheet.tables)
  for (const known of before.sheets.flatMap((sheet) => sheet.tables)) {
    const table = tables.find(({ id }) => id === known.id)
    if (table?.columns === known.columns) continue
    const name = table?.name ?? known.name
    const isReplaced = !table && tables.some((other) => other.name.toLowerCase() === name.toLowerCase())
    if (isReplaced || context.deleted.has(known.id)) continue
    const renamed: Record<string, string> = {}
    const columns = known.columns.map((column, offset) => {
      if (table && columnIndex(table.columns, column.name) >= 0) return { name: column.name, isLeft: true }
      const now = content.moves === before.moves && table?.columns[known.area.left + offset - table.area.left]
      if (now) renamed[column.name] = now.name
      return { name: now ? now.name : column.name, isLeft: !!now }
    })
    const follow = (change: ReferenceChange) => followChange(context, change, -1, (row, column) => [row, column])
    if (Object.keys(renamed).length) yield* follow({ type: 'renameTable', from: name, to: name, columns: renamed })
    if (columns.some(({ isLeft }) => !isLeft)) yield* follow({ type: 'cutTable', name, columns })
  }
}

/** Who reads all rows of a table reads those that it has taken in. */
function settleReaders(context: ActionContext, before: WorkbookContent): void {
  for (const { key, tables } of context.workbook.content.sheets) {
    const old = before.sheets.find((sheet) => sheet.key === key)
    if (!old || old.tables === tables) continue
    for (const { id, headerRows, totalsRows, area } of tables) {
      const known = old.tables.find((table) => table.id === id)
      if (!known || known.totalsRows || totalsRows || known.headerRows !== headerRows) continue
      const { top, left, bottom, right } = known.area
      if (area.bottom <= bottom || area.top !== top || area.left !== left || area.right < right) continue
      const change = {
        type: 'growTable',
        area: { ...known.area, sheet: key },
        headerRows,
        bottom: area.bottom,
      } as const
      if (bottom >= top + headerRows) growWithTable(context, change)
    }
  }
}

const headingOf = ({ cells }: Sheet, { area, headerRows }: SheetTable, offset: number) =>
  headerRows ? cells.value(area.top, area.left + offset) : null

/** Columns whose headings said something else already, as in files of other programs: they are left alone. */
function strangeHeadings(sheet: Sheet, table: SheetTable): ReadonlyMap<string, unknown> {
  const headings = table.columns.map(({ name }, offset) => [name, headingOf(sheet, table, offset)] as const)
  return new Map(headings.filter(([name, heading]) => heading !== name))
}

/** Headings are texts, none is empty and none stands twice: formulas call the columns by them. */
function* settleHeadings(
  context: ActionContext,
  key: number,
  table: SheetTable,
  strange: ReadonlyMap<string, unknown> | undefined,
): Steps<void> {
  const { workbook } = context
  if (!table.headerRows) return
  const isOther = (name: string, offset: number) => {
    const sheet = workbook.sheet(key)!
    const heading = headingOf(sheet, table, offset)
    const isFormula = sheet.cells.formula(table.area.top, table.area.left + offset) !== 0
    return (heading !== name || isFormula) && !(strange?.has(name) && strange.get(name) === heading)
  }
  const changed = table.columns.map(({ name }, offset) => isOther(name, offset))
  if (!changed.includes(true)) return
  // A calculated heading becomes the text that it shows.
  yield* context.calculateInSteps()
  const taken = new Set(table.columns.flatMap(({ name }, offset) => (changed[offset] ? [] : [name.toLowerCase()])))
  const renamed: Record<string, string> = {}
  const columns = table.columns.map((column, offset) => {
    if (!changed[offset]) return column
    const [row, at] = [table.area.top, table.area.left + offset]
    const heading = headingOf(workbook.sheet(key)!, table, offset)
    const wanted = headingText(context, workbook.sheet(key)!, row, at)
    let name = wanted || `Column${offset + 1}`
    for (let number = 2; taken.has(name.toLowerCase()); number++) name = `${wanted || 'Column'}${number}`
    taken.add(name.toLowerCase())
    if (heading !== name || workbook.sheet(key)!.cells.formula(row, at)) {
      writeValue(context, workbook.edit(key), row, at, name)
    }
    if (name === column.name) return column
    renamed[column.name] = name
    return { ...column, name }
  })
  if (!Object.keys(renamed).length) return
  const change = { type: 'renameTable', from: table.name, to: table.name, columns: renamed } as const
  yield* followChange(context, change, -1, (row, column) => [row, column])
  const formulas = workbook.sheet(key)!.tables.find(({ id }) => id === table.id)!.columns
  const next = columns.map(({ name }, offset) => ({ ...formulas[offset]!, name }))
  const sheet = workbook.edit(key)
  sheet.tables = sheet.tables.map((one) => (one.id === table.id ? { ...one, columns: next } : one))
}

/** What somebody writes into the totals row, or deletes there, is no longer what was chosen for the column. */
function settleTotals(
  context: ActionContext,
  key: number,
  id: string,
  old: Sheet | undefined,
  known: SheetTable | undefined,
): void {
  const sheet = context.workbook.sheet(key)!
  const table = sheet.tables.find((one) => one.id === id)!
  if (!table.totalsRows) return
  const settled = (column: TableColumnRecord, offset: number) => {
    const next = totalNow(context, sheet, table, column, offset)
    const place = known?.totalsRows ? known.columns.indexOf(column) : -1
    if (next === column || place < 0) return next
    // Files of other programs may have said something else already.
    const before = totalNow(context, old!, known!, column, place)
    return before !== column && before.totalsLabel === next.totalsLabel ? column : next
  }
  const columns = table.columns.map(settled)
  if (columns.every((column, offset) => column === table.columns[offset])) return
  const edited = context.workbook.edit(key)
  edited.tables = edited.tables.map((one) => (one.id === id ? { ...one, columns } : one))
}

/** A column with the total that its cell in the last row shows; the same one if that is what it says. */
function totalNow(
  { workbook }: ActionContext,
  { cells }: Sheet,
  { area }: SheetTable,
  column: TableColumnRecord,
  offset: number,
): TableColumnRecord {
  const [row, at] = [area.bottom, area.left + offset]
  const { totalsFunction, totalsLabel } = column
  const formula = cells.formula(row, at)
  const value = formula ? null : cells.value(row, at)
  const text = typeof value === 'string' && value !== '' ? value : undefined
  if (totalsFunction) {
    const code = TOTALS_FUNCTIONS[totalsFunction as TotalsFunction]
    if (formula > 0 && (!code || workbook.formulas.get(formula).source.startsWith(`SUBTOTAL(${code},`))) return column
  } else if (totalsLabel === text) return column
  return { ...withoutTotal(column), ...(text !== undefined && { totalsLabel: text }) }
}

/** A filter that lies over a table is the table's own. */
function* settleFilters(context: ActionContext, sheet: Sheet, old: Sheet | undefined): Steps<void> {
  const known = filtersOf(sheet.settings)
  const before = old ? filtersOf(old.settings) : []
  const settled = known.map((filter, index) => settledFilter(filter, sheet, old, before[index]))
  const next = settled.filter(({ range }, index) => settled.findIndex((one) => one.range === range) === index)
  if (next.length < known.length || next.some((filter, index) => filter !== known[index])) {
    setFilters(context, sheet, next)
    // Rows that it no longer reaches come back. New ones stay in sight until somebody filters again.
    if (known.some((filter, index) => !isWithin(filter, settled[index]!))) {
      yield* filterRows(context, context.workbook.sheet(sheet.key)!)
    }
  }
}

/** Whether a filter with the same criteria reaches all rows of the first, which begins where it does. */
function isWithin({ range, columns }: AutoFilter, other: AutoFilter): boolean {
  const count = Object.keys(columns).length
  if (range === other.range || !count) return true
  const [area, reach] = [parseArea(range)!, parseArea(other.range)!]
  const isSame = reach.top === area.top && reach.left === area.left && count === Object.keys(other.columns).length
  return isSame && reach.bottom >= area.bottom
}

function settledFilter(
  filter: AutoFilter,
  sheet: Sheet,
  old: Sheet | undefined,
  before: AutoFilter | undefined,
): AutoFilter {
  const area = parseArea(filter.range)
  if (!area) return filter
  const owner = old?.tables.find((table) => areaName(filteredArea(table)) === before?.range)
  const table =
    sheet.tables.find((one) => one.id === owner?.id && intersection(one.area, area)) ??
    sheet.tables.find((one) => intersection(one.area, area))
  if (!table?.headerRows) return filter
  const range = areaName(filteredArea(table))
  if (range === filter.range) return filter
  const columns = Object.fromEntries(
    Object.entries(filter.columns).flatMap(([offset, criteria]) => {
      const place = Number(offset) + area.left - table.area.left
      return place >= 0 && place < table.columns.length ? [[place, criteria]] : []
    }),
  )
  return { ...filter, range, columns }
}
