/*
 * Runs copied pictures through the clipboard's drawing functions and looks at what comes out: the
 * HTML, the drawing elements or the decoded pixels. Page HTML goes through withDrawnPictures and
 * office drawings through withSeenPictures; both end in drawnPicture where a picture has to be
 * drawn on a canvas. Sources are built on the spot as data URLs, so nothing is loaded from
 * elsewhere. Canvas, image decoding and navigator.clipboard have to exist, so these tests need a
 * browser.
 */
import { expect, test, vi } from 'vitest'
import { emf, u32 } from '@/graphics/metafile/metafile.fixture'
import { seenPart } from '@/graphics/pictures'
import { toDataUrl } from '@/ooxml'
import { writeClipboardContentToTransfer } from './event-data'
import { offerShownPictures } from './system-clipboard'
import { drawnPicture, hasVectorPictures, withDrawnPictures, withSeenPictures } from './vector-pictures'

test('vector pictures of a copied page come as pixels, as large as they were shown', async () => {
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="20"><rect width="40" height="20"/></svg>'
  const own = `<img alt="a" src="data:image/svg+xml;base64,${btoa(svg)}">`
  // The first picture has only its own size, the second asks for a width of 80 and gets its height
  // from the 40 by 20 ratio, and the third can't be decoded. That one must keep its source without
  // failing the other two.
  const html = `<p>x</p>${own}${own.replace('>', ' style="width:80px">')}<img src="data:image/svg+xml,broken">`
  expect(hasVectorPictures({ html })).toBe(true)
  const { body } = new DOMParser().parseFromString((await withDrawnPictures({ html })).html, 'text/html')
  const shown = [...body.querySelectorAll('img')].map(({ src, width, height }) => [src.slice(0, 18), width, height])
  expect(shown).toEqual([
    ['data:image/png;bas', 40, 20],
    ['data:image/png;bas', 80, 40],
    ['data:image/svg+xml', 0, 0],
  ])
  // The words alone don't count: they have to stand in the src of an img tag.
  expect(hasVectorPictures({ html: '<p>data:image/svg</p>' })).toBe(false)
})

test('metafiles, which web views show nowhere, come as pixels', async () => {
  const src = toDataUrl(emf([43, u32(0, 0, 50, 50)]), 'image/emf')
  const picture = { id: 'a', kind: 'image', x: 0, y: 0, width: 40, height: 20, src } as const
  const [seen] = (await withSeenPictures({ kind: 'office-drawing', version: 1, elements: [picture] })).elements
  expect(seen!.src).toMatch(/^data:image\/png/)
  const html = `<img src="${src.replace('image/', 'image/x-')}" width="40" height="20">`
  expect(hasVectorPictures({ html })).toBe(true)
  // With a density of 1 the canvas has one pixel for each shown one, instead of the usual three.
  // The attributes are set again in place, so their order in the pattern holds.
  expect((await withDrawnPictures({ html }, 1)).html).toMatch(/<img src="data:image\/png[^"]*" width="40" height="20"/)
})

test.each([
  ['metafiles', () => toDataUrl(emf([43, u32(0, 0, 50, 50)]), 'image/x-emf')],
  [
    'turned photos',
    () => `data:image/svg+xml;base64,${btoa('<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>')}`,
  ],
])('other programs get pixels for the %s of a copy, unless something else was copied since', async (_, picture) => {
  const written: string[] = []
  // Stands in for the system clipboard and keeps the HTML of each write that gets through.
  const write = vi.spyOn(navigator.clipboard, 'write').mockImplementation(async ([item]) => {
    written.push(await (await item!.getType('text/html')).text())
  })
  const src = picture()
  const copies = ['a', 'b'].map((plainText) => ({
    plainText,
    html: `<img alt="${plainText}" src="${src}" width="40">`,
  }))
  // Both copies are handed over before either offer starts, so "b" is the latest by then and the
  // offer for "a" must write nothing.
  for (const copy of copies) writeClipboardContentToTransfer(new DataTransfer(), copy)
  await Promise.all(copies.map(offerShownPictures))
  expect(written).toEqual([expect.stringMatching(/<img alt="b" src="data:image\/png/)])
  write.mockRestore()
})

test('a colour that lets through does so where a picture is drawn anew', async () => {
  const canvas = new OffscreenCanvas(8, 4)
  const context = canvas.getContext('2d')!
  context.fillStyle = '#ffffff'
  context.fillRect(0, 0, 4, 4)
  // Differs from white in red alone, so a match on green and blue must not clear it.
  context.fillStyle = '#20ffff'
  context.fillRect(4, 0, 4, 4)
  const photo = toDataUrl(new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer()), 'image/png')
  const src = seenPart(photo, { width: 80, height: 40, clearColor: '#FFFFFF' })!
  const drawn = await createImageBitmap(await (await fetch((await drawnPicture(src, {})).src)).blob())
  const target = new OffscreenCanvas(drawn.width, drawn.height).getContext('2d')!
  target.drawImage(drawn, 0, 0)
  // Takes x as a share of the width, because the drawn picture may have up to three pixels for
  // each shown one. 0.1 and 0.9 stay clear of the border at 0.5, where scaling may blend the
  // colours.
  const at = (x: number) => [...target.getImageData(x * drawn.width, drawn.height / 2, 1, 1).data]
  expect([at(0.1)[3], at(0.9)]).toEqual([0, [0x20, 255, 255, 255]])
})

test('where pictures fill their boxes, what is cut off of them lets through, and their frames come along', async () => {
  const canvas = new OffscreenCanvas(4, 4)
  canvas.getContext('2d')!.fillRect(0, 0, 4, 4)
  const src = toDataUrl(new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer()), 'image/png')
  const picture = { id: 'a', kind: 'image', x: 0, y: 0, width: 40, height: 20, src, shapeType: 'ellipse' } as const
  const drawing = { kind: 'office-drawing', version: 1, elements: [picture] } as const
  // Where the target keeps outlines, a PNG needs no drawing and the element comes back unchanged,
  // ellipse included.
  expect((await withSeenPictures(drawing, ['elements'])).elements).toEqual([picture])
  const [seen] = (await withSeenPictures(drawing)).elements
  // The shape is in the pixels now; left on the element, it would be applied a second time.
  expect(seen).not.toHaveProperty('shapeType')
  const drawn = await createImageBitmap(await (await fetch(seen!.src!)).blob())
  const context = new OffscreenCanvas(drawn.width, drawn.height).getContext('2d')!
  context.drawImage(drawn, 0, 0)
  const alphaAt = (x: number, y: number) => context.getImageData(x * drawn.width, y * drawn.height, 1, 1).data[3]
  // The corner of the box lies outside the ellipse, its centre inside.
  expect([alphaAt(0, 0), alphaAt(0.5, 0.5)]).toEqual([0, 255])

  const framed = { ...picture, shapeType: 'rect', stroke: '#ff0000', strokeWidth: 6 }
  const [whole] = (await withSeenPictures({ ...drawing, elements: [framed] })).elements
  context.drawImage(await createImageBitmap(await (await fetch(whole!.src!)).blob()), 0, 0)
  // At three pixels to one, (3, 3) is one unit inside the box, within the frame even if just half
  // of its 6 units falls inside. The picture is black and this corner was clear before, so red can
  // come from the frame alone.
  expect([...context.getImageData(3, 3, 1, 1).data]).toEqual([255, 0, 0, 255])
})
