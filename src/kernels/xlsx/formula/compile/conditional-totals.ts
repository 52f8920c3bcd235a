import { CellError, type Scalar, type SheetArea } from '../../store'
import { difference, firstPlace, isSettledFor, type Total, wholeColumn } from '../functions/column-index'
import { type Condition, countWhere, totalWhere } from '../functions/conditional'
import type { Criterion } from '../functions/criterion'
import { exactTotal, ExactSum } from '../../exact-sum'
import type { BinaryOperator, Expression } from '../syntax/expression'
import { compareNumbers, type Evaluation, Reference } from '../value'
import type { Code, Compiler } from './compile'

/**
 * Totals that are written as products, such as "SUMPRODUCT((A$2:A9=A9)*(B$2:B9<=B9)*C$2:C9)". Thousands of rows ask for
 * them, often over ranges that grow with each. Where the cells hold nothing that SUMIFS would take in another way, its
 * indexes answer; everything else is multiplied out.
 */

type TotalCode = (e: Evaluation) => number | undefined

interface ConditionCode {
  readonly range: Code
  readonly operator: BinaryOperator
  readonly value: Code
}

const FLIPPED: Readonly<Partial<Record<BinaryOperator, BinaryOperator>>> = {
  '=': '=',
  '<': '>',
  '>': '<',
  '<=': '>=',
  '>=': '<=',
}

const HOLDS: Readonly<Partial<Record<BinaryOperator, (order: number) => boolean>>> = {
  '<': (order) => order < 0,
  '>': (order) => order > 0,
  '<=': (order) => order <= 0,
  '>=': (order) => order >= 0,
}

/** Shorter ranges are multiplied out as quickly. */
const MANY_ROWS = 32
/** So many different texts of a column are compared by the rules of the language. */
const FEW_TEXTS = 256

/** Nothing for arguments that mean something else. */
export function conditionalTotal(compiler: Compiler, list: readonly Expression[]): TotalCode | undefined {
  const conditions: ConditionCode[] = []
  const amounts: Code[] = []
  for (const argument of list) {
    // Truth values alone count nothing.
    if (conditionOf(argument)) return undefined
    for (const factor of factorsOf(argument)) {
      const condition = conditionOf(factor)
      if (condition) {
        const { range, operator, value } = condition
        conditions.push({ range: compiler.any(range), operator, value: compiler.value(value) })
      } else if (isColumn(factor)) amounts.push(compiler.any(factor))
      else return undefined
    }
  }
  if (conditions.length === 0) return (e) => productTotal(e, amounts)
  if (amounts.length > 1) return undefined
  const [amount] = amounts
  return (e) => {
    const column = amount && columnOf(amount(e))
    if (amount && !(column && holdsAmounts(e, column))) return undefined
    const found: Condition[] = []
    for (const { range, operator, value } of conditions) {
      const area = columnOf(range(e))
      const height = area && area.bottom - area.top
      if (!area || (column && height !== column.bottom - column.top)) return undefined
      const criterion = criterionFor(e, area, operator, value(e) as Scalar)
      if (!criterion) return undefined
      found.push({ range: new Reference([area]), criterion })
    }
    const [first] = found
    if (found.some(({ range }) => heightOf(range) !== heightOf(first!.range))) return undefined
    if (!column) return countWhere(e, found)
    return exactTotal(totalWhere(e, new Reference([column]), found))
  }
}

/** What the products of all rows come to, up to each row. */
interface RunningTotals {
  /** Another one as soon as a cell of the other columns changes. */
  readonly marks: readonly object[]
  readonly totals: readonly Total[]
}

/** The total of columns that are multiplied row by row. */
function productTotal(e: Evaluation, codes: readonly Code[]): number | undefined {
  const columns: SheetArea[] = []
  for (const code of codes) {
    const column = columnOf(code(e))
    if (!column || !holdsAmounts(e, column)) return undefined
    columns.push(column)
  }
  const [first, ...others] = columns as [SheetArea, ...SheetArea[]]
  if (others.some(({ top, bottom }) => bottom - top !== first.bottom - first.top)) return undefined
  const marks = others.map((one) => e.about(wholeColumn(e, one), 'mark', () => ({})))
  const places = others.map(({ sheet, left, top }) => `${sheet}!${left} ${top - first.top}`)
  const known = e.about(wholeColumn(e, first), `products with ${places.join()}`, () => ({}) as Partial<RunningTotals>)
  if (!known.marks?.every((mark, index) => mark === marks[index])) {
    Object.assign(known, { marks, totals: runningTotals(e, first, others) })
  }
  const { totals } = known as RunningTotals
  const last = Math.min(first.bottom + 1, totals.length - 1)
  return exactTotal(difference(totals[last]!, totals[Math.min(first.top, last)]!))
}

function runningTotals(e: Evaluation, first: SheetArea, others: readonly SheetArea[]): readonly Total[] {
  const gridOf = ({ sheet }: SheetArea) => e.workbook.sheet(sheet)!.cells
  const total = new ExactSum()
  const totals: Total[] = [{ sum: 0, rest: 0, count: 0 }]
  const lastRow = e.lastRow(first.sheet)
  for (let row = 0; row <= lastRow; row++) {
    let product = gridOf(first).value(row, first.left)
    for (const one of others) {
      const place = row + one.top - first.top
      const value = place < 0 ? null : gridOf(one).value(place, one.left)
      product = typeof product === 'number' && typeof value === 'number' ? product * value : null
    }
    if (typeof product === 'number') total.add(product)
    totals.push({ sum: total.sum, rest: total.rest, count: 0 })
  }
  return totals
}

const heightOf = (range: Condition['range']) => {
  const [area] = (range as Reference).areas
  return area!.bottom - area!.top
}

function factorsOf(expression: Expression): readonly Expression[] {
  if (expression.type === 'binary' && expression.operator === '*') {
    return [...factorsOf(expression.left), ...factorsOf(expression.right)]
  }
  const isDouble = expression.type === 'negate' && expression.operand.type === 'negate'
  return isDouble ? factorsOf((expression.operand as typeof expression).operand) : [expression]
}

function conditionOf(expression: Expression) {
  if (expression.type !== 'binary') return undefined
  const { operator, left, right } = expression
  const flipped = FLIPPED[operator]
  if (!flipped || isColumn(left) === isColumn(right)) return undefined
  return isColumn(left) ? { range: left, operator, value: right } : { range: right, operator: flipped, value: left }
}

/** Whether an expression names several cells of one column. */
function isColumn(expression: Expression): boolean {
  if (expression.type === 'table') {
    return !expression.part.rows.includes('thisRow') && expression.part.lastColumn === undefined
  }
  if (expression.type !== 'area') return false
  const { top, bottom, isTopFixed, isBottomFixed } = expression.area
  return top !== bottom || isTopFixed !== isBottomFixed
}

function columnOf(value: unknown): SheetArea | undefined {
  const area = value instanceof Reference && value.areas.length === 1 ? value.areas[0]! : undefined
  return area && area.left === area.right && area.bottom - area.top > MANY_ROWS ? area : undefined
}

/** What a column's cells hold, by rows. */
interface ColumnContents {
  readonly numbers: readonly number[]
  readonly errors: readonly number[]
  readonly others: readonly number[]
  readonly isWhole: boolean
  /** The different texts; nothing when there are many. */
  readonly texts: ReadonlySet<string> | undefined
}

/** Nothing while some of the cells wait for other formulas. */
function contentsOf(e: Evaluation, area: SheetArea): ColumnContents | undefined {
  const column = wholeColumn(e, area)
  if (!isSettledFor(e, column)) return undefined
  return e.about(column, 'contents', () => {
    const [numbers, errors, others]: [number[], number[], number[]] = [[], [], []]
    const texts = new Set<string>()
    let isWhole = true
    e.cells(column, (value, row) => {
      if (typeof value === 'number') {
        numbers.push(row)
        isWhole &&= Number.isSafeInteger(value)
      } else if (value instanceof CellError) errors.push(row)
      else {
        others.push(row)
        if (typeof value === 'string' && texts.size <= FEW_TEXTS) texts.add(value)
      }
    })
    return { numbers, errors, others, isWhole, texts: texts.size <= FEW_TEXTS ? texts : undefined }
  })
}

const countWithin = (rows: readonly number[], { top, bottom }: SheetArea) =>
  firstPlace(rows, (row) => row > bottom) - firstPlace(rows, (row) => row >= top)

function holdsAmounts(e: Evaluation, area: SheetArea): boolean {
  const contents = contentsOf(e, area)
  return !!contents && countWithin(contents.errors, area) === 0 && countWithin(contents.others, area) === 0
}

/** The condition of SUMIFS that holds for the same cells of an area; nothing where there may be none. */
function criterionFor(e: Evaluation, area: SheetArea, operator: BinaryOperator, value: Scalar): Criterion | undefined {
  if (typeof value !== 'number' && typeof value !== 'string') return undefined
  const contents = contentsOf(e, area)
  if (!contents || countWithin(contents.errors, area) > 0) return undefined
  const holds = HOLDS[operator]
  if (holds) {
    // Texts lie above all numbers here, and empty cells are nothing.
    const isNumbers = countWithin(contents.numbers, area) === area.bottom - area.top + 1
    if (typeof value !== 'number' || !isNumbers) return undefined
    return {
      bound: { operator, value },
      matches: (one) => typeof one === 'number' && holds(compareNumbers(one, value)),
    }
  }
  if (typeof value === 'number') {
    // Texts may show the number, and fractions be equal but for rounding.
    const isExact = contents.isWhole && Number.isSafeInteger(value) && value !== 0
    if (!isExact || countWithin(contents.others, area) > 0) return undefined
    return { equals: value, matches: (one) => one === value }
  }
  const text = textLike(e, contents, value)
  if (text === undefined) return undefined
  const lower = text.toLowerCase()
  return { equals: text, matches: (one) => typeof one === 'string' && one.toLowerCase() === lower }
}

/** A text that differs only in its case from all that equal `wanted` by the rules of the language. */
function textLike({ coercion }: Evaluation, { texts }: ColumnContents, wanted: string): string | undefined {
  if (!texts || wanted === '' || coercion.numberOf(wanted) !== undefined) return undefined
  const alike = [...texts].filter((text) => coercion.isSameText(text, wanted))
  const [first = wanted] = alike
  const isOne = alike.every((text) => text.toLowerCase() === first.toLowerCase())
  return isOne && coercion.numberOf(first) === undefined ? first : undefined
}
