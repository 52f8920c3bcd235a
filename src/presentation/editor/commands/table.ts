/*
 * Builds the commands that insert, delete, merge and split in the selected table. Each command
 * turns the current cell range into one editor action, which a shared wrapper runs. After rows or
 * columns are inserted, the wrapper moves the cell selection, and the caret if there was one, onto
 * the new cells. Without selected cells the range falls back to the table's last cell, except that
 * splitting asks for a real cell selection.
 */
import type { IconName, TextIn } from '@/ui/base'
import type { EditorAction, PptxTable } from '../../model'
import type { CellRange } from '../cell-range'
import type { PresentationEditor } from '../editor-context'
import { type DeckCondition, deckCommands, type DeckFacts, isWritable } from './conditions'
import { canMergeCells, canSplitCells } from './table-cells'

/** The selected cells, else the last one: rows and columns are added at the end. */
function rangeOf({ selection }: PresentationEditor): CellRange {
  // Needs a selected table: the assertion holds because the commands' conditions ask for one.
  const { rows, colWidths } = selection.table.value!
  const [row, column] = [rows.length - 1, colWidths.length - 1]
  // In a table of 3 rows and 4 columns without selected cells, this is row 2, column 3, so a row
  // inserted below gets index 3, the end of the table.
  return selection.cells.value ?? { startRow: row, endRow: row, startColumn: column, endColumn: column }
}
/**
 * Both ends are included: rows 2 to 3 are 3 - 2 + 1 = 2 rows. This is also how many rows or
 * columns an insertion adds.
 */
const sizeOf = ({ startRow, endRow, startColumn, endColumn }: CellRange) => ({
  rows: endRow - startRow + 1,
  columns: endColumn - startColumn + 1,
})

/**
 * Wraps a function that only builds an action. The wrapper supplies the target and range, runs the
 * action and looks after the selection, so that the commands below differ just in their action and
 * extra conditions.
 */
const change = (
  text: TextIn<'pptx.table'>,
  icon: IconName,
  make: (
    target: { readonly slideId: string; readonly elementId: string },
    range: CellRange,
    table: PptxTable,
  ) => EditorAction,
  ...can: readonly DeckCondition[]
): DeckFacts => ({
  text: `pptx.table.${text}`,
  icon,
  can: [isWritable, ({ selection }) => selection.table.value !== undefined || 'pptx.cannot.noTable', ...can],
  // A condition gives true or the key of a reason. The check for a table stands before the
  // command's own conditions, which read the table without checking it again.
  run(editor) {
    const { slide, table, cells } = editor.selection
    // Read before the action runs, since the shift is worked out from the old range. Without
    // selected cells there is nothing to move afterwards.
    const { value: before } = cells
    const elementId = table.value!.id
    const action = make({ slideId: slide.value!.id, elementId }, rangeOf(editor), table.value!)
    if (editor.run([action]) && before) chooseNew(editor, elementId, before, action)
  },
})

/** What is typed next is for the new cells: it would replace the words of those that were selected. */
function chooseNew(
  { selection, text }: PresentationEditor,
  elementId: string,
  before: CellRange,
  action: EditorAction,
) {
  // With rows 2 to 3 selected, inserting below has index 4, so the selection moves down 2, to rows
  // 4 to 5. Inserting above has index 2 and a shift of 0: the same indexes are where the new rows
  // went in. Other kinds of action give 0 both ways and leave the selection as it is.
  const down = action.type === 'insertTableRows' ? action.index - before.startRow : 0
  const across = action.type === 'insertTableColumns' ? action.index - before.startColumn : 0
  if (!down && !across) return
  const { value: place } = text.place
  selection.selectCells(elementId, before.startRow + down, before.startColumn + across)
  // The first call sets one corner and this one extends to the opposite corner, so their order
  // matters.
  selection.selectCells(elementId, before.endRow + down, before.endColumn + across, { extends: true })
  if (!place?.cell) return
  // The caret keeps its position relative to the selected range: from row 3 with a shift of 2 it
  // goes to row 5.
  const cell = { row: place.cell.row + down, column: place.cell.column + across }
  text.end()
  // The new cells have to be drawn first.
  requestAnimationFrame(() => text.begin({ ...place, cell }, 'all'))
}

/** Rows, columns and cells of the selected table. */
export const tableCommands = deckCommands(
  {
    'insert.rowAbove': change('insertAbove', 'row-add', (target, range) => ({
      type: 'insertTableRows',
      ...target,
      index: range.startRow,
      count: sizeOf(range).rows,
    })),
    'insert.rowBelow': change('insertBelow', 'row-add', (target, range) => ({
      type: 'insertTableRows',
      ...target,
      index: range.endRow + 1,
      count: sizeOf(range).rows,
    })),
    'insert.columnLeft': change('insertLeft', 'column-add', (target, range, { rightToLeft }) => ({
      type: 'insertTableColumns',
      ...target,
      index: rightToLeft ? range.endColumn + 1 : range.startColumn,
      count: sizeOf(range).columns,
    })),
    'insert.columnRight': change('insertRight', 'column-add', (target, range, { rightToLeft }) => ({
      type: 'insertTableColumns',
      ...target,
      index: rightToLeft ? range.startColumn : range.endColumn + 1,
      count: sizeOf(range).columns,
    })),
    'edit.deleteRows': change(
      'deleteRows',
      'row-delete',
      (target, range) => ({ type: 'deleteTableRows', ...target, index: range.startRow, count: sizeOf(range).rows }),
      (editor) => sizeOf(rangeOf(editor)).rows < editor.selection.table.value!.rows.length || 'pptx.cannot.wholeRows',
    ),
    'edit.deleteColumns': change(
      'deleteColumns',
      'column-delete',
      (target, range) => ({
        type: 'deleteTableColumns',
        ...target,
        index: range.startColumn,
        count: sizeOf(range).columns,
      }),
      (editor) =>
        sizeOf(rangeOf(editor)).columns < editor.selection.table.value!.colWidths.length || 'pptx.cannot.wholeColumns',
    ),
    'format.mergeCells': change(
      'mergeCells',
      'merge-cells',
      (target, range) => ({ type: 'mergeTableCells', ...target, range }),
      (editor) => canMergeCells(editor.selection.table.value!, rangeOf(editor)) || 'pptx.cannot.merge',
    ),
    'format.splitCells': change(
      'splitCells',
      'split-cells',
      (target, range) => ({ type: 'unmergeTableCells', ...target, range }),
      ({ selection: { cells, table } }) =>
        (cells.value !== undefined && canSplitCells(table.value!, cells.value)) || 'pptx.cannot.split',
    ),
  },
  { isUnlisted: true },
)
