/** The part of JSON Schema that describes what commands, actions and reads take. `true` accepts everything. */
export type JsonSchema = boolean | SchemaRecord

export type SchemaType = 'null' | 'boolean' | 'string' | 'number' | 'integer' | 'array' | 'object'

export interface SchemaRecord {
  readonly type?: SchemaType | readonly SchemaType[]
  /** What values are, such as "a colour": said in place of a pattern that one doesn't match. */
  readonly title?: string
  readonly description?: string
  readonly default?: unknown
  /** `#/$defs/` and the name of a definition that is passed beside the schema. */
  readonly $ref?: string
  readonly anyOf?: readonly JsonSchema[]
  readonly const?: unknown
  readonly not?: JsonSchema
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
  readonly prefixItems?: readonly JsonSchema[]
  readonly items?: JsonSchema
  readonly minProperties?: number
  readonly maxProperties?: number
  readonly required?: readonly string[]
  readonly additionalProperties?: JsonSchema
  readonly properties?: Readonly<Record<string, JsonSchema>>
  /** Connected applications are neither told of it, nor may they send it. */
  readonly 'x-aiOmit'?: true
}

export type SchemaDefinitions = Readonly<Record<string, JsonSchema>>
