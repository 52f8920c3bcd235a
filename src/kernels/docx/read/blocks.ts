/*
 * Turns the elements of a story into blocks: paragraphs, tables, equations and embedded chunks.
 * Wrappers such as content controls and tracked ranges are opened up, and their content is read in
 * place. Marks that stand between blocks wait in the reader until a paragraph takes them, so
 * finish must be called after the last read to place those left over. A paragraph's inline content
 * is read first and its properties after it, with the shared context keeping track of revisions,
 * sections and waiting marks along the way.
 */
import { escapeHtml } from '@/ooxml'
import {
  blocksToHtml,
  createParagraph,
  isEmptyInlines,
  type InlineNode,
  type MarkRevision,
  type ParagraphBlock,
  type ParagraphFormat,
  type ParagraphPropertyRevision,
  type RevisionNode,
  withDeletion,
  type WordBlock,
} from '@/word/model'
import { readChunk } from '../convert/chunk'
import { cleanHtml } from '../convert/html-clean'
import { childOf, chosenBranch, findIn, numberOf, valueOf, type XmlElement } from '../xml/element'
import { anchorComments } from './comment-anchors'
import { boundText } from './bound-text'
import { openControl } from './content-control'
import { type BlockMark, nodeId, pathOf, type ReadContext, type SourcePart } from './context'
import { defined, readParagraphFormat, readTextFormat } from './formats'
import type { ListSheet } from '../lists/labels'
import { listFormat } from './numbering'
import { InlineReader, type MarkerNode } from './inline'
import { readTable } from './table'

/** Reads the blocks of the body, a cell, a text box, a header or a note. */
export class BlockReader {
  readonly blocks: WordBlock[] = []
  /** Marks between blocks, which go into the next paragraph. */
  private marks: BlockMark[]

  constructor(
    readonly context: ReadContext,
    readonly part: SourcePart,
    /** Told a paragraph with the properties of the section that ends with it. */
    private readonly onSection?: (properties: XmlElement, path: string, blocks: WordBlock[]) => void,
  ) {
    // Takes over the marks that an enclosing reader left in the context and empties that array, so
    // no second reader places them again.
    this.marks = context.marksBefore.splice(0)
  }

  readAll(elements: readonly XmlElement[], path: string): this {
    // The index counts all children, also those that yield no block, so a path leads back to the
    // element in the source.
    for (const [index, element] of elements.entries()) this.read(element, pathOf(path, index))
    return this
  }

  /** Adds what the element holds. Marks between blocks wait for the next paragraph. */
  read(element: XmlElement, path: string): void {
    const { context, blocks } = this
    switch (element.name) {
      case 'w:p':
        this.paragraph(element, path)
        return
      case 'm:oMathPara':
        this.equation(element, path)
        return
      case 'w:tbl':
        // A table without rows gives no block, and the waiting marks stay for the next paragraph.
        if (!holdsRows(element)) return
        // The next paragraph is the table's first one.
        context.marksBefore = this.marks
        // A reader made during this call takes the marks from the context. What is still there
        // afterwards comes back to this reader and waits for a paragraph after the table.
        blocks.push(readTable(context, this.part, element, path))
        this.marks = context.marksBefore
        // A new array is needed because this reader now holds the old one: the next reader made
        // would empty it through the context.
        context.marksBefore = []
        return
      case 'w:sdt':
        this.control(element, path)
        return
      case 'w:altChunk':
        blocks.push({
          id: nodeId('altChunk', path),
          type: 'opaque',
          textFallback: '',
          label: 'Embedded document',
          altChunk: this.alternativeChunk(element),
          ...(element.attributes['r:id'] !== undefined && { relationshipId: element.attributes['r:id'] }),
          sourceType: 'altChunk',
          sourcePath: path,
        })
        return
      case 'w:customXml':
      case 'w:ins':
      case 'w:del':
      case 'w:moveFrom':
      case 'w:moveTo':
        // The wrapper leaves no block of its own, but its path goes into those of its children, so
        // the third child still ends in index 2.
        this.readAll(element.children, path)
        return
      case 'mc:AlternateContent': {
        const branch = chosenBranch(element)
        // The branch's own index is part of the path. Where no branch is chosen, nothing is added.
        if (branch) this.readAll(branch.children, pathOf(path, element.children.indexOf(branch)))
        return
      }
      case 'w:bookmarkStart':
      case 'w:bookmarkEnd':
      case 'w:commentRangeStart':
      case 'w:commentRangeEnd':
      case 'w:permStart':
      case 'w:permEnd':
      case 'w:moveFromRangeStart':
      case 'w:moveFromRangeEnd':
      case 'w:moveToRangeStart':
      case 'w:moveToRangeEnd':
      case 'w:subDoc':
        // The path is kept along with the element, because the node is made later, by the inline
        // reader of the paragraph that takes the mark.
        this.marks.push({ element, path })
        return
      default:
        return
    }
  }

  /** Marks that no paragraph followed go to the end of the last one. */
  finish(): readonly WordBlock[] {
    // This may be a paragraph before a closing table, since paragraphs in cells are not looked at.
    // Without a paragraph the marks are not placed.
    const at = this.blocks.findLastIndex((block) => block.type === 'paragraph')
    const last = this.blocks[at] as ParagraphBlock | undefined
    if (last && this.marks.length > 0) {
      const inlines = new InlineReader(this.context, this.part, last.id)
      const marks = this.takeMarks(inlines)
      // Old and new children go through pairing together, since a range may begin inside the
      // paragraph and end with a mark that waited.
      const children = anchorComments(this.context, inlines.pair([...last.children, ...marks]))
      this.blocks[at] = { ...last, children }
    }
    return this.blocks
  }

  private takeMarks(inlines: InlineReader): MarkerNode[] {
    // An element for which the inline reader makes no marker drops out here.
    const marks = this.marks.flatMap(({ element, path }) => inlines.marker(element, path) ?? [])
    this.marks = []
    return marks
  }

  /**
   * HTML is cleaned, plain text is escaped and keeps its spaces and line ends, and a nested
   * document is read and turned into HTML. For anything else the result is empty, and the block
   * has only its label to show.
   */
  private alternativeChunk(element: XmlElement): { html?: string } {
    const target = this.part.relationships.get(element.attributes['r:id'] ?? '')?.partPath
    const chunk = readChunk(this.context.file, target)
    if (chunk?.kind === 'html') return { html: cleanHtml(chunk.text) }
    if (chunk?.kind === 'text') return { html: `<pre style="white-space:pre-wrap">${escapeHtml(chunk.text)}</pre>` }
    const document = chunk?.kind === 'document' ? this.context.readNested?.(chunk.bytes) : undefined
    return document ? { html: blocksToHtml(document.blocks) } : {}
  }

  private equation(element: XmlElement, path: string): void {
    const id = this.context.paragraphId(path, element)
    const inlines = new InlineReader(this.context, this.part, id)
    // The inline reader reads the children of what it is given, so the equation is wrapped in a
    // copy of itself to be read as a whole.
    const children = inlines.read({ ...element, children: [element] }, path)
    this.blocks.push({ ...createParagraph(id), children, sourcePath: path, sourceType: 'mmlMathParagraph' })
  }

  /**
   * The control is opened before its content is read and closed afterwards, when the ids of its
   * blocks are known. The blocks themselves go straight into this reader's list; a control without
   * content closes with no ids.
   */
  private control(element: XmlElement, path: string): void {
    const index = element.children.findIndex((child) => child.name === 'w:sdtContent')
    const control = openControl(this.context, element, path)
    const from = this.blocks.length
    if (index >= 0) this.readAll(element.children[index]!.children, pathOf(path, index))
    const [only, ...others] = this.blocks.slice(from)
    // A bound value can replace the text only where the control holds exactly one paragraph and
    // nothing else.
    const own = only?.type === 'paragraph' && others.length === 0 ? only.children : undefined
    const bound = own && boundText(this.context, path, control.record, own)
    if (bound) this.blocks[from] = { ...only, children: bound } as WordBlock
    const roots = this.blocks.slice(from)
    // A control around a table with one cell and one paragraph gets two block ids but a single
    // root id.
    const place = { blockIds: roots.flatMap(allBlockIds), rootBlockIds: roots.map((block) => block.id) }
    // The children passed on are those from before the bound text replaced them.
    control.close(place, bound !== undefined, own)
  }

  private paragraph(element: XmlElement, path: string): void {
    const { context, part } = this
    const id = context.paragraphId(path, element)
    const inlines = new InlineReader(context, part, id)
    // Waiting marks come before the paragraph in the source, so they are read first and put ahead
    // of its own content.
    const marks = this.marks.length > 0 ? this.takeMarks(inlines) : []
    const properties = childOf(element, 'w:pPr')
    const section = childOf(properties, 'w:sectPr')
    const { endingSection } = context
    // While its content is read, the context names the section that this paragraph ends, or else
    // the one already set. The old value is put back afterwards, so the next paragraph doesn't
    // inherit it.
    context.endingSection = section ?? endingSection
    const own = inlines.read(element, path)
    context.endingSection = endingSection
    const nodes = marks.length > 0 ? inlines.pair([...marks, ...own]) : own
    const children = anchorComments(context, nodes)
    // By now the children must be complete: the revision of the mark's format looks for a matching
    // one among them, and the line break formats and both flags depend on them too.
    this.blocks.push({
      id,
      type: 'paragraph',
      children,
      ...readParagraphProperties(context, part, id, properties),
      ...readMarkFormatRevision(context, id, findIn(properties, 'w:rPr', 'w:rPrChange'), children),
      ...softBreakFormats(context, part, element, children),
      ...(section && isEmptyInlines(children) && { sectionBreakCarrier: true }),
      ...(children.length > 0 && isOnlyFieldCode(children) && { fieldCodeOnly: true }),
      ...this.anchors(element),
      sourceType: 'paragraph',
      sourcePath: path,
      ...(element.attributes['w14:paraId'] !== undefined && { sourceParaId: element.attributes['w14:paraId'] }),
    })
    // Called after the push, so the list handed over already includes the paragraph that ends the
    // section.
    if (section) this.onSection?.(section, path, this.blocks)
  }

  private anchors(element: XmlElement): { sourceAnchors?: readonly string[] } {
    const { anchorAttributes } = this.context
    if (anchorAttributes.length === 0) return {}
    // Values come in the order of the configured names, not of the attributes. The property is
    // left out where the element has none of them.
    const values = anchorAttributes.flatMap((name) => element.attributes[name] ?? [])
    return values.length > 0 ? { sourceAnchors: values } : {}
  }
}

/** Some programs leave tables behind that have lost all of their rows. */
const holdsRows = (element: XmlElement): boolean =>
  element.children.some(
    (child) =>
      child.name === 'w:tr' ||
      ((child.name === 'w:sdt' || child.name === 'w:sdtContent' || child.name === 'w:customXml') && holdsRows(child)),
  )

/** A block's id and those of all blocks inside it. */
export function allBlockIds(block: WordBlock): string[] {
  // A table's own id comes first, then those of its cells row by row. A table of two cells with a
  // paragraph each gives three ids.
  if (block.type !== 'table') return [block.id]
  return [block.id, ...block.rows.flatMap((row) => row.cells.flatMap((cell) => cell.blocks.flatMap(allBlockIds)))]
}

type ReadProperties = Omit<ParagraphBlock, 'id' | 'type' | 'children'>

/**
 * One object is shared by all paragraphs without properties, so it is frozen against changes that
 * would reach the others.
 */
const NO_FORMAT = Object.freeze({})

/** All that a paragraph's properties say. Texts of lists are worked out later, for the whole document. */
export function readParagraphProperties(
  context: ReadContext,
  part: SourcePart,
  blockId: string,
  properties: XmlElement | undefined,
): ReadProperties {
  const defaultStyle = context.defaultStyleId === undefined ? {} : { styleId: context.defaultStyleId }
  // Nothing can be revised here, so the context is told that running revisions of text and format
  // end, just as the readers below do when they find none.
  if (!properties || properties.children.length === 0) {
    context.endRevision()
    context.endFormat(true)
    return { format: NO_FORMAT, ...defaultStyle }
  }
  const { format, lineHeightRule, borders } = readParagraphFormat(context.theme, properties)
  const mark = childOf(properties, 'w:rPr')
  const styleId = valueOf(properties, 'w:pStyle')
  const outlineLevel = readOutlineLevel(properties)
  // The properties are passed rather than the mark, as a run is elsewhere: the element given is
  // the one that holds the w:rPr.
  const markFormat = mark && context.textFormat(part, properties)
  const frame = childOf(properties, 'w:framePr')
  // Later entries win, so the paragraph's own style replaces the default one. The mark's revision
  // is read before that of the properties; both change the context, so their order matters.
  return {
    ...defaultStyle,
    ...(styleId !== undefined && { styleId }),
    ...(outlineLevel !== undefined && { outlineLevel }),
    ...withList(context.lists, format, readListBinding(properties), styleId),
    ...(lineHeightRule && { lineHeightRule }),
    ...(borders && { __paragraphBorders: borders }),
    ...(frame && { __frame: ownAttributes(frame) }),
    ...(markFormat && Object.keys(markFormat).length > 0 && { __paragraphMarkFormat: markFormat }),
    ...readMarkRevision(context, blockId, mark),
    ...readPropertyRevision(context, blockId, properties),
  }
}

/** Level 9 is that of ordinary text. */
function readOutlineLevel(properties: XmlElement | undefined): number | undefined {
  const level = numberOf(valueOf(properties, 'w:outlineLvl'))
  return level !== undefined && level < 9 ? level : undefined
}

/** Without those of other programs, whose prefixes another document doesn't know. */
const ownAttributes = ({ attributes }: XmlElement): Readonly<Record<string, string>> =>
  Object.fromEntries(Object.entries(attributes).filter(([name]) => name.startsWith('w:')))

/**
 * A paragraph's format with the indents of its list, which only its own win over. Number "0" takes it out of its style's
 * list: then only the level stays. A list without a marker keeps its indents apart, since they end with it.
 */
function withList(
  lists: ListSheet,
  format: ParagraphFormat,
  binding: ListNumbers,
  styleId: string | undefined,
): Pick<ParagraphBlock, 'format' | 'listId' | 'listLevel' | '__unprintedListLayout'> {
  const { listId, listLevel } = binding
  // A level may stand without a number. It is kept, though no list can be looked up for it.
  if (listId === undefined) return { format, ...binding }
  // The level goes into the format, and neither a list id nor a level is returned beside it.
  if (listId === '0') return { format: { ...format, listLevel: listLevel ?? 0 } }
  const definition = lists.definition(listId)
  const level = definition?.levels.find((one) => one.level === (listLevel ?? 0))
  // Where the list or its level is not defined, the reference is kept but brings no indents.
  if (!level) return { format, ...binding }
  const given = listFormat(definition, level.level)
  // The paragraph's own values come last: with 36 points from the list and 18 of its own, the left
  // indent is 18. A bullet counts as a marker even when its text is empty.
  if (level.levelText !== '' || level.format === 'bullet') return { format: { ...given, ...format }, ...binding }
  return {
    format,
    ...binding,
    __unprintedListLayout: defined({
      listId,
      listLevel,
      styleId,
      leftIndentPt: given.leftIndentPt,
      firstLineIndentPt: given.firstLineIndentPt,
      tabFollowsEmptyMarker: level.suffix === 'tab',
    }),
  }
}

/**
 * The id is kept as the text of the source, which is why taking a paragraph out of its list is
 * tested against '0' and not the number.
 */
interface ListNumbers {
  readonly listId?: string
  readonly listLevel?: number
}

function readListBinding(properties: XmlElement | undefined): ListNumbers {
  const numbering = childOf(properties, 'w:numPr')
  if (!numbering) return {}
  const listId = valueOf(numbering, 'w:numId')
  const listLevel = numberOf(valueOf(numbering, 'w:ilvl'))
  // Absent values are left out rather than set to undefined, so spreading the result can't
  // overwrite anything with undefined.
  return {
    ...(listId !== undefined && { listId }),
    ...(listLevel !== undefined && { listLevel }),
  }
}

/**
 * A move is read as an insertion where the text arrives and a deletion where it left; moveOf adds
 * what ties the two together.
 */
const MARKS: Readonly<Record<string, 'insert' | 'delete'>> = {
  'w:ins': 'insert',
  'w:moveTo': 'insert',
  'w:del': 'delete',
  'w:moveFrom': 'delete',
}

function readMarkRevision(context: ReadContext, blockId: string, mark: XmlElement | undefined) {
  const read = (wanted: MarkRevision['type'], isInside = false): MarkRevision | undefined => {
    // If several changes of the same kind stand here, the last one counts.
    const change = mark?.children.findLast(({ name }) => MARKS[name] === wanted)
    if (!change) return undefined
    const move = context.moveOf(change, wanted)
    const { 'w:author': author, 'w:date': date } = change.attributes
    const facts = { type: wanted, blockId, paragraphMark: true, ...(move && { move }), ...context.place }
    return defined<MarkRevision>({ id: context.revision(change, facts, isInside), type: wanted, author, date, move })
  }
  const insertion = read('insert')
  // Read after the insertion, because a deletion of an inserted mark is reported to the context as
  // lying inside it.
  const deletion = read('delete', insertion !== undefined)
  // A mark without a change tells the context that the running revision ends here.
  if (!insertion && !deletion) context.endRevision()
  return defined({ markRevision: deletion ? withDeletion(insertion, deletion) : insertion })
}

function readMarkFormatRevision(
  context: ReadContext,
  blockId: string,
  change: XmlElement | undefined,
  children: readonly InlineNode[],
): Pick<ParagraphBlock, 'markFormatRevision'> {
  if (!change) return {}
  const { 'w:author': author, 'w:date': date } = change.attributes
  // Finds a format change in the paragraph's text by the same author in the same minute. The first
  // 16 characters leave out the seconds, so 10:30:02 and 10:30:59 match but 10:31:00 doesn't. Two
  // missing dates match as well.
  const ofText = children.findLast(
    (node): node is RevisionNode =>
      node.type === 'revision' &&
      node.changeType === 'format' &&
      node.author === author &&
      node.date?.slice(0, 16) === date?.slice(0, 16),
  )
  // When there is a match, the mark takes over its id and no new revision is asked of the context.
  // The last match is used.
  const id =
    ofText?.revisionId ?? context.revision(change, { type: 'format', blockId, paragraphFormat: true, ...context.place })
  const previousFormat = readTextFormat(context.theme, childOf(change, 'w:rPr'))
  return { markFormatRevision: defined({ id, author, date, previousFormat }) }
}

function readPropertyRevision(context: ReadContext, blockId: string, properties: XmlElement) {
  const formats = childOf(properties, 'w:pPrChange')
  // That a paragraph came into a list may be noted there alone.
  const change = formats ?? findIn(properties, 'w:numPr', 'w:ins')
  if (!change) {
    // A new paragraph's look is part of its insertion.
    if (!findIn(properties, 'w:rPr', 'w:ins')) context.endFormat(true)
    return {}
  }
  // A change noted only in the numbering says nothing of the earlier look, so the present
  // properties without the numbering stand in for it.
  const before = formats
    ? childOf(formats, 'w:pPr')
    : { ...properties, children: properties.children.filter(({ name }) => name !== 'w:numPr') }
  const { 'w:author': author, 'w:date': date } = change.attributes
  const styleId = valueOf(before, 'w:pStyle')
  const { format: own, lineHeightRule, borders } = readParagraphFormat(context.theme, before)
  // The earlier indents are worked out with the earlier list, in the same way as the present
  // format, so the two can be compared. For number '0' the previous list id stays undefined.
  const { format, listId, listLevel } = withList(context.lists, own, readListBinding(before), styleId)
  const propertyRevision: ParagraphPropertyRevision = defined({
    id: context.revision(change, { type: 'format', blockId, paragraphFormat: true, ...context.place }),
    author,
    date,
    previousFormat: format,
    previousStyleId: styleId,
    previousListId: listId,
    previousListLevel: listLevel,
    previousOutlineLevel: readOutlineLevel(before),
    previousLineHeightRule: lineHeightRule,
    previousBorders: borders,
  })
  return { propertyRevision }
}

/** A line break has no format of its own in the text, but its run's height counts. */
function softBreakFormats(
  context: ReadContext,
  part: SourcePart,
  element: XmlElement,
  children: readonly InlineNode[],
): Pick<ParagraphBlock, '__docxSourceSoftBreakFormats'> {
  const hasBreak = children.some((node) => node.type === 'break' && node.breakType === 'line')
  if (!hasBreak) return {}
  const formats: Record<string, ReturnType<typeof readTextFormat>> = {}
  for (const node of children) {
    if (node.type !== 'break' || node.breakType !== 'line' || !node.sourcePath) continue
    // The second last step of the path is taken as the index of the run: a path ending in 3.1
    // leads to the paragraph's fourth child. Anything but a w:r there gives no format.
    const run = element.children[Number(node.sourcePath.split('.').at(-2))]
    const format = run?.name === 'w:r' ? context.textFormat(part, run) : undefined
    if (format && Object.keys(format).length > 0) formats[node.id] = format
  }
  return Object.keys(formats).length > 0 ? { __docxSourceSoftBreakFormats: formats } : {}
}

/**
 * Source types of nodes that stand for field code rather than for its result.
 */
const CODE = new Set(['complexField', 'instruction'])

/**
 * Whether all that stands here is code of a field that reaches over several paragraphs. A whole field has a line, whether it
 * shows anything or not: entries for an index don't, and what is filled in has no result at first.
 */
function isOnlyFieldCode(nodes: readonly InlineNode[]): boolean {
  // Empty text shows nothing, and a node with children shows what they show. Anything else without
  // children, such as a break, counts as visible.
  const shows = (node: InlineNode): boolean => {
    if (node.type === 'field') return true
    if (node.type === 'text') return node.text !== ''
    return 'children' in node ? node.children.some(shows) : true
  }
  const isCode = (node: InlineNode): boolean =>
    CODE.has(node.sourceType ?? '') || ('children' in node && node.children.some(isCode))
  // Code alone isn't enough, nor is the lack of visible content: a paragraph with nothing but
  // empty text has no code and keeps its line.
  return nodes.some(isCode) && !nodes.some(shows)
}
