import { type TableBlock, tableCellGrid, type TableRow, twipsOf } from '@/word/model'

/** Shares of a table's width, and twips: others round them when they save. */
const [LEAST_SHARE, LEAST_HEIGHT] = [0.01, 10]

type Width = string | number | undefined

/** The widths that somebody has chosen, by columns. Those of a table that follows its words are no choice. */
function chosenWidths(table: TableBlock): readonly Width[] {
  const widths: Width[] = (table.columns ?? []).map(({ width }) => (table.autoFit === 'fixed' ? width : undefined))
  for (const { cell, columnStart, columnEnd } of tableCellGrid(table)) {
    if (columnStart === columnEnd) widths[columnStart] ??= cell.width
  }
  return Array.from(widths)
}

/** What part of the table each column takes up; nothing where that isn't known of each. */
function sharesOf(widths: readonly Width[]): readonly number[] | undefined {
  const areShares = widths.every((width) => String(width).endsWith('%'))
  const sizes = widths.map((width) => (areShares ? parseFloat(String(width)) : twipsOf(width)) ?? 0)
  const total = sizes.reduce((sum, size) => sum + size, 0)
  return sizes.length > 0 && sizes.every((size) => size > 0) ? sizes.map((size) => size / total) : undefined
}

/** How wide all columns are together, as far as that is known. */
const totalOf = ({ columns = [] }: TableBlock) => columns.reduce((sum, { width }) => sum + (twipsOf(width) ?? 0), 0)

/**
 * Whether somebody has chosen other widths for the columns. Where the whole table is wider, they are as they were, unless
 * that came with new columns.
 */
export function hasOtherColumns(original: TableBlock, revised: TableBlock, hasNewColumns: boolean): boolean {
  const tables = [original, revised]
  const chosen = tables.map((table) => sharesOf(chosenWidths(table)))
  if (!chosen.some(Boolean)) return false
  // Nobody had chosen any before, or does now: then they are as wide as they were drawn last.
  const drawn = ({ columns = [] }: TableBlock) => sharesOf(columns.map(({ width }) => width))
  const [before, after] = chosen.map((shares, index) => shares ?? drawn(tables[index]!))
  if (!before || before.length !== after?.length) return false
  const [old, now] = tables.map(totalOf) as [number, number]
  if (hasNewColumns && Math.abs(now - old) > LEAST_SHARE * old) return true
  return before.some((share, column) => Math.abs(share - after[column]!) > LEAST_SHARE)
}

const heightOf = ({ height }: TableRow) => twipsOf(height) ?? 0

export const hasOtherHeight = (original: TableRow, revised: TableRow): boolean =>
  Math.abs(heightOf(original) - heightOf(revised)) > LEAST_HEIGHT
