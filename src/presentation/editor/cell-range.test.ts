/*
 * Checks that a range grows to take in whole merged cells, on a table with one merge across
 * columns and one across rows.
 */
import { expect, test } from 'vitest'
import type { PptxTable } from '../model'
import { withWholeCells } from './cell-range'

const text = [{ runs: [] }]
/** Over the last columns of the first row, and over the last rows of the first column. */
const table: PptxTable = {
  colWidths: [10, 10, 10],
  rows: [
    { height: 10, cells: [{ text }, { text, colSpan: 2 }, { text, merged: true }] },
    { height: 10, cells: [{ text, rowSpan: 2 }, { text }, { text }] },
    { height: 10, cells: [{ text, merged: true }, { text }, { text }] },
  ],
}

// In the last case, the cell at row 0, column 1 stretches the range to column 2, and the one at
// row 1, column 0 to row 2.
test.each([
  ['none', [1, 1, 2, 2], [1, 1, 2, 2]],
  ['one', [0, 0, 0, 1], [0, 0, 0, 2]],
  ['one that leads to another', [0, 0, 1, 1], [0, 0, 2, 2]],
])('a range has all of the merged cells that it reaches into: %s', (_, given, expected) => {
  const [startRow, startColumn, endRow, endColumn] = given as [number, number, number, number]
  expect(Object.values(withWholeCells(table, { startRow, startColumn, endRow, endColumn }))).toEqual(expected)
})
