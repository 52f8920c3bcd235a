/*
 * Tests the logic behind the editor's commands without a mounted editor: number formats, filling,
 * sums, sorting, finding lists and their headings, page breaks, notes and cell styles. Sessions
 * are made from maps of addresses to values. Where a command expects an editor, a plain object
 * with shallow refs takes its place, and the actions go back into the session or, in `sumsIn`,
 * into a record of formulas. Some lists between the tests are used by more than one of them, so
 * changing such a list can move expectations further down.
 */
import { expect, test } from 'vitest'
import { shallowRef } from 'vue'
import { parseTabSeparatedText, tabSeparatedField } from '@/graphics/payloads'
import { stepFormatDecimals } from '@/text/numbers'
import { fillTarget, lastRowBeside } from '../grid/fill-handle'
import {
  cellAt,
  cellStyleAt,
  createDefaultWorkbookState,
  formatRangeAddress,
  parseRangeAddress,
  plainCellValue,
  type SpreadsheetAction,
} from '../../session'
import { sessionOf } from '../../session/session.fixture'
import { adjacentAnnotation, annotationAddresses } from './annotations'
import { applyCellStyleActions, BUILTIN_CELL_STYLES, offeredCellStyles } from './cell-styles'
import { findDataRegion, findList, looksLikeHeader, useDataCommands } from './data-commands'
import { moneyCode } from './format-commands'
import { withRoomFor } from '../workbook-binding'
import { pageBreakActions } from './page-commands'
import { pivotSorting } from './pivot-sorting'

// `General` says nothing about decimals, so they are counted in the shown text: `3.5` has one, and
// one more gives `0.00`. `undefined` means that there is no step to take, as for a text, a date or
// a number without decimals to lose. Zeros within quotation marks are plain text and stay as they
// are.
test.each([
  ['General', 1, '3.5', '0.00'],
  ['General', -1, '3.5', '0'],
  ['General', -1, '3', undefined],
  ['General', 1, 'text', undefined],
  ['0%', 1, '', '0.0%'],
  ['#,##0.0', -1, '', '#,##0'],
  ['#,##0.00_);[Red]\\(#,##0.00\\)', 1, '', '#,##0.000_);[Red]\\(#,##0.000\\)'],
  ['"No. 0"0.0', 1, '', '"No. 0"0.00'],
  ['0.00E+00', -1, '', '0.0E+00'],
  ['0', -1, '', undefined],
  ['m/d/yyyy', 1, '', undefined],
] as const)('decimal places of %s, %i more', (code, step, shown, expected) => {
  expect(stepFormatDecimals(code, step, shown)).toBe(expected)
})

// The source grows along one axis until it reaches the cell: B2:C3 goes down to row 6 for B6 and
// up to row 1 for C1. A cell within the source leaves it unchanged.
test.each([
  ['B2:C3', 'B6', 'B2:C6'],
  ['B2:C3', 'F3', 'B2:F3'],
  ['B2:C3', 'A2', 'A2:C3'],
  ['B2:C3', 'C1', 'B1:C3'],
  ['B2:C3', 'C2', 'B2:C3'],
])('a pull of %s towards %s fills %s', (source, cell, filled) => {
  expect(formatRangeAddress(fillTarget(parseRangeAddress(source), parseRangeAddress(cell).start))).toBe(filled)
})

test('a formula is filled down as far as the data beside it, over gaps in the next column, and not over a sum', () => {
  // The fill starts from C1. Column B is blank in rows 2 and 3, so only column A shows that the
  // data goes on to row 4.
  const data = { A1: 1, A2: 2, A3: 3, A4: 4, B1: 'x', B4: 'y', C1: 7 }
  // `lastRowBeside` counts rows from zero; adding 1 gives the row numbers that addresses have.
  const last = (more: object) => {
    const [sheet] = sessionOf({ ...data, ...more }).getSnapshot().workbook.worksheets
    return lastRowBeside(sheet!, parseRangeAddress('C1')) + 1
  }
  // The 10 in C4 stops the second fill above it. In the third, C2 and C3 are taken and C4 is
  // blank, and the fill ends with the taken cells at row 3, although column A goes on.
  expect([last({}), last({ C4: 10 }), last({ C2: 1, C3: 1 })]).toEqual([4, 3, 3])
  // Formulas are written anew over those that show nothing, too.
  const blank = { formula: '=B2', cachedValue: '' }
  expect(last({ C2: blank, C3: 1, C4: blank })).toBe(4)
  // Nor over a total or its name where the formulas above it are written anew.
  const anew = { C2: { formula: '=A2*2' }, C3: { formula: '=A3*2' } }
  // The formulas in C2 and C3 are the same in both, so C4 decides: a SUM over the cells above ends
  // the fill at 3, while `=A4*2` is one more of its kind and gives 4.
  expect([last({ ...anew, C4: { formula: '=SUM(C1:C3)' } }), last({ ...anew, C4: { formula: '=A4*2' } })]).toEqual([
    3, 4,
  ])
  // A text below numbers ends the fill at 3. Below other texts it is just another value, so `d` is
  // included.
  expect([last({ C2: 8, C3: 9, C4: 'Total' }), last({ C2: 'b', C3: 'c', C4: 'd' })]).toEqual([3, 4])
  // A number isn't repeated beside the totals of others, where a formula gives one, too.
  const totals = { A5: 'Total', B5: { formula: '=SUM(B1:B4)' } }
  // Row 5 holds totals in A and B. The plain 7 in C1 stops at row 4, but `=A1*2` also makes sense
  // beside the totals and reaches row 5.
  expect([last(totals), last({ ...totals, C1: { formula: '=A1*2' } })]).toEqual([4, 5])
  // A formula that gives a text, here `few`, stops above the totals as a number does.
  expect(last({ ...totals, C1: { formula: '=IF(A1>2,"many","few")', cachedValue: 'few' } })).toBe(4)
  // Column B is filled down to row 5 here, but its last cell is only the word `Total`, so the fill
  // still ends at 4.
  expect(last({ B2: 'y', B3: 'y', B5: 'Total' })).toBe(4)
  const [filtered] = sessionOf({ ...data, C2: 1, C4: 10 }).getSnapshot().workbook.worksheets
  // The third argument holds rows counted from zero, so `[1]` is row 2. The value in C2 then
  // doesn't end the fill, while the 10 in C4 still does, which leaves row 3.
  expect(lastRowBeside(filtered!, parseRangeAddress('C1'), [1]) + 1).toBe(3)
})

// The place of the sign, the decimals and the form of negative amounts follow the region:
// parentheses for dollars, a minus for the others, and no decimals for yen.
test.each([
  ['en-US', '"$"#,##0.00_);[Red]\\("$"#,##0.00\\)'],
  ['en-GB', '"£"#,##0.00;[Red]-"£"#,##0.00'],
  ['de-DE', '#,##0.00" €";[Red]-#,##0.00" €"'],
  ['ja-JP', '"￥"#,##0;[Red]-"￥"#,##0'],
])('money in %s has the sign of the region', (locale, code) => expect(moneyCode(locale)).toBe(code))

test('tab-separated texts keep tabs, breaks and quotation marks inside of cells', () => {
  // The cells contain the very characters that part cells and rows, so the texts survive the way
  // there and back only if the fields are quoted.
  const rows = [
    ['a', 'b\tc'],
    ['d\ne', 'say "f"'],
  ]
  const text = rows.map((row) => row.map(tabSeparatedField).join('\t')).join('\r\n')
  // The line end after the last row must not turn into an additional empty row.
  expect(parseTabSeparatedText(`${text}\r\n`)).toEqual(rows)
  // A quotation mark within a field is an ordinary character. Read as an opening one, it would
  // swallow the tab.
  expect(parseTabSeparatedText('5" pipe\tx')).toEqual([['5" pipe', 'x']])
})

test('an empty cell has the look that what is typed there gets', () => {
  const workbook = createDefaultWorkbookState('Book')
  // Column styles are keyed from zero, so 1 is column B. A1 falls back to the default font of size
  // 12, while B1 gets the style of its column with nothing of the default mixed in.
  const sheet = { ...workbook.worksheets[0]!, columnStyles: { 1: { font: { bold: true } } } }
  expect(cellStyleAt(workbook, sheet, 0, 0)?.font?.size).toBe(12)
  expect(cellStyleAt(workbook, sheet, 0, 1)).toEqual({ font: { bold: true } })
})

test('the grid reaches as far as the active cell, with some room, and fills the window', () => {
  const sheet = createDefaultWorkbookState('Book').worksheets[0]!
  const sizeAt = (activeCell: string, least = sheet) => {
    const selection = { sheetId: sheet.id, range: activeCell, activeCell }
    const { rowCount, columnCount } = withRoomFor(sheet, selection, undefined, least)
    return [rowCount, columnCount]
  }
  // Room is added past the active cell: row 500 gives 550 rows and column Z, the 26th, gives 39
  // columns, while row 99 still fits into 100. XFD1048576 is the last cell that a sheet can have,
  // so nothing is added there. The fourth case keeps the 200 columns asked for, though A1 needs
  // none of them.
  expect(sizeAt('Z99')).toEqual([100, 39])
  expect(sizeAt('B500')).toEqual([550, 26])
  expect(sizeAt('XFD1048576')).toEqual([1_048_576, 16_384])
  expect(sizeAt('A1', { ...sheet, columnCount: 200 })).toEqual([100, 200])
})

/**
 * The list covers B2:C6. Its last row has an empty text in B6 and belongs to it through C6 alone;
 * E9 stands apart from the list.
 */
const sheet = sessionOf({
  B2: 'Item',
  C2: 'Price',
  B3: 'tea',
  C3: 3,
  B4: 'Tea',
  C4: 10,
  B5: 'rice',
  C5: 2,
  B6: '',
  C6: 1,
  E9: 1,
}).getSnapshot().workbook.worksheets[0]!

/**
 * Runs `aggregate` on one or more ranges, parted by blanks in `range`, and returns the formulas
 * that it would write, by address. The session itself stays without them. A filter is applied
 * before the snapshots are taken, so that the command sees which rows are hidden.
 */
function sumsIn(
  cells: Parameters<typeof sessionOf>[0],
  range: string,
  name = 'SUM',
  filter?: SpreadsheetAction,
): Record<string, string> {
  const session = sessionOf(cells)
  if (filter) session.apply({ actions: [filter] })
  const written: Record<string, string> = {}
  const workbook = {
    sheet: shallowRef(session.getSnapshot().workbook.worksheets[0]!),
    snapshot: shallowRef(session.getSnapshot()),
    session: shallowRef(session),
    // Only the address and the formula are kept. If two actions wrote to one cell, the later would
    // win.
    apply: (actions: readonly any[]) => actions.forEach(({ address, cell }) => (written[address] = cell.formula)),
  }
  const selection = { ranges: shallowRef(range.split(' ').map(parseRangeAddress)) }
  const isWritten = useDataCommands(workbook as never, selection as never).aggregate(name)
  // `aggregate` has to tell whether it wrote anything, so an expected `{}` also checks that it
  // returned `false`.
  expect(isWritten).toBe(Object.keys(written).length > 0)
  return written
}

test('sums in the totals row of a table are its own', () => {
  const session = sessionOf({ A1: 'Item', B1: 'Sold', C1: 'Costs', A2: 'a', B2: 1, C2: 4, A3: 'b', B3: 2, C3: 5 })
  session.apply({ actions: [{ type: 'table.create', sheet: 'sheet-1', range: 'A1:C3', options: { totalsRow: true } }] })
  // Read anew at each call, because the command changes the session after the first snapshot was
  // taken.
  const sheet = () => session.getSnapshot().workbook.worksheets[0]!
  const workbook = {
    sheet: shallowRef(sheet()),
    snapshot: shallowRef(session.getSnapshot()),
    session: shallowRef(session),
    apply: (actions: readonly SpreadsheetAction[]) => session.apply({ actions }),
  }
  // The totals row is added below A1:C3, so B4 is the total of `Sold`. There, the formula refers
  // to the column by name, and 101 is the SUBTOTAL code for an average without hidden rows.
  const selection = { ranges: shallowRef([parseRangeAddress('B4')]) }
  useDataCommands(workbook as never, selection as never).aggregate('AVERAGE')
  expect(cellAt(sheet().cells, 3, 1)).toMatchObject({ formula: '=SUBTOTAL(101,Table1[Sold])' })
})

test('columns that are still blank have their sums, too, those of texts and dates none', () => {
  // The columns differ on purpose: B and D hold numbers, C a date, E a text, and F has a heading
  // but no value yet.
  const roof = { A1: 'Work', B1: 'Net', C1: 'Paid on', D1: 'Paid', E1: 'Remark', F1: 'Fee', A2: 'Slates', B2: 9 }
  const bar = { A4: 'Pumps', B4: 2, A5: 'Floor', B5: 3 }
  const list = { ...roof, C2: { value: 46_023, style: { numberFormat: 'd mmm' } }, D2: 4, E2: 'late', ...bar }
  const totals = { B3: '=SUM(B2)', D3: '=SUM(D2)', F3: '=SUM(F2)' }
  // F is blank in rows 4 and 5 and gets its sum all the same. C and E get none, nor do G and H,
  // which have no heading.
  expect(sumsIn({ ...list, ...totals }, 'B6:H6')).toEqual({
    B6: '=SUM(B4:B5)',
    D6: '=SUM(D4:D5)',
    F6: '=SUM(F4:F5)',
  })
  // With B6 in place, row 7 adds up the subtotals in rows 3 and 6. D and F follow column B in
  // this, though D6 and F6 are still blank.
  expect(sumsIn({ ...list, ...totals, B6: '=SUM(B4:B5)' }, 'B7:H7')).toEqual({
    B7: '=SUM(B3,B6)',
    D7: '=SUM(D3,D6)',
    F7: '=SUM(F3,F6)',
  })
})

/**
 * A date is stored as a plain number. Only the number format tells this heading from an amount of
 * 46,023.
 */
const month = { value: 46_023, style: { numberFormat: 'mmm yyyy' } }
const ledger = { A1: 'Item', B1: month, C1: month, A2: 'a', B2: 1200, C2: 5, A3: 'b', B3: 80, C3: 7 }
// The selection decides where the sums go. A1:C3 has no blank cells, so they land in row 4 below
// it. B2:D3 takes in the blank column D, which gets a sum for each row. A1:D4 has both a blank row
// and a blank column, and its corner D4 adds up the new sums in B4:C4. For A2:B2 the next cell,
// C2, is taken, so the sum goes to D2.
test.each([
  ['B4', { B4: '=SUM(B2:B3)' }],
  ['A4:C4', { B4: '=SUM(B2:B3)', C4: '=SUM(C2:C3)' }],
  ['A4:Z4', { B4: '=SUM(B2:B3)', C4: '=SUM(C2:C3)' }],
  ['A1:C3', { B4: '=SUM(B2:B3)', C4: '=SUM(C2:C3)' }],
  ['B2:C4', { B4: '=SUM(B2:B3)', C4: '=SUM(C2:C3)' }],
  ['B2:D3', { D2: '=SUM(B2:C2)', D3: '=SUM(B3:C3)' }],
  ['A1:D4', { B4: '=SUM(B2:B3)', C4: '=SUM(C2:C3)', D2: '=SUM(B2:C2)', D3: '=SUM(B3:C3)', D4: '=SUM(B4:C4)' }],
  ['D2:D3', { D2: '=SUM(B2:C2)', D3: '=SUM(B3:C3)' }],
  ['B2:C2', { D2: '=SUM(B2:C2)' }],
  ['A2:B2', { D2: '=SUM(A2:B2)' }],
])('the sum over %s leaves out headings that are months', (range, sums) => {
  expect(sumsIn(ledger, range)).toEqual(sums)
})

test.each([
  ['A5:D5', { B5: '=SUM(B2:B4)', C5: '=SUM(C2:C4)', D5: '=SUM(D2:D4)' }],
  ['E2:E4', { E2: '=SUM(B2:D2)', E3: '=SUM(B3:D3)', E4: '=SUM(B4:D4)' }],
])('blank cells in a list shorten none of the sums in %s', (range, sums) => {
  // C3, B4 and D4 are blank. Going up from B5, the first cell is a gap already, yet the sum has to
  // cover rows 2 to 4.
  const list = { A1: 'Item', B1: 'Jan', C1: 'Feb', D1: 'Mar', A2: 'a', A3: 'b', A4: 'c' }
  expect(sumsIn({ ...list, B2: 1, C2: 2, D2: 3, B3: 4, D3: 5, C4: 6 }, range)).toEqual(sums)
})

test.each([
  ['SUM', 'B9', { B9: '=SUM(B2,B5,B8)' }],
  ['SUM', 'B9:C9', { B9: '=SUM(B2,B5,B8)', C9: '=SUM(C2,C5,C8)' }],
  ['AVERAGE', 'B9', { B9: '=AVERAGE(B3:B4,B6:B8)' }],
  ['SUM', 'B5', { B5: '=SUM(B3:B4)' }],
])('%s in %s counts nothing twice where sections have their totals in their headings', (name, range, sums) => {
  // The totals stand above their parts here: B2 adds up B3:B4. C2 is no sum itself but is worked
  // out from B2, so column C has to be treated like column B.
  const roof = { A2: 'Roof', B2: '=SUM(B3:B4)', C2: '=B2*2', A3: 'Slates', B3: 1, C3: 2, A4: 'Gutters', B4: 2, C4: 4 }
  const heating = {
    A5: 'Heating',
    B5: '=SUM(B6:B7)',
    C5: '=B5*2',
    A6: 'Boiler',
    B6: 3,
    C6: 6,
    A7: 'Pipes',
    B7: 4,
    C7: 8,
  }
  // SUM takes the section totals B2 and B5 and the single fee in B8. AVERAGE takes the items
  // instead and leaves both totals out, as they would distort the mean.
  const list = { A1: 'Work', B1: 'Quote', C1: 'Both years', ...roof, ...heating, A8: 'Fees', B8: 5, C8: 10 }
  // In the full list B5 holds the total of the second section, so the case that writes to B5 gets
  // the first section only.
  expect(sumsIn(range === 'B5' ? { ...roof, A1: 'Work' } : list, range, name)).toEqual(sums)
})

test('what can’t be calculated cuts no sum short', () => {
  // A3 is an error, neither a number nor a gap. Stopping there would leave out the 1 in A2.
  expect(sumsIn({ A1: 'Share', A2: 1, A3: '=1/0', A4: 3 }, 'A5')).toEqual({ A5: '=SUM(A2:A4)' })
  // B2 and B3 divide by A4, which is blank until its own sum is written. At the time of the
  // command they are errors, and B4 must have its sum nevertheless.
  expect(sumsIn({ A2: 1, A3: 2, B2: '=A2/A4', B3: '=A3/A4' }, 'A4:B4')).toEqual({
    A4: '=SUM(A2:A3)',
    B4: '=SUM(B2:B3)',
  })
})

test('below a filtered list, functions take what one sees', () => {
  const filter = {
    type: 'filter.apply',
    sheet: 'sheet-1',
    range: 'A1:B4',
    column: 0,
    criteria: { values: ['a'] },
  } as const
  const list = { A1: 'Item', B1: 'Sum', A2: 'a', B2: 1, A3: 'b', B3: 2, A4: 'a', B4: 3, C2: 4, D2: 5 }
  // 9 and 1 are the SUBTOTAL codes for SUM and AVERAGE, and SUBTOTAL passes over rows that a
  // filter hides. The sum in E2 runs along a single row, where a filter hides nothing, so it stays
  // a plain SUM.
  expect(sumsIn(list, 'B5', 'SUM', filter)).toEqual({ B5: '=SUBTOTAL(9,B2:B4)' })
  expect(sumsIn(list, 'B5', 'AVERAGE', filter)).toEqual({ B5: '=SUBTOTAL(1,B2:B4)' })
  expect(sumsIn(list, 'E2', 'SUM', filter)).toEqual({ E2: '=SUM(B2:D2)' })
  // The filter for `a` hides the total in row 4 as well. B2:B4 can therefore include it without
  // counting it twice.
  const totals = { ...list, A4: 'Total', B4: '=SUM(B2:B3)' }
  expect(sumsIn(totals, 'B6', 'SUM', filter)).toEqual({ B6: '=SUBTOTAL(9,B2:B4)' })
})

/**
 * The amounts in row 2 look like years as well, so the value alone can't tell a heading from a
 * number.
 */
const years = { B1: 2027, C1: 2026, B2: 2000, C2: 1999, B3: 5, C3: 6 }
const bold = { font: { bold: true } }
// Years side by side that differ by one are headings, such as 2027 and 2026, also with a `Share`
// between them, down a column, or again in row 5 above a second block. A single year needs another
// sign, here the bold type that it shares with `Costs`. With 2050 next to it, or with `Rent`
// beside it in plain type, 2027 is an amount, and the sum starts at B1.
test.each([
  ['B4', years, { B4: '=SUM(B2:B3)' }],
  ['B1:C3', years, { B4: '=SUM(B2:B3)', C4: '=SUM(C2:C3)' }],
  ['C2', { A2: 2026, A3: 2027, B2: 7 }, { C2: '=SUM(B2)' }],
  ['B4', { ...years, A1: 'Income', C1: 'Share', D1: 2026 }, { B4: '=SUM(B2:B3)' }],
  ['B7:C7', { ...years, B5: 2027, C5: 2026, B6: 7, C6: 8 }, { B7: '=SUM(B6)', C7: '=SUM(C6)' }],
  [
    'B4',
    { A1: { value: 'Costs', style: bold }, B1: { value: 2027, style: bold }, A2: 'Rent', B2: 2000, B3: 5 },
    { B4: '=SUM(B2:B3)' },
  ],
  // Numbers like others: below headings, without order, or alone.
  ['B4', { ...years, B1: 'North', C1: 'South' }, { B4: '=SUM(B2:B3)' }],
  ['B7', { B1: 'Plan', C1: 'Actual', B5: 2026, C5: 2027, B6: 1 }, { B7: '=SUM(B5:B6)' }],
  ['B4', { ...years, C1: 2050 }, { B4: '=SUM(B1:B3)' }],
  ['B4', { ...years, A1: 'Rent', C1: null }, { B4: '=SUM(B1:B3)' }],
])('the sum in %s leaves out headings that are years', (range, cells, sums) => {
  expect(sumsIn(cells as never, range)).toEqual(sums)
})

/**
 * Column B has a year as its heading and the columns after it have months, so its amounts are of
 * another kind than theirs.
 */
const budget = { A1: 'Item', B1: 2026, C1: 'Jan', D1: 'Feb', E1: 'Mar', A2: 'a', B2: 5, C2: 1, D2: 2, E2: 3, A3: 'b' }
// F2 adds C2:E2 and leaves the year in B out. In the third case, only `Jan` stands between the
// year and D2, and there B2 is added, too.
test.each([
  ['F2', budget, { F2: '=SUM(C2:E2)' }],
  ['F2:F3', { ...budget, B3: 4, D3: 1 }, { F2: '=SUM(C2:E2)', F3: '=SUM(C3:E3)' }],
  ['D2', { ...budget, D2: null, E1: null, E2: null }, { D2: '=SUM(B2:C2)' }],
  // What already adds up the other totals waits for them.
  [
    'B3:F3',
    { ...budget, F2: '=SUM(C2:E2)', F3: '=SUM(C3:E3)' },
    { B3: '=SUM(B2)', C3: '=SUM(C2)', D3: '=SUM(D2)', E3: '=SUM(E2)' },
  ],
  ['F2:F4', { ...budget, C3: 1, D3: 1, F4: '=SUM(F2:F3)' }, { F2: '=SUM(C2:E2)', F3: '=SUM(C3:E3)' }],
])('the sum in %s takes the months without last year', (range, cells, sums) => {
  expect(sumsIn(cells as never, range)).toEqual(sums)
})

/**
 * Two groups with the blank row 5 between them. The first has its subtotal in B4, the second has
 * none yet.
 */
const totals = { B2: 1, B3: 2, B4: '=SUM(B2:B3)', B6: 3, B7: 4 }
// A sum reaches up to the nearest subtotal and no further, so B8 takes B6:B7. Once both groups
// have a subtotal, B9 adds just B4 and B8, and the cell below that grand total takes B9 alone. For
// `B10 B4 B8` the outer sum is named first, and it still has to refer to the two that are written
// along with it. A SUM over other sheets is no subtotal of its column and is added like a number.
test.each([
  ['B8', totals, { B8: '=SUM(B6:B7)' }],
  ['B7', { ...totals, B5: 5, B7: null }, { B7: '=SUM(B5:B6)' }],
  ['B9', { ...totals, B8: '=SUM(B6:B7)' }, { B9: '=SUM(B4,B8)' }],
  ['B10 B4 B8', { ...totals, B4: null }, { B4: '=SUM(B2:B3)', B8: '=SUM(B6:B7)', B10: '=SUM(B4,B8)' }],
  ['B10', { ...totals, B8: '=SUM(B6:B7)', B9: '=SUM(B4,B8)' }, { B10: '=SUM(B9)' }],
  ['B5:B8', { ...totals, B5: 5, B8: '=SUM(B5:B7)' }, { B9: '=SUM(B8)' }],
  ['B2:B8', { ...totals, B5: 5 }, { B8: '=SUM(B5:B7)' }],
  ['F2', { B2: 1, C2: 2, D2: '=SUM(B2:C2)', E2: 3 }, { F2: '=SUM(E2)' }],
  ['C5', { C2: '=SUM(A2:B2)', C3: '=SUM(A3:B3)', C4: 5 }, { C5: '=SUM(C2:C4)' }],
  ['B4', { B2: '=SUM(Q1:Q4!B2)', B3: "='Q4'!B3" }, { B4: '=SUM(B2:B3)' }],
  // A further row of a list whose rows have their own sums, and the totals below it.
  ['D3', { B2: 1, C2: 2, D2: '=SUM(B2:C2)', B3: 3 }, { D3: '=SUM(B3:C3)' }],
  ['D3', { B2: 1, C2: 2, D2: '=SUM(B2:C2)', B3: '=SUM(B2)', C3: '=SUM(C2)' }, { D3: '=SUM(D2)' }],
  [
    'B5:D5',
    { B2: 1, B3: 2, B4: '=SUM(B2:B3)', C2: '=B2*2', C3: '=B3*2', C4: '=B4*2', D2: '=C2', D3: '=C3', D4: '=C4/$C$4' },
    { B5: '=SUM(B4)', C5: '=SUM(C4)', D5: '=SUM(D4)' },
  ],
])('the sum in %s counts nothing twice', (range, cells, sums) => {
  expect(sumsIn(cells as never, range)).toEqual(sums)
})

const twoGroups = { ...totals, B8: '=SUM(B6:B7)' }
// Gaps are bridged: B10 finds the subtotals over the blank B9. Results that don't fit the function
// are left out, so AVERAGE and MAX skip sums, and SUM skips an average. Two cases write nothing:
// in one the text `Costs` stands between B4 and the number, in the other six blank rows part B9
// from it.
test.each([
  ['SUM', 'B10', twoGroups, { B10: '=SUM(B4,B8)' }],
  ['SUM', 'B5', { B2: 1, B3: 2 }, { B5: '=SUM(B2:B4)' }],
  ['SUM', 'C4', { B2: 1, C2: 2, B4: '=SUM(B2:B3)' }, { C4: '=SUM(C2:C3)' }],
  ['SUM', 'C4:D4', { B2: 1, C2: 2, D2: 3, B4: '=SUM(B2:B3)' }, { C4: '=SUM(C2:C3)', D4: '=SUM(D2:D3)' }],
  ['SUM', 'F2:F3', { B2: 1, D2: 2, C3: 3 }, { F2: '=SUM(B2:E2)', F3: '=SUM(B3:E3)' }],
  ['SUM', 'D4', { A4: 1, B4: 2, D1: 3 }, { D4: '=SUM(D1:D3)' }],
  ['SUM', 'B4', { B1: 1, B2: 'Costs' }, {}],
  ['SUM', 'B9', { B2: 1 }, {}],
  ['AVERAGE', 'B5', totals, { B5: '=AVERAGE(B2:B3)' }],
  ['MAX', 'B5', { B2: 1, B3: '=SUBTOTAL(9,B1:B2)', B4: '=AVERAGE(B1:B2)' }, { B5: '=MAX(B1:B2)' }],
  ['SUM', 'B5', { B2: 1, B3: 2, B4: '=AVERAGE(B2:B3)' }, { B5: '=SUM(B2:B3)' }],
])('%s in %s finds its numbers beyond blank cells and other results', (name, range, cells, sums) => {
  expect(sumsIn(cells as never, range, name)).toEqual(sums)
})

// A single first cell counts on by 1, and two give the step: 5 and 3 go on with 1 and -1. Each
// column has its own step, so in A1:B4 column A counts by 1 and column B by 2.
test.each([
  [['A1:A4'], { A1: 1 }, [1, 2, 3, 4]],
  [['A1:A4'], { A1: 5, A2: 3 }, [5, 3, 1, -1]],
  [['A1:A4'], { A1: 'May' }, ['May', 'June', 'July', 'August']],
  [['A1:B4'], { A1: 1, B1: 2, B2: 4 }, [1, 2, 3, 4, 2, 4, 6, 8]],
  [['A1:A4', 'B1:B4'], { A1: 1, B1: 7 }, [1, 2, 3, 4, 7, 8, 9, 10]],
])('series in %j go on with their first cells', (areas, cells, expected) => {
  const session = sessionOf(cells)
  const workbook = {
    sheet: shallowRef(session.getSnapshot().workbook.worksheets[0]!),
    session: shallowRef(session),
    // The command hands its actions to `run` and not to `apply`, so the object has to offer that
    // one.
    run: (actions: never) => session.apply({ actions }),
  }
  const selection = { ranges: shallowRef(areas.map(parseRangeAddress)) }
  useDataCommands(workbook as never, selection as never).fillSeries()
  const [sheet] = session.getSnapshot().workbook.worksheets
  // Column A comes before column B to match the expected values; cases with column A alone compare
  // only the first four.
  const filled = ['A1', 'A2', 'A3', 'A4', 'B1', 'B2', 'B3', 'B4'].map((at) => plainCellValue(sheet!.cells[at]))
  expect(filled.slice(0, expected.length)).toEqual(expected)
})

// B2:B4 lacks the heading and grows to the whole list. A selection that begins in the heading row
// keeps its column, and a whole column is cut off at row 4, the last one filled.
test.each([
  ['B3', 'A1:B4'],
  ['B2:B4', 'A1:B4'],
  ['B1:B4', 'B1:B4'],
  ['B1:B1048576', 'B1:B4'],
])('a filter over %s covers %s', (selected, expected) => {
  const session = sessionOf({ A1: 'Site', B1: 'Sum', A2: 'Lido', B2: 7, A3: 'Quay', B3: 5, A4: 'Lido', B4: 9 })
  const workbook = {
    sheet: shallowRef(session.getSnapshot().workbook.worksheets[0]!),
    run: (actions: never) => session.apply({ actions }),
  }
  const range = parseRangeAddress(selected)
  const selection = { range: shallowRef(range), active: shallowRef(range.start) }
  useDataCommands(workbook as never, selection as never).toggleFilter()
  expect(session.getSnapshot().workbook.worksheets[0]!.autoFilter?.range).toBe(expected)
})

// The list B1:C2 has no headings. From A2 it is sorted by the nearest column, B, and from D2 by
// column C, where 5 comes before 7 and `Quay` stays first.
test.each([
  ['A2', ['Lido', 'Quay']],
  ['B2', ['Lido', 'Quay']],
  ['D2', ['Quay', 'Lido']],
])('a list sorted from %s, in it or right beside it, begins with %s', (cell, expected) => {
  const session = sessionOf({ B1: 'Quay', C1: 5, B2: 'Lido', C2: 7 })
  const workbook = {
    sheet: shallowRef(session.getSnapshot().workbook.worksheets[0]!),
    run: (actions: never) => session.apply({ actions }),
  }
  const range = parseRangeAddress(cell)
  const selection = { range: shallowRef(range), active: shallowRef(range.start) }
  useDataCommands(workbook as never, selection as never).sort('ascending')
  const { cells } = session.getSnapshot().workbook.worksheets[0]!
  expect([cells.B1!.value, cells.B2!.value]).toEqual(expected)
})

// The table covers F1:G4, with towns in F, amounts in G and the total in row 4. Column F sorts by
// name and G by amount, where Oslo has 3 and Bern 5, even from the total in G4. The 8 has to stay
// in G4 each time.
test.each([
  ['F2', 'ascending', ['Bern', 'Oslo']],
  ['F3', 'descending', ['Oslo', 'Bern']],
  ['G2', 'descending', ['Bern', 'Oslo']],
  ['G4', 'ascending', ['Oslo', 'Bern']],
] as const)('a pivot table sorted from %s, %s, begins with %s and keeps its total', (cell, direction, expected) => {
  const session = sessionOf({ A1: 'Town', B1: 'Sold', A2: 'Oslo', B2: 3, A3: 'Bern', B3: 5 })
  const [sourceSheet, destinationSheet] = ['sheet-1', 'sheet-1']
  const options = { rowFields: ['Town'], valueFields: ['Sold'] }
  const place = { sourceSheet, destinationSheet, sourceRange: 'A1:B3', destinationAddress: 'F1' }
  session.apply({ actions: [{ type: 'pivot.create', ...place, options }] })
  const sheetNow = () => session.getSnapshot().workbook.worksheets[0]!
  const workbook = {
    sheet: shallowRef(sheetNow()),
    session: shallowRef(session),
    run: (actions: never) => session.apply({ actions }),
  }
  const range = parseRangeAddress(cell)
  const selection = { range: shallowRef(range), active: shallowRef(range.start) }
  useDataCommands(workbook as never, selection as never).sort(direction)
  const { cells } = sheetNow()
  expect(['F2', 'F3', 'G4'].map((address) => cells[address]!.value)).toEqual([...expected, 8])
})

test('a pivot table is sorted by the column in which somebody stands', () => {
  const list = [
    ['Town', 'Kind', 'Sold'],
    ['Bern', 'Tea', 3],
    ['Oslo', 'Tea', 5],
    ['Bern', 'Pots', 9],
    ['Rome', 'Tea', 4],
  ]
  // Makes entries such as `['B2', 'Tea']` from the zero-based places in the list.
  const cells = list.flatMap((line, row) => line.map((value, column) => [`${'ABC'[column]}${row + 1}`, value]))
  const session = sessionOf(Object.fromEntries(cells))
  const options = { rowFields: ['Town'], columnFields: ['Kind'], valueFields: ['Sold'] }
  const place = { sourceSheet: 'sheet-1', destinationSheet: 'sheet-1', sourceRange: 'A1:C5', destinationAddress: 'F1' }
  session.apply({ actions: [{ type: 'pivot.create', ...place, options }] })
  const sortedAt = (address: string) => {
    // Fetched again for every call, because each sorting changes the table and the next one starts
    // from it.
    const [table] = session.getSnapshot().workbook.worksheets[0]!.pivotTables
    const sorting = pivotSorting(session.view, table!, parseRangeAddress(address).start, 'descending')
    session.apply({ actions: [sorting!] })
    const { cells: now } = session.getSnapshot().workbook.worksheets[0]!
    return ['F3', 'F4', 'F5'].map((one) => now[one]!.value)
  }
  expect(['H3', 'I4', 'F5'].map(sortedAt)).toEqual([
    ['Oslo', 'Rome', 'Bern'],
    ['Bern', 'Oslo', 'Rome'],
    ['Rome', 'Oslo', 'Bern'],
  ])
})

test('the data around a cell ends at empty rows and columns', () => {
  const region = findDataRegion(sheet, parseRangeAddress('C4'))
  const around = (cell: string) => formatRangeAddress(findDataRegion(sheet, parseRangeAddress(cell)))
  // D3 lies beside the list, and D7 and A1 touch its corners, so all three find it. H12 touches
  // nothing and stays a region of its own.
  expect(['C4', 'D3', 'D7', 'A1', 'H12'].map(around)).toEqual(['B2:C6', 'B2:C6', 'B2:C6', 'B2:C6', 'H12'])
  // A filter over column B alone must not narrow the region to that column.
  const filtered = { ...sheet, autoFilter: { range: 'B2:B6', columns: {} } }
  expect(findDataRegion(filtered, parseRangeAddress('B4'))).toEqual(region)
  expect(looksLikeHeader(sheet, region)).toBe(true)
  expect(looksLikeHeader(sheet, parseRangeAddress('B3:B5'))).toBe(false)
  // Column A holds nothing but texts, so the kinds of values give no hint. `Town` occurs once,
  // whereas `Oslo` in A2 comes back in A4.
  const { worksheets } = sessionOf({ A1: 'Town', A2: 'Oslo', A3: 'Rome', A4: 'Oslo', B1: 'x' }).getSnapshot().workbook
  const isHeader = (range: string) => looksLikeHeader(worksheets[0]!, parseRangeAddress(range))
  expect([isHeader('A1:A4'), isHeader('A2:A4')]).toEqual([true, false])
})

// Several cases differ in one point only. The same names have headings in A1:B3 and none in A2:B3.
// Months over amounts are headings, but dates below each other beside towns are values. A column
// without a name, such as the one with `late`, doesn't keep the first row from being headings.
test.each([
  ['names and towns', { A1: 'Name', B1: 'Town', A2: 'Mia', B2: 'Kiel', A3: 'Ben', B3: 'Bonn' }, 'A1:B3', true],
  ['some rows of them', { A1: 'Name', B1: 'Town', A2: 'Mia', B2: 'Kiel', A3: 'Ben', B3: 'Bonn' }, 'A2:B3', false],
  ['years', { A1: 'Town', B1: 2026, C1: 2027, D1: 'Change', A2: 'Kiel', B2: 7, C2: 9, D2: 2 }, 'A1:D2', true],
  ['months', { A1: 'Town', B1: month, C1: month, A2: 'Kiel', B2: 7, C2: 9 }, 'A1:C2', true],
  ['days in a column', { A1: 'Kiel', B1: month, A2: 'Bonn', B2: month }, 'A1:B2', false],
  ['months over costs', { B1: 'Jan', C1: 'Feb', A2: 'Rent', B2: 9, C2: 9, A3: 'Gas', B3: 7, C3: 3 }, 'A1:C3', true],
  ['years over costs', { B1: 2026, C1: 2027, A2: 'Rent', B2: 9, C2: 9, A3: 'Gas', B3: 7, C3: 3 }, 'A1:C3', true],
  ['notes without a name', { A1: 'Name', B1: 'Sum', A2: 'Mia', B2: 7, C2: 'late', A3: 'Ben', B3: 5 }, 'A1:C3', true],
  ['some rows with gaps', { A1: 'Name', B1: 'Sum', A2: 'Mia', A3: 'Ben', B3: 5, A4: 'Ada', B4: 8 }, 'A2:B4', false],
  ['names, some with nicknames', { A1: 'Mia', A2: 'Ben', B2: 'Benny', A3: 'Ada' }, 'A1:B3', false],
  ['names alone', { A1: 'Mia', A2: 'Ben', A3: 'Ada' }, 'A1:A3', false],
  ['names and addresses', { A1: 'Mia', B1: 'mia@example.org', A2: 'Ben', B2: 'ben@example.org' }, 'A1:B2', false],
])('whether a list has headings: %s', (_, cells, range, expected) => {
  const [texts] = sessionOf(cells).getSnapshot().workbook.worksheets
  expect(looksLikeHeader(texts!, parseRangeAddress(range))).toBe(expected)
})

test.each([
  ['C5', 'A3:C6'],
  ['C1:C100', 'A3:C6'],
  ['A1', 'A1:C6'],
])('a title and a sum right above the headings are no part of the list around %s', (selected, expected) => {
  // No blank row parts the title and its sum from the headings in row 3, so the contents alone
  // have to show where the list begins.
  const plan = { A1: 'Barn', A2: 'Total', B2: 9, A3: 'Part', B3: 'Costs', C3: 'Who' }
  const rows = { A4: 'Roof', B4: 4, C4: 'Mia', A5: 'Door', B5: 3, C5: 'Ben', A6: 'Wall', B6: 2 }
  const [barn] = sessionOf({ ...plan, ...rows }).getSnapshot().workbook.worksheets
  const { range, hasHeader } = findList(barn!, parseRangeAddress(selected))
  // Only from the title in A1 is the whole block taken, and then without headings, so the expected
  // range also tells `hasHeader`.
  expect([formatRangeAddress(range), hasHeader]).toEqual([expected, expected === 'A3:C6'])
})

test('a title right above headings is no part of the list, also where a column has no name', () => {
  const headings = { A1: 'Seeds of the year', A2: 'Name', B2: 'Kind', C2: 'Bags' }
  const rows = {
    A3: 'Kale',
    B3: 'leaf',
    C3: 4,
    D3: 0.4,
    A4: 'Leek',
    B4: 'root',
    C4: 6,
    D4: 0.6,
    A5: 'Dill',
    B5: 'herb',
  }
  // Column D has numbers but no name in row 2. It has to be part of the list, or its values would
  // stay behind when the rows are sorted.
  const [seeds] = sessionOf({ ...headings, ...rows }).getSnapshot().workbook.worksheets
  const { range, hasHeader } = findList(seeds!, parseRangeAddress('C4'))
  expect([formatRangeAddress(range), hasHeader]).toEqual(['A2:D5', true])
})

// Where two rows stand over the numbers, only the lower one counts as the heading, and row 1 is
// outside of what is sorted. In the last case, row 2 is an entry with a gap, so the headings are
// in row 1.
test.each([
  ['units', { A1: 'Name', B1: 'Pay', C1: 'Time', B2: '£', C2: 'h' }, 'A2:C5'],
  ['the name of one column', { A1: 'Name', B1: 'Pay', C2: 'share' }, 'A2:C5'],
  ['a name right above a blank corner', { C2: 'share' }, 'A2:C5'],
  ['a first row with a gap', { A1: 'Name', B1: 'Pay', C1: 'Time', A2: 'Eve', C2: 9 }, 'A1:C5'],
])('what stands over numbers alone is not sorted with them: %s', (_, headings, expected) => {
  const rows = { A3: 'Mia', B3: 7, C3: 4, A4: 'Ben', B4: 5, C4: 6, A5: 'Ada', B5: 8, C5: 2 }
  const [pay] = sessionOf({ ...headings, ...rows }).getSnapshot().workbook.worksheets
  const { range, hasHeader } = findList(pay!, parseRangeAddress('B4'))
  expect([formatRangeAddress(range), hasHeader]).toEqual([expected, true])
})

test('a title above months is no part of the list', () => {
  // Two of the headings are dates and thus stored as numbers. Row 2 must still be taken for the
  // headings and not for the first entry.
  const headings = { A1: 'Plan', A2: 'Part', B2: 'Days', C2: month, D2: month }
  const rows = { A3: 'Roof', B3: 4, C3: 1, A4: 'Door', B4: 3, D4: 1, A5: 'Wall', B5: 5 }
  const [barn] = sessionOf({ ...headings, ...rows }).getSnapshot().workbook.worksheets
  const { range, hasHeader } = findList(barn!, parseRangeAddress('B4'))
  expect([formatRangeAddress(range), hasHeader]).toEqual(['A2:D5', true])
})

test.each([
  ['B4', 'A3:B4'],
  ['A9', 'A8:B9'],
  ['A13', 'A12:B13'],
])('around %s, only the rows of its group are sorted', (selected, expected) => {
  const inside = {
    A1: 'Item',
    B1: 'Costs',
    A2: 'Barn',
    A3: 'Roof',
    B3: 4,
    A4: 'Door',
    B4: 7,
    A5: 'Sum',
    B5: '=SUM(B3:B4)',
  }
  // The total of `Yard` stands below its rows, and that of `Pond` in its heading above them. No
  // blank row parts the two, so only the sums show where each group ends.
  const outside = { A7: 'Yard', A8: 'Gate', B8: 5, A9: 'Fence', B9: 6, A10: 'Sum', B10: '=SUM(B8:B9)' }
  const heading = { A11: 'Pond', B11: '=SUM(B12:B13)', A12: 'Liner', B12: 9, A13: 'Pump', B13: 8 }
  const [costs] = sessionOf({ ...inside, ...outside, ...heading }).getSnapshot().workbook.worksheets
  const { range, hasHeader } = findList(costs!, parseRangeAddress(selected))
  expect([formatRangeAddress(range), hasHeader]).toEqual([expected, false])
})

test.each([
  ['B3', 'B2:C4'],
  ['A2:C4', 'B2:C4'],
  ['C5', 'B5:C6'],
  ['B2:C6', 'A2:C6'],
])('rows beside a merged name are sorted without it: %s', (selected, expected) => {
  const shell = { A2: 'Shell', B2: 'Roof', C2: 12, B3: 'Floor', C3: 2, B4: 'Doors', C4: 9 }
  const inside = { A5: 'Inside', B5: 'Paint', C5: 3, B6: 'Heating', C6: 7, A7: 'Total', C7: '=SUM(C2:C6)' }
  const cells = { A1: 'Phase', B1: 'Trade', C1: 'Costs', ...shell, ...inside }
  // The merged names in column A span several rows and can't move with a single one, so the sorted
  // range starts at B. Only B2:C6, which covers both groups, takes column A in again. The total in
  // row 7 is outside each time.
  const [hall] = sessionOf(cells, { merges: ['A2:A4', 'A5:A6'] }).getSnapshot().workbook.worksheets
  const { range, hasHeader } = findList(hall!, parseRangeAddress(selected))
  expect([formatRangeAddress(range), hasHeader]).toEqual([expected, false])
})

test('sums below a list stay there when it is sorted', () => {
  const cells = { A1: 'Part', B1: 'Sold', A2: 'Tyre', B2: 7, A3: 'Bell', B3: 4, A4: 'Chain', B4: 5 }
  // The reserve is no plain sum, but it is worked out from the whole list and so belongs to what
  // stays below it.
  const reserve = { A5: 'Reserve', B5: '=SUM(B2:B4)*5%' }
  const totals = { A6: 'Total', B6: '=SUM(B2:B5)', A7: 'Mean', B7: '=AVERAGE(B2:B4)' }
  const [parts] = sessionOf({ ...cells, ...reserve, ...totals }).getSnapshot().workbook.worksheets
  const rangeOf = (selected: string) => formatRangeAddress(findList(parts!, parseRangeAddress(selected)).range)
  // A2:A6 starts below the headings and names its rows itself, so rows 5 and 6 are taken as chosen
  // and only column B is added.
  expect(['A3', 'A1:A100', 'A2:A6'].map(rangeOf)).toEqual(['A1:B4', 'A1:B4', 'A2:B6'])
})

// C1:C100 stands for the whole list, while C3:C5 keeps its rows and only grows sideways to column
// B. A merged title ends the list above row 3, the totals row of a table is left out, and a filter
// changes nothing: neither B2:H8, which reaches beyond the data, nor B2:B6, which covers one
// column.
test.each([
  ['a cell', 'C4', {}, 'B2:C6', true],
  ['a whole column', 'C1:C100', {}, 'B2:C6', true],
  ['some cells of a column', 'C3:C5', {}, 'B3:C5', false],
  ['a cell below a merged title', 'C4', { merges: ['B2:C2'] }, 'B3:C6', false],
  [
    'a table with totals',
    'C1:C100',
    { tables: [{ range: 'B2:C6', headerRow: true, totalsRow: true }] as never },
    'B2:C5',
    true,
  ],
  ['a filter that is larger than its list', 'C4', { autoFilter: { range: 'B2:H8', columns: {} } }, 'B2:C6', true],
  ['a column beside those of a filter', 'B4', { autoFilter: { range: 'B2:B6', columns: {} } }, 'B2:C6', true],
])('%s means whole rows of its list', (_, selected, settings, range, hasHeader) => {
  const list = findList({ ...sheet, ...settings }, parseRangeAddress(selected))
  expect([formatRangeAddress(list.range), list.hasHeader]).toEqual([range, hasHeader])
})

test('headings of which the last ones are merged belong to their list', () => {
  // D1 is covered by the merge of C1:D1 and has no value. Without column D, the `x` in D3 would be
  // left behind by a sort.
  const cells = { A1: 'Name', B1: 'Town', C1: 'Remarks', A2: 'Mia', B2: 'Kiel', A3: 'Ben', B3: 'Bonn', D3: 'x' }
  const [people] = sessionOf(cells, { merges: ['C1:D1', 'C2:D2'] }).getSnapshot().workbook.worksheets
  expect(formatRangeAddress(findList(people!, parseRangeAddress('A3')).range)).toBe('A1:D3')
})

test('chosen columns of a list go on below blank rows', () => {
  const cells = { A1: 'Town', B1: 'Sum', A2: 'Oslo', B2: 1, A4: 'Rome', B4: 2, D9: 'x' }
  const [gaps] = sessionOf(cells).getSnapshot().workbook.worksheets
  const rangeOf = (selected: string) => formatRangeAddress(findList(gaps!, parseRangeAddress(selected)).range)
  // Row 3 is blank. Only when both columns are chosen does the list go on to row 4; one column or
  // a single cell ends at row 2.
  expect(['A1:B100', 'A1:A100', 'A1'].map(rangeOf)).toEqual(['A1:B4', 'A1:B2', 'A1:B2'])
  const regionOf = (selected: string) => formatRangeAddress(findDataRegion(gaps!, parseRangeAddress(selected)))
  // A large selection is cut to the last filled row and column, D9 for A1:Z100, while A1:C5 stays
  // as it was chosen.
  expect(['A1:B100', 'A1:Z100', 'A1:C5'].map(regionOf)).toEqual(['A1:B4', 'A1:D9', 'A1:C5'])
})

// A break is named by the zero-based line before it, so C5 has row 3 and column 1. A1 has no line
// before it and gives no action. Breaks that exist are kept and sorted, as 9 and 1 become 1,3,9,
// and an axis on which nothing would change gets no action.
test.each([
  ['A1', {}, false, []],
  ['C5', {}, false, ['row 3', 'column 1']],
  ['C5', { rowPageBreaks: [9, 1] }, false, ['row 1,3,9', 'column 1']],
  ['C5', { rowPageBreaks: [3] }, false, ['column 1']],
  ['C5', { rowPageBreaks: [3, 9] }, true, ['row 9']],
  ['C5', {}, true, []],
])('page breaks before %s on %o', (cell, breaks, isRemoved, expected) => {
  const actions = pageBreakActions({ id: 'sheet-1', ...breaks }, parseRangeAddress(cell).start, isRemoved)
  expect(actions.map((action) => action.type === 'pageBreaks.set' && `${action.axis} ${action.breaks}`)).toEqual(
    expected,
  )
})

test('notes are visited row by row, and round from the last to the first', () => {
  const session = sessionOf({ B3: { note: 'c' }, D1: { note: 'a' }, A2: { value: 1, note: 'b' } })
  const [sheet] = session.getSnapshot().workbook.worksheets
  const addresses = annotationAddresses(sheet!, 'note')
  // D1 comes before A2, since the row counts first and the column second.
  expect(addresses).toEqual(['D1', 'A2', 'B3'])
  const next = (from: string, step: 1 | -1) => adjacentAnnotation(addresses, parseRangeAddress(from).start, step)
  // The starting cell needs no note: back from C2 leads to A2, and back from A1, which lies before
  // the first note, to the last one in B3.
  expect([next('D1', 1), next('B3', 1), next('C2', -1), next('A1', -1)]).toEqual(['A2', 'D1', 'A2', 'B3'])
})

test('built-in cell styles give way to those of the workbook, and join it when they are used', () => {
  const own = [
    { name: 'heading 1', style: { fill: '#112233' } },
    { name: 'Good', hidden: true, style: {} },
    { name: 'Mine', style: {} },
  ]
  const names = offeredCellStyles(own).map(({ name }) => name)
  // The hidden `Good` takes one style away and `Mine` adds one, so 47 stay 47. `heading 1` keeps
  // the third place of the built-in one that it replaces.
  expect([BUILTIN_CELL_STYLES.length, names.length, names[2], names.at(-1)]).toEqual([47, 47, 'heading 1', 'Mine'])
  const apply = (name: string) =>
    applyCellStyleActions({ cellStyles: own }, 's', ['A1', 'C3'], name).map((action) => action.type)
  // Two ranges give two apply actions. Only `title` needs an upsert before them, as `Mine` is in
  // the workbook already.
  expect(apply('title')).toEqual(['cellStyle.upsert', 'range.cellStyle.apply', 'range.cellStyle.apply'])
  expect(apply('MINE')).toEqual(['range.cellStyle.apply', 'range.cellStyle.apply'])
})
