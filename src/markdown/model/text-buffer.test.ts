/*
 * Makes the same random edits to a buffer and to a plain string, which must stay equal in length
 * and content.
 */
import { expect, it } from 'vitest'
import { TextBuffer } from './text-buffer'

it('behaves like one string through many edits', () => {
  let expected = 'abcdefghi\n'.repeat(20_000)
  let buffer = TextBuffer.of(expected)
  let seed = 7
  const random = (limit: number) => (seed = (seed * 48271) % 2147483647) % limit
  for (let round = 0; round < 300; round++) {
    const start = random(expected.length + 1)
    // The rounds take turns: pure insertion, up to 49 units, and stretches that can span several
    // pieces.
    const end = Math.min(expected.length, start + random([1, 50, 90_000][round % 3]!))
    const text = 'x'.repeat(random([3, 40_000][round % 2]!))
    const before = buffer
    buffer = buffer.replace(start, end, text)
    expected = expected.slice(0, start) + text + expected.slice(end)
    if (round % 9 === 0)
      expect(buffer.slice(start - 3 < 0 ? 0 : start - 3, start + 9)).toBe(
        expected.slice(Math.max(0, start - 3), start + 9),
      )
    // Even an edit that changes nothing makes a new buffer.
    expect([buffer.length, before === buffer]).toEqual([expected.length, false])
  }
  expect(buffer.toString() === expected).toBe(true)
  // An empty buffer has no pieces at all.
  expect(TextBuffer.of('').replace(0, 0, 'a\r\nb').firstLineBreak()).toBe('\r\n')
})
