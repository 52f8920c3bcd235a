export { Coercion, compareNumbers, expanded, finite, isRounding } from './coerce'
export * from './errors'
export { type CellGate, type ColumnSummary, Evaluation, intersectReferences, isOneCell } from './evaluation'
export { ComparedMatrix, Lambda, Matrix, Reference, repeated, SparseMatrix, type Value } from './value'
