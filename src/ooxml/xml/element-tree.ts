import { scanOfficeXml } from './namespaces'
import type { XmlScanner } from './scanner'

/** An element with its place in the source. Names have the prefixes that the scanner was given. */
export interface XmlElement {
  readonly name: string
  readonly attributes: Readonly<Record<string, string>>
  readonly children: readonly XmlElement[]
  /** The element's own characters, without those of its children. */
  readonly text: string
  /** Source offsets of the whole element, and of what stands between its tags. */
  readonly start: number
  readonly end: number
  readonly contentStart: number
  readonly contentEnd: number
}

interface OpenElement {
  name: string
  attributes: Readonly<Record<string, string>>
  children: XmlElement[]
  text: string
  start: number
  end: number
  contentStart: number
  contentEnd: number
}

const NO_ATTRIBUTES: Readonly<Record<string, string>> = Object.freeze({})

function openElement(xml: XmlScanner): OpenElement {
  let attributes = NO_ATTRIBUTES
  if (xml.attributeCount) {
    const own: Record<string, string> = {}
    for (let i = 0; i < xml.attributeCount; i++) own[xml.attributeName(i)] = xml.attributeValue(i)
    // What a branch requires is said by prefixes.
    if (own.Requires && xml.name === 'mc:Choice') {
      own.Requires = own.Requires.replaceAll(/\S+/g, (prefix) => xml.customaryPrefix(prefix))
    }
    attributes = own
  }
  const { name, start, end } = xml
  return { name, attributes, children: [], text: '', start, end, contentStart: end, contentEnd: end }
}

/** Puts the token at which the scanner stands where it belongs: the last of the open elements is around it. */
function take(xml: XmlScanner, open: OpenElement[]): void {
  const parent = open[open.length - 1]!
  if (xml.kind === 'start') {
    const element = openElement(xml)
    parent.children.push(element)
    open.push(element)
  } else if (xml.kind === 'end') {
    parent.contentEnd = xml.start
    parent.end = xml.end
    open.pop()
  } else if (xml.kind === 'text' || xml.kind === 'cdata') parent.text += xml.characters
}

/** At a `start`: the element with all that it holds. The scanner moves to its end. */
export function readXmlElement(xml: XmlScanner): XmlElement {
  const root = openElement(xml)
  const open = [root]
  while (open.length && xml.next()) take(xml, open)
  return root
}

/** The root element of a part of an office document, with customary prefixes. */
export function parseXmlElement(source: string | Uint8Array, maxDepth?: number): XmlElement {
  return readXmlElement(atRoot(scanOfficeXml(source, maxDepth)))
}

/** So many tokens are read at a time. */
const STRETCH = 5000

/** The same with stops on the way, for callers that have others to serve. */
export function* parsingXmlElement(source: string | Uint8Array): Generator<void, XmlElement> {
  const xml = atRoot(scanOfficeXml(source))
  const root = openElement(xml)
  const open = [root]
  for (let tokens = 1; open.length && xml.next(); tokens++) {
    take(xml, open)
    if (tokens % STRETCH === 0) yield
  }
  return root
}

function atRoot(xml: XmlScanner): XmlScanner {
  while (xml.next()) if (xml.kind === 'start') return xml
  throw new Error('The XML part is empty')
}

export function xmlChild(element: XmlElement | undefined, name: string): XmlElement | undefined {
  if (!element) return undefined
  for (const child of element.children) if (child.name === name) return child
  return undefined
}

export function xmlChildren(element: XmlElement | undefined, name: string): readonly XmlElement[] {
  return element?.children.filter((child) => child.name === name) ?? []
}

/** The number that an attribute or a text says; nothing for anything else. */
export function xmlNumber(text: string | undefined): number | undefined {
  if (text === undefined || text.trim() === '') return undefined
  const number = Number(text)
  return Number.isFinite(number) ? number : undefined
}

/** A share of the whole: drawings write 40 % as "40000", those of the strict dialect as "40%". */
export function xmlShare(text: string | undefined): number | undefined {
  const isPercent = text?.endsWith('%')
  const number = xmlNumber(isPercent ? text!.slice(0, -1) : text)
  return number === undefined ? undefined : number / (isPercent ? 100 : 100_000)
}

/** The branch of an `mc:AlternateContent` whose demands are all understood, else its fallback. */
export function chosenXmlBranch(element: XmlElement, understood: ReadonlySet<string>): XmlElement | undefined {
  const choice = element.children.find(
    ({ name, attributes }) =>
      name === 'mc:Choice' && (attributes.Requires ?? '').split(/\s+/).every((prefix) => understood.has(prefix)),
  )
  return choice ?? xmlChild(element, 'mc:Fallback')
}
