import type { WordBlock, WordDocument } from '@/word/model'

/** Some blocks that stand one after another. They may be read only when somebody looks at them. */
export interface BlockChunk {
  readonly length: number
  readonly blocks: readonly WordBlock[]
}

/** Chunks are cut when they grow beyond twice this. */
const SIZE = 256

/**
 * The blocks of a body. A list never changes: each change gives the next one, which shares all chunks but one. So a
 * keystroke costs as much in a long document as in a short one.
 */
export class BlockList {
  readonly length: number
  private readonly starts: Int32Array
  /** Held weakly: a history of thousands of states mustn't keep an array for each. */
  private whole: WeakRef<readonly WordBlock[]> | undefined

  private constructor(readonly chunks: readonly BlockChunk[]) {
    this.starts = new Int32Array(chunks.length + 1)
    for (const [index, chunk] of chunks.entries()) this.starts[index + 1] = this.starts[index]! + chunk.length
    this.length = this.starts[chunks.length]!
  }

  static of(blocks: readonly WordBlock[]): BlockList {
    const list = new BlockList(cut(blocks))
    list.whole = new WeakRef(blocks)
    return list
  }

  static ofChunks(chunks: readonly BlockChunk[]): BlockList {
    return new BlockList(chunks)
  }

  /** All blocks as one array, made when it is first asked for. */
  get flat(): readonly WordBlock[] {
    const known = this.whole?.deref()
    if (known) return known
    const blocks = this.chunks.length === 1 ? this.chunks[0]!.blocks : blocksOf(this.chunks)
    this.whole = new WeakRef(blocks)
    return blocks
  }

  at(position: number): WordBlock | undefined {
    if (position < 0 || position >= this.length) return undefined
    const chunk = this.chunkOf(position)
    return this.chunks[chunk]!.blocks[position - this.starts[chunk]!]
  }

  splice(position: number, removed: number, inserted: readonly WordBlock[]): BlockList {
    const first = this.chunkOf(Math.min(position, Math.max(0, this.length - 1)))
    const last = removed > 1 ? this.chunkOf(Math.min(position + removed - 1, this.length - 1)) : first
    const touched = last > first ? blocksOf(this.chunks.slice(first, last + 1)) : (this.chunks[first]?.blocks ?? [])
    const next = touched.toSpliced(position - this.starts[first]!, removed, ...inserted)
    const cuts = next.length > 2 * SIZE ? cut(next) : next.length > 0 ? [chunkOf(next)] : []
    return new BlockList(this.chunks.toSpliced(first, last - first + 1, ...cuts))
  }

  /** The list with other blocks in some chunks, by their index; each has as many as before. */
  withChunks(changed: ReadonlyMap<number, readonly WordBlock[]>): BlockList {
    return new BlockList(this.chunks.map((chunk, index) => (changed.has(index) ? chunkOf(changed.get(index)!) : chunk)))
  }

  startOf(chunk: number): number {
    return this.starts[chunk]!
  }

  /** The index of the chunk that holds a block. */
  chunkOf(position: number): number {
    let low = 0
    let high = this.chunks.length - 1
    while (low < high) {
      const middle = (low + high + 1) >> 1
      if (this.starts[middle]! <= position) low = middle
      else high = middle - 1
    }
    return low
  }
}

const chunkOf = (blocks: readonly WordBlock[]): BlockChunk => ({ length: blocks.length, blocks })

/** A plain loop takes a fifth of the time that joining arrays does. */
export function blocksOf(chunks: readonly BlockChunk[]): WordBlock[] {
  const all: WordBlock[] = []
  all.length = chunks.reduce((sum, chunk) => sum + chunk.length, 0)
  let place = 0
  for (const { blocks } of chunks) for (const block of blocks) all[place++] = block
  return all
}

function cut(blocks: readonly WordBlock[]): BlockChunk[] {
  const chunks: BlockChunk[] = []
  for (let start = 0; start < blocks.length; start += SIZE) chunks.push(chunkOf(blocks.slice(start, start + SIZE)))
  return chunks
}

/** All members of a document but its blocks. */
export type Units = Omit<WordDocument, 'blocks'>

/** One state of a document. The record is made when somebody asks for it. */
export class Snapshot {
  private record: WordDocument | undefined

  constructor(
    readonly units: Units,
    readonly blocks: BlockList,
  ) {}

  static of(document: WordDocument): Snapshot {
    const { blocks, ...units } = document
    const snapshot = new Snapshot(units, BlockList.of(blocks))
    snapshot.record = document
    return snapshot
  }

  get document(): WordDocument {
    if (!this.record) {
      const { blocks } = this
      // Most readers want one of the other members, for which the list needn't be put together.
      this.record = Object.defineProperty({ ...this.units } as WordDocument, 'blocks', {
        get: () => blocks.flat,
        enumerable: true,
        configurable: true,
      })
    }
    return this.record
  }

  withRevision(revision: number): Snapshot {
    return this.units.revision === revision ? this : new Snapshot({ ...this.units, revision }, this.blocks)
  }
}
