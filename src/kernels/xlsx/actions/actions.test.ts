/*
 * Applies spreadsheet actions to small workbooks and compares what comes out. A test builds its
 * workbook from a record of cells, sends actions through change, and reads formulas back with
 * cellsOf, results with valuesOf, or the whole state from introduce().model. One call of change is
 * one step: if one of its actions fails none of them holds, and a single undo takes them all back,
 * so it matters whether actions share a call. Cases of the form Case go through expectCells, which
 * also undoes and redoes them. Some tests save and open the workbook again, as what they check has
 * to survive the file.
 */
import { type CellValue, type ChartData, columnIndexToName, type SpreadsheetAction } from '@/spreadsheet/session/model'
import { describe, expect, test } from 'vitest'
import { query } from '../query'
import { OpenWorkbook } from '../open-workbook'
import { type Cells, cellsOf, change, CLOCK, valuesOf, workbookOf } from '../workbook.fixture'

/**
 * The first sheet has this id, while formulas call it Sheet1; a second one is sheet-2. Actions
 * also take a sheet by its name, as some tests do with Other or Jan. Indexes of rows and columns
 * in actions count from 0, so index 3 is the row that addresses call 4, or column D.
 */
const sheet = 'sheet-1'

/** A case: what it shows, the cells before, the actions, and the formulas and values after. */
type Case = [string, Cells, SpreadsheetAction[], Record<string, CellValue>]

/**
 * B1 holds a relative range and B2 an absolute reference, so one record shows both how ranges grow
 * or shrink and how single references follow or break. Several groups of cases share it, which
 * works because expectCells builds a new workbook from it for each case.
 */
const column = { A1: 1, A2: 2, A3: 3, B1: '=SUM(A1:A3)', B2: '=$A$2' }

test('tables know the formulas that their columns hold, and add up their last column', () => {
  const workbook = workbookOf({
    A1: 'Name',
    B1: 'Count',
    C1: 'Double',
    A2: 'a',
    B2: 1,
    C2: '=B2*2',
    A3: 'b',
    B3: 2,
    C3: '=B3*2',
    A4: 'x',
  })
  // Column C already holds a formula in both rows when the table is made, and the table has to
  // learn that formula here. The last step of the test relies on it: the row typed in later gets
  // its C cell from the table, not from the test.
  change(workbook, { type: 'table.create', sheet, range: 'A1:C3' })
  // The row of totals takes row 4, so the x that stood there moves to A5. Without a choice of
  // function the last column is summed: C2 is 2 and C3 is 4, which gives the 6 checked below. The
  // average chosen next for column 1, counted from 0 within the table, is (1 + 2) / 2 = 1.5.
  change(workbook, { type: 'table.update', table: 'Table1', patch: { totalsRow: true } })
  expect(cellsOf(workbook)).toMatchObject({ A4: 'Total', C4: '=SUBTOTAL(109,Table1[Double])', A5: 'x' })
  const total = { column: 1, function: 'average' } as const
  change(workbook, { type: 'table.update', table: 'Table1', patch: { total } })
  expect(valuesOf(workbook)).toMatchObject({ B4: 1.5, C4: 6 })
  // With the totals gone, row 4 is again the first row below the table. The 5 typed into B4
  // therefore extends the table, and C4 becomes =B4*2, which is 10. If the table still ended in a
  // total, B4 would be overwritten as one instead.
  change(workbook, { type: 'table.update', table: 'Table1', patch: { totalsRow: false } })
  change(workbook, { type: 'cell.set', sheet, address: 'B4', cell: { value: 5 }, validateInput: true })
  expect(valuesOf(workbook)).toMatchObject({ C4: 10 })
})

test('a table’s column is found without the blanks that a file has behind its heading', () => {
  // The heading in B1 ends with a blank. A person types Table1[Net] without it, and the stored
  // formula must still name the real heading, which takes a second pair of brackets: Table1[[Net
  // ]]. The results 3 + 4 = 7 and the maximum 4 show that the column was found.
  const workbook = workbookOf({ A1: 'Item', B1: 'Net ', A2: 'a', B2: 3, A3: 'b', B3: 4 })
  change(workbook, { type: 'table.create', sheet, range: 'A1:B3', options: { totalsRow: true } })
  const cell = { formula: '=MAX(Table1[Net])' }
  change(workbook, { type: 'cell.set', sheet, address: 'D1', cell, validateInput: true })
  expect(cellsOf(workbook)).toMatchObject({ D1: '=MAX(Table1[[Net ]])' })
  expect(valuesOf(workbook)).toMatchObject({ B4: 7, D1: 4 })
  // Typing over a heading renames the column. Both the formula of the totals row and the one
  // outside the table have to follow, and the inner brackets go away because the new name needs
  // none.
  change(workbook, { type: 'cell.set', sheet, address: 'B1', cell: { value: 'Gross' }, validateInput: true })
  expect(cellsOf(workbook)).toMatchObject({ B4: '=SUBTOTAL(109,Table1[Gross])', D1: '=MAX(Table1[Gross])' })
})

test('formulas don’t name columns and tables that have gone', () => {
  const table = { A1: 'Item', B1: 'Paid', C1: 'Cost', D1: 'Margin', A2: 'a', B2: 5, C2: 3, A3: 'b', B3: 6, C3: 4 }
  const workbook = workbookOf(
    { ...table, D2: '=Table1[[#This Row],[Paid]]-Table1[[#This Row],[Cost]]' },
    { Other: { A1: '=SUM(Table1[[Paid]:[Cost]])', A2: '=SUM(Table1[Cost])', A3: '=ROWS(Table1[])' } },
  )
  // The formulas name Table1 before it exists. They are entered with the workbook, and become
  // bound to the table only once this action gives it that name.
  change(workbook, { type: 'table.create', sheet, range: 'A1:D3' })
  // Reads the last sheet and not the second one, so that the helper still finds Other after the
  // first sheet has been deleted at the end of the test.
  const other = () => {
    const { A1, A2, A3 } = workbook.introduce().model.worksheets.at(-1)!.cells
    return [A1, A2, A3].map((cell) => cell?.formula)
  }
  // Index 2 is the column Cost. The margin moves from D2 to C2 and has nothing left to subtract,
  // so that operand alone turns into #REF!. A span from Paid to Cost shrinks to Paid alone, while
  // a formula about nothing but Cost is left with #REF!. ROWS(Table1) doesn't depend on a single
  // column and stays.
  change(workbook, { type: 'column.delete', sheet, index: 2, count: 1 })
  expect(cellsOf(workbook)).toMatchObject({ C2: '=Table1[@Paid]-#REF!' })
  expect(valuesOf(workbook)).toMatchObject({ C2: '#REF!' })
  expect(other()).toEqual(['=SUM(Table1[[Paid]:[Paid]])', '=SUM(#REF!)', '=ROWS(Table1)'])
  // Where the table ends before a column, that one is none of its own any more.
  change(workbook, { type: 'table.update', table: 'Table1', patch: { range: 'A1:A3' } })
  expect(other()).toEqual(['=SUM(#REF!)', '=SUM(#REF!)', '=ROWS(Table1)'])
  // The table goes with its sheet, so that now even the formula which needed no column of it has
  // nothing to read.
  change(workbook, { type: 'sheet.delete', sheet })
  expect(other()).toEqual(['=SUM(#REF!)', '=SUM(#REF!)', '=ROWS(#REF!)'])
})

// The formulas are chosen in pairs. A2:A3 and A1:A3 cover all rows of the table and have to grow
// when row 4 is typed, whereas A2:A2 and A3 are about single rows. SUM(A$2:A3), with one end
// fixed, is a running sum: it keeps its own row as its end, in the table and in F3 alike.
test('formulas about all rows of a table read those that are typed below it', () => {
  const workbook = workbookOf(
    {
      A1: 'Costs',
      B1: 'Share',
      C1: 'So far',
      A2: 1,
      B2: '=A2/SUM($A$2:$A$3)',
      C2: '=SUM(A$2:A2)',
      A3: 3,
      B3: '=A3/SUM($A$2:$A$3)',
      C3: '=SUM(A$2:A3)',
      E1: '=AVERAGE(A2:A3)',
      E2: '=A3*2',
      E3: '=SUM(A2:A3)',
      F3: '=SUM(A$2:A3)',
      E9: '=SUM(A1:A3)+MAX(A2:A2)',
      E10: '=SUM(Amounts)',
    },
    { Other: { A1: '=SUM(Sheet1!A2:A3)' } },
  )
  change(
    workbook,
    { type: 'table.create', sheet, range: 'A1:C3' },
    { type: 'name.define', name: 'Amounts', formula: '=Sheet1!$A$2:$A$3' },
    { type: 'dataValidation.set', sheet, ranges: ['H1'], validation: { type: 'list', formula1: '$A$2:$A$3' } },
  )
  // The 4 lands right below A1:C3 and becomes a row of the table. The total is then 1 + 3 + 4 = 8,
  // so B2 is 1 / 8 = 0.125 and B4 is 4 / 8 = 0.5. E9 adds the maximum of A2 alone to 8 and gives
  // 9. Row 4 also gets formulas of its own in B and C.
  change(workbook, { type: 'cell.set', sheet, address: 'A4', cell: { value: 4 }, validateInput: true })
  expect(cellsOf(workbook)).toMatchObject({
    B2: '=A2/SUM($A$2:$A$4)',
    B4: '=A4/SUM($A$2:$A$4)',
    C3: '=SUM(A$2:A3)',
    C4: '=SUM(A$2:A4)',
    E1: '=AVERAGE(A2:A4)',
    E2: '=A3*2',
    E3: '=SUM(A2:A4)',
    F3: '=SUM(A$2:A3)',
    E9: '=SUM(A1:A4)+MAX(A2:A2)',
  })
  expect(valuesOf(workbook)).toMatchObject({ B2: 0.125, B4: 0.5, C4: 8, E9: 9, E10: 8 })
  // The growth isn't limited to the sheet of the table: a formula on another sheet, a defined name
  // and the source of a list for input cover the same rows and have to widen along with it.
  expect(cellsOf(workbook, 1)).toEqual({ A1: '=SUM(Sheet1!A2:A4)' })
  const { definedNames, worksheets } = workbook.introduce().model
  expect(definedNames).toMatchObject([{ formula: '=Sheet1!$A$2:$A$4' }])
  expect(worksheets[0]!.dataValidations).toMatchObject([{ formula1: '$A$2:$A$4' }])
  // A sum over the rows above is a total and not one more entry. If the table took it in, the
  // ranges would grow to include the sum itself, so both E1 and the range of the table must stay
  // as they are.
  change(workbook, { type: 'cell.set', sheet, address: 'A5', cell: { formula: '=SUM(A2:A4)' }, validateInput: true })
  expect(cellsOf(workbook)).toMatchObject({ A5: '=SUM(A2:A4)', E1: '=AVERAGE(A2:A4)' })
  expect(workbook.introduce().model.worksheets[0]!.tables[0]!.range).toBe('A1:C4')
})

// The function follows from what the last column holds: SUBTOTAL with 109 adds numbers up and 103
// counts entries. Empty cells get a sum, as numbers may still come. In the first three cases row 4
// is pushed down, so the x and the old sum land in row 5. In the last one row 3 already sums up
// and becomes the totals row itself, so nothing moves.
test.each([
  ['are added', 1, 2, { A4: 'Total', B4: '=SUBTOTAL(109,Table1[Costs])', A5: 'x', B5: '=SUM(B2:B3)' }],
  ['count texts', 'yes', 'no', { B4: '=SUBTOTAL(103,Table1[Costs])' }],
  ['sum up what comes later', null, null, { B4: '=SUBTOTAL(109,Table1[Costs])' }],
  ['are the last row if that sums up', 1, '=SUM(B2:B2)', { A3: 'b', B3: '=SUM(B2:B2)', A4: 'x' }],
])('totals of a new table %s', (_, first, last, after) => {
  const cells = { A1: 'Item', B1: 'Costs', A2: 'a', B2: first, A3: 'b', B3: last, A4: 'x', B4: '=SUM(B2:B3)' }
  const workbook = workbookOf(cells)
  change(workbook, { type: 'table.create', sheet, range: 'A1:B3', options: { totalsRow: true } })
  expect(cellsOf(workbook)).toMatchObject(after)
})

test('a table whose totals are deleted with other rows ends with a row like the others', () => {
  const cells = { A1: 'Item', B1: 'Costs', A2: 'a', B2: 1, A3: 'b', B3: 2, A4: 'c', B4: 4, D1: '=SUM(Table1[Costs])' }
  const workbook = workbookOf(cells)
  // The table takes rows 1 to 4 and its totals row 5. Deleting two rows from index 3 removes the
  // last entry together with the totals. The table must then forget that it has totals; otherwise
  // row 3 would be taken for them, and D1 would give 1 instead of 1 + 2 = 3.
  change(workbook, { type: 'table.create', sheet, range: 'A1:B4', options: { totalsRow: true } })
  change(workbook, { type: 'row.delete', sheet, index: 3, count: 2 })
  expect(workbook.introduce().model.worksheets[0]!.tables[0]).toMatchObject({ range: 'A1:B3', totalsRow: false })
  expect(valuesOf(workbook)).toMatchObject({ B3: 2, D1: 3 })
})

// The direction of a range decides. A1:A3 runs down, so a new column beside it is no further item,
// though it stands right between the range and the formula. A1:C1 runs across, so a new row below
// it isn't one either. The last workbook has sums across and a column inserted right before them,
// and there the ranges do grow.
test('a column beside sums of the column before it isn’t added to that, nor a row below sums of the row above it', () => {
  const cells = { A1: 1, A2: 2, A3: 3, E1: 1, E2: 2, E3: 2 }
  const formulas = { B1: '=SUMIFS($A$1:$A$3,$E$1:$E$3,2)', B2: '=SUM(A1:A3)', B3: '=SUMPRODUCT(A1:A3,E1:E3)' }
  const columns = workbookOf({ ...cells, ...formulas })
  change(columns, { type: 'column.insert', sheet, index: 1, count: 1 })
  expect(cellsOf(columns)).toMatchObject({
    C1: '=SUMIFS($A$1:$A$3,$F$1:$F$3,2)',
    C2: '=SUM(A1:A3)',
    C3: '=SUMPRODUCT(A1:A3,F1:F3)',
  })
  const rows = workbookOf({ A1: 1, B1: 2, C1: 3, B2: '=SUM(A1:C1)' })
  change(rows, { type: 'row.insert', sheet, index: 1, count: 1 })
  expect(cellsOf(rows)).toMatchObject({ B3: '=SUM(A1:C1)' })
  const sums = workbookOf({ A1: 1, B1: 2, C1: '=SUM(A1:B1)', A2: 1, B2: 2, C2: '=SUM(A2:B2)' })
  change(sums, { type: 'column.insert', sheet, index: 2, count: 1 })
  expect(cellsOf(sums)).toMatchObject({ D1: '=SUM(A1:C1)', D2: '=SUM(A2:C2)' })
})

// The new column D stands between the months B and C and their sums. Ranges that span both months,
// B2:C2 or the block B2:C3, grow to D. Those that cover one month only stay: the total C2:C3, the
// conditional sum over C, and SUMPRODUCT, whose two ranges are a month each and must keep equal
// sizes.
test('a month that comes before the totals on the right joins these, and not what is about the last month alone', () => {
  const months = { A2: 'x', B2: 1, C2: 2, A3: 'y', B3: 3, C3: 4 }
  const sums = { D2: '=SUM(B2:C2)', D3: '=SUM(B3:C3)', C4: '=SUM(C2:C3)', F5: '=AVERAGE(B2:C3)' }
  const others = { F1: '=SUMIFS(C2:C3,A2:A3,"x")', F4: '=SUMPRODUCT(B2:B3,C2:C3)' }
  const workbook = workbookOf({ ...months, ...sums, ...others })
  change(workbook, { type: 'column.insert', sheet, index: 3, count: 1 })
  const after = cellsOf(workbook)
  expect(after).toMatchObject({ E2: '=SUM(B2:D2)', E3: '=SUM(B3:D3)', C4: '=SUM(C2:C3)', G5: '=AVERAGE(B2:D3)' })
  expect([after.G1, after.G4]).toEqual([others.F1, others.F4])
})

test('formulas about all rows of a table read a row that is inserted before its totals', () => {
  const sums = { B4: '=SUM(B2:B3)', D1: '=SUM(B2:B3)', D2: '=B3' }
  const workbook = workbookOf({ A1: 'Item', B1: 'Costs', A2: 'a', B2: 1, A3: 'b', B3: 2, ...sums })
  change(workbook, { type: 'table.create', sheet, range: 'A1:B3', options: { totalsRow: true } })
  // The sum in B4 was pushed to B5 when the totals took row 4, and this insertion pushes it on to
  // B6. The new row 4 lies between the last entry and the totals, so both sums read to B4, while
  // the single reference in D2 stays on B3.
  change(workbook, { type: 'row.insert', sheet, index: 3, count: 1 })
  expect(cellsOf(workbook)).toMatchObject({ B6: '=SUM(B2:B4)', D1: '=SUM(B2:B4)', D2: '=B3' })
})

// The matrix starts at A2, inside the table A1:B2, and reaches below its end. Three rows as wide
// as the table extend it to row 4. If the last of them is a sum, the table ends before it, at row
// 3. Rows with a third column don't match its width, and then it doesn't grow at all.
test.each([
  [
    'more rows',
    [
      ['b', 2],
      ['c', 3],
      ['d', 4],
    ],
    'A1:B4',
  ],
  [
    'rows with their sum',
    [
      ['b', 2],
      ['c', 3],
      ['Total', '=SUM(B2:B3)'],
    ],
    'A1:B3',
  ],
  [
    'rows that are wider',
    [
      ['b', 2, 0],
      ['c', 3, 0],
    ],
    'A1:B2',
  ],
])('%s written over the end of a table', (_, rows, range) => {
  const workbook = workbookOf({ A1: 'Item', B1: 'Costs', A2: 'a', B2: 1 })
  change(workbook, { type: 'table.create', sheet, range: 'A1:B2' })
  // The cases give bare values to stay readable; a text that begins with an equals sign is turned
  // into a formula cell here, since range.setCells would otherwise get it as a value.
  const cells = rows.map((row) =>
    row.map((value) => (`${value}`.startsWith('=') ? { formula: `${value}` } : { value })),
  )
  change(workbook, { type: 'range.setCells', sheet, range: 'A2', cells })
  expect(workbook.introduce().model.worksheets[0]!.tables[0]!.range).toBe(range)
})

test('sizes follow what cells show', () => {
  const workbook = workbookOf({
    A1: { value: 45_000, style: { numberFormat: 'yyyy-mm-dd' } },
    B1: 129.579_999_999_999_98,
    C1: { value: 'one\ntwo\nthree' },
    E1: { value: 'A title that is longer than its column', style: { wrapText: true } },
  })
  // Only A, B, C and E hold something, so of the 26 columns asked for just the indexes 0, 1, 2 and
  // 4 get a width, and of the five rows only the first gets a height. B1 must come out narrow
  // although its number has many decimals: the width follows the text on show, not the stored
  // digits.
  change(
    workbook,
    { type: 'column.autofit', sheet, index: 0, count: 26 },
    { type: 'row.autofit', sheet, index: 0, count: 5 },
  )
  const { columnWidths, rowHeights } = workbook.introduce().model.worksheets[0]!
  expect(Object.keys(columnWidths)).toEqual(['0', '1', '2', '4'])
  expect([columnWidths[0], columnWidths[1]].map((width) => Math.round(width!))).toEqual([14, 9])
  // C1 has three lines, which gives (3 * 17 + 9) * 3 / 4 = 45. The precision of -1 accepts results
  // less than 5 away from it.
  expect(rowHeights).toEqual({ 0: expect.closeTo(((3 * 17 + 9) * 3) / 4, -1) })
})

test('heights that follow the content go when the content asks for another; those set by hand stay', () => {
  const large = { style: { font: { size: 30 } } }
  const wrapped = { value: 'one', style: { wrapText: true } }
  const workbook = workbookOf({ A1: large, A2: large, B2: wrapped, A3: large, A4: large, A5: large })
  const heights = () => Object.keys(workbook.introduce().model.worksheets[0]!.rowHeights)
  // The first four rows get heights from their content and the fifth one by hand. Both kinds
  // appear side by side in rowHeights, so the steps below have to show that the workbook still
  // knows which is which.
  change(workbook, { type: 'row.autofit', sheet, index: 0, count: 4 })
  change(workbook, { type: 'row.height.set', sheet, index: 4, count: 1, size: 30 })
  expect(heights()).toEqual(['0', '1', '2', '3', '4'])
  // Four edits, and two of them drop a height. A short value in an ordinary font asks nothing new
  // of row 1. A new text in the wrapped cell B2 and a larger font in B3 make rows 2 and 3 need
  // another height, so theirs go. Row 5 gets the same large font, but its height was set by hand
  // and stays.
  change(workbook, { type: 'cell.set', sheet, address: 'C1', cell: { value: 5, style: { fill: '#FF0000' } } })
  change(workbook, { type: 'cell.set', sheet, address: 'B2', cell: { value: 'two' } })
  change(workbook, { type: 'range.format', sheet, range: 'B3:B3', style: { font: { size: 50 } } })
  change(workbook, { type: 'range.format', sheet, range: 'A5:A5', style: { font: { size: 50 } } })
  expect(heights()).toEqual(['0', '3', '4'])
  // Copying counts as a change of content, too: the wrapped cell arrives in B4, so the measured
  // height of row 4 goes, and only the first row and the one set by hand are left.
  change(workbook, { type: 'range.copy', sourceSheet: sheet, sourceRange: 'B2', targetSheet: sheet, targetRange: 'B4' })
  expect(heights()).toEqual(['0', '4'])
})

test.each([
  ['is measured anew', 0, []],
  ['goes along where nothing measures the rows', 2000, ['1']],
])('the height that the content of a sorted row needs %s', (_, columns, after) => {
  // These cells stand in row 256, outside the sorted rows, and merely make the sheet wide. With
  // 2000 of them the sheet counts as one whose rows nothing measures again, so the height has to
  // travel with its row; with none it can be dropped and measured anew.
  const more = Array.from({ length: columns }, (_, column) => [`${columnIndexToName(column + 2)}256`, 1])
  const large = { value: 2, style: { font: { size: 30 } } }
  const workbook = workbookOf({ A1: large, A2: 1, A3: 0, ...Object.fromEntries(more) })
  change(workbook, { type: 'row.autofit', sheet, index: 0, count: 2 })
  change(workbook, { type: 'row.height.set', sheet, index: 2, count: 1, size: 40 })
  // The ascending order puts the 1 above the large 2, so the tall row goes from index 0 to index
  // 1. The height of row 3 was set by hand and lies outside the sorted range, so it stays in both
  // cases. Undo has to bring back the measured height at its old place.
  change(workbook, { type: 'range.sort', sheet, range: 'A1:A2', keys: [{ column: 0, direction: 'ascending' }] })
  const heights = () => Object.keys(workbook.introduce().model.worksheets[0]!.rowHeights)
  expect(heights()).toEqual([...after, '2'])
  workbook.undo()
  expect(heights()).toEqual(['0', '2'])
})

// In expected cells a formula stands as its text and a cell that it merely fills as its value. The
// copied array shows this: B1:B2 gives 2 and 4, its copy in C doubles these, so C1 is listed as
// =B1:B2*2 and C2 as 8. Pasting with an operation keeps formulas alive, so =A1+1 times 0.5 becomes
// =(A1+1)*0.5. Of texts, those with one clear reading become numbers, such as 10 % as 0.1, while
// 3-4 stays a text.
describe('cells', () => {
  // Replacing looks at what was entered, so A3 with =A1 stays although it shows the word. A
  // formula that reads Sheet1 is left whole, even its quoted part, whereas a plain quoted Sheet1
  // is changed. With sourceStart the matrix counts as copied from B1: going to C3 moves it one
  // column and two rows, so A1 becomes B3. In the filtered list rows 2 and 4 are on show; the copy
  // closes the gap and clearing spares A3.
  test.each<Case>([
    [
      'a value takes the place of a formula',
      { A1: '=1+1' },
      [{ type: 'cell.set', sheet, address: 'A1', cell: { value: 'x' } }],
      { A1: 'x' },
    ],
    [
      'a matrix repeats over a multiple of it',
      {},
      [{ type: 'range.setCells', sheet, range: 'A1:B4', cells: [[{ value: 1 }], [{ value: 2 }]] }],
      { A1: 1, B1: 1, A2: 2, B2: 2, A3: 1, B3: 1, A4: 2, B4: 2 },
    ],
    [
      'copied formulas move their references',
      {},
      [
        {
          type: 'range.setCells',
          sheet,
          range: 'C3',
          cells: [[{ formula: '=A1+$A$1' }]],
          options: { sourceStart: 'B1', translateFormulas: true },
        },
      ],
      { C3: '=B3+$A$1' },
    ],
    [
      'clearing keeps nothing of the content',
      column,
      [{ type: 'range.clear', sheet, range: 'A1:B1', applyTo: 'contents' }],
      { A2: 2, A3: 3, B2: '=$A$2' },
    ],
    [
      'a copy has relative references of its own',
      column,
      [{ type: 'range.copy', sourceSheet: sheet, sourceRange: 'B1:B2', targetSheet: sheet, targetRange: 'C1' }],
      { ...column, C1: '=SUM(B1:B3)', C2: '=$A$2' },
    ],
    [
      'a copied array formula fills as many cells',
      { A1: 1, A2: 2, B1: { formula: '=A1:A2*2', formulaType: 'array', formulaRange: 'B1:B2' }, D1: 5 },
      [{ type: 'range.copy', sourceSheet: sheet, sourceRange: 'B1:B2', targetSheet: sheet, targetRange: 'C1:C2' }],
      { A1: 1, A2: 2, B1: '=A1:A2*2', B2: 4, C1: '=B1:B2*2', C2: 8, D1: 5 },
    ],
    [
      'an array formula shows an inserted blank cell as 0',
      { A1: 1, A2: 2, C1: { formula: '=TRANSPOSE(A1:A2)', formulaType: 'array', formulaRange: 'C1:D1' } },
      [{ type: 'row.insert', sheet, index: 1, count: 1 }],
      { A1: 1, A3: 2, C1: '=TRANSPOSE(A1:A3)', D1: 0 },
    ],
    [
      'of a filtered list only what is shown is copied and emptied',
      { A1: 'Count', A2: 1, A3: 2, A4: 3 },
      [
        { type: 'filter.apply', sheet, range: 'A1:A4', column: 0, criteria: { values: [1, 3] } },
        {
          type: 'range.copy',
          sourceSheet: sheet,
          sourceRange: 'A1:A4',
          targetSheet: sheet,
          targetRange: 'C1',
          onlyShown: true,
        },
        { type: 'range.clear', sheet, range: 'A2:A4', applyTo: 'contents', onlyShown: true },
      ],
      { A1: 'Count', A3: 2, C1: 'Count', C2: 1, C3: 3 },
    ],
    [
      'a person who replaces all in a filtered list changes what is shown',
      { A1: 'Shop', A2: 'Kendal', A3: 'Hexham', B2: 'Amos', B3: 'Amos' },
      [
        { type: 'filter.apply', sheet, range: 'A1:B3', column: 0, criteria: { values: ['Kendal'] } },
        { type: 'workbook.replace', query: 'Amos', replacement: 'Ada', onlyShown: true },
      ],
      { A1: 'Shop', A2: 'Kendal', A3: 'Hexham', B2: 'Ada', B3: 'Amos' },
    ],
    [
      'values are copied without their formulas, turned and added',
      { A1: 1, A2: '=A1+1', C1: 10, D1: 20 },
      [
        {
          type: 'range.copy',
          sourceSheet: sheet,
          sourceRange: 'A1:A2',
          targetSheet: sheet,
          targetRange: 'C1',
          mode: 'values',
          operation: 'add',
          transpose: true,
        },
      ],
      { A1: 1, A2: '=A1+1', C1: 11, D1: 22 },
    ],
    [
      'formulas that a number is pasted over with an operation go on calculating',
      { A1: 2, A2: 3, B1: '=A1+1', B2: '=A2+1', C1: 0.5 },
      [
        {
          type: 'range.copy',
          sourceSheet: sheet,
          sourceRange: 'C1',
          targetSheet: sheet,
          targetRange: 'A1:B2',
          mode: 'values',
          operation: 'multiply',
        },
      ],
      { A1: 1, A2: 1.5, B1: '=(A1+1)*0.5', B2: '=(A2+1)*0.5', C1: 0.5 },
    ],
    [
      'texts that look like numbers become some when a number is pasted over them with an operation',
      { A1: '00417', A2: ' 3.5', A3: 'n/a', A4: '10 %', A5: '7/31/2025', A6: '3-4', C1: 1 },
      [
        {
          type: 'range.copy',
          sourceSheet: sheet,
          sourceRange: 'C1',
          targetSheet: sheet,
          targetRange: 'A1:A6',
          operation: 'multiply',
        },
      ],
      { A1: 417, A2: 3.5, A3: 'n/a', A4: 0.1, A5: 45_869, A6: '3-4', C1: 1 },
    ],
    [
      'moved cells keep what they refer to, and others follow them',
      { ...column, C1: '=B1', C2: '=A1' },
      [{ type: 'range.move', sourceSheet: sheet, sourceRange: 'B1', targetSheet: sheet, targetAddress: 'D5' }],
      { A1: 1, A2: 2, A3: 3, B2: '=$A$2', C1: '=D5', C2: '=A1', D5: '=SUM(A1:A3)' },
    ],
    [
      'texts are replaced in formulas and constants, never by results',
      { A1: 'an apple', A2: '="apple"&1', A3: '=A1' },
      [{ type: 'workbook.replace', query: 'APPLE', replacement: 'pear' }],
      { A1: 'an pear', A2: '="pear"&1', A3: '=A1' },
    ],
    [
      'a heading is replaced, but not the name of the sheet that formulas read',
      { A1: 'Sheet1', A2: '=Sheet1!A1&" of Sheet1"', A3: '="Sheet1"' },
      [{ type: 'workbook.replace', query: 'Sheet1', replacement: 'Crew' }],
      { A1: 'Crew', A2: '=Sheet1!A1&" of Sheet1"', A3: '="Crew"' },
    ],
  ])('%s', (_, cells, actions, after) => expectCells(cells, actions, after))
})

// Dates advance by the smallest unit their format shows: 46388 goes to 46419, a month later, under
// mmm-yy, to 46753, a year later, under yyyy, and to the next day under dddd, while 0.5 as a time
// gains an hour, 13 / 24. Ends of months stay ends: 45688 and 45716 lie 28 days apart, yet 45747
// follows, the last day of March, and not 45744.
describe('filling', () => {
  // The target includes the source, as when the corner of a selection is dragged: A1 to A1:A3
  // writes only A2 and A3. It returns a list, so that cases can spread it among other actions.
  const fill = (source: string, target: string, mode: 'auto' | 'copy' | 'series' = 'auto'): SpreadsheetAction[] => [
    { type: 'range.fill', sheet, sourceRange: source, targetRange: target, options: { mode } },
  ]
  // One number is copied unless a series is asked for; two give a step, which also runs upwards:
  // 10 and 12 give 8 and 6 above them. With a filter only shown rows take part, so 1 and 2 go on
  // with 3 in B6 and the hidden 9s stay. A merged area counts as one cell, which is why Item 3
  // comes in A4. 2st is no proper ordinal and is merely repeated.
  test.each<Case>([
    ['a number is copied', { A1: 5 }, fill('A1', 'A1:A3'), { A1: 5, A2: 5, A3: 5 }],
    ['a number is counted on', { A1: 5 }, fill('A1', 'A1:A3', 'series'), { A1: 5, A2: 6, A3: 7 }],
    ['two numbers go on in their line', { A1: 1, A2: 3 }, fill('A1:A2', 'A1:A4'), { A1: 1, A2: 3, A3: 5, A4: 7 }],
    ['a line runs backwards', { A3: 10, A4: 12 }, fill('A3:A4', 'A1:A4'), { A1: 6, A2: 8, A3: 10, A4: 12 }],
    [
      'numbers in the rows of a filter go on in theirs',
      { A1: 'Shown', A2: 1, A3: 0, A4: 1, A5: 0, A6: 1, B2: 1, B3: 9, B4: 2, B5: 9 },
      [
        { type: 'filter.apply', sheet, range: 'A1:B6', column: 0, criteria: { values: [1] } },
        ...fill('B2:B4', 'B2:B6'),
        ...fill('B2:B6', 'B2:C6'),
      ],
      { A1: 'Shown', A2: 1, A3: 0, A4: 1, A5: 0, A6: 1, B2: 1, B3: 9, B4: 2, B5: 9, B6: 3, C2: 1, C4: 2, C6: 3 },
    ],
    ['formulas shift', { A1: 1, B1: '=A1*2' }, fill('B1', 'B1:B2'), { A1: 1, B1: '=A1*2', B2: '=A2*2' }],
    [
      'merged cells are filled once',
      { A1: 'Item 1', B1: '=ROW()' },
      [
        { type: 'range.merge', sheet, range: 'A2:A3' },
        { type: 'range.merge', sheet, range: 'B2:C3' },
        ...fill('A1:B1', 'A1:B4'),
      ],
      { A1: 'Item 1', B1: '=ROW()', A2: 'Item 2', B2: '=ROW()', A4: 'Item 3', B4: '=ROW()' },
    ],
    [
      'texts count their number',
      { A1: 'Item 09' },
      fill('A1', 'A1:C1'),
      { A1: 'Item 09', B1: 'Item 10', C1: 'Item 11' },
    ],
    ['days go on', { A1: 'Sat' }, fill('A1', 'A1:A3'), { A1: 'Sat', A2: 'Sun', A3: 'Mon' }],
    [
      'months go on by their step',
      { A1: 'January', A2: 'April' },
      fill('A1:A2', 'A1:A3'),
      { A1: 'January', A2: 'April', A3: 'July' },
    ],
    [
      'dates go on by what they show',
      {
        A1: { value: 46388, style: { numberFormat: 'mmm-yy' } },
        B1: { value: 46388, style: { numberFormat: 'yyyy' } },
        C1: { value: 0.5, style: { numberFormat: 'h:mm AM/PM' } },
        D1: { value: 46388, style: { numberFormat: 'dddd' } },
      },
      fill('A1:D1', 'A1:D2'),
      { A1: 46388, B1: 46388, C1: 0.5, D1: 46388, A2: 46419, B2: 46753, C2: 13 / 24, D2: 46389 },
    ],
    [
      'dates keep the last day of months',
      {
        A1: { value: 45688, style: { numberFormat: 'm/d/yyyy' } },
        A2: { value: 45747, style: { numberFormat: 'm/d/yyyy' } },
      },
      fill('A1:A2', 'A1:A3'),
      { A1: 45688, A2: 45747, A3: 45808 },
    ],
    [
      'the ends of months go on, also after February',
      {
        A1: { value: 45688, style: { numberFormat: 'm/d/yyyy' } },
        A2: { value: 45716, style: { numberFormat: 'm/d/yyyy' } },
      },
      fill('A1:A2', 'A1:A4'),
      { A1: 45688, A2: 45716, A3: 45747, A4: 45777 },
    ],
    [
      'a year has four quarters',
      { A1: 'Q3 ', A2: 'Q4' },
      fill('A2', 'A2:A4'),
      { A1: 'Q3 ', A2: 'Q4', A3: 'Q1', A4: 'Q2' },
    ],
    [
      'ordinals go on with their endings',
      { A1: '1st', B1: '10th floor', C1: '2st' },
      fill('A1:C1', 'A1:C3'),
      {
        A1: '1st',
        B1: '10th floor',
        C1: '2st',
        A2: '2nd',
        B2: '11th floor',
        C2: '2st',
        A3: '3rd',
        B3: '12th floor',
        C3: '2st',
      },
    ],
  ])('%s', (_, cells, actions, after) => expectCells(cells, actions, after))
})

// The destination of a move is the index that the first moved row has afterwards: index 1 to
// destination 4 brings the 2 from A2 to A5. There it stands right before a total and counts in it,
// while its former total shrinks to A1:A1. Ranges that would lose a row thus follow the list and
// not the moved cell, and a total that moves up among its own items leaves out what is now below
// it.
describe('rows, columns and cells that come and go', () => {
  // Row 2 in addresses. With the record column it lies inside A1:A3, so inserting there widens the
  // range and deleting there shrinks it. The deleted row takes B2 with it, which is why no broken
  // =$A$2 is expected.
  const index = 1
  test.each<Case>([
    [
      'an inserted row widens ranges',
      column,
      [{ type: 'row.insert', sheet, index, count: 1 }],
      { A1: 1, A3: 2, A4: 3, B1: '=SUM(A1:A4)', B3: '=$A$3' },
    ],
    [
      'a deleted row breaks what names it alone',
      column,
      [{ type: 'row.delete', sheet, index, count: 1 }],
      { A1: 1, A2: 3, B1: '=SUM(A1:A2)' },
    ],
    [
      'a deleted column breaks references',
      column,
      [{ type: 'column.delete', sheet, index: 0, count: 1 }],
      { A1: '=SUM(#REF!)', A2: '=#REF!' },
    ],
    [
      'an inserted column moves cells',
      { A1: 1, B1: '=A1' },
      [{ type: 'column.insert', sheet, index: 0, count: 2 }],
      { C1: 1, D1: '=C1' },
    ],
    [
      'formulas go on about the same cells of several sheets and of other workbooks',
      { A2: '=SUM(Jan:Mar!A2)', B2: '=[1]Data!A2*2' },
      [
        { type: 'row.insert', sheet, index: 0, count: 1 },
        { type: 'column.insert', sheet, index: 0, count: 1 },
      ],
      { B3: '=SUM(Jan:Mar!A2)', C3: '=[1]Data!A2*2' },
    ],
    [
      'rows change places',
      { A1: 'a', A2: 'b', A3: 'c', B1: '=A3' },
      [{ type: 'row.move', sheet, index: 2, count: 1, destination: 0 }],
      { A1: 'c', A2: 'a', A3: 'b', B2: '=A1' },
    ],
    [
      'the last row of a list counts in the list that it goes to',
      { A1: 1, A2: 2, A3: '=SUM(A1:A2)', A4: 3, A5: 4, A6: '=SUM(A4:A5)' },
      [{ type: 'row.move', sheet, index, count: 1, destination: 4 }],
      { A1: 1, A2: '=SUM(A1:A1)', A3: 3, A4: 4, A5: 2, A6: '=SUM(A3:A5)' },
    ],
    [
      'a row counts in the list that begins with it now',
      { A1: 1, A2: 2, A3: '=SUM(A1:A2)', A4: 3, A5: 4, A6: '=SUM(A4:A5)' },
      [{ type: 'row.move', sheet, index, count: 1, destination: 2 }],
      { A1: 1, A2: '=SUM(A1:A1)', A3: 2, A4: 3, A5: 4, A6: '=SUM(A3:A5)' },
    ],
    [
      'a row from below counts there, too, and only there',
      { A1: 'Cost', A2: 1, A3: '=SUM(A2:A2)', A4: 3, A5: 4, A6: '=SUM(A4:A5)' },
      [{ type: 'row.move', sheet, index: 4, count: 1, destination: 1 }],
      { A1: 'Cost', A2: 4, A3: 1, A4: '=SUM(A2:A3)', A5: 3, A6: '=SUM(A5:A5)' },
    ],
    [
      'lists with totals of their own change places',
      { A1: 'Cost', A2: 1, A3: 2, A4: '=SUM(A2:A3)', A5: 3, A6: 4, A7: '=SUM(A5:A6)' },
      [{ type: 'row.move', sheet, index: 4, count: 3, destination: 1 }],
      { A1: 'Cost', A2: 3, A3: 4, A4: '=SUM(A2:A3)', A5: 1, A6: 2, A7: '=SUM(A5:A6)' },
    ],
    [
      'a total that goes up never counts itself',
      { A1: 1, A2: 2, A3: 3, A4: '=SUM(A1:A3)' },
      [{ type: 'row.move', sheet, index: 3, count: 1, destination: 2 }],
      { A1: 1, A2: 2, A3: '=SUM(A1:A2)', A4: 3 },
    ],
    [
      'cells are pushed down in their columns only',
      { A1: 1, A2: 2, B2: 'b', C1: '=A2' },
      [{ type: 'range.insertCells', sheet, range: 'A1:A2', shift: 'down' }],
      { A3: 1, A4: 2, B2: 'b', C1: '=A4' },
    ],
    [
      'cells close a gap from the right',
      { A1: 1, B1: 2, C1: 3, A2: '=C1' },
      [{ type: 'range.deleteCells', sheet, range: 'A1', shift: 'left' }],
      { A1: 2, B1: 3, A2: '=B1' },
    ],
  ])('%s', (_, cells, actions, after) => expectCells(cells, actions, after))

  // Pushing A1 aside changes what C1 holds, though neither C1 nor the sum is named in the action.
  // To the right, the 2 from B1 arrives in C1 and the sum is 2 + 5 = 7; to the left, C1 becomes
  // empty and 5 is left. A4 reads the sum and has to be recalculated, too.
  test.each([
    ['range.insertCells', 'right', 7],
    ['range.deleteCells', 'left', 5],
  ] as const)('sums over cells that %s pushes aside are calculated again', (type, shift, sum) => {
    const workbook = workbookOf({ A1: 1, B1: 2, C1: 3, C2: 5, C3: '=SUM(C1:C2)', A4: '=C3' })
    // The cast is needed because type and shift come from separate columns of the cases, so the
    // compiler can't see that they belong together.
    change(workbook, { type, sheet, range: 'A1', shift } as SpreadsheetAction)
    expect(valuesOf(workbook)).toMatchObject({ C3: sum, A4: sum })
  })

  // The new row 3 comes between A2 and a list that the total reads as A3:A4. If A2 holds an
  // ordinary number or a calculation, the row might belong to another list above, so the total
  // only shifts to A4:A5. A year or a date in A2 is taken for a heading; the row then is the first
  // of the list, and the total reads A3:A5.
  test.each([
    ['of another list', { A2: 1, A3: { value: 3, style: { numberFormat: '0.00' } } }, '=SUM(A4:A5)'],
    ['of another list, and in other columns below nothing', { A2: 1, A3: 3, B3: 5, B5: '=SUM(B3:B4)' }, '=SUM(A4:A5)'],
    ['of another list, calculated', { A2: '=B2*2', A3: '=B3*2' }, '=SUM(A4:A5)'],
    ['that is a year', { A2: 2027, A3: 3 }, '=SUM(A3:A5)'],
    ['that is a day', { A2: { value: 46631, style: { numberFormat: 'mmm yy' } }, A3: 3 }, '=SUM(A3:A5)'],
  ])('a row inserted above a list and below a number %s', (_, cells, total) => {
    const workbook = workbookOf({ ...cells, A4: 4, A5: '=SUM(A3:A4)' })
    change(workbook, { type: 'row.insert', sheet, index: 2, count: 1 })
    expect(cellsOf(workbook).A6).toBe(total)
  })

  // A256 and A257 stand on either side of a border between blocks of rows, as their texts say. The
  // insertion of 300 rows at index 100 moves both, and they must arrive as neighbours in A556 and
  // A557. Comparing the whole sheet also shows that nothing is left behind at the old places,
  // neither after the change nor after undo.
  test('a row far down moves over the blocks of rows', () => {
    const workbook = workbookOf({ A1: '=A300', A256: 'last', A257: 'first', A300: 7 })
    change(workbook, { type: 'row.insert', sheet, index: 100, count: 300 })
    expect(cellsOf(workbook)).toEqual({ A1: '=A600', A556: 'last', A557: 'first', A600: 7 })
    workbook.undo()
    expect(cellsOf(workbook)).toEqual({ A1: '=A300', A256: 'last', A257: 'first', A300: 7 })
  })
})

describe('sorting and filtering', () => {
  // One value of each kind, to show the order: numbers, then texts whatever their capitals, then
  // booleans. The 2 starts in A3 and ends there, so the formula beside it reads =A3*2 before and
  // after. The sorted range reaches to row 7, which is empty and stays last.
  const mixed = { A1: 'Head', A2: 'b', A3: 2, A4: true, A5: 'A', A6: 1, B3: '=A3*2' }
  // Blanks come last in both directions, so sorting 1, blank, 3, 2 downwards leaves A4 empty. In
  // removing duplicates x and X are equal; the first one stays with its own B1, the rest moves up,
  // and the row that becomes free is emptied.
  test.each<Case>([
    [
      'numbers, texts, booleans, and formulas move along',
      mixed,
      [{ type: 'range.sort', sheet, range: 'A1:B7', hasHeader: true, keys: [{ column: 0, direction: 'ascending' }] }],
      { A1: 'Head', A2: 1, A3: 2, A4: 'A', A5: 'b', A6: true, B3: '=A3*2' },
    ],
    [
      'blanks stay last in a descending order',
      { A1: 1, A3: 3, A4: 2 },
      [{ type: 'range.sort', sheet, range: 'A1:A4', keys: [{ column: 0, direction: 'descending' }] }],
      { A1: 3, A2: 2, A3: 1 },
    ],
    [
      'the first of equal rows stays',
      { A1: 'x', A2: 'X', A3: 'y', B1: 1, B2: 2, B3: 3 },
      [{ type: 'range.removeDuplicates', sheet, range: 'A1:B3', columns: [0] }],
      { A1: 'x', A2: 'y', B1: 1, B2: 3 },
    ],
  ])('%s', (_, cells, actions, after) => expectCells(cells, actions, after))

  test('a filter hides rows without making them hidden rows', () => {
    const workbook = workbookOf({ A1: 'Head', A2: 1, A3: 5, A4: 3, B1: '=SUBTOTAL(9,A2:A4)' })
    change(workbook, {
      type: 'filter.apply',
      sheet,
      range: 'A1:A4',
      column: 0,
      criteria: { conditions: [{ operator: 'greaterThan', value: 2 }] },
    })
    // The filter hides the row of the 1, and SUBTOTAL leaves it out: 5 + 3 = 8. That row must not
    // appear in hiddenRows, which is for rows hidden in other ways; otherwise clearing the filter
    // couldn't tell whose they are.
    const state = workbook.introduce().model.worksheets[0]!
    expect(state.hiddenRows).toEqual([])
    expect(state.autoFilter).toMatchObject({ range: 'A1:A4', columns: { 0: { conditions: [{}] } } })
    expect(state.cells.B1!.cachedValue).toBe(8)
  })

  test.each([false, true])(
    'a workbook made from a record shows what its filter accepts (results: %s)',
    (trustsResults) => {
      const workbook = workbookOf({ A1: 'Open', A2: '="Y"&"es"', A3: '="No"', A4: '=A2', B1: '=SUBTOTAL(103,A2:A4)' })
      change(workbook, { type: 'filter.apply', sheet, range: 'A1:A4', column: 0, criteria: { values: ['Yes'] } })
      // The model holds formulas along with their results. The filter is about what A2 to A4 show,
      // so it depends on results being there when the workbook is made, whichever way
      // trustsResults is set. Index 2 is the row with No, and B1 counts the two others.
      const made = OpenWorkbook.create(workbook.introduce().model, CLOCK, { trustsResults })
      expect(query(made, { type: 'sheet.filteredRows', sheet })).toEqual([2])
      expect(valuesOf(made).B1).toBe(2)
    },
  )

  test('a column tells its values and colours, and its colours filter as they are shown', () => {
    const workbook = workbookOf({ A1: 'Head', A2: 5, A3: '5', A4: 'x', A5: '="x"', A7: 5 })
    change(
      workbook,
      { type: 'range.format', sheet, range: 'A7', style: { numberFormat: 'yyyy' } },
      { type: 'range.format', sheet, range: 'A3', style: { fill: '#FF0000' } },
      {
        type: 'conditionalFormatting.add',
        sheet,
        ranges: ['A2:A9'],
        rule: { type: 'cellIs', operator: 'equal', formula1: '5', style: { fill: '#00FF00' } },
      },
    )
    // Values are told apart by kind: the number 5 and the text 5 are two entries. The formula that
    // gives x counts with the typed x, and a value that appears in two formats lists both of them.
    expect(query(workbook, { type: 'column.values', sheet, range: 'A2:A9' })).toEqual([
      { value: 5, count: 2, numberFormats: ['General', 'yyyy'] },
      { value: 'x', count: 2, numberFormats: ['General'] },
      { value: '5', count: 1, numberFormats: ['General'] },
    ])
    // The colour on show counts, so the rule gives green to both numbers equal to 5, while A3 is a
    // text, escapes the rule and shows its own red. A2:A999 has 998 cells, hence 995 without a
    // colour, empty ones included.
    const colors = query(workbook, { type: 'column.colors', sheet, range: 'A2:A999', target: 'fill' })
    expect(colors).toEqual([
      { color: '#00FF00', count: 2 },
      { color: '#FF0000', count: 1 },
      { color: 'none', count: 995 },
    ])
    const criteria = { color: { target: 'fill', value: '#00FF00' } } as const
    // Rows 2 and 7 show the green that is asked for, though neither has a fill of its own. What is
    // left to hide is rows 3 to 6, given as indexes.
    change(workbook, { type: 'filter.apply', sheet, range: 'A1:A7', column: 0, criteria })
    expect(query(workbook, { type: 'sheet.filteredRows', sheet })).toEqual([2, 3, 4, 5])
  })
})

test('rows that are inserted right below a list have the rules of the list', () => {
  const workbook = workbookOf({ B1: 'Role', B2: 'Baker', B5: 'Total' })
  const rule = { type: 'cellIs', operator: 'equal', formula1: '"Baker"', style: { fill: '#FF0000' } } as const
  // The two rows come in at index 4, right below row 4. A range that reaches row 4 from above
  // grows to row 6; B2:B3 ends one row earlier and stays. C4 reaches row 4 as well, but a single
  // cell is no list. Of one rule with two ranges only the one that touches the new rows grows.
  change(
    workbook,
    { type: 'dataValidation.set', sheet, ranges: ['B2:B4'], validation: { type: 'list', formula1: '"Baker,Driver"' } },
    { type: 'dataValidation.set', sheet, ranges: ['C4'], validation: { type: 'whole', formula1: '1' } },
    { type: 'conditionalFormatting.add', sheet, ranges: ['A2:A4', 'B2:B3'], rule },
    { type: 'row.insert', sheet, index: 4, count: 2 },
  )
  const [found] = workbook.introduce().model.worksheets
  expect(found!.dataValidations.map(({ ranges }) => ranges)).toEqual([['B2:B6'], ['C4']])
  expect(found!.conditionalFormatting.map(({ ranges }) => ranges)).toEqual([['A2:A6', 'B2:B3']])
})

test('a rule for input whose limit names nothing is refused, as it would let everything in', () => {
  const workbook = workbookOf({ A1: 1 })
  // Returns a function instead of acting at once, since toThrow has to make the call itself. The
  // same limit is refused at first and accepted as soon as the name exists, so the check depends
  // on the workbook and not on the form of the formula.
  const limit = (formula1: string) => () =>
    change(workbook, { type: 'dataValidation.set', sheet, ranges: ['A1'], validation: { type: 'whole', formula1 } })
  expect(limit('=Most')).toThrow('Nothing in the workbook is named as in "=Most"')
  change(workbook, { type: 'name.define', name: 'Most', formula: '=9' })
  expect(limit('=Most')).not.toThrow()
})

test('a rule stays whole when cells within it are filled, and loses those that are filled from outside', () => {
  const workbook = workbookOf({ A1: 'Count', A2: 1, A3: 2, A4: 3, A5: 2, A6: 5 })
  const rule = { type: 'expression', formula: '=$A2>2', style: { fill: '#FF0000' } } as const
  const fill = (sourceRange: string, targetRange: string) =>
    ({ type: 'range.fill', sheet, sourceRange, targetRange, options: { mode: 'copy' } }) as const
  const ranges = () => workbook.introduce().model.worksheets[0]!.conditionalFormatting.map((one) => one.ranges)
  // The fill goes from A3 to A5, and source and target both lie in the rule. Taking the rule off
  // the target and adding it again would leave several pieces; one undivided range is expected.
  change(workbook, { type: 'conditionalFormatting.add', sheet, ranges: ['A2:B6'], rule }, fill('A3', 'A3:A5'))
  expect(ranges()).toEqual([['A2:B6']])
  // Here the source is the heading row, which has no rule. The filled cells A2:B2 take over that
  // state, so the rule now begins at row 3.
  change(workbook, fill('A1:B1', 'A1:B2'))
  expect(ranges()).toEqual([['A3:B6']])
})

test('the copy of a filtered list has the rules of the rows that are shown', () => {
  const workbook = workbookOf({ A1: 'Count', A2: 1, A3: 2, A4: 3, A5: 2, A6: 5 })
  const rule = { type: 'expression', formula: '=$A4>2', style: { fill: '#FF0000' } } as const
  // Rows 2, 4 and 6 are on show and land in C12, C13 and C14 below the copied heading. The
  // conditional format covers rows 4 and 6 of these and goes to C13:C14. The validation of A2:A3
  // reaches the copy through row 2 only, hence C12, and the one of the hidden A5 doesn't reach it
  // at all.
  change(
    workbook,
    { type: 'conditionalFormatting.add', sheet, ranges: ['A4:A6'], rule },
    { type: 'dataValidation.set', sheet, ranges: ['A2:A3'], validation: { type: 'whole', formula1: '1' } },
    { type: 'dataValidation.set', sheet, ranges: ['A5'], validation: { type: 'list', formula1: '"2"' } },
    { type: 'filter.apply', sheet, range: 'A1:A6', column: 0, criteria: { values: [1, 3, 5] } },
    {
      type: 'range.copy',
      sourceSheet: sheet,
      sourceRange: 'A1:A6',
      targetSheet: sheet,
      targetRange: 'C11',
      onlyShown: true,
    },
  )
  const [found] = workbook.introduce().model.worksheets
  expect(found!.conditionalFormatting.map(({ ranges }) => ranges)).toEqual([['A4:A6', 'C13:C14']])
  expect(found!.dataValidations.map(({ ranges }) => ranges)).toEqual([['A2:A3', 'C12'], ['A5']])
})

test('totals in the copy of a filtered list say what was seen, also once all rows are shown', () => {
  const workbook = workbookOf({
    A1: 'Town',
    B1: 'Net',
    C1: 'Tax',
    A2: 'Bonn',
    B2: 10,
    C2: '=B2*$F$1',
    A3: 'Kiel',
    B3: 20,
    C3: '=B3*$F$1',
    A4: 'Bonn',
    B4: 30,
    C4: '=B4*$F$1',
    B5: '=SUBTOTAL(9,B2:B4)',
    F1: 2,
  })
  const copy = { sourceSheet: sheet, sourceRange: 'A1:C5', targetSheet: sheet, targetRange: 'H11', onlyShown: true }
  // The filter leaves rows 2 and 4 of the list on show. The total in row 5 lies below the filtered
  // range and is copied, too.
  change(workbook, { type: 'filter.apply', sheet, range: 'A1:C4', column: 0, criteria: { values: ['Bonn'] } })
  change(workbook, { type: 'range.copy', ...copy })
  // Once everything is shown again, the copy must still say what was seen. Its total is therefore
  // the plain value 10 + 30 = 40, while ordinary formulas are copied as formulas: C4 becomes
  // =I13*$F$1 in the second copied row of the list.
  change(workbook, { type: 'filter.clear', sheet })
  expect(cellsOf(workbook)).toMatchObject({ I13: 30, J13: '=I13*$F$1', I14: 40 })
})

// In the xlsx format 3Stars belongs to a later extension and 3Arrows to the basic part, so the two
// names may be written and read in different ways. Both have to keep the limit that refers to a
// cell.
test.each(['3Arrows', '3Stars'])('the limits of icons follow the cells that hold them, also in a file: %s', (name) => {
  const workbook = workbookOf({ A1: 10, A3: 4 })
  const thresholds = [
    { type: 'percent', value: 0 },
    { type: 'formula', value: '$A$1' },
    { type: 'percent', value: 80 },
  ]
  const rule = { type: 'iconSet', name, thresholds }
  change(workbook, { type: 'conditionalFormatting.add', sheet, ranges: ['A3'], rule })
  const reopened = (one: OpenWorkbook) => OpenWorkbook.open(one.save(), CLOCK)
  const opened = reopened(workbook)
  change(opened, { type: 'row.insert', sheet, index: 0, count: 1 })
  // The inserted row moves the rule to A4 and the limit to $A$2. The check runs on the workbook
  // and again after another round through the file, so that a moved reference which was only right
  // in memory would be noticed.
  for (const one of [opened, reopened(opened)]) {
    const [found] = one.introduce().model.worksheets[0]!.conditionalFormatting
    expect(found).toMatchObject({ ranges: ['A4'], thresholds: [{}, { value: '$A$2' }, {}] })
  }
})

// Sorting turns the three rows round: row 4 goes to row 2. A formula that reads its own row
// follows it, and one about cells elsewhere keeps its cells, so E4 is still read from row 2, as
// column E isn't sorted along. An empty column C has no list to keep to, and its references follow
// the row. Balances such as =B1+A2 read the row above and keep their form in place.
test.each<[string, Cells, Cells]>([
  ['cells above', { B1: 5, B4: '=B1' }, { B2: '=B1' }],
  ['sections below', { B2: '=SUM(B9:B10)', B3: '=B12', B4: '=B13' }, { B2: '=B13', B3: '=B12', B4: '=SUM(B9:B10)' }],
  ['a list beside', { B2: '=E2*2', B4: '=E4*2', E3: 1 }, { B2: '=E4*2', B4: '=E2*2' }],
  ['a column that is still free', { B2: '=C2*2', B4: '=C4*2', E3: 1 }, { B2: '=C2*2', B4: '=C4*2' }],
  ['the whole list', { B2: '=A2/SUM(A2:A4)', B4: '=A4/SUM(A2:A4)' }, { B2: '=A2/SUM(A2:A4)', B4: '=A4/SUM(A2:A4)' }],
  ['rows above', { B2: '=B1+A2', B3: '=B2+A3', B4: '=B3+A4' }, { B2: '=B1+A2', B3: '=B2+A3', B4: '=B3+A4' }],
])('sorted rows go on reading %s', (_, cells, after) => {
  const workbook = workbookOf({ A2: 3, A3: 2, A4: 1, ...cells })
  change(workbook, { type: 'range.sort', sheet, range: 'A2:B4', keys: [{ column: 0, direction: 'ascending' }] })
  expect(cellsOf(workbook)).toMatchObject({ A2: 1, A4: 3, ...after })
})

test('scenarios go on being about the same items when these are sorted', () => {
  const workbook = workbookOf({ A1: 'Rent', B1: 5, A2: 'Food', B2: 7 })
  // The scenario was made for Rent in B1 and Food in B2. Sorting swaps the rows, so applying it
  // must write 70 to B1 and 50 to B2. If it kept its addresses, the items would get each other's
  // amounts.
  change(workbook, { type: 'whatIf.scenario.create', sheet, name: 'High', values: { B1: 50, B2: 70 } })
  change(workbook, { type: 'range.sort', sheet, range: 'A1:B2', keys: [{ column: 0, direction: 'ascending' }] })
  change(workbook, { type: 'whatIf.scenario.apply', sheet, scenario: 'High' })
  expect(cellsOf(workbook)).toEqual({ A1: 'Food', B1: 70, A2: 'Rent', B2: 50 })
})

test('names that say what their row says stay with it when rows are sorted', () => {
  const list = { A1: 'Fee a month', B1: 285, A2: 'Children', B2: 64, C2: 1 }
  const workbook = workbookOf({ ...list, E1: '=Fee_a_month', E2: '=SUM(children)', E3: '=First' })
  const define = (name: string, address: string) =>
    ({ type: 'name.define', name, formula: `=Sheet1!${address}` }) as const
  // Two of the names match the text in column A of their row, with underscores for blanks and
  // whatever the capitals. These follow their row, so E1 stays 285 and E2 stays 64 + 1 = 65. First
  // says nothing about a row and keeps pointing to B1, which holds 64 after sorting.
  change(workbook, define('Fee_a_month', '$B$1'), define('Children', '$B$2:$C$2'), define('First', '$B$1'))
  change(workbook, { type: 'range.sort', sheet, range: 'A1:C2', keys: [{ column: 0, direction: 'ascending' }] })
  expect(valuesOf(workbook)).toMatchObject({ A1: 'Children', E1: 285, E2: 65, E3: 64 })
  // Undo has to put back the targets of the names along with the rows, or Fee_a_month would read
  // the wrong line of the restored list.
  workbook.undo()
  expect(valuesOf(workbook)).toMatchObject({ A1: 'Fee a month', E1: 285, E2: 65, E3: 285 })
})

test('the headings of a table stay above its sorted rows, whoever forgets them', () => {
  const workbook = workbookOf({ A1: 'Day', A2: 3, A3: 1 })
  change(workbook, { type: 'table.create', sheet, range: 'A1:A3' })
  // The range includes the heading and hasHeader isn't given. The table knows that row 1 is its
  // heading, so just the two numbers are sorted.
  change(workbook, { type: 'range.sort', sheet, range: 'A1:A3', keys: [{ column: 0, direction: 'ascending' }] })
  expect(cellsOf(workbook)).toEqual({ A1: 'Day', A2: 1, A3: 3 })
})

test('rows that are typed below a table have its rules, also in the file; a list beside it keeps its own', () => {
  const workbook = workbookOf({ A1: 'Name', B1: 'Paid', A2: 'a', B2: 'yes', D1: 'Kind', D2: 'x', D3: 'y' })
  const rule = { type: 'expression', formula: '=$B2="no"', style: { fill: '#FF0000' } } as const
  // validateInput marks the entry as typed by a person. Here it matters twice: the entry extends
  // the table, and it is checked against the rules, which the last line of the test relies on.
  const type = (address: string, value: string) =>
    ({ type: 'cell.set', sheet, address, cell: { value }, validateInput: true }) as const
  // The rule beside the table is added between the two typed entries, so that it exists when row 4
  // is taken in. It has the same formula and style, and D3 lies next to the table; still only the
  // rules of the table may grow.
  change(
    workbook,
    { type: 'table.create', sheet, range: 'A1:B2' },
    { type: 'dataValidation.set', sheet, ranges: ['B2'], validation: { type: 'list', formula1: '"yes,no"' } },
    { type: 'conditionalFormatting.add', sheet, ranges: ['A2:B2'], rule },
    type('A3', 'b'),
    { type: 'conditionalFormatting.add', sheet, ranges: ['D2:D3'], rule },
    type('B4', 'no'),
  )
  for (const now of [workbook, OpenWorkbook.open(workbook.save(), CLOCK)]) {
    const [found] = now.introduce().model.worksheets
    // The conditional format that was added last stands first in the list. Its range stays D2:D3,
    // while that of the table has grown by the two typed rows.
    expect(found!.dataValidations.map(({ ranges }) => ranges)).toEqual([['B2:B4']])
    expect(found!.conditionalFormatting.map(({ ranges }) => ranges)).toEqual([['D2:D3'], ['A2:B4']])
  }
  // B3 was never given a validation by an action; it got that of B2 when the table grew, and so
  // refuses a word outside its list.
  expect(() => change(workbook, type('B3', 'maybe'))).toThrow()
})

test('sums take in rows and columns that come right before them', () => {
  const sums = { A4: '=SUM(A1:A3)', B4: '=ROUND(AVERAGE($B$1:$B$3),2)', C4: '=ROWS(C1:C3)', D1: '=SUM(A1:C1)' }
  const workbook = workbookOf({ A1: 1, B1: 2, C1: 3, ...sums, E4: '=COUNTIF(E1:E3,">0")' })
  // Two rows come in right before the totals in row 4, then a column right before D. Functions
  // that add up or average take them in, also with absolute references and inside ROUND, and
  // COUNTIF does likewise. ROWS only tells a size and stays at C1:C3. The last formula both moves
  // and grows, from E1:E3 to F1:F5.
  change(
    workbook,
    { type: 'row.insert', sheet, index: 3, count: 2 },
    { type: 'column.insert', sheet, index: 3, count: 1 },
  )
  expect(cellsOf(workbook)).toMatchObject({
    A6: '=SUM(A1:A5)',
    B6: '=ROUND(AVERAGE($B$1:$B$5),2)',
    C6: '=ROWS(C1:C3)',
    E1: '=SUM(A1:D1)',
    F6: '=COUNTIF(F1:F5,">0")',
  })
})

// Index 4 puts the row right above the total, index 1 right below the heading. Both lie at the
// border of A2:A4 and not inside it, where plain insertion wouldn't widen anything. The running
// sum in C is the exception: it ends at its own row, and when the new row comes first it merely
// shifts to A$3:A5.
test.each([
  ['right before their sum', 4, { A6: '=SUM(A2:A5)', B2: '=A2/SUM(A$2:A$5)', C4: '=SUM(A$2:A4)', E1: '=MAX(A2:A5)' }],
  ['right below the headings', 1, { A6: '=SUM(A2:A5)', B3: '=A3/SUM(A$2:A$5)', C5: '=SUM(A$3:A5)', E1: '=MAX(A2:A5)' }],
])('all formulas about a list take in rows that come %s', (_, index, expected) => {
  const costs = { A1: 'Cost', A2: 1, A3: 2, A4: 3, A5: '=SUM(A2:A4)' }
  const shares = { B2: '=A2/SUM(A$2:A$4)', B3: '=A3/SUM(A$2:A$4)' }
  const workbook = workbookOf({ ...costs, ...shares, C4: '=SUM(A$2:A4)', E1: '=MAX(A2:A4)' })
  change(workbook, { type: 'row.insert', sheet, index, count: 1 })
  expect(cellsOf(workbook)).toMatchObject(expected)
  // The new row is at the address index + 1 in both cases. The 4 typed there must change the total
  // at once, 1 + 2 + 3 + 4 = 10, so the wider range has to be known for recalculation, too, and
  // not only in the text of the formula.
  change(workbook, { type: 'cell.set', sheet, address: `A${index + 1}`, cell: { value: 4 } })
  expect(workbook.introduce().model.worksheets[0]!.cells.A6!.cachedValue).toBe(10)
})

test('entries that stand in cells are taken whatever their capitals; once they are deleted, any word is', () => {
  const workbook = workbookOf({ A1: 'Role', C1: 'Vet', C2: 'Nurse' })
  const type = { type: 'cell.set', sheet, address: 'A2', cell: { value: 'Driver' }, validateInput: true } as const
  const validation = { type: 'list', formula1: '=$C$1:$C$2' } as const
  change(workbook, { type: 'dataValidation.set', sheet, ranges: ['A2'], validation })
  expect(() => change(workbook, type)).toThrow()
  // The cells hold Nurse, and nurse is accepted. Driver, which isn't among the entries, has just
  // been refused by the same rule.
  change(workbook, { ...type, cell: { value: 'nurse' } })
  // The deletion and the entry share one call, so the rule must already have changed when the
  // second action is checked. With the cells of the list gone it has no options left, and the word
  // refused before is accepted.
  change(workbook, { type: 'column.delete', sheet, index: 2, count: 1 }, type)
  const found = query(workbook, { type: 'range.get', sheet, range: 'A2' })
  expect(found).toMatchObject({ cells: [[{ value: 'Driver', editability: { options: [] } }]] })
})

describe('a section with a heading over its first column only', () => {
  const bold = { font: { bold: true } }
  const price = (value: number) => ({ value, style: { numberFormat: '0.00' } })
  // Builds a heading in row top, its items below it, and a bold sum in row top + items + 1. The
  // cell beside the heading is empty but formatted, so the sum has no text or number above its
  // first item to show where the list begins. With top 6 and three items the sum is in B10 and
  // reads B7:B9. Another sum can be given instead.
  const section = (top: number, name: string, items: number, sum = `=SUM(B${top + 1}:B${top + items})`): Cells => ({
    [`A${top}`]: { value: name, style: bold },
    [`B${top}`]: { style: bold },
    ...Object.fromEntries(
      Array.from({ length: items }, (_, index) => [
        [`A${top + 1 + index}`, `${name} ${index}`],
        [`B${top + 1 + index}`, price(10 ** index)],
      ]).flat(),
    ),
    [`B${top + items + 1}`]: { formula: sum, style: bold },
  })
  // These helpers only build actions. Rows are counted from 0, so insert(6) puts a line into row
  // 7, right below a heading that stands in row 6.
  const insert = (index: number, count = 1) => ({ type: 'row.insert', sheet, index, count }) as const
  const move = (index: number, destination: number) =>
    ({ type: 'row.move', sheet, index, count: 1, destination }) as const
  // Pushes cells down instead of inserting a whole row. For a section over the columns A and B
  // this must have the same effect on its sum.
  const cells = (range: string) => ({ type: 'range.insertCells', sheet, range, shift: 'down' }) as const
  // The sections take rows 1 to 5 and 6 to 10. A line that arrives right below a heading or right
  // before a sum joins that section, and the one that it left shrinks: move(1, 5) gives B2:B3 and
  // B6:B9. A line above the second heading belongs to neither, so both sums keep three rows.
  test.each([
    ['is inserted first', insert(6), '=SUM(B2:B4)', '=SUM(B7:B10)'],
    ['is pushed in first', cells('A7:B7'), '=SUM(B2:B4)', '=SUM(B7:B10)'],
    ['comes first from the section above', move(1, 5), '=SUM(B2:B3)', '=SUM(B6:B9)'],
    ['comes first from the section below', move(8, 1), '=SUM(B2:B5)', '=SUM(B8:B9)'],
    ['comes last from the section above', move(1, 8), '=SUM(B2:B3)', '=SUM(B6:B9)'],
    ['is another heading', insert(5), '=SUM(B2:B4)', '=SUM(B8:B10)'],
  ])('a line counts in it that %s', (_, action, ...sums) => {
    const workbook = workbookOf({ ...section(1, 'Works', 3), ...section(6, 'Floors', 3) })
    change(workbook, action)
    // Collects the two sums without their addresses, as these differ from case to case. The upper
    // section comes first.
    const found = Object.values(cellsOf(workbook)).filter((value) => `${value}`.startsWith('='))
    expect(found).toEqual(sums)
  })

  // The new lines go in below the empty row 5, directly on top of Rent. One or two are taken for
  // the beginning of that list and counted in its total. Three can be a list of their own, so the
  // total only moves along to B9:B10. The list above keeps its range in all three cases.
  test.each([
    [1, '=SUM(B6:B8)'],
    [2, '=SUM(B6:B9)'],
    [3, '=SUM(B9:B10)'],
  ])('%d lines between the total of a list and an empty row, and the next list', (count, expected) => {
    const income = { A1: 'Month', B1: 'May', A2: 'Fees', B2: 4, A3: 'Gifts', B3: 5, A4: 'Income', B4: '=SUM(B2:B3)' }
    const workbook = workbookOf({ ...income, A6: 'Rent', B6: 1, A7: 'Power', B7: 2, A8: 'Costs', B8: '=SUM(B6:B7)' })
    change(workbook, insert(5, count))
    expect(cellsOf(workbook)).toMatchObject({ B4: '=SUM(B2:B3)', [`B${8 + count}`]: expected })
  })

  // With a single item, the row inserted below the heading has the bold heading above and the item
  // below. It has to take its look from the item: not bold, and with two decimals in column B.
  test('new first lines look like the others', () => {
    const workbook = workbookOf(section(1, 'Works', 1))
    change(workbook, insert(1))
    const { A2, B2 } = workbook.introduce().model.worksheets[0]!.cells
    expect([A2?.style?.font?.bold, B2?.style]).toEqual([undefined, { numberFormat: '0.00' }])
  })

  // In a conditional sum both ranges must grow together, or they would no longer match row by row.
  // A sum that includes the heading only shifts when a row comes above that. If the last item
  // moves away or is deleted, the sum shrinks to the empty cell beside the heading, B1:B1, and
  // doesn't turn into #REF!, so later lines can be counted again.
  test.each([
    ['a conditional sum', '=SUMIF(A2:A4,"W*",B2:B4)', move(11, 4), '=SUMIF(A2:A5,"W*",B2:B5)'],
    ['a sum that reads the heading along', '=SUM(B1:B4)', insert(0), '=SUM(B2:B5)'],
    ['a sum whose last line goes elsewhere', '=SUM(B2:B4)', { ...move(1, 8), count: 3 }, '=SUM(B1:B1)'],
    ['a sum whose lines are deleted', '=SUM(B2:B4)', { type: 'row.delete', sheet, index: 1, count: 3 }, '=SUM(B1:B1)'],
  ] as const)('%s stays right', (_, sum, action, expected) => {
    const workbook = workbookOf({ ...section(1, 'Works', 3, sum), A12: 'W', B12: 5, C1: 'x' })
    change(workbook, action)
    expect(Object.values(cellsOf(workbook))).toContain(expected)
  })

  test('its total may stand in the heading or after empty rows', () => {
    const workbook = workbookOf({ A2: 'Works', B2: '=SUM(B3:B4)', A3: 'a', B3: 1, A4: 'b', B4: 2, B6: '=SUM(B3:B4)' })
    // The first insertion goes right below the heading, the second right after the last item,
    // which by then is in row 5. B2 lies above the list and the other total below an empty row.
    // Both must end with the same range B3:B6.
    change(workbook, insert(2), insert(5))
    expect(cellsOf(workbook)).toMatchObject({ B2: '=SUM(B3:B6)', B8: '=SUM(B3:B6)' })
  })

  test('its total may stand beside the heading, but not in a column of sums', () => {
    const items = { A2: 'Works', A3: 'a', B3: 1, A4: 'b', B4: 2, A5: 'Floors', B6: 3 }
    // C2 stands in the next column but in the row of the heading, so it still counts as the total
    // of the section, and its range takes in both new rows.
    const workbook = workbookOf({ ...items, C2: '=SUM(B3:B4)' })
    change(workbook, insert(2), insert(5))
    expect(cellsOf(workbook)).toMatchObject({ C2: '=SUM(B3:B6)' })
    // Here C1 and C2 are sums over two rows each, one row apart. Such a column is a moving window
    // and not a total beside a heading. Both ranges shift by the inserted row and keep their size.
    const running = workbookOf({ B1: 1, B2: 2, B3: 3, B4: 4, C1: '=SUM(B2:B3)', C2: '=SUM(B3:B4)' })
    change(running, insert(1))
    expect(cellsOf(running)).toMatchObject({ C1: '=SUM(B3:B4)', C3: '=SUM(B4:B5)' })
  })
})

test('a month that comes between the others and their sum counts in all formulas about the months', () => {
  const months = { B1: 'May', C1: 'Jun', D1: 'Year', B2: 1, C2: 2, D2: '=SUM(B2:C2)' }
  const others = { F2: '=SUMIFS($B2:$C2,$B$1:$C$1,"Jul")', F3: '=C2*2', B4: '=SUM(B2:B3)' }
  const workbook = workbookOf({ A2: 'Ice', ...months, ...others })
  // The new column D lies between June and the sum of the year. Besides the sum, SUMIFS has to
  // widen both its amounts and its headings. The formula about June alone and the total down
  // column B stay as they are.
  change(workbook, { type: 'column.insert', sheet, index: 3, count: 1 })
  const next = { G2: '=SUMIFS($B2:$D2,$B$1:$D$1,"Jul")', G3: '=C2*2', B4: '=SUM(B2:B3)' }
  expect(cellsOf(workbook)).toMatchObject({ E2: '=SUM(B2:D2)', ...next })
  // On the other side there may be last year's numbers.
  change(workbook, { type: 'column.insert', sheet, index: 1, count: 1 })
  expect(cellsOf(workbook)).toMatchObject({ F2: '=SUM(C2:E2)', H2: '=SUMIFS($C2:$E2,$C$1:$E$1,"Jul")' })
})

test('formulas of other sheets, names and choices read what joins a list with a sum', () => {
  const workbook = workbookOf(
    { A1: 'Site', B1: 'Cost', A2: 'Hull', B2: 1, A3: 'York', B3: 2, B4: '=SUM(B2:B3)' },
    { Other: { A1: '=SUM(Sheet1!B2:B3)' } },
  )
  const validation = { type: 'list', formula1: '=Sheet1!$A$2:$A$3' } as const
  // The first insertion goes right below the heading, the second right before the sum, which is in
  // row 5 by then. Neither lies inside B2:B3, so plain shifting wouldn't widen it. The sum on the
  // same sheet shows that these rows join the list, and the outside formula, the name and the
  // choices have to follow it, all to row 5.
  change(
    workbook,
    { type: 'name.define', name: 'Costs', formula: '=Sheet1!$B$2:$B$3' },
    { type: 'dataValidation.set', sheet: 'sheet-2', ranges: ['C1'], validation },
    { type: 'row.insert', sheet, index: 1, count: 1 },
    { type: 'row.insert', sheet, index: 4, count: 1 },
  )
  const { worksheets, definedNames } = workbook.introduce().model
  expect(cellsOf(workbook, 1).A1).toBe('=SUM(Sheet1!B2:B5)')
  expect(definedNames).toMatchObject([{ formula: '=Sheet1!$B$2:$B$5' }])
  expect(worksheets[1]!.dataValidations).toMatchObject([{ formula1: 'Sheet1!$A$2:$A$5' }])
})

// In all three cases the row joins a list at its end, right before a total. A range for looking
// things up follows if it covers the list from its heading on, or runs through whole sections to
// the same end. A$3:$B$4 leaves out row 2 of its list, so it is about particular rows and stays.
test.each([
  ['begin with the headings', { A2: 'Hull', B2: 1, A3: 'York', B3: 2, B4: '=SUM(B2:B3)' }, 3, 'A$1:$B$3', 'A$1:$B$4'],
  [
    'hold several sections',
    { A2: 'Roof', B2: '=SUM(B3:B4)', B3: 1, B4: 2, A5: 'Heating', B5: '=SUM(B6:B7)', B6: 3, B7: 4, B8: '=B2+B5' },
    7,
    'A$3:$B$7',
    'A$3:$B$8',
  ],
  ['are other rows', { B2: 1, B3: 2, B4: 3, B5: '=SUM(B2:B4)' }, 4, 'A$3:$B$4', 'A$3:$B$4'],
])('ranges that %s read what joins the list at their end', (_, cells, index, before, after) => {
  // The dollar before the placeholder is part of the formula, since the ranges in the cases leave
  // out their first one: A$1:$B$3 becomes $A$1:$B$3.
  const workbook = workbookOf(
    { A1: 'Site', B1: 'Cost', ...cells },
    { Other: { A1: `=VLOOKUP("York",Sheet1!$${before},2)` } },
  )
  change(workbook, { type: 'row.insert', sheet, index, count: 1 })
  expect(cellsOf(workbook, 1).A1).toBe(`=VLOOKUP("York",Sheet1!$${after},2)`)
})

// B3 adds up two rows above it and stands inside A1:B5, so sorting that range would tear it away
// from what it sums. A1:B2 holds only the items; their order doesn't matter to the total, and Hull
// comes first. After the refusal York must still be in A1.
test.each([
  ['A1:B5', 'B3 adds up rows that would move'],
  ['A1:B2', undefined],
])('rows of %s are sorted only if no total goes wrong', (range, failure) => {
  const workbook = workbookOf({ A1: 'York', B1: 2, A2: 'Hull', B2: 1, A3: 'Sum', B3: '=SUM(B1:B2)', A4: 'Bath', B4: 3 })
  const sort = () =>
    change(workbook, { type: 'range.sort', sheet, range, keys: [{ column: 0, direction: 'ascending' }] })
  if (failure) expect(sort).toThrow(failure)
  else sort()
  expect(cellsOf(workbook)).toMatchObject({ A1: failure ? 'York' : 'Hull', B3: '=SUM(B1:B2)' })
})

test('rows are sorted by dates that count on from other rows only if these stay', () => {
  const workbook = workbookOf({ A1: 10, A2: '=A1+7', A3: '=A2+7', B1: 'c', B2: 'b', B3: 'a' })
  const sort = (column: number, direction: 'ascending' | 'descending' = 'ascending') =>
    change(workbook, { type: 'range.sort', sheet, range: 'A1:B3', keys: [{ column, direction }] })
  // The dates 10, 17 and 24 are already in ascending order, so no row moves and the chain of
  // formulas does no harm. Descending order would turn the rows round, and A2 would count on from
  // another row, so it is refused.
  sort(0)
  expect(() => sort(0, 'descending')).toThrow('A2 counts on from rows that would move')
  expect(cellsOf(workbook)).toMatchObject({ A2: '=A1+7', B1: 'c' })
})

// A balance reads the row above it and the amount beside it, and means the same at its place
// whatever rows are there. B7 is another matter: it needs the row Visits by name, so to speak, and
// would multiply something else after sorting.
test('rows are sorted only if none is calculated from others, but balances go on', () => {
  const balances = { C1: '=B1', C2: '=C1+B2', C3: '=C2+B3', C4: '=C3+B4' }
  const paid = { A1: 1, B1: 10, A2: 2, B2: 20, A3: 4, B3: 30, A4: 3, B4: 40 }
  const workbook = workbookOf({ ...paid, ...balances, A6: 'Visits', B6: 7, A7: 'Tickets', B7: '=B6*5' })
  const sort = (range: string) =>
    change(workbook, { type: 'range.sort', sheet, range, keys: [{ column: 0, direction: 'ascending' }] })
  // The third and fourth payments change places, so B3 becomes 40 and B4 30. The balances stay in
  // their rows with the same formulas and now run over the new order.
  sort('A1:C4')
  expect(cellsOf(workbook)).toMatchObject({ B3: 40, C3: '=C2+B3', B4: 30, C4: '=C3+B4' })
  expect(() => sort('A6:B7')).toThrow('B7 is calculated from rows that would move')
})

test('a total that leaves out the last row of a list is no reason to change it by sorting', () => {
  const cells = { A1: 'York', B1: 2, A2: 'Hull', B2: 1, A3: 'Bath', B3: 3, B5: '=SUM(B1:B2)' }
  const workbook = workbookOf(cells)
  const sort = (column: number) =>
    change(workbook, { type: 'range.sort', sheet, range: 'A1:B3', keys: [{ column, direction: 'ascending' }] })
  // By amount, only the first two rows change places, and B5 adds up both of them, so its result
  // is the same. By name Bath would go to the top and York out of the summed rows, which would
  // change the total, so that is refused.
  sort(1)
  expect(() => sort(0)).toThrow('B5 adds up only some of the rows that would move')
})

test('headings that somebody would sort into their list would leave one of its rows out of the total', () => {
  const workbook = workbookOf({ A1: 'Site', B1: 'Cost', A2: 'York', B2: 2, A3: 'Hull', B3: 1, B4: '=SUM(B2:B3)' })
  const sort = (hasHeader: boolean) =>
    change(workbook, {
      type: 'range.sort',
      sheet,
      range: 'A1:B3',
      keys: [{ column: 1, direction: 'ascending' }],
      hasHeader,
    })
  // Without hasHeader the heading counts as a row. Texts come after numbers, so Site and Cost
  // would go to row 3, inside the summed range, and push a real cost out to row 1. With the
  // heading left out just York and Hull change places, and the total stays 3.
  expect(() => sort(false)).toThrow('B4 adds up only some of the rows that would move')
  sort(true)
  expect(valuesOf(workbook)).toMatchObject({ A1: 'Site', A2: 'Hull', B4: 3 })
})

describe('what is typed between a list and its total', () => {
  const list = { A1: 'Site', B1: 'Cost', A2: 'Hull', B2: 1, A3: 'York', B3: 2 }
  // B4 is free between the list and its total. A value or a calculation such as =2*3 joins the
  // list, and a count beside it in column D follows. What must not happen is shown as well: a
  // second sum over the same rows isn't an item, a total that already adds B4 mustn't count it
  // twice, and a total of column D doesn't grow just because B4 was typed.
  test.each([
    ['counts', { B5: '=SUM(B2:B3)' }, { value: 5 }, { B5: '=SUM(B2:B4)' }],
    ['counts above an empty row', { B6: '=SUM(B2:B3)' }, { formula: '=2*3' }, { B6: '=SUM(B2:B4)' }],
    [
      'counts wherever its list does',
      { B5: '=SUM(B2:B3)', D5: '=COUNTA(A2:A3)' },
      { value: 5 },
      { B5: '=SUM(B2:B4)', D5: '=COUNTA(A2:A4)' },
    ],
    ['stays alone as a sum', { B5: '=SUM(B2:B3)' }, { formula: '=SUM(B2:B3)' }, { B5: '=SUM(B2:B3)' }],
    ['counts once', { B5: '=SUM(B2:B3)+B4' }, { value: 5 }, { B5: '=SUM(B2:B3)+B4' }],
    [
      'leaves the next list alone',
      { D2: 1, D3: 2, D4: 9, B5: '=SUM(B2:B3)', D5: '=SUM(D2:D3)' },
      { value: 5 },
      { B5: '=SUM(B2:B4)', D5: '=SUM(D2:D3)' },
    ],
  ])('%s', (_, totals, cell, expected) => {
    const workbook = workbookOf({ ...list, ...totals })
    change(workbook, { type: 'cell.set', sheet, address: 'B4', cell, validateInput: true })
    expect(cellsOf(workbook)).toMatchObject(expected)
  })

  // A fill, a copy and a pasted matrix with sourceStart have no validateInput, yet they are what a
  // person does with the list, so B4 joins the total like a typed value.
  test.each<SpreadsheetAction>([
    { type: 'range.fill', sheet, sourceRange: 'B2', targetRange: 'B2:B4' },
    { type: 'range.copy', sourceSheet: sheet, sourceRange: 'A3:B3', targetSheet: sheet, targetRange: 'A4:B4' },
    { type: 'range.setCells', sheet, range: 'B4', cells: [[{ value: 2 }]], options: { sourceStart: 'A1' } },
  ])('counts by $type, too', (action) => {
    const workbook = workbookOf({ ...list, B5: '=SUM(B2:B3)' })
    change(workbook, action)
    expect(cellsOf(workbook)).toMatchObject({ B5: '=SUM(B2:B4)' })
  })
})

test('a row that is moved away from a list keeps its rules', () => {
  const workbook = workbookOf({ A1: 1, A2: 2, A3: 3, A8: 8 })
  // The first row goes to index 5, which is row 6, and the two others move up. The rule therefore
  // covers two separate ranges. Its formula is written for the first cell of the first range,
  // which is A1 again, so its text doesn't change although the cell that had been A1 is now A6.
  change(
    workbook,
    { type: 'dataValidation.set', sheet, ranges: ['A1:A3'], validation: { type: 'custom', formula1: '=A1>0' } },
    { type: 'row.move', sheet, index: 0, count: 1, destination: 5 },
  )
  const [rule] = workbook.introduce().model.worksheets[0]!.dataValidations
  expect(rule).toMatchObject({ ranges: ['A1:A2', 'A6'], formula1: 'A1>0' })
})

test('rows that are inserted right below headings look like the list and have its rules', () => {
  const workbook = workbookOf({ A1: 'Item', B1: 2027, A2: 'Rent', B2: 950, A3: 'Heat', B3: 310, D1: 'Note' })
  const look = (range: string, style: object) => ({ type: 'range.format', sheet, range, style }) as const
  // The heading in B1 is the number 2027, so it can't be recognised by being a text; its bold look
  // and the other format below set it apart. The new row must be plain and have two decimals, and
  // the validation widens upwards to B2 with a formula for its new first cell.
  change(
    workbook,
    look('A1:D1', { font: { bold: true } }),
    look('B2:B3', { numberFormat: '0.00' }),
    { type: 'dataValidation.set', sheet, ranges: ['B2:B3'], validation: { type: 'custom', formula1: '=B2>0' } },
    { type: 'row.insert', sheet, index: 1, count: 1 },
  )
  const { cells, dataValidations } = workbook.introduce().model.worksheets[0]!
  expect([cells.A2?.style?.font?.bold, cells.B2?.style?.numberFormat]).toEqual([undefined, '0.00'])
  expect(dataValidations).toMatchObject([{ ranges: ['B2:B4'], formula1: 'B2>0' }])
})

// The list holds no typed values, only references to column C. The new row 3 lies between them and
// the bold sum and must not become bold, so formulas have to be recognised as items, too.
test('rows that are inserted right before bold totals look like their list, also when that has formulas only', () => {
  const workbook = workbookOf({ A1: '=C1', A2: '=C2', A3: '=SUM(A1:A2)', A4: '=9-A3' })
  const bold = { type: 'range.format', sheet, range: 'A3:A4', style: { font: { bold: true } } } as const
  change(workbook, bold, { type: 'row.insert', sheet, index: 2, count: 1 })
  expect(workbook.introduce().model.worksheets[0]!.cells.A3?.style?.font?.bold).toBeFalsy()
})

test('rows between a date and a percentage show what is typed into them', () => {
  const workbook = workbookOf({ A1: 46031, A2: 0.2, B1: 1.5, B2: 2 })
  const look = (range: string, style: object) => ({ type: 'range.format', sheet, range, style }) as const
  // The two insertions at the same index give two new rows: the second one already has a new row
  // below it instead of the percentage, and has to come out alike.
  change(
    workbook,
    look('A1:B1', { font: { bold: true } }),
    look('A1', { numberFormat: 'm/d/yyyy' }),
    look('A2', { numberFormat: '0%' }),
    look('B1', { numberFormat: '0.0' }),
    { type: 'row.insert', sheet, index: 1, count: 1 },
    { type: 'row.insert', sheet, index: 1, count: 1 },
  )
  const { cells } = workbook.introduce().model.worksheets[0]!
  // Column A has a date above and a percentage below, so neither format can be assumed for new
  // entries: the rest of the look comes from above, the number format is General. In column B
  // nothing contradicts the cell above, so its whole style is taken over.
  expect([cells.A2?.style, cells.A3?.style]).toEqual(Array(2).fill({ ...cells.A1!.style, numberFormat: 'General' }))
  expect(cells.B2?.style).toEqual(cells.B1!.style)
})

test('cells that push others aside look like those above or before them', () => {
  const workbook = workbookOf({ A1: 'Rent', A2: 'Food', B1: 80, B2: 5, C1: 7, C2: 6 })
  const insert = (range: string, shift: 'down' | 'right') =>
    ({ type: 'range.insertCells', sheet, range, shift }) as const
  // The two new rows of B get the pound format from B1 and push the formatted 5 down to B4. The
  // cell inserted at C1 takes its look from B1 on its left, and the 7 that was there moves on
  // without a format. Column A has nothing to pass on.
  change(
    workbook,
    { type: 'range.format', sheet, range: 'B1:B2', style: { numberFormat: '"£"0.00' } },
    insert('A2:B3', 'down'),
    insert('C1', 'right'),
  )
  const { cells } = workbook.introduce().model.worksheets[0]!
  const formatted = Object.keys(cells).filter((address) => cells[address]?.style?.numberFormat === '"£"0.00')
  expect(formatted).toEqual(['B1', 'C1', 'B2', 'B3', 'B4'])
})

test('a column beside dates or codes shows what is typed into it, and goes on with months above a plan', () => {
  const workbook = workbookOf({
    A1: 'Day',
    A2: 46031,
    A3: 46032,
    B2: 46035,
    B3: 46036,
    C2: '007',
    C3: '010',
    A5: 46031,
    // Dates that were no dates for whoever wrote the file stand among the others.
    C7: 'Day',
    C8: 46031,
    C9: '13.01.2026',
    C13: 7,
  })
  const look = (range: string, numberFormat: string) =>
    ({ type: 'range.format', sheet, range, style: { numberFormat, font: { bold: true } } }) as const
  // The columns are inserted from right to left, so that an insertion doesn't shift the indexes of
  // those still to come. Afterwards the new ones are B, D and F, and the old B and C are C and E.
  change(
    workbook,
    look('A2:B3', 'm/d/yyyy'),
    look('C2:C3', '@'),
    look('A5', 'm/d/yyyy'),
    look('A12:C12', 'mmm yy'),
    look('C8', 'm/d/yyyy'),
    ...[3, 2, 1].map((index) => ({ type: 'column.insert', sheet, index, count: 1 }) as const),
  )
  const { cells } = workbook.introduce().model.worksheets[0]!
  // B lies between two columns of dates and takes their format; B5 has a date on the left alone
  // and takes it, too. D has dates on one side and codes on the other, and F3 follows codes stored
  // as text, so both are General. F8 follows a date that has a text for a date below it, which is
  // no reliable column of dates. F12 goes on with a row of months.
  const formats = ['B3', 'D3', 'F3', 'B5', 'F8', 'F12'].map((address) => cells[address]?.style?.numberFormat)
  expect(formats).toEqual(['m/d/yyyy', 'General', 'General', 'm/d/yyyy', 'General', 'mmm yy'])
  // Only the number format is withheld beside the codes. The rest of the look, here bold, still
  // comes from the neighbour.
  expect(cells.F3?.style?.font?.bold).toBe(true)
})

// The group holds rows 2 to 4, given as the indexes 1 to 3. A row moved to a place between members
// takes their level and one moved beyond the end loses it. In the first case the heading leaves
// index 0, so the group then begins at the top and has four members.
test.each([
  ['a row joins the group that it is put into', 0, 2, [1, 1, 1, 1, 0, 0, 0]],
  ['a row leaves its group', 3, 5, [0, 1, 1, 0, 0, 0, 0]],
  ['a row stays in its group', 3, 1, [0, 1, 1, 1, 0, 0, 0]],
])('%s', (_, index, destination, levels) => {
  const workbook = workbookOf({ A1: 'Item', A2: 1, A3: 2, A4: 3, A5: '=SUM(A2:A4)', A6: 7 })
  change(
    workbook,
    { type: 'row.outline.group', sheet, index: 1, count: 3 },
    { type: 'row.move', sheet, index, count: 1, destination },
  )
  const { rowOutlineLevels } = workbook.introduce().model.worksheets[0]!
  expect([0, 1, 2, 3, 4, 5, 6].map((row) => rowOutlineLevels?.[row] ?? 0)).toEqual(levels)
})

test('what is inserted before the summary of a closed group is in sight, and opens and closes with the group', () => {
  const workbook = workbookOf({ A2: 1, A3: 2, A4: '=SUM(A2:A3)' })
  const collapse = (collapsed: boolean) =>
    change(workbook, { type: 'row.outline.collapse', sheet, index: 5, collapsed })
  const rows = () => workbook.introduce().model.worksheets[0]!
  // The summary is at index 3 when the group is closed and at index 5 after the insertion, which
  // is why collapse uses 5. The new rows at 3 and 4 join the group but stay visible, so that
  // whoever inserted them can fill them in. Until the group is closed again, collapsed and hidden
  // rows don't match.
  change(
    workbook,
    { type: 'row.outline.group', sheet, index: 1, count: 2 },
    { type: 'row.outline.collapse', sheet, index: 3, collapsed: true },
    { type: 'row.insert', sheet, index: 3, count: 2 },
  )
  expect(rows()).toMatchObject({ collapsedRows: [5], hiddenRows: [1, 2] })
  collapse(false)
  expect(rows().hiddenRows).toEqual([])
  collapse(true)
  expect(rows().hiddenRows).toEqual([1, 2, 3, 4])
})

// The two lists of levels are for rows and for columns, read at the indexes 1 to 5. They differ
// only for index 1: there a row lies between the headings and the first item and belongs to the
// list, whereas a column before the first grouped one has no such reason and gets level 0.
test.each([
  ['inside', 2, [1, 1, 1, 1, 0], [1, 1, 1, 1, 0]],
  ['right before its summary', 4, [1, 1, 1, 1, 0], [1, 1, 1, 1, 0]],
  ['a row right below the headings, but no column before it', 1, [1, 1, 1, 1, 0], [0, 1, 1, 1, 0]],
])('what is inserted into a group belongs to it: %s', (_, index, ...levels) => {
  const workbook = workbookOf({ A1: 'Item', A2: 1, A3: 2, A4: 3, A5: '=SUM(A2:A4)' })
  for (const axis of ['row', 'column'] as const) {
    change(workbook, { type: `${axis}.outline.group`, sheet, index: 1, count: 3 })
    change(workbook, { type: `${axis}.insert`, sheet, index, count: 1 })
  }
  const { rowOutlineLevels, columnOutlineLevels } = workbook.introduce().model.worksheets[0]!
  const found = [rowOutlineLevels, columnOutlineLevels].map((known) =>
    [1, 2, 3, 4, 5].map((line) => known?.[line] ?? 0),
  )
  expect(found).toEqual(levels)
})

test('a row that begins the next list below a sum counts there and is in its group', () => {
  const workbook = workbookOf({ A1: 1, A2: '=SUM(A1:A1)', A3: 3, A4: 4, A5: '=SUM(A3:A4)' })
  // The new row lies between the sum in A2 and the first item of the next list. It must join the
  // list below, not the one that was just summed, and that holds for the total and the outline
  // alike: A3:A5 is summed, and the indexes 2 to 4 are in the group.
  change(
    workbook,
    { type: 'row.outline.group', sheet, index: 2, count: 2 },
    { type: 'row.insert', sheet, index: 2, count: 1 },
  )
  expect(cellsOf(workbook).A6).toBe('=SUM(A3:A5)')
  expect(workbook.introduce().model.worksheets[0]!.rowOutlineLevels).toEqual({ 2: 1, 3: 1, 4: 1 })
})

test('formulas that are copied out of a table read the copied row', () => {
  const workbook = workbookOf({ A1: 'Name', B1: 'Count', A2: 'a', B2: 1, A3: 'b', B3: 2 })
  change(workbook, { type: 'table.create', sheet, range: 'A1:B3' })
  const formula = '=[@Count]*2+SUM([Count])'
  // Typed beside the table, the formula makes C its third column and fills C3 as well. The copies
  // below therefore start from a table A1:C3 whose row 3 has a formula.
  change(workbook, { type: 'cell.set', sheet, address: 'C2', cell: { formula }, validateInput: true })
  const copy = (sourceRange: string, targetRange: string) =>
    change(workbook, { type: 'range.copy', sourceSheet: sheet, sourceRange, targetSheet: sheet, targetRange })
  copy('A3:C3', 'F8')
  copy('C3', 'E3')
  expect(cellsOf(workbook)).toMatchObject({
    H8: '=G8*2+SUM(Table1[Count])',
    E3: '=Table1[@Count]*2+SUM(Table1[Count])',
  })
})

test.each([false, true])('a table that loses all its rows keeps an empty one (totals: %s)', (totalsRow) => {
  const workbook = workbookOf({ A1: 'a', B1: 'Twice', A2: 1, A3: 4, A4: 'below' })
  const formulas = { type: 'range.setCells', sheet, range: 'B2:B3', cells: [[{ formula: '=[@a]*2' }]] } as const
  // The matrix has one cell and is repeated over B2:B3, so that both rows have the formula that
  // the column is to remember.
  change(workbook, { type: 'table.create', sheet, range: 'A1:B3', options: { name: 'T', totalsRow } }, formulas)
  // Both rows of data go, but a table needs one, so an empty row stays. The cell called below thus
  // ends in A3, or in A4 with totals. The 7 typed afterwards gives 14 in B2, which shows that the
  // formula of the column outlived all cells that held it.
  change(workbook, { type: 'row.delete', sheet, index: 1, count: 2 })
  change(workbook, { type: 'cell.set', sheet, address: 'A2', cell: { value: 7 } })
  const { tables } = workbook.introduce().model.worksheets[0]!
  expect(tables).toMatchObject([{ range: totalsRow ? 'A1:B3' : 'A1:B2', totalsRow }])
  expect(valuesOf(workbook)).toMatchObject({ A2: 7, B2: 14, [totalsRow ? 'A4' : 'A3']: 'below' })
})

test("a table's name alone stands for its data, whatever becomes of the table", () => {
  const workbook = workbookOf({ A1: 'Count', A2: 1, A3: 2 })
  // Checks the text of the formula and its result together, since the text changes at every step
  // while the sum must stay 3.
  const totalIs = (formula: string) => {
    const { C1 } = workbook.introduce().model.worksheets[0]!.cells
    expect([C1!.formula, C1!.cachedValue]).toEqual([formula, 3])
  }
  change(workbook, { type: 'table.create', sheet, range: 'A1:A3' })
  change(workbook, { type: 'cell.set', sheet, address: 'C1', cell: { formula: '=SUM(Table1)' } })
  totalIs('=SUM(Table1)')
  change(workbook, { type: 'table.update', table: 'Table1', patch: { name: 'Sales' } })
  totalIs('=SUM(Sales)')
  // Without the table its name means nothing, so it is replaced by the cells that it stood for.
  // These are the rows of data alone, A2 to A3, without the heading.
  change(workbook, { type: 'table.delete', table: 'Sales' })
  totalIs('=SUM($A$2:$A$3)')
})

test('formulas filled down beside a table each keep their row of it when it becomes plain cells', () => {
  const workbook = workbookOf({ A1: 'Count', A2: 1, A3: 2 })
  change(workbook, { type: 'table.create', sheet, range: 'A1:A3' })
  change(workbook, { type: 'cell.set', sheet, address: 'C1', cell: { formula: '=Table1[@Count]' } })
  // One formula is copied over four rows, of which only 2 and 3 belong to the table. When that is
  // dissolved, the same text has to become a different reference in each row: $A2 and $A3. Beside
  // the heading and below the table there is no row to mean, hence #REF!.
  change(workbook, {
    type: 'range.copy',
    sourceSheet: sheet,
    sourceRange: 'C1',
    targetSheet: sheet,
    targetRange: 'C1:C4',
  })
  change(workbook, { type: 'table.delete', table: 'Table1' })
  expect(cellsOf(workbook)).toMatchObject({ C1: '=#REF!', C2: '=$A2', C3: '=$A3', C4: '=#REF!' })
})

test('the filter of a table goes with its headings', () => {
  const workbook = workbookOf({ A1: 'Count', A2: 1, A3: 2 })
  const criteria = { values: [2] }
  change(workbook, { type: 'table.create', sheet, range: 'A1:A3' })
  change(workbook, { type: 'filter.apply', sheet, range: 'A1:A3', column: 0, criteria })
  // A filter hangs on headings, so taking these away removes it and shows the hidden row again. A
  // new filter can't be put on the rows that are left either: they are still part of the table,
  // which is refused as an overlap.
  change(workbook, { type: 'table.update', table: 'Table1', patch: { headerRow: false } })
  expect(workbook.introduce().model.worksheets[0]!.autoFilter).toBeUndefined()
  expect(query(workbook, { type: 'sheet.filteredRows', sheet })).toEqual([])
  expect(() => change(workbook, { type: 'filter.apply', sheet, range: 'A2:A3', column: 0, criteria })).toThrow(
    'overlaps',
  )
})

test('a table whose headings are deleted has none, and its first row still counts, also in the file', () => {
  const workbook = workbookOf({ A1: 'Count', A2: 1, A3: 2, C3: '=SUM(Table1[Count])' })
  // The deleted row held the name Count, but the formula goes on naming that column and gives 1 +
  // 2 = 3. The table has to note that it has no headings; otherwise the 1 in row 1 would be taken
  // for one, in memory or after opening the file.
  change(workbook, { type: 'table.create', sheet, range: 'A1:A3' }, { type: 'row.delete', sheet, index: 0, count: 1 })
  for (const one of [workbook, OpenWorkbook.open(workbook.save(), CLOCK)]) {
    expect(valuesOf(one)).toEqual({ A1: 1, A2: 2, C2: 3 })
    expect(one.introduce().model.worksheets[0]!.tables).toMatchObject([{ range: 'A1:A2', headerRow: false }])
  }
})

// The table starts in row 2 without headings, and the row above decides where they come from.
// Texts over all its columns are taken as they are, and empty cells get Column1 and Column2. A
// title over just one column or a number isn't a set of headings, so the cells of the table move
// down by one row. D2 lies beside the table and stays in place.
test.each<[string, Cells, Cells]>([
  ['headings', { A1: 'Item', B1: 'Cost' }, { A1: 'Item', B1: 'Cost', A2: 'York', D2: '=SUM(Table1[Cost])' }],
  ['nothing', {}, { A1: 'Column1', B1: 'Column2', A2: 'York', D2: '=SUM(Table1[Column2])' }],
  ['a title', { A1: '2027' }, { A1: '2027', A2: 'Column1', B2: 'Column2', A3: 'York', D2: '=SUM(Table1[Column2])' }],
  ['a number', { B1: 9 }, { B1: 9, A2: 'Column1', B2: 'Column2', B3: 1, D2: '=SUM(Table1[Column2])' }],
])('a table below %s gets headings', (_, above, after) => {
  const workbook = workbookOf({ ...above, A2: 'York', B2: 1, A3: 'Hull', B3: 2 })
  change(workbook, { type: 'table.create', sheet, range: 'A2:B3', options: { headerRow: false } })
  // The formula is typed while the column is called Column2. It has to follow the new heading Cost
  // in the first case, and must give 1 + 2 = 3 in all of them.
  change(workbook, { type: 'cell.set', sheet, address: 'D2', cell: { formula: '=SUM(Table1[Column2])' } })
  change(workbook, { type: 'table.update', table: 'Table1', patch: { headerRow: true } })
  expect(cellsOf(workbook)).toMatchObject(after)
  expect(valuesOf(workbook).D2).toBe(3)
})

// Price also spells a worksheet function and Costs doesn't. Both are typed before the name is
// defined, have to come through the file with their text unchanged, and must be renamed with the
// name: 3 * 2 = 6.
test.each(['Price', 'Costs'])('formulas that were typed before the name %s existed follow it', (name) => {
  const workbook = workbookOf({ A1: 3, B1: `=${name}*2` })
  change(workbook, { type: 'name.define', name, formula: '=Sheet1!$A$1' })
  expect(cellsOf(OpenWorkbook.open(workbook.save(), CLOCK)).B1).toBe(`=${name}*2`)
  change(workbook, { type: 'name.define', name: 'Other', previousName: name, formula: '=Sheet1!$A$1' })
  expect([cellsOf(workbook).B1, valuesOf(workbook).B1]).toEqual(['=Other*2', 6])
})

test('a table of headings alone takes in the row below them, without which other programs mend the file', () => {
  const workbook = workbookOf({ A1: 'Count', B1: 'Sum', A2: 1, A3: 2 })
  change(workbook, { type: 'table.create', sheet, range: 'A1:B3' })
  change(workbook, { type: 'table.update', table: 'Table1', patch: { range: 'A1:B1' } })
  expect(workbook.introduce().model.worksheets[0]!.tables[0]!.range).toBe('A1:B2')
})

test('cells keep the colours of their table when it becomes plain cells', () => {
  const own = { value: 2, style: { fill: '#FFEE00', font: { color: '#CC0000' } } }
  const workbook = workbookOf({ A1: 'Count', B1: 'Sum', A2: 1, B2: own, A3: 3, A4: 4 })
  change(workbook, { type: 'table.create', sheet, range: 'A1:B4' })
  // Stripes count shown rows only. Row 2 has the first stripe, row 3 is hidden, and so row 4 is
  // the second shown row and has none. If hidden rows counted, B4 would get a fill.
  change(workbook, { type: 'row.visibility.set', sheet, index: 2, count: 1, hidden: true })
  // The look that the table gave has to be written into the cells, as nothing else provides it
  // afterwards. What a cell has of its own comes first: B2 keeps its fill and the colour of its
  // letters, and gets only the border. Undo must take this look away again.
  change(workbook, { type: 'table.delete', table: 'Table1' })
  const lookOf = (address: string) => {
    const { fill, font, borders } = workbook.introduce().model.worksheets[0]!.cells[address]?.style ?? {}
    return [fill, font?.color, font?.bold, borders?.top?.style]
  }
  const band = ['#d0dfe6', '#000000', undefined, 'thin']
  expect(lookOf('B1')).toEqual(['#156082', '#FFFFFF', true, 'thin'])
  expect(lookOf('A2')).toEqual(band)
  expect(lookOf('B2')).toEqual(['#FFEE00', '#CC0000', undefined, 'thin'])
  expect(lookOf('B4')[0]).toBeUndefined()
  workbook.undo()
  expect(lookOf('A2')[0]).toBeUndefined()
})

test('a copied sheet calculates with tables and names of its own', () => {
  const workbook = workbookOf({ A1: 'Count', A2: 1, A3: 2 })
  const formula = '=Sheet1!$A$2'
  change(
    workbook,
    { type: 'table.create', sheet, range: 'A1:A3' },
    { type: 'name.define', name: 'First', formula, scopeSheetId: sheet },
    { type: 'name.define', name: 'Any', formula },
  )
  // B2 uses the row of the table, D1 the table by name, and D2 one name of the sheet and one of
  // the whole workbook. Between them they cover the ways in which a copied formula could still
  // read the sheet it came from.
  for (const [address, text] of [
    ['B2', '=[@Count]*10'],
    ['D1', '=SUM(Table1[Count])'],
    ['D2', '=First+Any'],
  ]) {
    change(workbook, { type: 'cell.set', sheet, address: address!, cell: { formula: text! }, validateInput: true })
  }
  change(workbook, { type: 'sheet.duplicate', sheet })
  const copy = workbook.introduce().model.worksheets[1]!
  change(workbook, { type: 'cell.set', sheet: copy.id, address: 'A2', cell: { value: 5 } })
  // A2 of the copy is 5. Its table gives 5 + 2 = 7, and both names give 5, so D2 is 10: the name
  // for the whole workbook gets a counterpart on the copy, too, because it points to the copied
  // sheet. The first sheet keeps its values.
  expect([valuesOf(workbook, 0), valuesOf(workbook, 1)]).toMatchObject([
    { B2: 10, B3: 20, D1: 3, D2: 2 },
    { B2: 50, B3: 20, D1: 7, D2: 10 },
  ])
})

test('links into the workbook lead to the same cells after a change', () => {
  const workbook = workbookOf({ A1: 'See', A2: 'there' }, { 'My plan': { B2: 1 } })
  const link = (address: string, location: string) =>
    change(workbook, { type: 'hyperlink.set', sheet, address, hyperlink: { location } })
  // Two ways to write one place: with the quotes that a sheet name with a blank needs, and with a
  // leading # and no quotes. After the change both have the same form, with quotes, and with the
  // apostrophe in the new name doubled. The last insertion moves the cells that hold the links,
  // which doesn't change where they lead.
  link('A1', "'My plan'!B2")
  link('A2', '#My plan!B2')
  change(
    workbook,
    { type: 'sheet.rename', sheet: 'sheet-2', name: "Year's plan" },
    { type: 'row.insert', sheet: 'sheet-2', index: 0, count: 1 },
    { type: 'row.insert', sheet, index: 0, count: 1 },
  )
  const { A2, A3 } = workbook.introduce().model.worksheets[0]!.cells
  expect([A2, A3].map((cell) => cell!.hyperlink?.location)).toEqual(["'Year''s plan'!B3", "'Year''s plan'!B3"])
})

test('a column that a formula fills shows money and dates all the way down, or keeps its own formats', () => {
  const euros = (value: number) => ({ value, style: { numberFormat: '#,##0.00 "€"' } })
  const workbook = workbookOf({
    A1: 'Price',
    B1: 'Total',
    A2: euros(1),
    A3: euros(2),
    A4: euros(3),
    B4: { style: { numberFormat: '0' } },
  })
  change(workbook, { type: 'table.create', sheet, range: 'A1:B4' })
  // The formula typed into B3 fills the column. B2 and B3 have no number format and take the euros
  // from the price that the formula reads; B4 was given one before and keeps it.
  change(workbook, { type: 'cell.set', sheet, address: 'B3', cell: { formula: '=A3+1' }, validateInput: true })
  const { cells } = workbook.introduce().model.worksheets[0]!
  const formats = [cells.B2, cells.B3, cells.B4].map((cell) => cell!.style?.numberFormat)
  expect(formats).toEqual(['#,##0.00 "€"', '#,##0.00 "€"', '0'])
})

test('rows that a table takes in by its range look and calculate like the others', () => {
  const price = (value: number) => ({ value, style: { numberFormat: '0.00 "€"' } })
  const workbook = workbookOf({
    A1: 'Price',
    B1: 'Twice',
    A2: price(1),
    B2: '=A2*2',
    A3: price(2),
    B3: '=A3*2',
    A4: 3,
    B5: 9,
  })
  // The table grows by two rows through its range, not by typing. B4 is empty and gets the
  // formula, while B5 holds a 9, which isn't overwritten. A5 is empty and gets the price format
  // all the same, and the validation of the column goes down to row 5.
  change(
    workbook,
    { type: 'table.create', sheet, range: 'A1:B3' },
    { type: 'dataValidation.set', sheet, ranges: ['A2:A3'], validation: { type: 'whole', formula1: '1' } },
    { type: 'table.update', table: 'Table1', patch: { range: 'A1:B5' } },
  )
  expect(cellsOf(workbook)).toMatchObject({ A4: 3, B4: '=A4*2', B5: 9 })
  const { cells, dataValidations, tables } = workbook.introduce().model.worksheets[0]!
  expect(cells.A5!.style?.numberFormat).toBe('0.00 "€"')
  expect([dataValidations[0]!.ranges, tables[0]!.range]).toEqual([['A2:A5'], 'A1:B5'])
})

test('a sum shows the pence of what it adds up, also below a round amount', () => {
  const money = (value: number, numberFormat: string) => ({ value, style: { numberFormat } })
  const workbook = workbookOf({ A1: 'Quote', A2: money(4250, '"£"#,##0'), A3: money(11.5, '"£"#,##0.00') })
  const enter = (address: string, formula: string) =>
    ({ type: 'cell.set', sheet, address, cell: { formula }, validateInput: true }) as const
  // Row 4 is left free, so the totals row added later can use it and the three formulas stay in
  // rows 5 to 7. The first two add a round amount to one with pence and must show pence. The last
  // one only repeats the round amount and looks like that.
  change(workbook, enter('A5', '=SUM(A2:A3)'), enter('A6', '=A2+A3'), enter('A7', '=A2'), {
    type: 'table.create',
    sheet,
    range: 'A1:A3',
  })
  change(workbook, { type: 'table.update', table: 'Table1', patch: { totalsRow: true } })
  const { cells } = workbook.introduce().model.worksheets[0]!
  const formats = ['A4', 'A5', 'A6', 'A7'].map((address) => cells[address]?.style?.numberFormat)
  expect(formats).toEqual(['"£"#,##0.00', '"£"#,##0.00', '"£"#,##0.00', '"£"#,##0'])
})

test.each([
  ['plain numbers', 'General', '"£"#,##0.00'],
  ['rounded, too', '"£"#,##0', '"£"#,##0'],
])('a sum below a round amount shows the pence of others that are seen: %s', (_, numberFormat, expected) => {
  const round = { value: 35, style: { numberFormat: '"£"#,##0' } }
  const workbook = workbookOf({ A1: 'Fee', A2: round, A3: { value: 17.5, style: { numberFormat } } })
  const sum = { type: 'cell.set', sheet, address: 'A5', cell: { formula: '=SUM(A2:A3)' }, validateInput: true } as const
  change(workbook, sum, { type: 'table.create', sheet, range: 'A1:A3' })
  change(workbook, { type: 'table.update', table: 'Table1', patch: { totalsRow: true } })
  const { cells } = workbook.introduce().model.worksheets[0]!
  expect(['A4', 'A5'].map((address) => cells[address]?.style?.numberFormat)).toEqual([expected, expected])
})

// Sums and differences take the separator from a cell that has one, and decimals if a term shows
// some: with 980 none are needed, with 20.25 they are. Averages, counts and products are another
// kind of number and get no format here, nor does a formula whose sources have none. A date plus a
// number is a date.
test.each([
  ['=SUM(A1:A2)', '#,##0.00'],
  ['=SUM(A1:A1)', '#,##0'],
  ['=-A1', '#,##0'],
  ['=A1+A2', '#,##0.00'],
  ['=A4+A2', '#,##0.00'],
  ['=A1-A4', '#,##0'],
  ['=A1+A5', '#,##0.00'],
  ['=A4+A5', undefined],
  ['=A4', undefined],
  ['=AVERAGE(A1:A2)', undefined],
  ['=COUNT(A1:A2)', undefined],
  ['=A1*A2', undefined],
  ['=A3+A1', 'm/d/yyyy'],
])('thousands stay apart in what adds up or repeats numbers: %s', (formula, expected) => {
  const number = (value: number, numberFormat: string) => ({ value, style: { numberFormat } })
  const workbook = workbookOf({
    A1: number(1840, '#,##0'),
    A2: number(2215.5, '#,##0.00'),
    A3: number(46_000, 'm/d/yyyy'),
    A4: 980,
    A5: 20.25,
  })
  change(workbook, { type: 'cell.set', sheet, address: 'B1', cell: { formula }, validateInput: true })
  expect(workbook.introduce().model.worksheets[0]!.cells.B1!.style?.numberFormat).toBe(expected)
})

// One factor in money makes the product money, also through ROUND and with a percentage in
// brackets. Money divided by money is a ratio, and a number divided by money isn't an amount. A
// price in whole euros passes its format on when multiplied by the constant 12, but not by the
// cell A2.
test.each([
  ['=A1*A2', '0.00 "€"'],
  ['=A2*A1*(1-A3)', '0.00 "€"'],
  ['=A1/A2', '0.00 "€"'],
  ['=A4*12', '0 "€"'],
  ['=A4*A2', undefined],
  ['=ROUND(A1*A3,2)', '0.00 "€"'],
  ['=A2/A1', undefined],
  ['=A1/A1', undefined],
  ['=A2*A3', undefined],
])('a price times a number is money: %s', (formula, expected) => {
  const number = (value: number, numberFormat: string) => ({ value, style: { numberFormat } })
  const workbook = workbookOf({ A1: number(8.5, '0.00 "€"'), A2: 3, A3: number(0.05, '0%'), A4: number(35, '0 "€"') })
  change(workbook, { type: 'cell.set', sheet, address: 'B1', cell: { formula }, validateInput: true })
  expect(workbook.introduce().model.worksheets[0]!.cells.B1!.style?.numberFormat).toBe(expected)
})

test('totals look like their columns, unless they count', () => {
  const price = (value: number) => ({ value, style: { numberFormat: '0.00 "€"' } })
  const workbook = workbookOf({ A1: 'Name', B1: 'Price', A2: 'a', B2: price(1), A3: 'b', B3: price(2) })
  change(workbook, { type: 'table.create', sheet, range: 'A1:B3' })
  // Column 1 is the price, counted from 0 within the table. A count says how many and not how
  // much, so it must drop the euros, and an average chosen after it has to get them back from the
  // column.
  const total = (kind: 'average' | 'count') =>
    change(workbook, { type: 'table.update', table: 'Table1', patch: { total: { column: 1, function: kind } } })
  const format = () => workbook.introduce().model.worksheets[0]!.cells.B4!.style?.numberFormat
  change(workbook, { type: 'table.update', table: 'Table1', patch: { totalsRow: true } })
  expect(format()).toBe('0.00 "€"')
  total('count')
  expect(format()).toBe('General')
  total('average')
  expect(format()).toBe('0.00 "€"')
})

test('a total that is written over shows the money of its column, and is no longer what the table says', () => {
  const price = (value: number) => ({ value, style: { numberFormat: '0.00 "€"' } })
  const workbook = workbookOf({ A1: 'Name', B1: 'Price', A2: 'a', B2: price(1), A3: 'b', B3: price(2) })
  const table = () => workbook.introduce().model.worksheets[0]!.tables[0]!
  change(workbook, { type: 'table.create', sheet, range: 'A1:B3', options: { totalsRow: true } })
  expect(table().columns).toMatchObject([{ totalsLabel: 'Total' }, { totalsFunction: 'sum' }])
  const cell = { formula: '=MAX(Table1[Price])', style: { font: { bold: true } } }
  // The totals are wiped with their formats, so the euros of the MAX formula can't be left over
  // from the old total. They have to come from the column, although the new cell brings a style of
  // its own with bold letters.
  change(workbook, { type: 'range.clear', sheet, range: 'A4:B4', applyTo: 'all' })
  change(workbook, { type: 'cell.set', sheet, address: 'B4', cell })
  expect(workbook.introduce().model.worksheets[0]!.cells.B4!.style?.numberFormat).toBe('0.00 "€"')
  // toEqual treats keys that are undefined like missing ones, so this demands that neither the
  // label nor the function of the old totals is still set.
  expect(table().columns).toEqual([{ name: 'Name' }, { name: 'Price' }])
})

test('a new totals row adds up amounts, not the dates after them', () => {
  const due = { value: 46_400, style: { numberFormat: 'd mmm yyyy' } }
  const workbook = workbookOf({
    A1: 'Bill',
    B1: 'Amount',
    C1: 'Due',
    A2: 'Pool',
    B2: 5,
    C2: due,
    A3: 'Kit',
    B3: 7,
    C3: due,
  })
  // The last column would be the usual one to sum, but it holds dates. The sum goes to Amount
  // instead, and C4 stays empty.
  change(workbook, { type: 'table.create', sheet, range: 'A1:C3', options: { totalsRow: true } })
  expect(cellsOf(workbook)).toMatchObject({ A4: 'Total', B4: '=SUBTOTAL(109,Table1[Amount])' })
  expect(cellsOf(workbook).C4).toBeUndefined()
})

test('the total of a column of times is in hours, also where the first row has none', () => {
  const workbook = workbookOf({
    A1: 'Job',
    B1: 'Time',
    A2: 'a',
    A3: 'b',
    B3: { value: 0.75, style: { numberFormat: 'h:mm' } },
  })
  // B2 is empty, so the format can't be read from the first row alone. The total uses [h]:mm
  // because h:mm starts again at 0 after 24 hours, which would hide whole days in a sum.
  change(workbook, { type: 'table.create', sheet, range: 'A1:B3' })
  change(workbook, { type: 'table.update', table: 'Table1', patch: { totalsRow: true } })
  change(workbook, { type: 'table.update', table: 'Table1', patch: { total: { column: 1, function: 'sum' } } })
  expect(workbook.introduce().model.worksheets[0]!.cells.B4!.style?.numberFormat).toBe('[h]:mm')
})

test('a new table leaves coloured headings their letters, or takes their ground for a style that is asked for', () => {
  const coloured = { value: 'Name', style: { fill: '#DDE8F0', font: { bold: true } } }
  const workbook = workbookOf({ A1: coloured, A2: 'a', C1: 'Name', C2: 'a', E1: coloured, E2: 'a' })
  // No style is asked for here. The filled heading in A1 leads to a light style, which leaves its
  // fill and letters readable, and the plain one in C1 to the usual medium style.
  for (const range of ['A1:A2', 'C1:C2']) change(workbook, { type: 'table.create', sheet, range })
  // A style that is named explicitly has to be seen, so the fill of E1 is removed for it. Bold
  // letters don't hide the style and stay.
  change(workbook, { type: 'table.create', sheet, range: 'E1:E2', options: { style: 'TableStyleMedium4' } })
  const { tables, cells } = workbook.introduce().model.worksheets[0]!
  expect(tables.map(({ style }) => style.name)).toEqual(['TableStyleLight1', 'TableStyleMedium2', 'TableStyleMedium4'])
  expect([cells.A1!.style?.fill, cells.E1!.style?.fill, cells.E1!.style?.font?.bold]).toEqual([
    '#DDE8F0',
    undefined,
    true,
  ])
})

test('a table takes in what is typed beside it, and a formula fills its column', () => {
  const workbook = workbookOf({ A1: 'Name', B1: 'Count', A2: 'a', B2: 1, A3: 'b', B3: 2 })
  const type = (address: string, cell: object) =>
    change(workbook, { type: 'cell.set', sheet, address, cell, validateInput: true })
  change(workbook, { type: 'table.create', sheet, range: 'A1:B3' })
  // C2 lies right beside the table, which grows by a column with the made-up heading Column3 and
  // fills the formula to C3. The c typed below then adds row 4 together with its formula. The
  // table remembers the formula in the form for its first row, =B2*2.
  type('C2', { formula: '=B2*2' })
  type('A4', { value: 'c' })
  expect(cellsOf(workbook)).toMatchObject({ C1: 'Column3', C3: '=B3*2', C4: '=B4*2', A4: 'c' })
  const [table] = workbook.introduce().model.worksheets[0]!.tables
  expect(table).toMatchObject({ range: 'A1:C4', columns: [{}, {}, { calculatedFormula: '=B2*2' }] })
  // Whoever corrects the formula corrects the column, unless some cell of it goes its own way.
  type('C3', { formula: '=B3*3' })
  expect(cellsOf(workbook)).toMatchObject({ C2: '=B2*3', C4: '=B4*3' })
  // The typed 7 makes column C mixed. From then on a new formula changes just the cell it is typed
  // into: C3 keeps =B3*3 when C2 is corrected.
  type('C4', { value: 7 })
  type('C2', { formula: '=B2*4' })
  expect(cellsOf(workbook)).toMatchObject({ C2: '=B2*4', C3: '=B3*3', C4: 7 })
  // New rows get the formula that was filled down last.
  change(workbook, { type: 'range.fill', sheet, sourceRange: 'C2', targetRange: 'C2:C4' })
  type('A5', { value: 'd' })
  expect(cellsOf(workbook).C5).toBe('=B5*4')
  const look = (range: string, style: object) => ({ type: 'range.format', sheet, range, style }) as const
  // D1 lies outside the table but gets the bold look of the headings, which matters for the
  // comparison at the end. C2:C5 get two decimals that later rows should take over.
  change(workbook, look('A1:D1', { font: { bold: true } }), look('C2:C5', { numberFormat: '0.00' }))
  // Also below cells that were deleted, whose look stayed.
  change(workbook, look('C6', { font: { italic: true } }))
  type('A6', { value: 'e' })
  expect(workbook.introduce().model.worksheets[0]!.cells.C6!.style?.numberFormat).toBe('0.00')
  // The two rows come in right below the headings. Both get the formula, and the former first row
  // is in row 4 with =B4*4. In the table they look like the data. In D there is nothing but the
  // bold cell in row 1, so D3 takes after that.
  change(workbook, { type: 'row.insert', sheet, index: 1, count: 2 })
  expect(cellsOf(workbook)).toMatchObject({ C2: '=B2*4', C3: '=B3*4', C4: '=B4*4' })
  const { cells } = workbook.introduce().model.worksheets[0]!
  expect(cells.C3!.style).toMatchObject({ numberFormat: '0.00' })
  expect([cells.C3!.style?.font?.bold, cells.D3!.style?.font?.bold]).toEqual([undefined, true])
})

test('a formula that was put into a whole column of values is in new rows, too', () => {
  const workbook = workbookOf({
    A1: 'Name',
    B1: 'Count',
    C1: 'Twice',
    A2: 'a',
    B2: 1,
    C2: 'x',
    A3: 'b',
    B3: 2,
    C3: 'y',
  })
  const type = (address: string, cell: object) =>
    ({ type: 'cell.set', sheet, address, cell, validateInput: true }) as const
  change(workbook, { type: 'table.create', sheet, range: 'A1:C3' })
  // Column C held texts, so no single entry fills it. After the second formula all its rows agree,
  // and this has to make the formula the one of the column, for rows inserted in the middle and
  // for rows typed below.
  change(workbook, type('C2', { formula: '=B2*2' }), type('C3', { formula: '=B3*2' }))
  change(workbook, { type: 'row.insert', sheet, index: 2, count: 1 }, type('A5', { value: 'c' }))
  expect(cellsOf(workbook)).toMatchObject({ C2: '=B2*2', C3: '=B3*2', C4: '=B4*2', C5: '=B5*2' })
})

test('a column whose formulas became values takes in no empty rows, and new rows don’t calculate', () => {
  const workbook = workbookOf({ A1: 'Name', B1: 'Count', A2: 'a', B2: 1, A3: 'b', B3: 2 })
  const type = (address: string, cell: object) =>
    change(workbook, { type: 'cell.set', sheet, address, cell, validateInput: true })
  change(workbook, { type: 'table.create', sheet, range: 'A1:B3' })
  type('C2', { formula: '=B2*2' })
  const [column, sourceRange] = [{ sourceSheet: sheet, targetSheet: sheet }, 'C1:C9']
  // Copies C1:C9 onto itself as values, which turns the formulas into 2 and 4. The range goes far
  // beyond the table, and the empty cells at its end must not extend it. Row 4, typed next, gets
  // no formula, since the column no longer has one.
  change(workbook, { type: 'range.copy', ...column, sourceRange, targetRange: sourceRange, mode: 'values' })
  type('A4', { value: 'c' })
  expect(cellsOf(workbook)).toMatchObject({ C2: 2, C3: 4 })
  expect(cellsOf(workbook).C4).toBeUndefined()
  // Three values and two empty cells below the heading. The 9 fits row 4, which is already in the
  // table; the empty cells in rows 5 and 6 must not make it longer.
  const cells = [['Times'], [7], [8], [9], [null], [null]].map(([value]) => [{ value: value! }])
  change(workbook, { type: 'range.setCells', sheet, range: 'C1:C6', cells })
  expect(workbook.introduce().model.worksheets[0]!.tables).toMatchObject([{ range: 'A1:C4' }])
})

test.each([
  [false, 'A1:B3', undefined],
  [true, 'A1:B4', 'Total'],
])('a table ends with its last row when equal rows go (totals: %s)', (totalsRow, range, A4) => {
  const workbook = workbookOf({ A1: 'Name', B1: 'Count', A2: 'a', B2: 1, A3: 'a', B3: 1, A4: 'b', B4: 2, C5: 'far' })
  change(workbook, { type: 'table.create', sheet, range: 'A1:B4' })
  // The totals are switched on by the id of the table and not by its name, as other tests do;
  // table.update takes both.
  const { id } = workbook.introduce().model.worksheets[0]!.tables[0]!
  const ranges = ['B2:B4']
  change(workbook, { type: 'conditionalFormatting.add', sheet, ranges, rule: { type: 'dataBar', color: '#638EC6' } })
  if (totalsRow) change(workbook, { type: 'table.update', table: id, patch: { totalsRow } })
  // Row 3 equals row 2 and goes, so the b moves up and the table, with or without totals, is one
  // row shorter. The data bar shrinks with it to B2:B3. C5 is beside the table and must not move,
  // so only cells of the given range close the gap.
  change(workbook, { type: 'range.removeDuplicates', sheet, range: 'A1:B4', columns: [0, 1], hasHeader: true })
  expect(workbook.introduce().model.worksheets[0]!.conditionalFormatting).toMatchObject([{ ranges: ['B2:B3'] }])
  expect(workbook.introduce().model.worksheets[0]!.tables).toMatchObject([{ range }])
  expect(cellsOf(workbook)).toMatchObject({ A3: 'b', C5: 'far' })
  expect(cellsOf(workbook).A4).toBe(A4)
})

test('equal rows go from what is shown of a filtered list, and the filter goes on holding', () => {
  const shops = { A1: 'Shop', A2: 'Kendal', A3: 'Hexham', A4: 'Kendal', A5: 'Hexham', A6: 'Kendal' }
  const items = { B1: 'Item', B2: 'hook', B3: 'hook', B4: 'hook', B5: 'hook', B6: 'silk' }
  const workbook = workbookOf({ ...shops, ...items })
  const criteria = { values: ['Kendal'] }
  change(workbook, { type: 'filter.apply', sheet, range: 'A1:B6', column: 0, criteria })
  const list = { sheet, range: 'A1:B6', columns: [1], hasHeader: true, onlyShown: true }
  // Only the shown rows 2, 4 and 6 are compared, by their item. Row 4 repeats the hook of row 2
  // and goes; the two hidden rows of Hexham are equal as well, but both stay. The rows below move
  // up, so silk is in row 5 now.
  change(workbook, { type: 'range.removeDuplicates', ...list })
  expect(cellsOf(workbook)).toMatchObject({ A3: 'Hexham', A4: 'Hexham', A5: 'Kendal', B5: 'silk' })
  expect(cellsOf(workbook).A6).toBeUndefined()
  // The filter must look at the moved rows again. Rows 3 and 4 hold Hexham, and row 6 is empty but
  // still in the filtered range, so all three are hidden.
  expect(query(workbook, { type: 'sheet.filteredRows', sheet })).toEqual([2, 3, 5])
})

// Removing two of three equal rows leaves A3 and A4 empty. With nothing below them they lose their
// fill and look like the empty sheet. With a sum in A5 they are still part of a framed list, and a
// gap in its colour would be odd, so they keep it.
test.each([
  ['look like those below', {}, undefined],
  ['keep their looks over a sum', { A5: 'Sum' }, '#FF0000'],
])('rows that equal ones left %s', (_, below, fill) => {
  const workbook = workbookOf({ A1: 'Name', A2: 'a', A3: 'a', A4: 'a', ...below })
  change(workbook, { type: 'range.format', sheet, range: 'A1:A4', style: { fill: '#FF0000' } })
  change(workbook, { type: 'range.removeDuplicates', sheet, range: 'A1:A4', columns: [0], hasHeader: true })
  const { cells } = workbook.introduce().model.worksheets[0]!
  expect([cells.A2, cells.A3, cells.A4].map((cell) => cell?.style?.fill)).toEqual(['#FF0000', fill, fill])
})

test('tables beside each other keep their own filters, also in the file', () => {
  const columns = {
    A1: 'Name',
    A2: 'a',
    A3: 'b',
    A4: 'c',
    D1: 'Kind',
    D2: 'x',
    D3: 'y',
    D4: 'x',
    F1: 'Own',
    F2: 1,
    F4: 2,
  }
  const workbook = workbookOf(columns)
  change(
    workbook,
    { type: 'table.create', sheet, range: 'A1:A4' },
    { type: 'table.create', sheet, range: 'D1:D4' },
    { type: 'filter.apply', sheet, range: 'A1:A4', column: 0, criteria: { values: ['a', 'b'] } },
    { type: 'filter.apply', sheet, range: 'D1:D4', column: 0, criteria: { values: ['x'] } },
  )
  // The hidden rows of a sheet come from all its filters together: the first table hides row 4 and
  // the second row 3, which are the indexes 3 and 2.
  const hidden = (of: typeof workbook) => query(of, { type: 'sheet.filteredRows', sheet })
  expect(hidden(workbook)).toEqual([2, 3])
  const again = OpenWorkbook.open(workbook.save(), CLOCK)
  expect(hidden(again)).toEqual([2, 3])
  // From here on the columns are shifted by one: the tables begin in B and E, and the plain list
  // is in G. Its filter hides rows 3 and 4 as well, so clearing the one of E changes nothing yet.
  // Only when that of G is removed does row 3 come back. Clearing without a range ends the last
  // one.
  change(again, { type: 'column.insert', sheet, index: 0, count: 1 })
  change(again, { type: 'filter.apply', sheet, range: 'G1:G4', column: 0, criteria: { values: [1] } })
  change(again, { type: 'filter.clear', sheet, range: 'E1:E4' })
  expect(hidden(again)).toEqual([2, 3])
  change(again, { type: 'filter.remove', sheet, range: 'G1:G4' })
  expect(hidden(again)).toEqual([3])
  change(again, { type: 'filter.clear', sheet })
  expect(hidden(again)).toEqual([])
})

describe('sheets', () => {
  test('formulas follow a sheet’s name and lose a deleted one', () => {
    const workbook = workbookOf({ A1: '=Other!A1', A2: "=SUM('Other'!A1:A2)" }, { Other: { A1: 4 } })
    // The new name contains a blank, so the formulas have to add quotes. The quotes that A2 had
    // around Other without need don't lead to a second pair.
    change(workbook, { type: 'sheet.rename', sheet: 'sheet-2', name: 'New name' })
    expect(cellsOf(workbook)).toEqual({ A1: "='New name'!A1", A2: "=SUM('New name'!A1:A2)" })
    change(workbook, { type: 'sheet.delete', sheet: 'sheet-2' })
    expect(cellsOf(workbook)).toEqual({ A1: '=#REF!', A2: '=SUM(#REF!)' })
    workbook.undo()
    expect(workbook.introduce().model.worksheets.map(({ name }) => name)).toEqual(['Sheet1', 'New name'])
  })

  test('several sheets that are read at once end at the next one when the first or last is deleted', () => {
    const workbook = workbookOf({ A1: '=SUM(Jan:Mar!A1)' }, { Jan: { A1: 1 }, Feb: { A1: 2 }, Mar: { A1: 4 } })
    // The sheets go one after another in one workbook: the last, the first, then the only one
    // left. The sums show which are still read: 1 + 2 = 3, then 2, then nothing but #REF!. A range
    // whose two ends meet is written with one name.
    const left = ['Mar', 'Jan', 'Feb'].map((name) => {
      change(workbook, { type: 'sheet.delete', sheet: name })
      return [cellsOf(workbook).A1, valuesOf(workbook).A1]
    })
    expect(left).toEqual([
      ['=SUM(Jan:Feb!A1)', 3],
      ['=SUM(Feb!A1)', 2],
      ['=SUM(#REF!)', '#REF!'],
    ])
  })

  // Sheet1 has the index 0 and Jan to Apr 1 to 4. Values are powers of two, so a sum tells which
  // sheets were read. If an end moves past the other one, its neighbour becomes the end: Jan at 4
  // leaves Feb:Mar with 2 + 4 = 6. A sheet that moves in between is read as well, and one that
  // moves out isn't.
  test.each<[sheet: string, index: number, formula: string, sum: number]>([
    ['Jan', 4, '=SUM(Feb:Mar!A1)', 6],
    ['Mar', 1, '=SUM(Jan:Feb!A1)', 3],
    ['Feb', 4, '=SUM(Jan:Mar!A1)', 5],
    ['Apr', 2, '=SUM(Jan:Mar!A1)', 15],
    ['Mar', 4, '=SUM(Jan:Mar!A1)', 15],
  ])('several sheets are read at once after %s went to place %i: %s', (sheet, index, formula, sum) => {
    const months = { Jan: { A1: 1 }, Feb: { A1: 2 }, Mar: { A1: 4 }, Apr: { A1: 8 } }
    const workbook = workbookOf({ B1: '=SUM(Jan:Mar!A1)' }, months)
    change(workbook, { type: 'sheet.reorder', sheet, index })
    expect([cellsOf(workbook).B1, valuesOf(workbook).B1]).toEqual([formula, sum])
  })

  // A reference to several sheets can't say that its cells moved on only one of them. In SUM and
  // MAX it can be split into more arguments, and joined again once all sheets have had the same
  // change. In LARGE the second argument means something else, so a split would change the sense,
  // and the first reference stays as it is.
  test.each<[string, (sheet: string) => SpreadsheetAction, string, readonly string[]]>([
    [
      'a row inserted on one sheet after another',
      (one) => ({ type: 'row.insert', sheet: one, index: 0, count: 1 }),
      '=SUM(Jan:Mar!A2,10)',
      ['=SUM(Jan!A3,Feb:Mar!A2,10)', '=SUM(Jan:Feb!A3,Mar!A2,10)', '=SUM(Jan:Mar!A3,10)'],
    ],
    [
      'a row inserted within a range',
      (one) => ({ type: 'row.insert', sheet: one, index: 1, count: 2 }),
      '=MAX(0,Jan:Mar!A$1:A$2)',
      ['=MAX(0,Jan!A$1:A$4,Feb:Mar!A$1:A$2)', '=MAX(0,Jan:Feb!A$1:A$4,Mar!A$1:A$2)', '=MAX(0,Jan:Mar!A$1:A$4)'],
    ],
    [
      'the row itself deleted',
      (one) => ({ type: 'row.delete', sheet: one, index: 1, count: 1 }),
      '=SUM(Jan:Mar!A2)',
      ['=SUM(Feb:Mar!A2)', '=SUM(Mar!A2)', '=SUM(Mar!#REF!)'],
    ],
    [
      'sheets that are named one by one',
      (one) => ({ type: 'row.insert', sheet: one, index: 0, count: 1 }),
      '=SUM(Jan!A2,Feb!A2,Mar!A2)',
      ['=SUM(Jan!A3,Feb!A2,Mar!A2)', '=SUM(Jan!A3,Feb!A3,Mar!A2)', '=SUM(Jan!A3,Feb!A3,Mar!A3)'],
    ],
    [
      'two lists that mean different things',
      (one) => ({ type: 'row.insert', sheet: one, index: 0, count: 1 }),
      '=LARGE(Jan:Feb!A2,Mar!A2)',
      ['=LARGE(Jan:Feb!A2,Mar!A2)', '=LARGE(Jan:Feb!A2,Mar!A2)', '=LARGE(Jan:Feb!A2,Mar!A3)'],
    ],
  ])('cells of several sheets that are read at once: %s', (_, action, formula, expected) => {
    const month = { A1: 1, A2: 2, A3: 4 }
    const workbook = workbookOf({ B1: formula }, { Jan: month, Feb: month, Mar: month })
    const seen = ['Jan', 'Feb', 'Mar'].map((one) => {
      change(workbook, action(one))
      return cellsOf(workbook).B1
    })
    expect(seen).toEqual(expected)
    // One undo for each of the three sheets. The formula must come back in its joined form, not as
    // a list of single references.
    for (const _step of seen) workbook.undo()
    expect(cellsOf(workbook).B1).toBe(formula)
  })

  test('a copy stands behind its source', () => {
    const workbook = workbookOf({ A1: 1, A2: '=A1' }, { Last: {} })
    // Both actions share one call, and the copy is made first. The 2 typed afterwards must change
    // the first sheet only. The copy gets the next free id, sheet-3, but stands in second place,
    // before Last.
    change(workbook, { type: 'sheet.duplicate', sheet }, { type: 'cell.set', sheet, address: 'A1', cell: { value: 2 } })
    expect(workbook.introduce().model.worksheets.map(({ id, name }) => `${id} ${name}`)).toEqual([
      'sheet-1 Sheet1',
      'sheet-3 Sheet1 (2)',
      'sheet-2 Last',
    ])
    expect(cellsOf(workbook, 1)).toEqual({ A1: 1, A2: '=A1' })
  })
})

test.each<[string, Cells, SpreadsheetAction, string]>([
  ['a wrong formula', {}, { type: 'cell.set', sheet, address: 'A1', cell: { formula: '=1+' } }, 'cell.set failed'],
  ['a missing sheet', {}, { type: 'sheet.delete', sheet: 'None' }, 'Worksheet not found: None'],
  ['the last sheet', {}, { type: 'sheet.delete', sheet }, 'at least one visible sheet'],
  ['a bad sheet name', {}, { type: 'sheet.rename', sheet, name: 'a/b' }, 'can’t contain'],
  ['a sheet name that Excel refuses', {}, { type: 'sheet.rename', sheet, name: 'History' }, 'keep the sheet name'],
  [
    'a list that is too long for other programs',
    {},
    {
      type: 'dataValidation.set',
      sheet,
      ranges: ['A1'],
      validation: { type: 'list', formula1: `"${'Purchasing,'.repeat(24)}"` },
    },
    'at most 255 characters',
  ],
  [
    'a link that is too long for other programs',
    {},
    { type: 'hyperlink.set', sheet, address: 'A1', hyperlink: { target: `https://example.org/${'x'.repeat(2100)}` } },
    'at most 2,079 characters',
  ],
  [
    'a cell of a spill',
    { A1: '=SEQUENCE(3)' },
    { type: 'cell.set', sheet, address: 'A2', cell: { value: 1 } },
    'filled by the formula',
  ],
  [
    'a column beside the sorted range',
    { A1: 2, A2: 1, B1: 2, B2: 1 },
    { type: 'range.sort', sheet, range: 'A1:A2', keys: [{ column: 1, direction: 'ascending' }] },
    'outside the range',
  ],
])('%s is refused and nothing changes', (_, cells, action, message) => {
  const workbook = workbookOf(cells)
  const before = cellsOf(workbook)
  // A valid action goes first in the same call, so that there is something to take back when the
  // second one fails. Z9 must be empty afterwards, and neither the revision nor the undo list may
  // show a trace of it.
  const first: SpreadsheetAction = { type: 'cell.set', sheet, address: 'Z9', cell: { value: 1 } }
  expect(() => change(workbook, first, action)).toThrow(message)
  expect(cellsOf(workbook)).toEqual(before)
  expect(workbook.state).toMatchObject({ revision: 0, canUndo: false })
})

/**
 * Applies all actions in one call, then undoes and redoes them, comparing at every stage. The
 * comparison is exact: a cell that isn't listed must not exist, so leftovers at old places are
 * found as well. As all actions are one step, a single undo has to restore the first state. The
 * declaration is hoisted, so the cases above can use it.
 */
function expectCells(cells: Cells, actions: readonly SpreadsheetAction[], after: Record<string, CellValue>): void {
  const workbook = workbookOf(cells)
  const before = cellsOf(workbook)
  change(workbook, ...actions)
  expect(cellsOf(workbook)).toEqual(after)
  workbook.undo()
  expect(cellsOf(workbook)).toEqual(before)
  workbook.redo()
  expect(cellsOf(workbook)).toEqual(after)
}

test('formulas keep their values when the workbook that they read is unlinked', () => {
  const workbook = workbookOf({ A1: 5 })
  const link = (name: string, value: number): SpreadsheetAction => ({
    type: 'externalLink.create',
    target: `https://example.com/${name}`,
    options: { sheetNames: ['Data'], cachedValues: { Data: { A1: value, A2: value } } },
  })
  // A linked workbook isn't opened; its values come from cachedValues. Old gives 1 and New gives 2
  // in both cells.
  change(workbook, link('Old.xlsx', 1), link('New.xlsx', 2))
  const formula = (address: string, text: string): SpreadsheetAction => ({
    type: 'cell.set',
    sheet,
    address,
    cell: { formula: text },
  })
  change(
    workbook,
    formula('B1', '=A1+[Old.xlsx]Data!A1'),
    formula('B2', '=A1+[New.xlsx]Data!A1'),
    formula('C1', '=[Old.xlsx]Data!A1:A2*3'),
  )
  // B1 is frozen as a whole at 5 + 1 = 6, not just the part that read the link. The formula in C1
  // filled two cells, and both keep their 3. B2 reads the other link and stays a formula, so with
  // 10 in A1 it gives 12 while B1 remains 6.
  change(workbook, { type: 'externalLink.delete', link: 'Old.xlsx' })
  expect(cellsOf(workbook)).toEqual({ A1: 5, B1: 6, B2: '=A1+[New.xlsx]Data!A1', C1: 3, C2: 3 })
  change(workbook, { type: 'cell.set', sheet, address: 'A1', cell: { value: 10 } })
  expect(valuesOf(workbook)).toMatchObject({ B1: 6, B2: 12 })
})

// No text of these formulas needs to change, as A:A reads the same before and after, or as A1:A3
// keeps its ends. Their results do: the sum drops to 3, the second row is empty and gives 0, the 2
// is found in third place, and the moved 3 comes first.
test.each<[string, Cells, SpreadsheetAction[], Record<string, CellValue>]>([
  [
    'deleted',
    {
      A1: 1,
      A2: 2,
      A3: 3,
      B3: 'c',
      F1: '=SUM(A:A)',
      F2: '=IFERROR(VLOOKUP("c",B:B,1,0),"gone")',
    },
    [{ type: 'row.delete', sheet, index: 2, count: 1 }],
    { F1: 3, F2: 'gone' },
  ],
  [
    'inserted',
    { A1: 1, A2: 2, F1: '=INDEX(A:A,2)', F2: '=MATCH(2,A:A,0)' },
    [{ type: 'row.insert', sheet, index: 1, count: 1 }],
    { F1: 0, F3: 3 },
  ],
  [
    'moved',
    { A1: 1, A2: 2, A3: 3, F9: '=INDEX(A1:A3,1)' },
    [{ type: 'row.move', sheet, index: 2, count: 1, destination: 0 }],
    { F9: 3 },
  ],
])('whatever reads whole columns is calculated anew after rows were %s', (_, cells, actions, after) => {
  const workbook = workbookOf(cells)
  change(workbook, ...actions)
  expect(valuesOf(workbook)).toMatchObject(after)
})

describe('what stands for many cells', () => {
  // The formula is written for the first cell, B4, and means its own row for others: for C6 it
  // reads C6 and $F6. If that first cell goes away, the text has to be rewritten for the new first
  // one without changing what the remaining cells compare.
  const rule = { type: 'expression', formula: '=B4<=$F4*0.2', style: { fill: '#FF0000' } } as const
  const rows = { B4: 1, B5: 1, B6: 1, B7: 1, F4: 9, F5: 1, F6: 9, F7: 9 }
  // After deleting row 4 the former row 5 is the first, so the text stays while the range ends one
  // row earlier. Deleting column B moves F to E. When B4:C4 are cut, the rest isn't a rectangle:
  // it is described by two ranges, and the formula is written for B5, the first cell of the first
  // one.
  test.each<[string, SpreadsheetAction, string, string]>([
    ['its first row goes', { type: 'row.delete', sheet, index: 3, count: 1 }, 'B4:E16', 'B4<=$F4*0.2'],
    ['its first column goes', { type: 'column.delete', sheet, index: 1, count: 1 }, 'B4:D17', 'B4<=$E4*0.2'],
    [
      'its first row moves down',
      { type: 'row.move', sheet, index: 3, count: 1, destination: 4 },
      'B4:E17',
      'B4<=$F4*0.2',
    ],
    [
      'its first cells are cut',
      { type: 'range.move', sourceSheet: sheet, sourceRange: 'B4:C4', targetSheet: sheet, targetAddress: 'J20' },
      'B5:E17 D4:E4',
      'B5<=$F5*0.2',
    ],
    [
      'its first cells lose it',
      { type: 'conditionalFormatting.remove', sheet, ranges: ['B4:E5'] },
      'B6:E17',
      'B6<=$F6*0.2',
    ],
  ])('a rule says the same for each cell when %s', (_, action, range, formula) => {
    const workbook = workbookOf(rows)
    change(workbook, { type: 'conditionalFormatting.add', sheet, ranges: ['B4:E17'], rule })
    change(workbook, action)
    const [found] = workbook.introduce().model.worksheets[0]!.conditionalFormatting
    expect(found).toMatchObject({ ranges: range.split(' '), formula })
  })

  test('rules and comments go with cells that are cut to another sheet', () => {
    const workbook = workbookOf({ A1: 1, A2: 5, H1: 3 }, { Other: {} })
    const validation = { type: 'whole', operator: 'greaterThan', formula1: '=$H$1' } as const
    // On the other sheet $H$1 would mean an empty cell, so the moved part of the rule gets the
    // name of the sheet that it came from. The part left behind, A3:A9, keeps the short form. The
    // comment leaves the first sheet and must not stay on both.
    change(
      workbook,
      { type: 'dataValidation.set', sheet, ranges: ['A1:A9'], validation },
      { type: 'comment.add', sheet, address: 'A1', text: 'x', author: { id: 'a' } },
      { type: 'range.move', sourceSheet: sheet, sourceRange: 'A1:A2', targetSheet: 'Other', targetAddress: 'C5' },
    )
    const [first, other] = workbook.introduce().model.worksheets
    expect(first).toMatchObject({ dataValidations: [{ ranges: ['A3:A9'], formula1: '$H$1' }], threadedComments: [] })
    expect(other!.dataValidations).toMatchObject([{ ranges: ['C5:C6'], formula1: 'Sheet1!$H$1' }])
    expect(other!.threadedComments).toMatchObject([{ address: 'C5' }])
  })

  test('comments go with rows that are sorted, and with duplicates that are removed', () => {
    const workbook = workbookOf({ A1: 3, A2: 1, A3: 3, A5: 7 })
    const comment = (address: string) =>
      ({ type: 'comment.add', sheet, address, text: address, author: { id: 'a' } }) as const
    // Sorted upwards the rows are 1, 3, 3, and equal ones keep their order, so the comment of A1
    // goes to A2 and that of A3 stays. B2 lies in a sorted row but outside the sorted range, and
    // its comment stays.
    change(workbook, comment('A1'), comment('A3'), comment('A5'), comment('B2'), {
      type: 'range.sort',
      sheet,
      range: 'A1:A3',
      keys: [{ column: 0, direction: 'ascending' }],
    })
    const places = () =>
      workbook.introduce().model.worksheets[0]!.threadedComments.map(({ text, address }) => `${text} ${address}`)
    expect(places()).toEqual(['A1 A2', 'A3 A3', 'A5 A5', 'B2 B2'])
    // The second 3 in A3 is the duplicate, and its comment goes with it. A5 lies below the range
    // and doesn't move up.
    change(workbook, { type: 'range.removeDuplicates', sheet, range: 'A1:A3', columns: [0] })
    expect(places()).toEqual(['A1 A2', 'A5 A5', 'B2 B2'])
  })

  test('cells that go to another sheet calculate there as before', () => {
    const workbook = workbookOf(
      { A1: 10, A3: 8, B3: '=A3*$A$1', A4: 5, B4: '=Sheet1!A4*Other!F1', B5: '=SUM(B3:B4)', D1: '=$B$5/10' },
      { Other: { F1: 2 } },
    )
    // References among the moved cells stay short and follow them: =A3 becomes =A1. Those to cells
    // left behind get the name of the first sheet. The results are as before, 8 * 10 = 80, 5 * 2 =
    // 10 and 90 together. D1 stays on the first sheet and has to name Other now.
    change(workbook, {
      type: 'range.move',
      sourceSheet: sheet,
      sourceRange: 'A3:B5',
      targetSheet: 'Other',
      targetAddress: 'A1',
    })
    const [first, other] = workbook.introduce().model.worksheets
    expect(first!.cells).toMatchObject({ D1: { formula: '=Other!$B$3/10', cachedValue: 9 } })
    expect(other!.cells).toMatchObject({
      B1: { formula: '=A1*Sheet1!$A$1', cachedValue: 80 },
      B2: { formula: '=A2*Other!F1', cachedValue: 10 },
      B3: { formula: '=SUM(B1:B2)', cachedValue: 90 },
    })
  })

  test('names know the sheet of cells that go to the first one', () => {
    const workbook = workbookOf({ B1: '=Rate' }, { Other: { A1: 5, B1: '=Rate' } })
    // The name points from Other to the first sheet once its cell has moved. Both sheets read it
    // by name only, so their formulas need no change and both still give 5.
    change(
      workbook,
      { type: 'name.define', name: 'Rate', formula: '=Other!$A$1' },
      { type: 'range.move', sourceSheet: 'Other', sourceRange: 'A1', targetSheet: sheet, targetAddress: 'C1' },
    )
    expect(workbook.introduce().model.definedNames).toMatchObject([{ formula: '=Sheet1!$C$1' }])
    expect([valuesOf(workbook), valuesOf(workbook, 1)]).toMatchObject([{ B1: 5 }, { B1: 5 }])
  })

  test('a formula that fills several cells is moved by its own', () => {
    const workbook = workbookOf({ A1: 3, A2: 1, C1: '=SORT(A1:A2)', E1: '=C1', E2: '=SUM(C1:C2)' }, { Other: {} })
    const move = { type: 'range.move', sourceSheet: sheet, sourceRange: 'C1', targetAddress: 'C2' } as const
    // SORT gives 1 and 3. Only C1, which holds the formula, is moved, and the cells that it fills
    // come along to C2:C3. E1 follows C1 to its new place, while the range C1:C2 stays and now
    // holds an empty cell and the 1, hence the sum of 1.
    change(workbook, { ...move, targetSheet: sheet })
    expect(valuesOf(workbook)).toEqual({ A1: 3, A2: 1, C2: 1, C3: 3, E1: 1, E2: 1 })
    workbook.undo()
    expect(valuesOf(workbook)).toEqual({ A1: 3, A2: 1, C1: 1, C2: 3, E1: 1, E2: 4 })
    change(workbook, { ...move, targetSheet: 'Other' })
    expect(valuesOf(workbook, 1)).toEqual({ C2: 1, C3: 3 })
    // C3 on the other sheet is only filled by the formula in C2. Moving it alone would take away
    // part of a result, so it is refused.
    expect(() => change(workbook, { ...move, sourceSheet: 'Other', sourceRange: 'C3', targetSheet: sheet })).toThrow()
  })

  test('rules go along with copies and filled cells, also to other sheets', () => {
    const workbook = workbookOf(rows, { Other: {} })
    change(workbook, { type: 'conditionalFormatting.add', sheet, ranges: ['B4:E17'], rule })
    const copy = { type: 'range.copy', sourceSheet: sheet, sourceRange: 'B6:C6', targetRange: 'B2' } as const
    // Row 6 goes to row 2 of another sheet, and the rule for it is written for B2 there, with $F2
    // of the same sheet. It covers just the two copied cells and not the whole range of the first
    // rule.
    change(workbook, { ...copy, targetSheet: 'Other' })
    // The source is the last row of the rule and the target goes beyond it. The rule is extended
    // by a second range and not entered again as a new one.
    change(workbook, { type: 'range.fill', sheet, sourceRange: 'B17', targetRange: 'B17:B19' })
    const [first, other] = workbook.introduce().model.worksheets
    expect(other!.conditionalFormatting).toMatchObject([{ ranges: ['B2:C2'], formula: 'B2<=$F2*0.2' }])
    expect(first!.conditionalFormatting).toMatchObject([{ ranges: ['B4:E17', 'B18:B19'] }])
  })
})

describe('tables know their columns', () => {
  const list = {
    A1: 'Name',
    B1: 'Count',
    C1: 'Price',
    D1: 'Sum',
    A2: 'a',
    B2: 2,
    C2: 5,
    D2: '=B2*C2',
    F1: '=SUM(Table1[Count])',
  }
  const tableOf = () => {
    // F1 is left out at first and typed after the table is made, so that the formula is entered
    // when the name Table1 already exists.
    const workbook = workbookOf({ ...list, F1: null })
    change(workbook, { type: 'table.create', sheet, range: 'A1:D2' })
    change(workbook, { type: 'cell.set', sheet, address: 'F1', cell: { formula: list.F1 } })
    return workbook
  }
  const set = (address: string, cell: object): SpreadsheetAction => ({
    type: 'cell.set',
    sheet,
    address,
    cell,
    validateInput: true,
  })
  // The names as the table knows them, which have to be compared apart from the cells: a heading
  // can be right in one place and wrong in the other.
  const names = (workbook: ReturnType<typeof workbookOf>) =>
    workbook.introduce().model.worksheets[0]!.tables[0]!.columns.map(({ name }) => name)

  // A heading must be a text, filled in and used once. An empty one becomes Column2 after its
  // position, a number or a formula becomes text, and price is already taken by Price, whatever
  // the capitals, so it gets a 2. The cell shows the corrected name. If a column is inserted or
  // moved, the formula filled in for the table refers to the new places, such as =C2*A2.
  test.each<[string, SpreadsheetAction[], string[], Record<string, CellValue>]>([
    [
      'a heading that is typed',
      [set('B1', { value: 'Pieces' })],
      ['Name', 'Pieces', 'Price', 'Sum'],
      { F1: '=SUM(Table1[Pieces])' },
    ],
    [
      'one that is emptied',
      [set('B1', { value: null })],
      ['Name', 'Column2', 'Price', 'Sum'],
      { B1: 'Column2', F1: '=SUM(Table1[Column2])' },
    ],
    ['a number', [set('B1', { value: 2024 })], ['Name', '2024', 'Price', 'Sum'], { B1: '2024' }],
    [
      'one that stands there already',
      [set('B1', { value: 'price' })],
      ['Name', 'price2', 'Price', 'Sum'],
      { B1: 'price2' },
    ],
    ['a calculated one', [set('B1', { formula: '="Q"&1' })], ['Name', 'Q1', 'Price', 'Sum'], { B1: 'Q1' }],
    [
      'a column that is inserted',
      [{ type: 'column.insert', sheet, index: 1, count: 1 }, set('C3', { value: 4 }), set('D3', { value: 6 })],
      ['Name', 'Column1', 'Count', 'Price', 'Sum'],
      { B1: 'Column1', E3: '=C3*D3', G1: '=SUM(Table1[Count])' },
    ],
    [
      'a column that moves',
      [{ type: 'column.move', sheet, index: 2, count: 1, destination: 0 }],
      ['Price', 'Name', 'Count', 'Sum'],
      { F1: '=SUM(Table1[Count])', D2: '=C2*A2' },
    ],
  ])('%s', (_, actions, columns, after) => {
    const workbook = tableOf()
    change(workbook, ...actions)
    expect(names(workbook)).toEqual(columns)
    expect(cellsOf(workbook)).toMatchObject(after)
  })

  test('rows that are inserted into it, whole or over its width, calculate as the others do', () => {
    const workbook = tableOf()
    // The b typed in A3 is in row 4 after the insertion of a whole row, and in row 5 after that of
    // cells over the width of the table. Both new rows must have the formula although nothing is
    // typed into them. Deleting the cells again makes the table two rows shorter.
    change(workbook, set('A3', { value: 'b' }), { type: 'row.insert', sheet, index: 2, count: 1 })
    change(workbook, { type: 'range.insertCells', sheet, range: 'A3:D3', shift: 'down' })
    expect(cellsOf(workbook)).toMatchObject({
      D3: '=B3*C3',
      D4: '=B4*C4',
      A5: 'b',
      D5: '=B5*C5',
      F1: '=SUM(Table1[Count])',
    })
    expect(workbook.introduce().model.worksheets[0]!.tables[0]!.range).toBe('A1:D5')
    change(workbook, { type: 'range.deleteCells', sheet, range: 'A3:D4', shift: 'up' })
    expect(workbook.introduce().model.worksheets[0]!.tables[0]!.range).toBe('A1:D3')
  })

  test('its totals and its filter follow rows that come and go', () => {
    const workbook = tableOf()
    // Empty criteria set up a filter that hides nothing. It is there to show how its range moves:
    // it grows with a typed row and a typed column to A1:E3, but must not take in the totals row,
    // which would otherwise be hidden or sorted like data.
    change(workbook, { type: 'filter.apply', sheet, range: 'A1:D2', column: 0, criteria: {} })
    change(workbook, set('A3', { value: 'b' }), set('B3', { value: 3 }), set('E1', { value: 'Note' }))
    const range = () => workbook.introduce().model.worksheets[0]!.autoFilter?.range
    expect(range()).toBe('A1:E3')
    change(workbook, { type: 'table.update', table: 'Table1', patch: { totalsRow: true } })
    expect(range()).toBe('A1:E3')
    expect(valuesOf(workbook)).toMatchObject({ F1: 5 })
    change(workbook, { type: 'row.delete', sheet, index: 2, count: 1 })
    expect(range()).toBe('A1:E2')
    expect(valuesOf(workbook)).toMatchObject({ F1: 2 })
  })

  test.each([
    ['typed below it', false, [set('A4', { value: 'c' }), set('B4', { value: 1 })]],
    [
      'put above its totals',
      true,
      [{ type: 'row.insert', sheet, index: 3, count: 1 } as const, set('A4', { value: 'c' })],
    ],
  ])('a row %s stays in sight though its filter wants others', (_, totalsRow, actions) => {
    // In the second case the totals take row 4, and the insertion at index 3 goes right before
    // them. So the c is put into A4 in both cases.
    const workbook = tableOf()
    const hidden = () => query(workbook, { type: 'sheet.filteredRows', sheet })
    change(workbook, set('A3', { value: 'b' }), { type: 'table.update', table: 'Table1', patch: { totalsRow } })
    change(workbook, { type: 'filter.apply', sheet, range: 'A1:D3', column: 0, criteria: { values: ['b'] } })
    for (const action of actions) change(workbook, action)
    // Just the row of the a is hidden. The new c doesn't fit the filter, but it would be confusing
    // if a row vanished while it is typed, so it stays until the filter is applied again.
    expect(hidden()).toEqual([1])
    expect(valuesOf(workbook)).toMatchObject({ A4: 'c' })
    change(workbook, { type: 'filter.apply', sheet, range: 'A1:D4', column: 0, criteria: { values: ['b'] } })
    expect(hidden()).toEqual([1, 3])
  })
})

test('categories of several columns are one label for each point', () => {
  const workbook = workbookOf({
    B1: 'W',
    C1: 'N',
    A2: 2020,
    B2: 'Wk 15',
    C2: 4,
    B3: 'Wk 16',
    C3: 5,
    E1: 'a',
    F1: 'b',
    E2: 'c',
    F2: 'd',
  })
  change(workbook, { type: 'chart.create', sheet, range: 'B1:C3' })
  // Gives the one series another source for its categories and asks for the data that would be
  // drawn. The series is copied from the chart, since the patch replaces the whole list.
  const labels = (categoriesSource: string) => {
    const [chart] = workbook.introduce().model.worksheets[0]!.charts
    const series = [{ ...chart!.series[0]!, categoriesSource }]
    change(workbook, { type: 'chart.update', sheet, chart: chart!.id, patch: { series } })
    return query(workbook, { type: 'chart.data', sheet, chart: chart!.id }) as ChartData
  }
  // A3 is empty, so the second label is Wk 16 alone, without a blank in front or the year of the
  // row above. Where both columns are filled, their texts are joined with a blank.
  expect(labels('Sheet1!$A$2:$B$3').series[0]!.categories).toEqual(['2020 Wk 15', 'Wk 16'])
  expect(labels('Sheet1!$E$1:$F$2').series[0]!.categories).toEqual(['a b', 'c d'])
})

test('a name’s formulas follow its new name, and those that know another one of that name don’t', () => {
  const workbook = workbookOf({ A1: 7 }, { Other: { A1: 1 } })
  // On the sheet Other the name with that scope comes before the one of the workbook, so the two
  // formulas look alike and mean different cells. Renaming the one of the workbook must change
  // only the formula on the first sheet, which still gives 7 * 2 = 14.
  change(
    workbook,
    { type: 'name.define', name: 'Rate', formula: '=Sheet1!$A$1' },
    { type: 'name.define', name: 'Rate', formula: '=Other!$A$1', scopeSheetId: 'sheet-2' },
    { type: 'cell.set', sheet, address: 'B1', cell: { formula: '=Rate*2' } },
    { type: 'cell.set', sheet: 'Other', address: 'B1', cell: { formula: '=Rate*2' } },
  )
  change(workbook, { type: 'name.define', name: 'Tax', formula: '=Sheet1!$A$1', previousName: 'Rate' })
  expect([cellsOf(workbook).B1, cellsOf(workbook, 1).B1, valuesOf(workbook).B1]).toEqual(['=Tax*2', '=Rate*2', 14])
})

test('of two lines between cells the newer one is seen', () => {
  const workbook = workbookOf({ A1: 'Fuel', A2: 'Total', A3: 'Left' })
  const line = (range: string, preset: 'all' | 'outside', style: 'thin' | 'thick') =>
    change(workbook, { type: 'range.borders', sheet, range, options: { preset, style } })
  // The line between two cells can be kept by either of them: the bottom of A1 is the top of A2.
  // The thick frame around A2 therefore has to remove the thin lines that A1 and A3 had on these
  // sides, or it would be unclear which is drawn. Their other sides stay.
  line('A1:A3', 'all', 'thin')
  line('A2', 'outside', 'thick')
  const { cells } = workbook.introduce().model.worksheets[0]!
  const bordersOf = (address: string) =>
    Object.fromEntries(Object.entries(cells[address]!.style!.borders!).map(([side, border]) => [side, border.style]))
  expect(bordersOf('A2')).toMatchObject({ top: 'thick', bottom: 'thick' })
  expect(bordersOf('A1').bottom).toBeUndefined()
  expect(bordersOf('A3')).toMatchObject({ bottom: 'thin', left: 'thin' })
  expect(bordersOf('A3').top).toBeUndefined()
  // The same goes for borders given as a format and not by range.borders: the new top of A3
  // removes the bottom line of A2.
  change(workbook, { type: 'range.format', sheet, range: 'A3', style: { borders: { top: { style: 'double' } } } })
  expect(workbook.introduce().model.worksheets[0]!.cells.A2!.style!.borders!.bottom?.style).toBeUndefined()
})

test('formats for shown rows leave the rows that a filter hides', () => {
  const workbook = workbookOf({ A1: 'Head', A2: 1, A3: 5, A4: 1 })
  change(workbook, { type: 'filter.apply', sheet, range: 'A1:A4', column: 0, criteria: { values: [1] } })
  const bold = { font: { bold: true } }
  // Row 3 is hidden by the filter and has to be spared by all three ways of formatting. The last
  // range goes to column Z, far beyond the filtered column, and the hidden row is left out there,
  // too.
  change(
    workbook,
    { type: 'range.format', sheet, range: 'A2:A4', style: bold, onlyShown: true },
    { type: 'range.borders', sheet, range: 'A2:A4', options: { preset: 'all' }, onlyShown: true },
    { type: 'range.format', sheet, range: 'A2:Z4', style: { fill: '#FF0000' }, onlyShown: true },
  )
  const { cells } = workbook.introduce().model.worksheets[0]!
  expect([cells.A2!.style, cells.A3!.style, cells.A4!.style]).toMatchObject([bold, {}, bold])
  expect(cells.A3!.style ?? {}).not.toHaveProperty('fill')
  expect(cells.A3!.style ?? {}).not.toHaveProperty('borders')
})

// The format follows the kind of the result. The difference of two dates, a year or a count isn't
// a date; a maximum or a looked-up cell is. The sum of dates gets none, while sums of times get
// [h]:mm, so that they can go beyond a day. In the last case the times only serve as the
// condition, and the summed cells C2:C3 have no format.
test.each([
  ['=TODAY()', 'm/d/yyyy'],
  ['=NOW()', 'm/d/yyyy h:mm'],
  ['=EDATE(A1,1)+7', 'm/d/yyyy'],
  ['=A1+30', 'yyyy-mm-dd'],
  ['=A1-A1', undefined],
  ['=YEAR(A1)', undefined],
  ['=SUM(A2:A3)', '"¥"#,##0'],
  ['=A2+A3*2', '"¥"#,##0'],
  ['=SUBTOTAL(9,A2:A3)', '"¥"#,##0'],
  ['=SUBTOTAL(103,A2:A3)', undefined],
  ['=A2/A3', undefined],
  ['=SUM(A1:A1)', undefined],
  ['=MAX(A1:A1)', 'yyyy-mm-dd'],
  ['=XLOOKUP(1,C1:C2,A1:A2)', 'yyyy-mm-dd'],
  ['=D1', '0.0%'],
  ['=1-D1', '0.0%'],
  ['=AVERAGE(D1:D2)', '0.0%'],
  ['=A2*(1+D1)', undefined],
  ['=IF(ISNUMBER(C1),C1,DATE(2026,1,2))', 'm/d/yyyy'],
  ['=IFERROR(A2-A3,0)', '"¥"#,##0'],
  ['=-A2', '"¥"#,##0'],
  ['=SUM(E1:E3)', '[h]:mm'],
  ['=E3-E2', '[h]:mm'],
  ['=E2*24', undefined],
  ['=SUMIF(E2:E3,">0.3",C2:C3)', undefined],
])('the typed formula %s gets the format %s', (formula, numberFormat) => {
  const yen = { value: 8500, style: { numberFormat: '"¥"#,##0' } }
  const [day, share] = [
    { value: 46_000, style: { numberFormat: 'yyyy-mm-dd' } },
    { value: 0.2, style: { numberFormat: '0.0%' } },
  ]
  const time = { value: 0.375, style: { numberFormat: 'h:mm' } }
  const workbook = workbookOf({ A1: day, A2: yen, A3: yen, D1: share, E2: time, E3: time })
  change(workbook, { type: 'cell.set', sheet, address: 'B1', cell: { formula }, validateInput: true })
  expect(workbook.introduce().model.worksheets[0]!.cells.B1!.style?.numberFormat).toBe(numberFormat)
})

// The formula is typed twice into the same cell: first =A1, which brings the percentage along,
// then its correction. In B1 the percentage came from the first formula, so a repeated number,
// amount or date replaces it, and a quotient leaves it in place. C1 had a format before anything
// was typed, and keeps it.
test.each([
  ['=A2', '#,##0.00'],
  ['=A3', 'General'],
  ['=A4', 'yyyy-mm-dd'],
  ['=A2/A3', '0.0%'],
])('corrected to %s, a formula no longer gives the percentage of the cell that it read first', (formula, expected) => {
  const withFormat = (value: number, numberFormat: string) => ({ value, style: { numberFormat } })
  const workbook = workbookOf({
    A1: withFormat(0.2, '0.0%'),
    A2: withFormat(18_400, '#,##0.00'),
    A3: 7,
    A4: withFormat(46_000, 'yyyy-mm-dd'),
    C1: withFormat(1, '0'),
  })
  for (const address of ['B1', 'C1']) {
    for (const typed of ['=A1', formula])
      change(workbook, { type: 'cell.set', sheet, address, cell: { formula: typed }, validateInput: true })
  }
  const { B1, C1 } = workbook.introduce().model.worksheets[0]!.cells
  expect([B1, C1].map((cell) => cell!.style?.numberFormat ?? 'General')).toEqual([expected, '0'])
})

test('all cells that a typed formula fills show the money that it gives', () => {
  const yen = { value: 8500, style: { numberFormat: '"¥"#,##0' } }
  const workbook = workbookOf({ A1: 'a', A2: 'b', B1: yen, B2: yen })
  // The condition is a range of two cells, so the formula gives two results and fills C2 as well.
  // The format found for the typed cell has to reach the filled one.
  const cell = { formula: '=AVERAGEIFS(B1:B2,A1:A2,A1:A2)' }
  change(workbook, { type: 'cell.set', sheet, address: 'C1', cell, validateInput: true })
  const { C1, C2 } = workbook.introduce().model.worksheets[0]!.cells
  expect([C1, C2].map((one) => one!.style!.numberFormat)).toEqual(['"¥"#,##0', '"¥"#,##0'])
})

test('what is read through a table or a name looks like it', () => {
  const workbook = workbookOf({ A1: 'Day', A2: { value: 46_000, style: { numberFormat: 'yyyy-mm-dd' } } })
  // Neither formula names a cell: one goes through a column of the table, the other through a
  // defined name. Both have to be traced to A2 to find the format of the date.
  change(workbook, { type: 'table.create', sheet, range: 'A1:A2', options: { name: 'Days' } })
  change(workbook, {
    type: 'cell.set',
    sheet,
    address: 'C1',
    cell: { formula: '=MAX(Days[Day])' },
    validateInput: true,
  })
  change(workbook, { type: 'name.define', name: 'Start', formula: '=Sheet1!$A$2' })
  change(workbook, { type: 'cell.set', sheet, address: 'C2', cell: { formula: '=Start+1' }, validateInput: true })
  const { C1, C2 } = workbook.introduce().model.worksheets[0]!.cells
  expect([C1, C2].map((cell) => cell!.style?.numberFormat)).toEqual(['yyyy-mm-dd', 'yyyy-mm-dd'])
})

test('replacing turns texts into numbers only where they lose what made them texts', () => {
  const workbook = workbookOf({
    A1: '02997',
    A2: '12 kg',
    A3: 212,
    A4: '2x2',
    A5: '~07/31/2025',
    A6: '~3-4',
    A7: '7.31/25',
  })
  const replace = (query: string, replacement: string) =>
    change(workbook, { type: 'workbook.replace', query, replacement, options: { searchIn: 'values' } })
  // Without its unit 12 kg is a number. The tilde had kept A5 and A6 texts; without it the first
  // is a date, while 3-4 could mean several things and stays a text. Changing 7.31 to 7/31 makes
  // A7 the same date. The order matters, as the last replacement then meets numbers and dates.
  replace(' kg', '')
  replace('~', '')
  replace('7.31', '7/31')
  expect(workbook.introduce().model.worksheets[0]!.cells.A5).toMatchObject({ style: { numberFormat: 'm/d/yyyy' } })
  // 02997 stays a text with its leading zero, since it was one before for that reason, and 2x2
  // can't be a number. 12 and 212 are changed as numbers. The dates keep their value although
  // their year is written with a 2.
  replace('2', '3')
  expect(cellsOf(workbook)).toEqual({ A1: '03997', A2: 13, A3: 313, A4: '3x3', A5: 45_869, A6: '3-4', A7: 45_869 })
})

test('a font given to a cell holds for its letters with a look of their own, too', () => {
  const runs = [{ text: 'To ' }, { text: 'Ada', font: { bold: true, size: 14 } }]
  const workbook = workbookOf({ A1: { richText: runs } })
  // A part without a font of its own follows the cell and stays untouched. The part with one would
  // hide the new font, so size and italic are written into it, and its bold, which wasn't asked
  // about, stays.
  change(workbook, { type: 'range.format', sheet, range: 'A1:B2', style: { font: { italic: true, size: 10 } } })
  const cell = () => workbook.introduce().model.worksheets[0]!.cells.A1!
  expect(cell().richText).toEqual([runs[0], { text: 'Ada', font: { bold: true, size: 10, italic: true } }])
  change(workbook, { type: 'range.format', sheet, range: 'A1', style: { fill: '#ff0000' } })
  expect(cell().richText).toEqual([runs[0], { text: 'Ada', font: { bold: true, size: 10, italic: true } }])
})

test('a replaced word looks like the one before it, and the rest of its text stays as it was', () => {
  const font = { bold: true }
  const runs = [{ text: 'To ' }, { text: '[name]', font }, { text: ', copy to [name]' }]
  const workbook = workbookOf({ A1: { richText: runs } })
  // The brackets are searched for as they stand, not as a pattern. The word has a part of its own
  // the first time and is inside a longer part the second time; each takes on the look of its
  // part, and the borders between the parts don't move.
  change(workbook, { type: 'workbook.replace', query: '[name]', replacement: 'Ada' })
  const { richText } = workbook.introduce().model.worksheets[0]!.cells.A1!
  expect(richText).toEqual([{ text: 'To ' }, { text: 'Ada', font }, { text: ', copy to Ada' }])
})

// The search runs over the text in German form. 11,25 becomes 11,5 with a search for ,25, and 25%
// becomes 30%, stored as 0.3. In 1234,5 the last case finds 4,5 and leaves 1234 kg, which is a
// text from then on. A date changes when its whole year is replaced, but not through the digits of
// the number behind it: 458 is found nowhere.
test.each([
  ['2025', '2026', [46_188, 0.25, 11.25, 1234.5]],
  // Dates are no numbers for people, and stay dates.
  ['458', '7', [45_823, 0.25, 11.25, 1234.5]],
  ['2', '3', [45_823, 0.35, 11.35, 1334.5]],
  ['.', ',', [45_823, 0.25, 11.25, 1234.5]],
  [',25', ',5', [45_823, 0.25, 11.5, 1234.5]],
  ['25%', '30%', [45_823, 0.3, 11.25, 1234.5]],
  ['4,5', '4 kg', [45_823, 0.25, 11.25, '1234 kg']],
])('of numbers and dates "%s" is replaced by "%s" as they are typed', (query, replacement, expected) => {
  const workbook = workbookOf({
    A1: { value: 45_823, style: { numberFormat: 'dd.mm.yyyy' } },
    A2: { value: 0.25, style: { numberFormat: '0%' } },
    A3: { value: 11.25, style: { numberFormat: '#,##0.00 "€"' } },
    A4: 1234.5,
  })
  change(
    workbook,
    { type: 'locale.set', settings: { locale: 'de-DE' } },
    { type: 'workbook.replace', query, replacement },
  )
  expect(Object.values(cellsOf(workbook))).toEqual(expected)
})

test('an empty text takes a regional setting back', () => {
  const workbook = workbookOf({ A1: 1 })
  change(workbook, { type: 'locale.set', settings: { locale: 'de-DE', currency: 'CHF' } })
  // Only the locale is named here. Settings are merged one by one, so the currency from the first
  // action stays.
  change(workbook, { type: 'locale.set', settings: { locale: '' } })
  expect(workbook.introduce().model.locale).toEqual({ currency: 'CHF' })
})

test('replacing in a workbook leaves locked cells of protected sheets as they are', () => {
  const workbook = workbookOf({ A1: 'Budget 2027', A2: 'Fees 2027' })
  // Cells are locked unless something else is said, which has an effect once the sheet is
  // protected. A2 is unlocked first, so the replacement reaches it. The locked A1 is passed over
  // and doesn't make the whole action fail.
  change(
    workbook,
    { type: 'protection.range.set', sheet, range: 'A2', locked: false },
    { type: 'protection.sheet.set', sheet, options: {} },
    { type: 'workbook.replace', query: '2027', replacement: '2028' },
  )
  expect(cellsOf(workbook)).toEqual({ A1: 'Budget 2027', A2: 'Fees 2028' })
})

// 12/11/2025 is the 12th of November in Britain, 45973, and the 11th of December in the United
// States, 46002. 30/09/2025 has no American reading, as there is no month 30, and gives an error.
test.each([
  ['en-GB', [45_973, 45_930]],
  ['en-US', [46_002, '#VALUE!']],
])('DATEVALUE reads dates as people in the region %s write them', (locale, expected) => {
  const workbook = workbookOf({ A1: '12/11/2025', A2: '30/09/2025' })
  change(
    workbook,
    { type: 'locale.set', settings: { locale } },
    {
      type: 'range.setCells',
      sheet,
      range: 'B1:B2',
      cells: [[{ formula: '=DATEVALUE(A1)' }], [{ formula: '=DATEVALUE(A2)' }]],
    },
  )
  const { B1, B2 } = valuesOf(workbook)
  expect([B1, B2]).toEqual(expected)
})

test.each([
  ['tr', 'İSTANBUL', 'ığdır'],
  ['de-DE', 'ISTANBUL', 'iğdir'],
])('in %s capitals are those of the language', (locale, upper, lower) => {
  const workbook = workbookOf({})
  const cells = ['=UPPER("istanbul")', '=LOWER("IĞDIR")'].map((formula) => [{ formula }])
  change(
    workbook,
    { type: 'locale.set', settings: { locale } },
    { type: 'range.setCells', sheet, range: 'A1:A2', cells },
  )
  expect(valuesOf(workbook)).toEqual({ A1: upper, A2: lower })
})

test('merged cells keep what they show when their first column or row goes', () => {
  const workbook = workbookOf({ C2: { value: 'Title', style: { font: { bold: true } } }, A5: '=A1', A1: 3 })
  // The text stands in C2, and both deletions take away the row or column of that corner: first C
  // and D, then row 2. The merged area is still there each time, so text and look have to pass to
  // its new first cell, which is C2 again at the end.
  change(
    workbook,
    { type: 'range.merge', sheet, range: 'C2:N3' },
    { type: 'column.delete', sheet, index: 2, count: 2 },
    { type: 'row.delete', sheet, index: 1, count: 1 },
  )
  const state = workbook.introduce().model.worksheets[0]!
  expect(state.cells.C2).toMatchObject({ value: 'Title', style: { font: { bold: true } } })
})

test('a title above all columns stays one when a column is copied below it, unless words come into it', () => {
  const workbook = workbookOf({ A1: 'Budget', A2: 'Item', C2: 'May', D2: 'June' })
  const copied = (sourceRange: string) => {
    change(workbook, { type: 'range.copy', sourceSheet: sheet, sourceRange, targetSheet: sheet, targetRange: 'D1' })
    return workbook.introduce().model.worksheets[0]!.merges
  }
  change(workbook, { type: 'range.merge', sheet, range: 'A1:F1' })
  // D1 lies inside the merged title. C1 is empty, so copying C1:C2 there brings nothing that the
  // title would hide, and the merge stays. The second copy puts a word into D1, which would be out
  // of sight, so the merge is given up. The list is evaluated in order, the empty copy first.
  expect([copied('C1:C2'), copied('A1:A2')]).toEqual([['A1:F1'], []])
})

test('references turn with rows that become columns', () => {
  const workbook = workbookOf({ H10: 2, H11: 3, H12: '=H10*H11+$A$1' })
  const copy = {
    type: 'range.copy',
    sourceSheet: sheet,
    sourceRange: 'H10:H12',
    targetSheet: sheet,
    targetRange: 'K10',
  } as const
  // Three cells of a column become three of a row. The references between them turn with them: two
  // and one rows above become two and one columns to the left. $A$1 is absolute and stays.
  change(workbook, { ...copy, transpose: true })
  expect(cellsOf(workbook)).toMatchObject({ K10: 2, L10: 3, M10: '=K10*L10+$A$1' })
})

test('a filter stays with its columns, and hides nothing once they are gone', () => {
  const workbook = workbookOf({ A1: 'Sum', B1: 'Count', A2: 10, B2: 1, A3: 20, B3: 5, F9: '=SUBTOTAL(9,A2:A3)' })
  const criteria = { conditions: [{ operator: 'greaterThan', value: 2 }] } as const
  const columns = () => workbook.introduce().model.worksheets[0]!.autoFilter!.columns
  // Column 1 of the filter is B, where 1 isn't greater than 2, so row 2 is hidden and F9 gives
  // just the 20 of A3. The total is there to show at every step whether rows are hidden, as it is
  // recalculated with them.
  change(workbook, { type: 'filter.apply', sheet, range: 'A1:B3', column: 1, criteria })
  expect(valuesOf(workbook)).toMatchObject({ F9: 20 })
  // Deleting the heading ends the filter, so both rows are shown and the sum, now in F8, is 30.
  change(workbook, { type: 'row.delete', sheet, index: 0, count: 1 })
  expect(workbook.introduce().model.worksheets[0]!.autoFilter).toBeUndefined()
  expect(valuesOf(workbook)).toMatchObject({ F8: 30 })
  workbook.undo()
  // Columns of a filter are known by their place, so the inserted column has to turn the key 1
  // into 2. Deleting that very column leaves a filter without conditions, which hides nothing.
  change(workbook, { type: 'column.insert', sheet, index: 1, count: 1 })
  expect(columns()).toEqual({ 2: criteria })
  change(workbook, { type: 'column.delete', sheet, index: 2, count: 1 })
  expect(columns()).toEqual({})
  expect(valuesOf(workbook)).toMatchObject({ F9: 30 })
})

test('of two tables with the same formula, only the one that loses a column of it breaks', () => {
  const workbook = workbookOf({
    A1: 'Item',
    B1: 'Price',
    C1: 'Twice',
    B2: 5,
    B6: 'Item',
    C6: 'Twice',
    D6: 'Price',
    D7: 7,
  })
  // The formula is written without an equals sign and without the name of a table. It means
  // whichever table the cell is in, so the same text refers to B2 in one and to D7 in the other.
  const double = (address: string) => ({ type: 'cell.set', sheet, address, cell: { formula: '[@Price]*2' } }) as const
  change(
    workbook,
    { type: 'table.create', sheet, range: 'A1:C2' },
    { type: 'table.create', sheet, range: 'B6:D7' },
    double('C2'),
    double('C7'),
  )
  expect(valuesOf(workbook)).toMatchObject({ C2: 10, C7: 14 })
  // Column B holds the prices of the first table but only the items of the second. So the first
  // formula must fail and the second, now in B7, must still give 14. Treating equal texts as one
  // formula would get one of the two wrong.
  change(workbook, { type: 'column.delete', sheet, index: 1, count: 1 })
  expect(valuesOf(workbook)).toMatchObject({ B2: '#REF!', B7: 14 })
})

test('copied parts of what a formula fills are values, and all of it with the formula is filled anew', () => {
  const workbook = workbookOf({ A1: '=SEQUENCE(4)' })
  const copy = (sourceRange: string, targetRange: string) =>
    change(workbook, { type: 'range.copy', sourceSheet: sheet, sourceRange, targetSheet: sheet, targetRange })
  // A2:A3 are filled from A1 and hold no formula, so their copy is the values 2 and 3. The copy of
  // A1:A4 includes the formula; it is entered once in E1 and fills the cells down to E4 itself.
  // Filling from such cells to the right gives values, too.
  copy('A2:A3', 'C1')
  copy('A1:A4', 'E1')
  change(workbook, { type: 'range.fill', sheet, sourceRange: 'A2:A3', targetRange: 'A2:B3' })
  expect(cellsOf(workbook)).toMatchObject({ B2: 2, B3: 3, C1: 2, C2: 3, E1: '=SEQUENCE(4)' })
  expect(valuesOf(workbook)).toMatchObject({ E1: 1, E4: 4 })
})

test('columns change places under a title that spans them', () => {
  const workbook = workbookOf({ A1: 'Title', A2: 'Item', B2: 'Net', C2: 'Due' }, {}, { merges: ['A1:C1'] })
  const move = (index: number, destination: number) =>
    change(workbook, { type: 'column.move', sheet, index, count: 1, destination })
  // The merged title belongs to the whole width and not to a column. The second move takes the
  // first column away, the one whose cell holds the text, and the title must still be in A1 and
  // span all three.
  move(2, 1)
  expect(cellsOf(workbook)).toEqual({ A1: 'Title', A2: 'Item', B2: 'Due', C2: 'Net' })
  move(0, 2)
  expect(cellsOf(workbook)).toEqual({ A1: 'Title', A2: 'Due', B2: 'Net', C2: 'Item' })
  expect(workbook.introduce().model.worksheets[0]!.merges).toEqual(['A1:C1'])
})

// The merged names Shell and Inside belong to groups of rows. A row that is moved takes on the
// group it lands in, so the merged areas change their sizes instead. With Heating gone, the second
// group has one row and needs no merge, and its name is just in A5. The text must survive even if
// the row that held it moves, as Roof does.
test.each([
  ['within its group', 0, 2, ['Floor', 'Doors', 'Roof', 'Heating', 'Paint'], ['A1:A3', 'A4:A5'], '=A1&A4'],
  ['to the beginning of its group', 2, 0, ['Doors', 'Roof', 'Floor', 'Heating', 'Paint'], ['A1:A3', 'A4:A5'], '=A1&A4'],
  ['into the group above', 3, 1, ['Roof', 'Heating', 'Floor', 'Doors', 'Paint'], ['A1:A4'], '=A1&A5'],
  ['into the group below', 0, 3, ['Floor', 'Doors', 'Heating', 'Roof', 'Paint'], ['A1:A2', 'A3:A5'], '=A1&A3'],
  ['out of all groups', 2, 4, ['Roof', 'Floor', 'Heating', 'Paint', 'Doors'], ['A1:A2', 'A3:A4'], '=A1&A3'],
])('a row goes %s, whose merged name stays beside the others', (_, index, destination, trades, merges, names) => {
  const phases = { A1: { value: 'Shell', style: { fill: '#FF0000' } }, A4: 'Inside', A6: 'Total', B6: '=A1&A4' }
  const rows = { B1: 'Roof', B2: 'Floor', B3: 'Doors', B4: 'Heating', B5: 'Paint' }
  const workbook = workbookOf({ ...phases, ...rows }, {}, { merges: ['A1:A3', 'A4:A5'] })
  change(workbook, { type: 'row.move', sheet, index, count: 1, destination })
  const cells = cellsOf(workbook)
  expect(['B1', 'B2', 'B3', 'B4', 'B5'].map((address) => cells[address])).toEqual(trades)
  expect(workbook.introduce().model.worksheets[0]!.merges).toEqual(merges)
  expect(cells.B6).toBe(names)
  expect(valuesOf(workbook).B6).toBe('ShellInside')
  // A row with a name of its own would lose it.
  expect(() => change(workbook, { type: 'row.move', sheet, index: 5, count: 1, destination: 1 })).toThrow('tear merged')
})

test('subtotals that leave out hidden rows follow as rows are hidden and groups are closed', () => {
  const workbook = workbookOf({ A1: 1, A2: 2, A3: 4, A4: '=SUBTOTAL(109,A1:A3)', B4: '=SUBTOTAL(9,A1:A3)' })
  const totals = () => [valuesOf(workbook)['A4'], valuesOf(workbook)['B4']]
  // Code 109 leaves out rows hidden by hand and 9 doesn't: with the 1 hidden they give 2 + 4 = 6
  // and 7. Closing the group hides the 2, which leaves 4. No cell changes in either step, so
  // recalculation has to be started by the rows being hidden.
  change(workbook, { type: 'row.visibility.set', sheet, index: 0, count: 1, hidden: true })
  expect(totals()).toEqual([6, 7])
  const group = { type: 'row.outline.group', sheet, index: 1, count: 1 } as const
  change(workbook, group, { type: 'row.outline.showLevel', sheet, level: 1 })
  expect(totals()).toEqual([4, 7])
  workbook.undo()
  expect(totals()).toEqual([6, 7])
})

test('formulas that count the sheets, or tell where one stands, follow as sheets come, go and move', () => {
  const workbook = workbookOf({ A1: '=SHEETS()', A2: '=SHEET("Other")' }, { Other: { A1: 1 } })
  const after = (...actions: Parameters<typeof change>[1][]) => {
    change(workbook, ...actions)
    return [valuesOf(workbook)['A1'], valuesOf(workbook)['A2']]
  }
  // The copy stands right behind the first sheet, so there are three sheets and Other is in third
  // place. Moving it to index 1 makes it the second, as SHEET counts from 1. The formulas name no
  // cell that changed.
  expect(after({ type: 'sheet.duplicate', sheet })).toEqual([3, 3])
  expect(after({ type: 'sheet.reorder', sheet: 'sheet-2', index: 1 })).toEqual([3, 2])
})

test('a spilling formula that goes with its row takes its values along', () => {
  const workbook = workbookOf({ A1: 1, B2: '=SEQUENCE(4)' })
  // The formula in B2 fills four cells. When its row is deleted, the three values below must go as
  // well and not stay as numbers without a source.
  change(workbook, { type: 'row.delete', sheet, index: 1, count: 1 })
  expect(cellsOf(workbook)).toEqual({ A1: 1 })
  workbook.undo()
  // Inserting or moving rows within the filled cells doesn't tear the result: it is filled again
  // from B2 without a gap.
  change(workbook, { type: 'row.insert', sheet, index: 2, count: 1 })
  expect(valuesOf(workbook)).toMatchObject({ B2: 1, B3: 2, B4: 3 })
  workbook.undo()
  change(workbook, { type: 'row.move', sheet, index: 3, count: 1, destination: 2 })
  expect(valuesOf(workbook)).toMatchObject({ B2: 1, B3: 2, B4: 3 })
  workbook.undo()
  const [copied, target] = [
    { sourceSheet: sheet, sourceRange: 'D1' },
    { targetSheet: sheet, targetRange: 'B4' },
  ]
  // The row inserted inside the filled range is used at once by a copied formula, =ROW(), which
  // gives 4 in B4. It stands in the way, so B2 shows #SPILL! and the other filled cells are empty.
  // Insertion and copy share a call, so the check has to come after both.
  change(workbook, { type: 'cell.set', sheet, address: 'D1', cell: { formula: '=ROW()' } })
  change(workbook, { type: 'row.insert', sheet, index: 3, count: 1 }, { type: 'range.copy', ...copied, ...target })
  expect(valuesOf(workbook)).toEqual({ A1: 1, B2: '#SPILL!', B4: 4, D1: 1 })
})

test('rows that are deleted together leave what deleting one after the other leaves', () => {
  const rows = Array.from({ length: 40 }, (_, row) => row + 1)
  const cells: Cells = {
    ...Object.fromEntries(
      rows.flatMap((row) => [
        [`A${row}`, row],
        [`B${row}`, `=A${row}*2+$A$9`],
      ]),
    ),
    ...Object.fromEntries(rows.slice(20).map((row) => [`D${row}`, row === 21 ? 'Head' : row])),
    F1: '=SUM(A3:A30)',
    F2: '=A12+A13',
    F3: '=SUM(A12:A13)',
    H12: 'merged',
  }
  // The deletions run from the bottom up, so that one doesn't shift the rows meant by those after
  // it. With cells, index 33 and count 2 become A34:B35, which closes the gap in the columns A and
  // B only.
  const deletions = (kind: 'rows' | 'cells') =>
    [
      [33, 2],
      [27, 1],
      [22, 3],
      [16, 1],
      [11, 2],
      [4, 1],
      [1, 1],
    ].map(([index, count]) =>
      kind === 'rows'
        ? ({ type: 'row.delete', sheet, index, count } as const)
        : ({ type: 'range.deleteCells', sheet, range: `A${index! + 1}:B${index! + count!}`, shift: 'up' } as const),
    )
  for (const kind of ['rows', 'cells'] as const) {
    // Two separate workbooks of equal content: one gets all deletions in a single call, the other
    // one by one. Table, merge, frozen rows, a height, a note and a rule are there because each
    // has rows of its own to adjust, and the second sheet reads the first from outside.
    const [together, apart] = [0, 1].map(() => {
      const workbook = workbookOf(cells, { Other: { A1: '=SUM(Sheet1!A5:A28)', A2: '=Sheet1!A17' } })
      const style = { fill: '#FF0000' }
      change(
        workbook,
        { type: 'table.create', sheet, range: 'D21:D40' },
        { type: 'range.merge', sheet, range: 'H12:H15' },
        { type: 'sheet.freezePanes.set', sheet, rows: 6, columns: 0 },
        { type: 'row.height.set', sheet, index: 29, count: 1, size: 40 },
        { type: 'note.set', sheet, address: 'A20', note: 'here' },
        {
          type: 'conditionalFormatting.add',
          sheet,
          ranges: ['A10:A30'],
          rule: { type: 'expression', formula: '=A10>$A$18', style },
        },
      )
      return workbook
    }) as [OpenWorkbook, OpenWorkbook]
    // The ids of rules are blanked before comparing, as they may differ between two workbooks that
    // are otherwise the same.
    const state = (workbook: OpenWorkbook) =>
      workbook.introduce().model.worksheets.map(({ conditionalFormatting, ...rest }) => ({
        ...rest,
        conditionalFormatting: conditionalFormatting.map((rule) => ({ ...rule, id: '' })),
      }))
    const before = state(together)
    change(together, ...deletions(kind))
    for (const action of deletions(kind)) change(apart, action)
    expect(state(together)).toEqual(state(apart))
    // All deletions of the single call are one step, so one undo has to bring the first state
    // back.
    together.undo()
    expect(state(together)).toEqual(before)
  }
})

test('formulas follow new values after rows came and went', () => {
  const workbook = workbookOf({ A2: 10, A3: 20, F9: '=SUM(A2:A3)' })
  const set = (address: string, value: number) =>
    change(workbook, { type: 'cell.set', sheet, address, cell: { value } })
  // The value is changed before, between and after the moves of rows, so what depends on what has
  // to move with them. After the deletion the cells are A1 and A2: 12 + 20 = 32. Five rows above
  // them put the same cell at A6, and 13 + 20 = 33 is in F13.
  set('A2', 11)
  change(workbook, { type: 'row.delete', sheet, index: 0, count: 1 })
  set('A1', 12)
  expect(valuesOf(workbook)).toMatchObject({ F8: 32 })
  change(workbook, { type: 'row.insert', sheet, index: 0, count: 5 })
  set('A6', 13)
  expect(valuesOf(workbook)).toMatchObject({ F13: 33 })
})

test('what was done on other sheets can be taken back after one that calculates with them is protected', () => {
  const workbook = workbookOf({ A1: 'Rate', A2: 5 }, { Overview: { A1: '=Sheet1!A2*2', A3: 1 } })
  const protect = { type: 'protection.sheet.set', sheet: 'sheet-2', options: {} } as const
  const own = { type: 'cell.set', sheet: 'sheet-2', address: 'A3', cell: { value: 2 } } as const
  // This step changes the sheet that is protected later. The two after it are about the first
  // sheet, and touch the second one only through its formula and result: 7 * 2 = 14.
  change(workbook, own)
  change(workbook, { type: 'row.insert', sheet, index: 1, count: 1 })
  change(workbook, { type: 'cell.set', sheet, address: 'A3', cell: { value: 7 } })
  change(workbook, protect)
  expect(valuesOf(workbook, 1)).toEqual({ A1: 14, A3: 2 })
  // The two steps on the first sheet are undone, and the formula on the protected one goes back to
  // A2 and 10. The older step would write to the protected sheet itself, so nothing more can be
  // undone and its 2 stays.
  workbook.undo()
  workbook.undo()
  expect([cellsOf(workbook, 1), valuesOf(workbook, 1)]).toEqual([
    { A1: '=Sheet1!A2*2', A3: 2 },
    { A1: 10, A3: 2 },
  ])
  expect(workbook.state.canUndo).toBe(false)
})

test('a protected sheet that was deleted and came back can be deleted again, unless it is protected anew', () => {
  const workbook = workbookOf({ A1: 1 }, { Rates: { A1: 2 } })
  const protect = { type: 'protection.sheet.set', sheet: 'sheet-2', options: {} } as const
  const names = () => workbook.introduce().model.worksheets.map(({ name }) => name)
  change(workbook, protect)
  change(workbook, { type: 'sheet.delete', sheet: 'sheet-2' })
  // Undo brings the sheet back with its protection, and redo may delete it again, since the
  // deletion was allowed in that same state.
  workbook.undo()
  workbook.redo()
  expect(names()).toEqual(['Sheet1'])
  workbook.undo()
  // Protection is lifted and set anew after the undo. The sheet looks the same, but it is no
  // longer the protection under which it was deleted, so redo must leave it in place.
  change(workbook, { type: 'protection.sheet.clear', sheet: 'sheet-2' })
  change(workbook, protect)
  workbook.redo()
  expect(names()).toEqual(['Sheet1', 'Rates'])
})

test('sorted rows go on reading the same cells of other sheets', () => {
  const workbook = workbookOf(
    {
      A1: 'Garden',
      B1: '=Other!B9',
      C1: '=B1*2+Sheet1!B1',
      A2: 'Desk',
      B2: '=SUM(Other!B2:B$3)',
      C2: '=B2*2+Sheet1!B2',
    },
    { Other: { B2: 1, B3: 2, B9: 70 } },
  )
  // The rows change places. References to Other keep their cells, even the relative ones, while
  // those to the row itself follow it, also when they spell out Sheet1. Desk gives 1 + 2 = 3 and 3
  // * 2 + 3 = 9; Garden gives 70 * 2 + 70 = 210.
  change(workbook, { type: 'range.sort', sheet, range: 'A1:C2', keys: [{ column: 0, direction: 'ascending' }] })
  expect(cellsOf(workbook)).toMatchObject({ B1: '=SUM(Other!B2:B$3)', C1: '=B1*2+Sheet1!B1', B2: '=Other!B9' })
  expect(valuesOf(workbook)).toMatchObject({ A1: 'Desk', C1: 9, A2: 'Garden', C2: 210 })
})

// The formula counts the different receipts of a name: 1 for a, 2 for b and 3 for c. It is built
// from functions that give arrays but ends in one number, so it fills no other cells. It must not
// be treated like a spilling formula, which couldn't be sorted or stand in a table.
test('a list with formulas that make one number of arrays is sorted and becomes a table', () => {
  const rows = ['b', 'a', 'c'].flatMap((name, index) => [
    [`A${index + 2}`, name],
    [`B${index + 2}`, `=ROWS(UNIQUE(FILTER(E$2:E$7,D$2:D$7=A${index + 2})))`],
  ])
  const till = ['a', 'b', 'b', 'c', 'c', 'c'].flatMap((name, index) => [
    [`D${index + 2}`, name],
    [`E${index + 2}`, index],
  ])
  const workbook = workbookOf({ A1: 'Name', B1: 'Receipts', ...Object.fromEntries([...rows, ...till]) })
  change(workbook, { type: 'range.sort', sheet, range: 'A2:B4', keys: [{ column: 1, direction: 'descending' }] })
  change(workbook, { type: 'table.create', sheet, range: 'A1:B4' })
  // The first receipt passes from a to c, so c has 4 in B2. This shows that the sorted formulas
  // still follow the list beside them. No result is compared for a, which has no receipt left.
  change(workbook, { type: 'cell.set', sheet, address: 'D2', cell: { value: 'c' } })
  expect(valuesOf(workbook)).toMatchObject({ A2: 'c', B2: 4, A3: 'b', B3: 2, A4: 'a' })
  expect(cellsOf(workbook).B3).toBe('=ROWS(UNIQUE(FILTER(E$2:E$7,D$2:D$7=A3)))')
})

test('what would leave rows hidden, tables over each other or half an array is refused', () => {
  const array = { formula: '=E1:E2*2', formulaType: 'array', formulaRange: 'G1:G2' } as const
  const workbook = workbookOf({ A1: 'a', A2: 1, A3: 2, C1: 'c', C2: 3, E1: 5, E2: 6, G1: array })
  change(workbook, { type: 'table.create', sheet, range: 'A1:A3' }, { type: 'table.create', sheet, range: 'C1:C2' })
  const move = (sourceRange: string, targetAddress: string) =>
    ({ type: 'range.move', sourceSheet: sheet, sourceRange, targetSheet: sheet, targetAddress }) as const
  const before = workbook.introduce().model
  // A filter across both tables, a table moved onto another, a cell moved into an array, and a row
  // inserted through G1:G2, which one formula fills. All are refused, and the whole model is
  // compared afterwards, not only the cells.
  for (const [action, reason] of [
    [{ type: 'filter.apply', sheet, range: 'A2:C9', column: 0, criteria: { values: ['1'] } }, /overlaps the table/],
    [move('C1:C2', 'A3'), /overlaps the table/],
    [move('E1', 'G2'), /part of an array/],
    [{ type: 'row.insert', sheet, index: 1, count: 1 }, /The cells G1:G2 are filled together/],
  ] as const)
    expect(() => change(workbook, action)).toThrow(reason)
  expect(workbook.introduce().model).toEqual(before)
})

test('a filter shows the buttons of its table, which the file needs to know it', () => {
  const workbook = workbookOf({ A1: 'a', A2: 1, A3: 2, C1: 'c', C2: 1 })
  // Buttons are switched off for both tables, then a filter is applied to the first. That has to
  // switch its buttons on again, while the second table stays without them. The rows that the
  // filter hides must come back from the file as its own and not as hidden by hand, so hiddenRows
  // is empty.
  change(
    workbook,
    { type: 'table.create', sheet, range: 'A1:A3', options: { name: 'First' } },
    { type: 'table.create', sheet, range: 'C1:C2', options: { name: 'Other' } },
    { type: 'table.update', table: 'First', patch: { filterButtons: false } },
    { type: 'table.update', table: 'Other', patch: { filterButtons: false } },
    { type: 'filter.apply', sheet, range: 'A1:A3', column: 0, criteria: { values: ['1'] } },
  )
  const saved = OpenWorkbook.open(workbook.save(), CLOCK)
  const { tables, hiddenRows } = saved.introduce().model.worksheets[0]!
  expect([tables?.map(({ hidesFilter }) => hidesFilter === true), hiddenRows]).toEqual([[false, true], []])
})

test.each([
  {
    fillGradient: {
      type: 'linear',
      degree: 90,
      stops: ['#112233', '#FFEEDD'].map((color, position) => ({ position, color })),
    },
  },
  {
    opacity: 0.5,
    fillGradient: { type: 'path', stops: ['#112233', '#FFEEDD'].map((color, position) => ({ position, color })) },
  },
  { lineCap: 'round', lineJoin: 'bevel' },
  { lineCap: 'square', lineJoin: 'round' },
] as const)('a shape keeps its look in the file, given at first or later: %o', (style) => {
  const workbook = workbookOf({})
  const drawings = (one = workbook) => one.introduce().model.worksheets[0]!.drawings.map((drawing) => drawing.style)
  // The first shape gets the style when it is made. The second has none and gets it only after the
  // workbook was saved and opened, so that changing a shape that came from a file is covered as
  // well.
  change(workbook, { type: 'drawing.shape.add', sheet, options: { style } }, { type: 'drawing.shape.add', sheet })
  const saved = OpenWorkbook.open(workbook.save(), CLOCK)
  const drawing = saved.introduce().model.worksheets[0]!.drawings[1]!.id
  change(saved, { type: 'drawing.update', sheet, drawing, patch: { style } })
  expect(drawings(OpenWorkbook.open(saved.save(), CLOCK))).toMatchObject([style, style])
})

test('a name for cells without a sheet means those of the sheet on show, wherever it is used', () => {
  const workbook = workbookOf({ A1: 1, A2: 2, F9: 0 }, { 'Other one': {} })
  // The formula of the name has no sheet and relative references. Taken literally, it would mean
  // other cells from F9 than from C3 on the second sheet. It is fixed to the first sheet with
  // absolute addresses, so both sums give 1 + 2 = 3.
  change(
    workbook,
    { type: 'name.define', name: 'Ages', formula: '=A1:A2' },
    { type: 'cell.set', sheet, address: 'F9', cell: { formula: '=SUM(Ages)' } },
    { type: 'cell.set', sheet: 'sheet-2', address: 'C3', cell: { formula: '=SUM(Ages)' } },
  )
  const { worksheets, definedNames } = OpenWorkbook.open(workbook.save(), CLOCK).introduce().model
  expect(definedNames[0]!.formula).toBe('=Sheet1!$A$1:$A$2')
  expect([worksheets[0]!.cells.F9!.cachedValue, worksheets[1]!.cells.C3!.cachedValue]).toEqual([3, 3])
})

test('a pivot table keeps a number format that nothing in its file had', () => {
  const workbook = workbookOf({ A1: 'City', B1: 'Age', A2: 'Rome', B2: 30, A3: 'Oslo', B3: 40 })
  // No cell of the source uses this format, so the file would have no entry for it unless saving
  // the pivot table adds one.
  const valueFields = [{ sourceColumn: 'Age', aggregation: 'sum', numberFormat: '0.0 "y"' }] as const
  const place = { sourceSheet: sheet, sourceRange: 'A1:B3', destinationSheet: sheet, destinationAddress: 'E1' }
  change(workbook, { type: 'pivot.create', ...place, options: { rowFields: ['City'], valueFields } })
  const [pivot] = OpenWorkbook.open(workbook.save(), CLOCK).introduce().model.worksheets[0]!.pivotTables
  expect(pivot!.valueFields).toMatchObject(valueFields)
})

test('a cropped picture stays so when it is made paler, and another one in its place is seen whole', () => {
  const data = 'data:image/png;base64,iVBORw0KGgo='
  const workbook = workbookOf({})
  const style = { crop: { left: 0.5, bottom: 0.25 } }
  change(workbook, { type: 'drawing.image.add', sheet, data, options: { name: 'Map', style } })
  const saved = OpenWorkbook.open(workbook.save(), CLOCK)
  const drawings = (one = saved) => one.introduce().model.worksheets[0]!.drawings.map((drawing) => drawing.style)
  // The patch names the opacity alone, so the crop that came from the file has to be kept and not
  // reset.
  change(saved, { type: 'drawing.update', sheet, drawing: 'Map', patch: { style: { opacity: 0.5 } } })
  expect(drawings(OpenWorkbook.open(saved.save(), CLOCK))).toEqual([{ ...style, opacity: 0.5 }])
  // Other picture data comes in. The crop was chosen for the old picture and is dropped, while the
  // opacity is a look that any picture can have, and stays.
  change(saved, { type: 'drawing.update', sheet, drawing: 'Map', patch: { data: `${data.slice(0, -1)}AAAA` } })
  expect(drawings(OpenWorkbook.open(saved.save(), CLOCK))).toEqual([{ opacity: 0.5 }])
})

test('a pattern that is given no colour is still one when the workbook is opened again', () => {
  const workbook = workbookOf({ A1: 'x' })
  // Just the type is given. A pattern without colours must still be written to the file and not be
  // taken for no fill at all.
  change(workbook, { type: 'range.format', sheet, range: 'A1', style: { fillPattern: { type: 'lightGray' } } })
  const { cells } = OpenWorkbook.open(workbook.save(), CLOCK).introduce().model.worksheets[0]!
  expect(cells.A1?.style?.fillPattern?.type).toBe('lightGray')
})

test('months over a list stay months when it becomes a table, and when one is added', () => {
  const month = (value: number) => ({ value, style: { numberFormat: 'mmm yy' } })
  const workbook = workbookOf({ A1: 'Rent', A2: 'Ann', B2: 1, B1: month(46023) })
  const first: SpreadsheetAction = { type: 'table.create', sheet, range: 'A1:B2', options: { name: 'Rents' } }
  // Headings of tables are texts. The date in B1 turns into what it showed, Jan 26, when the table
  // is made, and the one typed beside it does the same as it adds a column. Kept as numbers, the
  // headings would read 46023 and 46054.
  change(workbook, first, { type: 'cell.set', sheet, address: 'C1', cell: month(46054), validateInput: true })
  const { tables, cells } = workbook.introduce().model.worksheets[0]!
  expect(tables[0]!.columns.map(({ name }) => name)).toEqual(['Rent', 'Jan 26', 'Feb 26'])
  expect([cells.B1!.value, cells.C1!.value]).toEqual(['Jan 26', 'Feb 26'])
})

test('the first row of a list without headers is shown again when its filter is cleared in the saved file', () => {
  const made = workbookOf({ A1: 1, A2: 5, A3: 7 })
  const criteria = { conditions: [{ operator: 'greaterThan', value: 4 }] } as const
  // Without a header row 1 is data and is hidden, as 1 isn't greater than 4. The file has to keep
  // the fact that there is no header: otherwise clearing the filter after opening would start at
  // row 2 and leave the first row hidden.
  change(made, { type: 'filter.apply', sheet, range: 'A1:A3', column: 0, criteria, hasHeader: false })
  const workbook = OpenWorkbook.open(made.save(), CLOCK)
  change(workbook, { type: 'filter.clear', sheet, range: 'A1:A3' })
  const [state] = OpenWorkbook.open(workbook.save(), CLOCK).introduce().model.worksheets
  expect(state).toMatchObject({ hiddenRows: [], autoFilter: { hasHeader: false } })
})

test('subtotals of columns beside a filtered list count its shown rows, and all once its filter is smaller', () => {
  const cells = { A1: 'Town', A2: 'Ulm', A3: 'Bern', A4: 'Ulm', E2: 1, E3: 2, E4: 4, G9: '=SUBTOTAL(109,E2:E4)' }
  const workbook = workbookOf(cells)
  change(workbook, { type: 'filter.apply', sheet, range: 'A1:A4', column: 0, criteria: { values: ['Ulm'] } })
  // A filter hides whole rows, so column E counts as well: rows 2 and 4 are shown, 1 + 4 = 5.
  expect(valuesOf(workbook).G9).toBe(5)
  // The table takes over the filter with its own smaller range A1:A2. Row 3 is out of it and shown
  // again, which changes the sum to 1 + 2 + 4 = 7, though no cell of column E was touched.
  change(workbook, { type: 'table.create', sheet, range: 'A1:A2' })
  expect(valuesOf(workbook).G9).toBe(7)
})

test.each<[string, Partial<SpreadsheetAction>, string]>([
  ['a column comes between', { type: 'column.insert', sheet, index: 1, count: 1 }, 'E'],
  ['their sheet gets another name', { type: 'sheet.rename', sheet, name: 'Cash' }, 'D'],
])('formulas stay whole when %s, although the same one was copied to where its cells are missing', (_, action, at) => {
  const workbook = workbookOf({ A3: 1, A4: 2, A5: 4, D2: 10, D3: '=D2+A3' })
  // D3 to D5 have the same formula in relative terms, giving 11, 13 and 17. The copy in D1 is the
  // same one again, but would need a row above the first, so its first reference is lost.
  change(workbook, { type: 'range.fill', sheet, sourceRange: 'D3', targetRange: 'D3:D5' })
  change(workbook, { type: 'range.copy', sourceSheet: sheet, sourceRange: 'D3', targetSheet: sheet, targetRange: 'D1' })
  // The formulas alike are rewritten now, because a column comes in or the sheet is renamed. The
  // broken one in row 1 must not spread its #REF! to the others, which keep their own references
  // and the 17.
  change(workbook, action)
  expect(cellsOf(workbook)).toMatchObject({ [`${at}1`]: '=#REF!+A1', [`${at}4`]: `=${at}3+A4` })
  expect(valuesOf(workbook)).toMatchObject({ [`${at}5`]: 17 })
})
