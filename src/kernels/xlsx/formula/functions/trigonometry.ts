import { DIVISION_BY_ZERO, type Evaluation, finite, Matrix, NUMBER_ERROR, type Value, VALUE_ERROR } from '../value'
import { CellError, type Scalar } from '../../store'
import { type FunctionTable, inCell, plain } from './definition'
import { roundTo, toMultiple } from './maths'

/** Angles, rounding to multiples, factors and matrices. */

const checked = (calculate: (value: number) => number) =>
  plain('n', (value: number) => {
    const result = calculate(value)
    return Number.isNaN(result) ? NUMBER_ERROR : finite(result)
  })

const inverse = (calculate: (value: number) => number) =>
  plain('n', (value: number) => {
    const divisor = calculate(value)
    return divisor === 0 ? DIVISION_BY_ZERO : 1 / divisor
  })

export function factorial(value: number): number {
  const whole = Math.trunc(value)
  if (whole < 0 || whole > 170) throw NUMBER_ERROR
  let result = 1
  for (let factor = 2; factor <= whole; factor++) result *= factor
  return result
}

function doubleFactorial(value: number): number {
  if (value < -1) throw NUMBER_ERROR
  let result = 1
  for (let factor = Math.trunc(value); factor > 1; factor -= 2) result *= factor
  if (!Number.isFinite(result)) throw NUMBER_ERROR
  return result
}

export function combinations(count: number, chosen: number): number {
  const [n, k] = [Math.trunc(count), Math.trunc(chosen)]
  if (n < 0 || k < 0 || k > n) throw NUMBER_ERROR
  let result = 1
  for (let i = 1; i <= Math.min(k, n - k); i++) result = (result * (n - Math.min(k, n - k) + i)) / i
  return Math.round(result) < 2 ** 53 ? Math.round(result) : result
}

function wholeNumbers(e: Evaluation, values: readonly Value[]): number[] {
  const numbers: number[] = []
  e.numbers(values, (value) => {
    if (value < 0) throw NUMBER_ERROR
    numbers.push(Math.trunc(value))
  })
  return numbers
}

function greatestDivisor(a: number, b: number): number {
  let [one, other] = [a, b]
  while (other) [one, other] = [other, one % other]
  return one
}

const ROMAN: readonly (readonly [number, string, number])[] = [
  [1000, 'M', 0],
  [999, 'IM', 4],
  [995, 'VM', 3],
  [990, 'XM', 2],
  [950, 'LM', 1],
  [900, 'CM', 0],
  [500, 'D', 0],
  [499, 'ID', 4],
  [495, 'VD', 3],
  [490, 'XD', 2],
  [450, 'LD', 1],
  [400, 'CD', 0],
  [100, 'C', 0],
  [99, 'IC', 2],
  [95, 'VC', 1],
  [90, 'XC', 0],
  [50, 'L', 0],
  [49, 'IL', 2],
  [45, 'VL', 1],
  [40, 'XL', 0],
  [10, 'X', 0],
  [9, 'IX', 0],
  [5, 'V', 0],
  [4, 'IV', 0],
  [1, 'I', 0],
]

/** `form` from 0, the classic one, to 4, the shortest. */
function roman(value: number, form: Scalar = 0): Value {
  const short = form === true ? 0 : form === false ? 4 : Math.trunc(Number(form ?? 0))
  let rest = Math.trunc(value)
  if (rest < 0 || rest > 3999 || !(short >= 0 && short <= 4)) return VALUE_ERROR
  let text = ''
  for (const [size, letters, needed] of ROMAN) {
    while (needed <= short && rest >= size) {
      text += letters
      rest -= size
    }
  }
  return text
}

function arabic(text: string): Value {
  const sizes: Readonly<Record<string, number>> = { I: 1, V: 5, X: 10, L: 50, C: 100, D: 500, M: 1000 }
  const trimmed = text.trim().toUpperCase()
  const letters = trimmed.replace(/^-/, '')
  if (/[^IVXLCDM]/.test(letters)) return VALUE_ERROR
  const values = Array.from(letters, (letter) => sizes[letter]!)
  const total = values.reduce((sum, value, index) => sum + (value < (values[index + 1] ?? 0) ? -value : value), 0)
  return trimmed.startsWith('-') ? -total : total
}

function numericRows(e: Evaluation, value: Value): number[][] {
  const table = e.table(value)
  const rows = Array.from({ length: table.rows }, (_, row) =>
    Array.from({ length: table.columns }, (__, column) => {
      const one = table.at(row, column)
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
  const rows = left.map((row, index) => [...row, ...right[index]!])
  const size = left.length
  let determinant = 1
  for (let column = 0; column < size; column++) {
    let best = column
    for (let row = column + 1; row < size; row++) {
      if (Math.abs(rows[row]![column]!) > Math.abs(rows[best]![column]!)) best = row
    }
    const pivot = rows[best]![column]!
    if (pivot === 0) return { determinant: 0, solutions: [] }
    if (best !== column) {
      ;[rows[column], rows[best]] = [rows[best]!, rows[column]!]
      determinant = -determinant
    }
    determinant *= pivot
    const own = rows[column]!
    for (let row = 0; row < size; row++) {
      const factor = row === column ? 0 : rows[row]![column]! / pivot
      if (factor === 0) continue
      const other = rows[row]!
      for (let at = column; at < other.length; at++) other[at]! -= factor * own[at]!
    }
  }
  return { determinant, solutions: rows.map((row, index) => row.slice(size).map((value) => value / row[index]!)) }
}

const identity = (size: number) =>
  Array.from({ length: size }, (_, row) => Array.from({ length: size }, (__, column) => (row === column ? 1 : 0)))

function multiply(e: Evaluation, one: Value, other: Value): Value {
  const [a, b] = [numericRows(e, one), numericRows(e, other)]
  const width = a[0]?.length ?? 0
  if (width !== b.length) return VALUE_ERROR
  e.spend(a.length * width * (b[0]?.length ?? 0))
  return Matrix.fill(a.length, b[0]!.length, (row, column) => {
    let sum = 0
    for (let index = 0; index < width; index++) sum += a[row]![index]! * b[index]![column]!
    return sum
  })
}

/** Sums what a function makes of the numbers that stand at the same place in two lists. */
const pairwise = (calculate: (one: number, other: number) => number) =>
  inCell(
    'rr',
    (e, one: Value, other: Value) => {
      const [a, b] = [e.table(one).values, e.table(other).values]
      if (a.length !== b.length) return CellError.of('#N/A')
      let total = 0
      let hasPairs = false
      for (const [index, x] of a.entries()) {
        const y = b[index]!
        if (x instanceof CellError) return x
        if (y instanceof CellError) return y
        if (typeof x !== 'number' || typeof y !== 'number') continue
        total += calculate(x, y)
        hasPairs = true
      }
      return hasPairs ? total : DIVISION_BY_ZERO
    },
    { takesArrays: true },
  )

/** Rounds to a multiple whose sign doesn't matter. */
const ceilingMath = (value: number, step = 1, awayFromZero = 0) => {
  const size = Math.abs(step)
  return value < 0 && awayFromZero ? -toMultiple(-value, size, Math.ceil) : toMultiple(value, size, Math.ceil)
}
const floorMath = (value: number, step = 1, towardsZero = 0) => {
  const size = Math.abs(step)
  return value < 0 && towardsZero ? -toMultiple(-value, size, Math.floor) : toMultiple(value, size, Math.floor)
}
const CEILING_PRECISE = plain('n|n', (value: number, step?: number) => ceilingMath(value, step))

const DIGITS = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ'

const ARRAY = { givesArray: true, takesArrays: true }

export const TRIGONOMETRY: FunctionTable = {
  SIN: checked(Math.sin),
  COS: checked(Math.cos),
  TAN: checked(Math.tan),
  ASIN: checked(Math.asin),
  ACOS: checked(Math.acos),
  ATAN: checked(Math.atan),
  ATAN2: plain('nn', (x: number, y: number) => (x === 0 && y === 0 ? DIVISION_BY_ZERO : Math.atan2(y, x))),
  SINH: checked(Math.sinh),
  COSH: checked(Math.cosh),
  TANH: checked(Math.tanh),
  ASINH: checked(Math.asinh),
  ACOSH: checked(Math.acosh),
  ATANH: checked(Math.atanh),
  COT: inverse(Math.tan),
  COTH: inverse(Math.tanh),
  CSC: inverse(Math.sin),
  CSCH: inverse(Math.sinh),
  SEC: inverse(Math.cos),
  SECH: inverse(Math.cosh),
  ACOT: plain('n', (value: number) => Math.PI / 2 - Math.atan(value)),
  ACOTH: checked((value) => Math.log((value + 1) / (value - 1)) / 2),
  DEGREES: plain('n', (value: number) => (value * 180) / Math.PI),
  RADIANS: plain('n', (value: number) => (value * Math.PI) / 180),
  SQRTPI: checked((value) => Math.sqrt(value * Math.PI)),
  TRUNC: plain('n|n', (value: number, digits = 0) => roundTo(value, digits, Math.floor)),
  EVEN: plain('n', (value: number) => Math.sign(value) * Math.ceil(Math.abs(value) / 2) * 2),
  ODD: plain('n', (value: number) => (value < 0 ? -1 : 1) * (Math.ceil((Math.abs(value) + 1) / 2) * 2 - 1)),
  QUOTIENT: plain('nn', (value: number, divisor: number) =>
    divisor === 0 ? DIVISION_BY_ZERO : Math.trunc(value / divisor),
  ),
  MROUND: plain('nn', (value: number, step: number) =>
    value * step < 0 ? NUMBER_ERROR : Math.sign(value) * toMultiple(Math.abs(value), Math.abs(step), Math.round),
  ),
  'CEILING.MATH': plain('n|nn', ceilingMath),
  'CEILING.PRECISE': CEILING_PRECISE,
  'ISO.CEILING': CEILING_PRECISE,
  'ECMA.CEILING': plain('nn', (value: number, step: number) => ceilingMath(value, step)),
  'FLOOR.MATH': plain('n|nn', floorMath),
  'FLOOR.PRECISE': plain('n|n', (value: number, step?: number) => floorMath(value, step)),
  FACT: plain('n', factorial),
  FACTDOUBLE: plain('n', doubleFactorial),
  COMBIN: plain('nn', combinations),
  COMBINA: plain('nn', (count: number, chosen: number) =>
    Math.trunc(count) === 0 && Math.trunc(chosen) === 0
      ? 1
      : combinations(Math.trunc(count) + Math.trunc(chosen) - 1, chosen),
  ),
  PERMUT: plain('nn', (count: number, chosen: number) => combinations(count, chosen) * factorial(chosen)),
  PERMUTATIONA: plain('nn', (count: number, chosen: number) =>
    count < 0 || chosen < 0 ? NUMBER_ERROR : finite(Math.trunc(count) ** Math.trunc(chosen)),
  ),
  MULTINOMIAL: inCell('r||r', (e, ...values: Value[]) => {
    const numbers = wholeNumbers(e, values)
    const total = numbers.reduce((sum, value) => sum + value, 0)
    return Math.round(numbers.reduce((rest, value) => rest / factorial(value), factorial(total)))
  }),
  GCD: inCell('r||r', (e, ...values: Value[]) => wholeNumbers(e, values).reduce(greatestDivisor, 0)),
  LCM: inCell('r||r', (e, ...values: Value[]) =>
    wholeNumbers(e, values).reduce((one, other) => (other === 0 ? 0 : (one / greatestDivisor(one, other)) * other), 1),
  ),
  ROMAN: plain('n|v', roman),
  ARABIC: plain('s', arabic),
  BASE: plain('nn|n', (value: number, radix: number, length = 0) => {
    const base = Math.trunc(radix)
    if (value < 0 || value >= 2 ** 53 || base < 2 || base > 36 || length < 0 || length > 255) return NUMBER_ERROR
    return Math.trunc(value).toString(base).toUpperCase().padStart(Math.trunc(length), '0')
  }),
  DECIMAL: plain('sn', (text: string, radix: number) => {
    const base = Math.trunc(radix)
    let value = 0
    for (const letter of text.trim().toUpperCase()) {
      const digit = DIGITS.indexOf(letter)
      if (digit < 0 || digit >= base) return NUMBER_ERROR
      value = value * base + digit
    }
    return value
  }),
  SERIESSUM: inCell('nnnr', (e, x: number, first: number, step: number, list: Value) => {
    let [sum, index] = [0, 0]
    e.numbers([list], (coefficient) => (sum += coefficient * x ** (first + step * index++)))
    return finite(sum)
  }),
  SUMSQ: inCell('r||r', (e, ...values: Value[]) => {
    let sum = 0
    e.numbers(values, (value) => (sum += value * value))
    return sum
  }),
  SUMX2MY2: pairwise((x, y) => x * x - y * y),
  SUMX2PY2: pairwise((x, y) => x * x + y * y),
  SUMXMY2: pairwise((x, y) => (x - y) ** 2),
  MMULT: inCell('rr', multiply, ARRAY),
  MDETERM: inCell(
    'r',
    (e, value: Value) => {
      const rows = squareRows(e, value)
      e.spend(rows.length ** 3)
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
      return Matrix.fill(Math.trunc(rows), Math.trunc(columns), () =>
        isWhole ? low + Math.floor(e.random() * (high - low + 1)) : low + e.random() * (high - low),
      )
    },
    { isVolatile: true, givesArray: true },
  ),
}
