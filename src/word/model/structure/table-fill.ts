import type { TableBlock } from '../records/block'
import { paragraphText } from '../text/text'
import { paragraphsOf } from '../text/walk'

interface TableFill {
  readonly values: readonly (readonly string[])[]
  readonly mode?: 'replace' | 'append'
  readonly headerRows?: number
}

/** The row that the first of a fill's texts go to. */
export function firstFilledRow({ rows }: TableBlock, { mode, headerRows }: TableFill): number {
  if (mode === 'append') return rows.length
  return Math.min(
    rows.length,
    headerRows ??
      Math.max(
        0,
        rows.findIndex((row) => !row.isHeader),
      ),
  )
}

/** What is wrong with a fill that would lose texts: those it has no cell for, or those in cells that it says nothing of. */
export function fillMisfit(table: TableBlock, fill: TableFill): string | undefined {
  const { rows } = table
  const start = firstFilledRow(table, fill)
  const widest = Math.max(...rows.map(({ cells }) => cells.length))
  for (const [index, texts] of fill.values.entries()) {
    const cells = rows[start + index]?.cells
    const count = cells?.length ?? widest
    const isOver = texts.slice(count).some((text) => text !== '')
    const isShort = cells
      ?.slice(texts.length)
      .some((cell) => paragraphsOf(cell).some((one) => paragraphText(one) !== ''))
    if (!isOver && !isShort) continue
    const found = `values[${index}] has ${texts.length} texts for a row of ${count} cells${isOver ? '' : ', and the others would be emptied'}.`
    return `${found} Give a text for each cell, "" for an empty one; paragraph.setText changes a single cell.`
  }
  return undefined
}
