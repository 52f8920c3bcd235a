import type { SheetArea } from '../../store'

/** The cell waits for its calculation. */
export const WAITING = 1
/** It waits for others; reading it again closes a circle. */
export const VISITING = 2
/** An array formula elsewhere fills it and waits. */
export const FILLED = 3
/** It stands in a circle that is calculated round by round: its present value is read. */
export const ROUND = 4

/** A small number for each cell that takes part in a calculation; 0 for all others. */
export class CellMarks {
  private readonly sheets: (Uint8Array | undefined)[][][] = []
  /** Cells with a mark. */
  count = 0

  get(sheet: number, row: number, column: number): number {
    return this.sheets[sheet]?.[row >>> 8]?.[column]?.[row & 255] ?? 0
  }

  set(sheet: number, row: number, column: number, mark: number): void {
    const page = this.page(sheet, row >>> 8, column)
    const index = row & 255
    this.count += Number(mark > 0) - Number(page[index]! > 0)
    page[index] = mark
  }

  /** Marks the cells of a column that have no mark and aren't `left out`, and tells of each stretch of them. */
  fill(
    sheet: number,
    column: number,
    from: number,
    to: number,
    mark: number,
    isLeftOut: (row: number) => boolean,
    visit: (first: number, last: number) => void,
  ): void {
    let start = -1
    for (let block = from >>> 8; block <= to >>> 8; block++) {
      const page = this.page(sheet, block, column)
      const top = block * 256
      for (let row = Math.max(from, top); row <= Math.min(to, top + 255); row++) {
        if (page[row - top] === 0 && !isLeftOut(row)) {
          page[row - top] = mark
          this.count++
          if (start < 0) start = row
        } else if (start >= 0) {
          visit(start, row - 1)
          start = -1
        }
      }
    }
    if (start >= 0) visit(start, to)
  }

  private page(sheet: number, block: number, column: number): Uint8Array {
    const blocks = (this.sheets[sheet] ??= [])
    while (blocks.length <= block) blocks.push([])
    const pages = blocks[block]!
    while (pages.length <= column) pages.push(undefined)
    return (pages[column] ??= new Uint8Array(256))
  }

  /** Visits the marked cells of an area by blocks of rows, in them by columns. Stops when `visit` gives true. */
  some(
    { sheet, top, left, bottom, right }: SheetArea,
    visit: (row: number, column: number, mark: number) => boolean | void,
  ): boolean {
    const blocks = this.count > 0 ? this.sheets[sheet] : undefined
    if (!blocks) return false
    for (let block = top >>> 8; block <= Math.min(bottom >>> 8, blocks.length - 1); block++) {
      const pages = blocks[block]!
      const from = Math.max(0, top - block * 256)
      const to = Math.min(255, bottom - block * 256)
      for (let column = left; column <= Math.min(right, pages.length - 1); column++) {
        const page = pages[column]
        if (!page) continue
        for (let index = from; index <= to; index++) {
          const mark = page[index]!
          if (mark && visit(block * 256 + index, column, mark)) return true
        }
      }
    }
    return false
  }
}
