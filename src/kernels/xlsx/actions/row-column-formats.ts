/*
 * Rewrites the formats that whole columns and whole rows have of their own. Columns are stored as
 * spans: a change cuts the spans at the edges of its range, works column by column inside it, and
 * then joins equal neighbours again. Each row holds the number of a format in the workbook's
 * table, so a row change reads that format, adds the new one and stores its number. The two row
 * functions also gather the rows whose visibility turned and mark them as dirty in one step at the
 * end, while columns have no such step.
 */
import { type ColumnFormat, type RowFormat, type Sheet, WHOLE_SHEET } from '../store'
import type { ActionContext } from './context'

type ColumnPatch = Partial<Omit<ColumnFormat, 'first' | 'last'>>

/** Changes what columns have of their own; members that are undefined go. */
export function formatColumns(
  context: ActionContext,
  { key }: Sheet,
  first: number,
  last: number,
  change: (format: ColumnPatch, column: number) => ColumnPatch,
): void {
  const sheet = context.workbook.edit(key)
  const kept: ColumnFormat[] = []
  // The overlapped part of a span is spread over single columns, because the change may give each
  // column something else.
  const own = new Map<number, ColumnPatch>()
  for (const format of sheet.columns) {
    const { first: start, last: end, ...rest } = format
    if (end < first || start > last) {
      kept.push(format)
      continue
    }
    // What sticks out on either side keeps its old format: a change of columns 4 to 5 in a span
    // from 2 to 9 leaves 2 to 3 and 6 to 9.
    if (start < first) kept.push({ ...rest, first: start, last: first - 1 })
    if (end > last) kept.push({ ...rest, first: last + 1, last: end })
    for (let column = Math.max(start, first); column <= Math.min(end, last); column++) own.set(column, rest)
  }
  for (let column = first; column <= last; column++) {
    // The change also runs for columns without an entry, which start from an empty patch. A column
    // whose patch ends up empty gets no entry at all.
    const next = withoutUndefined(change(own.get(column) ?? {}, column))
    if (Object.keys(next).length) kept.push({ ...next, first: column, last: column })
  }
  sheet.columns = joinColumns(kept)
}

/** Neighbours with the same format as one entry, in order. */
export function joinColumns(columns: readonly ColumnFormat[]): ColumnFormat[] {
  const joined: ColumnFormat[] = []
  let key = ''
  for (const format of columns.toSorted((one, other) => one.first - other.first)) {
    const { first, last, ...rest } = format
    // The members are sorted so that two formats with the same members in another order still give
    // the same key.
    const nextKey = JSON.stringify(Object.entries(rest).sort())
    const before = joined.at(-1)
    // Spans join only where they touch: 0 to 3 and 4 to 4 become 0 to 4, while 0 to 3 and 5 to 5
    // stay apart.
    if (before && before.last === first - 1 && key === nextKey) joined[joined.length - 1] = { ...before, last }
    else joined.push(format)
    key = nextKey
  }
  return joined
}

export function columnFormatAt(sheet: Sheet, column: number): ColumnFormat | undefined {
  return sheet.columns.find(({ first, last }) => column >= first && column <= last)
}

/** Changes what rows have of their own; members that are undefined go. */
export function formatRows(
  context: ActionContext,
  { key }: Sheet,
  first: number,
  last: number,
  change: (format: RowFormat, row: number) => RowFormat,
): void {
  const { rowFormats } = context.workbook
  const { cells } = context.workbook.edit(key)
  const turned: number[] = []
  for (let row = first; row <= last; row++) {
    const before = rowFormats.get(cells.rowFormat(row))
    const next = withoutUndefined(change(before, row))
    cells.setRowFormat(row, rowFormats.add(next))
    if (next.hidden !== before.hidden) turned.push(row)
  }
  calculateRows(context, key, turned)
}

/** Subtotals can leave out rows that are hidden. */
function calculateRows({ workbook }: ActionContext, key: number, rows: readonly number[]): void {
  // One area covers everything from the first to the last of them, rows between that did not turn
  // included. The list must therefore be ascending, as both callers fill it.
  if (rows.length) workbook.dirty.addArea(key, { ...WHOLE_SHEET, top: rows[0]!, bottom: rows.at(-1)! })
}

/** The same where the change asks for nothing but what the row has: few formats serve all rows. */
export function formatRowsAlike(
  context: ActionContext,
  sheet: Sheet,
  first: number,
  last: number,
  change: (format: RowFormat) => RowFormat,
): void {
  const { rowFormats } = context.workbook
  const { cells } = context.workbook.edit(sheet.key)
  // From the number of an old format to that of its new one. The change runs once for each
  // distinct format, so it must not depend on the row.
  const changed = new Map<number, number>()
  const turned: number[] = []
  for (let row = first; row <= last; row++) {
    const format = cells.rowFormat(row)
    let next = changed.get(format)
    if (next === undefined) {
      changed.set(format, (next = rowFormats.add(withoutUndefined(change(rowFormats.get(format))))))
    }
    if (next === format) continue
    cells.setRowFormat(row, next)
    if (rowFormats.get(next).hidden !== rowFormats.get(format).hidden) turned.push(row)
  }
  calculateRows(context, sheet.key, turned)
}

/**
 * Members that are false go as well, so a line with "hidden: false" equals one that never had the
 * member, and its format can become empty. The record itself stays as it was.
 */
function withoutUndefined<T extends object>(record: T): T {
  const next = { ...record }
  for (const name of Object.keys(next) as (keyof T)[])
    if (next[name] === undefined || next[name] === false) delete next[name]
  return next
}
