/*
 * Checks the compound file writer and reader against each other: what the one packs, the other has
 * to give back. The damage cases change a few bytes of a sound file at known positions and expect
 * a refusal or data of a certain length.
 */
import { describe, expect, it, test } from 'vitest'
import { crc32 } from '../zip/crc32'
import { ConvertError } from './convert-error'
import { CompoundFileReader } from './reader'
import { writeCompoundFile } from './writer'

/**
 * The shifted index makes each stretch of 256 bytes differ from the one before, so sectors in the
 * wrong order would show.
 */
const bytesOf = (length: number, seed = 1) => Uint8Array.from({ length }, (_, i) => (i * seed + (i >> 8)) & 0xff)

describe('streams', () => {
  // 4095 and 4096 lie on either side of the cutoff: the smaller stream goes through mini sectors,
  // the other through ordinary ones.
  const streams = [
    { name: 'Workbook', bytes: bytesOf(9000, 3) },
    { name: '\u0001Ole', bytes: bytesOf(20) },
    { name: 'Empty', bytes: new Uint8Array(0) },
    { name: 'Edge', bytes: bytesOf(4096, 5) },
    { name: 'Small', bytes: bytesOf(4095, 7) },
  ]
  const file = CompoundFileReader.open(writeCompoundFile({ streams, classId: bytesOf(16) }))

  it('gives back what was written', () => {
    for (const { name, bytes } of streams) expect(file.readStream(`/${name.toUpperCase()}`)).toEqual(bytes)
    // Shorter names sort first, whatever their letters.
    expect(file.readRootStorage().map(({ name }) => name)).toEqual(['\u0001Ole', 'Edge', 'Empty', 'Small', 'Workbook'])
    expect(file.lookup('')!.classId).toEqual(bytesOf(16))
  })

  it('tells what is missing', () => {
    expect([file.exists('workbook'), file.exists('workbook/x'), file.exists('none')]).toEqual([true, false, false])
    expect(() => file.readStream('none')).toThrow(ConvertError.missingPart('none'))
    expect(() => file.readStream('')).toThrow('missing required part: ')
  })
})

test('small streams share sectors', () => {
  const streams = [88, 104, 20].map((length, i) => ({ name: `${i}`, bytes: bytesOf(length) }))
  // In mini sectors of 64 bytes these take 2 + 2 + 1 = 5, so 320 bytes, which fit one sector. With
  // header, allocation table, directory and mini table that makes 5 * 512 = 2560.
  expect(writeCompoundFile({ streams }).length).toBe(2560)
})

test('a file whose allocation table outgrows the header', () => {
  const bytes = new Uint8Array(8_000_000)
  for (let i = 0; i < bytes.length; i += 500) bytes[i] = i >> 10
  const written = writeCompoundFile({ streams: [{ name: 'Large', bytes }] })
  // The 15,625 sectors of data need more than 122 table sectors of 128 entries each. The header
  // names 109 of them, and one further sector has room for the rest.
  expect(new DataView(written.buffer).getUint32(72, true)).toBe(1)
  const read = CompoundFileReader.open(written).readStream('Large')
  expect([read.length, crc32(read)]).toEqual([bytes.length, crc32(bytes)])
})

describe('damage', () => {
  const sound = writeCompoundFile({ streams: [{ name: 'Data', bytes: bytesOf(6000) }] })
  const patched = (position: number, ...bytes: number[]) => {
    const copy = sound.slice()
    copy.set(bytes, position)
    return copy
  }

  // In the last case table entry 100 is no longer a free mark, so trimming the unused tail stops
  // at 101 entries, more than the 14 sectors of the file.
  test.each([
    ['a short file', sound.subarray(0, 511), 'not an OLE2 compound file'],
    ['another signature', patched(0, 0), 'not an OLE2 compound file'],
    ['the byte order', patched(28, 0), 'not an OLE2 compound file: bad byte order'],
    ['the sector size', patched(30, 8), 'not an OLE2 compound file: bad sector shift'],
    ['the directory', patched(48, 0xff, 0xff, 0xff, 0xff), 'not an OLE2 compound file: missing root storage'],
    [
      'entries for sectors that are not there',
      patched(512 + 4 * 100, 1),
      'not an OLE2 compound file: Malformed FAT (FAT has 101 entries, but file has only 14 sectors)',
    ],
  ])('refuses %s', (_, bytes, detail) => {
    expect(() => CompoundFileReader.open(bytes)).toThrow(ConvertError.malformed(detail))
  })

  it('ends a chain that runs in a circle', () => {
    // The second sector of the chain is made to point back to the first, so reading ends after 2 *
    // 512 = 1024 bytes.
    const start = CompoundFileReader.open(sound).lookup('Data')!.start
    const circle = patched(512 + 4 * (start + 1), start)
    expect(CompoundFileReader.open(circle).readStream('Data')).toEqual(bytesOf(1024))
  })

  it('ignores the upper half of sizes in files of version 3', () => {
    // The directory is sector 1, behind the header and sector 0. Data is its second entry, with
    // the upper half of the size at byte 124.
    const directory = 512 * 2
    const file = patched(directory + 128 + 124, 0xcd, 0xab)
    expect(CompoundFileReader.open(file).readStream('Data').length).toBe(6000)
  })
})
