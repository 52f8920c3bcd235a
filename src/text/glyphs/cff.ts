/*
 * Reads a CFF font and draws its glyphs on demand. Indexes give the raw entries, dictionaries give
 * the offsets of everything else, and each glyph's charstring becomes a path with the shared
 * subroutines and those of its own font. Offsets count from the start of the data unless noted.
 */
import { charstringPath, type Charstrings } from './charstring'
import { FontData } from './font-data'
import type { GlyphOutlines } from './truetype'

/** Byte ranges of the entries of an index, and where it ends. */
interface Index {
  readonly entries: readonly FontData[]
  readonly end: number
}

/** Operators of two bytes are 1200 and the second byte. */
type Dictionary = ReadonlyMap<number, readonly number[]>

const operators = {
  charset: 15,
  charstrings: 17,
  private: 18,
  subroutines: 19,
  matrix: 1207,
  collection: 1230,
  fonts: 1236,
  fontOfGlyph: 1237,
} as const

export interface CffFont extends GlyphOutlines {
  readonly unitsPerEm: number
  /** The glyph that a document names by this number. */
  numbered(identifier: number): number
}

/**
 * The first four indexes follow one another, so each is found only by reading the one before.
 * Gives undefined without charstrings and throws for a damaged index.
 */
export function readCff(data: FontData): CffFont | undefined {
  const names = readIndex(data, data.byte(2))
  const tops = readIndex(data, names.end)
  const strings = readIndex(data, tops.end)
  const shared = readIndex(data, strings.end).entries
  const top = readDictionary(tops.entries[0] ?? new FontData(new Uint8Array()))
  const charstringsAt = top.get(operators.charstrings)?.[0]
  if (!charstringsAt) return undefined
  const glyphs = readIndex(data, charstringsAt).entries

  const privateSubroutines = (font: Dictionary): readonly FontData[] => {
    const [size = 0, offset = 0] = font.get(operators.private) ?? []
    const own = size ? readDictionary(data.part(offset, offset + size)) : undefined
    // This offset counts from the start of the private dictionary, hence the sum below.
    const at = own?.get(operators.subroutines)?.[0]
    return at ? readIndex(data, offset + at).entries : []
  }
  const fontsAt = top.get(operators.fonts)?.[0]
  const fonts = fontsAt ? readIndex(data, fontsAt).entries.map(readDictionary) : [top]
  const subroutines = fonts.map(privateSubroutines)
  const fontOf = readFontOfGlyph(data, top.get(operators.fontOfGlyph)?.[0], glyphs.length)
  // The scale is the size of one unit: 0.0005 gives 2000 units per em.
  const scale = (top.get(operators.matrix) ?? fonts[0]?.get(operators.matrix))?.[0] ?? 0.001

  const charstrings = (glyph: number): Charstrings => ({ shared, own: subroutines[fontOf(glyph)] ?? [] })
  return {
    unitsPerEm: scale > 0 ? Math.round(1 / scale) : 1000,
    glyphCount: glyphs.length,
    numbered: top.has(operators.collection)
      ? readIdentifiers(data, top.get(operators.charset)?.[0], glyphs.length)
      : (identifier) => identifier,
    outline: (glyph) => (glyphs[glyph] ? charstringPath(glyphs[glyph], charstrings(glyph)) : ''),
  }
}

function readIndex(data: FontData, at: number): Index {
  const count = data.uint16(at)
  if (!count) return { entries: [], end: at + 2 }
  const size = data.byte(at + 2)
  // Offsets count from 1, so this is the byte before the data. With two entries and offsets of one
  // byte at 0, the offsets fill bytes 3 to 5, start is 5 and the first entry begins at 6.
  const start = at + 2 + (count + 1) * size
  const offset = (index: number) => start + data.unsigned(at + 3 + index * size, size)
  if (size < 1 || size > 4 || start > data.length) throw new RangeError('A font index is damaged')
  return {
    entries: Array.from({ length: count }, (_, index) => data.part(offset(index), offset(index + 1))),
    end: offset(count),
  }
}

/**
 * Operands come before their operator, so values gather until a byte up to 21 claims them.
 */
function readDictionary(data: FontData): Dictionary {
  const found = new Map<number, readonly number[]>()
  let values: number[] = []
  for (let at = 0; at < data.length;) {
    const first = data.byte(at++)
    if (first <= 21) {
      found.set(first === 12 ? 1200 + data.byte(at++) : first, values)
      values = []
    } else if (first === 28) {
      values.push(data.int16(at))
      at += 2
    } else if (first === 29) {
      // Makes the number signed: 0xffffffff becomes -1.
      values.push(data.uint32(at) | 0)
      at += 4
    } else if (first === 30) {
      let text = ''
      for (let isOpen = true; isOpen && at < data.length;) {
        const byte = data.byte(at++)
        // Each half byte is a digit or sign, and 15 ends the number: e2 a2 5f reads as -2.25.
        for (const half of [byte >> 4, byte & 15]) {
          if (half === 15) isOpen = false
          else if (isOpen) text += ['E', 'E-', '', '-'][half - 11] ?? (half === 10 ? '.' : String(half))
        }
      }
      values.push(Number(text) || 0)
    } else if (first >= 32 && first <= 246) values.push(first - 139)
    else if (first >= 247 && first <= 250) values.push((first - 247) * 256 + data.byte(at++) + 108)
    else if (first >= 251 && first <= 254) values.push(-(first - 251) * 256 - data.byte(at++) - 108)
  }
  return found
}

/** Large fonts consist of several, each with subroutines of its own. */
function readFontOfGlyph(data: FontData, at: number | undefined, glyphs: number): (glyph: number) => number {
  if (!at) return () => 0
  if (data.byte(at) === 0) return (glyph) => data.byte(at + 1 + glyph)
  const fonts = new Uint8Array(glyphs)
  const ranges = data.uint16(at + 1)
  for (let index = 0, range = at + 3; index < ranges; index++, range += 3) {
    // A range ends where the next begins, so the last one reads the closing glyph number after it.
    fonts.fill(data.byte(range + 2), data.uint16(range), data.uint16(range + 3))
  }
  return (glyph) => fonts[glyph] ?? 0
}

/** Fonts of large collections number their glyphs by the collection, of which they may hold only a few. */
function readIdentifiers(data: FontData, at: number | undefined, glyphs: number): (identifier: number) => number {
  // Offsets up to 2 name predefined charsets, so there is no table to read.
  if (!at || at <= 2) return (identifier) => identifier
  // Glyph 0 is not listed in the table, so it is set here and the loop starts at 1.
  const found = new Map<number, number>([[0, 0]])
  const format = data.byte(at)
  for (let glyph = 1, place = at + 1; glyph < glyphs && place < data.length;) {
    const first = data.uint16(place)
    const more = format === 0 ? 0 : format === 1 ? data.byte(place + 2) : data.uint16(place + 2)
    // Entries take 2, 3 or 4 bytes in formats 0, 1 and 2.
    place += 2 + format
    // The count excludes the first identifier: 100 with 2 more covers 100 to 102.
    for (let index = 0; index <= more && glyph < glyphs; index++) found.set(first + index, glyph++)
  }
  return (identifier) => found.get(identifier) ?? 0
}
