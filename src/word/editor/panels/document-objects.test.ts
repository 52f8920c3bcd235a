import { expect, test } from 'vitest'
import type { ParagraphBlock, WordBlock } from '@/word/model'
import { detectCaptionText, documentPictures, documentTables } from './document-objects'

const paragraph = (id: string, ...children: readonly object[]) =>
  ({ id, type: 'paragraph', format: {}, children }) as unknown as ParagraphBlock
const text = (said: string) => ({ id: `t-${said}`, type: 'text', text: said })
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
  const captions = [...documentTables({ blocks }), ...documentPictures({ blocks })].map(({ id, caption }) => [
    id,
    caption,
  ])
  expect(captions).toEqual([
    ['t1', 'Table 1 Prices'],
    ['t2', undefined],
    ['p1', 'Figure 1 The quay'],
    ['p2', 'Figure 2 A ship'],
  ])
})
