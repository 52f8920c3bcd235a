/*
 * Ties a table of the document to keyed, typed data and later tells whether the table still is
 * what that tie recorded. Binding goes from `planTableBind` through `bindTable` to `project`,
 * which reads the table's grid into keys and values; the outcome is a command for the caller to
 * apply. The stored view state carries a signature of the table, and `bindingStatus` compares it
 * with a fresh one, so that edits show up as drift. Code that builds on a binding gets it from
 * `requireTableView`, which refuses broken, absent and drifted ones.
 */
import {
  blockText,
  type DocxCommand,
  findTable,
  type TableBlock,
  type TableCell,
  tableCellKey,
  tableViewSignature,
  type WordDocument,
  walkBlocks,
} from '@/word/model'
import { invalid, refusal } from '../errors'
import { sensitiveBlockIds } from '../reading/sensitive-blocks'
import type { SemanticPlan } from '../semantic-plan'
import {
  type ColumnType,
  type DatasetCell,
  type DatasetRow,
  isTableDate,
  type MergeRegion,
  type TableColumn,
  type TableDataset,
  type TypedValue,
} from './dataset'
import { BoundedDecimal } from './decimal'
import { buildTableGrid, type GridPlace } from './grid'
import { runTablePlan } from './plan'
import { encodeTableViewMetadata, type TableViewState, validateTableViewMetadata } from './view-metadata'

export function allTables(document: WordDocument): TableBlock[] {
  const tables: TableBlock[] = []
  walkBlocks(document.blocks, (block) => {
    if (block.type === 'table') tables.push(block)
  })
  return tables
}

export const findTableByKey = (document: WordDocument, key: string): TableBlock | undefined =>
  allTables(document).find(({ clientKey }) => clientKey === key)

export interface TableTarget {
  readonly tableId?: string
  readonly key?: string
}

/** A table by its id or the key that it is bound under. Protected ones can't be had. */
export function requireTable(document: WordDocument, { tableId, key }: TableTarget): TableBlock {
  // True when both are given and when neither is. Past this line exactly one is set, which `key!`
  // below relies on.
  if ((tableId === undefined) === (key === undefined)) throw invalid('Supply exactly one of key or tableId.')
  const table = tableId === undefined ? findTableByKey(document, key!) : findTable(document, tableId)
  if (!table) throw refusal('TargetNotFound', 'Table not found.')
  // One protected block in a cell is enough to refuse the whole table, since the caller gets the
  // table with all of its cells.
  const hidden = sensitiveBlockIds(document)
  const isHidden = ({ blocks }: TableCell) => blocks.some(({ id }) => hidden.has(id))
  if (hidden.has(table.id) || table.rows.some(({ cells }) => cells.some(isHidden))) {
    throw refusal('PermissionDenied', 'This table holds protected content.')
  }
  return table
}

/**
 * The outcome of checking a view state, by the object itself: true, or the reason that it failed.
 * A state changed in place would keep its old outcome, so a change has to come as a new object.
 */
const checkedStates = new WeakMap<object, string | true>()

/** Why a table's stored binding can't be used; nothing when it can, or when there is none. */
export function bindingFault({ viewState, viewMetadataError }: TableBlock): string | undefined {
  if (viewMetadataError !== undefined) return viewMetadataError
  if (typeof viewState !== 'object' || viewState === null) return undefined
  let known = checkedStates.get(viewState)
  if (known === undefined) {
    try {
      validateTableViewMetadata(viewState)
      known = true
    } catch (error) {
      known = error instanceof Error ? error.message : String(error)
    }
    checkedStates.set(viewState, known)
  }
  return known === true ? undefined : known
}

export type BindingStatus = 'invalid' | 'drifted' | 'bound' | 'unbound'

export function bindingStatus(table: TableBlock): BindingStatus {
  // Has to come before `outputHash` is read: until the state is checked, its shape is unknown.
  if (bindingFault(table) !== undefined) return 'invalid'
  if (!table.viewState) return 'unbound'
  return (table.viewState as TableViewState).outputHash === tableViewSignature(table) ? 'bound' : 'drifted'
}

/** A table's binding, as long as the table is what its plan made of it. */
export function requireTableView(table: TableBlock): TableViewState {
  // Asked for before the status, since 'invalid' would otherwise fall through to the drift error
  // at the end and lose its reason.
  const reason = bindingFault(table)
  if (reason !== undefined) {
    const message = 'Table binding metadata is invalid; explicitly rebind after review.'
    throw refusal('UnsafeReplacement', message, { reason })
  }
  const status = bindingStatus(table)
  if (status === 'unbound') {
    throw refusal('TargetNotFound', 'Table has no view binding. Inspect and bind it first.')
  }
  if (status === 'bound') return table.viewState as TableViewState
  throw refusal('RevisionConflict', 'Table drifted from its plan; explicitly rebind or restore it.')
}

export interface BindCommand {
  readonly tableId: string
  readonly key: string
  readonly headerRows: number
  readonly columns: readonly TableColumn[]
  readonly parents?: readonly { readonly rowId: string; readonly parentRowId: string }[]
  readonly rebind?: boolean
}

export const cellText = ({ blocks }: TableCell): string => blocks.map(blockText).join('\n')

/**
 * Text columns keep the text as it is, blanks included; in the others a blank cell is null.
 * Decimals are read without surrounding blanks, so ' 10 ' gives { decimal: '10' }, while booleans
 * and dates have to match exactly: 'True' throws, with the row and column from `place`.
 */
function typedValue(text: string, type: ColumnType, place: Readonly<Record<string, string>>): TypedValue {
  if (type === 'string') return text
  const trimmed = text.trim()
  if (trimmed === '') return null
  if (type === 'decimal') return { decimal: BoundedDecimal.parse(trimmed).toString() }
  if (type === 'boolean' && (text === 'true' || text === 'false')) return text === 'true'
  if (type === 'date' && isTableDate(text)) return { date: text }
  throw invalid(`Cannot interpret cell as ${type}; use an explicit compatible column type.`, { ...place, text })
}

/** The same table without what binds it. */
export function unbound(table: TableBlock): TableBlock {
  // The copy ends up as the baseline of a new binding. With the old state still on it, each rebind
  // would store the one before inside itself.
  const { viewState: _, viewMetadataError: __, ...plain } = table
  return plain
}

/** Gives the rows and cells of a table their keys, and takes its content as data. */
function project(document: WordDocument, command: BindCommand): { table: TableBlock; dataset: TableDataset } {
  const { key, headerRows, columns, parents = [] } = command
  // The table must exist. `planTableBind` has looked it up by now; any other caller of `bindTable`
  // has to do the same.
  const source = { ...unbound(findTable(document, command.tableId)!), clientKey: key }
  const grid = buildTableGrid(source)
  const { rows } = source
  // At least one data row must be left below the headings, so a table of 3 rows takes 2 heading
  // rows at most.
  if (columns.length !== (grid[0]?.length ?? source.columns?.length ?? 0) || headerRows >= rows.length) {
    throw invalid('Column mapping/headerRows does not match the table grid.', {
      columns: grid[0]?.length ?? 0,
      rows: rows.length,
    })
  }
  // Keys follow the position: 3 rows with 1 heading row become h0, r0 and r1.
  const rowKeys = rows.map((_, index) => (index < headerRows ? `h${index}` : `r${index - headerRows}`))
  const keyOfRow = new Map(rows.map(({ id }, index) => [id, rowKeys[index]!]))
  const parentOf = new Map<string, string>()
  for (const { rowId, parentRowId } of parents) {
    const [row, parent] = [keyOfRow.get(rowId), keyOfRow.get(parentRowId)]
    if (!row || !parent || parentOf.has(row)) throw invalid('Invalid/duplicate parent mapping.')
    parentOf.set(row, parent)
  }
  // Looked up by the cell object, so the grid has to hand out the very cells of `source.rows`,
  // which are asked for again when the table is rebuilt below. A merged cell covers several places
  // but is named once, after the row and column where it starts.
  const cellKeys = new Map<TableCell, string>()
  for (const [rowIndex, places] of grid.entries()) {
    for (const [columnIndex, { cell, anchor }] of places.entries()) {
      if (anchor) cellKeys.set(cell, tableCellKey(rowKeys[rowIndex]!, columns[columnIndex]!.key))
    }
  }
  // A place that a merged cell merely covers becomes null with empty text and no `contentKey`, so
  // that the content counts once, at the anchor. It still gets an origin with its own row and
  // column.
  const cellAt = ({ cell, anchor }: GridPlace, row: string, column: TableColumn): DatasetCell => {
    const display = anchor ? cellText(cell) : ''
    return {
      value: anchor ? typedValue(display, column.type, { row, column: column.key }) : null,
      display,
      origins: [{ dataset: key, row, column: column.key }],
      ...(anchor && { contentKey: `${key}:${cellKeys.get(cell)}` }),
    }
  }
  // `index` starts at 0 below the headings, hence the added `headerRows`. Heading texts are never
  // read as typed values, which is why 'Sum' can stand above decimals.
  const data = grid.slice(headerRows).map((places, index): DatasetRow => {
    const row = rowKeys[headerRows + index]!
    const parent = parentOf.get(row)
    const cells = places.map((place, at) => [columns[at]!.key, cellAt(place, row, columns[at]!)] as const)
    return { key: row, ...(parent !== undefined && { parent }), cells: Object.fromEntries(cells) }
  })
  const merges = mergeRegions(grid, headerRows, rowKeys, columns)
  return {
    table: {
      ...source,
      rows: rows.map((row, index) => ({
        ...row,
        clientKey: rowKeys[index]!,
        cells: row.cells.map((cell) => ({ ...cell, clientKey: cellKeys.get(cell)! })),
      })),
    },
    dataset: {
      version: 1,
      key,
      sourceVersion: String(document.revision),
      columns: [...columns],
      rows: data,
      ...(merges.length > 0 && { merges }),
    },
  }
}

function mergeRegions(
  grid: readonly (readonly GridPlace[])[],
  headerRows: number,
  rowKeys: readonly string[],
  columns: readonly TableColumn[],
): MergeRegion[] {
  return grid.flatMap((places, row) =>
    places.flatMap(({ cell, anchor }, column): MergeRegion[] => {
      const [rowSpan, columnSpan] = [Math.max(1, cell.rowSpan ?? 1), Math.max(1, cell.columnSpan ?? 1)]
      if (!anchor || (rowSpan === 1 && columnSpan === 1)) return []
      // Merges within the headings are left out, as the dataset has data rows only. With 2 heading
      // rows, a cell in row 0 that spans 2 rows ends at 2 and passes; one that spans 3 would tie a
      // heading to data.
      if (row < headerRows) {
        if (row + rowSpan <= headerRows) return []
        throw refusal('UnsafeReplacement', 'Merged cell crosses the header/data boundary.')
      }
      return [
        {
          rows: rowKeys.slice(row, row + rowSpan),
          columns: columns.slice(column, column + columnSpan).map(({ key }) => key),
        },
      ]
    }),
  )
}

/** What a table would be bound as. */
export function bindTable(document: WordDocument, command: BindCommand) {
  const { table, dataset } = project(document, command)
  // A run without steps supplies the hashes and the result for a binding that has no view yet.
  const plan = runTablePlan(dataset, [])
  const viewState: TableViewState = {
    version: 1,
    key: command.key,
    headerRows: command.headerRows,
    columns: [...command.columns],
    baseline: table,
    dataset,
    steps: [],
    sources: {},
    outputHash: tableViewSignature(table),
    planHash: plan.planHash,
  }
  // Neither result is used: both calls are there for what they throw, before a command exists that
  // could apply the state.
  validateTableViewMetadata(viewState)
  encodeTableViewMetadata(viewState)
  return { viewState, plan }
}

/** Binds a table of the document to typed data under a key, by which plans and reads find it. */
export function planTableBind(document: WordDocument, input: unknown): SemanticPlan {
  const command = input as BindCommand
  const { tableId, key, rebind } = command
  const table = requireTable(document, { tableId })
  // A binding that couldn't be read counts too, so it isn't replaced without `rebind` either.
  if (!rebind && (table.viewState || table.viewMetadataError)) {
    throw refusal('KeyConflict', 'Table is already bound; rebind must be explicit.')
  }
  // The table itself is left out, so it can be bound again under its own key. Another table with
  // that `clientKey` is in the way even when it isn't bound, because `findTableByKey` takes the
  // first match.
  if (allTables(document).some((other) => other.id !== tableId && other.clientKey === key)) {
    throw refusal('KeyConflict', 'Binding key is already used.')
  }
  const { viewState, plan } = bindTable(document, command)
  const apply: DocxCommand = { type: 'table.view.apply', tableId, viewState, result: plan.dataset }
  return {
    commands: [apply],
    result: { key, tableId, sourceHash: plan.sourceHash, planHash: plan.planHash },
  }
}
