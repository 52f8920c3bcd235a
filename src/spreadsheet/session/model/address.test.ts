/*
 * Checks that column names and addresses convert both ways, and which spellings are refused.
 */
import { expect, test } from 'vitest'
import {
  columnIndexToName,
  columnNameToIndex,
  formatRangeAddress,
  parseCellAddress,
  parseRangeAddress,
  rangesIntersect,
} from './address'

// The pairs sit where a name gains a letter: 25 to 26 and 701 to 702. 16383 is Excel's last
// column.
test.each([
  [0, 'A'],
  [25, 'Z'],
  [26, 'AA'],
  [701, 'ZZ'],
  [702, 'AAA'],
  [16383, 'XFD'],
])('column %i is %s', (index, name) => {
  expect(columnIndexToName(index)).toBe(name)
  expect(columnNameToIndex(`$${name.toLowerCase()}`)).toBe(index)
})

test.each(['B03', 'B0', '3B', 'Sheet1!A1', '', 'A'])('"%s" is no cell', (address) => {
  expect(() => parseCellAddress(address)).toThrow(`Invalid cell address: ${address}`)
})

test('ranges take any two corners', () => {
  expect(parseCellAddress(' $B$3 ')).toEqual({ row: 2, column: 1 })
  expect(formatRangeAddress(parseRangeAddress('C5:A1'))).toBe('A1:C5')
  // An empty second corner counts as none.
  expect(formatRangeAddress(parseRangeAddress('A1:'))).toBe('A1')
  // Reversed columns are put in order and span all rows.
  expect(formatRangeAddress(parseRangeAddress('$C:b'))).toBe('B1:C1048576')
  expect(formatRangeAddress(parseRangeAddress('2:$5'))).toBe('A2:XFD5')
  // A row and a column do not mix, so "2" is tried as a cell and fails.
  expect(() => parseRangeAddress('2:C')).toThrow('Invalid cell address: 2')
  expect(() => parseRangeAddress('A1:B2:C3')).toThrow('Invalid range address: A1:B2:C3')
  // Sharing the single cell B2 is enough.
  expect(rangesIntersect(parseRangeAddress('A1:B2'), parseRangeAddress('B2:C3'))).toBe(true)
  expect(rangesIntersect(parseRangeAddress('A1:B2'), parseRangeAddress('C1:C9'))).toBe(false)
})
