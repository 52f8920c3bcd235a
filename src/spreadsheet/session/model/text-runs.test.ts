/*
 * Edits one text, plain "Green " before bold "tea", and compares the runs that come back as
 * strings, with stars around parts that have a look.
 */
import { expect, test } from 'vitest'
import { formatRuns, joinRuns, typeIntoRuns } from './text-runs'

const bold = { bold: true }
const runs = [{ text: 'Green ' }, { text: 'tea', font: bold }]
const shown = (list: readonly { text: string; font?: object }[]) =>
  list.map(({ text, font }) => (font && Object.keys(font).length ? `*${text}*` : text)).join('|')

test('parts of a text get looks, and neighbours that look alike are one', () => {
  expect(shown(formatRuns(runs, 2, 7, bold))).toBe('Gr|*een tea*')
  expect(shown(joinRuns([{ text: 'a' }, { text: '' }, { text: 'b' }]))).toBe('ab')
})

// These edits count as finished, so the "s" that turns "tea" into "steak" is bold like the word,
// while "iced " ends in a blank and stays plain.
test.each([
  ['Green tea!', 'Green |*tea!*'],
  ['Greener tea', 'Greener |*tea*'],
  ['Green cup', 'Green |*cup*'],
  ['Green steak', 'Green |*steak*'],
  ['Green iced tea', 'Green iced |*tea*'],
  ['Red teas', 'Red |*teas*'],
  ['tea', '*tea*'],
  ['', ''],
])('after an edit to "%s" the rest looks as before', (text, expected) => {
  expect(shown(typeIntoRuns(runs, text, true))).toBe(expected)
})
