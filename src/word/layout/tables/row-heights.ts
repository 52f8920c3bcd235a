import {
  type ParagraphBlock,
  resolveParagraphFormats,
  type TableBlock,
  tableCellGrid,
  type TableCell,
  type TableRow,
  type WordBlock,
} from '@/word/model'
import { type BlockBox, cellContext, type FlowContext, hasExactLines, paragraphBox } from '../blocks/paragraph-lines'
import { framedParagraph } from '../blocks/framed-paragraph'
import { sourceOf } from '../blocks/paragraph-piece'
import { currentFontEpoch } from '../measure/measurement-state'
import { currentFontScale } from '../measure/run-measurer'
import { movedExclusions } from '../lines/exclusions'
import type { Exclusion, LayoutPiece } from '../piece'
import { lengthPx, pointsToPx } from '../rules/lengths'
import { isHiddenTextShown } from '../rules/line-metrics'
import { borderExtentPt, sharesBorders } from '../rules/paragraph-borders'
import { pairSpacingSuppression } from '../rules/spacing'
import { layoutSettings } from '../settings'
import { isRowSeen, resolveTableBorders } from './borders'
import { horizontalMargins, verticalMargins } from './cell-margins'
import { blockContentBounds } from './content-bounds'
import { resolveTableGeometry, type TableGeometry } from './geometry'
import { sum } from './fit-widths'

/** Content in another format, shown in a frame of its own. */
const ALT_CHUNK_HEIGHT = 380
const OPAQUE_HEIGHT = 24

/** The room of a block in a column, without what stands around it. */
export function blockBox(block: WordBlock, width: number, context: FlowContext, gridPitch?: number): BlockBox {
  switch (block.type) {
    case 'paragraph':
      return paragraphBox(block, width, context, gridPitch)
    case 'table':
      return { height: tableHeight(block, width, context), before: 0, after: 0 }
    case 'sectionBreak':
      return { height: 0, before: 0, after: 0 }
    default:
      return { height: block.altChunk ? ALT_CHUNK_HEIGHT : OPAQUE_HEIGHT, before: 0, after: 0 }
  }
}

/** The height of a block with its spacing. */
export function estimateBlockHeight(block: WordBlock, width: number, context: FlowContext, gridPitch?: number): number {
  const { height, before, after } = blockBox(block, width, context, gridPitch)
  return height + before + after
}

export function tableHeight(table: TableBlock, width: number, context: FlowContext): number {
  const heights = tableRowHeights(table, resolveTableGeometry(table, width, context.styles), context)
  const height = sum(heights)
  return height > 0 ? height + tableExtraHeight(table) : 0
}

/** What a table takes beside its rows: its last line, or the gap above the first row. */
export function tableExtraHeight(table: TableBlock): number {
  const { separate, rowSpacing, boundaries } = wholeTableBorders(table)
  return separate ? rowSpacing : (boundaries.at(-1) ?? 0)
}

interface Remembered {
  readonly key: readonly unknown[]
  readonly height: number
}
const known = new WeakMap<TableRow, Remembered>()

const spans = new WeakMap<TableBlock, boolean>()

/** Whether a cell of the table reaches over several rows. */
export function hasRowSpans(table: TableBlock): boolean {
  const source = sourceOf(table) as TableBlock
  let found = spans.get(source)
  if (found === undefined) {
    found = source.rows.some(({ cells }) => cells.some(({ rowSpan = 1 }) => rowSpan > 1))
    spans.set(source, found)
  }
  return found
}

/** The borders of the whole table, whichever piece of it is asked about. */
export const wholeTableBorders = (table: TableBlock) => resolveTableBorders(sourceOf(table) as TableBlock)

/** The line above a row. */
export function lineAboveRow(table: TableBlock, row: TableRow): number {
  const { separate, boundaries, rowIndices } = wholeTableBorders(table)
  return separate ? 0 : (boundaries[rowIndices.get(row.id) ?? 0] ?? 0)
}

/** The heights of all rows with their lines and gaps; 0 for those that aren't seen. */
export function tableRowHeights(table: TableBlock, geometry: TableGeometry, around: FlowContext): readonly number[] {
  const context = cellContext(around)
  const { rowSpacing } = wholeTableBorders(table)
  const columns = geometry.columnWidths.map((width) => Math.round(width * 100)).join()
  const { styles, view } = context
  const margins = horizontalMargins(undefined, table)
  const facts = [columns, margins, styles, view, currentFontEpoch(), currentFontScale(), isHiddenTextShown()]
  const heights = table.rows.map((row) => {
    if (!isRowSeen(row)) return 0
    const line = lineAboveRow(table, row)
    const key = [line, ...facts, layoutSettings()]
    const entry = known.get(row)
    if (entry?.key.every((part, index) => part === key[index])) return entry.height
    const height = rowHeight(row, table, geometry, context, line)
    known.set(row, { key, height })
    return height
  })
  if (hasRowSpans(table)) growSpannedRows(table, geometry, context, heights)
  return rowSpacing > 0 ? heights.map((height) => (height > 0 ? height + rowSpacing : 0)) : heights
}

/** Cells over several rows make the last of them higher when they need more room. */
function growSpannedRows(table: TableBlock, geometry: TableGeometry, context: FlowContext, heights: number[]): void {
  const { rowSpacing } = wholeTableBorders(table)
  const entries = tableCellGrid(table)
    .filter(({ rowIndex, rowEndIndex }) => rowEndIndex > rowIndex && isRowSeen(table.rows[rowIndex]!))
    .sort((a, b) => a.rowEndIndex - b.rowEndIndex)
  for (const { cell, rowIndex, rowEndIndex } of entries) {
    const rows = table.rows.slice(rowIndex, rowEndIndex + 1)
    const seen = rows.flatMap((row, index) => (isRowSeen(row) ? [rowIndex + index] : []))
    const needed = cellHeight(cell, table, geometry, context) + lineAboveRow(table, rows[0]!)
    const missing = needed - sum(seen.map((index) => heights[index]!)) - rowSpacing * (seen.length - 1)
    const last = seen.findLast((index) => table.rows[index]!.heightRule !== 'exact')
    if (missing > 0 && last !== undefined) heights[last]! += missing
  }
}

/** The margins of cells whose end marks take no room stand beside the height that their row asks for. */
export function hiddenMarksPadding(row: TableRow, table: TableBlock): number {
  const isOpen = row.heightRule !== 'auto' && row.heightRule !== 'exact' && (lengthPx(row.height) ?? 0) > 0
  if (!isOpen || table.styleId !== undefined || wholeTableBorders(table).separate) return 0
  const cells = row.isHeader ? row.cells.filter(({ rowSpan = 1 }) => rowSpan === 1) : row.cells
  if (!cells.every(({ hideMark, rowSpan = 1 }) => hideMark && rowSpan === 1)) return 0
  const [first = 0, ...others] = cells.map((cell) => verticalMargins(cell, table))
  return others.every((one) => one === first) ? first : 0
}

function rowHeight(
  row: TableRow,
  table: TableBlock,
  geometry: TableGeometry,
  context: FlowContext,
  border: number,
): number {
  const own = lengthPx(row.height) ?? 0
  if (row.heightRule === 'exact' && own > 0) return own
  const least = row.heightRule === 'auto' ? 0 : own + hiddenMarksPadding(row, table)
  const start = Math.max(border, least)
  if (row.cells.length === 0) return Math.max(start, verticalMargins(undefined, table) + 12)
  const single = row.cells.filter((cell) => (cell.rowSpan ?? 1) === 1)
  const heightOfCell = (cell: TableCell) =>
    own === 0 && isVertical(cell) ? turnedHeight(cell, table, context) : cellHeight(cell, table, geometry, context)
  return Math.max(start, ...single.map((cell) => heightOfCell(cell) + border))
}

/** Rows without a height of their own hold the longest word of turned text. */
function turnedHeight(cell: TableCell, table: TableBlock, { styles, view }: FlowContext): number {
  const margins = Math.max(verticalMargins(cell, table), horizontalMargins(cell, table))
  const words = cell.blocks.map((block) => blockContentBounds(block, styles, { revisions: view }).min)
  return margins + Math.ceil(Math.max(12, ...words)) + 2
}

/** The objects of a paragraph that text flows around. */
const exclusionsOf = (block: ParagraphBlock, width: number, context: FlowContext): readonly Exclusion[] =>
  paragraphBox(block, width, context).exclusions

/** How far down they reach. */
export const objectBottoms = (block: WordBlock, width: number, context: FlowContext, top: number): number[] =>
  block.type === 'paragraph' ? exclusionsOf(block, width, context).map(({ bottom }) => top + bottom) : []

/** A cell with its margins. */
export function cellHeight(cell: TableCell, table: TableBlock, geometry: TableGeometry, context: FlowContext): number {
  const margins = verticalMargins(cell, table)
  const width = cellContentWidth(cell, table, geometry)
  // Text that runs from top to bottom breaks at the height of its row, which nothing but the row itself can say.
  if (isVertical(cell)) return margins + 12
  const last = cell.blocks.at(-1)
  // A hidden end mark gives no height to the line that has nothing else.
  const hidesLast = cell.hideMark === true && last?.type === 'paragraph' && isEmpty(last)
  const content = heightWithObjects(hidesLast ? cell.blocks.slice(0, -1) : cell.blocks, width, context, true)
  if (hidesLast) return margins + content
  const [only] = cell.blocks
  const isExact = only?.type === 'paragraph' && cell.blocks.length === 1 && hasExactLines(only, context.styles)
  return margins + (isExact ? content : Math.max(content, 8))
}

export const isVertical = (cell: TableCell): boolean => /vertical|sideways/.test(cell.style?.['writing-mode'] ?? '')

const isEmpty = ({ children }: ParagraphBlock): boolean =>
  children.every((node) => node.type === 'text' && node.text === '')

export const cellContentWidth = (cell: TableCell, table: TableBlock, geometry: TableGeometry): number =>
  Math.max(1, (geometry.cellWidths.get(cell.id) ?? geometry.tableWidth) - horizontalMargins(cell, table))

export interface PlacedBlock extends BlockBox {
  readonly block: WordBlock
  /** Where its text begins and ends below the top of the content. */
  readonly top: number
  readonly bottom: number
  /** How far down a table reaches that stands beside the text. */
  readonly besideBottom?: number
  /** What of the blocks above stands beside it, from where its text begins. */
  readonly beside?: readonly Exclusion[]
}

const NO_ROOM: BlockBox = { height: 0, before: 0, after: 0 }

/** Blocks one below the other. */
export function stackBlocks(
  blocks: readonly WordBlock[],
  width: number,
  context: FlowContext,
  isCell = false,
): PlacedBlock[] {
  const { styles } = context
  const formatOf = (paragraph: ParagraphBlock) => resolveParagraphFormats(styles, paragraph).paragraphFormat
  const { contextualSpacingInTables, noHtmlParagraphAutoSpacing } = layoutSettings()
  const placed: PlacedBlock[] = []
  let bottom = 0
  let pending = 0
  let previous: ParagraphBlock | undefined
  let beside: readonly Exclusion[] = []
  for (const [index, block] of blocks.entries()) {
    const framed = isCell && block.type === 'paragraph' ? framedParagraph(block, width, context) : undefined
    const { __layoutFloatExclusion: exclusion = framed?.exclusion } = block as LayoutPiece
    if (exclusion) {
      const top = bottom + pending
      placed.push({ ...NO_ROOM, block, top, bottom: top, besideBottom: top + exclusion.bottom })
      beside = [...beside, ...movedExclusions([exclusion], top)]
      continue
    }
    // The paragraph that a cell must have behind a table isn't seen.
    const isUnseen =
      isCell &&
      index > 0 &&
      index === blocks.length - 1 &&
      blocks[index - 1]!.type === 'table' &&
      block.type === 'paragraph' &&
      isEmpty(block)
    let box = isUnseen ? NO_ROOM : blockBox(block, width, context)
    if (box.height === 0) {
      placed.push({ ...box, block, top: bottom, bottom })
      continue
    }
    let { before, after } = box
    if (block.type === 'paragraph') {
      const format = formatOf(block)
      if (!previous && format.autoSpaceBefore) before = 0
      if (index === blocks.length - 1 && format.autoSpaceAfter) after = 0
      if (previous) {
        const dropped = pairSpacingSuppression(previous, block, styles, formatOf, contextualSpacingInTables)
        if (dropped.after) pending = 0
        if (dropped.before) before = 0
      }
    }
    const gap = noHtmlParagraphAutoSpacing ? pending + before : Math.max(pending, before)
    const isParagraph = block.type === 'paragraph'
    // Neighbours in one box have no line between them, unless they ask for one.
    if (isParagraph && sharesBorders(previous, block, styles))
      bottom -= pointsToPx(borderExtentPt(undefined, previous!, styles, 'bottom'))
    const top = bottom + gap + (isParagraph ? pointsToPx(borderExtentPt(previous, block, styles, 'top')) : 0)
    const around = isParagraph ? movedExclusions(beside, -top) : []
    if (isParagraph && around.length > 0) box = paragraphBox(block, width, context, undefined, around)
    // Objects of a paragraph that hang down have the text of the next ones beside them, too.
    if (isParagraph) beside = [...beside, ...movedExclusions(exclusionsOf(block, width, context), top)]
    bottom = top + box.height + (isParagraph ? pointsToPx(borderExtentPt(undefined, block, styles, 'bottom')) : 0)
    placed.push({ ...box, before, after, block, top, bottom, ...(around.length > 0 && { beside: around }) })
    pending = after
    previous = block.type === 'paragraph' ? block : undefined
  }
  return placed
}

/** The height of what holds the objects beside its text whole: cells and footers. */
export function heightWithObjects(
  blocks: readonly WordBlock[],
  width: number,
  context: FlowContext,
  isCell = false,
): number {
  const placed = stackBlocks(blocks, width, context, isCell)
  return Math.max(
    bottomOf(placed),
    ...placed.map(({ besideBottom = 0 }) => besideBottom),
    ...placed.flatMap(({ block, top }) => objectBottoms(block, width, context, top)),
  )
}

export function contentHeight(blocks: readonly WordBlock[], width: number, context: FlowContext): number {
  const placed = stackBlocks(blocks, width, context)
  return Math.max(bottomOf(placed), ...placed.map(({ besideBottom = 0 }) => besideBottom))
}

function bottomOf(placed: readonly PlacedBlock[]): number {
  const last = placed.findLast(({ height }) => height > 0)
  return last ? last.bottom + last.after : 0
}
