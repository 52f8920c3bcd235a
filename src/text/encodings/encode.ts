/*
 * Turns text into the bytes of a named encoding. `encodeTextFile` puts the mark in front of what
 * `encodeText` gives, which picks the platform's encoder, the UTF-16 writer or a lookup in the
 * code table. Characters without a code end in one error that carries their offset, and the search
 * for unstorable characters simply encodes and reads that offset.
 */
import { codeTable, firstSupplementaryPosition, fourByteCode, type CodeTable } from './code-table'
import type { DecodedText } from './decoded-text'
import { UnstorableCharacterError } from './encoding-error'

const marks: Readonly<Record<string, readonly number[]>> = {
  'utf-8': [0xef, 0xbb, 0xbf],
  'utf-16le': [0xff, 0xfe],
  'utf-16be': [0xfe, 0xff],
}

export function byteOrderMark(encoding: string): readonly number[] {
  return marks[encoding] ?? []
}

/** The bytes of a whole file: the counterpart of `decodeText`. */
export function encodeTextFile(file: DecodedText): Uint8Array<ArrayBuffer> {
  const bytes = encodeText(file.text, file.encoding)
  if (!file.hasByteOrderMark) return bytes
  const mark = byteOrderMark(file.encoding)
  const marked = new Uint8Array(mark.length + bytes.length)
  marked.set(mark)
  marked.set(bytes, mark.length)
  return marked
}

/**
 * The text's bytes in an encoding by its normalised name, without a mark. Fails with
 * `UnstorableCharacterError` at the first character that the encoding lacks.
 */
export function encodeText(text: string, encoding: string): Uint8Array<ArrayBuffer> {
  // With the `u` flag a whole pair is read as one character, so this finds only halves that stand
  // alone. `TextEncoder` would silently turn them into U+FFFD.
  const offset = encoding.startsWith('utf-') ? text.search(/\p{Surrogate}/u) : -1
  if (offset >= 0) throw unstorable(text, offset, encoding)
  if (encoding === 'utf-8') return new TextEncoder().encode(text)
  if (encoding === 'utf-16le' || encoding === 'utf-16be') return encodeUtf16(text, encoding === 'utf-16le')
  return encodeByTable(text, encoding)
}

/** How many bytes the text takes, without encoding it. Half a surrogate pair counts as half of one. */
export function encodedLength(text: string, encoding: string): number {
  if (encoding === 'utf-16le' || encoding === 'utf-16be') return text.length * 2
  const codes = encoding === 'utf-8' ? undefined : codeTable(encoding).codes
  // Starts from one byte per unit, and the loop adds what a unit takes beyond that. In UTF-8, é
  // adds 1 and € adds 2; each half of a pair adds 1, which makes 4 for the pair.
  let length = text.length
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index)
    if (unit < 0x80) continue
    if (codes) length += codes[unit]! > 0xff ? 1 : codes[unit]! > 0 ? 0 : isSurrogate(unit) ? 1 : 3
    else length += unit < 0x800 || isSurrogate(unit) ? 1 : 2
  }
  return length
}

const isSurrogate = (unit: number) => unit >= 0xd800 && unit < 0xe000

/** Where the first character stands that the encoding lacks; -1 if it holds them all. */
export function findUnstorableCharacter(text: string, encoding: string): number {
  try {
    encodeText(text, encoding)
    return -1
  } catch (error) {
    // Other errors, such as one for an unknown encoding name, say nothing about a character and
    // are passed on.
    if (error instanceof UnstorableCharacterError) return error.offset
    throw error
  }
}

function encodeUtf16(text: string, littleEndian: boolean): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(text.length * 2)
  const view = new DataView(bytes.buffer)
  for (let index = 0; index < text.length; index++) view.setUint16(index * 2, text.charCodeAt(index), littleEndian)
  return bytes
}

function encodeByTable(text: string, encoding: string): Uint8Array<ArrayBuffer> {
  const table = codeTable(encoding)
  let bytes = new Uint8Array(text.length + (text.length >> 1) + 16)
  let length = 0
  for (let index = 0; index < text.length; index++) {
    // No character takes more than four bytes, so room for four is enough for one round of the
    // loop.
    if (length + 4 > bytes.length) {
      const grown = new Uint8Array(bytes.length * 2)
      grown.set(bytes)
      bytes = grown
    }
    const unit = text.charCodeAt(index)
    if (unit < 0x80) {
      bytes[length++] = unit
      continue
    }
    const code = table.codes[unit]!
    if (code > 0xff) {
      bytes[length++] = code >> 8
      bytes[length++] = code & 0xff
    } else if (code > 0) {
      bytes[length++] = code
    } else {
      const character = text.codePointAt(index)!
      const rare = rareCode(table, character)
      if (!rare) throw unstorable(text, index, encoding)
      bytes.set(rare, length)
      length += rare.length
      // The code point came from two units, and the second must not be looked up by itself.
      if (character > 0xffff) index++
    }
  }
  return bytes.slice(0, length)
}

function rareCode(table: CodeTable, character: number): readonly number[] | undefined {
  const code = table.supplementary.get(character)
  if (code) return [code >> 8, code & 0xff]
  if (!table.fourByte || (character >= 0xd800 && character < 0xe000)) return undefined
  // U+10000 gives position 189,000 and so the bytes 90 30 81 30.
  if (character > 0xffff) return fourByteCode(firstSupplementaryPosition + character - 0x10000)
  const position = table.fourByte[character]!
  return position > 0 ? fourByteCode(position - 1) : undefined
}

function unstorable(text: string, offset: number, encoding: string): UnstorableCharacterError {
  // `\r\n` comes first so that it counts as one break. Lines count from 1.
  const line = text.slice(0, offset).split(/\r\n|\r|\n/).length
  return new UnstorableCharacterError(String.fromCodePoint(text.codePointAt(offset)!), encoding, offset, line)
}
