/*
 * Declares the commands that insert, delete, size, hide, show, move and lock cells, rows and
 * columns. Small factories take an axis and build what rows and columns have in common, so that
 * the two can't drift apart. The `run` functions hold hardly any logic: they pass the work on to
 * the sheets, the clipboard or the selection shift, and only locking puts its actions together
 * here. Entries with a `can` of their own name `hasCells` again at its start; the others leave
 * conditions to the options at the end.
 */
import type { IconName, TextIn } from '@/ui/base'
import type { Axis } from '../../session'
import type { WorkbookEditor } from '../editor-context'
import { allows, hasCells, leavesSome, opens, workbookCommands, type WorkbookFacts } from './conditions'
import { shiftSelectedCells } from './shift-cells'

/**
 * The capital letter is needed inside of text keys and permission names: `insert${named('row')}s`
 * gives `insertRows`.
 */
const named = (axis: Axis) => (axis === 'row' ? 'Row' : 'Column')

const inserting = (axis: Axis): WorkbookFacts => ({
  text: `xlsx.cells.insert${named(axis)}s`,
  icon: `${axis}-add`,
  can: [hasCells, allows(`insert${named(axis)}s`)],
  run: ({ sheets }) => sheets.insert(axis),
})
/**
 * Deleting and hiding ask for `leavesSome` on top of the permission, since these two take lines
 * away from what is shown. Inserting, fitting and showing do without it.
 */
const deleting = (axis: Axis): WorkbookFacts => ({
  text: `xlsx.cells.delete${named(axis)}s`,
  icon: `${axis}-delete`,
  can: [hasCells, allows(`delete${named(axis)}s`), leavesSome(axis)],
  run: ({ sheets }) => sheets.delete(axis),
})
/**
 * The text keys are written out, as they differ in more than the name of the axis: rows have a
 * height, columns a width.
 */
const fitting = (axis: Axis): WorkbookFacts => ({
  text: axis === 'row' ? 'xlsx.cells.autoFitRowHeight' : 'xlsx.cells.autoFitColumnWidth',
  icon: `autofit-${axis}`,
  can: [hasCells, allows(`format${named(axis)}s`)],
  run: ({ sheets }) => sheets.autoFit(axis),
})
/**
 * Hiding needs the permission to format rows or columns, as sizing does, and not the one to delete
 * them.
 */
const hiding = (axis: Axis, key: string): WorkbookFacts => ({
  text: `xlsx.cells.hide${named(axis)}s`,
  icon: 'eye-off',
  keys: [key],
  can: [hasCells, allows(`format${named(axis)}s`), leavesSome(axis)],
  run: ({ sheets }) => sheets.setHidden(axis, true),
})
const showing = (axis: Axis, key: string): WorkbookFacts => ({
  text: `xlsx.cells.unhide${named(axis)}s`,
  icon: 'eye',
  keys: [key],
  can: [hasCells, allows(`format${named(axis)}s`)],
  run: ({ sheets }) => sheets.setHidden(axis, false),
})
/**
 * Text and icon come from the caller, because each axis has two directions: -1 is up or left, 1 is
 * down or right.
 */
const moving = (axis: Axis, step: 1 | -1, text: TextIn<'xlsx.ribbon'>, icon: IconName): WorkbookFacts => ({
  text: `xlsx.ribbon.${text}`,
  icon,
  run: ({ sheets }) => sheets.moveBy(axis, step),
})
/**
 * Anything but an explicit `false` counts as locked, so a cell whose style says nothing about
 * protection is locked.
 */
const isLocked = ({ formats }: WorkbookEditor) => formats.style.value.protection?.locked !== false

/** Cells, rows and columns: how many there are, in which order, and how large. */
export const cellCommands = workbookCommands(
  {
    'insert.selected': {
      text: 'xlsx.ribbon.insert',
      icon: 'row-add',
      keys: ['Ctrl+Shift+=', 'Ctrl++'],
      run: (editor) => shiftSelectedCells(editor, 'insert'),
    },
    'edit.deleteSelected': {
      text: 'xlsx.ribbon.delete',
      icon: 'row-delete',
      keys: ['Ctrl+-'],
      run: (editor) => shiftSelectedCells(editor, 'delete'),
    },
    'insert.cells': { text: 'xlsx.menu.insertCells', icon: 'table-grid', run: opens('insertCells') },
    'insert.rows': inserting('row'),
    'insert.columns': inserting('column'),
    'insert.waiting': {
      text: 'xlsx.grid.insertCopiedRows',
      icon: 'row-add',
      can: [hasCells, ({ clipboard }) => clipboard.waitingAxis() !== undefined || 'xlsx.cannot.noLinesCopied'],
      // The second condition above gives `true` or the key of a reason: without a waiting axis,
      // that is `xlsx.cannot.noLinesCopied`.
      run: ({ clipboard }) => clipboard.insertWaiting(),
    },
    'insert.rowsBelow': {
      text: 'xlsx.grid.insertRowsBelow',
      icon: 'row-add',
      can: [hasCells, allows('insertRows')],
      // The second argument is what sets this apart from `insert.rows`, which names no place.
      run: ({ sheets }) => sheets.insert('row', 'after'),
    },
    'insert.columnsRight': {
      text: 'xlsx.grid.insertColumnsRight',
      icon: 'column-add',
      can: [hasCells, allows('insertColumns')],
      run: ({ sheets }) => sheets.insert('column', 'after'),
    },
    'edit.deleteCells': { text: 'xlsx.menu.deleteCells', icon: 'clear-contents', run: opens('deleteCells') },
    'edit.deleteRows': deleting('row'),
    'edit.deleteColumns': deleting('column'),
    'format.rowHeight': {
      text: 'xlsx.cells.rowHeight',
      icon: 'match-height',
      can: [hasCells, allows('formatRows')],
      run: ({ sheets }) => sheets.askSize('row'),
    },
    'format.columnWidth': {
      text: 'xlsx.cells.columnWidth',
      icon: 'match-width',
      can: [hasCells, allows('formatColumns')],
      run: ({ sheets }) => sheets.askSize('column'),
    },
    'format.fitRows': fitting('row'),
    'format.fitColumns': fitting('column'),
    'format.hideRows': hiding('row', 'Ctrl+9'),
    'format.hideColumns': hiding('column', 'Ctrl+0'),
    'format.showRows': showing('row', 'Ctrl+Shift+9'),
    'format.showColumns': showing('column', 'Ctrl+Shift+0'),
    'arrange.rowsUp': moving('row', -1, 'moveRowsUp', 'arrow-up'),
    'arrange.rowsDown': moving('row', 1, 'moveRowsDown', 'arrow-down'),
    'arrange.columnsLeft': moving('column', -1, 'moveColumnsLeft', 'arrow-left'),
    'arrange.columnsRight': moving('column', 1, 'moveColumnsRight', 'arrow-right'),
    'format.lock': {
      text: 'xlsx.cells.lockCell',
      can: [hasCells, ({ workbook }) => workbook.sheet.value.protection?.enabled !== true || 'xlsx.cannot.protected'],
      isOn: isLocked,
      // The condition above refuses this while the sheet is protected, so locks change only when
      // protection is off.
      run(editor) {
        const { workbook, selection } = editor
        const { id: sheet } = workbook.sheet.value
        // Worked out once for the whole selection. Ranges that differ all end up with the same
        // value, instead of each one being flipped.
        const locked = !isLocked(editor)
        workbook.apply(
          selection.addresses.value.map((range) => ({ type: 'protection.range.set', sheet, range, locked })),
        )
      },
    },
  },
  { can: [hasCells], isUnlisted: true },
)
