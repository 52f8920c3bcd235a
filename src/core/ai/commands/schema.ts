/** The schemas and checks of `@/schema`, as command families call them. */
export type {
  JsonSchema as AiSchema,
  SchemaDefinitions as AiSchemaDefinitions,
  SchemaDialect as AiSchemaDialect,
  SchemaFault as AiSchemaFault,
  SchemaRecord as AiSchemaRecord,
  SchemaType as AiSchemaType,
  SchemaViolation as AiSchemaViolation,
} from '@/schema'
export { findViolation as validateAiSchemaValue } from '@/schema'
