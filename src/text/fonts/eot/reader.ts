/*
 * Gives the unpacking code a cursor over packed bytes and a growing buffer for the result. Each
 * read moves the cursor forward, so the order of calls decides what a number means. The writer
 * enlarges its buffer as needed and refuses to grow it past the limit. Slices from the reader and
 * the finished result are views, not copies: they change when the memory behind them does.
 */
import { viewOf } from '../sfnt'

/** Reads big-endian numbers front to back; a read beyond the end throws a RangeError. */
export class FontReader {
  private readonly view: DataView
  at = 0

  constructor(bytes: Uint8Array) {
    this.view = viewOf(bytes)
  }

  get left(): number {
    return this.view.byteLength - this.at
  }

  u8(): number {
    return this.view.getUint8(this.at++)
  }

  u16(): number {
    this.at += 2
    return this.view.getUint16(this.at - 2)
  }

  s16(): number {
    this.at += 2
    return this.view.getInt16(this.at - 2)
  }

  u32(): number {
    this.at += 4
    return this.view.getUint32(this.at - 4)
  }

  bytes(length: number): Uint8Array {
    if (length > this.left) throw new RangeError('A font table is cut off.')
    this.at += length
    return new Uint8Array(this.view.buffer, this.view.byteOffset + this.at - length, length)
  }

  /** A count or length in one to three bytes. */
  packedUnsigned(): number {
    const first = this.u8()
    if (first < 253) return first
    // 255, 7 gives 260 and 254, 7 gives 513. The two ranges overlap from 506 to 508, so those
    // numbers can be written in more than one way.
    return first === 253 ? this.u16() : this.u8() + (first === 254 ? 506 : 253)
  }
}

/** Big-endian bytes that grow up to a limit. */
export class FontWriter {
  private readonly limit: number
  private bytes = new Uint8Array(1024)
  private view = viewOf(this.bytes)
  length = 0

  constructor(limit: number) {
    this.limit = limit
  }

  u8(value: number): void {
    this.reserve(1)
    this.bytes[this.length++] = value
  }

  u16(value: number): void {
    this.reserve(2)
    this.view.setUint16(this.length, value)
    this.length += 2
  }

  u32(value: number): void {
    this.reserve(4)
    this.view.setUint32(this.length, value)
    this.length += 4
  }

  put(bytes: ArrayLike<number>, length = bytes.length): void {
    this.reserve(length)
    for (let at = 0; at < length; at += 1) this.bytes[this.length + at] = bytes[at]!
    this.length += length
  }

  done(): Uint8Array {
    return this.bytes.subarray(0, this.length)
  }

  private reserve(more: number): void {
    const needed = this.length + more
    if (needed <= this.bytes.length) return
    if (needed > this.limit) throw new RangeError('The font is too large.')
    // With 1024 bytes full, 3000 more ask for 4024 rather than the doubled 2048.
    const grown = new Uint8Array(Math.min(this.limit, Math.max(needed, 2 * this.bytes.length)))
    grown.set(this.bytes.subarray(0, this.length))
    this.bytes = grown
    // The view has to follow the buffer, or 16-bit writes would land in the old one.
    this.view = viewOf(grown)
  }
}
