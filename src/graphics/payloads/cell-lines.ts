import type { OfficeTableCell, OfficeTableItem, OfficeTableRun } from './payload'

export interface CellLine {
  readonly runs: readonly OfficeTableRun[]
  readonly item?: OfficeTableItem
}

/** The lines of a cell for editors with lists: the marks of items are no part of their text. */
export function cellLines({ text, richText, items = [] }: OfficeTableCell): readonly CellLine[] {
  const lines: OfficeTableRun[][] = [[]]
  for (const run of richText?.length ? richText : [{ text }]) {
    for (const [index, part] of run.text.split(/\r?\n/).entries()) {
      if (index > 0) lines.push([])
      if (part) lines.at(-1)!.push({ ...run, text: part })
    }
  }
  return lines.map((runs, line) => {
    const item = items.find((one) => one.line === line)
    if (!item) return { runs }
    let left = item.mark.length
    const words = runs.flatMap((run) => {
      const cut = Math.min(left, run.text.length)
      left -= cut
      return cut < run.text.length ? [{ ...run, text: run.text.slice(cut) }] : []
    })
    return { runs: words, item }
  })
}

/** Which lines of a cell are items of lists. Each paragraph's text begins with its mark, where it has one. */
export function cellItems(
  paragraphs: readonly (Omit<OfficeTableItem, 'line'> & { readonly text: string })[],
): Pick<OfficeTableCell, 'items'> {
  let line = 0
  const items = paragraphs.flatMap(({ text, ...item }) => {
    const own = item.mark ? [{ ...item, line }] : []
    line += text.split('\n').length
    return own
  })
  return items.length > 0 ? { items } : {}
}
