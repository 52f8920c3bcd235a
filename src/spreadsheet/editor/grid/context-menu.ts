/*
 * Builds the context menus of cells, row and column headers, clicked objects and sheet tabs as
 * plain data, and runs the command that was chosen. Each builder reads the editor's state once, so
 * what is listed, disabled or checked is fixed when the menu is built, while the closures in it
 * act on the editor later. Most items come from small tables that one helper turns into sections;
 * submenus nest the same items. The chosen item is found again by its id, so ids must be unique
 * within a menu, submenus included.
 */
import type { EditorI18nHolder, IconName, TextKey, TextIn } from '@/ui/base'
import type { MenuItem } from '@/ui/menu'
import { type CellRecord, parseRangeAddress, rangesIntersect } from '../../session'
import type { WorkbookEditor } from '../editor-context'
import { countOf } from './headers/dimension-ranges'
import type { GridMenuTarget } from './SheetGrid.vue'

/**
 * An item either does something or holds further items; a parent needs no action of its own.
 */
export interface MenuCommand extends MenuItem {
  readonly run?: () => unknown
  readonly children?: readonly MenuCommand[]
}

/**
 * One row of a table, whose key becomes both the id and, by default, the end of the label's text
 * key.
 */
interface Entry {
  /** The key of its label, where that isn't its name below "xlsx.grid". */
  readonly text?: TextKey
  readonly icon?: IconName
  readonly run: () => unknown
  /**
   * Disables the entry on top of the read-only state, which disables all entries of a table
   * anyway.
   */
  readonly isOff?: boolean
  readonly danger?: boolean
}

/** Turns rows of a table into menu entries; the first of a table begins a new section. */
function entries(
  i18n: EditorI18nHolder,
  isReadOnly: boolean,
  table: Readonly<Record<string, Entry | false>>,
): MenuCommand[] {
  // Rows that are false are dropped before they are numbered, so the section still begins properly
  // when its first row doesn't apply: without a list to choose from, the separator goes to the new
  // comment instead. A table with nothing left yields no section at all. The items keep the order
  // of the table's keys.
  return Object.entries(table)
    .filter((row): row is [string, Entry] => row[1] !== false)
    .map(([key, { text = `xlsx.grid.${key}`, icon, run, isOff, danger }], index) => ({
      id: key,
      label: i18n.value.textFor(text),
      ...(icon ? { icon } : {}),
      disabled: isReadOnly || isOff === true,
      ...(danger ? { danger } : {}),
      ...(index === 0 ? { separatorBefore: true } : {}),
      run,
    }))
}

/** What can be done with selected cells, or with whole rows or columns by their headers. */
export function gridMenu(editor: WorkbookEditor, target: GridMenuTarget): MenuCommand[] {
  // Objects are handled first, as everything below is about selected cells.
  if (target === 'object') return objectMenu(editor)
  const { workbook, selection, clipboard, sheets, formats, data, panels, choices, i18n } = editor
  const t = (key: TextKey) => i18n.value.t(key)
  const isReadOnly = !workbook.isEditable.value
  // Written out rather than made from a table, because a table would disable copying in a
  // read-only workbook.
  const clipboardEntries: MenuCommand[] = [
    { id: 'cut', icon: 'cut', label: t('xlsx.grid.cut'), disabled: isReadOnly, run: () => clipboard.run('cut') },
    { id: 'copy', icon: 'copy', label: t('xlsx.grid.copy'), run: () => clipboard.run('copy') },
    {
      id: 'paste',
      icon: 'paste',
      label: t('xlsx.grid.paste'),
      disabled: isReadOnly,
      run: () => clipboard.run('paste'),
    },
    {
      id: 'pasteSpecial',
      label: t('xlsx.menu.pasteSpecial'),
      disabled: isReadOnly || !clipboard.source.value,
      // Stays disabled until the clipboard has a source, whereas plain paste needs only an
      // editable workbook.
      run: () => panels.open('pasteSpecial'),
    },
  ]
  // Shared by the cell menu and the header menu.
  const clear: Readonly<Record<string, Entry>> = {
    clearContents: { icon: 'clear-contents', run: () => formats.clear('contents') },
    clearFormats: { icon: 'clear-formatting', run: () => formats.clear('formats') },
  }
  // Begins a section in the cell menu; the header menu switches that off to join it to sorting.
  const formatCells: MenuCommand = {
    id: 'formatCells',
    label: t('xlsx.menu.formatCells'),
    disabled: isReadOnly,
    separatorBefore: true,
    run: () => panels.open('numberFormat'),
  }
  // The children lose their separators, since a section that stands first in a submenu has nothing
  // above to be divided from.
  const submenu = (id: TextIn<'xlsx.grid'>, icon: IconName, children: readonly MenuCommand[]): MenuCommand => ({
    id,
    icon,
    label: t(`xlsx.grid.${id}`),
    disabled: isReadOnly,
    children: children.map((entry) => ({ ...entry, separatorBefore: false })),
  })
  // The filter entry tries the column's filter panel first, and toggles the filter only when that
  // call returns something falsy.
  const sortAndFilter: MenuCommand = {
    ...submenu(
      'sortAndFilter',
      'filter',
      entries(i18n, isReadOnly, {
        sortAscending: { text: 'xlsx.ribbon.ascending', icon: 'arrow-up', run: () => data.sort('ascending') },
        sortDescending: { text: 'xlsx.ribbon.descending', icon: 'arrow-down', run: () => data.sort('descending') },
        filter: { text: 'xlsx.ui.filter', icon: 'filter', run: () => panels.openColumnFilter() || data.toggleFilter() },
      }),
    ),
    separatorBefore: true,
  }
  // Adds up the targeted ranges, so that several of them count together: ranges of 2 and 3 rows in
  // a sheet of 5 give 5, which is all. Deleting and hiding are then off, as no row would be left.
  const isAll = (axis: 'row' | 'column') =>
    sheets.targets(axis).reduce((sum, { count }) => sum + count, 0) >= countOf(workbook.sheet.value, axis)

  if (target !== 'cell') {
    const isRow = target === 'row'
    const { frozenRows = 0, frozenColumns = 0 } = workbook.sheet.value
    const isFrozen = frozenRows + frozenColumns > 0
    // Counts rows or columns, not ranges: two single rows that are selected apart make 2 and get
    // the plural labels.
    const isMany = sheets.targets(target).reduce((sum, { count }) => sum + count, 0) > 1
    // Name and side are put together into the keys below. Two selected rows give
    // "insertRowsAbove", "insertRowsBelow" and "deleteRows", so each combination needs its own
    // text below "xlsx.grid".
    const name = isRow ? (isMany ? 'Rows' : 'Row') : isMany ? 'Columns' : 'Column'
    const [before, after] = isRow ? (['Above', 'Below'] as const) : (['Left', 'Right'] as const)
    // Each table would begin a section; where the separator is taken off again, its entries join
    // those above. Size, fitting, hiding and unhiding thus form one section although they come
    // from three tables.
    return [
      ...clipboardEntries,
      ...entries(i18n, isReadOnly, {
        [`insert${name}${before}`]: { icon: isRow ? 'row-add' : 'column-add', run: () => sheets.insert(target) },
        [`insert${name}${after}`]: {
          icon: isRow ? 'row-add' : 'column-add',
          run: () => sheets.insert(target, 'after'),
        },
        [`delete${name}`]: {
          icon: isRow ? 'row-delete' : 'column-delete',
          run: () => sheets.delete(target),
          isOff: isAll(target),
          danger: true,
        },
      }),
      ...entries(i18n, isReadOnly, clear),
      ...entries(i18n, isReadOnly, {
        [isRow ? 'rowHeight' : 'columnWidth']: {
          text: isRow ? 'xlsx.menu.rowHeight' : 'xlsx.menu.columnWidth',
          icon: isRow ? 'match-height' : 'match-width',
          run: () => sheets.askSize(target),
        },
      }),
      ...entries(i18n, isReadOnly, {
        [`autoFit${name}`]: { icon: isRow ? 'autofit-row' : 'autofit-column', run: () => sheets.autoFit(target) },
        [`hide${name}`]: { icon: 'eye-off', run: () => sheets.setHidden(target, true), isOff: isAll(target) },
      }).map((entry) => ({ ...entry, separatorBefore: false })),
      ...entries(i18n, isReadOnly, {
        [isRow ? 'unhideRows' : 'unhideColumns']: {
          text: 'xlsx.menu.unhide',
          icon: 'eye',
          run: () => sheets.setHidden(target, false),
        },
      }).map((entry) => ({ ...entry, separatorBefore: false })),
      ...entries(i18n, isReadOnly, {
        [isRow ? 'moveRowsUp' : 'moveColumnsLeft']: {
          text: isRow ? 'xlsx.ribbon.moveRowsUp' : 'xlsx.ribbon.moveColumnsLeft',
          icon: isRow ? 'arrow-up' : 'arrow-left',
          // The second argument is the step: -1 moves rows up or columns to the left, 1 the other
          // way.
          run: () => sheets.moveBy(target, -1),
        },
        [isRow ? 'moveRowsDown' : 'moveColumnsRight']: {
          text: isRow ? 'xlsx.ribbon.moveRowsDown' : 'xlsx.ribbon.moveColumnsRight',
          icon: isRow ? 'arrow-down' : 'arrow-right',
          run: () => sheets.moveBy(target, 1),
        },
        freezeThrough: target === 'column' && {
          text: 'xlsx.ui.freezeThroughColumn',
          icon: 'freeze-column',
          // Passes the last selected column plus one, so an end column of 2 gives 3. Only column
          // headers offer this.
          run: () => sheets.freezeColumns(selection.range.value.end.column + 1),
        },
        unfreeze: isFrozen && {
          text: 'xlsx.ribbon.unfreezePanes',
          icon: 'unfreeze-panes',
          run: () => sheets.freeze('none'),
        },
      }),
      sortAndFilter,
      { ...formatCells, separatorBefore: false },
    ]
  }

  const merges = workbook.sheet.value.merges.map(parseRangeAddress)
  // One merge that touches any selected range is enough. Unmerging is then offered in place of
  // merging, so the two never stand together.
  const hasMerge = selection.ranges.value.some((range) => merges.some((merge) => rangesIntersect(merge, range)))
  // An address with a colon spans a range; without one there is nothing to merge.
  const isMany = selection.addresses.value.some((address) => address.includes(':'))
  // Here inserting and deleting sit in submenus, unlike in the header menu. Entries that depend on
  // the selection, such as merging, choosing from a list or rich text, are left out when they
  // don't apply, not disabled.
  return [
    ...clipboardEntries,
    ...entries(i18n, isReadOnly, {
      mergeCells: isMany && !hasMerge && { icon: 'merge-cells', run: () => formats.merge('merge') },
      unmergeCells: hasMerge && { icon: 'split-cells', run: () => formats.merge('unmerge') },
    }),
    {
      ...submenu(
        'insert',
        'plus',
        entries(i18n, isReadOnly, {
          insertCells: { text: 'xlsx.menu.insertCells', icon: 'table-grid', run: () => panels.open('insertCells') },
          insertRowAbove: { icon: 'row-add', run: () => sheets.insert('row') },
          insertColumnLeft: { icon: 'column-add', run: () => sheets.insert('column') },
        }),
      ),
      separatorBefore: true,
    },
    submenu(
      'delete',
      'trash',
      entries(i18n, isReadOnly, {
        deleteCells: { text: 'xlsx.menu.deleteCells', icon: 'clear-contents', run: () => panels.open('deleteCells') },
        deleteRow: { icon: 'row-delete', run: () => sheets.delete('row'), isOff: isAll('row') },
        deleteColumn: { icon: 'column-delete', run: () => sheets.delete('column'), isOff: isAll('column') },
      }),
    ),
    ...entries(i18n, isReadOnly, clear),
    sortAndFilter,
    ...entries(i18n, isReadOnly, {
      chooseEntry: choices.hasList.value && { icon: 'bullet-list', run: () => choices.open() },
      newComment: { text: 'xlsx.menu.newComment', icon: 'comment-add', run: () => panels.open('comments') },
      newNote: { text: 'xlsx.menu.newNote', icon: 'notes', run: () => panels.open('comments', { kind: 'note' }) },
      defineName: { text: 'xlsx.menu.defineName', icon: 'tag', run: () => panels.open('names') },
      link: { text: 'xlsx.menu.link', icon: 'link-action', run: () => panels.open('hyperlink') },
      richText: isText(selection.activeCell.value) && { icon: 'text', run: () => panels.open('richText') },
    }),
    formatCells,
  ]
}

/**
 * A formula rules a cell out even when its result is a string, and so does a plain number or an
 * empty value without rich text.
 */
const isText = (cell: CellRecord) =>
  cell.formula === undefined && (cell.richText !== undefined || typeof cell.value === 'string')

/** For the chart, picture or shape that was clicked. */
function objectMenu({ workbook, objects, panels, clipboard, i18n }: WorkbookEditor): MenuCommand[] {
  // Looked up only to choose the panel: an id that belongs to no chart opens the one for drawings.
  const chart = workbook.sheet.value.charts.find(({ id }) => id === objects.clickedId.value)
  // Held from the time the menu is built, so the panel opens for that object even if another is
  // clicked later.
  const id = objects.clickedId.value
  return entries(i18n, !workbook.isEditable.value, {
    cut: { icon: 'cut', run: () => clipboard.run('cut') },
    copy: { icon: 'copy', run: () => clipboard.run('copy') },
    paste: { icon: 'paste', run: () => clipboard.run('paste') },
    editObject: { icon: 'editor', run: () => panels.open(chart ? 'chart' : 'drawing', { id }) },
    deleteObject: { icon: 'trash', run: () => objects.deleteClicked(), danger: true },
  }).map((entry) => ({ ...entry, separatorBefore: false }))
}

/**
 * Without the "#", because the bare digits are also the keys of the colour names. They must be
 * upper case, as the sheet's colour is turned to upper case before it is compared.
 */
export const TAB_COLORS = ['C00000', 'E97132', 'FFC000', '4EA72E', '0F7D5C', '156082', '2A62C4', '7346B5'] as const

export function tabColorItems({ workbook, sheets, i18n }: WorkbookEditor, sheetId: string): MenuCommand[] {
  // A sheet that isn't found counts as one without a colour, so "none" is checked.
  const { tabColor } = workbook.snapshot.value.workbook.worksheets.find(({ id }) => id === sheetId) ?? {}
  return [
    ...TAB_COLORS.map((hex) => {
      const color = `#${hex}`
      return {
        id: color,
        label: i18n.value.t(`xlsx.color.${hex}`),
        swatch: color,
        checked: tabColor?.toUpperCase() === color,
        run: () => sheets.setTabColor(sheetId, color),
      }
    }),
    {
      id: 'none',
      label: i18n.value.t('xlsx.color.none'),
      checked: !tabColor,
      separatorBefore: true,
      // Undefined stands for no colour, the state in which this item is checked.
      run: () => sheets.setTabColor(sheetId, undefined),
    },
  ]
}

/** What can be done with a sheet by its tab. */
export function sheetTabMenu(editor: WorkbookEditor, sheetId: string, rename: () => unknown): MenuCommand[] {
  const { workbook, sheets, panels, i18n } = editor
  const t = (key: TextKey) => i18n.value.t(key)
  const { worksheets } = workbook.snapshot.value.workbook
  // Counts hidden sheets too, so a move by one place may go past a sheet that no tab shows.
  const index = worksheets.findIndex(({ id }) => id === sheetId)
  const isReadOnly = !workbook.isEditable.value
  // Takes exactly this state; a sheet with any other visibility value isn't offered.
  const hidden = worksheets.filter(({ visibility }) => visibility === 'hidden')
  // Written by hand, as the tables can't hold children. The prefix "unhide:" keeps the id of a
  // sheet apart from those of commands, which matters because the search by id goes through all
  // depths.
  const submenus: MenuCommand[] = [
    {
      id: 'tab-color',
      icon: 'palette',
      label: t('xlsx.sheetTab.tabColor'),
      disabled: isReadOnly,
      children: tabColorItems(editor, sheetId),
    },
    {
      id: 'unhide-sheets',
      icon: 'eye',
      label: t('xlsx.sheetTab.unhide'),
      disabled: isReadOnly || !hidden.length,
      children: [
        ...hidden.map(({ id, name }) => ({ id: `unhide:${id}`, label: name, run: () => sheets.unhide(id) })),
        ...(hidden.length > 1
          ? [
              {
                id: 'unhideSeveral',
                label: t('xlsx.grid.unhideSeveral'),
                separatorBefore: true,
                // Offered only from two hidden sheets on; a single one has its own item already.
                run: () => panels.open('unhideSheets'),
              },
            ]
          : []),
      ],
    },
  ]
  // Hiding needs two visible sheets, so that one stays in view, while deleting needs two sheets of
  // whatever visibility.
  return [
    ...entries(i18n, isReadOnly, {
      newSheet: { icon: 'plus', run: () => sheets.add() },
      renameSheet: { icon: 'editor', run: rename },
      duplicateSheet: { icon: 'duplicate', run: () => sheets.duplicate(sheetId) },
      moveCopySheet: {
        text: 'xlsx.sheetTab.moveOrCopy',
        icon: 'move',
        run: () => panels.open('moveCopySheet', { id: sheetId }),
      },
      protectSheet: {
        text: 'xlsx.sheetTab.protect',
        icon: 'lock',
        run: () => {
          // Comes first because the protection panel is opened without an id, unlike the one for
          // moving and copying.
          sheets.activate(sheetId)
          panels.open('protection')
        },
      },
    }).map((entry) => ({ ...entry, separatorBefore: false })),
    ...entries(i18n, isReadOnly, {
      moveLeft: { icon: 'chevron-left', run: () => sheets.move(sheetId, index - 1), isOff: index <= 0 },
      moveRight: {
        icon: 'chevron-right',
        // With three sheets, the one at index 1 can go to 0 or 2; at index 2 this entry is off.
        run: () => sheets.move(sheetId, index + 1),
        isOff: index >= worksheets.length - 1,
      },
    }),
    ...submenus,
    ...entries(i18n, isReadOnly, {
      hideSheet: { icon: 'eye-off', run: () => sheets.hide(sheetId), isOff: workbook.visibleSheets.value.length < 2 },
      deleteSheet: { icon: 'trash', run: () => sheets.remove(sheetId), isOff: worksheets.length < 2, danger: true },
    }),
  ]
}

/** Runs what was chosen, at any depth. */
export function runMenuCommand(commands: readonly MenuCommand[], id: string): void {
  // The loop doesn't stop at a match, so two items with the same id would both run. An item that
  // matches isn't searched for children, and an unknown id does nothing. Whether an item is
  // disabled isn't checked here; the caller must pass only ids that could be chosen. Results are
  // dropped, so a promise isn't awaited.
  for (const command of commands) {
    if (command.id === id) void command.run?.()
    else if (command.children) runMenuCommand(command.children, id)
  }
}
