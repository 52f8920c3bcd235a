import {
  type CellPlace,
  type ClipboardFragment,
  coversColumn,
  coversRow,
  inlineLength,
  type ParagraphBlock,
  paragraphsOf,
  type TableBlock,
  TableDraft,
  twipsOf,
  type WordBlock,
  type WordPosition,
} from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { textWidthAt } from '../edit/text-width'
import { insertContent } from './insert-blocks'
import { tableCommands } from './tables'
import { deleteRange } from './delete-range'

/** Where rows or columns can stand without parting cells that are merged. */
function edgeBefore(
  places: readonly CellPlace[],
  at: number,
  from: 'row' | 'column',
  length: 'rows' | 'columns',
): number {
  const crossing = places.find((place) => place[from] < at && place[from] + place[length] > at)
  return crossing ? edgeBefore(places, crossing[from], from, length) : at
}

/** A pasted piece of a table as new rows or columns before the cell at a place. */
function insertLines(
  edit: DocumentEdit,
  table: TableBlock,
  cell: CellPlace,
  piece: TableBlock,
  part: 'rows' | 'columns',
) {
  const width = textWidthAt(edit, table.id)
  const [draft, lines] = [new TableDraft(table, width), new TableDraft(piece, width)]
  const { places, rows, widths } = draft
  if (part === 'rows') {
    if (lines.columnCount !== draft.columnCount) return false
    const at = edgeBefore(places, cell.row, 'row', 'rows')
    for (const place of places) if (place.row >= at) place.row += lines.rows.length
    rows.splice(at, 0, ...lines.rows)
    places.push(...lines.places.map((place) => ({ ...place, row: place.row + at })))
  } else {
    if (lines.rows.length !== rows.length) return false
    const total = draft.widthOf({ column: 0, columns: draft.columnCount })
    const added = lines.widthOf({ column: 0, columns: lines.columnCount })
    const at = edgeBefore(places, cell.column, 'column', 'columns')
    for (const place of places) if (place.column >= at) place.column += lines.columnCount
    widths.splice(at, 0, ...lines.widths)
    places.push(...lines.places.map((place) => ({ ...place, column: place.column + at })))
    // A table that became narrower when they were cut is as wide again. Others get no wider than the text, or the table
    // that they come from.
    draft.stretch(Math.min(total + added, Math.max(total, width, twipsOf(piece.width) ?? 0)))
  }
  edit.replace(draft.toTable())
  return true
}

/** Rows that come right behind a table as wide go on with it. */
function appendRows(edit: DocumentEdit, blockId: string, piece: TableBlock): boolean {
  const list = edit.listOf(blockId)
  const table = list[list.findIndex(({ id }) => id === blockId) - 1]
  if (table?.type !== 'table') return false
  edit.checkBlocks([table.id])
  const width = textWidthAt(edit, table.id)
  const [draft, lines] = [new TableDraft(table, width), new TableDraft(rowsFor(edit, table, piece), width)]
  if (lines.columnCount !== draft.columnCount) return false
  const end = draft.rows.length
  draft.rows.push(...lines.rows)
  draft.places.push(...lines.places.map((place) => ({ ...place, row: place.row + end })))
  edit.replace(draft.toTable())
  edit.select(blockId, 0)
  return true
}

/** A piece of a table as it comes into another: tracked, its rows are new there. */
const rowsFor = (edit: DocumentEdit, { id }: TableBlock, piece: TableBlock): TableBlock =>
  edit.isTracked ? (edit.asInserted([{ ...piece, id }])[0] as TableBlock) : piece

/** The contents of pasted cells take the place of those from a cell on. */
function fillCells(
  edit: DocumentEdit,
  tableId: string,
  first: CellPlace,
  piece: TableBlock,
  isWhole: (paragraph: ParagraphBlock) => boolean,
): boolean {
  const given = new TableDraft(piece, 0)
  const draftOf = () => new TableDraft(edit.table(tableId), textWidthAt(edit, tableId))
  const draft = draftOf()
  if (first.column + given.columnCount > draft.columnCount) return false
  const missing = first.row + given.rows.length - draft.rows.length
  if (missing > 0) {
    const afterRowId = draft.rows.at(-1)!.row.id
    tableCommands['table.row.insert'](edit, { type: 'table.row.insert', tableId, afterRowId, count: missing })
  }
  const { places } = draftOf()
  for (const { cell, row, column } of given.places) {
    const target = places.find((one) => coversRow(one, first.row + row) && coversColumn(one, first.column + column))
    const paragraphs = target ? paragraphsOf(target.cell) : []
    const [start, end] = [paragraphs[0], paragraphs.at(-1)]
    if (!start || !end) continue
    const at = { blockId: start.id, offset: 0 }
    deleteRange(edit, { anchor: at, focus: { blockId: end.id, offset: inlineLength(end.children) } })
    insertContent(edit, at, cell.blocks, isWhole)
  }
  return true
}

/** Puts a piece of a table into another: whole rows and columns as such, other cells into those that are there. */
export function insertCells(
  edit: DocumentEdit,
  at: WordPosition,
  part: Exclude<ClipboardFragment['part'], 'table' | undefined>,
  blocks: readonly WordBlock[],
  isWhole: (paragraph: ParagraphBlock) => boolean,
): boolean {
  const piece = blocks.find((block) => block.type === 'table')
  if (piece && part === 'rows' && at.offset === 0 && appendRows(edit, at.blockId, piece)) return true
  const { table, cell: here } = edit.cellAround(at.blockId) ?? {}
  if (!piece || !table) return false
  edit.checkBlocks([table.id])
  const [only, ...more] = piece.rows.flatMap(({ cells }) => cells)
  if (part === 'cells' && only && more.length === 0) {
    insertContent(edit, at, only.blocks, isWhole)
    return true
  }
  const cell = new TableDraft(table, 0).placeOf(here!.id)!
  if (part === 'cells') return fillCells(edit, table.id, cell, piece, isWhole)
  const isPlaced = insertLines(edit, table, cell, rowsFor(edit, table, piece), part)
  const inside = isPlaced && paragraphsOf({ blocks: [piece] })[0]
  if (inside) edit.select(inside.id, 0)
  return isPlaced
}
