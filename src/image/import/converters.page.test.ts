/*
 * Checks that the BMP converter tells of a loss only when it has to shrink the picture. The second
 * case has just 900,000 pixels, but its side of 9000 is over the limit of 8192.
 */
import { expect, test } from 'vitest'
import { IMAGE_IMPORT_CONVERTERS } from './converters'

const bmp = IMAGE_IMPORT_CONVERTERS.find(({ manifest }) => manifest.id === 'bmp-to-image')!

/** A black picture of one bit for each pixel. */
function blackBmp(width: number, height: number): Blob {
  // BMP rows are padded to whole groups of 32 bits: 1000 pixels need 32 groups, so 128 bytes.
  const rowBytes = Math.ceil(width / 32) * 4
  const bytes = new Uint8Array(62 + rowBytes * height)
  const view = new DataView(bytes.buffer)
  bytes.set([0x42, 0x4d])
  view.setUint32(2, bytes.length, true)
  view.setUint32(10, 62, true)
  view.setUint32(14, 40, true)
  view.setInt32(18, width, true)
  view.setInt32(22, height, true)
  view.setUint16(26, 1, true)
  view.setUint16(28, 1, true)
  // The second palette colour is white. The pixel bits stay 0 and so pick the first, which is
  // black.
  bytes.fill(255, 58, 62)
  return new Blob([bytes])
}

test.each([
  [1000, 1000, []],
  [9000, 100, ['The picture is too large to be edited whole, so it was made smaller']],
])('of %d × %d pixels it tells %j', async (width, height, expected) => {
  const losses: string[] = []
  await bmp.convert({ kind: 'bytes', blob: blackBmp(width, height) }, { onLoss: (what) => losses.push(what) })
  expect(losses).toEqual(expected)
})
