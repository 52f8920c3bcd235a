import { findTable, readTableDirectory, recognizeFontContainer, viewOf } from './sfnt'
import { woffToSfnt } from './woff'

/** More than this no sound font asks for. */
const MOST_EMS = 8

/** The height of one line set solid, in ems, as a font file gives it. Nothing for files that can't be read. */
export function readFontLineHeight(bytes: Uint8Array): number | undefined {
  try {
    const font = recognizeFontContainer(bytes) === 'woff' ? woffToSfnt(bytes) : bytes
    const tables = readTableDirectory(font)
    const [head, hhea] = [tables && findTable(font, tables, 'head'), tables && findTable(font, tables, 'hhea')]
    if (!head || !hhea) return undefined
    const line = viewOf(hhea)
    const height = (line.getInt16(4) - line.getInt16(6) + line.getInt16(8)) / viewOf(head).getUint16(18)
    return height > 0 && height <= MOST_EMS ? height : undefined
  } catch {
    return undefined
  }
}
