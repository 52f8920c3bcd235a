import type { ComparisonOperator } from '../../../session'

/** In the order in which they are offered. */
export const COMPARISONS: readonly ComparisonOperator[] = [
  'between',
  'notBetween',
  'equal',
  'notEqual',
  'greaterThan',
  'lessThan',
  'greaterThanOrEqual',
  'lessThanOrEqual',
]
