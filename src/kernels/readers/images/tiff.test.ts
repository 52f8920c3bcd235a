/*
 * Tests decodeTiffPage from end to end: UTIF writes small files, some tests then change their
 * bytes, and the results are read out of the PNG by its chunk layout. The profile and the pixels
 * are unpacked with unzlibSync before they are compared. Failing cases compare only the code of
 * the error, so messages may change freely.
 */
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
  // The signature, then the length and type of the first chunk, take 16 bytes; width and height
  // follow, highest byte first.
  return { width: view.getUint32(16), height: view.getUint32(20) }
}

it('turns a page upright and tells how many there are', () => {
  const { page, png } = decodeTiffPage(tiff([red!, green!, blue!, clear!, red!, red!], 3, 6), 0)
  // Orientation 6 lies on its side, so the stored 3 × 2 becomes 2 × 3.
  expect(page).toEqual({ width: 2, height: 3, pages: 1, orientation: 6 })
  expect(pixelsOf(png)).toEqual({ width: 2, height: 3 })
})

it('says which colours are meant where the scanner did', () => {
  const profile = new Uint8Array(128)
  // Only a profile with these four letters at 16 is handed on to the PNG.
  profile.set(new TextEncoder().encode('RGB '), 16)
  // The writer knows no profiles: written as a comment, it gets its number afterwards.
  const file = new Uint8Array(UTIF.encodeImage(new Uint8Array(red!), 1, 1, { t37510: profile } as never))
  const view = new DataView(file.buffer)
  // The list starts with a count of two bytes, and each entry takes 12.
  let entry = view.getUint32(4) + 2
  while (view.getUint16(entry) !== 37510) entry += 12
  view.setUint16(entry, 34675)
  const { png } = decodeTiffPage(file, 0)
  // The signature takes 8 bytes and the header chunk 25. The packed profile begins 13 bytes
  // further on: after length and type, the name ICC with its closing zero, and a byte for the
  // method.
  const start = 33
  expect(new TextDecoder().decode(png.subarray(start + 4, start + 11))).toBe('iCCPICC')
  const length = new DataView(png.buffer).getUint32(start)
  expect(unzlibSync(png.subarray(start + 13, start + 8 + length))).toEqual(profile)
})

/** A grey picture of one pixel. */
const greyJpeg = Uint8Array.from(
  atob(
    '/9j/4AAQSkZJRgABAQAAAQABAAD/2wBDAAMCAgMCAgMDAwMEAwMEBQgFBQQEBQoHBwYIDAoMDAsKCwsNDhIQDQ4RDgsLEBYQERMUFRUVDA8XGBYUGBIUFRT/wAALCAABAAEBAREA/8QAFAABAAAAAAAAAAAAAAAAAAAACP/EABQQAQAAAAAAAAAAAAAAAAAAAAD/2gAIAQEAAD8AYD//2Q==',
  ),
  (letter) => letter.charCodeAt(0),
)

// Expected values follow the sums in samplePixels: a 4-bit 6 becomes 6 * 255 / 15 = 102, the third
// ink (255 - 51) * 0.8 = 163, and a red of 100 within an alpha of 128 becomes 100 * 255 / 128 =
// 199. Opaque pixels come back with three numbers.
it.each([
  [
    'grey of 16 bits with alpha',
    { t258: [16, 16], t262: [1], t277: [2], t338: [2] },
    [100, 9, 50, 9],
    [100, 100, 100, 50],
  ],
  ['grey of 4 bits', { t258: [4], t262: [1], t277: [1] }, [0x60], [102, 102, 102]],
  ['grey that begins with white', { t258: [8], t262: [0], t277: [1] }, [55], [200, 200, 200]],
  ['grey as a JPEG', { t258: [8], t259: [7], t262: [1], t277: [1], t279: [160] }, greyJpeg, [200, 200, 200]],
  ['inks', { t262: [5] }, [255, 0, 51, 51], [0, 204, 163]],
  ['red, green and blue within alpha', { t338: [1] }, [100, 50, 0, 128], [199, 100, 0, 128]],
  ['a channel that is no alpha', { t338: [0] }, [100, 50, 0, 0], [100, 50, 0]],
])('reads %s', (_name, fields, bytes, pixel) => {
  const file = UTIF.encodeImage(new Uint8Array(bytes), 40, 1, { ...fields, t256: [1], t257: [1] } as never)
  const { png } = decodeTiffPage(new Uint8Array(file), 0)
  // One character for each byte keeps the index in the text equal to the place in the bytes.
  const start = new TextDecoder('latin1').decode(png).indexOf('IDAT') + 4
  const length = new DataView(png.buffer, png.byteOffset).getUint32(start - 8)
  // The first byte says how the row was packed: a single pixel is the same in each way.
  expect([...unzlibSync(png.subarray(start, start + length))].slice(1)).toEqual(pixel)
})

/** A file whose only list of pages goes on at the place that is given. */
function endless(change: (view: DataView, list: number) => void): Uint8Array {
  const file = tiff([red!, green!], 2)
  const view = new DataView(file.buffer)
  change(view, view.getUint32(4))
  return file
}

// The link to the next list stands right after the last entry, which is where the first case
// writes. Six bytes are too few to hold the place of a first list.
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
  [
    'colours that nobody here can mix',
    () => decodeTiffPage(new Uint8Array(UTIF.encodeImage(new Uint8Array(4), 1, 1, { t262: [8] } as never)), 0),
    'NotSupported',
  ],
])('refuses %s', (_name, decode, code) => expect(decode).toThrow(expect.objectContaining({ code })))

it('reads what it can where a page names more than the file holds', () => {
  // This is the count of values in the eleventh entry. So large a count reaches past the end, so
  // secureDirectories blanks that entry and the page is read without it.
  const file = endless((view, list) => view.setUint32(list + 2 + 10 * 12 + 4, 2 ** 31))
  expect(pixelsOf(decodeTiffPage(file, 0).png)).toEqual({ width: 2, height: 1 })
})
