/** First offset that is handed out; 0 stays free for "nothing". */
const firstOffset = 8

/** A buffer above this size goes as soon as no block of it is in use. */
const idleBytes = 1 << 16

/**
 * The memory through which a kernel and its host exchange bytes. It holds blocks only while a call
 * is under way; what the kernel keeps lives in ordinary values.
 */
export class KernelMemory {
  /** Replaced when it grows or is handed over: make views after the last allocation. */
  buffer: ArrayBuffer = new ArrayBuffer(1024)

  /** Length by offset, in ascending order of offsets. */
  private readonly blocks = new Map<number, number>()

  /** Offset of a new block of that many bytes. */
  alloc(length: number): number {
    if (!Number.isInteger(length) || length < 0) throw new RangeError(`A block can't have ${length} bytes`)
    let offset = firstOffset
    for (const [start, size] of this.blocks) offset = Math.max(offset, start + Math.max(size, 1))
    offset = (offset + 7) & ~7
    const end = offset + length
    if (end > 0xffffffff) throw new RangeError('The kernel memory is full')
    if (end > this.buffer.byteLength) {
      const grown = new Uint8Array(end <= idleBytes ? Math.max(end, this.buffer.byteLength * 2) : end)
      for (const [start, size] of this.blocks) grown.set(new Uint8Array(this.buffer, start, size), start)
      this.buffer = grown.buffer
    }
    this.blocks.set(offset, length)
    return offset
  }

  dealloc(offset: number): void {
    this.blocks.delete(offset)
    if (this.blocks.size === 0 && this.buffer.byteLength > idleBytes) this.buffer = new ArrayBuffer(1024)
  }

  /** The bytes of a block for the time of a call, not to be kept. */
  view(offset: number, length: number): Uint8Array<ArrayBuffer> {
    return new Uint8Array(this.buffer, offset, length)
  }

  /** Takes a block out of the memory, without copying it where it is the only one. */
  take(offset: number, length: number): Uint8Array<ArrayBuffer> {
    const bytes = this.view(offset, length)
    const alone = this.blocks.size === 1 && this.blocks.get(offset) === length
    if (!alone) {
      const copy = bytes.slice()
      this.dealloc(offset)
      return copy
    }
    this.blocks.clear()
    this.buffer = new ArrayBuffer(1024)
    return bytes
  }
}
