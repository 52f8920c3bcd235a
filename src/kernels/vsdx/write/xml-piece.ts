import { attributeText, decodeXmlEntities } from '@/ooxml'
import { openVisioXml } from '../sheet/sheet'

/** So many tokens are read at a time. */
const STRETCH = 2000

type Attributes = Readonly<Record<string, string | number | undefined>>

/**
 * An element of a drawing that is being edited. What isn't touched keeps its text exactly, down to the quotes; children
 * are looked at only when somebody asks for them.
 */
export class XmlPiece {
  readonly name: string
  private startTag: string
  private parts: (XmlPiece | string)[] | undefined
  private isChanged = false
  /** The whole text after a change, as long as no other one follows. */
  private written: string | undefined
  /** Attributes that were asked for. */
  private readonly known = new Map<string, string | undefined>()

  private constructor(
    private readonly source: string,
    private readonly owner: XmlPiece | undefined,
  ) {
    const end = tagEnd(source)
    this.startTag = source.slice(0, end)
    this.name = /^<(?:[\w.-]+:)?([\w.-]+)/.exec(source)![1]!
  }

  /** The source must be one whole element. */
  static read(source: string): XmlPiece {
    return new XmlPiece(source, undefined)
  }

  static make(name: string, attributes: Attributes = {}, content?: string): XmlPiece {
    return new XmlPiece(tag(name, attributes, content), undefined)
  }

  attribute(name: string): string | undefined {
    if (this.known.has(name)) return this.known.get(name)
    const written = attributePattern(name).exec(this.startTag)?.[1]
    const value = written === undefined ? undefined : decodeXmlEntities(written.slice(1, -1))
    this.known.set(name, value)
    return value
  }

  private get writtenName(): string {
    return /^<([^\s/>]+)/.exec(this.startTag)![1]!
  }

  /** An undefined value takes the attribute away. */
  setAttribute(name: string, value: string | number | undefined): this {
    const known = attributePattern(name)
    const text = value === undefined ? '' : ` ${name}="${attributeText(value)}"`
    const next = known.test(this.startTag)
      ? this.startTag.replace(known, () => text)
      : this.startTag.replace(/\s*(\/?)>$/, (_, slash) => `${text}${slash}>`)
    if (next !== this.startTag) {
      this.startTag = next
      this.known.delete(name)
      this.touch()
    }
    return this
  }

  private touch(): void {
    this.content()
    this.isChanged = true
    this.written = undefined
    for (let one = this.owner; one && !(one.isChanged && one.written === undefined); one = one.owner) {
      one.isChanged = true
      one.written = undefined
    }
  }

  /** Child elements and the text between them, in their order. */
  private content(): (XmlPiece | string)[] {
    if (!this.parts) for (const _ of this.reading()) continue
    return this.parts!
  }

  /** Looks at the children, with stops on the way: large elements needn't be read in one go. */
  *reading(): Generator<void, void> {
    if (this.parts) return
    const parts: (XmlPiece | string)[] = []
    if (!this.startTag.endsWith('/>')) {
      const { source } = this
      const xml = openVisioXml(source)
      xml.next()
      let at = xml.end
      const { depth } = xml
      while (xml.nextChild(depth)) {
        if (xml.start > at) parts.push(source.slice(at, xml.start))
        const { start } = xml
        for (let tokens = 1; xml.depth > depth && xml.next(); tokens++) if (tokens % STRETCH === 0) yield
        parts.push(new XmlPiece(source.slice(start, xml.end), this))
        at = xml.end
      }
      if (xml.start > at) parts.push(source.slice(at, xml.start))
    }
    this.parts ??= parts
  }

  children(name?: string): XmlPiece[] {
    return this.content().filter((part): part is XmlPiece => typeof part !== 'string' && (!name || part.name === name))
  }

  child(name: string, attribute?: string, value?: string): XmlPiece | undefined {
    for (const part of this.content()) {
      if (typeof part === 'string' || part.name !== name) continue
      if (attribute === undefined || part.attribute(attribute) === value) return part
    }
    return undefined
  }

  remove(child: XmlPiece | undefined): void {
    const parts = this.content()
    const place = child ? parts.indexOf(child) : -1
    if (place < 0) return
    parts.splice(place, 1)
    this.touch()
  }

  /** Adds a child behind the last one of the names that stand before it. */
  insert(child: XmlPiece | string, after: readonly string[]): XmlPiece {
    const parts = this.content()
    const place = parts.findLastIndex((part) => typeof part !== 'string' && after.includes(part.name)) + 1
    const owned = new XmlPiece(child.toString(), this)
    parts.splice(place, 0, owned)
    this.touch()
    return owned
  }

  append(child: XmlPiece): XmlPiece {
    const owned = new XmlPiece(child.toString(), this)
    this.content().push(owned)
    this.touch()
    return owned
  }

  /** Puts other children in the place of all. */
  setChildren(children: readonly XmlPiece[]): void {
    const parts = this.content()
    const isSame = children.length === parts.length && children.every((one, i) => one === parts[i])
    if (isSame) return
    this.parts = [...children]
    this.touch()
  }

  toString(): string {
    if (!this.isChanged) return this.source
    if (this.written !== undefined) return this.written
    const content = this.content().join('')
    const open = this.startTag.replace(/\s*\/?>$/, '')
    this.written = content ? `${open}>${content}</${this.writtenName}>` : `${open}/>`
    return this.written
  }
}

/** A page's or group's shapes, without the marks that stand for deleted members of a master. */
export const shapesIn = (holder: XmlPiece | undefined): XmlPiece[] =>
  holder?.children('Shape').filter((shape) => shape.attribute('Del') !== '1') ?? []

const patterns = new Map<string, RegExp>()

function attributePattern(name: string): RegExp {
  let pattern = patterns.get(name)
  if (!pattern) patterns.set(name, (pattern = new RegExp(`\\s${name}\\s*=\\s*("[^"]*"|'[^']*')`)))
  return pattern
}

function tagEnd(source: string): number {
  let quote = ''
  for (let at = 0; at < source.length; at++) {
    const letter = source[at]!
    if (quote) quote = letter === quote ? '' : quote
    else if (letter === '"' || letter === "'") quote = letter
    else if (letter === '>') return at + 1
  }
  throw new Error('The element has no end')
}

/** An element as text. `content` is markup already. */
export function tag(name: string, attributes: Attributes, content?: string): string {
  const list = Object.entries(attributes)
    .map(([key, value]) => (value === undefined ? '' : ` ${key}="${attributeText(value)}"`))
    .join('')
  return content ? `<${name}${list}>${content}</${name}>` : `<${name}${list}/>`
}
