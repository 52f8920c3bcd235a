/*
 * Copies a schema and writes the values of its enums into the descriptions, going down through
 * properties, items and anyOf. The schema passed in is left as it was.
 */
import type { AiSchema, AiSchemaRecord } from '@/core/ai'

const mapValues = <From, To>(record: Readonly<Record<string, From>>, map: (value: From, name: string) => To) =>
  Object.fromEntries(Object.entries(record).map(([name, value]) => [name, map(value, name)]))

/** A schema whose descriptions name the values that a field can have, for callers who read nothing else. */
export function withAllowedValues<Schema extends AiSchema>(schema: Schema, field?: string): Schema {
  if (typeof schema !== 'object' || schema === null) return schema
  const { properties, items, anyOf, description = '' } = schema as AiSchemaRecord
  const values = (schema as AiSchemaRecord).enum
  // Needs a field name, which only properties pass on: align with left and right gains the
  // sentence Allowed values: "left", "right". An enum directly under items or anyOf gets none.
  const allowed =
    values && field !== undefined && field !== 'type'
      ? `Allowed values: ${values.map((value) => JSON.stringify(value)).join(', ')}.`
      : undefined
  return {
    ...(schema as AiSchemaRecord),
    ...(properties && { properties: mapValues(properties, (property, name) => withAllowedValues(property, name)) }),
    ...(items !== undefined && { items: withAllowedValues(items) }),
    ...(anyOf && { anyOf: anyOf.map((shape) => withAllowedValues(shape)) }),
    ...(allowed && !description.includes(allowed) && { description: `${description} ${allowed}`.trim() }),
  } as Schema
}
