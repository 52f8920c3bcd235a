import { beginsRightToLeft } from '@/text/scripts'
import type { OfficeTableCell, OfficeTableCellFormat, OfficeTableItem, OfficeTableRun } from './payload'

export interface CellLine {
  readonly runs: readonly OfficeTableRun[]
  readonly item?: OfficeTableItem
  readonly isRightToLeft: boolean
}

/** The lines of a cell for editors with lists: the marks of items are no part of their text. */
export function cellLines({ text, richText, items = [], rightToLeftLines }: OfficeTableCell): readonly CellLine[] {
  const lines: OfficeTableRun[][] = [[]]
  for (const run of richText?.length ? richText : [{ text }]) {
    for (const [index, part] of run.text.split(/\r?\n/).entries()) {
      if (index > 0) lines.push([])
      if (part) lines.at(-1)!.push({ ...run, text: part })
    }
  }
  return lines.map((runs, line) => {
    const item = items.find((one) => one.line === line)
    const words = runs.map((run) => run.text).join('')
    const isRightToLeft = rightToLeftLines?.includes(line) ?? beginsRightToLeft(words) ?? false
    if (!item) return { runs, isRightToLeft }
    let left = item.mark.length
    const own = runs.flatMap((run) => {
      const cut = Math.min(left, run.text.length)
      left -= cut
      return cut < run.text.length ? [{ ...run, text: run.text.slice(cut) }] : []
    })
    return { runs: own, item, isRightToLeft }
  })
}

/** Which lines of a cell run from right to left, where their letters don't tell it. */
export function cellDirections(
  paragraphs: readonly { readonly text: string; readonly isRightToLeft: boolean }[],
): Pick<OfficeTableCell, 'rightToLeftLines'> {
  if (paragraphs.every(({ text, isRightToLeft }) => (beginsRightToLeft(text) ?? false) === isRightToLeft)) return {}
  const lines = paragraphs.flatMap(({ text, isRightToLeft }) => text.split('\n').map(() => isRightToLeft))
  return { rightToLeftLines: lines.flatMap((isOne, line) => (isOne ? [line] : [])) }
}

/** Which lines of a cell are items of lists. Each paragraph's text begins with its mark, where it has one. */
export function cellItems(
  paragraphs: readonly (Omit<OfficeTableItem, 'line'> & { readonly text: string })[],
): Pick<OfficeTableCell, 'items'> {
  let line = 0
  const items = paragraphs.flatMap(({ text, mark, level, isNumbered }): OfficeTableItem[] => {
    const own = mark
      ? [{ line, mark, ...(level !== undefined && { level }), ...(isNumbered !== undefined && { isNumbered }) }]
      : []
    line += text.split('\n').length
    return own
  })
  return items.length > 0 ? { items } : {}
}

const EMPHASIS = ['bold', 'italic', 'underline', 'strike', 'color'] as const satisfies (keyof OfficeTableCellFormat)[]

/** A cell's format without the emphasis that only some of its words have: those that say nothing would take it on. */
export function sharedEmphasis<Format extends OfficeTableCellFormat>(
  format: Format,
  runs: readonly OfficeTableRun[] = [],
): Format {
  const looks = runs.flatMap((run) => (run.format && run.text.trim() ? [run.format] : []))
  const partial = EMPHASIS.filter((name) =>
    looks.some((look) => (look[name] || undefined) !== (format[name] || undefined)),
  )
  return Object.fromEntries(Object.entries(format).filter(([name]) => !partial.some((one) => one === name))) as Format
}
