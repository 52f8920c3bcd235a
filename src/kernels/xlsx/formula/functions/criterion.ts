import { CellError, type Scalar } from '../../store'
import type { Coercion } from '../value'

/** A condition such as `">=5"` or `"Al*"`, as counting and summing functions take it. */
export interface Criterion {
  readonly matches: (value: Scalar) => boolean
  /** The value that a cell must equal, for a condition that asks just that; found by `criterionKey`. */
  readonly equals?: Scalar
  /** The number above or below which a cell must lie, for a condition that asks just that. */
  readonly bound?: { readonly operator: string; readonly value: number }
  /** The text with wildcards that a cell must match, for a condition that asks just that. */
  readonly pattern?: string
  /** What a cell must not meet, for a condition that asks just that. */
  readonly excluded?: Criterion
}

const OPERATOR = /^(<>|<=|>=|=|<|>)/

export function readCriterion(value: Scalar, coercion: Coercion): Criterion {
  if (typeof value !== 'string') {
    const wanted = value ?? 0
    return typeof wanted === 'number' ? numberEquality(wanted, coercion) : { matches: (one) => one === wanted }
  }
  const operator = OPERATOR.exec(value)?.[0] ?? ''
  const text = value.slice(operator.length)
  const wanted = operandOf(text, coercion)
  if (operator === '' || operator === '=') return equality(text, wanted, operator === '=', coercion)
  if (operator === '<>') {
    const excluded = equality(text, wanted, true, coercion)
    return { matches: (one) => !excluded.matches(one), excluded }
  }
  const holds = {
    '<': (order: number) => order < 0,
    '>': (order: number) => order > 0,
    '<=': (order: number) => order <= 0,
    '>=': (order: number) => order >= 0,
  }[operator]!
  // Nothing lies above or below nothing.
  if (text === '') return { matches: () => false }
  const kind = typeof wanted
  return {
    ...(typeof wanted === 'number' ? { bound: { operator, value: wanted } } : {}),
    matches: (one) => one !== null && typeof one === kind && holds(coercion.compare(one, wanted)),
  }
}

/** Texts that show the number count as well. */
function numberEquality(wanted: number, coercion: Coercion): Criterion {
  return {
    equals: wanted,
    matches: (one) =>
      one === wanted || (typeof one === 'string' && /\d/.test(one) && coercion.numberOf(one) === wanted),
  }
}

function operandOf(text: string, coercion: Coercion): Scalar {
  const upper = text.toUpperCase()
  if (upper === 'TRUE' || upper === 'FALSE') return upper === 'TRUE'
  return CellError.of(upper) ?? coercion.numberOf(text) ?? text
}

function equality(text: string, wanted: Scalar, isWritten: boolean, coercion: Coercion): Criterion {
  if (text === '') {
    // "=" asks for cells without anything, "" also for empty texts.
    return { matches: isWritten ? (one) => one === null : (one) => one === null || one === '' }
  }
  if (typeof wanted === 'number') return numberEquality(wanted, coercion)
  if (typeof wanted !== 'string') {
    // A text that reads the same counts as well.
    const shown = text.toLowerCase()
    return { matches: (one) => one === wanted || (typeof one === 'string' && one.toLowerCase() === shown) }
  }
  if (hasWildcards(text)) {
    const pattern = wildcardPattern(text)
    return { matches: (one) => typeof one === 'string' && pattern.test(one), pattern: text }
  }
  const lower = text.toLowerCase()
  return { matches: (one) => typeof one === 'string' && one.toLowerCase() === lower, equals: text }
}

export const hasWildcards = (text: string) => /[*?~]/.test(text)

/** "*" stands for any letters, "?" for one, "~" makes the next one stand for itself. */
export function wildcardPattern(text: string, isWhole = true): RegExp {
  const source = text.replace(/~([*?~])|[*?]|[\\^$.|+()[\]{}]/gs, (match, literal: string | undefined) => {
    if (literal) return `\\${literal}`
    if (match === '*') return '.*'
    return match === '?' ? '.' : `\\${match}`
  })
  return new RegExp(isWhole ? `^${source}$` : source, 'is')
}

/** Equal for values that formulas take as equal, for look-ups in a map. */
export const lookupKey = (value: Scalar) => (typeof value === 'string' ? value.toLowerCase() : value)
