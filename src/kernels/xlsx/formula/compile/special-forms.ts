/*
 * Compiles the functions whose arguments can't simply be calculated beforehand. A form checks and
 * compiles its arguments once and returns code that decides, at each evaluation, which of them to
 * run; a wrong number of arguments gives code that answers VALUE_ERROR. Where a condition turns
 * out to be a matrix, the choice is made for each of its values and the results are put together
 * in one matrix. Named values live in `e.frame`, by positions that the compiler gives out, so code
 * that extends the frame must put the former one back.
 */
import { CellError, type Scalar } from '../../store'
import { guarded } from '../functions/definition'
import type { Expression } from '../syntax/expression'
import {
  CALCULATION_ERROR,
  type Evaluation,
  Lambda,
  Matrix,
  NOT_AVAILABLE,
  Reference,
  SparseMatrix,
  type Value,
  VALUE_ERROR,
} from '../value'
import type { Code, Compiler } from './compile'

/** Functions that calculate only the arguments that they need, or that name values. */
type SpecialForm = (compiler: Compiler, list: readonly Expression[]) => Code

const wrong: Code = () => VALUE_ERROR

/** A condition's value for a single case; several are told apart by the caller. */
function condition(e: Evaluation, value: Value): boolean | CellError | Matrix {
  if (value instanceof Matrix) return value
  return e.coercion.toBoolean(e.single(value))
}

/** Chooses, for each value of a matrix of conditions, between results that may be several too. */
function chooseEach(e: Evaluation, conditions: Matrix, choose: (condition: Scalar) => Value): Matrix {
  // Keyed by identity: a result that comes back for many conditions becomes a table a single time,
  // provided that `choose` returns the same object.
  const tables = new Map<Value, Matrix>()
  const tableOf = (value: Value) => {
    let table = tables.get(value)
    if (!table) tables.set(value, (table = e.table(value)))
    return table
  }
  const few = conditions instanceof SparseMatrix ? chooseFew(conditions, choose, tableOf) : undefined
  if (few) return few
  const chosen = conditions.values.map((one) => tableOf(choose(one)))
  // The outcome grows with its results: conditions of 3 by 1 with a result of 1 by 4 give 3 by 4.
  const rows = Math.max(conditions.rows, ...chosen.map((table) => table.rows))
  const columns = Math.max(conditions.columns, ...chosen.map((table) => table.columns))
  e.spend(rows * columns)
  return Matrix.fill(rows, columns, (row, column) => {
    // A single row or column of conditions serves all rows or columns of the outcome. With
    // conditions of 1 by 3, the cell at row 4, column 2 takes condition 0 * 3 + 2 = 2.
    const [ownRow, ownColumn] = [conditions.rows === 1 ? 0 : row, conditions.columns === 1 ? 0 : column]
    if (ownRow >= conditions.rows || ownColumn >= conditions.columns) return NOT_AVAILABLE
    const one = chosen[ownRow * conditions.columns + ownColumn]!.spread(row, column)
    return one === undefined ? NOT_AVAILABLE : one
  })
}

/** The same where most conditions are alike and have a single result; nothing when the rest must be chosen each. */
function chooseFew(
  { rows, columns, rest, places, few }: SparseMatrix,
  choose: (condition: Scalar) => Value,
  tableOf: (value: Value) => Matrix,
): Matrix | undefined {
  // When the few fill the whole matrix, `rest` stands nowhere, and choosing for it would run a
  // branch that no cell needs.
  if (places.length === rows * columns || few.some((one) => one !== few[0])) return undefined
  const result = choose(rest)
  if (result instanceof Matrix || result instanceof Reference || result instanceof Lambda) return undefined
  if (places.length === 0) return SparseMatrix.withFew(rows, columns, result, [], [])
  const table = tableOf(choose(few[0]!))
  const isOne = table.rows === 1 && table.columns === 1
  // A place is an index into the conditions. It means the same cell in the table when the shapes
  // agree; a single value is read at 0 for all places.
  if (!isOne && (table.rows !== rows || table.columns !== columns)) return undefined
  const chosen = places.map((place) => table.valueAt(isOne ? 0 : place))
  return SparseMatrix.withFew(rows, columns, result, places, chosen)
}

/**
 * Runs code at the first call and repeats its value afterwards. The holder object lets results
 * such as false or null count as known. The value belongs to one evaluation, so the wrapper has to
 * be made inside the running code, not while compiling.
 */
const once = (code: Code): Code => {
  let known: { readonly value: Value } | undefined
  return (e) => (known ??= { value: code(e) }).value
}

const IF: SpecialForm = (compiler, list) => {
  if (list.length < 2 || list.length > 3) return wrong
  const test = compiler.value(list[0]!)
  const yes = compiler.any(list[1]!)
  const no: Code = list[2] ? compiler.any(list[2]) : () => false
  return (e) => {
    const holds = condition(e, test(e))
    if (holds === true) return yes(e)
    if (holds === false) return no(e)
    if (holds instanceof CellError) return holds
    // A single condition has returned by now after running one branch. Here both may be needed,
    // each for many cells, and `chooseFew` may ask before giving up and leaving `chooseEach` to
    // ask again.
    const [whenYes, whenNo] = [once(yes), once(no)]
    return chooseEach(e, holds, (one) => {
      const each = e.coercion.toBoolean(one)
      return each instanceof CellError ? each : each ? whenYes(e) : whenNo(e)
    })
  }
}

const IFS: SpecialForm = (compiler, list) => {
  if (list.length < 2 || list.length % 2 !== 0) return wrong
  const [test, result, ...rest] = list
  // Pairs become nested conditions: IFS(a, 1, b, 2) is IF(a, 1, IFS(b, 2)), and the innermost one
  // ends in NOT_AVAILABLE.
  const otherwise: Expression =
    rest.length > 0 ? { type: 'call', name: 'IFS', arguments: rest, at: 0 } : { type: 'constant', value: NOT_AVAILABLE }
  return IF(compiler, [test!, result!, otherwise])
}

/** Replaces the failures that `isCaught` names. */
const rescue =
  (isCaught: (error: CellError) => boolean): SpecialForm =>
  (compiler, list) => {
    if (list.length !== 2) return wrong
    const [code, otherwise] = [compiler.value(list[0]!), compiler.value(list[1]!)]
    return (e) => {
      const value = guarded(() => code(e))
      if (value instanceof CellError) return isCaught(value) ? otherwise(e) : value
      if (!(value instanceof Matrix)) return value
      // Without a failure to replace, the matrix goes back as it is and the second argument isn't
      // calculated.
      const hasFailures = value.values.some((one) => one instanceof CellError && isCaught(one))
      if (!hasFailures) return value
      const instead = once(otherwise)
      return chooseEach(e, value, (one) => (one instanceof CellError && isCaught(one) ? instead(e) : one))
    }
  }

const CHOOSE: SpecialForm = (compiler, list) => {
  if (list.length < 2) return wrong
  const index = compiler.value(list[0]!)
  const choices = list.slice(1).map((choice) => compiler.any(choice))
  const pick = (e: Evaluation, value: Scalar): Value => {
    const number = e.coercion.toNumber(value)
    if (typeof number !== 'number') return number
    // Choices count from 1 and fractions are cut off: 2.9 takes index 1, the second choice, while
    // 0.5 takes index -1, finds none and gives VALUE_ERROR.
    return choices[Math.trunc(number) - 1]?.(e) ?? VALUE_ERROR
  }
  return (e) => {
    const chosen = index(e)
    return chosen instanceof Matrix ? chooseEach(e, chosen, (one) => pick(e, one)) : pick(e, e.single(chosen))
  }
}

const SWITCH: SpecialForm = (compiler, list) => {
  if (list.length < 3) return wrong
  const subject = compiler.value(list[0]!)
  const codes = list.slice(1).map((one, index) => (index % 2 === 0 ? compiler.value(one) : compiler.any(one)))
  // After the subject come pairs, and one left over is the default. With 1, "a", 2, "b", "c" there
  // are five codes: the loop in `pick` looks at 0 and 2 and stops before 4.
  const hasDefault = codes.length % 2 === 1
  const defaultCode = hasDefault ? compiler.any(list.at(-1)!) : () => NOT_AVAILABLE
  const pick = (e: Evaluation, value: Scalar): Value => {
    if (value instanceof CellError) return value
    for (let i = 0; i + 1 < codes.length; i += 2) {
      const one = e.single(codes[i]!(e))
      if (one instanceof CellError) return one
      // Values of different types don't match, so the text "1" isn't the number 1. Later
      // candidates aren't calculated once one matches.
      if (typeof one === typeof value && e.coercion.compare(one, value) === 0) return codes[i + 1]!(e)
    }
    return defaultCode(e)
  }
  return (e) => {
    const value = subject(e)
    return value instanceof Matrix ? chooseEach(e, value, (one) => pick(e, one)) : pick(e, e.single(value))
  }
}

const parameterName = (expression: Expression | undefined) =>
  expression?.type === 'name' && !expression.span ? expression.name : undefined

const LET: SpecialForm = (compiler, list) => {
  if (list.length < 3 || list.length % 2 === 0) return wrong
  const name = parameterName(list[0])
  if (name === undefined) return wrong
  // Compiled before the name is added, so a value can't refer to the name that it defines.
  const value = compiler.any(list[1]!)
  const rest = list.slice(2)
  // Further pairs are a LET of their own inside the first name: LET(a, 1, b, a + 1, b * 2) goes on
  // with b, a + 1, b * 2.
  const body = compiler.withNames([name], () => (rest.length === 1 ? compiler.any(rest[0]!) : LET(compiler, rest)))
  return (e) => {
    const outer = e.frame
    const named = value(e)
    // A new array, since a `Lambda` may have captured the former one and must not see it change.
    e.frame = [...outer, named]
    try {
      return body(e)
    } finally {
      e.frame = outer
    }
  }
}

const LAMBDA: SpecialForm = (compiler, list) => {
  const names = list.slice(0, -1).map(parameterName)
  const body = list.at(-1)
  if (!body || names.includes(undefined)) return wrong
  const code = compiler.withNames(names as string[], () => compiler.withArrays(true, () => compiler.any(body)))
  return (e) => {
    // The frame at the time of creation: the body sees the names around its definition, not those
    // where it is called.
    const captured = e.frame
    return new Lambda(names.length, (inner, values) =>
      inner.nest(() => {
        const outer = inner.frame
        // Goes by the names, not by the values given: a missing value still takes its position as
        // undefined, which is what ISOMITTED looks for.
        inner.frame = [...captured, ...names.map((_, index) => values[index]!)]
        try {
          return code(inner)
        } finally {
          inner.frame = outer
        }
      }),
    )
  }
}

const ISOMITTED: SpecialForm = (compiler, list) => {
  const name = parameterName(list[0])
  const slot = name === undefined ? -1 : compiler.slotOf(name)
  return (e) => (slot < 0 ? CALCULATION_ERROR : e.frame[slot] === undefined)
}

/**
 * Without a prototype, looking up a name such as "toString" finds nothing. IFNA compares by
 * identity, so it catches the shared NOT_AVAILABLE object.
 */
export const SPECIAL_FORMS: Readonly<Record<string, SpecialForm | undefined>> = Object.assign(
  Object.create(null) as Record<string, SpecialForm>,
  {
    IF,
    IFS,
    IFERROR: rescue(() => true),
    IFNA: rescue((error) => error === NOT_AVAILABLE),
    CHOOSE,
    SWITCH,
    LET,
    LAMBDA,
    ISOMITTED,
  },
)
