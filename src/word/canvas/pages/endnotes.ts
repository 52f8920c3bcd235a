import {
  noteReferencesOf,
  noteSettings,
  type ParagraphBlock,
  resolveParagraphFormats,
  seenNoteReferences,
  type WordBlock,
  type WordDocument,
  type WordSection,
} from '@/word/model'
import {
  currentFontEpoch,
  type LayoutPage,
  type LayoutPiece,
  noteBlocksOf,
  noteSeparatorParagraphs,
  type PaginationOptions,
  type SeparatorPart,
  separatorsOf,
  WordPaginator,
} from '@/word/layout'

export interface PlacedEndnote {
  readonly noteId: string
  readonly block: LayoutPiece
  /** The note begins here. */
  readonly first: boolean
}

export interface EndnoteParts {
  readonly endnotes: readonly PlacedEndnote[]
  readonly endnoteSeparator: readonly LayoutPiece[]
  /** The notes of the page before go on. */
  readonly endnotesContinued?: boolean
  /** Below the notes, where they go on on the next page. */
  readonly endnoteNotice?: readonly ParagraphBlock[]
}

/** What a canvas shows of a page beside its text. */
export interface CanvasPage extends LayoutPage, Partial<EndnoteParts> {}

/** Notes that stand together, before the block with this index or at the end of the document. */
interface EndnoteGroup {
  readonly before?: number
  readonly noteIds: readonly string[]
}

const referencedEndnotes = (block: WordBlock): string[] =>
  noteReferencesOf(block).flatMap((node) => (node.type === 'endnoteReference' ? [node.endnoteId] : []))

/** Notes whose marks a view of the tracked changes leaves out. */
function unseenEndnotes({ blocks, revisions }: WordDocument, view: string): ReadonlySet<string> {
  const unseen = new Set<string>()
  if (revisions.length === 0) return unseen
  for (const block of blocks) for (const id of referencedEndnotes(block)) unseen.add(id)
  for (const block of blocks)
    for (const node of seenNoteReferences(block, view))
      if (node.type === 'endnoteReference') unseen.delete(node.endnoteId)
  return unseen
}

/** Sections may hold their notes at their end; all others come at the end of the document. */
function endnoteGroups(
  document: WordDocument,
  { view = 'print', revisions = 'final' }: PaginationOptions,
): EndnoteGroup[] {
  const unseen = unseenEndnotes(document, revisions)
  const known = document.endnotes.flatMap(({ id }) => (unseen.has(id) ? [] : [id]))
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

/** Space after the page's last paragraph, which the text's height doesn't hold. Points. */
function spaceBelowText({ blocks }: LayoutPage, { styles }: WordDocument): number {
  const last = blocks.findLast(({ type }) => type !== 'sectionBreak')
  return last?.type === 'paragraph' ? (resolveParagraphFormats(styles, last).paragraphFormat.spaceAfterPt ?? 0) : 0
}

/** What the endnotes of a page are laid out with. Equal ones give equal pages. */
interface EndnoteSources {
  readonly section: WordSection
  readonly noteIds: readonly string[]
  /** Points that the text and its footnotes take, and the space below them. */
  readonly usedPt: number
  readonly belowPt: number
}

/** Sheets with nothing but endnotes. Room for the text is left on the first. */
function layoutSheets(
  paginator: WordPaginator,
  { section, noteIds, usedPt, belowPt }: EndnoteSources,
  document: WordDocument,
  options: PaginationOptions,
): readonly EndnoteParts[] {
  const owners = new Map<string, { readonly noteId: string; readonly first: boolean }>()
  const notes = noteIds.flatMap((noteId) => {
    const note = document.endnotes.find(({ id }) => id === noteId)
    const blocks = note ? noteBlocksOf(note, 'endnote') : []
    for (const [index, { id }] of blocks.entries()) owners.set(id, { noteId, first: index === 0 })
    return blocks
  })
  const separators = separatorsOf(document.settings, 'endnote')
  const part = (name: SeparatorPart) => noteSeparatorParagraphs('endnote', name, separators[name])
  const separator = part('separator').map((one, index): ParagraphBlock => {
    const spaceBeforePt = Math.max(belowPt, one.format.spaceBeforePt ?? 0)
    return { ...one, format: { ...one.format, keepWithNext: true, ...(index === 0 && { spaceBeforePt }) } }
  })
  const spacer: ParagraphBlock = {
    id: SPACER,
    type: 'paragraph',
    children: [],
    format: { spaceBeforePt: 0, spaceAfterPt: 0, widowControl: false },
    lineHeightRule: { rule: 'exact', pt: Math.max(1, usedPt) },
  }
  const { columnCount: _, columnTracks: __, ...frame } = section
  const sources = { ...document, sections: [frame], footnotes: [], blocks: [spacer, ...separator, ...notes] }
  const isPrint = options.view !== 'web'
  const notice = isPrint ? part('continuationNotice') : []
  const head = isPrint ? part('continuationSeparator') : []
  const layOut = (noticePages: number) =>
    paginator.paginate(sources, { ...options, continuation: { head, notice, noticePages } })
  let sheets = layOut(0)
  // The notice takes room on all pages but the last one, which may make one more.
  for (let pages = 0; notice.length > 0 && sheets.length > pages + 1;) {
    pages = sheets.length - 1
    sheets = layOut(pages)
  }
  return sheets.map(({ blocks }, index) => ({
    endnotes: blocks.flatMap((piece): PlacedEndnote[] => {
      const owner = owners.get(piece.id)
      if (!owner) return []
      return [{ noteId: owner.noteId, first: owner.first && !piece.__layoutStartOffset, block: piece }]
    }),
    endnoteSeparator: blocks.filter(({ id }) => id !== SPACER && !owners.has(id)),
    ...(index > 0 && { endnotesContinued: true }),
    ...(index < sheets.length - 1 && notice.length > 0 && { endnoteNotice: notice }),
  }))
}

/** The page with its endnotes below the text, and the pages that they fill after it. */
function endnotePages(page: LayoutPage, sheets: readonly EndnoteParts[]): CanvasPage[] {
  const { footnotes: _, footnoteCarry: __, sectionBands: ___, columnFrames: ____, ...rest } = page
  return sheets.map((parts, index): CanvasPage => {
    if (index === 0) return { ...page, ...parts }
    const own = { id: `${page.id}-endnotes-${index}`, index: page.index + index }
    return { ...rest, ...parts, ...own, blocks: [], estimatedContentHeightPx: 0 }
  })
}

/** Lays out the endnotes of one page, again only when something of them changes. */
function createPageEndnotes() {
  const paginator = new WordPaginator()
  let basis: readonly unknown[] = []
  let sheets: readonly EndnoteParts[] = []
  let known: { readonly page: LayoutPage; readonly pages: readonly CanvasPage[] } | undefined

  return function pagesOf(
    page: LayoutPage,
    noteIds: readonly string[],
    document: WordDocument,
    options: PaginationOptions,
  ): readonly CanvasPage[] {
    const usedPt = ((page.estimatedContentHeightPx + (page.footnoteHeightPx ?? 0)) * 72) / 96
    const sources = { section: page.section, noteIds, usedPt, belowPt: spaceBelowText(page, document) }
    const { endnotes, styles, settings } = document
    const next = [page.section, noteIds.join(), usedPt, sources.belowPt, endnotes, styles, settings, options]
    const isSame = next.every((one, index) => one === basis[index]) && currentFontEpoch() === basis.at(-1)
    if (!isSame) sheets = layoutSheets(paginator, sources, document, options)
    basis = [...next, currentFontEpoch()]
    if (!isSame || known?.page !== page) known = { page, pages: endnotePages(page, sheets) }
    return known.pages
  }
}

/** Puts the endnotes of a document on its pages, and pages for them between. Keeps what it made for equal pages. */
export function createEndnotePlacer() {
  const endnotesOf = new Map<number, ReturnType<typeof createPageEndnotes>>()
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
    for (const { before, noteIds } of endnoteGroups(document, options)) {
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
      const pagesOf = endnotesOf.get(index) ?? createPageEndnotes()
      endnotesOf.set(index, pagesOf)
      for (const one of pagesOf(page, noteIds, document, options))
        placed.push(one.index === placed.length ? one : { ...one, index: placed.length })
    }
    known = { basis, pages: placed }
    return placed
  }
}
