import type { CellExtras } from './extras'
import { CellGrid, type RowBlock } from './grid'
import { type CellPage, createPage, PAGE_ROWS } from './page'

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
export function mapRows(
  grid: CellGrid,
  owner: number,
  stretches: readonly RowStretch[],
  left = 0,
  right = Infinity,
): CellGrid {
  const isWhole = left === 0 && right === Infinity
  const sorted = stretches.toSorted((one, other) => one.to - other.to)
  const last = sorted.reduce((end, { from, to, count }) => {
    const used = Math.min(count, grid.blocks.length * PAGE_ROWS - from)
    return used > 0 ? Math.max(end, to + used) : end
  }, 0)
  const length = Math.max(Math.ceil(last / PAGE_ROWS), isWhole ? 0 : grid.blocks.length)
  const blocks: (RowBlock | undefined)[] = []
  for (let index = 0; index < length; index++) {
    const top = index * PAGE_ROWS
    const parts = partsWithin(sorted, top)
    const old = grid.blocks[index]
    const stays = parts.length === 1 && parts[0]!.from === top && parts[0]!.count === PAGE_ROWS
    blocks.push(stays ? old : buildBlock(grid, owner, parts, top, old, left, right))
  }
  return new CellGrid(owner, grid.texts, blocks)
}

/** What the rows of one block are made of. */
function partsWithin(stretches: readonly RowStretch[], top: number): RowStretch[] {
  const parts: RowStretch[] = []
  for (const { from, to, count } of stretches) {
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
