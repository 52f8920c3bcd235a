import type { DocxCommand } from './commands'

/** The root element of a Custom XML part, by which the part is found. */
export interface CustomXmlSelector {
  readonly namespace: string
  readonly localName: string
}

/** The custom property that holds the part's text. */
export function customXmlPartKey({ namespace, localName }: CustomXmlSelector): string {
  if (typeof namespace !== 'string' || typeof localName !== 'string' || !localName || localName.includes(':')) {
    throw new Error('A Custom XML selector needs a namespace and an unprefixed root local name.')
  }
  return `quarnel.customXmlPart:${JSON.stringify([namespace, localName])}`
}

export function customXmlPropertyCommand(
  selector: CustomXmlSelector,
  xml: string,
): DocxCommand<'document.property.set'> {
  const name = customXmlPartKey(selector)
  return { type: 'document.property.set', name, value: xml, category: 'custom', valueType: 'string' }
}
