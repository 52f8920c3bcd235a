import { inStrictDialect, RELATIONSHIPS_NAMESPACE_URI } from '../xml/namespaces'
import { attributeText, decodeXmlEntities, escapeXml10Attribute } from '../xml/characters'
import { withCustomaryPrefixes } from '../xml/customary-prefixes'
import { decodeXmlBytes, detectXmlEncoding, encodeXmlTextLike, withoutOtherEncoding } from '../xml/encoding'
import { type DeflatedPiece, deflatePiece } from '../zip/deflate'
import { createZipEntry, type ZipEntry } from '../zip/entry'
import { ZipError } from '../zip/error'
import { writeZip } from '../zip/writer'
import { namedLinks } from './link-names'
import type { OpenXmlPackage, PackageRelationship } from './open-package'
import {
  opcPartKeyLenient,
  relationshipPartPathForSourcePart,
  relationshipTargetForPart,
  resolveInternalRelationshipTarget,
  sourcePartPathForRelationshipPart,
} from './part-paths'
import { isList, isSoundPart, isWellFormed, mendPart } from './readable-part'
import { relationshipKind } from './relationship-types'

const CONTENT_TYPES = '[Content_Types].xml'

/** What a part is created with. */
export interface NewPart {
  readonly path: string
  readonly contentType: string
  readonly content: Uint8Array | string | readonly DeflatedPiece[]
}

/** So many letters are packed at a time. */
const STRETCH = 0x20000

/**
 * Collects the changes of one save. Entries that nobody writes are copied as they are packed, in their order and with
 * their dates.
 */
export class PackageEditor {
  private readonly entries: Map<string, ZipEntry>
  /** Texts that were changed, by entry name; written at the end. */
  private readonly texts = new Map<string, string>()
  /** What was read of lists and damaged parts. */
  private readonly read = new Map<ZipEntry, string>()
  private readonly mended = new Set<string>()
  /** The relationships that parts name, by the part, as they were when it first got a new one. */
  private readonly named = new Map<string, ReadonlySet<string>>()
  private readonly strict: boolean

  constructor(
    private readonly file: OpenXmlPackage,
    private readonly modified: Date | undefined,
  ) {
    this.entries = new Map(file.entries)
    this.strict = file.loadRelationships(null).some(({ type }) => type.startsWith('http://purl.oclc.org/ooxml'))
  }

  /** Parts whose path fits. */
  paths(shape: RegExp): string[] {
    return [...this.entries.keys()].filter((name) => shape.test(name))
  }

  has(path: string): boolean {
    return this.nameOf(path) !== undefined
  }

  /** A part's bytes as they stand now. */
  bytes(path: string): Uint8Array | undefined {
    const name = this.nameOf(path)
    return name === undefined ? undefined : this.entries.get(name)!.bytes()
  }

  /** The text as it stands now, with the changes so far; undefined when there is no such part. */
  text(path: string): string | undefined {
    const name = this.nameOf(path)
    if (name === undefined) return undefined
    const written = this.texts.get(name)
    if (written !== undefined) return written
    const entry = this.entries.get(name)!
    const known = this.read.get(entry)
    if (known !== undefined) return known
    const { text, isMended } = readText(entry)
    if (isMended || isList(name)) this.read.set(entry, text)
    if (isMended) this.mended.add(name)
    return text
  }

  /** Something that is another one after each change of the part, without unpacking it. */
  contentMark(path: string): unknown {
    const name = this.nameOf(path)
    return name === undefined ? undefined : (this.texts.get(name) ?? this.entries.get(name))
  }

  /** Replaces a part that exists. */
  write(path: string, content: Uint8Array | string | readonly DeflatedPiece[]): void {
    const name = this.nameOf(path) ?? path
    if (typeof content === 'string') {
      this.texts.set(name, content)
      if (!this.entries.has(name)) this.entries.set(name, this.entry(name, new Uint8Array(0)))
      return
    }
    this.texts.delete(name)
    this.entries.set(name, this.entry(name, content))
  }

  add({ path, contentType, content }: NewPart): void {
    this.write(path, content)
    if (this.contentType(path) === contentType) return
    const override = `<Override PartName="/${escapeXml10Attribute(path)}" ContentType="${escapeXml10Attribute(contentType)}"/>`
    this.changeContentTypes((text) => insertBeforeEnd(removeOverride(text, path), override))
  }

  /** As the package says now; empty when it doesn't. */
  contentType(path: string): string {
    const name = this.nameOf(path) ?? path
    const text = this.text(CONTENT_TYPES) ?? ''
    const entry = (element: string, attribute: string, value: string) =>
      new RegExp(
        `<(?:[\\w.-]+:)?${element}\\b(?=[^>]*\\s${attribute}\\s*=\\s*["']${escapeRegExp(value)}["'])[^>]*>`,
        'i',
      ).exec(text)?.[0]
    const found = entry('Override', 'PartName', `/${name}`) ?? entry('Default', 'Extension', /[^./]*$/.exec(name)![0])
    return decodeXmlEntities(/\sContentType\s*=\s*["']([^"']*)["']/.exec(found ?? '')?.[1] ?? '')
  }

  /** Gives a file extension its type unless it has one. */
  ensureDefaultType(extension: string, contentType: string): void {
    if (new RegExp(`\\sExtension\\s*=\\s*["']${extension}["']`, 'i').test(this.text(CONTENT_TYPES) ?? '')) return
    const entry = `<Default Extension="${extension}" ContentType="${contentType}"/>`
    this.changeContentTypes((text) =>
      text.replace(/<(?:[\w.-]+:)?Types\b[^>]*>/, (root) => root + withPrefixOfList(text, entry)),
    )
  }

  setContentType(path: string, contentType: string): void {
    const override = `<Override PartName="/${escapeXml10Attribute(path)}" ContentType="${escapeXml10Attribute(contentType)}"/>`
    this.changeContentTypes((text) => insertBeforeEnd(removeOverride(text, path), override))
  }

  /** Removes a part with its relationships and content type. Whoever refers to it has to be changed too. */
  remove(path: string): void {
    for (const one of [path, relationshipPartPathForSourcePart(path)]) {
      const name = this.nameOf(one)
      if (name === undefined) continue
      this.entries.delete(name)
      this.texts.delete(name)
    }
    if (this.hasOverride(path)) this.changeContentTypes((text) => removeOverride(text, path))
  }

  /** Every relationship that leads to a part. */
  referencesTo(path: string): { readonly source: string | null; readonly id: string }[] {
    const name = this.nameOf(path)
    return this.sources().flatMap((source) =>
      this.relationshipsOf(source).flatMap(([id, part]) => (part === name ? [{ source, id }] : [])),
    )
  }

  /** Removes a part with everything that refers to it, and the parts that nothing else uses. */
  removeWhole(path: string): void {
    const partsOf = (source: string | null) => this.relationshipsOf(source).map(([, part]) => part)
    const gone = new Set([this.nameOf(path) ?? path])
    for (const one of gone) for (const part of partsOf(one)) gone.add(part)
    for (const { source, id } of this.referencesTo(path)) this.unrelate(source, id)
    // What others still use stays, and so does what that uses.
    const kept = this.sources().flatMap((source) => (source !== null && gone.has(source) ? [] : partsOf(source)))
    for (let part = kept.pop(); part !== undefined; part = kept.pop())
      if (gone.delete(part)) kept.push(...partsOf(part))
    for (const part of gone) this.remove(part)
  }

  /**
   * Drops what the written parts no longer name: their relationships, and the parts that only these led to. What nobody
   * used before stays. `lost` are links of a part that was written in pieces.
   */
  removeUnused(lost: ReadonlyMap<string, Iterable<string>> = new Map()): void {
    for (const [source, ids] of lost) for (const id of ids) this.dropLink(source, id)
    for (const [name, text] of this.texts) {
      if (isList(name) || !this.file.get(name) || this.file.loadRelationships(name).length === 0) continue
      const now = namedLinks(text)
      for (const id of namedLinks(this.file.load(name)!)) if (!now.has(id)) this.dropLink(name, id)
    }
    const before = reachableParts((source) => this.file.loadRelationships(source))
    const after = reachableParts((source) => this.relationships(source))
    for (const part of before) if (!after.has(part) && this.has(part)) this.remove(part)
  }

  private dropLink(source: string, id: string): void {
    const link = this.relationships(source).find((one) => one.id === id)
    if (!link) return
    this.unrelate(source, id)
    if (link.kind !== 'diagramData' || link.partPath === undefined) return
    // How a diagram was last drawn is named by its data only.
    const drawing = /\srelId\s*=\s*["']([^"']+)["']/.exec(this.text(link.partPath) ?? '')?.[1]
    if (drawing !== undefined) this.unrelate(source, drawing)
  }

  /** All parts that have relationships; null is the package. */
  private sources(): (string | null)[] {
    return this.paths(/(?:^|\/)_rels\/[^/]*\.rels$/i).flatMap((list) => {
      const source = sourcePartPathForRelationshipPart(list)
      return source === undefined ? [] : [source]
    })
  }

  /**
   * Ties a part to another, or to an outside address, and gives the relationship's id: the wanted one unless it is taken.
   * `kind` is the type's last word.
   */
  relate(source: string | null, kind: string, target: string, isExternal = false, wanted?: string): string {
    const path = relationshipPartPathForSourcePart(source)
    const known = this.text(path) ?? ''
    // A damaged list may hold nothing that belongs into one.
    const text = /<(?:[\w.-]+:)?Relationships\b/.test(known)
      ? known
      : `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n<Relationships xmlns="${RELATIONSHIPS_NAMESPACE_URI}"></Relationships>`
    const taken = new Set(Array.from(text.matchAll(/\sId\s*=\s*["']([^"']*)["']/g), ([, id]) => id!))
    const id = wanted === undefined || taken.has(wanted) ? this.freeId(source, taken) : wanted
    const type = kind.includes(':') ? kind : `${this.relationshipBase}/${kind}`
    // Signs that addresses can't have as they are make other programs doubt the whole file.
    const written = isExternal
      ? target.trim().replace(/[\s"<>^`{|}]/g, encodeURIComponent)
      : relationshipTargetForPart(source, target)
    const relationship =
      `<Relationship Id="${attributeText(id)}" Type="${type}" Target="${attributeText(written)}"` +
      `${isExternal ? ' TargetMode="External"' : ''}/>`
    this.ensureDefaultType('rels', 'application/vnd.openxmlformats-package.relationships+xml')
    this.write(path, insertBeforeEnd(text, relationship))
    return id
  }

  /**
   * Says which relationships a long part names, by its text without the stretch that names none: a new relationship then
   * needs no reading of the whole part.
   */
  noteNamed(source: string, text: string): void {
    this.named.set(source, namedNumbers(text))
  }

  /** What a damaged file has lost is still named in the part: it must not turn into something new. */
  private freeId(source: string | null, taken: ReadonlySet<string>): string {
    const key = source ?? ''
    const named = this.named.get(key) ?? namedNumbers(source === null ? '' : (this.text(source) ?? ''))
    this.named.set(key, named)
    let number = taken.size + 1
    while (taken.has(`rId${number}`) || named.has(`rId${number}`)) number++
    return `rId${number}`
  }

  unrelate(source: string | null, id: string): void {
    const path = relationshipPartPathForSourcePart(source)
    const text = this.text(path)
    if (text === undefined) return
    const element = new RegExp(
      `<(?:[\\w.-]+:)?Relationship\\b(?=[^>]*\\sId\\s*=\\s*["']${id}["'])[^>]*?(?:/>|>\\s*</[^>]*>)`,
    )
    this.write(path, text.replace(element, ''))
  }

  /** The first part that a source is tied to by this kind of relationship, as it stands now. */
  relatedPart(source: string, kind: string): string | undefined {
    return this.relationshipsOf(source, kind)[0]?.[1]
  }

  /** Ids and parts of all relationships, or of those of one kind, as they stand now. */
  relationshipsOf(source: string | null, kind?: string): [id: string, part: string][] {
    return this.relationships(source).flatMap((one): [string, string][] =>
      one.partPath !== undefined && (kind === undefined || one.kind === kind) ? [[one.id, one.partPath]] : [],
    )
  }

  /** All relationships of a part, or of the package, as they stand now. */
  relationships(source: string | null): PackageRelationship[] {
    const text = this.text(relationshipPartPathForSourcePart(source)) ?? ''
    return Array.from(text.matchAll(/<(?:[\w.-]+:)?Relationship\b[^>]*>/g), ([element]) => {
      const attribute = (name: string) =>
        decodeXmlEntities(new RegExp(`\\s${name}\\s*=\\s*["']([^"']*)["']`).exec(element)?.[1] ?? '')
      const [id, type, target] = [attribute('Id'), attribute('Type'), attribute('Target')]
      const isExternal = attribute('TargetMode') === 'External'
      const partPath = isExternal ? undefined : this.resolve(source, target)
      return { id, type, kind: relationshipKind(type), target, isExternal, partPath }
    })
  }

  private resolve(source: string | null, target: string): string | undefined {
    try {
      return this.nameOf(resolveInternalRelationshipTarget(source, target))
    } catch {
      // A target outside the package is a missing one.
      return undefined
    }
  }

  /**
   * The first free path: "%" stands for the number, unless it is an escape's. Without it, a number is added only to a name
   * that is taken.
   */
  freePath(name: string): string {
    const place = /%(?![\dA-Fa-f]{2})/
    if (!place.test(name) && this.isFree(name)) return name
    const pattern = place.test(name) ? name : name.replace(/(?=\.\w+$)/, '%')
    for (let number = 1; ; number++) {
      const path = pattern.replace(place, String(number))
      if (this.isFree(path)) return path
    }
  }

  /** Whether a new part may have this path. One that is missing is still referred to, and would be taken for it. */
  isFree(path: string): boolean {
    this.missing ??= this.findMissing()
    return !this.has(path) && !this.missing.has(opcPartKeyLenient(path))
  }

  private missing: ReadonlySet<string> | undefined

  private findMissing(): ReadonlySet<string> {
    const missing = new Set<string>()
    for (const source of this.sources()) {
      for (const { isExternal, partPath, target } of this.relationships(source)) {
        if (isExternal || partPath !== undefined) continue
        try {
          missing.add(opcPartKeyLenient(resolveInternalRelationshipTarget(source, target)))
        } catch {
          // A target outside the package is nobody's.
        }
      }
    }
    return missing
  }

  /** Packs long texts that were written, with stops on the way, for callers that have others to serve. */
  *packing(): Generator<void, void> {
    for (const [name, text] of this.texts) {
      if (text.length <= STRETCH || encodeXmlTextLike(' ', this.beginningOf(name)).length > 1) continue
      const encoder = new TextEncoder()
      const pieces: DeflatedPiece[] = []
      for (let start = 0, end = 0; start < text.length; start = end) {
        end = Math.min(text.length, start + STRETCH)
        // Both halves of a character outside the basic plane stay together.
        if (/[\uD800-\uDBFF]/.test(text[end - 1]!)) end++
        pieces.push(deflatePiece(encoder.encode(text.slice(start, end))))
        yield
      }
      this.write(name, pieces)
    }
  }

  /** Enough to tell the encoding. */
  private beginningOf(name: string): Uint8Array | undefined {
    return this.file.entries.get(name)?.pieces().next().value ?? undefined
  }

  /** Damaged parts that were written anew with what can be read of them. */
  get mendedParts(): readonly string[] {
    return [...this.mended].filter((name) => {
      const entry = this.entries.get(name)
      return this.texts.has(name) || (entry !== undefined && entry !== this.file.entries.get(name))
    })
  }

  /** The small picture of the document as it was: it may show what has been deleted since. */
  private dropThumbnail(): void {
    for (const [id, part] of this.relationshipsOf(null, 'thumbnail')) {
      this.unrelate(null, id)
      this.remove(part)
    }
  }

  private get isChanged(): boolean {
    const before = this.file.entries
    const isNew = ([name, entry]: readonly [string, ZipEntry]) => before.get(name) !== entry
    return this.texts.size > 0 || this.entries.size !== before.size || Array.from(this.entries).some(isNew)
  }

  finish(): Uint8Array {
    if (this.isChanged) this.dropThumbnail()
    for (const [name, text] of this.texts) {
      // What came from other files, or was made for any, has the usual namespaces.
      const written = this.strict ? inStrictDialect(text) : text
      const before = this.beginningOf(name) ?? new Uint8Array(0)
      const declared = withoutOtherEncoding(written, detectXmlEncoding(before).encoding)
      this.entries.set(name, this.entry(name, encodeXmlTextLike(declared, before)))
    }
    return writeZip(this.entries.values())
  }

  get relationshipBase(): string {
    return this.strict
      ? 'http://purl.oclc.org/ooxml/officeDocument/relationships'
      : 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
  }

  private entry(name: string, content: Uint8Array | readonly DeflatedPiece[]): ZipEntry {
    const modified = this.modified ?? this.file.entries.get(name)?.modified
    return createZipEntry(name, content, modified ? { modified } : {})
  }

  private nameOf(path: string): string | undefined {
    if (this.entries.has(path)) return path
    const name = this.file.get(path)?.name
    return name !== undefined && this.entries.has(name) ? name : undefined
  }

  private hasOverride(path: string): boolean {
    const text = this.text(CONTENT_TYPES) ?? ''
    return removeOverride(text, path) !== text
  }

  private changeContentTypes(change: (text: string) => string): void {
    this.write(CONTENT_TYPES, change(this.text(CONTENT_TYPES) ?? ''))
  }
}

/** All parts to which a path of relationships leads from the package. */
function reachableParts(linksOf: (source: string | null) => readonly PackageRelationship[]): ReadonlySet<string> {
  const found = new Set<string>()
  const waiting: (string | null)[] = [null]
  for (let source = waiting.pop(); source !== undefined; source = waiting.pop()) {
    for (const { partPath } of linksOf(source)) {
      if (partPath === undefined || found.has(partPath)) continue
      found.add(partPath)
      waiting.push(partPath)
    }
  }
  return found
}

/** The usual ids of relationships in a markup, used or not. */
const namedNumbers = (markup: string): ReadonlySet<string> =>
  new Set(Array.from(markup.matchAll(/["'](rId\d+)["']/g), ([, id]) => id!))

const escapeRegExp = (text: string) => text.replaceAll(/[.*+?^${}()|[\]\\]/g, '\\$&')

/** An entry as the list writes its own: some have a prefix. */
function withPrefixOfList(list: string, entry: string): string {
  const prefix = /<([\w.-]+:)(?:Types|Relationships)\b/.exec(list)?.[1] ?? ''
  return `<${prefix}${entry.slice(1)}`
}

/** Puts an entry at the end of a list. */
function insertBeforeEnd(text: string, entry: string): string {
  const element = withPrefixOfList(text, entry)
  const end = text.lastIndexOf('</')
  if (end >= 0) return text.slice(0, end) + element + text.slice(end)
  // An empty root is a single tag.
  return text.replace(
    /<((?:[\w.-]+:)?(?:Types|Relationships))\b([^>]*?)\s*\/>\s*$/,
    (_, name, rest) => `<${name}${rest}>${element}</${name}>`,
  )
}

function removeOverride(text: string, path: string): string {
  const key = opcPartKeyLenient(path)
  return text.replace(/<(?:[\w.-]+:)?Override\b[^>]*?(?:\/>|>\s*<\/[^>]*>)/g, (element) => {
    const name = /\sPartName\s*=\s*["']\/?([^"']*)["']/.exec(element)?.[1]
    return name !== undefined && opcPartKeyLenient(name) === key ? '' : element
  })
}

/**
 * Whoever asks for a text wants to change it, so a part that can't be read is mended. Relationships in an encoding that
 * packages don't have are read as they are: their ids and targets hardly ever hold more than plain letters.
 */
function readText(entry: ZipEntry): { readonly text: string; readonly isMended: boolean } {
  const { name } = entry
  try {
    const text = withCustomaryPrefixes(withoutOtherEncoding(decodeXmlBytes(entry.bytes())))
    // These are small, and changed by their letters: nobody else would notice that they are damaged.
    if (!(isList(name) || /^docProps\//i.test(name)) || isSoundPart(entry)) return { text, isMended: false }
  } catch (error) {
    if (name.toLowerCase().endsWith('.rels') && !(error instanceof ZipError)) {
      const text = new TextDecoder('latin1').decode(entry.bytes())
      const plain = text.replace(/^(<\?xml[^>]*?)\s+encoding=(?:"[^"]*"|'[^']*')/, '$1')
      if (isWellFormed(plain)) return { text: plain, isMended: false }
    }
  }
  return { text: mendPart(entry) ?? '', isMended: true }
}
