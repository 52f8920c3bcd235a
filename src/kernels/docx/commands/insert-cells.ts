import {
  type CellIndexes,
  cellIndexesOf,
  type CellPlace,
  type ClipboardFragment,
  coversColumn,
  coversRow,
  inlineLength,
  type ParagraphBlock,
  paragraphsOf,
  type TableBlock,
  type TableCell,
  TableDraft,
  twipsOf,
  withLinesBack,
  withMovedFormulas,
  withSameReferences,
  type WordBlock,
  type WordPosition,
} from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { joinRowControls } from '../edit/row-controls'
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

/** What cells know of the table that they come from. */
type CopiedFrom = Pick<ClipboardFragment, 'place' | 'cut'>

/** Cut rows or columns that come back into their table. */
function comingBack(table: TableBlock, { place, cut }: CopiedFrom) {
  if (!place || cut?.tableId !== table.id) return undefined
  // They are still there when the cut was undone, and in another copy of the document.
  const first = cut.cells[place.row]?.[place.column]
  const areThere = table.rows.some(({ cells }) => cells.some(({ id }) => id === first))
  return areThere && cut.formulas.length > 0 ? undefined : { place, cut }
}

type Move = (cell: CellIndexes) => CellIndexes

/** Copied formulas name cells that stand to them as the old ones did. */
export const movedBetween =
  (from: CellIndexes, { row = from.row, column = from.column }: Partial<CellIndexes>): Move =>
  (cell) => ({ row: cell.row + row - from.row, column: cell.column + column - from.column })

/** A copied cell with formulas for its new place. */
const withFormulasFor = (cell: TableCell, moved: Move | undefined): TableCell =>
  moved ? { ...cell, blocks: withMovedFormulas(cell.blocks, moved) } : cell

/** Copied cells that become a table of their own. */
export function asOwnTable(table: TableBlock, from: CellIndexes): TableBlock {
  const moved = movedBetween(from, { row: 0, column: 0 })
  const rows = table.rows.map((row) => ({ ...row, cells: row.cells.map((cell) => withFormulasFor(cell, moved)) }))
  return { ...table, rows }
}

/** A pasted piece of a table as new rows or columns before the cell at a place. */
function insertLines(
  edit: DocumentEdit,
  table: TableBlock,
  cell: CellPlace,
  piece: TableBlock,
  part: 'rows' | 'columns',
  source: CopiedFrom,
) {
  const back = comingBack(table, source)
  const from = back ? undefined : source.place
  const width = textWidthAt(edit, table.id)
  const [draft, lines] = [new TableDraft(table, width), new TableDraft(piece, width)]
  const { places, rows, widths } = draft
  if (part === 'rows') {
    if (lines.columnCount !== draft.columnCount) return false
    const at = edgeBefore(places, cell.row, 'row', 'rows')
    const moved = from && movedBetween(from, { row: at })
    for (const place of places) if (place.row >= at) place.row += lines.rows.length
    rows.splice(at, 0, ...lines.rows)
    places.push(
      ...lines.places.map((place) => ({ ...place, cell: withFormulasFor(place.cell, moved), row: place.row + at })),
    )
  } else {
    if (lines.rows.length !== rows.length) return false
    const count = lines.columnCount
    const total = draft.widthOf({ column: 0, columns: draft.columnCount })
    const added = lines.widthOf({ column: 0, columns: count })
    const at = edgeBefore(places, cell.column, 'column', 'columns')
    // What they name beside them stays the same.
    const moved: Move | undefined =
      from &&
      (({ row, column }) => {
        const isInside = column >= from.column && column < from.column + count
        return { row, column: isInside ? column - from.column + at : column < at ? column : column + count }
      })
    for (const place of places) if (place.column >= at) place.column += count
    widths.splice(at, 0, ...lines.widths)
    places.push(
      ...lines.places.map((place) => ({
        ...place,
        cell: withFormulasFor(place.cell, moved),
        column: place.column + at,
      })),
    )
    // A table that became narrower when they were cut is as wide again. Others get no wider than the text, or the table
    // that they come from.
    draft.stretch(Math.min(total + added, Math.max(total, width, twipsOf(piece.width) ?? 0)))
  }
  const after = draft.toTable()
  edit.replace(back ? withLinesBack(table, after, piece, back) : withSameReferences(table, after))
  joinRowControls(edit, table)
  return true
}

/** Rows that come right behind a table as wide go on with it. */
function appendRows(edit: DocumentEdit, blockId: string, given: TableBlock, source: CopiedFrom): boolean {
  const list = edit.listOf(blockId)
  const table = list[list.findIndex(({ id }) => id === blockId) - 1]
  if (table?.type !== 'table') return false
  edit.checkBlocks([table.id])
  const width = textWidthAt(edit, table.id)
  const piece = rowsFor(edit, table, given)
  const [draft, lines] = [new TableDraft(table, width), new TableDraft(piece, width)]
  if (lines.columnCount !== draft.columnCount) return false
  const end = draft.rows.length
  const back = comingBack(table, source)
  const moved = source.place && !back ? movedBetween(source.place, { row: end }) : undefined
  draft.rows.push(...lines.rows)
  draft.places.push(
    ...lines.places.map((place) => ({ ...place, cell: withFormulasFor(place.cell, moved), row: place.row + end })),
  )
  const after = draft.toTable()
  edit.replace(back ? withLinesBack(table, after, piece, back) : after)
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
  moved: Move | undefined,
): boolean {
  const given = new TableDraft(piece, 0)
  const draftOf = () => new TableDraft(edit.table(tableId), textWidthAt(edit, tableId))
  const draft = draftOf()
  const beyond = first.column + given.columnCount - draft.columnCount
  // Much that is wider stays a table of its own.
  if (beyond > draft.columnCount) return false
  if (beyond > 0) tableCommands['table.column.insert'](edit, { type: 'table.column.insert', tableId, count: beyond })
  const missing = first.row + given.rows.length - draft.rows.length
  if (missing > 0) {
    const afterRowId = draft.rows.at(-1)!.row.id
    tableCommands['table.row.insert'](edit, { type: 'table.row.insert', tableId, afterRowId, count: missing })
  }
  const takes = (one: CellPlace, { row, column }: CellIndexes) =>
    coversRow(one, first.row + row) && coversColumn(one, first.column + column)
  // A merged cell that several would come into makes room for each of them. That alone isn't tracked.
  const { isTracked } = edit
  for (let isRoomy = false; !isRoomy;) {
    const crowded = draftOf().places.find((one) => given.places.filter((place) => takes(one, place)).length > 1)
    isRoomy = !crowded
    if (!crowded) continue
    const { cell, columns } = crowded
    tableCommands['table.cell.split'](edit, { type: 'table.cell.split', tableId, cellId: cell.id, columns })
  }
  edit.isTracked = isTracked
  const { places } = draftOf()
  for (const { cell, row, column } of given.places) {
    const target = places.find((one) => takes(one, { row, column }))
    const paragraphs = target ? paragraphsOf(target.cell) : []
    const [start, end] = [paragraphs[0], paragraphs.at(-1)]
    if (!start || !end) continue
    const at = { blockId: start.id, offset: 0 }
    deleteRange(edit, { anchor: at, focus: { blockId: end.id, offset: inlineLength(end.children) } })
    insertContent(edit, at, withFormulasFor(cell, moved).blocks, isWhole)
    // Its letters may be made for its ground.
    const { shading } = cell
    if (shading && shading !== target!.cell.shading) {
      const cellIds = [target!.cell.id]
      tableCommands['table.cell.format'](edit, { type: 'table.cell.format', tableId, cellIds, format: { shading } })
    }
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
  source: CopiedFrom,
): boolean {
  const piece = blocks.find((block) => block.type === 'table')
  if (piece && part === 'rows' && at.offset === 0 && appendRows(edit, at.blockId, piece, source)) return true
  const { table, cell: here } = edit.cellAround(at.blockId) ?? {}
  if (!piece || !table) return false
  edit.checkBlocks([table.id])
  const to = cellIndexesOf(table, at.blockId)
  const moved = to && source.place && movedBetween(source.place, to)
  const [only, ...more] = piece.rows.flatMap(({ cells }) => cells)
  if (part === 'cells' && only && more.length === 0) {
    insertContent(edit, at, withFormulasFor(only, moved).blocks, isWhole)
    return true
  }
  const cell = new TableDraft(table, 0).placeOf(here!.id)!
  if (part === 'cells') return fillCells(edit, table.id, cell, piece, isWhole, moved)
  const isPlaced = insertLines(edit, table, cell, rowsFor(edit, table, piece), part, source)
  const inside = isPlaced && paragraphsOf({ blocks: [piece] })[0]
  if (inside) edit.select(inside.id, 0)
  return isPlaced
}
