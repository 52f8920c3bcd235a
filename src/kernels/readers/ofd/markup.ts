import { XmlScanner } from '@/ooxml'
import { decodeText } from '@/text/encodings'

/** An element of a package part. Names count without their prefix. */
export interface OfdElement {
  /** As written, with its prefix. */
  readonly name: string
  readonly local: string
  readonly namespace: string | null
  readonly attributes: Readonly<Record<string, string>>
  readonly nodes: readonly (OfdElement | string)[]
}

/** An element as callers get it. */
export interface ElementRecord {
  readonly name: string
  readonly namespace: string | null
  readonly attributes: Readonly<Record<string, string>>
  readonly children: readonly (ElementRecord | string)[]
}

const deepest = 256

/**
 * The root element, on request only with what stands before a child of that name. A document type is refused, so that
 * nothing can be expanded.
 */
export function parseMarkup(bytes: Uint8Array, until?: string): OfdElement {
  const xml = new XmlScanner(decodeText(bytes).text, { maxDepth: deepest })
  while (xml.next() && xml.kind !== 'start');
  const root = openElement(xml)
  const open = [root]
  while (open.length && xml.next()) {
    const parent = open[open.length - 1]!
    if (xml.kind === 'start') {
      if (open.length === 1 && xml.localName === until) break
      const element = openElement(xml)
      parent.nodes.push(element)
      open.push(element)
    } else if (xml.kind === 'end') open.pop()
    else if (xml.kind === 'text' || xml.kind === 'cdata') parent.nodes.push(xml.characters)
  }
  return root
}

function openElement(xml: XmlScanner) {
  const attributes: Record<string, string> = {}
  for (let index = 0; index < xml.attributeCount; index++) {
    const name = xml.attributeName(index)
    if (name !== 'xmlns' && !name.startsWith('xmlns:')) attributes[name] = xml.attributeValue(index)
  }
  const nodes: (OfdElement | string)[] = []
  return { name: xml.writtenName, local: xml.localName, namespace: xml.namespace ?? null, attributes, nodes }
}

export const elementRecord = ({ name, namespace, attributes, nodes }: OfdElement): ElementRecord => ({
  name,
  namespace,
  attributes,
  children: nodes.map((node) => (typeof node === 'string' ? node : elementRecord(node))),
})

export function elementsOf(element: OfdElement | undefined): OfdElement[] {
  return element?.nodes.filter((node) => typeof node !== 'string') ?? []
}

export function child(element: OfdElement | undefined, name: string): OfdElement | undefined {
  if (element) for (const node of element.nodes) if (typeof node !== 'string' && node.local === name) return node
  return undefined
}

export const children = (element: OfdElement | undefined, name: string): OfdElement[] =>
  elementsOf(element).filter(({ local }) => local === name)

/** Elements of that name at any depth. */
export function descendants(element: OfdElement | undefined, name: string): OfdElement[] {
  return elementsOf(element).flatMap((node) => [...(node.local === name ? [node] : []), ...descendants(node, name)])
}

export const ownText = (element: OfdElement | undefined): string =>
  element?.nodes.filter((node) => typeof node === 'string').join('') ?? ''

/** The text of a child without the blanks around it; empty where there is none. */
export const childText = (element: OfdElement | undefined, name: string): string => ownText(child(element, name)).trim()

export const attribute = (element: OfdElement | undefined, name: string): string | undefined =>
  element?.attributes[name]

export function numberOf(text: string | undefined): number | undefined {
  const value = text?.trim() ? Number(text) : NaN
  return Number.isFinite(value) ? value : undefined
}

/** Numbers between blanks or commas. */
export const numbersOf = (text: string | undefined): number[] =>
  (text?.match(/[-+]?(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?/gi) ?? []).map(Number)

export function booleanOf(text: string | undefined, fallback: boolean): boolean {
  const word = text?.trim().toLowerCase()
  return word === 'true' || word === '1' ? true : word === 'false' || word === '0' ? false : fallback
}
