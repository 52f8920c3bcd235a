/*
 * Turns the binding of a content control into two lists of labelled rows, one telling what the
 * data means and one telling where it is stored.
 */
import type { TextKey, TextIn } from '@/ui/base'
import type { ContentControlBinding } from '@/word/model'

export interface BindingDetail {
  readonly label: string
  readonly value: string
}

type Detail = TextIn<'docx.contentControls'>

/**
 * The entries double as translation keys, so a word added here needs its text under
 * 'docx.contentControls' too.
 */
const KNOWN: Readonly<Record<'valueType' | 'region' | 'condition', readonly Detail[]>> = {
  valueType: [
    'valueType.text',
    'valueType.richText',
    'valueType.image',
    'valueType.date',
    'valueType.number',
    'valueType.boolean',
  ],
  region: ['region.single', 'region.repeating'],
  condition: [
    'condition.none',
    'condition.exists',
    'condition.notExists',
    'condition.equals',
    'condition.notEquals',
    'condition.contains',
    'condition.greaterThan',
    'condition.lessThan',
  ],
}

/** What is known of a control's data: for people first, then where it lies in the file. */
export function bindingDetails(
  { key, valueType, region, format, condition, xpath, storeItemId, prefixMappings }: ContentControlBinding,
  tr: (key: TextKey) => string,
): { readonly meaning: readonly BindingDetail[]; readonly place: readonly BindingDetail[] } {
  /** A word of the host's own stands as it is. */
  const named = (kind: keyof typeof KNOWN, value: string | undefined) => {
    // For 'valueType', 'date' matches 'valueType.date' and is translated, while a word without an
    // entry comes back unchanged. Undefined matches nothing either and stays undefined, which
    // `list` then drops.
    const known = KNOWN[kind].find((key) => key === `${kind}.${value}`)
    return known ? tr(`docx.contentControls.${known}`) : value
  }
  // Rows keep the order in which the objects below name them. Only undefined, null and empty text
  // drop a row, so a `conditionValue` of 0 or false still shows.
  const list = (values: Readonly<Partial<Record<Detail, unknown>>>): BindingDetail[] =>
    (Object.entries(values) as [Detail, unknown][]).flatMap(([name, value]) =>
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
