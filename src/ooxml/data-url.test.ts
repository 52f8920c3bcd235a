/*
 * Checks that bytes survive base64 and data addresses, and that addresses are split correctly into
 * media type and content.
 */
import { expect, test } from 'vitest'
import { decodeBase64, encodeBase64, parseDataUrl, toDataUrl } from './data-url'

test('bytes of any length come back from base64', () => {
  // Long enough for three pieces of 8192, with every byte value in it.
  const bytes = Uint8Array.from({ length: 20_001 }, (_, index) => index * 7)
  expect(decodeBase64(encodeBase64(bytes))).toEqual(bytes)
  expect(() => decodeBase64('?')).toThrow()
  expect(parseDataUrl(toDataUrl(bytes, 'image/png'))).toEqual({ mediaType: 'image/png', bytes })
})

// In the last row only the first comma ends the head.
test.each([
  ['data:text/plain;charset=utf-8;base64,aGk=', 'text/plain', 'hi'],
  ['data:image/svg+xml,%3Csvg%20/%3E', 'image/svg+xml', '<svg />'],
  ['data:,a,b', '', 'a,b'],
])('%s holds %s', (url, mediaType, text) => {
  expect(parseDataUrl(url)).toEqual({ mediaType, bytes: new TextEncoder().encode(text) })
})

test('other addresses hold no data', () => expect(parseDataUrl('https://example.org/data:,')).toBe(undefined))
