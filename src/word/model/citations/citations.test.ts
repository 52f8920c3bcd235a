/*
 * Checks the package's formatting and parsing through its index. Three small sources feed tables
 * of expected strings for bibliography entries and in-text citations, with italic runs marked by
 * asterisks so that text and styling are compared in one string. The remaining cases encode
 * clusters as field instructions, parse them back, and check which notation a changed citation
 * gets.
 */
import { expect, test } from 'vitest'
import {
  changedCitationInstruction,
  citationInstruction,
  formatBibliographyEntry,
  formatCitationCluster,
  normalizeCitationCluster,
  parseCitationField,
} from './index'

/**
 * The first word becomes the family name and the rest the given name, so "Smith John" is Smith,
 * John. This is the reverse of how endnote.ts reads a name without a comma.
 */
const names = (...list: string[]) =>
  list.map((name) => ({ family: name.split(' ')[0]!, given: name.split(' ').slice(1).join(' ') }))
const article = {
  id: 'a',
  type: 'article-journal',
  author: names('Smith John', 'Lee Kim', 'Cho Ann'),
  title: 'Roots',
  'container-title': 'Trees',
  volume: 12,
  issue: '3',
  page: '45-67',
  issued: { 'date-parts': [[2020]] },
}
const page = {
  id: 'w',
  type: 'webpage',
  author: names('Lee Kim'),
  title: 'Leaves',
  URL: 'https://a.example',
  accessed: { 'date-parts': [[2021, 2, 3]] },
}

/**
 * Has no date, so the cases below that use it show what each style writes when the year is
 * missing.
 */
const bare = { id: 'b', type: 'book', author: names('Miller Ada'), title: 'Bark' }

test.each([
  ['apa', article, 'Smith, J., Lee, K., & Cho, A. (2020). Roots. *Trees, 12*(3), 45-67.'],
  ['chicago', article, 'Smith, John, Kim Lee, and Ann Cho. 2020. "Roots." *Trees* 12 (3): 45-67.'],
  ['gb7714', article, '*Roots. *Smith, John, Lee, Kim and Cho, Ann. 2020. 3, 2020, Trees, Vol. 12, pp. 45-67.'],
  ['harvard', page, 'Lee, K., n.d. *Leaves. *[Online] \nAvailable at: https://a.example\n[Accessed 3 February 2021].'],
  ['ieee', article, 'J. Smith, K. Lee and A. Cho, "Roots," *Trees, *vol. 12, no. 3, pp. 45-67, 2020. '],
  ['mla', page, 'Lee, Kim. *Leaves*. n.d. 3 February 2021. <https://a.example>.'],
  ['turabian', { id: 'x' }, 'n.d.'],
  ['apa', bare, 'Miller, A. (n.d.). *Bark.*'],
  ['chicago', bare, 'Miller, Ada. n.d. *Bark.*'],
  ['gb7714', bare, 'Miller, Ada. *Bark. *'],
  ['harvard', bare, 'Miller, A., n.d. *Bark. *'],
  ['ieee', bare, 'A. Miller, Bark. '],
  ['ieee', { ...bare, author: names('田 𠮷子') }, '𠮷. 田, Bark. '],
  ['mla', bare, 'Miller, Ada. *Bark*. n.d.'],
  ['turabian', bare, 'Miller, Ada. *Bark.* n.d.'],
  ['chicago', { ...bare, type: 'webpage', URL: 'https://a.example' }, 'Miller, Ada. n.d. *Bark.* https://a.example.'],
])('lists a source in the style %s', (style, source, expected) => {
  // Only the joined text is compared; how the formatter splits it into runs shows only where
  // italics begin or end.
  const text = formatBibliographyEntry(style, source).map((one) => (one.italic ? `*${one.text}*` : one.text))
  expect(text.join('')).toBe(expected)
})

test.each([
  ['apa', 3, '(Smith, Lee, & Cho, 2020, p. 4)'],
  ['chicago', 2, '(Smith and Lee 2020, 4)'],
  ['ieee', 1, '[7, p. 4]'],
  ['gb7714', 1, '(Roots, 2020 p. 4)'],
])('cites a source in the style %s', (style, count, expected) => {
  // Cutting the author list to the given count lets one source cover one, two and three authors.
  const source = { ...article, author: article.author.slice(0, count) }
  expect(formatCitationCluster(style, [{ source, number: 7, pages: '4' }])).toBe(expected)
})

test.each([
  ['apa', '(Miller, n.d.)'],
  ['chicago', '(Miller n.d.)'],
  ['mla', '(Miller)'],
])('cites a source without a year in the style %s', (style, expected) => {
  expect(formatCitationCluster(style, [{ source: bare, number: 1 }])).toBe(expected)
})

test('a title stands in the place of an author that is left out, unless it is left out, too', () => {
  // Options are spread last, so each call changes only what it names.
  const cite = (more: object) => formatCitationCluster('apa', [{ source: article, number: 1, ...more }])
  expect(cite({ suppressAuthor: true })).toBe('(Roots, 2020)')
  expect(cite({ suppressAuthor: true, suppressTitle: true })).toBe('(2020)')
})

test('citations come back from their fields', () => {
  // The umlaut needs UTF-8 bytes before base64, and the plus sign must survive inside an id.
  const cluster = { id: 'c', items: [{ sourceId: 'Ärger+1', locator: '4', suppressAuthor: false }] }
  // The added spaces show that parsing trims the code. suppressAuthor is given as false because
  // normalizing writes it every time, and toEqual would notice the difference.
  expect(parseCitationField(` ${citationInstruction(cluster)} `)).toEqual(cluster)
  expect(parseCitationField('ADDIN PEMLO_CSL_CITATION %%')).toBeUndefined()
  // The language switch is skipped with its value, and the closing \n affects Cho alone.
  expect(parseCitationField('CITATION Lee21 \\p 4-5 \\l 1033 \\m Cho \\n')).toEqual({
    id: 'citation:Lee21+Cho',
    items: [
      { sourceId: 'Lee21', locator: '4-5', label: 'page', suppressAuthor: false },
      { sourceId: 'Cho', suppressAuthor: true },
    ],
  })
})

// An undefined third column means the result must be the base64 form instead of Word's.
test.each([
  ['CITATION Lee21 \\l 1033', { locator: '4-5' }, 'CITATION Lee21 \\p 4-5 \\l 1033 \\m Cho'],
  ['CITATION Lee21', { prefix: 'see also', suppressYear: true }, 'CITATION Lee21 \\f "see also" \\y \\m Cho'],
  ['CITATION Lee21', { locator: '2', label: 'chapter' }, undefined],
  ['ADDIN PEMLO_CSL_CITATION e30', {}, undefined],
])('%s that is changed by %o stays one of Word while Word can say it', (before, change, after) => {
  const items = [{ sourceId: 'Lee21', ...change }, { sourceId: 'Cho' }]
  const cluster = normalizeCitationCluster({ items })!
  const instruction = changedCitationInstruction(before, cluster)
  expect(instruction).toBe(after ?? citationInstruction(cluster))
  // toMatchObject allows extra keys, since parsing \p adds a label of "page" that the cluster
  // lacks.
  expect(parseCitationField(instruction)!.items).toMatchObject(cluster.items)
})
