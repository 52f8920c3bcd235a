import { attributeText, decodeXmlEntities, escapeXml10Text } from './characters'
import { parseXmlElement, type XmlElement } from './element-tree'
import { type AttributeValues, attributesMarkup, attributeValue } from './markup'
import { declaredPrefixes, officeNamespace } from './namespaces'
import { SCHEMA_ORDER } from './schema-order'

type Attributes = Readonly<Record<string, string>>

/** The text that elements were read from, or markup of our own, which is read only when somebody looks into it. */
interface Source {
  readonly text: string
  /** Written with customary prefixes, not with those of the document. */
  readonly isOurs: boolean
}

/** What is known of the document around an element while it is written. */
interface Surroundings {
  /** How the document writes customary prefixes, where that is known. */
  readonly prefixes: ReadonlyMap<string, string>
  /** Customary prefixes that the document has to declare. */
  readonly used: Set<string>
}

const split = (name: string): [prefix: string, local: string] => {
  const colon = name.indexOf(':')
  return colon < 0 ? ['', name] : [name.slice(0, colon), name.slice(colon + 1)]
}
const localOf = (name: string) => name.slice(name.indexOf(':') + 1)

/**
 * An element that can be changed and written back. What nobody touched is copied from the text that it was read from,
 * down to quotes and white space; what nobody looked at costs nothing. Readers take these elements like any other.
 *
 * Names have customary prefixes, whatever the document uses, and are written with its own.
 */
export class EditableElement implements XmlElement {
  private newAttributes: Attributes | undefined
  private newText: string | undefined
  private known: readonly EditableElement[] | undefined
  private hasOtherChildren = false

  constructor(
    readonly name: string,
    /** None for an element that was made by its name. */
    private source: Source | undefined,
    /** Its place in the source; none for markup that nobody has looked into. */
    private record: XmlElement | undefined,
    /** Where that begins which stands between this element and the one before it. */
    private readonly gapStart = 0,
  ) {}

  private get read(): XmlElement {
    if (!this.record) {
      if (!this.source) return NOTHING
      this.source = { text: `${HEAD}${this.source.text}</f>`, isOurs: true }
      this.record = parseXmlElement(this.source.text).children[0]!
    }
    return this.record
  }

  get start(): number {
    return this.read.start
  }
  get end(): number {
    return this.read.end
  }
  get contentStart(): number {
    return this.read.contentStart
  }
  get contentEnd(): number {
    return this.read.contentEnd
  }

  get attributes(): Attributes {
    return this.newAttributes ?? this.read.attributes
  }

  get text(): string {
    return this.newText ?? this.read.text
  }

  get children(): readonly EditableElement[] {
    if (!this.known) {
      const { children, contentStart } = this.read
      let gap = contentStart
      this.known = children.map((child) => {
        const one = new EditableElement(child.name, this.source, child, gap)
        gap = child.end
        return one
      })
    }
    return this.known
  }

  /** Takes an attribute away with undefined. */
  set(attribute: string, value: AttributeValues[string]): this {
    const next = value === undefined ? undefined : attributeValue(value)
    const { [attribute]: before, ...others } = this.attributes
    if (before !== next) this.newAttributes = next === undefined ? others : { ...this.attributes, [attribute]: next }
    return this
  }

  setText(text: string): this {
    if (this.text !== text) this.newText = text
    return this
  }

  setChildren(children: readonly EditableElement[]): this {
    if (children.length === this.children.length && children.every((one, i) => one === this.known![i])) return this
    this.known = children
    this.hasOtherChildren = true
    return this
  }

  /** The first child of a name, or the one of them with this value. */
  child(name: string, attribute?: string, value?: string): EditableElement | undefined {
    if (attribute === undefined) return this.children.find((one) => one.name === name)
    const written = value === undefined ? '' : attributeText(value)
    // Looking into markup of our own takes long, and there may be thousands of such children.
    const mayBe = ({ record, newAttributes, source }: EditableElement) =>
      record !== undefined || newAttributes !== undefined || source?.text.includes(written) !== false
    return this.children.find((one) => one.name === name && mayBe(one) && one.attributes[attribute] === value)
  }

  /** All children of a name. */
  all(name: string): EditableElement[] {
    return this.children.filter((one) => one.name === name)
  }

  /** Puts a child where the schema wants it, in the place of one of the same name. */
  put(child: EditableElement): EditableElement {
    const same = this.children.findIndex(({ name }) => name === child.name)
    if (same >= 0) this.setChildren(this.children.with(same, child))
    else this.insert(child)
    return child
  }

  /** Puts a child, or the markup of one, behind all that the schema wants before it. */
  insert(added: EditableElement | string, order = SCHEMA_ORDER[localOf(this.name)]): EditableElement {
    const child = typeof added === 'string' ? editableFragment(added) : added
    const place = order?.indexOf(localOf(child.name)) ?? -1
    const next =
      place < 0
        ? this.children.findIndex(({ name }) => localOf(name) === 'extLst')
        : this.children.findIndex(({ name }) => order!.indexOf(localOf(name)) > place)
    this.setChildren(this.children.toSpliced(next < 0 ? this.children.length : next, 0, child))
    return child
  }

  /** The child of this name, made when there is none. */
  ensure(name: string): EditableElement {
    return this.child(name) ?? this.insert(newEditableElement(name))
  }

  remove(...names: readonly string[]): this {
    const left = this.children.filter(({ name }) => !names.includes(name))
    return left.length === this.children.length ? this : this.setChildren(left)
  }

  drop(child: EditableElement | undefined): this {
    return this.setChildren(this.children.filter((one) => one !== child))
  }

  /** Puts markup in the place of a child, or takes that away. */
  replace(child: EditableElement, markup: string): this {
    const next = markup === '' ? [] : [editableFragment(markup, child.name)]
    return this.setChildren(this.children.flatMap((one) => (one === child ? next : one)))
  }

  /**
   * Puts markup in the place of all children of a name, which may be several elements, or takes them away. What is new
   * goes where the schema wants it.
   */
  setMarkup(name: string, markup: string, order?: readonly string[]): this {
    const same = this.children.findIndex((one) => one.name === name)
    if (same < 0) {
      if (markup !== '') this.insert(editableFragment(markup, name), order)
      return this
    }
    const next = markup === '' ? [] : [editableFragment(markup, name)]
    return this.setChildren(
      this.children.flatMap((one, index) => (index === same ? next : one.name === name ? [] : one)),
    )
  }

  /** One more of the same, to be changed on its own. */
  copy(): EditableElement {
    const same = new EditableElement(this.name, this.source, this.record, this.gapStart)
    same.newAttributes = this.newAttributes
    same.newText = this.newText
    same.known = this.known?.map((one) => one.copy())
    same.hasOtherChildren = this.hasOtherChildren
    return same
  }

  get isTouched(): boolean {
    return (
      !this.source ||
      this.newAttributes !== undefined ||
      this.newText !== undefined ||
      this.hasOtherChildren ||
      (this.known?.some((one) => one.isTouched) ?? false)
    )
  }

  /** Whether it says nothing, so that it can be left out. */
  get isBare(): boolean {
    return Object.keys(this.attributes).length === 0 && this.children.length === 0 && this.text.trim() === ''
  }

  /** `used` collects the customary prefixes that the document has to declare. */
  write(used: Set<string> = new Set()): string {
    return this.change({ prefixes: NO_PREFIXES, used }) ?? this.copied(used)
  }

  toString(): string {
    return this.write()
  }

  private copied(used: Set<string>): string {
    const { source, record } = this
    const text = record ? source!.text.slice(record.start, record.end) : source!.text
    if (source!.isOurs) notePrefixes(text, used)
    return text
  }

  /** The element as text; nothing as long as it is what it was. */
  private change(around: Surroundings): string | undefined {
    const { source, known, newAttributes, newText } = this
    if (!source) return this.writeNew(around)
    const isSame = !newAttributes && newText === undefined && !this.hasOtherChildren
    if (isSame && !known) return undefined
    const { start, contentStart, contentEnd, end } = this.read
    // Reading markup gives it another source.
    const { text } = this.source!
    let tag = text.slice(start, contentStart)
    const writtenName = /^<([^\s/>]+)/.exec(tag)![1]!
    const within = inside(source.isOurs ? { ...around, prefixes: NO_PREFIXES } : around, this.name, writtenName)
    const changes = known?.map((one) => one.change(within))
    if (isSame && !changes!.some((one) => one !== undefined)) return undefined
    if (newAttributes) tag = changedTag(tag, newAttributes, around.used)
    if (source.isOurs) notePrefixes(tag, around.used)
    const isSingle = tag.endsWith('/>')
    const content = changes ? this.writeContent(changes, within) : this.writeText()
    if (isSingle && !content) return tag
    const opening = isSingle ? `${tag.slice(0, -2).trimEnd()}>` : tag
    return `${opening}${content}${isSingle || contentEnd === end ? `</${writtenName}>` : text.slice(contentEnd, end)}`
  }

  private writeNew(around: Surroundings): string {
    const [prefix, local] = split(this.name)
    const written = around.prefixes.get(prefix) ?? prefix
    const name = written ? `${written}:${local}` : local
    const tag = `<${name}${attributesMarkup(this.attributes)}`
    notePrefixes(written === prefix ? tag : tag.slice(name.length + 1), around.used)
    const children = this.children.map((one) => this.place(one, one.change(around), around))
    const content = escapeXml10Text(this.text) + children.join('')
    return content ? `${tag}>${content}</${name}>` : `${tag}/>`
  }

  /** A child as text. Markup without prefixes takes that of the elements around it. */
  private place(child: EditableElement, change: string | undefined, { prefixes, used }: Surroundings): string {
    const text = change ?? child.copied(used)
    const prefix = child.source?.isOurs && child.source !== this.source ? prefixes.get('') : undefined
    return prefix ? text.replace(/<(\/?)(?=[A-Za-z_][\w.-]*[\s/>])/g, `<$1${prefix}:`) : text
  }

  private writeText(): string {
    const { contentStart, contentEnd } = this.read
    return this.newText === undefined
      ? this.source!.text.slice(contentStart, contentEnd)
      : escapeXml10Text(this.newText)
  }

  /** What stands between elements stays with the one behind it. */
  private writeContent(changes: readonly (string | undefined)[], within: Surroundings): string {
    const { read, source } = this
    const last = read.children.at(-1)
    if (changes.length === 0 && !last) return this.writeText()
    const keepsText = this.newText === undefined
    const between = (from: number, to: number) => {
      const text = source!.text.slice(from, to)
      return keepsText || !/\S/.test(text) ? text : ''
    }
    let content = keepsText ? '' : escapeXml10Text(this.newText!)
    for (const [index, child] of this.known!.entries()) {
      const { record } = child
      const isOwn =
        child.source === source && record && record.start >= read.contentStart && record.end <= read.contentEnd
      if (isOwn) content += between(child.gapStart, record.start)
      content += this.place(child, changes[index], within)
    }
    return last ? content + between(last.end, read.contentEnd) : content
  }
}

const NOTHING: XmlElement = {
  name: '',
  attributes: {},
  children: [],
  text: '',
  start: -1,
  end: -1,
  contentStart: -1,
  contentEnd: -1,
}

const NO_PREFIXES: ReadonlyMap<string, string> = new Map()

/** Elements inside one of this name, which the document writes so, take its prefix. */
function inside(around: Surroundings, name: string, writtenName: string): Surroundings {
  const [[prefix], [written]] = [split(name), split(writtenName)]
  if ((around.prefixes.get(prefix) ?? prefix) === written) return around
  // The document may have given the prefix another meaning here.
  const others = [...around.prefixes].filter(([, one]) => one !== written)
  return { ...around, prefixes: new Map([...others, [prefix, written]]) }
}

const PREFIX = /[<\s]([\w-]+):[\w-]+/g

function notePrefixes(markup: string, used: Set<string>): void {
  for (const [, prefix] of markup.matchAll(PREFIX)) if (prefix !== 'xmlns' && prefix !== 'xml') used.add(prefix!)
}

/** Changes attributes in a tag as it was written; the others keep their spelling. */
function changedTag(tag: string, attributes: Attributes, used: Set<string>): string {
  const seen = new Set<string>()
  const changed = tag.replaceAll(
    /(\s+)([^\s=/>]+)(\s*=\s*)("[^"]*"|'[^']*')/g,
    (whole, space: string, name: string, equals: string) => {
      if (name === 'xmlns' || name.startsWith('xmlns:')) return whole
      const value = attributes[name] ?? (name.includes(':') ? sameLocal(attributes, name) : undefined)
      if (value === undefined) return ''
      seen.add(localOf(name))
      const start = space.length + name.length + equals.length
      if (decodeXmlEntities(whole.slice(start + 1, -1)) === value) return whole
      return `${whole.slice(0, start)}"${attributeText(value)}"`
    },
  )
  const added = attributesMarkup(
    Object.fromEntries(
      Object.entries(attributes).filter(([name]) => !seen.has(localOf(name)) && !/^xmlns(?::|$)/.test(name)),
    ),
  )
  notePrefixes(added, used)
  return added ? changed.replace(/\s*\/?>$/, (end) => added + end) : changed
}

/** Documents may have another prefix for a namespace than we. */
function sameLocal(attributes: Attributes, name: string): string | undefined {
  const found = Object.entries(attributes).find(([one]) => one.includes(':') && localOf(one) === localOf(name))
  return found?.[1]
}

export function newEditableElement(
  name: string,
  attributes: AttributeValues = {},
  children: readonly EditableElement[] = [],
  text = '',
): EditableElement {
  const element = new EditableElement(name, undefined, undefined)
  for (const attribute in attributes) element.set(attribute, attributes[attribute])
  return element.setChildren(children).setText(text)
}

const HEAD = `<f${declaredPrefixes('a a14 a16 asvg c cx dgm dsp m mc p p14 p15 p159 p188 r w x x14 xdr xm')}>`

/** An element from markup with customary prefixes. The name is needed only where the markup has a prefix of its own. */
export function editableFragment(markup: string, name = /^\s*<([^\s/>]+)/.exec(markup)?.[1]): EditableElement {
  if (name === undefined) throw new Error('The markup holds no element')
  return new EditableElement(name, { text: markup, isOurs: true }, undefined)
}

/** An element of a text that was read. */
export const editableElement = (text: string, record: XmlElement): EditableElement =>
  new EditableElement(record.name, { text, isOurs: false }, record, record.start)

/** A part that is being changed. */
export class EditablePart {
  readonly root: EditableElement

  constructor(
    private readonly source: string,
    record = parseXmlElement(source),
  ) {
    this.root = editableElement(source, record)
  }

  get isStrict(): boolean {
    return this.source.includes('http://purl.oclc.org/ooxml/')
  }

  /** The whole text, with the namespaces that new elements need. */
  write(): string {
    const { source, root, isStrict } = this
    const used = new Set<string>()
    const text = root.write(used)
    const rest = source.slice(root.end)
    const tag = /^<(?:[^>"']|"[^"]*"|'[^']*')*>/.exec(text)![0]
    const missing = [...used].filter(
      (prefix) => officeNamespace(prefix) !== undefined && !new RegExp(`\\sxmlns:${prefix}\\s*=`).test(tag),
    )
    if (missing.length === 0) return source.slice(0, root.start) + text + rest
    const declared = declaredPrefixes(missing.join(' '), isStrict)
    const start = tag.replace(/\s*(\/?>)$/, (_, end: string) => `${declared}${end}`)
    return source.slice(0, root.start) + start + text.slice(tag.length) + rest
  }
}
