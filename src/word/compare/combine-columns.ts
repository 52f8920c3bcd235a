import {
  coversColumn,
  createParagraph,
  type MarkRevision,
  type TableBlock,
  type TableCell,
  TableDraft,
  twipsOf,
} from '@/word/model'
import { alignItems } from './align-items'
import { similarity, textOf, type Token } from './tokens'

/** A column as it came into one of the copies. */
interface Column {
  /** What is pending of it as a whole. */
  readonly change?: MarkRevision['type']
  /** Equal for a column that is new in both copies because one was made of the other, whatever its cells say since. */
  readonly origin: string
  /** All that its cells say, deleted text included. */
  readonly tokens: readonly Token[]
}

export interface TablesWithSameColumns {
  readonly original: TableBlock
  readonly revised: TableBlock
  /** Cells that only hold the place of a column that the other copy has. */
  readonly empty: ReadonlySet<TableCell>
}

type TokensOf = (cell: TableCell) => readonly Token[]

function columnsOf({ places, rows, widths }: TableDraft, tokensOf: TokensOf): readonly Column[] {
  const origins: string[] = []
  return widths.map((_, column) => {
    const over = places.filter(
      (place) => rows[place.row]!.row.revision?.type !== 'insert' && coversColumn(place, column),
    )
    const own = over.filter(({ columns }) => columns === 1)
    const { revision } = own[0]?.cell ?? {}
    const change = own.every(({ cell }) => cell.revision?.type === revision?.type) ? revision?.type : undefined
    const origin = JSON.stringify([change, revision?.author, revision?.date])
    origins.push(origin)
    const number = origins.filter((one) => one === origin).length
    const tokens = own.flatMap(({ cell }) => tokensOf(cell))
    return { ...(change && { change }), origin: `${origin} ${number}`, tokens }
  })
}

export const hasWidths = ({ columns = [] }: TableBlock) =>
  columns.length > 0 && columns.every(({ width }) => twipsOf(width) !== undefined)

/** A cell without words that looks like another one, and is no higher. */
export function emptyCellLike({ style, width, blocks }: TableCell, id: string): TableCell {
  const model = blocks.find((block) => block.type === 'paragraph')
  const { format = {}, styleId, __paragraphMarkFormat: mark } = model ?? {}
  const look = { format, ...(styleId !== undefined && { styleId }), ...(mark && { __paragraphMarkFormat: mark }) }
  const paragraph = { ...createParagraph(`${id}-text`), ...look }
  return { id, type: 'tableCell', blocks: [paragraph], ...(style && { style }), ...(width !== undefined && { width }) }
}

/** A column of which one copy has accepted that it came is found again by what it says. */
const ALIKE = 0.5

function likeness(a: Column, b: Column): number | undefined {
  if (a.change === 'insert' && b.change === 'insert') return a.origin === b.origin ? 1 : undefined
  const value = similarity(a.tokens, b.tokens)
  if (a.change !== 'insert' && b.change !== 'insert') return Math.max(0.1, value)
  return value >= ALIKE ? value : undefined
}

/**
 * Both tables with the columns that came or went in one of them, so that their cells can be told apart one by one. Where
 * both have a new column in one place, the revised table's comes first. What the revised one has accepted already as gone
 * stays away.
 */
export function withColumnsOfBoth(
  original: TableBlock,
  revised: TableBlock,
  tokensOf: TokensOf,
  nextId: () => string,
): TablesWithSameColumns {
  const empty = new Set<TableCell>()
  const unchanged = { original, revised, empty }
  if (!hasWidths(original) || !hasWidths(revised)) return unchanged
  const [before, after] = [new TableDraft(original, 0), new TableDraft(revised, 0)]
  const columns = [columnsOf(after, tokensOf), columnsOf(before, tokensOf)] as const
  const isSame = ({ kind }: { readonly kind: string }) => kind === 'equal' || kind === 'changed'
  let steps = alignItems(...columns, {
    keyOf: ({ change, origin, tokens }) => (change === 'insert' ? origin : textOf(tokens)),
    likeness,
  })
  if (steps.every(isSame)) return unchanged
  // Columns that say the same are told apart by their order.
  const [ours, theirs] = columns.map((all) => all.filter(({ change }) => change !== 'insert')) as [Column[], Column[]]
  const isClear = steps.every((step) => isSame(step) || ('original' in step ? step.original : step.revised).change)
  if (!isClear && ours.length === theirs.length) {
    const numbers = new Map([ours, theirs].flatMap((old) => old.map((column, at) => [column, `${at}`] as const)))
    steps = alignItems(...columns, {
      keyOf: (column) => numbers.get(column) ?? column.origin,
      likeness: () => undefined,
    })
  }
  const addColumn = (draft: TableDraft, at: number) =>
    draft.insertColumns(at, 1, ({ cell }) => emptyCellLike(cell, nextId()))
  const known = new Set(
    [original, revised].flatMap(({ rows }) => rows.flatMap(({ cells }) => cells.map(({ id }) => id))),
  )
  let [at, from] = [after.columnCount, before.columnCount]
  for (const step of steps.toReversed()) {
    if (step.kind !== 'inserted') at--
    if (step.kind !== 'removed') from--
    if (isSame(step)) continue
    const { change } = step.kind === 'removed' ? step.original : (step as { readonly revised: Column }).revised
    if (!change) return unchanged
    if (step.kind === 'removed') addColumn(before, from)
    else if (change === 'insert') addColumn(after, at)
    else before.removeColumns([from], false)
  }
  const tables = { original: before.toTable(), revised: after.toTable() }
  for (const { rows } of Object.values(tables)) {
    for (const { cells } of rows) for (const cell of cells) if (!known.has(cell.id)) empty.add(cell)
  }
  return { ...tables, empty }
}
