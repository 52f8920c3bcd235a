import type { AiSchema, AiSchemaRecord } from '@/core/ai'
import type { SourceKeys } from '@/word/model'

export const text = (description: string, facts: AiSchemaRecord = {}): AiSchemaRecord => ({
  type: 'string',
  description,
  ...facts,
})
export const name = (description: string) => text(description, { minLength: 1 })
export const flag = (description: string): AiSchemaRecord => ({ type: 'boolean', description })
export const number = (description: string, minimum?: number, maximum?: number): AiSchemaRecord => ({
  type: 'number',
  description,
  ...(minimum !== undefined && { minimum }),
  ...(maximum !== undefined && { maximum }),
})
export const whole = (description: string, minimum = 0, maximum?: number): AiSchemaRecord => ({
  ...number(description, minimum, maximum),
  type: 'integer',
})
export const oneOf = (description: string, ...values: readonly string[]): AiSchemaRecord => ({
  enum: values,
  description,
})
export const listOf = (items: AiSchema, description: string, minItems = 1): AiSchemaRecord => ({
  type: 'array',
  items,
  minItems,
  description,
})
export const names = (description: string) => listOf({ type: 'string', minLength: 1 }, description)
export const record = (
  properties: Readonly<Record<string, AiSchema>>,
  required: readonly string[] = [],
  description?: string,
): AiSchemaRecord => ({
  type: 'object',
  properties,
  required,
  additionalProperties: false,
  ...(description !== undefined && { description }),
})
export const shared = (definition: string, description: string): AiSchemaRecord => ({
  $ref: `#/$defs/${definition}`,
  description,
})

/** What the document itself keeps of its parts. */
type Kept = keyof SourceKeys | 'id' | 'type' | 'revision' | 'propertyRevision'
type Known<Model> = keyof {
  [Field in keyof Model as string extends Field ? never : Field extends Kept | `__${string}` ? never : Field]: true
}

/**
 * What callers see of a record of the model, field by field. The compiler asks for those that are missing: they are
 * described, or left out for a reason.
 */
export const fieldsOf =
  <Model>() =>
  <const Offered extends Readonly<Partial<Record<Known<Model>, AiSchemaRecord>>>>(
    offered: Offered & Readonly<Record<Exclude<keyof Offered, Known<Model>>, never>>,
    _leftOut: Readonly<Record<Exclude<Known<Model>, keyof Offered>, string>>,
  ): Offered =>
    offered

/** Where something stands or goes. */
export const position = (description = 'Place in the text.') => shared('position', description)
export const range = (description = 'Text from anchor to focus.') => shared('range', description)
export const textFormat = shared('textFormat', 'Letters: only what is named changes; null removes the direct value.')
export const paragraphFormat = shared(
  'paragraphFormat',
  'Paragraph: only what is named changes; null removes the direct value.',
)

/** What comments and notes say: one of these. */
export const content = {
  text: text('What it says.'),
  body: shared('richText', 'The same with formats and links, in the place of text.'),
}

/** One section, by its heading. */
export const section = (description: string) => shared('section', description)

/** Places to which a link may lead. Others could run code. */
export const address = text('Address, such as "https://example.com".', {
  pattern: '^(?:(?:https?|mailto|tel|sms|ftp|file):\\S+|[^\\s:]+)$',
})

/** What `checkScanDraft` looks at: it names the field that is wrong, as schemas would only once for all. */
export const scanDraft: AiSchemaRecord = {
  type: 'object',
  description:
    '{ version: 1, source: { documentId, page, widthPx, heightPx }, regions: [{ key, role, box: { x, y, width, height }, confidence, text, image, approved, correctsKey, crossedOut }] } in pixels of the page; confidence from 0 to 1; roles with text: printedText, value; with image { kind: "image", assetId }: signature, signingDate, chart, stamp; with neither: noise.',
}

/** Such as "en-GB". */
export const languageTag = text('Language tag, such as "en-GB".', {
  pattern: '^[A-Za-z]{2,3}(?:-[A-Za-z0-9]{1,8})*$',
})

export const pageSize = record(
  {
    width: number('Pixels, 96 to the inch.', 96, 2112),
    height: number('Pixels.', 96, 2112),
    orientation: oneOf('Orientation.', 'portrait', 'landscape'),
  },
  ['width', 'height'],
  'Size of the pages.',
)
export const shading = text('Background as six hexadecimal digits.', { pattern: '^(?:[0-9a-fA-F]{6}|auto|none)$' })
export const cellAlignment = oneOf('Place of the text.', 'top', 'center', 'bottom')
export const tableAlignment = oneOf('Place on the page.', 'left', 'center', 'right')
export const borderPreset = oneOf('Border.', 'all', 'outside', 'inside', 'none')
export const semanticField = name('Name of the value that it shows: form.applyValues fills it by that.')

/** Files can't hold more than 22 inches. */
export const MOST_POINTS = 1584
export const points = (description: string, minimum = -MOST_POINTS) =>
  number(`${description}, in points.`, minimum, MOST_POINTS)
/** Six hexadecimal digits. */
export const hexColor = (description: string) => text(description, { pattern: '^[0-9a-fA-F]{6}$' })
