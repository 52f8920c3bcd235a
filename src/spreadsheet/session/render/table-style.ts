import { type AxisLayout, sizeOf } from './axis-layout'
import { type CellBorder, type CellRange, parseRangeAddress, type TableRecord, type WorkbookTheme } from '../model'

/** What a table adds to a cell that has no look of its own. */
export interface TableLook {
  readonly fill?: string
  readonly color?: string
  readonly bold?: boolean
  readonly top?: CellBorder
  readonly bottom?: CellBorder
  readonly left?: CellBorder
  readonly right?: CellBorder
}

/** Plain text, whose colour is `plain`, takes the table's. */
export const textColorOn = (look: TableLook | undefined, own: string | undefined, plain: string | undefined) =>
  (look?.color && own === plain ? look.color : own) ?? look?.color ?? plain

/** A table, or a pivot table. */
export interface PlacedTable {
  readonly range: CellRange
  /** What it gives to one of its cells. */
  lookAt(row: number, column: number): TableLook
}

interface TablePalette {
  readonly header: TableLook
  readonly totals: TableLook
  readonly body: TableLook
  readonly band: TableLook
  /** Line around the table, and between its rows where the style has one. */
  readonly edge?: CellBorder
  readonly rowLine?: CellBorder
}

/** A built-in style uses one of them, by its number. */
const ACCENTS = ['dark1', 'accent1', 'accent2', 'accent3', 'accent4', 'accent5', 'accent6'] as const

export const accentOf = (styleNumber: number, theme: WorkbookTheme): string =>
  theme.colors[ACCENTS[(styleNumber - 1) % ACCENTS.length]!]

/** A colour with so much white in it. */
export function lighter(color: string, share: number): string {
  const channels = [1, 3, 5].map((start) => Number.parseInt(color.slice(start, start + 2), 16))
  return `#${channels
    .map((value) =>
      Math.round(value + (255 - value) * share)
        .toString(16)
        .padStart(2, '0'),
    )
    .join('')}`
}

/** The colours of the format's built-in table styles: seven to a kind, one for each accent of the theme. */
function paletteOf(name: string | undefined, theme: WorkbookTheme): TablePalette {
  const match = /^TableStyle(Light|Medium|Dark)(\d+)$/i.exec(name ?? '')
  if (name === undefined || !match) return { header: {}, totals: {}, body: {}, band: {} }
  const kind = match[1]!.toLowerCase()
  const number = Number(match[2]) - 1
  const accent = accentOf(number + 1, theme)
  const series = kind === 'dark' ? 3 : Math.floor(number / 7)
  const thin = { style: 'thin', color: accent }
  const pale = { fill: lighter(accent, number % 7 ? 0.8 : 0.85) }
  const onAccent = { fill: accent, color: theme.colors.light1, bold: true }
  const totals = { bold: true, top: { style: 'double', color: accent } }
  if (kind === 'light') {
    const body = {}
    if (series === 0) {
      const header = { bold: true, bottom: thin }
      return { header, totals: { bold: true, top: thin }, body, band: pale, edge: thin }
    }
    if (series === 1) return { header: onAccent, totals, body, band: {}, edge: thin, rowLine: thin }
    const header = { bold: true, bottom: { style: 'medium', color: accent } }
    return { header, totals, body, band: pale, edge: thin, rowLine: thin }
  }
  if (series === 0) {
    const line = { style: 'thin', color: lighter(accent, 0.4) }
    return { header: onAccent, totals, body: {}, band: pale, edge: line, rowLine: line }
  }
  const white = { style: 'thin', color: theme.colors.light1 }
  const band = { fill: lighter(accent, 0.6) }
  if (series === 3) {
    const body = { fill: accent, color: theme.colors.light1 }
    const header = { fill: theme.colors.dark1, color: theme.colors.light1, bold: true }
    return { header, totals: header, body, band: { fill: lighter(accent, 0.25), color: theme.colors.light1 } }
  }
  return { header: onAccent, totals: onAccent, body: pale, band, rowLine: white }
}

export const placeTables = (
  tables: readonly TableRecord[],
  theme: WorkbookTheme,
  rows: AxisLayout,
): readonly PlacedTable[] =>
  tables.map((table) => {
    const range = parseRangeAddress(table.range)
    const palette = paletteOf(table.style.name, theme)
    const isStriped = stripes(rows, table.headerRow ? range.start.row + 1 : range.start.row)
    return { range, lookAt: (row, column) => tableLookAt(table, range, palette, isStriped, row, column) }
  })

/** Every other one of the shown rows from `first` on, so that a filter leaves the stripes even. */
function stripes(rows: AxisLayout, first: number): (row: number) => boolean {
  let [at, isOdd] = [first, false]
  return (row) => {
    while (at < row) isOdd = isOdd !== sizeOf(rows, at++) > 0
    while (at > row) isOdd = isOdd !== sizeOf(rows, --at) > 0
    return !isOdd
  }
}

function tableLookAt(
  table: TableRecord,
  range: CellRange,
  palette: TablePalette,
  isStriped: (row: number) => boolean,
  row: number,
  column: number,
): TableLook {
  const { start, end } = range
  const firstRow = table.headerRow ? start.row + 1 : start.row
  const lastRow = table.totalsRow ? end.row - 1 : end.row
  const { showRowStripes = true, showFirstColumn, showLastColumn } = table.style
  const { edge, rowLine } = palette
  const part =
    row < firstRow
      ? palette.header
      : row > lastRow
        ? palette.totals
        : showRowStripes && isStriped(row)
          ? { ...palette.body, ...palette.band }
          : palette.body
  const isStrong = (showFirstColumn && column === start.column) || (showLastColumn && column === end.column)
  return {
    ...(rowLine && row > start.row && row <= lastRow ? { top: rowLine } : {}),
    ...(edge && row === start.row ? { top: edge } : {}),
    ...(edge && row === end.row ? { bottom: edge } : {}),
    ...(edge && column === start.column ? { left: edge } : {}),
    ...(edge && column === end.column ? { right: edge } : {}),
    ...part,
    ...(isStrong ? { bold: true } : {}),
  }
}
