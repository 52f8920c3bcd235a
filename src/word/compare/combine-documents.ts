/*
 * Merges two copies of a Word document that both carry pending changes, and builds the result on
 * the second copy. Body blocks are grouped into units and aligned; matching units are combined,
 * and what only one copy has is marked as an insertion or a deletion. Tables go through the same
 * steps by column, row and cell, and cells lead back into the block merge. Headers, footers and
 * notes are then compared run by run, and comments and bookmarks are carried over last, because
 * they need the map from the first copy's block ids to those of the result. Marking goes through
 * one shared comparison, whose records become the added revisions.
 */
import {
  blockText,
  finalMarkupRuns,
  type HeaderFooterMarkup,
  type InlineNode,
  mapParagraphs,
  type MarkRevision,
  type ParagraphBlock,
  type RichTextParagraph,
  type TableBlock,
  type TableCell,
  type TableRow,
  type WordBlock,
  type WordDocument,
  type WordNote,
  type WordSection,
} from '@/word/model'
import { type CommonChanges, findCommonChanges } from './common-changes'
import { alignItems } from './align-items'
import { beginComparison } from './begin-comparison'
import { type BlockComparison, BlockRedline } from './block-redline'
import { withComments, withReferredBookmarks } from './carry-comments'
import { withColumnsOfBoth } from './combine-columns'
import { combineParagraphs } from './combine-paragraphs'
import { withOwnClauses } from './own-clauses'
import type { ChangePlace } from './change-marks'
import { sameNotes } from './merge-surroundings'
import { contentBefore } from './pending-changes'
import { isStruck, SettledBlocks, type Unit } from './settled-blocks'
import { combineRuns, variants } from './run-redline'
import { type ComparisonOptions, wholeScope } from './scope'
import { inSections } from './section-order'
import { similarity, textOf } from './tokens'

export interface CombinedDocument {
  /** The revised document with the pending changes of both, each by whom made it. */
  readonly document: WordDocument
  /** How many changes were added to those that it had. */
  readonly added: number
}

/**
 * Joins the tracked changes that two people made in their copies of one document. To accept them all gives what both
 * wanted; to refuse them all gives what both began with.
 */
export function combineDocuments(
  original: WordDocument,
  revised: WordDocument,
  options: ComparisonOptions = {},
  nextId?: () => string,
): CombinedDocument {
  // The false comes last so that no option of the caller can turn moves on. A part of the scope
  // that the caller leaves out keeps its value from wholeScope.
  const scope = { ...wholeScope, ...options.comparisonScope, moves: false }
  const { comparison, marks, originals } = beginComparison(original, revised, scope, options, nextId)
  // Here theirs stands for the first argument and ours for the second, on which the result is
  // built. Both calls read the untouched blocks, so neither depends on what the other returned.
  const theirs = withOwnClauses(original.blocks, revised.blocks, comparison.tokensOf)
  const ours = withOwnClauses(revised.blocks, original.blocks, comparison.tokensOf)
  const common = findCommonChanges(theirs, ours, comparison.tokensOf)
  const combination = new BlockCombination(comparison, common)
  const blocks = combination.run(theirs, ours)
  let document = combination.redline.neighbours.fill({ ...originals.document, blocks })
  // Changes in headers, footers and notes need a block to be placed at, and all of them use the
  // first paragraph of the combined body. Without a paragraph this is undefined, and the id of the
  // section or note takes its place.
  const first = blocks.find((block) => block.type === 'paragraph')?.id
  if (scope.headersFooters) {
    document = { ...document, sections: combineSections(comparison, original.sections, revised.sections, first) }
  }
  if (scope.footnotesEndnotes) {
    const combined = (kind: 'footnote' | 'endnote') => {
      const key = `${kind}s` as const
      const notes = combineNotes(comparison, kind, original[key], revised[key], first)
      // combineNotes gives back exactly one note for each revised note, so the slice adds the
      // notes that the document holds beyond those. With 3 revised notes and 5 in the document,
      // the last 2 are kept after the combined ones.
      return [...notes, ...document[key].slice(revised[key].length)]
    }
    document = { ...document, footnotes: combined('footnote'), endnotes: combined('endnote') }
  }
  // Where both maps know an id, the place from the combination wins, because later entries of a
  // Map replace earlier ones. Build this only after the blocks are combined, since run fills
  // redline.places.
  const places = new Map([...originals.copies, ...combination.redline.places])
  if (scope.comments) document = withComments(original, document, places)
  document = withReferredBookmarks(original, originals.controls.addTo(document), places)
  // Read at the end, when body, headers and notes have made their marks. Taken together with the
  // revisions that the second copy already had, these are the records that the new marks refer to.
  const { records } = marks
  return { document: { ...document, revisions: [...revised.revisions, ...records] }, added: records.length }
}

/**
 * One instance serves the whole body. Cells with more than a single paragraph call run again on
 * the same instance, so places and settled state are shared between the outer blocks and those
 * nested in tables.
 */
class BlockCombination {
  readonly redline: BlockRedline
  private readonly settled: SettledBlocks

  constructor(
    private readonly comparison: BlockComparison,
    private readonly common: CommonChanges | undefined,
  ) {
    this.redline = new BlockRedline(comparison)
    this.settled = new SettledBlocks(comparison, common)
  }

  run(originals: readonly WordBlock[], reviseds: readonly WordBlock[]): readonly WordBlock[] {
    const { common, settled } = this
    const [before, after] = settled.units(originals, reviseds)
    // Gathers the blocks of the result that do not come from the revised copy as they stand there.
    // Their ids decide at the end what counts as a copy when sections are ordered and neighbours
    // joined.
    const copies = new Set<WordBlock>()
    const news = [after.first, ...after.units.flatMap(({ inside, added }) => [...inside.values(), added])].flat()
    // New blocks of the revised copy by identity, including those inside units and before the
    // first one. If two have the same identity, the later one is kept.
    const known = new Map(news.map((block) => [identityOf(block), block]))
    // Picks the new blocks of the original copy that still have to be copied. It also has an
    // effect: for a block that is in both copies it notes the revised block as its place, so that
    // references to it can still be followed.
    const missing = (blocks: readonly WordBlock[]) =>
      blocks.filter((block) => {
        const same = known.get(identityOf(block))
        if (same) this.redline.notePlaces(block, same)
        return !same && !common?.isStruck(block)
      })
    const copied = (blocks: readonly WordBlock[]) => {
      for (const block of blocks) copies.add(block)
      return blocks
    }
    const steps = alignItems<Unit>(before.units, after.units, {
      keyOf: (unit) => settled.keyOf(unit),
      likeness: (a, b) => settled.likeness(a, b),
    })
    const blocks = steps.flatMap((step): readonly WordBlock[] => {
      if (step.kind === 'inserted') {
        // The other copy has accepted already that it goes.
        if (step.revised.blocks.every(isStruck)) return [...step.revised.blocks, ...step.revised.added]
        // The unit is marked as one insertion, so insertion marks already inside it are dissolved
        // first. The blocks under inside and added are returned as they are.
        const own = step.revised.blocks.flatMap((block) => [
          this.redline.markBlock(withoutNewMarks(block), 'insert'),
          ...(step.revised.inside.get(block) ?? []),
        ])
        return [...own, ...step.revised.added]
      }
      if (step.kind === 'removed') {
        // If the unit was struck already in the original copy, the revised one has merely accepted
        // that, and nothing is marked. New blocks that stood in or after it are still copied, as
        // their author's insertions.
        const isGone = step.original.blocks.every(isStruck)
        const gone = step.original.blocks.flatMap((block) => [
          ...(isGone ? [] : this.removed(block)),
          ...this.addedCopies(missing(step.original.inside.get(block) ?? [])),
        ])
        return copied([...gone, ...this.addedCopies(missing(step.original.added))])
      }
      const { original, revised } = step
      // Has to come before the blocks in between are placed: combineParagraphs receives
      // redline.places here, and the lookup below reads from it where an original paragraph ended
      // up.
      const pair = this.pair(original.blocks, revised.blocks)
      for (const block of pair) if (!revised.blocks.some(({ id }) => id === block.id)) copies.add(block)
      const between = new Map<WordBlock, readonly WordBlock[]>()
      // Queues blocks behind one block of the pair, or behind the last one if no place was found.
      // Repeated calls append, so the original's copies, put first, precede the revised copy's own
      // blocks at the same spot.
      const put = (after: WordBlock | undefined, added: readonly WordBlock[]) => {
        const place = after ?? pair.at(-1)!
        between.set(place, [...(between.get(place) ?? []), ...added])
      }
      for (const [before, added] of original.inside) {
        const id = this.redline.places.get(before.id)
        const after = pair.find((block) => block.id === id)
        put(after, copied(this.addedCopies(missing(added))))
      }
      for (const [before, added] of revised.inside) {
        // A paragraph may by now be several pieces, so the last piece with its end mark is
        // preferred. A paragraph without such a mark is found by its id.
        const after = pair.findLast((block) => hasEndOf(block, before)) ?? pair.find(({ id }) => id === before.id)
        put(after, added)
      }
      const all = pair.flatMap((block) => [block, ...(between.get(block) ?? [])])
      return [...all, ...copied(this.addedCopies(missing(original.added))), ...revised.added]
    })
    // New blocks that stand before the first unit belong to no step and would be lost if they were
    // not put in front here.
    const all = [...copied(this.addedCopies(missing(before.first))), ...after.first, ...blocks]
    const ids = new Set([...copies].map(({ id }) => id))
    const isCopy = ({ id }: WordBlock) => ids.has(id)
    return this.redline.neighbours.join(inSections(this.comparison, all, isCopy), isCopy)
  }

  /**
   * Combines two matched units, judging their kind by the first block of each. Kinds that differ,
   * kinds other than paragraph and table, and tables outside the scope give the revised blocks
   * back unchanged.
   */
  private pair(originals: readonly WordBlock[], reviseds: readonly WordBlock[]): readonly WordBlock[] {
    const [original, revised] = [originals[0]!, reviseds[0]!]
    if (original.type === 'paragraph' && revised.type === 'paragraph') {
      // The cast relies on a unit that starts with a paragraph holding nothing but paragraphs.
      const [before, after] = [originals, reviseds] as readonly (readonly ParagraphBlock[])[]
      const known = { author: this.settled.authorOf(revised), common: this.common }
      return combineParagraphs(this.comparison, before!, after!, this.redline.places, known)
    }
    if (original.type !== 'table' || revised.type !== 'table' || !this.comparison.scope.tables) return reviseds
    return [this.table(original, revised)]
  }

  private table(first: TableBlock, second: TableBlock): TableBlock {
    const { marks, originals, tokensOf } = this.comparison
    // Struck words count too, so that a column can be recognised by its text even if one copy has
    // deleted it.
    const wordsOf = ({ blocks }: TableCell) =>
      mapParagraphs(blocks, withDeletedText).flatMap((block) =>
        block.type === 'paragraph' ? tokensOf(block.children) : [],
      )
    const columns = withColumnsOfBoth(first, second, wordsOf, () => marks.freeId(`word-combined-cell-${marks.next()}`))
    const { original, revised } = columns
    const changes = new Map<string, MarkRevision>()
    /** All cells of a column that came or went are one change. */
    const changeOf = (of: MarkRevision, rowId: string, { id: cellId, blocks }: TableCell) => {
      const place = { blockId: blocks[0]!.id, table: { tableId: revised.id, rowId, cellId } }
      // The first cell makes the record and the others find it under the id of the source
      // revision. Three cells that share one deletion thus yield one change, placed at the first
      // of them, and the count of added changes rises by 1.
      const change = changes.get(of.id) ?? marks.by(of, () => marks.mark(of.type, place))
      changes.set(of.id, change)
      return change
    }
    const cellOf = (before: TableCell, after: TableCell, rowId: string): TableCell => {
      // Empty cells are the fillers that give both tables the same columns. A filler on the
      // original side means that only the revised table has the column, so its cell stays; a
      // filler on the revised side gets the original's content.
      if (columns.empty.has(before)) return after
      if (columns.empty.has(after)) return this.newCell(before, after, changeOf(before.revision!, rowId, after))
      if (before.revision?.type === 'insert' && after.revision?.type === 'insert') {
        this.settled.settleCell(before, before.revision.author)
        this.settled.settleCell(after, after.revision.author)
      }
      // The original copy struck this cell and the revised one has no mark on it, so the deletion
      // is carried over and the contents are combined within it.
      const isGone = before.revision?.type === 'delete' && !after.revision
      const revision = isGone ? changeOf(before.revision!, rowId, after) : undefined
      const isOneText = [before, after].every(
        ({ blocks: [first, ...rest] }) => !rest.length && first?.type === 'paragraph',
      )
      // Two single paragraphs go straight to pair, which skips alignment: they are combined with
      // each other however few words they share. Anything longer is aligned by run.
      const combine = () => this[isOneText ? 'pair' : 'run'](before.blocks, after.blocks)
      const blocks = revision ? marks.within(revision, combine) : combine()
      // Handing back the same object matters: row and table compare by reference, and a table in
      // which nothing changed is returned as it was.
      const isSame = blocks.length === after.blocks.length && blocks.every((one, index) => one === after.blocks[index])
      return isSame && !revision ? after : { ...after, blocks, ...(revision && { revision }) }
    }
    this.settled.settleRows(original.rows, revised.rows)
    const isNew = (row: TableRow) => this.settled.isNewRow(row)
    const rowsBefore = (rows: readonly TableRow[]) => rows.filter((row) => !isNew(row))
    /** New rows by the row that they follow. */
    const newRows = (rows: readonly TableRow[]) => {
      // For the rows A, n1, n2, B, n3, with n for new, this gives A the rows n1 and n2, and B the
      // row n3. New rows ahead of any old one are kept under undefined.
      const found = new Map<TableRow | undefined, TableRow[]>()
      let last: TableRow | undefined
      for (const row of rows) {
        if (isNew(row)) found.set(last, [...(found.get(last) ?? []), row])
        else last = row
      }
      return found
    }
    // The keys are the row objects themselves, so the rows that are aligned below must be these
    // same objects and not copies of them.
    const [ours, theirs] = [newRows(revised.rows), newRows(original.rows)]
    const rowIdentity = ({ revision, cells }: TableRow) =>
      JSON.stringify([revision?.author, revision?.date, cells.map(({ blocks }) => blocks.map(blockText))])
    const known = new Map([...ours.values()].flat().map((row) => [rowIdentity(row), row]))
    const copiesAfter = (row: TableRow | undefined) =>
      (theirs.get(row) ?? []).flatMap((one) => {
        const same = known.get(rowIdentity(one))
        const blocksOf = ({ cells }: TableRow) => cells.flatMap(({ blocks }) => blocks)
        // Pairing by position works because equal identities list the same texts cell by cell,
        // which means equally many blocks in both rows.
        if (same) for (const [at, block] of blocksOf(one).entries()) this.redline.notePlaces(block, blocksOf(same)[at]!)
        if (same || this.common?.hasStruck(one.revision)) return []
        const copy = originals.row(one)
        return marks.by(one.revision!, () => this.redline.markRow(revised, copy, 'insert'))
      })
    // The number of cells is part of the key and a condition for likeness, because cells are later
    // paired by index. Rows of equal width get at least 0.1: a similarity of 0 becomes 0.1, while
    // 0.4 stays 0.4.
    const steps = alignItems<TableRow>(rowsBefore(original.rows), rowsBefore(revised.rows), {
      keyOf: (row) => `${row.cells.length} ${textOf(this.settled.rowTokens(row))}`,
      likeness: (a, b) =>
        a.cells.length === b.cells.length
          ? Math.max(0.1, similarity(this.settled.rowTokens(a), this.settled.rowTokens(b)))
          : undefined,
    })
    const rows = steps.flatMap((step): readonly TableRow[] => {
      // The other copy may have accepted already that a struck row goes.
      if (step.kind === 'removed') {
        const isStruckThere = step.original.revision?.type === 'delete'
        const gone = isStruckThere ? [] : [this.redline.markRow(revised, originals.row(step.original), 'delete')]
        return [...gone, ...copiesAfter(step.original)]
      }
      const more = ours.get(step.revised) ?? []
      if (step.kind === 'inserted') {
        const isStruckHere = step.revised.revision?.type === 'delete'
        return [isStruckHere ? step.revised : this.redline.markRow(revised, step.revised, 'insert'), ...more]
      }
      // The order is the same as for blocks: the combined row, then copies of the original's new
      // rows, then the revised copy's own new rows.
      return [this.row(revised, step.original, step.revised, cellOf), ...copiesAfter(step.original), ...more]
    })
    const all = [...copiesAfter(undefined), ...(ours.get(undefined) ?? []), ...rows]
    const isSame = all.length === revised.rows.length && all.every((row, index) => row === revised.rows[index])
    return isSame ? revised : { ...revised, rows: all }
  }

  /** The cell of a column that only the original copy has, in the place that was made for it. */
  private newCell(cell: TableCell, place: TableCell, revision: MarkRevision): TableCell {
    const { marks, originals } = this.comparison
    const insert = (block: WordBlock) => {
      const copy = withoutMarks(originals.block(block))
      // The cell says that they are new; only text is marked besides.
      return withoutMarks(this.redline.markBlock(copy, 'insert'))
    }
    // The marks are made in the name of whoever added the column and within the one change that
    // covers all its cells.
    const blocks = marks.by(revision, () => marks.within(revision, () => cell.blocks.map(insert)))
    return { ...place, blocks, revision }
  }

  private row(
    table: TableBlock,
    original: TableRow,
    revised: TableRow,
    cellOf: (before: TableCell, after: TableCell, rowId: string) => TableCell,
  ): TableRow {
    const { marks } = this.comparison
    // Kept as a function because, for a struck row, the cells must be combined within the row's
    // deletion, which has to exist first.
    const combined = () => revised.cells.map((cell, index) => cellOf(original.cells[index]!, cell, revised.id))
    // The row's own mark changes only if the original struck it and the revised row has none.
    // Otherwise only the cells are combined, and the same row object is returned if none of them
    // changed.
    if (original.revision?.type !== 'delete' || revised.revision) {
      const cells = combined()
      return cells.every((cell, index) => cell === revised.cells[index]) ? revised : { ...revised, cells }
    }
    const first = revised.cells.flatMap((cell) => cell.blocks).find((block) => block.type === 'paragraph')
    const place = { blockId: first?.id ?? table.id, table: { tableId: table.id, rowId: revised.id } }
    const revision = marks.by(original.revision, () => marks.mark('delete', place))
    return { ...revised, cells: marks.within(revision, combined), revision }
  }

  /** What only the original copy had before its changes. */
  private removed(block: WordBlock): readonly WordBlock[] {
    // Blocks of other kinds leave no trace in the result when only the original copy has them.
    if (block.type !== 'paragraph' && block.type !== 'table') return []
    if (block.type === 'paragraph') return this.removedParagraph(block)
    const copy = this.comparison.originals.block(mapParagraphs([block], withDeletedText)[0]!)
    return [this.redline.markBlock(withoutMarks(copy), 'delete')]
  }

  /** What somebody wrote into it stays: nobody else has seen that yet. */
  private removedParagraph(paragraph: ParagraphBlock): readonly WordBlock[] {
    // First the text without the pending changes is struck as a whole; then the paragraph with its
    // changes is combined with that. If "b" was inserted after "a", "a" ends up struck and "b"
    // remains as its author's insertion.
    const before = { ...paragraph, children: contentBefore(paragraph.children) }
    const copy = withoutMarks(this.comparison.originals.block(before))
    const struck = this.redline.markBlock(copy, 'delete') as ParagraphBlock
    return combineParagraphs(this.comparison, [paragraph], [struck], this.redline.places)
  }

  private addedCopies(blocks: readonly WordBlock[]): readonly WordBlock[] {
    return blocks.map((block) => {
      const copy = withoutMarks(this.comparison.originals.block(block))
      // For a table the first row's revision stands for the whole. A block without such a mark
      // leads to an empty object, so no author is named for it.
      const by = block.type === 'table' ? block.rows[0]?.revision : block.type === 'paragraph' && block.markRevision
      return this.comparison.marks.by(by || {}, () => this.redline.markBlock(copy, 'insert'))
    })
  }
}

/** Whether a paragraph has the new end of another one, which may have been cut into several since. */
function hasEndOf(block: WordBlock, other: WordBlock): boolean {
  // Without the check for undefined, two paragraphs that both lack an end mark would count as
  // having the same end.
  const end = other.type === 'paragraph' ? other.markRevision?.id : undefined
  return end !== undefined && block.type === 'paragraph' && block.markRevision?.id === end
}

/** Equal for a new block that is in both copies because one was made of the other. */
function identityOf(block: WordBlock): string {
  const by = block.type === 'table' ? block.rows[0]?.revision : block.type === 'paragraph' && block.markRevision
  // Blocks count as the same if type, author, date and text all agree. Kinds without a mark of
  // this sort are compared by type and text alone.
  return JSON.stringify([block.type, by && by.author, by && by.date, blockText(block)])
}

/** Deleted text as if it were still there. */
function withDeletedText(paragraph: ParagraphBlock): ParagraphBlock {
  const restored = (nodes: readonly InlineNode[]): readonly InlineNode[] =>
    nodes.flatMap((node): readonly InlineNode[] => {
      // Revision nodes are replaced by their content at any depth, while other nodes with children
      // are rebuilt around theirs. The text "a", a deleted "b" and "c" becomes three plain
      // neighbours.
      if (!('children' in node)) return [node]
      const children = restored(node.children)
      return node.type === 'revision' ? children : [{ ...node, children } as InlineNode]
    })
  return { ...paragraph, children: restored(paragraph.children) }
}

/**
 * Takes the marks off paragraphs and table rows, down through nested tables, so that a copy can be
 * marked afresh. Revisions among a paragraph's inline children are left alone.
 */
function withoutMarks(block: WordBlock): WordBlock {
  if (block.type === 'paragraph') {
    const { markRevision: _, markFormatRevision: __, propertyRevision: ___, ...rest } = block
    return rest
  }
  if (block.type !== 'table') return block
  const rows = block.rows.map((marked) => {
    const { revision: _, ...row } = marked
    return { ...row, cells: row.cells.map((cell) => ({ ...cell, blocks: cell.blocks.map(withoutMarks) })) }
  })
  return { ...block, rows }
}

/** New text that becomes part of a larger new piece. What was deleted stays so. */
function withoutNewMarks(block: WordBlock): WordBlock {
  const plain = (nodes: readonly InlineNode[]): readonly InlineNode[] =>
    nodes.flatMap((node): readonly InlineNode[] => {
      // With "a", an inserted "b" and a deleted "c", the result is "a", "b" and the deletion of
      // "c" untouched. Only insertions are opened up, and others nested in them are opened as
      // well.
      if (node.type === 'revision') return node.changeType === 'insert' ? plain(node.children) : [node]
      return 'children' in node ? [{ ...node, children: plain(node.children) } as InlineNode] : [node]
    })
  return mapParagraphs([block], (paragraph) => ({ ...paragraph, children: plain(paragraph.children) }))[0]!
}

function combineSections(
  comparison: BlockComparison,
  originals: readonly WordSection[],
  reviseds: readonly WordSection[],
  blockId: string | undefined,
): readonly WordSection[] {
  // Sections are paired by their index. One that has no counterpart in the original copy is
  // returned as it is.
  return reviseds.map((section, index) => {
    let next = section
    for (const part of ['header', 'footer'] as const) {
      for (const [slot, key] of Object.entries(variants)) {
        const before = originals[index]?.[part]?.[key]
        const after = section[part]?.[key]
        const place = { blockId: blockId ?? section.id, headerFooter: { sectionId: section.id, part, slot } }
        const lines = after?.map((line, at): HeaderFooterMarkup => {
          const other = before?.[at]
          // Lines are paired by position too. A line with no partner, or where either side has a
          // table, keeps the revised form.
          if (!other || other.table || line.table) return line
          const markup = combineRuns(comparison, other.markup ?? other.runs, line.markup ?? line.runs, place)
          // The runs are derived from the markup, so both must be replaced together. Without a
          // result from combineRuns the same line object stays, which the check for changes below
          // relies on.
          return markup ? { ...line, runs: finalMarkupRuns(markup), markup } : line
        })
        // Lines beyond the revised count are candidates for copying: with 2 lines here and 3
        // there, only the third is looked at. If the revised section lacks this variant, all of
        // them are.
        const added = before?.slice(after?.length ?? 0).flatMap((line) => newLine(comparison, line, place)) ?? []
        if (added.length > 0 || lines?.some((line, at) => line !== after![at]))
          next = { ...next, [part]: { ...next[part], [key]: [...(lines ?? []), ...added] } }
      }
    }
    return next
  })
}

/** A line that only the original's header has, if it is new there. */
function newLine(
  comparison: BlockComparison,
  added: HeaderFooterMarkup,
  place: ChangePlace,
): readonly HeaderFooterMarkup[] {
  const { markup: changed = [], partPath: _, controls: __, changes: ___, table, ...line } = added
  // A line with any text that is not an insertion was not wholly written in that copy, so it is
  // not brought over. The length check is needed because every is true for an empty list.
  const isNew = !table && changed.length > 0 && changed.every(({ revision }) => revision?.type === 'insert')
  const markup = isNew ? combineRuns(comparison, changed, [], place) : undefined
  return markup ? [{ ...line, runs: finalMarkupRuns(markup), markup }] : []
}

function combineNotes(
  comparison: BlockComparison,
  kind: 'footnote' | 'endnote',
  originals: readonly WordNote[],
  reviseds: readonly WordNote[],
  blockId: string | undefined,
): readonly WordNote[] {
  const theirs = sameNotes(reviseds, originals)
  return reviseds.map((note) => {
    const other = theirs.get(note)
    // A note without a counterpart, or without a body on either side, has nothing to compare and
    // stays the same object.
    if (!other?.body || !note.body) return note
    const place = { blockId: blockId ?? note.id, note: { kind, noteId: note.id } }
    const body = note.body.map((line, at): RichTextParagraph => {
      const runs = combineRuns(comparison, other.body![at]?.runs ?? [], line.runs, place)
      return runs ? { ...line, runs } : line
    })
    if (body.every((line, at) => line === note.body![at])) return note
    // The plain text must follow the new body, leaving out deleted runs: "a", a deleted "b" and
    // "c" give "ac". Lines are joined by a line break.
    const textOf = ({ runs }: RichTextParagraph) =>
      runs.map(({ text, revision }) => (revision?.type === 'delete' ? '' : text)).join('')
    return { ...note, body, text: body.map(textOf).join('\n') }
  })
}
