import { shallowRef, type ShallowRef } from 'vue'
import {
  type CellPosition,
  type CellRange,
  cellAt,
  formatRangeAddress,
  plainCellValue,
  type WorksheetState,
} from '../../session'
import { findDataRegion } from '../commands/data-commands'
import { coveredCells, formulaReferenceColors } from '../formula/tokens'
import type { WorkbookBinding } from '../workbook-binding'
import type { GridSelection } from './grid-selection'
import type { GridView } from './grid-view'
import { dragOverSheet } from './pointer-drag'

export interface FillHandle {
  /** What a drag of the handle would fill, the source included. */
  readonly preview: Readonly<ShallowRef<CellRange | undefined>>
  start(event: PointerEvent): void
  /** Fills down as far as the data around goes, unless the first of the two clicks only brought the handle there. */
  onDoubleClick(event: MouseEvent): void
}

/** The area that a pull towards a cell fills: the source and what lies beyond it, in one direction. */
export function fillTarget({ start, end }: CellRange, { row, column }: CellPosition): CellRange {
  const [below, above, right, left] = [row - end.row, start.row - row, column - end.column, start.column - column]
  const farthest = Math.max(below, above, right, left)
  if (farthest <= 0) return { start, end }
  if (below === farthest) return { start, end: { row, column: end.column } }
  if (above === farthest) return { start: { row, column: start.column }, end }
  if (right === farthest) return { start, end: { row: end.row, column } }
  return { start: { row: start.row, column }, end }
}

/** Whether a cell sums up, or the like, what stands above it. */
function isTotal(sheet: WorksheetState, row: number, column: number): boolean {
  const { formula } = cellAt(sheet.cells, row, column) ?? {}
  if (formula === undefined) return false
  return formulaReferenceColors(formula).some(({ range, sheet: other }) => {
    if (other !== undefined || !range.includes(':')) return false
    const { start, end } = coveredCells(range, sheet)
    return start.column <= column && end.column >= column && start.row < row && end.row < row
  })
}

/** Whether a word stands below numbers, as the name of their total does. */
function isNameOfTotal(sheet: WorksheetState, row: number, column: number): boolean {
  const [above, cell] = [row - 1, row].map((one) => cellAt(sheet.cells, one, column))
  return (
    cell?.formula === undefined && typeof plainCellValue(cell) === 'string' && typeof plainCellValue(above) === 'number'
  )
}

/**
 * How far down the data reaches in which a block stands. What stands below the block already, such as a sum, is left out.
 * Rows that a filter hides don't count.
 */
export function lastRowBeside(
  sheet: WorksheetState,
  { start, end }: CellRange,
  filteredOut: readonly number[] = [],
): number {
  const corner = { row: end.row, column: start.column }
  const region = findDataRegion(sheet, { start: corner, end: corner })
  const last = region.end.row
  const columnsOf = ({ start, end }: CellRange) =>
    Array.from({ length: end.column - start.column + 1 }, (_, index) => start.column + index)
  const columns = columnsOf({ start, end })
  const isFilled = (row: number) =>
    columns.some((column) => {
      const cell = cellAt(sheet.cells, row, column)
      // A formula whose result is blank fills its cell, too.
      return cell?.formula !== undefined || (plainCellValue(cell) ?? '') !== ''
    })
  // In a row of totals a formula gives that of its column; one about words, or a number that is repeated, doesn't.
  const isRepeated = columns.some((column) => {
    const cell = cellAt(sheet.cells, end.row, column)
    return cell?.formula === undefined || (typeof plainCellValue(cell) === 'string' && plainCellValue(cell) !== '')
  })
  const hasTotals = (row: number) =>
    columnsOf(region).some((column) => isTotal(sheet, row, column) && !isTotal(sheet, row - 1, column))
  const isNumber = (row: number, column: number) => typeof plainCellValue(cellAt(sheet.cells, row, column)) === 'number'
  const others = columnsOf(region).filter((column) => !columns.includes(column))
  // "Total" stands there before the totals do.
  const isBareName = (row: number) =>
    others.some((column) => isNumber(row - 1, column)) &&
    others.filter((column) => (plainCellValue(cellAt(sheet.cells, row, column)) ?? '') !== '').length === 1 &&
    !others.some((column) => isNumber(row, column))
  const endsData = (row: number) =>
    (row === last && ((isRepeated && hasTotals(row)) || isBareName(row))) ||
    columns.some(
      (column) =>
        (isTotal(sheet, row, column) && !isTotal(sheet, end.row, column)) ||
        (row === last && isNameOfTotal(sheet, row, column)),
    )
  const hidden = new Set(filteredOut)
  const below = (from: number) => {
    let next = from + 1
    while (hidden.has(next)) next++
    return next
  }
  // Formulas that stand there already are written anew, as far as they go, but no total below them.
  const isOver = isFilled(below(end.row))
  let { row } = end
  for (let next = below(row); next <= last && isFilled(next) === isOver && !endsData(next); next = below(row))
    row = next
  return row
}

export function useFillHandle(workbook: WorkbookBinding, view: GridView, selection: GridSelection): FillHandle {
  const preview = shallowRef<CellRange>()
  /** The selection at the last two presses of the handle. */
  let pressedAt: readonly (CellRange | undefined)[] = []

  async function fillTo(target: CellRange) {
    const source = selection.selection.value.range
    const address = formatRangeAddress(target)
    if (address === source) return
    const sheet = workbook.sheet.value.id
    const options = { mode: 'auto' } as const
    await workbook.run([{ type: 'range.fill', sheet, sourceRange: source, targetRange: address, options }], () =>
      selection.selectRanges([address], selection.active.value),
    )
  }

  return {
    preview,
    start(event) {
      if (!workbook.isEditable.value || event.button !== 0) return
      event.preventDefault()
      event.stopPropagation()
      pressedAt = [pressedAt.at(-1), selection.range.value]
      preview.value = selection.range.value
      let pulledTo: CellPosition | undefined
      // The selection is where the source is by now, should others have moved it.
      const target = (cell: CellPosition) => fillTarget(selection.range.value, cell)
      dragOverSheet(event, view.scroller.value, {
        move(moved) {
          pulledTo = view.cellAt(moved)
          preview.value = target(pulledTo)
          view.reveal(pulledTo)
        },
        end: () => void (pulledTo && fillTo(target(pulledTo))),
        finally: () => (preview.value = undefined),
      })
    },
    onDoubleClick(event) {
      if (pressedAt[0] !== pressedAt[1]) return
      event.stopPropagation()
      if (!workbook.isEditable.value) return
      const { start, end } = selection.range.value
      const { value: sheet } = workbook.sheet
      const filteredOut = workbook.session.value?.view.getFilteredOutRows(sheet.id)
      const last = lastRowBeside(sheet, { start, end }, filteredOut)
      if (last > end.row) void fillTo({ start, end: { row: last, column: end.column } })
    },
  }
}
