/*
 * Checks the text side of comments without mounting anything: finding, moving and cleaning
 * mentions, writing runs as HTML, and deciding which change to a thread gets written. Most tests
 * are tables of inputs and results that go through one call. Runs and changes are plain data, and
 * the thread operations get a fixed list to read and an array to write into.
 */
import { expect, test } from 'vitest'
import { detectMentionsInRuns, findMentionQuery, normalizeMentionRanges, shiftMentionRanges } from './mentions'
import type { MentionProvider } from './mentions'
import type { MentionRange } from './rich-text'
import { richRunsToHtml } from './rich-text'
import type { CommentRun } from './rich-text'
import { createCommentThreadOperations } from './thread-operations'
import type { CommentWrite } from './thread-operations'

const range = (label: string, start: number): MentionRange => ({
  kind: 'person',
  id: label,
  label,
  start,
  end: start + label.length,
})

test('of overlapping mentions the first stays, and none that the text does not bear out', () => {
  const text = '@Ann @Bo'
  const ranges = [range('@Bo', 5), range('n @', 3), range('@Ann', 0), range('@bo', 5)]
  expect(normalizeMentionRanges(text, ranges)).toEqual([range('@Ann', 0), range('@Bo', 5)])
})

test.each([
  ['@Ann or @Bo', '@Ann and @Bo', [0, 9]],
  ['@Ann or @Bo', '@Anna or @Bo', [0, 9]],
  ['@Ann or @Bo', '@Axnn or @Bo', [9]],
  ['@Ann or @Bo', '@Bo', []],
  ['@Ann or @Bo', '@Ann or @Bo', [0, 8]],
])('mentions of "%s" in "%s"', (before, after, starts) => {
  const ranges = [range('@Ann', 0), range('@Bo', 8)]
  expect(shiftMentionRanges(ranges, before, after).map(({ start }) => start)).toEqual(starts)
})

const provider: MentionProvider = {
  // Knows whole names only. "Ann." is unknown, so the full stop has to be dropped before a second
  // try.
  resolve: (name) => (/^(?:Ann|Bo)$/.test(name) ? { label: name } : undefined),
  search: async () => [],
}
test.each<[string, CommentRun[], string]>([
  ['a name and a full stop', [{ text: 'ask @Ann.' }], 'ask |[@Ann]|.'],
  ['an address', [{ text: 'me@Ann' }], 'me@Ann'],
  ['a name over two runs', [{ text: '@A' }, { text: 'nn now', bold: true }], '[@Ann]| now'],
  ['a link', [{ text: '@Ann', href: 'https://a.example' }, { text: ' @Bo' }], '@Ann| |[@Bo]'],
  ['two names', [{ text: '@Ann @Bo' }], '[@Ann]| |[@Bo]'],
])('finds mentions in %s', (_, runs, expected) => {
  const shown = detectMentionsInRuns(runs, provider)
  expect(shown.map(({ text, mention }) => (mention ? `[${text}]` : text)).join('|')).toBe(expected)
})

test.each([
  ['ask @An', 7, '@', { start: 4, query: 'An' }],
  ['@', 1, '@', { start: 0, query: '' }],
  ['@An now', 7, '@', undefined],
  ['me@An', 5, '@', undefined],
  ['问 @林', 4, '@', { start: 2, query: '林' }],
  ['+An', 3, '+', { start: 0, query: 'An' }],
])('the query of "%s"', (text, caret, trigger, query) => {
  // The name has to reach up to the caret, so a space ends it, and a trigger right behind a
  // letter, as in an address, begins none.
  expect(findMentionQuery(text, caret, trigger)).toEqual(query)
})

test('rich text as HTML', () => {
  expect(richRunsToHtml([])).toBe('<div><br></div>')
  // The second and third links are refused, one for its scheme and one for its quotes, so their
  // texts stay and run together as "xy".
  const runs = [
    { text: '<a>', bold: true, italic: true, color: 'red' },
    { text: 'x', href: 'javascript:alert(1)' },
    { text: 'y', href: 'https://a.example/?b="c"' },
    { text: 'z', href: 'https://a.example/?b&c' },
  ]
  expect(richRunsToHtml([{ runs }])).toBe(
    '<div><span style="color:red"><i><b>&lt;a&gt;</b></i></span>xy<a href="https://a.example/?b&amp;c">z</a></div>',
  )
})

const items = [
  { id: 'a', text: 'first' },
  { id: 'b', parentId: 'a', text: 'answer' },
  { id: 'c', text: 'done', done: true },
  { id: 'd', text: 'kept' },
  { id: 'e', parentId: 'd', text: 'fixed', canDelete: false, canEdit: false },
]
const body = [{ runs: [] }]
type Operations = ReturnType<typeof createCommentThreadOperations<void>>
// Undefined means that nothing may be written. Text is compared after trimming, so " first " alone
// is no change, but with a body it is. An empty text keeps the old one and still resolves the
// thread.
test.each<[string, (thread: Operations) => void, CommentWrite | undefined]>([
  [
    'an answer to an answer',
    (thread) => thread.add(' x ', 'b'),
    { type: 'add', text: 'x', mentions: [], parentId: 'a' },
  ],
  ['a new thread', (thread) => thread.add('x', undefined, body), { type: 'add', text: 'x', mentions: [], body }],
  ['an empty text', (thread) => thread.add('  '), undefined],
  ['an answer to what is resolved', (thread) => thread.add('x', 'c'), undefined],
  ['an answer to nothing', (thread) => thread.add('x', 'z'), undefined],
  ['only more space', (thread) => thread.update('a', ' first ', false), undefined],
  [
    'more space and a body',
    (thread) => thread.update('a', ' first ', false, body),
    { type: 'update', id: 'a', text: 'first', done: false, body },
  ],
  ['no text', (thread) => thread.update('a', '', true), { type: 'update', id: 'a', text: 'first', done: true }],
  ['an answer that resolves', (thread) => thread.update('b', 'answer', true), undefined],
  ['a text that is fixed', (thread) => thread.update('e', 'x', false, body), undefined],
  ['a thread', (thread) => thread.remove('a'), { type: 'delete', id: 'a', ids: ['a', 'b'] }],
  ['a thread with an answer that stays', (thread) => thread.remove('d'), undefined],
])('writes %s', (_, act, expected) => {
  const written: CommentWrite[] = []
  // `items` stays as it is, so each row starts from the same threads.
  act(createCommentThreadOperations({ read: () => items, write: (change) => void written.push(change) }))
  expect(written).toEqual(expected ? [expected] : [])
})
