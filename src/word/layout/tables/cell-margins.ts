import type { CssDeclarations, TableBlock, TableCell } from '@/word/model'
import { lengthPx, pointsToPx } from '../rules/lengths'
import type { SideWidths } from './borders'

type Side = keyof SideWidths

/** What cells keep free where nothing says otherwise. */
const DEFAULTS: SideWidths = { top: 0, right: pointsToPx(5.4), bottom: 0, left: pointsToPx(5.4) }

type Projected = { readonly __layoutTableCellMargins?: CssDeclarations }

/** Between a cell's edge and its text; without a cell, what the table gives to all of its cells. */
export function cellMarginPx(
  cell: TableCell | undefined,
  table: TableBlock,
  side: Side,
  fallback = DEFAULTS[side],
): number {
  const name = `padding-${side}`
  const own = lengthPx(cell?.style?.[name])
  if (own !== undefined) return own
  const { cellPaddingPt: padding } = table
  const points = typeof padding === 'number' ? padding : padding?.[side]
  if (points !== undefined) return pointsToPx(points)
  const projected = (cell as Projected | undefined)?.__layoutTableCellMargins?.[name]
  return lengthPx(projected ?? (table as Projected).__layoutTableCellMargins?.[name]) ?? fallback
}

export const horizontalMargins = (cell: TableCell | undefined, table: TableBlock): number =>
  cellMarginPx(cell, table, 'left') + cellMarginPx(cell, table, 'right')

export const verticalMargins = (cell: TableCell | undefined, table: TableBlock): number =>
  cellMarginPx(cell, table, 'top') + cellMarginPx(cell, table, 'bottom')
