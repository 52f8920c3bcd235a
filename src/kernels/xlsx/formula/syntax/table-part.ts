/*
 * Converts between the bracket text of a table reference and its row areas and columns.
 * parseTablePart expects the inner text with its apostrophe escapes still in place, and
 * formatTablePart puts them back. Rewriting a formula runs through both, so escaping and
 * unescaping must remain inverses.
 */
import type { TablePart } from './expression'
import { SyntaxFault } from './token'

const ROWS: Readonly<Record<string, TablePart['rows'][number]>> = {
  '#all': 'all',
  '#headers': 'headers',
  '#data': 'data',
  '#totals': 'totals',
  '#this row': 'thisRow',
}

/** Reads what stands between the outer brackets of `Sales[…]`. */
export function parseTablePart(table: string, inner: string, at: number): TablePart {
  const rows: TablePart['rows'][number][] = []
  const columns: string[] = []
  let rest = inner.trim()
  if (rest.startsWith('@')) {
    rows.push('thisRow')
    rest = rest.slice(1).trim()
  }
  const add = (item: string) => {
    // Looked up before escapes are removed, so `'#All` stays a column named #All.
    const special = ROWS[item.trim().toLowerCase()]
    if (special) rows.push(special)
    else columns.push(unescapeColumn(item))
  }
  if (!rest.startsWith('[')) {
    if (rest) add(rest)
  } else {
    // Whatever stands between the items, comma or colon, is skipped. An escaped bracket doesn't
    // end an item: `[Net '[x']]` yields `Net [x]`.
    for (const item of rest.matchAll(/\[((?:[^'\]]|'.)*)\]/gs)) add(item[1]!)
  }
  if (columns.length > 2) throw new SyntaxFault('A table reference names at most two columns', at)
  const [firstColumn, lastColumn] = columns
  return {
    table,
    rows,
    ...(firstColumn !== undefined && { firstColumn }),
    ...(lastColumn !== undefined && { lastColumn }),
  }
}

const unescapeColumn = (text: string) => text.replace(/'(.)/gs, '$1')

/** A column's name as it stands between brackets. */
export const escapeColumn = (name: string) => name.replace(/[[\]#'@]/g, "'$&")

const ROW_TEXTS = { all: '#All', headers: '#Headers', data: '#Data', totals: '#Totals', thisRow: '#This Row' } as const

/** The part as files write it, or with "@" for this row, as people read it. */
export function formatTablePart(part: TablePart, forPeople: boolean): string {
  const { table, rows, firstColumn, lastColumn } = part
  const column = (name: string) => `[${escapeColumn(name)}]`
  const columns =
    firstColumn === undefined ? '' : column(firstColumn) + (lastColumn === undefined ? '' : `:${column(lastColumn)}`)
  if (forPeople && rows.length === 1 && rows[0] === 'thisRow') {
    if (firstColumn === undefined) return `${table}[@]`
    const isPlain = lastColumn === undefined && !/[\s[\]#'@,:.{}()"^&*+=\-/<>%$!;]/.test(firstColumn)
    return `${table}[@${isPlain ? firstColumn : columns}]`
  }
  const items = [...rows.map((row) => `[${ROW_TEXTS[row]}]`), ...(columns ? [columns] : [])]
  // Files keep the empty brackets; people see just the table's name.
  if (items.length === 0) return forPeople && table ? table : `${table}[]`
  // Blanks at a name's ends only count within brackets of its own.
  const isOne = items.length === 1 && lastColumn === undefined && firstColumn === firstColumn?.trim()
  // A span of columns is one item but still needs outer brackets: `Sales[[A]:[B]]`, against
  // `Sales[Amount]`.
  return isOne ? table + items[0] : `${table}[${items.join(',')}]`
}
