export { Coercion, compareNumbers, expanded, finite } from './coerce'
export * from './errors'
export { type CellGate, type ColumnSummary, Evaluation, intersectReferences, isOneCell } from './evaluation'
export { Lambda, Matrix, Reference, type Value } from './value'
