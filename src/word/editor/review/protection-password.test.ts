/*
 * Checks the old hash against fixed values, then a new verifier against right and wrong passwords.
 */
import { expect, test } from 'vitest'
import { createPasswordVerifier, legacyPasswordHash, verifyProtectionPassword } from './protection-password'

// Characters past the fifteenth don't count, and U+4100, whose low byte is zero, hashes like its
// high byte 0x41, "A".
test.each([
  ['Example', 0x64ceed7e],
  ['', 0],
  ['0123456789abcdeFGH', legacyPasswordHash('0123456789abcde')],
  ['\u4100\u4200', legacyPasswordHash('AB')],
])('makes the old hash of "%s"', (password, hash) => {
  expect(legacyPasswordHash(password)).toBe(hash)
})

test('takes the password that a document was protected with, and no other', async () => {
  const protection = { mode: 'trackedChanges', ...(await createPasswordVerifier('Grüße')) } as const
  expect(await verifyProtectionPassword(protection, 'Grüße')).toBe(true)
  expect(await verifyProtectionPassword(protection, 'grüße')).toBe(false)
  // With no verifier stored, a password is accepted.
  expect(await verifyProtectionPassword({ mode: 'trackedChanges' }, 'any')).toBe(true)
})
