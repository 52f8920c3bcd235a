import type { TextCopy } from '@/graphics/page-pdf/view'
import type { CellView, RowView } from '../../session/render'
import type { Span } from './print-pages'

/** Letters of which no two change places or join. */
const PLAIN = /^[\x20-\x7e\u00a0-\u024f\u2010-\u2026\u20ac]*$/
/** What draws more than a line of text in a box that is as high as its row. */
const SPECIAL = /overflow:visible|white-space|text-decoration|text-shadow|text-align:justify|url\(|z-index/

const isSimple = ({ text, className, box, value, runs, fill, icon, rowSpan, columnSpan }: CellView) =>
  className === 'qrn-kit-xlsx-cell' &&
  !(value || runs || fill || icon || (rowSpan ?? 1) > 1 || (columnSpan ?? 1) > 1) &&
  PLAIN.test(text) &&
  !SPECIAL.test(box)

const sideOf = ({ box }: CellView): TextCopy['side'] =>
  box.includes('justify-content:flex-end') ? 'end' : box.includes('justify-content:center') ? 'middle' : 'start'

export interface DistinctCells {
  /** With only the first of the cells that look alike in each column. */
  readonly rows: readonly RowView[]
  /** The addresses of those. */
  readonly models: ReadonlySet<string>
  /** The others, by the top of their row. */
  readonly copies: ReadonlyMap<number, readonly TextCopy[]>
}

/** Most cells of a column differ by their text only. A file needs one of them to know how all are drawn. */
export function distinctCells(rows: readonly RowView[], { start, end }: Span): DistinctCells {
  const models = new Set<string>()
  const copies = new Map<number, TextCopy[]>()
  const known = new Map<string, { readonly address: string; readonly top: number }>()
  const last = rows.length - 1
  const shown = rows.map((row, index) => {
    // Edges of the paper cut off a line of the outer rows.
    if (index === 0 || index === last) return row
    const own: TextCopy[] = []
    const cells = row.cells.filter((cell) => {
      if (cell.column < start || cell.column > end || !isSimple(cell)) return true
      const look = `${cell.column} ${row.height} ${cell.text !== ''} ${cell.box}`
      const first = known.get(look)
      if (first) {
        own.push({ of: first.address, text: cell.text, down: row.top - first.top, side: sideOf(cell) })
        return false
      }
      known.set(look, { address: cell.address, top: row.top })
      models.add(cell.address)
      return true
    })
    if (own.length > 0) copies.set(row.top, own)
    return { ...row, cells }
  })
  return { rows: shown, models, copies }
}
