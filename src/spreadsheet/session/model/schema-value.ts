import { findViolation, type SchemaDialect, type SchemaRecord } from '@/schema'

/** How workbooks say what is wrong. Lengths of texts are for the kernel to judge, which has words of its own for them. */
const dialect: SchemaDialect = {
  requiresNonNull: true,
  unchecked: ['minLength', 'maxLength'],
  describe({ kind, path, schema, alternatives, missing, unknown }) {
    switch (kind) {
      case 'enum':
        return `${path} must be one of ${schema.enum!.join(', ')}`
      case 'anyOf':
        return `${path} does not match any allowed shape: ${alternatives.map(({ message }) => message).join('; ')}`
      case 'type':
        return `${path} must be ${TYPES[String(schema.type)]}`
      case 'minItems':
        return `${path} must contain at least ${schema.minItems} items`
      case 'maxItems':
        return `${path} must contain at most ${schema.maxItems} items`
      case 'field': {
        const allowed = Object.keys(schema.properties ?? {}).join(', ')
        if (missing.length === 0) return `${path}.${unknown[0]} is not allowed${allowed && `. Allowed: ${allowed}`}`
        // Most likely that one is meant, misspelt.
        const stray = unknown.length > 0 ? ` (received unknown field ${unknown[0]}). Allowed: ${allowed}` : ''
        return `${path}.${missing[0]} is required${stray}`
      }
      default:
        return undefined
    }
  },
}

const TYPES: Readonly<Record<string, string>> = {
  null: 'null',
  string: 'a string',
  number: 'a finite number',
  integer: 'a whole number',
  boolean: 'a boolean',
  array: 'an array',
  object: 'an object',
}

/** Throws a TypeError that begins with the path of the first value that the schema refuses. */
export function validateSchemaValue(value: unknown, schema: SchemaRecord, path: string): void {
  const violation = findViolation(value, schema, path, { dialect })
  if (violation) throw new TypeError(violation.message)
}
