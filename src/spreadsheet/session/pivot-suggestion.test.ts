/*
 * Checks suggestPivotTable on small sheets written as rows of values. Where a number format or
 * formula matters, single cell records are laid over those rows. The table of cases at the end
 * compares just the fields that a case names.
 */
import { expect, test } from 'vitest'
import { type CellValue, formatCellAddress, type SheetCells } from './model'
import { type PivotSuggestion, suggestPivotTable } from './pivot-suggestion'

const cellsOf = (...rows: readonly (readonly CellValue[])[]): SheetCells =>
  Object.fromEntries(
    rows.flatMap((row, y) => row.map((value, x) => [formatCellAddress({ row: y, column: x }), { value }] as const)),
  )

/**
 * "Amount" and "amount" differ only in case, so both are expected by index. The two blanks in the
 * last label still match a total.
 */
const sales = cellsOf(
  ['Region', 'Year type', 'Amount', 'amount'],
  ['North', 'a', 1, 2],
  ['South', 'b', 3, 4],
  ['West', 'a', 5, 6],
  ['Grand  Total', null, 9, 12],
)

test('dates are not added up', () => {
  // Costs 5 and 6 count up by one and so pass for codes; they are summed because no better numbers
  // exist. Without its date format, Day would be summed beside them.
  const date = { value: 45_536, style: { numberFormat: 'yyyy-mm-dd' } }
  const cells = { ...cellsOf(['Item', 'Day', 'Cost'], ['a', 0, 5], ['b', 0, 6]), B2: date, B3: date }
  const { valueFields, rowFields } = suggestPivotTable(cells, 'A1:C3')
  expect([valueFields, rowFields]).toEqual([[{ sourceColumn: 'Cost', aggregation: 'sum' }], ['Item']])
})

test('months over the columns are called as they are seen', () => {
  const month = { value: 46_023, style: { numberFormat: 'mmm yy' } }
  const { valueFields } = suggestPivotTable({ ...cellsOf(['Item', 0], ['a', 5], ['b', 6]), B1: month }, 'A1:B3')
  expect(valueFields).toEqual([{ sourceColumn: 'Jan 26', aggregation: 'sum' }])
})

test('products are added up, not the prices that they are made of, nor quotients', () => {
  // Pieces and Price count up and pass for codes. Of the other two, Amount wins because its first
  // formula has no division.
  const cells = cellsOf(['Item', 'Pieces', 'Price', 'Amount', 'Per kilo'], ['a', 2, 5, 10, 2.5], ['b', 3, 6, 18, 4.5])
  const product = { cachedValue: 10, formula: '=B2*C2' }
  const quotient = { cachedValue: 2.5, formula: '=D2/4' }
  const { valueFields } = suggestPivotTable({ ...cells, D2: product, E2: quotient }, 'A1:E3')
  expect(valueFields).toEqual([{ sourceColumn: 'Amount', aggregation: 'sum' }])
})

test('months beside dates are not added up', () => {
  // Two different months in five rows make a group, as 2 × 2 < 5. With four rows they would not.
  const rows = [1, 1, 1, 2, 2].map((month, index) => [`Order ${index}`, month, 10.5 * index])
  const cells = cellsOf(['Order', 'Month', 'Amount'], ...rows)
  const { valueFields } = suggestPivotTable({ ...cells, B2: { cachedValue: 1, formula: '=MONTH(D2)' } }, 'A1:C6')
  expect(valueFields).toEqual([{ sourceColumn: 'Amount', aggregation: 'sum' }])
})

// In the first case the target is F1: the range ends at D, and one column stays free. The title
// "Sales" fills 1 of 4 columns, less than 0.6 × 4 = 2.4, so the range isn't extended upwards.
// Postcodes are left out as whole numbers of five digits, none of them round, and "0047" is a text
// of digits alone, so Goods becomes the row field. A "Total" directly below the headers stays as a
// record.
test.each<[string, SheetCells, string, Partial<PivotSuggestion>]>([
  [
    'a table with headers and totals',
    sales,
    'A1:D5',
    {
      sourceRange: 'A1:D4',
      destinationAddress: 'F1',
      rowFields: ['Region'],
      columnFields: ['Year type'],
      valueFields: [
        { sourceColumn: 2, aggregation: 'sum' },
        { sourceColumn: 3, aggregation: 'sum' },
      ],
      excludedTotalRow: true,
      recordCount: 3,
    },
  ],
  ['headers above the range', cellsOf(['K', 'V', 'W'], ['x', 1, 2], ['y', 3, 4]), 'A2:C3', { sourceRange: 'A1:C3' }],
  [
    'headings of which two are alike, below a title',
    cellsOf(['Sales'], ['Town', 'Sum', 'Sum', 2025], ['Kiel', 1, 2, 3], ['Bonn', 3, 4, 5]),
    'A2:D4',
    { sourceRange: 'A2:D4', recordCount: 2 },
  ],
  [
    'texts alone',
    cellsOf(['A:B', 'C'], ['x', 'y'], ['z', 'w']),
    'A1:B3',
    { rowFields: [0], columnFields: [], valueFields: [{ sourceColumn: 'C', aggregation: 'count' }] },
  ],
  [
    'shipments with numbers and postcodes',
    cellsOf(
      ['Shipment', 'Line', 'Town', 'Postcode', 'Weight'],
      ['S-1', 1, 'Kiel', 24103, 12],
      ['S-2', 2, 'Bonn', 53111, 8],
      ['S-3', 3, 'Kiel', 24105, 110],
    ),
    'A1:E4',
    { rowFields: ['Town'], columnFields: [], valueFields: [{ sourceColumn: 'Weight', aggregation: 'sum' }] },
  ],
  [
    'receipts of several rows, numbered with zeros before them',
    cellsOf(['Receipt', 'Goods', 'Paid'], ['0047', 'Wool', 12], ['0047', 'Yarn', 8], ['0048', 'Wool', 110]),
    'A1:C4',
    { rowFields: ['Goods'] },
  ],
  ['two rows', cellsOf(['K', 'V'], ['Total', 1]), 'A1:B2', { excludedTotalRow: false, recordCount: 1 }],
])('suggests a pivot table for %s', (_, cells, range, expected) => {
  expect(suggestPivotTable(cells, range)).toMatchObject(expected)
})
