/** The 64-bit FNV-1a hash of exact bytes: it guards an edit against a text that has changed since it was planned. */
export interface SourceFingerprint {
  readonly algorithm: 'fnv1a64'
  /** 16 lower-case hexadecimal digits. */
  readonly value: string
  readonly byteLength: number
}

/** Hashes bytes as they are and a text as its UTF-8 encoding. */
export function createSourceFingerprint(input: string | Uint8Array | ArrayBuffer): SourceFingerprint {
  const hash = new Fnv1a64()
  if (typeof input === 'string') hashText(hash, input)
  else hash.add(input instanceof Uint8Array ? input : new Uint8Array(input))
  return { algorithm: 'fnv1a64', value: hash.toString(), byteLength: hash.byteLength }
}

class Fnv1a64 {
  byteLength = 0
  private high = 0xcbf29ce4 | 0
  private low = 0x84222325 | 0

  /**
   * One step multiplies by 2^40 + 435. The hash is kept as two 32-bit halves: the first term only adds the lower half,
   * shifted, to the upper one.
   */
  add(bytes: Uint8Array): void {
    let { high, low } = this
    for (let i = 0; i < bytes.length; i++) {
      low ^= bytes[i]!
      const carry = ((low >>> 16) * 435 + (((low & 0xffff) * 435) >>> 16)) >>> 16
      high = (Math.imul(high, 435) + (low << 8) + carry) | 0
      low = Math.imul(low, 435)
    }
    this.high = high
    this.low = low
    this.byteLength += bytes.length
  }

  toString(): string {
    return [this.high, this.low].map((half) => (half >>> 0).toString(16).padStart(8, '0')).join('')
  }
}

const encoder = new TextEncoder()
const buffer = new Uint8Array(3 * 8192)

/** Encodes a long text in pieces: its bytes are never all there at once. */
function hashText(hash: Fnv1a64, text: string): void {
  for (let at = 0; at < text.length;) {
    let end = Math.min(at + 8192, text.length)
    const isPairCut = end < text.length && (text.charCodeAt(end - 1) & 0xfc00) === 0xd800
    if (isPairCut) end--
    hash.add(buffer.subarray(0, encoder.encodeInto(text.slice(at, end), buffer).written))
    at = end
  }
}

export function equalFingerprints(a: SourceFingerprint, b: SourceFingerprint): boolean {
  return a.algorithm === b.algorithm && a.value === b.value && a.byteLength === b.byteLength
}
