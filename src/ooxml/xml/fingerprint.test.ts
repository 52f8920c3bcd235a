/*
 * Compares the hash, which works on two 32-bit halves, with a plain BigInt version, for text,
 * bytes and a bare buffer.
 */
import { expect, it } from 'vitest'
import { createSourceFingerprint } from './fingerprint'

/** The hash by its definition, with whole 64-bit numbers. */
function fnv1a64(bytes: Uint8Array): string {
  let hash = 0xcbf29ce484222325n
  // BigInt never overflows, so the mask cuts each product back to 64 bits.
  for (const byte of bytes) hash = ((hash ^ BigInt(byte)) * 0x100000001b3n) & 0xffffffffffffffffn
  return hash.toString(16).padStart(16, '0')
}

it('hashes bytes by FNV-1a, texts as UTF-8', () => {
  expect(createSourceFingerprint('')).toEqual({ algorithm: 'fnv1a64', value: 'cbf29ce484222325', byteLength: 0 })
  // 22 UTF-16 units times 500 make 11,000, more than the 8192 that hashText encodes at once.
  const text = '<w:t>Größe 漢字 😀</w:t>'.repeat(500)
  const bytes = new TextEncoder().encode(text)
  const expected = { algorithm: 'fnv1a64', value: fnv1a64(bytes), byteLength: bytes.length }
  expect(createSourceFingerprint(text)).toEqual(expected)
  expect(createSourceFingerprint(bytes)).toEqual(expected)
  expect(createSourceFingerprint(bytes.slice().buffer)).toEqual(expected)
})
