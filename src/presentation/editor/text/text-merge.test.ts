/*
 * Checks how two edits of one base text are merged, and how a caret moves along with an edit.
 */
import { expect, test } from 'vitest'
import { changeBetween, mergeTexts, placeAfter } from './text-merge'

// For insertions at the same place, mine comes first: X and Y between "a" and "b" give "aXYb".
test.each([
  ['different places', 'one two', 'one, two', 'one two three', 'one, two three'],
  ['the same place', 'ab', 'aXb', 'aYb', 'aXYb'],
  ['the end', 'a', 'a mine', 'a theirs', 'a mine theirs'],
  ['text inside what goes', 'one two three', 'one', 'one two new three', 'onenew '],
  ['the same deletion', 'one two', 'one', 'one', 'one'],
  ['signs of two halves', '😀', '😁', '😀!', '😁!'],
  ['nothing of mine', 'a', 'a', 'b', 'b'],
])('two people change %s', (_, base, mine, theirs, merged) => {
  expect(mergeTexts(base, mine, theirs)).toBe(merged)
})

test('a caret stays at its letter', () => {
  const change = changeBetween('one three', 'one two three')
  // The change is an insertion of four letters at 5, because the "t" after the space is common to
  // both texts. Places 3 and 4 stay, and 9 becomes 13.
  expect([3, 4, 9].map((place) => placeAfter(place, change))).toEqual([3, 4, 13])
})
