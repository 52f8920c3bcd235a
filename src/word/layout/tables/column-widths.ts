/*
 * Turns a table and its width in pixels into one width per column. A table that names no widths
 * shares its width by content, and the others first go through autofitColumnWidths, which tries
 * long names, then the widths of cells, then a grid widened for the longest words. There,
 * undefined means that nothing has to differ from the grid, and tableColumnWidths falls back to
 * gridWidths. Results are remembered by the rows array, so rows must be replaced and not changed
 * in place.
 */
import { type TableBlock, tableCellGrid, type WordStyle } from '@/word/model'
import { currentFontEpoch } from '../measure/measurement-state'
import { isPercentage, lengthPx, pointsToPx } from '../rules/lengths'
import { isHiddenTextShown } from '../rules/line-metrics'
import { columnContentMinimums, gridColumnCount, MINIMUM_COLUMN_WIDTH, tableColumnBounds } from './content-bounds'
import {
  distributeByContentBounds,
  fitContentWithMargins,
  fitWidthsToMinimums,
  scaleTo,
  sharedShortage,
  sum,
  type WidthBounds,
} from './fit-widths'

export const isFixedLayout = (table: TableBlock): boolean =>
  table.autoFit === 'fixed' || table.style?.['table-layout'] === 'fixed'

/**
 * The 100 only gives percentages something to refer to, since all that counts is whether the
 * result is above 0. A width of 0 is no width.
 */
export const hasOwnWidth = (value: string | number | undefined): boolean =>
  value !== undefined && value !== 'auto' && (lengthPx(value, 100) ?? 0) > 0

/** Nothing in such a table asks for a width, so its content decides. */
export function isContentSized(table: TableBlock): boolean {
  return !isFixedLayout(table) && !hasOwnWidth(table.width ?? table.style?.width) && !hasCellWidths(table)
}

/**
 * A table without columns counts as given, so it never takes the paths that share by text. The
 * width of the table itself plays no part here, unlike in isContentSized.
 */
const isGiven = (table: TableBlock) =>
  !table.columns?.length || table.columns.some(({ width }) => hasOwnWidth(width)) || hasCellWidths(table)

const hasCellWidths = ({ rows }: TableBlock) => rows.some(({ cells }) => cells.some(({ width }) => hasOwnWidth(width)))

/** One width for each column of the grid. */
export function tableColumnWidths(table: TableBlock, tableWidth: number, styles: readonly WordStyle[] = []): number[] {
  const contentSized = isContentSized(table)
  // A content-sized table that fits its window goes this way too, and falls back to its content
  // bounds below when nothing comes out.
  const fitted =
    !contentSized || table.autoFit === 'window' ? autofitColumnWidths(table, tableWidth, styles) : undefined
  if (fitted) return fitted
  return contentSized
    ? distributeByContentBounds(tableColumnBounds(table, styles), tableWidth)
    : gridWidths(table, tableWidth)
}

function gridWidths(table: TableBlock, tableWidth: number): number[] {
  const count = gridColumnCount(table)
  // Widths of 0 or less become undefined, so that they count as missing below.
  const given = Array.from({ length: count }, (_, index) => {
    const width = lengthPx(table.columns?.[index]?.width, tableWidth) ?? 0
    return width > 0 ? width : undefined
  })
  const missing = given.filter((width) => width === undefined).length
  if (missing === count) return given.map(() => tableWidth / count)
  const known = given.map((width) => width ?? 0)
  if (missing === 0) return scaleTo(known, tableWidth)
  const room = tableWidth - sum(known)
  // Columns without a width share what is left: in 600, with 200 and 100 known and two missing,
  // each gets 150. Where nothing is left they take an even share and all are scaled down: 400, 300
  // and a missing one become 400, 300 and 200, then about 267, 200 and 133.
  const widths = given.map((width) => width ?? (room > 0 ? room / missing : tableWidth / count))
  return sum(widths) > tableWidth ? scaleTo(widths, tableWidth) : widths
}

interface Remembered {
  readonly key: readonly unknown[]
  readonly widths: number[] | undefined
}
/**
 * One entry per rows array, for the last key only. An undefined result is remembered as well,
 * which is why the entry is tested and not its widths.
 */
const known = new WeakMap<TableBlock['rows'], Remembered>()

/** The widths that cells ask for, as far as words have room; nothing when the grid already says the same. */
export function autofitColumnWidths(
  table: TableBlock,
  tableWidth: number,
  styles: readonly WordStyle[] = [],
): number[] | undefined {
  if (isFixedLayout(table)) return undefined
  const { columns, width, autoFit, cellPaddingPt, styleId } = table
  // Whatever else of the table the result depends on has to be in the key, or a changed table with
  // the same rows would get old widths.
  const facts = [columns, width, autoFit === 'window', cellPaddingPt, styleId]
  const key = [tableWidth, styles, currentFontEpoch(), isHiddenTextShown(), ...facts]
  const entry = known.get(table.rows)
  if (entry?.key.every((part, index) => part === key[index])) return entry.widths
  // The first that returns widths wins. The order matters: widenedGrid answers every table without
  // given widths, so long names have to be looked at before it.
  const widths =
    widthsWithBrokenNames(table, tableWidth, styles) ??
    resolveAutofit(table, tableWidth, styles) ??
    widenedGrid(table, tableWidth, styles)
  known.set(table.rows, { key, widths })
  return widths
}

/** Next to a long text, "12 m" would else be broken for a few pixels that the text doesn't miss. */
function withShortLinesWhole(bounds: readonly WidthBounds[], tableWidth: number): readonly WidthBounds[] {
  // Two thirds of an even share: in 600 with three columns about 133. A column with min 20 and max
  // 40 gets min 40 and stays on one line, while one with max 2000 is raised to 133 at most. If the
  // raised minimums fill the table, the old bounds stay.
  const ownShare = (tableWidth / bounds.length) * (2 / 3)
  const whole = bounds.map(({ min, max }) => ({ min: Math.max(min, Math.min(max, ownShare)), max }))
  return sum(whole.map(({ min }) => min)) < tableWidth ? whole : bounds
}

/**
 * Where nobody said how wide columns are, long names of options, files or addresses are rather broken than that the
 * sentences beside them stand in a narrow column. Nothing where all have room.
 */
export function widthsWithBrokenNames(
  table: TableBlock,
  tableWidth: number,
  styles: readonly WordStyle[],
): number[] | undefined {
  if (isGiven(table)) return undefined
  const bounds = tableColumnBounds(table, styles)
  // A third of the table at most, less with more than three columns: of 600, 200 for two columns
  // and 120 for five.
  const readable = tableWidth / Math.max(3, bounds.length)
  if (!bounds.some(({ min }) => min > readable)) return undefined
  const widths = distributeByContentBounds(withShortLinesWhole(bounds, tableWidth), tableWidth)
  // Breaking names is only worth it if some column would get less than its whole text and less
  // than the readable width.
  if (!bounds.some(({ max }, index) => widths[index]! < Math.min(max, readable) - 0.01)) return undefined
  const parts = tableColumnBounds(table, styles, { splitsNames: true }).map(({ min }) => min)
  // A wide word must also have marks to break at. If its longest part is as wide as the word
  // itself, nothing is gained.
  const hasLongNames = bounds.some(({ min }, index) => min > readable && parts[index]! < min)
  const maximums = bounds.map(({ max }) => max)
  return hasLongNames ? fitWidthsToMinimums(sharedShortage(maximums, tableWidth), parts, tableWidth) : undefined
}

/**
 * The grid with room for the longest word of each column; nothing when it has that. Where nobody said how wide columns are,
 * they share the table by their texts.
 */
function widenedGrid(table: TableBlock, tableWidth: number, styles: readonly WordStyle[]): number[] | undefined {
  if (!isGiven(table)) {
    const bounds = withShortLinesWhole(tableColumnBounds(table, styles), tableWidth)
    return distributeByContentBounds(bounds, tableWidth)
  }
  const grid = gridWidths(table, tableWidth)
  const { widths } = columnContentMinimums(table, styles)
  // The hundredth of a pixel keeps rounding from counting as a lack of room.
  return widths.some((width, index) => width > grid[index]! + 0.01)
    ? fitWidthsToMinimums(grid, widths, tableWidth)
    : undefined
}

function resolveAutofit(table: TableBlock, tableWidth: number, styles: readonly WordStyle[]): number[] | undefined {
  const count = gridColumnCount(table)
  // Widths of cells are matched to columns by index, which needs a grid with as many columns as
  // the rows take up.
  if (count !== table.columns?.length) return undefined
  const minimums = columnContentMinimums(table, styles)
  if (table.autoFit === 'window') {
    // Margins are taken off first, so that only content shrinks: in 300, two contents of 200 with
    // margins of 10 share 280 and end at 150 each.
    const contents = minimums.widths.map((width, index) => width - minimums.margins[index]!)
    const squeezed = fitContentWithMargins(tableWidth, contents, minimums.margins)
    if (squeezed || isContentSized(table)) return squeezed
  }
  const grid = table.columns.map(({ width }) => lengthPx(width, tableWidth) ?? 0)
  const asked = table.columns.map((): number | undefined => undefined)
  for (const { cell, columnStart, columnEnd } of tableCellGrid(table)) {
    // Only cells in a single column count, and the first with a width above 0 decides for its
    // column.
    if (columnEnd > columnStart || columnStart >= count || asked[columnStart] !== undefined) continue
    const width = lengthPx(cell.width, tableWidth)
    if (width !== undefined && width > 0) asked[columnStart] = width
  }
  const missing = asked.filter((width) => width === undefined).length
  let widths: number[]
  if (missing > 0) {
    const room = tableWidth - sum(asked.map((width) => width ?? 0))
    if (missing === count || room <= 0) return undefined
    if (grid.some((width) => width > 0)) {
      // Cells and grid agree if each asked width is that of the grid, and not a percentage there,
      // and each column without one has none in the grid either. The grid then leads to the same
      // widths, so a result is needed only where a word lacks room.
      const agrees = asked.every((width, index) => {
        if (width === undefined) return grid[index]! <= 0
        return !isPercentage(table.columns![index]!.width) && Math.abs(width - grid[index]!) <= 0.01
      })
      if (!agrees) return undefined
      widths = asked.map((width) => width ?? room / missing)
      const isTight = minimums.widths.some((minimum, index) => minimum > widths[index]! + 0.01)
      return isTight ? fitWidthsToMinimums(widths, minimums.widths, tableWidth) : undefined
    }
    // The least that a column without a width should get: the minimum width and the usual side
    // margins, but no more than an even share. If the room doesn't give that to each, all columns
    // become equal.
    const base = Math.min(MINIMUM_COLUMN_WIDTH + 2 * pointsToPx(5.4), tableWidth / count)
    if (room < base * missing) widths = asked.map(() => tableWidth / count)
    else widths = asked.map((width) => width ?? room / missing)
  } else widths = asked as number[]

  widths = percentageWidths(table, tableWidth) ?? scaleTo(widths, tableWidth)
  widths = fitWidthsToMinimums(widths, minimums.widths, tableWidth)
  const gridTotal = sum(grid)
  // Compares with the grid scaled to the table. A pixel of difference is let pass, but a column
  // that would be wider than its scaled grid must have its longest word fit the grid as well.
  const isGrid =
    gridTotal > 0 &&
    widths.every((width, index) => {
      const own = (grid[index]! * tableWidth) / gridTotal
      // Not even a little may be missing for a column's longest word.
      return Math.abs(width - own) <= 1 && (width <= own || minimums.widths[index]! <= own + 0.01)
    })
  return isGrid ? undefined : widths
}

/** The shares that all rows of a table as wide as its window agree on. */
function percentageWidths(table: TableBlock, tableWidth: number): number[] | undefined {
  const { rows, autoFit, width } = table
  const count = gridColumnCount(table)
  if (autoFit !== 'window' || !/^100(?:\.0+)?%$/.test(String(width)) || count < 2 || rows.length < 2) return undefined
  const shares = Array.from({ length: count }, () => 0)
  for (const { cells } of rows) {
    const own = cells.map((cell) => {
      const isSingle = (cell.columnSpan ?? 1) === 1 && (cell.rowSpan ?? 1) === 1
      return isSingle && isPercentage(cell.width) ? parseFloat(String(cell.width)) : 0
    })
    // Every cell must stand in one column and have a percentage, and the row must add up to 100
    // within 0.04, as rounded shares such as 33.33 three times do.
    const isWhole = own.length === count && own.every((share) => share > 0) && Math.abs(sum(own) - 100) <= 0.04 + 1e-9
    if (!isWhole) return undefined
    for (const [index, share] of own.entries()) shares[index] = Math.max(shares[index]!, share)
  }
  // The last column takes the rest, so the widths fill the table. From 33.34, 33.33, 33.33 and
  // 33.33, 33.33, 33.34 the first two keep 33.34 and 33.33 and the last gets 33.33: in 600 that is
  // 200.04, 199.98 and 199.98.
  const last = 100 - sum(shares.slice(0, -1))
  if (last <= 0 || last > shares.at(-1)! + 0.04 + 1e-9) return undefined
  return [...shares.slice(0, -1), last].map((share) => (share * tableWidth) / 100)
}
