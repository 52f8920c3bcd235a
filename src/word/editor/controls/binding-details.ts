import type { ContentControlBinding } from '@/word/model'

export interface BindingDetail {
  readonly label: string
  readonly value: string
}

const KNOWN: Readonly<Record<string, readonly string[]>> = {
  valueType: ['text', 'richText', 'image', 'date', 'number', 'boolean'],
  region: ['single', 'repeating'],
  condition: ['none', 'exists', 'notExists', 'equals', 'notEquals', 'contains', 'greaterThan', 'lessThan'],
}

/** What is known of a control's data: for people first, then where it lies in the file. */
export function bindingDetails(
  { key, valueType, region, format, condition, xpath, storeItemId, prefixMappings }: ContentControlBinding,
  tr: (key: string) => string,
): { readonly meaning: readonly BindingDetail[]; readonly place: readonly BindingDetail[] } {
  /** A word of the host's own stands as it is. */
  const named = (kind: string, value: string | undefined) =>
    value !== undefined && KNOWN[kind]!.includes(value) ? tr(`docx.contentControls.${kind}.${value}`) : value
  const list = (values: Readonly<Record<string, unknown>>): BindingDetail[] =>
    Object.entries(values).flatMap(([name, value]) =>
      value === undefined || value === null || value === ''
        ? []
        : [{ label: tr(`docx.contentControls.${name}`), value: String(value) }],
    )
  return {
    meaning: list({
      bindingKey: key,
      valueType: named('valueType', valueType),
      region: named('region', region),
      format,
      condition: condition && named('condition', condition.operator),
      conditionValue: condition?.value,
    }),
    place: list({ xpath, storeItemId, prefixMappings }),
  }
}
