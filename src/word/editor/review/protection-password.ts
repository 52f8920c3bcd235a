/*
 * Computes and checks the password hash that a protected document stores. A password is first
 * reduced to a 32-bit number, whose hex text is salted, hashed and then hashed again as often as
 * the spin count says. Creating a verifier draws a new salt and returns it with the algorithm and
 * the count, because checking a password later repeats the same steps from those stored values and
 * compares the Base64 texts.
 */
import { decodeBase64, encodeBase64 } from '@/ooxml'
import type { DocumentProtection } from '@/word/model'
import { sha1 } from '@noble/hashes/legacy.js'
import { sha256, sha384, sha512 } from '@noble/hashes/sha2.js'

/** How Word files keep the passwords of protected documents: the hash of older versions, salted and hashed many times. */

const START = [
  0xe1f0, 0x1d0f, 0xcc9c, 0x84c0, 0x110c, 0x0e10, 0xf1ce, 0x313e, 0x1872, 0xe139, 0xd40f, 0x84f9, 0x280c, 0xa96a,
  0x4ec3,
]
/** A row for each character, the last of them for the last one; a number for each of its seven low bits. */
const MATRIX = [
  [0xaefc, 0x4dd9, 0x9bb2, 0x2745, 0x4e8a, 0x9d14, 0x2a09],
  [0x7b61, 0xf6c2, 0xfda5, 0xeb6b, 0xc6f7, 0x9dcf, 0x2bbf],
  [0x4563, 0x8ac6, 0x05ad, 0x0b5a, 0x16b4, 0x2d68, 0x5ad0],
  [0x0375, 0x06ea, 0x0dd4, 0x1ba8, 0x3750, 0x6ea0, 0xdd40],
  [0xd849, 0xa0b3, 0x5147, 0xa28e, 0x553d, 0xaa7a, 0x44d5],
  [0x6f45, 0xde8a, 0xad35, 0x4a4b, 0x9496, 0x390d, 0x721a],
  [0xeb23, 0xc667, 0x9cef, 0x29ff, 0x53fe, 0xa7fc, 0x5fd9],
  [0x47d3, 0x8fa6, 0x0f6d, 0x1eda, 0x3db4, 0x7b68, 0xf6d0],
  [0xb861, 0x60e3, 0xc1c6, 0x93ad, 0x377b, 0x6ef6, 0xddec],
  [0x45a0, 0x8b40, 0x06a1, 0x0d42, 0x1a84, 0x3508, 0x6a10],
  [0xaa51, 0x4483, 0x8906, 0x022d, 0x045a, 0x08b4, 0x1168],
  [0x76b4, 0xed68, 0xcaf1, 0x85c3, 0x1ba7, 0x374e, 0x6e9c],
  [0x3730, 0x6e60, 0xdcc0, 0xa9a1, 0x4363, 0x86c6, 0x1dad],
  [0x3331, 0x6662, 0xccc4, 0x89a9, 0x0373, 0x06e6, 0x0dcc],
  [0x1021, 0x2042, 0x4084, 0x8108, 0x1231, 0x2462, 0x48c4],
]

/** An unsigned number of 32 bits. Only the first 15 characters count. */
export function legacyPasswordHash(password: string): number {
  // One byte per character: its low byte, or its high byte where the low one is zero. 'A' gives
  // 0x41, U+0100 gives 0x01.
  const bytes = Array.from({ length: Math.min(password.length, 15) }, (_, index) => {
    const unit = password.charCodeAt(index)
    return unit & 0xff || unit >> 8
  })
  // An empty password has no entry in START.
  if (bytes.length === 0) return 0
  let high = START[bytes.length - 1]!
  bytes.forEach((byte, index) => {
    // Rows are counted from the end: three characters use rows 12, 13 and 14.
    const row = MATRIX[15 - bytes.length + index]!
    for (let bit = 0; bit < 7; bit++) if (byte & (1 << bit)) high ^= row[bit]!
  })
  let low = 0
  // Rotates 15 bits to the left before mixing in the byte: 0x4001 becomes 0x0003, as bit 14 comes
  // back as bit 0.
  const turn = (byte: number) => (low = (((low >> 14) & 1) | ((low << 1) & 0x7fff)) ^ byte)
  for (const byte of [...bytes].reverse()) turn(byte)
  turn(bytes.length ^ 0xce4b)
  // The shift can give a negative number; the last operator makes it unsigned.
  return ((high << 16) | low) >>> 0
}

const DIGESTS: Readonly<Record<string, (bytes: Uint8Array) => Uint8Array>> = {
  'SHA-1': sha1,
  'SHA-256': sha256,
  'SHA-384': sha384,
  'SHA-512': sha512,
}
/** Numbers of the algorithms in older files. */
const NAMES: Readonly<Record<string, string>> = { 4: 'SHA-1', 12: 'SHA-256', 13: 'SHA-384', 14: 'SHA-512' }
/** Rounds between two pauses, in which the page answers. */
const SLICE = 4000

export async function protectionPasswordHash(
  password: string,
  salt: Uint8Array,
  algorithm: string,
  spinCount: number,
): Promise<Uint8Array> {
  const digest = DIGESTS[algorithm.toUpperCase().replace(/^SHA-?/, 'SHA-')]
  if (!digest) throw new Error(`The password was made by ${algorithm}, which isn't known here.`)
  const legacy = legacyPasswordHash(password)
  // Lowest byte first: 0x12345678 becomes 78563412.
  const text = [0, 8, 16, 24]
    .map((shift) => ((legacy >>> shift) & 0xff).toString(16).toUpperCase().padStart(2, '0'))
    .join('')
  // Two bytes for each hex digit, the second left at zero, which is UTF-16 with the low byte
  // first.
  const first = new Uint8Array(salt.length + text.length * 2)
  first.set(salt)
  for (let index = 0; index < text.length; index++) first[salt.length + index * 2] = text.charCodeAt(index)
  let hash = digest(first)
  const next = new Uint8Array(hash.length + 4)
  const counter = new DataView(next.buffer)
  for (let round = 0; round < spinCount; round++) {
    // A timer lets the page work in between, which an already resolved promise wouldn't.
    if (round % SLICE === SLICE - 1) await new Promise((resolve) => setTimeout(resolve))
    next.set(hash)
    // The round number, from 0, follows the hash with its low byte first.
    counter.setUint32(hash.length, round, true)
    hash = digest(next)
  }
  return hash
}

type PasswordVerifier = Pick<DocumentProtection, 'hash' | 'salt' | 'algorithm' | 'spinCount'>

export async function createPasswordVerifier(password: string): Promise<PasswordVerifier> {
  const salt = crypto.getRandomValues(new Uint8Array(16))
  const [algorithm, spinCount] = ['SHA-512', 100_000]
  const hash = await protectionPasswordHash(password, salt, algorithm, spinCount)
  return { hash: encodeBase64(hash), salt: encodeBase64(salt), algorithm, spinCount }
}

/** Protection without a password takes any. */
export async function verifyProtectionPassword(protection: DocumentProtection, password: string): Promise<boolean> {
  const { hash, salt = '', algorithm = 'SHA-512', spinCount = 0 } = protection
  if (!hash) return true
  // Limits the work that a count read from a file can cause.
  const rounds = Math.min(spinCount, 10_000_000)
  // An algorithm that is unknown makes this throw instead of returning false.
  const made = await protectionPasswordHash(password, decodeBase64(salt), NAMES[algorithm] ?? algorithm, rounds)
  return encodeBase64(made) === hash
}
