/*
 * Turns a source range and a stored pivot table into what a form can show, and the form's choice
 * of date groups back into field settings. A column grouped by months or quarters is stored as two
 * fields: the column itself, and a years field that points to it through `base` and stands right
 * before it on the axis. Reading folds the pair into one column with a group, and writing unfolds
 * it. A group that doesn't fit this pattern reads as undefined, and writing then passes its
 * settings through unchanged.
 */
import { isDateFormat } from '@/text/numbers'
import {
  cellAt,
  type CellRange,
  columnIndexToName,
  headingOf,
  type PivotColumn,
  type PivotFieldSettings,
  type PivotGroup,
  type PivotTableRecord,
  type PivotValueField,
  plainCellValue,
  type WorkbookState,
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
  readonly isDate: boolean
}

/** How the dates of a column are put together. Months and quarters stand below their years. */
export const DATE_GROUPS = ['dates', 'months', 'quarters', 'years'] as const
export type DateGroup = (typeof DATE_GROUPS)[number]

/** So many rows may be empty before the first value of a column. */
const MOST_EMPTY = 100

export function sourceColumns(
  sheet: Pick<WorksheetState, 'cells'>,
  { start, end }: CellRange,
  locale?: WorkbookState['locale'],
): SourceColumn[] {
  const headers = Array.from({ length: end.column - start.column + 1 }, (_, index) =>
    headingOf(cellAt(sheet.cells, start.row, start.column + index), locale),
  )
  return headers.map((header, index) => {
    // Headers are compared without regard to case: "Sum" beside "sum" makes both fall back to
    // their positions, since a name would not tell them apart.
    const isUnique = header && headers.filter((other) => other.toLowerCase() === header.toLowerCase()).length === 1
    const column = start.column + index
    // The first value that is found decides for the whole column. A range of just the header row
    // gives an empty list here.
    const first = Array.from({ length: Math.min(MOST_EMPTY, end.row - start.row) }, (_, row) =>
      cellAt(sheet.cells, start.row + 1 + row, column),
    ).find((cell) => (plainCellValue(cell) ?? '') !== '')
    const isNumber = typeof plainCellValue(first) === 'number'
    // Dates are stored as numbers, so the format alone tells them from amounts.
    const isDate = isNumber && isDateFormat(first?.style?.numberFormat)
    // A key that is a number counts from the left edge of the range, while the label names the
    // sheet column: where a range starts at C with an empty header, the key is 0 and the label is
    // C.
    return {
      key: isUnique ? header : index,
      label: header || columnIndexToName(column),
      aggregation: isNumber && !isDate ? 'sum' : 'count',
      isDate,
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
  /** By column; those of other programs that can't be chosen here are missing, and stay. */
  groups: Record<PivotColumn, DateGroup | undefined>
  layout: PivotTableRecord['layout']
  showRowGrandTotals: boolean
  showColumnGrandTotals: boolean
}

/**
 * Position 0 is a valid base, so this tests for undefined and not for a truthy value.
 */
const isGroupOf = ({ group }: PivotFieldSettings, column: PivotColumn) =>
  group?.base !== undefined && isSameColumn(group.base, column)

/** The group of a column, and the field of its years where that stands right before it. */
function readGroup(fields: readonly PivotFieldSettings[], axis: readonly PivotColumn[], column: PivotColumn) {
  const own = fields.find(({ sourceColumn }) => isSameColumn(sourceColumn, column))?.group
  const above = fields.filter((field) => isGroupOf(field, column))
  if (!own) return above.length ? undefined : { group: 'dates' as const }
  // Groups with limits of their own, and fields derived from another column, are more than a
  // DateGroup can express.
  if (own.base !== undefined || own.start !== undefined || own.end !== undefined) return undefined
  if (own.by === 'years') return above.length ? undefined : { group: own.by }
  const [years, ...others] = above
  // For the first column of an axis the index is -1, the lookup gives undefined, and the pair is
  // not recognised.
  const isBefore = years && axis[axis.indexOf(column) - 1] === years.sourceColumn
  if (!isBefore || others.length || years.group?.by !== 'years') return undefined
  return own.by === 'months' || own.by === 'quarters' ? { group: own.by, years: years.sourceColumn } : undefined
}

/** The fields of a table whose dates are grouped as chosen. `years` names those that stand above months and quarters. */
export function groupedFields(
  { rows, columns, groups }: Pick<PivotFields, 'rows' | 'columns' | 'groups'>,
  known: readonly PivotFieldSettings[],
  headers: readonly string[],
  years: string,
) {
  const chosen = (column: PivotColumn) => groups[column]
  const taken = new Set(headers.map((header) => header.toLowerCase()))
  // "dates" counts as chosen too, which is how an existing group gets removed. A column whose
  // group is undefined is not chosen and keeps its fields.
  const isChosen = (column: PivotColumn) =>
    [...rows, ...columns].some((one) => isSameColumn(one, column) && chosen(one))
  const fields = known.flatMap((field): PivotFieldSettings[] => {
    if (field.group?.base !== undefined) return isChosen(field.group.base) ? [] : [field]
    const { group: _, ...rest } = field
    return [isChosen(field.sourceColumn) ? rest : field]
  })
  const put = (sourceColumn: PivotColumn, group: PivotGroup) => {
    const index = fields.findIndex((field) => isSameColumn(field.sourceColumn, sourceColumn))
    if (index < 0) fields.push({ sourceColumn, group })
    else fields[index] = { ...fields[index]!, group }
  }
  // The names are collected after the old years fields were dropped, so a table that is saved
  // again keeps "Years" and doesn't get "Years2".
  for (const { sourceColumn } of fields) taken.add(String(sourceColumn).toLowerCase())
  const along = (axis: readonly PivotColumn[]) =>
    axis.flatMap((column): PivotColumn[] => {
      const by = chosen(column)
      if (!by || by === 'dates') return [column]
      put(column, { by })
      if (by === 'years') return [column]
      let name = years
      // With a source header "years", the new field becomes "Years2", and the next one "Years3".
      for (let number = 2; taken.has(name.toLowerCase()); number++) name = `${years}${number}`
      taken.add(name.toLowerCase())
      put(name, { by: 'years', base: column })
      // The years must come first, as readGroup accepts the pair in this order only.
      return [name, column]
    })
  // `along` adds to `fields` while it walks an axis, so the array is complete only after both
  // calls.
  return { rows: along(rows), columns: along(columns), fields }
}

export function readPivotFields(
  pivot: PivotTableRecord,
  destination = pivot.destination.address,
  source = pivot.source.range ?? pivot.source.name ?? '',
): PivotFields {
  // Both calls of `read` fill this one object.
  const groups: PivotFields['groups'] = {}
  const read = (axis: PivotTableRecord['rowFields']) => {
    const all = axis.map(({ sourceColumn }) => sourceColumn)
    const found = all.map((column) => readGroup(pivot.fields ?? [], all, column))
    found.forEach((one, index) => (groups[all[index]!] = one?.group))
    // Only years that were folded into their column go. Those of a group that can't be read stay
    // on the axis.
    return all.filter((column) => !found.some((one) => one?.years === column))
  }
  return {
    name: pivot.name,
    source,
    destination,
    rows: read(pivot.rowFields),
    columns: read(pivot.columnFields),
    groups,
    values: pivot.valueFields.map((field) => ({ ...field })),
    layout: pivot.layout,
    showRowGrandTotals: pivot.showRowGrandTotals,
    showColumnGrandTotals: pivot.showColumnGrandTotals,
  }
}
