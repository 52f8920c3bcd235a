/*
 * Carries out the actions that add, reshape, merge, paste into and format tables on slides.
 * Structural changes turn the table into a Shape, where merges are a list apart from the cells,
 * pass it through helpers that return a new Shape, and let `rebuilt` make an element of it again.
 * Along with the Shape goes an Origin, which tells where a cell stood before, so that the look
 * from the table's style can be exchanged for that of its new place. Changes within cells mostly
 * go through `changeCells` and leave the number of rows and columns alone. The finished element is
 * handed to the DeckEdit, and checks for legible text run only after that.
 */
import { KernelFailure } from '@/kernels/frame'
import {
  paragraphText,
  type PptxCellBorder,
  type PptxCellEdge,
  type PptxDocument,
  type PptxParagraph,
  type PptxTableCell,
  type PptxTableElement,
} from '@/presentation/model'
import type { DeckEdit } from '../edit/deck-edit'
import {
  cellsOf,
  type CellRange,
  deletedMerges,
  gridOf,
  insertedMerges,
  type Merge,
  type TableGrid,
  wholeRange,
} from '../edit/table-grid'
import { keepReadable } from '../edit/readable'
import { relookedCell, tableLooks } from '../edit/table-look'
import { changeRuns, joinedRuns, rewriteText, styleAt } from '../edit/text'
import { withFields } from '../edit/themed'
import { DEFAULT_TABLE_STYLE } from '../read/table-style'
import { type ActionTable, styleFields } from './action'
import { newBase, plainParagraphs } from './insert'
import { givenParagraphs, styledRun, withMirroredSide, withParagraphStyle } from './text'

const MOST_LINES = 1000
/**
 * Both limits are needed: 1000 rows by 1000 columns would pass the first, but this one allows such
 * a table 100 columns at most.
 */
const MOST_CELLS = 100_000

function tableOf(edit: DeckEdit, slideId: string, elementId: string): PptxTableElement {
  const element = edit.element(slideId, elementId)
  if (element.type !== 'table') throw new KernelFailure('InvalidAction', `The element "${elementId}" is no table.`)
  return element
}

const sum = (lengths: readonly number[]) => lengths.reduce((total, one) => total + one, 0)

/**
 * Both limits are inclusive, so 1000 × 100 passes and 1000 × 101 fails. Actions that grow a table
 * call this before they build rows or columns, so that a huge count fails before large arrays are
 * made.
 */
function checkSize(rows: number, columns: number): void {
  if (rows > MOST_LINES || columns > MOST_LINES || rows * columns > MOST_CELLS) {
    throw new KernelFailure('LimitExceeded', `A table of ${rows} × ${columns} cells exceeds the largest size.`)
  }
}

/** Stretches of text belong to the first cell of a range. */
function checkTextRanges(
  table: PptxTableElement,
  { startRow, startColumn }: CellRange,
  ranges: readonly { readonly paragraphIndex: number; readonly startOffset: number; readonly endOffset: number }[],
): void {
  // The range must have gone through `checkedRange` before, or this lookup could miss.
  const text = table.rows[startRow]!.cells[startColumn]!.text
  // An end offset may equal the length of the paragraph, and a stretch may be empty. A paragraph
  // index without a paragraph makes the whole check fail.
  const isInside = ranges.every(({ paragraphIndex, startOffset, endOffset }) => {
    const paragraph = text[paragraphIndex]
    return paragraph && startOffset <= endOffset && endOffset <= paragraphText(paragraph).length
  })
  if (!isInside) throw new KernelFailure('RangeError', `The text ranges lie outside of a cell of "${table.id}".`)
}

/**
 * Maps a cell's place in the new table to the place in the old one whose look it still carries.
 * With undefined the cell is kept as it is, without a change of look.
 */
type Origin = (row: number, column: number) => readonly [row: number, column: number] | undefined
const SAME: Origin = (row, column) => [row, column]

/**
 * The grid needs one row of cells for each height and one cell per row for each width. Whoever
 * inserts or removes lines must change both together.
 */
interface Shape {
  readonly grid: TableGrid
  readonly heights: readonly number[]
  readonly widths: readonly number[]
}

const shapeOf = (table: PptxTableElement): Shape => ({
  grid: gridOf(table),
  heights: table.rows.map(({ height }) => height),
  widths: table.colWidths,
})

/** Gives the table other cells; what its style gave them follows their new places. */
function rebuilt(
  table: PptxTableElement,
  { grid, heights, widths }: Shape,
  deck: PptxDocument,
  origin: Origin = SAME,
  flags: Partial<PptxTableElement> = {},
): PptxTableElement {
  checkSize(heights.length, widths.length)
  const next: PptxTableElement = {
    ...table,
    ...flags,
    colWidths: widths,
    rows: heights.map((height) => ({ height, cells: [] })),
  }
  const [before, after] = [tableLooks(table, deck), tableLooks(next, deck)]
  const cells = grid.cells.map((row, rowIndex) =>
    row.map((cell, column) => {
      const old = origin(rowIndex, column)
      // The style's old contribution is swapped for the new one. With banded rows, for example, a
      // row pushed from place 1 to 2 would otherwise keep the band of place 1.
      return old ? relookedCell(cell, before(...old), after(rowIndex, column)) : cell
    }),
  )
  // Merges go back into the cells only here, so code that works on a Shape changes the list of
  // merges and not the marks on cells.
  const flagged = cellsOf({ cells, merges: grid.merges })
  return {
    ...next,
    width: sum(widths),
    height: sum(heights),
    rows: heights.map((height, row) => ({ height, cells: flagged[row]! })),
  }
}

/** A cell like another one, without its text. */
function emptied(cell: PptxTableCell): PptxTableCell {
  // One paragraph is left, with the first one's format but no runs or anchors. Its end style is
  // taken from the text at offset 1, so that later typing can go on in the look the cell had. A
  // cell without paragraphs comes back unchanged.
  const [first] = cell.text
  if (!first) return cell
  const { runs: _, anchors: __, ...format } = first
  return { ...cell, text: [{ ...format, runs: [], endRunStyle: styleAt(first, 1) }] }
}

/**
 * Only merges that lie within the single row `at`. Those that span several rows are left to
 * `insertedMerges`.
 */
const mergesAcross = (merges: readonly Merge[], at: number) =>
  merges.filter(({ row, rows }) => row === at && rows === 1)

/** Rows as high as the one before them, or, where the slide has no room (px) for that, as the table's lowest. */
function insertRows(shape: Shape, index: number, count: number, room: number): Shape {
  const { cells, merges } = shape.grid
  // The row above is the model, or the first row when inserting at the top. `afterInsertion` picks
  // the same line, and the two must agree, or the wrong look would be taken off the new cells.
  const model = index > 0 ? index - 1 : 0
  const usual = shape.heights[model]!
  // Three rows modelled on one of 40 px need 120 px; with 100 px of room they get the height of
  // the table's lowest row instead. That may still run off the slide, and a negative room leads
  // here as well.
  const height = usual * count > room ? Math.min(...shape.heights) : usual
  const rows = Array.from({ length: count }, () => cells[model]!.map(emptied))
  // Cells that are one above and below, there perhaps with further ones, are one in the new rows, too.
  const beside = [index - 1, index].filter((at) => at in cells).map((at) => mergesAcross(merges, at))
  // A merge counts if each neighbouring row has one at least as wide around it. With columns 0–1
  // merged above and 0–2 below, the new rows get 0–1, since the row above does not cover 0–2.
  const isOne = ({ column, columns }: Merge) =>
    beside.every((row) => row.some((one) => one.column <= column && one.column + one.columns >= column + columns))
  // Keyed by first column, so that the same merge found above and below gives one entry. Two
  // merges from the same column that both pass the test are equally wide, so none is lost.
  const alike = new Map(beside.flat().flatMap((merge) => (isOne(merge) ? [[merge.column, merge]] : [])))
  // Each new row gets its own one-row merge; nothing is merged downwards among the new rows.
  const added = rows.flatMap((_, offset) => Array.from(alike.values(), (merge) => ({ ...merge, row: index + offset })))
  return {
    ...shape,
    grid: {
      cells: cells.toSpliced(index, 0, ...rows),
      merges: [...insertedMerges(merges, 'row', index, count), ...added],
    },
    heights: shape.heights.toSpliced(index, 0, ...Array<number>(count).fill(height)),
  }
}

/** What is left of the slide below a table, in px; less than zero where it runs off. */
const roomBelow = ({ y, height }: PptxTableElement, { slideSize }: PptxDocument): number =>
  slideSize.height - y - height

function insertColumns(shape: Shape, index: number, count: number): Shape {
  const { cells, merges } = shape.grid
  const model = index > 0 ? index - 1 : 0
  // Two columns of 100 with one added make 300, so the scale is 200 / 300 and each ends at about
  // 66.7. The table thus keeps its width, whereas added rows make it higher.
  const widths = shape.widths.toSpliced(index, 0, ...Array<number>(count).fill(shape.widths[model]!))
  // The columns share the old width.
  const scale = sum(shape.widths) / sum(widths)
  return {
    ...shape,
    grid: {
      cells: cells.map((row) => row.toSpliced(index, 0, ...Array.from({ length: count }, () => emptied(row[model]!)))),
      merges: insertedMerges(merges, 'column', index, count),
    },
    widths: widths.map((width) => width * scale),
  }
}

/** What a merged cell held whose first line goes moves to the cell that is now its first. */
function movedContent(grid: TableGrid, axis: 'row' | 'column', index: number, count: number): PptxTableCell[][] {
  // The rows are copied, as cells are overwritten below and the old Shape must stay intact.
  const cells = grid.cells.map((row) => [...row])
  for (const { row, column, rows, columns } of grid.merges) {
    const first = axis === 'row' ? row : column
    const last = first + (axis === 'row' ? rows : columns)
    // Nothing moves if the merge's first line stays or if the whole merge is deleted. For a merge
    // over rows 1 to 3 with row 1 deleted, first is 1 and last is 4, past the cut at 2, so its
    // content goes to row 2.
    if (first < index || first >= index + count || last <= index + count) continue
    const [nextRow, nextColumn] = axis === 'row' ? [index + count, column] : [row, index + count]
    cells[nextRow]![nextColumn] = cells[row]![column]!
  }
  return cells
}

function deleteLines(shape: Shape, axis: 'row' | 'column', index: number, wanted: number): Shape {
  const lengths = axis === 'row' ? shape.heights : shape.widths
  // An index past the end is an error here, whereas the insert actions take it as the end of the
  // table.
  if (index >= lengths.length) {
    throw new KernelFailure('RangeError', `The table has no ${axis} ${index}.`)
  }
  // The last line stays.
  const count = Math.min(wanted, lengths.length - index, lengths.length - 1)
  if (count <= 0) return shape
  // Content has to move before the lines are cut, since both the merges and `movedContent` count
  // in the old indexes.
  const cells = movedContent(shape.grid, axis, index, count)
  const merges = deletedMerges(shape.grid.merges, axis, index, count)
  return axis === 'row'
    ? { ...shape, grid: { cells: cells.toSpliced(index, count), merges }, heights: lengths.toSpliced(index, count) }
    : {
        ...shape,
        grid: { cells: cells.map((row) => row.toSpliced(index, count)), merges },
        widths: lengths.toSpliced(index, count),
      }
}

const afterInsertion = (axis: 'row' | 'column', index: number, count: number): Origin => {
  // With two lines inserted at 2, places 0 and 1 stay, 2 and 3 both point to their model 1, and 4
  // points to the old 2. At index 0 the new lines point to the old first one.
  const old = (at: number) => (at < index ? at : at < index + count ? Math.max(0, index - 1) : at - count)
  return (row, column) => (axis === 'row' ? [old(row), column] : [row, old(column)])
}

/**
 * The count must be the number of lines really removed. With two gone from index 1, the new place
 * 1 stands for the old 3.
 */
const afterDeletion = (axis: 'row' | 'column', index: number, count: number): Origin => {
  const old = (at: number) => (at < index ? at : at + count)
  return (row, column) => (axis === 'row' ? [old(row), column] : [row, old(column)])
}

/**
 * Ends of a range are inclusive, so loops over one run with `<=` and its size is end - start + 1.
 */
const allCells = ({ rows, colWidths }: PptxTableElement): CellRange => ({
  startRow: 0,
  startColumn: 0,
  endRow: rows.length - 1,
  endColumn: colWidths.length - 1,
})

/**
 * No range means the whole table. The result has been fitted to the table's merges and can differ
 * from the range asked for, so callers that loop over cells must use what comes back.
 */
function checkedRange(table: PptxTableElement, range: CellRange | undefined): CellRange {
  const all = allCells(table)
  if (!range) return all
  const { startRow, startColumn, endRow, endColumn } = range
  if (endRow > all.endRow || endColumn > all.endColumn || startRow > endRow || startColumn > endColumn) {
    throw new KernelFailure('RangeError', `The table has ${all.endRow + 1} rows and ${all.endColumn + 1} columns.`)
  }
  return wholeRange(range, gridOf(table).merges)
}

const isIn = ({ startRow, startColumn, endRow, endColumn }: CellRange, row: number, column: number) =>
  row >= startRow && row <= endRow && column >= startColumn && column <= endColumn

const hasText = (cell: PptxTableCell) => cell.text.some((paragraph) => paragraphText(paragraph) !== '')

/** A cell without a ground has no colour. */
const paintOf = (fill: string | null) => (fill === 'none' || fill === 'transparent' ? null : fill)

/** A cell from what an action gives, with the look of the table's style below it. */
function givenCell(given: Partial<PptxTableCell> | string, base: PptxTableCell, deck: PptxDocument): PptxTableCell {
  const [first] = base.text
  const style = first ? styleAt(first, 1) : {}
  // A plain string replaces the text but takes the letter style and paragraph format of the base
  // cell's first paragraph.
  if (typeof given === 'string') {
    const { runs: _, endRunStyle: __, ...format } = first ?? { runs: [] }
    return { ...base, text: plainParagraphs(given, style, format) }
  }
  // Spans and merge marks are left out, because merges are kept in the grid's list and a stray
  // mark on a cell could contradict it.
  const { text, rowSpan: _, colSpan: __, merged: ___, hMerge: ____, vMerge: _____, ...fields } = given
  // A fill of 'transparent' or 'none' is turned into null here. Without a `text` in what is given,
  // the base cell's text stays.
  const next = withFields(base, { ...fields, ...(given.fill && { fill: paintOf(given.fill) }) }, deck.theme)
  return text ? { ...next, text: givenParagraphs(text, deck, { defaultRunStyle: style, paragraphs: base.text }) } : next
}

const EDGES = ['left', 'top', 'right', 'bottom'] as const
const OPPOSITE = { left: 'right', right: 'left', top: 'bottom', bottom: 'top' } as const
/**
 * Steps to the cell beyond each edge, as rows down and columns across.
 */
const NEIGHBOUR = { left: [0, -1], right: [0, 1], top: [-1, 0], bottom: [1, 0] } as const

/** Whether an edge of a cell belongs to what is chosen of a range's lines. */
function isTargeted(
  target: string,
  edge: (typeof EDGES)[number],
  range: CellRange,
  row: number,
  column: number,
): boolean {
  // Outer is meant relative to the range and not the table. In a range of one cell all four edges
  // are outer, so the 'inside' targets choose nothing there.
  const isOuter = {
    left: column === range.startColumn,
    right: column === range.endColumn,
    top: row === range.startRow,
    bottom: row === range.endRow,
  }[edge]
  const isUpright = edge === 'left' || edge === 'right'
  switch (target) {
    case 'outside':
      return isOuter
    case 'inside':
      return !isOuter
    case 'inside-horizontal':
      return !isOuter && !isUpright
    case 'inside-vertical':
      return !isOuter && isUpright
    case 'all':
    // Taking lines away also has to reach all edges; that they are removed and not drawn comes
    // from the null border the caller passes.
    case 'none':
      return true
    default:
      // A target that names one side, such as 'left', means only that side of the whole range, not
      // of each cell in it.
      return target === edge && isOuter
  }
}

/**
 * Replaces entries of `cells` in place, but puts a new cell there instead of altering the old
 * object, which `changeCells` relies on to notice the change.
 */
function withBorders(
  cells: PptxTableCell[][],
  range: CellRange,
  target: string,
  border: PptxCellBorder | null,
  deck: PptxDocument,
): void {
  const set = (row: number, column: number, edge: PptxCellEdge) => {
    const cell = cells[row]?.[column]
    // At the rim of the table there is no neighbour to set.
    if (!cell) return
    // Later parts win: defaults, then the line the edge already has, then what is given. A new
    // width alone therefore keeps the old colour. A null border leaves `line` null, and the edge
    // is dropped.
    const line = border && { color: 'theme:tx1', width: 1.3333333333333333, ...cell.borders?.[edge], ...border }
    const { [edge]: _, ...others } = cell.borders ?? {}
    const borders = line ? { ...others, [edge]: line } : others
    // The other edges, and a colour that stays, still follow the theme.
    const refs = Object.entries(cell.themeRefs ?? {}).filter(([path]) => path.startsWith('borders.'))
    const fields = { borders: Object.keys(borders).length > 0 ? borders : null, themeRefs: Object.fromEntries(refs) }
    cells[row]![column] = withFields(cell, fields, deck.theme)
  }
  for (let row = range.startRow; row <= range.endRow; row++) {
    for (let column = range.startColumn; column <= range.endColumn; column++) {
      for (const edge of EDGES) {
        if (!isTargeted(target, edge, range, row, column)) continue
        set(row, column, edge)
        const [down, across] = NEIGHBOUR[edge]
        // Two cells share the line between them and each stores it, so the right edge of one is
        // also set as the left edge of the next, even outside the range. Inner edges are visited
        // from both sides, with the same result.
        set(row + down, column + across, OPPOSITE[edge])
      }
    }
  }
}

/** Changes the cells of a table in place of their list. */
function changeCells(
  edit: DeckEdit,
  slideId: string,
  table: PptxTableElement,
  change: (cells: PptxTableCell[][]) => void,
) {
  // Only the lists are copied, not the cells, so `change` must put new cells in their places and
  // not alter the ones it finds.
  const cells = table.rows.map((row) => [...row.cells])
  change(cells)
  const rows = table.rows.map((row, index) => {
    // Compares by identity, so that rows without a changed cell remain the same objects.
    const isSame = row.cells.every((cell, column) => cell === cells[index]![column])
    return isSame ? row : { ...row, cells: cells[index]! }
  })
  edit.updateElement(slideId, table, { ...table, rows })
}

/** Cells from elsewhere were made for another ground. */
const keepCellsReadable = (edit: DeckEdit, slideId: string, tableId: string): void =>
  keepReadable(edit, edit.slide(slideId), { isNew: true, isMeant: ({ id }) => id === tableId })

export const tableActions: ActionTable = {
  addTable(edit, action) {
    const { slideId, values, cells } = action
    // Given cells win over plain values; without either, the table starts as two by two empty
    // cells.
    const given: readonly (readonly (Partial<PptxTableCell> | string)[])[] = cells ??
      values ?? [
        ['', ''],
        ['', ''],
      ]
    // Rows may differ in length. The longest sets the number of columns, and shorter ones are
    // filled up with empty cells below.
    const columns = Math.max(1, ...given.map((row) => row.length))
    checkSize(given.length, columns)
    const { height: wholeHeight = given.length * 38 } = action
    const base = newBase(edit, slideId, action, [Math.min(800, columns * 160), wholeHeight], 'Table', ['obj', 'tbl'])
    // A table grows with its rows, whatever room its placeholder had.
    const height = Math.max(wholeHeight / given.length, 28)
    const shape = {
      tableStyleId: DEFAULT_TABLE_STYLE,
      firstRow: true,
      bandedRows: true,
      colWidths: Array<number>(columns).fill(base.width / columns),
    }
    const look = tableLooks({ ...shape, rows: given }, edit.deck)
    const rows = given.map((row, rowIndex) => ({
      height,
      cells: Array.from({ length: columns }, (_, column) => {
        const { cell, run } = look(rowIndex, column)
        // Starts from the look the style has for this place, so that what is given only overrides
        // parts of it.
        const empty: PptxTableCell = { ...cell, text: [{ runs: [], endRunStyle: run }] }
        return givenCell(row[column] ?? '', empty, edit.deck)
      }),
    }))
    const merges = given.flatMap((row, rowIndex) =>
      row.flatMap((cell, column): Merge[] =>
        typeof cell === 'object' && ((cell.rowSpan ?? 1) > 1 || (cell.colSpan ?? 1) > 1)
          ? [{ row: rowIndex, column, rows: cell.rowSpan ?? 1, columns: cell.colSpan ?? 1 }]
          : [],
      ),
    )
    const flagged = cellsOf({ cells: rows.map((row) => row.cells), merges })
    edit.run({
      type: 'addElement',
      slideId,
      element: {
        ...base,
        type: 'table',
        ...shape,
        height: height * given.length,
        rows: rows.map((row, index) => ({ ...row, cells: flagged[index]! })),
      },
    })
    // Plain values bring no formatting of their own and need no check. The check looks at the
    // slide, so the table must have been added first.
    if (cells) keepCellsReadable(edit, slideId, base.id)
  },

  updateTableCell(edit, { slideId, elementId, rowIndex, columnIndex, text, caret }) {
    const table = tableOf(edit, slideId, elementId)
    // Called only to throw for a cell outside of the table; the range it returns is not needed.
    checkedRange(table, { startRow: rowIndex, endRow: rowIndex, startColumn: columnIndex, endColumn: columnIndex })
    changeCells(edit, slideId, table, (cells) => {
      const cell = cells[rowIndex]![columnIndex]!
      const styles = cell.text.flatMap(({ runs, endRunStyle }) => [...runs, endRunStyle])
      // A link on any run or paragraph end counts. Only then is the style's look worked out and
      // handed on.
      const isLinked = styles.some((style) => style?.hyperlink ?? style?.hyperlinkAction)
      // Beside a link that fills the cell, letters look as the table's style has them.
      const usual = isLinked ? tableLooks(table, edit.deck)(rowIndex, columnIndex).run : undefined
      cells[rowIndex]![columnIndex] = { ...cell, text: rewriteText(cell.text, text, usual, caret) }
    })
  },

  resizeTable(edit, { slideId, elementId, rows, columns }) {
    const table = tableOf(edit, slideId, elementId)
    let shape = shapeOf(table)
    const [rowCount, columnCount] = [shape.heights.length, shape.widths.length]
    checkSize(rows ?? rowCount, columns ?? columnCount)
    // Going from 3 to 5 rows inserts two at index 3; from 5 to 3 deletes two from index 3. Rows
    // come first, and the columns then work on the Shape that results. A count of zero or none
    // leaves that axis alone.
    if (rows && rows > rowCount) shape = insertRows(shape, rowCount, rows - rowCount, roomBelow(table, edit.deck))
    if (rows && rows < rowCount) shape = deleteLines(shape, 'row', rows, rowCount - rows)
    if (columns && columns > columnCount) shape = insertColumns(shape, columnCount, columns - columnCount)
    if (columns && columns < columnCount) shape = deleteLines(shape, 'column', columns, columnCount - columns)
    // Lines added at the end point to the last old one, which was their model. When the table
    // shrinks, places stay as they are.
    const origin: Origin = (row, column) => [Math.min(row, rowCount - 1), Math.min(column, columnCount - 1)]
    edit.updateElement(slideId, table, rebuilt(table, shape, edit.deck, origin))
  },

  insertTableRows(edit, { slideId, elementId, index, count = 1 }) {
    const table = tableOf(edit, slideId, elementId)
    const at = Math.min(index, table.rows.length)
    checkSize(table.rows.length + count, table.colWidths.length)
    const shape = insertRows(shapeOf(table), at, count, roomBelow(table, edit.deck))
    edit.updateElement(slideId, table, rebuilt(table, shape, edit.deck, afterInsertion('row', at, count)))
  },

  insertTableColumns(edit, { slideId, elementId, index, count = 1 }) {
    const table = tableOf(edit, slideId, elementId)
    const at = Math.min(index, table.colWidths.length)
    checkSize(table.rows.length, table.colWidths.length + count)
    const shape = insertColumns(shapeOf(table), at, count)
    edit.updateElement(slideId, table, rebuilt(table, shape, edit.deck, afterInsertion('column', at, count)))
  },

  deleteTableRows(edit, { slideId, elementId, index, count = 1 }) {
    const table = tableOf(edit, slideId, elementId)
    const shape = deleteLines(shapeOf(table), 'row', index, count)
    // Counted from the result, since `deleteLines` may keep a line. With all three rows asked for,
    // two go, and the one left is the old row 2; the asked count would point to a row 3 that never
    // was.
    const lost = table.rows.length - shape.heights.length
    edit.updateElement(slideId, table, rebuilt(table, shape, edit.deck, afterDeletion('row', index, lost)))
  },

  deleteTableColumns(edit, { slideId, elementId, index, count = 1 }) {
    const table = tableOf(edit, slideId, elementId)
    const shape = deleteLines(shapeOf(table), 'column', index, count)
    const lost = table.colWidths.length - shape.widths.length
    edit.updateElement(slideId, table, rebuilt(table, shape, edit.deck, afterDeletion('column', index, lost)))
  },

  mergeTableCells(edit, { slideId, elementId, range }) {
    const table = tableOf(edit, slideId, elementId)
    const whole = checkedRange(table, range)
    const shape = shapeOf(table)
    const cells = shape.grid.cells.map((row) => [...row])
    const texts: PptxParagraph[] = []
    for (let row = whole.startRow; row <= whole.endRow; row++) {
      for (let column = whole.startColumn; column <= whole.endColumn; column++) {
        const cell = cells[row]![column]!
        // Paragraphs are collected row by row, and cells without text are skipped so that they add
        // no blank lines to the merged cell.
        if (hasText(cell)) texts.push(...cell.text)
        cells[row]![column] = emptied(cell)
      }
    }
    const first = cells[whole.startRow]![whole.startColumn]!
    // Without any text the first cell keeps its one empty paragraph, and with it the style for
    // typing.
    cells[whole.startRow]![whole.startColumn] = texts.length > 0 ? { ...first, text: texts } : first
    // Merges that start inside the range give way to the single new one.
    const merges = shape.grid.merges.filter(({ row, column }) => !isIn(whole, row, column))
    const { startRow: row, startColumn: column, endRow, endColumn } = whole
    const merge = { row, column, rows: endRow - row + 1, columns: endColumn - column + 1 }
    const grid = { cells, merges: [...merges, merge] }
    edit.updateElement(slideId, table, rebuilt(table, { ...shape, grid }, edit.deck))
  },

  unmergeTableCells(edit, { slideId, elementId, range }) {
    const table = tableOf(edit, slideId, elementId)
    const whole = checkedRange(table, range)
    const shape = shapeOf(table)
    // Only the list of merges changes; the text stays in the cell that was the first.
    const merges = shape.grid.merges.filter(({ row, column }) => !isIn(whole, row, column))
    edit.updateElement(slideId, table, rebuilt(table, { ...shape, grid: { ...shape.grid, merges } }, edit.deck))
  },

  pasteTableCells(edit, { slideId, elementId, rowIndex, columnIndex, cells, values }) {
    const given: readonly (readonly (Partial<PptxTableCell> | string)[])[] = cells ?? values ?? []
    const table = tableOf(edit, slideId, elementId)
    let shape = shapeOf(table)
    // Three rows pasted at row 2 need five rows, so a table of four gets one more at its end.
    const rows = rowIndex + given.length
    const columns = columnIndex + Math.max(0, ...given.map((row) => row.length))
    checkSize(rows, columns)
    const [oldRows, oldColumns] = [shape.heights.length, shape.widths.length]
    if (rows > oldRows) shape = insertRows(shape, oldRows, rows - oldRows, roomBelow(table, edit.deck))
    if (columns > oldColumns) shape = insertColumns(shape, oldColumns, columns - oldColumns)
    const origin: Origin = (row, column) => [Math.min(row, oldRows - 1), Math.min(column, oldColumns - 1)]
    // A merged cell that several would come into makes room for each of them.
    const isCrowded = (merge: Merge) => {
      // Where the merge starts within the pasted block. This is negative if it starts before the
      // block, and then the bounds below are held at zero, as `slice` would count from the end.
      const top = merge.row - rowIndex
      const left = merge.column - columnIndex
      const within = given.slice(Math.max(0, top), Math.max(0, top + merge.rows))
      const coming = within.flatMap((row) => row.slice(Math.max(0, left), Math.max(0, left + merge.columns)))
      // Two values pasted onto a merge of two columns undo it, while a single value leaves it
      // whole. Given cells that are themselves covered by a merge do not count.
      return coming.filter((one) => typeof one === 'string' || !one.merged).length > 1
    }
    const { merges } = shape.grid
    shape = { ...shape, grid: { ...shape.grid, merges: merges.filter((merge) => !isCrowded(merge)) } }
    // Built before the filling, so that new cells already have their look and covered cells are
    // marked as merged.
    const sized = rebuilt(table, shape, edit.deck, origin)
    const filled = sized.rows.map((row, r) => ({
      ...row,
      cells: row.cells.map((cell, c) => {
        const one = given[r - rowIndex]?.[c - columnIndex]
        // Undefined means the place lies outside of the block or past the end of a short row, and
        // the cell stays. An empty string is a value and empties the cell.
        return one === undefined || cell.merged ? cell : givenCell(one, cell, edit.deck)
      }),
    }))
    edit.updateElement(slideId, table, { ...sized, rows: filled })
    if (cells) keepCellsReadable(edit, slideId, elementId)
  },

  updateTableCellStyle(edit, action) {
    const { slideId, elementId, textStyle, paragraphStyle, fill, keepLegible, verticalAlign, padding, ranges } = action
    // Taken before any change, because the check for legibility at the end is given the slide as
    // it was.
    const before = edit.slide(slideId)
    const table = tableOf(edit, slideId, elementId)
    const range = checkedRange(table, action.range)
    if (ranges) checkTextRanges(table, range, ranges)
    const { deck } = edit
    const looks = tableLooks(table, deck)
    changeCells(edit, slideId, table, (cells) => {
      for (let row = range.startRow; row <= range.endRow; row++) {
        for (let column = range.startColumn; column <= range.endColumn; column++) {
          const cell = cells[row]![column]!
          const usual = textStyle && looks(row, column).run
          // Fields that were not given are left out and so stay unchanged. A new fill also clears
          // the gradient, top alignment is stored as null, and padding for some sides is laid over
          // what the cell has.
          let next = withFields(
            cell,
            {
              ...(fill !== undefined && {
                fill: paintOf(fill),
                fillGradient: null,
              }),
              ...(verticalAlign !== undefined && { verticalAlign: verticalAlign === 't' ? null : verticalAlign }),
              ...(padding !== undefined && { padding: padding && { ...cell.padding, ...padding } }),
            },
            deck.theme,
          )
          const isFirst = row === range.startRow && column === range.startColumn
          // Stretches count in the text of the first cell, so with them the other cells of the
          // range get no text formatting, though fill, alignment and padding still reach them.
          if ((textStyle ?? paragraphStyle) && (isFirst || !ranges)) {
            const text = next.text.map((paragraph, paragraphIndex): PptxParagraph => {
              const stretches = ranges?.filter((one) => one.paragraphIndex === paragraphIndex)
              // Stretches were given, but none for this paragraph, so its paragraph format stays
              // as well.
              if (stretches?.length === 0) return paragraph
              const formatted = paragraphStyle
                ? withParagraphStyle(
                    paragraph,
                    withMirroredSide(paragraph, paragraphStyle as Record<string, unknown>),
                    deck,
                  )
                : paragraph
              if (!textStyle) return formatted
              const fields = textStyle as Record<string, unknown>
              // An empty paragraph has no runs to cut, so it goes on to the branch below, where
              // its end style takes the format.
              if (stretches && formatted.runs.length > 0) {
                // Each stretch is applied to the result of the one before. The offsets still fit,
                // as only styles change and not the text.
                return stretches.reduce(
                  (styled, { startOffset, endOffset }) =>
                    changeRuns(styled, startOffset, endOffset, (run) => styledRun(run, fields, deck, usual)),
                  formatted,
                )
              }
              // The end style is changed where there is one and made where the paragraph is empty,
              // so that text typed there later gets the format. A paragraph with runs but no end
              // style does not gain one.
              return {
                ...formatted,
                runs: joinedRuns(formatted.runs.map((run) => styledRun(run, fields, deck, usual))),
                ...((formatted.endRunStyle ?? formatted.runs.length === 0) && {
                  endRunStyle: styledRun(formatted.endRunStyle ?? {}, fields, deck, usual),
                }),
              }
            })
            next = { ...next, text }
          }
          cells[row]![column] = next
        }
      }
      const { border, borderWidth, borderDash, borderTarget = 'all', clearBorder } = action
      // `clearBorder` respects the target, so 'outside' loses only the outer lines; the target
      // 'none' clears every edge in the range.
      if (clearBorder || borderTarget === 'none') {
        withBorders(cells, range, borderTarget, null, deck)
      } else if (border !== undefined || borderWidth !== undefined || borderDash !== undefined) {
        const line: PptxCellBorder = {
          ...(border !== undefined && { color: border }),
          ...(borderWidth !== undefined && { width: borderWidth }),
          ...(borderDash !== undefined && borderDash !== 'solid' && { dash: borderDash }),
        }
        withBorders(cells, range, borderTarget, line, deck)
      }
    })
    if (keepLegible) keepReadable(edit, before, { isMeant: ({ id }) => id === elementId })
  },

  updateTableLayout(edit, { slideId, elementId, colWidths, rowHeights, cellPadding }) {
    const table = tableOf(edit, slideId, elementId)
    if (colWidths && colWidths.length !== table.colWidths.length) {
      throw new KernelFailure(
        'InvalidAction',
        `The table has ${table.colWidths.length} columns, not ${colWidths.length}.`,
      )
    }
    if (rowHeights && rowHeights.length !== table.rows.length) {
      throw new KernelFailure('InvalidAction', `The table has ${table.rows.length} rows, not ${rowHeights.length}.`)
    }
    // A row keeps its own height where none is given, so padding can change alone. Given padding
    // is laid over each cell's own, side by side.
    const rows = table.rows.map((row, index) => ({
      height: rowHeights?.[index] ?? row.height,
      cells: cellPadding
        ? row.cells.map((cell) => ({ ...cell, padding: { ...cell.padding, ...cellPadding } }))
        : row.cells,
    }))
    // Width and height are summed anew only for the axis that was given, so the other keeps its
    // value.
    edit.updateElement(slideId, table, {
      ...table,
      rows: rowHeights || cellPadding ? rows : table.rows,
      ...(colWidths && { colWidths, width: sum(colWidths) }),
      ...(rowHeights && { height: sum(rowHeights) }),
    })
  },

  updateTableStyle(edit, action) {
    const table = tableOf(edit, action.slideId, action.elementId)
    // A false flag becomes undefined but stays among the fields, so that spreading them over the
    // table still overrides an older true.
    const fields = Object.entries(styleFields(action)).map(([name, value]) => [
      name,
      value === false ? undefined : value,
    ])
    // No cell moves, hence SAME. The looks before and after differ only through the new style
    // fields, and that difference restyles the cells.
    const next = rebuilt(
      table,
      shapeOf(table),
      edit.deck,
      SAME,
      Object.fromEntries(fields) as Partial<PptxTableElement>,
    )
    // `rebuilt` sets the size to the sums of widths and heights, which can differ from the
    // element's own; a change of style must not resize it.
    edit.updateElement(action.slideId, table, { ...next, width: table.width, height: table.height })
  },
}
