/*
 * Computes the digest that a signature names and gives it in base 64. digest looks the method up
 * in a table of patterns, which leads to a library function or to sm3, written out here. sm3 pads
 * the bytes to whole blocks of 64, mixes each block into a state of eight 32-bit numbers and
 * writes that state out as 32 bytes.
 */
import { encodeBase64 } from '@/ooxml'
import { md5, sha1 } from '@noble/hashes/legacy.js'
import { sha256 } from '@noble/hashes/sha2.js'

/** Digests by the names and numbers that signatures use for them. */
const methods: readonly (readonly [pattern: RegExp, make: (bytes: Uint8Array) => Uint8Array])[] = [
  [/^(md5|1\.2\.840\.113549\.2\.5)$/i, md5],
  [/^(sha-?1|1\.3\.14\.3\.2\.26)$/i, sha1],
  [/^(sha-?256|2\.16\.840\.1\.101\.3\.4\.2\.1)$/i, sha256],
  [/^(sm3|1\.2\.156\.10197\.1\.401(\.1)?)$/i, sm3],
]

/** In base 64; nothing for a method that isn't known. */
export function digest(method: string, bytes: Uint8Array): string | undefined {
  // The patterns cover the whole name and ignore case, so a longer name can't match by a part of
  // it.
  const make = methods.find(([pattern]) => pattern.test(method.trim()))?.[1]
  return make && encodeBase64(make(bytes))
}

/**
 * Rotates 32 bits to the left. Turns by 0 work too, as JavaScript takes shift counts modulo 32.
 */
const turn = (value: number, by: number) => (value << by) | (value >>> (32 - by))
const mixed = (value: number) => value ^ turn(value, 9) ^ turn(value, 17)

/** The Chinese standard digest of 256 bits. */
export function sm3(bytes: Uint8Array): Uint8Array {
  // The padding needs nine bytes, one for the mark and eight for the length: 55 bytes still fit
  // one block, 56 take two.
  const length = Math.ceil((bytes.length + 9) / 64) * 64
  const padded = new Uint8Array(length)
  padded.set(bytes)
  padded[bytes.length] = 0x80
  const view = new DataView(padded.buffer)
  // The length in bits is a 64-bit number with the high half first. It is split by division, as
  // shifts in JavaScript keep only 32 bits.
  view.setUint32(length - 8, Math.floor(bytes.length / 2 ** 29))
  view.setUint32(length - 4, (bytes.length << 3) >>> 0)
  let state = Int32Array.of(
    0x7380166f,
    0x4914b2b9,
    0x172442d7,
    0xda8a0600,
    0xa96f30bc,
    0x163138aa,
    0xe38dee4d,
    0xb0fb0e4e,
  )
  // Four more than there are rounds, because each round also reads the word four places ahead.
  const words = new Int32Array(68)
  for (let block = 0; block < length; block += 64) {
    for (let index = 0; index < 16; index++) words[index] = view.getInt32(block + 4 * index)
    for (let index = 16; index < 68; index++) {
      const value = words[index - 16]! ^ words[index - 9]! ^ turn(words[index - 3]!, 15)
      const spread = value ^ turn(value, 15) ^ turn(value, 23)
      words[index] = spread ^ turn(words[index - 13]!, 7) ^ words[index - 6]!
    }
    let [a, b, c, d, e, f, g, h] = state as unknown as [number, number, number, number, number, number, number, number]
    for (let round = 0; round < 64; round++) {
      const isEarly = round < 16
      const constant = turn(isEarly ? 0x79cc4519 : 0x7a879d8a, round % 32)
      // Sums may outgrow 32 bits but stay exact as doubles, so cutting them once at the end is
      // enough.
      const first = turn((turn(a, 12) + e + constant) | 0, 7)
      const second = first ^ turn(a, 12)
      const choice = isEarly ? a ^ b ^ c : (a & b) | (a & c) | (b & c)
      const other = isEarly ? e ^ f ^ g : (e & f) | (~e & g)
      const one = (choice + d + second + (words[round]! ^ words[round + 4]!)) | 0
      const two = (other + h + first + words[round]!) | 0
      ;[d, c, b, a] = [c, turn(b, 9), a, one]
      ;[h, g, f, e] = [g, turn(f, 19), e, mixed(two)]
    }
    // The state from before the block is mixed in again, and the result is where the next block
    // starts.
    state = state.map((value, index) => value ^ [a, b, c, d, e, f, g, h][index]!)
  }
  const result = new Uint8Array(32)
  state.forEach((value, index) => new DataView(result.buffer).setInt32(4 * index, value))
  return result
}
