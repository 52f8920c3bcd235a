import { expect, test } from 'vitest'
import { isSameSource, parseCitationSources } from './import-sources'
import { draftOfSource, emptySource, sourceOfDraft, suggestSourceTag } from './source-draft'

const miller = { author: [{ family: 'Miller', given: 'Ann B.' }], title: 'Quays', issued: { 'date-parts': [[2001]] } }

test.each([
  [
    'BibTeX',
    '@comment{x}\n@article{mil01, author = {Miller, Ann B.}, title = "Quays", year = 2001, pages={3--9}, journal = {Ports {\\&} Ships}}',
    { ...miller, id: 'mil01', type: 'article-journal', page: '3–9', 'container-title': 'Ports & Ships' },
  ],
  [
    'RIS',
    'TY  - BOOK\nAU  - Miller, Ann B.\nTI  - Quays\nPY  - 2001//\nPB  - Press\nER  - \n',
    { ...miller, id: '', type: 'book', publisher: 'Press' },
  ],
  ['CSL JSON', JSON.stringify([{ id: 7, type: 'book', ...miller }]), { id: '7', type: 'book', ...miller }],
])('sources are read from %s', (_, text, source) => {
  expect(parseCitationSources(text)).toEqual([source])
})

test('other files are no sources, and the same work is known again', () => {
  expect(parseCitationSources('Dear all,')).toBeUndefined()
  expect(parseCitationSources('{ broken')).toBeUndefined()
  expect(isSameSource({ id: 'a', title: 'The  Quays!' }, { id: 'b', title: 'the quays' })).toBe(true)
  expect(isSameSource({ id: 'a', title: 'Quays', DOI: '1' }, { id: 'b', title: 'Quays', DOI: '2' })).toBe(false)
})

test('a source is described in a dialog and keeps what the dialog does not show', () => {
  const draft = { ...emptySource, authors: 'Miller, Ann; Bo Li', year: '2001', day: '4', values: { title: ' Quays ' } }
  const source = sourceOfDraft(draft, 'Mil01')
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
  expect(suggestSourceTag(source, new Set(['Mil01', 'Mil011']))).toBe('Mil012')
})
