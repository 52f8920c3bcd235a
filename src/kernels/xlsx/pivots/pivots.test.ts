/*
 * Builds small workbooks in memory, lays pivot tables over a list of four rows and checks what
 * becomes of figures, slicers, charts and formulas when the sheet, the table or the file changes.
 * Workbooks are changed by actions handed to change and read back through introduce, query or
 * valuesOf. Many tests also save and reopen the workbook, so that what the file keeps is held
 * against the model. An edit in the list leaves the figures as they were until a pivot.refresh, or
 * another change to the table such as a new filter, builds them anew. Where the model has no words
 * for something, the tests read or rewrite the XML parts themselves through PackageEditor.
 */
import type { CellValue, ChartData, PivotInput, SpreadsheetAction } from '@/spreadsheet/session/model'
import { describe, expect, test } from 'vitest'
import { OpenXmlPackage, PackageEditor } from '@/ooxml'
import { query } from '../query'
import { OpenWorkbook } from '../open-workbook'
import { type Cells, change, CLOCK, valuesOf, workbookOf } from '../workbook.fixture'

/**
 * The id of the first sheet, which formulas and chart sources call Sheet1. Sheets added by name in
 * a test follow as sheet-2 and sheet-3, in the order in which they are given.
 */
const sheet = 'sheet-1'

/**
 * Much of what the tests expect follows from these amounts: "North" and "north" are one item with
 * 10 + 30 = 40, South has 20, the row without a region goes under "(blank)" with 5, and the total
 * is 65. By kind, "a" has 10 + 5 = 15 and "b" has 20 + 30 = 50. The last Units cell is empty, so
 * that sums and counts also meet a missing value.
 */
const rows: readonly (readonly CellValue[])[] = [
  ['Region', 'Kind', 'Amount', 'Units'],
  ['North', 'a', 10, 1],
  ['South', 'b', 20, 2],
  ['north', 'b', 30, 3],
  [null, 'a', 5, null],
]

/**
 * Turns a table into cells by address, with left and top as offsets counted from zero:
 * cellsFrom(rows, 0, 10) puts "Region" into A11 and the first amount into C12. A null gives no
 * entry at all, so such a cell is truly empty. The column is a single character code, which holds
 * for A to Z.
 */
const cellsFrom = (table: readonly (readonly CellValue[])[], left = 0, top = 0): Cells =>
  Object.fromEntries(
    table.flatMap((line, y) =>
      line.flatMap((value, x) => (value === null ? [] : [[String.fromCharCode(65 + left + x) + (top + y + 1), value]])),
    ),
  )

/**
 * The list takes A to D, so F1 leaves column E free between it and the pivot table. Tests spread
 * the result and override single properties where the source or destination differs.
 */
const create = (options: PivotInput, destinationAddress = 'F1') => ({
  type: 'pivot.create' as const,
  sourceSheet: sheet,
  sourceRange: 'A1:D5',
  destinationSheet: sheet,
  destinationAddress,
  options,
})

/** What stands from column F on. */
function output(workbook: ReturnType<typeof workbookOf>): CellValue[][] {
  // Reads the first pivot table of the first sheet, wherever it stands by now. The range comes
  // from the model at each call, so a table that moved or grew is still read whole.
  const { outputRange } = workbook.introduce().model.worksheets[0]!.pivotTables[0]!
  // Takes ranges with two corners in columns A to Z, such as F1:G5. For a table of a single cell
  // the range has one address, the pattern finds nothing and the destructuring throws, so such a
  // test has to look at outputRange itself.
  const [, left, top, right, bottom] = /^([A-Z])(\d+):([A-Z])(\d+)$/.exec(outputRange!)!
  const values = valuesOf(workbook)
  const lines: CellValue[][] = []
  for (let row = Number(top); row <= Number(bottom); row++) {
    const line: CellValue[] = []
    for (let code = left!.charCodeAt(0); code <= right!.charCodeAt(0); code++) {
      // Empty cells have no entry in the values. Making them null keeps all lines equally long, so
      // they can be compared with literal tables.
      line.push(values[String.fromCharCode(code) + row] ?? null)
    }
    lines.push(line)
  }
  return lines
}

/** As some files are, which leave it to whoever opens them to build their pivot tables anew. */
function withoutData(workbook: OpenWorkbook): OpenWorkbook {
  // Works on a saved copy, so the workbook that was passed in stays as it is, and the one returned
  // has been through a file.
  const editor = new PackageEditor(new OpenXmlPackage(workbook.save()), undefined)
  const [cache] = editor.paths(/pivotCacheDefinition\d+\.xml$/)
  // The link from the cache to its records has to go together with the records, or the package
  // would point to a part that isn't there. One cache is unlinked here, which is enough for a
  // workbook with one pivot table.
  editor.unrelate(cache!, editor.relationshipsOf(cache!, 'pivotCacheRecords')[0]![0])
  for (const part of editor.paths(/pivotCacheRecords\d+\.xml$/)) editor.remove(part)
  return OpenWorkbook.open(editor.finish(), CLOCK)
}

// The number is how many pivot tables the workbook holds after the actions. A sheet copied while
// the list still stood brings a second table along, which makes 2. A sheet copied after the list
// was deleted doesn't, so 1 is left.
test.each<[string, Partial<SpreadsheetAction>[], number]>([
  [
    'copied before',
    [
      { type: 'sheet.duplicate', sheet: 'sheet-2' },
      { type: 'sheet.delete', sheet },
    ],
    2,
  ],
  [
    'copied afterwards',
    [
      { type: 'sheet.delete', sheet },
      { type: 'sheet.duplicate', sheet: 'sheet-2' },
    ],
    1,
  ],
  [
    'over a table with another name by now',
    [
      { type: 'table.update', table: 'Gifts', patch: { name: 'Donations' } },
      { type: 'range.clear', sheet, range: 'A2:D5', applyTo: 'all' },
    ],
    1,
  ],
])('a workbook can be saved when the list of a pivot table is gone that was %s', (_, actions, count) => {
  const built = workbookOf(cellsFrom(rows), { Sums: {} })
  change(built, { type: 'table.create', sheet, range: 'A1:D5', options: { name: 'Gifts' } })
  // The pivot table goes to the second sheet, so that deleting the first one takes away its list
  // and leaves the table standing.
  change(built, { ...create({ rowFields: ['Region'], valueFields: ['Amount'] }, 'A1'), destinationSheet: 'sheet-2' })
  // With the records gone from the file there is no stored copy of the data to fall back on when
  // the list is deleted too, and saving has to cope with neither.
  const workbook = withoutData(built)
  for (const action of actions) change(workbook, action)
  const tablesOf = (one: OpenWorkbook) =>
    one.introduce().model.worksheets.flatMap(({ pivotTables }) => pivotTables.map(({ source }) => source.name))
  expect(tablesOf(workbook)).toHaveLength(count)
  // Reading the saved file again shows more than that saving didn't throw: the same tables have to
  // come back, with the same names for their sources.
  expect(tablesOf(OpenWorkbook.open(workbook.save(), CLOCK))).toEqual(tablesOf(workbook))
})

// Each run starts from the same cells. In the second one the workbook is first saved, stripped of
// its records and reopened, so the table has to stay whole without stored data.
test.each([
  ['a pivot table', (workbook: OpenWorkbook) => workbook],
  ['a pivot table whose data the file leaves out', withoutData],
])('%s stays whole, also for formulas, when rows come and go in the list beside it', (_, opened) => {
  // I1, J1 and K1 stand above the inserted rows and have to go on reading the same items: 40 + 20
  // + 5 = 65, the total 65, and South's 20. L3 and L8 stand in rows that move, and L8 reads a cell
  // below the table.
  const built = workbookOf({ ...cellsFrom(rows), I1: '=SUM(G2:G4)', J1: '=G5', K1: '=G3', L3: '=G3*2', L8: '=G8' })
  change(built, create({ rowFields: ['Region'], valueFields: ['Amount'] }))
  const workbook = opened(built)
  const before = output(workbook)
  // The steps build on each other, and indexes count from zero, so index 2 is row 3. Two new rows
  // carry L3 to L5, where it reads G5, and 65 * 2 = 130. Deleting one carries it to L4, where it
  // reads G4, and 5 * 2 = 10. The new column at G then moves the formulas one to the right, while
  // the pivot table stays in F and G.
  for (const [action, read] of [
    [
      { type: 'row.insert', sheet, index: 2, count: 2 },
      { I1: 65, J1: 65, K1: 20, L5: 130 },
    ],
    [
      { type: 'row.delete', sheet, index: 2, count: 1 },
      { I1: 65, J1: 65, K1: 20, L4: 10 },
    ],
    [
      { type: 'column.insert', sheet, index: 6, count: 1 },
      { J1: 65, K1: 65, L1: 20, M4: 10 },
    ],
  ] as const) {
    change(workbook, action)
    expect(output(workbook)).toEqual(before)
    expect(valuesOf(workbook)).toMatchObject(read)
  }
  // Cells below it may hold items one day.
  change(workbook, { type: 'cell.set', sheet, address: 'G9', cell: { value: 4 } })
  // L8 went two rows down, one up and one column to the right, which makes M9. It reads G9, so its
  // column still follows the pivot table in G and not the cells that made way for the new column.
  expect(valuesOf(workbook)).toMatchObject({ M9: 4 })
})

test('pivot tables of a copied sheet are of its own data', () => {
  // Two lists of equal content stand on one sheet, one as plain cells in A1:D5 and one to become a
  // table in A11:D15. The copy has to tell them apart and point each pivot table at its own.
  const workbook = workbookOf({ ...cellsFrom(rows), ...cellsFrom(rows, 0, 10), A21: 'Other' })
  change(
    workbook,
    { type: 'table.create', sheet, range: 'A21:A22', options: { name: 'Jan' } },
    { type: 'table.create', sheet, range: 'A11:D15' },
    create({ rowFields: ['Region'], valueFields: ['Amount'] }),
    { ...create({ rowFields: ['Region'], valueFields: ['Amount'] }, 'F11'), sourceRange: 'A11:D15' },
    { type: 'sheet.duplicate', sheet },
  )
  const copied = OpenWorkbook.open(workbook.save(), CLOCK)
  const copy = copied.introduce().model.worksheets[1]!
  // A digit put straight after "Jan" would make JAN2, which is the address of a cell and can't
  // name a table, hence the underscore. "Table1" simply counts on to "Table2".
  expect(copy.tables?.map(({ name }) => name)).toEqual(['Jan_2', 'Table2'])
  for (const [address, value] of [
    ['C2', 100],
    ['C12', 200],
  ] as const)
    change(copied, { type: 'cell.set', sheet: copy.id, address, cell: { value } })
  // After the edits on the copy its tables hold 65 - 10 + 100 = 155 and 65 - 10 + 200 = 255. The
  // first sheet isn't refreshed and has to keep 65 in both, which shows that no figures are shared
  // between the sheets.
  for (const { name } of copy.pivotTables) change(copied, { type: 'pivot.refresh', pivotTable: name })
  expect(valuesOf(copied, 1)).toMatchObject({ G5: 155, G15: 255 })
  expect(valuesOf(copied)).toMatchObject({ G5: 65, G15: 65 })
})

test('a pivot table and calculated columns know their table by its new name', () => {
  const workbook = workbookOf({ ...cellsFrom(rows), E1: 'Twice' })
  change(workbook, { type: 'table.create', sheet, range: 'A1:E5', options: { name: 'Jan' } })
  // The formula names a column of its own row without naming the table. The saved file may spell
  // the table's name out in such a formula, so the table's part is searched for the old name as
  // well.
  const range = { type: 'range.setCells', sheet, range: 'E2:E5', cells: [[{ formula: '=[@Amount]*2' }]] } as const
  change(workbook, range, { ...create({ rowFields: ['Region'], valueFields: ['Amount'] }, 'G1'), sourceRange: 'A1:E5' })
  change(workbook, { type: 'table.update', table: 'Jan', patch: { name: 'January' } })
  const file = new PackageEditor(new OpenXmlPackage(workbook.save()), undefined)
  // The pattern minds capitals: "table1.xml" matches, while "pivotTable1.xml" with its capital T
  // doesn't. That leaves the table and the pivot cache, two parts.
  const parts = file.paths(/(?:table\d+|pivotCacheDefinition\d+)\.xml$/).map((path) => file.text(path)!)
  expect(parts).toHaveLength(2)
  for (const part of parts) expect(part).toMatch(/January/)
  // The word boundaries matter, since "Jan" is also the beginning of "January", which both parts
  // have to contain.
  for (const part of parts) expect(part).not.toMatch(/\bJan\b/)
})

test('a pivot table reads the cells of its table after that was made plain cells', () => {
  const workbook = workbookOf(cellsFrom(rows))
  // The table has a totals row, which must not become an item once the table is plain cells. The
  // expected 155 is 100 + 20 + 30 + 5, the four amounts and nothing else.
  change(workbook, { type: 'table.create', sheet, range: 'A1:D5', options: { name: 'Jan', totalsRow: true } })
  // Both actions go in one change, so the source is a table when the pivot table is built and a
  // plain range by the time the workbook is saved.
  change(workbook, create({ rowFields: ['Region'], valueFields: ['Amount'] }), { type: 'table.delete', table: 'Jan' })
  const reopened = OpenWorkbook.open(workbook.save(), CLOCK)
  change(reopened, { type: 'cell.set', sheet, address: 'C2', cell: { value: 100 } })
  change(reopened, { type: 'pivot.refresh', pivotTable: 'PivotTable1' })
  expect(output(reopened).at(-1)).toEqual(['Grand Total', 155])
})

test('a column that is gone isn’t taken for the one in its place after reopening', () => {
  const workbook = workbookOf(cellsFrom(rows))
  change(workbook, create({ rowFields: ['Kind'], valueFields: ['Units'] }))
  const before = output(workbook)
  // Only rows 1 to 5 shift left. Amount now stands in B, where Kind was, and the pivot table,
  // which lies wholly within these rows, moves from F to E.
  change(workbook, { type: 'range.deleteCells', sheet, range: 'B1:B5', shift: 'left' })
  const reopened = OpenWorkbook.open(workbook.save(), CLOCK)
  // Going by position would silently group by the amounts that now stand in B. The refresh has to
  // fail by name instead, and the old figures stay in E and F.
  expect(() => change(reopened, { type: 'pivot.refresh', pivotTable: 'PivotTable1' })).toThrow(/no column "Kind"/)
  expect(valuesOf(reopened)).toMatchObject({ E2: before[1]![0], F2: before[1]![1] })
})

test('a column without a heading isn’t taken for the one that stood there', () => {
  const workbook = workbookOf(cellsFrom(rows))
  change(workbook, create({ rowFields: ['Region'], valueFields: ['Amount'] }))
  const before = output(workbook)
  // The new column C has no heading, Amount moves to D and the pivot table from F to G. D1 then
  // reads "Kind" like B1, so neither the place nor the heading tells any longer which column was
  // meant.
  change(workbook, { type: 'column.insert', sheet, index: 2, count: 1 })
  // Without its heading the file keeps the data as it was.
  change(workbook, { type: 'cell.set', sheet, address: 'D1', cell: { value: 'Kind' } })
  const reopened = OpenWorkbook.open(workbook.save(), CLOCK)
  // The field is still known as Amount, although no cell of the sheet says so at this point. That
  // is why the refresh finds it again once D1 has its heading back.
  expect(reopened.introduce().model.worksheets[0]!.pivotTables[0]!.valueFields[0]!.sourceColumn).toBe('Amount')
  change(reopened, { type: 'cell.set', sheet, address: 'D1', cell: { value: 'Amount' } })
  change(reopened, { type: 'pivot.refresh', pivotTable: 'PivotTable1' })
  expect(valuesOf(reopened)).toMatchObject({ H5: before.at(-1)![1] })
})

test('a slicer lets all through when what it chose is gone', () => {
  const workbook = workbookOf(cellsFrom(rows))
  change(workbook, create({ rowFields: ['Region'], valueFields: ['Amount'] }))
  change(workbook, { type: 'slicer.create', pivotTable: 'PivotTable1', sourceColumn: 'Kind' })
  change(workbook, { type: 'slicer.update', slicer: 'Kind', patch: { selectedItems: ['b'] } })
  // The range keeps the replacement to the Kind column of the list. After it no row has the kind
  // "b", which is all that the slicer lets through.
  change(workbook, { type: 'workbook.replace', query: 'b', replacement: 'c', options: { range: 'B2:B5', sheet } })
  change(workbook, { type: 'pivot.refresh', pivotTable: 'PivotTable1' })
  // The array is filled before the loop runs, so the reopened workbook comes from the state right
  // after the refresh. An empty selection means no filter: the total is the full 65, where holding
  // on to "b" would leave nothing to show.
  for (const one of [workbook, OpenWorkbook.open(workbook.save(), CLOCK)]) {
    expect(output(one).at(-1)).toEqual(['Grand Total', 65])
    expect(one.introduce().model.worksheets[0]!.slicers[0]!.selectedItems).toEqual([])
  }
})

test('a pivot table of which only filters are left is refreshed', () => {
  const workbook = workbookOf(cellsFrom(rows))
  // Without row, column and value fields nothing but the filter is left to write. The output is
  // then one cell, F4, and the new row at the top makes it F5. The range is compared directly,
  // since output() needs two corners.
  change(workbook, create({ rowFields: [], valueFields: [], pageFields: [{ sourceColumn: 'Kind', items: [] }] }, 'F4'))
  change(workbook, { type: 'cell.set', sheet, address: 'C2', cell: { value: 1 } })
  change(
    workbook,
    { type: 'pivot.refresh', pivotTable: 'PivotTable1' },
    { type: 'row.insert', sheet, index: 0, count: 1 },
  )
  expect(workbook.introduce().model.worksheets[0]!.pivotTables).toMatchObject([{ outputRange: 'F5' }])
})

test('a pivot table isn’t cut where that would bring another item into formulas elsewhere', () => {
  // Here other cells read the formulas that would move: I1 reads G9, and M1 reads L3. In the
  // earlier test nothing used such results. A formula that moved to another row or column would
  // read another item, and pass it on to a cell that stayed where it was.
  const workbook = workbookOf({ ...cellsFrom(rows), G9: '=SUM(G2:G4)', I1: '=G9', L3: '=G3*2', M1: '=L3' })
  change(workbook, create({ rowFields: ['Region'], valueFields: ['Amount'] }))
  const before = valuesOf(workbook)
  // Index 6 is column G, in the middle of the table, and would carry G9 away to H9. The two row
  // changes would carry L3 to L4 or L2, next to another item.
  for (const action of [
    { type: 'column.insert', sheet, index: 6, count: 1 },
    { type: 'row.insert', sheet, index: 2, count: 1 },
    { type: 'row.delete', sheet, index: 1, count: 1 },
  ] as const)
    expect(() => change(workbook, action)).toThrow(/reads the pivot table "PivotTable1"/)
  // A refused action has to leave nothing half done, so all values are compared and not just those
  // of the formulas.
  expect(valuesOf(workbook)).toEqual(before)
  // Index 5 is the row just below the table and index 4 the column just before it. Neither cuts
  // through it, so both are allowed, and the formulas in I1 and M1 go to J1 and N1 with their
  // results.
  change(
    workbook,
    { type: 'row.insert', sheet, index: 5, count: 1 },
    { type: 'column.insert', sheet, index: 4, count: 1 },
  )
  expect(valuesOf(workbook)).toMatchObject({ J1: before.I1, N1: before.M1 })
})

test.each([
  ['one after the other', false],
  ['at once', true],
])('formulas read the same items and totals of a pivot table when some come and go, %s', (_, isAtOnce) => {
  const run = (...actions: Parameters<typeof change>[1][]) => {
    // At once, all actions go into a single change. Otherwise each is a change of its own, so
    // formulas have to come out the same when the table is rebuilt in the middle of a batch and
    // when it is rebuilt by itself.
    for (const some of isAtOnce ? [actions] : actions.map((one) => [one])) change(workbook, ...some)
  }
  const workbook = workbookOf({ ...cellsFrom(rows), I1: '=SUM(G2:G4)', J1: '=G5' })
  change(workbook, create({ rowFields: ['Region'], valueFields: ['Amount'] }))
  const refresh = { type: 'pivot.refresh', pivotTable: 'PivotTable1' } as const
  // West comes in as a new item with 7. The sum over G2:G4 has to grow by that row, and the
  // reference to the total has to go from G5 to G6, so both give 65 + 7 = 72. Taking the row out
  // again has to shrink them back to 65.
  run(
    { type: 'row.insert', sheet, index: 2, count: 1 },
    { type: 'cell.set', sheet, address: 'A3', cell: { value: 'West' } },
    { type: 'cell.set', sheet, address: 'C3', cell: { value: 7 } },
    refresh,
  )
  expect(valuesOf(workbook)).toMatchObject({ I1: 72, J1: 72 })
  run({ type: 'row.delete', sheet, index: 2, count: 1 }, refresh)
  expect(valuesOf(workbook)).toMatchObject({ I1: 65, J1: 65 })
})

// The table starts at F6, with its two filters in F3 and F4 and an empty row 5 between. Index 5
// inserts right above the table, index 3 between the two filters, and index 4 deletes the empty
// row.
test.each([
  ['came between them and the table', 'row.insert', 5, 2],
  ['came among them', 'row.insert', 3, 1],
  ['went between them and the table', 'row.delete', 4, 1],
] as const)('report filters stay above their table when rows %s', (_, type, index, count) => {
  const workbook = workbookOf(cellsFrom(rows))
  const options = {
    rowFields: ['Units'],
    valueFields: ['Amount'],
    pageFields: [
      { sourceColumn: 'Region', items: [] },
      { sourceColumn: 'Kind', items: [] },
    ],
  }
  change(workbook, create(options, 'F6'))
  change(workbook, { type, sheet, index, count })
  change(workbook, { type: 'pivot.refresh', pivotTable: 'PivotTable1' })
  // The first number in the range is the top row of the table itself, as the filters above it
  // aren't part of outputRange.
  const [top] = /\d+/.exec(workbook.introduce().model.worksheets[0]!.pivotTables[0]!.outputRange!)!
  const captions = Object.entries(valuesOf(workbook)).filter(([, value]) => value === 'Region' || value === 'Kind')
  // Region and Kind also head the list in A1 and B1, so only column F counts. After the refresh
  // the filters are back at three and two rows above the table, with one empty row between,
  // whatever the rows did before.
  expect(captions.map(([cell]) => cell).filter((cell) => cell.startsWith('F'))).toEqual([
    `F${Number(top) - 3}`,
    `F${Number(top) - 2}`,
  ])
})

test('series of a pivot chart say to which item and value they belong', () => {
  const workbook = workbookOf(cellsFrom(rows))
  change(workbook, create({ rowFields: ['Region'], columnFields: ['Kind'], valueFields: ['Amount', 'Units'] }))
  change(workbook, { type: 'pivot.chart.create', pivotTable: 'PivotTable1' })
  // Two kinds times two values make four series, with the kind outside and the value inside. The
  // grand totals of the table get no series.
  expect(workbook.introduce().model.worksheets[0]!.charts[0]!.series.map(({ name }) => name)).toEqual([
    'a - Sum of Amount',
    'a - Sum of Units',
    'b - Sum of Amount',
    'b - Sum of Units',
  ])
})

test.each([{ type: 'pivot.chart.create' }, { type: 'slicer.create', sourceColumn: 'Units' }] as const)(
  'what $type puts beside a table stays there when that gets more columns',
  (action) => {
    const workbook = workbookOf(cellsFrom(rows))
    change(workbook, create({ rowFields: ['Region'], columnFields: ['Kind'], valueFields: ['Amount'] }))
    change(workbook, { ...action, pivotTable: 'PivotTable1' })
    const column = () => {
      const { charts, slicers } = workbook.introduce().model.worksheets[0]!
      // Only one of the two lists holds anything in a run, so joining them finds the chart or the
      // slicer alike.
      return [...charts, ...slicers][0]!.anchor.column
    }
    const before = column()
    // B2 and B3 become "c" and "d", while B4 and B5 keep "b" and "a". The table goes from two
    // columns of kinds to four, so what stands beside it has to move by two or it would lie over
    // the new columns.
    const kinds = ['c', 'd'].map((value, index) => ({
      ...({ type: 'cell.set', sheet, address: `B${index + 2}` } as const),
      cell: { value },
    }))
    change(workbook, ...kinds, { type: 'pivot.refresh', pivotTable: 'PivotTable1' })
    expect(column()).toBe(before + 2)
  },
)

// The table covers F1:G5. The list takes in cases that don't name the table's cells as their
// target: deleting E3 would pull row 3 of the table to the left, moving G2 away would tear a hole
// into it, and moving A2 onto G2 would write over a figure.
test.each([
  { type: 'cell.set', sheet, address: 'G2', cell: { value: 1 } },
  { type: 'range.clear', sheet, range: 'G2:G3', applyTo: 'contents' },
  { type: 'range.clear', sheet, range: 'G2:G3', applyTo: 'contents', onlyShown: true },
  { type: 'range.fill', sheet, sourceRange: 'G2', targetRange: 'G2:G3' },
  { type: 'range.insertCells', sheet, range: 'G2', shift: 'down' },
  { type: 'range.deleteCells', sheet, range: 'E3', shift: 'left' },
  { type: 'range.copy', sourceSheet: sheet, sourceRange: 'A1', targetSheet: sheet, targetRange: 'G3' },
  { type: 'range.sort', sheet, range: 'F1:G5', keys: [{ column: 1, direction: 'descending' }], hasHeader: true },
  { type: 'range.removeDuplicates', sheet, range: 'F1:G5', columns: [1] },
  { type: 'range.move', sourceSheet: sheet, sourceRange: 'G2', targetSheet: sheet, targetAddress: 'J2' },
  { type: 'range.move', sourceSheet: sheet, sourceRange: 'A2', targetSheet: sheet, targetAddress: 'G2' },
] as const)('a pivot table refuses what would leave wrong figures in it: $type', (action) => {
  const workbook = workbookOf(cellsFrom(rows))
  change(workbook, create({ rowFields: ['Region'], valueFields: ['Amount'] }))
  expect(() => change(workbook, action)).toThrow('The cells belong to the pivot table "PivotTable1"')
  // Replacing goes through the whole workbook, so it passes over the pivot table instead of
  // failing. C3 turns from 20 into 21, while G3 keeps the 20 it was built with.
  change(workbook, { type: 'workbook.replace', query: '20', replacement: '21' })
  expect([valuesOf(workbook).C3, valuesOf(workbook).G3]).toEqual([21, 20])
  // Moving the whole range at once is allowed, because no figure is parted from its table. From F1
  // to G2 the first label goes from F2 to G3.
  const moved = { sourceSheet: sheet, sourceRange: 'F1:G5', targetSheet: sheet, targetAddress: 'G2' }
  change(workbook, { type: 'range.move', ...moved })
  expect(valuesOf(workbook).G3).toBe('North')
  // Clearing an area that holds the table entirely is allowed as well, and takes the pivot table
  // out of the model along with its cells.
  change(workbook, { type: 'range.clear', sheet, range: 'A1:Z50', applyTo: 'contents' })
  expect(valuesOf(workbook)).toEqual({})
  expect(workbook.introduce().model.worksheets[0]!.pivotTables).toEqual([])
})

test('a pivot chart names the outer item before the first of its items, and looks as it does in the file', () => {
  const workbook = workbookOf(cellsFrom(rows))
  change(workbook, create({ rowFields: ['Region', 'Kind'], valueFields: ['Amount'] }))
  change(workbook, { type: 'pivot.chart.create', pivotTable: 'PivotTable1' })
  const chartOf = (one: OpenWorkbook) => one.introduce().model.worksheets[0]!.charts[0]!
  const reopened = OpenWorkbook.open(workbook.save(), CLOCK)
  // The look of the chart in memory has to be the one that is read back from the file, or a chart
  // would change its appearance just by saving and opening.
  expect(chartOf(workbook).look).toEqual(chartOf(reopened).look)
  for (const one of [workbook, reopened]) {
    const { series } = query(one, { type: 'chart.data', sheet, chart: chartOf(one).id }) as ChartData
    // Region stands only before the first kind below it: North has "a" and "b", so the second
    // label is a bare "b". The rows with the sums of regions aren't categories, or they would be
    // charted beside their own parts.
    expect(series[0]!.categories).toEqual(['North a', 'b', 'South b', '(blank) a'])
  }
})

// The second day is 40 days after the first in one case and 440 in the other, which can't be the
// same year. With one year its sum is in row 2 and the months are in rows 3 and 4. With two years
// the sums are in rows 2 and 4, so the months in rows 3 and 5 have to be named one by one.
test.each([
  ['their only year', 46_070, 'Sheet1!$D$3:$D$4', 'Sheet1!$E$3:$E$4'],
  ['each year', 46_470, '(Sheet1!$D$3,Sheet1!$D$5)', '(Sheet1!$E$3,Sheet1!$E$5)'],
])('a pivot chart of months has no bar for the sum of %s', (_, second, categoriesSource, valuesSource) => {
  const day = (value: number) => ({ value, style: { numberFormat: 'yyyy-mm-dd' } })
  const workbook = workbookOf({ A1: 'Day', B1: 'Sum', A2: day(46_030), B2: 2, A3: day(second), B3: 4 })
  // One column gives two fields: Day itself grouped by months, and Years, which has no column in
  // the list and is derived from Day by its base.
  const fields = [
    { sourceColumn: 'Day', group: { by: 'months' } },
    { sourceColumn: 'Years', group: { by: 'years', base: 'Day' } },
  ] as const
  const options = { rowFields: ['Years', 'Day'], valueFields: ['Sum'], fields }
  const place = { sourceSheet: sheet, sourceRange: 'A1:B3', destinationSheet: sheet, destinationAddress: 'D1' }
  change(workbook, { type: 'pivot.create', ...place, options })
  change(workbook, { type: 'pivot.chart.create', pivotTable: 'PivotTable1' })
  const reopened = OpenWorkbook.open(workbook.save(), CLOCK)
  // A second chart is made from the reopened table, which shows that the file tells sums of years
  // from months too. The check therefore takes the last chart of each workbook, which is the only
  // one in the first.
  change(reopened, { type: 'pivot.chart.create', pivotTable: 'PivotTable1' })
  for (const { charts } of [workbook, reopened].map((one) => one.introduce().model.worksheets[0]!)) {
    expect(charts.at(-1)!.series).toMatchObject([{ nameSource: 'Sheet1!$E$1', categoriesSource, valuesSource }])
  }
})

test('a workbook can be saved when a column is gone that a pivot table no longer shows but still groups', () => {
  const workbook = workbookOf({
    A1: 'Day',
    B1: 'Kind',
    C1: 'Sum',
    A2: 46_030,
    B2: 'a',
    C2: 2,
    A3: 46_470,
    B3: 'b',
    C3: 4,
  })
  const fields = [
    { sourceColumn: 'Day', caption: 'Month', group: { by: 'months' } },
    { sourceColumn: 'Years', group: { by: 'years', base: 'Day' } },
  ] as const
  const place = { sourceSheet: sheet, sourceRange: 'A1:C3', destinationSheet: sheet, destinationAddress: 'F1' }
  change(workbook, {
    type: 'pivot.create',
    ...place,
    options: { rowFields: ['Years', 'Day'], valueFields: ['Sum'], fields },
  })
  // Only the row fields are replaced. Day and Years leave the layout, while their groups are still
  // kept as settings of the table.
  change(workbook, { type: 'pivot.update', pivotTable: 'PivotTable1', patch: { rowFields: ['Kind'] } })
  // The groups have now lost the column that they are based on. Saving must not look for it, and
  // after reopening no setting for Day or Years may be left.
  change(workbook, { type: 'column.delete', sheet, index: 0, count: 1 })
  change(workbook, { type: 'pivot.refresh', pivotTable: 'PivotTable1' })
  const [table] = OpenWorkbook.open(workbook.save(), CLOCK).introduce().model.worksheets[0]!.pivotTables
  expect(table).toMatchObject({ rowFields: [{ sourceColumn: 'Kind' }], valueFields: [{ sourceColumn: 'Sum' }] })
  expect(table!.fields ?? []).toEqual([])
})

test('a pivot table of a file stands in it on the sheet that it was moved to', () => {
  const made = workbookOf(cellsFrom(rows), { Other: {} })
  change(made, create({ rowFields: ['Region'], valueFields: ['Amount'] }))
  const opened = OpenWorkbook.open(made.save(), CLOCK)
  const destination = { sheetId: 'sheet-2', address: 'B2' }
  // The table came from a file in which it belongs to the first sheet. The saved file has to tie
  // it to the second one instead, and not to both, hence the empty list expected for the first
  // sheet.
  change(opened, { type: 'pivot.update', pivotTable: 'PivotTable1', patch: { destination } })
  const saved = OpenWorkbook.open(opened.save(), CLOCK)
  const tables = saved.introduce().model.worksheets.map(({ pivotTables }) => pivotTables)
  expect(tables).toMatchObject([[], [{ name: 'PivotTable1', destination, outputRange: 'B2:C6' }]])
})

test('groups of dates are written for a column that has none any more', () => {
  const workbook = workbookOf({ A1: 'Day', B1: 'Sum', A2: 46_030, B2: 2 })
  const fields = [{ sourceColumn: 'Day', group: { by: 'months' } }] as const
  const place = { sourceSheet: sheet, sourceRange: 'A1:B2', destinationSheet: sheet, destinationAddress: 'F1' }
  change(workbook, { type: 'pivot.create', ...place, options: { rowFields: ['Day'], valueFields: ['Sum'], fields } })
  // The only date turns into a text, while the table still groups by months. The first and last
  // date of a column without dates don't exist.
  change(workbook, { type: 'cell.set', sheet, address: 'A2', cell: { value: 'soon' } })
  change(workbook, { type: 'pivot.refresh', pivotTable: 'PivotTable1' })
  const file = new PackageEditor(new OpenXmlPackage(workbook.save()), undefined)
  // In JavaScript the smallest of no numbers is Infinity, and reckoning on with it can give NaN.
  // Either one written out as text would be no valid bound for a group.
  expect(file.text('xl/pivotCache/pivotCacheDefinition1.xml')).not.toMatch(/NaN|Infinity/)
})

test('slicers whose names differ in a sign alone keep their columns in the file', () => {
  // The two headings differ in nothing but the currency sign. Names for the file that left such
  // signs out would come out the same for both, and one slicer would end up with the column of the
  // other.
  const workbook = workbookOf({ A1: 'Cost €', B1: 'Cost $', A2: 1, B2: 2 })
  const place = { sourceSheet: sheet, sourceRange: 'A1:B2', destinationSheet: sheet, destinationAddress: 'F1' }
  change(workbook, { type: 'pivot.create', ...place, options: { valueFields: ['Cost €'] } })
  const columns = ['Cost €', 'Cost $']
  for (const sourceColumn of columns)
    change(workbook, { type: 'slicer.create', pivotTable: 'PivotTable1', sourceColumn })
  const { slicers } = OpenWorkbook.open(workbook.save(), CLOCK).introduce().model.worksheets[0]!
  expect(slicers.map(({ sourceColumn }) => sourceColumn)).toEqual(columns)
})

test('a slicer of a file stays in it when it gets another name', () => {
  const made = workbookOf(cellsFrom(rows))
  change(made, create({ rowFields: ['Region'], valueFields: ['Amount'] }))
  change(made, { type: 'slicer.create', pivotTable: 'PivotTable1', sourceColumn: 'Kind' })
  const opened = OpenWorkbook.open(made.save(), CLOCK)
  // The slicer is known here by its name, which it takes from its column unless told otherwise.
  // After the change the name and the column differ, and the file has to keep both.
  change(opened, { type: 'slicer.update', slicer: 'Kind', patch: { name: 'Sorts' } })
  const saved = OpenWorkbook.open(opened.save(), CLOCK)
  expect(saved.introduce().model.worksheets[0]!.slicers).toMatchObject([{ name: 'Sorts', sourceColumn: 'Kind' }])
})

test('the looks of a pivot table stay with its totals, however many items it has', () => {
  const workbook = workbookOf(cellsFrom(rows))
  change(workbook, create({ rowFields: ['Region'], valueFields: ['Amount'] }))
  const bold = { font: { bold: true } }
  const isBold = (address: string) => !!workbook.introduce().model.worksheets[0]!.cells[address]?.style?.font?.bold
  // The table has 5 lines, so the bold line is row 5 with the total and the coloured cells are
  // G2:G4 with the items. Addresses are worked out from this number in the steps that follow.
  const last = output(workbook).length
  const rule = { type: 'cellIs', operator: 'greaterThan', formula1: '5', style: { fill: '#FF0000' } } as const
  const coloured = () => workbook.introduce().model.worksheets[0]!.conditionalFormatting.map(({ ranges }) => ranges)
  change(
    workbook,
    { type: 'range.format', sheet, range: `F${last}:G${last}`, style: bold },
    { type: 'conditionalFormatting.add', sheet, ranges: [`G2:G${last - 1}`], rule },
  )
  // South becomes North, so one item goes and the total moves up to row 4. The bold look has to
  // move with it and leave row 5, and the coloured range has to shrink to G2:G3.
  change(
    workbook,
    { type: 'cell.set', sheet, address: 'A3', cell: { value: 'North' } },
    { type: 'pivot.refresh', pivotTable: workbook.introduce().model.worksheets[0]!.pivotTables[0]!.id },
  )
  expect(output(workbook)).toHaveLength(last - 1)
  expect([isBold(`F${last - 2}`), isBold(`F${last - 1}`), isBold(`F${last}`)]).toEqual([false, true, false])
  expect(coloured()).toEqual([[`G2:G${last - 2}`]])
  // West makes it three items again. The new last item must not inherit the bold look of the total
  // that stood in its row before.
  change(
    workbook,
    { type: 'cell.set', sheet, address: 'A3', cell: { value: 'West' } },
    { type: 'pivot.refresh', pivotTable: workbook.introduce().model.worksheets[0]!.pivotTables[0]!.id },
  )
  expect([isBold(`F${last - 1}`), isBold(`F${last}`)]).toEqual([false, true])
  expect(coloured()).toEqual([[`G2:G${last - 1}`]])
  // Colours by rule go along to another place, and are for all items there.
  const patch = { destination: { sheetId: sheet, address: 'H3' }, rowFields: ['Kind'] }
  change(workbook, { type: 'pivot.update', pivotTable: 'PivotTable1', patch })
  // From H3 the table has a heading, the two kinds and the total, which makes H3:I6. The rule
  // covers I4:I5, the values of the kinds, without the total in row 6.
  expect([workbook.introduce().model.worksheets[0]!.pivotTables[0]!.outputRange, coloured()]).toEqual([
    'H3:I6',
    [['I4:I5']],
  ])
  // More rows of headings stay without them.
  change(workbook, { type: 'pivot.update', pivotTable: 'PivotTable1', patch: { columnFields: ['Region'] } })
  // Regions as columns add a second line of headings and three columns of items, North, West and
  // "(blank)". The values start at I5, and the rule stops before the total in row 7 and the totals
  // in column L.
  expect([workbook.introduce().model.worksheets[0]!.pivotTables[0]!.outputRange, coloured()]).toEqual([
    'H3:L7',
    [['I5:K6']],
  ])
})

test('values of a new item look like the same values of the last one', () => {
  const workbook = workbookOf(cellsFrom(rows))
  change(workbook, create({ rowFields: ['Region'], columnFields: ['Kind'], valueFields: ['Amount', 'Units'] }))
  const look = (range: string) => ({ type: 'range.format', sheet, range, style: { numberFormat: '0.0%' } }) as const
  change(workbook, look('G4:G7'), look('I4:I7'), { type: 'cell.set', sheet, address: 'B4', cell: { value: 'c' } })
  change(workbook, { type: 'pivot.refresh', pivotTable: 'PivotTable1' })
  const { cells } = workbook.introduce().model.worksheets[0]!
  const formats = ['G', 'H', 'I', 'J', 'K', 'L'].map((column) => cells[`${column}7`]?.style)
  expect(formats.map((style) => style?.numberFormat === '0.0%')).toEqual([true, false, true, false, true, false])
})

test('what filters a pivot table goes when it gets a source without that column or those items', () => {
  const others = [rows[0]!, ['East', 'c', 7, 1]]
  const workbook = workbookOf(cellsFrom(rows), {
    Other: cellsFrom(others),
    Plain: cellsFrom([
      ['Region', 'Amount'],
      ['East', 9],
    ]),
  })
  change(workbook, create({ rowFields: ['Region'], valueFields: ['Amount'] }))
  change(workbook, { type: 'slicer.create', pivotTable: 'PivotTable1', sourceColumn: 'Kind' })
  change(workbook, { type: 'slicer.update', slicer: 'Kind', patch: { selectedItems: ['b'] } })
  // Points the table at another list and gives back its last line together with what each slicer
  // still has chosen.
  const use = (sheetId: string, range: string) => {
    change(workbook, { type: 'pivot.update', pivotTable: 'PivotTable1', patch: { source: { sheetId, range } } })
    const { slicers } = workbook.introduce().model.worksheets[0]!
    return [output(workbook).at(-1), slicers.map(({ selectedItems }) => selectedItems)]
  }
  // The second sheet has a Kind column but no "b", so the slicer stays with an empty choice and
  // lets the 7 through. The third sheet has no Kind at all, so the slicer goes, and the 9 shows
  // that no hidden filter stays behind.
  expect(use('sheet-2', 'A1:D2')).toEqual([['Grand Total', 7], [[]]])
  expect(use('sheet-3', 'A1:B2')).toEqual([['Grand Total', 9], []])
})

test('a copied sheet has charts of its own pivot tables, also after opening', () => {
  const workbook = workbookOf(cellsFrom(rows))
  change(workbook, create({ rowFields: ['Region'], valueFields: ['Amount'] }))
  change(workbook, { type: 'pivot.chart.create', pivotTable: 'PivotTable1' }, { type: 'sheet.duplicate', sheet })
  const again = OpenWorkbook.open(workbook.save(), CLOCK)
  for (const one of [workbook, again]) {
    change(one, { type: 'pivot.update', pivotTable: 'PivotTable2', patch: { rowFields: ['Region', 'Kind'] } })
    const sources = one.introduce().model.worksheets.map(({ charts }) => charts[0]!.series[0]!.valuesSource)
    // With kinds below the regions, the copy has regions in rows 2, 5 and 7 and kinds in rows 3,
    // 4, 6 and 8, and only the kinds are charted. The name of the sheet has blanks and brackets,
    // so it stands in quotes. The chart of the first sheet keeps its plain range.
    const own = "('Sheet1 (2)'!$G$3:$G$4,'Sheet1 (2)'!$G$6,'Sheet1 (2)'!$G$8)"
    expect(sources).toEqual(['Sheet1!$G$2:$G$4', own])
  }
})

test('a copied sheet has slicers of its own, also after opening', () => {
  const workbook = workbookOf(cellsFrom(rows))
  // For each sheet: its slicers with their choice, whether they belong to the table on the same
  // sheet, and the value in G4. That cell tells whether the table is filtered.
  const kinds = (one: OpenWorkbook) =>
    one
      .introduce()
      .model.worksheets.map(({ slicers, pivotTables }, index) => [
        slicers.map(({ name, selectedItems, pivotTable }) => [name, selectedItems, pivotTable === pivotTables[0]!.id]),
        valuesOf(one, index).G4,
      ])
  change(workbook, create({ rowFields: ['Region'], valueFields: ['Amount'] }))
  change(workbook, { type: 'slicer.create', pivotTable: 'PivotTable1', sourceColumn: 'Kind' })
  // Both workbooks exist before the first round changes anything, so the reopened one starts
  // without a copied sheet and goes through the same steps.
  for (const before of [workbook, OpenWorkbook.open(workbook.save(), CLOCK)]) {
    change(before, { type: 'sheet.duplicate', sheet })
    change(before, { type: 'slicer.update', slicer: 'Kind 1', patch: { selectedItems: ['b'] } })
    for (const one of [before, OpenWorkbook.open(before.save(), CLOCK)]) {
      // Only the copy is filtered. The first sheet keeps 5 for "(blank)" in row 4. The copy has
      // North with 30 and South with 20 left, so its total of 50 moves up into that row.
      expect(kinds(one)).toEqual([
        [[['Kind', [], true]], 5],
        [[['Kind 1', ['b'], true]], 50],
      ])
    }
  }
})

test('the number format of values goes along when their table changes or moves, but not to shares', () => {
  const workbook = workbookOf(cellsFrom(rows), { Other: cellsFrom(rows.slice(0, 3)) })
  change(workbook, create({ rowFields: ['Region'], valueFields: ['Amount'] }))
  const { outputRange } = workbook.introduce().model.worksheets[0]!.pivotTables[0]!
  change(workbook, { type: 'range.format', sheet, range: outputRange!, style: { numberFormat: '0.0' } })
  const update = (patch: object) => change(workbook, { type: 'pivot.update', pivotTable: 'PivotTable1', patch })
  const cellAt = (address: string) => workbook.introduce().model.worksheets[0]!.cells[address]
  // The format was set on the range at F1 and has to turn up at the new place, on a table with
  // more rows. L10 is the line of North, one below the headings at K9, and holds 40.
  update({ destination: { sheetId: sheet, address: 'K9' }, rowFields: ['Region', 'Kind'] })
  expect(cellAt('L10')).toMatchObject({ value: 40, style: { numberFormat: '0.0' } })
  // A share shown as 0.0 would read 0.6 where a percentage is meant, so the table's own format has
  // to win over the one that was set by hand.
  update({ valueFields: [{ sourceColumn: 'Amount', aggregation: 'sum', showValuesAs: 'percentOfGrandTotal' }] })
  expect(cellAt('L10')?.style?.numberFormat).toMatch('%')
  // The same range of another sheet is another source.
  update({ source: { sheetId: 'sheet-2' } })
  expect(workbook.introduce().model.worksheets[0]!.pivotTables[0]!.source.sheetId).toBe('sheet-2')
})

test('a pivot table leaves the width of columns that hold other texts', () => {
  const title = 'All that was sold in the north and in the south'
  // Widths go by column index from zero, so 8 is column I, set to 40. The title stands in H, where
  // the labels of the pivot table will be.
  const workbook = workbookOf({ ...cellsFrom(rows), H1: title, I1: 'Column' }, {}, { columnWidths: { 8: 40 } })
  const options = { rowFields: ['Region'], valueFields: ['Amount'] }
  change(workbook, { ...create(options), destinationAddress: 'H3' })
  const { columnWidths } = workbook.introduce().model.worksheets[0]!
  expect(columnWidths[7] ?? 0).toBeLessThan(20)
  expect(columnWidths[8]).toBe(40)
})

test('a new pivot table is as wide as its texts', () => {
  const workbook = workbookOf(cellsFrom(rows))
  change(
    workbook,
    create({
      rowFields: ['Region'],
      valueFields: [{ sourceColumn: 'Amount', aggregation: 'sum', name: 'Everything that was sold' }],
    }),
  )
  const { columnWidths } = workbook.introduce().model.worksheets[0]!
  // Index 6 is column G, which has to make room for the long name of the value. Column A belongs
  // to the list, and building a table beside it sets no width there.
  expect(columnWidths[6]).toBeGreaterThan(20)
  expect(columnWidths[0]).toBeUndefined()
})

test('columns that are new in a refreshed pivot table are as wide as their texts, and others stay', () => {
  const workbook = workbookOf(cellsFrom(rows))
  const values = [{ sourceColumn: 'Amount', aggregation: 'sum' }] as const
  change(workbook, create({ rowFields: ['Region'], columnFields: ['Kind'], valueFields: values }))
  const { id } = workbook.introduce().model.worksheets[0]!.pivotTables[0]!
  // Narrows column H by hand, gives the fourth row of the list another kind and refreshes. The
  // width that comes back tells whether the refresh took H for a new column or one it knew.
  const widthAfter = (kind: string) => {
    change(workbook, { type: 'column.width.set', sheet, index: 7, count: 1, size: 5 })
    change(workbook, { type: 'cell.set', sheet, address: 'B4', cell: { value: kind } })
    change(workbook, { type: 'pivot.refresh', pivotTable: id })
    return workbook.introduce().model.worksheets[0]!.columnWidths[7]
  }
  // With "a" in B4 the kinds stay "a" and "b", H still belongs to "b", and the narrow width set by
  // hand is kept. The long name sorts between the two, so H becomes its column and is made to fit.
  expect(widthAfter('a')).toBe(5)
  expect(widthAfter('a long kind of honey and jam')).toBeGreaterThan(20)

  change(workbook, { type: 'column.width.set', sheet, index: 7, count: 1, size: 5 })
  change(workbook, { type: 'slicer.create', pivotTable: id, sourceColumn: 'Kind', options: { name: 'Kinds' } })
  // With only "b" shown, its column is G and the grand total moves into H. That column is new at
  // this place, so it has to widen for "Grand Total".
  change(workbook, { type: 'slicer.update', slicer: 'Kinds', patch: { selectedItems: ['b'] } })
  expect(workbook.introduce().model.worksheets[0]!.columnWidths[7]).toBeGreaterThan(10)
})

// Each case has the options and the whole output line by line. In the second, "(blank)" stays
// empty because its only Units cell is, and the totals are 1 + 5 = 6. In the third, fields are
// given by index, subtotals follow their items, and shares are parts of 65. In the last, the count
// is 3, since an empty region isn't counted. The first finds "region" whatever its capitals.
test.each<[string, PivotInput, CellValue[][]]>([
  [
    'rows with one value',
    { rowFields: ['region'], valueFields: ['Amount'] },
    [
      ['Row Labels', 'Sum of Amount'],
      ['North', 40],
      ['South', 20],
      ['(blank)', 5],
      ['Grand Total', 65],
    ],
  ],
  [
    'rows, columns and totals',
    { rowFields: ['Region'], columnFields: ['Kind'], valueFields: ['Units'] },
    [
      ['Sum of Units', 'Column Labels', null, null],
      ['Row Labels', 'a', 'b', 'Grand Total'],
      ['North', 1, 3, 4],
      ['South', null, 2, 2],
      ['(blank)', null, null, null],
      ['Grand Total', 1, 5, 6],
    ],
  ],
  [
    'several values, in tabular form without grand totals',
    {
      rowFields: [0, 1],
      valueFields: [
        { sourceColumn: 'Amount', aggregation: 'sum', showValuesAs: 'percentOfGrandTotal' },
        { sourceColumn: 'Amount', aggregation: 'max' },
      ],
      layout: 'tabular',
      showRowGrandTotals: false,
    },
    [
      ['Region', 'Kind', 'Sum of Amount', 'Max of Amount'],
      ['North', 'a', 10 / 65, 10],
      [null, 'b', 30 / 65, 30],
      ['North Total', null, 40 / 65, 30],
      ['South', 'b', 20 / 65, 20],
      ['South Total', null, 20 / 65, 20],
      ['(blank)', 'a', 5 / 65, 5],
      ['(blank) Total', null, 5 / 65, 5],
    ],
  ],
  ['values alone', { valueFields: [{ sourceColumn: 'Region', aggregation: 'count' }] }, [['Count of Region'], [3]]],
])('builds %s', (_, options, expected) => {
  const workbook = workbookOf(cellsFrom(rows))
  change(workbook, create(options))
  expect(output(workbook)).toEqual(expected)
})

test('a label is spelled as most of its items are, in whatever order they stand', () => {
  const labelOf = (towns: readonly string[]) => {
    const workbook = workbookOf(cellsFrom([['Town', 'Sold'], ...towns.map((town) => [town, 1])]))
    const options = { rowFields: ['Town'], valueFields: ['Sold'] }
    // The source has one row more than there are towns, for the heading: four towns give A1:B5.
    change(workbook, { ...create(options), sourceRange: `A1:B${towns.length + 1}` })
    return output(workbook)[1]![0]
  }
  // "Odense" occurs twice and the other spellings once each, so it wins from either end. The first
  // two towns alone are a draw of one each, and "Odense" is still expected although "odense"
  // stands first.
  const towns = ['odense', 'Odense', 'ODENSE', 'Odense']
  expect([labelOf(towns), labelOf(towns.toReversed()), labelOf(towns.slice(0, 2))]).toEqual([
    'Odense',
    'Odense',
    'Odense',
  ])
})

test('items stand as the region sorts them, and keep on doing so in a file', () => {
  // The first and third name begin with different forms of alef. By bare character codes the first
  // would come before the third. In Arabic sorting the forms count as one letter, so the second
  // letter decides and the third name comes first.
  const coffees = ['أسوان', 'حراز', 'إثيوبيا']
  const built = workbookOf(cellsFrom([['Coffee', 'Sold'], ...coffees.map((name) => [name, 1])]))
  change(built, { type: 'locale.set', settings: { locale: 'ar-EG' } })
  change(built, { ...create({ rowFields: ['Coffee'], valueFields: ['Sold'] }), sourceRange: 'A1:B4' })
  const names = (workbook: OpenWorkbook) => output(workbook).map(([name]) => name)
  expect(names(built).slice(1, 4)).toEqual(['إثيوبيا', 'أسوان', 'حراز'])
  const opened = OpenWorkbook.open(built.save(), CLOCK)
  // The name that changes has to sort between the other two as well. No locale is set again after
  // opening, so the order has to come out of what the file kept.
  change(opened, { type: 'cell.set', sheet, address: 'A2', cell: { value: 'أسمرة' } })
  change(opened, { type: 'pivot.refresh', pivotTable: 'PivotTable1' })
  expect(names(opened).slice(1, 4)).toEqual(['إثيوبيا', 'أسمرة', 'حراز'])
})

// In both languages the order of the calendar isn't that of the alphabet, which would put "feb"
// before "Jan" and "août" before "mars". The list holds the months backwards, so the order isn't
// that of the rows either. The small "feb" has to be recognised like the others.
test.each([
  ['en-US', 'Jan', 'feb', 'Mar'],
  ['fr', 'mars', 'avril', 'août'],
])('months in %s stand in their own order, and keep it through a file', (locale, first, second, third) => {
  const months = [
    ['Month', 'Amount'],
    [third, 3],
    [second, 2],
    [first, 1],
  ]
  const workbook = workbookOf(cellsFrom(months))
  change(workbook, { type: 'locale.set', settings: { locale } })
  change(workbook, { ...create({ rowFields: ['Month'], valueFields: ['Amount'] }), sourceRange: 'A1:B4' })
  const names = output(workbook).map(([name]) => name)
  expect(names).toEqual(['Row Labels', first, second, third, 'Grand Total'])
  change(workbook, { type: 'slicer.create', pivotTable: 'PivotTable1', sourceColumn: 'Month' })
  // The slicer has to offer the months in the same order as the table, without the blank or total
  // lines that only a table has.
  expect(query(workbook, { type: 'slicer.items', slicer: 'Month' })).toEqual([first, second, third])
  const reopened = OpenWorkbook.open(workbook.save(), CLOCK).introduce().model.worksheets[0]!.pivotTables[0]!
  expect(reopened.fields).toEqual(workbook.introduce().model.worksheets[0]!.pivotTables[0]!.fields)
})

test('looks that other programs gave the items of a pivot table stay with these when it is refreshed', () => {
  const workbook = workbookOf(cellsFrom(rows))
  change(workbook, create({ rowFields: ['Region'], valueFields: ['Amount', 'Units'] }))
  const packageOf = (file: OpenWorkbook) => new PackageEditor(new OpenXmlPackage(file.save()), undefined)
  const editor = packageOf(workbook)
  const [part] = editor.paths(/pivotTable1\.xml$/)
  const format = (dxf: number, field: number, item: number) =>
    `<format dxfId="${dxf}"><pivotArea fieldPosition="0"><references count="1"><reference field="${field}" count="1">` +
    `<x v="${item}"/></reference></references></pivotArea></format>`
  // Two formats are for items of the first column, North with index 0 and South with index 1. The
  // third refers to the values of the table instead of a column, so its index has nothing to do
  // with which regions there are.
  const formats = [format(0, 0, 0), format(1, 0, 1), format(2, 4_294_967_294, 1)]
  const end = '</dataFields>'
  const charts = (item: number) =>
    `<chartFormats count="1">${format(0, 0, item).replaceAll('format ', 'chartFormat ').replaceAll('/format', '/chartFormat')}</chartFormats>`
  const list = `<formats count="3">${formats.join('')}</formats>${charts(1)}`
  // The order of elements in this part is laid down by its schema, where formats and then chart
  // formats come after the data fields.
  editor.write(part!, editor.text(part!)!.replace(end, end + list))
  const opened = OpenWorkbook.open(editor.finish(), CLOCK)
  // "North" leaves, "East" and "Oslo" come: "South" is the third now.
  for (const [address, value] of Object.entries({ A2: 'East', A4: 'Oslo' })) {
    change(opened, { type: 'cell.set', sheet, address, cell: { value } })
  }
  change(opened, { type: 'pivot.refresh', pivotTable: 'PivotTable1' })
  // The format for North goes with its item, so the count falls to 2. South keeps its look under
  // the new index 2, and the format for the value stays as it was. The chart's format for South
  // has to follow in the same way.
  expect(packageOf(opened).text(part!)).toContain(
    `<formats count="2">${format(1, 0, 2)}${formats[2]}</formats>${charts(2)}`,
  )
})

test('two pivot tables are built from one copy of the data in the file as long as that is the same for both', () => {
  const workbook = workbookOf(cellsFrom(rows))
  const options = { rowFields: ['Region'], valueFields: ['Amount'] }
  change(workbook, create(options), create(options, 'K1'))
  const editor = new PackageEditor(new OpenXmlPackage(workbook.save()), undefined)
  const caches = (file: PackageEditor) => file.paths(/pivotCacheDefinition\d+\.xml$/)
  // Saving two tables that were built apart gives two caches. The second table is then pointed at
  // the first cache and the second cache taken out, which makes a file where both share one.
  const [first, second] = caches(editor)
  const [table] = editor.paths(/pivotTable2\.xml$/)
  editor.unrelate(table!, editor.relationshipsOf(table!, 'pivotCacheDefinition')[0]![0])
  editor.relate(table!, 'pivotCacheDefinition', first!)
  editor.remove(second!)

  const shared = OpenWorkbook.open(editor.finish(), CLOCK)
  const tables = shared.introduce().model.worksheets[0]!.pivotTables
  expect(tables).toHaveLength(2)
  const count = () => caches(new PackageEditor(new OpenXmlPackage(shared.save()), undefined)).length
  // Changes the first amount and refreshes the tables that are named, in that order. Tables not
  // named keep the data from their last refresh.
  const refreshAfter = (value: number, ...ids: string[]) => {
    change(shared, { type: 'cell.set', sheet, address: 'C2', cell: { value } })
    for (const id of ids) change(shared, { type: 'pivot.refresh', pivotTable: id })
  }
  const [one, other] = [tables[0]!.id, tables[1]!.id]
  // After 11 only the first table is new, and after 12 the first still has 11, so each time the
  // two differ and need a copy each. Refreshing both after 13 gives them equal data, and one copy
  // has to do again.
  refreshAfter(11, one)
  expect(count()).toBe(2)
  refreshAfter(12, other)
  expect(count()).toBe(2)
  refreshAfter(13, one, other)
  expect(count()).toBe(1)
  const again = OpenWorkbook.open(shared.save(), CLOCK)
  // North is 13 + 30 = 43 in both tables, the second of which has its values in column L.
  expect([valuesOf(again).G2, valuesOf(again).L2]).toEqual([43, 43])
})

describe('a pivot table of another program', () => {
  const parts = (file: OpenWorkbook) => new PackageEditor(new OpenXmlPackage(file.save()), undefined)
  const table = 'xl/pivotTables/pivotTable1.xml'
  const cache = 'xl/pivotCache/pivotCacheDefinition1.xml'
  // Stands in for a column that the table doesn't show but for which the file holds settings of
  // its own, including an extension element. The tests compare this text literally, so it has to
  // be written back character by character.
  const idle =
    '<pivotField numFmtId="4" showAll="0" defaultSubtotal="0"><extLst><ext uri="{2946ED86-A175-432a-8AC1-64E0C546D7DE}" ' +
    'xmlns:x14="http://schemas.microsoft.com/office/spreadsheetml/2009/9/main"><x14:pivotField fillDownLabels="1"/></ext></extLst></pivotField>'
  const format =
    '<formats count="1"><format dxfId="0"><pivotArea fieldPosition="0"><references count="1">' +
    '<reference field="4294967294" count="1"><x v="0"/></reference></references></pivotArea></format></formats>'
  const opened = () => {
    const workbook = workbookOf(cellsFrom(rows))
    change(workbook, create({ rowFields: ['Region'], valueFields: ['Amount'] }))
    const editor = parts(workbook)
    const text = editor.text(table)!
    // Each replacement changes the first match only, so the sort settings go to the row field and
    // the idle field takes the place of one plain field. The parts are edited in the package
    // because these settings can't be made by the actions used here.
    const fields = text
      .replace('axis="axisRow"', 'axis="axisRow" dragToPage="0" sortType="ascending"')
      .replace('<pivotField showAll="0"/>', idle)
      .replace('</dataFields>', `</dataFields>${format}`)
    editor.write(table, fields)
    editor.write(cache, editor.text(cache)!.replace(' refreshedVersion', ' refreshOnLoad="1" refreshedVersion'))
    return OpenWorkbook.open(editor.finish(), CLOCK)
  }

  test('keeps all but its name when it is renamed, and its cells their looks', () => {
    const workbook = opened()
    const before = parts(workbook)
    change(workbook, { type: 'range.format', sheet, range: 'G2', style: { fill: '#ffff00' } })
    // The amount changes without a refresh. Renaming must not quietly rebuild the table, so G2 has
    // to stay 40 and the cache has to stay the same text.
    change(workbook, { type: 'cell.set', sheet, address: 'C2', cell: { value: 11 } })
    change(workbook, { type: 'pivot.update', pivotTable: 'PivotTable1', patch: { name: 'Sales' } })
    const after = parts(workbook)
    expect(after.text(table)).toBe(before.text(table)!.replace('name="PivotTable1"', 'name="Sales"'))
    expect(after.text(cache)).toBe(before.text(cache))
    const { cells } = workbook.introduce().model.worksheets[0]!
    expect(cells.G2).toMatchObject({ value: 40, style: { fill: '#ffff00' } })
  })

  test.each([
    ['is refreshed', { type: 'pivot.refresh', pivotTable: 'PivotTable1' }],
    [
      'gets other names for its values',
      {
        type: 'pivot.update',
        pivotTable: 'PivotTable1',
        patch: { valueFields: [{ sourceColumn: 'Amount', aggregation: 'sum', name: 'Total' }] },
      },
    ],
  ] as const)('keeps what only its file knows of fields, looks and data when it %s', (_, action) => {
    const workbook = opened()
    change(workbook, action)
    const after = parts(workbook)
    // A refresh and new value names do rewrite the part, so it can't be compared as a whole. What
    // is looked for are the pieces that were put into the file by hand.
    for (const kept of [idle, format, 'dragToPage="0"', 'sortType="ascending"'])
      expect(after.text(table)).toContain(kept)
    expect(after.text(cache)).toContain('refreshOnLoad="1"')
  })

  test('takes its chart and slicer along to another name', () => {
    const workbook = opened()
    change(
      workbook,
      { type: 'pivot.chart.create', pivotTable: 'PivotTable1' },
      { type: 'slicer.create', pivotTable: 'PivotTable1', sourceColumn: 'Region' },
    )
    const filed = OpenWorkbook.open(workbook.save(), CLOCK)
    // The table is renamed after coming from a file, saved and opened once more. A chart or slicer
    // that still went by the old name in the file would have lost its table by then.
    change(filed, { type: 'pivot.update', pivotTable: 'PivotTable1', patch: { name: 'Sales' } })
    const { charts, slicers, pivotTables } = OpenWorkbook.open(filed.save(), CLOCK).introduce().model.worksheets[0]!
    expect([charts[0]!.pivotTable, slicers[0]!.pivotTable]).toEqual([pivotTables[0]!.id, pivotTables[0]!.id])
  })

  test('has another style in the file, too', () => {
    const workbook = opened()
    change(workbook, { type: 'pivot.update', pivotTable: 'PivotTable1', patch: { style: 'PivotStyleMedium9' } })
    const again = OpenWorkbook.open(workbook.save(), CLOCK)
    expect(again.introduce().model.worksheets[0]!.pivotTables[0]!.style).toBe('PivotStyleMedium9')
  })
})

// The number is the zero-based place of Units among the stored columns: 2 without Kind, and 4 with
// a new column before Amount. A new column without a heading is stored as "Column3", after its
// position in the list. When Units itself goes, names and place stay as they were before.
test.each([
  ['goes', { type: 'column.delete', index: 1 }, ['Region', 'Amount', 'Units'], 2],
  ['comes', { type: 'column.insert', index: 2 }, ['Region', 'Kind', 'Column3', 'Amount', 'Units'], 4],
  // Only a refresh can tell what becomes of the table then.
  ['that it uses goes', { type: 'column.delete', index: 3 }, ['Region', 'Kind', 'Amount', 'Units'], 3],
] as const)(
  'the file has the columns of a pivot table where the sheet has them when one %s',
  (_, step, names, value) => {
    const built = workbookOf(cellsFrom(rows))
    change(built, create({ rowFields: ['Region'], valueFields: ['Units'] }))
    const before = output(built)
    // The reopened workbook is made before the loop changes anything, so both start with all four
    // columns, once from a file and once as built.
    for (const workbook of [OpenWorkbook.open(built.save(), CLOCK), built]) {
      change(workbook, { ...step, sheet, count: 1 })
      const saved = workbook.save()
      const editor = new PackageEditor(new OpenXmlPackage(saved), undefined)
      const textOf = (part: RegExp) => editor.text(editor.paths(part)[0]!)!
      const cached = textOf(/pivotCacheDefinition1\.xml$/).matchAll(/<cacheField name="([^"]*)"/g)
      expect(Array.from(cached, ([, name]) => name)).toEqual(names)
      expect(textOf(/pivotTable1\.xml$/)).toContain(`fld="${value}"`)
      // None of the steps includes a refresh, so the figures read from the saved file have to be
      // the ones from before, without the line of headings.
      expect(query(OpenWorkbook.open(saved, CLOCK), { type: 'pivot.get', pivotTable: 'PivotTable1' })).toMatchObject({
        values: before.slice(1).map(([, sum]) => [sum]),
      })
    }
  },
)

test('a slicer filters all pivot tables that it belongs to, also after saving', () => {
  const workbook = workbookOf(cellsFrom(rows))
  const options = { rowFields: ['Region'], valueFields: ['Amount'] }
  change(workbook, create(options), create(options, 'K1'))
  change(workbook, { type: 'slicer.create', pivotTable: 'PivotTable1', sourceColumn: 'Kind' })
  const editor = new PackageEditor(new OpenXmlPackage(workbook.save()), undefined)
  const [cache] = editor.paths(/slicerCache\d+\.xml$/)
  // Doubles the entry for the first table in the slicer's part and renames the second one, so that
  // one slicer belongs to both tables.
  editor.write(
    cache!,
    editor.text(cache!)!.replace(/<pivotTable [^>]*>/, (one) => one + one.replace('Table1', 'Table2')),
  )
  let shared = OpenWorkbook.open(editor.finish(), CLOCK)
  const totals = () => [valuesOf(shared).G3, valuesOf(shared).L3]
  // Row 3 holds the second item that is left: South with 20 when "b" is chosen, "(blank)" with 5
  // when "a" is. Saving and reopening after each choice shows that the link to both tables
  // outlasts the file.
  for (const [item, total] of [
    ['b', 20],
    ['a', 5],
  ] as const) {
    change(shared, { type: 'slicer.update', slicer: 'Kind', patch: { selectedItems: [item] } })
    expect(totals()).toEqual([total, total])
    shared = OpenWorkbook.open(shared.save(), CLOCK)
  }
  const file = new PackageEditor(new OpenXmlPackage(shared.save()), undefined)
  // Both tables have the same data and filter, so they share one cache. Deleting the first table
  // must not take the slicer along, since the second one still uses it.
  expect(file.paths(/pivotCacheDefinition\d+\.xml$/)).toHaveLength(1)
  change(shared, { type: 'pivot.delete', pivotTable: 'PivotTable1' })
  expect(shared.introduce().model.worksheets[0]!.slicers).toHaveLength(1)
})

test('running totals and ranks follow the items', () => {
  const workbook = workbookOf(cellsFrom(rows))
  const amount = { sourceColumn: 'Amount', aggregation: 'sum' } as const
  const valueFields = [
    { ...amount, showValuesAs: 'runningTotal' as const },
    { ...amount, showValuesAs: 'rankLargest' as const },
  ]
  change(workbook, create({ rowFields: ['Region'], valueFields }))
  // The sums are 40, 20 and 5, so they run up as 40, 60 and 65, and the largest is ranked first.
  // The lines with headings and grand total are left out of the comparison.
  expect(output(workbook).slice(1, 4)).toEqual([
    ['North', 40, 1],
    ['South', 60, 2],
    ['(blank)', 65, 3],
  ])
})

describe('a pivot table', () => {
  const opened = (others: Cells = {}) => {
    const workbook = workbookOf({ ...cellsFrom(rows), ...others })
    change(workbook, create({ rowFields: ['Region'], valueFields: ['Amount'] }))
    return workbook
  }
  const [refresh] = [{ type: 'pivot.refresh', pivotTable: 'PivotTable1' } as const]

  test('shows new data when it is refreshed, and not before', () => {
    // GETPIVOTDATA looks the figure up by item in the table that stands at F1, so J1 has to follow
    // South to whatever row it is in, and neither formula may see new data earlier than the table
    // shows it.
    const workbook = opened({ J1: '=GETPIVOTDATA("Amount",F1,"Region","South")', J2: '=GETPIVOTDATA("Amount",F1)' })
    change(workbook, { type: 'cell.set', sheet, address: 'C3', cell: { value: 100 } })
    expect(output(workbook)[2]).toEqual(['South', 20])
    expect(valuesOf(workbook)).toMatchObject({ J1: 20, J2: 65 })
    change(workbook, { type: 'cell.set', sheet, address: 'A4', cell: { value: 'East' } }, refresh)
    expect(output(workbook).map(([label]) => label)).toEqual([
      'Row Labels',
      'East',
      'North',
      'South',
      '(blank)',
      'Grand Total',
    ])
    // The fourth row of the list now belongs to East, and the total is 10 + 100 + 30 + 5 = 145.
    // The edit and the refresh were one change, so a single undo takes both back and J1 reads 20
    // again.
    expect(valuesOf(workbook)).toMatchObject({ J1: 100, J2: 145 })
    workbook.undo()
    expect(output(workbook)).toHaveLength(5)
    expect(valuesOf(workbook).J1).toBe(20)
    change(workbook, { type: 'pivot.delete', pivotTable: 'PivotTable1' })
    // Deleted without clearOutput, the table leaves its cells behind as plain values. The formulas
    // fail all the same, because they ask for a pivot table and not for cells.
    expect(valuesOf(workbook)).toMatchObject({ F2: 'North', J1: '#REF!', J2: '#REF!' })
  })

  test('reads what joins the list at its end, as the sum below it does', () => {
    // With validateInput the value is entered as if somebody had typed it, and the tests rely on
    // this for letting the list grow by the row below it.
    const type = (address: string, value: CellValue) =>
      ({ type: 'cell.set', sheet, address, cell: { value }, validateInput: true }) as const
    const typed = [type('A6', 'East'), type('C6', 7)]
    const below = opened({ C7: '=SUM(C2:C5)' })
    change(below, ...typed, refresh)
    const inserted = opened({ C6: '=SUM(C2:C5)' })
    change(inserted, { type: 'row.insert', sheet, index: 5, count: 1 }, ...typed, refresh)
    // A note and a total that are typed below a list without one are no rows of it.
    const alone = opened({})
    change(alone, ...typed, type('A7', 'As of May'), refresh)
    const total = type('C7', null)
    change(alone, { ...total, cell: { formula: 'SUM(C2:C6)' } }, refresh)
    expect([below, inserted, alone].map((workbook) => output(workbook).at(-1)![1])).toEqual([72, 72, 72])
  })

  test('covers nothing that isn’t its own', () => {
    // F5 would hold the grand total of a new table, so building it is refused. F6 lies just below
    // and is no hindrance until East makes the table one line longer.
    expect(() => opened({ F5: 'mine' })).toThrow(/such as \S+!F5$/)
    const workbook = opened({ F6: 'mine' })
    change(workbook, { type: 'cell.set', sheet, address: 'A4', cell: { value: 'East' } })
    expect(() => change(workbook, refresh)).toThrow(/such as \S+!F6$/)
    // The refused refresh has to leave the old figures standing. With the fourth row given to
    // East, a rebuilt table would begin with another item than North with 40.
    expect(output(workbook)[1]).toEqual(['North', 40])
  })

  test('moves with its cells and leaves with them', () => {
    const workbook = opened()
    change(workbook, { type: 'row.insert', sheet, index: 0, count: 2 }, refresh)
    const [table] = workbook.introduce().model.worksheets[0]!.pivotTables
    // The two rows inserted above push list and table down together, so output, destination and
    // source each move by two. The refresh in the same change has to read the moved list, and the
    // total stays 65.
    expect(table).toMatchObject({ outputRange: 'F3:G7', destination: { address: 'F3' }, source: { range: 'A3:D7' } })
    expect(output(workbook)[4]).toEqual(['Grand Total', 65])
    change(workbook, { type: 'pivot.delete', pivotTable: table!.id, clearOutput: true })
    expect(valuesOf(workbook).F3).toBeUndefined()
  })

  test('is filtered by slicers, and tells what lies behind a value', () => {
    const workbook = opened()
    change(workbook, { type: 'slicer.create', pivotTable: 'PivotTable1', sourceColumn: 'Kind' })
    const [slicer] = workbook.introduce().model.worksheets[0]!.slicers
    // The items are offered in full and without any being chosen, as a new slicer doesn't filter.
    expect(query(workbook, { type: 'slicer.items', slicer: slicer!.id })).toEqual(['a', 'b'])
    change(workbook, { type: 'slicer.update', slicer: slicer!.id, patch: { selectedItems: ['b'] } })
    expect(output(workbook)).toEqual([
      ['Row Labels', 'Sum of Amount'],
      ['North', 30],
      ['South', 20],
      ['Grand Total', 50],
    ])
    const data = query(workbook, { type: 'pivot.get', pivotTable: 'PivotTable1' })
    // Each line of values has its key, and the grand total has the empty one.
    expect(data).toMatchObject({
      values: [[30], [20], [50]],
      rows: [{ key: ['North'] }, { key: ['South'] }, { key: [] }],
    })
    const behind = query(workbook, { type: 'pivot.drillDown', pivotTable: 'PivotTable1', rowKey: ['North'] })
    // Looking behind North gives the row as it is spelled in the list, with a small n. The other
    // row of North has the kind "a" and is kept out by the slicer.
    expect(behind).toMatchObject({ rows: [['north', 'b', 30, 3]], total: 1 })
    change(workbook, { type: 'slicer.update', slicer: slicer!.id, patch: { selectedItems: [] } })
    expect(output(workbook)).toHaveLength(5)
  })

  test('has slicers over columns that are new in the list, and that leave it', () => {
    const workbook = opened()
    const header = (value: string) => change(workbook, { type: 'cell.set', sheet, address: 'B1', cell: { value } })
    // The heading changes after the table was built and without a refresh, and the slicer still
    // has to find the column under its new name.
    header('Family')
    change(workbook, { type: 'slicer.create', pivotTable: 'PivotTable1', sourceColumn: 'Family' })
    const items = () => query(workbook, { type: 'slicer.items', slicer: 'Family' })
    expect(items()).toEqual(['a', 'b'])
    header('Type')
    change(workbook, refresh)
    // The column is called "Type" by now, but the slicer keeps its own name and goes on serving
    // the same column.
    expect(items()).toEqual(['a', 'b'])
    change(workbook, { type: 'slicer.update', slicer: 'Family', patch: { selectedItems: ['b'] } })
    change(workbook, { type: 'column.delete', sheet, index: 1, count: 1 }, refresh)
    // Without its column the slicer goes, and its choice of "b" with it: the total is 65 again and
    // not 50. The table stands one column further left, in E and F.
    expect(workbook.introduce().model.worksheets[0]!.slicers).toEqual([])
    expect(valuesOf(workbook)).toMatchObject({ E5: 'Grand Total', F5: 65 })
  })

  test('follows headings that say something else, in the format of the numbers below them', () => {
    const workbook = workbookOf(cellsFrom(rows))
    // The format has a section for text, so the heading C1 is formatted like the numbers. The
    // table column has to be named by what the cell holds, "Revenue", and not by a text with
    // blanks from the format.
    const money = { numberFormat: '_-"£"* #,##0.00_-;-"£"* #,##0.00_-;_-"£"* "-"??_-;_-@_-' }
    change(workbook, { type: 'table.create', sheet, range: 'A1:D5' })
    change(workbook, { type: 'range.format', sheet, range: 'C1:C5', style: money })
    change(workbook, create({ rowFields: ['Region'], valueFields: ['Amount'] }))
    change(workbook, { type: 'cell.set', sheet, address: 'C1', cell: { value: 'Revenue' } }, refresh)
    expect(workbook.introduce().model.worksheets[0]!.tables[0]!.columns[2]!.name).toBe('Revenue')
    expect(output(workbook).slice(0, 2)).toEqual([
      ['Row Labels', 'Sum of Revenue'],
      ['North', 40],
    ])
    // Also when a column came beside it.
    change(workbook, { type: 'column.insert', sheet, index: 2, count: 1 })
    const cell = (address: string, value: string) => ({ type: 'cell.set', sheet, address, cell: { value } }) as const
    change(workbook, cell('C1', 'Tax'), cell('D1', 'Net'), refresh)
    expect(valuesOf(workbook)).toMatchObject({ H1: 'Sum of Net', H2: 40 })
    // The new column E comes after the amounts, so only the pivot table moves, to H and I. The
    // column in D is renamed once more, and its sum stays 40.
    change(workbook, { type: 'column.insert', sheet, index: 4, count: 1 }, cell('D1', 'Price'), refresh)
    expect(valuesOf(workbook)).toMatchObject({ I1: 'Sum of Price', I2: 40 })
    change(workbook, { type: 'column.delete', sheet, index: 4, count: 1 })
    // It says where its table stands now.
    change(workbook, { type: 'table.update', table: 'Table1', patch: { range: 'A1:D6' } }, refresh)
    expect(workbook.introduce().model.worksheets[0]!.pivotTables[0]!.source.range).toBe('A1:D6')
  })

  test('can be edited and filtered while headings say something else than when it was built', () => {
    const workbook = opened()
    change(workbook, { type: 'slicer.create', pivotTable: 'PivotTable1', sourceColumn: 'Kind' })
    change(workbook, {
      type: 'range.setCells',
      sheet,
      range: 'A1:C1',
      cells: [['Area', 'Sort', 'Sum'].map((value) => ({ value }))],
    })
    // The second workbook is saved before the first is changed, while its headings differ from
    // those the table was built with. The file therefore has to keep both the old names and the
    // link to the columns.
    for (const one of [workbook, OpenWorkbook.open(workbook.save(), CLOCK)]) {
      const rowFields = [{ sourceColumn: 'Region' }]
      // The update still says "Region", the name from when the table was built, though the heading
      // now reads "Area". Since the update builds the table anew, the new headings show up in it
      // without a refresh.
      change(one, { type: 'pivot.update', pivotTable: 'PivotTable1', patch: { rowFields, layout: 'tabular' } })
      expect(output(one)[0]).toEqual(['Area', 'Sum of Sum'])
      change(one, { type: 'cell.set', sheet, address: 'C1', cell: { value: 'Money' } })
      change(one, { type: 'slicer.update', slicer: 'Kind', patch: { selectedItems: ['b'] } })
      // Choosing in the slicer also takes in the heading that was just changed. The slicer, named
      // after the old heading, filters as before: 20 + 30 = 50.
      expect([output(one)[0], output(one).at(-1)]).toEqual([
        ['Area', 'Sum of Money'],
        ['Grand Total', 50],
      ])
    }
  })

  test('lets all through when what its report filter chose is gone, and its slicer is the same choice', () => {
    const workbook = opened()
    const kind = (value: string) => ({ type: 'cell.set', sheet, address: 'B2', cell: { value } }) as const
    const pageFields = [{ sourceColumn: 'Kind', items: ['c'] }]
    // The first row gets the kind "c" in the same change as the filter that asks for it, so 10 is
    // all that is left. Once the cell is "a" again the filter matches nothing, and the table shows
    // 65 and not an empty result.
    change(workbook, kind('c'), { type: 'pivot.update', pivotTable: 'PivotTable1', patch: { pageFields } })
    const total = () => output(workbook).at(-1)
    expect(total()).toEqual(['Grand Total', 10])
    change(workbook, kind('a'), refresh)
    expect(total()).toEqual(['Grand Total', 65])
    change(workbook, { type: 'slicer.create', pivotTable: 'PivotTable1', sourceColumn: 'Kind' })
    const slicer = workbook.introduce().model.worksheets[0]!.slicers[0]!.id
    for (const [item, sum] of [
      ['b', 50],
      ['a', 15],
    ] as const) {
      change(workbook, { type: 'slicer.update', slicer, patch: { selectedItems: [item] } })
      // The slicer and the report filter are over the same column and hold one choice between
      // them. G1 is the cell of the report filter, which has to name the item that was chosen in
      // the slicer.
      expect([total(), valuesOf(workbook).G1]).toEqual([['Grand Total', sum], item])
    }
  })

  test('is saved with its slicers, and can be refreshed from the file', () => {
    const before = opened()
    change(before, { type: 'slicer.create', pivotTable: 'PivotTable1', sourceColumn: 'Kind' })
    const saved = OpenWorkbook.open(before.save(), CLOCK)
    const { pivotTables, slicers } = saved.introduce().model.worksheets[0]!
    expect(pivotTables).toMatchObject([{ rowFields: [{ sourceColumn: 'Region' }], outputRange: 'F1:G5' }])
    expect(slicers).toMatchObject([{ name: 'Kind', pivotTable: pivotTables[0]!.id, selectedItems: [] }])
    change(saved, { type: 'cell.set', sheet, address: 'C3', cell: { value: 100 } })
    // What the table was built from is kept in the file.
    expect(query(saved, { type: 'pivot.get', pivotTable: 'PivotTable1' })).toMatchObject({
      values: [[40], [20], [5], [65]],
    })
    change(saved, { type: 'slicer.update', slicer: 'Kind', patch: { selectedItems: ['b'] } })
    const again = OpenWorkbook.open(saved.save(), CLOCK)
    // The filter makes the table read its list again, so South has the new 100 without a refresh.
    // North has 30 by then, as its other row is an "a".
    expect(output(again)[2]).toEqual(['South', 100])
    expect(again.introduce().model.worksheets[0]!.slicers[0]!.selectedItems).toEqual(['b'])
    change(again, { type: 'pivot.delete', pivotTable: 'PivotTable1' })
    const { worksheets, definedNames } = OpenWorkbook.open(again.save(), CLOCK).introduce().model
    // Deleting the table also takes its slicer, and no defined name may be left in the file that
    // would point to something that is gone.
    expect([worksheets[0]!.pivotTables, worksheets[0]!.slicers, definedNames]).toEqual([[], [], []])
  })

  // The parameter hides the outer create inside this test only. The table is still built with the
  // outer one, by opened().
  test.each([
    ['its own chart', { type: 'pivot.chart.create', pivotTable: 'PivotTable1', options: { title: 'Sales' } }],
    ['a chart of its cells', { type: 'chart.create', sheet, range: 'F1:G4', options: { title: 'Sales' } }],
  ] as const)('is followed by %s', (_, create) => {
    const workbook = opened()
    change(workbook, create)
    const chart = () => workbook.introduce().model.worksheets[0]!.charts[0]!
    expect(chart().series).toMatchObject([{ valuesSource: 'Sheet1!$G$2:$G$4', categoriesSource: 'Sheet1!$F$2:$F$4' }])
    change(workbook, { type: 'cell.set', sheet, address: 'A4', cell: { value: 'East' } }, refresh)
    // East is a fourth item, so both kinds of chart have to reach down to row 5, including the one
    // that was merely given a range of cells.
    expect(chart().series[0]!.valuesSource).toBe('Sheet1!$G$2:$G$5')

    // So it does after reopening, also by its table's new name.
    change(workbook, { type: 'pivot.update', pivotTable: 'PivotTable1', patch: { name: 'By region' } })
    // Two rounds through the file show that the link between chart and table is written again by a
    // workbook that got it from a file itself. North then disappears, as A2 becomes South, and
    // with East, South and "(blank)" left the chart ends at row 4.
    const again = OpenWorkbook.open(OpenWorkbook.open(workbook.save(), CLOCK).save(), CLOCK)
    change(again, { type: 'cell.set', sheet, address: 'A2', cell: { value: 'South' } })
    change(again, { type: 'pivot.refresh', pivotTable: 'By region' })
    expect(again.introduce().model.worksheets[0]!.charts[0]!.series[0]!.valuesSource).toBe('Sheet1!$G$2:$G$4')
  })
})
