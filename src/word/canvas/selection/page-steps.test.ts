/*
 * Walks page by page over one paragraph that takes three pages and a table that takes two, and
 * checks each landing place. Pages are plain objects with layout offsets, so no layout runs, and
 * every step starts from the place that the one before it gave.
 */
import { expect, test } from 'vitest'
import { createParagraph, type TableBlock } from '@/word/model'
import { placeOnNextPage } from './page-steps'

const paragraph = (id: string, length: number) => createParagraph(id, 'x'.repeat(length))
const long = paragraph('long', 300)
/**
 * A piece keeps the id and all letters of the paragraph; just the two offsets tell which part
 * stands on the page.
 */
const piece = (start: number, end: number) => ({ ...long, __layoutStartOffset: start, __layoutEndOffset: end })
const table = (ids: readonly string[], repeated: number) => {
  const rows = ids.map((id) => ({ id: `row-${id}`, cells: [{ id: `cell-${id}`, blocks: [paragraph(id, 10)] }] }))
  return { id: 'table', type: 'table', rows, __layoutRepeatedRows: repeated } as unknown as TableBlock
}
const pages = [
  { blocks: [paragraph('a', 10), piece(0, 100)] },
  { blocks: [piece(100, 200)] },
  { blocks: [piece(200, 300), paragraph('b', 10)] },
  { blocks: [table(['head', 'c'], 0)] },
  { blocks: [table(['head', 'd'], 1)] },
  { blocks: [paragraph('e', 10)] },
]
const known = [long, ...['a', 'b', 'head', 'c', 'd', 'e'].map((id) => paragraph(id, 10))]

// Going up, 199 is the last offset of the middle piece, as 200 already belongs to the next page;
// `a` then caps it at its length, 10.
test.each<[key: string, step: 1 | -1, places: readonly [string, number][]]>([
  [
    'Page Down',
    1,
    [
      ['a', 4],
      ['long', 100],
      ['long', 200],
      ['head', 10],
      ['d', 10],
      ['e', 10],
    ],
  ],
  [
    'Page Up',
    -1,
    [
      ['e', 4],
      ['d', 4],
      ['head', 4],
      ['long', 200],
      ['long', 199],
      ['a', 10],
    ],
  ],
])('%s goes on where a paragraph or a table takes several pages', (_key, step, [start, ...places]) => {
  let [blockId, offset] = start!
  const found = places.map(() => {
    ;({ blockId, offset } = placeOnNextPage(pages, { blockId, offset }, step, (id) =>
      known.find((one) => one.id === id),
    )!)
    return [blockId, offset]
  })
  expect(found).toEqual(places)
})
