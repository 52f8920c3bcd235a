import type { ParagraphBlock, WordBlock, WordDocument, WordSection } from '@/word/model'
import {
  type LayoutPage,
  type LayoutPiece,
  noteParagraphs,
  noteReferencesOf,
  noteSeparatorParagraphs,
  noteSettings,
  type PaginationOptions,
  separatorsOf,
  WordPaginator,
} from '@/word/layout'

export interface PlacedEndnote {
  readonly noteId: string
  readonly paragraph: LayoutPiece<ParagraphBlock>
  /** The note begins here. */
  readonly first: boolean
}

/** What a canvas shows of a page beside its text. */
export interface CanvasPage extends LayoutPage {
  readonly endnotes?: readonly PlacedEndnote[]
  readonly endnoteSeparator?: readonly LayoutPiece[]
}

/** Notes that stand together, before the block with this index or at the end of the document. */
interface EndnoteGroup {
  readonly before?: number
  readonly noteIds: readonly string[]
}

const referencedEndnotes = (block: WordBlock): string[] =>
  noteReferencesOf(block).flatMap((node) => (node.type === 'endnoteReference' ? [node.endnoteId] : []))

/** Sections may hold their notes at their end; all others come at the end of the document. */
export function endnoteGroups(document: WordDocument, view: 'print' | 'web'): EndnoteGroup[] {
  const known = document.endnotes.map(({ id }) => id)
  if (view === 'web') return [{ noteIds: known }]
  const groups: EndnoteGroup[] = []
  const placed = new Set<string>()
  let collected = new Set<string>()
  let sectionIndex = 0
  for (const [index, block] of document.blocks.entries()) {
    if (block.type !== 'sectionBreak') {
      for (const id of referencedEndnotes(block)) collected.add(id)
      continue
    }
    const section = document.sections[sectionIndex++]
    const isAtEnd = noteSettings(document, section, 'endnote').position === 'sectEnd'
    if (!isAtEnd || section?.suppressEndnotes || block.section.sectionType === 'continuous') continue
    const noteIds = known.filter((id) => collected.has(id) && !placed.has(id))
    for (const id of noteIds) placed.add(id)
    if (noteIds.length > 0) groups.push({ before: index, noteIds })
    collected = new Set()
  }
  const rest = known.filter((id) => !placed.has(id))
  if (rest.length > 0) groups.push({ noteIds: rest })
  return groups
}

const SPACER = 'word-layout-endnote-body-space'

/** The page with its endnotes below the text, and the pages that they fill after it. */
function layoutEndnotePages(
  paginator: WordPaginator,
  page: LayoutPage,
  noteIds: readonly string[],
  document: WordDocument,
  options: PaginationOptions,
): CanvasPage[] {
  const owners = new Map<string, { readonly noteId: string; readonly first: boolean }>()
  const notes = noteIds.flatMap((noteId) => {
    const note = document.endnotes.find(({ id }) => id === noteId)
    const paragraphs = note ? noteParagraphs(note, 'endnote') : []
    for (const [index, { id }] of paragraphs.entries()) owners.set(id, { noteId, first: index === 0 })
    return paragraphs
  })
  const separators = separatorsOf(document.settings, 'endnote')
  const separator = noteSeparatorParagraphs('endnote', 'separator', separators.separator)
  const usedPt = ((page.estimatedContentHeightPx + (page.footnoteHeightPx ?? 0)) * 72) / 96
  const spacer: ParagraphBlock = {
    id: SPACER,
    type: 'paragraph',
    children: [],
    format: { spaceBeforePt: 0, spaceAfterPt: 0, widowControl: false },
    lineHeightRule: { rule: 'exact', pt: Math.max(1, usedPt) },
  }
  const { columnCount: _, columnTracks: __, header, footer, ...frame } = page.section
  const section: WordSection = { ...frame, ...(header && { header }), ...(footer && { footer }) }
  const sheets = paginator.paginate(
    {
      ...document,
      sections: [section],
      footnotes: [],
      blocks: [
        spacer,
        ...separator.map((one) => ({ ...one, format: { ...one.format, keepWithNext: true } })),
        ...notes,
      ],
    },
    options,
  )
  return sheets.map((sheet, index): CanvasPage => {
    const endnotes = sheet.blocks.flatMap((piece): PlacedEndnote[] => {
      const owner = owners.get(piece.id)
      if (!owner || piece.type !== 'paragraph') return []
      return [{ noteId: owner.noteId, first: owner.first && !piece.__layoutStartOffset, paragraph: piece }]
    })
    const own = sheet.blocks.filter(({ id }) => id !== SPACER && !owners.has(id))
    const continued = noteSeparatorParagraphs('endnote', 'continuationSeparator', separators.continuationSeparator)
    const isContinued = index > 0 && own.length === 0
    const parts = { endnotes, endnoteSeparator: isContinued ? continued : own }
    if (index === 0) return { ...page, ...parts }
    const { footnotes: ___, footnoteCarry: ____, sectionBands: _____, columnFrames: ______, ...rest } = page
    return { ...rest, ...parts, blocks: [], id: `${page.id}-endnotes-${index}`, estimatedContentHeightPx: 0 }
  })
}

/** Puts the endnotes of a document on its pages, and pages for them between. Keeps what it made for equal pages. */
export function createEndnotePlacer() {
  const paginators = new Map<number, WordPaginator>()
  let known: { readonly basis: readonly unknown[]; readonly pages: readonly CanvasPage[] } | undefined

  return function placeEndnotes(
    pages: readonly LayoutPage[],
    document: WordDocument,
    options: PaginationOptions,
  ): readonly CanvasPage[] {
    if (pages.length === 0 || document.endnotes.length === 0) return pages
    const basis = [pages, document.endnotes, options]
    if (known?.basis.every((one, index) => one === basis[index])) return known.pages
    const byPage = new Map<number, string[]>()
    for (const { before, noteIds } of endnoteGroups(document, options.view ?? 'print')) {
      const next = before === undefined ? -1 : pages.findIndex(({ sourceStartIndex }) => sourceStartIndex >= before)
      const index = next < 0 ? pages.length - 1 : Math.max(0, next - 1)
      byPage.set(index, [...(byPage.get(index) ?? []), ...noteIds])
    }
    const placed: CanvasPage[] = []
    for (const [index, page] of pages.entries()) {
      const noteIds = byPage.get(index)
      if (!noteIds) {
        placed.push(page.index === placed.length ? page : { ...page, index: placed.length })
        continue
      }
      const paginator = paginators.get(index) ?? new WordPaginator()
      paginators.set(index, paginator)
      for (const one of layoutEndnotePages(paginator, page, noteIds, document, options)) {
        placed.push({ ...one, index: placed.length })
      }
    }
    known = { basis, pages: placed }
    return placed
  }
}
