/**
 * Computes SHA-256 in plain TypeScript, and leaves the work to the platform where `crypto.subtle`
 * exists. The constant tables are worked out from primes once, when the module loads. `sha256Sync`
 * runs whole 64-byte blocks through `addBlock` and then a padded tail, all on one state of eight
 * words, which it writes out as hex.
 */
const roundConstants = /* @__PURE__ */ roots(64, (prime) => Math.cbrt(prime))
const initialState = /* @__PURE__ */ roots(8, (prime) => Math.sqrt(prime))

/** The first 32 bits of the fractional part of a root of each of the first primes. */
function roots(count: number, root: (prime: number) => number): Uint32Array {
  const words = new Uint32Array(count)
  for (let candidate = 2, found = 0; found < count; candidate++) {
    // Only a prime has itself as its first divisor from 2 up. Storing the product cuts it to a
    // whole number: the root of 2 is 1.41421356…, and its fraction times 2 ** 32 becomes
    // 0x6a09e667.
    let divisor = 2
    while (candidate % divisor) divisor++
    if (divisor === candidate) words[found++] = (root(candidate) % 1) * 2 ** 32
  }
  return words
}

/**
 * SHA-256 as 64 lower-case hexadecimal digits, at once. For texts, and for pages whose origin isn't secure: there the
 * platform offers no digests.
 */
export function sha256Sync(content: string | Uint8Array): string {
  const bytes = typeof content === 'string' ? new TextEncoder().encode(content) : content
  // A copy, since `addBlock` writes into the state and the next digest needs the initial values
  // intact.
  const state = initialState.slice()
  const schedule = new Uint32Array(64)
  const whole = bytes.length & ~63
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  for (let offset = 0; offset < whole; offset += 64) addBlock(state, schedule, view, offset)

  // The rest, a set bit, zeros, and the length in bits.
  const rest = bytes.length - whole
  // The set bit takes one byte and the length eight, so 55 left-over bytes just fill one block and
  // 56 need two.
  const tail = new Uint8Array(rest < 56 ? 64 : 128)
  tail.set(bytes.subarray(whole))
  tail[rest] = 0x80
  const tailView = new DataView(tail.buffer)
  // The length in bits takes 64 bits, high word first: dividing by 2 ** 29 equals multiplying by 8
  // and dividing by 2 ** 32.
  tailView.setUint32(tail.length - 8, Math.floor(bytes.length / 2 ** 29))
  tailView.setUint32(tail.length - 4, bytes.length * 8)
  for (let offset = 0; offset < tail.length; offset += 64) addBlock(state, schedule, tailView, offset)
  return Array.from(state, (word) => word.toString(16).padStart(8, '0')).join('')
}

function addBlock(state: Uint32Array, w: Uint32Array, view: DataView, offset: number): void {
  for (let i = 0; i < 16; i++) w[i] = view.getUint32(offset + 4 * i)
  for (let i = 16; i < 64; i++) {
    const early = w[i - 15]!
    const late = w[i - 2]!
    const s0 = rotate(early, 7) ^ rotate(early, 18) ^ (early >>> 3)
    const s1 = rotate(late, 17) ^ rotate(late, 19) ^ (late >>> 10)
    // The typed array keeps the sum modulo 2 ** 32, even where the rotations gave negative
    // numbers.
    w[i] = w[i - 16]! + s0 + w[i - 7]! + s1
  }
  let [a, b, c, d, e, f, g, h] = state as unknown as [number, number, number, number, number, number, number, number]
  for (let i = 0; i < 64; i++) {
    const sum1 = rotate(e, 6) ^ rotate(e, 11) ^ rotate(e, 25)
    const t1 = (h + sum1 + ((e & f) ^ (~e & g)) + roundConstants[i]! + w[i]!) | 0
    const sum0 = rotate(a, 2) ^ rotate(a, 13) ^ rotate(a, 22)
    const t2 = (sum0 + ((a & b) ^ (a & c) ^ (b & c))) | 0
    h = g
    g = f
    f = e
    e = (d + t1) | 0
    d = c
    c = b
    b = a
    a = (t1 + t2) | 0
  }
  state[0]! += a
  state[1]! += b
  state[2]! += c
  state[3]! += d
  state[4]! += e
  state[5]! += f
  state[6]! += g
  state[7]! += h
}

function rotate(word: number, bits: number): number {
  return (word >>> bits) | (word << (32 - bits))
}

/** SHA-256 by the platform where it offers digests. */
export async function sha256(bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  const subtle = globalThis.crypto?.subtle as SubtleCrypto | undefined
  if (!subtle) return sha256Sync(bytes)
  const digest = new Uint8Array(await subtle.digest('SHA-256', bytes))
  return Array.from(digest, (byte) => byte.toString(16).padStart(2, '0')).join('')
}
