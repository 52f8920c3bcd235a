/*
 * Checks word jumps and word choice in spaced text, in Chinese and Japanese, and beside numbers
 * and underscores.
 */
import { expect, test } from 'vitest'
import { nextWordBoundary, previousWordBoundary, wordRangeAt } from './word-range'

test.each([
  ['The quay was busy', 9, 4, 13],
  ['Soup at 12.30 today', 10, 8, 14],
  ['我们今天下午在会议室讨论', 6, 4, 7],
  ['预算2027年，共3项', 6, 2, 7],
  ['Name: ___Ida_____', 12, 9, 17],
])('jumps by words in "%s"', (text, from, back, forth) => {
  // In the first row 9 stands before "was": back is "quay" at 4, forth is "busy" at 13.
  expect([previousWordBoundary(text, from), nextWordBoundary(text, from)]).toEqual([back, forth])
})

test.each([
  ['今天下午在会议室讨论', 9, '讨论'],
  ['高い品質のコンプライアンスが鍵', 8, 'コンプライアンス'],
])('one word of "%s" is chosen, not the sentence', (text, offset, word) => {
  const { start, end } = wordRangeAt(text, offset)
  expect(text.slice(start, end)).toBe(word)
})
