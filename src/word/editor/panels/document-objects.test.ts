/*
 * Checks how captions are found for tables and figures, and how many figures a paragraph of
 * floating objects yields. The builders make bare nodes cast to the model's types, so a further
 * field that the tested code comes to rely on has to be added to them. The first set of cases
 * looks at single paragraphs, the test after it at neighbours that compete for captions, and the
 * last set at the geometry.
 */
import { expect, test } from 'vitest'
import type { ParagraphBlock, WordBlock } from '@/word/model'
import { documentPictures } from './document-figures'
import { detectCaptionText, documentTables } from './document-objects'

const paragraph = (id: string, ...children: readonly object[]) =>
  ({ id, type: 'paragraph', format: {}, children }) as unknown as ParagraphBlock
const text = (said: string) => ({ id: `t-${said}`, type: 'text', text: said })
/**
 * The text holds no typed number that would pass by itself, so recognition rests on the field's
 * counter.
 */
const counted = (counter: string) => [
  text('Nr. '),
  { id: counter, type: 'field', fieldType: 'SEQ', instruction: `SEQ ${counter}`, children: [text('1')] },
]
const picture = (id: string) => ({ id, type: 'inlinePicture', widthPx: 40, heightPx: 30 })
const table = (id: string) =>
  ({
    id,
    type: 'table',
    rows: [{ id: `${id}r`, cells: [{ id: `${id}c`, blocks: [paragraph(`${id}p`, text('A'))] }] }],
  }) as unknown as WordBlock

test.each([
  ['a counter of its kind', counted('Figure'), 'figure', true],
  ['another counter, whatever the text says', [text('Figure 2 '), ...counted('Equation')], 'figure', false],
  ['a typed number', [text('Fig. 3 The quay')], 'figure', true],
  ['a typed Chinese one', [text('表２ 价格')], 'table', true],
  ['a Roman one', [text('Table IV. Ships')], 'table', true],
  ['a sentence about one', [text('Tables are made of wood')], 'table', false],
] as const)('captions: %s', (_name, children, kind, isCaption) => {
  expect(detectCaptionText(paragraph('p', ...children), kind) !== undefined).toBe(isCaption)
})

// t2 goes without: its neighbours are another table and a paragraph without text. p2 has a caption
// on both sides and takes the one below.
test('each caption belongs to one object', () => {
  const blocks = [
    paragraph('c1', text('Table 1 Prices')),
    table('t1'),
    table('t2'),
    paragraph('f1', picture('p1')),
    paragraph('c2', text('Figure 1 The quay')),
    paragraph('f2', picture('p2')),
    paragraph('c3', text('Figure 2 A ship')),
  ]
  const captions = [...documentTables({ blocks }), ...documentPictures({ blocks, sections: [] })].map(
    ({ id, caption }) => [id, caption],
  )
  expect(captions).toEqual([
    ['t1', 'Table 1 Prices'],
    ['t2', undefined],
    ['p1', 'Figure 1 The quay'],
    ['p2', 'Figure 2 A ship'],
  ])
})

const floating = (id: string, type: string, [x, y, width, height]: readonly number[], more: object = {}) => ({
  id,
  type,
  wrap: 'square',
  horizontalPosition: { relativeTo: 'column', offsetPx: x },
  verticalPosition: { relativeTo: 'paragraph', offsetPx: y },
  widthPx: width,
  heightPx: height,
  ...more,
})
const label = (id: string, box: readonly number[]) =>
  floating(id, 'inlineDrawing', box, { elements: [{ id: `${id}e`, kind: 'shape', text: 'Here' }] })
const shapes = { elements: [{ id: 'e', kind: 'shape' }] }

// The picture covers 200 by 100 px. Label b at 180 has 20 × 20 = 400 of its 600 on it, which is
// enough; at 190 and 60 wide it has 200 of 1200, so all three objects are listed. The shape s
// starts 10 px beyond the group and still belongs to it.
test.each([
  ['labels on a picture', [label('a', [10, 10, 40, 20]), label('b', [180, 10, 30, 20])], ['p']],
  ['a label mostly beside it', [label('a', [10, 10, 40, 20]), label('b', [190, 10, 60, 20])], ['p', 'a', 'b']],
  [
    'a group with shapes around it',
    [
      floating('g', 'inlineDrawing', [0, 200, 50, 50], { ...shapes, container: 'group' }),
      floating('s', 'inlineDrawing', [60, 200, 50, 50], shapes),
    ],
    ['p', 'g'],
  ],
])('one figure or several: %s', (_name, drawings, ids) => {
  const picture = floating('p', 'inlinePicture', [0, 0, 200, 100])
  const found = documentPictures({ blocks: [paragraph('x', picture, ...drawings)], sections: [] })
  expect(found.map(({ id }) => id)).toEqual(ids)
})
