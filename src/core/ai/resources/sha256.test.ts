/*
 * Checks the direct and the platform digest of bytes, and the direct one of text, against Node's
 * own hash.
 */
import { createHash } from 'node:crypto'
import { expect, it } from 'vitest'
import { sha256, sha256Sync } from './sha256'

it('gives the same digests as the platform at every padding length', async () => {
  // From 56 bytes on, the padding needs a second block; 119 and 120 repeat that step.
  for (const length of [0, 1, 55, 56, 63, 64, 65, 119, 120, 1000]) {
    const bytes = Uint8Array.from({ length }, (_, index) => (index * 31) & 255)
    const expected = createHash('sha256').update(bytes).digest('hex')
    expect(sha256Sync(bytes)).toBe(expected)
    expect(await sha256(bytes)).toBe(expected)
  }
  expect(sha256Sync('Größe 😀')).toBe(createHash('sha256').update('Größe 😀').digest('hex'))
})
