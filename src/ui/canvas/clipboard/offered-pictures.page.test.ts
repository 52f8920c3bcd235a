/*
 * Checks which copies are offered to other programs as pictures, and that the pictures show the
 * right thing. Small drawings are built from boxes and an arrow, copied through an event and then
 * offered, while a mock catches what would go to the system's clipboard. The tests read the HTML
 * back from the caught item, and no item means that the words were enough.
 */
import { expect, test, vi } from 'vitest'
import { OFFICE_DRAWING_MIME_TYPE, type OfficeDrawingPayload, TEXT_OBJECT } from '@/graphics/payloads'
import type { DrawingElement } from '@/graphics/shapes'
import { writeClipboardContentToTransfer } from './event-data'
import { offerPictures } from './offered-pictures'

const box = (id: string, x: number): DrawingElement => {
  return {
    id,
    kind: 'shape',
    x,
    y: 20,
    width: 60,
    height: 40,
    shapeType: 'rect',
    text: id,
    fill: '#ff0000',
    stroke: 'none',
  }
}
const line: DrawingElement = { id: 'line', kind: 'connector', x: 70, y: 40, width: 40, height: 0, endArrow: 'triangle' }
const drawing = (...elements: DrawingElement[]): OfficeDrawingPayload => ({
  kind: 'office-drawing',
  version: 1,
  elements,
})

/**
 * Resolves to undefined when nothing was offered. The copy goes through an event first because
 * pictures are offered only for the copy that was made last.
 */
async function offered(html: string, own?: OfficeDrawingPayload, objects?: Map<string, OfficeDrawingPayload>) {
  const written: ClipboardItem[] = []
  const write = vi.spyOn(navigator.clipboard, 'write').mockImplementation(async ([item]) => void written.push(item!))
  const customFormats = own && [{ mime: OFFICE_DRAWING_MIME_TYPE, payload: JSON.stringify(own) }]
  const content = { plainText: 'Boil\nDrink', html, ...(customFormats && { customFormats }) }
  writeClipboardContentToTransfer(new DataTransfer(), content)
  await offerPictures(content, objects)
  write.mockRestore()
  const [item] = written
  if (!item) return undefined
  const { body } = new DOMParser().parseFromString(await (await item.getType('text/html')).text(), 'text/html')
  return { body, types: item.types }
}

test('other programs get a copied flowchart as it looks, where boxes alone say all by their words', async () => {
  const html = '<div data-mark="1"><p>Boil</p><p>Drink</p></div>'
  const { body, types } = (await offered(html, drawing(box('Boil', 10), line, box('Drink', 110))))!
  const image = body.querySelector<HTMLImageElement>('div[data-mark] > img')!
  // The drawing reaches from x 10 to 170 and from y 20 to 60; with a margin of 6 on each side that
  // is 172 by 52. The line break in the plain text becomes a space in the name.
  expect([image.alt, image.width, image.height, body.textContent]).toEqual(['Boil Drink', 172, 52, ''])
  expect(types).toContain('image/png')
  // Other pages of ours ask by it for the shapes.
  expect(image.closest('[data-vornhall-copy]')).not.toBeNull()
  const shown = Object.assign(new Image(), { src: image.src })
  await shown.decode()
  // The PNG has more pixels than this, so it is drawn at its shown size and the points below count
  // in CSS pixels.
  const canvas = new OffscreenCanvas(172, 52)
  const context = canvas.getContext('2d')!
  context.drawImage(shown, 0, 0, 172, 52)
  const colorAt = (x: number, y: number) => [...context.getImageData(x, y, 1, 1).data.subarray(0, 3)]
  // The boxes now cover x 6 to 66 and 106 to 166, so 10 and 160 are red. At x 80 there is only the
  // line, which runs at y 26, well below the white point at 6.
  expect([colorAt(10, 10), colorAt(160, 10), colorAt(80, 6)]).toEqual([
    [255, 0, 0],
    [255, 0, 0],
    [255, 255, 255],
  ])
  // Without the arrow nothing joins the boxes, so no picture is made.
  expect(await offered(html, drawing(box('Boil', 10), box('Drink', 110)))).toBeUndefined()
})

test('flowcharts among copied text stand there as pictures', async () => {
  const html = `<p>Tea: <span ${TEXT_OBJECT}="a">Boil</span></p><p><span ${TEXT_OBJECT}="b">Note</span></p>`
  const objects = new Map([
    ['a', drawing(box('Boil', 10), line)],
    ['b', drawing(box('Note', 10))],
  ])
  const { body } = (await offered(html, undefined, objects))!
  // Only the first object has an arrow and becomes a picture in place of "Boil"; the lone box
  // stays as its word.
  expect([body.textContent, body.querySelectorAll('img').length]).toEqual(['Tea: Note', 1])
  // An arrow by itself tells nothing.
  expect(await offered(html, undefined, new Map([['a', drawing(line)]]))).toBeUndefined()
})
