import { attributeText, escapeXml10Text } from './characters'
import type { XmlElement } from './element-tree'
import { officeNamespaceOf as namespaceOf, parseOfficeElement as parseElement } from './office-elements'
import { SCHEMA_ORDER } from './schema-order'

type Attributes = Readonly<Record<string, string>>

/**
 * An element that can be changed and written back. What nobody touched is copied from the text that it was read from;
 * readers take these elements like any other.
 */
export class EditableElement implements XmlElement {
  private isTagChanged = false
  private isContentChanged = false

  constructor(
    readonly name: string,
    public attributes: Attributes,
    public children: readonly EditableElement[],
    public text: string,
    /** The text in which the offsets count; none for a new element. */
    private readonly source: string | undefined,
    readonly start: number,
    readonly end: number,
    readonly contentStart: number,
    readonly contentEnd: number,
    /** Where the white space before it begins. */
    readonly gapStart: number,
    /** Written with our own prefixes, not with those of the document. */
    private readonly isOurs: boolean,
  ) {}

  /** Takes an attribute away with undefined. */
  set(attribute: string, value: string | undefined): this {
    if (this.attributes[attribute] === value) return this
    const { [attribute]: _, ...others } = this.attributes
    this.attributes = value === undefined ? others : { ...this.attributes, [attribute]: value }
    this.isTagChanged = true
    return this
  }

  setText(text: string): this {
    if (this.text === text) return this
    this.text = text
    this.isContentChanged = true
    return this
  }

  setChildren(children: readonly EditableElement[]): this {
    this.children = children
    this.isContentChanged = true
    return this
  }

  child(name: string): EditableElement | undefined {
    return this.children.find((one) => one.name === name)
  }

  /** Puts a child where the schema wants it, in the place of one of the same name. */
  put(child: EditableElement): EditableElement {
    const same = this.children.findIndex(({ name }) => name === child.name)
    if (same >= 0) this.setChildren(this.children.with(same, child))
    else this.insert(child)
    return child
  }

  /** Puts a child behind all that the schema wants before it. */
  insert(child: EditableElement): EditableElement {
    const order = SCHEMA_ORDER[this.name.slice(this.name.indexOf(':') + 1)]
    const place = order?.indexOf(local(child.name)) ?? -1
    const next =
      place < 0
        ? this.children.findIndex(({ name }) => local(name) === 'extLst')
        : this.children.findIndex(({ name }) => order!.indexOf(local(name)) > place)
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

  drop(child: EditableElement): this {
    return this.setChildren(this.children.filter((one) => one !== child))
  }

  /** One more of the same, to be changed on its own. */
  copy(): EditableElement {
    const { name, attributes, text, source, start, end, contentStart, contentEnd, gapStart, isOurs } = this
    const children = this.children.map((one) => one.copy())
    const same = new EditableElement(
      name,
      attributes,
      children,
      text,
      source,
      start,
      end,
      contentStart,
      contentEnd,
      gapStart,
      isOurs,
    )
    same.isTagChanged = this.isTagChanged
    same.isContentChanged = this.isContentChanged
    return same
  }

  get isTouched(): boolean {
    return (
      this.source === undefined ||
      this.isTagChanged ||
      this.isContentChanged ||
      this.children.some((one) => one.isTouched)
    )
  }

  /** `ours` collects the prefixes that the document has to know. */
  write(ours: Set<string> = new Set()): string {
    const { source, start, end, contentStart, contentEnd } = this
    if (source !== undefined && !this.isTouched) {
      const copied = source.slice(start, end)
      if (this.isOurs) notePrefixes(copied, ours)
      return copied
    }
    if (source === undefined) {
      const tag = `<${this.name}${writeAttributes(this.attributes)}`
      notePrefixes(tag, ours)
      const content = escapeXml10Text(this.text) + this.children.map((one) => one.write(ours)).join('')
      return content ? `${tag}>${content}</${this.name}>` : `${tag}/>`
    }
    const written = source.slice(start, contentStart)
    const tag = this.isTagChanged ? changedTag(written, this.attributes, ours) : written
    if (this.isOurs) notePrefixes(tag, ours)
    const isSingle = tag.endsWith('/>')
    const content = this.writeContent(ours)
    if (isSingle && !content) return tag
    const name = /^<([^\s/>]+)/.exec(tag)![1]!
    const opening = isSingle ? `${tag.slice(0, -2).trimEnd()}>` : tag
    const closing = isSingle || contentEnd === end ? `</${name}>` : source.slice(contentEnd, end)
    return opening + content + closing
  }

  private writeContent(ours: Set<string>): string {
    const { source, contentStart, contentEnd } = this
    if (this.children.length === 0 && !this.isContentChanged) return source!.slice(contentStart, contentEnd)
    let content = ''
    if (this.children.length === 0) content = escapeXml10Text(this.text)
    for (const child of this.children) {
      // White space between elements stays with the element behind it.
      if (child.source === source && child.gapStart >= contentStart && child.end <= contentEnd) {
        const gap = source!.slice(child.gapStart, child.start)
        if (!/\S/.test(gap) || gap.includes('<!--')) content += gap
      }
      content += child.write(ours)
    }
    return content
  }
}

const local = (name: string) => name.slice(name.indexOf(':') + 1)

const writeAttributes = (attributes: Attributes) =>
  Object.entries(attributes)
    .map(([name, value]) => ` ${name}="${attributeText(value)}"`)
    .join('')

const OURS = /[<\s]([\w-]+):[\w-]+/g

function notePrefixes(markup: string, ours: Set<string>): void {
  for (const [, prefix] of markup.matchAll(OURS)) if (prefix !== 'xmlns' && prefix !== 'xml') ours.add(prefix!)
}

/** Changes attributes in a tag as it was written; the others keep their spelling. */
function changedTag(tag: string, attributes: Attributes, ours: Set<string>): string {
  const seen = new Set<string>()
  let changed = tag.replaceAll(
    /(\s+)([^\s=/>]+)(\s*=\s*)("[^"]*"|'[^']*')/g,
    (whole, space: string, name: string, equals: string) => {
      if (name === 'xmlns' || name.startsWith('xmlns:')) return whole
      const value = attributes[name] ?? (name.includes(':') ? sameLocal(attributes, name) : undefined)
      if (value === undefined) return ''
      seen.add(local(name))
      return `${space}${name}${equals}"${attributeText(value)}"`
    },
  )
  const added = Object.entries(attributes).filter(
    ([name]) => !seen.has(local(name)) && name !== 'xmlns' && !name.startsWith('xmlns:'),
  )
  const text = added.map(([name, value]) => ` ${name}="${attributeText(value)}"`).join('')
  notePrefixes(text, ours)
  changed = changed.replace(/\s*(\/?>)$/, (_, end: string) => `${text}${end}`)
  return changed
}

/** Documents may have another prefix for a namespace than we. */
function sameLocal(attributes: Attributes, name: string): string | undefined {
  const found = Object.entries(attributes).find(([one]) => one.includes(':') && local(one) === local(name))
  return found?.[1]
}

function wrapped(element: XmlElement, source: string, gapStart: number, isOurs: boolean): EditableElement {
  let gap = element.contentStart
  const children = element.children.map((child) => {
    const one = wrapped(child, source, gap, isOurs)
    gap = child.end
    return one
  })
  const { name, attributes, text, start, end, contentStart, contentEnd } = element
  return new EditableElement(
    name,
    attributes,
    children,
    text,
    source,
    start,
    end,
    contentStart,
    contentEnd,
    gapStart,
    isOurs,
  )
}

export const newEditableElement = (
  name: string,
  attributes: Attributes = {},
  children: readonly EditableElement[] = [],
  text = '',
): EditableElement => new EditableElement(name, attributes, children, text, undefined, -1, -1, -1, -1, -1, true)

const PREFIXES = 'p a r mc m c cx dgm dsp p14 p15 p159 p188 a14 a16 asvg'.split(' ')
const HEAD = `<f ${PREFIXES.map((prefix) => `xmlns:${prefix}="${namespaceOf(prefix, false)}"`).join(' ')}>`

/** An element from markup with our prefixes. */
export function editableFragment(markup: string): EditableElement {
  const source = `${HEAD}${markup}</f>`
  const [element] = parseElement(source).children
  if (!element) throw new Error('The markup holds no element')
  return wrapped(element, source, element.start, true)
}

/** A part that is being changed. */
export class EditablePart {
  readonly root: EditableElement

  constructor(private readonly source: string) {
    const root = parseElement(source)
    this.root = wrapped(root, source, root.start, false)
  }

  get isStrict(): boolean {
    return this.source.includes('http://purl.oclc.org/ooxml/')
  }

  /** The whole text, with the namespaces that new elements need. */
  write(): string {
    const { source, root, isStrict } = this
    if (!root.isTouched) return source
    const ours = new Set<string>()
    let text = root.write(ours)
    const tag = /^<[^>]*>/.exec(text)![0]
    const missing = [...ours].filter((prefix) => {
      const namespace = namespaceOf(prefix, isStrict)
      return namespace !== undefined && !new RegExp(`\\sxmlns:${prefix}\\s*=`).test(tag)
    })
    if (missing.length > 0) {
      const declared = missing.map((prefix) => ` xmlns:${prefix}="${namespaceOf(prefix, isStrict)}"`).join('')
      text = tag.replace(/\s*(\/?>)$/, (_, end: string) => `${declared}${end}`) + text.slice(tag.length)
    }
    return source.slice(0, root.start) + text + source.slice(root.end)
  }
}
