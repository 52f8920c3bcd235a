import { expect, test } from 'vitest'
import { changedStretch, rangesByParagraph, replaceStretch, type TextRange, wholeText } from './text-dom'

/** "1:2-3:4" is paragraph 1, offset 2, up to paragraph 3, offset 4. */
const range = (text: string): TextRange => {
  const [from, to = from] = text.split('-').map((point) => {
    const [paragraph, offset] = point.split(':').map(Number)
    return { paragraph: paragraph!, offset: offset! }
  })
  return { from: from!, to: to! }
}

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

test.each<[before: string[], after: string[], expected: string | undefined]>([
  [['ab'], ['aXb'], '0:1-0:2'],
  [['a', 'bb'], ['a', 'bbb'], '1:2-1:3'],
  [['abc'], ['ac'], '0:1-0:1'],
  [['a'], ['a'], undefined],
  [['a'], ['a', 'b'], undefined],
])('from %j to %j, %s is new', (before, after, expected) => {
  expect(changedStretch(before, after)).toEqual(expected === undefined ? undefined : range(expected))
})

test('a selection over paragraphs is one range for each', () => {
  expect(rangesByParagraph(['one', 'two', 'three', 'four'], range('0:2-2:1'))).toEqual([
    { paragraphIndex: 0, startOffset: 2, endOffset: 3 },
    { paragraphIndex: 1, startOffset: 0, endOffset: 3 },
    { paragraphIndex: 2, startOffset: 0, endOffset: 1 },
  ])
})
