import { afterEach, expect, test } from 'vitest'
import type { ClipboardFragment } from '@/word/model'
import { wordAttributes, wordClasses } from '@/word/render'
import { placesOfDrawings } from './drawing-places'

afterEach(() => document.body.replaceChildren())

test('drawings of several pages keep their places on each, one page below the other', () => {
  const box = (id: string, left: number, top: number) =>
    `<i ${wordAttributes.nodeId}="${id}" style="position:absolute;left:${left}px;top:${top}px;width:50px;height:40px"></i>`
  const page = (...boxes: string[]) =>
    `<div class="${wordClasses.page}" style="position:relative;width:600px;height:800px">${boxes.join('')}</div>`
  document.body.innerHTML = page(box('a', 100, 300), box('b', 200, 360)) + page(box('c', 150, 700))
  const children = ['a', 'b', 'c'].map((id) => ({ id, type: 'inlineDrawing', wrap: 'square', elements: [] }))
  const fragment = { blocks: [{ id: 'p', type: 'paragraph', children }] } as unknown as ClipboardFragment
  expect(Object.fromEntries(placesOfDrawings(document.body, fragment)!)).toEqual({
    a: { x: 100, y: 300 },
    b: { x: 200, y: 360 },
    c: { x: 150, y: 424 },
  })
})
