/*
 * Checks that a source survives the way into a dialog draft and back, and that suggested tags
 * avoid those taken.
 */
import { expect, test } from 'vitest'
import { draftOfSource, emptySource, freeTag, sourceOfDraft, suggestSourceTag } from './source-draft'

test('a source is described in a dialog and keeps what the dialog does not show', () => {
  const draft = {
    ...emptySource,
    authors: 'Miller, Ann; Bo Li',
    issued: ['2001', '', '4'] as const,
    values: { title: ' Quays ' },
  }
  const source = sourceOfDraft(draft, 'Mil01')
  // The day '4' is dropped because the month before it is empty, and both ways to write a name
  // give the same parts.
  expect(source).toEqual({
    id: 'Mil01',
    type: 'book',
    author: [
      { family: 'Miller', given: 'Ann' },
      { family: 'Li', given: 'Bo' },
    ],
    title: 'Quays',
    issued: { 'date-parts': [[2001]] },
  })
  const edited = sourceOfDraft(draftOfSource({ ...source, keyword: 'ports' }), 'Mil01', { ...source, keyword: 'ports' })
  expect(edited).toEqual({ ...source, keyword: 'ports' })
  const mixed = { id: 'x', type: 'post-weblog', author: [{ literal: 'Port Office' }, { family: 'Li' }], title: 'A' }
  expect(sourceOfDraft({ ...draftOfSource(mixed), values: { title: 'B' } }, 'x', mixed)).toEqual({
    ...mixed,
    title: 'B',
  })
  // 'Mil01' and 'Mil011' are taken, so the number behind the tag goes up to 2.
  expect(suggestSourceTag(source, new Set(['Mil01', 'Mil011']))).toBe('Mil012')
  expect(freeTag('Ports', new Set(['Ports']))).toBe('Ports1')
})
