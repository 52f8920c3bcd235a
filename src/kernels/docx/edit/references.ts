/*
 * Finds out which records kept beside the text (tracked changes, comments, notes, controls) blocks
 * still point to, and brings the lists of those records into line. The basis is one recursive walk
 * that gathers ids into four sets; dropping lost records compares these sets for the changed
 * blocks before and after, then checks what seems lost against the whole body before it filters
 * the lists. Recording goes the other way: it makes missing revision records out of the marks that
 * blocks carry. Both write to the edit they are given, while notes can also be dropped from a
 * plain document, which gives a new one.
 */
import {
  changesOfMark,
  childrenOf,
  type InlineNode,
  idsOfParagraphChanges,
  type MarkRevision,
  type TableRow,
  walkBlocks,
  type WordBlock,
  type WordDocument,
  type WordRevision,
} from '@/word/model'
import type { BodyDifference } from './difference'
import type { DocumentEdit } from './document-edit'

/** Records beside the text that nodes of the text point to, by kind and id. */
interface References {
  readonly revisions: Set<string>
  readonly comments: Set<string>
  /**
   * Footnotes and endnotes share this set, so an id in it doesn't tell which list holds the note.
   * That is why both lists are filtered by it.
   */
  readonly notes: Set<string>
  /**
   * Only controls round inline content get here. Those that cover blocks or rows are followed by
   * leaveLostControls.
   */
  readonly controls: Set<string>
}

type TablePart = Pick<TableRow, 'revision' | 'propertyRevision'>

const none = (): References => ({ revisions: new Set(), comments: new Set(), notes: new Set(), controls: new Set() })

/**
 * The same `found` goes down through cells and text boxes, so one call yields one result for all
 * depths. A call without it starts with fresh sets. Blocks other than paragraphs and tables add
 * nothing.
 */
function collect(blocks: readonly WordBlock[], found = none()): References {
  const addRevision = (one: { readonly id: string } | undefined) => one && found.revisions.add(one.id)
  const addMark = (mark: MarkRevision | undefined) => changesOfMark(mark).forEach(addRevision)
  for (const block of blocks) {
    if (block.type === 'paragraph') {
      for (const id of idsOfParagraphChanges(block)) found.revisions.add(id)
      collectInlines(block.children, found)
    } else if (block.type === 'table') {
      addRevision(block.propertyRevision)
      for (const row of block.rows) {
        addMark(row.revision)
        addRevision(row.propertyRevision)
        for (const cell of row.cells) {
          addMark(cell.revision)
          addRevision(cell.propertyRevision)
          collect(cell.blocks, found)
        }
      }
    }
  }
  return found
}

/** Ids of the tracked changes that blocks are marked with, down to those in their text boxes. */
export const changesIn = (blocks: readonly WordBlock[]): ReadonlySet<string> => collect(blocks).revisions

function collectInlines(nodes: readonly InlineNode[], found: References): void {
  for (const node of nodes) {
    if (node.type === 'revision') found.revisions.add(node.revisionId)
    else if (node.type === 'commentAnchor') found.comments.add(node.commentId)
    else if (node.type === 'footnoteReference') found.notes.add(node.footnoteId)
    else if (node.type === 'endnoteReference') found.notes.add(node.endnoteId)
    else if (node.type === 'inlineGroup' && node.contentControlId !== undefined)
      found.controls.add(node.contentControlId)
    // Text boxes hold blocks, not inline nodes, so the walk goes back to collect here, with the
    // same sets.
    if (node.type === 'inlineDrawing') for (const { textBlocks = [] } of node.elements) collect(textBlocks, found)
    const children = childrenOf(node)
    if (children) collectInlines(children, found)
  }
}

/**
 * Keeps records of tracked changes that came with blocks and their text boxes, as those do that are edited apart, and those
 * that somebody steps back to after others have changed the same table.
 */
export function recordChanges(
  edit: DocumentEdit,
  blocks: readonly WordBlock[],
  place: Pick<WordRevision, 'headerFooter'> = {},
): void {
  // Grows with each record made, so a change that marks several places gets one record, with the
  // facts of the first place visited. If r1 marks runs in paragraphs p1 and p2, its record names
  // p1.
  const known = new Set(edit.get('revisions').map(({ id }) => id))
  const made: WordRevision[] = []
  const add = (
    change: Pick<WordRevision, 'id' | 'author' | 'date' | 'move'> | undefined,
    facts: Pick<WordRevision, 'type' | 'blockId' | 'paragraphMark' | 'paragraphFormat' | 'table'>,
  ) => {
    if (!change || known.has(change.id)) return
    known.add(change.id)
    const { id, author, date, move } = change
    // An unknown author or date is left out altogether, not written as a member that is undefined.
    const by = { ...(author !== undefined && { author }), ...(date !== undefined && { date }), ...(move && { move }) }
    made.push({ id, ...by, ...facts, ...place, status: 'pending' })
  }
  const record = (block: WordBlock) => {
    const { id: blockId } = block
    if (block.type === 'table') {
      // This `place` hides the outer one: it names the row and cell, while `add` still puts the
      // header or footer into the record.
      const addPart = ({ revision, propertyRevision }: TablePart, place: { rowId?: string; cellId?: string }) => {
        const table = { tableId: blockId, ...place }
        for (const one of changesOfMark(revision)) add(one, { type: one.type, blockId, table })
        add(propertyRevision, { type: 'format', table: { ...table, property: true } })
      }
      addPart({ propertyRevision: block.propertyRevision }, {})
      for (const row of block.rows) {
        addPart(row, { rowId: row.id })
        for (const cell of row.cells) addPart(cell, { rowId: row.id, cellId: cell.id })
      }
    }
    if (block.type !== 'paragraph') return
    add(block.propertyRevision, { type: 'format', blockId, paragraphFormat: true })
    const visit = (nodes: readonly InlineNode[]) => {
      for (const node of nodes) {
        // The node names its change by `revisionId`, which has to stand in as `id`, since that is
        // what `add` looks up and stores.
        if (node.type === 'revision') add({ ...node, id: node.revisionId }, { type: node.changeType, blockId })
        if (node.type === 'inlineDrawing')
          for (const { textBlocks = [] } of node.elements) walkBlocks(textBlocks, record)
        visit(childrenOf(node) ?? [])
      }
    }
    visit(block.children)
    add(block.markFormatRevision, { type: 'format', blockId, paragraphFormat: true })
    for (const one of changesOfMark(block.markRevision)) add(one, { type: one.type, blockId, paragraphMark: true })
  }
  walkBlocks(blocks, record)
  // The list is set only when something was made. Otherwise it stays the same object, which
  // dropLostRecords and madeForNothing rely on to see that no revision has changed.
  if (made.length > 0) edit.set('revisions', [...edit.get('revisions'), ...made])
}

const KINDS = ['revisions', 'comments', 'notes', 'controls'] as const

/** Tracked changes that a command has begun and then found nothing to mark with. */
function madeForNothing(edit: DocumentEdit, before: readonly WordRevision[], marked: ReadonlySet<string>): string[] {
  const now = edit.get('revisions')
  if (now === before) return []
  // Records are compared as objects, not by id, so one that was replaced during the transaction
  // counts as new, too. The later search of the whole body keeps it if its mark still stands
  // somewhere.
  const known = new Set(before)
  // Changes of sections, notes, headers and footers have their marks outside of the body, so a
  // missing mark there proves nothing.
  const isInText = ({ section, note, headerFooter }: WordRevision) => !section && !note && !headerFooter
  return now.filter((one) => !known.has(one) && isInText(one) && !marked.has(one.id)).map((one) => one.id)
}

/** Changed blocks without the rows that their tables had before: one letter doesn't lead through a whole table. */
function withoutKnownRows({ before, blocks }: BodyDifference): Pick<BodyDifference, 'before' | 'blocks'> {
  // Rows are compared as objects: one that an edit didn't touch is the same object on both sides,
  // so nothing in it can be lost. With 100 rows and one of them edited, 99 are shared and each
  // side keeps a single row to search.
  const rowsOf = (all: readonly WordBlock[]) =>
    new Set(all.flatMap((block) => (block.type === 'table' ? block.rows : [])))
  const [old, next] = [rowsOf(before), rowsOf(blocks)]
  if (old.size === 0 || next.size === 0) return { before, blocks }
  const without = (all: readonly WordBlock[], known: ReturnType<typeof rowsOf>) =>
    all.map((block) =>
      block.type === 'table' ? { ...block, rows: block.rows.filter((row) => !known.has(row)) } : block,
    )
  return { before: without(before, next), blocks: without(blocks, old) }
}

/**
 * Drops changes, comments, notes and inline controls whose place in the text is gone. The whole document is searched only
 * when a changed block has lost one.
 */
export function dropLostRecords(
  edit: DocumentEdit,
  difference: BodyDifference,
  /** The tracked changes and comments before the transaction. */
  { revisions, comments }: Pick<WordDocument, 'revisions' | 'comments'>,
): void {
  // Without earlier blocks there are no old ids to lose, and the same revisions list means that no
  // change was begun in vain.
  if (difference.before.length === 0 && revisions === edit.get('revisions')) return
  const { blocks, before } = withoutKnownRows(difference)
  // Has to come before the early return below, as a control may lose its rows or blocks though no
  // inline record is gone.
  leaveLostControls(edit, before, blocks)
  const old = collect(before)
  const next = collect(blocks)
  const lost = none()
  let hasLost = false
  for (const kind of KINDS) {
    // What is found here is only suspected. If the changed blocks had comments c1 and c2 and now
    // have c2, c1 is noted, though its anchor may just have moved to another block.
    for (const id of old[kind]) {
      if (next[kind].has(id)) continue
      lost[kind].add(id)
      hasLost = true
    }
  }
  for (const id of madeForNothing(edit, revisions, next.revisions)) {
    lost.revisions.add(id)
    hasLost = true
  }
  // Older comments are covered by the comparison above. One added since then was never in the old
  // blocks, so it has to be looked for by itself.
  const known = new Set(comments.map(({ id }) => id))
  for (const { id } of edit.get('comments')) {
    // Its text went in the same transaction.
    if (known.has(id) || next.comments.has(id)) continue
    lost.comments.add(id)
    hasLost = true
  }
  if (!hasLost) return
  // The costly walk through the whole body, reached only with something suspected. Each id that it
  // still finds is taken off the lost ones again.
  const left = collect(edit.blocks.blocks)
  for (const kind of KINDS) for (const id of left[kind]) lost[kind].delete(id)
  // What was changed inside a note goes with it.
  for (const { id, note } of edit.get('revisions')) if (note && lost.notes.has(note.noteId)) lost.revisions.add(id)
  // Comments inside a lost note go with it. The bodies have to be read now, before the filters
  // below take the notes out.
  for (const { id, body = [] } of lost.notes.size > 0 ? [...edit.get('footnotes'), ...edit.get('endnotes')] : []) {
    if (!lost.notes.has(id)) continue
    for (const { comments = [] } of body.flatMap(({ runs }) => runs)) for (const one of comments) lost.comments.add(one)
  }
  // Not a pure test: each record that it turns down is also reported as affected.
  const isKept = (ids: ReadonlySet<string>) => (one: { readonly id: string }) => {
    if (ids.has(one.id)) edit.affected.add(one.id)
    return !ids.has(one.id)
  }
  const filter = <Key extends 'revisions' | 'comments' | 'footnotes' | 'endnotes' | 'contentControls'>(
    key: Key,
    ids: ReadonlySet<string>,
  ) => {
    const records: readonly { readonly id: string }[] = edit.get(key)
    // A list without a lost record isn't set at all, so it stays the same object.
    if (ids.size > 0 && records.some((one) => ids.has(one.id))) {
      edit.set(key, records.filter(isKept(ids)) as unknown as WordDocument[Key])
    }
  }
  // Runs while the lost controls are still in the list, before the filters below.
  for (const control of edit.get('contentControls')) if (lost.controls.has(control.id)) edit.checkRemoval(control)
  filter('revisions', lost.revisions)
  filter('comments', lost.comments)
  filter('footnotes', lost.notes)
  filter('endnotes', lost.notes)
  filter('contentControls', lost.controls)
}

/** Blocks and rows inside tables go without a word; the controls that cover them must follow. */
function leaveLostControls(edit: DocumentEdit, before: readonly WordBlock[], blocks: readonly WordBlock[]): void {
  if (edit.get('contentControls').length === 0) return
  const left = idsInside(blocks)
  // A block that left the changed ones but still has a position in the document has only moved, so
  // its controls keep it.
  const lost = [...idsInside(before)].filter((id) => !left.has(id) && edit.blocks.positionOf(id) === undefined)
  if (lost.length > 0) edit.leaveControls(new Set(lost))
}

/**
 * Gathers the ids of blocks and rows through nested tables. Cells give no id of their own, and
 * text boxes aren't entered.
 */
function idsInside(blocks: readonly WordBlock[], ids = new Set<string>()): Set<string> {
  for (const block of blocks) {
    ids.add(block.id)
    if (block.type !== 'table') continue
    for (const row of block.rows) {
      ids.add(row.id)
      for (const cell of row.cells) idsInside(cell.blocks, ids)
    }
  }
  return ids
}

/** The document without notes that nothing in its text refers to. */
export function withoutLostNotes(document: WordDocument): WordDocument {
  const { notes } = collect(document.blocks)
  const isUsed = ({ id }: { readonly id: string }) => notes.has(id)
  const { footnotes, endnotes } = document
  // When each note is in use, the caller gets the same object back, not a copy.
  if (footnotes.every(isUsed) && endnotes.every(isUsed)) return document
  return { ...document, footnotes: footnotes.filter(isUsed), endnotes: endnotes.filter(isUsed) }
}
