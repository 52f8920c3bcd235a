/*
 * Rewrites a table of the document so that it shows the result of a view, with the dataset's rows,
 * columns and merges. The command checks its input, lets ViewWriter build header rows and then
 * data rows, and replaces the table only if no tracked text would change and no comment or named
 * bookmark would be lost. ViewWriter takes ids and content from the table as it stands, and looks
 * and original content from the tables in the view state. Its set of claimed ids is shared by
 * headers and data, so the order of building decides who gets a cell that two places ask for.
 */
import { KernelFailure } from '@/kernels/frame'
import {
  blockPlainText,
  type DocxCommand,
  paragraphsOf,
  rangeMarkerOf,
  type TableBlock,
  tableCellGrid,
  tableCellKey,
  type TableCell,
  type TableRow,
  tableViewSignature,
  walkInlineNodes,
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
    /**
     * A contentKey is spelled as in contentCells: a dataset's key, a colon and the cell's
     * clientKey. A column without an entry here becomes an empty cell.
     */
    readonly cells: Readonly<Record<string, { readonly display: string; readonly contentKey?: string }>>
  }[]
  /**
   * The first row and first column name the cell that stays, and the lengths of the lists become
   * its spans, so neither list may be empty.
   */
  readonly merges?: readonly { readonly rows: readonly string[]; readonly columns: readonly string[] }[]
}

interface ViewState {
  readonly key: string
  readonly headerRows: number
  /**
   * Keys in the grid order of the baseline; headerCells turns grid positions into keys by indexing
   * here.
   */
  readonly columns: readonly { readonly key: string }[]
  readonly baseline: TableBlock
  readonly sources?: Readonly<Record<string, { readonly dataset: Dataset; readonly table: TableBlock }>>
}

const textOf = (cell: TableCell): string => cell.blocks.map(blockPlainText).join('\n')

/** The cells that data came from, by the keys that it names them with. */
function contentCells({ key, baseline, sources = {} }: ViewState): Map<string, TableCell> {
  const cells = new Map<string, TableCell>()
  const add = (name: string, table: TableBlock) => {
    // The table's key in front keeps cells of different tables apart when their clientKeys are
    // equal.
    for (const row of table.rows) for (const cell of row.cells) cells.set(`${name}:${cell.clientKey}`, cell)
  }
  add(key, baseline)
  for (const { dataset, table } of Object.values(sources)) add(dataset.key, table)
  return cells
}

/** Cells of header rows by the column in which they begin, with the columns that they cover. */
function headerCells({ baseline, headerRows, columns }: ViewState) {
  const rows = Array.from({ length: headerRows }, () => new Map<string, { cell: TableCell; covers: string[] }>())
  for (const { cell, rowIndex, columnStart, columnEnd } of tableCellGrid(baseline)) {
    // columnEnd is inclusive, hence the + 1: with columns a, b, c, a cell from 1 to 2 covers b and
    // c and is filed under b. A cell beyond the known columns covers nothing and is skipped.
    const covers = columns.slice(columnStart, columnEnd + 1).map(({ key }) => key)
    if (covers[0] !== undefined) rows[rowIndex]?.set(covers[0], { cell, covers })
  }
  return rows
}

class ViewWriter {
  /** The cells and rows that the table shows now: by their ids, and by their keys, which are in the file, too. */
  private readonly cells = new Map<string, TableCell>()
  private readonly rows = new Map<string, TableRow>()
  /**
   * Ids that shown() has handed out. Without it two places of the view could end up with the same
   * id.
   */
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
      if (row.clientKey !== undefined) this.rows.set(`key:${row.clientKey}`, row)
      for (const cell of row.cells) {
        this.cells.set(cell.id, cell)
        if (cell.clientKey !== undefined) this.cells.set(`key:${cell.clientKey}`, cell)
      }
    }
    this.content = contentCells(state)
  }

  /** What the table shows of a row or cell already; each goes to one place. */
  private shown<Shown extends TableRow | TableCell>(
    all: ReadonlyMap<string, Shown>,
    like: Shown | undefined,
    clientKey: string,
    fits: (one: Shown) => boolean = () => true,
  ): Shown | undefined {
    // A match by clientKey goes before one by id. Among those still free, one that fits wins; if
    // none fits, the first still passes on its identity.
    const known = [all.get(`key:${clientKey}`), like && all.get(like.id)]
    const free = known.filter((one) => one !== undefined && !this.used.has(one.id))
    const found = free.find((one) => one && fits(one)) ?? free[0]
    if (found) this.used.add(found.id)
    return found
  }

  private cell(like: TableCell | undefined, display: string, clientKey: string): TableCell {
    const says = (one: TableCell | undefined) => one !== undefined && textOf(one) === display
    const current = this.shown(this.cells, like, clientKey, says)
    // Text decides the source: the cell already here if it reads as display, else the cell it is
    // modelled on if that does. If neither does, the source lends only its looks.
    const source = says(current) ? current : says(like) ? like : (current ?? like)
    // Spans and revision belong to the cell's old place; headers() and write() add the spans of
    // the new layout.
    const { rowSpan: _, columnSpan: __, revision: ___, ...looks } = source ?? { blocks: [] }
    // A cell that stays itself keeps its very blocks, and content of another cell is copied.
    // Differing text is built anew by lines(): "a\nb" gives two paragraphs, an empty display one
    // without children.
    const blocks = !says(source)
      ? this.lines(display, source)
      : source === current
        ? source!.blocks
        : copyBlocks(this.edit, source!.blocks)
    const id = current?.id ?? this.edit.ids.next('created')
    return { ...looks, id, type: 'tableCell', clientKey, blocks }
  }

  private lines(text: string, like: TableCell | undefined) {
    const [first] = like ? paragraphsOf({ ...this.edit.document, blocks: like.blocks }) : []
    // The first text node sets the look; a paragraph without text falls back on the format of its
    // mark.
    const format = first?.children.find((node) => node.type === 'text')?.format ?? first?.__paragraphMarkFormat ?? {}
    return text.split('\n').map((line) => ({
      id: this.edit.ids.paragraph(),
      type: 'paragraph' as const,
      format: first?.format ?? {},
      ...(first?.styleId !== undefined && { styleId: first.styleId }),
      children: line === '' ? [] : this.edit.textNodes(line, format),
    }))
  }

  /** Columns keep their headings, with what these span; new ones get their labels. */
  private headers(): TableRow[] {
    const { columns } = this.result
    const { baseline, headerRows } = this.state
    const own = headerCells(this.state)
    const covered = new Set<string>()
    return baseline.rows.slice(0, headerRows).map((row, index) => {
      const rowKey = row.clientKey ?? `h${index}`
      const cells = columns.flatMap(({ key, label = key }, at): TableCell[] => {
        if (covered.has(`${index} ${at}`)) return []
        const clientKey = tableCellKey(rowKey, key)
        const heading = own[index]!.get(key)
        if (!heading) {
          const beside = row.cells[Math.min(at, row.cells.length - 1)]
          // Only the lowest header row gets the label of a new column; rows above it stay blank
          // there.
          return [this.cell(beside && { ...beside, id: '' }, index === headerRows - 1 ? label : '', clientKey)]
        }
        const { cell, covers } = heading
        // A heading spans only as far as its columns still follow one another. If it covered a, b,
        // c and the view shows a, b, d, offset 2 is the first mismatch and the span becomes 2.
        const left = covers.findIndex((one, offset) => one !== columns[at + offset]?.key)
        const [rowSpan, columnSpan] = [Math.max(1, cell.rowSpan ?? 1), left < 0 ? covers.length : left]
        for (let down = 0; down < rowSpan; down++) {
          for (let right = 0; right < columnSpan; right++) covered.add(`${index + down} ${at + right}`)
        }
        const spans = { ...(rowSpan > 1 && { rowSpan }), ...(columnSpan > 1 && { columnSpan }) }
        return [{ ...this.cell(cell, textOf(cell), clientKey), ...spans }]
      })
      return { ...this.row(row, rowKey), cells }
    })
  }

  /** A row as it looks now, or as one like it did. */
  private row(like: TableRow | undefined, clientKey: string): Omit<TableRow, 'cells'> {
    const current = this.shown(this.rows, like, clientKey)
    const { cells: _, revision: __, ...looks } = current ?? like ?? { type: 'tableRow' as const, cells: [] }
    return { ...looks, id: current?.id ?? this.edit.ids.next('created'), clientKey }
  }

  write(): TableRow[] {
    const { baseline, headerRows } = this.state
    const { columns, rows, merges = [] } = this.result
    const headers = this.headers()
    // The first row below the headers is the model for new rows; a baseline of headers alone
    // offers its last row.
    const model = baseline.rows[headerRows] ?? baseline.rows.at(-1)
    const covered = new Set<string>()
    const spans = new Map<string, Pick<TableCell, 'rowSpan' | 'columnSpan'>>()
    for (const merge of merges) {
      for (const row of merge.rows) for (const column of merge.columns) covered.add(tableCellKey(row, column))
      const anchor = tableCellKey(merge.rows[0]!, merge.columns[0]!)
      // The anchor is taken out again because it has to be written: rows r1, r2 in one column
      // cover both places, r1 stays with a rowSpan of 2, and r2 gets no cell.
      covered.delete(anchor)
      const [rowSpan, columnSpan] = [merge.rows.length, merge.columns.length]
      spans.set(anchor, { ...(rowSpan > 1 && { rowSpan }), ...(columnSpan > 1 && { columnSpan }) })
    }
    const data = rows.map((row): TableRow => {
      const own = baseline.rows.find((one) => one.clientKey === row.key)
      // isHeader is dropped since the model may itself be a header row, and data rows must not
      // repeat as headings.
      const { isHeader: _, ...looks } = this.row(own ?? (model && { ...model, id: '' }), row.key)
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
      return { ...looks, cells }
    })
    return [...headers, ...data]
  }
}

const withoutId = (cell: TableCell | undefined): TableCell | undefined => cell && { ...cell, id: '' }

/** Comments on the text of a table, and the bookmarks in it that people or references name. */
function anchorsIn(rows: readonly TableRow[]): Map<string, string> {
  const found = new Map<string, string>()
  const blocks = rows.flatMap(({ cells }) => cells.flatMap((cell) => cell.blocks))
  walkInlineNodes(blocks, (node) => {
    // Names without a leading underscore count, and so do those that start with _Ref; _GoBack does
    // not.
    const bookmark = node.type === 'bookmark' ? node.name : rangeMarkerOf(node)?.name
    if (node.type === 'commentAnchor') found.set(`comment ${node.commentId}`, 'a comment')
    else if (bookmark && /^(?!_)|^_Ref/.test(bookmark)) found.set(`bookmark ${bookmark}`, `the bookmark "${bookmark}"`)
  })
  return found
}

/**
 * Nested arrays keep the cell borders in the comparison, so "ab" beside an empty cell differs from
 * "a" beside "b".
 */
const textsOf = (rows: readonly TableRow[]) => JSON.stringify(rows.map(({ cells }) => cells.map(textOf)))

function applyView(edit: DocumentEdit, { tableId, viewState, result }: DocxCommand<'table.view.apply'>): void {
  const { isTracked } = edit
  // Tracking is remembered above and then switched off, as the table is replaced in one piece and
  // not as a tracked change.
  edit.isTracked = false
  const { viewMetadataError: _, columns: widths, ...table } = edit.table(tableId)
  edit.checkBlocks([tableId])
  const state = viewState as ViewState
  const data = result as Dataset
  // The casts check nothing at run time, so the arrays that ViewWriter walks are tested here,
  // before data.columns is read.
  const isSound = Array.isArray(data?.columns) && Array.isArray(data.rows) && Array.isArray(state?.baseline?.rows)
  if (!isSound || data.columns.length === 0) {
    throw new KernelFailure('InvalidArgument', 'The table view holds no data to show.')
  }
  const rows = new ViewWriter(edit, { ...table }, state, data).write()
  if (rows.length === 0) throw new KernelFailure('InvalidArgument', 'A table view must leave at least one row.')
  // A view that leaves all texts in place passes even while changes are tracked.
  if (isTracked && textsOf(rows) !== textsOf(table.rows)) {
    const message = 'This document tracks changes, and a new view of a table can’t be tracked. Turn tracking off first.'
    throw new KernelFailure('UnsafeReplacement', message)
  }
  // Cells with new text have lost what was anchored in the old one, so the finished rows are
  // compared, not the keys.
  const left = anchorsIn(rows)
  for (const [anchor, name] of anchorsIn(table.rows)) {
    if (left.has(anchor)) continue
    const message = `This view leaves out text that carries ${name}. Keep its row and column, or remove that first.`
    throw new KernelFailure('UnsafeReplacement', message)
  }
  const count = data.columns.length
  // Widths are kept by number of columns alone; with another number all columns start without one.
  const columns = widths?.length === count ? widths : Array.from({ length: count }, () => ({}))
  const next: TableBlock = { ...table, columns, clientKey: state.key, rows }
  // The signature is taken last, from the table with its new rows, columns and key.
  edit.replace({ ...next, viewState: { ...state, outputHash: tableViewSignature(next) } })
}

export const tableViewCommands = { 'table.view.apply': applyView } satisfies CommandFamily
