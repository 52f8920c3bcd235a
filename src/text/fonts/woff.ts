/*
 * Unpacks a WOFF font: each table in its directory is checked, inflated where needed and handed on
 * to be assembled into a plain font.
 */
import { unzlibSync } from 'fflate'
import { assembleSfnt, recognizeFontContainer, tagAt, viewOf } from './sfnt'

const HEADER_SIZE = 44
const ENTRY_SIZE = 20

/** A font may unpack to this many bytes. */
const MAX_SIZE = 64 * 1024 * 1024

/** The plain font inside a WOFF file. Throws for a damaged one. */
export function woffToSfnt(bytes: Uint8Array): Uint8Array {
  if (recognizeFontContainer(bytes) !== 'woff') throw new RangeError('This is no WOFF font.')
  const view = viewOf(bytes)
  let left = MAX_SIZE
  const tables = Array.from({ length: view.getUint16(12) }, (_, index) => {
    const entry = HEADER_SIZE + ENTRY_SIZE * index
    const offset = view.getUint32(entry + 4)
    const packed = view.getUint32(entry + 8)
    const length = view.getUint32(entry + 12)
    if (offset + packed > bytes.length || packed > length) throw new RangeError('A table lies outside the WOFF font.')
    // The stated length is deducted before unpacking, so a font that claims too much fails before
    // memory is taken for that table.
    left -= length
    if (left < 0) throw new RangeError('The font is too large.')
    const source = bytes.subarray(offset, offset + packed)
    // Equal lengths mean that the table is stored unpacked; its data then remains a view into the
    // input.
    const data = packed === length ? source : unzlibSync(source, { out: new Uint8Array(length) })
    if (data.length !== length) throw new RangeError('A table of the WOFF font has the wrong length.')
    return { tag: tagAt(view, entry), data, checksum: view.getUint32(entry + 16) }
  })
  return assembleSfnt(view.getUint32(4), tables)
}
