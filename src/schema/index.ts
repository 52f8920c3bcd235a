export * from './fields'
export type * from './json-schema'
export { isEqual } from './equality'
export { visibleSchema } from './visible'
export {
  type CheckOptions,
  findViolation,
  type SchemaDialect,
  type SchemaFault,
  type SchemaFaultKind,
  type SchemaViolation,
} from './check'
