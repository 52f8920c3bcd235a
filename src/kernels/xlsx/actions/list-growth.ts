import type { Steps } from '@/kernels/frame'
import { WIDEST_GAP } from '../formula'
import { type Area, contains, intersection, isFreeColumn, type Sheet, type SheetArea } from '../store'
import type { ActionContext } from './context'
import { followChange } from './follow-change'

/** A column of a list with a total below, and free cells between them. */
export interface OpenList {
  readonly list: SheetArea
  readonly free: Area
  readonly total: number
}

/** The lists at whose end cells are about to be written. A number that stands there already counts or not, as people want. */
export function openLists(context: ActionContext, sheet: Sheet, written: Area): readonly OpenList[] {
  const { cells, key } = sheet
  const found: OpenList[] = []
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
export function* growLists(context: ActionContext, { key }: Sheet, lists: readonly OpenList[]): Steps<void> {
  for (const { list, free, total } of lists) {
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
