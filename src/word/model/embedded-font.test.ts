/*
 * Builds tiny font files in memory and checks which of their name records count as a match for a
 * family.
 */
import { expect, test } from 'vitest'
import { fontNameMatches } from './embedded-font'

/** A font file that holds nothing but one name record. */
function fontNamed(name: string, { platform = 3, id = 1 } = {}): Uint8Array {
  // 28 bytes for the header and one table entry, 18 for the name table's header and its record,
  // then two per character: 'My Font' makes 60.
  const bytes = new Uint8Array(28 + 18 + name.length * 2)
  const view = new DataView(bytes.buffer)
  view.setUint16(4, 1)
  view.setUint32(12, 0x6e616d65)
  view.setUint32(20, 28)
  view.setUint32(24, 18 + name.length * 2)
  ;[0, 1, 18, platform, 1, 0, id, name.length * 2, 0].forEach((value, i) => view.setUint16(28 + i * 2, value))
  Array.from(name).forEach((character, i) => view.setUint16(46 + i * 2, character.charCodeAt(0)))
  return bytes
}

// Cut to 40 bytes, the file ends before its name table does, at 60, so no name is read.
test.each<[string, { name?: string }, Uint8Array, boolean]>([
  ['its record', { name: ' My Font' }, new Uint8Array(0), true],
  ['its family name', {}, fontNamed('MY FONT'), true],
  ['a Macintosh record', {}, fontNamed('My Font', { platform: 1 }), false],
  ['its style name', {}, fontNamed('My Font', { id: 2 }), false],
  ['half a file', {}, fontNamed('My Font').subarray(0, 40), false],
  ['a short file', {}, new Uint8Array(11), false],
])('a font by %s', (_, font, bytes, expected) => {
  expect(fontNameMatches('my font', font, bytes)).toBe(expected)
})
