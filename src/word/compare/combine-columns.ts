import { coversColumn, createParagraph, type TableBlock, type TableCell, TableDraft, twipsOf } from '@/word/model'

/** A column that somebody put into a table and nobody has accepted yet. */
interface NewColumn {
  /** How many older columns stand before it. */
  readonly before: number
  /** Equal for a column that is in both copies because one was made of the other, whatever its cells say since. */
  readonly identity: string
}

export interface TablesWithSameColumns {
  readonly original: TableBlock
  readonly revised: TableBlock
  /** Cells that only hold the place of a column that the other copy has. */
  readonly empty: ReadonlySet<TableCell>
}

/** Which columns of a table are old, and the new ones. */
function columnsOf(table: TableBlock): { readonly old: readonly number[]; readonly added: readonly NewColumn[] } {
  const draft = new TableDraft(table, 0)
  const isOld = (row: number) => table.rows[row]!.revision?.type !== 'insert'
  const old: number[] = []
  const added: NewColumn[] = []
  for (let column = 0; column < draft.columnCount; column++) {
    const over = draft.places.filter((place) => isOld(place.row) && coversColumn(place, column))
    const first = over.find(({ cell }) => cell.revision?.type === 'insert')
    const isNew = first && over.every(({ cell, columns }) => columns > 1 || cell.revision?.type === 'insert')
    if (!isNew) {
      old.push(column)
      continue
    }
    const { author, date } = first.cell.revision!
    const origin = JSON.stringify([old.length, author, date])
    const number = added.filter(({ identity }) => identity.startsWith(origin)).length
    added.push({ before: old.length, identity: origin + number })
  }
  return { old, added }
}

export const hasWidths = ({ columns = [] }: TableBlock) =>
  columns.length > 0 && columns.every(({ width }) => twipsOf(width) !== undefined)

/**
 * Both tables with the new columns of each, so that their cells can be told apart one by one. Where both have a new column
 * in one place, the revised table's comes first.
 */
export function withColumnsOfBoth(
  original: TableBlock,
  revised: TableBlock,
  nextId: () => string,
): TablesWithSameColumns {
  const [theirs, ours] = [columnsOf(original), columnsOf(revised)]
  const empty = new Set<TableCell>()
  const missing = (from: readonly NewColumn[], known: readonly NewColumn[]) =>
    from.filter(({ identity }) => !known.some((one) => one.identity === identity))
  const [fromOriginal, fromRevised] = [missing(theirs.added, ours.added), missing(ours.added, theirs.added)]
  const isComparable = theirs.old.length === ours.old.length && hasWidths(original) && hasWidths(revised)
  if (!isComparable || fromOriginal.length + fromRevised.length === 0) return { original, revised, empty }
  const withColumns = (table: TableBlock, columns: readonly NewColumn[], placeOf: (column: NewColumn) => number) => {
    if (columns.length === 0) return table
    const draft = new TableDraft(table, 0)
    for (const column of columns.toReversed()) {
      draft.insertColumns(placeOf(column), 1, ({ cell: { style, width } }) => {
        const id = nextId()
        const blocks = [createParagraph(`${id}-text`)]
        return { id, type: 'tableCell', blocks, ...(style && { style }), ...(width !== undefined && { width }) }
      })
    }
    return draft.toTable()
  }
  const known = new Set(
    [original, revised].flatMap(({ rows }) => rows.flatMap(({ cells }) => cells.map(({ id }) => id))),
  )
  const tables = {
    original: withColumns(original, fromRevised, ({ before }) => (before > 0 ? theirs.old[before - 1]! + 1 : 0)),
    revised: withColumns(
      revised,
      fromOriginal,
      ({ before }) => ours.old[before] ?? ours.old.length + ours.added.length,
    ),
  }
  for (const { rows } of Object.values(tables)) {
    for (const { cells } of rows) for (const cell of cells) if (!known.has(cell.id)) empty.add(cell)
  }
  return { ...tables, empty }
}
