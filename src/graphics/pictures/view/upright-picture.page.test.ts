/*
 * Builds small photos with a known turn, sends them through the functions that set pictures
 * upright, and compares sizes and corner colours. Untouched pictures are compared by identity,
 * since they must come back as the same blob. Decoders are shared by the whole module, so a test
 * that lends one takes it back before its assertions, which may throw.
 */
import { expect, test } from 'vitest'
import { withPhotoNotes } from '../photo-notes'
import { lendPictureDecoder, shownUpright, uprightPicture } from './upright-picture'

/** Red at the top left, blue on the right, as a camera held in this way writes it. */
async function photo(orientation: number, type = 'image/jpeg'): Promise<Blob> {
  const canvas = new OffscreenCanvas(40, 20)
  const context = canvas.getContext('2d')!
  for (const [index, color] of ['red', 'blue'].entries()) {
    context.fillStyle = color
    context.fillRect(20 * index, 0, 20, 20)
  }
  // With the lower left cleared, red is left in one corner only, which tells all eight turns
  // apart.
  context.clearRect(0, 10, 20, 10)
  const plain = await canvas.convertToBlob({ type })
  const notes = [0x4d, 0x4d, 0, 42, 0, 0, 0, 8, 0, 1, 0x01, 0x12, 0, 3, 0, 0, 0, 1, 0, orientation, 0, 0, 0, 0, 0, 0]
  if (type !== 'image/jpeg') {
    const pieces = withPhotoNotes(new Uint8Array(await plain.arrayBuffer()), { camera: new Uint8Array(notes) })
    return new Blob([...pieces] as BlobPart[], { type })
  }
  // The length counts its own 2 bytes, the 6 of the Exif name and the notes: 26 + 8 = 34. Its high
  // byte is fixed at 0, so the notes must stay short.
  const head = [0xff, 0xd8, 0xff, 0xe1, 0, notes.length + 8, ...new TextEncoder().encode('Exif\0\0'), ...notes]
  // The new head brings its own two starting bytes, so those of the plain file are dropped.
  return new Blob([new Uint8Array(head), plain.slice(2)], { type: 'image/jpeg' })
}

test('photos of a camera that was held upright are turned in their pixels', async () => {
  // Without "none" the browser could apply a leftover turn, and the test would pass with pixels
  // that were never turned.
  const turned = await createImageBitmap(await uprightPicture(await photo(6)), { imageOrientation: 'none' as never })
  expect([turned.width, turned.height]).toEqual([20, 40])
  const canvas = new OffscreenCanvas(20, 40)
  const context = canvas.getContext('2d')!
  context.drawImage(turned, 0, 0)
  // Turn 6 takes the red area to x 10–20 and y 0–20, which holds (15, 5). The limits are loose
  // because JPEG changes colours a little.
  const [red, , blue] = context.getImageData(15, 5, 1, 1).data
  expect(red! > 200 && blue! < 60).toBe(true)
  const upright = await photo(1)
  expect(await uprightPicture(upright)).toBe(upright)
})

test('of a photo that has lost its end, the rest is turned', async () => {
  const whole = await photo(6)
  const cut = whole.slice(0, whole.size - 8, whole.type)
  // Makes sure that the cut file really needs the image element to which pictureBitmap falls back.
  await expect(createImageBitmap(cut)).rejects.toThrow()
  const { width, height, red } = await look(await uprightPicture(cut))
  expect([width, height, red[1], red[3]]).toEqual([20, 40, true, false])
})

/** The size of a picture, and which of its corners are red. */
async function look(picture: Blob) {
  const image = await createImageBitmap(picture)
  const { width, height } = image
  const context = new OffscreenCanvas(width, height).getContext('2d')!
  context.drawImage(image, 0, 0)
  // Black and see-through corners both count as not red, but white would count as red: see-through
  // parts that were filled with white would show up here.
  const isRed = (x: number, y: number) => context.getImageData(x, y, 1, 1).data[0]! > 128
  const [right, bottom] = [width - 4, height - 4]
  return { width, height, red: [isRed(3, 3), isRed(right, 3), isRed(3, bottom), isRed(right, bottom)] }
}

test.each([1, 2, 3, 4, 5, 6, 7, 8])(
  'WebP and PNG photos with the turn %i are shown as browsers show a JPEG',
  async (turn) => {
    const [jpeg, webp, png] = await Promise.all([photo(turn), photo(turn, 'image/webp'), photo(turn, 'image/png')])
    // The browser turns the JPEG by itself, which makes it the measure for the other kinds.
    const expected = await look(jpeg)
    expect(expected.red.filter(Boolean)).toHaveLength(1)
    expect(await look(await shownUpright(webp))).toEqual(expected)
    for (const picture of [webp, png]) expect(await look(await uprightPicture(picture))).toEqual(expected)
  },
)

test.each([
  ['heic', new Blob([new Uint8Array([0, 0, 0, 24]), 'ftypheic'])],
  ['tiff', new Blob(['II*\0'])],
] as const)('%s files, which browsers don’t show, become what their decoder makes of them', async (kind, file) => {
  const drawn = await photo(1)
  const takeBack = lendPictureDecoder(kind, async () => drawn)
  const picture = await uprightPicture(file)
  // Only after the await: uprightPicture looks for its decoder once it has read the head of the
  // file.
  takeBack()
  expect(picture.type).toBe('image/jpeg')
  expect((await createImageBitmap(picture)).width).toBe(40)
})

test('a cut-out that a phone has made stays see-through', async () => {
  const canvas = new OffscreenCanvas(40, 20)
  canvas.getContext('2d')!.fillRect(0, 0, 20, 20)
  const cutOut = await canvas.convertToBlob()
  const takeBack = lendPictureDecoder('heic', async () => cutOut)
  const picture = await uprightPicture(new Blob([new Uint8Array([0, 0, 0, 24]), 'ftypheic']))
  takeBack()
  // The right half has an alpha of 0, below the limit of 250, so the PNG is handed on instead of
  // being drawn as a JPEG on white.
  expect(picture).toBe(cutOut)
})

test('files that are no pictures are refused, whatever they call themselves', async () => {
  const page = '<!DOCTYPE html><title>Sign in</title>'
  for (const content of [[], [new Uint8Array(400)], [page]]) {
    for (const type of ['image/jpeg', 'text/html', '']) {
      await expect(uprightPicture(new Blob(content, { type }))).rejects.toMatchObject({ code: 'damagedPicture' })
    }
  }
  // The mark of a PNG is still there, so the kind is recognised and only loading the picture shows
  // the damage.
  const cutOff = (await photo(1, 'image/png')).slice(0, 36, 'image/png')
  await expect(uprightPicture(cutOff)).rejects.toMatchObject({ code: 'damagedPicture' })
  for (const type of ['image/png', '']) {
    // These bytes match no mark of a pixel picture, so the file passes only through the check for
    // metafiles, even when it calls itself a PNG.
    const metafile = new Blob([Uint8Array.of(0xd7, 0xcd, 0xc6, 0x9a, 0, 0)], { type })
    expect(await uprightPicture(metafile)).toBe(metafile)
  }
  // Without a type, the drawing is known by the svg tag in its head.
  const drawing = new Blob(['<svg xmlns="http://www.w3.org/2000/svg"/>'])
  expect(await uprightPicture(drawing)).toBe(drawing)
})
