import {
  type CellPosition,
  type CellRange,
  columnPixels,
  DEFAULT_COLUMN_PIXELS,
  DEFAULT_ROW_PIXELS,
  type IndexMap,
  rowPixels,
  type WorksheetState,
} from '../model'
import { type AxisLayout, createAxisLayout, indexAt, sizeOf, startOf, totalOf } from './axis-layout'

export const COLUMN_HEADER_HEIGHT = 24
const LEAST_ROW_HEADER_WIDTH = 44

/** A frame on the sheet, in unzoomed pixels from the corner of cell A1. */
export interface Box {
  readonly left: number
  readonly top: number
  readonly width: number
  readonly height: number
}

/** The layout of one sheet. */
export interface GridGeometry {
  readonly rows: AxisLayout
  readonly columns: AxisLayout
  readonly frozenRows: number
  readonly frozenColumns: number
  /** Pixels that the frozen rows and columns take. */
  readonly frozenHeight: number
  readonly frozenWidth: number
  readonly columnHeaderHeight: number
  readonly rowHeaderWidth: number
}

/** Sizes that a reader gave rows and columns without changing the workbook. */
export interface ViewSizes {
  readonly rowHeights?: IndexMap
  readonly columnWidths?: IndexMap
}

export function layoutColumns(sheet: WorksheetState, view: ViewSizes = {}): AxisLayout {
  const { columnCount, defaultColumnWidth, columnWidths, hiddenColumns } = sheet
  return createAxisLayout({
    count: columnCount,
    defaultSize: defaultColumnWidth === undefined ? DEFAULT_COLUMN_PIXELS : columnPixels(defaultColumnWidth),
    sizes: view.columnWidths ? { ...columnWidths, ...view.columnWidths } : columnWidths,
    toPixels: columnPixels,
    hidden: [hiddenColumns],
  })
}

export function defaultRowPixels({ defaultRowHeight }: WorksheetState): number {
  return defaultRowHeight === undefined ? DEFAULT_ROW_PIXELS : Math.round(rowPixels(defaultRowHeight))
}

/** `needed` has the heights that texts ask for. */
export function layoutRows(
  sheet: WorksheetState,
  filteredOutRows: readonly number[],
  needed: ReadonlyMap<number, number>,
  view: ViewSizes = {},
): AxisLayout {
  const { rowCount, rowHeights, hiddenRows } = sheet
  return createAxisLayout({
    count: rowCount,
    defaultSize: defaultRowPixels(sheet),
    sizes: view.rowHeights ? { ...rowHeights, ...view.rowHeights } : rowHeights,
    // Whole pixels keep the lines of the grid sharp.
    toPixels: (points) => Math.round(rowPixels(points)),
    hidden: [hiddenRows, filteredOutRows],
    needed,
  })
}

export function createGridGeometry(
  rows: AxisLayout,
  columns: AxisLayout,
  { frozenRows, frozenColumns, showRowColHeaders }: WorksheetState,
): GridGeometry {
  const digits = String(rows.count).length
  const hasHeaders = showRowColHeaders !== false
  return {
    rows,
    columns,
    frozenRows,
    frozenColumns,
    frozenHeight: startOf(rows, frozenRows),
    frozenWidth: startOf(columns, frozenColumns),
    columnHeaderHeight: hasHeaders ? COLUMN_HEADER_HEIGHT : 0,
    rowHeaderWidth: hasHeaders ? Math.max(LEAST_ROW_HEADER_WIDTH, digits * 8 + 12) : 0,
  }
}

/** Nothing where all rows or all columns of the range are hidden. */
export function rangeBox({ rows, columns }: GridGeometry, { start, end }: CellRange): Box | undefined {
  const left = startOf(columns, start.column)
  const top = startOf(rows, start.row)
  const width = startOf(columns, end.column + 1) - left
  const height = startOf(rows, end.row + 1) - top
  return width > 0 && height > 0 ? { left, top, width, height } : undefined
}

/** The cell at a place of the sheet. */
export const cellAtPoint = ({ rows, columns }: GridGeometry, x: number, y: number): CellPosition => ({
  row: indexAt(rows, y),
  column: indexAt(columns, x),
})

export const canvasSize = ({ rows, columns, rowHeaderWidth, columnHeaderHeight }: GridGeometry) => ({
  width: rowHeaderWidth + totalOf(columns),
  height: columnHeaderHeight + totalOf(rows),
})

/** The scroll offset that brings a stretch into view past what is frozen before it; nothing when it is in view. */
export function revealedOffset(
  start: number,
  size: number,
  scroll: number,
  viewport: number,
  frozenEdge: number,
): number | undefined {
  if (start < scroll + frozenEdge) return Math.max(0, start - frozenEdge)
  // What is larger than the view shows its beginning.
  if (start + size > scroll + viewport) return Math.min(start - frozenEdge, start + size - viewport)
  return undefined
}

/**
 * The scroll offset that leaves the first row or column behind the frozen ones where it is while sizes change, or others
 * are hidden or shown. Who sees the beginning goes on seeing it. `moved` names one in view that has another index now,
 * and stays where it is instead.
 */
export function keptOffset(
  before: AxisLayout,
  after: AxisLayout,
  scroll: number,
  frozen: number,
  moved?: readonly [from: number, to: number],
): number {
  if (scroll <= 0) return 0
  if (moved && moved[0] !== moved[1]) return Math.max(0, scroll + startOf(after, moved[1]) - startOf(before, moved[0]))
  const edge = scroll + startOf(before, frozen)
  const first = indexAt(before, edge)
  const hidden = Math.min(edge - startOf(before, first), sizeOf(after, first))
  return Math.max(0, startOf(after, first) + hidden - startOf(after, frozen))
}
