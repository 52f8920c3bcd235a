import { type CellPlace, coversRow, type MarkRevision, type TableBlock, type TableCell, TableDraft } from '@/word/model'
import { alignItems } from './align-items'
import { emptyCellLike, hasWidths } from './combine-columns'
import { similarity, textOf, type Token } from './tokens'

export interface AlignedTables {
  readonly original: TableBlock
  readonly revised: TableBlock
  /** For each column of both what became of it, where it isn't in both. */
  readonly changes: readonly (MarkRevision['type'] | undefined)[]
}

/** What stands in one column alone. */
interface Column {
  readonly width: number
  readonly tokens: readonly Token[]
  readonly hasCells: boolean
}

/** Where other columns take up the room of a deleted one, the table with all of them would be too wide. */
const MOST_WIDER = 1.01

const sumOf = (widths: readonly number[]) => widths.reduce((sum, width) => sum + width, 0)

/** Rows that begin or end elsewhere leave open to which column a place belongs. */
const isGrid = ({ rows }: TableBlock) =>
  rows.every(
    ({ cells, gridBefore, gridAfter }) =>
      !gridBefore && !gridAfter && !cells.some(({ verticalMerge }) => verticalMerge),
  )

/**
 * Both tables with the columns that only the other one has, each with empty cells, so that their rows can be compared cell
 * by cell. Nothing where they have equally many, or where the widths of one of them would be lost.
 */
export function alignColumns(
  original: TableBlock,
  revised: TableBlock,
  tokensOf: (cell: TableCell) => readonly Token[],
  nextId: () => string,
): AlignedTables | undefined {
  if (![original, revised].every((table) => isGrid(table) && hasWidths(table))) return undefined
  const drafts = [new TableDraft(original, 0), new TableDraft(revised, 0)] as const
  if (drafts[0].columnCount === drafts[1].columnCount) return undefined
  const [before, after] = drafts.map(({ widths, places }) =>
    widths.map((width, column): Column => {
      const own = places.filter((place) => place.column === column && place.columns === 1)
      return { width, tokens: own.flatMap(({ cell }) => tokensOf(cell)), hasCells: own.length > 0 }
    }),
  ) as [Column[], Column[]]
  const steps = alignItems<Column>(before, after, {
    keyOf: ({ tokens }) => JSON.stringify(tokens.map(({ key }) => key)),
    // Never nothing: a column with other numbers in it is still the same one.
    likeness: (a, b) => Math.max(0.1, similarity(a.tokens, b.tokens)),
  })
  const widths = steps.map((step) => (step.kind === 'removed' ? step.original : step.revised).width)
  const isReal = steps.every((step) => {
    if (step.kind === 'removed') return step.original.hasCells
    return step.kind !== 'inserted' || step.revised.hasCells
  })
  const totals = drafts.map((draft) => sumOf(draft.widths))
  const total = sumOf(widths)
  if (!isReal || total > Math.max(...totals) * MOST_WIDER) return undefined
  // As if the new columns had been put into the older table: the others have their widths back once those are refused.
  const forOld = 1 - sumOf(widths.filter((_, column) => steps[column]!.kind === 'inserted')) / total
  const formerWidths = steps.map((step) =>
    Math.round(step.kind === 'inserted' ? (step.revised.width * totals[0]!) / total : step.original.width * forOld),
  )

  const textsOf = ({ rows }: TableBlock) => rows.map(({ cells }, index) => [index, cells.flatMap(tokensOf)] as const)
  const pairs = alignItems(textsOf(original), textsOf(revised), {
    keyOf: ([, tokens]) => textOf(tokens),
    likeness: ([, a], [, b]) => Math.max(0.1, similarity(a, b)),
  }).flatMap((step) => ('original' in step && 'revised' in step ? [[step.original[0], step.revised[0]] as const] : []))

  const completed = (
    draft: TableDraft,
    missing: 'inserted' | 'removed',
    other: readonly CellPlace[],
    all: readonly number[],
  ) => {
    /** Each row's place in the other table. */
    const rowsThere = new Map(pairs.map(([a, b]) => (missing === 'inserted' ? [a, b] : [b, a])))
    let column = -1
    for (const [at, { kind }] of steps.entries()) {
      if (kind === missing || kind === 'equal' || kind === 'changed') column++
      if (kind !== missing) continue
      const likes = other.filter((place) => place.column === column && place.columns === 1)
      const make = ({ cell }: CellPlace) => emptyCellLike(cell, nextId())
      draft.insertColumns(at, 1, make)
      // They are merged as in the other table, not as those beside them.
      const isNew = (place: CellPlace) => place.column === at && place.columns === 1
      const made = draft.places.filter(isNew)
      draft.places = draft.places.filter((place) => !isNew(place))
      let last: { readonly place: CellPlace; readonly like: CellPlace | undefined } | undefined
      for (const row of draft.rows.keys()) {
        const model = made.find((place) => coversRow(place, row))
        const there = rowsThere.get(row)
        const like = there === undefined ? undefined : likes.find((place) => coversRow(place, there))
        if (model && like && last?.like === like && last.place.row + last.place.rows === row) last.place.rows++
        else if (model) {
          last = { place: { ...model, cell: make(model), row, rows: 1 }, like }
          draft.places.push(last.place)
        }
      }
    }
    draft.widths.splice(0, Infinity, ...all)
    return draft.toTable()
  }
  const [theirs, ours] = drafts.map(({ places }) => places.map((place) => ({ ...place }))) as [CellPlace[], CellPlace[]]
  return {
    original: completed(drafts[0], 'inserted', ours, formerWidths),
    revised: completed(drafts[1], 'removed', theirs, widths),
    changes: steps.map(({ kind }) => (kind === 'inserted' ? 'insert' : kind === 'removed' ? 'delete' : undefined)),
  }
}
