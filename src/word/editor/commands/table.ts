/*
 * Defines the commands that work on the table at the selection: inserting, deleting, selecting,
 * fitting, styling and aligning. The factories turn one argument into a set of facts, and their
 * actions go through inText to a method of the editor. Every group is given the same shared
 * conditions, text input and a selected table. tableCommands gathers the groups into one object
 * and adds menu commands whose children are the entries of groups already defined, so these
 * commands exist both on their own and inside a menu.
 */
import type { IconName, TextIn } from '@/ui/base'
import type { StyleOption } from '../tables/tables'
import { inText, takesText, type WordCondition, wordCommands, type WordFacts } from './conditions'

/**
 * An undefined selectedTable is what counts as being outside a table; the result is then the
 * reason and not false.
 */
const isInTable: WordCondition = ({ selectedTable }) => selectedTable.value !== undefined || 'docx.cannot.noTable'
/**
 * Commands with a further condition spread shared.can and append their own, so the basic reasons
 * come first: outside a table, docx.cannot.noTable stands ahead of docx.cannot.merge.
 */
const shared = { can: [takesText, isInTable], isUnlisted: true } as const

const row = (side: 'above' | 'below', text: TextIn<'docx.table'>): WordFacts => ({
  text: `docx.table.${text}`,
  icon: 'row-add',
  run: inText((editor) => editor.insertRow(side)),
})
const column = (side: 'left' | 'right', text: TextIn<'docx.table'>): WordFacts => ({
  text: `docx.table.${text}`,
  icon: 'column-add',
  run: inText((editor) => editor.insertColumn(side)),
})
/** Rows and columns beside the caret. */
export const tableInsertions = wordCommands(
  {
    'insert.rowAbove': row('above', 'insertAbove'),
    'insert.rowBelow': row('below', 'insertBelow'),
    'insert.columnLeft': column('left', 'insertLeft'),
    'insert.columnRight': column('right', 'insertRight'),
  },
  shared,
)

/**
 * Kept as a constant of its own because it is used twice: spread into tableCommands and listed as
 * the children of edit.deleteCells.
 */
const tableDeletions = wordCommands(
  {
    'edit.deleteRows': { text: 'docx.table.delete.rows', run: inText((editor) => editor.deleteRows()) },
    'edit.deleteColumns': { text: 'docx.table.delete.columns', run: inText((editor) => editor.deleteColumns()) },
    'edit.deleteTable': { text: 'docx.table.delete.table', run: inText((editor) => editor.deleteTable()) },
  },
  shared,
)

/**
 * The part is both the end of the text key and the argument of selectTablePart, so a new part
 * needs a text of the same name.
 */
const selecting = (part: 'table' | 'row' | 'column' | 'cell'): WordFacts => ({
  text: `docx.table.select.${part}`,
  run: inText((editor) => editor.selectTablePart(part)),
})
const tableSelections = wordCommands(
  {
    'edit.selectTable': selecting('table'),
    'edit.selectRow': selecting('row'),
    'edit.selectColumn': selecting('column'),
    'edit.selectCell': selecting('cell'),
  },
  shared,
)

const fitted = (id: 'content' | 'window' | 'fixed'): WordFacts => ({
  text: `docx.table.autoFit.${id}`,
  // A table that names no fit counts as fitted to its content, so exactly one of the three is on
  // for the values 'content', 'window' and 'fixed'.
  isOn: ({ selectedTable }) => (selectedTable.value?.autoFit ?? 'content') === id,
  run: inText((editor) => editor.setAutoFit(id)),
})
const tableFits = wordCommands(
  {
    'format.fitContent': fitted('content'),
    'format.fitWindow': fitted('window'),
    'format.fixedWidths': fitted('fixed'),
  },
  shared,
)

const option = (id: StyleOption): WordFacts => ({
  text: `docx.table.${id}`,
  // State and action use the same id, which is also the name of the text. The six options are
  // independent of each other, so several can be on at once.
  isOn: ({ isStyleOptionOn }) => isStyleOptionOn(id),
  run: inText((editor) => editor.toggleStyleOption(id)),
})
/** Which parts of a table its style sets off. */
export const tableStyleOptions = wordCommands(
  {
    'format.headerRow': option('headerRow'),
    'format.firstColumn': option('firstColumn'),
    'format.bandedRows': option('bandedRows'),
    'format.totalRow': option('totalRow'),
    'format.lastColumn': option('lastColumn'),
    'format.bandedColumns': option('bandedColumns'),
  },
  shared,
)

/**
 * The middle position is called 'center' in the argument and the text key, but the command and its
 * icon say middle.
 */
const placed = (side: 'top' | 'center' | 'bottom', icon: IconName): WordFacts => ({
  text: `docx.table.align.${side}`,
  icon,
  run: inText((editor) => editor.alignCells(side)),
})
/** Where the text stands in its cells. */
export const cellAlignments = wordCommands(
  {
    'format.cellsTop': placed('top', 'text-align-top'),
    'format.cellsMiddle': placed('center', 'text-align-middle'),
    'format.cellsBottom': placed('bottom', 'text-align-bottom'),
  },
  shared,
)

/**
 * With spreads, a later entry replaces an earlier one of the same id, so ids must be distinct
 * across the groups. Merging, splitting and distributing each add a condition of their own;
 * columns and rows are judged separately, so a table may allow one and refuse the other.
 */
export const tableCommands = {
  ...tableInsertions,
  ...tableDeletions,
  ...tableSelections,
  ...tableFits,
  ...tableStyleOptions,
  ...cellAlignments,
  ...wordCommands(
    {
      'edit.deleteCells': {
        text: 'common.delete',
        icon: 'trash',
        // The same command objects as in the table above, in one group, so a change to a deletion
        // shows up in the menu too.
        children: () => [Object.values(tableDeletions)],
      },
      'edit.selectCells': {
        text: 'docx.table.select',
        icon: 'pane-selection',
        children: () => [Object.values(tableSelections)],
      },
      'format.autoFit': {
        text: 'docx.table.autoFit',
        icon: 'autofit-column',
        children: () => [Object.values(tableFits)],
      },
      'format.repeatHeader': {
        text: 'docx.table.repeatHeaderRow',
        icon: 'table',
        // Only the first row is looked at, even if later rows are headers as well. No table and a
        // table without rows both give false, through the optional chaining and the double
        // negation.
        isOn: ({ selectedTable }) => !!selectedTable.value?.rows[0]?.isHeader,
        run: inText((editor) => editor.toggleRepeatedHeader()),
      },
      'format.mergeCells': {
        text: 'docx.table.mergeCells',
        icon: 'merge-cells',
        can: [...shared.can, ({ canMergeCells }) => canMergeCells.value || 'docx.cannot.merge'],
        run: inText((editor) => editor.mergeCells()),
      },
      'format.splitCell': {
        text: 'docx.table.splitCell',
        icon: 'split-cells',
        can: [...shared.can, ({ canSplitCell }) => canSplitCell.value || 'docx.cannot.split'],
        run: inText((editor) => editor.splitCell()),
      },
      'format.distributeColumns': {
        text: 'docx.table.distributeColumns',
        icon: 'distribute-columns',
        can: [...shared.can, ({ canDistribute }) => canDistribute.value.columns || 'docx.cannot.oneColumn'],
        run: inText((editor) => editor.distributeColumns()),
      },
      'format.distributeRows': {
        text: 'docx.table.distributeRows',
        icon: 'distribute-rows',
        can: [...shared.can, ({ canDistribute }) => canDistribute.value.rows || 'docx.cannot.oneRow'],
        run: inText((editor) => editor.distributeRows()),
      },
    },
    shared,
  ),
}
