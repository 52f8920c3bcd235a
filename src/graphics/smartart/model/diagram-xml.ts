import { OFFICE_DOCUMENT_RELATIONSHIPS_NS, officeNamespace } from '@/ooxml'

export const DRAWINGML_MAIN_NS = officeNamespace('a')!
export const DRAWINGML_DIAGRAM_NS = officeNamespace('dgm')!
/** What diagrams say beyond the standard. */
export const QUARNEL_DRAWING_NS = officeNamespace('quarnel')

const STRICT = 'http://purl.oclc.org/ooxml/drawingml/'

/** The customary prefix of an element's namespace, whatever the document calls it. */
function familyOf({ namespaceURI }: Element): string {
  if (namespaceURI === DRAWINGML_MAIN_NS || namespaceURI === `${STRICT}main`) return 'a'
  if (namespaceURI === DRAWINGML_DIAGRAM_NS || namespaceURI === `${STRICT}diagram`) return 'dgm'
  return namespaceURI === QUARNEL_DRAWING_NS ? 'quarnel' : ''
}

/** Names have the prefix "a", "dgm" or "quarnel"; without one, only the local name counts. */
function isNamed(element: Element, name: string): boolean {
  const at = name.indexOf(':')
  if (at < 0) return element.localName === name
  return element.localName === name.slice(at + 1) && familyOf(element) === name.slice(0, at)
}

export function childrenOf(parent: Element | undefined, name?: string): Element[] {
  const children: Element[] = []
  for (let child = parent?.firstChild; child; child = child.nextSibling) {
    if (child.nodeType === 1 && (!name || isNamed(child as Element, name))) children.push(child as Element)
  }
  return children
}

export const childOf = (parent: Element | undefined, name: string) => childrenOf(parent, name)[0]

/** The element itself and all in it that have one of the names, in document order. */
export function findAll(root: Element | undefined, ...names: readonly string[]): Element[] {
  const found: Element[] = []
  const visit = (element: Element) => {
    if (names.some((name) => isNamed(element, name))) found.push(element)
    for (const child of childrenOf(element)) visit(child)
  }
  if (root) visit(root)
  return found
}

export const find = (root: Element | undefined, ...names: readonly string[]) => findAll(root, ...names)[0]

export const attributeOf = (element: Element | undefined, name: string) => element?.getAttribute(name) ?? undefined

export function numberOf(element: Element | undefined, name: string): number | undefined {
  const text = attributeOf(element, name)?.trim()
  const value = Number(text)
  return text && Number.isFinite(value) ? value : undefined
}

export function flagOf(element: Element | undefined, name: string): boolean | undefined {
  const text = attributeOf(element, name)
  return text === undefined ? undefined : /^(?:1|true|on)$/i.test(text)
}

/** An attribute in the namespace of the application's own additions. */
export const ownAttributeOf = (element: Element | undefined, name: string) =>
  element?.getAttributeNS(QUARNEL_DRAWING_NS, name) || undefined

export function relationshipOf(element: Element | undefined, name: string): string | undefined {
  for (const namespace of [OFFICE_DOCUMENT_RELATIONSHIPS_NS, 'http://purl.oclc.org/ooxml/officeDocument/relationships'])
    if (element?.hasAttributeNS(namespace, name)) return element.getAttributeNS(namespace, name)!
  return undefined
}

/** A record without the members that have no value. */
export function present<Value extends object>(value: Value): Value {
  return Object.fromEntries(Object.entries(value).filter(([, member]) => member !== undefined)) as Value
}

type Attributes = Readonly<Record<string, string | number | undefined>>

/** A new element for the document of `near`, which may be strict. */
export function createElement(near: Element, name: string, attributes: Attributes = {}): Element {
  const document = near.ownerDocument
  const [prefix, localName] = name.split(':') as [string, string]
  const isStrict = document.documentElement.namespaceURI?.startsWith(STRICT) ?? false
  const standard = prefix === 'a' ? DRAWINGML_MAIN_NS : DRAWINGML_DIAGRAM_NS
  const strict = `${STRICT}${prefix === 'a' ? 'main' : 'diagram'}`
  const namespace = prefix === 'quarnel' ? QUARNEL_DRAWING_NS : isStrict ? strict : standard
  const element = document.createElementNS(namespace, `${prefix}:${localName}`)
  for (const [key, value] of Object.entries(attributes)) {
    if (value !== undefined) element.setAttribute(key, String(value))
  }
  return element
}

/** Puts an element before the first of those that must follow it, else at the end. */
export function insertInOrder(parent: Element, element: Element, followers: readonly string[]): Element {
  const next = childrenOf(parent).find((child) => followers.some((name) => isNamed(child, name)))
  parent.insertBefore(element, next ?? null)
  return element
}

export function append(parent: Element, ...children: readonly Element[]): void {
  for (const child of children) parent.appendChild(child)
}

export const remove = (element: Element) => element.parentNode?.removeChild(element)
