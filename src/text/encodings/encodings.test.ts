/*
 * Runs the shared encoding cases and adds what they leave out: byte order marks, refused input and
 * characters that an encoding lacks. Bytes are written as strings with one character for each
 * byte, and errors are told apart by their code and a part of their message.
 */
import { expect, test } from 'vitest'
import { decodeText } from './detect'
import { encodeText, encodeTextFile, findUnstorableCharacter } from './encode'
import { describeEncodings } from './encodings.cases'

describeEncodings()

/**
 * Takes codes up to 0xff, not just ASCII; a higher one would be cut to its low eight bits.
 */
const ascii = (text: string) => Uint8Array.from(text, (character) => character.charCodeAt(0))

test.each([
  ['utf-8', '\xef\xbb\xbfa', 'a'],
  ['utf-16le', '\xff\xfea\0', 'a'],
  ['utf-16be', '\xfe\xff\0a', 'a'],
])('a mark names %s, whatever the caller asks for', (encoding, bytes, text) => {
  const decoded = decodeText(ascii(bytes), 'gb18030')
  expect(decoded).toEqual({ text, encoding, hasByteOrderMark: true })
  // The decoded object goes back whole, since the mark is no part of its text and only
  // hasByteOrderMark tells of it.
  expect(encodeTextFile(decoded)).toEqual(ascii(bytes))
})

// Byte positions count from 0: three two-byte letters fill 0 to 5, the space is 6, and 0xff is
// byte 7.
test.each([
  ['a picture', '\x89PNG\r\n\x1a\n\0\0\0\rIHDR', 'utf-8', 'BinaryData', 'This file is not a text file.'],
  ['a log with a stray zero', 'one line\nand\0 another line\n', 'utf-8', 'BinaryData', 'This file is not a text file.'],
  ['damaged UTF-8', '\xc3\xa4\xc3\xb6\xc3\xbc \xff', 'utf-8', 'InvalidEncoding', 'byte 7 is no part of a character'],
  ['a wrong choice', '\x81 ', 'shift_jis', 'InvalidEncoding', 'This file is not valid shift_jis.'],
  ['an unknown name', 'a', 'klingon', 'InvalidEncoding', 'The text encoding klingon is not known.'],
])('%s is refused', (_, bytes, encoding, code, message) => {
  expect(() => decodeText(ascii(bytes), encoding)).toThrow(
    expect.objectContaining({ code, message: expect.stringContaining(message) }),
  )
})

test.each([
  ['windows-1252', 'one\r\ntwo\rthree 漢', 15, 'Line 3 holds the character 漢, which windows-1252 can’t store.'],
  ['shift_jis', 'a😀', 1, 'Line 1 holds the character 😀, which shift_jis can’t store.'],
  ['gb18030', '😀㐀\u{10ffff}', -1, ''],
  ['utf-8', 'a\ud800b', 1, 'Line 1 holds the character \ud800, which utf-8 can’t store.'],
])('%s and %j: first unstorable character at %i', (encoding, text, offset, message) => {
  expect(findUnstorableCharacter(text, encoding)).toBe(offset)
  if (message) expect(() => encodeText(text, encoding)).toThrow(message.replace('’', "'"))
})
