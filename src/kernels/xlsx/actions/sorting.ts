import { type Area, CellError, intersection, type Scalar, type Sheet } from '../store'
import { type ActionContext, type ActionHandlers, areaOf } from './context'
import { copyCell, WHOLE_CELL } from './copy'

export const sortingHandlers: ActionHandlers = {
  'range.sort'({ sheet: reference, range, keys, hasHeader = false, matchCase = false }, context) {
    context.calculate()
    const area = bodyOf(context.sheet(reference), areaOf(range), hasHeader)
    const sheet = context.sheet(reference)
    refuseSolid(sheet, area)
    const rows = visibleRows(context, sheet, area)
    const collator = new Intl.Collator(context.workbook.content.locale.locale, {
      sensitivity: matchCase ? 'variant' : 'accent',
    })
    const columns = keys.map(({ column, direction }) => ({
      values: rows.map((row) => sheet.cells.value(row, area.left + column)),
      isDescending: direction === 'descending',
    }))
    const order = rows.map((_, index) => index)
    order.sort((one, other) => {
      for (const { values, isDescending } of columns) {
        const difference = compareValues(values[one]!, values[other]!, isDescending, collator)
        if (difference) return difference
      }
      return one - other
    })
    return arrangeRows(
      context,
      reference,
      area,
      rows,
      order.map((index) => rows[index]!),
    )
  },

  'range.removeDuplicates'({ sheet: reference, range, columns, hasHeader = false, matchCase = false }, context) {
    context.calculate()
    const sheet = context.sheet(reference)
    const area = bodyOf(sheet, areaOf(range), hasHeader)
    refuseSolid(sheet, area)
    const rows = Array.from({ length: area.bottom - area.top + 1 }, (_, offset) => area.top + offset)
    const { duplicates } = findDuplicates(sheet, area, columns, matchCase)
    const removed = new Set(duplicates)
    const kept = rows.filter((row) => !removed.has(row))
    if (removed.size) arrangeRows(context, reference, area, rows, kept)
    return { count: removed.size, result: { removed: removed.size, remaining: kept.length } }
  },
}

/** The rows below a header, as far as there are cells. */
export function bodyOf(sheet: Sheet, area: Area, hasHeader: boolean): Area {
  const used = sheet.cells.usedArea()
  return { ...area, top: area.top + (hasHeader ? 1 : 0), bottom: Math.min(area.bottom, used?.bottom ?? area.top) }
}

/** Rows that are equal in the given columns: groups in order, and all but the first row of each. */
export function findDuplicates(
  sheet: Sheet,
  area: Area,
  columns: readonly number[],
  matchCase: boolean,
): { readonly groups: { values: Scalar[]; rows: number[] }[]; readonly duplicates: number[] } {
  const groups = new Map<string, { values: Scalar[]; rows: number[] }>()
  const duplicates: number[] = []
  for (let row = area.top; row <= area.bottom; row++) {
    const values = columns.map((column) => sheet.cells.value(row, area.left + column))
    const key = JSON.stringify(
      values.map((value) => {
        if (value instanceof CellError) return { error: value.text }
        return typeof value === 'string' && !matchCase ? value.toLowerCase() : value
      }),
    )
    const group = groups.get(key)
    if (group) {
      group.rows.push(row)
      duplicates.push(row)
    } else groups.set(key, { values, rows: [row] })
  }
  return { groups: [...groups.values()].filter(({ rows }) => rows.length > 1), duplicates }
}

function refuseSolid(sheet: Sheet, area: Area): void {
  if (sheet.merges.some((merge) => intersection(merge, area)))
    throw new Error('The range holds merged cells: separate them first')
  if ([...sheet.arrays.values()].some((array) => intersection(array, area)))
    throw new Error('You can’t change part of an array')
}

function visibleRows({ workbook }: ActionContext, sheet: Sheet, area: Area): number[] {
  const rows: number[] = []
  for (let row = area.top; row <= area.bottom; row++) {
    const { hidden, filtered } = workbook.rowFormats.get(sheet.cells.rowFormat(row))
    if (!hidden && !filtered) rows.push(row)
  }
  return rows
}

/** Numbers, texts, booleans, errors; blanks come last in both directions. */
function compareValues(one: Scalar, other: Scalar, isDescending: boolean, collator: Intl.Collator): number {
  const blank = (value: Scalar) => value === null || value === ''
  if (blank(one) || blank(other)) return Number(blank(one)) - Number(blank(other))
  const rank = (value: Scalar) =>
    typeof value === 'number' ? 0 : typeof value === 'string' ? 1 : typeof value === 'boolean' ? 2 : 3
  let difference = rank(one) - rank(other)
  if (!difference) {
    if (typeof one === 'string') difference = collator.compare(one, other as string)
    else if (!(one instanceof CellError)) difference = Number(one) - Number(other)
  }
  return isDescending ? -difference : difference
}

/** Puts the cells of some rows into others, in order; what gets none is emptied. */
function arrangeRows(
  context: ActionContext,
  reference: string,
  area: Area,
  targets: readonly number[],
  sources: readonly number[],
): number {
  context.workbook.keep()
  const from = context.sheet(reference)
  const to = context.edit(reference)
  let count = 0
  targets.forEach((row, index) => {
    const source = sources[index]
    if (source === row) return
    count++
    for (let column = area.left; column <= area.right; column++) {
      if (source !== undefined) {
        if (from.cells.isPopulated(source, column) || from.cells.isPopulated(row, column)) {
          copyCell(context, from, source, column, to, row, column, WHOLE_CELL)
        }
      } else if (from.cells.isPopulated(row, column)) {
        to.cells.setFormula(row, column, 0)
        to.cells.setValue(row, column, null)
        to.cells.setExtras(row, column, undefined)
        context.workbook.dirty.add(to.key, row, column)
      }
    }
  })
  return count
}
