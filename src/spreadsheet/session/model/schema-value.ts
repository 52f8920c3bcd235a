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
  if ('const' in schema && value !== schema.const) refuse(`${path} must equal ${JSON.stringify(schema.const)}`)
  if (schema.enum && !schema.enum.includes(value)) refuse(`${path} must be one of ${schema.enum.join(', ')}`)
  if (schema.anyOf) return validateAnyOf(value, schema.anyOf, path)
  if (schema.not) {
    if (refusalOf(value, schema.not, path) === undefined) refuse(`${path} uses a forbidden value`)
    return
  }
  switch (schema.type) {
    case 'null':
      if (value !== null) refuse(`${path} must be null`)
      return
    case 'string':
      if (typeof value !== 'string') refuse(`${path} must be a string`)
      return
    case 'number':
      if (typeof value !== 'number' || !Number.isFinite(value)) refuse(`${path} must be a finite number`)
      return
    case 'boolean':
      if (typeof value !== 'boolean') refuse(`${path} must be a boolean`)
      return
    case 'array':
      return validateList(value, schema, path)
    case 'object':
      return validateRecord(value, schema, path)
  }
}

function validateAnyOf(value: unknown, members: readonly ValueSchema[], path: string): void {
  const reasons: string[] = []
  for (const member of members) {
    const reason = refusalOf(value, member, path)
    if (reason === undefined) return
    reasons.push(reason)
  }
  refuse(`${path} does not match any allowed shape: ${reasons.join('; ')}`)
}

function validateList(value: unknown, schema: ValueSchema, path: string): void {
  if (!Array.isArray(value)) refuse(`${path} must be an array`)
  const { minItems = 0, maxItems = Infinity, prefixItems, items } = schema
  if (value.length < minItems) refuse(`${path} must contain at least ${minItems} items`)
  if (value.length > maxItems) refuse(`${path} must contain at most ${maxItems} items`)
  for (let i = 0; i < value.length; i++) {
    const item = prefixItems ? prefixItems[i] : items
    if (item) validateSchemaValue(value[i], item, `${path}[${i}]`)
  }
}

function validateRecord(value: unknown, schema: ValueSchema, path: string): void {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) refuse(`${path} must be an object`)
  const record = value as Readonly<Record<string, unknown>>
  for (const name of schema.required ?? []) {
    if (!Object.hasOwn(record, name) || record[name] == null) refuse(`${path}.${name} is required`)
  }
  const { properties = {}, additionalProperties = true } = schema
  for (const name of Object.keys(record)) {
    if (Object.hasOwn(properties, name)) validateSchemaValue(record[name], properties[name]!, `${path}.${name}`)
    else if (additionalProperties === false) refuse(`${path}.${name} is not allowed`)
    else if (typeof additionalProperties === 'object') {
      validateSchemaValue(record[name], additionalProperties, `${path}.${name}`)
    }
  }
}

function refusalOf(value: unknown, schema: ValueSchema, path: string): string | undefined {
  try {
    validateSchemaValue(value, schema, path)
    return undefined
  } catch (error) {
    if (error instanceof TypeError) return error.message
    throw error
  }
}

function refuse(message: string): never {
  throw new TypeError(message)
}
