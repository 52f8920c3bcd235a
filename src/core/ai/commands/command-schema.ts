import type { AiSchema, AiSchemaRecord } from './schema'

/** A command as it arrives: its type and the fields that its schema names. */
export interface AiCommandInput {
  readonly type: string
  readonly [field: string]: unknown
}

type Properties = Readonly<Record<string, AiSchema>>

/** The closed input schema of a command: its type as a constant, then its own fields. */
export function aiCommandSchema(type: string, required: Properties = {}, optional: Properties = {}): AiSchemaRecord {
  return {
    type: 'object',
    additionalProperties: false,
    required: ['type', ...Object.keys(required)],
    properties: { type: { const: type }, ...required, ...optional },
  }
}

export interface AiFieldTexts {
  /** The family's name in the failure, such as "VSDX". */
  readonly family: string
  /**
   * Texts by field name, such as `limit`, and by command type and place, such as `line.insert.from` or
   * `workbook.find.options.columns`, which win.
   */
  readonly texts: Readonly<Record<string, string>>
}

/**
 * A copy of a command's schema in which every field says what it means. Building fails for a field at the top that has
 * neither a description of its own nor a text; fields further down may go without.
 */
export function describeAiFields(
  type: string,
  schema: AiSchemaRecord,
  { family, texts }: AiFieldTexts,
): AiSchemaRecord {
  const describe = (node: AiSchema, place: string): AiSchema => {
    if (typeof node !== 'object' || node === null) return node
    const { properties, items, prefixItems, anyOf, additionalProperties } = node
    return {
      ...node,
      ...(properties && {
        properties: Object.fromEntries(
          Object.entries(properties).map(([name, property]) => {
            const own = describe(property, `${place}.${name}`)
            const isDescribed = typeof own !== 'object' || own.description || name === 'type'
            const text = isDescribed ? undefined : (texts[`${place}.${name}`] ?? texts[name])
            if (!isDescribed && text === undefined && node === schema) {
              throw new Error(`Missing ${family} AI field description for ${type}.${name}`)
            }
            return [name, text === undefined ? own : { ...(own as AiSchemaRecord), description: text }]
          }),
        ),
      }),
      ...(items !== undefined && { items: describe(items, place) }),
      ...(prefixItems && { prefixItems: prefixItems.map((item) => describe(item, place)) }),
      ...(anyOf && { anyOf: anyOf.map((shape) => describe(shape, place)) }),
      ...(typeof additionalProperties === 'object' && {
        additionalProperties: describe(additionalProperties, place),
      }),
    }
  }
  return describe(schema, type) as AiSchemaRecord
}
