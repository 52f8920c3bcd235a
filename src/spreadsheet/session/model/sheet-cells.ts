import { type CellRange, columnIndexToName } from './address'
import type { CellRecord } from './cell'

/**
 * The cells of a sheet by upper-case A1 address, to be read like a plain record: `cells.B2`, `'B2' in cells`,
 * `Object.keys(cells)`, `JSON.stringify(cells)`. It may be a plain record, or a view over blocks of rows whose records
 * are made when they are asked for; the functions below are fast on both. A view can't be structured-cloned.
 */
export type SheetCells = Readonly<Record<string, CellRecord>>

/** Rows of one block. */
export const BLOCK_ROWS = 256

/** Cells of up to 256 rows. It never changes: another content is another block. */
export interface CellBlock {
  /** The same record at every call. `row` counts from 0 within the block. */
  cell(row: number, column: number): CellRecord | undefined
  /** How a populated cell looks, without making its record. */
  look(row: number, column: number): Pick<CellRecord, 'style' | 'richText'>
  /** The populated columns of a row, ascending. */
  columns(row: number): readonly number[]
  /** Populated cells. */
  readonly size: number
}

/** By address the cell's new record, or null where it is gone. */
export type CellPatch = Readonly<Record<string, CellRecord | null>>

/**
 * Views and patches give what they stand on under these names. The kernel is loaded as a module of its own, with its own
 * copy of this file, whose views must be known here too.
 */
const BLOCKS = Symbol.for('vornhall.sheet-cells.blocks')
const VIEWS = Symbol.for('vornhall.sheet-cells.views')

const viewBlocks = (cells: SheetCells) => (cells as { readonly [BLOCKS]?: readonly (CellBlock | undefined)[] })[BLOCKS]

/** A view over blocks; the first holds rows 0 to 255. */
export function createSheetCells(blocks: readonly (CellBlock | undefined)[]): SheetCells {
  return new Proxy<Record<string, CellRecord>>({}, new CellsReader(blocks))
}

/** The blocks below a view, or nothing for a plain record. Cells in equal blocks are equal. */
export function cellBlocksOf(cells: SheetCells): readonly (CellBlock | undefined)[] | undefined {
  return viewBlocks(cells)
}

export function cellAt(cells: SheetCells, row: number, column: number): CellRecord | undefined {
  const blocks = viewBlocks(cells)
  if (blocks) return blocks[Math.floor(row / BLOCK_ROWS)]?.cell(row % BLOCK_ROWS, column)
  return cells[columnIndexToName(column) + (row + 1)]
}

/** Counting ends once there are more than `enough`. */
export function countCells(cells: SheetCells, enough = Infinity): number {
  const blocks = viewBlocks(cells)
  if (!blocks) return Object.keys(cells).length
  let count = 0
  for (const block of blocks) {
    if (block) count += block.size
    if (count > enough) break
  }
  return count
}

const usedInBlocks = new WeakMap<CellBlock, CellRange | null>()

/** The smallest range around all populated cells; only formatted ones count, too. */
export function usedRangeOf(cells: SheetCells): CellRange | undefined {
  let used: CellRange | undefined
  for (const [index, block] of (viewBlocks(cells) ?? recordBlocks(cells)).entries()) {
    if (!block) continue
    if (!usedInBlocks.has(block)) usedInBlocks.set(block, usedIn(block))
    const inBlock = usedInBlocks.get(block)
    if (!inBlock) continue
    const [top, { start, end }] = [index * BLOCK_ROWS, inBlock]
    used = {
      start: used
        ? { row: used.start.row, column: Math.min(used.start.column, start.column) }
        : { row: top + start.row, column: start.column },
      end: { row: top + end.row, column: Math.max(used?.end.column ?? 0, end.column) },
    }
  }
  return used
}

function usedIn(block: CellBlock): CellRange | null {
  const start = { row: -1, column: Infinity }
  const end = { row: -1, column: -1 }
  for (let row = 0; row < BLOCK_ROWS; row++) {
    const columns = block.columns(row)
    if (columns.length === 0) continue
    if (start.row < 0) start.row = row
    start.column = Math.min(start.column, columns[0]!)
    end.row = row
    end.column = Math.max(end.column, columns.at(-1)!)
  }
  return end.row < 0 ? null : { start, end }
}

export interface PlacedCell {
  readonly row: number
  readonly column: number
  readonly cell: CellRecord
}

/** Populated cells row by row, from left to right; all of them without a range. */
export function* cellsIn(cells: SheetCells, range?: CellRange): Generator<PlacedCell, void> {
  const blocks = viewBlocks(cells) ?? recordBlocks(cells)
  const first = range?.start ?? { row: 0, column: 0 }
  const last = range?.end ?? { row: blocks.length * BLOCK_ROWS - 1, column: Infinity }
  for (let index = Math.floor(first.row / BLOCK_ROWS); index < blocks.length; index++) {
    const block = blocks[index]
    const top = index * BLOCK_ROWS
    if (top > last.row) return
    if (!block) continue
    for (let row = Math.max(first.row - top, 0); row < BLOCK_ROWS && top + row <= last.row; row++) {
      for (const column of block.columns(row)) {
        if (column < first.column) continue
        if (column > last.column) break
        yield { row: top + row, column, cell: block.cell(row, column)! }
      }
    }
  }
}

/**
 * The patch from one view to another. It reads like a plain record, but is only made when it is read: whoever holds the
 * first view gets the second one from `patchSheetCells` at once. Records of equal cells must be the same objects.
 */
export function createCellPatch(before: SheetCells, after: SheetCells): CellPatch {
  let changes: Record<string, CellRecord | null> | undefined
  const read = () => (changes ??= compareCells(before, after))
  const views = { before, after }
  return new Proxy<Record<string, CellRecord | null>>(
    {},
    {
      get: (_, key) => (typeof key === 'string' ? read()[key] : key === VIEWS ? views : undefined),
      has: (_, key) => key in read(),
      ownKeys: () => Object.keys(read()),
      getOwnPropertyDescriptor: (_, key) => Object.getOwnPropertyDescriptor(read(), key),
      ...READ_ONLY,
    },
  )
}

function compareCells(before: SheetCells, after: SheetCells): Record<string, CellRecord | null> {
  const one = viewBlocks(before) ?? recordBlocks(before)
  const other = viewBlocks(after) ?? recordBlocks(after)
  const changes: Record<string, CellRecord | null> = {}
  for (let index = 0; index < Math.max(one.length, other.length); index++) {
    const [old, next] = [one[index], other[index]]
    if (old === next) continue
    for (let row = 0; row < BLOCK_ROWS; row++) {
      const number = index * BLOCK_ROWS + row + 1
      for (const column of next?.columns(row) ?? NOTHING) {
        const cell = next!.cell(row, column)!
        if (cell !== old?.cell(row, column)) changes[columnIndexToName(column) + number] = cell
      }
      for (const column of old?.columns(row) ?? NOTHING) {
        if (!next?.cell(row, column)) changes[columnIndexToName(column) + number] = null
      }
    }
  }
  return changes
}

/** The cells after a patch. Blocks that it doesn't touch are shared. */
export function patchSheetCells(cells: SheetCells, patch: CellPatch): SheetCells {
  const ready = (patch as { readonly [VIEWS]?: { readonly before: SheetCells; readonly after: SheetCells } })[VIEWS]
  if (ready?.before === cells) return ready.after
  const blocks = [...(viewBlocks(cells) ?? recordBlocks(cells))]
  const changes = new Map<number, Map<number, CellRecord | null>>()
  for (const address in patch) {
    const place = placeOf(address)
    if (place < 0) throw new Error(`Invalid cell address: ${address}`)
    const row = Math.floor(place / COLUMNS)
    const index = Math.floor(row / BLOCK_ROWS)
    let changed = changes.get(index)
    if (!changed) changes.set(index, (changed = new Map()))
    changed.set((row % BLOCK_ROWS) * COLUMNS + (place % COLUMNS), patch[address]!)
  }
  for (const [index, changed] of changes) blocks[index] = RecordBlock.after(blocks[index], changed)
  return createSheetCells(blocks)
}

/** More columns than any sheet has: a place is row × COLUMNS + column. */
const COLUMNS = 2 ** 20

/** Row and column of an upper-case address without "$" as one number, or −1. */
function placeOf(address: string): number {
  let column = 0
  let at = 0
  for (; at < address.length; at++) {
    const letter = address.charCodeAt(at) - 64
    if (letter < 1 || letter > 26) break
    column = column * 26 + letter
  }
  if (at === 0 || at > 4 || at === address.length || address.charCodeAt(at) === 48) return -1
  let row = 0
  for (; at < address.length; at++) {
    const digit = address.charCodeAt(at) - 48
    if (digit < 0 || digit > 9) return -1
    row = row * 10 + digit
  }
  return row <= 2 ** 31 ? (row - 1) * COLUMNS + column - 1 : -1
}

/** A block of records that stand ready. */
class RecordBlock implements CellBlock {
  /** Keyed by row × COLUMNS + column. */
  private readonly rows: (readonly number[] | undefined)[] = []

  constructor(private readonly cells: ReadonlyMap<number, CellRecord>) {
    const rows: number[][] = []
    for (const place of cells.keys()) (rows[Math.floor(place / COLUMNS)] ??= []).push(place % COLUMNS)
    for (const row of rows) row?.sort((a, b) => a - b)
    this.rows = rows
  }

  static after(block: CellBlock | undefined, changes: ReadonlyMap<number, CellRecord | null>): CellBlock | undefined {
    const cells = new Map<number, CellRecord>()
    for (let row = 0; block && row < BLOCK_ROWS; row++) {
      for (const column of block.columns(row)) cells.set(row * COLUMNS + column, block.cell(row, column)!)
    }
    for (const [place, cell] of changes) {
      if (cell) cells.set(place, cell)
      else cells.delete(place)
    }
    return cells.size ? new RecordBlock(cells) : undefined
  }

  get size(): number {
    return this.cells.size
  }

  cell(row: number, column: number): CellRecord | undefined {
    return this.cells.get(row * COLUMNS + column)
  }

  look(row: number, column: number): Pick<CellRecord, 'style' | 'richText'> {
    return this.cell(row, column)!
  }

  columns(row: number): readonly number[] {
    return this.rows[row] ?? NOTHING
  }
}

const NOTHING: readonly number[] = []

function recordBlocks(cells: SheetCells): (CellBlock | undefined)[] {
  const blocks: Map<number, CellRecord>[] = []
  for (const address in cells) {
    const place = placeOf(address)
    if (place < 0) continue
    const row = Math.floor(place / COLUMNS)
    const block = (blocks[Math.floor(row / BLOCK_ROWS)] ??= new Map())
    block.set((row % BLOCK_ROWS) * COLUMNS + (place % COLUMNS), cells[address]!)
  }
  return Array.from(blocks, (block) => block && new RecordBlock(block))
}

const refuse = () => false
const READ_ONLY = { set: refuse, defineProperty: refuse, deleteProperty: refuse, preventExtensions: refuse }

/** Lets blocks be read like a record. */
class CellsReader implements ProxyHandler<Record<string, CellRecord>> {
  constructor(private readonly blocks: readonly (CellBlock | undefined)[]) {}

  get(_target: object, key: string | symbol): unknown {
    return typeof key === 'string' ? this.find(key) : key === BLOCKS ? this.blocks : undefined
  }

  has(_target: object, key: string | symbol): boolean {
    return typeof key === 'string' && this.find(key) !== undefined
  }

  ownKeys(): string[] {
    const keys: string[] = []
    const names: string[] = []
    this.blocks.forEach((block, index) => {
      for (let row = 0; block && row < BLOCK_ROWS; row++) {
        const number = index * BLOCK_ROWS + row + 1
        for (const column of block.columns(row)) keys.push((names[column] ??= columnIndexToName(column)) + number)
      }
    })
    return keys
  }

  getOwnPropertyDescriptor(_target: object, key: string | symbol): PropertyDescriptor | undefined {
    const value = typeof key === 'string' ? this.find(key) : undefined
    return value && { value, enumerable: true, configurable: true, writable: false }
  }

  readonly set = refuse
  readonly defineProperty = refuse
  readonly deleteProperty = refuse
  readonly preventExtensions = refuse

  private find(address: string): CellRecord | undefined {
    const place = placeOf(address)
    if (place < 0) return undefined
    const row = Math.floor(place / COLUMNS)
    return this.blocks[Math.floor(row / BLOCK_ROWS)]?.cell(row % BLOCK_ROWS, place % COLUMNS)
  }
}
