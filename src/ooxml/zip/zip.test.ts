/*
 * Checks that archives survive reading and writing, that forgiving reading saves what damaged ones
 * still hold, and that refusals carry the right code and message. Most cases start from a small
 * sample archive, overwrite bytes at fixed distances from a record's mark, and read the result. A
 * refusal is compared as one string of code and message. The distances follow the ZIP record
 * layouts that the writer also uses, so they change only with the format.
 */
import { zipSync } from 'fflate'
import { describe, expect, it, test } from 'vitest'
import { combineCrc32, crc32 } from './crc32'
import { deflatePiece } from './deflate'
import { createZipEntry, type ZipEntry } from './entry'
import type { ZipError } from './error'
import { readZip, type ZipLimits } from './reader'
import { writeZip } from './writer'

const encode = (text: string) => new TextEncoder().encode(text)
const decode = (bytes: Uint8Array) => new TextDecoder().decode(bytes)

/** Varied enough to take several deflate blocks, regular enough to shrink. */
const rows = Array.from({ length: 60_000 }, (_, i) => `<c r="A${i}"><v>${(i * 7919) % 10_007}</v></c>`).join('')

/**
 * The first entry is so short that it is stored as it is, which lets a test find its text in the
 * archive; the second is deflated.
 */
const sample = () => writeZip([createZipEntry('a.xml', encode('<a/>')), createZipEntry('b/rows.xml', encode(rows))])

/** An archive in which the bytes that follow the given ones were replaced. */
function patch(archive: Uint8Array, find: readonly number[], skip: number, replacement: readonly number[]): Uint8Array {
  // Works on a copy, so archives shared between tests stay as they are. Every match is changed,
  // not just the first: a patch at CENTRAL hits the directory entries of both sample files. The
  // skip counts from the first byte of the match.
  const patched = archive.slice()
  for (let i = 0; i < patched.length; i++) {
    if (find.every((byte, k) => patched[i + k] === byte)) patched.set(replacement, i + skip)
  }
  return patched
}

/**
 * The marks as they stand in the file, lowest byte first: the writer's 0x04034b50 becomes 50 4b 03
 * 04. They begin a local header, a directory entry and the end record.
 */
const LOCAL = [0x50, 0x4b, 3, 4]
const CENTRAL = [0x50, 0x4b, 1, 2]
const END = [0x50, 0x4b, 5, 6]

/**
 * Gives "none" when nothing was thrown, so a read that should fail but succeeds shows up as a
 * plain mismatch.
 */
function refusalOf(read: () => unknown): string {
  try {
    read()
    return 'none'
  } catch (error) {
    return `${(error as ZipError).code}: ${(error as ZipError).message}`
  }
}

describe('reading', () => {
  it('reads what another writer wrote', () => {
    // The umlaut needs a UTF-8 name, and level 0 stores the rows without deflating them, so one
    // archive covers both methods and an empty entry.
    const other = zipSync({ 'a.xml': encode('<a/>'), 'ü.bin': [encode(rows), { level: 0 }], 'empty.xml': encode('') })
    const entries = readZip(other)
    expect([...entries].map(([name, { size }]) => [name, size])).toEqual([
      ['a.xml', 4],
      ['ü.bin', rows.length],
      ['empty.xml', 0],
    ])
    expect(decode(entries.get('ü.bin')!.bytes())).toBe(rows)
    expect([...entries.get('empty.xml')!.pieces()].flatMap((piece) => [...piece])).toEqual([])
  })

  it('gives files the usual names whose folders were written with backslashes, or from the root on', () => {
    // The leading slash and the backslash are normalized on reading; the second round shows that
    // the changed name can be written and found again.
    const written = writeZip([createZipEntry('/word\\document.xml', encode('<a/>'))])
    const entries = readZip(written)
    expect([...entries.keys()]).toEqual(['word/document.xml'])
    expect(decode(readZip(writeZip(entries.values())).get('word/document.xml')!.bytes())).toBe('<a/>')
  })

  it('gives large content in pieces', () => {
    const entry = readZip(sample()).get('b/rows.xml')!
    const pieces = [...entry.pieces()]
    expect(pieces.length).toBeGreaterThan(3)
    expect(pieces.map(decode).join('')).toBe(rows)
    expect(decode(entry.bytes())).toBe(rows)
  })

  it('finds the directory behind a prefix and before a comment', () => {
    // Byte 20 of the end record begins the comment's length, here 3 for the three bytes added
    // behind. The prefix moves everything by 6 bytes, so the stored positions no longer match the
    // file.
    const archive = patch(sample(), END, 20, [3])
    const entries = readZip(new Uint8Array([...encode('#!run\n'), ...archive, 1, 2, 3]))
    expect(decode(entries.get('a.xml')!.bytes())).toBe('<a/>')
  })

  it('reads zero-length, streamed and cut archives as far as they go when it is forgiving', () => {
    // Flag 8 says that the sizes follow the data, so those in the header are zero. The data itself
    // contains "PK", which the search for the sizes must pass over. Data starts at 31 and is 5
    // bytes long: with a mark at 36 the sizes start at 40, without one they start at 36, 12 bytes
    // before the next local header.
    const streamed = (mark: readonly number[]) => {
      const data = [...encode('<PK/>')]
      const sizes = [...new Uint8Array(Uint32Array.of(crc32(encode('<PK/>')), 5, 5).buffer)]
      return [...LOCAL, 20, 0, 8, 0, 0, 0, ...Array(16).fill(0), 1, 0, 0, 0, 0x61, ...data, ...mark, ...sizes]
    }
    const cut = sample().subarray(0, 60)
    const archive = new Uint8Array([...streamed([0x50, 0x4b, 7, 8]), ...streamed([]), ...cut])
    expect(refusalOf(() => readZip(archive))).toMatch(/^damaged: /)
    // Both streamed entries are named "a", so that name is listed once. The cut sample still holds
    // all of a.xml, but too little of the next header to find a second entry.
    const entries = readZip(archive, { isForgiving: true })
    expect([...entries.values()].map((entry) => [entry.name, decode(entry.bytes())])).toEqual([
      ['a', '<PK/>'],
      ['a.xml', '<a/>'],
    ])
  })

  it('reads the other entries where one has a name that can’t be', () => {
    const [first, second] = [createZipEntry('..', encode('<a/>')), createZipEntry('b.xml', encode('<b/>'))]
    // The end record takes 22 bytes, so 30 also cut into the directory, and only the local headers
    // are left to read from.
    const cut = writeZip([first, second]).subarray(0, -30)
    expect([...readZip(cut, { isForgiving: true }).keys()]).toEqual(['b.xml'])
  })

  it('finds an entry by both names that a damaged archive gives it', () => {
    // Byte 46 begins the name in a directory entry. Both names now start with "c" there, while the
    // local headers keep "a.xml" and "b/rows.xml".
    const archive = patch(sample(), CENTRAL, 46, [0x63])
    expect([...readZip(archive).keys()]).toEqual(['c.xml', 'c/rows.xml'])
    const entries = readZip(archive, { isForgiving: true })
    expect(['a.xml', 'b/rows.xml', 'c.xml'].map((name) => entries.get(name)?.bytes().length)).toEqual([
      4,
      rows.length,
      4,
    ])
  })

  it('reads and writes more entries than a plain end record counts', () => {
    // More than 65535 entries make the writer put the large form before the end record, whose own
    // count stops at 65535.
    const many = Array.from({ length: 66_000 }, (_, i) => createZipEntry(`${i}`, encode(`${i}`)))
    const entries = readZip(writeZip(many))
    expect([entries.size, decode(entries.get('65999')!.bytes())]).toEqual([66_000, '65999'])
  })
})

it('doesn’t take a workbook within a document that was cut off behind it for the document', () => {
  const within = createZipEntry('chart.xlsx', sample())
  const whole = writeZip([
    createZipEntry('document.xml', encode('<a/>')),
    within,
    createZipEntry('end.xml', encode(rows)),
  ])
  // The 500 bytes cover the headers and data before the workbook and the beginning of end.xml. The
  // workbook's own end record is thus the last one in the file, though it doesn't belong to the
  // document.
  const cut = whole.subarray(0, sample().length + 500)
  expect(refusalOf(() => readZip(cut))).toMatch(/^damaged: The archive is incomplete/)
  // The last entry is listed although its data is cut off: recovery gives it the bytes that are
  // left.
  expect([...readZip(cut, { isForgiving: true }).keys()]).toEqual(['document.xml', 'chart.xlsx', 'end.xml'])
})

describe('limits', () => {
  const archive = sample()
  const limit = (limits: Partial<ZipLimits>) => refusalOf(() => readZip(archive, { limits }))
  const named = (...names: string[]) =>
    refusalOf(() => readZip(writeZip(names.map((n) => createZipEntry(n, encode(n))))))

  // In a directory entry, byte 8 holds the flags, 24 the unpacked size and 42 the position of the
  // local header; in the end record, byte 10 holds the count of entries. So 31 in the highest size
  // byte claims 31 * 2 ** 24 bytes, zeros at 42 send both entries to the first header, and a count
  // of 3 contradicts the two present. The total limit equals the rows alone, so the 4 bytes of
  // a.xml exceed it.
  test.each([
    ['too many entries', () => limit({ entries: 1 }), 'limit: The archive holds more than 1 entries'],
    ['a large entry', () => limit({ entryBytes: 2 ** 20 }), 'limit: "b/rows.xml" would unpack to more than 1 MB'],
    ['much in all', () => limit({ totalBytes: rows.length }), 'limit: The archive would unpack to more than 2 MB'],
    ['equal names', () => named('a.xml', 'a.xml'), 'damaged: The archive holds "a.xml" twice'],
    ['a path out', () => named('a/../../b'), 'damaged: "a/../../b" is a path that leaves the archive'],
    ['a path out with "\\"', () => named('..\\b'), 'damaged: "..\\b" is a path that leaves the archive'],
    [
      'an encrypted entry',
      () => refusalOf(() => readZip(patch(patch(archive, CENTRAL, 8, [1]), LOCAL, 6, [1]))),
      'encrypted: "a.xml" is encrypted',
    ],
    [
      'an entry that claims too much',
      () => refusalOf(() => readZip(patch(archive, CENTRAL, 24, [0, 0, 0, 31]))),
      'damaged: "b/rows.xml" claims to hold more than it can',
    ],
    [
      'entries that share data',
      () => refusalOf(() => readZip(patch(archive, CENTRAL, 42, [0, 0, 0, 0]))),
      'damaged: Entries of the archive overlap',
    ],
    ['other files', () => refusalOf(() => readZip(encode('%PDF'))), 'foreign: This is no ZIP archive'],
    ['nothing but zeros', () => refusalOf(() => readZip(new Uint8Array(5000))), 'damaged: The file begins with zeros'],
    [
      'half an archive',
      () => refusalOf(() => readZip(archive.subarray(0, 1000))),
      'damaged: The archive is incomplete: its list of entries is missing',
    ],
    [
      'a cut directory',
      () => refusalOf(() => readZip(patch(archive, END, 10, [3]))),
      'damaged: The list of entries of the archive is damaged',
    ],
  ])('refuses %s', (_, refusal, expected) => {
    expect(refusal()).toBe(expected)
  })
})

describe('damaged data', () => {
  const archive = sample()
  const read = (bytes: Uint8Array, name: string) => {
    // Opening stands outside refusalOf: the damage may only be noticed on unpacking, and a refusal
    // to open would fail the test. Pieces are spread because a generator does nothing until it is
    // read.
    const entry = readZip(bytes).get(name)!
    return [refusalOf(() => entry.bytes()), refusalOf(() => [...entry.pieces()])]
  }

  // The patched sizes lie on both sides of the real one: 16 in the third byte means 1,048,576 and
  // 64 means 4,194,304, while the rows take between 1 and 2 MB.
  test.each([
    ['a changed byte', patch(archive, [...encode('<a/>')], 1, [0x62]), 'a.xml'],
    ['a checksum', patch(archive, CENTRAL, 16, [1, 2]), 'b/rows.xml'],
    ['more data than stated', patch(archive, CENTRAL, 24, [0, 0, 16]), 'b/rows.xml'],
    ['less data than stated', patch(archive, CENTRAL, 24, [0, 0, 64]), 'b/rows.xml'],
    ['a local header', patch(archive, LOCAL, 0, [0]), 'b/rows.xml'],
  ])('notices %s', (_, bytes, name) => {
    expect(read(bytes, name)).toEqual([`damaged: "${name}" is damaged`, `damaged: "${name}" is damaged`])
  })

  it.each([
    ['compressed in an unknown way', 10, 72],
    ['encrypted', 8, 1],
  ])('reads what only the directory calls %s', (_, place, value) => {
    // Only the directory is patched. The local header still gives the true method and flags, and
    // the entry is read by those; the encrypted entry refused under the limits has the flag in
    // both places.
    expect(read(patch(archive, CENTRAL, place, [value]), 'a.xml')).toEqual(['none', 'none'])
  })

  it('copies unknown compression and refuses to unpack it', () => {
    // Method 12 must stand in both records, at byte 10 of the directory entry and byte 8 of the
    // local header, or the entry would still be readable.
    const entries = readZip(patch(patch(archive, CENTRAL, 10, [12]), LOCAL, 8, [12]))
    const copied = readZip(writeZip(entries.values())).get('a.xml')!
    expect(copied.pack().chunks).toEqual(entries.get('a.xml')!.pack().chunks)
    expect(refusalOf(() => copied.bytes())).toMatch(/^unsupported: "a.xml" /)
  })
})

describe('writing', () => {
  it('copies what was read and replaces what was changed', () => {
    // ZIP keeps seconds in steps of two, so an odd number wouldn't come back equal. Month 4 is
    // May.
    const modified = new Date(2021, 4, 6, 7, 8, 10)
    const source = [
      createZipEntry('[Content_Types].xml', encode('<t/>'), { modified }),
      createZipEntry('word/document.xml', encode(rows)),
      createZipEntry('word/media/', new Uint8Array(0)),
    ]
    const entries = readZip(writeZip(source))
    const untouched = entries.get('[Content_Types].xml')!
    // Setting a name that exists keeps its place, which the comparison of the names in order
    // relies on.
    entries.set('word/document.xml', createZipEntry('word/document.xml', encode('<new/>')))
    const saved = readZip(writeZip(entries.values()))
    expect([...saved.keys()]).toEqual(source.map(({ name }) => name))
    expect(saved.get('[Content_Types].xml')!.modified).toEqual(modified)
    expect(saved.get('[Content_Types].xml')!.pack()).toEqual(untouched.pack())
    expect(decode(saved.get('word/document.xml')!.bytes())).toBe('<new/>')
    expect(saved.get('word/media/')!.isDirectory).toBe(true)
  })

  it('keeps extra fields, attributes and comments of entries', () => {
    const entry = createZipEntry('a', encode('a'))
    // The extra field has the id 9, 9, a length of 1 and the content 7. It isn't the field with
    // large sizes, id 1, 0, which the writer drops, so it must come back whole.
    const header = { ...entry.header, comment: encode('why'), extra: new Uint8Array([9, 9, 1, 0, 7]), madeBy: 0x314 }
    // The prototype brings the methods and the assignment the fields, with the header replaced;
    // the first entry stays unchanged.
    const dressed = Object.assign(Object.create(Object.getPrototypeOf(entry)) as ZipEntry, entry, { header })
    const saved = readZip(writeZip([dressed])).get('a')!
    expect(saved.header).toEqual(header)
  })

  it('puts deflated pieces together as one stream', () => {
    // Neighbouring cuts bound a piece, so 1 and 1 give an empty one, and 70,000 to 70,010 one of
    // ten characters. The rows are ASCII, so characters and bytes count the same.
    const cuts = [0, 1, 1, 300, 70_000, 70_010, 900_000, rows.length]
    const pieces = cuts.slice(1).map((end, i) => deflatePiece(encode(rows.slice(cuts[i], end))))
    const entry = readZip(writeZip([createZipEntry('rows.xml', pieces)])).get('rows.xml')!
    expect(decode(entry.bytes())).toBe(rows)
    expect(entry.pack().crc32).toBe(crc32(encode(rows)))
  })

  it('stores what is compressed already or would grow', () => {
    // These rows would shrink, yet the PNG signature alone gets them stored. Two letters are
    // stored because deflating makes them longer.
    const png = encode(`\u0000${rows}`)
    png.set([0x89, 0x50, 0x4e, 0x47])
    expect([png, encode('ab'), encode(rows)].map((bytes) => createZipEntry('a', bytes).pack().method)).toEqual([
      0, 0, 8,
    ])
  })
})

test('checksums', () => {
  // 0xcbf43926 is the standard check value of CRC-32 for "123456789". It must come out in one go,
  // when continued from the first part, and when combined from two separate checksums, where 3 is
  // the byte length of the second part.
  const [first, second] = [encode('123456'), encode('789')]
  expect(crc32(encode('123456789'))).toBe(0xcbf43926)
  expect(crc32(second, crc32(first))).toBe(0xcbf43926)
  expect(combineCrc32(crc32(first), crc32(second), 3)).toBe(0xcbf43926)
})
