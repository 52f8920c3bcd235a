/*
 * Turns JSON schemas into short type text. The signature function renders the command's own fields
 * first, and the type renderer calls itself for nested schemas. Both write the definitions they
 * meet into one shared set, which the signature function then works through until no name is left.
 */
import type { AiSchema, AiSchemaDefinitions, AiSchemaRecord } from './schema'

export interface RenderAiSchemaOptions {
  readonly defs?: AiSchemaDefinitions
  /** Properties to leave out of the command's own block; by default `type`. */
  readonly omitFields?: readonly string[]
}

const definitionPrefix = '#/$defs/'

/**
 * A command's input as a compact typed text, for callers that read types more easily than JSON schemas. The definitions
 * that it refers to follow, each once.
 */
export function renderAiSchemaSignature(
  commandType: string,
  schema: AiSchema,
  { defs = {}, omitFields = ['type'] }: RenderAiSchemaOptions = {},
): string {
  // Filled as a side effect of rendering the fields, so the lines must be built before this set is
  // read.
  const referenced = new Set<string>()
  const { properties = {}, required = [] } = asRecord(schema) ?? {}
  const lines = Object.entries(properties)
    .filter(([name]) => !omitFields.includes(name))
    .map(([name, property]) => `  ${field(name, property, required, referenced)};`)
  const blocks = [`${commandType}: ${lines.length ? ['{', ...lines, '}'].join('\n') : '{}'}`]
  const rendered = new Set<string>()
  // Works in rounds, since rendering a definition can add further names. If the command refers to
  // B and B to A, B comes first and A in the next round. The rendered set ends cycles.
  for (let names = [...referenced]; names.length; names = [...referenced].filter((name) => !rendered.has(name))) {
    // Sorting makes the order within a round independent of the order of the fields.
    for (const name of names.toSorted()) {
      rendered.add(name)
      // The own-property check keeps a name such as toString from finding an inherited member. A
      // definition that is not in defs still gets a block, as unknown.
      const type = Object.hasOwn(defs, name) ? renderAiSchemaType(defs[name], referenced) : 'unknown'
      blocks.push(`${name}: ${type}`)
    }
  }
  return blocks.join('\n\n')
}

/** A schema as a type expression. Adds the names of the definitions that it refers to. */
export function renderAiSchemaType(schema: unknown, referenced = new Set<string>()): string {
  const record = asRecord(schema)
  if (!record) return 'unknown'
  // Returns the name without following it, so a definition that refers to itself does not recurse
  // forever.
  if (typeof record.$ref === 'string' && record.$ref.startsWith(definitionPrefix)) {
    const name = record.$ref.slice(definitionPrefix.length)
    referenced.add(name)
    return name
  }
  // Tests for presence, not truth, so that the constants null, false and 0 are written too.
  if (Object.hasOwn(record, 'const')) return JSON.stringify(record.const)
  if (Array.isArray(record.enum)) return record.enum.map((member) => JSON.stringify(member)).join(' | ')
  if (Array.isArray(record.anyOf)) return union(record.anyOf.map((shape) => renderAiSchemaType(shape, referenced)))
  if (record.type === 'array') {
    const item = renderAiSchemaType(record.items, referenced)
    // A single word takes the short form, as in string[]. For a union, brackets behind it would
    // bind to the last member only, hence Array<string | boolean>.
    return /^\w+$/.test(item) ? `${item}[]` : `Array<${item}>`
  }
  if (record.type === 'object' && asRecord(record.properties)) {
    const fields = Object.entries(record.properties!).map(([name, property]) =>
      field(name, property, record.required ?? [], referenced),
    )
    return fields.length ? `{ ${fields.join('; ')} }` : 'object'
  }
  return typeof record.type === 'string' ? record.type : 'unknown'
}

function field(name: string, schema: AiSchema, required: readonly string[], referenced: Set<string>): string {
  return `${name}${required.includes(name) ? '' : '?'}: ${renderAiSchemaType(schema, referenced)}`
}

function union(types: readonly string[]): string {
  const distinct = new Set(types)
  // Both deletions must run, which the array ensures; with a logical or, finding 'true' would
  // leave 'false' in the set.
  const isBoolean = [distinct.delete('true'), distinct.delete('false')].includes(true)
  // An empty union has no text of its own and becomes unknown.
  return [...distinct, ...(isBoolean ? ['boolean'] : [])].join(' | ') || 'unknown'
}

/**
 * Boolean schemas, null and arrays give undefined, which callers treat as a schema that says
 * nothing.
 */
function asRecord(value: unknown): AiSchemaRecord | undefined {
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as AiSchemaRecord) : undefined
}
