/*
 * Decides whether a bound value may be shown and turns it into the value that a content control
 * takes. Conditions look at the raw value, before any conversion. Conversion sorts out empty
 * values, rich text and pictures first and leaves the rest to the text formatter. Values that
 * don't fit the binding's type raise an `InvalidArgument` error that names the key but not the
 * value.
 */
import { type ContentControlBinding, type ControlValue, WordEditorError } from '@/word/model'

/** A picture as a data source gives it. */
export interface BoundImage {
  readonly blob: Blob
  readonly fileName?: string
  readonly altText?: string
  readonly widthPx?: number
  readonly heightPx?: number
}

const invalid = ({ key }: ContentControlBinding, what: string) =>
  new WordEditorError('InvalidArgument', `Binding ${key} ${what}`)

const textOf = (value: unknown) => String(value ?? '')

export function matchesBindingCondition(value: unknown, { condition }: ContentControlBinding): boolean {
  if (!condition) return true
  const values: readonly unknown[] = Array.isArray(value) ? value : [value]
  // For an array, the comparing operators look at its first entry, while `exists` and `notExists`
  // consider all of them.
  const [first] = values
  const exists = values.some((one) => one !== undefined && one !== null && one !== '')
  const wanted = condition.value
  switch (condition.operator) {
    case 'exists':
      return exists
    case 'notExists':
      return !exists
    case 'equals':
      // Strict comparison without conversion: the text "9" doesn't equal the number 9.
      return first === wanted
    case 'notEquals':
      return first !== wanted
    case 'contains':
      return textOf(first).includes(textOf(wanted))
    case 'greaterThan':
      // Both sides are made numbers, so the text "9" against 10 gives false. Text that isn't a
      // number becomes NaN, which makes `greaterThan` and `lessThan` both false.
      return Number(first) > Number(wanted)
    case 'lessThan':
      return Number(first) < Number(wanted)
    default:
      return true
  }
}

/** A day alone is the same day everywhere, not midnight in Greenwich. */
const localDay = (text: string) => (/^\d{4}-\d\d-\d\d$/.test(text.trim()) ? `${text.trim()}T00:00` : text)

export function formatBindingValue(value: unknown, binding: ContentControlBinding, locale: string): string {
  const { valueType, format } = binding
  switch (valueType) {
    case 'boolean': {
      const isTrue = value === true || value === 1 || (typeof value === 'string' && value.toLowerCase() === 'true')
      // A format without a bar falls back to True and False. "Yes|" gives an empty text for false.
      const [yes, no = ''] = format?.includes('|') ? format.split('|') : ['True', 'False']
      return isTrue ? yes! : no
    }
    case 'number': {
      // `Number` would turn a blank text into 0, so it is made NaN here and refused below.
      const number = typeof value === 'string' && !value.trim() ? NaN : Number(value)
      if (!Number.isFinite(number)) throw invalid(binding, 'did not resolve to a number.')
      // The percent style multiplies by 100, so 0.5 is written as 50% in `en-US`.
      return new Intl.NumberFormat(locale, format === 'percent' ? { style: 'percent' } : {}).format(number)
    }
    case 'date': {
      // A number is taken as milliseconds since 1970. Text passes through `localDay` first,
      // because a bare "2026-05-03" would be parsed as UTC midnight and show May 2 in zones west
      // of it.
      const date = value instanceof Date ? value : new Date(typeof value === 'number' ? value : localDay(textOf(value)))
      if (Number.isNaN(date.getTime())) throw invalid(binding, 'did not resolve to a date.')
      const dateStyle = format === 'long' || format === 'full' ? format : 'medium'
      return new Intl.DateTimeFormat(locale, { dateStyle }).format(date)
    }
    default:
      return textOf(value)
  }
}

/** `registerImage` takes in a picture and gives its id. */
export async function convertBindingValue(
  value: unknown,
  binding: ContentControlBinding,
  locale: string,
  registerImage: (image: BoundImage) => Promise<string>,
): Promise<ControlValue> {
  // Comes before the type checks, so a null entry within a repeating array becomes an empty value
  // instead of an error.
  if (value === undefined || value === null) return { kind: 'empty' }
  if (binding.valueType === 'richText') {
    if (!Array.isArray(value)) throw invalid(binding, 'requires rich-text paragraphs.')
    // Just the outer array is checked; the paragraphs are passed on as they came.
    return { kind: 'richText', paragraphs: value }
  }
  if (binding.valueType === 'image') {
    // A bare Blob is accepted as a picture without name, alternative text or size.
    const image = (value instanceof Blob ? { blob: value } : value) as Partial<BoundImage>
    if (!(image.blob instanceof Blob)) throw invalid(binding, 'requires an image Blob.')
    const { altText, widthPx, heightPx } = image
    // The picture is registered after its Blob has been checked, so a refused value registers
    // nothing.
    return {
      kind: 'image',
      assetId: await registerImage(image as BoundImage),
      ...(altText !== undefined && { altText }),
      ...(widthPx !== undefined && { widthPx }),
      ...(heightPx !== undefined && { heightPx }),
    }
  }
  // Objects and arrays are refused here; otherwise the formatter could write them as "[object
  // Object]" or a comma-joined list.
  if (!['string', 'number', 'boolean'].includes(typeof value) && !(value instanceof Date)) {
    throw invalid(binding, 'resolved to an unsupported value.')
  }
  return { kind: 'text', text: formatBindingValue(value, binding, locale) }
}
