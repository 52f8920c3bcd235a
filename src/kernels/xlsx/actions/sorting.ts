import type { Steps } from '@/kernels/frame'
import { filtersOf, MOST_NEW_COLUMNS } from '@/spreadsheet/session/model'
import { areaName, cellName, columnName, parseArea } from '../package/references'
import {
  type Area,
  arrangeRows,
  CellError,
  contains,
  EMPTIED,
  intersection,
  isFreeColumn,
  type Scalar,
  type Sheet,
} from '../store'
import { withSortedRows } from '../cell-moves'
import { WIDEST_GAP } from '../formula'
import { occupiedAreas } from '../pivots/built-pivot'
import { followRows } from './automatic-heights'
import { type ActionContext, type ActionHandlers, areaOf, cellOf, columnOf } from './context'
import { filterRows } from './filters'
import { isFiltered } from './formats'
import { cutRanges } from './rules'
import { changeCells } from './structure'

export const sortingHandlers: ActionHandlers = {
  *'range.sort'({ sheet: reference, range, keys, hasHeader = false, matchCase = false, keepsRecords }, context) {
    yield* context.calculateInSteps()
    const sheet = context.sheet(reference)
    const area = bodyOf(sheet, areaOf(range), hasHeader)
    refuseSolid(sheet, area)
    if (keepsRecords) refuseTorn(sheet, area)
    const rows = visibleRows(context, sheet, area)
    const collator = new Intl.Collator(context.workbook.content.locale.locale, {
      sensitivity: matchCase ? 'variant' : 'accent',
    })
    const columns: SortKeys[] = []
    for (const { column, direction } of keys) {
      columns.push(yield* sortKeysOf(sheet, rows, columnOf(area, column), direction === 'descending', collator))
    }
    const order = yield* sortInSteps(rows.length, (one, other) => {
      for (const { ranks, values } of columns) {
        const difference = ranks[one]! - ranks[other]! || values[one]! - values[other]!
        if (difference) return difference
      }
      return one - other
    })
    refuseShortTotals(context, sheet, area, rows, order)
    if (order.some((source, index) => source !== index)) {
      for (const { column } of keys) refuseCounting(context, sheet, area, columnOf(area, column))
    }
    let reach = area.right
    while (reach < area.right + MOST_NEW_COLUMNS && isFreeColumn(sheet, area, reach + 1)) reach++
    return yield* moveRows(context, reference, area, rows, (index) => rows[order[index]!]!, reach)
  },

  *'range.removeDuplicates'(
    { sheet: reference, range, columns, hasHeader = false, matchCase = false, onlyShown = false, keepsRecords },
    context,
  ) {
    yield* context.calculateInSteps()
    const sheet = context.sheet(reference)
    const area = bodyOf(sheet, areaOf(range), hasHeader)
    refuseSolid(sheet, area)
    if (keepsRecords) refuseTorn(sheet, area)
    const rows = Int32Array.from({ length: area.bottom - area.top + 1 }, (_, offset) => area.top + offset)
    const isLeftOut = (row: number) => onlyShown && isFiltered(context, sheet, row)
    const { duplicates } = yield* findDuplicates(sheet, area, columns, matchCase, isLeftOut)
    const removed = new Set(duplicates)
    const kept = rows.filter((row) => !removed.has(row))
    if (removed.size) {
      yield* moveRows(context, reference, area, rows, (index) => kept[index] ?? EMPTIED)
      const emptied = { ...area, top: area.top + kept.length }
      yield* endLooks(context.workbook.edit(sheet.key), emptied)
      endColours(context, sheet.key, emptied)
      yield* shortenTable(context, sheet.key, area, removed.size)
      // Records of rows that it hides may have come into shown ones.
      if (filtersOf(sheet.settings).length) yield* filterRows(context, sheet)
    }
    return { count: removed.size, result: { removed: removed.size, remaining: kept.length } }
  },
}

/** Emptied rows at the end of a list look like what lies below it, unless something stands right there. */
function* endLooks({ cells }: Sheet, emptied: Area): Steps<void> {
  const { left, bottom } = emptied
  const right = Math.min(emptied.right, cells.usedArea()?.right ?? left)
  const looks: number[] = []
  for (let column = left; column <= right; column++) {
    if (cells.value(bottom + 1, column) !== null || cells.formula(bottom + 1, column)) return
    looks.push(cells.style(bottom + 1, column))
  }
  for (let row = emptied.top; row <= bottom; row++) {
    if (row % ROWS_AT_ONCE === 0) yield
    for (const [index, look] of looks.entries()) {
      if (cells.style(row, left + index) !== look) cells.setStyle(row, left + index, look)
    }
  }
}

/** Colours by rule that end with a list still do: what is written below it later, such as a total, isn't one of its values. */
function endColours(context: ActionContext, key: number, emptied: Area): void {
  const sheet = context.workbook.sheet(key)!
  const isOwn = ({ left, right, bottom }: Area) =>
    bottom === emptied.bottom && left >= emptied.left && right <= emptied.right
  const ends = sheet.settings.conditionalFormatting
    .flatMap(({ ranges }) => ranges.flatMap((range) => parseArea(range) ?? []))
    .filter(isOwn)
  cutRanges(
    context,
    sheet,
    ends.map(({ left, right }) => ({ ...emptied, left, right })),
    'conditionalFormatting',
  )
}

/** Takes the emptied rows at the end of an area from the table whose rows it holds. */
function* shortenTable(context: ActionContext, key: number, area: Area, count: number): Steps<void> {
  const sheet = context.workbook.edit(key)
  const table = sheet.tables.find(
    ({ area: { left, right, bottom }, totalsRows }) =>
      left === area.left && right === area.right && bottom - totalsRows === area.bottom,
  )
  if (!table) return
  const emptied = { ...area, top: area.bottom - count + 1 }
  if (table.totalsRows) yield* changeCells(context, key, [emptied], 'row', 'delete')
  else {
    const next = { ...table, area: { ...table.area, bottom: emptied.top - 1 } }
    sheet.tables = sheet.tables.map((one) => (one === table ? next : one))
  }
}

/** The rows below a header, as far as there are cells. The headings of a table always are one. */
export function bodyOf(sheet: Sheet, area: Area, hasHeader: boolean): Area {
  const used = sheet.cells.usedArea()
  const hasHeadings = sheet.tables.some(
    ({ headerRows, area: table }) => headerRows > 0 && table.top === area.top && intersection(table, area),
  )
  return {
    ...area,
    top: area.top + (hasHeader || hasHeadings ? 1 : 0),
    bottom: Math.min(area.bottom, used?.bottom ?? area.top),
  }
}

/** Rows that are equal in the given columns: groups in order, and all but the first row of each. */
export function* findDuplicates(
  sheet: Sheet,
  area: Area,
  columns: readonly number[],
  matchCase: boolean,
  isLeftOut: (row: number) => boolean,
): Steps<{ readonly groups: { values: Scalar[]; rows: number[] }[]; readonly duplicates: number[] }> {
  const groups = new Map<string, { values: Scalar[]; rows: number[] }>()
  const duplicates: number[] = []
  const places = columns.map((column) => columnOf(area, column))
  for (let row = area.top; row <= area.bottom; row++) {
    if (row % ROWS_AT_ONCE === 0) yield
    if (isLeftOut(row)) continue
    const values = places.map((column) => sheet.cells.value(row, column))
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
  const merge = sheet.merges.find((one) => intersection(one, area))
  if (merge) throw new Error(`The range holds merged cells: separate ${areaName(merge)} first`)
  if ([...sheet.arrays.values()].some((array) => intersection(array, area)))
    throw new Error('The range holds an array: make it values first')
  const pivot = sheet.settings.pivotTables.find((table) => occupiedAreas(table).some((one) => intersection(one, area)))
  if (pivot) throw new Error(`The cells belong to the pivot table "${pivot.name}"`)
}

/** Tables whose rows would come apart, because the area has only some of their columns. */
function refuseTorn(sheet: Sheet, area: Area): void {
  const torn = sheet.tables.find(
    ({ area: table }) => intersection(table, area) && (table.left < area.left || table.right > area.right),
  )
  if (!torn) return
  const [first, last] = [columnName(torn.area.left), columnName(torn.area.right)]
  throw new Error(`The rows of table ${torn.name} would come apart: its columns go from ${first} to ${last}`)
}

/** Totals of sections would add up other rows afterwards. */
function refuseTotals({ engine, workbook }: ActionContext, { key, cells }: Sheet, area: Area): void {
  const isTotal = new Map<number, boolean>()
  cells.forEachIn(area, (row, column) => {
    const formula = cells.formula(row, column)
    if (formula <= 0) return
    if (!isTotal.has(formula)) isTotal.set(formula, TOTAL.test(workbook.formulas.get(formula).source))
    if (!isTotal.get(formula)) return
    const isAmong = engine
      .precedents({ sheet: key, row, column })
      .some((one) => one.sheet === key && one.left === column && one.right === column && intersection(one, area))
    if (isAmong) throw new Error(`${cellName(row, column)} adds up rows that would move`)
  })
}

/** A total right below that leaves out the first or last rows, such as headings, would add up other ones afterwards. */
function refuseShortTotals(
  { engine, workbook }: ActionContext,
  { key, cells }: Sheet,
  area: Area,
  rows: Int32Array,
  order: Int32Array,
): void {
  const below = { ...area, top: area.bottom + 1, bottom: area.bottom + 1 + WIDEST_GAP }
  cells.forEachIn(below, (row, column) => {
    const formula = cells.formula(row, column)
    if (formula <= 0 || !TOTAL.test(workbook.formulas.get(formula).source)) return
    const [read, ...more] = engine.precedents({ sheet: key, row, column })
    if (!read || more.length || read.sheet !== key || read.left !== column || read.right !== column) return
    if (read.top > area.top + WIDEST_GAP || read.bottom < area.bottom - WIDEST_GAP) return
    const isRead = (place: number) => place >= read.top && place <= read.bottom
    const isOther = rows.some((place, index) => {
      const source = rows[order[index]!]!
      return !isRead(place) && isRead(source) && cells.value(place, column) !== cells.value(source, column)
    })
    if (isOther) throw new Error(`${cellName(row, column)} adds up only some of the rows that would move`)
  })
}
/** What counts on from the row above, as dates do, would say something else in its new place, and be in no order. */
function refuseCounting({ engine }: ActionContext, { key, cells }: Sheet, area: Area, column: number): void {
  const isAlone = new Set<number>()
  cells.forEachIn({ ...area, left: column, right: column }, (row) => {
    const formula = cells.formula(row, column)
    if (formula <= 0 || isAlone.has(formula)) return
    const own = engine
      .precedents({ sheet: key, row, column })
      .filter((one) => one.sheet === key && one.left <= column && one.right >= column)
    if (!own.length) isAlone.add(formula)
    const isAmong = own.some(({ top, bottom }) => top <= area.bottom && bottom >= area.top)
    if (isAmong) throw new Error(`${cellName(row, column)} counts on from rows that would move`)
  })
}

/**
 * A formula that reads other rows of its list would read different ones in its new place. Where the same formula stood
 * already, as in a column of balances, it reads the row above as it should.
 */
function* refuseOtherRows(
  { engine }: ActionContext,
  { key, cells }: Sheet,
  area: Area,
  sources: Int32Array,
): Steps<void> {
  const right = Math.min(area.right, cells.usedArea()?.right ?? area.left)
  const readsOwnRow = new Set<number>()
  for (const [index, row] of sources.entries()) {
    if (index % ROWS_AT_ONCE === 0) yield
    const place = area.top + index
    if (row === place || row === EMPTIED) continue
    for (let { left: column } = area; column <= right; column++) {
      const formula = cells.formula(row, column)
      if (formula <= 0 || readsOwnRow.has(formula) || formula === cells.formula(place, column)) continue
      const others = engine
        .precedents({ sheet: key, row, column })
        .filter((one) => one.sheet === key && (one.top !== row || one.bottom !== row))
      if (!others.length) readsOwnRow.add(formula)
      const isAmong = others.some((one) => {
        const isWhole = one.top <= area.top && one.bottom >= area.bottom
        return !isWhole && intersection(one, area)
      })
      if (isAmong) throw new Error(`${cellName(row, column)} is calculated from rows that would move`)
    }
  }
}

const TOTAL = /^(?:SUM|SUBTOTAL)\([^()]*\)$/i

function visibleRows({ workbook }: ActionContext, sheet: Sheet, area: Area): Int32Array {
  const rows = new Int32Array(Math.max(0, area.bottom - area.top + 1))
  let count = 0
  for (let row = area.top; row <= area.bottom; row++) {
    const { hidden, filtered } = workbook.rowFormats.get(sheet.cells.rowFormat(row))
    if (!hidden && !filtered) rows[count++] = row
  }
  return rows.subarray(0, count)
}

/** Numbers by which rows are compared: first the kinds of their values, then the values. */
interface SortKeys {
  readonly ranks: Int8Array
  readonly values: Float64Array
}

const ROWS_AT_ONCE = 16_384

/** Numbers, texts, booleans, errors; blanks come last in both directions. */
function* sortKeysOf(
  sheet: Sheet,
  rows: Int32Array,
  column: number,
  isDescending: boolean,
  collator: Intl.Collator,
): Steps<SortKeys> {
  const [ranks, values] = [new Int8Array(rows.length), new Float64Array(rows.length)]
  const texts = new Map<string, number>()
  const sign = isDescending ? -1 : 1
  for (let index = 0; index < rows.length; index++) {
    if (index % ROWS_AT_ONCE === 0) yield
    const value = sheet.cells.value(rows[index]!, column)
    if (value === null || value === '') ranks[index] = 5
    else if (typeof value === 'number') [ranks[index], values[index]] = [sign, value * sign]
    else if (typeof value === 'string') {
      let number = texts.get(value)
      if (number === undefined) texts.set(value, (number = texts.size))
      ranks[index] = 2 * sign
      values[index] = number
    } else if (typeof value === 'boolean') [ranks[index], values[index]] = [3 * sign, Number(value) * sign]
    else ranks[index] = 4 * sign
  }
  if (!texts.size) return { ranks, values }
  const list = [...texts.keys()]
  const order = yield* sortInSteps(list.length, (one, other) => collator.compare(list[one]!, list[other]!))
  // Texts that only differ in what doesn't count are equal.
  const places = new Float64Array(list.length)
  for (let index = 1; index < order.length; index++) {
    if (index % ROWS_AT_ONCE === 0) yield
    const isSame = collator.compare(list[order[index - 1]!]!, list[order[index]!]!) === 0
    places[order[index]!] = places[order[index - 1]!]! + (isSame ? 0 : 1)
  }
  for (let index = 0; index < rows.length; index++) {
    if (ranks[index] === 2 * sign) values[index] = places[values[index]!]! * sign
  }
  return { ranks, values }
}

const SORTED_AT_ONCE = 2048

/** The numbers from 0 to `length` − 1 in order; equal ones keep theirs. */
function* sortInSteps(length: number, compare: (one: number, other: number) => number): Steps<Int32Array> {
  let sorted = Int32Array.from({ length }, (_, index) => index)
  for (let from = 0; from < length; from += SORTED_AT_ONCE) {
    sorted.subarray(from, from + SORTED_AT_ONCE).sort(compare)
    yield
  }
  let merged = new Int32Array(length)
  for (let width = SORTED_AT_ONCE; width < length; width *= 2) {
    for (let from = 0; from < length; from += 2 * width) {
      const [middle, end] = [Math.min(from + width, length), Math.min(from + 2 * width, length)]
      let [left, right] = [from, middle]
      for (let at = from; at < end; at++) {
        if (at % ROWS_AT_ONCE === 0) yield
        const takesLeft = left < middle && (right >= end || compare(sorted[left]!, sorted[right]!) <= 0)
        merged[at] = sorted[takesLeft ? left++ : right++]!
      }
    }
    ;[sorted, merged] = [merged, sorted]
  }
  return sorted
}

/**
 * Puts cells of the area into other rows: those of `sourceOf(i)` into the i-th of `targets`. What others write meanwhile
 * goes along, up to the column `reach`, such as new columns of the list.
 */
function* moveRows(
  context: ActionContext,
  reference: string,
  area: Area,
  targets: Int32Array,
  sourceOf: (index: number) => number,
  reach = area.right,
): Steps<number> {
  const sources = Int32Array.from({ length: Math.max(0, area.bottom - area.top + 1) }, (_, offset) => area.top + offset)
  let count = 0
  for (const [index, row] of targets.entries()) {
    const source = sourceOf(index)
    if (source !== row) count++
    sources[row - area.top] = source
  }
  if (!count) return 0
  refuseTotals(context, context.sheet(reference), area)
  yield* refuseOtherRows(context, context.sheet(reference), area, sources)
  const readers = yield* readersOfOthers(context, context.sheet(reference), area)
  const { key } = context.edit(reference)
  const { moves } = context.workbook.content
  const sorted = { area: { ...area, right: reach, sheet: key }, last: area.right, sources }
  context.workbook.change({ moves: withSortedRows(moves, sorted, context.token) })
  yield* context.workbook.replaceCellsInSteps(key, (cells, owner) =>
    arrangeRows(cells, owner, area.top, sources, area.left, area.right),
  )
  yield* keepOthers(context, key, area, sources, readers, reach)
  yield* followRows(context, context.workbook.edit(key), area.top, sources)
  moveComments(context, key, area, sources)
  moveNames(context, key, area, sources)
  context.workbook.dirty.addArea(key, area)
  return count
}

/** The rows, from the first to the last one, in which a formula stands. */
type Rows = readonly [first: number, last: number]

/** Formulas of the area that read more of their sheet than its cells in their own row, by their numbers. */
function* readersOfOthers(
  { engine }: ActionContext,
  { key, cells }: Sheet,
  area: Area,
): Steps<ReadonlyMap<number, Rows>> {
  const right = Math.min(area.right, cells.usedArea()?.right ?? area.left)
  const readers = new Map<number, Rows | undefined>()
  for (let { top: row } = area; row <= area.bottom; row++) {
    if ((row - area.top) % ROWS_AT_ONCE === 0) yield
    for (let { left: column } = area; column <= right; column++) {
      const formula = cells.formula(row, column)
      if (formula <= 0) continue
      const known = readers.get(formula)
      if (known) readers.set(formula, [known[0], row])
      if (readers.has(formula)) continue
      const reads = engine
        .precedents({ sheet: key, row, column })
        .some((one) => one.sheet === key && !(one.top === row && one.bottom === row && intersection(one, area)))
      readers.set(formula, reads ? [row, row] : undefined)
    }
  }
  return new Map([...readers].flatMap(([formula, rows]) => (rows ? [[formula, rows]] : [])))
}

/**
 * Whether cells that a formula reads stay where they are while the rows of an area are sorted. Where the same formula stands
 * in other rows and reads some of those, as a column of balances does, it is about the rows above or below.
 */
function staysBeside(area: Area, row: number, [first, last]: Rows): (read: Area) => boolean {
  return (read) => {
    if (read.left > area.right || read.right < area.left) return true
    const [height, length] = [read.bottom - read.top, area.bottom - area.top]
    const [from, to] = [read.top + first - row, read.top + last - row]
    const isAmong = (top: number, bottom: number) => Math.max(from, top) <= Math.min(to, bottom)
    // Whoever reads all rows goes on doing so.
    if (height < length) return !isAmong(area.top - height, area.bottom)
    return !isAmong(area.top - height, area.bottom - height - 1) && !isAmong(area.top + 1, area.bottom)
  }
}

/** Rows go on reading what they read elsewhere, such as the total of their department. */
function* keepOthers(
  { workbook, engine }: ActionContext,
  key: number,
  area: Area,
  sources: Int32Array,
  readers: ReadonlyMap<number, Rows>,
  reach: number,
): Steps<void> {
  const { cells } = workbook.edit(key)
  // Columns that are still free may become the list's.
  const list = { ...area, right: reach }
  const right = Math.min(area.right, cells.usedArea()?.right ?? area.left)
  for (const [index, source] of sources.entries()) {
    if (index % ROWS_AT_ONCE === 0) yield
    const row = area.top + index
    if (source === row || source === EMPTIED) continue
    for (let { left: column } = area; column <= right; column++) {
      const formula = cells.formula(row, column)
      if (formula <= 0) continue
      const rows = readers.get(formula)
      const stays = rows && staysBeside(list, source, rows)
      const kept = engine.sorted(formula, { sheet: key, row: source, column }, { sheet: key, row, column }, stays)
      if (kept !== formula) cells.setFormula(row, column, kept)
    }
  }
}

/** Comments go with their rows, as notes do, and so do the values that scenarios have for their cells. */
function moveComments(context: ActionContext, key: number, area: Area, sources: Int32Array): void {
  const sheet = context.workbook.sheet(key)!
  const { threadedComments, scenarios } = sheet.settings
  const addressOf = (address: string): string | undefined => {
    const { row, column } = cellOf(address)
    if (!contains(area, row, column)) return address
    const index = sources.indexOf(row)
    return index < 0 ? undefined : cellName(area.top + index, column)
  }
  const moved = threadedComments.flatMap((comment) => {
    const address = addressOf(comment.address)
    if (address === comment.address) return [comment]
    return address === undefined ? [] : [{ ...comment, address }]
  })
  if (moved.some((comment, index) => comment !== threadedComments[index]) || moved.length < threadedComments.length) {
    context.set(sheet, { threadedComments: moved })
  }
  if (!scenarios) return
  const followed = scenarios.flatMap((scenario) => {
    const values = Object.entries(scenario.values).flatMap(([address, value]) => {
      const next = addressOf(address)
      return next === undefined ? [] : [[next, value] as const]
    })
    return values.length ? [{ ...scenario, values: Object.fromEntries(values) }] : []
  })
  context.set(sheet, { scenarios: followed.length ? followed : undefined })
}

/**
 * Names that say what their row says, such as Fee_a_month beside "Fee a month", go on being about that row. Others may mean
 * the place, such as the first one of a list.
 */
function moveNames(context: ActionContext, key: number, area: Area, sources: Int32Array): void {
  const { workbook, engine } = context
  const { cells } = workbook.sheet(key)!
  const right = Math.min(area.right, cells.usedArea()?.right ?? area.left)
  const place = { sheet: key, row: 0, column: 0 }
  const lettersOf = (text: string) => text.toLowerCase().replaceAll(/[^\p{L}\p{M}\p{N}]/gu, '')
  const { names } = workbook.content
  const moved = names.map((one) => {
    const [read, ...others] = engine.references(one.source, place) ?? []
    if (!read || others.length || read.sheet !== key || read.top !== read.bottom) return one
    if (!contains(area, read.top, read.left) || read.right > area.right) return one
    const row = area.top + sources.indexOf(read.top)
    if (row < area.top || row === read.top) return one
    const called = lettersOf(one.name)
    for (let column = area.left; column <= right; column++) {
      const label = column >= read.left && column <= read.right ? null : cells.value(row, column)
      if (typeof label !== 'string' || lettersOf(label) !== called) continue
      const change = { type: 'move', source: read, target: { sheet: key, row, column: read.left } } as const
      return { ...one, source: engine.adjustSource(one.source, place, change).formula }
    }
    return one
  })
  if (moved.some((one, index) => one !== names[index])) workbook.change({ names: moved })
}
