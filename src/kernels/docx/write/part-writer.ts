import type { OpenXmlPackage, PackageEditor, PackageRelationship } from '@/ooxml'
import type {
  CommentReply,
  ContentControl,
  InlineNode,
  WordBlock,
  WordComment,
  WordNote,
  WordSection,
  WordStyle,
} from '@/word/model'
import type { ListSheet } from '../lists/labels'
import type { ParagraphIds, SourcePart } from '../read/context'
import type { ParagraphProperties } from './paragraph-format'
import { withPrefixes } from './paragraph-ids'
import { type PropertyRules, tag } from './property-table'
import type { SourceElement, SourceIndex, SourceNode } from './source'

/** Numbers of comments, notes and changes: those that were read keep theirs, others take the next free ones. */
export class Numbers {
  private readonly byId = new Map<string, string>()
  private highest: number

  constructor(
    private readonly prefix: string,
    taken: Iterable<string>,
  ) {
    this.highest = -1
    for (const number of taken) this.highest = Math.max(this.highest, Number(number) || 0)
  }

  /** Gives a record the number that it had elsewhere. */
  set(id: string, number: string): void {
    this.byId.set(id, number)
    this.highest = Math.max(this.highest, Number(number) || 0)
  }

  of(id: string): string {
    const set = this.byId.get(id)
    if (set !== undefined) return set
    if (id.startsWith(this.prefix)) {
      const own = id.slice(this.prefix.length)
      if (/^-?\d+$/.test(own)) return own
    }
    const number = String(++this.highest)
    this.byId.set(id, number)
    return number
  }
}

export type NoteNumbers = Pick<Numbers, 'of'>

/** What all parts of one save share. */
export interface SaveContext {
  readonly editor: PackageEditor
  /** The package as it was opened. */
  readonly file: OpenXmlPackage
  readonly sources: SourceIndex
  /** Unchanged stretches of a body that lacks identifiers, with identifiers, from save to save. */
  readonly identifiedGroups: Map<number, string>
  readonly lists: ListSheet
  readonly styles: readonly WordStyle[]
  readonly paragraphIds: ParagraphIds
  readonly footnotes: NoteNumbers
  readonly endnotes: NoteNumbers
  readonly comments: NoteNumbers
  durableId(comment: CommentReply): string
  readonly threads: ReadonlyMap<string, WordComment>
  readonly controls: ReadonlyMap<string, ContentControl>
  /** The controls as they were read, by number. */
  readonly originalControls: ReadonlyMap<string, ContentControl>
  /** Where they were read. */
  readonly controlPaths: ReadonlyMap<string, string>
  /** Those that say something else now. Where they stand isn't theirs. */
  readonly changedControls: readonly ContentControl[]
  /** Controls round whole blocks by block, the outermost first. */
  readonly controlsByBlock: ReadonlyMap<string, readonly ContentControl[]>
  /** Controls round whole rows by row, the outermost first. */
  readonly controlsByRow: ReadonlyMap<string, readonly ContentControl[]>
  readonly paragraphRules: PropertyRules<ParagraphProperties>
  readonly isStrict: boolean
  /** Properties of sections that end inside a control, by the paragraph that they end with. */
  readonly sectionEnds: Map<string, SectionEnd>
  /** Writes the blocks of a text box. */
  writeBlocks(part: PartWriter, blocks: readonly WordBlock[]): string
  isSameBlock(block: WordBlock | undefined, before: WordBlock): boolean
  isSameSection(section: WordSection | undefined, before: WordSection | undefined): boolean
  /** The stretch of the body that a block was read from. */
  groupOf(block: WordBlock): number | undefined
  /** The markup of a section as it was read, by its place among all. */
  sectionElement(index: number): SourceElement | undefined
  /** Whether something that a block's markup says has changed although the block hasn't. */
  isDirty(block: WordBlock): boolean
  /** Bytes that commands brought, by asset id, stored in the package when a part first needs them. */
  readonly media: {
    /** Of a drawing, the part with its pixels. */
    partOf(assetId: string): string
    /** The part of a drawing that has pixels, too. */
    drawingOf(assetId: string): string | undefined
    partOfData(url: string): string
    /** The part of another program's file, and the kind of relationship that leads to it. */
    embeddingOf(assetId: string): { readonly path: string; readonly kind: 'package' | 'oleObject' }
  }
  /** Whether something that a node's markup says has changed although the node hasn't. */
  isDirtyNode(node: InlineNode): boolean
  isDirtyNote(note: WordNote): boolean
  authorName(author: string | undefined, date: string | undefined): string | undefined
}

/** One part while it is written: its relationships, and numbers that must be unique in it. */
export class PartWriter {
  private changes: number | undefined
  private bookmarks: Map<string, string> | undefined
  private highestBookmark = 0
  private drawings: number | undefined
  private stackHeight: number | undefined

  constructor(
    readonly save: SaveContext,
    readonly path: string,
    /** The part as it was, from which numbers are counted on. It is searched when the first one is needed. */
    private readonly source: string,
    private readonly relationships: ReadonlyMap<string, PackageRelationship>,
  ) {}

  private highest(pattern: RegExp): number {
    let most = 0
    for (const match of this.source.matchAll(pattern)) most = Math.max(most, Number(match[1]))
    return most
  }

  /** The number of a tracked change. */
  nextChange(): string {
    this.changes = (this.changes ?? this.highest(/\bw:id="(\d+)"/g)) + 1
    return String(this.changes)
  }

  /** Attributes of a tracked change. */
  change(name: string, { author, date }: { readonly author?: string; readonly date?: string }): string {
    const who = this.save.authorName(author, date) ?? ''
    return tag(name, { 'w:id': this.nextChange(), 'w:author': who, 'w:date': date }).slice(0, -2)
  }

  /** A bookmark that was read keeps its number; others count on far from those of changes. */
  bookmarkId(name: string): string {
    if (!this.bookmarks) {
      this.bookmarks = new Map()
      this.highestBookmark = this.highest(/\bw:id="(\d+)"/g) + 100_000
      for (const [element] of this.source.matchAll(/<(?:\w+:)?bookmarkStart\b[^>]*>/g)) {
        const id = /\b(?:\w+:)?id="([^"]*)"/.exec(element)?.[1]
        const known = /\b(?:\w+:)?name="([^"]*)"/.exec(element)?.[1]
        if (id !== undefined && known !== undefined) this.bookmarks.set(known, id)
      }
    }
    let id = this.bookmarks.get(name)
    if (id === undefined) this.bookmarks.set(name, (id = String(++this.highestBookmark)))
    return id
  }

  drawingId(): string {
    this.drawings = (this.drawings ?? this.highest(/<(?:\w+:)?(?:docPr|cNvPr)\b[^>]*?\sid="(\d+)"/g)) + 1
    return String(this.drawings)
  }

  /** Above all objects that lie in the part so far. */
  nextStackHeight(): number {
    this.stackHeight = (this.stackHeight ?? Math.max(251_658_240, this.highest(/\srelativeHeight="(\d+)"/g))) + 1024
    return this.stackHeight
  }

  /** The id of a relationship to an address outside; one that exists is used again. */
  link(url: string, known: string | undefined): string {
    const own = known === undefined ? undefined : this.relationships.get(known)
    if (own?.isExternal && own.target === url) return known!
    for (const [id, one] of this.relationships)
      if (one.isExternal && one.kind === 'hyperlink' && one.target === url) return id
    return this.save.editor.relate(this.path, 'hyperlink', url, true)
  }

  /** The part that a relationship leads to. */
  target(id: string | undefined): string | undefined {
    return id === undefined ? undefined : this.relationships.get(id)?.partPath
  }

  /** Namespaces by prefix that markup of other parts needs. */
  private readonly foreignPrefixes = new Map<string, string>()

  /** The part's start tag with all prefixes that were written so far. */
  startTag(rootTag: string): string {
    const foreign = Array.from(this.foreignPrefixes).filter(([prefix]) => !rootTag.includes(`xmlns:${prefix}=`))
    const declared = foreign.map(([prefix, namespace]) => ` xmlns:${prefix}="${namespace}"`).join('')
    return withPrefixes(rootTag.replace(/\s*>$/, `${declared}>`), this.save.isStrict)
  }

  /** What a node was read from. */
  sourceOf(node: InlineNode): SourceNode | undefined {
    const found = this.save.sources.node(node)
    return found && found.part.path !== this.path ? { ...found, xml: this.carried(found.xml, found.part) } : found
  }

  /** Markup that was read from a part, as it stands in this one: what it refers to is found from here. */
  carried(xml: string, from: SourcePart | undefined): string {
    if (!from || from.path === this.path) return xml
    const rootTag = /<[\w.:-]+\s[^>]*>/.exec(from.source)?.[0] ?? ''
    for (const [, prefix, namespace] of rootTag.matchAll(/\sxmlns:([\w.-]+)\s*=\s*["']([^"']*)["']/g))
      if (xml.includes(`${prefix}:`)) this.foreignPrefixes.set(prefix!, namespace!)
    return xml.replace(/(\s(?:r:\w+|o:relid)=")([^"]+)/g, (whole, start: string, id: string) => {
      const { kind, target, isExternal, partPath } = from.relationships.get(id) ?? {}
      if (kind === undefined) return whole
      if (isExternal) return start + this.save.editor.relate(this.path, kind, target!, true)
      return partPath === undefined ? whole : start + this.relate(kind, partPath)
    })
  }

  private readonly related = new Map<string, string>()

  /** The id of a relationship to another part of the package. */
  relate(kind: string, partPath: string): string {
    for (const [id, one] of this.relationships) if (one.kind === kind && one.partPath === partPath) return id
    let id = this.related.get(partPath)
    if (id === undefined) this.related.set(partPath, (id = this.save.editor.relate(this.path, kind, partPath)))
    return id
  }
}

/** The properties of the section that ends with a paragraph. */
export interface SectionEnd {
  readonly xml: string
  /** Whether the paragraph's own markup says the same. */
  readonly isUnchanged: boolean
}
