/*
 * Narrows a table with a header row to the records that meet a second table of conditions, then
 * reduces one of its columns to a single value. Each entry of `DATABASE` is a calculation wrapped
 * by `summary`, or by `ofNumbers` on top of it. Both let `recordsOf` pick the values first, so the
 * calculation never sees the conditions.
 */
import { CellError, type Scalar } from '../../store'
import { DIVISION_BY_ZERO, type Evaluation, type Matrix, NUMBER_ERROR, type Value, VALUE_ERROR } from '../value'
import { type Criterion, readCriterion } from './criterion'
import { type FunctionTable, inCell } from './definition'
import { meanOf, sumOf, varianceOf } from './statistics'

/** Functions over a list with a header row, of which a second list says which records count. */

const namesOf = (table: Matrix) =>
  Array.from({ length: table.columns }, (_, column) => String(table.at(0, column) ?? '').toLowerCase())

/** A plain text asks for all that begin with it. */
function readRule(e: Evaluation, value: Scalar): Criterion {
  // Texts with an operator or that read as a number keep their exact meaning; "Al" becomes "Al*"
  // and so also matches "Alan".
  const isPlain = typeof value === 'string' && !/^[<>=]/.test(value) && e.coercion.numberOf(value) === undefined
  return readCriterion(isPlain ? `${value}*` : value, e.coercion)
}

/** The values of one column in the records that count: in a row of conditions all must hold, of the rows one. */
function recordsOf(e: Evaluation, list: Value, field: Value, conditions: Value): Scalar[] {
  const [data, wanted] = [e.table(list), e.table(conditions)]
  const names = namesOf(data)
  const named = e.single(field)
  // A number counts columns from 1, so 2.9 gives index 1, the second column. An empty field takes
  // the first, and an unknown name gives -1, which the next check turns into an error.
  const column =
    typeof named === 'number' ? Math.trunc(named) - 1 : named === null ? 0 : names.indexOf(e.text(named).toLowerCase())
  if (column < 0 || column >= data.columns) throw VALUE_ERROR
  const wantedNames = namesOf(wanted)
  // Empty conditions and unknown headers are left out. A row that has none left holds no rules,
  // and `every` is true for an empty list, so such a row lets all records count.
  const rows = Array.from({ length: wanted.rows - 1 }, (_, row) =>
    wantedNames.flatMap((name, index) => {
      const value = wanted.at(row + 1, index)
      const place = names.indexOf(name)
      return value === null || value === '' || place < 0 ? [] : [{ place, rule: readRule(e, value) }]
    }),
  )
  const found: Scalar[] = []
  // The work is charged before the loop begins, as cells times rows of conditions.
  e.spend(data.values.length * Math.max(1, rows.length))
  for (let row = 1; row < data.rows; row++) {
    const counts = rows.some((rules) => rules.every(({ place, rule }) => rule.matches(data.at(row, place))))
    if (counts) found.push(data.at(row, column))
  }
  return found
}

const summary = (calculate: (values: readonly Scalar[]) => Value) =>
  inCell('rrr', (e, list: Value, field: Value, conditions: Value) => calculate(recordsOf(e, list, field, conditions)))

const ofNumbers = (calculate: (numbers: number[]) => Value) =>
  summary((values) => {
    // The first error among the chosen values is the result. `DCOUNT` and `DCOUNTA` use `summary`
    // directly, so an error doesn't stop them.
    for (const value of values) if (value instanceof CellError) return value
    return calculate(values.filter((value) => typeof value === 'number'))
  })

export const DATABASE: FunctionTable = {
  DSUM: ofNumbers(sumOf),
  DAVERAGE: ofNumbers((numbers) => (numbers.length ? meanOf(numbers) : DIVISION_BY_ZERO)),
  DCOUNT: summary((values) => values.filter((value) => typeof value === 'number').length),
  DCOUNTA: summary((values) => values.filter((value) => value !== null).length),
  DMAX: ofNumbers((numbers) => (numbers.length ? numbers.reduce((one, other) => Math.max(one, other)) : 0)),
  DMIN: ofNumbers((numbers) => (numbers.length ? numbers.reduce((one, other) => Math.min(one, other)) : 0)),
  DPRODUCT: ofNumbers((numbers) => (numbers.length ? numbers.reduce((product, value) => product * value, 1) : 0)),
  DSTDEV: ofNumbers((numbers) => Math.sqrt(varianceOf(numbers, true))),
  DSTDEVP: ofNumbers((numbers) => Math.sqrt(varianceOf(numbers, false))),
  DVAR: ofNumbers((numbers) => varianceOf(numbers, true)),
  DVARP: ofNumbers((numbers) => varianceOf(numbers, false)),
  DGET: summary((values) => (values.length === 0 ? VALUE_ERROR : values.length > 1 ? NUMBER_ERROR : values[0]!)),
}
