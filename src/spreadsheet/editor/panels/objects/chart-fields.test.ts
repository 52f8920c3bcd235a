/*
 * Checks which cells a new chart takes from a selection, and whether their first row and column
 * are read as names or as amounts. Most cases build a small session, take its first sheet and give
 * the ranges to the guessing functions. The pairs of booleans stand for the first row, then the
 * first column.
 */
import { expect, test } from 'vitest'
import { formatRangeAddress, parseRangeAddress } from '../../../session'
import { sessionOf } from '../../../session/session.fixture'
import { chartSources, guessChartHeaders, guessWrittenHeaders, readChartFields } from './chart-fields'

/**
 * Columns A and C can be selected without B, which gives separate ranges that still share their
 * rows.
 */
const cells = { A1: 'Name', B1: 'Tea', C1: 'Sum', A2: 'Ann', B2: 1, C2: 3, A3: 'Bob', B3: 2, C3: 5 }

// Whole columns are cut to row 3, the last one filled. In A2:A3 C2:C3 the top row has the number 3
// beside the name, so it is no heading.
test.each([
  ['A1:A3 C1:C3', 'A1:A3 C1:C3', true, true],
  ['A2:A3 C2:C3', 'A2:A3 C2:C3', false, true],
  ['A1:C1 A3:C3', 'A1:C1 A3:C3', true, true],
  ['A1:A1048576 C1:C1048576', 'A1:A3 C1:C3', true, true],
  // These don't fit together.
  ['A1:A3 C1:C2', 'A1:C3', true, true],
])('a chart of %s takes %s', (selected, taken, firstRowAsHeaders, firstColumnAsCategories) => {
  const sheet = sessionOf(cells).getSnapshot().workbook.worksheets[0]!
  const sources = chartSources(sheet, selected.split(' ').map(parseRangeAddress), parseRangeAddress('A1:C3'))
  expect(sources.map(formatRangeAddress).join(' ')).toBe(taken)
  expect(guessChartHeaders(sheet, sources)).toEqual({ firstRowAsHeaders, firstColumnAsCategories })
})

// Sheet names are found whatever their case. An unknown sheet or an unfinished range gives
// undefined instead of a guess.
test.each([
  ['A1:A3,C1:C3', [true, true]],
  ["'More tea'!$B$2:$B$3, 'More tea'!$C$2:$C$3", [false, false]],
  ["'more tea'!A1:B3", [true, true]],
  ['Lost!A1:B3', undefined],
  ['A1:', undefined],
])('%s is looked at for headings when it is typed', (source, headers) => {
  const { workbook } = sessionOf(cells, {}, { 'More tea': cells }).getSnapshot()
  const found = guessWrittenHeaders(workbook, workbook.worksheets[0]!, source)
  expect(found && Object.values(found)).toEqual(headers)
})

test('months beside or over amounts name them', () => {
  // The value is a plain number like the amounts; only its format tells that it is a month.
  const month = (value: number) => ({ value, style: { numberFormat: 'mmm-yy' } })
  const sheet = sessionOf({
    A1: 'Month',
    B1: 'Net',
    A2: month(46_388),
    B2: 385,
    A3: month(46_419),
    B3: 388,
    D1: month(46_388),
    E1: month(46_419),
    D2: 385,
    E2: 388,
  }).getSnapshot().workbook.worksheets[0]!
  const guess = (range: string) => Object.values(guessChartHeaders(sheet, [parseRangeAddress(range)]))
  expect(guess('A1:B3')).toEqual([true, true])
  // The months run along row 1 here, and D2 below them is an amount, so the first column names
  // nothing.
  expect(guess('D1:E2')).toEqual([true, false])
})

test('years beside or over amounts name them', () => {
  const sheet = sessionOf({
    A1: 'Item',
    B1: 2026,
    C1: 2027,
    A2: 'Rent',
    B2: 9600,
    C2: 9852,
    E1: 2026,
    F1: 7,
    E2: 2027,
    F2: 8,
  })
  const { worksheets } = sheet.getSnapshot().workbook
  // In E1:F2 the years stand in the first column, while 7 in F1 keeps the first row from being a
  // heading.
  const guess = (range: string) => Object.values(guessChartHeaders(worksheets[0]!, [parseRangeAddress(range)]))
  expect([guess('A1:C2'), guess('E1:F2')]).toEqual([
    [true, true],
    [false, true],
  ])
})

// Counting needs at least four numbers at an even step. Steps of 5 pass from 2020 down to 2005,
// which may be years, but not from 20 down to 5. Text such as "Total" is skipped.
test.each([
  [[1, 2, 3, 4], true],
  [[1, 2, 4, 3], false],
  [[1, 2, 3], false],
  [[1977, 1978, 1979, 1980, 'Total'], true],
  [[2020, 2015, 2010, 2005], true],
  [[20, 15, 10, 5], false],
])('%o below a heading name the amounts beside them: %s', (months, expected) => {
  const rows = months.flatMap((month, index) => [
    [`A${index + 2}`, month],
    [`B${index + 2}`, 900],
  ])
  const sheet = sessionOf({ A1: 'Month', B1: 'Net', ...Object.fromEntries(rows) }).getSnapshot().workbook.worksheets[0]!
  // Row 1 holds the headings, so four values reach down to A1:B5.
  const source = parseRangeAddress(`A1:B${months.length + 1}`)
  expect(guessChartHeaders(sheet, [source]).firstColumnAsCategories).toBe(expected)
})

// A1:M4 is wider than high, so its series are rows. The square A1:C3 falls to columns, because
// only a strictly greater width counts.
test.each([
  ['A1:M4', 'rows'],
  ['A1:D13', 'columns'],
  ['A1:C3', 'columns'],
])('the series of a new chart of %s run along its longer side', (range, seriesIn) => {
  const { theme } = sessionOf({}).getSnapshot().workbook
  const fresh = { name: 'Chart 1', type: 'line', sources: [parseRangeAddress(range)] as const }
  expect(readChartFields(undefined, fresh, theme).seriesIn).toBe(seriesIn)
})
