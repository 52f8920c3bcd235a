import UTIF from 'utif2'
import { expect, it } from 'vitest'
import { decodeTiffPage } from './tiff'

const [red, green, blue, clear] = [
  [255, 0, 0, 255],
  [0, 255, 0, 255],
  [0, 0, 255, 255],
  [0, 0, 0, 0],
]

/** One picture of 2 × 1 pixels, stored with an orientation. */
const tiff = (pixels: readonly number[][], width: number, orientation = 1) =>
  new Uint8Array(
    UTIF.encodeImage(new Uint8Array(pixels.flat()), width, pixels.length / width, {
      t274: [orientation],
    } as never),
  )

/** Undoes what the writer did: no library needed for so small a file. */
function pixelsOf(png: Uint8Array): { readonly width: number; readonly height: number } {
  const view = new DataView(png.buffer, png.byteOffset)
  return { width: view.getUint32(16), height: view.getUint32(20) }
}

it('turns a page upright and tells how many there are', () => {
  const { page, png } = decodeTiffPage(tiff([red!, green!, blue!, clear!, red!, red!], 3, 6), 0)
  expect(page).toEqual({ width: 2, height: 3, pages: 1, orientation: 6 })
  expect(pixelsOf(png)).toEqual({ width: 2, height: 3 })
})

/** A file whose only list of pages goes on at the place that is given. */
function endless(change: (view: DataView, list: number) => void): Uint8Array {
  const file = tiff([red!, green!], 2)
  const view = new DataView(file.buffer)
  change(view, view.getUint32(4))
  return file
}

it.each([
  [
    'a list of pages that leads back to itself',
    () =>
      decodeTiffPage(
        endless((view, list) => view.setUint32(list + 2 + view.getUint16(list) * 12, list)),
        0,
      ),
    'InvalidData',
  ],
  ['a page that is not there', () => decodeTiffPage(tiff([red!], 1), 3), 'InvalidRange'],
  ['bytes of something else', () => decodeTiffPage(new Uint8Array([73, 73, 42, 0, 9, 9]), 0), 'InvalidData'],
])('refuses %s', (_name, decode, code) => expect(decode).toThrow(expect.objectContaining({ code })))

it('reads what it can where a page names more than the file holds', () => {
  const file = endless((view, list) => view.setUint32(list + 2 + 10 * 12 + 4, 2 ** 31))
  expect(pixelsOf(decodeTiffPage(file, 0).png)).toEqual({ width: 2, height: 1 })
})
