/*
 * Makes and checks the password hashes of sheet and workbook protection. Making and checking share
 * the same salted, repeated SHA-512, so equal password, salt and round count give equal text.
 * Records without such a hash are compared by the 16-bit one instead.
 */
import { decodeBase64, encodeBase64 } from '@/ooxml'
import { sha512 } from '@noble/hashes/sha2.js'
import type { PasswordHash } from '@/spreadsheet/session/model'
import { KernelFailure } from '@/kernels/frame'

/**
 * Stored with each new hash as its `spinCount`, so changing it leaves existing hashes checkable.
 */
const ROUNDS = 100_000

/** The hash of a password as files keep it: salted and repeated, so that trying many takes long. */
export function hashPassword(password: string, salt: Uint8Array): PasswordHash {
  return {
    algorithmName: 'SHA-512',
    hashValue: encodeBase64(spin(password, salt, ROUNDS)),
    saltValue: encodeBase64(salt),
    spinCount: ROUNDS,
  }
}

/** Refuses a wrong password where there is one. */
export function checkPassword(hash: PasswordHash | undefined, password = ''): void {
  if (!hash || matchesPassword(hash, password)) return
  throw new KernelFailure('SpreadsheetAiError', 'The password is not correct.', { code: 'ProtectedRange' })
}

function matchesPassword(hash: PasswordHash, password: string): boolean {
  const { algorithmName, hashValue, saltValue, spinCount, password: legacy } = hash
  if (hashValue !== undefined) {
    if (algorithmName !== 'SHA-512') return false
    // The count comes from the record, so it is capped to bound the time. A missing or unreadable
    // count means 0 rounds, which leaves just the first hash.
    const rounds = Math.min(Number(spinCount) || 0, 10_000_000)
    return encodeBase64(spin(password, fromBase64(String(saltValue ?? '')), rounds)) === hashValue
  }
  // A record with neither kind of hash has no password and accepts any input.
  return legacy === undefined || Number.parseInt(String(legacy), 16) === legacyHash(password)
}

function spin(password: string, salt: Uint8Array, rounds: number): Uint8Array {
  const text = new Uint8Array(password.length * 2)
  for (let i = 0; i < password.length; i++) {
    // UTF-16 with the low byte first: "A" becomes 65, 0.
    text[i * 2] = password.charCodeAt(i) & 255
    text[i * 2 + 1] = password.charCodeAt(i) >> 8
  }
  const first = new Uint8Array(salt.length + text.length)
  first.set(salt)
  first.set(text, salt.length)
  let hash = sha512(first)
  const next = new Uint8Array(hash.length + 4)
  const counter = new DataView(next.buffer)
  for (let round = 0; round < rounds; round++) {
    next.set(hash)
    // The round number follows the 64 hash bytes, counted from 0 and little-endian; another order
    // would match no existing file.
    counter.setUint32(hash.length, round, true)
    hash = sha512(next)
  }
  return hash
}

/** The 16-bit hash of old files. It is only checked, never written. */
export function legacyHash(password: string): number {
  let hash = 0
  for (let i = password.length - 1; i >= 0; i--) {
    // Rotates 15 bits to the left, bit 14 coming back as bit 0: 0x4001 becomes 0x0003.
    hash = ((hash >> 14) & 1) | ((hash << 1) & 0x7fff)
    hash ^= password.charCodeAt(i) & 255
  }
  hash = ((hash >> 14) & 1) | ((hash << 1) & 0x7fff)
  return password ? hash ^ password.length ^ 0xce4b : 0
}

function fromBase64(text: string): Uint8Array {
  try {
    return decodeBase64(text)
  } catch {
    // A damaged salt matches no password.
    return new Uint8Array(0)
  }
}
