/*
 * Leaves `crypto` nothing but `getRandomValues`, then expects a version 4 UUID and the SHA-256
 * digest of "abc" all the same.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { sha256Hex } from '@/ooxml'
import { lendRandomIds } from './random-ids'

afterEach(() => vi.unstubAllGlobals())

test('pages that are not served securely have ids and digests, too', async () => {
  const { getRandomValues } = crypto
  // Bound to the real `crypto`, because the native method throws when called on another object.
  vi.stubGlobal('crypto', { getRandomValues: getRandomValues.bind(crypto) })
  lendRandomIds()
  expect(crypto.randomUUID()).toMatch(/^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/)
  const digest = await sha256Hex(new TextEncoder().encode('abc'))
  expect(digest).toBe('ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad')
})
