import type { CellPosition } from '../../../session'
import type { Box } from '../../../session/render'
import type { WorkbookBinding } from '../../workbook-binding'
import { expandForMerges } from '../sheet-areas'
import type { GridView } from '../grid-view'

/** Where a cell with what is merged to it lies on the canvas, headers and frozen panes included; nothing when hidden. */
export function cellPlace(
  view: GridView,
  { sheet }: Pick<WorkbookBinding, 'sheet'>,
  cell: CellPosition,
): Box | undefined {
  const box = view.boxOf(expandForMerges(sheet.value, { start: cell, end: cell }))
  if (!box) return undefined
  const { frozenRows, frozenColumns, rowHeaderWidth, columnHeaderHeight } = view.geometry.value
  return {
    ...box,
    left: box.left + rowHeaderWidth + (cell.column < frozenColumns ? view.scroll.left : 0),
    top: box.top + columnHeaderHeight + (cell.row < frozenRows ? view.scroll.top : 0),
  }
}
