/*
 * Drives useFindReplace against a fake source whose document is a plain string in a ref. The fake
 * records what is revealed and highlighted, and the tests compare that with the status, the items
 * and the text left over. Single parts of the source are swapped to hold answers back, to fail or
 * to choose the starting match. A change of the ref is noticed through revision, which a watcher
 * follows a tick later.
 */
import { effectScope, nextTick, ref, shallowRef } from 'vue'
import { expect, test, vi } from 'vitest'
import { useFindReplace } from './find-replace'
import type { EditorFindSource, FindReplaceOptions } from './find-replace'

/** Finds the query in a text; matches are called by their position. */
function setUp(text: string, options: FindReplaceOptions = {}, fields: Partial<EditorFindSource> = {}) {
  const document = ref(text)
  const revealed: string[] = []
  const highlight = vi.fn()
  const source = shallowRef<EditorFindSource | null>({
    async search(query, { limit }) {
      const matches = [...document.value.matchAll(new RegExp(query, 'g'))].map(({ index }) => ({ id: `${index}` }))
      return { matches: matches.slice(0, limit), total: matches.length }
    },
    describe: ({ id }) => ({ id, label: id }),
    capability: () => ({ replace: true }),
    reveal: ({ id }) => revealed.push(id),
    highlight,
    replaceOne({ id }, replacement) {
      const at = Number(id)
      // Cuts out exactly one character, so this fake fits only queries of one letter.
      document.value = document.value.slice(0, at) + replacement + document.value.slice(at + 1)
      return 1
    },
    replaceAll(query, replacement) {
      const count = document.value.split(query).length - 1
      document.value = document.value.replaceAll(query, replacement)
      return count
    },
    revision: () => document.value,
    ...fields,
  })
  const scope = effectScope()
  const find = scope.run(() => useFindReplace(source, options))!
  return { find, source, document, revealed, highlight, scope }
}

test('steps through the matches and around the ends', async () => {
  const { find, revealed, highlight, scope } = setUp('a-a-a')
  expect(find.status.value).toBe('Enter a search term')
  await find.setQuery('x')
  expect(find.status.value).toBe('No results')
  await find.setQuery('a')
  expect(find.status.value).toBe('1 of 3')
  // Nothing is active yet and position 0 is next, so a step back wraps to position 2, id 4; the
  // two steps on then reach ids 0 and 2.
  await find.submit(-1)
  await find.submit(1)
  await find.submit(1)
  expect(revealed).toEqual(['4', '0', '2'])
  expect(find.status.value).toBe('2 of 3')
  await nextTick()
  expect(highlight).toHaveBeenLastCalledWith([{ id: '0' }, { id: '2' }, { id: '4' }], '2')
  scope.stop()
  expect(highlight).toHaveBeenLastCalledWith([], '')
})

test.each([
  ['on', 1, '2'],
  ['back', -1, '0'],
] as const)('goes %s from what is read', async (_, step, expected) => {
  // The nearest match is id 2, at position 1. Going on lands on it, as it hasn't been visited yet;
  // going back lands before it, on id 0.
  const { find, revealed } = setUp('a-a-a', {}, { nearest: ([, second]) => second })
  await find.setQuery('a')
  await find.submit(step)
  expect(revealed).toEqual([expected])
})

test('goes to the first match when Enter comes before the answer', async () => {
  const { find, revealed } = setUp('b-a')
  // Not awaited on purpose: submit itself waits for the running search.
  void find.setQuery('a')
  await find.submit(1)
  expect(revealed).toEqual(['2'])
})

test('lists no more matches than the limit, but goes on from what is read, and to those beyond them', async () => {
  const { find, revealed } = setUp('a'.repeat(600), {}, { nearest: (matches) => matches[400] })
  await find.setQuery('a')
  // With match 400 next, the window of 250 starts at 400 - 125 = 275 and ends at 524. All 600
  // matches are held, so the status counts beyond the window.
  expect([find.items.value.length, find.items.value[0]!.id, find.status.value]).toEqual([250, '275', '401 of 600'])
  await find.submit(1)
  await find.select({ id: '524', label: '' })
  // Position 525 lies just outside the window, which moves: 525 - 125 = 400 is capped at 600 - 250
  // = 350, so 350 to 599 are listed.
  await find.submit(1)
  expect([revealed, find.status.value]).toEqual([['400', '524', '525'], '526 of 600'])
  expect(find.items.value.map(({ id }) => id)).toContain('525')
})

test('replaces one and all, and says how many until something else is asked', async () => {
  const { find, document } = setUp('a-a-a')
  await find.setQuery('a')
  find.replacement.value = 'b'
  await find.submit(-1)
  await find.replaceCurrent()
  // The last match was replaced and none follows it, so the first of the two left becomes current.
  // That is why one step on gives '2 of 2'.
  expect([document.value, find.status.value, find.items.value.length]).toEqual(['a-a-b', '1 replaced', 2])
  await find.submit(1)
  expect(find.status.value).toBe('2 of 2')
  await find.replaceAll()
  expect([document.value, find.status.value]).toEqual(['b-b-b', '2 replaced'])
  await find.replaceAll()
  expect(find.status.value).toBe('0 replaced')
  find.clear()
  expect(find.status.value).toBe('Enter a search term')
})

test.each([
  ['what comes in may hold the query', 1, 'ab', 'ab-ab-ab'],
  ['one that was passed over stays', 2, 'b', 'a-b-b'],
])('after one was replaced, the next one behind it is shown and current: %s', async (_, steps, text, after) => {
  const { find, document, revealed } = setUp('a-a-a')
  await find.setQuery('a')
  find.replacement.value = text
  for (let step = 0; step < steps; step++) await find.submit(1)
  // Each pass replaces the current match and reveals the following one, so steps and passes add up
  // to 4 reveals. With 'ab' the total stays 3 instead of falling to 2, and that one extra match is
  // skipped as part of what came in.
  for (let match = steps; match <= 3; match++) await find.replaceCurrent()
  expect([document.value, revealed.length]).toEqual([after, 4])
})

// The search here ignores case: after 'A' the total is still 3 and only the labels tell the texts
// apart, while after 'b' the total itself falls to 0.
test.each(['b', 'A'])('says no longer that all are replaced by "%s" when that is taken back', async (by) => {
  const { find, document } = setUp(
    'a-a-a',
    {},
    {
      search: async (query) => {
        const found = [...document.value.matchAll(new RegExp(query, 'gi'))]
        return { matches: found.map(({ 0: text, index }) => ({ id: `${index}`, text })), total: found.length }
      },
      describe: (match) => ({ id: match.id, label: (match as unknown as { text: string }).text }),
    },
  )
  await find.setQuery('a')
  find.replacement.value = by
  await find.replaceAll()
  document.value += '-c'
  await find.refresh()
  expect(find.status.value).toBe('3 replaced')
  document.value = 'a-a-a'
  await find.refresh()
  expect(find.status.value).toBe('1 of 3')
})

test.each([
  ['in a document that can only be read', { readonly: () => true }, {}],
  ['when the source says no', {}, { capability: () => ({}) }],
  ['when single matches can not be replaced', {}, { replaceOne: undefined }],
])('replaces nothing %s', async (_, options, fields) => {
  const { find, document } = setUp('a', options, fields)
  await find.setQuery('a')
  find.replacement.value = 'b'
  await find.replaceCurrent()
  // Without replaceOne this is refused as well, since both operations ask the same canReplace.
  await find.replaceAll()
  expect([find.canReplace.value, document.value]).toEqual([false, 'a'])
})

test('follows the document, and drops answers that come too late', async () => {
  const answers: (() => void)[] = []
  const search = (query: string) =>
    new Promise<{ matches: { id: string }[]; total: number }>((resolve) =>
      answers.push(() => resolve({ matches: [{ id: query }], total: 1 })),
    )
  const { find, document } = setUp('', {}, { search })
  const first = find.setQuery('first')
  const second = find.setQuery('second')
  // Answered out of order: the first search ends last and must not overwrite the second.
  answers[1]!()
  await second
  answers[0]!()
  await first
  expect(find.items.value.map(({ id }) => id)).toEqual(['second'])
  document.value = 'changed'
  await nextTick()
  expect(answers).toHaveLength(3)
  find.clear()
  answers[2]!()
  await nextTick()
  expect(find.items.value).toEqual([])
})

test('a failing source fails the operation that asked it', async () => {
  const { find } = setUp('a', {}, { reveal: async () => Promise.reject(new Error('gone')) })
  await find.setQuery('a')
  await expect(find.submit(1)).rejects.toThrow('gone')
  // The match becomes active before reveal is awaited, so it stays current when that fails.
  expect(find.activeId.value).toBe('0')
})

test('says nothing of what was found before the search has ended', async () => {
  const answers: ((total: number) => void)[] = []
  const search = () =>
    new Promise<{ matches: { id: string }[]; total: number }>((resolve) =>
      answers.push((total) => resolve({ matches: total ? [{ id: '0' }] : [], total })),
    )
  const { find, scope } = setUp('', {}, { search })
  const first = find.setQuery('a')
  expect(find.status.value).toBe('Searching…')
  answers[0]!(1)
  await first
  expect(find.status.value).toBe('1 of 1')
  // The answer for 'a' is still held here, but it belongs to another query and must not show as '1
  // of 1'.
  const second = find.setQuery('ab')
  expect(find.status.value).toBe('Searching…')
  answers[1]!(0)
  await second
  expect(find.status.value).toBe('No results')
  scope.stop()
})
