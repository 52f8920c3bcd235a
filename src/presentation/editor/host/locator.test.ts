/*
 * Checks what a locator and its highlights select in a small made-up deck, as plain data without a
 * mounted editor. The table of cases runs highlights against the second slide, and the last test
 * covers a table cell and a slide that can't be found.
 */
import { expect, test } from 'vitest'
import type { PptxDocument, PptxElement } from '../../model'
import { locatorSelection } from './locator'

/**
 * The file's id is the id without its first letter, so 'a2' can also be asked for as '2'.
 */
const text = (id: string, words: string) =>
  ({
    id,
    sourceElementId: id.slice(1),
    type: 'text',
    paragraphs: [{ runs: [{ text: words }] }],
  }) as unknown as PptxElement
const table = { id: 't4', type: 'table', rows: [], colWidths: [] } as unknown as PptxElement
const deck = {
  slides: [
    { id: '1', elements: [] },
    { id: '2', sourceId: 'rId9', elements: [text('a2', 'One word'), text('b3', 'another word'), table] },
  ],
} as unknown as PptxDocument

// In the third case 'a2' and '2' mean the same element and 'gone' means none, which leaves one id.
// In the fourth, occurrence counts from 0 and case is ignored, so 1 is the hit in b3.
test.each([
  ['a slide by its id in the file', { slideId: 'rId9' }, [], []],
  ['an element by its id in the file', { slideId: '2', shapeId: '3' }, [], ['b3']],
  ['elements that are named, once', { slideId: '2' }, [{ type: 'element', ids: ['a2', '2', 'gone'] }], ['a2']],
  ['the second place of a text', { slideId: '2' }, [{ type: 'text', text: 'WORD', occurrence: 1 }], ['b3']],
  ['nothing of another slide', { slideId: '2' }, [{ locator: { slideId: '1' }, type: 'element', ids: ['a2'] }], []],
] as const)('a locator shows %s', (_, locator, highlights, elementIds) => {
  expect(locatorSelection(deck, locator, highlights)).toEqual({ slideId: '2', elementIds })
})

test('a locator can mean a cell, and a slide that is gone', () => {
  const cell = locatorSelection(deck, { slideId: '2', shapeId: 't4', cell: { row: 1, column: 2 } })
  expect(cell?.tableCellSelection).toMatchObject({ elementId: 't4', anchorRow: 1, focusColumn: 2 })
  expect(locatorSelection(deck, { slideId: 'gone' })).toBeUndefined()
})
