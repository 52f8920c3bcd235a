/*
 * Carries out the worksheet functions that filter, sort, deduplicate, stack, cut and reshape
 * arrays. An argument becomes a matrix through the evaluation, is mostly split into lists of rows,
 * and is joined into a new matrix at the end. Work on columns is done by turning the matrix,
 * running the same row code and turning the result back. Bad arguments give an error value, which
 * some functions return and others throw from inside a callback. The table at the end ties
 * worksheet names to these functions and fixes the flags that tell the row and column variants
 * apart.
 */
import type { Scalar } from '../../store'
import { CellError } from '../../store'
import {
  CALCULATION_ERROR,
  type Evaluation,
  Matrix,
  NOT_AVAILABLE,
  SparseMatrix,
  type Value,
  VALUE_ERROR,
} from '../value'
import { lookupKey } from './criterion'
import { type FunctionTable, inCell } from './definition'
import { ERROR_TYPES } from './information'
import { vectorOf } from './vector'

/** Functions that choose, order and join the rows and columns of arrays. */

const rowsOf = (matrix: Matrix): Scalar[][] =>
  Array.from({ length: matrix.rows }, (_, row) => matrix.values.slice(row * matrix.columns, (row + 1) * matrix.columns))

/**
 * The swapped arguments are the whole trick: cell (row, column) of the result is cell (column,
 * row) of the source, so 2 rows of 3 become 3 rows of 2.
 */
const turned = (matrix: Matrix) => Matrix.fill(matrix.columns, matrix.rows, (row, column) => matrix.at(column, row))

/**
 * No rows and rows without cells both count as an empty result, which becomes an error value
 * because there is no matrix to give. Only the first row is measured, so callers must pass rows of
 * equal length.
 */
function fromRows(rows: readonly (readonly Scalar[])[]): Value {
  return rows.length === 0 || rows[0]!.length === 0 ? CALCULATION_ERROR : Matrix.of(rows)
}

/** Lets a function of rows work on columns. */
function along(matrix: Matrix, byColumn: boolean, act: (rows: Scalar[][]) => Scalar[][]): Value {
  // The lists are cut freshly from the matrix here, so a callback may reorder them in place.
  if (!byColumn) return fromRows(act(rowsOf(matrix)))
  const result = fromRows(act(rowsOf(turned(matrix))))
  // An error value has no rows to turn back and passes through as it is.
  return result instanceof Matrix ? turned(result) : result
}

function filter(e: Evaluation, list: Value, include: Value, otherwise?: Value): Value {
  const [table, chosen] = [e.table(list), e.table(include)]
  // A single row of flags as wide as the table picks columns: 1 by 3 flags on a 4 by 3 table. A
  // table of one row is left out here and handled by isRow below.
  const byColumn = chosen.rows === 1 && chosen.columns === table.columns && table.rows !== 1
  const isFitting =
    byColumn ||
    (chosen.columns === 1 && chosen.rows === table.rows) ||
    (table.rows === 1 && chosen.columns === table.columns)
  if (!isFitting) return VALUE_ERROR
  const isColumn = chosen.columns === 1 && chosen.rows === table.rows && table.rows > 1
  // When the value shared by all unlisted places is false or 0, only the listed places can be
  // kept, so the others are never visited. A shared value that keeps rows needs the full pass
  // below.
  if (isColumn && chosen instanceof SparseMatrix && (chosen.rest === false || chosen.rest === 0)) {
    // The few values run parallel to the places: few[index] is the flag of row places[index]. With
    // places 2 and 5 flagged true and false, only row 2, counted from 0, is cut out.
    const places = chosen.places.filter((_, index) => e.boolean(chosen.few[index]!))
    const { columns, values } = table
    if (!places.length) return otherwise ?? CALCULATION_ERROR
    return fromRows(places.map((row) => values.slice(row * columns, (row + 1) * columns)))
  }
  const keeps = chosen.values.map((value) => e.boolean(value))
  if (!keeps.includes(true)) return otherwise ?? CALCULATION_ERROR
  // In a table of one row the flags stand for its cells, so it has to be filtered by column too.
  const isRow = table.rows === 1 && chosen.columns === table.columns && chosen.rows === 1
  return along(table, byColumn || isRow, (rows) => rows.filter((_, index) => keeps[index]))
}

/** Empty cells stand last, whatever the direction. */
function compareForSort(e: Evaluation, one: Scalar, other: Scalar, order: number): number {
  // Returns before the order is applied; otherwise a descending sort would bring the empty cells
  // to the front.
  if (one === null || other === null) return Number(one === null) - Number(other === null)
  // Kinds are compared before contents: numbers, then text, then booleans, then errors. Descending
  // order reverses this, so errors come first.
  const rank = (value: Scalar) =>
    value instanceof CellError ? 3 : typeof value === 'boolean' ? 2 : typeof value === 'string' ? 1 : 0
  // Each step counts only when the one before gives 0. Two errors are ordered by their position in
  // ERROR_TYPES, and other values of equal rank by the coercion's comparison.
  const difference =
    rank(one) - rank(other) ||
    (one instanceof CellError && other instanceof CellError
      ? ERROR_TYPES.indexOf(one.text) - ERROR_TYPES.indexOf(other.text)
      : e.coercion.compare(one, other))
  return difference * order
}

function sort(e: Evaluation, list: Value, by?: Value, order?: Value, byColumn = false): Value {
  const table = e.table(list)
  // Keys count from 1 in the formula and from 0 here, so 2.9 is cut to 2 and becomes index 1.
  // Without a key the first column, or row, decides.
  const keys = e.table(by ?? 1).values.map((value) => Math.trunc(e.number(value)) - 1)
  const orders = e.table(order ?? 1).values.map((value) => e.number(value))
  const width = byColumn ? table.rows : table.columns
  // The row comparison below reads a[key] unchecked, so keys outside the table must be refused
  // first. When sorting by column, a key names a row, hence the other width.
  const isRight = keys.every((key) => key >= 0 && key < width) && orders.every((one) => one === 1 || one === -1)
  if (!isRight) return VALUE_ERROR
  return along(table, byColumn, (rows) =>
    rows.sort((a, b) => {
      for (const [index, key] of keys.entries()) {
        // Keys without an order of their own take the first one: with keys 1, 2, 3 and orders -1,
        // 1 the third key sorts descending.
        const difference = compareForSort(e, a[key]!, b[key]!, orders[index] ?? orders[0]!)
        if (difference !== 0) return difference
      }
      return 0
    }),
  )
}

function sortBy(e: Evaluation, list: Value, ...rest: Value[]): Value {
  const table = e.table(list)
  const keys: { values: readonly Scalar[]; order: number }[] = []
  // The remaining arguments come in pairs of key values and order; a missing order means
  // ascending.
  for (let i = 0; i < rest.length; i += 2) {
    keys.push({ values: e.table(rest[i]!).values, order: rest[i + 1] === undefined ? 1 : e.number(rest[i + 1]!) })
  }
  // The first key decides the direction. When its length fits both sides, as in a 3 by 3 table,
  // rows are sorted.
  const byColumn = keys[0]!.values.length === table.columns && table.rows !== keys[0]!.values.length
  const length = byColumn ? table.columns : table.rows
  if (keys.some(({ values }) => values.length !== length)) return VALUE_ERROR
  return along(table, byColumn, (rows) =>
    rows
      .map((row, index) => ({ row, index }))
      .sort((a, b) => {
        // The keys lie outside the table, so they are read by the position a row had before
        // sorting, which is why each row carries its index.
        for (const { values, order } of keys) {
          const difference = compareForSort(e, values[a.index]!, values[b.index]!, order)
          if (difference !== 0) return difference
        }
        return a.index - b.index
      })
      .map(({ row }) => row),
  )
}

function unique(e: Evaluation, list: Value, byColumn = false, isOnce = false): Value {
  return along(e.table(list), byColumn, (rows) => {
    const counts = new Map<string, { row: Scalar[]; count: number }>()
    for (const row of rows) {
      // The type keeps the number 1 apart from the text "1", and the separator keeps "a", "bc"
      // apart from "ab", "c".
      const key = row.map((value) => `${typeof value}:${String(lookupKey(value))}`).join('\0')
      const known = counts.get(key)
      if (known) known.count++
      else counts.set(key, { row, count: 1 })
    }
    // A map keeps insertion order, so rows stay in the order of their first appearance. For a, b,
    // a this gives a, b, or only b when isOnce is set.
    return [...counts.values()].filter(({ count }) => !isOnce || count === 1).map(({ row }) => row)
  })
}

/** Puts tables below each other; missing columns are "#N/A". */
function stack(e: Evaluation, values: readonly Value[], sideways: boolean): Value {
  // Side by side is the same as below each other once turned, so the inputs are turned here and
  // the result is turned back at the end.
  const tables = values.map((value) => (sideways ? turned(e.table(value)) : e.table(value)))
  const columns = Math.max(...tables.map((table) => table.columns))
  const rows = tables.flatMap((table) =>
    rowsOf(table).map((row) => [...row, ...Array<Scalar>(columns - row.length).fill(NOT_AVAILABLE)]),
  )
  const result = Matrix.of(rows)
  return sideways ? turned(result) : result
}

/** Keeps (or drops) so many rows from the start, or from the end when below 0. */
function part<Item>(items: readonly Item[], count: number | null | undefined, drops: boolean): readonly Item[] {
  // An omitted count leaves everything in place, for taking as well as for dropping.
  if (count === undefined || count === null) return items
  const whole = Math.trunc(count)
  // Dropping -7 of 5 items gives 5 - 7 = -2, which slice would read as counting from the end and
  // so keep 3 items; the lower bound of 0 keeps none. Taking needs the same bound to keep all 5.
  if (drops) return whole >= 0 ? items.slice(whole) : items.slice(0, Math.max(0, items.length + whole))
  return whole >= 0 ? items.slice(0, whole) : items.slice(Math.max(0, items.length + whole))
}

const takeOrDrop = (drops: boolean) => (e: Evaluation, list: Value, rows?: number, columns?: number) =>
  fromRows(part(rowsOf(e.table(list)), rows, drops).map((row) => part(row, columns, drops)))

function choose(e: Evaluation, list: Value, places: readonly Value[], byColumn: boolean): Value {
  // Places from all arguments form one list in the order written, and a repeated place repeats its
  // row.
  const wanted = places.flatMap((value) => e.table(value).values.map((one) => Math.trunc(e.number(one))))
  return along(e.table(list), byColumn, (rows) =>
    wanted.map((place) => {
      // Places count from 1, and negative ones from the end: of 3 rows, -1 reads index 2. Both 4
      // and -4 miss the list and end in the error below.
      const row = rows[place < 0 ? rows.length + place : place - 1]
      if (place === 0 || !row) throw VALUE_ERROR
      return row
    }),
  )
}

function inOneLine(e: Evaluation, list: Value, ignore = 0, byColumn = false): Scalar[] {
  const table = e.table(list)
  const values = byColumn ? turned(table).values : table.values
  // The bits of ignore add up: 1 leaves out empty cells, 2 leaves out errors, 3 both.
  return values.filter((value) => !((ignore & 1 && value === null) || (ignore & 2 && value instanceof CellError)))
}

function wrapped(e: Evaluation, list: Value, width: number, padding: Value | undefined): Matrix {
  const { length, at } = vectorOf(e, list)
  const columns = Math.trunc(width)
  // Thrown rather than returned, so that callers always get a matrix they can turn.
  if (columns < 1) throw CellError.of('#NUM!')
  const filling = padding === undefined ? NOT_AVAILABLE : e.single(padding)
  // Rounding up makes room for an incomplete last row: 7 values at width 3 need 3 rows, and the
  // last two cells take the filling.
  return Matrix.fill(Math.ceil(length / columns), columns, (row, column) => {
    const index = row * columns + column
    return index < length ? at(index) : filling
  })
}

const ARRAY = { givesArray: true, takesArrays: true }

export const ARRAYS: FunctionTable = {
  FILTER: inCell('rr|r', filter, ARRAY),
  SORT: inCell('r|rrb', sort, ARRAY),
  SORTBY: inCell('rr|r|rr', sortBy, ARRAY),
  UNIQUE: inCell('r|bb', unique, ARRAY),
  VSTACK: inCell('r||r', (e, ...values: Value[]) => stack(e, values, false), ARRAY),
  HSTACK: inCell('r||r', (e, ...values: Value[]) => stack(e, values, true), ARRAY),
  TAKE: inCell('r|nn', takeOrDrop(false), ARRAY),
  DROP: inCell('r|nn', takeOrDrop(true), ARRAY),
  CHOOSEROWS: inCell('rr||r', (e, list: Value, ...places: Value[]) => choose(e, list, places, false), ARRAY),
  CHOOSECOLS: inCell('rr||r', (e, list: Value, ...places: Value[]) => choose(e, list, places, true), ARRAY),
  TOCOL: inCell(
    'r|nb',
    (e, list: Value, ignore?: number, byColumn?: boolean) =>
      fromRows(inOneLine(e, list, ignore, byColumn).map((value) => [value])),
    ARRAY,
  ),
  TOROW: inCell(
    'r|nb',
    (e, list: Value, ignore?: number, byColumn?: boolean) => fromRows([inOneLine(e, list, ignore, byColumn)]),
    ARRAY,
  ),
  WRAPROWS: inCell('rn|r', (e, list: Value, width: number, padding?: Value) => wrapped(e, list, width, padding), ARRAY),
  WRAPCOLS: inCell(
    'rn|r',
    (e, list: Value, height: number, padding?: Value) => turned(wrapped(e, list, height, padding)),
    ARRAY,
  ),
  EXPAND: inCell(
    'r|nnr',
    (e, list: Value, rows?: number | null, columns?: number | null, padding?: Value) => {
      const table = e.table(list)
      // An omitted size keeps that side as it is. The table can only grow, so a size below its own
      // is an error rather than a cut.
      const [height, width] = [Math.trunc(rows ?? table.rows), Math.trunc(columns ?? table.columns)]
      if (height < table.rows || width < table.columns) return VALUE_ERROR
      const filling = padding === undefined ? NOT_AVAILABLE : e.single(padding)
      return Matrix.fill(height, width, (row, column) =>
        row < table.rows && column < table.columns ? table.at(row, column) : filling,
      )
    },
    ARRAY,
  ),
}
