import { type CellStyle, estimateCellTextHeight } from '@/spreadsheet/session/model'
import { SheetGeometry } from '../objects/sheet-geometry'
import { contains, PAGE_ROWS, pageValue, type RowBlock, type Sheet, type Workbook } from '../store'

/**
 * The heights that rows need for wrapped texts and large fonts. Other programs find them by themselves, but not on
 * sheets whose usual height was set by hand, such as new ones.
 */
export class NeededHeights {
  /** Rows that got a height, which may be another when columns change. */
  count = 0
  private readonly geometry: SheetGeometry
  private readonly known = new Map<number, number | undefined>()
  /** By number of the style: null for those that take no more than the usual height. */
  private readonly looks: (CellStyle | null | undefined)[] = []

  constructor(
    private readonly workbook: Workbook,
    private readonly sheet: Sheet,
  ) {
    this.geometry = new SheetGeometry(sheet, workbook.rowFormats)
  }

  /** Points; undefined when the usual height is enough. */
  height({ pages }: RowBlock, index: number, row: number): number | undefined {
    let height = 0
    pages.forEach((page, column) => {
      const style = page?.styles?.[index]
      const look = style && this.look(style - 1)
      if (!page || !look) return
      const merge = this.sheet.merges.find((area) => contains(area, row, column))
      if (merge && (look.wrapText || merge.bottom > merge.top)) return
      height = Math.max(height, lineHeight(look))
      const value = pageValue(page, index, this.workbook.texts)
      if (!look.wrapText || typeof value !== 'string') return
      const lines = estimateCellTextHeight(value, look, this.geometry.columnWidth(column))
      if (lines > estimateCellTextHeight('', look, 0)) height = Math.max(height, lines)
    })
    // Lines of the usual font may be a little higher than rows.
    if (height <= (this.sheet.settings.defaultRowHeight ?? 21) + 1.5) return undefined
    this.count++
    return Math.round(height * 4) / 4
  }

  /** The same for any row of the sheet. */
  heightOf(row: number): number | undefined {
    const block = this.sheet.cells.blocks[row >>> 8]
    if (!block) return undefined
    if (!this.known.has(row)) this.known.set(row, this.height(block, row & 255, row))
    return this.known.get(row)
  }

  private look(index: number): CellStyle | null {
    let look = this.looks[index]
    if (look === undefined) {
      const style = this.workbook.styles.get(index)
      const usual = this.workbook.styles.get(0).font?.size ?? 12
      look = style.wrapText || (style.font?.size ?? 12) > usual ? style : null
      this.looks[index] = look
    }
    return look
  }
}

/** Points that one line takes, as the grid measures it. */
const lineHeight = ({ font }: CellStyle) => Math.ceil((((font?.size ?? 12) * 4) / 3) * 1.22 + 2) * 0.75

/** Whether rows without a height keep the usual one, whatever they hold. `text` is that of the sheet's part. */
export const keepsUsualHeight = (text: string): boolean =>
  /<(?:\w+:)?sheetFormatPr\s[^>]*customHeight\s*=\s*["'](?:1|true)/.test(text)

/** The sizes that a sheet's rows and columns have in its file. `text` is that of the sheet's part. */
export function writtenGeometry(workbook: Workbook, sheet: Sheet, text: string): SheetGeometry {
  const heights = keepsUsualHeight(text) ? new NeededHeights(workbook, sheet) : undefined
  return new SheetGeometry(sheet, workbook.rowFormats, heights && ((row) => heights.heightOf(row)))
}

/**
 * After reading: rows whose height is exactly what this editor writes for their texts have none of their own. The grid
 * measures them, so that they are as high as before saving.
 */
export function forgetNeededHeights(workbook: Workbook, sheet: Sheet): void {
  const heights = new NeededHeights(workbook, sheet)
  for (const [number, block] of sheet.cells.blocks.entries()) {
    block?.rows?.forEach((rowFormat, index) => {
      const { height, ...format } = workbook.rowFormats.get(rowFormat)
      if (height === undefined || format.customHeight) return
      const row = number * PAGE_ROWS + index
      if (height === heights.height(block, index, row)) sheet.cells.setRowFormat(row, workbook.rowFormats.add(format))
    })
  }
}
