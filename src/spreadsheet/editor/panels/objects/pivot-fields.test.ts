/*
 * Creates a pivot table over three dated rows, checks the labels it writes, then reads its
 * settings back and takes the grouping away again. The cases share one session, so each ends with
 * an undo and the next finds the sheet without a pivot table.
 */
import { expect, test } from 'vitest'
import { sessionOf } from '../../../session/session.fixture'
import { type DateGroup, groupedFields, readPivotFields, sourceColumns } from './pivot-fields'

const date = (value: number) => ({ value, style: { numberFormat: 'yyyy-mm-dd' } })
/**
 * The serials are 29 November 2025, 8 January 2026 and 18 January 2026, so months, quarters and
 * years give two groups each.
 */
const session = sessionOf({
  A1: 'Day',
  B1: 'Sum',
  A2: date(45_990),
  B2: 1,
  A3: date(46_030),
  B3: 2,
  A4: date(46_040),
  B4: 4,
})
const sheet = () => session.getSnapshot().workbook.worksheets[0]!

test.each<[DateGroup, string[]]>([
  ['months', ['2025', 'Nov', '2026', 'Jan', 'Grand Total']],
  ['quarters', ['2025', 'Qtr4', '2026', 'Qtr1', 'Grand Total']],
  ['years', ['2025', '2026', 'Grand Total']],
])('dates by %s stand so in the table, and are found again', (group, labels) => {
  const [day] = sourceColumns(sheet(), { start: { row: 0, column: 0 }, end: { row: 3, column: 1 } })
  expect(day).toMatchObject({ key: 'Day', isDate: true })
  const chosen = { rows: ['Day'], columns: [], groups: { Day: group } }
  const { rows, fields } = groupedFields(chosen, [], ['Day', 'Sum'], 'Years')
  const options = { rowFields: rows, fields, valueFields: ['Sum'] }
  const place = { sourceSheet: 'sheet-1', sourceRange: 'A1:B4', destinationSheet: 'sheet-1', destinationAddress: 'D1' }
  session.apply({ actions: [{ type: 'pivot.create', ...place, options }] })
  const { cells, pivotTables } = sheet()
  // The table starts at D1, and its labels are compared from D2 down.
  expect(labels.map((_, index) => String(cells[`D${index + 2}`]?.value))).toEqual(labels)
  const read = readPivotFields(pivotTables[0]!)
  expect(read).toMatchObject(chosen)
  // Single dates again: nothing of the groups is left.
  const plain = groupedFields({ ...read, groups: { Day: 'dates' } }, pivotTables[0]!.fields!, ['Day', 'Sum'], 'Years')
  expect(plain).toEqual({ rows: ['Day'], columns: [], fields: [{ sourceColumn: 'Day' }] })
  session.undo()
})
