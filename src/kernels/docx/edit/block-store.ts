import { KernelFailure } from '@/kernels/frame'
import type { TableBlock, WordBlock } from '@/word/model'
import { BlockList } from './block-list'

/**
 * Where blocks were last seen: the body's block that holds each one, and its place. It lives as long as the document is
 * open and is checked at each use, so that it may be out of date but never wrong.
 */
export class BlockPlaces {
  readonly owners = new Map<string, string>()
  readonly positions = new Map<string, number>()

  add(block: WordBlock, position: number): void {
    this.positions.set(block.id, position)
    if (block.type === 'table') this.addInner(block, block.id)
  }

  private addInner(table: TableBlock, owner: string): void {
    for (const row of table.rows) {
      for (const cell of row.cells) {
        for (const block of cell.blocks) {
          this.owners.set(block.id, owner)
          if (block.type === 'table') this.addInner(block, owner)
        }
      }
    }
  }

  fill(blocks: readonly WordBlock[]): void {
    this.owners.clear()
    this.positions.clear()
    for (const [position, block] of blocks.entries()) this.add(block, position)
  }
}

/** So far from its old place a block is searched before all places are noted anew. */
const DRIFT = 256

/** The blocks of a document while commands change them. */
export class BlockStore {
  /**
   * Chunks of the list in which blocks were replaced, by index. Nobody else has them yet, so that a command that changes
   * thousands of blocks copies each chunk once.
   */
  private readonly drafts = new Map<number, WordBlock[]>()

  constructor(
    private base: BlockList,
    private readonly places: BlockPlaces,
  ) {}

  /** The body as it stands. */
  get list(): BlockList {
    if (this.drafts.size > 0) {
      this.base = this.base.withChunks(this.drafts)
      this.drafts.clear()
    }
    return this.base
  }

  /** The same as one array. It costs a copy after each change. */
  get blocks(): readonly WordBlock[] {
    return this.list.flat
  }

  get length(): number {
    return this.base.length
  }

  at(position: number): WordBlock | undefined {
    if (this.drafts.size === 0 || position < 0 || position >= this.base.length) return this.base.at(position)
    const chunk = this.base.chunkOf(position)
    return (this.drafts.get(chunk) ?? this.base.chunks[chunk]!.blocks)[position - this.base.startOf(chunk)]
  }

  /** A block anywhere, also inside tables. */
  find(id: string): WordBlock | undefined {
    const position = this.positionOf(id)
    if (position === undefined) return undefined
    const top = this.at(position)!
    return top.id === id ? top : findInside(top, id)
  }

  /** The place in the body of a block, or of the table round it. */
  positionOf(id: string): number | undefined {
    return this.lookUp(id) ?? (this.refresh() ? this.lookUp(id) : undefined)
  }

  isTopLevel(id: string): boolean {
    const position = this.positionOf(id)
    return position !== undefined && this.at(position)!.id === id
  }

  private isFresh = false

  private refresh(): boolean {
    if (this.isFresh) return false
    this.places.fill(this.blocks)
    return (this.isFresh = true)
  }

  private lookUp(id: string): number | undefined {
    const { owners, positions } = this.places
    for (const top of [id, owners.get(id)]) {
      const hint = top === undefined ? undefined : positions.get(top)
      if (hint === undefined) continue
      const found = this.near(hint, top!)
      if (found === undefined) continue
      if (found !== hint) positions.set(top!, found)
      if (top === id || findInside(this.at(found)!, id)) return found
    }
    return undefined
  }

  private near(hint: number, id: string): number | undefined {
    for (let distance = 0; distance <= DRIFT; distance++) {
      if (this.at(hint + distance)?.id === id) return hint + distance
      if (distance > 0 && this.at(hint - distance)?.id === id) return hint - distance
    }
    return undefined
  }

  /**
   * Changes the list that holds a block: the body's, or a cell's. `change` gets the block's place in it and gives how many
   * blocks to take out from where, and what to put there.
   */
  splice(id: string, offset: number, removed: number, inserted: readonly WordBlock[]): void {
    const position = this.positionOf(id)
    if (position === undefined) throw new KernelFailure('NotFound', `Block ${id} not found.`)
    const top = this.at(position)!
    if (top.id === id) this.spliceTop(position + offset, removed, inserted)
    else this.set(position, spliceInside(top as TableBlock, id, offset, removed, inserted)!)
  }

  /** Changes the body's own list. */
  spliceTop(position: number, removed: number, inserted: readonly WordBlock[]): void {
    if (removed === 1 && inserted.length === 1) return this.set(position, inserted[0]!)
    this.base = this.list.splice(position, removed, inserted)
    for (const [index, block] of inserted.entries()) this.places.add(block, position + index)
    this.isFresh = false
  }

  replace(block: WordBlock): void {
    this.splice(block.id, 0, 1, [block])
  }

  replaceAll(blocks: readonly WordBlock[]): void {
    this.drafts.clear()
    this.base = BlockList.of(blocks)
    this.isFresh = false
  }

  private set(position: number, block: WordBlock): void {
    const before = this.at(position)
    const chunk = this.base.chunkOf(position)
    const draft = this.drafts.get(chunk) ?? [...this.base.chunks[chunk]!.blocks]
    draft[position - this.base.startOf(chunk)] = block
    this.drafts.set(chunk, draft)
    if (block.type === 'table' || before?.id !== block.id) this.places.add(block, position)
  }
}

function findInside(block: WordBlock, id: string): WordBlock | undefined {
  if (block.type !== 'table') return undefined
  for (const row of block.rows) {
    for (const cell of row.cells) {
      for (const inner of cell.blocks) {
        const found = inner.id === id ? inner : findInside(inner, id)
        if (found) return found
      }
    }
  }
  return undefined
}

/** The table with one list of blocks inside it changed; nothing when the block isn't there. */
function spliceInside(
  table: TableBlock,
  id: string,
  offset: number,
  removed: number,
  inserted: readonly WordBlock[],
): TableBlock | undefined {
  for (const [rowIndex, row] of table.rows.entries()) {
    for (const [cellIndex, cell] of row.cells.entries()) {
      let blocks: WordBlock[] | undefined
      const index = cell.blocks.findIndex((block) => block.id === id)
      if (index >= 0) blocks = cell.blocks.toSpliced(index + offset, removed, ...inserted)
      else {
        for (const [at, inner] of cell.blocks.entries()) {
          const next = inner.type === 'table' ? spliceInside(inner, id, offset, removed, inserted) : undefined
          if (next) blocks = cell.blocks.with(at, next)
          if (next) break
        }
      }
      if (!blocks) continue
      const cells = row.cells.with(cellIndex, { ...cell, blocks })
      return { ...table, rows: table.rows.with(rowIndex, { ...row, cells }) }
    }
  }
  return undefined
}
