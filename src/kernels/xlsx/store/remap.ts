import type { CellExtras } from './extras'
import { CellGrid, type RowBlock } from './grid'
import { type CellPage, copyPage, createPage, EMPTY, PAGE_ROWS } from './page'

/** Rows that stay together: `count` rows from `from` on stand at `to` afterwards. */
export interface RowStretch {
  readonly from: number
  readonly to: number
  readonly count: number
}

/**
 * A grid whose rows are those of another in a different order; what no stretch names is empty. Blocks that keep their
 * place are shared. With `left` and `right` only the cells of these columns move, and row formats stay.
 */
export function* mapRows(
  grid: CellGrid,
  owner: number,
  stretches: readonly RowStretch[],
  left = 0,
  right = Infinity,
): Generator<number, CellGrid> {
  const isWhole = left === 0 && right === Infinity
  const sorted = stretches.toSorted((one, other) => one.to - other.to)
  const last = sorted.reduce((end, { from, to, count }) => {
    const used = Math.min(count, grid.blocks.length * PAGE_ROWS - from)
    return used > 0 ? Math.max(end, to + used) : end
  }, 0)
  const length = Math.max(Math.ceil(last / PAGE_ROWS), isWhole ? 0 : grid.blocks.length)
  const blocks: (RowBlock | undefined)[] = []
  let first = 0
  for (let index = 0; index < length; index++) {
    if (index % 16 === 0) yield index / length
    const top = index * PAGE_ROWS
    while (first < sorted.length && sorted[first]!.to + sorted[first]!.count <= top) first++
    const parts = partsWithin(sorted, first, top)
    const old = grid.blocks[index]
    const stays = parts.length === 1 && parts[0]!.from === top && parts[0]!.count === PAGE_ROWS
    blocks.push(stays ? old : buildBlock(grid, owner, parts, top, old, left, right))
  }
  return new CellGrid(owner, grid.texts, blocks)
}

/** What the rows of one block are made of, from one of the sorted stretches on. */
function partsWithin(sorted: readonly RowStretch[], next: number, top: number): RowStretch[] {
  const parts: RowStretch[] = []
  for (; next < sorted.length && sorted[next]!.to < top + PAGE_ROWS; next++) {
    const { from, to, count } = sorted[next]!
    const first = Math.max(to, top)
    const end = Math.min(to + count, top + PAGE_ROWS)
    if (first < end) parts.push({ from: from + first - to, to: first, count: end - first })
  }
  return parts
}

function buildBlock(
  grid: CellGrid,
  owner: number,
  parts: readonly RowStretch[],
  top: number,
  old: RowBlock | undefined,
  left: number,
  right: number,
): RowBlock | undefined {
  const isWhole = left === 0 && right === Infinity
  const block: RowBlock = {
    owner,
    pages: isWhole ? [] : (old?.pages.slice() ?? []),
    rows: isWhole ? undefined : old?.rows,
    rowsOwner: isWhole ? owner : (old?.rowsOwner ?? owner),
  }
  if (!isWhole)
    for (let column = left; column <= right && column < block.pages.length; column++) block.pages[column] = undefined
  for (const part of parts) {
    // A part reaches over two of the old blocks at most.
    for (let from = part.from; from < part.from + part.count;) {
      const source = grid.blocks[from >>> 8]
      const start = from & 255
      const count = Math.min(PAGE_ROWS - start, part.from + part.count - from)
      const target = part.to + from - part.from - top
      if (source) copyRows(source, start, count, block, target, owner, left, right, isWhole)
      from += count
    }
  }
  return block.pages.some((page) => page) || block.rows ? block : undefined
}

function copyRows(
  source: RowBlock,
  start: number,
  count: number,
  block: RowBlock,
  target: number,
  owner: number,
  left: number,
  right: number,
  isWhole: boolean,
): void {
  if (isWhole && source.rows) {
    block.rows ??= new Uint32Array(PAGE_ROWS)
    block.rows.set(source.rows.subarray(start, start + count), target)
  }
  for (let column = left; column <= right && column < source.pages.length; column++) {
    const page = source.pages[column]
    if (!page || page.kinds.length <= start) continue
    while (block.pages.length < column) block.pages.push(undefined)
    copyCells(page, start, count, (block.pages[column] ??= createPage(owner, PAGE_ROWS)), target)
  }
}

function copyCells(page: CellPage, start: number, count: number, to: CellPage, target: number): void {
  const end = start + count
  to.kinds.set(page.kinds.subarray(start, end), target)
  to.numbers.set(page.numbers.subarray(start, end), target)
  if (page.styles) (to.styles ??= new Uint32Array(PAGE_ROWS)).set(page.styles.subarray(start, end), target)
  if (page.formulas) (to.formulas ??= new Int32Array(PAGE_ROWS)).set(page.formulas.subarray(start, end), target)
  if (page.texts) {
    const texts = (to.texts ??= [])
    for (let index = start; index < end && index < page.texts.length; index++) {
      if (page.texts[index] !== undefined) texts[target + index - start] = page.texts[index]
    }
  }
  page.extras?.forEach((extras: CellExtras, index) => {
    if (index >= start && index < end) (to.extras ??= new Map()).set(target + index - start, extras)
  })
}

/** What a row gets that takes the place of others in `arrangeRows`: its cells lose their content and keep their looks. */
export const EMPTIED = -1

/**
 * A grid in which the cells of some columns stand in other rows. `sources` gives for each row from `top` on the one from
 * which its cells come, or `EMPTIED`. It stops between blocks of rows.
 */
export function* arrangeRows(
  grid: CellGrid,
  owner: number,
  top: number,
  sources: Int32Array,
  left: number,
  right: number,
): Generator<number, CellGrid> {
  const blocks = grid.blocks.slice()
  const bottom = top + sources.length - 1
  for (let index = top >>> 8; index <= bottom >>> 8 && index < blocks.length; index++) {
    const old = blocks[index]
    const first = Math.max(top, index * PAGE_ROWS)
    const last = Math.min(bottom, index * PAGE_ROWS + PAGE_ROWS - 1)
    const block: RowBlock = {
      owner,
      pages: old?.pages.slice() ?? [],
      rows: old?.rows,
      rowsOwner: old?.rowsOwner ?? owner,
    }
    for (let column = left; column <= right; column++) {
      const page = arrangePage(grid, owner, top, sources, column, first, last)
      if (!page && column >= block.pages.length) continue
      while (block.pages.length < column) block.pages.push(undefined)
      block.pages[column] = page
    }
    blocks[index] = block
    yield (last - top) / sources.length
  }
  return new CellGrid(owner, grid.texts, blocks)
}

function arrangePage(
  grid: CellGrid,
  owner: number,
  top: number,
  sources: Int32Array,
  column: number,
  first: number,
  last: number,
): CellPage | undefined {
  const own = grid.pageAt(first, column)
  let isMoved = false
  for (let row = first; row <= last && !isMoved; row++) isMoved = sources[row - top] !== row
  if (!isMoved) return own
  const page = own ? copyPage(own, owner, PAGE_ROWS) : createPage(owner, PAGE_ROWS)
  for (let row = first; row <= last; row++) {
    const source = sources[row - top]!
    if (source === row) continue
    const index = row & 255
    const from = source === EMPTIED ? undefined : grid.pageAt(source, column)
    const at = source & 255
    const isThere = from !== undefined && at < from.kinds.length
    page.kinds[index] = isThere ? from.kinds[at]! : EMPTY
    page.numbers[index] = isThere ? from.numbers[at]! : 0
    const formula = isThere ? (from.formulas?.[at] ?? 0) : 0
    if (formula || page.formulas) (page.formulas ??= new Int32Array(PAGE_ROWS))[index] = formula
    const text = isThere ? from.texts?.[at] : undefined
    if (text !== undefined || page.texts) (page.texts ??= [])[index] = text
    const extras = isThere ? from.extras?.get(at) : undefined
    if (extras) (page.extras ??= new Map()).set(index, extras)
    else page.extras?.delete(index)
    if (source === EMPTIED) continue
    const style = isThere ? (from.styles?.[at] ?? 0) : 0
    if (style || page.styles) (page.styles ??= new Uint32Array(PAGE_ROWS))[index] = style
  }
  return page
}

/** A grid whose columns are those of another: `sources` gives for each column the old one, or −1 for an empty one. */
export function mapColumns(
  grid: CellGrid,
  owner: number,
  sourceOf: (column: number) => number,
  width: number,
): CellGrid {
  const blocks = grid.blocks.map((block): RowBlock | undefined => {
    if (!block) return undefined
    const pages: (CellPage | undefined)[] = []
    for (let column = 0; column < width; column++) {
      const source = sourceOf(column)
      pages.push(source >= 0 ? block.pages[source] : undefined)
    }
    while (pages.length && !pages.at(-1)) pages.pop()
    return { owner, pages, rows: block.rows, rowsOwner: block.rowsOwner }
  })
  return new CellGrid(owner, grid.texts, blocks)
}
