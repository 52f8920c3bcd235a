import { serialFromDate } from '@/text/numbers'
import {
  type CellPosition,
  type CellRange,
  cellAt,
  formatCellAddress,
  formatRangeAddress,
  parseRangeAddress,
  plainCellValue,
  type SpreadsheetAction,
  type WorksheetState,
} from '../../session'
import { isInRange, lastUsedCell, type GridSelection } from '../grid/grid-selection'
import type { WorkbookBinding } from '../workbook-binding'

export type FillDirection = 'down' | 'up' | 'right' | 'left'

/** Works on the data around the selection: sums, fills, sorts, filters. */
export interface DataCommands {
  /** Writes a function over the numbers above or beside the cell, or in the first free row below the selected columns. */
  aggregate(name: string): void
  fill(direction: FillDirection, mode?: 'copy' | 'series'): void
  sort(direction: 'ascending' | 'descending'): void
  /** Turns the filter buttons on or off. */
  toggleFilter(): void
  clearFilter(): void
  stamp(kind: 'date' | 'time'): void
  /** Reads the source of a pivot table anew, or those of all. Says which ones had to stay as they were. */
  refreshPivots(id?: string): Promise<void>
}

const isFilled = (sheet: WorksheetState, row: number, column: number) => {
  const cell = cellAt(sheet.cells, row, column)
  return cell !== undefined && (cell.formula !== undefined || (plainCellValue(cell) ?? '') !== '')
}

/** The block of data around a cell; a larger range is what somebody chose, and stays. */
export function findDataRegion(sheet: WorksheetState, range: CellRange): CellRange {
  const { start: cell } = range
  if (formatRangeAddress(range).includes(':')) return range
  const filter = sheet.autoFilter && parseRangeAddress(sheet.autoFilter.range)
  if (filter && isInRange(filter, cell)) return filter
  let [top, left, bottom, right] = [cell.row, cell.column, cell.row, cell.column]
  const last = lastUsedCell(sheet)
  const hasRow = (row: number) => {
    if (row < 0 || row > last.row) return false
    for (let column = Math.max(0, left - 1); column <= right + 1; column++)
      if (isFilled(sheet, row, column)) return true
    return false
  }
  const hasColumn = (column: number) => {
    if (column < 0 || column > last.column) return false
    for (let row = Math.max(0, top - 1); row <= bottom + 1; row++) if (isFilled(sheet, row, column)) return true
    return false
  }
  for (let isGrowing = true; isGrowing;) {
    isGrowing = false
    while (hasRow(top - 1)) [top, isGrowing] = [top - 1, true]
    while (hasRow(bottom + 1)) [bottom, isGrowing] = [bottom + 1, true]
    while (hasColumn(left - 1)) [left, isGrowing] = [left - 1, true]
    while (hasColumn(right + 1)) [right, isGrowing] = [right + 1, true]
  }
  return { start: { row: top, column: left }, end: { row: bottom, column: right } }
}

/** What is sorted or cleaned as a whole: rows with all that belongs to them. */
export interface DataList {
  readonly range: CellRange
  readonly hasHeader: boolean
}

/**
 * The list that a selection means. One that covers some columns of a list only would tear its rows apart: it gets the
 * others too, and a selection of whole columns all rows.
 */
export function findList(sheet: WorksheetState, selected: CellRange): DataList {
  const { start } = selected
  const isWholeColumn = start.row === 0 && selected.end.row >= sheet.rowCount - 1
  let cell = start
  if (isWholeColumn) {
    const last = lastUsedCell(sheet)
    while (cell.row < last.row && !isFilled(sheet, cell.row, cell.column)) cell = { ...cell, row: cell.row + 1 }
  }
  const table = sheet.tables.find(({ range }) => isInRange(parseRangeAddress(range), cell))
  const isMany = formatRangeAddress(selected).includes(':')
  const isChosen = isMany && !isWholeColumn
  if (table) {
    const { start: first, end } = parseRangeAddress(table.range)
    const body = { start: first, end: { ...end, row: end.row - (table.totalsRow ? 1 : 0) } }
    if (!isChosen) return { range: body, hasHeader: table.headerRow }
    const rows = { from: Math.max(start.row, body.start.row), to: Math.min(selected.end.row, body.end.row) }
    const range = { start: { ...body.start, row: rows.from }, end: { ...body.end, row: rows.to } }
    return { range, hasHeader: table.headerRow && rows.from === first.row }
  }
  const region = withoutTitle(sheet, findDataRegion(sheet, { start: cell, end: cell }))
  const isFiltered = sheet.autoFilter?.range === formatRangeAddress(region)
  if (!isChosen) {
    const hasHeader = isFiltered ? sheet.autoFilter?.hasHeader !== false : looksLikeHeader(sheet, region)
    return { range: region, hasHeader }
  }
  // Somebody chose the rows.
  const range = {
    start: { row: start.row, column: Math.min(start.column, region.start.column) },
    end: { row: selected.end.row, column: Math.max(selected.end.column, region.end.column) },
  }
  return { range, hasHeader: looksLikeHeader(sheet, range) }
}

/** A merged title right above a list isn't part of it. */
function withoutTitle(sheet: WorksheetState, { start, end }: CellRange): CellRange {
  let { row } = start
  for (const merge of sheet.merges.map(parseRangeAddress).toSorted((one, other) => one.start.row - other.start.row)) {
    const isTitle = merge.start.row <= row && merge.end.row >= row && merge.end.row < end.row
    if (isTitle && merge.end.column >= start.column && merge.start.column <= end.column) row = merge.end.row + 1
  }
  return { start: { ...start, row }, end }
}

/** Whether the first row names the columns: texts over something that isn't all text. */
export function looksLikeHeader(sheet: WorksheetState, { start, end }: CellRange): boolean {
  if (end.row === start.row) return false
  let differs = false
  for (let column = start.column; column <= end.column; column++) {
    const head = plainCellValue(cellAt(sheet.cells, start.row, column))
    if (typeof head !== 'string' || head === '') return false
    const below = cellAt(sheet.cells, start.row + 1, column)
    differs ||= typeof plainCellValue(below) !== 'string'
    differs ||= cellAt(sheet.cells, start.row, column)?.style !== below?.style
  }
  return differs
}

export function useDataCommands(workbook: WorkbookBinding, selection: GridSelection): DataCommands {
  const { sheet, snapshot } = workbook

  const isNumber = ({ row, column }: CellPosition) =>
    row >= 0 && column >= 0 && typeof plainCellValue(cellAt(sheet.value.cells, row, column)) === 'number'

  /** The numbers right above a cell, else those right before it. */
  function summedRange(cell: CellPosition): string {
    let { row, column } = cell
    while (isNumber({ row: row - 1, column: cell.column })) row--
    if (row < cell.row) return formatRangeAddress({ start: { row, column }, end: { row: cell.row - 1, column } })
    while (isNumber({ row: cell.row, column: column - 1 })) column--
    if (column === cell.column) return ''
    return formatRangeAddress({ start: { row, column }, end: { row, column: cell.column - 1 } })
  }

  const set = (position: CellPosition, formula: string): SpreadsheetAction => ({
    type: 'cell.set',
    sheet: sheet.value.id,
    address: formatCellAddress(position),
    cell: { formula },
  })

  return {
    aggregate(name) {
      const { start, end } = selection.range.value
      if (!selection.selection.value.range.includes(':')) {
        workbook.apply([set(start, `=${name}(${summedRange(start)})`)])
        return
      }
      const columns = Array.from({ length: end.column - start.column + 1 }, (_, index) => start.column + index)
      // The next row that holds nothing yet there.
      let row = end.row + 1
      while (columns.some((column) => isFilled(sheet.value, row, column))) row++
      workbook.apply(
        columns.map((column) => {
          const numbers = formatRangeAddress({ start: { row: start.row, column }, end: { row: end.row, column } })
          return set({ row, column }, `=${name}(${numbers})`)
        }),
      )
    },
    fill(direction, mode = 'copy') {
      const { start, end } = selection.range.value
      const more = mode === 'series' ? 1 : 0
      const source = {
        down: { start, end: { ...end, row: Math.min(end.row, start.row + more) } },
        up: { start: { ...start, row: Math.max(start.row, end.row - more) }, end },
        right: { start, end: { ...end, column: Math.min(end.column, start.column + more) } },
        left: { start: { ...start, column: Math.max(start.column, end.column - more) }, end },
      }[direction]
      void workbook.run([
        {
          type: 'range.fill',
          sheet: sheet.value.id,
          sourceRange: formatRangeAddress(source),
          targetRange: selection.selection.value.range,
          options: { mode },
        },
      ])
    },
    sort(direction) {
      const { range, hasHeader } = findList(sheet.value, selection.range.value)
      void workbook.run([
        {
          type: 'range.sort',
          sheet: sheet.value.id,
          range: formatRangeAddress(range),
          keys: [{ column: selection.active.value.column - range.start.column, direction }],
          hasHeader,
        },
      ])
    },
    toggleFilter() {
      const { id, autoFilter } = sheet.value
      if (autoFilter) {
        void workbook.run([{ type: 'filter.remove', sheet: id }])
        return
      }
      const range = formatRangeAddress(findDataRegion(sheet.value, selection.range.value))
      void workbook.run([{ type: 'filter.apply', sheet: id, range, column: 0, criteria: {}, hasHeader: true }])
    },
    async refreshPivots(only) {
      const ids = snapshot.value.workbook.worksheets.flatMap(({ pivotTables }) => pivotTables.map(({ id }) => id))
      const wanted = ids.filter((id) => only === undefined || id === only)
      const done = await workbook.run(wanted.map((pivotTable) => ({ type: 'pivot.refresh', pivotTable })))
      const skipped = done?.effects.find(({ result }) => result?.skipped)
      if (skipped) workbook.message.value = workbook.describe(new Error(String(skipped.result!.skipped)))
    },
    clearFilter: () => void workbook.run([{ type: 'filter.clear', sheet: sheet.value.id }]),
    stamp(kind) {
      const now = new Date()
      const { dateSystem = 1900 } = snapshot.value.workbook.locale ?? {}
      const value =
        kind === 'date'
          ? serialFromDate(now.getFullYear(), now.getMonth() + 1, now.getDate(), dateSystem)
          : (now.getHours() * 3600 + now.getMinutes() * 60) / 86400
      const numberFormat = kind === 'date' ? 'm/d/yyyy' : 'h:mm AM/PM'
      workbook.apply([
        {
          type: 'cell.set',
          sheet: sheet.value.id,
          address: selection.activeAddress.value,
          cell: { value, style: { numberFormat } },
          validateInput: true,
        },
      ])
    },
  }
}
