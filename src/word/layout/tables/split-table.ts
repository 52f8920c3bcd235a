import {
  type ParagraphBlock,
  resolveParagraphFormats,
  type TableBlock,
  tableCellGrid,
  type TableCell,
  type TableRow,
  type WordBlock,
} from '@/word/model'
import { FIT_TOLERANCE, linesWithin } from '../blocks/paragraph-cut'
import { cellContext, type FlowContext, paragraphBox } from '../blocks/paragraph-lines'
import { markSource, paragraphPiece, sourceOf, textLength } from '../blocks/paragraph-piece'
import type { Exclusion, LayoutPiece } from '../piece'
import { horizontalMargins, verticalMargins } from './cell-margins'
import { sum } from './fit-widths'
import { resolveTableGeometry, type TableGeometry } from './geometry'
import {
  cellContentWidth,
  hasRowSpans,
  isVertical,
  lineAboveRow,
  objectBottoms,
  type PlacedBlock,
  stackBlocks,
  tableExtraHeight,
  tableRowHeights,
} from './row-heights'

type TablePiece = LayoutPiece<TableBlock>

export interface TableSplit {
  readonly head: TablePiece
  readonly tail: TablePiece
}

/** Rows at the top that every page repeats. A table of nothing else repeats none. */
export function headerRowCount({ rows }: TableBlock): number {
  const count = rows.findIndex((row) => !row.isHeader)
  return Math.max(0, count)
}

interface Split {
  readonly table: TablePiece
  readonly geometry: TableGeometry
  readonly context: FlowContext
  readonly heights: readonly number[]
  /** Rows at the top that the rest begins with, too. */
  readonly headers: number
}

/**
 * Cuts a table so that its head stands within a height: between rows, or inside one that may break. Nothing when not even
 * a part of its first row has room. `isForced`: the table has a whole page, so something must be placed.
 */
export function splitTable(
  table: TablePiece,
  available: number,
  width: number,
  around: FlowContext,
  isForced = false,
): TableSplit | undefined {
  const context = cellContext(around)
  const geometry = resolveTableGeometry(table, width, context.styles)
  const heights = tableRowHeights(table, geometry, context)
  const room = available - tableExtraHeight(table) + FIT_TOLERANCE
  let whole = 0
  for (let height = 0; whole < heights.length; whole++) {
    height += heights[whole]!
    if (height > room) break
  }
  if (whole >= heights.length) return undefined
  const repeated = table.__layoutRepeatedRows ?? headerRowCount(table)
  // Headers that are higher than a page would be all that any page shows.
  const headers = isForced && whole < repeated ? 0 : repeated
  const split: Split = { table, geometry, context, heights, headers }
  const left = room - sum(heights.slice(0, whole))
  const next = table.rows[whole]!
  const canBreak = next.allowBreakAcrossPages !== false && next.heightRule !== 'exact' && whole >= headers
  const isTallerThanPage = isForced && whole <= headers
  // Without room there, a cut before the first row that isn't repeated would leave as much as there was.
  const hasProgress = left > 0 || whole > headers
  if (hasProgress && (canBreak || isTallerThanPage)) {
    const inside = splitAt(split, whole, left, isTallerThanPage)
    if (inside) return inside
  }
  const kept = withoutKeptRows(split, whole)
  const boundary = kept > headers ? kept : whole
  if (boundary > headers || (boundary > 0 && headers === 0)) return splitAt(split, boundary, 0, false)
  // A row that can't break and is taller than a page runs over its end.
  return isTallerThanPage && whole + 1 < table.rows.length ? splitAt(split, whole + 1, 0, false) : undefined
}

/** Rows at the end of a page go on with those that they keep with. */
function withoutKeptRows({ table, context, headers }: Split, count: number): number {
  let kept = count
  while (kept > headers && rowKeepsWithNext(table.rows[kept - 1]!, context)) kept--
  return kept
}

export function rowKeepsWithNext({ cells }: TableRow, { styles }: FlowContext): boolean {
  const first = cells.find((cell) => (cell.rowSpan ?? 1) === 1)?.blocks[0]
  return first?.type === 'paragraph' && !!resolveParagraphFormats(styles, first).paragraphFormat.keepWithNext
}

/** How many rows at the start of a table keep with the next, with the headers above and the row below them. */
export function leadingRowsKept(table: TableBlock, context: FlowContext): number {
  const first = headerRowCount(table)
  const end = table.rows.findIndex((row, index) => index >= first && !rowKeepsWithNext(row, context))
  if (end === first) return 0
  return end < 0 ? table.rows.length : end + 1
}

/** Cuts before a row or, with some height left, inside it. */
function splitAt(split: Split, rowIndex: number, left: number, isForced: boolean): TableSplit | undefined {
  return hasRowSpans(split.table)
    ? splitSpannedAt(split, rowIndex, left, isForced)
    : splitPlainAt(split, rowIndex, left, isForced)
}

function splitPlainAt(split: Split, rowIndex: number, left: number, isForced: boolean): TableSplit | undefined {
  const { table, geometry, context } = split
  const { rows } = table
  if (left <= 0) return piecesOf(split, rows.slice(0, rowIndex), rows.slice(rowIndex))
  const row = rows[rowIndex]!
  const room = left - lineAboveRow(table, row)
  const parts = row.cells.map((cell) => splitCell(cell, table, geometry, room, context, isForced))
  if (!isForced && parts.some(({ head }, index) => hasContent(row.cells[index]!) && !hasContent(head))) return undefined
  if (!parts.some(({ head }) => hasContent(head)) || !parts.some(({ tail }) => tail.blocks.length > 0)) return undefined
  const cut = (side: keyof CellSplit): TableRow => ({ ...withoutHeight(row), cells: parts.map((part) => part[side]) })
  return piecesOf(split, [...rows.slice(0, rowIndex), cut('head')], [cut('tail'), ...rows.slice(rowIndex + 1)])
}

function withoutHeight(row: TableRow): TableRow {
  const { height: _, heightRule: __, ...rest } = row
  return rest
}

/** Cells of repeated rows don't reach into those below, which are others on each page. */
const withinRows = (row: TableRow, index: number, rows: readonly TableRow[]): TableRow =>
  row.cells.some(({ rowSpan = 1 }) => rowSpan > rows.length - index)
    ? { ...row, cells: row.cells.map((cell) => spanning(cell, Math.min(cell.rowSpan ?? 1, rows.length - index))) }
    : row

/** The rest begins with the rows that every page repeats. */
function piecesOf({ table, headers }: Split, rows: readonly TableRow[], rest: readonly TableRow[]): TableSplit {
  return {
    head: pieceOf(table, rows),
    tail: pieceOf(table, [...table.rows.slice(0, headers).map(withinRows), ...rest], {
      __layoutContinuation: true,
      __layoutRepeatedRows: headers,
    }),
  }
}

/**
 * What stands for the rest of a table after some of its rows have changed, none of them above it. Nothing where that can't
 * be told without laying out the whole table.
 */
export function restAfterChange(rest: TablePiece, table: TablePiece, firstChanged: number): TablePiece | undefined {
  // A table that went to the next page as a whole may have room on the page before now.
  if (!rest.__layoutContinuation) return undefined
  const source = sourceOf(rest)
  const repeated = rest.__layoutRepeatedRows ?? 0
  const first = rest.rows[repeated]
  if (source.type !== 'table' || !first || hasRowSpans(source) || hasRowSpans(table)) return undefined
  const at = source.rows.findIndex((row) => row.id === first.id)
  if (at < 0 || at >= firstChanged || firstChanged < repeated) return undefined
  const rows = [...table.rows.slice(0, repeated), first, ...table.rows.slice(at + 1)]
  const keys = { __layoutContinuation: true, __layoutRepeatedRows: repeated }
  return pieceOf(table, rows, keys)
}

/** Cells that reach over the cut go on below it with the rest of their content. */
function splitSpannedAt(split: Split, rowIndex: number, left: number, isForced: boolean): TableSplit | undefined {
  const { table, heights, geometry, context } = split
  const isInside = left > 0
  const heads = new Map<number, TableCell[]>()
  const tails = new Map<number, TableCell[]>()
  const put = (rows: Map<number, TableCell[]>, row: number, cell: TableCell) =>
    rows.set(row, [...(rows.get(row) ?? []), cell])
  let hasProgress = false
  let hasRest = false

  // Column by column, as the rest of a cell from above may stand between those of its row.
  const grid = tableCellGrid(table).toSorted((one, other) => one.columnStart - other.columnStart)
  for (const { cell, rowIndex: first, rowEndIndex } of grid) {
    const last = Math.min(rowEndIndex, table.rows.length - 1)
    if (last < rowIndex) put(heads, first, cell)
    else if (first > rowIndex || (first === rowIndex && !isInside)) put(tails, first, cell)
    else {
      const above = sum(heights.slice(first, rowIndex))
      const border = lineAboveRow(table, table.rows[first]!)
      const parts = splitCell(cell, table, geometry, above + Math.max(0, left) - border, context, isForced)
      const isOwn = first === rowIndex
      if (isOwn && !isForced && hasContent(cell) && !hasContent(parts.head)) return undefined
      if (isOwn && hasContent(parts.head)) hasProgress = true
      if (isOwn && parts.tail.blocks.length > 0) hasRest = true
      const headRows = rowIndex - first + (isInside ? 1 : 0)
      put(heads, first, spanning(parts.head, headRows))
      put(tails, rowIndex, spanning(parts.tail, last - rowIndex + 1))
    }
  }
  if (isInside && (!hasProgress || !hasRest)) return undefined

  const rowsOf = (cells: Map<number, TableCell[]>, from: number, to: number) =>
    table.rows.slice(from, to).map((row, index): TableRow => {
      const own = cells.get(from + index) ?? []
      const isCut = isInside && from + index === rowIndex
      if (!isCut && own.length === row.cells.length && own.every((cell, at) => cell === row.cells[at])) return row
      return { ...(isCut ? withoutHeight(row) : row), cells: own }
    })
  return piecesOf(split, rowsOf(heads, 0, rowIndex + (isInside ? 1 : 0)), rowsOf(tails, rowIndex, table.rows.length))
}

function pieceOf(table: TablePiece, rows: readonly TableRow[], keys: object = {}): TablePiece {
  return markSource({ ...table, rows, ...keys }, sourceOf(table))
}

function spanning(cell: TableCell, rows: number): TableCell {
  if ((cell.rowSpan ?? 1) === rows) return cell
  const { rowSpan: _, ...rest } = cell
  return rows > 1 ? { ...rest, rowSpan: rows } : rest
}

const hasContent = ({ blocks }: TableCell): boolean =>
  blocks.some((block) => block.type !== 'paragraph' || block.children.length > 0)

interface CellSplit {
  readonly head: TableCell
  readonly tail: TableCell
}

/** Cuts a cell's content so that its head stands within a height that includes the cell's margins. */
function splitCell(
  cell: TableCell,
  table: TableBlock,
  geometry: TableGeometry,
  available: number,
  context: FlowContext,
  isForced: boolean,
): CellSplit {
  const empty = { ...cell, blocks: [] }
  const across = cellContentWidth(cell, table, geometry)
  const down = available - verticalMargins(cell, table)
  // Lines of turned text are as long as the head is high, and as many as its width holds.
  const isTurned = isVertical(cell)
  const [width, room] = isTurned
    ? [Math.max(1, Math.min(down, available - horizontalMargins(cell, table))), across + FIT_TOLERANCE]
    : [across, down + FIT_TOLERANCE]
  const placed = stackBlocks(cell.blocks, width, context, true)
  // An object goes on with its paragraph rather than run over the end, unless there is nothing above it.
  const hangs = ({ block, top }: PlacedBlock, index: number) =>
    !(isForced && index === 0) && objectBottoms(block, width, context, top).some((bottom) => bottom > room)
  const at = placed.findIndex((one, index) => one.bottom > room || hangs(one, index))
  if (at < 0) return { head: cell, tail: empty }
  const { block, top, beside } = placed[at]!
  const parts = hangs(placed[at]!, at)
    ? undefined
    : splitCellBlock(block, room - top, width, context, isTurned || (isForced && at === 0), beside)
  const head = [...cell.blocks.slice(0, at), ...(parts ? [parts[0]] : [])]
  const tail = [...(parts ? [parts[1]] : [block]), ...cell.blocks.slice(at + 1)]
  return { head: { ...cell, blocks: head }, tail: { ...cell, blocks: tail } }
}

function splitCellBlock(
  block: WordBlock,
  available: number,
  width: number,
  context: FlowContext,
  isForced: boolean,
  beside?: readonly Exclusion[],
): [WordBlock, WordBlock] | undefined {
  if (block.type === 'table') {
    const parts = splitTable(block, available, width, context, isForced)
    return parts && [parts.head, parts.tail]
  }
  return block.type === 'paragraph'
    ? splitParagraph(block, available, width, context, isForced, undefined, beside)
    : undefined
}

/** Cuts a paragraph so that its head stands within a height. */
export function splitParagraph(
  paragraph: LayoutPiece<ParagraphBlock>,
  available: number,
  width: number,
  context: FlowContext,
  isForced = false,
  gridPitch?: number,
  beside?: readonly Exclusion[],
): [LayoutPiece<ParagraphBlock>, LayoutPiece<ParagraphBlock>] | undefined {
  const box = paragraphBox(paragraph, width, context, gridPitch, beside)
  const count =
    linesWithin(paragraph, box, available, context) ??
    (isForced
      ? (linesWithin(paragraph, box, available, context, true) ?? (box.lines.length > 1 ? 1 : undefined))
      : undefined)
  if (count === undefined) return undefined
  const cut = box.lines[count - 1]!.end
  const length = textLength(paragraph, context.view)
  if (cut <= 0 || cut >= length) return undefined
  const head = paragraphPiece(paragraph, 0, cut, context.view)
  // Fields stay whole: a cut inside of one may leave nothing here.
  if (textLength(head, context.view) === 0) return undefined
  return [head, paragraphPiece(paragraph, cut, length, context.view)]
}
