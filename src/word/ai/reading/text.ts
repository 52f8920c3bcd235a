/*
 * Gives a document's text to a caller as plain records in three ways: chosen paragraphs in pieces,
 * the blocks of one section by offset, and one header or footer. In all three, hidden text is
 * replaced by the same redacted value. A read in pieces first settles which paragraphs the range
 * selects, then derives a scope from the document and their ids. The cursor it hands out carries
 * that scope and the id of the next block, and the following call checks both before it reads on.
 */
import {
  blockText,
  type HeaderFooterKind,
  type HeaderFooterVariant,
  headingLevelOf,
  type ParagraphBlock,
  paragraphsOf,
  paragraphText,
  resolveHeaderFooterVariant,
  type WordDocument,
} from '@/word/model'
import { invalid, refusal } from '../errors'
import { resolveSection, sectionSummary, type SectionSelector } from '../sections'
import { openFormat } from './blocks'
import { readScope } from './context'
import { drawings } from './context-fields'
import { redacted, repeatsHiddenText, sensitiveBlockIds } from './sensitive-blocks'
import { defined } from './table-layout'

type Fields = Readonly<Record<string, unknown>>

export interface TextRequest {
  readonly range?: {
    readonly heading?: string
    readonly sectionPath?: readonly string[]
    readonly fromBlockId?: string
    readonly toBlockId?: string
  }
  readonly cursor?: string
  readonly maxChars?: number
}

const USUAL_CHARACTERS = 20_000
const MOST_CHARACTERS = 200_000
/** What a block costs in an answer beside its text. */
const BLOCK_BYTES = 64

/** Number, case and white space don't matter. */
function matchesHeading(paragraph: ParagraphBlock, selector: string): boolean {
  const plain = (text: string) => text.replace(/\s+/g, ' ').trim().toLowerCase()
  const text = plain(paragraphText(paragraph))
  const marker = plain(paragraph.numbering?.marker ?? '')
  // With the marker "2.1" and the text "Scope", both "scope" and "2.1 Scope" match. An unnumbered
  // heading matches by its text alone, as an empty marker would otherwise put a space in front.
  return text === plain(selector) || (marker !== '' && `${marker} ${text}` === plain(selector))
}

/** The paragraphs below the last heading of a path, that heading included. */
function resolveSectionPath(
  document: WordDocument,
  paragraphs: readonly ParagraphBlock[],
  path: readonly string[],
): readonly ParagraphBlock[] {
  if (path.length === 0) {
    const message = 'document.text.get range.sectionPath must name at least one heading.'
    throw invalid(message, { path: 'range.sectionPath' })
  }
  // Paragraphs of a generated list count as no heading, so an entry that repeats a heading's words
  // neither matches a selector nor ends a section.
  const levelOf = (paragraph: ParagraphBlock) =>
    paragraph.generatedList ? undefined : headingLevelOf(document, paragraph)
  // Each selector narrows this window to one section, and the next selector is looked up inside
  // it. The same heading text in another chapter is thus told apart by its path.
  let window = paragraphs
  for (const [index, selector] of path.entries()) {
    // The first match wins when several headings in the window have the same text.
    const start = window.findIndex((one) => levelOf(one) !== undefined && matchesHeading(one, selector))
    if (start < 0) {
      const place = index > 0 ? ' inside the enclosing section' : ''
      throw refusal(
        'NotFound',
        `No heading matching "${selector}" was found${place}. Read context.get with include:["outline"] and correct the selector before retrying; do not repeat the same heading query at this revision. If the target is a plain paragraph, locate it with text.find and read a fromBlockId/toBlockId range instead.`,
        { path: 'range', recovery: { type: 'context.get', include: ['outline'] } },
      )
    }
    const level = levelOf(window[start]!)!
    // A section ends before the next heading of the same or a higher rank; plain paragraphs count
    // as Infinity and never end it. With levels 1, 2, none, 2 and start 1, the search over the
    // last two finds index 1, so the window is slice(1, 3): the heading and its one paragraph.
    const length = window.slice(start + 1).findIndex((one) => (levelOf(one) ?? Infinity) <= level)
    window = window.slice(start, length < 0 ? undefined : start + 1 + length)
  }
  return window
}

/**
 * A heading wins over a sectionPath, and either one over block ids, which are then not looked at.
 * Both ends of an id range are included, and a missing end stands for the start or end of the
 * document.
 */
function selectedParagraphs(document: WordDocument, range: TextRequest['range']): readonly ParagraphBlock[] {
  const all = paragraphsOf(document)
  if (!range) return all
  const { heading, sectionPath, fromBlockId, toBlockId } = range
  if (heading !== undefined) return resolveSectionPath(document, all, [heading])
  if (sectionPath) return resolveSectionPath(document, all, sectionPath)
  const indexOf = (id: string | undefined, name: string, absent: number) => {
    if (id === undefined) return absent
    const index = all.findIndex((one) => one.id === id)
    if (index >= 0) return index
    throw refusal('NotFound', `document.text.get ${name} names no paragraph: ${id}.`, { path: name })
  }
  const start = indexOf(fromBlockId, 'range.fromBlockId', 0)
  const end = indexOf(toBlockId, 'range.toBlockId', all.length - 1)
  // In a document without paragraphs the end is -1 and lies before the start, which is no mistake
  // of the caller; the slice below is then empty.
  if (end < start && all.length > 0) {
    const message = 'document.text.get range.toBlockId must not come before range.fromBlockId.'
    throw invalid(message, { path: 'range.toBlockId' })
  }
  return all.slice(start, end + 1)
}

/** Where the piece begins that a cursor names. While somebody writes, a refused cursor says from where to read on. */
function cursorStart(request: TextRequest, scope: string, selected: readonly ParagraphBlock[]): number {
  const { cursor, range } = request
  if (cursor === undefined) return 0
  const path = 'cursor'
  let value: { readonly scope?: unknown; readonly blockId?: unknown } | null
  try {
    // The parsed value can be anything that JSON allows, such as a number or null, so its type is
    // checked before its members are trusted to exist.
    value = JSON.parse(cursor)
  } catch {
    throw invalid('Invalid document.text.get cursor; use nextCursor verbatim or restart the read.', { path })
  }
  const blockId = typeof value === 'object' ? value?.blockId : undefined
  const index = selected.findIndex(({ id }) => id === blockId)
  // The scope is compared before the position. A cursor from another version or range is a
  // conflict that can be recovered from, while a fitting scope with an unselected block is a bad
  // cursor.
  if (typeof value !== 'object' || value?.scope !== scope || typeof blockId !== 'string') {
    const message = 'Cursor does not belong to this document version/query; restart the read without cursor.'
    // The range to read on from starts at the cursor's block and keeps the old last paragraph if
    // the request had a range; without one it runs to the end of the document. It is offered only
    // while that block is still among the selected ones.
    const rest = { fromBlockId: blockId, ...(range && { toBlockId: selected.at(-1)?.id }) }
    const recovery = { type: 'document.text.get', range: rest }
    throw refusal('RevisionConflict', message, { path, ...(index >= 0 && { recovery }) })
  }
  if (index < 0) throw invalid('Cursor block is not in the selected range; restart the read.', { path })
  return index
}

/** Reads the document in pieces. A piece ends with a paragraph, and before the answer would grow too large. */
export function readDocumentText(document: WordDocument, request: TextRequest, maxBytes: number): Fields {
  const { maxChars = USUAL_CHARACTERS } = request
  if (!Number.isInteger(maxChars) || maxChars < 1 || maxChars > MOST_CHARACTERS) {
    const message = 'document.text.get maxChars must be an integer between 1 and 200000.'
    throw invalid(message, { path: 'maxChars' })
  }
  // The selection must come first: the scope is made from its ids, and the cursor is then resolved
  // to an index in it.
  const selected = selectedParagraphs(document, request.range)
  const scope = readScope(
    document,
    selected.map(({ id }) => id),
  )
  const hidden = sensitiveBlockIds(document)
  const blocks: Fields[] = []
  const encoder = new TextEncoder()
  let [characters, bytes] = [0, 0]
  let index = cursorStart(request, scope, selected)
  // The character limit is looked at between paragraphs, so the last one may go over it: with
  // maxChars 100 and paragraphs of 80 characters, a piece holds two of them and 160 characters.
  for (; index < selected.length && !(blocks.length > 0 && characters >= maxChars); index++) {
    const paragraph = selected[index]!
    const { id: blockId, styleId: style = 'Normal', numbering } = paragraph
    const text = hidden.has(blockId) ? redacted : paragraphText(paragraph)
    const marker = numbering?.format === 'bullet' ? '•' : numbering?.marker.trim()
    // Quotation marks and controls take more room than they have characters.
    const size = encoder.encode(JSON.stringify(text)).length + style.length + BLOCK_BYTES
    // The first block goes in whatever its size. Otherwise a paragraph larger than maxBytes would
    // give an empty piece whose cursor points at itself, and the caller would never get past it.
    if (blocks.length > 0 && bytes + size > maxBytes) break
    blocks.push({ blockId, style, ...(marker && { marker }), text })
    characters += text.length
    bytes += size
  }
  // The loop leaves the index at the first paragraph that wasn't taken. It is undefined at the end
  // of the selection, and both truncated and nextCursor follow from that.
  const next = selected[index]
  // Blocks whose text has an object placeholder. The drawings are searched only when there is one,
  // and the hint appears only if a drawing in such a block has text of its own.
  const holders = new Set(blocks.flatMap(({ blockId, text }) => (String(text).includes('\uFFFC') ? [blockId] : [])))
  const hasShapeTexts =
    holders.size > 0 &&
    drawings({ document, hidden }).some(
      ({ blockId, elements }) => holders.has(blockId) && elements.some(({ text }) => text),
    )
  return {
    blocks,
    total: selected.length,
    returned: blocks.length,
    characters,
    truncated: next !== undefined,
    ...(next && { nextCursor: JSON.stringify({ scope, blockId: next.id }) }),
    ...(hasShapeTexts && {
      hint: 'Shapes and text boxes stand as "\uFFFC" here, and hold text of their own: context.get with include: ["drawings"] gives it, drawing.element.update changes it.',
    }),
  }
}

/** The blocks of one section, page by page. */
export function readSectionBlocks(document: WordDocument, selector: SectionSelector, from = 0, limit = 50): Fields {
  const section = resolveSection(document, selector)
  const hidden = sensitiveBlockIds(document)
  const blocks = document.blocks.slice(section.start, section.end)
  const shown = blocks.slice(from, from + limit)
  const next = from + shown.length
  return {
    revision: document.revision,
    ...sectionSummary(section),
    total: blocks.length,
    from,
    returned: shown.length,
    ...(next < blocks.length && { nextFrom: next }),
    items: shown.map((block) => {
      const { id, type: kind } = block
      // A table gives its number of rows and no cell text, so it needs no redaction.
      if (block.type === 'table') return defined({ id, kind, key: block.clientKey, rows: block.rows.length })
      const text = hidden.has(id) ? redacted : blockText(block)
      return defined({ id, kind, text, styleId: block.type === 'paragraph' ? block.styleId : undefined })
    }),
  }
}

export interface HeaderFooterRequest {
  readonly sectionId?: string
  readonly kind: HeaderFooterKind
  readonly variant?: HeaderFooterVariant
}

/** One header or footer whole, as it is shown: an earlier section's where it is linked to that. */
export function readHeaderFooter(document: WordDocument, request: HeaderFooterRequest): Fields {
  // Without a sectionId the first section is read. A document that has no sections ends in the
  // same refusal as an unknown id.
  const { sectionId = document.sections[0]?.id, kind, variant = 'default' } = request
  const index = document.sections.findIndex(({ id }) => id === sectionId)
  const section = document.sections[index]
  if (!section) throw refusal('NotFound', 'Document section not found.', { path: 'sectionId' })
  const { text, content, format, linkedToPrevious } = resolveHeaderFooterVariant(
    document.sections,
    index,
    kind,
    variant,
  )
  // The text and content come from the resolved variant, perhaps an earlier section's, but the
  // page flags and page number settings are read from the requested section itself.
  const own = section[kind]
  // Hidden text has to go from both text and content, as the runs would repeat it. The answer
  // still says that something is present.
  const isHidden = repeatsHiddenText(document, content)
  return defined({
    sectionId: section.id,
    kind,
    variant,
    present: Boolean(text || content?.length || format),
    text: isHidden ? redacted : (text ?? ''),
    content: (isHidden ? undefined : content)?.map(({ runs, format: look, styleId, alignment, table }) =>
      defined({
        runs: runs.map((run) =>
          run.type === 'object'
            ? { type: 'object', kind: run.node.type, id: run.node.id }
            : defined({ ...run, revision: undefined, format: run.format && openFormat(run.format) }),
        ),
        format: look && openFormat(look),
        styleId,
        alignment,
        table: table && blockText(table),
      }),
    ),
    format: format && openFormat(format),
    differentFirstPage: own?.differentFirstPage ?? false,
    differentOddEven: own?.differentOddEven ?? false,
    linkedToPrevious,
    ...(kind === 'footer' && {
      includePageNumber: own?.includePageNumber ?? false,
      pageNumberFormat: own?.pageNumberFormat,
      pageNumberStart: own?.pageNumberStart,
    }),
  })
}
