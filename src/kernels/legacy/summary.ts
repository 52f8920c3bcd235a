/*
 * Carries title, author and dates from the summary stream of an older compound file into the core
 * properties of an Open XML package. readSummary reads the stream's table of property numbers and
 * offsets and returns values keyed by element name. withSummary opens finished package bytes,
 * writes that map through writeSummary and packs them again.
 */
import { type CompoundFileReader, codePageDecoder, OpenXmlPackage, PackageEditor, writeCoreProperties } from '@/ooxml'
import { cleaned } from './cleaned'

const STREAM = '\u0005SummaryInformation'
const CODE_PAGE = 1
const TEXTS: Readonly<Record<number, string>> = {
  2: 'dc:title',
  3: 'dc:subject',
  4: 'dc:creator',
  5: 'cp:keywords',
  6: 'dc:description',
  8: 'cp:lastModifiedBy',
}
const TIMES: Readonly<Record<number, string>> = { 12: 'dcterms:created', 13: 'dcterms:modified' }
/** Milliseconds from 1601 to 1970. */
const EPOCH = 11_644_473_600_000

/** Title, author and dates of an older file, by the names of their elements in newer ones. Damaged ones are left out. */
export function readSummary(file: CompoundFileReader): ReadonlyMap<string, string> {
  const found = new Map<string, string>()
  if (!file.exists(STREAM)) return found
  try {
    const bytes = file.readStream(STREAM)
    const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
    // Byte 44 holds the offset of the first property set. Offsets inside the set count from its
    // own start, which is why start is added to them below.
    const start = view.getUint32(44, true)
    // Entries are eight bytes, a number and an offset, after eight bytes of heading: the third
    // stands at start + 24. The count comes from the file and is capped at 100.
    const places = new Map(
      Array.from({ length: Math.min(view.getUint32(start + 4, true), 100) }, (_, index) => {
        const at = start + 8 + index * 8
        return [view.getUint32(at, true), start + view.getUint32(at + 4, true)] as const
      }),
    )
    // Looked up before the loop because texts of one-byte letters depend on it, wherever it stands
    // in the table. Values follow a type of four bytes, hence the + 4.
    const page = places.get(CODE_PAGE)
    const decoder = codePageDecoder(page === undefined ? 1252 : view.getUint16(page + 4, true))
    for (const [number, at] of places) {
      if (TEXTS[number]) {
        // Newer ones count letters of two bytes.
        const isWide = view.getUint16(at, true) === 31
        const size = view.getUint32(at + 4, true) * (isWide ? 2 : 1)
        const letters = isWide ? codePageDecoder(1200) : decoder
        // The size may include the closing zero and padding, so the text ends at its first zero
        // character. A size beyond the stream does not throw, as subarray stops at the end.
        const text = letters.decode(bytes.subarray(at + 8, at + 8 + size)).split('\0')[0]!
        if (text.trim()) found.set(TEXTS[number]!, text)
      } else if (TIMES[number]) {
        // The time counts steps of 100 nanoseconds from 1601. Dividing while it is still a BigInt
        // keeps it exact; 116,444,736,000,000,000 gives 0, the start of 1970, and times up to
        // there are left out.
        const time = Number(view.getBigUint64(at + 4, true) / 10_000n) - EPOCH
        if (time > 0) found.set(TIMES[number]!, `${new Date(time).toISOString().slice(0, 19)}Z`)
      }
    }
  } catch (error) {
    // A list that is cut off gives what stands before.
    if (!(error instanceof RangeError)) throw error
  }
  return found
}

export const writeSummary = (editor: PackageEditor, properties: ReadonlyMap<string, string>): void =>
  writeCoreProperties(editor, new Map(Array.from(properties, ([name, value]) => [name, cleaned(value)])))

export function withSummary(bytes: Uint8Array, properties: ReadonlyMap<string, string>): Uint8Array {
  // Without properties the same array comes back, and the package is not opened at all.
  if (!properties.size) return bytes
  const editor = new PackageEditor(new OpenXmlPackage(bytes), undefined)
  writeSummary(editor, properties)
  return editor.finish()
}
