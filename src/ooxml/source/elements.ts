import { decodeXmlEntities } from '../xml/characters'
import { splitQualifiedName, XML_NAMESPACE_URI, XMLNS_NAMESPACE_URI, XmlScanner } from '../xml/scanner'

export const RELATIONSHIPS_NAMESPACE_URI = 'http://schemas.openxmlformats.org/package/2006/relationships'
export const CONTENT_TYPES_NAMESPACE_URI = 'http://schemas.openxmlformats.org/package/2006/content-types'
export const MARKUP_COMPATIBILITY_NAMESPACE_URI = 'http://schemas.openxmlformats.org/markup-compatibility/2006'

/** A name by what it means, whatever prefix the document writes. */
export interface XmlExpandedName {
  readonly namespaceUri: string | null
  readonly localName: string
}

/** Written as text, a name without a prefix stands for any namespace. */
export type XmlName = string | XmlExpandedName

/** Prefix to namespace URI; the empty prefix holds the default namespace. In the order in which they came into scope. */
export type NamespaceBindings = ReadonlyMap<string, string>

interface Named extends XmlExpandedName {
  readonly qName: string
  readonly prefix: string | null
}

/** An attribute and its place in the text. Ranges exclude their end and count UTF-16 units. */
export interface SourceXmlAttribute extends Named {
  readonly name: string
  readonly value: string
  readonly quote: '"' | "'"
  /** The raw value between the quotes. */
  readonly valueStart: number
  readonly valueEnd: number
  /** With the white space before its name and with its closing quote. */
  readonly fullStart: number
  readonly fullEnd: number
}

/** An element and its place in the text: its content is what lies between `startTagEnd` and `endTagStart`. */
export interface SourceXmlElement extends Named {
  /** Its place in the list of all elements. */
  readonly index: number
  readonly namespaceBindings: NamespaceBindings
  readonly startTagStart: number
  readonly startTagEnd: number
  /** Equal to `startTagEnd` in a self-closing element. */
  readonly endTagStart: number
  readonly end: number
  readonly selfClosing: boolean
  readonly attributes: readonly SourceXmlAttribute[]
  /** Index of the enclosing element in the list; absent at the top. */
  readonly parent?: number
  /** Indexes of the child elements. */
  readonly children: readonly number[]
}

const MOST_ELEMENTS = 8_000_000
const noIndexes: readonly number[] = []
const noAttributes: readonly SourceXmlAttribute[] = []
const outermostBindings: NamespaceBindings = new Map([
  ['xml', XML_NAMESPACE_URI],
  ['xmlns', XMLNS_NAMESPACE_URI],
])

/** What elements of one name in one scope have in common. */
interface ElementName extends Named {
  readonly bindings: NamespaceBindings
}

/** A growing row of records of whole numbers, `width` each. */
class NumberTable {
  private numbers: Int32Array

  constructor(private readonly width: number) {
    this.numbers = new Int32Array(width * 64)
  }

  get(record: number, field: number): number {
    return this.numbers[record * this.width + field]!
  }

  set(record: number, field: number, value: number): void {
    const at = record * this.width + field
    if (at >= this.numbers.length) {
      const longer = new Int32Array(this.numbers.length * 2)
      longer.set(this.numbers)
      this.numbers = longer
    }
    this.numbers[at] = value
  }
}

/** The fields of an element in the table. `After` is the next element behind this one and its descendants. */
const enum Field {
  StartTagStart,
  StartTagEnd,
  EndTagStart,
  End,
  Parent,
  After,
  FirstAttribute,
  AttributeCount,
}

const enum AttributeField {
  FullStart,
  ValueStart,
  ValueEnd,
}

/**
 * Where everything stands in a text, kept as plain numbers: a large part has hundreds of thousands of elements, and
 * most callers look at a few of them.
 */
class ElementTable {
  readonly elements: ElementRecord[] = []
  readonly names: ElementName[] = []
  readonly places = new NumberTable(8)
  readonly attributeNames: string[] = []
  readonly attributePlaces = new NumberTable(3)
  private readonly latestNames = new Map<string, ElementName>()

  constructor(readonly text: string) {
    const xml = new XmlScanner(text, { doctype: 'skip' })
    const open: number[] = []
    while (xml.next()) {
      if (xml.kind === 'start') open.push(this.add(xml, open.at(-1)))
      else if (xml.kind === 'end') {
        const index = open.pop()!
        this.places.set(index, Field.EndTagStart, xml.start)
        this.places.set(index, Field.End, xml.end)
        this.places.set(index, Field.After, this.elements.length)
      }
    }
  }

  private add(xml: XmlScanner, parent = -1): number {
    const index = this.elements.length
    if (index >= MOST_ELEMENTS) throw new Error(`XML holds more than ${MOST_ELEMENTS} elements`)
    this.elements.push(new ElementRecord(this, index))
    this.names.push(this.nameOf(xml, parent < 0 ? outermostBindings : this.names[parent]!.bindings))
    this.places.set(index, Field.StartTagStart, xml.start)
    this.places.set(index, Field.StartTagEnd, xml.end)
    this.places.set(index, Field.Parent, parent)
    this.places.set(index, Field.FirstAttribute, this.attributeNames.length)
    this.places.set(index, Field.AttributeCount, xml.attributeCount)
    for (let i = 0; i < xml.attributeCount; i++) {
      const attribute = this.attributeNames.push(xml.attributeName(i)) - 1
      this.attributePlaces.set(attribute, AttributeField.FullStart, xml.attributeStart(i))
      this.attributePlaces.set(attribute, AttributeField.ValueStart, xml.attributeValueStart(i))
      this.attributePlaces.set(attribute, AttributeField.ValueEnd, xml.attributeValueEnd(i))
    }
    return index
  }

  private nameOf(xml: XmlScanner, outer: NamespaceBindings): ElementName {
    const bindings = declaredBindings(xml, outer)
    const latest = this.latestNames.get(xml.writtenName)
    if (latest?.bindings === bindings) return latest
    const { prefix, localName } = splitQualifiedName(xml.writtenName)
    const namespaceUri = resolveNamespacePrefix(bindings, prefix, true)
    const name = { qName: xml.writtenName, prefix, localName, namespaceUri, bindings }
    this.latestNames.set(name.qName, name)
    return name
  }

  attributesOf(index: number): readonly SourceXmlAttribute[] {
    const count = this.places.get(index, Field.AttributeCount)
    if (!count) return noAttributes
    const first = this.places.get(index, Field.FirstAttribute)
    const { bindings } = this.names[index]!
    return Array.from({ length: count }, (_, i) => this.attribute(first + i, bindings))
  }

  private attribute(index: number, bindings: NamespaceBindings): SourceXmlAttribute {
    const name = this.attributeNames[index]!
    const valueStart = this.attributePlaces.get(index, AttributeField.ValueStart)
    const valueEnd = this.attributePlaces.get(index, AttributeField.ValueEnd)
    const { prefix, localName } = splitQualifiedName(name)
    return {
      name,
      qName: name,
      prefix,
      localName,
      namespaceUri: name === 'xmlns' ? XMLNS_NAMESPACE_URI : resolveNamespacePrefix(bindings, prefix, false),
      value: decodeXmlEntities(this.text.slice(valueStart, valueEnd)),
      quote: this.text.charAt(valueEnd) as '"' | "'",
      valueStart,
      valueEnd,
      fullStart: this.attributePlaces.get(index, AttributeField.FullStart),
      fullEnd: valueEnd + 1,
    }
  }

  childrenOf(index: number): readonly number[] {
    const after = this.places.get(index, Field.After)
    if (after === index + 1) return noIndexes
    const children: number[] = []
    for (let at = index + 1; at < after; at = this.places.get(at, Field.After)) children.push(at)
    return children
  }
}

/** Reads an element's fields from its table; lists are made when somebody asks for them. */
class ElementRecord implements SourceXmlElement {
  private attributeList: readonly SourceXmlAttribute[] | undefined = undefined
  private childList: readonly number[] | undefined = undefined

  constructor(
    private readonly table: ElementTable,
    readonly index: number,
  ) {}

  get qName(): string {
    return this.table.names[this.index]!.qName
  }

  get prefix(): string | null {
    return this.table.names[this.index]!.prefix
  }

  get localName(): string {
    return this.table.names[this.index]!.localName
  }

  get namespaceUri(): string | null {
    return this.table.names[this.index]!.namespaceUri
  }

  get namespaceBindings(): NamespaceBindings {
    return this.table.names[this.index]!.bindings
  }

  get startTagStart(): number {
    return this.table.places.get(this.index, Field.StartTagStart)
  }

  get startTagEnd(): number {
    return this.table.places.get(this.index, Field.StartTagEnd)
  }

  get endTagStart(): number {
    return this.table.places.get(this.index, Field.EndTagStart)
  }

  get end(): number {
    return this.table.places.get(this.index, Field.End)
  }

  get selfClosing(): boolean {
    return this.end === this.startTagEnd
  }

  get parent(): number | undefined {
    const parent = this.table.places.get(this.index, Field.Parent)
    return parent < 0 ? undefined : parent
  }

  get attributes(): readonly SourceXmlAttribute[] {
    return (this.attributeList ??= this.table.attributesOf(this.index))
  }

  get children(): readonly number[] {
    return (this.childList ??= this.table.childrenOf(this.index))
  }
}

const recent: { readonly text: string; readonly elements: readonly SourceXmlElement[] }[] = []

/**
 * All elements of the text in document order, with their exact places. The list is shared by everyone who asks about
 * the same text: the four texts asked about last are kept.
 */
export function parseSourceXmlRanges(text: string): readonly SourceXmlElement[] {
  const known = recent.findIndex((entry) => entry.text === text)
  const entry = known < 0 ? { text, elements: new ElementTable(text).elements } : recent.splice(known, 1)[0]!
  recent.unshift(entry)
  recent.length = Math.min(recent.length, 4)
  return entry.elements
}

function declaredBindings(xml: XmlScanner, outer: NamespaceBindings): NamespaceBindings {
  let bindings: Map<string, string> | undefined
  for (let i = 0; i < xml.attributeCount; i++) {
    const name = xml.attributeName(i)
    if (!name.startsWith('xmlns') || (name.length > 5 && name[5] !== ':')) continue
    bindings ??= new Map(outer)
    bindings.set(name.slice(6), xml.attributeValue(i))
  }
  return bindings ?? outer
}

/** A prefix that nobody declared stands for a namespace of its own, so that it matches only itself. */
export function resolveNamespacePrefix(
  bindings: NamespaceBindings,
  prefix: string | null,
  defaultApplies: boolean,
): string | null {
  if (!prefix) return (defaultApplies && bindings.get('')) || null
  return bindings.get(prefix) ?? `urn:ooxml-core:unbound-prefix:${prefix}`
}

/** Whether an element or attribute has the name; see `XmlName` for names given as text. */
export function matchesXmlName(record: Named, name: XmlName): boolean {
  if (typeof name === 'string') return record.qName === name || record.localName === name
  return record.localName === name.localName && record.namespaceUri === name.namespaceUri
}

export function expandedNameOf(record: XmlExpandedName): XmlExpandedName {
  return { namespaceUri: record.namespaceUri, localName: record.localName }
}
