const decoder = new TextDecoder('utf-8', { ignoreBOM: true })

/**
 * A window over bytes that arrive in pieces. `bytes` from `position` to `end` can be read; `more` brings the next ones.
 * Reading functions work on a stretch that must be complete, and begin again when it wasn't.
 */
export class ByteWindow {
  bytes: Uint8Array = new Uint8Array(0)
  position = 0
  end = 0
  private readonly pieces: Iterator<Uint8Array>

  constructor(pieces: Iterable<Uint8Array>) {
    this.pieces = pieces[Symbol.iterator]()
  }

  /**
   * Drops what lies before `position` and adds at least as much as was left, so that a long stretch isn't looked
   * through again and again. False at the end.
   */
  more(): boolean {
    const rest = this.end - this.position
    const added: Uint8Array[] = []
    let length = 0
    while (length === 0 || length < rest) {
      const next = this.pieces.next()
      if (next.done) break
      added.push(next.value)
      length += next.value.length
    }
    if (length === 0) return false
    if (rest === 0 && added.length === 1) this.bytes = added[0]!
    else {
      const joined = new Uint8Array(rest + length)
      joined.set(this.bytes.subarray(this.position, this.end))
      let at = rest
      for (const piece of added) {
        joined.set(piece, at)
        at += piece.length
      }
      this.bytes = joined
    }
    this.position = 0
    this.end = rest + length
    return true
  }

  /** Everything from `position` on, as text. */
  rest(): string {
    while (this.more());
    const text = decoder.decode(this.bytes.subarray(this.position, this.end))
    this.position = this.end
    return text
  }
}

/** UTF-8 text. Short plain texts, of which sheets are full, are put together faster than the platform decodes. */
export function decodeUtf8(bytes: Uint8Array, from: number, to: number): string {
  if (to - from > 24) return decoder.decode(bytes.subarray(from, to))
  let text = ''
  for (let i = from; i < to; i++) {
    const byte = bytes[i]!
    if (byte > 127) return decoder.decode(bytes.subarray(from, to))
    text += String.fromCharCode(byte)
  }
  return text
}

const POWERS = Float64Array.from({ length: 23 }, (_, exponent) => 10 ** exponent)

/** Reads a decimal number; NaN when the bytes are none. */
export function parseDecimal(bytes: Uint8Array, from: number, to: number): number {
  let i = from
  const isNegative = bytes[i] === 45
  if (isNegative) i++
  let digits = 0
  let decimals = 0
  let point = -1
  const first = i
  for (; i < to; i++) {
    const digit = bytes[i]! - 48
    if (digit >= 0 && digit <= 9) digits = digits * 10 + digit
    else if (digit === -2 && point < 0) point = i
    else break
  }
  const count = i - first - (point < 0 ? 0 : 1)
  // Up to 15 digits and 22 decimals the quotient is the nearest number; the others are left to the platform.
  if (i === to && count > 0 && count <= 15) {
    if (point >= 0) decimals = to - point - 1
    const value = decimals ? digits / POWERS[decimals]! : digits
    return isNegative ? -value : value
  }
  const text = decodeUtf8(bytes, from, to).trim()
  return text ? Number(text) : NaN
}
