import { KernelFailure } from '@/kernels/frame'
import {
  blockPlainText,
  type DocxCommand,
  paragraphsOf,
  type TableBlock,
  tableCellKey,
  type TableCell,
  type TableRow,
  tableViewSignature,
} from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { copyBlocks } from './copy-blocks'
import type { CommandFamily } from './family'

/** The data that a bound table shows, as far as writing it goes. */
interface Dataset {
  readonly key: string
  readonly columns: readonly { readonly key: string; readonly label?: string }[]
  readonly rows: readonly {
    readonly key: string
    readonly cells: Readonly<Record<string, { readonly display: string; readonly contentKey?: string }>>
  }[]
  readonly merges?: readonly { readonly rows: readonly string[]; readonly columns: readonly string[] }[]
}

interface ViewState {
  readonly key: string
  readonly headerRows: number
  readonly columns: readonly { readonly key: string }[]
  readonly baseline: TableBlock
  readonly sources?: Readonly<Record<string, { readonly dataset: Dataset; readonly table: TableBlock }>>
}

const textOf = (cell: TableCell): string => cell.blocks.map(blockPlainText).join('\n')

/** The cells that data came from, by the keys that it names them with. */
function contentCells({ key, baseline, sources = {} }: ViewState): Map<string, TableCell> {
  const cells = new Map<string, TableCell>()
  const add = (name: string, table: TableBlock) => {
    for (const row of table.rows) for (const cell of row.cells) cells.set(`${name}:${cell.clientKey}`, cell)
  }
  add(key, baseline)
  for (const { dataset, table } of Object.values(sources)) add(dataset.key, table)
  return cells
}

class ViewWriter {
  private readonly known = new Map<string, TableCell>()
  private readonly rows = new Map<string, TableRow>()
  private readonly used = new Set<string>()
  private readonly content: ReadonlyMap<string, TableCell>

  constructor(
    private readonly edit: DocumentEdit,
    table: TableBlock,
    private readonly state: ViewState,
    private readonly result: Dataset,
  ) {
    for (const row of table.rows) {
      this.rows.set(row.id, row)
      for (const cell of row.cells) this.known.set(cell.id, cell)
    }
    this.content = contentCells(state)
  }

  /** A row or cell keeps its id as long as the table shows it once. */
  private id(old: string | undefined, isKnown: boolean): string {
    if (old === undefined || !isKnown || this.used.has(old)) return this.edit.ids.next('created')
    this.used.add(old)
    return old
  }

  private cell(like: TableCell | undefined, display: string, clientKey: string): TableCell {
    const id = this.id(like?.id, this.known.has(like?.id ?? ''))
    const current = id === like?.id ? this.known.get(id) : undefined
    const source = current && textOf(current) === display ? current : like
    const { rowSpan: _, columnSpan: __, revision: ___, ...looks } = source ?? { blocks: [] }
    const isSame = source !== undefined && textOf(source) === display
    const blocks = isSame
      ? source === current
        ? source.blocks
        : copyBlocks(this.edit, source.blocks)
      : this.lines(display, source)
    return { ...looks, id, type: 'tableCell', clientKey, blocks }
  }

  private lines(text: string, like: TableCell | undefined) {
    const [first] = like ? paragraphsOf({ ...this.edit.document, blocks: like.blocks }) : []
    const format = first?.children.find((node) => node.type === 'text')?.format ?? first?.__paragraphMarkFormat ?? {}
    return text.split('\n').map((line) => ({
      id: this.edit.ids.paragraph(),
      type: 'paragraph' as const,
      format: first?.format ?? {},
      ...(first?.styleId !== undefined && { styleId: first.styleId }),
      children: line === '' ? [] : this.edit.textNodes(line, format),
    }))
  }

  /** Header rows stay while the columns do; other columns get their labels. */
  private header(row: TableRow, index: number): TableRow {
    const { columns } = this.result
    const isSame =
      columns.length === this.state.columns.length &&
      columns.every(({ key }, at) => key === this.state.columns[at]!.key)
    const key = row.clientKey ?? `h${index}`
    const { cells: _, ...rest } = row
    const id = this.id(row.id, this.rows.has(row.id))
    if (isSame) {
      const cells = row.cells.map((cell) => {
        const { rowSpan, columnSpan } = cell
        const next = this.cell(cell, textOf(cell), cell.clientKey ?? '')
        return { ...next, ...(rowSpan && { rowSpan }), ...(columnSpan && { columnSpan }) }
      })
      return { ...rest, id, clientKey: key, cells }
    }
    const isLast = index === this.state.headerRows - 1
    const cells = columns.map((column, at) =>
      this.cell(
        row.cells[Math.min(at, row.cells.length - 1)],
        isLast ? (column.label ?? column.key) : '',
        tableCellKey(key, column.key),
      ),
    )
    return { ...rest, id, clientKey: key, cells }
  }

  write(): TableRow[] {
    const { baseline, headerRows } = this.state
    const { columns, rows, merges = [] } = this.result
    const headers = baseline.rows.slice(0, headerRows).map((row, index) => this.header(row, index))
    const model = baseline.rows[headerRows] ?? baseline.rows.at(-1)
    const covered = new Set<string>()
    const spans = new Map<string, Pick<TableCell, 'rowSpan' | 'columnSpan'>>()
    for (const merge of merges) {
      for (const row of merge.rows) for (const column of merge.columns) covered.add(tableCellKey(row, column))
      const anchor = tableCellKey(merge.rows[0]!, merge.columns[0]!)
      covered.delete(anchor)
      const [rowSpan, columnSpan] = [merge.rows.length, merge.columns.length]
      spans.set(anchor, { ...(rowSpan > 1 && { rowSpan }), ...(columnSpan > 1 && { columnSpan }) })
    }
    const data = rows.map((row): TableRow => {
      const own = baseline.rows.find((one) => one.clientKey === row.key)
      const { cells: _, isHeader: __, revision: ___, ...looks } = own ?? model ?? { id: '', cells: [] }
      const id = this.id(own?.id, this.rows.has(own?.id ?? ''))
      const cells = columns.flatMap(({ key }, at) => {
        const cellKey = tableCellKey(row.key, key)
        if (covered.has(cellKey)) return []
        const { display = '', contentKey = '' } = row.cells[key] ?? {}
        const like = this.content.get(contentKey)
        // Without a cell that it came from, a value looks like those above it.
        const written = like
          ? this.cell(like, display, cellKey)
          : this.cell(withoutId(model?.cells[Math.min(at, model.cells.length - 1)]), display, cellKey)
        return [{ ...written, ...spans.get(cellKey) }]
      })
      return { ...looks, id, type: 'tableRow', clientKey: row.key, cells }
    })
    return [...headers, ...data]
  }
}

const withoutId = (cell: TableCell | undefined): TableCell | undefined => cell && { ...cell, id: '' }

function applyView(edit: DocumentEdit, { tableId, viewState, result }: DocxCommand<'table.view.apply'>): void {
  edit.isTracked = false
  const { viewMetadataError: _, columns: widths, ...table } = edit.table(tableId)
  edit.checkBlocks([tableId])
  const state = viewState as ViewState
  const data = result as Dataset
  const isSound = Array.isArray(data?.columns) && Array.isArray(data.rows) && Array.isArray(state?.baseline?.rows)
  if (!isSound || data.columns.length === 0) {
    throw new KernelFailure('InvalidArgument', 'The table view holds no data to show.')
  }
  const rows = new ViewWriter(edit, { ...table }, state, data).write()
  if (rows.length === 0) throw new KernelFailure('InvalidArgument', 'A table view must leave at least one row.')
  const count = data.columns.length
  const columns = widths?.length === count ? widths : Array.from({ length: count }, () => ({}))
  const next: TableBlock = { ...table, columns, clientKey: state.key, rows }
  edit.replace({ ...next, viewState: { ...state, outputHash: tableViewSignature(next) } })
}

export const tableViewCommands = { 'table.view.apply': applyView } satisfies CommandFamily
