import { type AxisLayout, type RowView, startOf } from '../../session/render'
import { HEADINGS, type PrintedPage, type Span } from './print-pages'
import type { PrintedSheet } from './printed-sheet'
import type { CellModels, DistinctCells } from './repeated-cells'

/** A window onto the sheet that stands on a page: its cells, or rows and columns that all pages repeat. */
export interface PrintedPart {
  readonly rowSpan: Span
  readonly columnSpan: Span
  readonly views: readonly RowView[]
  /** Where it begins in the sheet. */
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  /** Where it stands in the printed area. */
  readonly left: number
  readonly top: number
  /** For a file, which cells are drawn after others. */
  readonly distinct?: DistinctCells | undefined
}

export interface PrintedParts {
  /** Where they begin on the paper. */
  readonly left: number
  readonly top: number
  /** Behind the last column, texts run on up to the margin. */
  readonly spare: number
  readonly parts: readonly PrintedPart[]
}

function boxOf(layout: AxisLayout, { start, end }: Span) {
  const from = startOf(layout, start)
  return { from, size: startOf(layout, end + 1) - from }
}

/** What stands where on a page. With `models`, pages are to be given in the order in which they are written. */
export function layOutParts(printed: PrintedSheet, page: PrintedPage, models?: CellModels): PrintedParts {
  const { layout, rows, columns, rowsOf, sheet } = printed
  const { printHeadings, horizontalCentered, verticalCentered, printGridLines = false } = sheet.printOptions ?? {}
  const headings = printHeadings ? HEADINGS : { width: 0, height: 0 }
  const down = [page.titleRows, page.rows].filter((span) => span !== undefined)
  const across = [page.titleColumns, page.columns].filter((span) => span !== undefined)
  let [width, height] = [headings.width, headings.height]
  const parts = down.flatMap((rowSpan): PrintedPart[] => {
    const own = boxOf(rows, rowSpan)
    const views = rowsOf(rowSpan)
    const top = height
    height += own.size
    width = headings.width
    return across.map((columnSpan) => {
      const { from: x, size } = boxOf(columns, columnSpan)
      const left = width
      width += size
      return { rowSpan, columnSpan, views, x, y: own.from, width: size, height: own.size, left, top }
    })
  })

  const { paper, margins, scale } = layout
  const room = paper.width - margins.left - margins.right
  const besides = horizontalCentered ? Math.max(0, (room - width * scale) / 2) : 0
  const above = verticalCentered ? Math.max(0, (paper.height - margins.top - margins.bottom - height * scale) / 2) : 0
  const [left, top] = [margins.left + besides, margins.top + above]
  return {
    left,
    top,
    spare: page.isLastColumn ? Math.max(0, (room - besides) / scale - width) : 0,
    parts: models
      ? parts.map((part) => {
          const place = { x: left / scale + part.left - part.x, y: top / scale + part.top - part.y }
          return { ...part, distinct: models(part.views, part, place, printGridLines) }
        })
      : parts,
  }
}
