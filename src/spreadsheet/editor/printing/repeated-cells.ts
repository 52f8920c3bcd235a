import type { TextCopy } from '@/graphics/page-pdf/view'
import type { CellView, RowView } from '../../session/render'
import type { Span } from './print-pages'

/** Letters of which no two change places or join. */
const PLAIN = /^[\x20-\x7e\u00a0-\u024f\u2010-\u2026\u20ac]*$/
/** What draws more than a line of text in a box that is as high as its row. */
const SPECIAL =
  /overflow:visible|white-space|text-decoration|text-shadow|text-align:justify|direction|url\(|z-index|visibility/

const isSimple = ({ text, className, box, value, runs, fill, icon, rowSpan, columnSpan }: CellView) =>
  className === 'qrn-kit-xlsx-cell' &&
  !(value || runs || fill || icon || (rowSpan ?? 1) > 1 || (columnSpan ?? 1) > 1) &&
  PLAIN.test(text) &&
  !SPECIAL.test(box)

const sideOf = ({ box }: CellView): TextCopy['side'] =>
  box.includes('justify-content:flex-end') ? 'end' : box.includes('justify-content:center') ? 'middle' : 'start'

/** What a part of a page draws of its cells. */
export interface DistinctCells {
  /** Those with cells that aren't drawn after others, and one for each run of rows without any. */
  readonly rows: readonly RowView[]
  /** The names of cells after which others are drawn, by address. */
  readonly models: ReadonlyMap<string, string>
  /** The lines of the others, by the top of the row that holds them. */
  readonly copies: ReadonlyMap<number, readonly (readonly TextCopy[])[]>
}

/** Where a part of a page stands, in pixels of the sheet, less where its cells say that they are. */
export interface PartPlace {
  readonly x: number
  readonly y: number
}

/** What of the sheet a part shows. */
export interface PartSpans {
  readonly rowSpan: Span
  readonly columnSpan: Span
}

/** All pages of one file. */
export type CellModels = (
  /** Above the part those, too, whose merged cells reach into it. */
  rows: readonly RowView[],
  spans: PartSpans,
  place: PartPlace,
  /** Whether rows draw something without cells. */
  hasLines?: boolean,
) => DistinctCells

/**
 * Most cells of a column differ by their text only, on all pages. A file needs one of them to know how all are drawn.
 * Parts of pages are to be given in the order in which they are written.
 */
export function createCellModels(): CellModels {
  const known = new Map<string, { readonly name: string; readonly top: number }>()
  return (rows, { rowSpan, columnSpan }, { x, y }, hasLines = false) => {
    const models = new Map<string, string>()
    const copies = new Map<number, (readonly TextCopy[])[]>()
    const first = rows.findIndex(({ row }) => row >= rowSpan.start)
    const last = rows.length - 1
    const shown: RowView[] = []
    for (const [index, row] of rows.entries()) {
      const own: TextCopy[] = []
      // Edges of the paper cut off a line of the outer rows.
      const edge = `${index === first} ${index === last}`
      const top = row.top + y
      const cells = row.cells.filter((cell) => {
        if (!isSimple(cell)) return true
        // Simple ones don't reach into other rows and columns.
        if (row.row < rowSpan.start || cell.column < columnSpan.start || cell.column > columnSpan.end) return false
        const look = `${x.toFixed(2)} ${cell.column} ${row.height} ${edge} ${cell.text.trim() !== ''} ${cell.box}`
        const model = known.get(look)
        if (model) {
          own.push({ of: model.name, text: cell.text, down: top - model.top, side: sideOf(cell) })
          return false
        }
        // Pages draw repeated cells again, where other cells may follow them.
        const name = `${known.size} ${cell.address}`
        known.set(look, { name, top })
        models.set(cell.address, name)
        return true
      })
      const before = shown.at(-1)
      const joins = cells.length === 0 && before?.cells.length === 0 && !hasLines
      if (!joins) shown.push({ ...row, cells })
      const holder = joins ? before : row
      if (own.length > 0) copies.set(holder.top, [...(copies.get(holder.top) ?? []), own])
    }
    return { rows: shown, models, copies }
  }
}
