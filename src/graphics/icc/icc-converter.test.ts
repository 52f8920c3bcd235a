/*
 * Tests the ICC converter with profiles built byte by byte, so that the expected colours follow
 * from the numbers written here. One is an RGB profile of a matrix and curves, which goes through
 * the library; the other is a CMYK profile with a table, which the converter reads itself.
 */
import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { expect, test } from 'vitest'
import { createIccConverter } from './index'

const loadCode = () => readFile(createRequire(import.meta.url).resolve('pdfjs-dist/wasm/qcms_bg.wasm'))

/** Red, green and blue swapped, each with a linear curve: a matrix and three curves are a whole profile. */
function swappedProfile(): Uint8Array {
  // The red tag holds the primary of blue, green that of red, and blue that of green, so pure red
  // must come out as blue.
  const tags = { rXYZ: [0.1431, 0.0606, 0.7141], gXYZ: [0.4361, 0.2225, 0.0139], bXYZ: [0.3851, 0.7169, 0.0971] }
  const entries: [string, number[]][] = Object.entries(tags).map(([name, values]) => [
    name,
    [...text('XYZ '), 0, 0, 0, 0, ...values.flatMap((value) => uint32(Math.round(value * 65_536)))],
  ])
  for (const name of ['rTRC', 'gTRC', 'bTRC']) entries.push([name, [...text('curv'), ...uint32(0), ...uint32(0)]])
  // The data begins after the 128-byte header, the 4-byte count and 12 bytes per entry: at 204 for
  // these six. Building the table moves the offset on to the end of the data, 300, which the
  // header then states as the whole size. The table must therefore be built before the header.
  let offset = 132 + entries.length * 12
  const table = entries.flatMap(([name, data]) => {
    const entry = [...text(name), ...uint32(offset), ...uint32(data.length)]
    offset += data.length
    return entry
  })
  const white = [0.9642, 1, 0.8249].flatMap((value) => uint32(Math.round(value * 65_536)))
  const header = [
    ...uint32(offset),
    ...uint32(0),
    ...uint32(0x02100000),
    ...text('mntrRGB XYZ '),
    ...Array<number>(12).fill(0),
    ...text('acsp'),
    ...Array<number>(28).fill(0),
    ...white,
    ...Array<number>(48).fill(0),
  ]
  return Uint8Array.from([...header, ...uint32(entries.length), ...table, ...entries.flatMap(([, data]) => data)])
}

const text = (value: string): number[] => Array.from(value, (character) => character.charCodeAt(0))
/**
 * Big-endian, as ICC files are: 0x02100000 gives 2, 16, 0, 0.
 */
const uint32 = (value: number): number[] => [24, 16, 8, 0].map((shift) => (value >>> shift) & 255)

test('converts through a profile, and by plain formulas without one', async () => {
  const converter = await createIccConverter(loadCode)
  expect(converter.convert([0.5])).toEqual([127.5, 127.5, 127.5])
  expect(converter.convert([0, 0, 0, 1])).toEqual([0, 0, 0])
  const profile = swappedProfile()
  // Values outside 0 to 1 are clamped, so this is pure red.
  const [red, green, blue] = converter.convert([1.2, -0.1, 0], { profile })
  expect([red < 20, green < 20, blue > 240]).toEqual([true, true, true])
  // The slice is a new array and so a new cache key; the transform already made for the whole
  // profile isn't reused.
  expect(() => converter.convert([1, 0, 0], { profile: profile.slice(0, 100) })).toThrow(
    'Invalid or unsupported OFD ICC profile.',
  )
  converter.dispose()
  converter.dispose()
  expect(() => converter.convert([0])).toThrow('ICC converter is closed.')
})

/** Every ink takes a fifth of the paper's light: a grid of two points for each ink, in bytes. */
function printProfile(): Uint8Array {
  const identity = Array.from({ length: 256 }, (_, value) => value)
  // Each bit of the corner's number stands for one ink. Only their count matters, so the order of
  // the inks in the grid can't affect the result.
  const grid = Array.from({ length: 16 }, (_, corner) => {
    const inks = [1, 2, 4, 8].filter((ink) => corner & ink).length
    // Four inks leave 51, a lightness of 20; 128 in the other two channels is neutral.
    return [255 - 51 * inks, 128, 128]
  })
  const header = [...Array<number>(16).fill(0), ...text('CMYKLab '), ...Array<number>(104).fill(0)]
  const table = [...text('mft1'), ...uint32(0), 4, 3, 2, 0, ...Array<number>(36).fill(0)]
  const data = [...table, ...Array(4).fill(identity).flat(), ...grid.flat(), ...Array(3).fill(identity).flat()]
  return Uint8Array.from([...header, ...uint32(1), ...text('A2B0'), ...uint32(144), ...uint32(data.length), ...data])
}

// Half of each ink gives lightness 60, about 0.281 of the light. Taking lightness 20 as black
// leaves about 0.259, which is level 139 on the screen.
test.each([
  ['paper', [0, 0, 0, 0], 255],
  ['half of each ink', [0.5, 0.5, 0.5, 0.5], 139],
  ['the darkest print', [1, 1, 1, 1], 0],
])('inks come out as light: %s', async (_, inks, level) => {
  const converter = await createIccConverter(loadCode)
  const color = converter.convert(inks, { profile: printProfile() })
  expect(color.every((value) => Math.abs(value - level) <= 1)).toBe(true)
})
