/** The part of JSON Schema that checks actions and commands. Other keywords only describe. */
export interface ValueSchema {
  readonly description?: string
  readonly const?: unknown
  readonly enum?: readonly unknown[]
  readonly anyOf?: readonly ValueSchema[]
  readonly not?: ValueSchema
  readonly type?: string
  readonly minItems?: number
  readonly maxItems?: number
  readonly prefixItems?: readonly ValueSchema[]
  readonly items?: ValueSchema
  readonly properties?: Readonly<Record<string, ValueSchema>>
  readonly required?: readonly string[]
  readonly additionalProperties?: boolean | ValueSchema
  readonly minLength?: number
  readonly maxLength?: number
  readonly minimum?: number
  readonly maximum?: number
  /** The property belongs to the action, but isn't shown to AI callers. */
  readonly 'x-aiOmit'?: boolean
}

/** Throws a TypeError that begins with the path of the first value that the schema refuses. */
export function validateSchemaValue(value: unknown, schema: ValueSchema, path: string): void {
  const refusal = refusalOf(value, schema, path)
  if (refusal !== undefined) throw new TypeError(refusal)
}

function refusalOf(value: unknown, schema: ValueSchema, path: string): string | undefined {
  if ('const' in schema && value !== schema.const) return `${path} must equal ${JSON.stringify(schema.const)}`
  if (schema.enum && !schema.enum.includes(value)) return `${path} must be one of ${schema.enum.join(', ')}`
  if (schema.anyOf) return refusalOfAll(value, schema.anyOf, path)
  if (schema.not) return refusalOf(value, schema.not, path) === undefined ? `${path} uses a forbidden value` : undefined
  switch (schema.type) {
    case 'null':
      return value === null ? undefined : `${path} must be null`
    case 'string':
      return typeof value === 'string' ? undefined : `${path} must be a string`
    case 'number':
      return typeof value === 'number' && Number.isFinite(value) ? undefined : `${path} must be a finite number`
    case 'boolean':
      return typeof value === 'boolean' ? undefined : `${path} must be a boolean`
    case 'array':
      return refusalOfList(value, schema, path)
    case 'object':
      return refusalOfRecord(value, schema, path)
    default:
      return undefined
  }
}

function refusalOfAll(value: unknown, members: readonly ValueSchema[], path: string): string | undefined {
  const reasons: string[] = []
  for (const member of members) {
    const reason = refusalOf(value, member, path)
    if (reason === undefined) return undefined
    reasons.push(reason)
  }
  return `${path} does not match any allowed shape: ${reasons.join('; ')}`
}

function refusalOfList(value: unknown, schema: ValueSchema, path: string): string | undefined {
  if (!Array.isArray(value)) return `${path} must be an array`
  const { minItems = 0, maxItems = Infinity, prefixItems, items } = schema
  if (value.length < minItems) return `${path} must contain at least ${minItems} items`
  if (value.length > maxItems) return `${path} must contain at most ${maxItems} items`
  for (let i = 0; i < value.length; i++) {
    const item = prefixItems ? prefixItems[i] : items
    const refusal = item && refusalOf(value[i], item, `${path}[${i}]`)
    if (refusal !== undefined) return refusal
  }
  return undefined
}

function refusalOfRecord(value: unknown, schema: ValueSchema, path: string): string | undefined {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return `${path} must be an object`
  const record = value as Readonly<Record<string, unknown>>
  for (const name of schema.required ?? []) {
    if (!Object.hasOwn(record, name) || record[name] == null) return `${path}.${name} is required`
  }
  const { properties = {}, additionalProperties = true } = schema
  for (const name of Object.keys(record)) {
    const own = Object.hasOwn(properties, name) ? properties[name] : additionalProperties
    if (own === false) return `${path}.${name} is not allowed`
    const refusal = typeof own === 'object' ? refusalOf(record[name], own, `${path}.${name}`) : undefined
    if (refusal !== undefined) return refusal
  }
  return undefined
}
