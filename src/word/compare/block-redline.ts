/*
 * Turns two lists of blocks into one in which what is new, gone, changed or moved carries a mark.
 * The lists are aligned first, then moves are sought among the steps, then each step yields its
 * blocks. A changed table aligns its columns and rows and sends the contents of matched cells back
 * through the same run, so tables inside cells go the same way. Keys decide what is equal, shared
 * tokens what passes for a changed form. Counts and the places of original paragraphs gather in
 * the instance over all calls.
 */
import {
  blockText,
  formatRuns,
  type MarkRevision,
  type ParagraphBlock,
  type RevisionMove,
  type TableBlock,
  type TableCell,
  tableCellGrid,
  tableLooksOf,
  type TablePart,
  type TableRow,
  walkBlocks,
  type WordBlock,
} from '@/word/model'
import { alignColumns } from './align-columns'
import { alignItems, type Step } from './align-items'
import { contentJson } from './document-diff'
import { type InlineComparison, linksIn, pageBreaks, textFormatKey } from './inline-redline'
import { Neighbours } from './join-neighbours'
import type { OriginalContent } from './original-content'
import { markParagraph, paragraphFormatKey, redlineParagraph } from './paragraph-redline'
import { type HalfStep, regroupParagraphs } from './regroup-paragraphs'
import type { SeenDocuments } from './seen-looks'
import { hasOtherColumns, hasOtherHeight } from './table-measures'
import { similarity, type Token } from './tokens'

/** From here on, a paragraph passes for a changed form of another. */
const ALIKE = 0.5
/** The same for one between two others that are as they were, such as a title. */
const SOMEWHAT_ALIKE = 0.25
/** What stands alone in the same place was changed, however little is left of it. */
const SAME_PLACE = 0.1

export interface BlockComparison extends InlineComparison {
  readonly originals: OriginalContent
  /** Formats that look the same in both documents are no change, whoever states them. */
  readonly looks?: SeenDocuments
}

/** Cells that are merged over rows of two tables, of which one table is made. */
class MergedRows {
  /**
   * Keyed by the row objects themselves, so a copy of a row isn't found here. Callers have to ask
   * with the rows of the tables that the constructor got.
   */
  private readonly columns = new Map<TableRow, number[]>()
  /** The columns in which a row has no cell of its own, as one from above reaches over it. */
  private readonly covered = new Map<TableRow, number[]>()

  constructor(tables: readonly TableBlock[]) {
    for (const { rows, ...table } of tables) {
      for (const row of rows) {
        this.columns.set(row, [])
        this.covered.set(row, [])
      }
      for (const { rowIndex, rowEndIndex, columnStart } of tableCellGrid({ ...table, rows })) {
        this.columns.get(rows[rowIndex]!)!.push(columnStart)
        // A cell that begins in row 2 and ends in row 4 is noted as covering rows 3 and 4; its own
        // row has it in the other map.
        for (const row of rows.slice(rowIndex + 1, rowEndIndex + 1)) this.covered.get(row)!.push(columnStart)
      }
    }
  }

  /** The first column of each cell in a row. */
  columnsOf(row: TableRow): readonly number[] {
    return this.columns.get(row)!
  }

  /**
   * Over how many rows each cell reaches once the rows of both stand together. Nothing where it would stand over others
   * after it has gone itself.
   */
  spansOf(steps: readonly Step<TableRow>[]): readonly (readonly number[])[] | undefined {
    const sources = steps.map((step) => (step.kind === 'removed' ? step.original : step.revised))
    const spans = sources.map(({ cells }) => cells.map(() => 1))
    // For each column the cell that began there last on the way down, whichever table its row came
    // from.
    const above = new Map<number, { readonly row: number; readonly cell: number }>()
    for (const [at, source] of sources.entries()) {
      for (const [cell, column] of this.columnsOf(source).entries()) above.set(column, { row: at, cell })
      for (const column of this.covered.get(source)!) {
        const owner = above.get(column)
        const kind = owner && steps[owner.row]!.kind
        // A row that is new or gone can only hold up cells of rows with the same fate. If a
        // deleted row owned a cell that reaches into a kept row, accepting the deletion would
        // leave that place without a cell.
        if (!owner || (/removed|inserted/.test(kind!) && kind !== steps[at]!.kind)) return undefined
        // Counts the rows of the result, including those that came in between from the other
        // table. With its owner at step 1, a covered row at step 3 makes the span 3, and a covered
        // row further down raises it again.
        spans[owner.row]![owner.cell] = at - owner.row + 1
      }
    }
    return spans
  }
}

const withRowSpans = (row: TableRow, spans: readonly number[]): TableRow => ({
  ...row,
  cells: row.cells.map((cell, index) => {
    // A missing span counts as 1. Cells whose span stays are handed back as the same object, and a
    // span that shrank to 1 is left out rather than written down.
    const { rowSpan: known = 1, ...rest } = cell
    const rowSpan = spans[index]!
    return rowSpan === known ? cell : rowSpan > 1 ? { ...rest, rowSpan } : rest
  }),
})

const heightOf = ({ height, heightRule }: TableRow) => ({ height, heightRule })

/** What people choose for a table or cell besides its measures. */
function tablePartLook(part: TableBlock | TableCell): string {
  // The defaults make a table that states a usual value equal to one that leaves it out, so this
  // alone isn't marked as a change.
  const { borders = {}, shading = '' } = part
  if (part.type !== 'table') return contentJson([borders, shading, part.verticalAlign ?? 'top'])
  const { styleId = '', styleOptions = { headerRow: true, bandedRows: true }, alignment = 'left' } = part
  // Options that are off drop out and the rest are sorted, so neither an explicit false nor the
  // order of the properties makes a difference.
  const options = Object.entries(styleOptions).flatMap(([option, isOn]) => (isOn ? [option] : []))
  return contentJson([styleId, options.toSorted(), borders, shading, alignment])
}

type BlockStep = Step<WordBlock> | HalfStep

/** Marks what became of the blocks of one document in another. */
export class BlockRedline {
  /**
   * Grows with each inserted step at the top level, and with each new row or column of a changed
   * table at any depth. A table that is new as a whole counts once, not by its rows.
   */
  inserted = 0
  deleted = 0
  changedParagraphs = 0
  /** Where each paragraph of the original stands in the result. */
  readonly places = new Map<string, string>()
  readonly neighbours = new Neighbours()
  private readonly keys = new WeakMap<WordBlock, string>()

  constructor(private readonly comparison: BlockComparison) {}

  /**
   * Cell contents come in with isTop false: they aren't counted as inserted or deleted blocks and
   * aren't split at section ends, and a lone block on each side is paired more readily.
   */
  run(originals: readonly WordBlock[], reviseds: readonly WordBlock[], isTop = true): readonly WordBlock[] {
    const { scope, marks } = this.comparison
    const steps = isTop ? this.alignSections(originals, reviseds) : this.align(originals, reviseds, false)
    const moves = scope.moves ? this.findMoves(steps) : new Map<BlockStep, RevisionMove>()
    // The blocks that stand for content of the original, told apart by identity when neighbours
    // are joined at the end.
    const copies = new Set<WordBlock>()
    const blocks = steps.flatMap((step): readonly WordBlock[] => {
      const before = step.kind === 'inserted' ? undefined : step.original
      const after = step.kind === 'removed' ? undefined : step.revised
      // With tables out of scope the revised one stays unmarked, and one that was removed leaves
      // no trace in the result.
      if (!scope.tables && (before?.type === 'table' || after?.type === 'table')) return after ? [after] : []
      switch (step.kind) {
        case 'equal':
          this.notePlaces(step.original, step.revised)
          return [step.revised]
        case 'inserted':
          if (isTop) this.inserted++
          return [this.markBlock(step.revised, 'insert', moves.get(step))]
        case 'removed': {
          // What can't be marked as deleted would come back unasked.
          if (step.original.type !== 'paragraph' && step.original.type !== 'table') return []
          if (isTop) this.deleted++
          const copy = this.comparison.originals.block(step.original)
          const block = this.markBlock(copy, 'delete', moves.get(step))
          copies.add(block)
          return [block]
        }
        case 'half': {
          const { original, revised, mark, isSecond } = step
          // Both halves are compared like any changed paragraph. The second gets an id of its own
          // first, as two blocks of the result would otherwise share one.
          const half = this.changedParagraph(original, isSecond ? this.secondHalf(original, revised) : revised, isTop)
          if (!mark) return [half]
          // What came or went here is the paragraph's end, not its text, so the mark goes on the
          // paragraph mark. The text has its own marks from the comparison above.
          return [{ ...half, markRevision: marks.mark(mark, { blockId: half.id, paragraphMark: true }) }]
        }
        case 'changed': {
          const changed = this.changedBlock(step.original, step.revised, isTop)
          if (changed) return [changed]
          // One table can't show both versions, so the whole old one stands deleted right before
          // the whole new one.
          const copy = this.markBlock(this.comparison.originals.block(step.original), 'delete')
          copies.add(copy)
          return [copy, this.markBlock(step.revised, 'insert')]
        }
      }
    })
    return this.neighbours.join(blocks, (block) => copies.has(block))
  }

  /** A section's end can't be marked, so that nothing may move from one side of it to the other. */
  private alignSections(originals: readonly WordBlock[], reviseds: readonly WordBlock[]): readonly BlockStep[] {
    const endsOf = (blocks: readonly WordBlock[]) =>
      blocks.flatMap((block, index) => (block.type === 'sectionBreak' ? [index] : []))
    const [ends, revisedEnds] = [endsOf(originals), endsOf(reviseds)]
    // Without equally many ends there is no telling which belong together, so the breaks are
    // aligned like other blocks.
    if (ends.length !== revisedEnds.length) return this.align(originals, reviseds, true)
    const steps: BlockStep[] = []
    let [from, revisedFrom] = [0, 0]
    for (const [index, end] of ends.entries()) {
      const revisedEnd = revisedEnds[index]!
      steps.push(...this.align(originals.slice(from, end), reviseds.slice(revisedFrom, revisedEnd), true))
      // Breaks are paired by their order, whatever they hold, and the revised one stays. With A
      // before the break in the original and after it in the revised document, A is removed in the
      // first stretch and inserted in the second.
      steps.push({ kind: 'equal', original: originals[end]!, revised: reviseds[revisedEnd]! })
      ;[from, revisedFrom] = [end + 1, revisedEnd + 1]
    }
    return [...steps, ...this.align(originals.slice(from), reviseds.slice(revisedFrom), true)]
  }

  private align(originals: readonly WordBlock[], reviseds: readonly WordBlock[], isTop: boolean): readonly BlockStep[] {
    // Where a cell has a single block on both sides, blocks of the same type are paired even
    // without a common word, at the least value that still counts.
    const isAlone = !isTop && originals.length === 1 && reviseds.length === 1
    return alignItems<WordBlock, HalfStep>(originals, reviseds, {
      keyOf: (block) => this.keyOf(block),
      likeness: (a, b) => this.likeness(a, b) ?? (isAlone && a.type === b.type ? SAME_PLACE : undefined),
      // Used where a single block on each side is left between equal ones. A likeness of 0.3 makes
      // a pair here, while elsewhere it takes 0.5.
      likenessInPlace: (a, b) =>
        this.likeness(a, b, SOMEWHAT_ALIKE) ?? (isAlone && a.type === b.type ? SAME_PLACE : undefined),
      // What moved can be shown as it is; what is gone here and new there hides which words differ.
      worthOf: (block) =>
        this.comparison.scope.moves && block.type === 'paragraph' && blockText(block).trim() ? 0.8 : 1,
      ...(this.comparison.granularity !== 'paragraph' && { regroup: regroupParagraphs }),
    })
  }

  private secondHalf(original: ParagraphBlock, revised: ParagraphBlock): ParagraphBlock {
    // The fields that tie a paragraph to its source are left out, so that the second half doesn't
    // pass for the same source paragraph as the first.
    const { sourceParaId: _, sourcePath: __, sourceAnchors: ___, ...rest } = revised
    return { ...rest, id: this.comparison.marks.freeId(original.id) }
  }

  private changedBlock(original: WordBlock, revised: WordBlock, isTop: boolean): WordBlock | undefined {
    if (original.type === 'paragraph' && revised.type === 'paragraph') {
      return this.changedParagraph(original, revised, isTop)
    }
    // Nothing comes back only from a table that can't be shown as one. Other blocks, for which
    // there is no finer comparison, are replaced by the revised one without a mark.
    return original.type === 'table' && revised.type === 'table' ? this.changedTable(original, revised) : revised
  }

  private changedParagraph(original: ParagraphBlock, revised: ParagraphBlock, isTop: boolean): ParagraphBlock {
    this.places.set(original.id, revised.id)
    const { records } = this.comparison.marks
    // The number of records before and after tells whether the comparison marked anything. At the
    // top level a paragraph counts even without a new record, inside a cell only with one.
    const before = records.length
    const result = redlineParagraph(this.comparison, original, revised)
    if (isTop || records.length > before) this.changedParagraphs++
    return result
  }

  /** Nothing where one table can't show both, for merged cells or as all rows have other columns. */
  private changedTable(before: TableBlock, after: TableBlock): TableBlock | undefined {
    // Columns are evened out first, as rows can be compared cell by cell only with the same cells
    // in them. Then rows are matched, merged cells are measured anew, and the rows of both tables
    // are put together in the order of the steps.
    const { marks, originals } = this.comparison
    const aligned = alignColumns(
      before,
      after,
      (cell) => this.cellTokens(cell),
      () => marks.freeId(`word-compared-cell-${marks.next()}`),
    )
    const { original, revised, changes } = aligned ?? { original: before, revised: after, changes: [] }
    // Has to be built from the evened-out tables, since the steps below hold their rows and these
    // are looked up by identity.
    const merges = new MergedRows([original, revised])
    const withLook = this.looksIn(revised, hasOtherColumns(original, revised, changes.includes('insert')))
    /** Where the cells of a row begin and how far they reach. */
    const gridOf = (row: TableRow) =>
      JSON.stringify([merges.columnsOf(row), row.cells.map(({ columnSpan = 1 }) => columnSpan)])
    const steps = alignItems<TableRow>(original.rows, revised.rows, {
      keyOf: (row) => this.rowKey(row),
      likeness: (a, b) => {
        // Cells of paired rows are compared by index, so their number has to agree. After columns
        // were added, each cell must also begin in the same column and reach equally far, or the
        // column changes would hit the wrong cells.
        if (a.cells.length !== b.cells.length || (aligned && gridOf(a) !== gridOf(b))) return undefined
        const [old, now] = [this.rowTokens(a), this.rowTokens(b)]
        const value = similarity(old, now)
        // Empty rows were filled in; others that share next to nothing came and went.
        return value >= SAME_PLACE ? value : old.length === 0 || now.length === 0 ? SAME_PLACE : undefined
      },
    })
    const spans = merges.spansOf(steps)
    const hasOwnColumns = before.columns?.length !== after.columns?.length && !aligned
    // Stands before anything is counted or marked, so that giving up leaves no change behind that
    // the result doesn't show. Differing column counts are accepted if at least one row was
    // paired.
    if (!spans || (hasOwnColumns && steps.every(({ kind }) => /removed|inserted/.test(kind)))) return undefined
    /** All cells of a column that came or went are one change. */
    const marksOfColumns = new Map<number, MarkRevision>()
    // The row may be a marked copy that the grid doesn't know, so its columns are looked up
    // through the row it was made from.
    const changeAt = ({ id: rowId, cells }: TableRow, index: number, from: TableRow): MarkRevision | undefined => {
      const { id: cellId, blocks, columnSpan = 1 } = cells[index]!
      const column = merges.columnsOf(from)[index]!
      // A cell over several columns belongs to none of them alone and takes no part in a column's
      // change.
      const type = columnSpan === 1 ? changes[column] : undefined
      const known = marksOfColumns.get(column)
      // The first cell met in a column makes the mark and raises the count; the rest get the same
      // mark. A new column in a table of five rows thus counts as one insertion.
      if (!type || known) return type && known
      this[type === 'insert' ? 'inserted' : 'deleted']++
      const change = marks.mark(type, { blockId: blocks[0]!.id, table: { tableId: revised.id, rowId, cellId } })
      marksOfColumns.set(column, change)
      return change
    }
    /** Whoever decides about a column alone decides about its cells in new and deleted rows, too. */
    const withColumns = (row: TableRow, from: TableRow): TableRow => ({
      ...row,
      cells: row.cells.map((cell, index) => {
        const revision = changeAt(row, index, from)
        return revision ? { ...cell, revision } : cell
      }),
    })
    const rows = steps.map((step): TableRow => {
      if (step.kind === 'removed') {
        this.deleted++
        // The row is marked first and the column's mark is put on its cells afterwards, so that it
        // stays on them.
        return withColumns(this.markRow(revised, originals.row(step.original), 'delete'), step.original)
      }
      if (step.kind === 'inserted') {
        this.inserted++
        return withColumns(this.markRow(revised, step.revised, 'insert'), step.revised)
      }
      // Rows with equal keys go through here as well: their key says nothing of heights, shading
      // or widths, and the paragraphs in them still need their places noted.
      const cells = step.revised.cells.map((cell, index): TableCell => {
        const old = step.original.cells[index]!
        const change = changeAt(step.revised, index, step.revised)
        if (!change) return withLook(old, { ...cell, blocks: this.run(old.blocks, cell.blocks, false) })
        if (change.type === 'insert') return this.markCell(cell, change)
        // In a deleted column the revised table has just an empty cell that was put in for the
        // comparison. The content comes from the original, under the id that the cell has in this
        // table.
        const copy = { ...originals.cell(old), id: cell.id }
        return this.markCell(copy, change)
      })
      return withLook(step.original, { ...step.revised, cells })
    })
    // Spans were measured per step, and each step gave exactly one row, so the indices agree.
    return withLook(original, { ...revised, rows: rows.map((row, index) => withRowSpans(row, spans[index]!)) })
  }

  /**
   * Marks tables, rows and cells that look different. All that differ in one table are one change, as another style would
   * be. Widths of cells that differ count where the columns of the table do.
   */
  private looksIn({ id: tableId, rows }: TableBlock, isResized: boolean) {
    const { scope, marks, originals } = this.comparison
    // A table without rows or cells has no block to point at, so the change names the table
    // itself.
    const blockId = rows[0]?.cells[0]?.blocks[0]!.id ?? tableId
    let change: ReturnType<typeof marks.mark> | undefined
    const looksSame = (original: TablePart, revised: TablePart): boolean => {
      if ('cells' in original) return !hasOtherHeight(original, revised as TableRow)
      // A resized table counts as different even if all else is equal, as its columns are part of
      // its look. A cell does so only if its own width changed.
      const isAsWide = !isResized || ('blocks' in original && original.width === (revised as TableCell).width)
      return isAsWide && tablePartLook(original) === tablePartLook(revised as TableBlock | TableCell)
    }
    const looksBefore = (original: TablePart, revised: TablePart): object => {
      if ('cells' in original) return { ...tableLooksOf(revised), ...heightOf(original) }
      const columns = isResized && 'rows' in original && { columns: original.columns ?? [] }
      return { ...originals.looks(original), ...columns }
    }
    return <Part extends TablePart>(original: Part, revised: Part): Part => {
      if (!scope.formatting || looksSame(original, revised)) return revised
      // Made at the first difference and then reused, so a table without any gets no mark, and one
      // with ten restyled cells gets a single one.
      change ??= marks.mark('format', { blockId, table: { tableId, property: true } })
      const { type: _, ...mark } = change
      return { ...revised, propertyRevision: { ...mark, previous: looksBefore(original, revised) } }
    }
  }

  private markCell(cell: TableCell, revision: MarkRevision): TableCell {
    const { type } = revision
    const blocks = this.comparison.marks.within(revision, () =>
      cell.blocks.map((block) => {
        const marked = this.markBlock(block, type)
        // Deleted paragraphs keep the mark on their end, as do blocks of other types whatever
        // marks they have.
        if (type === 'delete' || marked.type !== 'paragraph') return marked
        // The cell says that its paragraphs are new; only text is marked besides.
        const { markRevision: _, ...rest } = marked
        return rest
      }),
    )
    return { ...cell, blocks, revision }
  }

  markBlock(block: WordBlock, type: 'insert' | 'delete', move?: RevisionMove): WordBlock {
    if (block.type === 'table') return { ...block, rows: block.rows.map((row) => this.markRow(block, row, type)) }
    // Blocks of other kinds can't carry a mark and come back as they are. A move is passed on for
    // paragraphs and has no effect on tables.
    if (block.type !== 'paragraph') return block
    return markParagraph(this.comparison, block, type, move)
  }

  markRow(table: TableBlock, row: TableRow, type: 'insert' | 'delete'): TableRow {
    // The mark points at the first paragraph that stands directly in a cell, or at the table if
    // the row has none.
    const first = row.cells.flatMap((cell) => cell.blocks).find((block) => block.type === 'paragraph')
    const place = { blockId: first?.id ?? table.id, table: { tableId: table.id, rowId: row.id } }
    const { marks } = this.comparison
    const revision = marks.mark(type, place)
    const cells = marks.within(revision, () =>
      row.cells.map((cell) => ({ ...cell, blocks: cell.blocks.map((block) => this.markBlock(block, type)) })),
    )
    return { ...row, cells, revision }
  }

  /** Paragraphs that went from one place and came, with the same text, at another. */
  private findMoves(steps: readonly BlockStep[]): ReadonlyMap<BlockStep, RevisionMove> {
    // Blocks that aren't paragraphs give an empty text. Empty and blank texts are kept out of the
    // map below, so these blocks don't become moves.
    const textOf = (block: WordBlock) =>
      block.type === 'paragraph' ? this.textKey(this.comparison.tokensOf(block.children)) : ''
    const gone = new Map<string, BlockStep[]>()
    for (const step of steps) {
      const text = step.kind === 'removed' ? textOf(step.original) : ''
      if (text.trim()) gone.set(text, [...(gone.get(text) ?? []), step])
    }
    const moves = new Map<BlockStep, RevisionMove>()
    for (const step of gone.size > 0 ? steps : []) {
      // Each removed paragraph is used up by one that came, in document order. If a text went
      // twice and came once, the first is moved and the second stays a plain deletion.
      const from = step.kind === 'inserted' ? gone.get(textOf(step.revised))?.shift() : undefined
      if (!from) continue
      const move = this.comparison.marks.move()
      // Both steps share one move object, by which the two ends can be told to belong together.
      moves.set(from, move).set(step, move)
    }
    return moves
  }

  /** Notes that a block of the original stands in the result as another one. */
  notePlaces(original: WordBlock, result: WordBlock): void {
    const found: string[] = []
    // Ids of both blocks are paired in the order of the walk. If the result has fewer blocks
    // inside, the remaining ones of the original lead to the result itself.
    walkBlocks([result], ({ id }) => found.push(id))
    let index = 0
    walkBlocks([original], ({ id }) => this.places.set(id, found[index++] ?? result.id))
  }

  private textKey(tokens: readonly Token[]): string {
    const { whiteSpace } = this.comparison.scope
    // With white space out of scope its tokens count as empty, so texts that differ in nothing
    // else have the same key.
    return tokens.map(({ key, isSpace }) => (isSpace && !whiteSpace ? '' : key)).join('')
  }

  private keyOf(block: WordBlock): string {
    let key = this.keys.get(block)
    // Kept per block object, since aligning a table asks for the keys of its contents again. A
    // block must not be changed in place after its key was made.
    if (key === undefined) this.keys.set(block, (key = this.makeKey(block)))
    return key
  }

  private makeKey(block: WordBlock): string {
    const { scope, tokensOf } = this.comparison
    if (block.type === 'table' && scope.tables) {
      const looks = scope.formatting
        ? [
            ...[block, ...block.rows.flatMap(({ cells }) => cells)].map(tablePartLook),
            ...block.rows.map(({ height }) => height),
            contentJson([block.columns, block.rows.map(({ cells }) => cells.map(({ width }) => width))]),
          ]
        : []
      return `table ${block.rows.map((row) => this.rowKey(row)).join('\n')} ${looks.join('\n')}`
    }
    // Tables out of scope end up here too and are told apart by their text alone.
    if (block.type !== 'paragraph') return `${block.type} ${blockText(block)}`
    // Page breaks count even when formatting is out of scope, by type and by their offset in the
    // text.
    const breaks = pageBreaks(block.children).map(({ breakType, offset }) => `${breakType} ${offset}`)
    const text = [`paragraph ${this.textKey(tokensOf(block.children))}`, ...breaks].join('\u0001')
    if (!scope.formatting) return text
    const formats = formatRuns(block.children).map(
      ({ start, end, format }) => `${start} ${end} ${textFormatKey(format)}`,
    )
    const links = linksIn(block.children).map(({ start, end, target }) => `${start} ${end} ${target}`)
    // Formats and links are listed with their start and end, so the same words with the bold part
    // elsewhere get another key. The separator keeps neighbouring parts from running together.
    return [text, paragraphFormatKey(block), ...formats, ...links].join('\u0001')
  }

  private rowKey({ gridBefore = 0, gridAfter = 0, cells }: TableRow): string {
    const parts = cells.map(({ columnSpan, rowSpan, verticalMerge, blocks }) => [
      columnSpan,
      rowSpan,
      verticalMerge,
      blocks.map((block) => this.keyOf(block)),
    ])
    return JSON.stringify([gridBefore, gridAfter, parts])
  }

  private likeness(original: WordBlock, revised: WordBlock, least = ALIKE): number | undefined {
    const { scope, granularity, tokensOf } = this.comparison
    // Stays 0 for blocks of different types, and for tables when whole paragraphs are compared,
    // which is below both thresholds and so gives nothing.
    let value = 0
    if (original.type === 'paragraph' && revised.type === 'paragraph') {
      value = similarity(tokensOf(original.children), tokensOf(revised.children))
    } else if (original.type === 'table' && revised.type === 'table' && scope.tables && granularity !== 'paragraph') {
      const tokens = (table: TableBlock) => table.rows.flatMap((row) => this.rowTokens(row))
      value = similarity(tokens(original), tokens(revised))
    }
    return value >= least ? value : undefined
  }

  private rowTokens(row: TableRow): readonly Token[] {
    return row.cells.flatMap((cell) => this.cellTokens(cell))
  }

  private cellTokens(cell: TableCell): readonly Token[] {
    // A cell without text gives an empty list. A row of such cells can then be recognized as one
    // that was filled in or emptied.
    const tokens: Token[] = []
    walkBlocks(cell.blocks, (block) => {
      if (block.type === 'paragraph') tokens.push(...this.comparison.tokensOf(block.children))
    })
    return tokens
  }
}
