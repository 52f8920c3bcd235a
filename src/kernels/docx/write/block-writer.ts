/*
 * Turns lists of blocks into WordprocessingML, copying the source markup of a block where it still
 * says the same and writing it anew otherwise. `blocks` puts content controls round runs of blocks
 * and leaves each block to `block`, which chooses between the copy, a paragraph, a table and
 * embedded content. Paragraphs written anew still consult their source, so that properties can be
 * matched with the markup they were read from. Sources, identifiers, controls and section ends are
 * shared through `part.save`.
 */
import { declaredPrefixes, escapeXml10Text } from '@/ooxml'
import {
  changesOfMark,
  type ContentControl,
  controlsOfLines,
  controlsRound,
  hasLooksForBothWays,
  type MarkRevision,
  type OpaqueBlock,
  paraIdOfBlockId,
  type ParagraphBlock,
  type ParagraphPropertyRevision,
  resolveParagraphFormats,
  type SideLine,
  type TextFormat,
  type WordBlock,
} from '@/word/model'
import { childOf, findIn } from '../xml/element'
import { writeControl } from './control'
import { InlineWriter } from './inline-writer'
import { withParagraphIds } from './paragraph-ids'
import type { ParagraphProperties } from './paragraph-format'
import type { PartWriter, SectionEnd } from './part-writer'
import { type PropertySource, tag, writeAttributes, writeProperties } from './property-table'
import { saysTheSame, type SourceElement } from './source'
import { writeTable } from './table'
import { textRules } from './text-format'

/** A change of the list is written with those of the paragraph's other properties. */
const LIST = /<w:numPr>.*?<\/w:numPr>/gs
/**
 * Marks of a change directly inside a list's properties, in their self-closing form.
 */
const LIST_CHANGE = /<w:(?:ins|numberingChange)\b[^>]*\/>/g

/** Changes of a paragraph mark, in the order that the format asks for. */
const MARK_CHANGES = ['w:ins', 'w:del', 'w:moveFrom', 'w:moveTo'] as const

/**
 * The type gives the direction and `move` the pair: an insertion that is part of a move is
 * `w:moveTo`, a deletion that is part of one is `w:moveFrom`.
 */
const nameOfChange = ({ type, move }: MarkRevision): (typeof MARK_CHANGES)[number] =>
  type === 'insert' ? (move ? 'w:moveTo' : 'w:ins') : move ? 'w:moveFrom' : 'w:del'

/** Writes lists of blocks. What is as it was read is copied. */
export class BlockWriter {
  constructor(
    readonly part: PartWriter,
    private readonly controlsByBlock = part.save.controlsByBlock,
  ) {}

  static write(part: PartWriter, blocks: readonly WordBlock[]): string {
    return new BlockWriter(part).blocks(blocks)
  }

  /** The text of a header, footer or note, whose blocks were made for this. Some may be `arranged` in tables. */
  static writeLines(
    part: PartWriter,
    lines: readonly SideLine[],
    blocks: readonly WordBlock[],
    arranged = blocks,
  ): string {
    // The controls are worked out from the lines themselves, because the map of the save isn't the
    // one for these blocks. `arranged` is what gets written, while `blocks` serves to find the
    // controls.
    const own = controlsOfLines(lines, blocks, Array.from(part.save.controls.values()))
    return new BlockWriter(part, controlsRound(own)).blocks(arranged)
  }

  /** A list of blocks with the controls round them. */
  blocks(blocks: readonly WordBlock[], outer?: string): string {
    const { controlsByBlock } = this
    if (controlsByBlock.size === 0) return blocks.map((block) => this.block(block)).join('')
    let out = ''
    for (let index = 0; index < blocks.length;) {
      // Take blocks a, b, c, d with a control round b and c. Block a is written alone, then b and
      // c are sliced off and written inside the control, and the loop goes on at d. The run ends
      // at the first block that the control doesn't cover.
      const control = this.nextControl(blocks[index]!, outer)
      if (!control) {
        out += this.block(blocks[index++]!)
        continue
      }
      const covered = new Set(control.blockIds)
      let end = index + 1
      while (end < blocks.length && covered.has(blocks[end]!.id)) end++
      const { start, end: close } = writeControl(this.part.save, control.id)
      // Passing the id of the control makes the inner call look only for controls further in;
      // without it the same one would be found again without end.
      out += start + this.blocks(blocks.slice(index, end), control.id) + close
      index = end
    }
    return out
  }

  /** The outermost control round a block that isn't open yet. */
  nextControl(block: WordBlock, outer: string | undefined): ContentControl | undefined {
    // The list runs from the outermost control inwards. For [A, B], no outer control gives A, A
    // gives B, and B gives undefined, which ends the nesting. If the outer one isn't in the list,
    // `findIndex` gives -1 and the first control is taken.
    const around = this.controlsByBlock.get(block.id) ?? []
    if (outer === undefined) return around[0]
    return around[around.findIndex((control) => control.id === outer) + 1]
  }

  /**
   * A section end that is passed in takes precedence over the one recorded for the block.
   */
  block(block: WordBlock, end?: SectionEnd): string {
    const section = end ?? this.part.save.sectionEnds.get(block.id)
    const source = this.part.save.sources.element(block.sourcePath)
    const before = source && this.part.save.sources.block(block.sourcePath)
    const hasSection = source !== undefined && childOf(childOf(source.element, 'w:pPr'), 'w:sectPr') !== undefined
    // The ids must agree, since a copy of a block can point to the same source and would repeat
    // its identifiers. Section breaks count too: if the block ends a section, the source must hold
    // that break unchanged; if it doesn't, the source must hold none, or copying would bring a
    // removed break back.
    const isSame =
      before?.id === block.id &&
      saysTheSame(block, before) &&
      (section ? hasSection && section.isUnchanged : !hasSection)
    if (source && isSame && !this.part.save.isDirty(block)) {
      const xml = withParagraphIds(source.source, source.element, block.sourcePath!, this.part.save.paragraphIds)
      return this.part.carried(xml, source.part)
    }
    if (block.type === 'paragraph') return this.paragraph(block, source, section)
    if (block.type === 'table') return writeTable(this, block)
    if (block.type !== 'opaque') return ''
    // Opaque content can't be written from the model, so its source is copied even when the
    // comparison above failed.
    if (source && before?.type === 'opaque')
      return this.part.carried(source.source.slice(source.element.start, source.element.end), source.part)
    return this.chunk(block)
  }

  /** Content that came from elsewhere: as a page of its own, or else by its text. */
  private chunk({ altChunk, textFallback, id }: OpaqueBlock): string {
    const { editor, isStrict, paragraphIds } = this.part.save
    // With no page to embed, the text goes into a single paragraph. `xml:space` keeps the spaces
    // at its ends.
    if (altChunk?.html === undefined) {
      const attributes = writeAttributes({ 'w14:paraId': paragraphIds.named(id) })
      return `<w:p${attributes}><w:r><w:t xml:space="preserve">${escapeXml10Text(textFallback)}</w:t></w:r></w:p>`
    }
    const path = editor.freePath('word/afchunk%.html')
    // The mark at the beginning tells every program how the page is encoded.
    editor.add({ path, contentType: 'text/html', content: `\uFEFF${altChunk.html}` })
    const relationship = this.part.relate('aFChunk', path)
    return `<w:altChunk${declaredPrefixes('r', isStrict)} r:id="${relationship}"/>`
  }

  /**
   * The properties are finished markup and go in without escaping.
   */
  emptyParagraph(key: string, properties = ''): string {
    const attributes = { 'w14:paraId': this.part.save.paragraphIds.named(key) }
    return properties ? `<w:p${writeAttributes(attributes)}>${properties}</w:p>` : tag('w:p', attributes)
  }

  private paragraph(block: ParagraphBlock, source: SourceElement | undefined, section: SectionEnd | undefined): string {
    const { save } = this.part
    const id = paraIdOfBlockId(block.id) ?? save.paragraphIds.named(block.id)
    // Only the block that was read from the source keeps its `w:rsid` attributes; another one
    // pointing to the same source starts without them.
    const isOwn = save.sources.block(block.sourcePath)?.id === block.id
    const revisions = Object.entries((isOwn && source?.element.attributes) || {}).filter(([name]) =>
      name.startsWith('w:rsid'),
    )
    const attributes = { 'w14:paraId': id, ...Object.fromEntries(revisions) }
    const properties = this.properties(block, source, section)
    // Passed as a function, so the formats are resolved only if the inline content needs them.
    const content = InlineWriter.write(this.part, block.children, () => {
      const { paragraphFormat, textFormat } = resolveParagraphFormats(save.styles, block)
      return { isRightToLeft: paragraphFormat.rightToLeft === true, hasTwoLooks: hasLooksForBothWays(textFormat) }
    })
    return `<w:p${writeAttributes(attributes)}>${properties}${content}</w:p>`
  }

  private properties(
    block: ParagraphBlock,
    source: SourceElement | undefined,
    section: SectionEnd | undefined,
  ): string {
    const { save } = this.part
    const element = source && childOf(source.element, 'w:pPr')
    const before = save.sources.block(block.sourcePath)
    // The former markup is of use only together with the value that was read from it, so both must
    // be there and the source must have been a paragraph.
    const known: PropertySource<ParagraphBlock> | undefined =
      element && before?.type === 'paragraph' ? { element, source: source!.source, value: before } : undefined
    // The format fixes this order at the end of `w:pPr`: the properties of the mark, the section,
    // then the recorded change.
    const more = this.markProperties(block, known) + (section?.xml ?? '') + this.previousProperties(block, known)
    const inner = writeProperties(save.paragraphRules, block, known, more).replace(LIST, (list) =>
      list.replace(LIST_CHANGE, ''),
    )
    // An empty element would say nothing, so it is left out.
    return inner === '' ? '' : `<w:pPr>${inner}</w:pPr>`
  }

  /** The properties of the paragraph's mark, with a pending change of it. */
  private markProperties(block: ParagraphBlock, known: PropertySource<ParagraphBlock> | undefined): string {
    const element = known && childOf(known.element, 'w:rPr')
    const source: PropertySource<TextFormat> | undefined = element && {
      element,
      source: known!.source,
      value: known!.value.__paragraphMarkFormat ?? {},
    }
    const changes = changesOfMark(block.markRevision).map((mark) => ({ name: nameOfChange(mark), mark }))
    // `change` leaves its start tag open: these marks are closed at once with `/>`, while the
    // records of former properties below go on with content. A mark that was inserted and then
    // deleted gets `w:ins` before `w:del`, whatever order the model has.
    const revision = changes
      .toSorted((a, b) => MARK_CHANGES.indexOf(a.name) - MARK_CHANGES.indexOf(b.name))
      .map(({ name, mark }) => `${this.part.change(name, mark)}/>`)
      .join('')
    const change = this.previousMarkFormat(block, source)
    const inner = writeProperties(textRules, block.__paragraphMarkFormat ?? {}, source, revision + change)
    return inner === '' ? '' : `<w:rPr>${inner}</w:rPr>`
  }

  // Former looks keep the markup that they were read from, so that whoever refuses the new ones has them back as they were.

  private previousMarkFormat(
    { markFormatRevision: change }: ParagraphBlock,
    known: PropertySource<TextFormat> | undefined,
  ): string {
    if (!change) return ''
    // If the markup holds a record of the former look, that record is the source to compare with;
    // otherwise the present properties of the mark are.
    const former = known && findIn(known.element, 'w:rPrChange', 'w:rPr')
    const source = former
      ? this.part.save.sources.propertiesOf({ __docxRunProperties: known.source.slice(former.start, former.end) })
      : known
    const before = writeProperties(textRules, change.previousFormat ?? {}, source)
    // The inner `w:rPr` is written even when empty, because the record requires it: it then says
    // that nothing was set before.
    return `${this.part.change('w:rPrChange', change)}><w:rPr>${before}</w:rPr></w:rPrChange>`
  }

  private previousProperties(
    { propertyRevision: change, __frame }: ParagraphBlock,
    known: PropertySource<ParagraphBlock> | undefined,
  ): string {
    if (!change) return ''
    const former = known && findIn(known.element, 'w:pPrChange', 'w:pPr')
    const read = known?.value.propertyRevision
    // The old record is used only if the block that was read had a change too, since its value
    // must describe the same markup.
    const source = former && read ? { ...known, element: former, value: formerProperties(read) } : known
    // Frames aren't in the record of a change: they are as they were, but in the markup of one that was read.
    const before = { ...formerProperties(change), ...(source === known && __frame && { __frame }) }
    const inner = writeProperties(this.part.save.paragraphRules, before, source)
    return `${this.part.change('w:pPrChange', change)}><w:pPr>${inner}</w:pPr></w:pPrChange>`
  }
}

/**
 * Fields without a former value are left out. Levels are compared with undefined, not tested for
 * truth, because list level 0 and outline level 0 are real values that must be kept.
 */
const formerProperties = (change: ParagraphPropertyRevision): ParagraphProperties => ({
  format: change.previousFormat ?? {},
  ...(change.previousStyleId !== undefined && { styleId: change.previousStyleId }),
  ...(change.previousListId !== undefined && { listId: change.previousListId }),
  ...(change.previousListLevel !== undefined && { listLevel: change.previousListLevel }),
  ...(change.previousOutlineLevel !== undefined && { outlineLevel: change.previousOutlineLevel }),
  ...(change.previousLineHeightRule && { lineHeightRule: change.previousLineHeightRule }),
  ...(change.previousBorders && { __paragraphBorders: change.previousBorders }),
})
