/*
 * Implements arithmetic, logarithm, summing and random-number functions and gathers them in one
 * table by name. Functions of single numbers are wrapped by plain, while those that walk tables or
 * need the evaluation are wrapped by inCell, which passes an Evaluation as the first argument. An
 * error leaves either as a returned value or, as in sum, by being thrown. The summing functions
 * spare work where they can, by reusing totals already at hand and by visiting only the stored
 * places of a sparse matrix.
 */
import { CellError, type Scalar } from '../../store'
import { totalWithin } from '../compile/matrices'
import { power } from '../compile/operators'
import {
  DIVISION_BY_ZERO,
  type Evaluation,
  finite,
  NUMBER_ERROR,
  SparseMatrix,
  type Value,
  VALUE_ERROR,
} from '../value'
import { ExactSum } from '../../exact-sum'
import { type FunctionTable, inCell, plain } from './definition'
import { correct } from './rounding'
import { summaryOf } from './statistics'

/**
 * Only the first argument is asked for a summary. When there is one, its total replaces the walk
 * over that argument, and its error has to be thrown here because e.numbers no longer sees the
 * argument.
 */
function sum(e: Evaluation, ...values: Value[]): number {
  const column = summaryOf(e, values[0])
  if (column?.error) throw column.error
  const total = new ExactSum()
  if (column) total.add(column.total)
  e.numbers(column ? values.slice(1) : values, (value) => total.add(value))
  return total.total
}

function product(e: Evaluation, ...values: Value[]): number {
  let total = 1
  // Without this flag a product over no numbers would stay at 1 instead of giving 0.
  let isEmpty = true
  e.numbers(values, (value) => {
    total *= value
    isEmpty = false
  })
  return isEmpty ? 0 : total
}

/** Only numbers count in SUMPRODUCT. */
const isNothing = (value: Scalar) => typeof value !== 'number' || value === 0

function sumProduct(e: Evaluation, ...values: Value[]): Value {
  const tables = values.map((value) => e.table(value))
  const [first] = tables
  // The shapes must match, not just the counts: 2 by 3 beside 3 by 2 gives VALUE_ERROR.
  const isFitting = tables.every((table) => table.rows === first!.rows && table.columns === first!.columns)
  if (!isFitting) return VALUE_ERROR
  const total = new ExactSum()
  if (tables.length === 1 && first instanceof SparseMatrix && first.total !== undefined) return first.total
  // Where the rest of a sparse matrix counts as nothing, every product outside its stored places
  // is 0, so those places alone decide the sum.
  const leading = tables.find((table) => table instanceof SparseMatrix && isNothing(table.rest))
  // Visiting only some places could step over an error in another table, so tables with errors
  // take the full walk below, which returns the first one it meets.
  if (leading instanceof SparseMatrix && tables.every(({ contents }) => contents !== 'errors')) {
    const { places, few } = leading
    if (tables.length === 2) {
      const beside = tables[tables[0] === leading ? 1 : 0]!
      const known = totalWithin(e, leading, beside, (a, b) =>
        isNothing(a) || isNothing(b) ? 0 : Number(a) * Number(b),
      )
      if (known !== undefined) return known
    }
    for (let index = 0; index < places.length; index++) {
      let product = 1
      for (const table of tables) {
        // The list few runs parallel to places, so the leading table is read by index and the
        // others by position.
        const value = table === leading ? few[index] : table.valueAt(places[index]!)
        product *= typeof value === 'number' ? value : 0
      }
      total.add(product)
    }
    return total.total
  }
  e.spend(first!.values.length * tables.length)
  for (let index = 0; index < first!.values.length; index++) {
    let product = 1
    for (const { values: list } of tables) {
      const value = list[index]!
      if (value instanceof CellError) return value
      product *= typeof value === 'number' ? value : 0
    }
    total.add(product)
  }
  return total.total
}

/** Sums what a function makes of the numbers that stand at the same place in two lists. */
const pairwise = (calculate: (one: number, other: number) => number) =>
  inCell(
    'rr',
    (e, one: Value, other: Value) => {
      const [a, b] = [e.table(one).values, e.table(other).values]
      // Only the number of values has to agree here, so a row can be paired with a column of the
      // same length.
      if (a.length !== b.length) return CellError.of('#N/A')
      let total = 0
      let hasPairs = false
      for (const [index, x] of a.entries()) {
        const y = b[index]!
        if (x instanceof CellError) return x
        if (y instanceof CellError) return y
        // A pair counts only if both sides are numbers; if no pair does, the result is
        // DIVISION_BY_ZERO rather than 0.
        if (typeof x !== 'number' || typeof y !== 'number') continue
        total += calculate(x, y)
        hasPairs = true
      }
      return hasPairs ? total : DIVISION_BY_ZERO
    },
    { takesArrays: true },
  )

export const MATHS: FunctionTable = {
  ABS: plain('n', (value: number) => Math.abs(value)),
  SIGN: plain('n', (value: number) => Math.sign(value)),
  MOD: plain('nn', (value: number, divisor: number) => {
    if (divisor === 0) return DIVISION_BY_ZERO
    // Rounding down gives the rest the sign of the divisor: for -3 and 2 the quotient -1.5 becomes
    // -2, and -3 + 4 leaves 1.
    const rest = value - divisor * Math.floor(correct(value / divisor))
    // A rest this small beside the divisor is floating-point noise and counts as 0.
    return Math.abs(rest) < Math.abs(divisor) * 1e-14 ? 0 : rest
  }),
  QUOTIENT: plain('nn', (value: number, divisor: number) =>
    divisor === 0 ? DIVISION_BY_ZERO : Math.trunc(value / divisor),
  ),
  PI: plain('', () => Math.PI),
  SQRT: plain('n', (value: number) => (value < 0 ? NUMBER_ERROR : Math.sqrt(value))),
  SQRTPI: plain('n', (value: number) => (value < 0 ? NUMBER_ERROR : Math.sqrt(value * Math.PI))),
  POWER: plain('nn', power),
  EXP: plain('n', (value: number) => finite(Math.exp(value))),
  LN: plain('n', (value: number) => (value <= 0 ? NUMBER_ERROR : Math.log(value))),
  LOG10: plain('n', (value: number) => (value <= 0 ? NUMBER_ERROR : Math.log10(value))),
  LOG: plain('n|n', (value: number, base = 10) => {
    if (value <= 0 || base <= 0) return NUMBER_ERROR
    if (base === 1) return DIVISION_BY_ZERO
    // The direct logarithms keep whole powers exact; Math.log(1000) / Math.log(10) falls just
    // short of 3.
    return base === 10 ? Math.log10(value) : base === 2 ? Math.log2(value) : Math.log(value) / Math.log(base)
  }),
  PRODUCT: inCell('||r', product),
  SUM: inCell('||r', sum),
  SUMPRODUCT: inCell('r||r', sumProduct, { takesArrays: true }),
  SUMSQ: inCell('r||r', (e, ...values: Value[]) => {
    let sum = 0
    e.numbers(values, (value) => (sum += value * value))
    return sum
  }),
  SUMX2MY2: pairwise((x, y) => x * x - y * y),
  SUMX2PY2: pairwise((x, y) => x * x + y * y),
  SUMXMY2: pairwise((x, y) => (x - y) ** 2),
  SERIESSUM: inCell('nnnr', (e, x: number, first: number, step: number, list: Value) => {
    let [sum, index] = [0, 0]
    // The index moves on only for values that e.numbers delivers. With x 2, first 1, step 2 and
    // coefficients 3 and 5 this adds 3 * 2 and 5 * 8, giving 46.
    e.numbers([list], (coefficient) => (sum += coefficient * x ** (first + step * index++)))
    return finite(sum)
  }),
  RAND: inCell('', (e) => e.random(), { isVolatile: true }),
  RANDBETWEEN: inCell(
    'nn',
    (e, low: number, high: number) => {
      // The limits are rounded inwards, so 1.2 to 3.9 draws 2 or 3, while 1.2 to 1.8 holds no
      // whole number and gives NUMBER_ERROR.
      const [from, to] = [Math.ceil(low), Math.floor(high)]
      return from > to ? NUMBER_ERROR : from + Math.floor(e.random() * (to - from + 1))
    },
    { isVolatile: true },
  ),
}
