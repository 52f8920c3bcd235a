/*
 * Checks which paragraphs a text selection covers when it ends at the start of a line, runs
 * backwards or touches empty lines.
 */
import { expect, test } from 'vitest'
import { createBlankDocument, createParagraph } from '@/word/model'
import { selectionParagraphs } from './paragraph-formatting'

// Each end is a paragraph's id and an offset in its text; the last column lists the expected ids
// in reading order.
test.each([
  ['a line up to where the next one begins', ['a', 0], ['b', 0], 'a'],
  ['the same from below', ['b', 0], ['a', 0], 'a'],
  ['an empty line between others, and one letter', ['b', 1], ['c', 1], 'b empty c'],
  ['up to an empty line', ['b', 0], ['empty', 0], 'b'],
  ['everything, with an empty last line', ['a', 0], ['last', 0], 'a b empty c last'],
  ['a caret', ['b', 0], ['b', 0], 'b'],
] as const)('selected as paragraphs: %s', (_, [from, first], [to, last], expected) => {
  // Only ids of one letter get text, so "empty" and "last" have no letters and 0 is their only
  // offset.
  const blocks = ['a', 'b', 'empty', 'c', 'last'].map((id) => createParagraph(id, id.length === 1 ? id : ''))
  const document = { ...createBlankDocument('test'), blocks }
  const selection = { anchor: { blockId: from, offset: first }, focus: { blockId: to, offset: last } }
  expect(
    selectionParagraphs(document, selection)
      .map(({ id }) => id)
      .join(' '),
  ).toBe(expected)
})
