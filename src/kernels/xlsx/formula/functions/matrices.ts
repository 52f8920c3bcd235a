/*
 * Multiplies, inverts and generates matrices, and supplies the elimination that determinants,
 * inverses and the regression functions rest on. Arguments are first turned into plain rows of
 * numbers, and anything that is not a number is thrown as an error on the way. The cost of the
 * heavy steps is charged through e.spend before they run, and the results go back as a Matrix.
 */
import { CellError } from '../../store'
import { type Evaluation, Matrix, NUMBER_ERROR, type Value, VALUE_ERROR } from '../value'
import { type FunctionTable, inCell, plain } from './definition'

function numericRows(e: Evaluation, value: Value): number[][] {
  const table = e.table(value)
  const rows = Array.from({ length: table.rows }, (_, row) =>
    Array.from({ length: table.columns }, (__, column) => {
      const one = table.at(row, column)
      // An error in the table is passed on as it is; text, blanks and booleans become VALUE_ERROR.
      if (one instanceof CellError) throw one
      if (typeof one !== 'number') throw VALUE_ERROR
      return one
    }),
  )
  e.spend(table.values.length)
  return rows
}

function squareRows(e: Evaluation, value: Value): number[][] {
  const rows = numericRows(e, value)
  // A table without rows fails here as well, since 0 is not undefined.
  if (rows.length !== rows[0]?.length) throw VALUE_ERROR
  return rows
}

/**
 * Solves for each column of `right` by elimination with the largest pivots. Gives the determinant too; without one the
 * solutions mean nothing.
 */
export function eliminate(
  left: readonly number[][],
  right: readonly number[][],
): { determinant: number; solutions: number[][] } {
  // Each row is copied with its right-hand side appended, so the input stays untouched and both
  // parts go through the same steps.
  const rows = left.map((row, index) => [...row, ...right[index]!])
  const size = left.length
  let determinant = 1
  for (let column = 0; column < size; column++) {
    let best = column
    for (let row = column + 1; row < size; row++) {
      if (Math.abs(rows[row]![column]!) > Math.abs(rows[best]![column]!)) best = row
    }
    const pivot = rows[best]![column]!
    // Even the largest candidate is 0, so the matrix is singular and there is nothing to divide
    // by.
    if (pivot === 0) return { determinant: 0, solutions: [] }
    if (best !== column) {
      ;[rows[column], rows[best]] = [rows[best]!, rows[column]!]
      // Each swap of two rows flips the sign of the determinant: for the rows 0 1 and 1 0 one swap
      // and two pivots of 1 give -1.
      determinant = -determinant
    }
    determinant *= pivot
    const own = rows[column]!
    // Rows above the pivot are cleared too, which leaves a diagonal matrix and makes back
    // substitution unnecessary.
    for (let row = 0; row < size; row++) {
      const factor = row === column ? 0 : rows[row]![column]! / pivot
      if (factor === 0) continue
      const other = rows[row]!
      // Starting at the pivot column is enough, because the pivot row is already 0 to the left of
      // it.
      for (let at = column; at < other.length; at++) other[at]! -= factor * own[at]!
    }
  }
  // Pivots were never scaled to 1, so each right-hand side is divided by its own diagonal value
  // here.
  return { determinant, solutions: rows.map((row, index) => row.slice(size).map((value) => value / row[index]!)) }
}

const identity = (size: number) =>
  Array.from({ length: size }, (_, row) => Array.from({ length: size }, (__, column) => (row === column ? 1 : 0)))

function multiply(e: Evaluation, one: Value, other: Value): Value {
  const [a, b] = [numericRows(e, one), numericRows(e, other)]
  const width = a[0]?.length ?? 0
  // The columns of the first matrix must match the rows of the second; the result has the rows of
  // the first and the columns of the second.
  if (width !== b.length) return VALUE_ERROR
  e.spend(a.length * width * (b[0]?.length ?? 0))
  return Matrix.fill(a.length, b[0]!.length, (row, column) => {
    let sum = 0
    for (let index = 0; index < width; index++) sum += a[row]![index]! * b[index]![column]!
    return sum
  })
}

const ARRAY = { givesArray: true, takesArrays: true }

export const MATRICES: FunctionTable = {
  MMULT: inCell('rr', multiply, ARRAY),
  MDETERM: inCell(
    'r',
    (e, value: Value) => {
      const rows = squareRows(e, value)
      e.spend(rows.length ** 3)
      // The determinant needs no right-hand side, so each row gets an empty one.
      return eliminate(
        rows,
        rows.map(() => []),
      ).determinant
    },
    { takesArrays: true },
  ),
  MINVERSE: inCell(
    'r',
    (e, value: Value) => {
      const rows = squareRows(e, value)
      e.spend(rows.length ** 3)
      const { determinant, solutions } = eliminate(rows, identity(rows.length))
      // The determinant must be checked first, since a singular matrix comes back with no
      // solutions at all.
      return determinant === 0 ? NUMBER_ERROR : Matrix.of(solutions)
    },
    ARRAY,
  ),
  MUNIT: plain('n', (size: number) => (size < 1 ? VALUE_ERROR : Matrix.of(identity(Math.trunc(size)))), {
    givesArray: true,
  }),
  RANDARRAY: inCell(
    '|nnnnb',
    (e, rows = 1, columns = 1, low = 0, high = 1, isWhole = false) => {
      if (rows < 1 || columns < 1 || low > high) return VALUE_ERROR
      e.spend(rows * columns)
      // Sizes are cut to whole numbers after the check, so 2.9 rows give 2. With isWhole the added
      // 1 lets high itself be drawn: 1 to 6 has six outcomes.
      return Matrix.fill(Math.trunc(rows), Math.trunc(columns), () =>
        isWhole ? low + Math.floor(e.random() * (high - low + 1)) : low + e.random() * (high - low),
      )
    },
    { isVolatile: true, givesArray: true },
  ),
  SEQUENCE: inCell(
    'n|nnn',
    (_, rows: number, columns = 1, start = 1, step = 1) =>
      Matrix.fill(
        Math.trunc(rows),
        Math.trunc(columns),
        (row, column) => start + (row * Math.trunc(columns) + column) * step,
      ),
    { givesArray: true },
  ),
}
