import type { Area } from './area'

export interface SheetArea extends Area {
  /** The sheet's key. */
  readonly sheet: number
}

/**
 * Cells whose content changed since the last calculation. Cells that were written one after another down a column,
 * along a row or row by row take one entry.
 */
export class DirtyCells {
  private areas: { sheet: number; top: number; left: number; bottom: number; right: number }[] = []

  get isEmpty(): boolean {
    return this.areas.length === 0
  }

  add(sheet: number, row: number, column: number): void {
    const last = this.areas.at(-1)
    if (last?.sheet === sheet) {
      if (last.left === column && last.right === column && row >= last.top && row <= last.bottom + 1) {
        last.bottom = Math.max(last.bottom, row)
        return
      }
      if (last.top === row && last.bottom === row && column >= last.left && column <= last.right + 1) {
        last.right = Math.max(last.right, column)
        return
      }
    }
    this.joinLast()
    this.areas.push({ sheet, top: row, left: column, bottom: row, right: column })
  }

  addArea(sheet: number, { top, left, bottom, right }: Area): void {
    this.areas.push({ sheet, top, left, bottom, right })
  }

  /** Makes one area of two rows that lie below each other, as when a range is written row by row. */
  private joinLast(): void {
    const last = this.areas.at(-1)
    const before = this.areas.at(-2)
    const isBelow =
      last &&
      before?.sheet === last.sheet &&
      before.left === last.left &&
      before.right === last.right &&
      before.bottom + 1 === last.top
    if (!isBelow) return
    before.bottom = last.bottom
    this.areas.pop()
  }

  /** Hands out the cells and forgets them. */
  take(): readonly SheetArea[] {
    this.joinLast()
    const { areas } = this
    this.areas = []
    return areas
  }
}
