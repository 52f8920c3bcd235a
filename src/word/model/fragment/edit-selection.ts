/*
 * Works out the positions and commands around moving, pasting and cutting a selection. For a move,
 * positionAfterDeletion translates the drop point, takeOutCommands completes the deletion, and
 * takenOut and behindText adapt the fragment to leaving one place and entering another. For
 * tables, selections are read as sets of row and cell ids, and tableCellGrid supplies the places
 * of cells, so that merged ones are counted by the columns they cover. The functions change
 * nothing themselves: they return new values, or undefined where there is no fitting place or
 * command.
 */
import type { ParagraphBlock, TableBlock } from '../records/block'
import type { DocxCommand } from '../commands'
import { tracksChanges, type WordDocument } from '../records/document'
import { isDeletion } from '../records/inline'
import type { TextRange, WordPosition, WordSelection } from '../records/position'
import { orderSelection } from '../text/selection'
import { tableCellGrid } from '../structure'
import { blockPlainText, createParagraph, inlineLength } from '../text/text'
import { findParagraph, findTable, findTopLevelBlock, locateBlock, paragraphsOf, walkInlineNodes } from '../text/walk'
import { cellIndexesOf, cutLinesOf } from '../references'
import type { ClipboardFragment } from './fragment'

/** Where a drop lands once the dragged text is gone; nothing when it lies inside that text. */
export function positionAfterDeletion(
  document: WordDocument,
  deleted: TextRange,
  position: WordPosition,
): WordPosition | undefined {
  const paragraphs = paragraphsOf(document)
  const indexOf = (blockId: string) => paragraphs.findIndex((paragraph) => paragraph.id === blockId)
  const at = indexOf(position.blockId)
  // All three paragraphs must exist before the selection is put in order, since a block that is
  // gone has no index to compare.
  if (at < 0 || indexOf(deleted.anchor.blockId) < 0 || indexOf(deleted.focus.blockId) < 0) return undefined
  const { start, end, startIndex, endIndex } = orderSelection(document, deleted)
  const isAfterStart = at > startIndex || (at === startIndex && position.offset >= start.offset)
  const isBeforeEnd = at < endIndex || (at === endIndex && position.offset <= end.offset)
  // Both edges count as inside: a drop exactly at the start or the end of the deleted text would
  // move nothing.
  if (isAfterStart && isBeforeEnd) return undefined
  // Only text behind the deletion in its last paragraph shifts. Places before it, or in other
  // paragraphs, keep their block and offset.
  if (at !== endIndex || position.offset <= end.offset) return position
  const offset = position.offset - end.offset
  // Tracked, only paragraphs that are new themselves are joined at once.
  const isNew = ({ markRevision }: ParagraphBlock) => markRevision?.type === 'insert'
  // Within one paragraph the slice is empty, so every() holds and the start's offset is used:
  // deleting 1 to 3 moves offset 5 to 1 + (5 - 3) = 3. If the paragraphs stay apart, the offset
  // counts from the beginning of the last one instead.
  const joins = !tracksChanges(document) || paragraphs.slice(startIndex, endIndex).every(isNew)
  return joins ? { blockId: start.blockId, offset: start.offset + offset } : { blockId: end.blockId, offset }
}

/**
 * Deletes text that goes elsewhere, as a fragment. What this takes along doesn't stay behind without its text, unless the
 * deletion is tracked and the text stays too.
 */
export function takeOutCommands(
  document: WordDocument,
  { blocks, comments = [], contentControls = [] }: ClipboardFragment,
  deletion: readonly DocxCommand[],
): readonly DocxCommand[] {
  // A tracked deletion leaves the text standing, so its bookmarks, comment anchors and controls
  // must stay with it.
  if (tracksChanges(document)) return deletion
  const taken = new Set(contentControls.map(({ inlineNodeId }) => inlineNodeId))
  const commented = new Set(comments.map(({ id }) => id))
  const carriedNodeIds: string[] = []
  // Gathers the nodes that the deletion is to take too: bookmarks that aren't one end of a range,
  // fields without length, anchors of comments in the fragment, text already marked as deleted,
  // and inline controls that go along.
  walkInlineNodes(blocks, (node) => {
    const isOwn =
      node.type === 'bookmark'
        ? (node.rangeRole ?? 'single') === 'single'
        : node.type === 'field' && !inlineLength([node])
    const isComment = node.type === 'commentAnchor' && commented.has(node.commentId)
    if (isOwn || isComment || isDeletion(node) || taken.has(node.id)) carriedNodeIds.push(node.id)
  })
  // Controls without an inline node stand around blocks. They are unwrapped ahead of the deletion,
  // while those blocks are still there.
  const around = contentControls.filter(({ inlineNodeId }) => inlineNodeId === undefined)
  return [
    ...around.map(({ id }): DocxCommand => ({ type: 'contentControl.unwrap', id })),
    ...deletion.map((command) => (command.type === 'text.delete' ? { ...command, carriedNodeIds } : command)),
  ]
}

/** A copied fragment on its way from its place: its formulas go on naming their cells. */
export function takenOut(document: WordDocument, fragment: ClipboardFragment): ClipboardFragment {
  // The place is meaningful only for cut rows and columns, so other fragments travel without it.
  const { place: _, ...rest } = fragment
  if (fragment.part !== 'rows' && fragment.part !== 'columns') return rest
  const piece = fragment.blocks.find((block) => block.type === 'table')
  // The copied table still has the id of its source, which is how the source is found again. This
  // must run before the table is cut.
  const table = piece && findTable(document, piece.id)
  const cut = table && cutLinesOf(table, tracksChanges(document))
  return cut ? { ...fragment, place: cellIndexesOf(table, piece.rows[0]!.cells[0]!.blocks[0]!.id)!, cut } : fragment
}

/** A fragment as it goes in at a place: whole paragraphs follow the one at whose end they are put. */
export function behindText(
  document: WordDocument,
  fragment: ClipboardFragment,
  { blockId, offset }: WordPosition,
): ClipboardFragment {
  const { blocks, hasEnd } = fragment
  // A fragment without an end of its own, or whose last block isn't a paragraph, goes in as it is.
  const target = hasEnd && blocks.at(-1)?.type === 'paragraph' ? findParagraph(document, blockId) : undefined
  if (!target || offset === 0 || offset < inlineLength(target.children)) return fragment
  // The last block moves, as an empty paragraph, to the front: "moved" and "" become "" and
  // "moved". The first block then closes the target paragraph instead of running on from its text.
  return { ...fragment, blocks: [createParagraph('pasted-start'), ...blocks.slice(0, -1)] }
}

/** Cells that make up whole rows come at a caret as rows, rather than over the words of the row that it is in. */
export function besideFilledRow(
  document: WordDocument,
  fragment: ClipboardFragment,
  { blockId }: WordPosition,
): ClipboardFragment {
  const piece = fragment.areRows ? fragment.blocks.find((block) => block.type === 'table') : undefined
  const table = piece && findTopLevelBlock(document, blockId)
  // Rows fit only a table of the same width. Otherwise the fragment stays as it was, to go in as
  // cells.
  if (!piece || table?.type !== 'table' || columnCountOf(table) !== columnCountOf(piece)) return fragment
  const here = tableCellGrid(table).find(({ cell }) => cell.blocks.some(({ id }) => id === blockId))
  const cells = here ? table.rows[here.rowIndex]!.cells : []
  // Blanks alone don't fill a row, so a row of empty-looking cells is written over.
  const isFilled = cells.some(({ blocks }) => blocks.some((block) => blockPlainText(block).trim() !== ''))
  return isFilled ? { ...fragment, part: 'rows' } : fragment
}

/**
 * columnEnd is inclusive, hence the 1: a cell that covers columns 0 to 2 makes three.
 */
const columnCountOf = (table: TableBlock) => Math.max(...tableCellGrid(table).map(({ columnEnd }) => columnEnd + 1))

/** Where a paste lands when it replaces the selection. */
export function selectionCollapsePoint(document: WordDocument, selection: WordSelection): WordPosition | undefined {
  const table = selection.kind === 'table' ? findTable(document, selection.anchor.blockId) : undefined
  // Without a table, the selection collapses to its earlier end, provided both of its paragraphs
  // are still there.
  if (!table) {
    const known = new Set(paragraphsOf(document).map((paragraph) => paragraph.id))
    const isThere = known.has(selection.anchor.blockId) && known.has(selection.focus.blockId)
    return isThere ? orderSelection(document, selection).start : undefined
  }
  // The search stays among the table's siblings, so a nested table collapses within its own cell.
  // The next paragraph is preferred, then the end of the nearest one before; with neither there is
  // no place.
  const { blocks, index } = locateBlock(document.blocks, table.id)!
  const after = blocks.slice(index + 1).find((block) => block.type === 'paragraph')
  if (after) return { blockId: after.id, offset: 0 }
  const before = blocks.slice(0, index).findLast((block) => block.type === 'paragraph')
  return before && { blockId: before.id, offset: inlineLength(before.children) }
}

/** The beginning of the first selected cell, where other cells are to go. */
export function selectedCellPoint(document: WordDocument, selection: WordSelection): WordPosition | undefined {
  const table = selection.kind === 'table' ? findTable(document, selection.anchor.blockId) : undefined
  const ids = new Set(selection.objectIds)
  // A chosen row stands for all its cells. The first hit in table order counts, whatever the order
  // of objectIds.
  const cell = table?.rows.flatMap((row) =>
    ids.has(row.id) ? row.cells : row.cells.filter(({ id }) => ids.has(id)),
  )[0]
  const paragraph = cell && paragraphsOf(cell)[0]
  return paragraph && { blockId: paragraph.id, offset: 0 }
}

/** The command that cuts whole rows, columns or the table; nothing when only contents are selected. */
export function tableDeleteCommand(document: WordDocument, selection: WordSelection): DocxCommand | undefined {
  const table = findTable(document, selection.anchor.blockId)
  if (!table) return undefined
  const tableId = table.id
  // The table's own id says nothing about which part is meant. If no other id is left, the whole
  // table is cut.
  const ids = new Set(selection.objectIds?.filter((id) => id !== tableId))
  const all: DocxCommand = { type: 'table.delete', tableId }
  if (ids.size === 0 || table.rows.every((row) => row.cells.every((cell) => ids.has(cell.id)))) return all

  const rowIds = table.rows.map((row) => row.id).filter((id) => ids.has(id))
  // Equal counts mean that every id is a row of this table. A mix of rows and cells goes on to the
  // columns, where row ids match no cell.
  if (rowIds.length === ids.size) {
    return rowIds.length === table.rows.length ? all : { type: 'table.row.delete', tableId, rowIds }
  }
  const { columnIndexes, width, isExact } = selectedColumns(table, ids)
  // Cells that don't make up whole columns give no command: in a table of ab over cd, b and d are
  // column 1, while a and d are none.
  if (columnIndexes.length === 0 || !isExact) return undefined
  return columnIndexes.length === width ? all : { type: 'table.column.delete', tableId, columnIndexes }
}

function selectedColumns(table: TableBlock, ids: ReadonlySet<string>) {
  const grid = tableCellGrid(table)
  const width = Math.max(table.columns?.length ?? 0, ...grid.map((entry) => entry.columnEnd + 1))
  // Finds the cell over a grid place, even if it starts in an earlier row or column.
  const covering = (row: number, column: number) =>
    grid.find(
      (entry) =>
        entry.rowIndex <= row && row <= entry.rowEndIndex && entry.columnStart <= column && column <= entry.columnEnd,
    )
  const found = new Set<string>()
  const columnIndexes = Array.from({ length: width }, (_, column) => column).filter((column) => {
    const cells = table.rows.map((_, row) => covering(row, column)?.cell.id)
    // A column counts only if each row has a chosen cell there; a gap in the grid rules it out.
    if (!cells.every((id) => id !== undefined && ids.has(id))) return false
    for (const id of cells) found.add(id!)
    return true
  })
  // Ids left over make the choice inexact: with a, b and d chosen, column 1 uses up b and d, but a
  // remains.
  return { columnIndexes, width, isExact: found.size === ids.size }
}
