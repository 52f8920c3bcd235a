import { CellError, type Scalar } from '../../store'
import { type Evaluation, Matrix, NUMBER_ERROR, type Value } from '../value'

/**
 * How a function takes an argument:
 *
 * - `n` a number, `s` a text, `b` a boolean, `v` any single value: errors in them are the result
 * - `x` a single value, errors too
 * - `r` as it stands: cells, an array or a single value
 */
export type ParameterKind = 'n' | 's' | 'b' | 'v' | 'x' | 'r'

export interface FunctionDefinition {
  /** Gives a value or throws a `CellError`. Arguments that were left out at the end are undefined. */
  readonly call: (e: Evaluation, values: readonly (Value | undefined)[]) => Value
  readonly parameters: readonly ParameterKind[]
  /** How many arguments must be given. */
  readonly required: number
  /** The last so many parameters may be given again and again. */
  readonly repeated: number
  /** Arguments are calculated as arrays, also where a formula takes single values. */
  readonly takesArrays: boolean
  readonly isVolatile: boolean
  /** Whether the result can have several values. */
  readonly givesArray: boolean
  /** Whether the result depends on where cells are. */
  readonly asksPlace: boolean
  /** An argument that is skipped, as in "f(1,,2)", counts as one that was left out, not as empty. */
  readonly takesSkipped: boolean
}

export type FunctionOptions = Partial<
  Pick<FunctionDefinition, 'takesArrays' | 'isVolatile' | 'givesArray' | 'asksPlace' | 'takesSkipped'>
>

/**
 * Defines a function that needs the calculation around it. `signature` has the kinds of its parameters: those that must
 * be given, then behind "|" those that may, then behind another "|" a group that repeats, such as "r|b" or "rv||rv".
 */
export function inCell(
  signature: string,
  call: (e: Evaluation, ...values: never[]) => Value,
  options: FunctionOptions = {},
): FunctionDefinition {
  const [required = '', optional = '', repeated = ''] = signature.split('|')
  return {
    call: (e, values) => call(e, ...(values as never[])),
    parameters: [...(required + optional + repeated)] as ParameterKind[],
    required: required.length,
    repeated: repeated.length,
    takesArrays: false,
    isVolatile: false,
    givesArray: false,
    asksPlace: false,
    takesSkipped: false,
    ...options,
  }
}

/** The same for a function of its arguments alone. */
export function plain(
  signature: string,
  call: (...values: never[]) => Value,
  options?: FunctionOptions,
): FunctionDefinition {
  const definition = inCell(signature, () => null, options)
  return { ...definition, call: (_, values) => call(...(values as never[])) }
}

export type FunctionTable = Readonly<Record<string, FunctionDefinition>>

/** The kind of the argument at `index`, or nothing when the function takes no so many. */
export function parameterKind({ parameters, repeated }: FunctionDefinition, index: number): ParameterKind | undefined {
  if (index < parameters.length) return parameters[index]
  return repeated ? parameters[parameters.length - repeated + ((index - parameters.length) % repeated)] : undefined
}

/** Calls a function with single values of the kinds that it takes. */
function callOnce(e: Evaluation, definition: FunctionDefinition, values: readonly (Value | undefined)[]): Value {
  const converted = values.map((value, index) => {
    if (value === undefined) return undefined
    switch (parameterKind(definition, index)) {
      case 'n':
        return typeof value === 'number' ? value : e.number(value)
      case 's':
        return e.text(value)
      case 'b':
        return e.boolean(value)
      case 'v':
        if (value instanceof CellError) throw value
        return value
      default:
        return value
    }
  })
  return definition.call(e, converted)
}

/**
 * Calls a function. Where it takes a single value and gets several, it is called for each of them, and the results stand
 * as the values did.
 */
export function callFunction(
  e: Evaluation,
  definition: FunctionDefinition,
  values: readonly (Value | undefined)[],
): Value {
  const isMany = (value: Value | undefined, index: number): value is Matrix =>
    value instanceof Matrix && parameterKind(definition, index) !== 'r'
  if (!values.some(isMany)) return callGuarded(e, definition, values)
  const many = values.filter(isMany)
  const rows = Math.max(...many.map((matrix) => matrix.rows))
  const columns = Math.max(...many.map((matrix) => matrix.columns))
  e.spend(rows * columns)
  return Matrix.fill(rows, columns, (row, column) => {
    let isOutside = false
    const single = values.map((value, index) => {
      if (!(value instanceof Matrix) || parameterKind(definition, index) === 'r') return value
      const one = value.spread(row, column)
      if (one === undefined) isOutside = true
      return one
    })
    if (isOutside) return CellError.of('#N/A')
    return firstOf(e, callGuarded(e, definition, single))
  })
}

const firstOf = (e: Evaluation, value: Value): Scalar => e.single(value)

function callGuarded(e: Evaluation, definition: FunctionDefinition, values: readonly (Value | undefined)[]): Value {
  try {
    return callOnce(e, definition, values)
  } catch (error) {
    if (error instanceof CellError) return error
    throw error
  }
}

/** The error that a calculation throws is its result. */
export function guarded(act: () => Value): Value {
  try {
    return act()
  } catch (error) {
    if (error instanceof CellError) return error
    throw error
  }
}

/** The same for a whole formula, where one that never comes to an end or exhausts the stack is done with too. */
export function settled(act: () => Value): Value {
  try {
    return guarded(act)
  } catch (error) {
    if (error instanceof RangeError) return NUMBER_ERROR
    throw error
  }
}
