/*
 * Checks that the encoding found from the first bytes carries through decoding and encoding, so
 * that a changed part can go back as it came, and that damaged input throws instead of being
 * repaired.
 */
import { expect, it, test } from 'vitest'
import { decodeXmlBytes, detectXmlEncoding, encodeXmlTextLike, withoutOtherEncoding } from './encoding'

test.each([
  [[0xff, 0xfe], 'utf-16le', 2],
  [[0xfe, 0xff], 'utf-16be', 2],
  [[0xef, 0xbb, 0xbf, 0x3c], 'utf-8', 3],
  [[0xef, 0xbb], 'utf-8', 0],
  [[0x3c, 0, 0x3f, 0], 'utf-16le', 0],
  [[0, 0x3c, 0, 0x3f], 'utf-16be', 0],
  [[], 'utf-8', 0],
])('bytes %j are %s with a mark of %i bytes', (bytes, encoding, markLength) => {
  const detected = detectXmlEncoding(Uint8Array.from(bytes))
  expect([detected.encoding, detected.bom.length]).toEqual([encoding, markLength])
})

it('gives a part back in its own encoding', () => {
  const text = '<?xml version="1.0"?><a>漢字 😀</a>'
  // The text begins with an XML declaration, so UTF-16 without a mark is recognised again from its
  // own first four bytes.
  for (const start of [[0xff, 0xfe], [0xfe, 0xff], [0xef, 0xbb, 0xbf], [0x3c, 0, 0x3f, 0], [0, 0x3c, 0, 0x3f], []]) {
    const bytes = encodeXmlTextLike(text, Uint8Array.from(start))
    expect(decodeXmlBytes(bytes)).toBe(text)
    expect(encodeXmlTextLike(text, bytes)).toEqual(bytes)
  }
})

// UTF-16 stays for utf-16le because the declared name, in lower case, need only be the beginning
// of the actual one.
test.each([
  [
    '<?xml version="1.0" encoding="UTF-16"?><a/>',
    '<?xml version="1.0"?><a/>',
    '<?xml version="1.0" encoding="UTF-16"?><a/>',
  ],
  [
    "<?xml version='1.0' encoding='utf-8' ?><a/>",
    "<?xml version='1.0' encoding='utf-8' ?><a/>",
    "<?xml version='1.0' ?><a/>",
  ],
  ['<a encoding="x"/>', '<a encoding="x"/>', '<a encoding="x"/>'],
])('%s doesn’t claim another encoding than it is written in', (text, narrow, wide) => {
  expect([withoutOtherEncoding(text), withoutOtherEncoding(text, 'utf-16le')]).toEqual([narrow, wide])
})

// Behind the mark three bytes are left, an odd number; 0xff never occurs in UTF-8; 0xd83d is half
// of a surrogate pair.
it('refuses damaged bytes', () => {
  expect(() => decodeXmlBytes(Uint8Array.of(0xfe, 0xff, 0, 0x3c, 0))).toThrow('Invalid utf-16be XML byte length')
  expect(() => decodeXmlBytes(Uint8Array.of(0x3c, 0xff))).toThrow()
  expect(() => decodeXmlBytes(Uint8Array.of(0xff, 0xfe, 0x3d, 0xd8))).toThrow()
})
