/*
 * Runs the editor's context menu for cells, rows, columns, objects and sheet tabs. `openOnGrid`,
 * `openOnTab` and `openByKey` settle the target and the place, then `open` joins the built-in
 * commands with those of the host and sends a synthetic `contextmenu` event to the rendered
 * trigger. `items` and `isOpen` are shared by these ways in, so a new opening replaces the list of
 * the last. `choose` finds the picked entry in that list by its id.
 */
import { nextTick, ref, shallowRef, type Ref, type ShallowRef } from 'vue'
import type { MenuItem } from '@/ui/menu'
import { formatCellAddress } from '../../session'
import type { WorkbookEditor } from '../editor-context'
import { gridMenu, type MenuCommand, runMenuCommand, sheetTabMenu } from '../grid/context-menu'
import type { GridMenuTarget } from '../grid/SheetGrid.vue'

/** What a context menu was opened on. */
export interface ContextMenuRequest {
  /**
   * Which fields are filled depends on `type`: `address` for a cell, `index` for a row or column,
   * `sheetId` for a sheet tab, and none for an object.
   */
  readonly target: {
    readonly type: GridMenuTarget | 'sheet'
    readonly address?: string
    readonly sheetId?: string
    /** Of a row or column, counted from 0. */
    readonly index?: number
  }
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
  readonly items: Readonly<ShallowRef<readonly MenuCommand[]>>
  readonly isOpen: Ref<boolean>
  openOnGrid(target: GridMenuTarget, place: MenuPlace): Promise<void>
  openOnTab(sheetId: string, event: MouseEvent, rename: () => unknown): Promise<void>
  /** Below the active cell. */
  openByKey(): void
  choose(item: MenuItem): void
}

interface MenuPlace {
  readonly clientX: number
  readonly clientY: number
}

/**
 * Renames the host's `action` to `run`, at every depth. Both keys are left out when absent, so an
 * entry without children doesn't get an empty submenu.
 */
const commandOf = ({ action, children, ...item }: HostMenuItem): MenuCommand => ({
  ...item,
  ...(action ? { run: action } : {}),
  ...(children ? { children: children.map(commandOf) } : {}),
})

export function useEditorMenus(
  editor: WorkbookEditor,
  /** Holds the menu's component. */
  container: () => HTMLElement | null,
  source: () => ContextMenuSource | undefined,
): EditorMenus {
  const { workbook, selection, view } = editor
  const items = shallowRef<readonly MenuCommand[]>([])
  const isOpen = ref(false)

  async function open(
    commands: readonly MenuCommand[],
    target: ContextMenuRequest['target'],
    { clientX, clientY }: MenuPlace,
  ) {
    // Asked anew at each opening, so the host may change its entries between two menus.
    const given = source()
    const entry = typeof given === 'function' ? given : given?.[target.type]
    const request = { target, readonly: !workbook.isEditable.value }
    // Waits for the host before anything is shown: a slow answer delays the menu, and a rejected
    // promise keeps it from opening.
    const added = (typeof entry === 'function' ? await entry(request) : (entry ?? [])).map(commandOf)
    // The separator goes on the first host entry, and only when built-in commands stand before it.
    items.value = [
      ...commands,
      ...added.map((item, index) => (index === 0 && commands.length ? { ...item, separatorBefore: true } : item)),
    ]
    // The flag has to be set before waiting for the tick, so that the trigger can be in the page
    // when it is looked up. Without a trigger the event is simply not sent.
    isOpen.value = true
    await nextTick()
    const trigger = container()?.querySelector('.qrn-kit-ui-context-menu__trigger')
    trigger?.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true, clientX, clientY }))
  }

  // For a row or column `type` is also the property read from the range's start: with rows 4 to 6
  // selected, the index is 4.
  function openOnGrid(type: GridMenuTarget, place: MenuPlace) {
    const { start } = selection.range.value
    const target =
      type === 'cell'
        ? { type, address: formatCellAddress(selection.active.value) }
        : type === 'object'
          ? { type }
          : { type, index: start[type] }
    return open(gridMenu(editor, type), target, place)
  }

  return {
    items,
    isOpen,
    openOnGrid,
    openOnTab(sheetId, event, rename) {
      // Must happen before any waiting, while the browser can still be kept from showing its own
      // menu.
      event.preventDefault()
      return open(sheetTabMenu(editor, sheetId, rename), { type: 'sheet', sheetId }, event)
    },
    openByKey() {
      const object = editor.objects.clicked.value?.record.anchor
      const cell = object ?? selection.active.value
      const box = view.boxOf({ start: cell, end: cell })
      const area = view.scroller.value?.getBoundingClientRect()
      // With no box or no scroller there is no place to open at, so the key does nothing.
      if (!box || !area) return
      const { rowHeaderWidth, columnHeaderHeight } = view.geometry.value
      // Sheet coordinates become window ones: add the header, subtract the scroll, scale, then add
      // the scroller's corner. With a corner at 100, box at 200, header 40, scroll 50 and scale 2,
      // `clientX` is 100 + (200 + 40 - 50 + 8) * 2 = 496.
      void openOnGrid(object ? 'object' : 'cell', {
        clientX: area.left + (box.left + rowHeaderWidth - view.scroll.left + 8) * view.scale.value,
        clientY: area.top + (box.top + box.height + columnHeaderHeight - view.scroll.top) * view.scale.value,
      })
    },
    choose: ({ id }) => runMenuCommand(items.value, id),
  }
}
