/*
 * Builds an HTML table whose columns share the width in percent and whose merged cells become
 * spans. `paintTable` makes the columns and rows, lets `renderCell` fill each visible cell, and
 * then corrects the whole table for its outer borders. Border widths come from `borderWidth`
 * throughout, so padding, diagonals and outer margins agree on which lines exist and how thick
 * they are. Tables from right to left swap the left and right borders, because CSS borders name
 * physical sides.
 */
import {
  type PptxCellBorder,
  type PptxTable,
  type PptxTableCell,
  type PptxTableElement,
  STYLED_TABLE_PARTS,
} from '../../model'
import { isPainted } from '../paint/colors'
import { cssBorderStyle } from '../paint/dashes'
import { createNode, px, rounded, setFacts, setStyles } from '../nodes'
import { renderParagraphs } from '../text/paragraph'
import type { SlideContext } from '../rendering'
import { cssFill } from '../paint/shape-layer'
import { DEFAULT_PADDING, directionStyles } from '../text/text-body'

/**
 * The order is that of the CSS `padding` shorthand, and `renderCell` relies on it.
 */
const EDGES = ['top', 'right', 'bottom', 'left'] as const

/** Shares of the whole in percent; lines without a size get none. */
export function percentTrackSizes(sizes: readonly number[]): (string | undefined)[] {
  // Negative, infinite and NaN sizes count as 0: `[100, 300, 0]` gives 25%, 75% and undefined.
  const kept = sizes.map((size) => (Number.isFinite(size) && size > 0 ? size : 0))
  const largest = Math.max(...kept, 0)
  // Huge sizes can add up to Infinity, which would make every share 0. Dividing by the largest
  // first avoids this: two of 1e308 become 1 and 1, so 50% each.
  const shares = Number.isFinite(kept.reduce((sum, size) => sum + size, 0)) ? kept : kept.map((size) => size / largest)
  const total = shares.reduce((sum, size) => sum + size, 0)
  return shares.map((share) => (share > 0 ? `${rounded((share / total) * 100)}%` : undefined))
}

/**
 * A border without a colour is black and one without a width is 1 px wide; a missing or unpainted
 * border has width 0.
 */
const borderWidth = (border: PptxCellBorder | undefined): number =>
  border && isPainted(border.color ?? '#000') ? (border.width ?? 1) : 0

function diagonal(border: PptxCellBorder | undefined, corner: string): string | undefined {
  if (!border || borderWidth(border) === 0) return undefined
  const half = borderWidth(border) / 2
  // Two stops at the same place make a hard edge. A 4 px line runs from 2 px before the middle to
  // 2 px after it, with transparency on both sides.
  const [before, after] = [`calc(50% - ${px(half)})`, `calc(50% + ${px(half)})`]
  const { color = '#000' } = border
  return `linear-gradient(${corner}, transparent ${before}, ${color} ${before}, ${color} ${after}, transparent ${after})`
}

/**
 * What lies behind the lines of a table whose cells are all filled. Enlarged cells don't meet exactly, and without it
 * a dark slide would show through light lines.
 */
function colorBehindLines(rows: PptxTable['rows']): string | undefined {
  const cells = rows.flatMap((row) => row.cells.filter(({ merged }) => !merged))
  // Only opaque six-digit colours qualify; one cell with a gradient, another notation or no fill
  // rules the colour out for the whole table.
  if (!cells.every(({ fill, fillGradient }) => !fillGradient && /^#[\da-f]{6}$/i.test(fill ?? ''))) return undefined
  const borders = cells.flatMap((cell) => EDGES.map((edge) => cell.borders?.[edge]))
  const colors = new Set(borders.filter((one) => borderWidth(one) > 0).map((one) => one!.color ?? '#000'))
  // Lines of several colours have no single colour to put behind them, and a table without lines
  // needs none.
  return colors.size === 1 ? [...colors][0] : undefined
}

/** Draws a table. Each visible cell is one `td`, in the order of the rows. */
export function paintTable(context: SlideContext, node: HTMLElement, element: PptxTableElement): HTMLTableElement {
  const { document } = context
  const table = createNode(document, 'table', 'table-grid')
  const flags = [...STYLED_TABLE_PARTS, 'rightToLeft'] as const
  setFacts(table, {
    tableStyleId: element.tableStyleId,
    ...Object.fromEntries(flags.map((one) => [one, element[one]])),
  })
  if (element.rightToLeft) table.dir = 'rtl'
  const columns = document.createElement('colgroup')
  // A column without a size still gets its `col`, so the later ones keep their places.
  for (const width of percentTrackSizes(element.colWidths)) {
    const column = document.createElement('col')
    if (width) column.style.width = width
    columns.append(column)
  }
  const body = document.createElement('tbody')
  element.rows.forEach((row, rowIndex) => {
    const line = document.createElement('tr')
    if (row.height > 0) line.style.height = px(row.height)
    row.cells.forEach((cell, columnIndex) => {
      // Merged cells are skipped but still counted in `columnIndex`, which `renderCell` uses to
      // look up the column widths.
      if (!cell.merged) line.append(renderCell(context, element, cell, rowIndex, columnIndex))
    })
    body.append(line)
  })
  table.append(columns, body)
  setStyles(table, { 'background-color': colorBehindLines(element.rows) })
  placeOuterBorders(table, element)
  node.append(table)
  return table
}

/** The outer borders lie half outside of the frame; browsers would put them inside. */
function placeOuterBorders(table: HTMLTableElement, { rows, rightToLeft }: PptxTable): void {
  // The last visible cell holds the right border even when it spans several columns and the
  // entries after it are merged.
  const [first, last] = [rows[0]?.cells[0], rows[0]?.cells.findLast(({ merged }) => !merged)]
  const half = (cell: PptxTableCell | undefined, edge: (typeof EDGES)[number]) => borderWidth(cell?.borders?.[edge]) / 2
  const [top, start, end] = [half(first, 'top'), half(first, 'left'), half(last, 'right')]
  const [left, right] = rightToLeft ? [end, start] : [start, end]
  if (top + left + right === 0) return
  // Borders of 2 px on top, 4 px left and 2 px right give margins of -1 px and -2 px and a width
  // of 100% plus 3 px.
  setStyles(table, { 'margin-top': px(-top), 'margin-left': px(-left), width: `calc(100% + ${px(left + right)})` })
}

const total = (sizes: readonly number[]) => sizes.reduce((sum, size) => sum + size, 0)

function renderCell(
  context: SlideContext,
  { colWidths, rows, rightToLeft }: PptxTable,
  cell: PptxTableCell,
  row: number,
  column: number,
): HTMLTableCellElement {
  const { rowSpan = 1, colSpan = 1, verticalAlign } = cell
  const { left, right } = cell.borders ?? {}
  const borders = rightToLeft ? { ...cell.borders, left: right, right: left } : (cell.borders ?? {})
  const node = context.document.createElement('td')
  if (rowSpan > 1) node.rowSpan = rowSpan
  if (colSpan > 1) node.colSpan = colSpan
  const padding = { ...DEFAULT_PADDING, ...cell.padding }
  // A cell's fill stretches over all the columns and rows it spans, so their sizes are added up. A
  // span that reaches past the table counts only what exists.
  const size = {
    width: total(colWidths.slice(column, column + colSpan)),
    height: total(rows.slice(row, row + rowSpan).map(({ height }) => height)),
  }
  const fill = cssFill(cell, size)
  // The first background layer lies on top, so the diagonals cover a gradient fill. In CSS, the
  // middle line of a gradient `to top right` runs through the other two corners, which draws the
  // line that falls from the top left.
  const layers = [
    diagonal(borders.diagonalDown, 'to top right'),
    diagonal(borders.diagonalUp, 'to bottom right'),
    fill?.includes('gradient(') ? fill : undefined,
  ].filter((layer) => layer !== undefined)
  // With a padding of 8 px and a border of 4 px, 6 px remain. A border thicker than twice the
  // padding leaves 0, since CSS allows no negative padding.
  setStyles(node, {
    // Neighbours share their borders: half of each lies in the cell.
    padding: EDGES.map((edge) => px(Math.max(0, padding[edge] - borderWidth(borders[edge]) / 2))).join(' '),
    'vertical-align': { ctr: 'middle', mid: 'middle', b: 'bottom' }[verticalAlign as string] ?? 'top',
    'background-color': fill?.includes('gradient(') ? undefined : fill,
    'background-image': layers.length > 0 ? layers.join(', ') : undefined,
  })
  for (const edge of EDGES) {
    const border = borders[edge]
    const width = borderWidth(border)
    if (width > 0)
      node.style.setProperty(
        `border-${edge}`,
        `${px(width)} ${cssBorderStyle(border!.dash)} ${border!.color ?? '#000'}`,
      )
  }
  setFacts(node, { row, column, anchorCenter: cell.anchorCenter })
  const content = createNode(context.document, 'div', 'cell-text', directionStyles(cell.textDirection))
  if (cell.anchorCenter) content.classList.add('is-centred')
  // Text would inherit the direction of a table from right to left, so cells that aren't `rtl`
  // themselves are set back to `ltr`.
  if (cell.rtl) content.dir = 'rtl'
  else if (rightToLeft) content.dir = 'ltr'
  setFacts(content, { tableCellContent: true })
  renderParagraphs(context, content, cell.text)
  node.append(content)
  return node
}
