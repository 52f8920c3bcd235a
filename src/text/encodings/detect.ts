import { decodeStrictly, normalizeEncodingName } from './decode'
import type { DecodedText } from './decoded-text'
import { byteOrderMark } from './encode'
import { TextEncodingError } from './encoding-error'
import { everydayShare, isCentralEuropean, otherAlphabet } from './everyday'

/** Old encodings that are tried in this order, which settles ties. */
const legacyEncodings = ['gb18030', 'shift_jis', 'big5', 'euc-kr', 'euc-jp', 'windows-1252']

/** Zero bytes are looked for in this much of a file. */
const probeBytes = 1 << 16

/**
 * The text of a file, decoded strictly. A mark decides; otherwise `encoding` names the encoding, and
 * "utf-8" means that nobody chose: then the bytes tell. Fails with `TextEncodingError`.
 */
export function decodeText(bytes: Uint8Array, encoding = 'utf-8'): DecodedText {
  const marked = markedEncoding(bytes)
  if (marked) {
    const text = decodeStrictly(bytes.subarray(byteOrderMark(marked).length), marked)
    if (text !== undefined) return { text, encoding: marked, hasByteOrderMark: true }
    throw brokenText(bytes, marked)
  }
  const chosen = normalizeEncodingName(encoding)
  const found = chosen === 'utf-8' ? detectUnmarked(bytes) : { encoding: chosen, text: decodeStrictly(bytes, chosen) }
  if (found.text === undefined) throw brokenText(bytes, found.encoding)
  return { text: found.text, encoding: found.encoding, hasByteOrderMark: false }
}

/** The encoding that a byte order mark at the beginning names. */
export function markedEncoding(bytes: Uint8Array): string | undefined {
  return ['utf-8', 'utf-16le', 'utf-16be'].find((name) => byteOrderMark(name).every((byte, at) => bytes[at] === byte))
}

function detectUnmarked(bytes: Uint8Array): { encoding: string; text?: string } {
  const wide = wideEncoding(bytes)
  if (wide) return { encoding: wide, text: decodeStrictly(bytes, wide) }
  const text = decodeStrictly(bytes, 'utf-8')
  if (text !== undefined) return { encoding: 'utf-8', text }
  if (isMostlyUtf8(bytes)) return { encoding: 'utf-8' }
  return detectLegacy(bytes)
}

/**
 * UTF-16 without a mark: its zero bytes stand almost only on one side of the pairs. Other zero bytes
 * mean that this is no text, unless they are `tolerated`.
 */
export function wideEncoding(bytes: Uint8Array, tolerated = false): string | undefined {
  if (bytes.subarray(0, probeBytes).indexOf(0) < 0) return undefined
  if (bytes.length % 2 === 0) {
    if (looksWide(bytes, 0)) return 'utf-16le'
    if (looksWide(bytes, 1)) return 'utf-16be'
  }
  if (tolerated) return undefined
  throw new TextEncodingError('BinaryData', 'This file is not a text file.')
}

/** `low` is the place of the byte that holds an ASCII character. */
function looksWide(bytes: Uint8Array, low: 0 | 1): boolean {
  let ascii = 0
  let against = 0
  for (let at = 0; at < Math.min(bytes.length, probeBytes); at += 2) {
    const value = bytes[at + low]!
    const high = bytes[at + 1 - low]!
    if (value === 0) against += 50
    else if (high === 0) ascii++
    // A blank without a zero beside it comes from a text of single bytes.
    else if (value === 0x20 || value === 0x0a) against++
  }
  return ascii > against
}

export function detectLegacy(bytes: Uint8Array): { encoding: string; text: string } {
  let best: { encoding: string; text: string; share: number } | undefined
  for (const encoding of legacyEncodings) {
    const text = decodeStrictly(bytes, encoding)
    if (text === undefined) continue
    const share = everydayShare(bytes, text, encoding)
    if (!best || share > best.share) best = { encoding, text, share }
  }
  if (best!.encoding !== 'windows-1252') return best!
  const alphabet = otherAlphabet(bytes) ?? (isCentralEuropean(bytes) ? 'windows-1250' : undefined)
  const text = alphabet && decodeStrictly(bytes, alphabet)
  if (alphabet && text !== undefined) return { encoding: alphabet, text }
  return best!
}

/** More sound sequences than broken bytes: a damaged file, which another encoding would turn to rubbish. */
export function isMostlyUtf8(bytes: Uint8Array): boolean {
  let sound = 0
  let broken = 0
  for (let at = 0; at < bytes.length;) {
    const length = utf8Length(bytes, at)
    if (length === 0) broken++
    else if (length > 1) sound++
    at += length || 1
  }
  return sound > broken
}

/** Bytes of the character at that offset; 0 where they are no UTF-8. */
export function utf8Length(bytes: Uint8Array, at: number): number {
  const lead = bytes[at]!
  if (lead < 0x80) return 1
  const length = lead >= 0xc2 && lead < 0xe0 ? 2 : lead >= 0xe0 && lead < 0xf0 ? 3 : lead >= 0xf0 && lead < 0xf5 ? 4 : 0
  for (let next = 1; next < length; next++) if ((bytes[at + next]! & 0xc0) !== 0x80) return 0
  if (length > 2) {
    const second = bytes[at + 1]!
    const overlong = (lead === 0xe0 && second < 0xa0) || (lead === 0xf0 && second < 0x90)
    const outside = (lead === 0xed && second >= 0xa0) || (lead === 0xf4 && second >= 0x90)
    if (overlong || outside) return 0
  }
  return length
}

function brokenText(bytes: Uint8Array, encoding: string): TextEncodingError {
  let at = 0
  if (encoding === 'utf-8') {
    for (let length = 1; at < bytes.length && length > 0; at += length) length = utf8Length(bytes, at)
  }
  if (encoding !== 'utf-8') {
    return new TextEncodingError('InvalidEncoding', `This file is not valid ${encoding}.`, { encoding })
  }
  const message = `This file is not valid ${encoding}: byte ${at} is no part of a character.`
  return new TextEncodingError('InvalidEncoding', message, { reason: 'BrokenCharacter', encoding, offset: at })
}
