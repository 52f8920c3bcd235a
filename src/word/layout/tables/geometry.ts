import { type TableBlock, tableCellGrid, type WordStyle } from '@/word/model'
import { sourceOf } from '../blocks/paragraph-piece'
import { currentFontEpoch } from '../measure/measurement-state'
import { currentFontScale } from '../measure/run-measurer'
import type { LayoutPiece } from '../piece'
import { isPercentage, lengthPx, pointsToPx } from '../rules/lengths'
import { isHiddenTextShown } from '../rules/line-metrics'
import { layoutSettings } from '../settings'
import { isRowSeen, resolveTableBorders } from './borders'
import { cellMarginPx } from './cell-margins'
import {
  autofitColumnWidths,
  hasOwnWidth,
  isContentSized,
  isFixedLayout,
  tableColumnWidths,
  widthsWithBrokenNames,
} from './column-widths'
import { columnContentMinimums, gridColumnCount, tableColumnBounds } from './content-bounds'
import { distributeByContentBounds, sum } from './fit-widths'

/** Pixels. */
export interface TableGeometry {
  readonly tableWidth: number
  /** One for each column of the grid. */
  readonly columnWidths: readonly number[]
  readonly cellWidths: ReadonlyMap<string, number>
  /** One for each column of the grid; absent when the table's own grid may stand. */
  readonly layoutColumnWidths?: readonly number[]
  /** Between cells whose borders are separate. */
  readonly horizontalGapPx?: number
  /** Long names in the table don't fit into their columns and go on in the next line. */
  readonly breaksNames?: boolean
}

export function cellWidthsFromColumns(table: TableBlock, columns: readonly number[], gap = 0): Map<string, number> {
  return new Map(
    tableCellGrid(table).map(({ cell, columnStart, columnEnd }) => [
      cell.id,
      sum(columns.slice(columnStart, columnEnd + 1)) + gap * (columnEnd - columnStart),
    ]),
  )
}

interface Remembered {
  readonly key: readonly unknown[]
  readonly geometry: TableGeometry
}
const known = new WeakMap<TableBlock, Remembered>()

/** How wide a table and its cells are in a column of text. All pieces of a table have the widths of the whole. */
export function resolveTableGeometry(
  table: LayoutPiece<TableBlock>,
  available: number,
  styles: readonly WordStyle[] = [],
): TableGeometry {
  const source = sourceOf(table)
  if (source !== table && source.type === 'table') {
    return resolveTableGeometry(source, available, styles)
  }
  const key = [available, styles, layoutSettings(), currentFontEpoch(), currentFontScale(), isHiddenTextShown()]
  const entry = known.get(table)
  if (entry?.key.every((part, index) => part === key[index])) return entry.geometry
  const geometry = resolve(table, available, styles)
  known.set(table, { key, geometry })
  return geometry
}

/** Whether two tables, or those that pieces belong to, were last laid out with columns of the same widths. */
export function sameColumnWidths(...tables: readonly [LayoutPiece<TableBlock>, LayoutPiece<TableBlock>]): boolean {
  const [widths, others] = tables.map((table) => known.get(sourceOf(table) as TableBlock)?.geometry.columnWidths)
  return String(widths) === String(others)
}

/** How wide columns stand that are to have these widths: none is narrower than its longest word. All in points. */
export function columnsWithWords(
  table: TableBlock,
  widths: readonly number[],
  styles: readonly WordStyle[],
): readonly number[] {
  const columns = widths.map((width) => ({ width: `${width}pt` }))
  const rows = table.rows.map((row) => ({ ...row, cells: row.cells.map((cell) => ({ ...cell, width: undefined })) }))
  // Without a width, the table would be as wide as its texts.
  const asked = { ...table, width: `${sum(widths)}pt`, columns, rows }
  const { columnWidths } = resolveTableGeometry(asked, pointsToPx(sum(widths)), styles)
  return columnWidths.map((width) => Math.round(width * 15) / 20)
}

function resolve(table: TableBlock, available: number, styles: readonly WordStyle[]): TableGeometry {
  return htmlTable(table, available, styles) ?? wordTable(table, available, styles)
}

const firstLength = (value: string | undefined): number => lengthPx(value?.trim().split(/\s+/)[0]) ?? 0

/** Tables of web pages have no grid, and say at most how wide some of their cells are. */
function isOfPage(table: TableBlock): boolean {
  const { autoFit, style, columns, width = style?.width } = table
  if (!autoFit && style?.['table-layout'] === 'auto') return true
  const hasGrid = !columns?.length || columns.some((column) => hasOwnWidth(column.width))
  return !hasGrid && !hasOwnWidth(width) && !isFixedLayout(table) && !isContentSized(table)
}

/** A table that came from a web page: as wide as its content, in cells that may stand apart. */
function htmlTable(table: TableBlock, available: number, styles: readonly WordStyle[]): TableGeometry | undefined {
  if (!isOfPage(table)) return undefined
  const { style = {} } = table
  const bounds = tableColumnBounds(table, styles)
  const gap = style['border-collapse'] === 'separate' ? firstLength(style['border-spacing']) : 0
  const spacing = (bounds.length + 1) * gap
  const width = lengthPx(table.width ?? style.width, available) ?? 0
  const hasWidth = width > spacing
  const budget = hasWidth ? width - spacing : available
  const preferred = bounds.map((_, index) => lengthPx(table.columns?.[index]?.width, budget) ?? 0)
  for (const { cell, columnStart, columnEnd } of tableCellGrid(table)) {
    if (columnStart !== columnEnd) continue
    preferred[columnStart] = Math.max(preferred[columnStart] ?? 0, lengthPx(cell.width, budget) ?? 0)
  }
  const raised = bounds.map(({ min, max }, index) => ({
    min: Math.max(min, preferred[index]!),
    max: Math.max(max, preferred[index]!),
  }))
  const content = hasWidth ? budget : Math.min(budget, sum(raised.map(({ max }) => max)))
  const fixed = preferred.map((one) => one > 0)
  const columns = distributeByContentBounds(raised, content, fixed)
  return {
    tableWidth: content + spacing,
    columnWidths: columns,
    cellWidths: cellWidthsFromColumns(table, columns, gap),
    layoutColumnWidths: columns,
    horizontalGapPx: gap,
  }
}

function wordTable(table: TableBlock, available: number, styles: readonly WordStyle[]): TableGeometry {
  const { columns = [] } = table
  const width = table.width ?? table.style?.width
  const isAuto = !hasOwnWidth(width)
  const isShare = isPercentage(width)
  const contentSized = isContentSized(table)
  const grid = columns.map((column) => (isPercentage(column.width) ? 0 : (lengthPx(column.width) ?? 0)))
  const hasGrid = grid.length > 0 && grid.every((one) => one > 0)
  const gridWidth = isAuto && hasGrid && !contentSized ? sum(grid) : 0
  const natural = contentSized ? sum(tableColumnBounds(table, styles).map(({ max }) => max)) : 0
  const oversized = !isAuto && !isShare && hasGrid && sum(grid) > lengthPx(width)! + 0.5 ? sum(grid) : 0
  const asked = isAuto ? available : (lengthPx(width, percentageBase(table, available)) ?? available)
  const given = gridWidth || (natural > 0 ? Math.min(available, natural) : Math.max(asked, oversized))
  // Tables grow for their longest words, as far as the text reaches.
  const words = contentSized || isFixedLayout(table) ? 0 : sum(columnContentMinimums(table, styles).widths)
  const tableWidth = Math.max(given, Math.min(available, words))
  const fitted =
    !contentSized || table.autoFit === 'window' ? autofitColumnWidths(table, tableWidth, styles) : undefined
  const widths = fitted ?? tableColumnWidths(table, tableWidth, styles)
  const separated = apart(table, widths, tableWidth)
  if (separated) return separated
  const isOwn = contentSized || fitted || oversized || isShare || (isFixedLayout(table) && gridWidth > 0)
  return {
    tableWidth,
    columnWidths: widths,
    cellWidths: cellWidthsFromColumns(table, widths),
    ...(isOwn && { layoutColumnWidths: widths }),
    ...(widthsWithBrokenNames(table, tableWidth, styles) && { breaksNames: true }),
  }
}

/** The same width with room between the cells, of which each keeps some free at all sides. */
function apart(table: TableBlock, widths: readonly number[], tableWidth: number): TableGeometry | undefined {
  const { separate, rowSpacing } = resolveTableBorders(table)
  const gap = 2 * rowSpacing
  const room = tableWidth - (widths.length + 1) * gap
  if (!separate || gap === 0 || room <= 0) return undefined
  const columns = widths.map((width) => (width * room) / sum(widths))
  return {
    tableWidth,
    columnWidths: columns,
    cellWidths: cellWidthsFromColumns(table, columns, gap),
    layoutColumnWidths: columns,
    horizontalGapPx: gap,
  }
}

/** What a table's share of the width is taken of. Word 2010 let the outer cells reach into the margins. */
function percentageBase(table: TableBlock, available: number): number {
  if (layoutSettings().compatibilityMode !== 14) return available
  const count = gridColumnCount(table)
  const seen = tableCellGrid(table).filter(({ rowIndex }) => isRowSeen(table.rows[rowIndex]!))
  const outer = (side: 'left' | 'right') => {
    const cells = seen.filter(({ columnStart, columnEnd }) =>
      side === 'left' ? !columnStart : columnEnd === count - 1,
    )
    const margins = cells.map(({ cell }) => cellMarginPx(cell, table, side, 0))
    return margins.length > 0 ? Math.max(...margins) : cellMarginPx(undefined, table, side, 0)
  }
  return available + outer('left') + outer('right')
}
