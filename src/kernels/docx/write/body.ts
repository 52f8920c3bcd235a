import { type DeflatedPiece, deflatePiece, namedLinks } from '@/ooxml'
import type { Steps } from '@/kernels/frame'
import { isEmptyInlines, type ParagraphBlock, type WordBlock, type WordDocument, type WordSection } from '@/word/model'
import type { ReadDocument } from '../read/document'
import type { BodySource } from '../read/body-source'
import { childOf, descendants, findIn, parseElement, type XmlElement } from '../xml/element'
import { BlockWriter } from './block-writer'
import { type SectionSourceRecord, withRoomForWatermark } from './header-footer'
import { withParagraphIds, withPrefixes } from './paragraph-ids'
import type { PartWriter, SectionEnd } from './part-writer'
import { hex, tag } from './property-table'
import { writeSection } from './section'

/** About so many characters are compressed together. An edit costs the compression of one such piece. */
const PIECE = 128 * 1024

const encoder = new TextEncoder()

/** A stretch of the main part's text. */
class Piece {
  /** Says what the text is; copied stretches are only named, so that long texts needn't be put together to be known. */
  key = ''
  readonly texts: string[] = []

  add(text: string, key: string): void {
    this.texts.push(text)
    this.key += key
  }
}

/** Compressed pieces of the main part, kept from save to save. */
export class PieceCache {
  private pieces = new Map<string, DeflatedPiece>()

  /** `finish` puts the last hand to each text. */
  constructor(private readonly finish: (text: string) => string) {}

  /** The pieces for these texts; those that aren't asked for are forgotten. */
  *compress(pieces: readonly Piece[]): Steps<DeflatedPiece[]> {
    const next = new Map<string, DeflatedPiece>()
    const all: DeflatedPiece[] = []
    for (const { key, texts } of pieces) {
      let piece = next.get(key) ?? this.pieces.get(key)
      if (!piece) {
        piece = deflatePiece(encoder.encode(this.finish(texts.join(''))))
        yield
      }
      next.set(key, piece)
      all.push(piece)
    }
    this.pieces = next
    return all
  }
}

export interface WrittenBody {
  /** The main part's text in pieces that begin at the same blocks each time. */
  readonly pieces: readonly Piece[]
  /** Relationships that it no longer names. */
  readonly lostLinks: Iterable<string>
}

export function* writeBody(
  part: PartWriter,
  { body, document: original }: ReadDocument,
  document: WordDocument,
): Steps<WrittenBody> {
  const writer = new BodyWriter(part, body, original, document)
  const pieces = yield* writer.write()
  yield
  return { pieces, lostLinks: writer.lostLinks() }
}

class BodyWriter {
  private readonly pieces: Piece[] = [new Piece()]
  /** The stretch of the source that the current piece belongs to. */
  private stretch = 0
  private section = 0
  /** By group; 1 where its text goes into the file as it was. */
  private readonly isCopied: Uint8Array
  private written = ''
  private readonly blockWriter: BlockWriter
  private readonly lacksIds: boolean

  constructor(
    private readonly part: PartWriter,
    private readonly body: BodySource,
    private readonly original: WordDocument,
    private readonly document: WordDocument,
  ) {
    this.blockWriter = new BlockWriter(part)
    this.lacksIds = body.children.lacksIds
    this.isCopied = new Uint8Array(body.groups.length)
  }

  *write(): Steps<readonly Piece[]> {
    const { source } = this.body.part
    const { blocks } = this.document
    const { head, tail } = withDocumentRoot(source.slice(0, this.body.start), source.slice(this.body.end))
    this.add(
      this.withBackground(head).replace(/<w:document\b[^>]*>/, (root) => withPrefixes(root, this.part.save.isStrict)),
      0,
    )
    const { groups } = this.body
    let next = 0
    for (let index = 0; index < blocks.length;) {
      const group = this.groupAt(blocks[index]!, next)
      const length = group === undefined ? 0 : this.unchangedLength(group, index)
      if (length > 0) {
        this.copyGroup(group!)
        for (let at = index; at < index + length; at++) if (blocks[at]!.type === 'sectionBreak') this.section++
        index += length
        next = group! + 1
      } else {
        const from = groups[group ?? next]?.start
        index += this.writeBlocks(index, from)
        if (group !== undefined) next = group + 1
      }
      yield
    }
    this.add(this.lastSection(), undefined)
    this.add(tail, undefined)
    return this.pieces.filter((piece) => piece.key !== '')
  }

  /** The colour of all pages stands before the body. */
  private withBackground(head: string): string {
    const color = this.document.sections[0]!.pageColor
    if (color === this.original.sections[0]!.pageColor) return head
    const known = /<(?:[\w.-]+:)?background\b[^>]*?(?:\/>|>[\s\S]*?<\/(?:[\w.-]+:)?background>)/
    const element = color === undefined ? '' : tag('w:background', { 'w:color': hex(color) ?? 'FFFFFF' })
    return known.test(head)
      ? head.replace(known, element)
      : head.replace(/<(?:[\w.-]+:)?body\b[^>]*>/, (body) => element + body)
  }

  private add(text: string, position: number | undefined, key = text): void {
    const stretch = position === undefined ? this.stretch : Math.floor(position / PIECE)
    if (stretch !== this.stretch) {
      this.pieces.push(new Piece())
      this.stretch = stretch
    }
    this.pieces.at(-1)!.add(text, key)
    if (key === text) this.written += text
  }

  /** Looks at what was copied only when something that was written anew lacks a link. */
  lostLinks(): ReadonlySet<string> {
    const { groups, groupsEnd, part, start, end } = this.body
    const textOf = (group: number) => part.source.slice(groups[group]!.start, groups[group + 1]?.start ?? groupsEnd)
    const root = part.source.slice(0, start)
    const others = [...groups.keys()].filter((group) => !this.isCopied[group])
    const lost = namedLinks(others.map(textOf).join('') + part.source.slice(groupsEnd, end), root)
    const forget = (text: string) => {
      for (const id of namedLinks(text, root)) lost.delete(id)
    }
    if (lost.size > 0) forget(this.written)
    for (let group = 0; group < groups.length && lost.size > 0; group++) {
      if (this.isCopied[group]) forget(textOf(group))
    }
    return lost
  }

  /** The group whose first block this is. Mostly it is the next one. */
  private groupAt(block: WordBlock, next: number): number | undefined {
    const { groups } = this.body
    const expected = groups[next]
    if (expected && this.original.blocks[expected.firstBlock] === block) return next
    return this.part.save.groupOf(block)
  }

  /** How many blocks from here on are the whole group as it was read; 0 when something differs. */
  private unchangedLength(group: number, index: number): number {
    const { groups } = this.body
    const first = groups[group]!.firstBlock
    const end = groups[group + 1]?.firstBlock ?? this.original.blocks.length
    const { save } = this.part
    let { section } = this
    for (let offset = 0; offset < end - first; offset++) {
      const block = this.document.blocks[index + offset]
      const before = this.original.blocks[first + offset]!
      if (block !== before && !save.isSameBlock(block, before)) return 0
      if (save.isDirty(before)) return 0
      if (before.type !== 'sectionBreak') continue
      // The paragraph before a break holds the settings of the section that ends.
      const old = this.original.sections.findIndex((one) => one.id === before.section.id) - 1
      if (!save.isSameSection(this.document.sections[section++], this.original.sections[old])) return 0
    }
    // A break that was added behind a paragraph stands in that paragraph's properties.
    const endsSection = this.document.blocks[index + end - first]?.type === 'sectionBreak'
    return endsSection && this.original.blocks[end - 1]?.type === 'paragraph' ? 0 : end - first
  }

  private copyGroup(group: number): void {
    this.isCopied[group] = 1
    const { groups, groupsEnd, part } = this.body
    const from = groups[group]!.start
    const to = groups[group + 1]?.start ?? groupsEnd
    const key = `\u0000${group}`
    if (!this.lacksIds) return this.add(part.source.slice(from, to), from, key)
    const { identifiedGroups: known, paragraphIds, sources } = this.part.save
    let text = known.get(group)
    if (text === undefined) {
      text = ''
      let at = from
      for (const [path, start, end] of this.childrenBetween(from, to)) {
        const { element, source } = sources.bodyChild(start, end)
        text += part.source.slice(at, start) + withParagraphIds(source, element, path, paragraphIds)
        at = end
      }
      known.set(group, (text += part.source.slice(at, to)))
    }
    this.add(text, from, key)
  }

  private childIndex = 0
  private childList: readonly (readonly [path: string, start: number, end: number])[] | undefined

  /** The body's children in a stretch of the source. Stretches are mostly asked for in order. */
  private childrenBetween(from: number, to: number) {
    const list = (this.childList ??= this.body.children.list())
    if ((list[this.childIndex]?.[1] ?? 0) > from) this.childIndex = 0
    while ((list[this.childIndex]?.[1] ?? Infinity) < from) this.childIndex++
    let end = this.childIndex
    while ((list[end]?.[1] ?? Infinity) < to) end++
    return list.slice(this.childIndex, end)
  }

  /** Writes what can't be copied: one block with its section break, or a control with all that it covers. */
  private writeBlocks(index: number, position: number | undefined): number {
    const { blocks } = this.document
    const control = this.blockWriter.nextControl(blocks[index]!, undefined)
    if (control) {
      const covered = new Set(control.blockIds)
      let end = index + 1
      while (end < blocks.length && covered.has(blocks[end]!.id)) end++
      // A section that ends right behind the control is ended by the last paragraph in it.
      if (blocks[end]?.type === 'sectionBreak' && blocks[end - 1]!.type === 'paragraph') end++
      this.add(this.blockWriter.blocks(this.withCarriers(blocks.slice(index, end))), position)
      return end - index
    }
    const block = blocks[index]!
    const isBreak = blocks[index + 1]?.type === 'sectionBreak'
    if (block.type === 'sectionBreak') {
      const carrier = `<w:p><w:pPr>${this.sectionEnd().xml}</w:pPr></w:p>`
      this.add(carrier, position)
      return 1
    }
    if (block.type === 'paragraph' && isBreak && !this.wouldVanish(block, blocks[index - 1])) {
      this.add(this.blockWriter.block(block, this.sectionEnd(block)), position)
      return 2
    }
    this.add(this.blockWriter.block(block), position)
    return 1
  }

  /**
   * An empty line isn't seen any more once it holds a break, unless it stands behind a table: the break gets a paragraph of
   * its own, unless it was so before.
   */
  private wouldVanish(
    { children, sectionBreakCarrier, sourcePath }: ParagraphBlock,
    above: WordBlock | undefined,
  ): boolean {
    if (sectionBreakCarrier || !isEmptyInlines(children) || above?.type === 'table') return false
    const before = this.part.save.sources.element(sourcePath)?.element
    return !findIn(before, 'w:pPr', 'w:sectPr') || descendants(before, 'w:t').length > 0
  }

  /** Inside a control a section's end is written by its paragraph too. */
  private withCarriers(blocks: readonly WordBlock[]): readonly WordBlock[] {
    const { save } = this.part
    for (const [index, block] of blocks.entries()) {
      if (blocks[index + 1]?.type === 'sectionBreak') save.sectionEnds.set(block.id, this.sectionEnd(block))
    }
    return blocks.filter((block) => block.type !== 'sectionBreak')
  }

  /** The properties of the current section, which ends with this paragraph or in one of its own. */
  private sectionEnd(last?: WordBlock): SectionEnd {
    const isFirst = this.section === 0
    const section = this.document.sections[this.section++]!
    const old = this.original.sections.findIndex((one) => one.id === section.id)
    const before = this.original.sections[old]
    const isUnchanged = this.part.save.isSameSection(section, before) && this.lastOf(old)?.id === last?.id
    return { xml: this.sectionProperties(section, before && this.source(old), isFirst), isUnchanged }
  }

  /** What stood before the break at the end of a section that was read. */
  private lastOf(section: number): WordBlock | undefined {
    const { blocks, sections } = this.original
    const next = sections[section + 1]?.id
    return blocks[blocks.findIndex((block) => block.type === 'sectionBreak' && block.section.id === next) - 1]
  }

  private lastSection(): string {
    const section = this.document.sections[this.section] ?? this.document.sections.at(-1)!
    const old = this.original.sections.findIndex((one) => one.id === section.id)
    const before = this.original.sections[old]
    const isLast = old === this.original.sections.length - 1
    if (isLast && this.part.save.isSameSection(section, before)) {
      return this.body.part.source.slice(this.body.groupsEnd, this.body.end)
    }
    return this.sectionProperties(section, before && this.source(old), this.section === 0)
  }

  private sectionProperties(section: WordSection, known: SectionSourceRecord | undefined, isFirst: boolean): string {
    const { sections, styles } = this.document
    return writeSection(this.part, withRoomForWatermark(sections, section, styles), known, isFirst)
  }

  /** The markup that a section was read from. */
  private source(index: number): SectionSourceRecord | undefined {
    const value = this.original.sections[index]!
    const found = this.part.save.sectionElement(index)
    return found && { element: found.element, source: found.source, value }
  }
}

/** Where the root was damaged, what could be read of the part may stand in another element, or in none. */
function withDocumentRoot(head: string, tail: string): { readonly head: string; readonly tail: string } {
  const [tag, name, attributes] = /<([^\s/>!?]+)([^>]*)>/.exec(head) ?? ['', '', '']
  if (name === 'w:document') return { head, tail }
  const isBody = name === 'w:body'
  return {
    head: `${head.slice(0, head.indexOf(tag))}<w:document${isBody ? '' : attributes}><w:body>`,
    tail: '</w:body></w:document>',
  }
}

/** The last section's properties with the prefixes of their part. */
export function lastSectionElement(body: BodySource): { element: XmlElement; source: string } | undefined {
  const { source } = body.part
  const rootTag = /<(?:[\w.-]+:)?document\b[^>]*>/.exec(source)?.[0] ?? '<document>'
  const name = /^<([^\s>]+)/.exec(rootTag)![1]
  const text = `${rootTag}${source.slice(body.groupsEnd, body.end)}</${name}>`
  const element = childOf(parseElement(text), 'w:sectPr')
  return element && { element, source: text }
}
