/*
 * Turns EOT files, and the .fntdata entries of presentations, into decoded fonts paired with their
 * packed bytes. The check needs both: it unpacks the first block of the packed data again to read
 * the table checksums recorded there, then compares them with the directory of the decoded font. A
 * font that was not compressed has no such record, so for it just a readable directory with a
 * `head` table is asked for.
 */
import { readZip } from '@/ooxml'
import type { DocumentKind } from '../../../../tools/documents/kind'
import { findTable, readTableDirectory, sfntChecksum, viewOf } from '../sfnt'
import { decodeEot } from './decode'
import { decompressBlock } from './decompress'
import { FontReader } from './reader'

const LIMIT = 64 * 1024 * 1024

interface DecodedFont {
  readonly name: string
  readonly packed: Uint8Array
  readonly font: Uint8Array
}

const decode = (name: string, packed: Uint8Array): DecodedFont => ({ name, packed, font: decodeEot(packed, LIMIT) })

/** Tables that are rebuilt to the byte, whatever program packed the font. */
const REBUILT = ['cvt ', 'hdmx', 'VDMX', 'head', 'hmtx']

/** The checksums that the font had before it was packed; 0 where the packing program kept none. */
function originalChecksums(packed: Uint8Array): Map<string, number> {
  const header = viewOf(packed)
  const flags = header.getUint32(12, true)
  const size = header.getUint32(0, true)
  if (!(flags & 4)) return new Map()
  const mask = flags & 0x10000000 ? 0x50 : 0
  const data = packed.slice(size - header.getUint32(4, true), size).map((byte) => byte ^ mask)
  // Reading four bytes from offset 3 and dropping the top one leaves the 24-bit start of the
  // second block, held in bytes 4 to 6. The first block runs from byte 10 up to it.
  const second = viewOf(data).getUint32(3) & 0xffffff
  const reader = new FontReader(decompressBlock(data.subarray(10, second), data[0]!, LIMIT))
  reader.u32()
  const count = reader.u16()
  reader.bytes(6)
  return new Map(
    Array.from({ length: count }, () => {
      const tag = String.fromCharCode(...reader.bytes(4))
      const checksum = reader.u32()
      reader.bytes(8)
      return [tag, checksum] as const
    }),
  )
}

function checkTables(fonts: readonly DecodedFont[]): void {
  for (const { name, packed, font } of fonts) {
    const tables = readTableDirectory(font)
    if (!tables || !findTable(font, tables, 'head')) throw new Error(`${name} gives no font.`)
    const checksums = originalChecksums(packed)
    if (checksums.size > 0 && sfntChecksum(font) !== 0xb1b0afba) throw new Error(`${name} gives a wrong checksum.`)
    for (const { tag, checksum } of tables) {
      const original = checksums.get(tag)
      // A recorded checksum of 0 is falsy and skips the comparison, as does a tag that the map
      // lacks.
      if (REBUILT.includes(tag) && original && original !== checksum) throw new Error(`${name} has another ${tag}.`)
    }
  }
}

const checks = { 'tables as before packing': checkTables }

export const documents: DocumentKind<readonly DecodedFont[]>[] = [
  { extensions: ['eot', 'fntdata'], open: (bytes, { name }) => [decode(name, bytes)], checks },
  {
    extensions: ['pptx'],
    open: (bytes) =>
      Array.from(readZip(bytes)).flatMap(([name, entry]) =>
        name.endsWith('.fntdata') ? [decode(name, entry.bytes())] : [],
      ),
    checks,
  },
]
