import type { TableBlock, TableCell, TableRow } from '../records/block'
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

/** What a row is called, such as "Total". */
const nameOf = (texts: readonly string[]): string | undefined => texts.find((text) => /\p{L}/u.test(text))?.trim()

/** Rows at the end that stay there, because the texts end with the same names: others come and go above them. */
function closingRows(table: TableBlock, fill: TableFill): number {
  const below = table.rows.slice(firstFilledRow(table, fill)).map(({ cells }) => {
    return nameOf(cells.map((cell) => paragraphsOf(cell).map(paragraphText).join(' ')))
  })
  const given = fill.values.map(nameOf)
  let count = 0
  while (below.at(-1 - count) !== undefined && below.at(-1 - count) === given.at(-1 - count)) count++
  return count
}

/** Where the rows that a fill changes end, before and after it. New ones are put in there, or those left over taken out. */
export function filledRowsEnd(table: TableBlock, fill: TableFill): { readonly before: number; readonly after: number } {
  const closing = closingRows(table, fill)
  const after = firstFilledRow(table, fill) + fill.values.length - closing
  return { before: table.rows.length - closing, after }
}

/** The row that each of a fill's texts go to; none for those that it adds. */
export function filledRows(table: TableBlock, fill: TableFill): readonly (TableRow | undefined)[] {
  const start = firstFilledRow(table, fill)
  const { before, after } = filledRowsEnd(table, fill)
  return fill.values.map((_, index) => {
    const row = start + index
    if (row >= after) return table.rows[row - after + before]
    return row < before ? table.rows[row] : undefined
  })
}

/** What is wrong with a fill that would lose texts: those it has no cell for, or those in cells that it says nothing of. */
export function fillMisfit(table: TableBlock, fill: TableFill): string | undefined {
  const { rows } = table
  const filled = filledRows(table, fill)
  const widest = Math.max(...rows.map(({ cells }) => cells.length))
  for (const [index, texts] of fill.values.entries()) {
    const cells = filled[index]?.cells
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

/** The name of the value that a cell of a form shows. */
export function formFieldOf({ semanticField, clientKey }: TableCell): string | undefined {
  if (typeof semanticField === 'string') return semanticField
  const { name, key, id } = (semanticField ?? {}) as Readonly<Record<string, unknown>>
  return [name, key, id, clientKey].find((one) => typeof one === 'string') as string | undefined
}
