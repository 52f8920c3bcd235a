/*
 * Checks how citation lists are recognised and read, how exported lists survive being read again,
 * and when two sources count as the same work. The reading cases run text through the parser and
 * compare the fields each case names. The round trip feeds the exporter's text back to that
 * parser, so a change on either side can break it.
 */
import { expect, test } from 'vitest'
import { exportCitationSources, isSameCitationSource } from '@/word/model'
import { parseCitationSources } from './index'

/**
 * Spread into inputs and expected results alike; a field written after the spread replaces the one
 * here.
 */
const miller = { author: [{ family: 'Miller', given: 'Ann B.' }], title: 'Quays', issued: { 'date-parts': [[2001]] } }
const bibliography = 'http://schemas.openxmlformats.org/officeDocument/2006/bibliography'

test.each([
  [
    'bibtex',
    '@comment{x}\n@article{mil01, author = {Miller, Ann B.}, title = "Quays", year = 2001, pages={3--9}, journal = {Ports {\\&} Ships}}',
    { ...miller, id: 'mil01', type: 'article-journal', page: '3-9', 'container-title': 'Ports & Ships' },
  ],
  [
    'bibtex',
    String.raw`@book{s, author = {S{\o}rensen, Ji{\v r}{\'\i} and M{\"u}ller, \r{A}se}, title = {\emph{Quays} of {\L}{\'o}d\'{z}~-- a guide}, url = {https://a.org/~ann\_b}}`,
    {
      author: [
        { family: 'Sørensen', given: 'Jiří' },
        { family: 'Müller', given: 'Åse' },
      ],
      title: 'Quays of Łódź -- a guide',
      URL: 'https://a.org/~ann_b',
    },
  ],
  [
    'ris',
    'TY  - BOOK\nAU  - Miller, Ann B.\nTI  - Quays\nPY  - 2001//\nSP  - 3\nEP  - 9\nPB  - Press\nER  - \n',
    { ...miller, id: '', type: 'book', publisher: 'Press', page: '3-9' },
  ],
  ['csl-json', JSON.stringify([{ id: 7, type: 'book', ...miller }, 3]), { id: '7', type: 'book', ...miller }],
  [
    'endnote-xml',
    '<?xml version="1.0"?><xml><records><record><rec-number>4</rec-number><ref-type name="Book"/><contributors><authors><author>Miller, Ann B.</author></authors></contributors><titles><title>Quays</title></titles><dates><year>2001</year></dates></record></records></xml>',
    { ...miller, id: '4', type: 'book' },
  ],
  [
    'word',
    `<b:Sources xmlns:b="${bibliography}"><b:Source><b:Tag>M1</b:Tag><b:SourceType>Book</b:SourceType><b:Title>Quays</b:Title><b:Year>2001</b:Year></b:Source></b:Sources>`,
    { id: 'M1', type: 'book', title: 'Quays', issued: miller.issued },
  ],
])('sources are read from %s', async (format, text, source) => {
  // Fields a case leaves out go unchecked, but the length of items has to match. That is how the
  // CSL JSON case shows that the stray 3 is dropped, while the numeric id 7 comes back as the
  // string '7'.
  expect(await parseCitationSources(text)).toMatchObject({ format, items: [source] })
})

test.each(['Dear all,', '{ broken', '', '<html></html>'])('"%s" is no list of sources', async (text) => {
  expect(await parseCitationSources(text)).toBeUndefined()
})

test('what is written for other programs comes back', async () => {
  const sources = [
    { ...miller, id: 'not a key', type: 'article-journal', page: '3-9', DOI: '10.1/x', 'container-title': 'Ports' },
    { ...miller, id: '2', type: 'book', author: [{ literal: 'Port Authority' }], publisher: 'Press' },
    { ...miller, id: '3', type: 'book' },
    { ...miller, id: '4', type: 'book' },
  ]
  for (const format of ['csl-json', 'bibtex', 'ris'] as const) {
    const items = (await parseCitationSources(exportCitationSources(sources, format)))!.items
    expect(items).toHaveLength(4)
    for (const [index, { id: _, ...source }] of sources.entries()) {
      // The second source has a literal author, 'Port Authority'. After RIS its title alone is
      // compared.
      const named = format === 'ris' && index === 1 ? { title: source.title } : source
      expect(items[index], format).toMatchObject(named)
    }
    // RIS brings the ids back alike, so four items leave one distinct id. The other formats must
    // keep four apart, even with 'not a key' among them.
    expect(new Set(items.map(({ id }) => id)).size).toBe(format === 'ris' ? 1 : 4)
  }
})

test('one work is known under other names', () => {
  const known = { id: 'a', title: 'The  Quays!' }
  expect(isSameCitationSource(known, { id: 'b', title: 'the quays' })).toBe(true)
  // An equal title isn't enough here: one side has an author and a year that the other lacks.
  expect(isSameCitationSource(known, { ...miller, id: 'b', title: 'the quays' })).toBe(false)
  const address = 'https://doi.org/10.1/X'
  // The DOI decides although the titles differ; the resolver prefix and the case of X don't count.
  expect(isSameCitationSource({ ...known, DOI: address }, { id: 'b', title: 'x', DOI: '10.1/x' })).toBe(true)
  expect(isSameCitationSource({ id: 'a' }, { id: 'b' })).toBe(false)
})
