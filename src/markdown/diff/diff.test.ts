/*
 * Checks how texts are compared line by line, token by token and word by word, and what a long
 * embedded picture looks like in the result.
 */
import { expect, it } from 'vitest'
import { changedStretches } from './changed-stretches'
import { diffLines } from './line-diff'
import { diffTokens, diffWords } from './token-diff'

it('numbers the lines of both texts', () => {
  const { rows, insertions, deletions, unchanged, changed } = diffLines('a\r\nb\nc', 'a\nx\nc')
  expect(rows.map(({ kind, originalLine, modifiedLine }) => [kind, originalLine, modifiedLine])).toEqual([
    ['context', 1, 1],
    ['delete', 2, null],
    ['insert', null, 2],
    ['context', 3, 3],
  ])
  expect([insertions, deletions, unchanged, changed]).toEqual([1, 1, 2, true])
  expect(diffLines('a', 'a').changed).toBe(false)
  expect(diffLines('', 'a\nb').rows.map(({ modifiedLine }) => modifiedLine)).toEqual([1, 2])
})

it('prefers insertions among tokens', () => {
  const tokens = (text: string) => [...text].map((letter) => ({ text: letter }))
  // On a tie the insertion wins: dropping either the first "a" or the first "b" leaves one letter
  // to keep, so "b" is inserted, "a" is equal and the old "b" goes last.
  const steps = diffTokens(tokens('ab'), tokens('ba'))
  expect(steps.map((step) => step.kind)).toEqual(['insert', 'equal', 'delete'])
})

it('finds changed words, and characters where there are no spaces', () => {
  expect(diffWords('the old cat', 'the new cat')).toEqual({
    deleted: [{ start: 4, end: 7 }],
    inserted: [{ start: 4, end: 7 }],
  })
  expect(diffWords('中文字', '中国字')).toEqual({ deleted: [{ start: 1, end: 2 }], inserted: [{ start: 1, end: 2 }] })
  // Letters and blanks each count as a token: 6000 on both sides make 36 million comparisons,
  // above the limit of 4 million.
  expect(diffWords('a '.repeat(3000), 'b '.repeat(3000))).toBeUndefined()
})

it('shows no letters of pictures', () => {
  const picture = `![a](data:image/png;base64,${'iVBORw0K'.repeat(500)})`
  const [stretch] = changedStretches(diffLines('b', `b\n${picture}`))
  // The picture is the line added last, so it is the last row.
  const last = stretch?.kind === 'rows' ? stretch.rows.at(-1)?.pieces : []
  expect(last).toEqual([{ text: '![a](data:image/png;base64,…)', changed: false }])
})
