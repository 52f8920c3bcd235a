import { expect, test } from 'vitest'
import { lendPhotoDecoder, uprightPicture } from './upright-picture'

/** Red on the left, blue on the right, as a camera held in this way writes it. */
async function photo(orientation: number): Promise<Blob> {
  const canvas = new OffscreenCanvas(40, 20)
  const context = canvas.getContext('2d')!
  for (const [index, color] of ['red', 'blue'].entries()) {
    context.fillStyle = color
    context.fillRect(20 * index, 0, 20, 20)
  }
  const plain = await canvas.convertToBlob({ type: 'image/jpeg' })
  const notes = [0x4d, 0x4d, 0, 42, 0, 0, 0, 8, 0, 1, 0x01, 0x12, 0, 3, 0, 0, 0, 1, 0, orientation, 0, 0, 0, 0, 0, 0]
  const head = [0xff, 0xd8, 0xff, 0xe1, 0, notes.length + 8, ...new TextEncoder().encode('Exif\0\0'), ...notes]
  return new Blob([new Uint8Array(head), plain.slice(2)], { type: 'image/jpeg' })
}

test('photos of a camera that was held upright are turned in their pixels', async () => {
  const turned = await createImageBitmap(await uprightPicture(await photo(6)), { imageOrientation: 'none' as never })
  expect([turned.width, turned.height]).toEqual([20, 40])
  const canvas = new OffscreenCanvas(20, 40)
  const context = canvas.getContext('2d')!
  context.drawImage(turned, 0, 0)
  const [red, , blue] = context.getImageData(10, 5, 1, 1).data
  expect(red! > 200 && blue! < 60).toBe(true)
  const upright = await photo(1)
  expect(await uprightPicture(upright)).toBe(upright)
})

test('photos that only phones know become JPEG', async () => {
  const drawn = await photo(1)
  const takeBack = lendPhotoDecoder(async () => drawn)
  const picture = await uprightPicture(new Blob([new Uint8Array([0, 0, 0, 24]), 'ftypheic']))
  takeBack()
  expect(picture.type).toBe('image/jpeg')
  expect((await createImageBitmap(picture)).width).toBe(40)
})
