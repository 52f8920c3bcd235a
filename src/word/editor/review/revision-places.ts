/*
 * Tells where tracked changes stand in the text, and which of them touch a given paragraph.
 * findPlaces walks the sections, blocks, inline nodes, notes, headers and footers in reading order
 * and records a place for each revision id it meets. A Map keeps the order in which keys were
 * added, so the same result gives inTextOrder its ranks. The walk has two ways to name a place:
 * the paragraph being read, or one handed down as around for blocks outside of the flow.
 * revisionsAt and changesByStyle read the document directly and don't use these places.
 */
import { type LayoutPage, noteParagraphs } from '@/word/layout'
import {
  changesOfMark,
  childrenOf,
  findTable,
  headerFooterVariant,
  idsOfParagraphChanges,
  type HeaderFooterVariant,
  type HeaderFooterVariantContent,
  type InlineNode,
  type MarkupRevision,
  type ParagraphBlock,
  type ParagraphChanges,
  paragraphsOf,
  resolveHeaderFooterVariant,
  type TableBlock,
  walkNodes,
  type WordBlock,
  type WordDocument,
  type WordRevision,
  type WordSection,
} from '@/word/model'

/** Where a tracked change begins in the body. */
export interface RevisionPlace {
  /**
   * For a change in a header, the paragraph at which the section begins; for one in a note, the
   * paragraph with the mark.
   */
  readonly blockId: string
  /** The note's mark in the text, for changes inside a note. */
  readonly referenceId?: string
  /** The note's paragraph that it lies in, as pages draw it. */
  readonly noteBlockId?: string
  /** It lies in a header or footer of the section that begins here. */
  readonly running?: RunningPart
}

export interface RunningPart {
  readonly part: 'header' | 'footer'
  readonly variant: HeaderFooterVariant
  /**
   * pageWithRunning compares this by identity, so it has to be the document's own list, not a
   * copy.
   */
  readonly content: HeaderFooterVariantContent['content']
}

type Places = ReadonlyMap<string, RevisionPlace>
/**
 * Kept by the document object: an edited document has to be a new object, or it gets the old
 * places.
 */
const known = new WeakMap<WordDocument, Places>()

/** All changes in the order of the text. A header's changes stand before its section, a note's at its mark. */
export function revisionPlaces(document: WordDocument): Places {
  let places = known.get(document)
  if (!places) known.set(document, (places = findPlaces(document)))
  return places
}

function findPlaces(document: WordDocument): Places {
  const places = new Map<string, RevisionPlace>()
  const add = (revision: { readonly id: string } | undefined, place: RevisionPlace) => {
    // The first place wins, so a change in several pieces stays where it begins.
    if (revision && !places.has(revision.id)) places.set(revision.id, place)
  }
  const notes = {
    footnote: new Map(document.footnotes.map((note) => [note.id, note])),
    endnote: new Map(document.endnotes.map((note) => [note.id, note])),
  }
  const addLine = (
    runs: readonly { readonly revision?: MarkupRevision }[],
    changes: ParagraphChanges = {},
    place: RevisionPlace,
  ) => {
    // The mark stands at the end of a paragraph, so its changes follow those of the runs.
    add(changes.propertyRevision, place)
    for (const { revision } of runs) add(revision, place)
    add(changes.markFormatRevision, place)
    for (const mark of changesOfMark(changes.markRevision)) add(mark, place)
  }
  const addNote = (kind: keyof typeof notes, noteId: string, place: RevisionPlace) => {
    const note = notes[kind].get(noteId)
    for (const [index, { runs, changes }] of note?.body?.entries() ?? []) {
      // The line's position in the body finds the paragraph that the layout makes of it.
      addLine(runs, changes, { ...place, noteBlockId: noteParagraphs(note!, kind)[index]!.id })
    }
  }
  const visitInlines = (nodes: readonly InlineNode[], blockId: string) => {
    for (const node of nodes) {
      // A change is added before what lies in it, so the outer one of two comes first.
      if (node.type === 'revision') add({ id: node.revisionId }, { blockId })
      else if (node.type === 'footnoteReference') {
        addNote('footnote', node.footnoteId, { blockId, referenceId: node.id })
      } else if (node.type === 'endnoteReference') addNote('endnote', node.endnoteId, { blockId, referenceId: node.id })
      else if (node.type === 'inlineDrawing') {
        // A text box has no place in the flow: its changes get the paragraph that holds the
        // drawing.
        for (const { textBlocks = [] } of node.elements) visitBlocks(textBlocks, { blockId })
      }
      visitInlines(childrenOf(node) ?? [], blockId)
    }
  }
  const visitTable = (table: TableBlock, around?: RevisionPlace) => {
    const firstOf = (blocks: readonly WordBlock[]) => around ?? placeOf(paragraphsOf({ blocks })[0])
    const first = firstOf([table])
    if (first) add(table.propertyRevision, first)
    for (const row of table.rows) {
      // A row without paragraphs takes the table's first one, and a cell without any takes its
      // row's. If the whole table has none, its changes get no place.
      const rowPlace = firstOf(row.cells.flatMap(({ blocks }) => blocks)) ?? first
      if (rowPlace)
        for (const revision of [...changesOfMark(row.revision), row.propertyRevision]) add(revision, rowPlace)
      for (const cell of row.cells) {
        const place = firstOf(cell.blocks) ?? rowPlace
        if (place) for (const revision of [...changesOfMark(cell.revision), cell.propertyRevision]) add(revision, place)
        // Not the cell's place: paragraphs of the body are to be found under their own ids.
        visitBlocks(cell.blocks, around)
      }
    }
  }
  /** `around` is the place of everything in blocks that don't stand in the body. */
  function visitBlocks(blocks: readonly WordBlock[], around?: RevisionPlace) {
    for (const block of blocks) {
      if (block.type === 'table') visitTable(block, around)
      if (block.type !== 'paragraph') continue
      const place = around ?? { blockId: block.id }
      add(block.propertyRevision, place)
      if (around) for (const id of revisionsIn(block.children)) add({ id }, around)
      else visitInlines(block.children, block.id)
      add(block.markFormatRevision, place)
      for (const mark of changesOfMark(block.markRevision)) add(mark, place)
    }
  }
  const addRunning = (section: WordSection, { blockId }: RevisionPlace) => {
    for (const part of ['header', 'footer'] as const) {
      for (const variant of ['default', 'first', 'even'] as const) {
        const { content } = headerFooterVariant(section[part], variant)
        const place = { blockId, running: { part, variant, content } }
        for (const { markup = [], table, changes } of content ?? []) {
          addLine(markup, changes, place)
          if (table) visitBlocks([table], place)
        }
      }
    }
  }
  const { blocks, sections } = document
  const paragraphAfter = (index: number): RevisionPlace | undefined => {
    // Goes on past blocks in which there is no paragraph.
    for (let at = index; at < blocks.length; at++) {
      const [first] = paragraphsOf({ blocks: [blocks[at]!] })
      if (first) return placeOf(first)
    }
    return undefined
  }
  const begin = (section: WordSection | undefined, index: number) => {
    const place = section && paragraphAfter(index)
    if (!place) return
    add(section.propertyRevision, place)
    addRunning(section, place)
  }
  begin(sections[0], 0)
  for (const [index, block] of blocks.entries()) {
    // A break carries the section that follows it, so that one begins at the next block.
    if (block.type === 'sectionBreak')
      begin(
        sections.find(({ id }) => id === block.section.id),
        index + 1,
      )
    else visitBlocks([block])
  }
  return places
}

/** The first page that shows a header or footer. Its section may begin with another one, and later ones may take it over. */
export function pageWithRunning(
  { blocks, sections }: WordDocument,
  { part, variant, content }: RunningPart,
  pages: readonly LayoutPage[],
): { readonly pageId: string; readonly blockId: string } | undefined {
  const page = pages.find(({ section, headerFooterVariants }) => {
    if (headerFooterVariants[part] !== variant) return false
    const index = sections.findIndex(({ id }) => id === section.id)
    // Compared by identity: two headers with equal text are still different ones.
    return resolveHeaderFooterVariant(sections, index, part, variant).content === content
  })
  // The block at the end index is part of the page, hence the added 1. A page without a paragraph
  // gives undefined.
  const [first] = page ? paragraphsOf({ blocks: blocks.slice(page.sourceStartIndex, page.sourceEndIndex + 1) }) : []
  return first && { pageId: page!.id, blockId: first.id }
}

const placeOf = (paragraph: ParagraphBlock | undefined) => paragraph && { blockId: paragraph.id }

function revisionsIn(nodes: readonly InlineNode[]): string[] {
  return nodes.flatMap((node) => [
    ...(node.type === 'revision' ? [node.revisionId] : []),
    ...revisionsIn(childrenOf(node) ?? []),
  ])
}

/** Changes in the order of the text; those without a place come last. */
export function inTextOrder(document: WordDocument, revisions: readonly WordRevision[]): readonly WordRevision[] {
  const ranks = new Map([...revisionPlaces(document).keys()].map((id, index) => [id, index]))
  // Changes without a place share one rank, and as the sort is stable they keep their order.
  const rankOf = ({ id }: WordRevision) => ranks.get(id) ?? ranks.size
  return revisions.toSorted((a, b) => rankOf(a) - rankOf(b))
}

export interface RevisionsAtParagraph {
  /** Text in it, by the ids of its changes. */
  readonly inText: ReadonlySet<string>
  /** Changes of the paragraph as a whole, and of the row or cell that it lies in. */
  readonly whole: ReadonlySet<string>
}

/** The changes that a paragraph has a part in. */
export function revisionsAt(
  document: WordDocument,
  paragraph: ParagraphBlock,
  pending: readonly WordRevision[],
): RevisionsAtParagraph {
  const whole = new Set(idsOfParagraphChanges(paragraph))
  const add = (...revisions: readonly ({ readonly id: string } | undefined)[]) => {
    for (const revision of revisions) if (revision) whole.add(revision.id)
  }
  // Just the tables that a pending change names are searched, each of them once.
  for (const tableId of new Set(pending.flatMap(({ table }) => (table ? [table.tableId] : [])))) {
    const table = findTable(document, tableId)
    for (const row of table?.rows ?? []) {
      // The search goes into nested tables, so a paragraph there also belongs to the row and cell
      // around its table.
      const cell = row.cells.find(({ blocks }) => holds(blocks, paragraph.id))
      if (!cell) continue
      add(...changesOfMark(cell.revision), ...changesOfMark(row.revision))
      add(cell.propertyRevision, row.propertyRevision, table!.propertyRevision)
    }
  }
  return { inText: new Set(revisionsIn(paragraph.children)), whole }
}

/** The changes that one choice of a style made: to the paragraphs, and to letters that had looks of their own. */
export function changesByStyle(document: WordDocument, { id, type, author, date }: WordRevision): readonly string[] {
  // Without a date two undefined ones would seem equal and join unrelated changes.
  if (type !== 'format' || date === undefined) return [id]
  const choices = paragraphsOf(document).flatMap(({ propertyRevision: style, styleId, children }) => {
    // After the date has matched, style is known to exist. A paragraph whose style stayed the same
    // took no part in the choice.
    if (style?.author !== author || style?.date !== date || style.previousStyleId === styleId) return []
    const letters: string[] = []
    walkNodes(children, (node) => {
      const isSame = node.type === 'revision' && node.changeType === 'format'
      if (isSame && node.author === author && node.date === date) letters.push(node.revisionId)
    })
    return [[style.id, ...letters]]
  })
  // The style's change comes first in each group and serves as its key. If the id is in none,
  // style is undefined, no group matches and the result is the id alone.
  const style = choices.find((ids) => ids.includes(id))?.[0]
  // With the groups [s, a] and [s, b], asking for a gives a, s, b.
  return [...new Set([id, ...choices.flatMap((ids) => (ids[0] === style ? ids : []))])]
}

const holds = (blocks: readonly WordBlock[], id: string): boolean =>
  blocks.some(
    (block) =>
      block.id === id ||
      (block.type === 'table' && block.rows.some((row) => row.cells.some((cell) => holds(cell.blocks, id)))),
  )
