/*
 * Evaluates a tree of operators against one row and collects the columns or literals such a tree
 * contains. `evaluateTableExpression` recurses: it answers literals, columns, `if` and `coalesce`
 * itself, and hands the evaluated arguments of other operators to `operate`. Malformed expressions
 * throw, whereas an error held in a cell or made by a division by zero travels upwards as an
 * ordinary value. All calls for a tree share one budget through the context.
 */
import {
  compareTypedValues,
  type DatasetRow,
  type TableBudget,
  type TypedValue,
  typeOfValue,
  valueText,
} from './dataset'
import { BoundedDecimal, type Rounding } from './decimal'
import { invalidTable, tableError } from './table-error'

/** A calculation over one row. */
export interface TableExpression {
  /**
   * `literal` reads `value`, `column` reads `key`, and the other operators read `args`. Only
   * `divide` uses `scale` and `rounding`.
   */
  readonly op: string
  readonly value?: TypedValue
  readonly key?: string
  readonly args?: readonly TableExpression[]
  readonly scale?: number
  readonly rounding?: Rounding
}

export interface EvaluationContext {
  readonly budget: TableBudget
  readonly columns: ReadonlySet<string>
}

const DEEPEST = 40
const MOST_ARGUMENTS = 32

const COMPARISONS: Readonly<Record<string, (order: number) => boolean>> = {
  eq: (order) => order === 0,
  ne: (order) => order !== 0,
  lt: (order) => order < 0,
  lte: (order) => order <= 0,
  gt: (order) => order > 0,
  gte: (order) => order >= 0,
}
const ARITHMETIC = ['add', 'subtract', 'multiply', 'divide']
const ARITIES: Readonly<Record<string, number>> = {
  ...Object.fromEntries([...Object.keys(COMPARISONS), ...ARITHMETIC].map((op) => [op, 2])),
  not: 1,
  toDecimal: 1,
  toString: 1,
  if: 3,
}
/**
 * The four operators named here have no fixed arity and take 1 to 32 arguments.
 */
const KNOWN: ReadonlySet<string> = new Set([...Object.keys(ARITIES), 'concat', 'coalesce', 'and', 'or'])

export function evaluateTableExpression(
  expression: TableExpression,
  row: DatasetRow,
  context: EvaluationContext,
  depth = 0,
): TypedValue {
  // Spent on entry, so each visited node costs budget, even a literal. Branches that are skipped
  // cost nothing.
  context.budget.spend()
  if (depth > DEEPEST) throw tableError('LimitExceeded', 'Expression depth exceeded.')
  const { op, args } = expression
  if (op === 'literal') return expression.value ?? null
  if (op === 'column') {
    const { key = '' } = expression
    // An unknown column throws, but a known column whose cell is missing from this row reads as
    // null.
    if (!context.columns.has(key)) throw tableError('TargetNotFound', `Unknown column: ${key}`)
    return row.cells[key]?.value ?? null
  }
  if (!KNOWN.has(op)) throw invalidTable(`Unknown expression: ${op}`)
  if (!Array.isArray(args)) throw invalidTable('Expression requires args.')
  const arity = Object.hasOwn(ARITIES, op) ? ARITIES[op] : undefined
  if (args.length < 1 || args.length > MOST_ARGUMENTS || (arity !== undefined && args.length !== arity)) {
    throw invalidTable(`Invalid arity for ${op}.`)
  }
  // Takes one parameter on purpose of `args.map` below: the index that `map` also passes is
  // ignored and cannot be taken for a depth.
  const evaluate = (argument: TableExpression) => evaluateTableExpression(argument, row, context, depth + 1)
  if (op === 'if') {
    const condition = evaluate(args[0]!)
    // Null and error values are refused here too, since neither is a boolean. Only the chosen
    // branch is evaluated afterwards, so the other may hold a calculation that would fail.
    if (typeof condition !== 'boolean') throw invalidTable('if requires a boolean condition.')
    return evaluate(args[condition ? 1 : 2]!)
  }
  if (op === 'coalesce') {
    for (const argument of args) {
      const value = evaluate(argument)
      // An error value is not null, so it ends the search and becomes the result.
      if (value !== null) return value
    }
    return null
  }
  // These operators evaluate all arguments first, so `and` and `or` do not stop early: `and(false,
  // 1/0)` gives the division error. The leftmost error wins.
  const values = args.map(evaluate)
  const error = values.find((value) => typeOfValue(value) === 'error')
  return error ?? operate(expression, values)
}

/** What an operator makes of its arguments, none of which is an error. */
function operate({ op, scale, rounding }: TableExpression, values: readonly TypedValue[]): TypedValue {
  const [first = null, second = null] = values
  if (op === 'and' || op === 'or' || op === 'not') {
    // Null counts as a wrong type here, not as false.
    if (!values.every((value) => typeof value === 'boolean')) throw invalidTable('Boolean operators require booleans.')
    return op === 'not' ? !first : op === 'and' ? values.every(Boolean) : values.some(Boolean)
  }
  if (op === 'toString') return valueText(first)
  if (op === 'concat') return values.map(valueText).join('')
  if (op === 'toDecimal') {
    return first === null ? null : { decimal: BoundedDecimal.parse(valueText(first).trim()).toString() }
  }
  // Must stay below the `toString` case: a plain object would answer that name with its inherited
  // method.
  const compares = COMPARISONS[op]
  if (first === null || second === null) {
    // Two nulls are equal, and null differs from any other value. Ordering and arithmetic with a
    // null give null, even when the divisor is zero.
    if (op === 'eq') return first === second
    return op === 'ne' ? first !== second : null
  }
  if (compares) return compares(compareTypedValues(first, second))
  if (typeOfValue(first) !== 'decimal' || typeOfValue(second) !== 'decimal') {
    throw invalidTable('Arithmetic requires decimal values; use explicit toDecimal.')
  }
  const [a, b] = [BoundedDecimal.parse(valueText(first)), BoundedDecimal.parse(valueText(second))]
  // Tested before `divide`, which would throw and end the whole evaluation instead of marking one
  // value. 0.00 counts as zero as well.
  if (op === 'divide' && b.coefficient === 0n) return { error: 'DIV_ZERO' }
  const result =
    op === 'add'
      ? a.add(b)
      : op === 'subtract'
        ? a.subtract(b)
        : op === 'multiply'
          ? a.multiply(b)
          : a.divide(b, scale, rounding)
  return { decimal: result.toString() }
}

/** The columns that an expression reads, each once. */
export function expressionColumns(expression: TableExpression, columns = new Set<string>()): ReadonlySet<string> {
  // Walks the tree without evaluating it, so both branches of an `if` are counted. The recursion
  // fills one shared set.
  if (expression.op === 'column' && expression.key !== undefined) columns.add(expression.key)
  for (const argument of expression.args ?? []) expressionColumns(argument, columns)
  return columns
}

/** Visits the fixed values of an expression. */
export function forEachLiteral(expression: TableExpression, visit: (value: unknown) => void): void {
  if (expression.op === 'literal') visit(expression.value)
  for (const argument of expression.args ?? []) forEachLiteral(argument, visit)
}
