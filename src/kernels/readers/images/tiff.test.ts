import { unzlibSync } from 'fflate'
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

it('says which colours are meant where the scanner did', () => {
  const profile = new Uint8Array(128)
  profile.set(new TextEncoder().encode('RGB '), 16)
  // The writer knows no profiles: written as a comment, it gets its number afterwards.
  const file = new Uint8Array(UTIF.encodeImage(new Uint8Array(red!), 1, 1, { t37510: profile } as never))
  const view = new DataView(file.buffer)
  let entry = view.getUint32(4) + 2
  while (view.getUint16(entry) !== 37510) entry += 12
  view.setUint16(entry, 34675)
  const { png } = decodeTiffPage(file, 0)
  const start = 33
  expect(new TextDecoder().decode(png.subarray(start + 4, start + 11))).toBe('iCCPICC')
  const length = new DataView(png.buffer).getUint32(start)
  expect(unzlibSync(png.subarray(start + 13, start + 8 + length))).toEqual(profile)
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
