import type { CellRange } from './address'
import type { CellBorder, CellStyle } from './cell-style'
import type { TableStyle } from './sheet-objects'
import type { WorkbookTheme } from './workbook-state'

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

/** What the look of a table depends on. */
export interface StyledTable {
  readonly range: CellRange
  readonly headerRow: boolean
  readonly totalsRow: boolean
  readonly style: TableStyle
}

/** What a table gives to its cells; `isStriped` tells which rows stand out when it shows banded rows. */
export function tableLooks(
  { range: { start, end }, headerRow, totalsRow, style }: StyledTable,
  theme: WorkbookTheme,
): (row: number, column: number, isStriped: boolean) => TableLook {
  const { edge, rowLine, ...palette } = paletteOf(style.name, theme)
  const firstRow = headerRow ? start.row + 1 : start.row
  const lastRow = totalsRow ? end.row - 1 : end.row
  const { showRowStripes = true, showColumnStripes = false, showFirstColumn, showLastColumn } = style
  return (row, column, isStriped) => {
    const isBand = (showRowStripes && isStriped) || (showColumnStripes && (column - start.column) % 2 === 0)
    const part =
      row < firstRow
        ? palette.header
        : row > lastRow
          ? palette.totals
          : isBand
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
}

const SIDES = ['top', 'right', 'bottom', 'left'] as const

/** A cell's style with what a table adds to it. `plain` is the colour of letters that have none of their own. */
export function withTableLook(own: CellStyle | undefined, look: TableLook, plain: string | undefined): CellStyle {
  const color = textColorOn(look, own?.font?.color, plain)
  const isFilled = own?.fill ?? own?.fillPattern ?? own?.fillGradient
  const borders = SIDES.flatMap((side) =>
    look[side] && !own?.borders?.[side]?.style ? [[side, look[side]] as const] : [],
  )
  return {
    ...own,
    ...(look.fill && !isFilled && { fill: look.fill }),
    font: { ...own?.font, ...(color && { color }), ...(look.bold && { bold: true }) },
    ...(borders.length > 0 && { borders: { ...own?.borders, ...Object.fromEntries(borders) } }),
  }
}
