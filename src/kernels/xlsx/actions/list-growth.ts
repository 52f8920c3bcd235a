import type { PivotTableRecord } from '@/spreadsheet/session/model'
import type { Steps } from '@/kernels/frame'
import { WIDEST_GAP } from '../formula'
import { areaName, parseArea } from '../package/references'
import { type Area, contains, intersection, isFreeColumn, type Sheet, type SheetArea } from '../store'
import type { ActionContext } from './context'
import { followChange } from './follow-change'

/** Lists at whose end cells are about to be written. */
export interface OpenLists {
  readonly withTotals: readonly OpenColumn[]
  /** By pivot table: the free cells below the list that it reads. */
  readonly ofPivots: ReadonlyMap<string, SheetArea>
}

/** A column of a list with a total below, and free cells between them. */
interface OpenColumn {
  readonly list: SheetArea
  readonly free: Area
  readonly total: number
}

/** The lists at whose end cells are about to be written. A number that stands there already counts or not, as people want. */
export function openLists(context: ActionContext, sheet: Sheet, written: Area): OpenLists {
  return { withTotals: openColumns(context, sheet, written), ofPivots: freeBelowPivotLists(context, sheet, written) }
}

function openColumns(context: ActionContext, sheet: Sheet, written: Area): readonly OpenColumn[] {
  const { cells, key } = sheet
  const found: OpenColumn[] = []
  const isEmpty = (row: number, column: number) => cells.value(row, column) === null && !cells.formula(row, column)
  for (let { left: column } = written; column <= written.right; column++) {
    let total = written.bottom + 1
    while (total <= written.bottom + WIDEST_GAP && isEmpty(total, column)) total++
    if (cells.formula(total, column) <= 0) continue
    const list = readBy(context, key, total, column).find(
      ({ left, right, bottom }) =>
        left <= column && right >= column && bottom >= written.top - 1 && bottom < written.bottom,
    )
    const free = list && { top: list.bottom + 1, bottom: written.bottom, left: column, right: column }
    if (free && !holdsNumbers(sheet, free)) found.push({ list, free, total })
  }
  return found
}

/**
 * Numbers written right below a list, between it and its total, count there: all formulas about the list take their rows
 * in. Rows that themselves add up the list, and a total that reads the written cells already, stay as they are.
 */
export function* growLists(context: ActionContext, { key }: Sheet, lists: OpenLists): Steps<void> {
  for (const { list, free, total } of lists.withTotals) {
    const { left: column } = free
    const sheet = context.workbook.sheet(key)!
    if (!holdsNumbers(sheet, free) || sheet.tables.some(({ area }) => intersection(area, free))) continue
    if (readBy(context, key, total, column).some((area) => contains(area, free.top, column))) continue
    let [left, right] = [column, column]
    while (left > 0 && !isFreeColumn(sheet, list, left - 1)) left--
    while (!isFreeColumn(sheet, list, right + 1)) right++
    const area = { ...free, sheet: key, left, right }
    if (!addsUp(context, sheet, area, list)) {
      yield* followChange(context, { type: 'joinList', area }, -1, (...place) => place)
    }
  }
  growPivotLists(context, lists.ofPivots)
}

/** The last rows of a list, by which its kind is known. */
const MOST_SEEN = 100

/** A list without numbers is joined by texts, others by numbers: a text alone may be a note below them. */
function holdsRows(sheet: Sheet, list: Area, area: Area): boolean {
  if (holdsNumbers(sheet, { ...list, top: Math.max(list.top + 1, list.bottom - MOST_SEEN) }))
    return holdsNumbers(sheet, area)
  let isFound = false
  sheet.cells.forEachIn(area, (row, column) => {
    isFound ||= sheet.cells.value(row, column) !== null
  })
  return isFound
}

const pivotList = ({ source: { name, range } }: PivotTableRecord) =>
  range && name === undefined ? parseArea(range) : undefined

function freeBelowPivotLists({ workbook }: ActionContext, sheet: Sheet, written: Area): Map<string, SheetArea> {
  const { key } = sheet
  const found = new Map<string, SheetArea>()
  for (const table of workbook.content.sheets.flatMap(({ settings }) => settings.pivotTables)) {
    const list = table.source.sheetId === `sheet-${key}` ? pivotList(table) : undefined
    if (!list || list.bottom < written.top - 1 || list.bottom >= written.bottom) continue
    const free = { sheet: key, ...list, top: list.bottom + 1, bottom: written.bottom }
    if (intersection(free, written) && !holdsRows(sheet, list, free)) found.set(table.id, free)
  }
  return found
}

/** Pivot tables read the rows that were written right below their list when they are next refreshed. */
function growPivotLists(context: ActionContext, open: OpenLists['ofPivots']): void {
  if (!open.size) return
  for (const { key, settings } of context.workbook.content.sheets) {
    const pivotTables = settings.pivotTables.map((table) => {
      const free = open.get(table.id)
      const list = free && pivotList(table)
      const sheet = free && context.workbook.sheet(free.sheet)
      // What joined the list before its total is read already.
      if (!list || !sheet || list.bottom !== free.top - 1) return table
      if (!holdsRows(sheet, list, free) || addsUp(context, sheet, free, { sheet: free.sheet, ...list })) return table
      return { ...table, source: { ...table.source, range: areaName({ ...list, bottom: free.bottom }) } }
    })
    if (pivotTables.some((table, at) => table !== settings.pivotTables[at])) {
      context.set(context.edit(`sheet-${key}`), { pivotTables })
    }
  }
}

const readBy = ({ engine }: ActionContext, sheet: number, row: number, column: number): readonly SheetArea[] =>
  engine.precedents({ sheet, row, column }).filter((area) => area.sheet === sheet)

function holdsNumbers({ cells }: Sheet, area: Area): boolean {
  let isFound = false
  cells.forEachIn(area, (row, column) => {
    isFound ||= cells.formula(row, column) !== 0 || typeof cells.value(row, column) === 'number'
  })
  return isFound
}

function addsUp(context: ActionContext, { key, cells }: Sheet, area: Area, list: SheetArea): boolean {
  let isFound = false
  cells.forEachIn(area, (row, column) => {
    isFound ||=
      cells.formula(row, column) > 0 &&
      readBy(context, key, row, column).some(({ top, bottom }) => top < bottom && bottom === list.bottom)
  })
  return isFound
}
