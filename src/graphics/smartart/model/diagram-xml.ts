import { type XmlElement, xmlNumber } from '@/ooxml'

/** The element itself and all in it that have one of the names, in document order. */
export function findAll<Kind extends XmlElement>(root: Kind | undefined, ...names: readonly string[]): Kind[] {
  const found: Kind[] = []
  const visit = (element: Kind) => {
    if (names.includes(element.name)) found.push(element)
    for (const child of element.children) visit(child as Kind)
  }
  if (root) visit(root)
  return found
}

export const find = <Kind extends XmlElement>(root: Kind | undefined, ...names: readonly string[]): Kind | undefined =>
  findAll(root, ...names)[0]

export const attributeOf = (element: XmlElement | undefined, name: string) => element?.attributes[name]

export const numberOf = (element: XmlElement | undefined, name: string) => xmlNumber(attributeOf(element, name))

export function flagOf(element: XmlElement | undefined, name: string): boolean | undefined {
  const text = attributeOf(element, name)
  return text === undefined ? undefined : /^(?:1|true|on)$/i.test(text)
}

/** What diagrams say beyond the standard. */
export const ownAttributeOf = (element: XmlElement | undefined, name: string) =>
  attributeOf(element, `quarnel:${name}`) || undefined

/** A record without the members that have no value. */
export function present<Value extends object>(value: Value): Value {
  return Object.fromEntries(Object.entries(value).filter(([, member]) => member !== undefined)) as Value
}
