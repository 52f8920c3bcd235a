import type { OpenXmlPackage, PackageRelationship } from '@/ooxml'
import {
  blockIdOfParaId,
  type ContentControl,
  type InlineNode,
  type MarkRevision,
  normalizeParaId,
  type RevisionMove,
  type TextFormat,
  type WordBlock,
  type WordDocument,
  type WordRevision,
} from '@/word/model'
import { childOf, type XmlElement } from '../xml/element'
import type { ListSheet } from '../lists/labels'
import { ownRunProperties, readTextFormat, saysMoreThanFormat } from './formats'
import type { WordTheme } from './theme'

/** Where a node's markup stands in its part. */
export interface Origin {
  readonly node: InlineNode
  readonly start: number
  readonly end: number
  /** Set when the markup stands inside this run, beside other content of it. */
  readonly run?: XmlElement
}

/** Where a bookmark, a comment or the like begins or ends outside of paragraphs. */
export interface BlockMark {
  readonly element: XmlElement
  readonly path: string
}

/** A part with the text that elements were read from. */
export interface SourcePart {
  readonly path: string
  readonly source: string
  readonly relationships: ReadonlyMap<string, PackageRelationship>
  /** Where the properties of its section are found, when they don't stand behind its text in the source. */
  readonly rest?: () => string
}

export function openPart(file: OpenXmlPackage, path: string): SourcePart {
  const relationships = new Map(file.loadRelationships(path).map((one) => [one.id, one]))
  return { path, source: file.load(path) ?? '', relationships }
}

/** A header or footer. Its section is the first one of the main part that shows it. */
export function openHeader(file: OpenXmlPackage, path: string, main: SourcePart): SourcePart {
  const rest = () => {
    const id = Array.from(main.relationships.values()).find(({ partPath }) => partPath === path)?.id
    const at = id === undefined ? -1 : main.source.indexOf(`:id="${id}"`)
    return at < 0 ? '' : main.source.slice(main.source.lastIndexOf('<', main.source.lastIndexOf('sectPr', at)))
  }
  return { ...openPart(file, path), rest }
}

/** Gives every paragraph its identifier: the file's own, or one that follows from its place. */
export class ParagraphIds {
  private readonly reserved = new Set<string>()
  /** Texts whose identifiers are noted once somebody needs a free one. */
  private unread: (() => string)[] = []
  private readonly taken = new Set<string>()
  /** Paragraphs that couldn't keep the file's identifier, by source path. */
  private readonly changed = new Map<string, string>()

  /** Marks all identifiers that a part's text names. */
  reserve(source: () => string): void {
    this.unread.push(source)
  }

  private noteReserved(): void {
    for (const source of this.unread) {
      for (const [, id] of source().matchAll(/:paraId\s*=\s*["']([0-9A-Fa-f]{8})["']/g)) {
        const normal = normalizeParaId(id!)
        if (normal) this.reserved.add(normal)
      }
    }
    this.unread = []
  }

  private has(id: string): boolean {
    return this.reserved.has(id) || this.taken.has(id)
  }

  /** How many identifiers are taken. */
  get count(): number {
    return this.taken.size
  }

  /** Gives back what was taken since a count, for paragraphs that never came to be. */
  release(count: number, ids: readonly string[]): void {
    const later = [...this.taken].slice(count)
    for (const id of later) if (ids.includes(id)) this.taken.delete(id)
  }

  /** `isFirst` is false when a paragraph is looked at once more. */
  of(path: string, written: string | undefined, isFirst: boolean): string {
    const own = written === undefined ? undefined : normalizeParaId(written)
    if (!isFirst) return this.changed.get(path) ?? own ?? this.named(path)
    if (own && !this.taken.has(own)) {
      this.taken.add(own)
      return own
    }
    return this.named(path)
  }

  /** The identifier of something that has no own one, found by its path or id. */
  named(key: string): string {
    let id = this.changed.get(key)
    if (id === undefined) {
      id = this.make(key)
      this.taken.add(id)
      this.changed.set(key, id)
    }
    return id
  }

  /** An identifier from a seed, the same each time as long as the same ones are taken. */
  make(seed: string): string {
    this.noteReserved()
    let value = (hash(seed) >>> 1) % 0x7fffffff || 1
    while (this.has(write(value))) value = (value % 0x7fffffff) + 1
    return write(value)
  }

  take(id: string): void {
    this.taken.add(id)
  }
}

const write = (value: number) => value.toString(16).toUpperCase().padStart(8, '0')

export function hash(text: string): number {
  let value = 0x811c9dc5
  for (let i = 0; i < text.length; i++) value = Math.imul(value ^ text.charCodeAt(i), 0x01000193)
  return value >>> 0
}

const NO_FORMAT: TextFormat = Object.freeze({})

type RevisionFacts = Omit<WordRevision, 'id' | 'status'>

interface FormatAction {
  readonly id: string
  /** What tells it from others: who, when and of what kind. */
  readonly action: string
  readonly ofParagraph: boolean
}

/** What the readers of one document share: its fonts and colours, and all that they collect beside the blocks. */
export class ReadContext {
  readonly contentControls: ContentControl[] = []
  readonly revisions: WordRevision[] = []
  readonly warnings: string[] = []
  /** Comments whose range is open where the reader stands. */
  readonly openComments = new Map<string, { hasBegun: boolean }>()
  /** Marks that stand before what is read next; its first paragraph takes them. */
  marksBefore: BlockMark[] = []
  /** Numbers of comments that have a range. */
  readonly rangedComments = new Set<string>()
  /** Numbers of comments whose range begins but never ends: they stand where their reference does. */
  readonly endlessComments = new Set<string>()
  private readonly anchorCounts = new Map<string, number>()
  /** Where controls were read, by number. */
  readonly controlPaths = new Map<string, string>()
  /** Numbers that no note may have, since the lines and texts between a page and its notes have them. */
  readonly separatorNumbers: { readonly footnote: string[]; readonly endnote: string[] } = { footnote: [], endnote: [] }
  /** The numbers of the controls around what is being read. */
  readonly openControls: string[] = []
  /** The properties of the section that ends with the paragraph that is being read. */
  endingSection: XmlElement | undefined
  /** Attributes of paragraphs whose values become source anchors. */
  anchorAttributes: readonly string[] = []
  /** Names of the moves whose ranges are open, by the element that holds their text: "moveFrom" and "moveTo". */
  readonly moves = new Map<string, string>()
  /** Tells of changes that aren't in the body where they lie. */
  place: Partial<Pick<WordRevision, 'headerFooter' | 'note'>> = {}
  /** Changes of the rows and cells that are being read: text that came or went with them is part of them. */
  readonly wholeChanges: MarkRevision[] = []
  /**
   * New looks that what is read next may share: those of what stands right before it or, in a table, above it. One look
   * for all of them is one change.
   */
  openFormats: readonly FormatAction[] = []
  /** The default paragraph style when it isn't called "Normal". */
  defaultStyleId?: string
  lists!: ListSheet
  /** Reads the blocks of a text box, an alternative chunk's preview and the like. */
  readBlocks!: (elements: readonly XmlElement[], path: string, part: SourcePart) => readonly WordBlock[]
  /** Reads a document that this one embeds; nothing inside such a document. */
  readNested?: (bytes: Uint8Array) => WordDocument | undefined
  /** Told where each inline node stands; only while a part is written. */
  onOrigin?: (origin: Origin) => void

  /** Reads a part that the document can do without. A damaged one is noted and stays in the package as it is. */
  readOptional<Value>(path: string, read: () => Value): Value | undefined {
    try {
      return read()
    } catch (error) {
      this.warnings.push(`${path}: ${error instanceof Error ? error.message : String(error)}`)
      return undefined
    }
  }

  /** What bound controls are bound to, by their bindings. */
  readonly boundValues = new Map<string, string | undefined>()

  private readonly textFormats = new Map<string, TextFormat>()
  private readonly controlIds = new Set<string>()
  /** Those that what is read next may go on with: the latest one, and what it lies in. */
  private openRevisions: readonly WordRevision[] = []
  /** What was struck in the paragraph that is being read, and when. */
  private struck: readonly (Pick<WordRevision, 'blockId' | 'date'> & { readonly revision: WordRevision })[] = []

  constructor(
    readonly file: OpenXmlPackage,
    readonly theme: WordTheme,
    readonly paragraphIds: ParagraphIds,
  ) {}

  /** False when blocks are read again to find their markup: then nothing is collected. */
  get isFirstReading(): boolean {
    return this.onOrigin === undefined
  }

  nextAnchor(commentId: string): number {
    const count = this.anchorCounts.get(commentId) ?? 0
    this.anchorCounts.set(commentId, count + 1)
    return count
  }

  paragraphId(path: string, element: XmlElement): string {
    return blockIdOfParaId(this.paragraphIds.of(path, element.attributes['w14:paraId'], this.isFirstReading))
  }

  /** The format of a run; equal ones are one record. */
  textFormat(part: SourcePart, run: XmlElement): TextFormat {
    const properties = childOf(run, 'w:rPr')
    if (!properties || properties.children.length === 0) return NO_FORMAT
    const xml = part.source.slice(properties.start, properties.end)
    // In the body, the paragraph leads back to its markup.
    const isBeside = part.path !== this.file.mainPart
    const key = isBeside ? `${xml} beside` : xml
    let format = this.textFormats.get(key)
    if (!format) {
      const kept = isBeside && saysMoreThanFormat(properties) && ownRunProperties(xml)
      format = Object.freeze({
        ...readTextFormat(this.theme, properties),
        ...(kept && { __docxRunProperties: kept }),
      })
      this.textFormats.set(key, format)
    }
    return format
  }

  /** A control's own number, or another one when it has none or shares it. */
  controlId(path: string, written: string | undefined): string {
    if (written !== undefined && (!this.isFirstReading || !this.controlIds.has(written))) {
      this.controlIds.add(written)
      return written
    }
    let value = hash(path) >>> 1 || 1
    while (this.isFirstReading && this.controlIds.has(String(value))) value++
    this.controlIds.add(String(value))
    return String(value)
  }

  /** The move that a change is half of. Some programs write no range that names it, and mark a new paragraph's end apart. */
  moveOf({ name, attributes }: XmlElement, type: WordRevision['type']): RevisionMove | undefined {
    const isMove = name.startsWith('w:move')
    const known = isMove ? this.moves.get(name.slice(2)) : undefined
    if (known !== undefined) return { name: known }
    const { 'w:id': number = '', 'w:author': author, 'w:date': date } = attributes
    const open = this.openRevisions.find((one) => one.type === type && one.author === author && one.date === date)
    if (open?.move && this.namelessMoves.has(open.move)) return open.move
    if (!isMove) return undefined
    const move = { name: `move-${number}` }
    this.namelessMoves.add(move)
    return move
  }
  private readonly namelessMoves = new WeakSet<RevisionMove>()

  /**
   * Changes of one kind by one person within a minute are one as long as nothing unchanged stands between them. `isInside`
   * tells that the change before it holds this one.
   */
  revision(element: XmlElement, facts: RevisionFacts, isInside = false): string {
    const { 'w:id': number = '', 'w:author': author, 'w:date': date } = element.attributes
    const isApart = facts.table?.cellId !== undefined || facts.move !== undefined
    const whole = isApart ? undefined : this.wholeChanges.findLast((one) => isPartOf(one, facts.type, { author, date }))
    if (whole) {
      this.endRevision()
      return whole.id
    }
    const open = this.openRevisions.find(
      (one) =>
        one.type === facts.type &&
        one.author === author &&
        one.date?.slice(0, 16) === date?.slice(0, 16) &&
        one.move?.name === facts.move?.name &&
        facts.type !== 'format' &&
        !facts.table &&
        !one.table &&
        one.headerFooter === undefined &&
        one.note === undefined,
    )
    if (open) {
      this.noteStruck(open, { ...facts, date })
      return open.id
    }
    // Programs that tell seconds give the marks of one action the same time; others tell minutes only.
    const isTimed = /T\d\d:\d\d:(?:(?!00)|00\.\d*[1-9])/.test(date ?? '')
    // Whoever struck a paragraph struck its end, too, also where somebody else has written between both.
    const isEnd = facts.type === 'delete' && facts.paragraphMark && !facts.move && isTimed
    const struck = this.struck.find(
      (one) => isEnd && one.blockId === facts.blockId && one.revision.author === author && one.date === date,
    )
    if (struck) {
      this.openRevisions = [struck.revision]
      return struck.revision.id
    }
    const { blockId: _, ...kind } = facts
    const action = isTimed && facts.type === 'format' && !facts.table ? JSON.stringify([author, date, kind]) : undefined
    const known = this.openFormats.find((one) => one.action === action)
    if (known) return known.id
    const id = this.freeRevisionId(number)
    if (action !== undefined) {
      this.openFormats = [...this.openFormats, { id, action, ofParagraph: facts.paragraphFormat === true }]
    }
    const revision: WordRevision = {
      id,
      ...facts,
      ...(author !== undefined && { author }),
      ...(date !== undefined && { date }),
      status: 'pending',
    }
    if (this.isFirstReading) {
      this.revisionIds.add(id)
      this.revisions.push(revision)
    }
    // A new look inside of text that came or went doesn't divide it.
    if (facts.type !== 'format') this.openRevisions = isInside ? [...this.openRevisions, revision] : [revision]
    this.noteStruck(revision, { ...facts, date })
    return id
  }

  private noteStruck(revision: WordRevision, { type, blockId, date, move }: RevisionFacts): void {
    if (type !== 'delete' || move) return
    const others = this.struck.filter((one) => one.blockId === blockId)
    this.struck = [...others, { revision, blockId, date }]
  }

  /** Names the paragraph at which a change of a table begins; it is read after the change. */
  placeRevision(id: string, blockId: string | undefined): void {
    const index = this.revisions.findLastIndex((one) => one.id === id)
    const revision = this.revisions[index]
    if (revision && revision.blockId === undefined && blockId !== undefined) {
      this.revisions[index] = { ...revision, blockId }
    }
  }

  private readonly revisionIds = new Set<string>()

  private freeRevisionId(number: string): string {
    const id = `word-revision-source-${number.replace(/[^0-9A-Za-z]+/g, '-')}`
    if (!this.isFirstReading) return id
    let free = id
    for (let more = 2; this.revisionIds.has(free); more++) free = `${id}-${more}`
    return free
  }

  /** Something was read that only the given changes hold. */
  endRevision(around: readonly string[] = []): void {
    if (this.openRevisions.length > 0) this.openRevisions = this.openRevisions.filter(({ id }) => around.includes(id))
  }

  /** A cell comes below one whose new looks it may share. */
  openFormatsAbove(above: readonly FormatAction[] = []): void {
    this.openFormats = [...new Set([...this.openFormats, ...above])]
  }

  /** A text, or a paragraph, was read that kept its look. */
  endFormat(ofParagraph: boolean): void {
    this.openFormats = this.openFormats.filter((one) => one.ofParagraph !== ofParagraph)
  }
}

/** Whether text came or went together with a row or cell. A new one may have been filled later. */
export const isPartOf = (
  whole: MarkRevision,
  type: WordRevision['type'],
  { author, date }: Pick<MarkRevision, 'author' | 'date'>,
): boolean =>
  type === whole.type &&
  author === whole.author &&
  (type === 'insert' || date?.slice(0, 16) === whole.date?.slice(0, 16))

/** A node's id: its kind and the place that it was read from. */
export const nodeId = (kind: string, path: string) =>
  `word-${kind}-${path.replace(/[^0-9A-Za-z]+/g, '-').replace(/-$/, '')}`

export const pathOf = (path: string, index: number) => `${path}.${index}`
