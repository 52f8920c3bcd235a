/** The 64-bit FNV-1a hash of exact bytes: it guards an edit against a text that has changed since it was planned. */
export interface SourceFingerprint {
  readonly algorithm: 'fnv1a64'
  /** 16 lower-case hexadecimal digits. */
  readonly value: string
  readonly byteLength: number
}

/** Hashes bytes as they are and a text as its UTF-8 encoding. */
export function createSourceFingerprint(input: string | Uint8Array | ArrayBuffer): SourceFingerprint {
  const bytes =
    typeof input === 'string'
      ? new TextEncoder().encode(input)
      : input instanceof Uint8Array
        ? input
        : new Uint8Array(input)
  // The hash as two 32-bit halves. The prime is 2^40 + 435, so one step adds the lower half, shifted, to the upper.
  let high = 0xcbf29ce4
  let low = 0x84222325
  for (let i = 0; i < bytes.length; i++) {
    low = (low ^ bytes[i]!) >>> 0
    const product = low * 435
    high = (Math.imul(high, 435) + (low << 8) + Math.floor(product / 0x100000000)) | 0
    low = product >>> 0
  }
  return { algorithm: 'fnv1a64', value: hex(high >>> 0) + hex(low), byteLength: bytes.length }
}

export function equalFingerprints(a: SourceFingerprint, b: SourceFingerprint): boolean {
  return a.algorithm === b.algorithm && a.value === b.value && a.byteLength === b.byteLength
}

function hex(word: number): string {
  return word.toString(16).padStart(8, '0')
}
