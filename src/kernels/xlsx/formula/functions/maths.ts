import { CellError } from '../../store'
import { power } from '../compile/operators'
import { DIVISION_BY_ZERO, type Evaluation, finite, Matrix, NUMBER_ERROR, type Value, VALUE_ERROR } from '../value'
import { type FunctionTable, inCell, plain } from './definition'
import { summaryOf } from './statistics'

/** Rounds half away from zero, as people do on paper: 2.675 to two digits is 2.68, though its binary form lies below. */
export function roundTo(value: number, digits: number, round: (value: number) => number = Math.round): number {
  const places = Math.trunc(digits)
  if (places > 15) return value
  if (places < -308) return 0
  const shifted = shift(Math.abs(value), places)
  const rounded = shift(round(correct(shifted)), -places)
  return value < 0 ? 0 - rounded : rounded
}

function shift(value: number, places: number): number {
  const [digits = '0', exponent = '0'] = String(value).split('e')
  return Number(`${digits}e${Number(exponent) + places}`)
}

/** Leaves out what only binary fractions add behind the 15th digit. */
const correct = (value: number) => (Math.abs(value) < 1e15 ? Number(value.toPrecision(15)) : value)

function sum(e: Evaluation, ...values: Value[]): number {
  const column = summaryOf(e, values[0])
  if (column?.error) throw column.error
  let total = column?.total ?? 0
  e.numbers(column ? values.slice(1) : values, (value) => (total += value))
  return total
}

function product(e: Evaluation, ...values: Value[]): number {
  let total = 1
  let isEmpty = true
  e.numbers(values, (value) => {
    total *= value
    isEmpty = false
  })
  return isEmpty ? 0 : total
}

function sumProduct(e: Evaluation, ...values: Value[]): Value {
  const tables = values.map((value) => e.table(value))
  const [first] = tables
  const isFitting = tables.every((table) => table.rows === first!.rows && table.columns === first!.columns)
  if (!isFitting) return VALUE_ERROR
  let total = 0
  e.spend(first!.values.length * tables.length)
  for (let index = 0; index < first!.values.length; index++) {
    let product = 1
    for (const { values: list } of tables) {
      const value = list[index]!
      if (value instanceof CellError) return value
      product *= typeof value === 'number' ? value : 0
    }
    total += product
  }
  return total
}

/** A multiple of `step` near `value`, chosen by `round`. */
export function toMultiple(value: number, step: number, round: (value: number) => number): number {
  return step === 0 ? 0 : round(correct(value / step)) * step
}

export const MATHS: FunctionTable = {
  ABS: plain('n', (value: number) => Math.abs(value)),
  INT: plain('n', (value: number) => Math.floor(value)),
  MOD: plain('nn', (value: number, divisor: number) => {
    if (divisor === 0) return DIVISION_BY_ZERO
    const rest = value - divisor * Math.floor(correct(value / divisor))
    return Math.abs(rest) < Math.abs(divisor) * 1e-14 ? 0 : rest
  }),
  PI: plain('', () => Math.PI),
  PRODUCT: inCell('||r', product),
  ROUND: plain('nn', (value: number, digits: number) => roundTo(value, digits)),
  ROUNDDOWN: plain('nn', (value: number, digits: number) => roundTo(value, digits, Math.floor)),
  ROUNDUP: plain('nn', (value: number, digits: number) => roundTo(value, digits, Math.ceil)),
  SQRT: plain('n', (value: number) => (value < 0 ? NUMBER_ERROR : Math.sqrt(value))),
  SUM: inCell('||r', sum),
  SUMPRODUCT: inCell('r||r', sumProduct, { takesArrays: true }),
  SIGN: plain('n', (value: number) => Math.sign(value)),
  POWER: plain('nn', power),
  EXP: plain('n', (value: number) => finite(Math.exp(value))),
  LN: plain('n', (value: number) => (value <= 0 ? NUMBER_ERROR : Math.log(value))),
  LOG10: plain('n', (value: number) => (value <= 0 ? NUMBER_ERROR : Math.log10(value))),
  LOG: plain('n|n', (value: number, base = 10) => {
    if (value <= 0 || base <= 0) return NUMBER_ERROR
    if (base === 1) return DIVISION_BY_ZERO
    return base === 10 ? Math.log10(value) : base === 2 ? Math.log2(value) : Math.log(value) / Math.log(base)
  }),
  RAND: inCell('', (e) => e.random(), { isVolatile: true }),
  RANDBETWEEN: inCell(
    'nn',
    (e, low: number, high: number) => {
      const [from, to] = [Math.ceil(low), Math.floor(high)]
      return from > to ? NUMBER_ERROR : from + Math.floor(e.random() * (to - from + 1))
    },
    { isVolatile: true },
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
  CEILING: plain('nn', (value: number, step: number) =>
    value > 0 && step < 0 ? NUMBER_ERROR : toMultiple(value, step, Math.ceil),
  ),
  FLOOR: plain('nn', (value: number, step: number) => {
    if (value > 0 && step < 0) return NUMBER_ERROR
    return step === 0 && value !== 0 ? DIVISION_BY_ZERO : toMultiple(value, step, Math.floor)
  }),
}
