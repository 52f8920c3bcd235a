/** Reads numbers from font bytes. What lies beyond their end reads as 0, because fonts in documents are often cut. */
export class FontData {
  constructor(readonly bytes: Uint8Array) {}

  get length(): number {
    return this.bytes.length
  }

  byte(at: number): number {
    return this.bytes[at] ?? 0
  }

  uint16(at: number): number {
    return (this.byte(at) << 8) | this.byte(at + 1)
  }

  int16(at: number): number {
    return (this.uint16(at) << 16) >> 16
  }

  uint32(at: number): number {
    return this.uint16(at) * 65_536 + this.uint16(at + 2)
  }

  /** A whole number of one to four bytes. */
  unsigned(at: number, size: number): number {
    let value = 0
    for (let index = 0; index < size; index++) value = value * 256 + this.byte(at + index)
    return value
  }

  tag(at: number): string {
    return String.fromCharCode(this.byte(at), this.byte(at + 1), this.byte(at + 2), this.byte(at + 3))
  }

  part(from: number, to: number): FontData {
    return new FontData(this.bytes.subarray(from, Math.max(from, to)))
  }
}
