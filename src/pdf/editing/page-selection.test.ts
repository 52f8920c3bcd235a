/*
 * Checks the page selection parser against a document of ten pages, with valid, out-of-range and
 * malformed texts.
 */
import { expect, it } from 'vitest'
import { parsePdfPageSelection } from './page-selection'

it.each([
  ['2-5,8', [2, 3, 4, 5, 8]],
  ['8, 2 – 5', [2, 3, 4, 5, 8]],
  ['3，3', [3]],
  ['5-3', 'between 1 and 10'],
  ['0', 'between 1 and 10'],
  ['1-11', 'between 1 and 10'],
  ['', 'for example 2-5,8'],
  ['1,,2', 'for example 2-5,8'],
  ['x', 'for example 2-5,8'],
])('pages "%s" of ten', (text, result) => {
  const parse = () => parsePdfPageSelection(text, 10)
  // A string in the table is part of the expected error message.
  if (typeof result === 'string') expect(parse).toThrow(result)
  else expect(parse()).toEqual(result)
})
