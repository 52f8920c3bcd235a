/*
 * Checks the functions that edit, join, compare and select text held as an array of paragraph
 * strings. Places and ranges are written in a short notation that one helper turns into objects,
 * so each case fits on a line.
 */
import { expect, test } from 'vitest'
import { changedStretch, rangesByParagraph, replaceStretch, type TextRange, wholeText } from './text-dom'

/** "1:2-3:4" is paragraph 1, offset 2, up to paragraph 3, offset 4. */
const range = (text: string): TextRange => {
  // Without a dash both ends are the same point, a caret.
  const [from, to = from] = text.split('-').map((point) => {
    const [paragraph, offset] = point.split(':').map(Number)
    return { paragraph: paragraph!, offset: offset! }
  })
  return { from: from!, to: to! }
}

// Inserted text ends paragraphs with a line feed and breaks lines with a vertical tab, but inside
// a paragraph a break is stored as a line feed.
test.each<[before: string[], at: string, inserted: string, after: string[], end: string]>([
  [['one'], '0:1', 'X', ['oXne'], '0:2'],
  [['one'], '0:1', '\n', ['o', 'ne'], '1:0'],
  [['one'], '0:1', '\v', ['o\nne'], '0:2'],
  [['one', 'two'], '0:3-1:0', '', ['onetwo'], '0:3'],
  [['one', 'two', 'three'], '0:1-2:2', 'a\r\nb', ['oa', 'bree'], '1:1'],
])('%j with %s replaced by %j', (before, at, inserted, after, end) => {
  const replaced = replaceStretch(before, range(at), inserted)
  expect(replaced).toEqual({ paragraphs: after, end: range(end).from })
})

test('line breaks and ends of paragraphs stay apart in the whole text', () => {
  expect(wholeText(['a\nb', 'c'])).toBe('a\vb\nc')
})

// The range lies in the new text, so a deletion gives an empty one at 0:1. A changed number of
// paragraphs gives none.
test.each<[before: string[], after: string[], expected: string | undefined]>([
  [['ab'], ['aXb'], '0:1-0:2'],
  [['a', 'bb'], ['a', 'bbb'], '1:2-1:3'],
  [['abc'], ['ac'], '0:1-0:1'],
  [['a'], ['a'], undefined],
  [['a'], ['a', 'b'], undefined],
])('from %j to %j, %s is new', (before, after, expected) => {
  expect(changedStretch(before, after)).toEqual(expected === undefined ? undefined : range(expected))
})

// An end at offset 0 adds no range for "three", yet the empty last paragraph does get its empty
// range.
test.each<[chosen: string, ranges: string[]]>([
  ['0:2-2:1', ['0:2-0:3', '1:0-1:3', '2:0-2:1']],
  // As a triple click chooses a paragraph.
  ['1:0-2:0', ['1:0-1:3']],
  // All of it.
  ['0:0-3:0', ['0:0-0:3', '1:0-1:3', '2:0-2:5', '3:0-3:0']],
])('the selection %s is one range for each paragraph', (chosen, ranges) => {
  const found = rangesByParagraph(['one', 'two', 'three', ''], range(chosen))
  expect(
    found.map(({ paragraphIndex: at, startOffset, endOffset }) => `${at}:${startOffset}-${at}:${endOffset}`),
  ).toEqual(ranges)
})
