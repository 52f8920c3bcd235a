/*
 * Checks that pasted or typed chart data is read into categories, series and a count of invalid
 * cells, and that written data survives being read again.
 */
import { expect, test } from 'vitest'
import { chartDataText, parseChartDataText } from './chart-data-text'

const words = {
  category: (number: number) => `C${number}`,
  series: (number: number) => `S${number}`,
  heading: 'Series',
}

// Each case ends with its series, name first, and the invalid count. An empty cell and a word both
// become null, but only the word counts.
test.each([
  ['cells of a spreadsheet', '\tQ1\tQ2\r\nA, B\t1,234\t\r\n\r\n', ['Q1', 'Q2'], [['A, B', 1234, null]], 0],
  [
    'a usual table',
    'Month\tCost\tSales\t\nJan\t1\t2\t\nFeb\t3\t4\t\nMar\t5\t6\t\n\t\t\t',
    ['Jan', 'Feb', 'Mar'],
    [
      ['Cost', 1, 3, 5],
      ['Sales', 2, 4, 6],
    ],
    0,
  ],
  ['commas with quotes', ', "x, y", z\n"say ""a""", "1,5", 2', ['x, y', 'z'], [['say "a"', 1.5, 2]], 0],
  ['missing names', ',,\n, 1, 2', ['C1', 'C2'], [['S1', 1, 2]], 0],
  ['words among numbers', ', a\nS, many', ['a'], [['S', null]], 1],
] as const)('chart data: %s', (_, text, categories, rows, invalid) => {
  const found = parseChartDataText(text, words)
  expect(found.categories).toEqual(categories)
  expect(found.series.map(({ name, values }) => [name, ...values])).toEqual(rows)
  expect(found.invalid).toBe(invalid)
})

// Quotes, commas inside names and a missing value are what could get lost on the way.
test('what is shown is read back as it was', () => {
  const series = [{ name: 'A "1", 2', values: [1.5, null], categories: ['x, y', 'z'] }]
  const { categories, series: found } = parseChartDataText(chartDataText({ series }, words), words)
  expect([categories, found]).toEqual([['x, y', 'z'], [{ name: 'A "1", 2', values: [1.5, null] }]])
})
