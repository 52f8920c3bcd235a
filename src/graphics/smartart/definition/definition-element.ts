import { attributeText, parseXmlString } from '@/ooxml'
import { childrenOf, DRAWINGML_DIAGRAM_NS, DRAWINGML_MAIN_NS } from '../model/diagram-xml'

/** One element of a layout definition. Names are those of the file format. */
export interface DefinitionElement {
  readonly name: string
  readonly attributes: Readonly<Record<string, string>>
  readonly children: readonly DefinitionElement[]
}

/** Samples and names say nothing about places. */
const UNUSED = /^(?:sampData|styleData|clrData|extLst|title|desc|catLst)$/

export function readDefinitionElement(element: Element): DefinitionElement {
  const attributes: Record<string, string> = {}
  for (const { localName, value, prefix } of Array.from(element.attributes)) if (!prefix) attributes[localName] = value
  const children = childrenOf(element)
    .filter(({ localName }) => !UNUSED.test(localName))
    .map(readDefinitionElement)
  return { name: element.localName, attributes, children }
}

const MOST_KNOWN = 40
const known = new Map<string, DefinitionElement>()

/** The definition of a part's text. Those that were read last are kept. */
export function definitionFromText(text: string): DefinitionElement {
  const found = known.get(text) ?? readDefinitionElement(parseXmlString(text).documentElement)
  known.delete(text)
  known.set(text, found)
  if (known.size > MOST_KNOWN) known.delete(known.keys().next().value!)
  return found
}

/** A part's text without what only pickers need. */
export const definitionTextOf = (text: string): string =>
  text.replace(/<((?:\w+:)?(?:sampData|styleData|clrData))\b(?:[^>]*\/>|[\s\S]*?<\/\1>)/g, '')

export const definitionNamespaces = `xmlns:dgm="${DRAWINGML_DIAGRAM_NS}" xmlns:a="${DRAWINGML_MAIN_NS}"`

export function definitionElementXml({ name, attributes, children }: DefinitionElement): string {
  const given = Object.entries(attributes).map(([key, value]) => ` ${key}="${attributeText(value)}"`)
  const content = children.map(definitionElementXml).join('')
  return content ? `<dgm:${name}${given.join('')}>${content}</dgm:${name}>` : `<dgm:${name}${given.join('')}/>`
}
