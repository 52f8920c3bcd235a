/*
 * Exercises the decoder in three layers: single compressed blocks, whole fonts, and the separate
 * functions that unpack or mend one table. Short samples in hex pin exact results, while a longer
 * input is packed by the fixture and must survive the round trip. Most whole-font cases start from
 * the same triangle, small enough that its expected bytes can be followed by hand. Malformed fonts
 * are expected to end in a RangeError.
 */
import { describe, expect, it } from 'vitest'
import { findTable, readTableDirectory, sfntChecksum, viewOf } from '../sfnt'
import { decodeEot } from './decode'
import { decompressBlock } from './decompress'
import { packBlock, packContainer, smallFont, words, wrapEot } from './eot.fixture'
import { mendCharacterMap, mendKerning } from './mend'
import { unpackControlValues, unpackDeviceMetrics, unpackVerticalMetrics } from './tables'

const LIMIT = 1 << 20
const COMPRESSED = 0x4
const XORED = 0x10000000
const bytesOf = (hex: string) => Uint8Array.from(hex.match(/../g) ?? [], (byte) => Number.parseInt(byte, 16))

describe('compressed blocks', () => {
  it.each([
    ['00000000', ''],
    ['000001030160', '0100'],
    ['80000382C5E60D941AD3C0', `${'2b'.repeat(141)}456044`],
  ])('unpacks %s', (packed, expected) => {
    expect(decompressBlock(bytesOf(packed), 3, LIMIT)).toEqual(bytesOf(expected))
  })

  it('follows the tree through every byte value', () => {
    const bytes = Uint8Array.from({ length: 2000 }, (_, index) => (index * index * 7) >> 3)
    expect(decompressBlock(packBlock(bytes), 3, LIMIT)).toEqual(bytes)
  })

  it('refuses blocks that are cut off, too large or copy from nowhere', () => {
    expect(() => decompressBlock(bytesOf('0000010301'), 3, LIMIT)).toThrow(RangeError)
    // The length field is 24 bits of 1 here, 16777215 against a limit of 1048576, so the refusal
    // needs no data behind it.
    expect(() => decompressBlock(bytesOf('7fffffff'), 3, LIMIT)).toThrow('too large')
    expect(() => decompressBlock(bytesOf('80000382C5E60D941AD3C0'), 3, 100)).toThrow('too large')
  })
})

describe('fonts', () => {
  // A triangle: 3 points on the curve, steps (+1,+1), (+100,0), (0,-50), pushing 7 and 300 and running one instruction.
  const triangle = [...words(1), 2, 20 + 3, 11, 0, 0x00, 100, 50, 2, 1]
  // The second glyph is empty: its contour count is 0. The pushes read as 7 and 250 + 50 = 300.
  const font = { tables: smallFont([triangle, words(0)]), pushes: [7, 255, 50], code: [0x2e] }
  const table = (file: Uint8Array, tag: string) => [...findTable(file, readTableDirectory(file)!, tag)!]

  it('rebuilds outlines, programs and offsets', () => {
    const file = decodeEot(wrapEot(packContainer(font), COMPRESSED), LIMIT)
    // The points lie at (1, 1), (101, 1) and (101, -49), hence the box 1, -49, 101, 1; the 2 after
    // it is the index of the contour's last point.
    expect(table(file, 'glyf')).toEqual([
      ...words(1, 1, -49, 101, 1, 2),
      ...words(6),
      // The program, the flags, the steps in x and in y, and a byte that makes the length even.
      ...bytesOf('b007b8012c2e' + '373315' + '0164' + '0132' + '00'),
    ])
    // Offsets are stored halved: the first glyph takes 28 bytes, and the empty one ends where it
    // starts.
    expect(table(file, 'loca')).toEqual(words(0, 14, 14))
    expect(viewOf(Uint8Array.from(table(file, 'maxp'))).getUint16(26)).toBe(6)
    expect(sfntChecksum(file)).toBe(0xb1b0afba)
  })

  it('undoes the mask, and hands out plain fonts as they are', () => {
    const container = packContainer(font)
    const masked = wrapEot(
      container.map((byte) => byte ^ 0x50),
      COMPRESSED | XORED,
    )
    expect(decodeEot(masked, LIMIT)).toEqual(decodeEot(wrapEot(container, COMPRESSED), LIMIT))
    expect(decodeEot(wrapEot(bytesOf('00010000'), 0), LIMIT)).toEqual(bytesOf('00010000'))
  })

  it.each<[string, Parameters<typeof packContainer>[0]]>([
    ['without widths', { tables: { ...smallFont([triangle]), hmtx: [] }, pushes: [], code: [] }],
    [
      'with more glyphs than data',
      { tables: { ...smallFont([triangle]), maxp: [0, 1, 0, 0, 255, 255, ...Array(26).fill(0)] } },
    ],
    ['whose program lacks its values', { tables: smallFont([triangle]), pushes: [7], code: [0x2e] }],
    ['that repeats values it has not', { tables: smallFont([triangle]), pushes: [251, 1], code: [0x2e] }],
  ])('refuses a font %s', (_, packed) => {
    expect(() => decodeEot(wrapEot(packContainer(packed), COMPRESSED), LIMIT)).toThrow(RangeError)
  })

  it('survives any damage: a font or a RangeError, never more than the limit', () => {
    const sound = wrapEot(packContainer(font), COMPRESSED)
    for (let at = 0; at < sound.length; at += 1) {
      for (const bit of [1, 0x80]) {
        const damaged = sound.slice()
        damaged[at]! ^= bit
        try {
          expect(decodeEot(damaged, LIMIT).length).toBeLessThanOrEqual(LIMIT)
        } catch (error) {
          // A failed length check lands here too; it is no RangeError, so it still fails the test.
          expect(error).toBeInstanceOf(RangeError)
        }
      }
    }
  })
})

describe('packed tables', () => {
  it('adds up control values', () => {
    // The steps are +10, +243, -3, -500 and -32768; the last sum, -33018, wraps to 32518.
    const values = unpackControlValues(bytesOf('00050AF805EF03F118EE8000'))
    expect([...values]).toEqual(words(10, 253, 250, -250, 32518))
  })

  it('corrects the widths and heights of pixel sizes', () => {
    const context = { glyphs: 2, unitsPerEm: 1000, hmtx: Uint8Array.from(words(500, 0)), advances: 1 }
    // Ten pixels high, corrected by 0 and -1.
    const packed = Uint8Array.from([...words(0, 1, 0, 4), 10, 6, 0b1010])
    // An advance of 500 in 1000 units is 5 at ten pixels, and both glyphs share it. The correction
    // bits, lowest first, are 0 for no change and then 1, 0, 1 for -1.
    expect([...unpackDeviceMetrics(packed, context, LIMIT)]).toEqual([...words(0, 1, 0, 4), 10, 6, 5, 4])
    const group = Uint8Array.from([...words(0, 1, 0), ...bytesOf('000208AB01FB5400')])
    // The corrections are 0, 0, -1 for the first row and 0, +1, 0 for the second: at height 8 the
    // top stays 9 and the bottom goes from -2 to -3.
    expect([...unpackVerticalMetrics(group, LIMIT)]).toEqual([
      ...words(0, 1, 0, 2),
      8,
      9,
      ...words(8, 9, -3, 9, 11, -2),
    ])
  })

  it('mends what browsers refuse', () => {
    const cmap = Uint8Array.from([...words(0, 1, 3, 10, 0, 12), ...words(12, 0, 0, 16, 0xbeef, 0xbeef, 0, 0)])
    expect([...mendCharacterMap(cmap).subarray(20, 24)]).toEqual([0, 0, 0, 0])
    const kern = Uint8Array.from([...words(0, 3), ...words(0, 14, 1, 0, 0, 0, 0)])
    // One subtable of 14 bytes ends the table at byte 18, so the announced 3 becomes 1.
    expect([...mendKerning(kern).subarray(0, 4)]).toEqual(words(0, 1))
  })
})
