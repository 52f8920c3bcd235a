import { escapeXml10Attribute } from '../xml/characters'
import {
  matchesXmlName,
  parseSourceXmlRanges,
  type SourceXmlElement,
  type XmlExpandedName,
  type XmlName,
} from './elements'
import { describeXmlSelector, matchesXmlSelector, resolveXmlSelector, type XmlSelector } from './selector'

/*
 * Each edit replaces one stretch of a part's text and leaves every other character as it was read. It answers the
 * same text when nothing changes. Fragments are inserted as they are given.
 */

/** The text with a stretch replaced. */
export function replaceStretch(text: string, start: number, end: number, replacement: string): string {
  // Joined, not added: the result is scanned next, and the engine reads a joined text faster.
  return [text.slice(0, start), replacement, text.slice(end)].join('')
}

export function describeXmlName(name: XmlName): string {
  if (typeof name === 'string') return name
  return name.namespaceUri === null ? name.localName : `{${name.namespaceUri}}${name.localName}`
}

export function setXmlAttribute(text: string, selector: XmlSelector, name: XmlName, value: string): string {
  const escaped = escapeXml10Attribute(value)
  const element = resolveXmlSelector(parseSourceXmlRanges(text), selector)
  const attribute = element.attributes.find((candidate) => matchesXmlName(candidate, name))
  if (attribute?.value === value) return text
  if (attribute) {
    return replaceStretch(text, attribute.valueStart, attribute.valueEnd, escapeXml10Attribute(value, attribute.quote))
  }
  const written = attributeNameFor(element, name)
  const at = element.selfClosing ? text.lastIndexOf('/', element.startTagEnd - 1) : element.startTagEnd - 1
  return replaceStretch(text, at, at, ` ${written}="${escaped}"`)
}

/** The name to write for a new attribute. Only a prefix can put an attribute into a namespace. */
function attributeNameFor(element: SourceXmlElement, name: XmlName): string {
  if (typeof name === 'string') return name
  if (name.namespaceUri === null) return name.localName
  for (const [prefix, uri] of element.namespaceBindings) {
    if (prefix && prefix !== 'xmlns' && uri === name.namespaceUri) return `${prefix}:${name.localName}`
  }
  throw new Error(`Cannot insert expanded-name attribute without an in-scope prefix: ${describeXmlName(name)}`)
}

export function removeXmlAttribute(text: string, selector: XmlSelector, name: XmlName): string {
  const element = resolveXmlSelector(parseSourceXmlRanges(text), selector)
  const attribute = element.attributes.find((candidate) => matchesXmlName(candidate, name))
  return attribute ? replaceStretch(text, attribute.fullStart, attribute.fullEnd, '') : text
}

/** Replaces the content; a self-closing element gets an end tag. */
export function replaceContent(text: string, element: SourceXmlElement, content: string): string {
  if (!element.selfClosing) return replaceStretch(text, element.startTagEnd, element.endTagStart, content)
  const slash = text.lastIndexOf('/', element.startTagEnd - 1)
  return replaceStretch(text, slash, element.startTagEnd, `>${content}</${element.qName}>`)
}

export function replaceXmlElementInner(text: string, selector: XmlSelector, xml: string): string {
  return replaceContent(text, resolveXmlSelector(parseSourceXmlRanges(text), selector), xml)
}

export function appendXmlElementChild(text: string, selector: XmlSelector, xml: string): string {
  return insertChild(text, resolveXmlSelector(parseSourceXmlRanges(text), selector), xml, false)
}

function insertChild(text: string, parent: SourceXmlElement, xml: string, prepend: boolean): string {
  if (parent.selfClosing) return replaceContent(text, parent, xml)
  const at = prepend ? parent.startTagEnd : parent.endTagStart
  return replaceStretch(text, at, at, xml)
}

function replaceElement(text: string, element: SourceXmlElement, xml: string | null): string {
  return replaceStretch(text, element.startTagStart, element.end, xml ?? '')
}

function childrenNamed(
  elements: readonly SourceXmlElement[],
  parent: SourceXmlElement,
  names: readonly XmlName[],
): SourceXmlElement[] {
  return parent.children
    .map((index) => elements[index]!)
    .filter((child) => names.some((name) => matchesXmlName(child, name)))
}

/** Replaces the first child of that name, or inserts one; null removes it. */
export function upsertXmlElementChild(
  text: string,
  selector: XmlSelector,
  childName: XmlName,
  xml: string | null,
  prepend = false,
): string {
  const elements = parseSourceXmlRanges(text)
  const parent = resolveXmlSelector(elements, selector)
  const [child] = childrenNamed(elements, parent, [childName])
  if (child) return replaceElement(text, child, xml)
  return xml === null ? text : insertChild(text, parent, xml, prepend)
}

/** Inserts the child unless there is one of that name. */
export function ensureXmlElementChild(
  text: string,
  selector: XmlSelector,
  childName: XmlName,
  xml: string,
  prepend = false,
): string {
  const elements = parseSourceXmlRanges(text)
  const parent = resolveXmlSelector(elements, selector)
  return childrenNamed(elements, parent, [childName]).length ? text : insertChild(text, parent, xml, prepend)
}

export interface OrderedChildPlace {
  /** The names of all children in the order that the schema asks for. */
  readonly schemaOrder: readonly XmlName[]
  /** Which child of that name is meant; the number of those that are there means a new one. */
  readonly occurrence?: number
}

/** Replaces a child, or inserts it where the schema wants it; null removes it. */
export function upsertXmlElementChildOrdered(
  text: string,
  selector: XmlSelector,
  childName: XmlName,
  xml: string | null,
  { schemaOrder, occurrence = 0 }: OrderedChildPlace,
): string {
  const elements = parseSourceXmlRanges(text)
  const parent = resolveXmlSelector(elements, selector)
  const matches = childrenNamed(elements, parent, [childName])
  if (!Number.isSafeInteger(occurrence) || occurrence < 0) {
    throw new Error(`Invalid XML child occurrence: ${occurrence}`)
  }
  const match = matches[occurrence]
  if (match) return replaceElement(text, match, xml)
  if (xml === null) return text
  if (occurrence !== matches.length) {
    throw new Error(`Cannot insert XML child occurrence ${occurrence}; next occurrence is ${matches.length}`)
  }
  if (parent.selfClosing) return replaceContent(text, parent, xml)
  const last = matches.at(-1)
  if (last) return replaceStretch(text, last.end, last.end, xml)
  const rank = rankOfName(schemaOrder, childName)
  if (rank < 0) throw new Error(`XML child is missing from the schema order: ${describeXmlName(childName)}`)
  const next = parent.children
    .map((index) => elements[index]!)
    .find((child) => rankOfElement(schemaOrder, child) > rank)
  const at = next ? next.startTagStart : parent.endTagStart
  return replaceStretch(text, at, at, xml)
}

function rankOfElement(order: readonly XmlName[], element: SourceXmlElement): number {
  return order.findIndex((name) => matchesXmlName(element, name))
}

function rankOfName(order: readonly XmlName[], name: XmlName): number {
  return order.findIndex((candidate) => sameName(candidate, name))
}

/** Names given as text say nothing of their namespace, so that they equal an expanded name by its local name. */
export function sameName(a: XmlName, b: XmlName): boolean {
  if (typeof a !== 'string' && typeof b !== 'string') {
    return a.localName === b.localName && a.namespaceUri === b.namespaceUri
  }
  if (typeof a === 'string' && typeof b === 'string' && a.includes(':') && b.includes(':')) return a === b
  return localPart(a) === localPart(b)
}

function localPart(name: string | XmlExpandedName): string {
  return typeof name === 'string' ? name.slice(name.indexOf(':') + 1) : name.localName
}

export interface XmlElementChoice {
  /** The names of children that exclude each other. */
  readonly choiceNames: readonly XmlName[]
  /** The member to be present, or null for none of them. */
  readonly selectedName: XmlName | null
  readonly xml: string | null
  /** Places a new member; the choice names serve when it is absent. */
  readonly schemaOrder?: readonly XmlName[]
}

/** Makes one member of a choice the one that is present. */
export function setXmlElementChoice(text: string, selector: XmlSelector, choice: XmlElementChoice): string {
  const { choiceNames, selectedName, xml, schemaOrder = choiceNames } = choice
  if ((selectedName === null) !== (xml === null)) {
    throw new Error('XML choice selectedName and xml must both be null or both be present')
  }
  if (selectedName !== null && rankOfName(choiceNames, selectedName) < 0) {
    throw new Error('Selected XML child is not a member of the declared choice group')
  }
  const elements = parseSourceXmlRanges(text)
  const present = childrenNamed(elements, resolveXmlSelector(elements, selector), choiceNames)
  if (present.length > 1) {
    throw new Error(`XML choice group must contain at most one child, found ${present.length}`)
  }
  if (present[0]) return replaceElement(text, present[0], xml)
  if (selectedName === null) return text
  return upsertXmlElementChildOrdered(text, selector, selectedName, xml, { schemaOrder })
}

export function insertXmlElementSibling(
  text: string,
  selector: XmlSelector,
  xml: string,
  position: 'before' | 'after',
): string {
  const element = resolveXmlSelector(parseSourceXmlRanges(text), selector)
  const at = position === 'before' ? element.startTagStart : element.end
  return replaceStretch(text, at, at, xml)
}

export function removeXmlElement(text: string, selector: XmlSelector): string {
  return replaceElement(text, resolveXmlSelector(parseSourceXmlRanges(text), selector), null)
}

/** Puts the content of one child in place of the element. Whatever else the element holds goes with it. */
export function unwrapXmlElement(text: string, selector: XmlSelector, contentChildName: XmlName): string {
  const elements = parseSourceXmlRanges(text)
  const element = resolveXmlSelector(elements, selector)
  const [content] = childrenNamed(elements, element, [contentChildName])
  if (!content) {
    throw new Error(`XML element has no child to unwrap: ${describeXmlName(contentChildName)}`)
  }
  return replaceElement(text, element, text.slice(content.startTagEnd, content.endTagStart))
}

/** A run of children, by their positions among the parent's element children. */
export interface XmlChildRange {
  readonly parent: SourceXmlElement
  readonly first: SourceXmlElement
  readonly last: SourceXmlElement
  readonly firstIndex: number
  readonly lastIndex: number
}

export function resolveXmlChildRange(
  elements: readonly SourceXmlElement[],
  parentSelector: XmlSelector,
  firstChild: XmlSelector,
  lastChild: XmlSelector,
): XmlChildRange {
  const parent = resolveXmlSelector(elements, parentSelector)
  if (parent.selfClosing) throw new Error('XML child-range parent is self-closing')
  const firstIndex = childPosition(elements, parent, firstChild)
  const lastIndex = childPosition(elements, parent, lastChild)
  if (firstIndex > lastIndex) throw new Error(`XML child range is reversed: ${firstIndex}-${lastIndex}`)
  const childAt = (position: number) => elements[parent.children[position]!]!
  return { parent, first: childAt(firstIndex), last: childAt(lastIndex), firstIndex, lastIndex }
}

/** The selector's `occurrence` counts among the parent's children. */
function childPosition(elements: readonly SourceXmlElement[], parent: SourceXmlElement, selector: XmlSelector): number {
  const positions = [...parent.children.keys()].filter((at) =>
    matchesXmlSelector(elements, parent.children[at]!, selector),
  )
  const position = positions[selector.occurrence ?? 0]
  if (position === undefined || (selector.occurrence === undefined && positions.length > 1)) {
    throw new Error(
      `XML child-range selector must resolve to one child, found ${positions.length}: ${describeXmlSelector(selector)}`,
    )
  }
  return position
}

export type XmlChildRangeReplacement =
  /** New content in place of the whole range. */
  | { readonly mode: 'replace'; readonly xml: string }
  /**
   * Keeps every child of the range as it is written and puts new content around them: a list with one more entry than
   * the range has children. A null entry keeps what stands there.
   */
  | { readonly mode: 'preserve'; readonly around: readonly (string | null)[] }

export interface XmlChildRangeChange {
  readonly firstChild: XmlSelector
  readonly lastChild: XmlSelector
  readonly replacement: XmlChildRangeReplacement
}

export function replaceXmlElementChildRange(text: string, selector: XmlSelector, change: XmlChildRangeChange): string {
  const elements = parseSourceXmlRanges(text)
  const { parent, first, last, firstIndex, lastIndex } = resolveXmlChildRange(
    elements,
    selector,
    change.firstChild,
    change.lastChild,
  )
  const { replacement } = change
  if (replacement.mode === 'replace') {
    return replaceStretch(text, first.startTagStart, last.end, replacement.xml)
  }
  const children = parent.children.slice(firstIndex, lastIndex + 1).map((index) => elements[index]!)
  const { around } = replacement
  if (around.length !== children.length + 1) {
    throw new Error(`XML child range of ${children.length} needs ${children.length + 1} pieces around it`)
  }
  const pieces = children.map((child, i) => {
    const before = i ? text.slice(children[i - 1]!.end, child.startTagStart) : ''
    return (around[i] ?? before) + text.slice(child.startTagStart, child.end)
  })
  return replaceStretch(text, first.startTagStart, last.end, pieces.join('') + (around.at(-1) ?? ''))
}
