/*
 * Measures in pixels how narrow and how wide each column of a table can usefully be. Bounds rise
 * from paragraphs to cells, which add their margins, and from cells to columns; a nested table
 * goes the same way again and counts as one block. tableColumnBounds lets spanning cells widen
 * their columns, while columnContentMinimums leaves them out. Results without options are
 * remembered per cell and per rows array, and are computed anew when styles, fonts or the display
 * of hidden text change.
 */
import {
  resolveParagraphFormats,
  rowGridWidth,
  type ParagraphBlock,
  type TableBlock,
  tableCellGrid,
  type TableCell,
  type TextFormat,
  type WordBlock,
  type WordStyle,
} from '@/word/model'
import { firstLineStart, MARKER_OVERHANG } from '../lines/list-marker'
import { equationSize } from '../measure/equation-size'
import { currentFontEpoch } from '../measure/measurement-state'
import { createRunMeasurer } from '../measure/run-measurer'
import { pointsToPx } from '../rules/lengths'
import { isHiddenTextShown } from '../rules/line-metrics'
import { keepsWordsWhole, segmentCjkText } from '../rules/line-units'
import { isJustified } from '../rules/punctuation'
import { flattenMeasurePieces, inlineOffsetText } from '../rules/offset-text'
import { isTimesFamily } from '../rules/line-metrics'
import { resolveFontSlots } from '../rules/text-runs'
import { horizontalMargins } from './cell-margins'
import { sum, type WidthBounds } from './fit-widths'

/** No column gets narrower than this. */
export const MINIMUM_COLUMN_WIDTH = 8

export interface ColumnBounds extends WidthBounds {
  /** The minimum is that of ideographs that another font draws than the one asked for. */
  readonly fallbackHanMinimum: boolean
  /** A cell that spans several columns widened this one. */
  readonly minimumIncludesSpan: boolean
}

export interface BoundsOptions {
  /** Ideographs without a font of their own stay together. Else lines may end between any two. */
  readonly authoredHanFace?: boolean
  /**
   * Which view of tracked changes is measured; 'final' when left out.
   */
  readonly revisions?: string
  /** Addresses and names of programs, such as "server.port", may end lines behind their marks. */
  readonly splitsNames?: boolean
}

interface BlockBounds extends WidthBounds {
  readonly fallbackHanMinimum?: boolean
}

const IDEOGRAPH = /\p{Unified_Ideograph}/u
/**
 * A hyphen stays with the word before it, since a line may end behind it: "well-known" gives
 * "well-" and "known".
 */
const WORDS = /[^\s\-\u2010]+[-\u2010]?|[-\u2010]/gu
/**
 * Here a run of marks stays with the part before it: "server.port" gives "server." and "port".
 */
const WORDS_AND_PARTS_OF_NAMES = /[^\s\-\u2010./_:=&?]+[-\u2010./_:=&?]*|[-\u2010./_:=&?]+/gu

/** The width of a block's longest word, and of its longest line when nothing breaks it. */
export function blockContentBounds(
  block: WordBlock,
  styles: readonly WordStyle[],
  options: BoundsOptions = {},
): BlockBounds {
  if (block.type === 'table') {
    const columns = tableColumnBounds(block, styles, options)
    // Columns stand side by side, so their bounds add up, unlike those of blocks below each other,
    // of which the largest counts.
    return { min: sum(columns.map(({ min }) => min)), max: sum(columns.map(({ max }) => max)) }
  }
  return block.type === 'paragraph' ? paragraphBounds(block, styles, options) : { min: 0, max: 0 }
}

function paragraphBounds(paragraph: ParagraphBlock, styles: readonly WordStyle[], options: BoundsOptions): BlockBounds {
  const { revisions: view = 'final', authoredHanFace, splitsNames } = options
  const { paragraphFormat: format, textFormat } = resolveParagraphFormats(styles, paragraph)
  const text = inlineOffsetText(paragraph.children, view)
  const pieces = flattenMeasurePieces(paragraph.children, view, styles, textFormat)
  const han = authoredHanFace ? pieces.filter((piece) => IDEOGRAPH.test(piece.text)) : []
  // One piece with ideographs whose East Asian font isn't of the Times family is enough to let
  // lines break between ideographs again. Without authoredHanFace the list is empty and they
  // always may.
  const keepsFallback =
    han.length > 0 && han.every((piece) => isTimesFamily(resolveFontSlots(piece.format, textFormat).eastAsia))
  const splits = !keepsFallback
  const keepsWords = keepsWordsWhole(text, format)
  const measurer = createRunMeasurer(pieces, textFormat, { keepsMarks: !isJustified(format) })
  // Takes positions in the whole text, not in a line. Without a measurer each character counts as
  // half the font size, so 4 characters at 12 pt make 24 pt.
  const width = (start: number, end: number) =>
    measurer?.width(start, end) ?? (end - start) * pointsToPx(textFormat.fontSizePt ?? 10) * 0.5
  const { markerEndPx, textPx } = firstLineStart(paragraph, styles, format, textFormat)
  // Its first word would stand below a marker that takes the least of its room.
  const lead = Math.max(0, textPx) + (paragraph.numbering ? MARKER_OVERHANG : 0)
  const objects = objectWidths(paragraph, text, textFormat)
  // The offset is where the current line starts in the whole text. Only the first line starts at
  // 0, so only it gets the lead.
  let [min, max, offset] = [0, 0, 0]
  for (const line of text.split('\n')) {
    const start = offset === 0 ? lead : 0
    const onLine = objects.filter(({ at }) => at >= offset && at < offset + line.length)
    // Text and the objects in it add up to the longest line, whereas for the minimum each object
    // stands alone like a word.
    max = Math.max(max, start + width(offset, offset + line.length) + sum(onLine.map((one) => one.width)))
    min = Math.max(min, ...onLine.map((one) => one.width))
    for (const { 0: word, index } of line.matchAll(splitsNames ? WORDS_AND_PARTS_OF_NAMES : WORDS)) {
      let from = offset + index
      for (const part of splits ? segmentCjkText(word, keepsWords) : [word]) {
        const isFirst = from === 0
        // The word that opens the paragraph can't get away from its marker or first-line indent,
        // so it needs that room too: a word of 30 behind a lead of 20 asks for 50.
        min = Math.max(min, width(from, from + part.length) + (isFirst ? lead : 0))
        from += part.length
      }
    }
    // The 1 is for the line break that split took away. Without it, every later position would be
    // off.
    offset += line.length + 1
  }
  // Indents narrow every line, so they are added to both bounds at the end. Negative ones that
  // outweigh the others count as 0 and don't make the column narrower than its words.
  const indents = Math.max(0, pointsToPx((format.leftIndentPt ?? 0) + (format.rightIndentPt ?? 0)))
  if (text.trim() === '') {
    // Nothing but a list's marker needs room.
    const marker = paragraph.numbering ? Math.max(0, pointsToPx(format.leftIndentPt) + markerEndPx) : 0
    return { min: marker, max: Math.max(marker, max + indents) }
  }
  return { min: min + indents, max: max + indents, fallbackHanMinimum: keepsFallback }
}

/** Pictures, drawings and equations that stand in the line can't be broken. */
function objectWidths(
  { children }: ParagraphBlock,
  text: string,
  textFormat: TextFormat,
): { at: number; width: number }[] {
  // Objects stand in the text as U+FFFC. Without one there is nothing to look for.
  if (!text.includes('\ufffc')) return []
  const found: { at: number; width: number }[] = []
  let at = -1
  const walk = (nodes: ParagraphBlock['children']) => {
    for (const node of nodes) {
      if (node.type === 'revision' && node.changeType === 'delete') continue
      if ('children' in node) walk(node.children)
      else if (!['text', 'tab', 'break'].includes(node.type)) {
        // Each object takes the next placeholder, so nodes must be walked in the order of the
        // text. One that floats moves the position on as well, though its width isn't counted;
        // else the next object would get its place.
        at = text.indexOf('\ufffc', at + 1)
        const isInline = !('wrap' in node) || node.wrap === undefined || node.wrap === 'inline'
        const width = node.type === 'math' ? equationSize(node, textFormat).width : 'widthPx' in node && node.widthPx
        if (at >= 0 && isInline && width) found.push({ at, width })
      }
    }
  }
  walk(children)
  return found
}

const isNoWrap = (cell: TableCell): boolean => cell.style?.['white-space'] === 'nowrap'

interface CellEntry {
  readonly key: readonly unknown[]
  readonly bounds: BlockBounds
}
/**
 * Only for calls without options, as the key doesn't hold them.
 */
const knownCells = new WeakMap<TableCell, CellEntry>()

export function cellContentBounds(
  cell: TableCell,
  table: TableBlock,
  styles: readonly WordStyle[],
  options?: BoundsOptions,
): BlockBounds {
  if (options) return measureCell(cell, table, styles, options)
  // The margins are in the key because they can come from the table, which may change while the
  // cell object stays the same.
  const key = [styles, currentFontEpoch(), isHiddenTextShown(), horizontalMargins(cell, table)]
  const entry = knownCells.get(cell)
  if (entry?.key.every((part, index) => part === key[index])) return entry.bounds
  const bounds = measureCell(cell, table, styles, {})
  knownCells.set(cell, { key, bounds })
  return bounds
}

function measureCell(
  cell: TableCell,
  table: TableBlock,
  styles: readonly WordStyle[],
  options: BoundsOptions,
): BlockBounds {
  // Starting at the minimum gives even an empty cell 8 pixels plus its margins.
  let [min, max, fallbackHanMinimum] = [MINIMUM_COLUMN_WIDTH, MINIMUM_COLUMN_WIDTH, false]
  for (const block of cell.blocks) {
    const bounds = blockContentBounds(block, styles, options)
    // Without wrapping a paragraph needs its longest line whole. A nested table in such a cell
    // keeps its own minimum.
    const least = block.type === 'paragraph' && isNoWrap(cell) ? bounds.max : bounds.min
    // The flag belongs to the block that sets the minimum: a wider one replaces it, and among
    // equally wide ones a single flagged block is enough.
    if (least > min) fallbackHanMinimum = bounds.fallbackHanMinimum === true
    else if (least === min && bounds.fallbackHanMinimum) fallbackHanMinimum = true
    min = Math.max(min, least)
    max = Math.max(max, bounds.max)
  }
  const margins = horizontalMargins(cell, table)
  return { min: min + margins, max: max + margins, fallbackHanMinimum }
}

/**
 * Rows may reach further than the columns listed, and a table without either still counts as one
 * column.
 */
export const gridColumnCount = (table: TableBlock): number =>
  Math.max(1, table.columns?.length ?? 0, ...table.rows.map(rowGridWidth))

interface Remembered {
  readonly key: readonly unknown[]
  readonly bounds: readonly ColumnBounds[]
}
const known = new WeakMap<TableBlock['rows'], Remembered>()

export function tableColumnBounds(
  table: TableBlock,
  styles: readonly WordStyle[],
  options?: BoundsOptions,
): readonly ColumnBounds[] {
  // An empty options object counts as none and may use the cache. Bounds with real options are
  // measured each time.
  if (options && Object.keys(options).length > 0) return resolveBounds(table, styles, options)
  const key = [styles, gridColumnCount(table), currentFontEpoch(), isHiddenTextShown(), table.cellPaddingPt]
  const entry = known.get(table.rows)
  if (entry?.key.every((part, index) => part === key[index])) return entry.bounds
  const bounds = resolveBounds(table, styles)
  known.set(table.rows, { key, bounds })
  return bounds
}

function resolveBounds(table: TableBlock, styles: readonly WordStyle[], options?: BoundsOptions): ColumnBounds[] {
  const columns = Array.from({ length: gridColumnCount(table) }, () => ({
    min: 0,
    max: 0,
    fallbackHanMinimum: false,
    minimumIncludesSpan: false,
  }))
  const cells = tableCellGrid(table).map((entry) => ({
    ...entry,
    bounds: cellContentBounds(entry.cell, table, styles, options),
  }))
  // columnEnd is the last column covered, not the one behind it, hence the 1.
  const widthOf = ({ columnStart, columnEnd }: (typeof cells)[number]) => columnEnd - columnStart + 1
  for (const cell of cells) {
    const column = columns[cell.columnStart]
    if (!column || widthOf(cell) > 1) continue
    const { min, max, fallbackHanMinimum = false } = cell.bounds
    if (min > column.min) column.fallbackHanMinimum = fallbackHanMinimum
    else if (min === column.min && fallbackHanMinimum) column.fallbackHanMinimum = true
    column.min = Math.max(column.min, min)
    column.max = Math.max(column.max, max)
  }
  // Cells in one column have been counted by now, and narrow spans come before wide ones, so each
  // span adds only what its columns still lack. With minimums of 50 and 30, a cell across both
  // that needs 100 adds 10 to each, giving 60 and 40, and a span of three then starts from these.
  for (const cell of cells.filter((one) => widthOf(one) > 1).sort((a, b) => widthOf(a) - widthOf(b))) {
    const covered = columns.slice(cell.columnStart, cell.columnEnd + 1)
    for (const side of ['min', 'max'] as const) {
      const missing = cell.bounds[side] - sum(covered.map((column) => column[side]))
      if (missing <= 0) continue
      for (const column of covered) {
        column[side] += missing / covered.length
        if (side === 'min') column.minimumIncludesSpan = true
      }
    }
  }
  return columns.map((column) => {
    // A column that got no width from any cell falls back to the minimum. Elsewhere max is raised
    // to min where needed, as distributeByContentBounds relies on max - min not being negative.
    const isEmpty = column.max <= 0
    const min = isEmpty ? MINIMUM_COLUMN_WIDTH : column.min
    return { ...column, min, max: isEmpty ? MINIMUM_COLUMN_WIDTH : Math.max(column.max, min) }
  })
}

export interface ContentMinimums {
  /** With the margins of the cells. */
  readonly widths: readonly number[]
  /**
   * The largest left and right margins together of any cell counted in the column, which may be
   * another cell than the one that set the width.
   */
  readonly margins: readonly number[]
}

interface RememberedMinimums {
  readonly key: readonly unknown[]
  readonly minimums: ContentMinimums
}
const knownMinimums = new WeakMap<TableBlock['rows'], RememberedMinimums>()

/** What each column needs for the cells that stand in it alone. */
export function columnContentMinimums(table: TableBlock, styles: readonly WordStyle[]): ContentMinimums {
  // The number of columns is in the key since it can set the length of the arrays, which are as
  // long as the grid is wide.
  const key = [
    styles,
    table.columns?.length,
    currentFontEpoch(),
    isHiddenTextShown(),
    table.cellPaddingPt,
    table.styleId,
  ]
  const entry = knownMinimums.get(table.rows)
  if (entry?.key.every((part, index) => part === key[index])) return entry.minimums
  const minimums = resolveMinimums(table, styles)
  knownMinimums.set(table.rows, { key, minimums })
  return minimums
}

function resolveMinimums(table: TableBlock, styles: readonly WordStyle[]): ContentMinimums {
  const count = gridColumnCount(table)
  const zeros = () => Array.from({ length: count }, () => 0)
  const [widths, margins] = [zeros(), zeros()]
  for (const { cell, columnStart, columnEnd } of tableCellGrid(table)) {
    // Spanning cells are skipped, so a column with nothing else in it stays at 0 and doesn't get
    // the minimum width that tableColumnBounds would give it.
    if (columnEnd > columnStart || columnStart >= count) continue
    const { min } = cellContentBounds(cell, table, styles)
    widths[columnStart] = Math.max(widths[columnStart]!, min)
    margins[columnStart] = Math.max(margins[columnStart]!, horizontalMargins(cell, table))
  }
  return { widths, margins }
}
