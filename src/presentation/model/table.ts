import type { Inheriting, PptxGradient } from './paint'
import type { PptxPadding, PptxParagraph } from './text'

/** What a table's style may paint otherwise, where the table asks for it. */
export const STYLED_TABLE_PARTS = [
  'firstRow',
  'lastRow',
  'firstColumn',
  'lastColumn',
  'bandedRows',
  'bandedColumns',
] as const

export interface PptxCellBorder {
  readonly color?: string
  readonly width?: number
  readonly dash?: string
}

export type PptxCellEdge = 'left' | 'top' | 'right' | 'bottom' | 'diagonalDown' | 'diagonalUp'

/** Fill, borders and text look are effective: the table's style is applied. */
export interface PptxTableCell extends Inheriting {
  readonly text: readonly PptxParagraph[]
  readonly rowSpan?: number
  readonly colSpan?: number
  /** Covered by a merged cell to its left or above. */
  readonly merged?: boolean
  readonly hMerge?: boolean
  readonly vMerge?: boolean
  readonly padding?: PptxPadding
  readonly fill?: string
  readonly fillGradient?: PptxGradient
  readonly verticalAlign?: 't' | 'ctr' | 'mid' | 'b'
  readonly anchorCenter?: boolean
  readonly textDirection?: string
  readonly horizontalOverflow?: string
  readonly verticalOverflow?: string
  readonly rtl?: boolean
  readonly borders?: Readonly<Partial<Record<PptxCellEdge, PptxCellBorder>>>
}

export interface PptxTableRow {
  readonly height: number
  /** One for each column, covered ones included. */
  readonly cells: readonly PptxTableCell[]
}

export interface PptxTableFlags {
  readonly firstRow?: boolean
  readonly lastRow?: boolean
  readonly firstColumn?: boolean
  readonly lastColumn?: boolean
  readonly bandedRows?: boolean
  readonly bandedColumns?: boolean
  /** The first column stands on the right, and what cells have on their left is drawn there. */
  readonly rightToLeft?: boolean
}

export interface PptxTable extends PptxTableFlags {
  readonly rows: readonly PptxTableRow[]
  readonly colWidths: readonly number[]
  /** A GUID in braces. */
  readonly tableStyleId?: string
}
