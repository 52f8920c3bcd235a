import { parseXmlElement, tag, type XmlElement } from '@/ooxml'

/** One element of a layout definition. Names are those of the file format. */
export interface DefinitionElement {
  readonly name: string
  readonly attributes: Readonly<Record<string, string>>
  readonly children: readonly DefinitionElement[]
}

/** Samples and names say nothing about places. */
const UNUSED = /^(?:sampData|styleData|clrData|extLst|title|desc|catLst)$/

const localName = ({ name }: XmlElement) => name.slice(name.indexOf(':') + 1)

export function readDefinitionElement(element: XmlElement): DefinitionElement {
  const attributes = Object.fromEntries(Object.entries(element.attributes).filter(([name]) => !name.includes(':')))
  const children = element.children.filter((child) => !UNUSED.test(localName(child))).map(readDefinitionElement)
  return { name: localName(element), attributes, children }
}

const MOST_KNOWN = 40
const known = new Map<string, DefinitionElement>()

/** The definition of a part's text. Those that were read last are kept. */
export function definitionFromText(text: string): DefinitionElement {
  const found = known.get(text) ?? readDefinitionElement(parseXmlElement(text))
  known.delete(text)
  known.set(text, found)
  if (known.size > MOST_KNOWN) known.delete(known.keys().next().value!)
  return found
}

/** A part's text without what only pickers need. */
export const definitionTextOf = (text: string): string =>
  text.replace(/<((?:\w+:)?(?:sampData|styleData|clrData))\b(?:[^>]*\/>|[\s\S]*?<\/\1>)/g, '')

export const definitionElementXml = ({ name, attributes, children }: DefinitionElement): string =>
  tag(`dgm:${name}`, attributes, children.map(definitionElementXml).join(''))
