/*
 * Builds a copy of a schema in which members marked x-aiOmit are gone from properties, required
 * and anyOf alike, going down through nested schemas. The schema passed in stays as it is, and a
 * mark on the outermost one isn't looked at.
 */
import type { JsonSchema, SchemaRecord } from './json-schema'

/** A schema as connected applications see it: without the members that only editors send. */
export function visibleSchema(schema: SchemaRecord): SchemaRecord {
  const { properties, required, items, prefixItems, anyOf, additionalProperties } = schema
  // Boolean schemas and names without a property count as offered, so required keeps a name that
  // properties doesn't list.
  const isOffered = (inner: JsonSchema | undefined) => typeof inner !== 'object' || inner['x-aiOmit'] !== true
  const isShown = (name: string) => isOffered(properties?.[name])
  const visible = (inner: JsonSchema) => (typeof inner === 'object' ? visibleSchema(inner) : inner)
  return {
    ...schema,
    ...(properties && {
      properties: Object.fromEntries(
        Object.entries(properties).flatMap(([name, inner]) => (isShown(name) ? [[name, visible(inner)]] : [])),
      ),
    }),
    ...(required && { required: required.filter(isShown) }),
    ...(items !== undefined && { items: visible(items) }),
    ...(prefixItems && { prefixItems: prefixItems.map(visible) }),
    ...(anyOf && { anyOf: anyOf.filter(isOffered).map(visible) }),
    ...(additionalProperties !== undefined && { additionalProperties: visible(additionalProperties) }),
  }
}
