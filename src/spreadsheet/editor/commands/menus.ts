/*
 * Builds the context menus for cells, row and column headers, objects and sheet tabs, adds the
 * host's entries and opens them all through one shared component. Every way of opening ends in
 * `open`, which waits for the host, replaces `items`, marks the menu as open and, once Vue has
 * rendered, sends a `contextmenu` event to the component's trigger. The rows are put together anew
 * at each opening, so labels and choices fit the selection of that moment.
 */
import { nextTick, ref, shallowRef, type Ref, type ShallowRef } from 'vue'
import type { IconName, TextIn, TextKey } from '@/ui/base'
import { type Command, type CommandItem, type CommandMenu, runMenuItem } from '@/ui/commands'
import type { MenuItem } from '@/ui/menu'
import { type Axis, type CellRecord, formatCellAddress, parseRangeAddress, rangesIntersect } from '../../session'
import type { WorkbookEditor } from '../editor-context'
import type { GridMenuTarget } from '../grid/SheetGrid.vue'
import { hasCells } from './conditions'
import { commandsOf, WORKBOOK_COMMANDS } from './index'
import { sheetCommands } from './sheets'

/** What a context menu was opened on. */
export interface ContextMenuRequest {
  readonly target: {
    /** Pictures, shapes and charts are all called images. */
    readonly type: Exclude<GridMenuTarget, 'object'> | 'image' | 'sheet'
    /**
     * Of the active cell, and set only when the type is 'cell'.
     */
    readonly address?: string
    /**
     * Set only when the type is 'sheet'.
     */
    readonly sheetId?: string
    /** Of a row or column, counted from 0. */
    readonly index?: number
  }
  /**
   * True when the workbook cannot be edited. It only informs the host: its entries are added
   * either way, so the host itself must leave out those that would change something.
   */
  readonly readonly: boolean
}

export interface HostMenuItem extends MenuItem {
  readonly action?: () => unknown
  readonly children?: readonly HostMenuItem[]
}
type HostItems = readonly HostMenuItem[] | ((request: ContextMenuRequest) => HostItemList | Promise<HostItemList>)
type HostItemList = readonly HostMenuItem[]

/** Entries that a host adds: for every menu, or by what the menu is opened on. */
export type ContextMenuSource =
  | ((request: ContextMenuRequest) => HostItemList | Promise<HostItemList>)
  | Readonly<Partial<Record<ContextMenuRequest['target']['type'], HostItems>>>

/** The one context menu of the editor. */
export interface EditorMenus {
  /**
   * The array is replaced as a whole at each opening. Since the ref is shallow, changing the array
   * in place would not update the menu.
   */
  readonly items: Readonly<ShallowRef<readonly CommandItem[]>>
  /**
   * Writable, because the code here only sets it to true; closing is up to whoever holds the ref.
   */
  readonly isOpen: Ref<boolean>
  openOnGrid(target: GridMenuTarget, place: MenuPlace): Promise<void>
  openOnTab(sheetId: string, event: MouseEvent, rename: () => unknown): Promise<void>
  /** Below the active cell. */
  openByKey(): void
  choose(item: MenuItem): void
}

/**
 * A place in the window, as mouse events give it, so `openOnTab` can pass its event on as it is.
 */
interface MenuPlace {
  readonly clientX: number
  readonly clientY: number
}

type Row = Command<WorkbookEditor>

/**
 * Gives a command another label for one menu. The spread makes a copy, so the shared table keeps
 * its own text.
 */
const called = (id: keyof typeof WORKBOOK_COMMANDS, text: TextKey): Row => ({ ...WORKBOOK_COMMANDS[id], text })
const submenu = (text: TextIn<'xlsx.grid'>, icon: IconName, rows: CommandMenu<WorkbookEditor>[number]): Row => ({
  id: text,
  text: `xlsx.grid.${text}`,
  icon,
  can: [hasCells],
  children: () => [rows],
})

const TRANSFER = ['edit.cut', 'edit.copy', 'edit.paste', 'edit.pasteSpecial'] as const
const CLEAR = [
  called('edit.clearContents', 'xlsx.grid.clearContents'),
  called('edit.clearFormats', 'xlsx.grid.clearFormats'),
]
const SORT_AND_FILTER = submenu('sortAndFilter', 'filter', [
  WORKBOOK_COMMANDS['data.sortAscending'],
  WORKBOOK_COMMANDS['data.sortDescending'],
  WORKBOOK_COMMANDS['data.filterHere'],
])

/** Rows or columns that wait to be put between others. */
function waitingLines({ clipboard }: WorkbookEditor): Row | false {
  const axis = clipboard.waitingAxis()
  if (!axis) return false
  // The parts join into a text key: cut rows give `xlsx.grid.insertCutRows`, copied columns give
  // `xlsx.grid.insertCopiedColumns`.
  const kind = clipboard.source.value?.isCut ? 'Cut' : 'Copied'
  return called('insert.waiting', `xlsx.grid.insert${kind}${axis === 'row' ? 'Rows' : 'Columns'}`)
}

/**
 * Adds up all targets, since a selection can have several: blocks of 1 and 3 rows give 4.
 */
const countedTargets = ({ sheets }: WorkbookEditor, axis: Axis) =>
  sheets.targets(axis).reduce((sum, { count }) => sum + count, 0)

/** For whole rows or columns, by their headers. */
function headerMenu(editor: WorkbookEditor, axis: Axis): readonly CommandItem[] {
  const { menu, whyNot } = commandsOf(editor)
  // Chooses only between singular and plural labels: one row gives `insertRowAbove`, three give
  // `insertRowsAbove`. The commands behind them are the same.
  const isMany = countedTargets(editor, axis) > 1
  // `whyNot` gives undefined when nothing stands against the command. Otherwise this is false, and
  // the row is left out instead of being shown as unavailable.
  const unfreeze = whyNot('view.unfreeze') === undefined && called('view.unfreeze', 'xlsx.ribbon.unfreezePanes')
  if (axis === 'row') {
    const name = isMany ? 'Rows' : 'Row'
    return menu([
      TRANSFER,
      [
        waitingLines(editor),
        called('insert.rows', `xlsx.grid.insert${name}Above`),
        called('insert.rowsBelow', `xlsx.grid.insert${name}Below`),
        { ...called('edit.deleteRows', `xlsx.grid.delete${name}`), isDanger: true },
      ],
      CLEAR,
      [
        'format.rowHeight',
        called('format.fitRows', `xlsx.grid.autoFit${name}`),
        called('format.hideRows', `xlsx.grid.hide${name}`),
        called('format.showRows', 'xlsx.menu.unhide'),
      ],
      ['arrange.rowsUp', 'arrange.rowsDown', unfreeze],
      [SORT_AND_FILTER, 'format.cells'],
    ])
  }
  // Mirrors the row menu with left and right for above and below, and has 'view.freezeThrough'
  // besides. A change to one menu usually belongs in the other too.
  const name = isMany ? 'Columns' : 'Column'
  return menu([
    TRANSFER,
    [
      waitingLines(editor),
      called('insert.columns', `xlsx.grid.insert${name}Left`),
      called('insert.columnsRight', `xlsx.grid.insert${name}Right`),
      { ...called('edit.deleteColumns', `xlsx.grid.delete${name}`), isDanger: true },
    ],
    CLEAR,
    [
      'format.columnWidth',
      called('format.fitColumns', `xlsx.grid.autoFit${name}`),
      called('format.hideColumns', `xlsx.grid.hide${name}`),
      called('format.showColumns', 'xlsx.menu.unhide'),
    ],
    ['arrange.columnsLeft', 'arrange.columnsRight', 'view.freezeThrough', unfreeze],
    [SORT_AND_FILTER, 'format.cells'],
  ])
}

/**
 * A formula does not count, even when its result is a text. Rich text counts whatever its plain
 * value is.
 */
const isText = (cell: CellRecord) =>
  cell.formula === undefined && (cell.richText !== undefined || typeof cell.value === 'string')

/** For the selected cells. */
function cellMenu(editor: WorkbookEditor): readonly CommandItem[] {
  const { workbook, selection, choices } = editor
  const merges = workbook.sheet.value.merges.map(parseRangeAddress)
  // One overlap is enough, even a partial one: if B2:C3 is merged and C3:D5 is selected, they
  // share C3 and the menu offers to unmerge.
  const hasMerge = selection.ranges.value.some((range) => merges.some((merge) => rangesIntersect(merge, range)))
  // A colon tells a range from a single cell: 'B2:C4' has one, 'B2' has none.
  const isMany = selection.addresses.value.some((address) => address.includes(':'))
  // Rows and columns are counted apart, so targets of three rows and one column give
  // "insertRowsAbove" beside "insertColumnLeft".
  const [rows, columns] = (['row', 'column'] as const).map((axis) => countedTargets(editor, axis) > 1)
  return commandsOf(editor).menu([
    TRANSFER,
    [hasMerge ? 'format.unmerge' : isMany && 'format.merge'],
    [
      waitingLines(editor),
      submenu('insert', 'plus', [
        WORKBOOK_COMMANDS['insert.cells'],
        called('insert.rows', rows ? 'xlsx.grid.insertRowsAbove' : 'xlsx.grid.insertRowAbove'),
        called('insert.columns', columns ? 'xlsx.grid.insertColumnsLeft' : 'xlsx.grid.insertColumnLeft'),
      ]),
      submenu('delete', 'trash', [
        WORKBOOK_COMMANDS['edit.deleteCells'],
        called('edit.deleteRows', rows ? 'xlsx.grid.deleteRows' : 'xlsx.grid.deleteRow'),
        called('edit.deleteColumns', columns ? 'xlsx.grid.deleteColumns' : 'xlsx.grid.deleteColumn'),
      ]),
    ],
    CLEAR,
    [SORT_AND_FILTER],
    [
      choices.hasList.value && 'edit.chooseEntry',
      called('insert.comment', 'xlsx.menu.newComment'),
      called('insert.note', 'xlsx.menu.newNote'),
      'insert.name',
      called('insert.link', 'xlsx.menu.link'),
      isText(selection.activeCell.value) && 'format.richText',
    ],
    ['format.cells'],
  ])
}

function gridMenu(editor: WorkbookEditor, target: GridMenuTarget): readonly CommandItem[] {
  if (target === 'cell') return cellMenu(editor)
  // With 'cell' and 'object' ruled out, the target is 'row' or 'column', which is just the axis
  // that `headerMenu` needs.
  if (target !== 'object') return headerMenu(editor, target)
  return commandsOf(editor).menu([['edit.cut', 'edit.copy', 'edit.paste', 'edit.object', 'edit.deleteObject']])
}

/** For a sheet, by its tab. */
function tabMenu(editor: WorkbookEditor, sheetId: string, rename: () => unknown): readonly CommandItem[] {
  // These commands are bound to the sheet of the clicked tab by its id. The ones given by name
  // below come from the common table instead.
  const own = sheetCommands(sheetId, rename)
  return commandsOf(editor).menu([
    [
      'insert.sheet',
      own['edit.renameSheet'],
      own['edit.duplicateSheet'],
      own['arrange.sheet'],
      own['review.protectSheet'],
    ],
    [own['arrange.sheetLeft'], own['arrange.sheetRight'], own['format.tabColor'], 'format.showSheets'],
    [own['format.hideSheet'], own['edit.deleteSheet']],
  ])
}

/**
 * Turns a host's entry into one that `runMenuItem` can run: `action` becomes `run`, at every
 * depth. Missing parts are left out altogether, so a plain entry does not carry an empty
 * `children`.
 */
const hostItem = ({ action, children, ...item }: HostMenuItem): CommandItem => ({
  ...item,
  ...(action && { run: action }),
  ...(children && { children: children.map(hostItem) }),
})

/**
 * The container and the source are functions because they are read at each opening: the element
 * need not exist yet during setup, and the host may change its entries later.
 */
export function useEditorMenus(
  editor: WorkbookEditor,
  /** Holds the menu's component. */
  container: () => HTMLElement | null,
  source: () => ContextMenuSource | undefined,
): EditorMenus {
  const { workbook, selection, view } = editor
  const items = shallowRef<readonly CommandItem[]>([])
  const isOpen = ref(false)

  async function open(
    own: readonly CommandItem[],
    target: ContextMenuRequest['target'],
    { clientX, clientY }: MenuPlace,
  ) {
    const given = source()
    // A source is either one function for all menus or a record by type; a type without an entry
    // adds nothing.
    const entry = typeof given === 'function' ? given : given?.[target.type]
    const request = { target, readonly: !workbook.isEditable.value }
    // The host may answer later, so this comes before any state changes: if its promise fails, the
    // old items stay and nothing opens.
    const added = (typeof entry === 'function' ? await entry(request) : (entry ?? [])).map(hostItem)
    items.value = [
      ...own,
      ...added.map((item, index) => (index === 0 && own.length ? { ...item, separatorBefore: true } : item)),
    ]
    isOpen.value = true
    // Vue updates the page later, so the event must wait until the new items are rendered. It
    // carries the coordinates, which tell the component where to open.
    await nextTick()
    const trigger = container()?.querySelector('.qrn-kit-ui-context-menu__trigger')
    trigger?.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true, clientX, clientY }))
  }

  function openOnGrid(type: GridMenuTarget, place: MenuPlace) {
    // The host is told of the selection, not of the place clicked. The selection must therefore
    // already lie on the clicked cell or header when this is called.
    const { start } = selection.range.value
    const target =
      type === 'cell'
        ? { type, address: formatCellAddress(selection.active.value) }
        : type === 'object'
          ? ({ type: 'image' } as const)
          : { type, index: start[type] }
    return open(gridMenu(editor, type), target, place)
  }

  return {
    items,
    isOpen,
    openOnGrid,
    openOnTab(sheetId, event, rename) {
      // Keeps the browser's own menu away. It has to happen here, while the event is being
      // handled, and not after the wait in `open`.
      event.preventDefault()
      return open(tabMenu(editor, sheetId, rename), { type: 'sheet', sheetId }, event)
    },
    openByKey() {
      // A clicked object goes before the active cell. The menu then opens below the cell that
      // anchors it.
      const object = editor.objects.clicked.value?.record.anchor
      const cell = object ?? selection.active.value
      const box = view.boxOf({ start: cell, end: cell })
      const area = view.scroller.value?.getBoundingClientRect()
      if (!box || !area) return
      const { rowHeaderWidth, columnHeaderHeight } = view.geometry.value
      // Positions in the sheet are scaled, while `area` is already in window pixels. With a box at
      // 200, a header of 40, a scroll of 60 and a scale of 1.5, (200 + 40 - 60 + 8) * 1.5 gives
      // 282, and an area starting at 100 makes it 382. Vertically the box's height is added, which
      // puts the menu under the cell.
      void openOnGrid(object ? 'object' : 'cell', {
        clientX: area.left + (box.left + rowHeaderWidth - view.scroll.left + 8) * view.scale.value,
        clientY: area.top + (box.top + box.height + columnHeaderHeight - view.scroll.top) * view.scale.value,
      })
    },
    choose: (item) => void runMenuItem(item),
  }
}
