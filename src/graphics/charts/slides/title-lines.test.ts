/*
 * Checks how titles break into lines of ten letters, each 1 wide: at spaces, at line feeds, within
 * long words and past the third line.
 */
import { expect, test } from 'vitest'
import { chartTitleLines } from './title-lines'

test.each([
  ['Sales', ['Sales']],
  ['Sales of the year', ['Sales of', 'the year']],
  ['Sales\nof 2026', ['Sales', 'of 2026']],
  ['Unbreakable word', ['Unbreakabl', 'e word']],
  ['One two three four five six seven', ['One two', 'three four', 'five six…']],
  ['', []],
])('%j stands in the lines %j', (title, lines) => {
  expect(chartTitleLines(title, 10, () => 1)).toEqual(lines)
})
