/*
 * Builds the document model from a package, in steps between which a caller may pause. Theme,
 * numbering and styles come first, since the context and all block reading rest on them. The body
 * is then read in one pass that gathers blocks, section sources and the character ranges of its
 * children. Sections, notes, comments and properties follow, and the record is put together at the
 * end. Embedded documents take the same way through a reader of their own.
 */
import { finish, KernelFailure, type Steps } from '@/kernels/frame'
import { OpenXmlPackage } from '@/ooxml'
import {
  beginsWithinPage,
  type CitationLibrary,
  createParagraph,
  customXmlPartKey,
  endsWithPage,
  type SectionBreakBlock,
  type WordBlock,
  type WordDocument,
  type WordSection,
} from '@/word/model'
import { withPictureData } from '../convert/chunk'
import { zonesOf } from '../edit/zones'
import { labelBlocks, ListSheet } from '../lists/labels'
import { labelSideTexts } from '../lists/side-labels'
import { childOf, parseElement, readElement, scanXml, type XmlElement } from '../xml/element'
import { applyFacts, FACTS_NAMESPACE, readFacts } from '../package/own-facts'
import { BlockReader } from './blocks'
import { BodyChildren, type BodySource } from './body-source'
import { readComments, readPeople, timeOf } from './comments'
import { nodeId, openPart, ParagraphIds, ReadContext, type SourcePart } from './context'
import { markGeneratedLists } from './generated-lists'
import { readNotes } from './notes'
import { readNumbering } from './numbering'
import { readDocumentProperties } from './properties'
import { SectionReader, type SectionSource } from './section'
import { readProtection, readSettings } from './settings'
import { readCitationLibrary, SOURCES_NAMESPACES } from './sources'
import { readStyles } from './styles'
import { readFontKinds } from './fonts'
import { readTheme, themeRecord } from './theme'

export interface OpenOptions {
  readonly documentName?: string
  readonly anchorAttributes?: readonly string[]
  /** The document is a part of another one. */
  readonly isNested?: boolean
  /** Told how many of the main part's characters are read. */
  readonly onProgress?: (done: number, total: number) => void
}

export interface ReadDocument {
  readonly document: WordDocument
  readonly body: BodySource
  readonly context: ReadContext
}

/**
 * Names whose elements are counted when the body's children are added. Others are added and read
 * as well, but with the flag off.
 */
const COUNTED = new Set([
  'w:p',
  'm:oMathPara',
  'w:tbl',
  'w:altChunk',
  'w:subDoc',
  'w:sdt',
  'w:customXml',
  'w:bookmarkStart',
  'w:bookmarkEnd',
  'w:commentRangeStart',
  'w:commentRangeEnd',
])

export const readDocument = (file: OpenXmlPackage, options?: OpenOptions): ReadDocument =>
  finish(readDocumentInSteps(file, options))

export function* readDocumentInSteps(file: OpenXmlPackage, options: OpenOptions = {}): Steps<ReadDocument> {
  const { mainPart } = file
  if (mainPart === undefined) throw new KernelFailure('InvalidDocument', 'The file holds no Word document.')
  // Tells other office formats by the content type of the main part, before any XML is parsed, so
  // that they fail with a kind of their own.
  if (/spreadsheetml|ms-excel|presentationml|ms-powerpoint|visio/i.test(file.contentType(mainPart))) {
    throw new KernelFailure('foreign', 'This file is an office document, but no Word document.')
  }
  const part = openPart(file, mainPart)
  yield
  const related = (kind: string): XmlElement | undefined => {
    const path = file.relatedPart(mainPart, kind)
    const source = path && file.load(path)
    return source ? parseElement(source) : undefined
  }
  const settings = related('settings')
  // The order matters: numbering needs the theme, and styles need both the theme and the lists.
  const theme = readTheme(related('theme'), childOf(settings, 'w:themeFontLang'))
  const lists = readNumbering(theme, related('numbering'))
  const { styles, tableStyles, defaultStyleId, language } = readStyles(theme, related('styles'), lists)

  const context = new ReadContext(file, theme, new ParagraphIds())
  context.anchorAttributes = options.anchorAttributes ?? []
  context.lists = new ListSheet(lists, styles)
  // Finds comment ranges in the raw text before the blocks are read, so that the context already
  // knows which ranges are closed.
  const ranges = part.source.matchAll(/commentRange(Start|End)\s[^>]*?\bid\s*=\s*["']([^"']*)["']/g)
  for (const [, end, number] of ranges) {
    // A start waits in endlessComments until its end moves it to rangedComments. With starts 1 and
    // 2 and an end for 1, comment 1 is ranged and 2 stays endless. An end without an earlier start
    // is ignored.
    if (end === 'Start') context.endlessComments.add(number!)
    else if (context.endlessComments.delete(number!)) context.rangedComments.add(number!)
  }
  if (defaultStyleId !== undefined) context.defaultStyleId = defaultStyleId
  // Gives other readers a way to read blocks within their own content. Each call has a new
  // BlockReader but shares this context, and with it lists, ids and warnings.
  context.readBlocks = (elements, path, from) => new BlockReader(context, from).readAll(elements, path).finish()
  context.paragraphIds.reserve(() => part.source)
  // A nested document gets no reader for further nested ones, which limits embedding to one level.
  if (!options.isNested) context.readNested = (bytes) => readEmbeddedDocument(context, bytes)

  // The body must come before the sections, because their sources are gathered while its blocks
  // are read.
  const { blocks, body, sources, pageColor } = yield* readBody(context, part, options.onProgress)
  const sectionReader = new SectionReader(context, part, settings, pageColor)
  const read = sources.map((source, index) => sectionReader.read(source, index))
  yield
  const footnotes = readNotes(context, mainPart, 'footnote')
  const endnotes = readNotes(context, mainPart, 'endnote')
  // Labels side texts with the same list sheet that the context carried through the body. The
  // result replaces the sections and notes as read, so later steps take their sections from it.
  const sideTexts = labelSideTexts(
    { sections: read, footnotes: footnotes.notes, endnotes: endnotes.notes },
    context.lists,
  )
  const { sections } = sideTexts
  // Breaks need their sections by now, since zones and labels below are made from these marked
  // blocks.
  const marked = markGeneratedLists(nameSections(blocks, sections), styles)
  const comments = readComments(context, mainPart)
  const people = readPeople(context, mainPart)
  const properties = readDocumentProperties(file)
  const { texts: customParts, citationLibrary } = readCustomParts(file, mainPart)
  const protection = readProtection(settings)
  // The creation time in the metadata comes from the document properties and is left out where
  // timeOf gives none.
  const createdAt = timeOf(properties.values.CreateTime)
  const zones = zonesOf(marked)
  yield
  const fontKinds = context.readOptional('Fonts', () => readFontKinds(file))
  const document: WordDocument = {
    id: 'word-document',
    type: 'document',
    revision: 0,
    blocks: labelBlocks(marked, lists, styles),
    ...sideTexts,
    styles,
    numberingDefinitions: lists,
    tableStyles,
    contentControls: context.contentControls,
    ...(zones.length > 0 && { zones }),
    comments,
    ...(people.length > 0 && { commentPeople: people }),
    revisions: context.revisions,
    trackChanges: childOf(settings, 'w:trackRevisions') !== undefined,
    settings: readSettings(settings, { footnotes: footnotes.separators, endnotes: endnotes.separators }),
    ...themeRecord(theme),
    ...(fontKinds && { __fontKinds: fontKinds }),
    documentProperties: { ...properties.values, ...customParts },
    documentPropertyMetadata: {
      ...properties.metadata,
      ...Object.fromEntries(
        Object.keys(customParts).map((name) => [name, { category: 'custom' as const, valueType: 'string' as const }]),
      ),
    },
    ...(protection && { documentProtection: protection }),
    ...(citationLibrary && { citationLibrary }),
    metadata: {
      documentName: options.documentName ?? '',
      ...(createdAt !== undefined && { createdAt }),
      importWarnings: context.warnings,
      ...(language !== undefined && { language }),
    },
  }
  // Facts are applied last because they work on the finished record.
  return { document: applyFacts(document, readFacts(file)), body, context }
}

/** A document embedded in another, whose pictures' data stand in its records. A damaged one is kept unread. */
export function readEmbeddedDocument(
  context: Pick<ReadContext, 'readOptional'>,
  bytes: Uint8Array,
): WordDocument | undefined {
  return context.readOptional('Embedded document', () => {
    const file = new OpenXmlPackage(bytes)
    // Picture data is filled in from the embedded package here, because the package is local to
    // this call and the caller gets just the document.
    return withPictureData(readDocument(file, { isNested: true }).document, file)
  })
}

/**
 * Reads the children of w:body one after another and yields after each that is read as a block.
 * Besides the blocks it returns the ranges in the source from which they came, the section sources
 * in document order and the page colour.
 */
function* readBody(context: ReadContext, part: SourcePart, onProgress: OpenOptions['onProgress']) {
  const sources: SectionSource[] = []
  // Called where a paragraph carries section properties. It records them and leaves a break
  // without a section, which nameSections fills in later.
  const reader = new BlockReader(context, part, (properties, path, blocks) => {
    sources.push({ properties, path })
    // Its section is known only when all sections are.
    blocks.push({ id: nodeId('sectionBreak', path), type: 'sectionBreak' } as SectionBreakBlock)
  })
  const children = new BodyChildren()
  // Each group joins a stretch of the source to the blocks it gives: start is a character offset,
  // firstBlock an index into the reader's blocks. A group ends where the next one starts.
  const groups: { start: number; firstBlock: number }[] = []
  const xml = scanXml(part.source)
  let pageColor: string | undefined
  let last: XmlElement | undefined
  let start = 0
  let end = 0
  let groupsEnd = 0
  let isWaiting = false
  let count = 0
  while (xml.next()) {
    if (xml.kind !== 'start') continue
    if (xml.name === 'w:background') {
      const color = xml.attribute('w:color')
      // Six hex digits are required, so a value such as "auto" leaves the page without a colour.
      if (color && /^[0-9a-f]{6}$/i.test(color)) pageColor = color.toUpperCase()
      xml.skip()
    } else if (xml.name === 'w:body') {
      const { depth } = xml
      // The first group starts right behind the opening tag, so white space before the first child
      // belongs to it.
      start = groupsEnd = xml.end
      while (xml.nextChild(depth)) {
        const element = readElement(xml)
        if (element.name === 'w:sectPr') {
          // Section properties directly in the body describe the last section. They are neither
          // added as a child nor put in a group.
          last = element
          continue
        }
        // Reports on each 2048th child, measured in characters of the source, not in children.
        if (++count % 2048 === 0) onProgress?.(element.end, part.source.length)
        // Once one paragraph without an id is found, the search is not run again for later
        // children.
        children.lacksIds ||= lacksParagraphIds(element)
        const path = children.add(COUNTED.has(element.name), element.start, element.end)
        // No new group opens while the current one has no block. Take a bookmark at 100 to 130
        // that gives none and a paragraph at 130 to 400 that does: both share the group starting
        // at 100, and the next starts at 400.
        if (!isWaiting) groups.push({ start: groupsEnd, firstBlock: reader.blocks.length })
        reader.read(element, path)
        // What gives no block, such as a mark, belongs to what follows.
        isWaiting = reader.blocks.length === groups.at(-1)!.firstBlock
        groupsEnd = element.end
        yield
      }
      end = xml.start
    } else if (xml.depth > 1) xml.skip()
  }
  // The closing section has no break, so there is one more source than there are breaks. It is
  // pushed even where the body has no properties for it.
  sources.push({ properties: last, path: '' })
  const blocks = reader.finish()
  // A body cannot end at offset 0, so that value means none was closed. The check stands here
  // because the scan itself does not fail without one.
  if (end === 0) throw new KernelFailure('InvalidDocument', 'The document has no body.')
  // The model has at least one paragraph, even for an empty body.
  const all = blocks.length > 0 ? blocks : [createParagraph('word-paragraph-0')]
  return { blocks: all, body: { part, start, end, children, groups, groupsEnd }, sources, pageColor }
}

/**
 * Looks into tables and other containers too, and stops at the first paragraph without an id.
 */
const lacksParagraphIds = (element: XmlElement): boolean =>
  (element.name === 'w:p' && element.attributes['w14:paraId'] === undefined) || element.children.some(lacksParagraphIds)

/**
 * Gives each break the section that begins after it. What only holds a break is seen where it has a page to itself, and
 * behind a table, where it is the only line to write on.
 */
function nameSections(blocks: readonly WordBlock[], sections: readonly WordSection[]): WordBlock[] {
  let index = 0
  return blocks.map((block, at) => {
    // Sections are numbered from the start of the document, so the first break takes the second
    // one. With sections A, B and C, the two breaks get B and C.
    if (block.type === 'sectionBreak') return { ...block, section: sections[++index]! }
    if (block.type !== 'paragraph' || !block.sectionBreakCarrier) return block
    const before = blocks[at - 1]
    const isAfterPage = before?.type === 'paragraph' && endsWithPage(before)
    // The carrier comes before its break, so index is still the section it ends and index + 1 the
    // one that follows.
    const isAlone = isAfterPage && !beginsWithinPage(sections[index + 1]!, sections[index]!)
    // Dropping the mark is what makes the paragraph count as a visible one.
    const { sectionBreakCarrier: _, ...seen } = block
    return isAlone || before?.type === 'table' ? seen : block
  })
}

/** The texts of Custom XML items, under the keys by which they are found, and the cited works, which are one of them. */
function readCustomParts(file: OpenXmlPackage, mainPart: string) {
  const texts: Record<string, string> = {}
  let citationLibrary: CitationLibrary | undefined
  for (const { kind, partPath } of file.loadRelationships(mainPart)) {
    const source = kind === 'customXml' && partPath ? file.load(partPath) : undefined
    if (!source) continue
    const xml = scanXml(source)
    // Moves past the declaration and comments to the root's start tag. Text without an element
    // ends the loop too, and is skipped below.
    while (xml.next() && xml.kind !== 'start');
    // Items in the facts namespace are left out here, as readFacts takes them from the package
    // itself.
    if (xml.kind !== 'start' || xml.namespace === FACTS_NAMESPACE) continue
    const { namespace = '', localName } = xml
    // The first library that can be read is kept. Further Sources items are not listed among the
    // texts either.
    if (SOURCES_NAMESPACES.has(namespace) && localName === 'Sources') citationLibrary ??= readCitationLibrary(source)
    else texts[customXmlPartKey({ namespace, localName })] = source
  }
  return { texts, citationLibrary }
}
