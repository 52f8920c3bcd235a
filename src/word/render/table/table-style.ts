import { resolveTableStyle, type TableBlock, type TableRow, type WordTableStyle } from '@/word/model'
import {
  cellMarginPx,
  cssLengthPx,
  hiddenMarksPadding,
  type LayoutPiece,
  resolveTableBorders,
  type TableGeometry,
} from '../../layout'
import { type Declarations, px } from '../declarations'

export interface TableSurroundings {
  readonly depth: number
  readonly compatibilityMode: number
  /** Space to the block above. */
  readonly abovePx: number
  /** Of the column that the table stands in. */
  readonly widthPx: number
}

/** The declarations of a table's element. Asked within a layout step. */
export function tableBlockStyle(
  table: LayoutPiece<TableBlock>,
  tableStyles: readonly WordTableStyle[],
  { tableWidth, layoutColumnWidths, horizontalGapPx }: TableGeometry,
  { depth, compatibilityMode, abovePx, widthPx }: TableSurroundings,
): Declarations {
  const style = resolveTableStyle(tableStyles, table.styleId)
  const { separate, rowSpacing } = resolveTableBorders(table)
  const { direction, 'margin-inline-start': start = style?.tableCss?.['margin-inline-start'] } = table.style ?? {}
  const clearance = abovePx + (table.__layoutPageTableClearancePx ?? 0)
  const isBodyTable = depth === 0 && compatibilityMode < 15
  // Before Word 2013 the text of the first cells stood at the margin, and their edges outside.
  const shift = isBodyTable && !table.position ? cellMarginPx(table.rows[0]?.cells[0], table, 'left') : 0
  return {
    width: px(tableWidth),
    'table-layout': layoutColumnWidths || table.columns?.length ? 'fixed' : undefined,
    'border-collapse': separate ? 'separate' : 'collapse',
    'border-spacing': separate ? `${px(horizontalGapPx ?? rowSpacing)} ${px(rowSpacing)}` : undefined,
    direction,
    'margin-top': clearance ? px(clearance) : undefined,
    ...tableMargins(table, start, shift, widthPx - tableWidth),
  }
}

function tableMargins(
  table: LayoutPiece<TableBlock>,
  start: string | undefined,
  shift: number,
  room: number,
): Declarations {
  const { position, alignment, __layoutPageTableFloatSide: side, __layoutPageTableFloatOffsetPx: offset = 0 } = table
  if (side === 'middle') return { position: 'absolute', 'margin-left': px(offset) }
  if (side) {
    const { leftFromText, rightFromText } = position ?? {}
    const isLeft = side === 'left'
    return {
      float: side,
      'margin-left': isLeft ? px(offset) : px(cssLengthPx(leftFromText)),
      'margin-right': isLeft ? px(cssLengthPx(rightFromText)) : px(offset),
      'margin-bottom': px(cssLengthPx(position?.bottomFromText)),
    }
  }
  if (position && offset) return { 'margin-left': px(offset) }
  // Wide tables reach over both margins.
  if (alignment === 'center') return { 'margin-left': besideTable(room / 2), 'margin-right': besideTable(0) }
  if (alignment === 'right') return { 'margin-left': besideTable(room) }
  const indent = cssLengthPx(start) - shift
  // Tables whose columns run from the right begin there.
  if (table.style?.direction === 'rtl') return { 'margin-left': besideTable(room - indent) }
  if (indent < 0) return { 'margin-inline-start': `var(--qrn-kit-docx-table-overhang, ${px(indent)})` }
  return { 'margin-inline-start': indent ? px(indent) : undefined }
}

/** Room on paper; where text follows the window, what is left there. */
const besideTable = (width: number) => `var(--qrn-kit-docx-beside-table, ${px(width)})`

export function tableRowHeight(row: TableRow, table: TableBlock): string | undefined {
  return row.height && row.heightRule !== 'auto'
    ? px(cssLengthPx(row.height) + hiddenMarksPadding(row, table))
    : undefined
}
