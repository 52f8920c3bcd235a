import { isDateFormat } from '@/text/numbers'
import {
  cellAt,
  type CellRange,
  columnIndexToName,
  type PivotColumn,
  type PivotTableRecord,
  type PivotValueField,
  plainCellValue,
  type WorksheetState,
} from '../../../session'

export const SHOW_VALUES_AS: readonly NonNullable<PivotValueField['showValuesAs']>[] = [
  'normal',
  'percentOfGrandTotal',
  'percentOfRowTotal',
  'percentOfColumnTotal',
  'runningTotal',
  'rankLargest',
  'rankSmallest',
]

/** A column of the source. Its key is the header, or the position where the header is missing or not unique. */
export interface SourceColumn {
  readonly key: PivotColumn
  readonly label: string
  /** Amounts are added up; texts and dates are counted. */
  readonly aggregation: 'sum' | 'count'
}

/** So many rows may be empty before the first value of a column. */
const MOST_EMPTY = 100

export function sourceColumns(sheet: Pick<WorksheetState, 'cells'>, { start, end }: CellRange): SourceColumn[] {
  const headers = Array.from({ length: end.column - start.column + 1 }, (_, index) =>
    String(plainCellValue(cellAt(sheet.cells, start.row, start.column + index)) ?? '').trim(),
  )
  return headers.map((header, index) => {
    const isUnique = header && headers.filter((other) => other.toLowerCase() === header.toLowerCase()).length === 1
    const column = start.column + index
    const first = Array.from({ length: Math.min(MOST_EMPTY, end.row - start.row) }, (_, row) =>
      cellAt(sheet.cells, start.row + 1 + row, column),
    ).find((cell) => (plainCellValue(cell) ?? '') !== '')
    const isAmount = typeof plainCellValue(first) === 'number' && !isDateFormat(first?.style?.numberFormat)
    return {
      key: isUnique ? header : index,
      label: header || columnIndexToName(column),
      aggregation: isAmount ? 'sum' : 'count',
    }
  })
}

/** Whether two references mean the same column. */
export const isSameColumn = (one: PivotColumn, other: PivotColumn) =>
  typeof one === typeof other && String(one).toLowerCase() === String(other).toLowerCase()

export interface PivotFields {
  name: string
  source: string
  destination: string
  rows: PivotColumn[]
  columns: PivotColumn[]
  values: PivotValueField[]
  layout: PivotTableRecord['layout']
  showRowGrandTotals: boolean
  showColumnGrandTotals: boolean
}

export function readPivotFields(pivot: PivotTableRecord, destination = pivot.destination.address): PivotFields {
  return {
    name: pivot.name,
    source: pivot.source.range ?? pivot.source.name ?? '',
    destination,
    rows: pivot.rowFields.map(({ sourceColumn }) => sourceColumn),
    columns: pivot.columnFields.map(({ sourceColumn }) => sourceColumn),
    values: pivot.valueFields.map((field) => ({ ...field })),
    layout: pivot.layout,
    showRowGrandTotals: pivot.showRowGrandTotals,
    showColumnGrandTotals: pivot.showColumnGrandTotals,
  }
}
