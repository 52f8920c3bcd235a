import { decodeXmlEntities, withLineFeeds } from './characters'
import { XmlPieces } from './pieces'

export type XmlTokenKind = 'start' | 'end' | 'text' | 'cdata' | 'comment' | 'instruction' | 'doctype'

export interface XmlScannerOptions {
  /**
   * Namespace URI to the prefix that names are reported with, whatever prefix the document uses: with
   * `{ 'http://…/wordprocessingml/2006/main': 'w' }` a document's `<ns0:p>` and `<p xmlns="http://…">` are both `w:p`.
   * An empty prefix gives bare names. Several URIs may share a prefix (the transitional and the strict one).
   */
  readonly prefixes?: Readonly<Record<string, string>>
  /** Office parts hold no document type, so it is refused by default. Its entities are never expanded. */
  readonly doctype?: 'refuse' | 'skip'
  /** How many elements may be open at once; 2000 by default. */
  readonly maxDepth?: number
}

export const XML_NAMESPACE_URI = 'http://www.w3.org/XML/1998/namespace'
export const XMLNS_NAMESPACE_URI = 'http://www.w3.org/2000/xmlns/'

interface Prefix {
  readonly text: string
  /** What the prefix stands for at this place of the document; undefined where it isn't declared. */
  uri: string | undefined
}

/** A name of the document, kept once. */
interface Name {
  readonly written: string
  readonly local: string
  readonly prefix: Prefix
  /** The prefix that an attribute of this name declares. */
  readonly declares: Prefix | undefined
  readonly hash: number
  /** The namespace that `reported` was made for. */
  uri: string | undefined
  reported: string
}

/** A namespace declaration, to be undone after its element. */
interface Declaration {
  readonly prefix: Prefix
  readonly outer: string | undefined
  /** How many elements are open around the declaring one. */
  readonly depth: number
}

const NAME_START = 1
const NAME_PART = 2
const characterClass = Uint8Array.from({ length: 128 }, (_, code) => {
  const character = String.fromCharCode(code)
  return /[A-Za-z_]/.test(character) ? NAME_START | NAME_PART : /[0-9.:-]/.test(character) ? NAME_PART : 0
})

const NAME_SLOTS = 512
const MARKS = 3
/** Views shorter than this are copies anyway. */
const SHORTEST_VIEW = 13
const PAGE = 4096
const LONGEST_TOKEN = 1 << 28

/**
 * Reads an XML document token by token, without an object for each: after `next()` the scanner itself tells what it
 * stands on. The tokens cover the source without a gap. It checks that tags are complete and match, and leaves the
 * rest of well-formedness to its callers.
 *
 * The source is a text, or UTF-8 or UTF-16 bytes. Of bytes only the piece being read is held as text, so that a part
 * of any size can be read; an iterable is asked for more only when the scanner needs it.
 *
 *     const xml = new XmlScanner(bytes)
 *     while (xml.next()) {
 *       if (xml.kind === 'start' && xml.name === 'c') cell(xml.attribute('r'))
 *     }
 */
export class XmlScanner {
  /** Undefined before the first token and after the last. */
  kind: XmlTokenKind | undefined = undefined
  /** The element's name after `start` and `end`, with the prefix that the options ask for. */
  name = ''
  /** How many elements are open: the one that just started counts, the one that just ended doesn't. */
  depth = 0
  /** True at the `start` of an empty element (`<a/>`). Its `end` follows as a token without length. */
  selfClosing = false
  attributeCount = 0

  private text: string
  private readonly pieces: XmlPieces | undefined
  /** Source offset of the first character of `text`. */
  private base = 0
  private from = 0
  private to = 0

  private element: Name | undefined = undefined
  private readonly open: Name[] = []
  private readonly attributeNames: Name[] = []
  /** For each attribute, as offsets in `text`: where the white space before it starts, where its value starts and ends. */
  private marks = new Int32Array(MARKS * 16)

  /** Found by their hash, in the next free slot. A document with more names than slots makes some of them again. */
  private readonly names: (Name | undefined)[] = Array(NAME_SLOTS).fill(undefined)
  private readonly prefixes = new Map<string, Prefix>()
  private readonly unprefixed = this.prefix('')
  private readonly declarations: Declaration[] = []
  /** The number of open elements at which the latest declaration ends. */
  private declaredDepth = -1

  private readonly reportedPrefixes: ReadonlyMap<string, string>
  private readonly maxDepth: number
  private readonly skipsDoctype: boolean

  constructor(source: string | Uint8Array | Iterable<Uint8Array>, options: XmlScannerOptions = {}) {
    this.text = typeof source === 'string' ? source : ''
    this.pieces = typeof source === 'string' ? undefined : new XmlPieces(source)
    this.reportedPrefixes = new Map(Object.entries(options.prefixes ?? {}))
    this.maxDepth = options.maxDepth ?? 2000
    this.skipsDoctype = options.doctype === 'skip'
    this.prefix('xml').uri = XML_NAMESPACE_URI
    this.prefix('xmlns').uri = XMLNS_NAMESPACE_URI
  }

  /** Moves to the next token and gives its kind; undefined at the end of the document. */
  next(): XmlTokenKind | undefined {
    if (this.declaredDepth === this.depth) this.endDeclarations()
    this.from = this.to
    if (this.selfClosing) return this.endElement()
    for (;;) {
      const kind = this.scan()
      if (kind) return (this.kind = kind)
      if (!this.readOn()) return this.finish()
    }
  }

  /** Source offset of the token, in UTF-16 units after any byte order mark. */
  get start(): number {
    return this.base + this.from
  }

  /** Source offset just after the token. */
  get end(): number {
    return this.base + this.to
  }

  /** The token as it stands in the source. */
  get source(): string {
    return this.text.slice(this.from, this.to)
  }

  /** The element's name as the document writes it. */
  get writtenName(): string {
    return this.element?.written ?? ''
  }

  /** The prefix that the document writes; empty when there is none. */
  get writtenPrefix(): string {
    return this.element?.prefix.text ?? ''
  }

  /** The element's name without its prefix. */
  get localName(): string {
    return this.element?.local ?? ''
  }

  /** The element's namespace; undefined when it has none or its prefix isn't declared. */
  get namespace(): string | undefined {
    return this.element?.uri
  }

  /** What a `text` or `cdata` token says: references replaced, line ends as single line feeds. */
  get characters(): string {
    if (this.kind === 'cdata') return withLineFeeds(this.cut(this.from + 9, this.to - 3))
    return decodeXmlEntities(withLineFeeds(this.cut(this.from, this.to)))
  }

  /** The prefix that names get here in place of a written one, for values that speak of prefixes. */
  customaryPrefix(written: string): string {
    return this.reportedPrefixes.get(this.prefixes.get(written)?.uri ?? '') ?? written
  }

  /** At a `start`: the value of the attribute with this name, prefixed as the options ask for. */
  attribute(name: string): string | undefined {
    for (let i = 0; i < this.attributeCount; i++) if (this.attributeName(i) === name) return this.attributeValue(i)
    return undefined
  }

  attributeName(index: number): string {
    const name = this.attributeNames[index]!
    return name.prefix === this.unprefixed ? name.written : this.report(name)
  }

  attributeValue(index: number): string {
    return decodeXmlEntities(this.cut(this.marks[index * MARKS + 1]!, this.marks[index * MARKS + 2]!))
  }

  /** Source offset of the white space before the attribute's name. */
  attributeStart(index: number): number {
    return this.base + this.marks[index * MARKS]!
  }

  /** Source offset of the value's first character, after the quote. */
  attributeValueStart(index: number): number {
    return this.base + this.marks[index * MARKS + 1]!
  }

  /** Source offset of the quote that closes the value. */
  attributeValueEnd(index: number): number {
    return this.base + this.marks[index * MARKS + 2]!
  }

  /** At a `start`: moves to the element's end. */
  skip(): void {
    const outside = this.depth - 1
    while (this.depth > outside && this.next());
  }

  /** At a `start`: moves to the element's end and gives all text on the way, that of nested elements too. */
  readText(): string {
    const outside = this.depth - 1
    let text = ''
    while (this.next() && this.depth > outside) {
      if (this.kind === 'text' || this.kind === 'cdata') text += this.characters
    }
    return text
  }

  /**
   * Moves to the next child of the element that is open at the given depth, past whatever was left unread; false at
   * that element's end.
   *
   *     const list = xml.depth
   *     while (xml.nextChild(list)) if (xml.name === 'item') items.push(xml.readText())
   */
  nextChild(depth: number): boolean {
    while (this.next()) {
      if (this.kind === 'start') {
        if (this.depth === depth + 1) return true
      } else if (this.depth < depth) return false
    }
    return false
  }

  /**
   * A piece of the text that may be kept for long. The engine makes a longer piece a view into the whole text, and one
   * of them would hold all of it in memory; adding a character and dropping it again leaves a text of its own.
   */
  private cut(from: number, to: number): string {
    const piece = this.text.slice(from, to)
    return piece.length < SHORTEST_VIEW || this.text.length < PAGE ? piece : `${piece} `.slice(0, -1)
  }

  /** Reads one token from `from` on; undefined when the text ends before the token does. */
  private scan(): XmlTokenKind | undefined {
    const { text, from } = this
    if (from >= text.length) return undefined
    if (text.charCodeAt(from) !== 0x3c /* < */) {
      const end = text.indexOf('<', from)
      if (end < 0 && this.pieces && !this.pieces.done) return undefined
      this.to = end < 0 ? text.length : end
      return 'text'
    }
    if (from + 1 >= text.length) return undefined
    switch (text.charCodeAt(from + 1)) {
      case 0x2f /* / */:
        return this.scanEndTag()
      case 0x21 /* ! */:
        return this.scanDeclaration()
      case 0x3f /* ? */:
        return this.scanUntil('?>', 2, 'instruction')
      default:
        return this.scanStartTag()
    }
  }

  private scanStartTag(): XmlTokenKind | undefined {
    const { text } = this
    const { length } = text
    let at = this.afterSpace(this.from + 1)
    const element = this.scanName(at)
    if (!element) return undefined
    at += element.written.length
    let count = 0
    let declares = false
    for (;;) {
      const attributeStart = at
      if (at < length && mayBeSpace(text.charCodeAt(at))) at = this.afterSpace(at)
      if (at >= length) return undefined
      const code = text.charCodeAt(at)
      if (code === 0x3e /* > */) break
      if (code === 0x2f /* / */) {
        at = this.afterSpace(at + 1)
        if (at >= length) return undefined
        if (text.charCodeAt(at) !== 0x3e) throw new Error(`Malformed XML tag: ${element.written}`)
        this.selfClosing = true
        break
      }
      const name = this.scanName(at)
      if (!name) return undefined
      at += name.written.length
      if (text.charCodeAt(at) !== 0x3d) at = this.afterSpace(at)
      if (at + 1 >= length) return undefined
      if (text.charCodeAt(at) !== 0x3d /* = */) throw new Error(`Malformed XML attribute: ${name.written}`)
      at++
      if (mayBeSpace(text.charCodeAt(at))) at = this.afterSpace(at)
      if (at >= length) return undefined
      const quote = text.charCodeAt(at)
      if (quote !== 0x22 && quote !== 0x27) throw new Error(`Unquoted XML attribute: ${name.written}`)
      const valueStart = ++at
      while (at < length && text.charCodeAt(at) !== quote) at++
      if (at >= length) return undefined
      if (count * MARKS === this.marks.length) this.growMarks()
      this.marks[count * MARKS] = attributeStart
      this.marks[count * MARKS + 1] = valueStart
      this.marks[count * MARKS + 2] = at++
      this.attributeNames[count++] = name
      if (name.declares) declares = true
    }
    this.to = at + 1
    this.attributeCount = count
    if (declares) this.declare()
    if (this.depth >= this.maxDepth) throw new Error(`XML is nested deeper than ${this.maxDepth} elements`)
    this.open[this.depth++] = element
    this.element = element
    this.name = this.report(element)
    return 'start'
  }

  private scanEndTag(): XmlTokenKind | undefined {
    const { text, from } = this
    const expected = this.depth ? this.open[this.depth - 1]!.written : ''
    let at = from + 2 + expected.length
    const matches = expected && at < text.length && text.charCodeAt(at) === 0x3e && isAt(text, expected, from + 2)
    if (!matches) {
      at = this.afterSpace(from + 2)
      const name = this.scanName(at)
      if (!name) return undefined
      at = this.closingBracket(at + name.written.length)
      if (at < 0) return undefined
      if (name.written !== expected) throw new Error(`Unmatched XML end tag: ${name.written}`)
    }
    this.to = at + 1
    return this.endElement()
  }

  private endElement(): XmlTokenKind {
    this.selfClosing = false
    this.attributeCount = 0
    this.element = this.open[--this.depth]!
    this.name = this.report(this.element)
    return (this.kind = 'end')
  }

  private scanDeclaration(): XmlTokenKind | undefined {
    const { text, from } = this
    if (text.startsWith('<!--', from)) return this.scanUntil('-->', 4, 'comment')
    if (text.startsWith('<![CDATA[', from)) return this.scanUntil(']]>', 9, 'cdata')
    if (text.length < from + 9 && this.pieces && !this.pieces.done) return undefined
    if (!this.skipsDoctype) throw new Error('XML document types are not allowed')
    const end = this.closingBracket(from + 2)
    if (end < 0) return undefined
    this.to = end + 1
    return 'doctype'
  }

  private scanUntil(terminator: string, openerLength: number, kind: XmlTokenKind): XmlTokenKind | undefined {
    const end = this.text.indexOf(terminator, this.from + openerLength)
    if (end < 0) return undefined
    this.to = end + terminator.length
    return kind
  }

  /** The name at this place; undefined when the text may end within it. */
  private scanName(start: number): Name | undefined {
    const { text } = this
    const { length } = text
    let at = start
    let hash = 0
    while (at < length) {
      const code = text.charCodeAt(at)
      if (code < 128 ? characterClass[code] === 0 : isWideSpace(code)) break
      hash = (Math.imul(hash, 31) + code) | 0
      at++
    }
    if (at >= length) return undefined
    const size = at - start
    let slot = hash & (NAME_SLOTS - 1)
    for (let tries = 0; tries < 8; tries++) {
      const known = this.names[slot]
      if (!known) break
      if (known.hash === hash && known.written.length === size && isAt(text, known.written, start)) return known
      slot = (slot + 1) & (NAME_SLOTS - 1)
    }
    const first = text.charCodeAt(start)
    if (!size || (first < 128 && !(characterClass[first]! & NAME_START))) {
      throw new Error(`Expected XML name at offset ${this.base + start}`)
    }
    return (this.names[slot] = this.createName(text.slice(start, at), hash))
  }

  private createName(text: string, hash: number): Name {
    // A property key is the engine's one copy of a text: comparing it with a literal is comparing two addresses.
    const written = Object.keys({ [text]: true })[0]!
    const { prefix, localName } = splitQualifiedName(written)
    const declares = written === 'xmlns' ? this.unprefixed : prefix === 'xmlns' ? this.prefix(localName) : undefined
    return {
      written,
      local: localName,
      prefix: this.prefix(prefix ?? ''),
      declares,
      hash,
      uri: undefined,
      reported: written,
    }
  }

  private prefix(text: string): Prefix {
    let prefix = this.prefixes.get(text)
    if (!prefix) this.prefixes.set(text, (prefix = { text, uri: undefined }))
    return prefix
  }

  /** The name as the caller wants to see it, by what its prefix stands for at this place. */
  private report(name: Name): string {
    return name.uri === name.prefix.uri ? name.reported : this.resolve(name)
  }

  private resolve(name: Name): string {
    const { uri } = name.prefix
    name.uri = uri
    const reported = uri === undefined ? undefined : this.reportedPrefixes.get(uri)
    if (reported !== undefined) name.reported = reported ? `${reported}:${name.local}` : name.local
    // A foreign namespace under a prefix that the caller knows as another one must not pass for that.
    else if (uri !== undefined && [...this.reportedPrefixes.values()].includes(name.prefix.text)) {
      name.reported = `{${uri}}${name.local}`
    } else name.reported = name.written
    return name.reported
  }

  private declare(): void {
    for (let i = 0; i < this.attributeCount; i++) {
      const prefix = this.attributeNames[i]!.declares
      if (!prefix) continue
      this.declarations.push({ prefix, outer: prefix.uri, depth: this.depth })
      prefix.uri = this.attributeValue(i) || undefined
    }
    this.declaredDepth = this.depth
  }

  private endDeclarations(): void {
    let last = this.declarations.at(-1)
    while (last?.depth === this.depth) {
      last.prefix.uri = last.outer
      this.declarations.pop()
      last = this.declarations.at(-1)
    }
    this.declaredDepth = last ? last.depth : -1
  }

  private afterSpace(at: number): number {
    const { text } = this
    while (at < text.length) {
      const code = text.charCodeAt(at)
      if (code > 32 && (code < 128 || !isWideSpace(code))) break
      at++
    }
    return at
  }

  /** Where the tag or declaration around this place closes: quoted text, comments and inner brackets don't count. */
  private closingBracket(at: number): number {
    const { text } = this
    let depth = 0
    for (; at < text.length; at++) {
      const code = text.charCodeAt(at)
      if (code === 0x3e /* > */ && depth === 0) return at
      if (code === 0x5b /* [ */) depth++
      else if (code === 0x5d /* ] */) depth = Math.max(0, depth - 1)
      else if (code === 0x22 || code === 0x27) at = text.indexOf(text.charAt(at), at + 1)
      else if (code === 0x3c && text.startsWith('<!--', at)) at = text.indexOf('-->', at + 4)
      else if (code === 0x3c && text.startsWith('<?', at)) at = text.indexOf('?>', at + 2)
      if (at < 0) return -1
    }
    return -1
  }

  private growMarks(): void {
    const marks = new Int32Array(this.marks.length * 2)
    marks.set(this.marks)
    this.marks = marks
  }

  /** Adds pieces after the token that was begun. Takes at least as much as is there, so that long tokens stay cheap. */
  private readOn(): boolean {
    if (!this.pieces || this.pieces.done) return false
    const begun = this.text.slice(this.from)
    if (begun.length > LONGEST_TOKEN) throw new Error('XML token is too long')
    let added = ''
    while (!this.pieces.done && added.length <= begun.length) added += this.pieces.next()
    this.base += this.from
    this.from = 0
    this.to = 0
    // Joined, not added: reading a text that the engine has only chained together is slower.
    this.text = [begun, added].join('')
    return true
  }

  private finish(): undefined {
    const { text, from } = this
    if (from < text.length) {
      if (text.startsWith('<!--', from)) throw new Error('Unterminated XML token: -->')
      if (text.startsWith('<![CDATA[', from)) throw new Error('Unterminated XML token: ]]>')
      if (text.startsWith('<?', from)) throw new Error('Unterminated XML token: ?>')
      throw new Error(text.startsWith('<!', from) ? 'Unterminated XML declaration' : 'Unterminated XML tag')
    }
    if (this.depth) throw new Error(`Unclosed XML element: ${this.open[this.depth - 1]!.written}`)
    this.kind = undefined
    this.element = undefined
    this.name = ''
    return undefined
  }
}

/** Splits at the first colon. */
export function splitQualifiedName(name: string): { prefix: string | null; localName: string } {
  const colon = name.indexOf(':')
  return colon < 0
    ? { prefix: null, localName: name }
    : { prefix: name.slice(0, colon), localName: name.slice(colon + 1) }
}

/** `startsWith` for short texts, which the engine compiles into its caller. */
function isAt(text: string, part: string, start: number): boolean {
  for (let i = 0; i < part.length; i++) if (text.charCodeAt(start + i) !== part.charCodeAt(i)) return false
  return true
}

function mayBeSpace(code: number): boolean {
  return code <= 0x20 || code > 0x7f
}

function isWideSpace(code: number): boolean {
  return code === 0xa0 || (code >= 0x1680 && /\s/.test(String.fromCharCode(code)))
}
