import { attributeText } from './characters'

export type AttributeValues = Readonly<Record<string, string | number | boolean | undefined>>

/** The value as people would write it: switches are 1 and 0. */
export const attributeValue = (value: string | number | boolean): string =>
  String(typeof value === 'boolean' ? Number(value) : value)

/** Attributes as they stand in a tag, each with a blank before it. Undefined ones are left out. */
export function attributesMarkup(values: AttributeValues): string {
  let text = ''
  for (const name in values) {
    const value = values[name]
    if (value !== undefined) text += ` ${name}="${attributeText(attributeValue(value))}"`
  }
  return text
}

/** An element as text. The content is markup already. */
export function tag(name: string, attributes: AttributeValues = {}, content = ''): string {
  const start = `<${name}${attributesMarkup(attributes)}`
  return content ? `${start}>${content}</${name}>` : `${start}/>`
}
