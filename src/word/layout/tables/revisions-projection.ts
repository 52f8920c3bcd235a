/*
 * Turns a table into what one view of the tracked changes shows, working from the outside in: gone
 * columns go first, then cell contents are adapted and nested tables projected by the same
 * function, and last the rows are hidden or shown. Whatever stays unchanged keeps its identity, so
 * callers can compare by reference.
 */
import {
  changesOfMark,
  paragraphForView,
  type TableBlock,
  type TableCell,
  type TableRow,
  type WordBlock,
  type WordStyle,
  withoutGoneColumns,
} from '@/word/model'
import { hidesDeletions, isParagraphHidden } from '../blocks/visibility'
import { joinParagraphs, withoutJoined } from '../blocks/joined-paragraphs'

interface Remembered {
  readonly styles: readonly WordStyle[]
  readonly view: string
  readonly table: TableBlock
}
/**
 * One entry for a table, so another view or styles array replaces the last result.
 */
const known = new WeakMap<TableBlock, Remembered>()

/** A table as a view of the tracked changes shows it: without rows and columns that are deleted, or not inserted yet. */
export function projectTableRevisions(table: TableBlock, styles: readonly WordStyle[], view: string): TableBlock {
  const entry = known.get(table)
  if (entry?.styles === styles && entry.view === view) return entry.table
  const projected = project(table, styles, view)
  const result = { styles, view, table: projected }
  known.set(table, result)
  // Projecting a result again with the same styles and view returns it unchanged.
  known.set(projected, result)
  return projected
}

function project(whole: TableBlock, styles: readonly WordStyle[], view: string): TableBlock {
  // Deletions follow the view's own rule; other changes count as gone in the original view alone.
  const isGone = ({ revision }: TableRow | TableCell) =>
    changesOfMark(revision).some(({ type }) => (type === 'delete' ? hidesDeletions(view) : view === 'original'))
  const table = withoutGoneColumns(whole, { isGone, keepsWidth: view === 'original' }) ?? whole
  const isSeen = (block: WordBlock): boolean => {
    if (block.type === 'paragraph') return !isParagraphHidden(block, styles, view)
    return block.type === 'table' ? block.rows.some((row) => !row.hidden) : true
  }
  const holdsSeen = ({ blocks, style }: TableCell) => style?.display !== 'none' && blocks.some(isSeen)
  const rows = table.rows.map((row): TableRow => {
    const cells = row.cells.map((cell): TableCell => {
      const seen = cell.blocks.map((block) => (block.type === 'paragraph' ? paragraphForView(block, view) : block))
      // Joining comes after the paragraphs are adapted to the view, as it works on their adapted
      // form.
      const joined = withoutJoined(joinParagraphs(seen, styles, view))
      const blocks = joined.map((block) =>
        block.type === 'table' ? projectTableRevisions(block, styles, view) : block,
      )
      const isSame =
        blocks.length === cell.blocks.length && blocks.every((block, index) => block === cell.blocks[index])
      return isSame ? cell : { ...cell, blocks }
    })
    const own = cells.every((cell, index) => cell === row.cells[index]) ? row : { ...row, cells }
    const spans = cells.some((cell) => (cell.rowSpan ?? 1) > 1)
    // Gone rows stay in the list, marked hidden, so row indices hold. One with a cell of rowSpan 2
    // isn't hidden here, because that cell reaches into the next row.
    if (isGone(row) && !spans) return { ...own, hidden: true }
    // A row that only its mark hides shows what it holds.
    return own.hidden && own.__docxHiddenRowMark && cells.some(holdsSeen) ? { ...own, hidden: false } : own
  })
  if (rows.every((row, index) => row === table.rows[index])) return table
  return { ...table, rows }
}
