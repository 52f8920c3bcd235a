/*
 * Defines how a table is held as typed data and checks that such data holds together.
 * `validateTableDataset` works from the outside in: shape, row keys and columns first, then each
 * row with its ancestors and cells, and the merges last. One `TableBudget` is handed through these
 * checks and adds up their work, so that big input ends in an error instead of running on. Values
 * are compared by their type, and `canonicalHash` turns data into a short fingerprint.
 */
import { BoundedDecimal } from './decimal'
import { invalidTable, tableError } from './table-error'

/** One value of a table's data. An error is what a calculation came to, such as "DIV_ZERO". */
export type TypedValue =
  | null
  | boolean
  | string
  | { readonly decimal: string }
  | { readonly date: string }
  | { readonly error: string }

export const columnTypes = ['string', 'decimal', 'boolean', 'date'] as const
export type ColumnType = (typeof columnTypes)[number]

export interface TableColumn {
  readonly key: string
  readonly type: ColumnType
  readonly label: string
  /** The texts of stacked header cells. */
  readonly headerPath?: readonly string[]
}

/** A cell that another one was made from. */
export interface CellOrigin {
  readonly dataset: string
  readonly row: string
  readonly column: string
}

export interface DatasetCell {
  readonly value: TypedValue
  /** As the document shows it. */
  readonly display: string
  readonly origins: readonly CellOrigin[]
  /** The cell of the document whose content it stands for. */
  readonly contentKey?: string
}

export interface DatasetRow {
  readonly key: string
  /**
   * The key of another row in the same dataset. Going from parent to parent has to end at a row
   * without one.
   */
  readonly parent?: string
  readonly kind?: string
  readonly cells: Readonly<Record<string, DatasetCell>>
}

export interface MergeRegion {
  readonly rows: readonly string[]
  readonly columns: readonly string[]
}

/** A table as typed data: keyed rows with one cell for each column. */
export interface TableDataset {
  readonly version: 1
  readonly key: string
  /** The document's revision that it was taken from. */
  readonly sourceVersion: string
  readonly columns: readonly TableColumn[]
  readonly rows: readonly DatasetRow[]
  readonly merges?: readonly MergeRegion[]
}

const LONGEST_TEXT = 100_000
const LONGEST_LABEL = 1000
const MOST_HEADERS = 12
/**
 * Has 1 to 200 characters and can't start with a dot or hyphen. Neither '/' nor ':' is allowed, so
 * keys joined by one of them stay distinct.
 */
const KEY = /^[A-Za-z0-9_][A-Za-z0-9_.-]{0,199}$/
const DATE = /^\d{4}-\d{2}-\d{2}(?:T\d{2}:\d{2}:\d{2}(?:\.\d{1,3})?Z)?$/

export function assertTableKey(key: unknown): void {
  if (typeof key !== 'string' || !KEY.test(key)) throw invalidTable('Invalid table key.', { key })
}

const isObject = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

export function isTableDate(text: unknown): text is string {
  if (typeof text !== 'string' || !DATE.test(text)) return false
  const time = Date.parse(text)
  // `toISOString` throws on an invalid time, hence the finite check first. Writing the day back
  // catches dates that roll over: if 2023-02-30 is parsed as 2 March, it comes back as 2023-03-02
  // and differs. T24:00:00Z fails likewise, as it belongs to the next day.
  return Number.isFinite(time) && new Date(time).toISOString().slice(0, 10) === text.slice(0, 10)
}

export function validateTypedValue(value: unknown): void {
  if (value === null || typeof value === 'boolean') return
  if (typeof value === 'string') {
    if (value.length <= LONGEST_TEXT) return
    throw tableError('LimitExceeded', 'Cell text exceeds 100000 characters.')
  }
  // Numbers, arrays and undefined get no entries and fail the last check. So does an object with
  // two members, such as a decimal and a date at once.
  const entries = isObject(value) ? Object.entries(value) : []
  const [name, member] = entries[0] ?? []
  if (entries.length === 1 && name === 'decimal' && typeof member === 'string') {
    BoundedDecimal.parse(member)
    return
  }
  const isDate = name === 'date' && isTableDate(member)
  const isError = name === 'error' && typeof member === 'string' && /^[A-Z0-9_]{1,40}$/.test(member)
  if (entries.length !== 1 || !(isDate || isError)) throw invalidTable('Invalid typed cell value.')
}

export function typeOfValue(value: TypedValue): ColumnType | 'null' | 'error' {
  if (value === null) return 'null'
  if (typeof value === 'boolean') return 'boolean'
  if (typeof value === 'string') return 'string'
  return 'decimal' in value ? 'decimal' : 'date' in value ? 'date' : 'error'
}

/** A value as text: nothing for none. */
export function valueText(value: TypedValue): string {
  if (value === null) return ''
  if (typeof value === 'string') return value
  if (typeof value === 'boolean') return String(value)
  return 'decimal' in value ? value.decimal : 'date' in value ? value.date : `#${value.error}`
}

/**
 * Null against '2' throws, and so does an error against an error, so a caller that sorts has to
 * place nulls and errors itself.
 */
export function compareTypedValues(a: TypedValue, b: TypedValue): -1 | 0 | 1 {
  const type = typeOfValue(a)
  if (type !== typeOfValue(b)) throw invalidTable('Values have incompatible types.')
  if (type === 'null') return 0
  if (type === 'error') throw invalidTable('An error value cannot be compared.')
  if (type === 'decimal') return BoundedDecimal.parse(valueText(a)).compare(BoundedDecimal.parse(valueText(b)))
  const order = <Value>(one: Value, other: Value) => (one === other ? 0 : one < other ? -1 : 1)
  // Goes by the moment: '2024-01-01' and '2024-01-01T00:00:00Z' are equal though their texts
  // differ.
  if (type === 'date') return order(Date.parse(valueText(a)), Date.parse(valueText(b)))
  // Strings go by UTF-16 code units, so 'Z' comes before 'a' in any locale. Booleans get here as
  // text, which puts false before true.
  return order(valueText(a), valueText(b))
}

export interface TableLimits {
  readonly maxRows: number
  readonly maxColumns: number
  readonly maxCells: number
  readonly maxWork: number
  readonly maxSteps: number
  readonly maxOrigins: number
}

export const defaultTableLimits: TableLimits = {
  maxRows: 5000,
  maxColumns: 256,
  maxCells: 100_000,
  maxWork: 5_000_000,
  maxSteps: 32,
  maxOrigins: 5000,
}

/** What one run may do altogether. */
export class TableBudget {
  work = 0

  constructor(readonly limits: TableLimits = defaultTableLimits) {
    for (const [name, limit] of Object.entries(limits)) {
      if (!Number.isSafeInteger(limit) || limit < 1) throw invalidTable(`Invalid limit: ${name}`)
    }
  }

  spend(amount = 1): void {
    // Added before the check: reaching `maxWork` exactly is allowed, and the total isn't taken
    // back when this throws.
    this.work += amount
    const { maxWork: maximum } = this.limits
    if (this.work <= maximum) return
    throw tableError('LimitExceeded', 'Table work budget exceeded.', { work: this.work, maximum })
  }

  /**
   * The product has a limit of its own: by default 256 columns go with 390 rows at most, as 391
   * rows would make 100,096 cells.
   */
  shape(rows: number, columns: number): void {
    const { maxRows, maxColumns, maxCells } = this.limits
    if (rows <= maxRows && columns <= maxColumns && rows * columns <= maxCells) return
    throw tableError('LimitExceeded', 'Table shape budget exceeded.', { rows, columns })
  }
}

function validateColumns(columns: readonly TableColumn[]): void {
  const keys = new Set<string>()
  const isShort = (text: unknown) => typeof text === 'string' && text.length <= LONGEST_LABEL
  for (const { key, type, label, headerPath } of columns) {
    assertTableKey(key)
    if (keys.has(key)) throw tableError('AmbiguousTarget', 'Duplicate column key.', { key })
    keys.add(key)
    const hasPath =
      headerPath === undefined ||
      (Array.isArray(headerPath) && headerPath.length <= MOST_HEADERS && headerPath.every(isShort))
    if (!columnTypes.includes(type) || !isShort(label) || !hasPath) throw invalidTable('Invalid column type/label.')
  }
}

/** Refuses data that no table could show. */
export function validateTableDataset(dataset: TableDataset, budget: TableBudget): void {
  const { version, key, columns, rows, sourceVersion, merges = [] } = (dataset ?? {}) as TableDataset
  const isShaped = Array.isArray(columns) && Array.isArray(rows) && typeof sourceVersion === 'string'
  if (version !== 1 || !isShaped) throw invalidTable('Expected a version 1 table dataset.')
  assertTableKey(key)
  budget.shape(rows.length, columns.length)
  const byKey = new Map(rows.map((row) => [row?.key, row]))
  // Rows with the same key replace one another in the map, so fewer entries than rows means a
  // duplicate.
  if (byKey.size < rows.length) throw tableError('AmbiguousTarget', 'Duplicate row key.')
  validateColumns(columns)
  const known = new Set(columns.map((column) => column.key))
  for (const row of rows) {
    assertTableKey(row.key)
    if (row.parent) validateAncestors(row, byKey, budget)
    if (!isObject(row.cells)) throw invalidTable('Missing cells.', { row: row.key })
    // Names that aren't columns fail here and gaps fail in the loop over `columns` below, so a row
    // that passes has exactly one cell for each column.
    for (const name of Object.keys(row.cells)) {
      if (!known.has(name)) throw tableError('TargetNotFound', `Unknown cell column: ${name}`)
    }
    for (const column of columns) validateCell(row, column, budget)
  }
  validateMerges(merges, rows, columns, budget)
}

/**
 * `seen` starts with the row itself and also stops at a loop further up that doesn't lead back to
 * it. A parent missing higher up just ends the walk; it is reported when the row that names it has
 * its turn.
 */
function validateAncestors(row: DatasetRow, byKey: ReadonlyMap<string, DatasetRow>, budget: TableBudget): void {
  if (row.parent === row.key || !byKey.has(row.parent!)) {
    throw invalidTable('Missing/cyclic parent.', { row: row.key })
  }
  const seen = new Set([row.key])
  for (let at = row.parent; at; at = byKey.get(at)?.parent) {
    // Long chains add up: 5000 rows in a single chain take 12,497,500 steps, well past the default
    // `maxWork`.
    budget.spend()
    if (seen.has(at)) throw invalidTable('Cyclic row hierarchy.')
    seen.add(at)
  }
}

function validateCell({ key: row, cells }: DatasetRow, { key: column, type }: TableColumn, budget: TableBudget): void {
  budget.spend()
  // 'constructor' is a valid key, and a plain read would find the inherited member where the cell
  // is missing.
  const cell = Object.hasOwn(cells, column) ? cells[column] : undefined
  if (!isObject(cell)) throw invalidTable('Missing cell.', { row, column })
  const { value, display, origins } = cell as unknown as DatasetCell
  validateTypedValue(value)
  const isMeasured = typeof display === 'string' && display.length <= LONGEST_TEXT && Array.isArray(origins)
  if (!isMeasured || origins.length > budget.limits.maxOrigins) {
    throw tableError('LimitExceeded', 'Invalid/over-budget cell metadata.')
  }
  // 32 characters cost one unit. For 'Ann' with one origin, 3 + 3 characters round up to 1 and the
  // origin adds 1; with the unit spent at the start, the cell costs 3.
  budget.spend(Math.ceil((display.length + valueText(value).length) / 32) + origins.length)
  for (const origin of origins) for (const name of ['dataset', 'row', 'column'] as const) assertTableKey(origin?.[name])
  const valueType = typeOfValue(value)
  // Null and error values fit a column of any type.
  if (valueType === type || valueType === 'null' || valueType === 'error') return
  throw invalidTable('Cell value does not match column type.', { row, column })
}

function validateMerges(
  merges: readonly MergeRegion[],
  rows: readonly DatasetRow[],
  columns: readonly TableColumn[],
  budget: TableBudget,
): void {
  const places = (items: readonly { readonly key: string }[]) => new Map(items.map(({ key }, index) => [key, index]))
  const [rowPlaces, columnPlaces] = [places(rows), places(columns)]
  const taken = new Set<string>()
  for (const region of merges) {
    if (!region.rows?.length || !region.columns?.length) throw invalidTable('Empty merge region.')
    // Each key must be as far from the first as its index says: r1, r2 passes when they are
    // neighbours in that order, while r2, r1 and r1, r1 fail. An unknown key fails before its
    // place is used.
    const isRun = (keys: readonly string[], known: ReadonlyMap<string, number>) =>
      keys.every((key, index) => known.has(key) && known.get(key) === known.get(keys[0]!)! + index)
    if (!isRun(region.rows, rowPlaces) || !isRun(region.columns, columnPlaces)) {
      throw invalidTable('Merge regions must be contiguous and ordered.')
    }
    for (const row of region.rows) {
      for (const column of region.columns) {
        budget.spend()
        const place = `${row}/${column}`
        if (taken.has(place)) throw invalidTable('Overlapping merge regions.')
        taken.add(place)
      }
    }
  }
}

/** Shares nothing with what it was made from. */
export const cloneTableDataset = (dataset: TableDataset): TableDataset => structuredClone(dataset)

/**
 * { b: 1, a: 2 } becomes {"a":2,"b":1}, while arrays keep their order. Undefined members are
 * dropped, so { a: undefined } equals {}, but { a: null } does not.
 */
function canonicalText(value: unknown): string {
  if (value === undefined || value === null) return 'null'
  if (Array.isArray(value)) return `[${value.map(canonicalText).join(',')}]`
  if (typeof value !== 'object') return JSON.stringify(value)
  const members = Object.entries(value)
    .filter(([, member]) => member !== undefined)
    .sort(([a], [b]) => (a < b ? -1 : 1))
  return `{${members.map(([key, member]) => `${JSON.stringify(key)}:${canonicalText(member)}`).join(',')}}`
}

/** The same for values that say the same, whatever the order of their members. */
export function canonicalHash(value: unknown): string {
  // 64-bit FNV-1a in two halves: a prime of 2^40 + 0x1b3 keeps every product exact.
  let [high, low] = [0xcbf29ce4, 0x84222325]
  // Goes by code point and not by byte, so beyond ASCII the result differs from a bytewise FNV-1a
  // of the same text.
  for (const character of canonicalText(value)) {
    low = (low ^ character.codePointAt(0)!) >>> 0
    // `low` is below 2^32 and 0x1b3 is 435, so the product stays below 2^41. What exceeds 32 bits
    // is carried into `high`.
    const product = low * 0x1b3
    const carry = Math.floor(product / 2 ** 32)
    // `low << 8` is the share of 2^40, which is 2^8 in the upper half. It needs the `low` from
    // before the multiplication, so this line must come before the next. `>>> 0` cuts the sum to
    // 32 bits and makes it unsigned.
    high = (Math.imul(high, 0x1b3) + carry + (low << 8)) >>> 0
    low = product >>> 0
  }
  // Without the padding, a half with leading zeros would come out shorter than its 8 digits.
  const digits = (half: number) => half.toString(16).padStart(8, '0')
  return `fnv1a64:${digits(high)}${digits(low)}`
}
