/*
 * Runs the edit state's arithmetic and the byte-level reading of picture files on small tables of
 * cases. The pictures are mostly built by hand and hold little more than the bytes that the
 * functions look at. Their blobs carry no type, so results rest on the file name and on the bytes.
 */
import { describe, expect, it } from 'vitest'
import { encodePng } from '@/graphics/pictures'
import { exportedName, isAnimation, isCutOff, ownOutputFormat } from './picture-file'
import { defaultImageState, imageOutputSize, imageStateHasEdits, normalizeImageState, rotationDelta } from './state'

describe('image state', () => {
  it('brings values into their ranges', () => {
    const state = normalizeImageState({
      adjustments: { brightness: 3, blur: Number.NaN },
      crop: { left: 0.9, top: 0, right: 0.9, bottom: 0 },
      rotation: -90,
      format: 'gif',
      maxDimension: 0.2,
    })
    // Quality was not given and so falls to its least value, not to the usual 0.9; 0.2 rounds to 0
    // and is then raised to 1.
    expect(state).toMatchObject({ rotation: 270, format: 'original', quality: 0.1, maxDimension: 1 })
    expect(state.adjustments).toMatchObject({ brightness: 1, contrast: -1, blur: 0 })
    // Insets of 0.9 and 0.9 add up to 1.8, so both are scaled by 0.98 / 1.8 to 0.49, which leaves
    // the smallest window.
    expect(1 - state.crop.left - state.crop.right).toBeCloseTo(0.02)
  })

  it.each([
    [{}, false],
    [{ quality: 0.95 }, true],
    [{ crop: { top: 0.1 } }, true],
    [{ flipVertical: true }, true],
  ])('%j has edits: %s', (given, expected) => expect(imageStateHasEdits(defaultImageState(given))).toBe(expected))

  // At 45 degrees the box is (1000 + 500) × 0.7071, about 1061 on both sides. The limit applies to
  // the turned box and never enlarges.
  it.each([
    [{ rotation: 90 }, { width: 500, height: 1000 }],
    [
      { rotation: 90, maxDimension: 400 },
      { width: 200, height: 400 },
    ],
    [{ rotation: 45 }, { width: 1061, height: 1061 }],
    [{ maxDimension: 4000 }, { width: 1000, height: 500 }],
  ])('%j makes %j of 1000 × 500 pixels', (given, expected) => {
    expect(imageOutputSize({ width: 1000, height: 500 }, defaultImageState(given))).toEqual(expected)
  })

  // A half turn comes out as -180 at first and is reported as 180.
  it.each([
    [350, 10, 20],
    [10, 350, -20],
    [0, 180, 180],
    [270, 0, 90],
  ])('turns from %i to %i by %i degrees', (from, to, expected) => expect(rotationDelta(from, to)).toBe(expected))
})

/**
 * The features land at byte 20: 2 marks an animation, 0x10 transparent parts.
 */
const webp = (features: number) => new Blob(['RIFF\0\0\0\0WEBPVP8X\x0a\0\0\0', Uint8Array.of(features)])
/**
 * 137 is given as a byte because a string would turn it into two. The empty header chunk ends at
 * byte 20, so the name of the next one stands at 24, where the search finds it.
 */
const png = (chunk: string) => new Blob([Uint8Array.of(137), `PNG\r\n\x1a\n\0\0\0\0IHDR\0\0\0\0\0\0\0\0${chunk}`])

it.each([
  ['party.webp', webp(2), { rotation: 90 }, 'png'],
  ['party.webp', webp(2), {}, 'webp'],
  ['party.webp', webp(2), { rotation: 90, format: 'jpeg' }, 'jpeg'],
  ['party.webp', webp(0x10), { rotation: 90 }, 'webp'],
  ['party.png', png('acTL'), { rotation: 90 }, 'webp'],
  ['party.png', png('acTL'), {}, 'png'],
  ['party.png', png('IDAT'), { rotation: 90 }, 'png'],
  ['logo.jpg', png('tRNS'), { rotation: 90 }, 'png'],
  ['logo.jpg', png('tRNS'), {}, 'jpeg'],
  ['logo.jpg', webp(0x10), { rotation: 90 }, 'webp'],
  ['photo.jpg', webp(0), { rotation: 90 }, 'jpeg'],
] as const)(
  'neither an animation nor transparent parts are written over in %s: %o %j %s',
  async (name, file, edits, format) => {
    expect(await ownOutputFormat(defaultImageState(edits), name, file)).toBe(format)
  },
)

it('tells GIF pictures that move from those that stand', async () => {
  const frame = [0x21, 0xf9, 4, 0, 0, 0, 0, 0, 0x2c, 0, 0, 0, 0, 1, 0, 1, 0, 0, 2, 2, 0x44, 1, 0]
  // The colour table holds 0x2c twice, the byte that also starts a frame: a search that didn't
  // skip the table would count too many.
  const gif = (...frames: number[]) =>
    new Blob(['GIF89a', Uint8Array.of(1, 0, 1, 0, 0x80, 0, 0, 0x2c, 0, 0x2c, 0, 0, 0, ...frames, 0x3b)])
  expect(await Promise.all([gif(...frame), gif(...frame, ...frame)].map(isAnimation))).toEqual([false, true])
})

it.each([
  ['IMG_0412.JPG', 'image/jpeg', 'IMG_0412.JPG'],
  ['pier.jpeg', 'image/jpeg', 'pier.jpeg'],
  ['pier.heic', 'image/jpeg', 'pier.jpg'],
  ['old.scan.tiff', 'image/png', 'old.scan.png'],
  [' .webp', 'image/webp', 'Image.webp'],
  ['web.jfif', 'image/jpeg', 'web.jfif'],
])('%s with %s in it is saved as %s', (name, type, expected) => expect(exportedName(name, type)).toBe(expected))

it('a copy for others has an ending that they know', () => {
  const copies = ['web.jfif', 'IMG_0412.JPG'].map((name) => exportedName(name, 'image/jpeg', true))
  expect(copies).toEqual(['web.jpg', 'IMG_0412.JPG'])
})

const letters = (text: string) => Array.from(text, (letter) => letter.charCodeAt(0))
/**
 * The first segment holds an end mark of its own, which must be jumped over by the segment's
 * length. The 0xff before a 0 belongs to the pixels.
 */
const photo = [0xff, 0xd8, 0xff, 0xe1, 0, 6, 0xff, 0xd8, 0xff, 0xd9, 0xff, 0xda, 0, 2, 0x12, 0xff, 0, 0x34]
// Byte 45 lies in the data of the chunk after the PNG header, so one changed bit there breaks its
// checksum.
it.each([
  ['a photo', [...photo, 0xff, 0xd9], false],
  ['a photo with more behind it', [...photo, 0xff, 0xd9, 0, 0], false],
  ['a photo of which only the small picture in its notes is whole', photo, true],
  ['a PNG picture', [...encodePng(new Uint8Array(16), 2, 2)], false],
  ['one with a wrong bit', encodePng(new Uint8Array(16), 2, 2).map((byte, at) => (at === 45 ? byte ^ 1 : byte)), true],
  ['a GIF picture', letters('GIF89a......;\0'), false],
  ['half of it', letters('GIF89a......'), true],
  ['a bitmap', letters('BM\x0e\0\0\0........'), false],
  ['half of it', letters('BM\x1c\0\0\0........'), true],
])('tells whether the end is missing: %s', async (_, bytes, expected) => {
  expect(await isCutOff(new Blob([new Uint8Array(bytes)]))).toBe(expected)
})
