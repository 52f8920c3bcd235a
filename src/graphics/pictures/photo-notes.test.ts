/*
 * Checks which notes of a photo survive in a picture made from it. Photos are put together byte by
 * byte, read with `photoNotes`, written into one-pixel files with `withPhotoNotes` and read again.
 * Camera notes, captions and density each have their own test, and the last one cuts files short
 * and breaks an offset.
 */
import { expect, test } from 'vitest'
import { photoNotes, withPhotoNotes } from './photo-notes'

const text = (value: string) => new TextEncoder().encode(value)
const join = (...parts: readonly Uint8Array[]) => Uint8Array.from(parts.flatMap((part) => [...part]))

/** A main list with a maker, a turn and a place, and a small picture of the photo behind it. */
function notes(): Uint8Array {
  const bytes = new Uint8Array(150)
  const view = new DataView(bytes.buffer)
  // Twelve bytes, lowest byte first as `II` announces. The last four hold the value itself or,
  // when it is longer, where it stands.
  const entry = (at: number, tag: number, type: number, count: number, value: number) => {
    view.setUint16(at, tag, true)
    view.setUint16(at + 2, type, true)
    view.setUint32(at + 4, count, true)
    view.setUint32(at + 8, value, true)
  }
  bytes.set(text('II*\0'))
  view.setUint32(4, 8, true)
  view.setUint16(8, 3, true)
  // The name has seven bytes, so 50 is its place; the turn, 6, fits into its entry; 58 is where
  // the list of the place begins.
  entry(10, 0x010f, 2, 7, 50)
  entry(22, 0x0112, 3, 1, 6)
  entry(34, 0x8825, 4, 1, 58)
  // Three entries from 10 on end at 46, where a list names the next one.
  view.setUint32(46, 110, true)
  bytes.set(text('Tessar\0'), 50)
  view.setUint16(58, 1, true)
  entry(60, 2, 5, 1, 76)
  view.setUint32(76, 47, true)
  view.setUint32(80, 1, true)
  // No entry points here, so these words can only get into a picture if the notes are copied whole
  // instead of rebuilt.
  bytes.set(text('a small picture'), 120)
  return bytes
}
const exif = join(text('Exif\0\0'), notes())
const jpeg = (...parts: readonly Uint8Array[]) =>
  join(Uint8Array.of(0xff, 0xd8), ...parts, Uint8Array.of(0xff, 0xda, 0, 2))
const photo = jpeg(Uint8Array.of(0xff, 0xe1, 0, exif.length + 2), exif)

/** A file of one pixel, whose size stands where each format has it. */
const empty = {
  jpeg: jpeg(Uint8Array.of(0xff, 0xe0, 0, 4, 0, 0)),
  png: join(Uint8Array.of(137), text('PNG\r\n\x1a\n'), Uint8Array.of(0, 0, 0, 13), text('IHDR'), new Uint8Array(17)),
  webp: join(text('RIFF\x16\0\0\0WEBPVP8 \x0a\0\0\0'), Uint8Array.of(0, 0, 0, 0x9d, 1, 0x2a, 1, 0, 1, 0)),
}

test.each(Object.entries(empty))(
  'a %s made from a photo keeps maker and place, not its turn or small picture',
  (_, file) => {
    const made = join(...withPhotoNotes(file, photoNotes(photo)!))
    // Taking the notes over a second time must change nothing.
    expect(photoNotes(made)).toEqual(photoNotes(photo))
    const kept = photoNotes(made)!.camera!
    // Entries begin at 8 + 2 = 10 and are 12 long. With the turn gone, the pointer to the place
    // moves up to 22.
    const tags = [10, 22].map((at) => new DataView(kept.buffer, kept.byteOffset).getUint16(at, true))
    expect(tags).toEqual([0x010f, 0x8825])
    const words = new TextDecoder('latin1').decode(kept)
    expect(words).toContain('Tessar')
    expect(words).not.toContain('small')
    // 47 stands only in the list behind the pointer, so that list was copied as well.
    expect([...kept]).toContain(47)
  },
)

/** A part of a JPEG file. */
const part = (marker: number, body: Uint8Array) => join(Uint8Array.of(0xff, marker, 0, body.length + 2), body)
const description = (attributes: string, words: string) =>
  `<rdf:RDF><rdf:Description ${attributes}>${words}</rdf:Description></rdf:RDF>`
const packet = description('tiff:Make="Tessar" tiff:Orientation="6"', 'Pier<mwg-rs:Regions>a face</mwg-rs:Regions>')
const xml = part(0xe1, text(`http://ns.adobe.com/xap/1.0/\0${packet}`))
const word = join(Uint8Array.of(0x1c, 2, 120, 0, 4), text('Pier'))
/**
 * The length 9 is five bytes of entry head and the four of `Pier`; being odd, it is followed by a
 * filling byte.
 */
const list = part(0xed, join(text('Photoshop 3.0\x008BIM\x04\x04\0\0\0\0\0\x09'), word, Uint8Array.of(0)))

test.each(Object.entries(empty))(
  'a %s made from a photo keeps its captions, but no turn and no faces',
  (type, file) => {
    const words = (photo: Uint8Array) => new TextDecoder().decode(join(...withPhotoNotes(file, photoNotes(photo)!)))
    expect(words(jpeg(xml))).toContain(description('tiff:Make="Tessar"', 'Pier'))
    // JPEG files hold the older list as it is, the others get it turned into XML.
    expect(words(jpeg(list))).toContain(type === 'jpeg' ? 'Pier' : '<rdf:li xml:lang="x-default">Pier</rdf:li>')
    expect(photoNotes(join(...withPhotoNotes(file, photoNotes(jpeg(xml))!)))).toEqual(photoNotes(jpeg(xml)))
  },
)

test('a picture made from a scan is as large on paper as the scan', () => {
  const jfif = (unit: number, density: number) =>
    jpeg(part(0xe0, join(text('JFIF\0\x01\x01'), Uint8Array.of(unit, 0, density, 0, density, 0, 0))))
  const tiff = (unit: number, density: number) => {
    const short = (tag: number, value: number) => [tag & 255, tag >> 8, 3, 0, 1, 0, 0, 0, value & 255, value >> 8, 0, 0]
    const list = [0x011a, 0x011b].flatMap((tag) => short(tag, density)).concat(short(0x0128, unit))
    return join(text('II*\0'), Uint8Array.of(8, 0, 0, 0, 3, 0, ...list, 0, 0, 0, 0))
  }
  const scans = [jfif(1, 200), jfif(2, 100), jfif(0, 1), tiff(2, 600), tiff(3, 118), tiff(1, 1)]
  // Densities by the centimetre are multiplied by 2.54: 100 gives 254, and 118 gives 299.72,
  // rounded to 300. Units that tell only proportions give nothing.
  expect(scans.map((scan) => photoNotes(scan)?.density)).toEqual([200, 254, undefined, 600, 300, undefined])
  // The JPEG has its density overwritten in place, the PNG gets a chunk in pixels a metre: 300 /
  // 0.0254 is stored as 11811 and read back as 300.
  for (const file of [jfif(0, 1), empty.png]) {
    const made = join(...withPhotoNotes(file, { density: 300 }))
    expect(photoNotes(made)).toEqual({ density: 300 })
  }
})

test('damaged notes are left out', () => {
  for (let length = 20; length < photo.length; length += 7)
    expect(() => photoNotes(photo.subarray(0, length))).not.toThrow()
  const captions = jpeg(list, xml)
  for (let length = 2; length < captions.length; length++)
    expect(() => photoNotes(captions.subarray(0, length))).not.toThrow()
  const lost = photo.slice()
  // The notes begin at 2 + 4 + 6 = 12, so these four bytes tell where the main list is. It now
  // lies far past the end, and no entry is read.
  lost.fill(0xff, 16, 20)
  expect(photoNotes(lost)).toBeUndefined()
})
