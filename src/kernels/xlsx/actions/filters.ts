/*
 * Keeps the filters of a sheet and hides the rows that they refuse. A handler builds a new list of
 * filters, setFilters stores it in the sheet's settings, and filterRows then works out the
 * visibility of the rows from the stored list, so storing has to come first. A filter is known by
 * the name of its range, and its criteria by the column's offset from the left edge of that range.
 * Criteria from files take another way: lookedAtAnew has them evaluated before they are stored,
 * and rowTest merely looks up the hidden rows that came out.
 */
import {
  type AutoFilter,
  type CellValue,
  type FilterCondition,
  type FilterCriteria,
  filtersOf,
} from '@/spreadsheet/session/model'
import type { Steps } from '@/kernels/frame'
import { areaName, parseArea } from '../package/references'
import { filteredArea, filterOfTable } from '../package/sheet-filters'
import { cellColors } from '../query/column-contents'
import {
  type Area,
  bandsOf,
  CellError,
  formatScalar,
  intersection,
  LAST_ROW,
  PAGE_ROWS,
  type Scalar,
  type Sheet,
  type SheetTable,
  WHOLE_SHEET,
} from '../store'
import { type ActionContext, type ActionHandlers, areaOf, columnOf } from './context'
import { applyFileCriterion } from './file-criteria'
import { formatRows } from './row-column-formats'

export const filterHandlers: ActionHandlers = {
  *'filter.apply'({ sheet: reference, range, column, criteria, hasHeader = true }, context) {
    yield* context.calculateInSteps()
    const sheet = context.edit(reference)
    const given = areaOf(range)
    const table = sheet.tables.find((one) => areaName(one.area) === areaName(given))
    const area = table ? filteredArea(table) : given
    columnOf(area, column)
    const name = areaName(area)
    const known = filtersOf(sheet.settings)
    // A copy, so that the stored filter stays as it is while a column is set or, with empty
    // criteria, taken out.
    const columns = { ...known.find((filter) => filter.range === name)?.columns }
    if (Object.keys(criteria).length) columns[column] = criteria
    else delete columns[column]
    // Files have no filter for a table without headings.
    const isOfTable = (filtered: string) =>
      sheet.tables.some((table) => table.headerRows > 0 && areaName(filteredArea(table)) === filtered)
    // A table has a filter of its own, so that another one over some of its rows would hide them for good.
    const other = isOfTable(name) ? undefined : sheet.tables.find((table) => intersection(table.area, area))
    if (other) throw new Error(`The range overlaps the table "${other.name}"`)
    // The file would forget the filter of a table without buttons, but not the hidden rows.
    if (sheet.tables.some((one) => one.hidesFilter && areaName(filteredArea(one)) === name)) {
      sheet.tables = sheet.tables.map(({ hidesFilter, ...one }) =>
        hidesFilter && areaName(filteredArea(one)) !== name ? { ...one, hidesFilter } : one,
      )
    }
    // Each table has a filter of its own, and all other cells have one.
    const others = known.filter(
      (filter) =>
        filter.range !== name && (isOfTable(filter.range) ? Object.keys(filter.columns).length > 0 : isOfTable(name)),
    )
    // Filters that `others` leaves out are dropped: one on plain cells gives way to a new one on
    // plain cells, and a table's survives only if it has criteria. Rows that they hid show again,
    // as filterRows starts from the stored list.
    const next = yield* lookedAtAnew(context, sheet, { range: name, columns, ...(hasHeader ? {} : { hasHeader }) })
    setFilters(context, sheet, [next, ...others])
    return yield* filterRows(context, sheet)
  },

  *'filter.clear'({ sheet: reference, column, range }, context) {
    const sheet = context.edit(reference)
    const known = filtersOf(sheet.settings)
    if (!known.length) return 0
    yield* context.calculateInSteps()
    const next: AutoFilter[] = []
    for (const [index, filter] of known.entries()) {
      // Without a range, a column means that of the first filter alone, as an offset is another
      // column in another filter. Without either, all filters are cleared.
      const isMeant = range ? filter.range === areaName(areaOf(range)) : column === undefined || index === 0
      // The filter stays in the list even when no criteria are left; taking it out is up to
      // "filter.remove".
      const columns = column === undefined ? {} : { ...filter.columns }
      if (column !== undefined) delete columns[column]
      next.push(isMeant ? yield* lookedAtAnew(context, sheet, { ...filter, columns }) : filter)
    }
    setFilters(context, sheet, next)
    yield* filterRows(context, sheet)
    return 1
  },

  *'filter.remove'({ sheet: reference, range }, context) {
    const sheet = context.edit(reference)
    const known = filtersOf(sheet.settings)
    const left = range ? known.filter((filter) => filter.range !== areaName(areaOf(range))) : []
    if (left.length === known.length) return 0
    setFilters(context, sheet, left)
    yield* filterRows(context, sheet)
    return 1
  },
}

/** Takes the filter of a table away and shows its rows. */
export function* removeTableFilter(context: ActionContext, sheet: Sheet, table: SheetTable): Steps<void> {
  const filter = filterOfTable(sheet, table)
  if (!filter) return
  // Compared by identity, so filterOfTable has to give the very object that filtersOf lists.
  const left = filtersOf(sheet.settings).filter((one) => one !== filter)
  setFilters(context, sheet, left)
  yield* filterRows(context, sheet)
}

/** The first is the one that the sheet tells of. */
export function setFilters(context: ActionContext, sheet: Sheet, [autoFilter, ...others]: readonly AutoFilter[]): void {
  const otherFilters = others.length ? others : undefined
  if (!otherFilters && !sheet.settings.otherFilters) context.set(sheet, { autoFilter })
  else context.set(sheet, { autoFilter, otherFilters })
}

/** The cells below the header, as far as the sheet is used. */
function bodyOf({ range, hasHeader }: AutoFilter, { cells }: Sheet): Area | undefined {
  const area = parseArea(range)
  // Blocks bound the rows that can hold cells, which spares a range over whole columns its empty
  // rest. Without any block this is -1, and the body ends above its top.
  const last = cells.blocks.length * PAGE_ROWS - 1
  return area && { ...area, top: area.top + (hasHeader === false ? 0 : 1), bottom: Math.min(area.bottom, last) }
}

/** A filter whose criteria from files look at the cells as they are now. */
function* lookedAtAnew(context: ActionContext, sheet: Sheet, filter: AutoFilter): Steps<AutoFilter> {
  const columns = { ...filter.columns }
  const body = bodyOf(filter, sheet)
  for (const [offset, { foreign }] of Object.entries(columns)) {
    if (!foreign || !body) continue
    const column = body.left + Number(offset)
    const area = { ...body, left: column, right: column }
    columns[offset] = { foreign: yield* applyFileCriterion(context, sheet, area, foreign) }
  }
  return { ...filter, columns }
}

const ROWS_AT_ONCE = 65_536

/** Hides the rows that the sheet's filters don't let through, and shows those that it hid before. */
export function* filterRows(context: ActionContext, { key }: Sheet): Steps<number> {
  const sheet = context.workbook.edit(key)
  const filters = filtersOf(sheet.settings)
  const last = sheet.cells.blocks.length * PAGE_ROWS - 1
  // One flag for a row, shared by all filters: a single criterion that refuses the row hides it,
  // and it has to pass all of them to show.
  const hidden = new Uint8Array(last + 1)
  for (const filter of filters) {
    const body = bodyOf(filter, sheet)
    if (!body) continue
    for (const [offset, criteria] of Object.entries(filter.columns)) {
      const column = body.left + Number(offset)
      const accepts = rowTest(context, sheet, { ...body, left: column, right: column }, criteria)
      for (const [{ top, bottom }, done] of bandsOf(body)) {
        yield done
        for (let row = top; row <= bottom; row++) if (!hidden[row] && !accepts(row)) hidden[row] = 1
      }
    }
  }
  const { rowFormats, dirty } = context.workbook
  const { cells } = sheet
  /** By the number of a row format, the one with the other visibility. Few formats serve all rows. */
  const flipped = new Map<number, number>()
  let count = 0
  let first = 0
  let end = 0
  for (let row = 0; row <= Math.min(last, LAST_ROW); row++) {
    if (row % ROWS_AT_ONCE === 0) yield
    const format = cells.rowFormat(row)
    const isFiltered = rowFormats.get(format).filtered === true
    // Compared with what the row's format says now. Rows outside the reach of the filters have no
    // flag, so they show again if a filter hid them before.
    if (isFiltered === (hidden[row] === 1)) continue
    // The first row with a format goes through formatRows, and the number that it gets serves
    // later rows with that format. As the visibility is part of the format, one map holds both
    // directions.
    const known = flipped.get(format)
    if (known === undefined) {
      formatRows(context, sheet, row, row, (before) => ({ ...before, filtered: !isFiltered }))
      flipped.set(format, cells.rowFormat(row))
    } else cells.setRowFormat(row, known)
    if (!count++) first = row
    end = row
  }
  // Subtotals leave out rows that a filter hides, also in columns beside the filtered ones.
  if (count) dirty.addArea(key, { ...WHOLE_SHEET, top: first, bottom: end })
  // At least 1, so that "filter.apply" reports a change even when all rows stay as they were.
  return Math.max(count, 1)
}

/** Whether the value of a row's cell meets the criteria; `area` is the filtered part of one column. */
function rowTest(
  { workbook, looks, engine }: ActionContext,
  sheet: Sheet,
  area: Area,
  criteria: FilterCriteria,
): (row: number) => boolean {
  // Several kinds of criteria aren't combined: the first one present, in the order top, color,
  // conditions, foreign, values, decides alone.
  const column = area.left
  const { cells } = sheet
  if (criteria.top) {
    const { count, percent = false, direction = 'top' } = criteria.top
    const numbers: number[] = []
    // Ranks all rows of the column, also those that another column's criteria hide.
    for (let row = area.top; row <= area.bottom; row++) {
      const value = cells.value(row, column)
      if (typeof value === 'number') numbers.push(value)
    }
    numbers.sort((one, other) => (direction === 'top' ? other - one : one - other))
    // Ten percent of 25 numbers is 2.5, which is cut to 2; at least one is kept.
    const kept = Math.max(1, percent ? Math.floor((numbers.length * count) / 100) : count)
    // Rows equal to the limit all pass: the top 2 of 9, 7, 7 and 3 have the limit 7, which lets
    // three rows through. Without numbers the index is -1 and the limit undefined, so no row
    // passes.
    const limit = numbers[Math.min(kept, numbers.length) - 1]
    return (row) => {
      const value = cells.value(row, column)
      return typeof value === 'number' && limit !== undefined && (direction === 'top' ? value >= limit : value <= limit)
    }
  }
  if (criteria.color) {
    const { target, value } = criteria.color
    const colorAt = cellColors({ workbook, engine, looks }, sheet, column, target)
    const wanted = target === 'font' && value === 'none' ? '#000000' : value.toUpperCase()
    return (row) => colorAt(row).toUpperCase() === wanted
  }
  if (criteria.conditions) {
    const { conditions, conjunction = 'and' } = criteria
    const tests = conditions.map((condition) => conditionTest(condition))
    return (row) => {
      const value = cells.value(row, column)
      // A function, so that a value is formatted only when a test asks for it; comparisons by size
      // don't.
      const text = () => formatScalar(workbook, value, cells.style(row, column))
      return conjunction === 'or' ? tests.some((test) => test(value, text)) : tests.every((test) => test(value, text))
    }
  }
  if (criteria.foreign) {
    const hidden = new Set(criteria.foreign.hiddenRows)
    return (row) => !hidden.has(row)
  }
  if (!criteria.values) return () => true
  const values = new Set(criteria.values.map(comparable))
  /** Whether a text is among them; most texts come again and again. */
  const texts = new Map<string, boolean>()
  return (row) => {
    const value = cells.value(row, column)
    // Empty cells depend on includeBlanks alone, whatever the list of values holds.
    if (value === null || value === '') return criteria.includeBlanks === true
    if (typeof value !== 'string') return values.has(comparable(plain(value)))
    let isWanted = texts.get(value)
    if (isWanted === undefined) texts.set(value, (isWanted = values.has(comparable(value))))
    return isWanted
  }
}

const plain = (value: Scalar): CellValue => (value instanceof CellError ? value.text : value)
/**
 * Case doesn't count, but the text "5" stays apart from the number 5.
 */
const comparable = (value: CellValue) => (typeof value === 'string' ? `"${value.toLowerCase()}` : value)

/** Tests a value; texts compare without regard to case, with "*", "?" and "~". */
function conditionTest({ operator, value: wanted }: FilterCondition): (value: Scalar, text: () => string) => boolean {
  if (operator === 'equal' || operator === 'notEqual') {
    const isWanted = equalTest(wanted)
    // The plain opposite, so empty cells pass "notEqual" with a text.
    return operator === 'equal' ? isWanted : (value, text) => !isWanted(value, text)
  }
  if (operator === 'contains' || operator === 'notContains' || operator === 'beginsWith' || operator === 'endsWith') {
    const pattern = wildcardSource(String(wanted ?? ''))
    const expression = new RegExp(
      `${operator === 'beginsWith' ? '^' : ''}${pattern}${operator === 'endsWith' ? '$' : ''}`,
      'isu',
    )
    // Values other than texts are searched as they are displayed: 0.5 shown as 50% contains "50".
    return (value, text) => expression.test(typeof value === 'string' ? value : text()) === (operator !== 'notContains')
  }
  const order = (value: Scalar): number | undefined => {
    // Numbers compare only with numbers and texts with texts. Any other pair, such as a text with
    // a wanted 5, has no order and fails all four comparisons.
    if (typeof value === 'number' && typeof wanted === 'number') return value - wanted
    if (typeof value !== 'string' || typeof wanted !== 'string') return undefined
    // With "accent", "a" equals "A" but not "á".
    return value.localeCompare(wanted, undefined, { sensitivity: 'accent' })
  }
  return (value) => {
    const difference = order(value)
    if (difference === undefined) return false
    if (operator === 'greaterThan') return difference > 0
    if (operator === 'greaterThanOrEqual') return difference >= 0
    return operator === 'lessThan' ? difference < 0 : difference <= 0
  }
}

function equalTest(wanted: FilterCondition['value']): (value: Scalar, text: () => string) => boolean {
  if (wanted === null || wanted === '') return (value) => value === null || value === ''
  if (typeof wanted !== 'string') return (value) => value === wanted
  const expression = new RegExp(`^${wildcardSource(wanted)}$`, 'isu')
  // Empty cells are ruled out first, as a wanted "*" matches any text, even one without
  // characters.
  return (value, text) => value !== null && expression.test(typeof value === 'string' ? value : text())
}

/** A regular expression for a text in which "*" stands for any text, "?" for a character and "~" makes both plain. */
export function wildcardSource(text: string): string {
  // "5~*a*" becomes "5\*a.*": the marked star is plain, the last one stands for any text. A
  // doubled "~" gets a backslash at first, which the last replacement takes off, because the u
  // flag used above allows none before "~".
  return text
    .replace(/~([*?~])|[\\^$.*+?()[\]{}|/-]/g, (mark, plainMark: string | undefined) => {
      if (plainMark) return `\\${plainMark}`
      return mark === '*' ? '.*' : mark === '?' ? '.' : `\\${mark}`
    })
    .replaceAll('\\~', '~')
}
