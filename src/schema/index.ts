export * from './fields'
export type * from './json-schema'
export {
  type CheckOptions,
  findViolation,
  type SchemaDialect,
  type SchemaFault,
  type SchemaFaultKind,
  type SchemaViolation,
} from './check'
