import { type DeflatedPiece, deflatePiece } from '@/ooxml'
import { type RowBlock, TEXT, type TextTable, type WorkbookContent } from '../../store'
import type { FileIndices } from '../bytes/file-indices'
import { frameSharedStrings, type SharedStringsFrame, writeSharedString } from './shared-string-writer'

/** Added texts that are packed together. */
const TEXTS_AT_ONCE = 8192
/** Characters of the file's own texts that are packed together. */
const CHARACTERS_AT_ONCE = 1 << 19
/** Blocks of rows that are looked through without a stop. */
const BLOCKS_AT_ONCE = 32

interface PackedTexts {
  /** For each text whether it is used. */
  readonly marks: Uint8Array
  readonly piece: DeflatedPiece
}

/** The file's own texts, as far as they are packed. */
interface PackedFrame {
  readonly removed: ReadonlySet<number>
  readonly frame: SharedStringsFrame
  readonly pieces: DeflatedPiece[]
  /** What is still to be packed. */
  rest: string
}

/**
 * Writes the part with the texts of cells. Stretches of it are kept packed from save to save while the same texts are
 * used, and they are packed one by one, for callers that have others to serve.
 */
export class SharedTextsWriter {
  /** Numbers of the added texts in the cells of a block. */
  private readonly inBlocks = new WeakMap<RowBlock, Uint32Array>()
  private readonly packed: PackedTexts[] = []
  private frame: PackedFrame | undefined

  constructor(
    private readonly table: TextTable,
    private readonly indices: FileIndices,
  ) {}

  /** The part's content; `load` gives the file's. Each stop comes after some milliseconds of new work, which stays done. */
  *write(
    load: () => string,
    content: WorkbookContent,
    removed: ReadonlySet<number>,
  ): Generator<void, readonly DeflatedPiece[]> {
    const used = yield* this.collect(content)
    const added = this.indices.added()
    const { frame, pieces: own } = yield* this.packOwn(load, removed)
    const { prefix, start, end } = frame
    const { missing } = this.indices
    const blank = missing ? [packText(`<${prefix}si><${prefix}t/></${prefix}si>`.repeat(missing))] : []
    const pieces = [packText(start(missing + added.length)), ...own, ...blank]
    for (let first = 0, index = 0; first < added.length; first += TEXTS_AT_ONCE, index++) {
      const numbers = added.slice(first, first + TEXTS_AT_ONCE)
      const marks = Uint8Array.from(numbers, (number) => used[number]!)
      const known = this.packed[index]
      if (known && isSame(known.marks, marks)) {
        pieces.push(known.piece)
        continue
      }
      const items = numbers.map((number) => writeSharedString(this.table, number, used[number] === 1, prefix))
      const piece = packText(items.join(''))
      this.packed[index] = { marks, piece }
      pieces.push(piece)
      yield
    }
    return [...pieces, packText(end)]
  }

  private *packOwn(load: () => string, removed: ReadonlySet<number>): Generator<void, PackedFrame> {
    let packed = this.frame
    if (!packed || packed.removed.size !== removed.size || ![...removed].every((one) => packed!.removed.has(one))) {
      const frame = frameSharedStrings(load(), this.indices.own, removed)
      // The long text needn't be kept beside its pieces.
      packed = { removed, frame: { ...frame, own: '' }, pieces: [], rest: frame.own }
      this.frame = packed
    }
    while (packed.rest) {
      let end = Math.min(packed.rest.length, CHARACTERS_AT_ONCE)
      // Both halves of a character outside the basic plane stay together.
      if (/[\uD800-\uDBFF]/.test(packed.rest[end - 1]!)) end++
      packed.pieces.push(packText(packed.rest.slice(0, end)))
      packed.rest = packed.rest.slice(end)
      yield
    }
    return packed
  }

  /** By number, 1 for texts that stand in cells. */
  private *collect({ sheets }: WorkbookContent): Generator<void, Uint8Array> {
    const used = new Uint8Array(this.table.size)
    let fresh = 0
    for (const block of sheets.flatMap(({ cells }) => cells.blocks)) {
      if (!block) continue
      let numbers = this.inBlocks.get(block)
      if (!numbers) {
        this.inBlocks.set(block, (numbers = textsIn(block, this.indices.own)))
        if (++fresh % BLOCKS_AT_ONCE === 0) yield
      }
      for (const number of numbers) used[number] = 1
    }
    return used
  }
}

const encoder = new TextEncoder()
const packText = (text: string) => deflatePiece(encoder.encode(text))

const isSame = (one: Uint8Array, other: Uint8Array) =>
  one.length === other.length && one.every((mark, index) => mark === other[index])

function textsIn(block: RowBlock, from: number): Uint32Array {
  const numbers: number[] = []
  for (const page of block.pages) {
    if (!page) continue
    for (let index = 0; index < page.kinds.length; index++) {
      if (page.kinds[index] === TEXT && page.numbers[index]! >= from) numbers.push(page.numbers[index]!)
    }
  }
  return Uint32Array.from(numbers)
}
