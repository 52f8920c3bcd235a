/*
 * Turns a font's encoding, given as a name or a stream, into a function that cuts text bytes into
 * codes and finds the character of each. A stream is parsed operator by operator and a name is
 * looked up among the file's packed maps, except for the two identity names, which are built
 * directly. Both kinds end in the same lookup closure. A map may build on a parent, which is asked
 * about codes that the map doesn't cover itself. The depth handed along ends chains of parents
 * that lead back to themselves.
 */
import type { PdfFile } from './file'
import { PdfKeyword, PdfLexer } from './lexer'
import { type CodeRange, type MappedRange, readPackedMap } from './packed-map'
import { isName, PdfStream, PdfString, type PdfValue } from './objects'

/** How the bytes of a text are cut into codes, and which character of the font each one means. */
export interface CharacterMap {
  readonly isVertical: boolean
  /** The next code: its length in bytes and its character. */
  next(bytes: Uint8Array, at: number): { readonly length: number; readonly cid: number }
}

const twoBytes = (isVertical: boolean): CharacterMap => ({
  isVertical,
  // A lone last byte counts as the high half: 0x41 at the end gives 0x4100, and the length of 2
  // then reaches past the data.
  next: (bytes, at) => ({ length: 2, cid: (bytes[at]! << 8) | (bytes[at + 1] ?? 0) }),
})

/** The map of a composite font; undefined for one whose name isn't known. */
export function readCharacterMap(file: PdfFile, value: PdfValue, depth = 0): CharacterMap | undefined {
  const found = file.get(value)
  if (isName(found)) return knownMap(file, found.text, depth)
  if (!(found instanceof PdfStream) || depth > 8) return undefined
  const parent = found.dict.has('UseCMap') ? readCharacterMap(file, found.dict.raw('UseCMap'), depth + 1) : undefined
  const { spaces, singles, ranges, vertical } = parseMap(file.decode(found).data)
  // Without code spaces or a parent nothing tells how long a code is, so even a stream with
  // mappings is given up.
  if (!spaces.length && !parent) return undefined
  return mapOf(vertical || file.number(found.dict.raw('WMode')) === 1, spaces, ranges, parent, singles)
}

function knownMap(file: PdfFile, name: string, depth: number): CharacterMap | undefined {
  if (name === 'Identity-H' || name === 'Identity-V') return twoBytes(name.endsWith('V'))
  const bytes = depth > 8 ? undefined : file.characterMap(name)
  if (!bytes) return undefined
  const { isVertical, spaces, ranges, parent } = readPackedMap(bytes)
  return mapOf(isVertical, spaces, ranges, parent === undefined ? undefined : knownMap(file, parent, depth + 1))
}

function mapOf(
  isVertical: boolean,
  spaces: readonly CodeRange[],
  ranges: readonly MappedRange[],
  parent: CharacterMap | undefined,
  singles: ReadonlyMap<number, number> = new Map(),
): CharacterMap {
  // The binary search needs this order, shorter codes first and then by low end, with ranges of
  // one length that don't overlap.
  const sorted = ranges.toSorted((a, b) => a.length - b.length || a.low - b.low)
  // Finds the first range that doesn't end below the code, then checks that it has begun. With
  // 0x20–0x7E and 0xA0–0xDF, the code 0x90 lands on the second, which starts above it, so there is
  // no match.
  const rangeOf = (length: number, code: number) => {
    let [low, high] = [0, sorted.length]
    while (low < high) {
      const middle = (low + high) >> 1
      const range = sorted[middle]!
      if (range.length < length || (range.length === length && range.high < code)) low = middle + 1
      else high = middle
    }
    const range = sorted[low]
    return range?.length === length && range.low <= code ? range : undefined
  }
  return {
    isVertical,
    next(bytes, at) {
      let code = 0
      for (let length = 1; length <= 4 && at + length <= bytes.length; length++) {
        // Multiplying keeps four-byte codes positive, where a shift by 24 bits could turn them
        // negative.
        code = code * 256 + bytes[at + length - 1]!
        // The length is part of the key, which keeps the one-byte code 0x41 apart from the
        // two-byte code 0x0041.
        const single = singles.get(length * 2 ** 32 + code)
        if (single !== undefined) return { length, cid: single }
        const range = rangeOf(length, code)
        if (range) return { length, cid: range.cid + code - range.low }
        // Outside the code spaces another byte is tried. Within one, the length is settled, and an
        // unmapped code goes to the parent or becomes character 0.
        if (!spaces.some((space) => space.length === length && code >= space.low && code <= space.high)) continue
        return parent?.next(bytes, at) ?? { length, cid: 0 }
      }
      // At least one byte is consumed, so that a caller's loop moves on.
      return parent?.next(bytes, at) ?? { length: 1, cid: 0 }
    },
  }
}

function parseMap(data: Uint8Array) {
  const spaces: CodeRange[] = []
  const singles = new Map<number, number>()
  const ranges: MappedRange[] = []
  let vertical = false
  const lexer = new PdfLexer(data, 0, data.length, false)
  const code = (value: unknown) =>
    value instanceof PdfString
      ? { length: value.bytes.length, number: value.bytes.reduce((sum, byte) => sum * 256 + byte, 0) }
      : undefined
  let operands: PdfValue[] = []
  for (let token = lexer.next(); token !== undefined; token = lexer.next()) {
    if (!(token instanceof PdfKeyword)) {
      operands.push(token)
      continue
    }
    if (token.text === 'def' && isName(operands.at(-2), 'WMode')) vertical = operands.at(-1) === 1
    // The step is the number of operands for each entry. Operators with a step of 0 only clear the
    // operands, which also drops the count before a "begin" operator.
    const step =
      token.text === 'endcidchar' ? 2 : token.text === 'endcodespacerange' ? 2 : token.text === 'endcidrange' ? 3 : 0
    for (let index = 0; step && index + step <= operands.length; index += step) {
      const low = code(operands[index])
      const high = code(operands[index + 1])
      const cid = operands[index + step - 1]
      if (!low) continue
      if (token.text === 'endcidchar') {
        if (typeof cid === 'number') singles.set(low.length * 2 ** 32 + low.number, cid)
      } else if (high) {
        const range = { length: low.length, low: low.number, high: high.number }
        if (step === 2) spaces.push(range)
        else if (typeof cid === 'number') ranges.push({ ...range, cid })
      }
    }
    operands = []
  }
  return { spaces, singles, ranges, vertical }
}
