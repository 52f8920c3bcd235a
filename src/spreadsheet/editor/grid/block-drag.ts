import { shallowRef, type ShallowRef } from 'vue'
import {
  type CellPosition,
  type CellRange,
  cellAt,
  formatCellAddress,
  formatRangeAddress,
  plainCellValue,
  type WorksheetState,
} from '../../session'
import type { WorkbookBinding } from '../workbook-binding'
import type { GridSelection } from './grid-selection'
import type { GridView } from './grid-view'
import { countOf } from './headers/dimension-ranges'
import { dragOverSheet } from './pointer-drag'

export interface BlockDrag {
  /** Where the selected cells would go. */
  readonly preview: Readonly<ShallowRef<CellRange | undefined>>
  start(event: PointerEvent): void
}

interface Ports {
  /** Moves the cells, or copies them; false when that was refused. */
  readonly drop: (source: string, target: CellPosition, isCopied: boolean) => Promise<boolean>
  readonly confirmReplace: () => Promise<boolean>
  /** The press is for something else, such as a formula that is typed. */
  readonly isBusy: () => boolean
}

/** Which of the rows that a filter shows it is, or which row; `hidden` ascend. */
const placeOf = (row: number, hidden: readonly number[]) => row - hidden.filter((one) => one < row).length
const rowAt = (place: number, hidden: readonly number[]) =>
  hidden.reduce((row, one) => (one <= row ? row + 1 : row), place)

/** The area at another place, as near to it as the sheet allows. Rows that a filter hides neither move nor count. */
export function movedBlock(
  { start, end }: CellRange,
  from: CellPosition,
  to: CellPosition,
  size: { readonly row: number; readonly column: number },
  hidden: readonly number[] = [],
): CellRange {
  const along = (axis: 'row' | 'column') => {
    const left = axis === 'row' ? hidden : []
    const place = (index: number) => placeOf(index, left)
    const length = Math.max(0, place(end[axis] + 1) - place(start[axis]) - 1)
    const wanted = place(start[axis]) + place(to[axis]) - place(from[axis])
    const first = Math.max(0, Math.min(wanted, place(size[axis]) - 1 - length))
    return [rowAt(first, left), rowAt(first + length, left)] as const
  }
  const [[top, bottom], [left, right]] = [along('row'), along('column')]
  return { start: { row: top, column: left }, end: { row: bottom, column: right } }
}

const isWithin = ({ start, end }: CellRange, row: number, column: number) =>
  row >= start.row && row <= end.row && column >= start.column && column <= end.column

/** Whether cells with content would be written over. */
function covers(
  sheet: WorksheetState,
  target: CellRange,
  source: CellRange,
  isCopied: boolean,
  hidden: ReadonlySet<number>,
): boolean {
  const last = Math.min(target.end.row, sheet.rowCount - 1)
  for (let { row } = target.start; row <= last; row++) {
    if (hidden.has(row)) continue
    for (let { column } = target.start; column <= target.end.column; column++) {
      if (!isCopied && isWithin(source, row, column)) continue
      if ((plainCellValue(cellAt(sheet.cells, row, column)) ?? '') !== '') return true
    }
  }
  return false
}

/** The selected cells, pulled to another place by their outline. */
export function useBlockDrag(workbook: WorkbookBinding, view: GridView, selection: GridSelection, ports: Ports) {
  const preview = shallowRef<CellRange>()

  async function drop(source: CellRange, target: CellRange, isCopied: boolean) {
    const hidden = new Set(view.filteredOutRows.value)
    if (covers(workbook.sheet.value, target, source, isCopied, hidden) && !(await ports.confirmReplace())) return
    const address = formatRangeAddress(source)
    if (!(await ports.drop(address, target.start, isCopied))) selection.selectRanges([address], source.start)
  }

  const drag: BlockDrag = {
    preview,
    start(event) {
      const isAdding = event.ctrlKey || event.metaKey
      if (!workbook.isEditable.value || event.button !== 0 || event.shiftKey || ports.isBusy()) return
      // Of several areas none is copied alone.
      if (isAdding && selection.ranges.value.length > 1) return
      event.preventDefault()
      event.stopPropagation()
      const { sheet } = workbook
      const size = { row: countOf(sheet.value, 'row'), column: countOf(sheet.value, 'column') }
      const pressed = view.cellAt(event)
      const { start, end } = selection.range.value
      // The outline lies half over the cells beside it.
      const rowsBefore = Math.max(start.row, Math.min(pressed.row, end.row)) - start.row
      const columnsBefore = Math.max(start.column, Math.min(pressed.column, end.column)) - start.column
      let hasMoved = false
      dragOverSheet(event, view.scroller.value, {
        move(moved) {
          const cell = view.cellAt(moved)
          hasMoved ||= cell.row !== pressed.row || cell.column !== pressed.column
          if (!hasMoved) return
          // Others may have moved the cells meanwhile, and the selection with them.
          const { value: source } = selection.range
          const from = { row: source.start.row + rowsBefore, column: source.start.column + columnsBefore }
          preview.value = movedBlock(source, from, cell, size, view.filteredOutRows.value)
          view.reveal(cell)
        },
        end(up) {
          const { value: target } = preview
          const { value: source } = selection.range
          if (!hasMoved && isAdding) {
            selection.selectRanges([...selection.addresses.value, formatCellAddress(pressed)], pressed)
          } else if (!hasMoved) selection.moveTo(pressed)
          else if (target && formatCellAddress(target.start) !== formatCellAddress(source.start)) {
            void drop(source, target, up.ctrlKey || up.metaKey)
          }
        },
        finally: () => (preview.value = undefined),
      })
    },
  }
  return drag
}
