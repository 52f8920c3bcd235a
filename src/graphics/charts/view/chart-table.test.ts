/*
 * Checks how a paste and two people's edits change the cells of a chart's table. Each case starts
 * from the same `TABLE` and writes its other tables as text, which `table` splits into rows and
 * cells. Results are compared whole, so a cell that lands in the wrong place fails a case as well
 * as a wrong value does.
 */
import { expect, test } from 'vitest'
import { mergedCells, withPastedCells } from './chart-table'

const TABLE = [
  ['', 'Actual', 'Plan'],
  ['Q1', '1', '2'],
  ['Q2', '3', '4'],
]
/**
 * A leading | makes the empty corner cell: "|Actual|Plan" becomes '', 'Actual' and 'Plan'.
 */
const table = (text: string) => text.split('\n').map((line) => line.split('|'))

// Places count from 0 with the names included, so 1, 1 is the cell that holds 1. Years are names
// over other numbers, as 2025 over 1,240, but values over years, as 1998 over 2011.
test.each([
  ['a column of values', '7\n8', 1, 1, '|Actual|Plan\nQ1|7|2\nQ2|8|4'],
  ['more than there is room for', '7|8\n9|10', 2, 2, '|Actual|Plan|\nQ1|1|2|\nQ2|3|7|8\n||9|10'],
  ['a whole table', 'Month|Cost|Sales|\nJan|$1,200.50|5\n|||', 1, 0, 'Month|Cost|Sales\nJan|1200.50|5'],
  ['a table with quarters', 'Branch|Q1|Q2\nKiel|$5|6', 1, 0, 'Branch|Q1|Q2\nKiel|5|6'],
  ['a table with years', '|2025|2026\nKiel|1,240|1,510', 1, 0, '|2025|2026\nKiel|1240|1510'],
  ['a table with seasons', 'Reach|Spring 2026|May 2027\nMill|4|6', 1, 0, 'Reach|Spring 2026|May 2027\nMill|4|6'],
  ['a table with winters', 'Reach|2024/25|2025/26\nMill|4|6', 1, 0, 'Reach|2024/25|2025/26\nMill|4|6'],
  ['a table among the names', 'Reach|Otters\nMill|4\nWeir|6', 0, 1, 'Reach|Otters\nMill|4\nWeir|6'],
  ['names and values', 'Otters|Mink\n4|6', 0, 1, '|Otters|Mink\nQ1|4|6\nQ2|3|4'],
  ['rows of years', 'Founded|1998|2004\nMoved|2011|2020', 1, 0, '|Actual|Plan\nFounded|1998|2004\nMoved|2011|2020'],
  ['names alone', 'Jan\nFeb', 1, 0, '|Actual|Plan\nJan|1|2\nFeb|3|4'],
])('%s can be pasted', (_, pasted, row, column, result) =>
  expect(withPastedCells(TABLE, table(pasted), row, column)).toEqual(table(result)),
)

// Both sides began with `TABLE`. Where both changed one cell, as 3 to 7 and to 8, the result has
// mine, 7.
test.each([
  [
    'a new row, and a value',
    '|Actual|Plan\nQ1|1|2\nQ2|3|5',
    '|Actual|Plan\nQ1|1|2\nQ2|3|4\nQ3|6|7',
    '|Actual|Plan\nQ1|1|2\nQ2|3|5\nQ3|6|7',
  ],
  [
    'a row on each side',
    '|Actual|Plan\nQ1|1|2\nQ2|3|4\nQ3|8|9',
    '|Actual|Plan\nQ0|5|5\nQ1|1|2\nQ2|3|4',
    '|Actual|Plan\nQ0|5|5\nQ1|1|2\nQ2|3|4\nQ3|8|9',
  ],
  [
    'a new name, and a removed column',
    '|Actual|Plan\nQ1|1|2\nSpring|3|4',
    '|Plan\nQ1|2\nQ2|9',
    '|Plan\nQ1|2\nSpring|9',
  ],
  ['the same value', '|Actual|Plan\nQ1|1|2\nQ2|7|4', '|Actual|Plan\nQ1|1|2\nQ2|8|4', '|Actual|Plan\nQ1|1|2\nQ2|7|4'],
])('two people may change %s at once', (_, mine, theirs, result) =>
  expect(mergedCells(TABLE, table(mine), table(theirs)).cells).toEqual(table(result)),
)
