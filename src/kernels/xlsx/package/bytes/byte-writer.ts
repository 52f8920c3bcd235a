/**
 * Appends text and numbers as UTF-8 to one growing buffer; each write reserves its worst case
 * first, then stores bytes without further checks.
 */
const encoder = new TextEncoder()

/** Collects UTF-8 text. */
export class ByteWriter {
  private bytes: Uint8Array
  length = 0

  constructor(size = 1 << 16) {
    this.bytes = new Uint8Array(size)
  }

  /** Text of any kind. */
  text(text: string): void {
    // A UTF-16 unit needs at most 3 bytes; a surrogate pair takes 4 for its two units.
    this.room(text.length * 3)
    const { bytes } = this
    let at = this.length
    for (let i = 0; i < text.length; i++) {
      const code = text.charCodeAt(i)
      if (code > 127) {
        this.length = at + encoder.encodeInto(text.slice(i), bytes.subarray(at)).written
        return
      }
      bytes[at++] = code
    }
    this.length = at
  }

  /** A whole number from 0 on. */
  integer(value: number): void {
    this.room(20)
    let digits = 1
    // Counts digits first, since they come out last to first: 507 gives 3, then 7, 0, 5 are stored
    // backwards.
    for (let rest = value; rest >= 10; digits++) rest = Math.floor(rest / 10)
    let at = this.length + digits
    this.length = at
    let rest = value
    do {
      const next = Math.floor(rest / 10)
      this.bytes[--at] = 48 + rest - next * 10
      rest = next
    } while (rest > 0)
  }

  /** A copy of what was collected; the writer can begin again. */
  take(): Uint8Array {
    const taken = this.bytes.slice(0, this.length)
    this.length = 0
    return taken
  }

  /**
   * May replace `bytes`, so callers must read the field only afterwards.
   */
  private room(length: number): void {
    if (this.length + length <= this.bytes.length) return
    const grown = new Uint8Array(Math.max(this.bytes.length * 2, this.length + length))
    grown.set(this.bytes.subarray(0, this.length))
    this.bytes = grown
  }
}
