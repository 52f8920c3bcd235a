/*
 * Builds tiny JPEG files out of segments and checks that `withoutInkProfile` cuts the profile only
 * from a whole, four-coloured CMYK photo.
 */
import { expect, test } from 'vitest'
import { withoutInkProfile } from './ink-profile'

/**
 * The length counts its own two bytes, and its high byte is fixed at 0, so content may have at
 * most 253.
 */
const segment = (marker: number, content: readonly number[]) => [0xff, marker, 0, content.length + 2, ...content]
/**
 * The colour space lands at 12 + 2 + 16 = 30, where `inkProfile` reads it, and only in part 1.
 */
const profile = (part: number, space: string) =>
  segment(0xe2, [...Buffer.from('ICC_PROFILE\0'), part, 2, ...Array<number>(16).fill(0), ...Buffer.from(space)])
const frame = (colors: number) => segment(0xc0, [8, 0, 1, 0, 1, colors])
const START = [0xff, 0xd8]
const SCAN = [0xff, 0xda, 0, 2, 1, 2, 3]

// Rows without a third entry expect their bytes back unchanged.
test.each([
  [
    'print',
    [...START, ...profile(1, 'CMYK'), ...profile(2, 'rest'), ...frame(4), ...SCAN],
    [...START, ...frame(4), ...SCAN],
  ],
  ['screen', [...START, ...profile(1, 'RGB '), ...frame(4), ...SCAN]],
  ['three colours', [...START, ...profile(1, 'CMYK'), ...frame(3), ...SCAN]],
  ['a damaged file', [...START, ...profile(1, 'CMYK'), ...frame(4), 0, ...SCAN]],
  ['a file cut off', [...START, ...profile(1, 'CMYK'), ...frame(4).slice(0, -1)]],
])('a photo for %s keeps its profile only where it is shown by it', async (_, bytes, wanted = bytes) => {
  const shown = await withoutInkProfile(new Blob([Uint8Array.from(bytes)], { type: 'image/jpeg' }))
  expect(shown.type).toBe('image/jpeg')
  expect([...new Uint8Array(await shown.arrayBuffer())]).toEqual(wanted)
})
