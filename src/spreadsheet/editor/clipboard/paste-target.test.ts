/*
 * Checks which rows are written when a filter hides some, for pasted cells and for a block that is
 * pulled elsewhere. The cases name rows as addresses do, from 1, while `hidden` and the ranges
 * count from 0, so rows are converted on the way in and back for the comparison.
 */
import { expect, test } from 'vitest'
import { formatRangeAddress, parseRangeAddress } from '../../session'
import { movedBlock } from '../grid/block-drag'
import { pasteTarget } from './paste-target'

// A filter shows rows 1, 4, 5, 9 and those from 12 on.
const hidden = [2, 3, 6, 7, 8, 10, 11].map((row) => row - 1)

// B4:B12 shows rows 4, 5, 9 and 12, twice the two copied ones, so row 12 takes the second of them:
// `12:12/1`.
test.each([
  ['as many as were copied', 2, 'B4', ['4:5']],
  ['a selection that holds them a whole number of times', 2, 'B4:B12', ['4:5', '9:9', '12:12/1']],
  ['once where it doesn’t', 2, 'B4:B9', ['4:5']],
  ['one row stands for all that are shown', 1, 'B4:B9', ['4:5', '9:9']],
  ['rows at the end of the selection stay hidden', 1, 'B4:B8', ['4:5']],
  ['the selection begins in a hidden row', 2, 'B3:B4', ['4:5']],
  ['the copied ones are parted', 3, 'B5', ['5:5', '9:9/1', '12:12/2']],
])('cells pasted into a filtered list leave what is hidden: %s', (_, rows, selected, expected) => {
  const { range, stretches } = pasteTarget(rows, 1, parseRangeAddress(selected), hidden)
  // Without hidden rows in between there are no stretches, and the range itself counts as one.
  const parts = stretches ?? [{ first: range.start.row, last: range.end.row, from: 0 }]
  expect(parts.map(({ first, last, from }) => `${first + 1}:${last + 1}${from ? `/${from}` : ''}`)).toEqual(expected)
})

test.each([
  ['pressed at its second row', 'B12:B13', 13, 5, 'B4:B5'],
  ['parted by hidden rows', 'B4:B9', 5, 12, 'B9:B13'],
  ['to the first row', 'B9:B12', 12, 1, 'B1:B4'],
])('a block that is pulled over a filtered list goes to rows that are shown: %s', (_, block, from, to, expected) => {
  const at = (row: number) => ({ row: row - 1, column: 1 })
  const moved = movedBlock(parseRangeAddress(block), at(from), at(to), { row: 50, column: 9 }, hidden)
  expect(formatRangeAddress(moved)).toBe(expected)
})
