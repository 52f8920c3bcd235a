/*
 * Checks searching, reading places and finding matches again on small chapters. The books are
 * stubs with just a spine and `readText`, so code under test that reads more of a book needs more
 * here. Tests that search must await the kernel first.
 */
import { expect, test } from 'vitest'
import { loadFormatsKernel } from '@/core/kernels'
import type { EpubBook } from './book'
import { findTextOccurrence, searchEpubBook, textFractionAt } from './search'

const pageOf = (body: string) => `<html xmlns="http://www.w3.org/1999/xhtml"><body>${body}</body></html>`

// Chapters are visited as 1, 2, 0, 1. The second fox begins at character 11, past the middle, so
// the first visit to chapter 1 gives only that one and the last visit only the first.
test('a search finds what comes next first, what stands before that in its chapter last', async () => {
  const page = pageOf('<p>fox, hare, fox</p>')
  const spine = [0, 1, 2].map((index) => ({ index, href: `${index}.xhtml`, mediaType: 'application/xhtml+xml' }))
  const book = { spine, readText: () => page } as unknown as EpubBook
  const found: string[] = []
  await loadFormatsKernel()
  for await (const { index, occurrence } of searchEpubBook(book, 'fox', {
    from: { index: 1, fraction: 0.5 },
    limit: 6,
  }))
    found.push(`${index}.${occurrence}`)
  expect(found).toEqual(['1.1', '2.0', '2.1', '0.0', '0.1', '1.0'])
})

// A point gives child numbers from the body down, then an offset: `2/2/0:2` is the third child,
// its third child, the text in it, two letters on. Before "hare" stand 6 of 10 characters: "fox",
// one that separates the paragraphs, a comma and a space. `7:0` leads nowhere.
test('the place that one reads counts by the text before it, whatever stands there', () => {
  const page = pageOf('<p>fox</p><hr/><p><img/>, <b>hare</b></p>')
  const item = { index: 0, href: '0.xhtml', mediaType: 'application/xhtml+xml', linear: true, size: 1 }
  const book = { spine: [item], readText: () => page } as unknown as EpubBook
  expect(['0/0:0', '2/2/0:0', '2/2/0:2', '7:0'].map((point) => textFractionAt(book, item, point))).toEqual([
    0,
    0.6,
    0.8,
    undefined,
  ])
})

test('lines that touch in the source are set apart around and in what is found', async () => {
  const page = pageOf('<h1>Fo<b>x</b></h1><p>A <i>h</i>are<br/>ran.</p><p>Then</p>')
  const spine = [{ index: 0, href: '0.xhtml', mediaType: 'application/xhtml+xml' }]
  const book = { spine, readText: () => page } as unknown as EpubBook
  await loadFormatsKernel()
  const found: string[] = []
  for await (const { before, match, after } of searchEpubBook(book, 'hare')) found.push(before, match, after)
  expect(found).toEqual(['Fox A ', 'hare', ' ran. Then'])
  const { body } = new DOMParser().parseFromString(page, 'text/html')
  // A range's `toString` joins text nodes without the breaks set between them, hence "FoxA". The
  // searched text does have them, so "hareran" finds nothing.
  expect(['fox a', 'hare ran', 'hareran'].map((words) => findTextOccurrence(body, words, 0)?.toString())).toEqual([
    'FoxA',
    'hareran',
    undefined,
  ])
})
