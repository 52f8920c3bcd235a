/*
 * Pins how two people's edits of one text are merged, how edits are read off a text before and
 * after, and where a place or caret ends up. Expected results are spelled out, except in the last
 * test, which works them out for generated edits.
 */
import { expect, test } from 'vitest'
import { caretAfter, changesBetween, mergeTexts, placeAfter, typedChanges, wordChangesBetween } from './text-merge'

// Where both write at one place, mine comes first. What either deletes goes, but words that the
// other put inside it stay: 'new ' survives although mine cut everything behind 'one'.
test.each([
  ['different places', 'one two', 'one, two', 'one two three', 'one, two three'],
  ['the same place', 'ab', 'aXb', 'aYb', 'aXYb'],
  ['the end', 'a', 'a mine', 'a theirs', 'a mine theirs'],
  ['text inside what goes', 'one two three', 'one', 'one two new three', 'onenew '],
  ['the same deletion', 'one two', 'one', 'one', 'one'],
  ['signs of two halves', '😀', '😁', '😀!', '😁!'],
  ['a whole title', 'Housing plans', 'Send the list', 'Hide it', 'Send the list Hide it'],
  ['a title that begins as before', 'Welcome to all', 'Summer', 'W', 'Summer W'],
  ['an empty text into lists', '', 'one\ntwo', 'three', 'one\ntwo\nthree'],
  ['nothing of mine', 'a', 'a', 'b', 'b'],
  ['a line and the one below', 'a', 'a b', 'a\nNew', 'a b\nNew'],
  ['a line and the one above', 'a\nz', 'a\nNew\nz', 'a b\nz', 'a b\nNew\nz'],
])('two people change %s', (_, base, mine, theirs, merged) => {
  expect(mergeTexts(base, mine, theirs)).toBe(merged)
})

// With `begins`, theirs comes first at a shared place, and a space parts the words unless one is
// there already: ' new' brings its own.
test.each([
  ['in a word', 'a bo', 'a boNew', 'a boat', 'a boat New'],
  ['at a line that goes on', 'one\ntwo', 'one\nNew\ntwo', 'one here\ntwo', 'one here\nNew\ntwo'],
  ['behind a space', 'a ', 'a New', 'a boat', 'a boat New'],
  ['with a space', 'a bo', 'a bo new', 'a boat', 'a boat new'],
  ['elsewhere', 'a boat', 'A boat', 'a boats', 'A boats'],
  ['above their line', 'one', 'one more', 'one\nNew', 'one more\nNew'],
])('who begins where somebody else is writing, %s, comes behind their words', (_, base, mine, theirs, merged) => {
  expect(mergeTexts(base, mine, theirs, { begins: true })).toBe(merged)
})

// Compared by letters alone, 'car2 ' could become 'car1 car2 ' by putting '1 car' at 3, which
// would split the word.
test.each([
  ['put in before one that begins alike', 'car2 ', 'car1 car2 ', { start: 0, end: 0, text: 'car1 ' }],
  ['taken out', 'to car1 car2 ', 'to car2 ', { start: 3, end: 8, text: '' }],
  ['put in twice', 'a b ', 'a b b ', { start: 4, end: 4, text: 'b ' }],
  ['replaced', 'a car ', 'a bus ', { start: 2, end: 5, text: 'bus' }],
  ['written on', 'car', 'carts', { start: 3, end: 3, text: 'ts' }],
])('a word stays whole beside one that is %s', (_, before, after, change) => {
  expect(wordChangesBetween(before, after)).toEqual([change])
})

test('a caret stays at its letter', () => {
  const change = changesBetween('one three', 'one two three')
  // 'two ' goes in at 4, so a place at 4 stays before it, while 9 moves by its four letters to 13.
  expect([3, 4, 9].map((place) => placeAfter(place, change))).toEqual([3, 4, 13])
  // It stands behind one's own words that come back.
  expect([2, 4, 9].map((place) => caretAfter(place, 'one three', 'one two three', true))).toEqual([2, 8, 13])
  // Of two line ends that could be the one taken back, it's the one before the caret.
  expect([4, 5].map((place) => caretAfter(place, 'one\n\ntwo', 'one\ntwo', true))).toEqual([3, 4])
})

test('letters beside a replaced word are left alone, also when something else changed behind them', () => {
  // Both changes count places in the text before: the line end is at 5, although the first change
  // makes the text four longer.
  expect(changesBetween('其规范书。', '规章3.0规范书。\n')).toEqual([
    { start: 0, end: 1, text: '规章3.0' },
    { start: 5, end: 5, text: '\n' },
  ])
})

test('a word that shares letters with the one before it replaces that as a whole', () => {
  expect(typedChanges('a brown roof', 'a umber roof')).toEqual([{ start: 2, end: 7, text: 'umber' }])
  expect(typedChanges('go over it', 'go above it')).toEqual([{ start: 3, end: 7, text: 'above' }])
  // Shared letters don't always join edits: 'ship' remains between two separate changes.
  expect(typedChanges('ships, then boats', 'a ship, then boats')).toHaveLength(2)
})

// An ordinal written out replaces the whole '4th' despite the shared 'th', but from '9th' to
// '10th' only the digits change.
test.each([
  ['the 4th of', 'the seventh of', '4th', 'seventh'],
  ['a 1st try', 'a first try', '1st', 'first'],
  ['the 9th of', 'the 10th of', '9', '10'],
  ['unhappy', 'unreal', 'happy', 'real'],
  ['some book', 'some look', 'b', 'l'],
])('from "%s" to "%s" it is "%s" that was typed over', (before, after, replaced, text) => {
  // Finds the first occurrence, so the replaced text must not appear earlier in the row.
  const start = before.indexOf(replaced)
  expect(typedChanges(before, after)).toEqual([{ start, end: start + replaced.length, text }])
})

test('no letter is lost whatever two people change at once', () => {
  let seed = 1
  // The fixed seed repeats the same cases on every run. Results go from 0 to `count` - 1, so
  // `count` must be at least 1.
  const pick = (count: number) => (seed = (seed * 48_271) % 2_147_483_647) % count
  for (let round = 0; round < 3000; round++) {
    const base = 'abcdef'.slice(0, pick(7))
    const change = (letters: string) => {
      const start = pick(base.length + 1)
      const text = letters.slice(0, pick(3))
      // The inserted letters are returned too, because the expected result needs them even where
      // the merge would lose them.
      return [base.slice(0, start) + text + base.slice(start + pick(base.length - start + 1)), text] as const
    }
    const [mine, put] = change('MN')
    const [theirs, added] = change('XY')
    const merged = mergeTexts(base, mine, theirs)
    const letters = [...merged].toSorted()
    // The letters of `base` are distinct, so `includes` tells whether each one survived both
    // edits.
    const kept = [...base].filter((letter) => mine.includes(letter) && theirs.includes(letter))
    // Sorting leaves order out of the check but still shows lost or doubled letters. The three
    // inputs stand on both sides so that a failure prints them.
    expect([base, mine, theirs, letters]).toEqual([base, mine, theirs, [...put, ...added, ...kept].toSorted()])
  }
})
