/*
 * Checks which typed texts become web or mail addresses; those in the inner list must stay
 * unchanged, even "a.community", which merely begins like ".com".
 */
import { expect, test } from 'vitest'
import { fullAddress } from './full-address'

test.each([
  ['www.a.b', 'https://www.a.b'],
  ['example.com?a', 'https://example.com?a'],
  ['a-b.example/c.md', 'https://a-b.example/c.md'],
  ['a@b.c', 'mailto:a@b.c'],
  ...['notes.md', '../notes.md', 'v1.2/notes.md', 'http://a.b/c', '#part', 'a.community'].map((same) => [same, same]),
])('%s leads to %s', (typed, expected) => expect(fullAddress(typed!)).toBe(expected))
