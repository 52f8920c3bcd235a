/*
 * Answers questions about the tables of a document: their grid and binding, the plan behind them,
 * and their rows. Typed values do not come from the cells but from running the stored plan again,
 * and are matched with the table's rows by client key. That happens only while the table counts as
 * bound; otherwise rows are still returned, with texts alone. Long answers come in pages by `from`
 * and `limit`, and sensitive content is masked when rows are read.
 */
import { type TableBlock, type TableCell, tableViewSignature, tracksChanges, type WordDocument } from '@/word/model'
import { redacted, sensitiveBlockIds } from '../reading/sensitive-blocks'
import { defined } from '../reading/table-layout'
import { refusal } from '../errors'
import {
  allTables,
  bindingFault,
  bindingStatus,
  cellText,
  findTableByKey,
  requireTable,
  requireTableView,
  type TableTarget,
} from './binding'
import { canonicalHash, type DatasetRow, defaultTableLimits, type TableDataset } from './dataset'
import { buildTableGrid, MOST_HEADER_ROWS } from './grid'
import type { TableViewState } from './view-metadata'
import { runView } from './view-plan'

type Fields = Readonly<Record<string, unknown>>

/**
 * With 120 rows and a limit of 50, a page from 50 names 100 as the next; from 100 the sum is 150,
 * so there is none. A page that ends exactly at the total has no next one either.
 */
const nextOf = (from: number, limit: number, total: number) => (from + limit < total ? { nextFrom: from + limit } : {})

/** What a table shows as data, as long as it is what its plan made of it. */
function currentOutput(table: TableBlock): TableDataset | undefined {
  // Without this condition a table edited by hand would be given values that its cells no longer
  // show.
  return bindingStatus(table) === 'bound' ? runView(table.viewState as TableViewState).dataset : undefined
}

/**
 * Takes undefined too, since header rows or rows of an unbound table may have no match in the
 * output.
 */
const rowFacts = (row: DatasetRow | undefined) => defined({ parent: row?.parent, kind: row?.kind })

/**
 * Wider than what captureTableSource accepts, so a cell that is not complex here can still be
 * refused there.
 */
const PLAIN: ReadonlySet<string> = new Set(['text', 'tab', 'break', 'bookmark', 'commentAnchor'])

/**
 * A block that is not a paragraph, such as a nested table, is enough to make the cell complex.
 */
const isComplex = ({ blocks }: TableCell) =>
  blocks.some((block) => block.type !== 'paragraph' || block.children.some(({ type }) => !PLAIN.has(type)))

/** A table's grid, how it can be bound, and whether it is. */
export function inspectTable(document: WordDocument, target: TableTarget, from = 0, limit = 50): Fields {
  const table = requireTable(document, target)
  // Has an entry for each place, so a merged cell turns up in several. Its text is given only at
  // the anchor and is empty elsewhere, which keeps it from being read twice.
  const grid = buildTableGrid(table)
  const output = currentOutput(table)
  // Kept apart from `output` because a table may have a readable state without being bound.
  // Columns come from the output, else from this state, else from the first grid row as strings
  // with the keys c0, c1 and so on.
  const state = bindingFault(table) === undefined ? (table.viewState as TableViewState | undefined) : undefined
  // A Map made from undefined is empty, so an unbound table needs no case of its own below.
  const outputRows = new Map(output?.rows.map((row) => [row.key, row]))
  const rows = table.rows.slice(from, from + limit)
  // Only the cells of this page: `unsupportedCells` has to be gathered over all pages, whereas
  // `spansPresent` looks at the whole table.
  const cells = rows.flatMap((row) => row.cells)
  return defined({
    revision: document.revision,
    tableId: table.id,
    key: table.clientKey,
    rowCount: table.rows.length,
    columnCount: grid[0]?.length ?? 0,
    hash: tableViewSignature(table),
    bindingStatus: bindingStatus(table),
    metadataError: bindingFault(table),
    limits: defaultTableLimits,
    constraints: {
      maxHeaderRows: MOST_HEADER_ROWS,
      trackingEnabled: tracksChanges(document),
      spansPresent: table.rows.some((row) =>
        row.cells.some(({ rowSpan = 1, columnSpan = 1 }) => rowSpan > 1 || columnSpan > 1),
      ),
      unsupportedCells: cells.filter(isComplex).map(({ id }) => ({
        cellId: id,
        reason: 'Complex content is protected; text-table binding is required.',
      })),
      annotationPolicy: 'Retain identities; reject anchor loss/copy and tracked structural changes.',
      newAxisMinimumAverageWidthPt: 36,
    },
    supportedOperations: ['filter', 'sort', 'group', 'derive', 'join', 'append', 'transpose'],
    columns:
      output?.columns ??
      state?.columns ??
      (grid[0] ?? []).map(({ cell }, index) => ({ key: `c${index}`, label: cellText(cell), type: 'string' })),
    total: table.rows.length,
    returned: rows.length,
    from,
    ...nextOf(from, limit, table.rows.length),
    rows: rows.map((row, index) =>
      defined({
        rowId: row.id,
        rowKey: row.clientKey,
        ...rowFacts(outputRows.get(row.clientKey ?? '')),
        header: row.isHeader,
        cells: grid[from + index]!.map(({ cell, anchor }) =>
          defined({
            cellId: cell.id,
            key: cell.clientKey,
            text: anchor ? cellText(cell) : '',
            anchor,
            rowSpan: cell.rowSpan,
            columnSpan: cell.columnSpan,
          }),
        ),
      }),
    ),
  })
}

/** The plan of a bound table, step by step. */
export function readTableView(document: WordDocument, target: TableTarget, from = 0, limit = 50): Fields {
  const table = requireTable(document, target)
  const state = requireTableView(table)
  const { steps, sources, headerRows, columns, planHash } = state
  // The pages are made of steps here, not of rows; dependencies, columns and sources are given in
  // full on each page.
  const shown = steps.slice(from, from + limit)
  // `hash` and `planHash` are those stored with the view, while the hashes of the baseline and of
  // the sources are worked out anew from their data.
  return {
    revision: document.revision,
    tableId: table.id,
    key: state.key,
    baselineHash: canonicalHash(state.dataset),
    dependencies: runView(state).dependencies,
    planHash,
    hash: state.outputHash,
    headerRows,
    columns,
    total: steps.length,
    from,
    returned: shown.length,
    steps: shown,
    ...nextOf(from, limit, steps.length),
    sources: Object.entries(sources).map(([name, { dataset }]) => ({
      name,
      key: dataset.key,
      sourceVersion: dataset.sourceVersion,
      hash: canonicalHash(dataset),
    })),
  }
}

/** A table's rows: texts, and typed values with their lineage where it is bound. */
export function readTableRows(document: WordDocument, { tableId, key }: TableTarget, from = 0, limit = 50): Fields {
  // `tableId` decides when both are given; the key is looked at only without it.
  const table =
    tableId === undefined ? findTableByKey(document, key ?? '') : allTables(document).find(({ id }) => id === tableId)
  if (!table) throw refusal('TargetNotFound', 'Table not found.')
  const hidden = sensitiveBlockIds(document)
  // For a sensitive table the plan is not even run, so neither its columns nor any typed value can
  // get into the answer.
  const output = hidden.has(table.id) ? undefined : currentOutput(table)
  const outputRows = new Map(output?.rows.map((row) => [row.key, row]))
  const rows = table.rows.slice(from, from + limit)
  return defined({
    revision: document.revision,
    tableId: table.id,
    key: table.clientKey,
    columns: output?.columns,
    total: table.rows.length,
    from,
    returned: rows.length,
    ...nextOf(from, limit, table.rows.length),
    rows: rows.map((row) =>
      defined({
        rowId: row.id,
        rowKey: row.clientKey,
        ...rowFacts(outputRows.get(row.clientKey ?? '')),
        header: row.isHeader,
        cells: row.cells.map((cell) => {
          // One sensitive block is enough to mask the whole cell, as its text is returned in one
          // piece.
          const isHidden = hidden.has(table.id) || cell.blocks.some(({ id }) => hidden.has(id))
          // A key such as r0/sum splits into the row r0 and the column sum. A cell without a key
          // yields neither, and so has no typed value.
          const [rowKey, columnKey] = cell.clientKey?.split('/') ?? []
          // The typed value has to go along with the text, or `rawValue` would tell what `text`
          // masks. The ids of cell and blocks are still given.
          const data = isHidden ? undefined : outputRows.get(rowKey ?? '')?.cells[columnKey ?? '']
          return defined({
            cellId: cell.id,
            rowKey,
            columnKey,
            rawValue: data?.value,
            origins: data?.origins,
            blockIds: cell.blocks.map(({ id }) => id),
            text: isHidden ? redacted : cellText(cell),
            columnSpan: cell.columnSpan,
            rowSpan: cell.rowSpan,
          })
        }),
      }),
    ),
  })
}
