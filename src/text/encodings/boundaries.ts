import { decodeStrictly } from './decode'
import { detectLegacy, isMostlyUtf8, utf8Length, wideEncoding } from './detect'

/** Below this, a byte is never part of a longer character in any encoding but UTF-16. */
const firstPartByte = 0x30

/** Bytes of the character at that offset; a byte that belongs to none counts as one. */
export function characterLength(bytes: Uint8Array, at: number, encoding: string): number {
  const lead = bytes[at]!
  switch (encoding) {
    case 'utf-8':
      return utf8Length(bytes, at) || 1
    case 'utf-16le':
    case 'utf-16be':
      return isSurrogate(bytes, at, encoding, 0xd8) && isSurrogate(bytes, at + 2, encoding, 0xdc) ? 4 : 2
    case 'gb18030':
    case 'gbk':
      if (lead < 0x81 || lead === 0xff) return 1
      return bytes[at + 1]! >= 0x30 && bytes[at + 1]! < 0x3a ? 4 : 2
    case 'shift_jis':
      return lead > 0x80 && (lead < 0xa0 || (lead > 0xdf && lead < 0xfd)) ? 2 : 1
    case 'big5':
    case 'euc-kr':
      return lead > 0x80 && lead < 0xff ? 2 : 1
    case 'euc-jp':
      return lead === 0x8f ? 3 : lead === 0x8e || (lead > 0xa0 && lead < 0xff) ? 2 : 1
    default:
      return 1
  }
}

/**
 * The first offset, at or after the one given, where a character begins. The bytes of UTF-8 and
 * UTF-16 tell; elsewhere the offset itself is taken, or the next one when only from there on the
 * bytes make sense. `bytes` begin at an even offset of the file.
 */
export function nextCharacter(bytes: Uint8Array, at: number, encoding: string): number {
  if (encoding === 'utf-8') {
    let start = at
    while (start < bytes.length && start < at + 3 && (bytes[start]! & 0xc0) === 0x80) start++
    return start
  }
  if (encoding === 'utf-16le' || encoding === 'utf-16be') {
    const start = at + (at % 2)
    return isSurrogate(bytes, start, encoding, 0xdc) ? start + 2 : start
  }
  if (!/^(gb18030|gbk|big5|shift_jis|euc-kr|euc-jp)$/.test(encoding)) return at
  let end = at
  while (end < bytes.length && bytes[end]! >= firstPartByte) end++
  const isSound = (from: number) => decodeStrictly(bytes.subarray(from, end), encoding) !== undefined
  return end < bytes.length && !isSound(at) && isSound(at + 1) ? at + 1 : at
}

/**
 * The encoding of a stretch from the middle of a file, whose first and last characters may be cut.
 * `isBeginning` tells that the file begins here, where zero bytes mean that it is no text.
 */
export function detectPartEncoding(bytes: Uint8Array, isBeginning: boolean): string {
  const even = bytes.subarray(0, bytes.length & ~1)
  const wide = wideEncoding(even, !isBeginning)
  if (wide) return wide
  const start = nextCharacter(bytes, 0, 'utf-8')
  let end = start
  while (end < bytes.length && utf8Length(bytes, end) > 0) end += utf8Length(bytes, end)
  if (end + 4 > bytes.length || isMostlyUtf8(bytes.subarray(start))) return 'utf-8'
  // Between two bytes that stand for themselves no character is cut.
  const first = bytes.findIndex((byte) => byte < firstPartByte)
  const last = bytes.findLastIndex((byte) => byte < firstPartByte)
  return detectLegacy(last - first > bytes.length / 2 ? bytes.subarray(first, last) : bytes).encoding
}

function isSurrogate(bytes: Uint8Array, at: number, encoding: string, kind: 0xd8 | 0xdc): boolean {
  const high = bytes[encoding === 'utf-16le' ? at + 1 : at]
  return high !== undefined && (high & 0xfc) === kind
}
