import {
  columnPixels,
  DEFAULT_COLUMN_PIXELS,
  DEFAULT_ROW_PIXELS,
  type ObjectAnchor,
  rowPixels,
} from '@/spreadsheet/session/model'
import { charactersFromFileWidth } from '../package/read/sheet-settings'
import { LAST_COLUMN, LAST_ROW, type RowFormatTable, type Sheet } from '../store'

/** A place over the cells: the cell, and pixels from its upper left corner. */
export interface GridPoint {
  readonly row: number
  readonly column: number
  readonly x: number
  readonly y: number
}

/** Sizes of a sheet's rows and columns as the grid draws them. */
export class SheetGeometry {
  constructor(
    private readonly sheet: Sheet,
    private readonly rowFormats: RowFormatTable,
    /** Points of rows that have no height of their own; undefined for the usual one. */
    private readonly neededHeight?: (row: number) => number | undefined,
  ) {}

  columnWidth(column: number): number {
    const format = this.sheet.columns.find(({ first, last }) => column >= first && column <= last)
    if (format?.hidden) return 0
    if (format?.width !== undefined) return columnPixels(charactersFromFileWidth(format.width))
    const usual = this.sheet.settings.defaultColumnWidth
    return usual === undefined ? DEFAULT_COLUMN_PIXELS : columnPixels(usual)
  }

  rowHeight(row: number): number {
    const { hidden, filtered, height: own } = this.rowFormats.get(this.sheet.cells.rowFormat(row))
    if (hidden || filtered) return 0
    const height = own ?? this.neededHeight?.(row)
    if (height !== undefined) return rowPixels(height)
    const usual = this.sheet.settings.defaultRowHeight
    return usual === undefined ? DEFAULT_ROW_PIXELS : rowPixels(usual)
  }

  /** The frame between two places. */
  frame(from: GridPoint, to: GridPoint): ObjectAnchor {
    let width = to.x - from.x
    for (let column = from.column; column < to.column; column++) width += this.columnWidth(column)
    let height = to.y - from.y
    for (let row = from.row; row < to.row; row++) height += this.rowHeight(row)
    return anchorOf(from, Math.max(0, width), Math.max(0, height))
  }

  /**
   * Where a frame begins. Other programs cut what is further from its cell than this is wide or high, but an object stays
   * with a hidden cell until that is shown again.
   */
  start({ row, column, offsetX = 0, offsetY = 0 }: ObjectAnchor): GridPoint {
    const seen = this.walk(row, column, offsetX, offsetY)
    return {
      ...(this.columnWidth(column) ? { column: seen.column, x: seen.x } : { column, x: offsetX }),
      ...(this.rowHeight(row) ? { row: seen.row, y: seen.y } : { row, y: offsetY }),
    }
  }

  /** Where a frame ends. */
  end({ row, column, offsetX = 0, offsetY = 0, width, height }: ObjectAnchor): GridPoint {
    return this.walk(row, column, offsetX + width, offsetY + height)
  }

  /** The place so many pixels right of and below a cell's corner. */
  walk(row: number, column: number, right: number, down: number): GridPoint {
    let x = right
    let endColumn = column
    while (endColumn < LAST_COLUMN && x >= this.columnWidth(endColumn) && x > 0) x -= this.columnWidth(endColumn++)
    let y = down
    let endRow = row
    while (endRow < LAST_ROW && y >= this.rowHeight(endRow) && y > 0) y -= this.rowHeight(endRow++)
    return { row: endRow, column: endColumn, x, y }
  }
}

export function anchorOf({ row, column, x, y }: GridPoint, width: number, height: number): ObjectAnchor {
  const round = (value: number) => Math.round(value * 100) / 100
  return {
    row,
    column,
    ...(x ? { offsetX: round(x) } : {}),
    ...(y ? { offsetY: round(y) } : {}),
    width: round(width),
    height: round(height),
  }
}
