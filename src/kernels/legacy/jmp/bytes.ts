import { ConvertError } from '@/ooxml'

/** Numbers and stretches of a file by their places. What lies beyond the end fails. */
export class TableBytes {
  private readonly view: DataView

  constructor(readonly bytes: Uint8Array) {
    this.view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  }

  get length(): number {
    return this.bytes.length
  }

  private check(at: number, size: number): number {
    if (at < 0 || size < 0 || at + size > this.length) throw ConvertError.malformed('the data table is cut off')
    return at
  }

  u8 = (at: number) => this.view.getUint8(this.check(at, 1))
  u16 = (at: number) => this.view.getUint16(this.check(at, 2), true)
  u32 = (at: number) => this.view.getUint32(this.check(at, 4), true)
  i32 = (at: number) => this.view.getInt32(this.check(at, 4), true)
  /** Sizes and places are never larger than numbers hold exactly. */
  i64 = (at: number) => Number(this.view.getBigInt64(this.check(at, 8), true))
  f64 = (at: number) => this.view.getFloat64(this.check(at, 8), true)

  slice(at: number, size: number): Uint8Array {
    this.check(at, size)
    return this.bytes.subarray(at, at + size)
  }

  /** A number of one, two or four bytes, with or without a sign. */
  integer(at: number, size: number, isSigned: boolean): number {
    this.check(at, size)
    if (size === 1) return isSigned ? this.view.getInt8(at) : this.view.getUint8(at)
    if (size === 2) return isSigned ? this.view.getInt16(at, true) : this.view.getUint16(at, true)
    if (size === 4) return isSigned ? this.view.getInt32(at, true) : this.view.getUint32(at, true)
    throw ConvertError.malformed(`numbers of ${size} bytes`)
  }

  find(wanted: readonly number[]): number {
    for (let at = this.bytes.indexOf(wanted[0]!); at >= 0; at = this.bytes.indexOf(wanted[0]!, at + 1)) {
      if (wanted.every((byte, index) => this.bytes[at + index] === byte)) return at
    }
    return -1
  }
}
