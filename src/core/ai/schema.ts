/** The JSON Schema subset in which commands describe their input. `true` accepts everything. */
export type AiSchema = boolean | AiSchemaRecord

export type AiSchemaType = 'null' | 'boolean' | 'string' | 'number' | 'integer' | 'array' | 'object'

export interface AiSchemaRecord {
  readonly type?: AiSchemaType | readonly AiSchemaType[]
  readonly title?: string
  readonly description?: string
  readonly default?: unknown
  /** `#/$defs/` and the name of a definition that is passed beside the schema. */
  readonly $ref?: string
  readonly anyOf?: readonly AiSchema[]
  readonly const?: unknown
  readonly not?: AiSchema
  readonly enum?: readonly unknown[]
  readonly minLength?: number
  readonly maxLength?: number
  readonly pattern?: string
  readonly minimum?: number
  readonly maximum?: number
  readonly exclusiveMinimum?: number
  readonly exclusiveMaximum?: number
  readonly minItems?: number
  readonly maxItems?: number
  readonly uniqueItems?: boolean
  readonly prefixItems?: readonly AiSchema[]
  readonly items?: AiSchema
  readonly minProperties?: number
  readonly maxProperties?: number
  readonly required?: readonly string[]
  readonly additionalProperties?: AiSchema
  readonly properties?: Readonly<Record<string, AiSchema>>
}

export type AiSchemaDefinitions = Readonly<Record<string, AiSchema>>
