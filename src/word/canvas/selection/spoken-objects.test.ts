/*
 * Checks the words for a picture with and without a description, for a drawing that has only text
 * in its shapes, and for two objects at once.
 */
import { expect, test } from 'vitest'
import { createBlankDocument, createParagraph, type InlineNode } from '@/word/model'
import { spokenObjects } from './spoken-objects'

const nodes = [
  { id: 'cat', type: 'inlinePicture', altText: 'A cat' },
  { id: 'photo', type: 'inlinePicture', altText: '' },
  { id: 'box', type: 'inlineDrawing', elements: [{ id: 'e', kind: 'shape', text: 'Next steps' }] },
] as readonly InlineNode[]
const document = {
  ...createBlankDocument('Objects'),
  blocks: [{ ...createParagraph('p', ''), children: nodes }],
}

test.each([
  [['cat'], 'docx.canvas.selected A cat'],
  [['photo'], 'docx.canvas.selected docx.canvas.picture'],
  [['box'], 'docx.canvas.selected Next steps'],
  [['cat', 'box'], 'docx.canvas.selectedMany 2'],
])('%j: %s', (ids, said) => {
  // Stands in for the translation by joining the key and its values, so an expected string shows
  // both.
  const t = (key: string, values: object = {}) => [key, ...Object.values(values)].join(' ')
  expect(spokenObjects(document, new Set(ids), t)).toBe(said)
})
