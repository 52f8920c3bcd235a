/*
 * Checks that ranges spanning several paragraphs keep one beginning and one end when paragraphs
 * are deleted, emptied or split. Each test opens a small document, runs commands on it, saves it
 * and inspects `word/document.xml` from the saved package, so the written markup is tested rather
 * than the model.
 */
import { expect, test } from 'vitest'
import { OpenXmlPackage } from '@/ooxml'
import type { DocxCommand } from '@/word/model'
import { body, ids, openDocument, range, run } from '../document.fixture'
import type { WordKernel } from '../word-kernel'

const remove = (kernel: WordKernel, ...place: [from: number, start: number, to: number, end: number]): DocxCommand => ({
  type: 'text.delete',
  range: range(kernel, ...place),
})

test.each<[string, (kernel: WordKernel) => DocxCommand]>([
  ['their first paragraph is emptied', (k) => remove(k, 0, 0, 0, 3)],
  ['their beginning goes with a paragraph', (k) => remove(k, 0, 0, 1, 1)],
  ['their end goes', (k) => remove(k, 1, 1, 2, 3)],
  ['a paragraph is cut in two', (k) => ({ type: 'paragraph.split', at: range(k, 1, 2, 1, 2).anchor })],
  ['only one paragraph is left of them', (k) => ({ type: 'paragraph.delete', blockIds: ids(k).slice(1, 3) })],
])('bookmarks and comments begin and end once when %s', (_, change) => {
  // The bookmark and the comment 'Both' run from inside 'One' to inside 'three'; the comment 'Two'
  // covers just the second paragraph. The changes thus hit a beginning, a middle, an end or a
  // whole range.
  const kernel = openDocument(body('One', 'two', 'three', 'four'))
  run(kernel, [
    { type: 'bookmark.add', range: range(kernel, 0, 1, 2, 2), name: 'mark' },
    { type: 'comment.add', range: range(kernel, 0, 1, 2, 2), text: 'Both' },
    { type: 'comment.add', range: range(kernel, 1, 0, 1, 3), text: 'Two' },
  ])
  // `change` is evaluated after the first run, so its ranges and block ids come from the document
  // that already has the marks.
  run(kernel, change(kernel))
  const xml = new OpenXmlPackage(kernel.save()).load('word/document.xml')!
  // The space after the name ends the match there, so longer element names aren't counted.
  const count = (name: string) => xml.split(`<w:${name} `).length - 1
  // Read after the change, because deleting text can take a comment along; the marks must match
  // the comments that remain.
  const comments = kernel.document.comments.length
  expect([count('bookmarkStart'), count('bookmarkEnd')]).toEqual([1, 1])
  expect(['commentRangeStart', 'commentRangeEnd', 'commentReference'].map(count)).toEqual(Array(3).fill(comments))
})

test.each([
  [0, '[two three] four'],
  [1, '[one three] four'],
  [2, '[one two] four'],
])('a bookmark of the file over several paragraphs stays when paragraph %i goes', (index, expected) => {
  const text = (letters: string) => `<w:r><w:t>${letters}</w:t></w:r>`
  const kernel = openDocument(
    body(
      `<w:p><w:bookmarkStart w:id="1" w:name="x"/>${text('one')}</w:p>`,
      'two',
      `<w:p>${text('three')}<w:bookmarkEnd w:id="1"/></w:p>`,
      'four',
    ),
  )
  run(kernel, { type: 'paragraph.delete', blockIds: [ids(kernel)[index]!] })
  const xml = new OpenXmlPackage(kernel.save()).load('word/document.xml')!
  // The brackets must go in before the tags are stripped, and paragraph ends must become spaces
  // first, or the words would run together. Deleting paragraph 0 has to move the beginning to
  // 'two', giving '[two three] four'.
  const marked = xml.replace(/<w:bookmarkStart[^>]*>/, '[').replace(/<w:bookmarkEnd[^>]*>/, ']')
  expect(
    marked
      .replace(/<\/w:p>/g, ' ')
      .replace(/<[^>]*>/g, '')
      .trim(),
  ).toBe(expected)
})

// Paragraph 0 holds the beginning, code and separator, paragraph 2 only the end, so either
// deletion would leave half a field if the marks went too.
test.each([0, 1, 2])('a field over several paragraphs stays whole when paragraph %i goes', (index) => {
  const mark = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`
  const code = '<w:r><w:instrText xml:space="preserve"> INCLUDETEXT "x" </w:instrText></w:r>'
  const kernel = openDocument(
    body(
      `<w:p>${mark('begin')}${code}${mark('separate')}<w:r><w:t>one</w:t></w:r></w:p>`,
      'two',
      `<w:p>${mark('end')}</w:p>`,
      'four',
    ),
  )
  run(kernel, { type: 'paragraph.delete', blockIds: [ids(kernel)[index]!] })
  const xml = new OpenXmlPackage(kernel.save()).load('word/document.xml')!
  // Matches come in document order, so the comparison catches lost, doubled and misplaced marks
  // alike.
  const marks = Array.from(xml.matchAll(/fldCharType="(\w+)"|(INCLUDETEXT)/g), ([, type, name]) => type ?? name)
  expect(marks).toEqual(['begin', 'INCLUDETEXT', 'separate', 'end'])
})
