/*
 * Runs export and preparation on real canvases and bitmaps: a large cut must keep its size and
 * become a JPEG, and a hand-made TIFF must hand its resolution on to the PNG.
 */
import { expect, it } from 'vitest'
import { exportMobileImage } from './edit-image'
import { prepareMobileImage } from './prepare-image'

it('gives away what was cut from a photo of many pixels', async () => {
  const canvas = Object.assign(document.createElement('canvas'), { width: 6000, height: 3000 })
  const picture = await new Promise<Blob>((resolve) => canvas.toBlob((blob) => resolve(blob!)))
  // The picture is another blob than the source, so the export can't simply return it and has to
  // encode it anew.
  const facts = { source: new Blob(['photo']), fileName: 'Dunes.jpg', quality: 80, page: 0 }
  const file = await exportMobileImage('image', { ...facts, picture })
  const { width, height } = await createImageBitmap(file)
  expect([file.type, width, height]).toEqual(['image/jpeg', 6000, 3000])
})

it('a scan stays as large as its paper', async () => {
  // One white pixel, its size, kind and place, and 300 pixels an inch.
  const pixel = [256, 257, 258, 259, 262, 273, 277, 278, 279].map((tag) => [tag, 3, 1, tag === 258 ? 8 : 1])
  const list = [...pixel, [282, 5, 1, 0], [283, 5, 1, 0], [296, 3, 1, 2]]
  // Header 8, entry count 2, twelve entries of 12, next-directory offset 4, then 9 bytes of data:
  // 167 in all, so the data starts at 158.
  const file = new DataView(new ArrayBuffer(8 + 2 + 12 * list.length + 4 + 9))
  const end = file.byteLength - 9
  ;[0x49, 0x49, 42, 0, 8, 0, 0, 0, list.length].forEach((byte, at) => file.setUint8(at, byte))
  list.forEach(([tag, type, count, value], index) => {
    const at = 10 + 12 * index
    file.setUint16(at, tag!, true)
    file.setUint16(at + 2, type!, true)
    file.setUint32(at + 4, count!, true)
    // Fractions don't fit into an entry, which then holds their offset instead.
    file.setUint32(at + 8, tag === 273 ? end + 8 : type === 5 ? end : value!, true)
  })
  file.setUint32(end, 300, true)
  file.setUint32(end + 4, 1, true)
  file.setUint8(end + 8, 255)
  const { blob } = await prepareMobileImage(new Blob([file]), 'Scan.tif')
  const png = new Uint8Array(await blob.arrayBuffer())
  // Latin1 gives one character per byte, so the index in the text is also the offset in the file.
  const at = new TextDecoder('latin1').decode(png).indexOf('pHYs') + 4
  // PNG counts pixels per metre: 300 / 0.0254 rounds to 11811.
  expect(new DataView(png.buffer).getUint32(at)).toBe(Math.round(300 / 0.0254))
})
