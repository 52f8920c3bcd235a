/*
 * Runs the packer and the pixel writer on tiny drawn pictures and reads back what comes out. The
 * first test goes through `redraw` with a damaged blob, the second calls `packPixels` directly and
 * unpacks its two streams.
 */
import { unzlibSync } from 'fflate'
import { expect, test } from 'vitest'
import { packPixels } from '../write/pixels'
import { createPicturePacker } from './packed-pictures'

test('what is left of a photo without its end is made smaller, and white where it is lost', async () => {
  const canvas = new OffscreenCanvas(64, 48)
  canvas.getContext('2d')!.fillRect(0, 0, 64, 48)
  const photo = await canvas.convertToBlob({ type: 'image/jpeg' })
  const packer = createPicturePacker()
  // A plain black picture packs so tightly that eight bytes hold its lowest rows.
  const cut = photo.slice(0, photo.size - 8, photo.type)
  const smaller = await createImageBitmap(await packer.redraw(cut, { type: 'image/jpeg', share: 0.5 }))
  expect([smaller.width, smaller.height]).toEqual([32, 24])
  const context = new OffscreenCanvas(32, 24).getContext('2d')!
  context.drawImage(smaller, 0, 0)
  // At half size, row 21 comes from about row 42 of 48, within the lost part; row 2 is still
  // black.
  const colors = [2, 21].map((y) => context.getImageData(16, y, 1, 1).data[0]! > 128)
  expect(colors).toEqual([false, true])
  packer.dispose()
})

test('around what is seen of a picture its colours go on, or its edges would be dark in some readers', async () => {
  const context = new OffscreenCanvas(5, 5).getContext('2d')!
  context.fillStyle = 'rgb(10, 20, 30)'
  context.fillRect(1, 1, 2, 3)
  const { colors, alpha } = await packPixels(context)
  // Each row has a mark and then differences from pixel to pixel.
  const evenRow = (first: number[]) => [
    1,
    ...first,
    ...Array.from({ length: 5 * first.length - first.length }, () => 0),
  ]
  expect([...unzlibSync(colors)]).toEqual(Array.from({ length: 5 }, () => evenRow([10, 20, 30])).flat())
  // The second row's alpha is 0, 255, 255, 0, 0; as differences modulo 256 that gives 0, 255, 0,
  // 1, 0 after the mark.
  expect([...unzlibSync(alpha!)].slice(0, 12)).toEqual([1, 0, 0, 0, 0, 0, 1, 0, 255, 0, 1, 0])
})
