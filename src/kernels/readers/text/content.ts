/** A stretch of text that takes the place of another. Offsets count UTF-16 units, a line break as one. */
export interface TextChange {
  readonly from: number
  readonly to: number
  readonly insert: string
}

/** Blocks are about this long; much shorter ones are joined with their neighbour. */
const blockLength = 1 << 14
const shortBlock = blockLength >> 2

/**
 * A text in blocks, never changed: an edit gives a new content that shares all other blocks. So a
 * snapshot costs nothing, and a change costs by its own size.
 */
export class TextContent {
  readonly length: number
  /** Offset of each block. */
  private readonly starts: readonly number[]

  private constructor(private readonly blocks: readonly string[]) {
    const starts: number[] = []
    let length = 0
    for (const block of blocks) {
      starts.push(length)
      length += block.length
    }
    this.starts = starts
    this.length = length
  }

  static from(text: string): TextContent {
    const blocks: string[] = []
    for (let at = 0; at < text.length; at += blockLength) blocks.push(text.slice(at, at + blockLength))
    return new TextContent(blocks)
  }

  slice(from = 0, to = this.length): string {
    const pieces: string[] = []
    this.eachPiece(from, to, (piece) => pieces.push(piece))
    return pieces.join('')
  }

  /** Ranges refer to this content; they ascend and don't overlap. */
  replace(changes: readonly TextChange[]): TextContent {
    const builder = new BlockBuilder()
    let kept = 0
    for (const { from, to, insert } of changes) {
      this.eachPiece(kept, from, builder.add)
      builder.add(insert, false)
      kept = to
    }
    this.eachPiece(kept, this.length, builder.add)
    return new TextContent(builder.finish())
  }

  equals(other: TextContent): boolean {
    if (this === other) return true
    if (this.length !== other.length) return false
    let [mine, theirs, myOffset, theirOffset] = [0, 0, 0, 0]
    while (mine < this.blocks.length) {
      const a = this.blocks[mine]!
      const b = other.blocks[theirs]!
      const length = Math.min(a.length - myOffset, b.length - theirOffset)
      const whole = length === a.length && length === b.length
      if (whole ? a !== b : a.slice(myOffset, myOffset + length) !== b.slice(theirOffset, theirOffset + length)) {
        return false
      }
      myOffset += length
      theirOffset += length
      if (myOffset === a.length) [mine, myOffset] = [mine + 1, 0]
      if (theirOffset === b.length) [theirs, theirOffset] = [theirs + 1, 0]
    }
    return true
  }

  /** `whole` tells that a piece is a complete block, which may be shared. */
  private eachPiece(from: number, to: number, visit: (piece: string, whole: boolean) => void): void {
    if (from >= to) return
    for (let index = this.blockAt(from); index < this.blocks.length; index++) {
      const start = this.starts[index]!
      if (start >= to) return
      const block = this.blocks[index]!
      const whole = start >= from && start + block.length <= to
      visit(whole ? block : block.slice(Math.max(from - start, 0), to - start), whole)
    }
  }

  private blockAt(offset: number): number {
    let low = 0
    let high = this.starts.length - 1
    while (low < high) {
      const middle = (low + high + 1) >> 1
      if (this.starts[middle]! <= offset) low = middle
      else high = middle - 1
    }
    return low
  }
}

/** Gathers pieces into blocks of a sound length and takes whole blocks over as they are. */
class BlockBuilder {
  private readonly blocks: string[] = []
  private loose: string[] = []
  private looseLength = 0

  add = (piece: string, whole: boolean): void => {
    if (whole && piece.length >= shortBlock && (this.looseLength === 0 || this.looseLength >= shortBlock)) {
      this.flush()
      this.blocks.push(piece)
      return
    }
    this.loose.push(piece)
    this.looseLength += piece.length
  }

  finish(): string[] {
    this.flush()
    return this.blocks
  }

  private flush(): void {
    const text = this.loose.join('')
    const count = Math.max(1, Math.round(text.length / blockLength))
    const length = Math.ceil(text.length / count)
    for (let at = 0; at < text.length; at += length) this.blocks.push(text.slice(at, at + length))
    this.loose = []
    this.looseLength = 0
  }
}
