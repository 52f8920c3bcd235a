/*
 * Measures drawings in a real layout: each test writes a page or two of fixed pixel sizes into the
 * body and passes a fragment whose ids match elements there. The functions under test find the
 * elements by those ids and read their boxes, so the expected numbers follow from the styles.
 */
import { afterEach, expect, test } from 'vitest'
import { type ClipboardFragment, createParagraph, type InlineNode, type ParagraphBlock } from '@/word/model'
import { wordAttributes, wordClasses } from '@/word/render'
import { keptOnPage, keptTogether, placesOfDrawings } from './drawing-places'

// Elements are looked up by id within the body, so one left from an earlier test could be found in
// place of the new one.
afterEach(() => document.body.replaceChildren())

const box = (id: string, left: number, top: number) =>
  `<i ${wordAttributes.nodeId}="${id}" style="position:absolute;left:${left}px;top:${top}px;width:50px;height:40px"></i>`
const page = (...boxes: string[]) =>
  `<div class="${wordClasses.page}" style="position:relative;width:600px;height:800px">${boxes.join('')}</div>`

test('drawings of several pages keep their places on each, one page below the other', () => {
  document.body.innerHTML = page(box('a', 100, 300), box('b', 200, 360)) + page(box('c', 150, 700))
  const children = ['a', 'b', 'c'].map((id) => ({ id, type: 'inlineDrawing', wrap: 'square', elements: [] }))
  const fragment = { blocks: [{ id: 'p', type: 'paragraph', children }] } as unknown as ClipboardFragment
  // The drawings of the first page reach from 300 to 360 + 40 = 400. With the gap of 24 the next
  // page begins at 424, where c lands instead of at 700.
  expect(Object.fromEntries(placesOfDrawings(document.body, fragment)!)).toEqual({
    a: { x: 100, y: 300 },
    b: { x: 200, y: 360 },
    c: { x: 150, y: 424 },
  })
})

test('a picture and a box that hang on different paragraphs are copied as they stand to each other', () => {
  document.body.innerHTML = page(box('a', 100, 300), box('b', 200, 360))
  const at = (offsetPx: number) => ({ relativeTo: 'paragraph', offsetPx })
  const object = (id: string, type: string, right: number, down: number) =>
    ({ id, type, wrap: 'square', horizontalPosition: at(right), verticalPosition: at(down) }) as InlineNode
  const children = [object('a', 'inlinePicture', 4, 10), object('b', 'inlineDrawing', 104, 5)]
  const copied = keptTogether(document.body, { version: 1, blocks: [{ ...createParagraph('p'), children }] })
  // Both offsets start from a's: b is seen 100 to the right and 60 below, so it gets 4 + 100 = 104
  // and 10 + 60 = 70, whatever its own were.
  expect((copied.blocks[0] as ParagraphBlock).children).toMatchObject([
    { horizontalPosition: at(4), verticalPosition: at(10) },
    { horizontalPosition: at(104), verticalPosition: at(70) },
  ])
})

// From the column's left edge at 320 the page has 280 pixels left, and half the width must fit:
// 500 + 50 doesn't, so the box goes to 250 - 100 = 150, while 210 + 50 = 260 may stay.
test.each([
  ['off the page', 500, 150],
  ['partly off the page', 210, 210],
  ['on it', 40, 40],
])('what would stand %s in a column further right is seen there', (_, offsetPx, expected) => {
  const column = `<p ${wordAttributes.blockId}="there" style="position:absolute;left:320px;width:250px;height:20px"></p>`
  document.body.innerHTML = page(column)
  const place = { wrap: 'square', widthPx: 100, horizontalPosition: { relativeTo: 'column', offsetPx } } as const
  const children = [{ id: 'a', type: 'inlineDrawing', elements: [], ...place } as const]
  const copied = { version: 1, blocks: [{ ...createParagraph('p'), children }] } as const
  const { blocks } = keptOnPage(document.body, copied, { blockId: 'there', offset: 0 })
  expect((blocks[0] as ParagraphBlock).children).toMatchObject([{ horizontalPosition: { offsetPx: expected } }])
})
