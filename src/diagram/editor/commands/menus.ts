/*
 * Puts together the menus for a right click on the canvas, on a foreground page and on a
 * background. Each function reads the state of the editor when it is called and returns entries
 * for that moment, so a menu must be built anew each time it opens. What does not apply is passed
 * as false in place of an entry, while page entries that may be refused carry a condition in
 * `can`.
 */
import { type Command, type CommandItem, menuItems } from '@/ui/commands'
import { openPanel } from '@/ui/shell'
import type { DiagramEditor } from '../editor-context'
import type { PastePlace } from '../transfer/clipboard'
import { openDialog, startRenamePage } from './dialogs'
import { commandsOf, DRAWING_COMMANDS } from './index'
import { addPage, deleteBackgroundPage, deletePage, duplicatePage, foregroundPages } from './pages'
import { leadsSomewhere } from './subprocess'

/**
 * For a click with the right button on the page. What was hit is selected, unless it is already.
 * @param place Of the click: what is pasted goes there.
 */
export function canvasMenuItems(editor: DiagramEditor, elementId?: string, place?: PastePlace): CommandItem[] {
  const { selection, dock } = editor
  const { menu, whyNot } = commandsOf(editor)
  // Has to come before the selected elements are read below. A hit inside a larger selection
  // leaves that selection whole.
  if (elementId !== undefined && !selection.elementIds.value.includes(elementId)) selection.select([elementId])
  const { value: elements } = selection.elements
  // A click beside everything falls back to the first selected element; with no selection there is
  // none, and the short menu is returned.
  const subject = elements.find(({ id }) => id === elementId) ?? elements[0]
  const isFree = !editor.isReadOnly.value
  // One locked element among several is enough to take away grouping, order and outline.
  const isMovable = isFree && !elements.some(({ locked }) => locked)
  const paste: Command<DiagramEditor> = {
    ...DRAWING_COMMANDS['edit.paste'],
    // The ordinary command with only its run replaced, so that the place of the click is passed
    // on.
    run: ({ clipboard }) => clipboard.run('paste', place),
  }
  const transfer = [isFree && 'edit.cut', 'edit.copy', isFree && paste] as const
  if (!subject) return menu([transfer, ['edit.selectAll', isFree && 'review.newComment']])

  const grouping: Command<DiagramEditor> = {
    id: 'arrange.grouping',
    text: 'drawing.group.label',
    icon: 'group',
    // May name `possible` before it is declared, because it is called only once the menu is being
    // built.
    children: () => [possible],
  }
  // Only what nothing speaks against right now; if none is left, the whole submenu is omitted.
  const possible = (['arrange.group', 'arrange.ungroup', 'arrange.addToGroup'] as const)
    .filter((id) => whyNot(id) === undefined)
    .map((id) => DRAWING_COMMANDS[id])
  const format: Command<DiagramEditor> = {
    id: 'view.format',
    text: subject.kind === 'connector' ? 'drawing.format.connector' : 'drawing.format.shape',
    icon: 'panel',
    // Offered in read-only drawings as well, unlike most of its neighbours.
    run: () => openPanel(dock.right, 'format'),
  }
  return menu([
    transfer,
    [
      isFree && 'edit.duplicate',
      isMovable && possible.length > 0 && grouping,
      isMovable && 'arrange.order',
      isMovable && subject.kind === 'shape' && elements.length === 1 && 'edit.outline',
    ],
    [leadsSomewhere(editor) && 'view.followLink', isFree && 'insert.link', isFree && 'edit.altText'],
    [isFree && 'review.newComment', format],
    [isFree && 'edit.delete'],
  ])
}

/**
 * Gives true, or the key of the reason why not. Backgrounds do not count, so one foreground page
 * among many backgrounds is still the last.
 */
const isNotLast = (editor: DiagramEditor) => foregroundPages(editor).length > 1 || 'drawing.cannot.lastPage'

/** For a foreground page, in whatever list it stands. A list may have its own way to type a new name. */
export function pageMenuItems(
  editor: DiagramEditor,
  pageId: number,
  rename: () => unknown = () => startRenamePage(editor, pageId),
): CommandItem[] {
  if (editor.isReadOnly.value || !foregroundPages(editor).some(({ id }) => id === pageId)) return []
  // The dialog is told no page id, so the page has to be opened first for it to concern the right
  // one.
  const open = (dialog: 'page-order' | 'page-description') => () => {
    if (editor.page.value?.id !== pageId) editor.openPage(pageId)
    openDialog(editor).value = dialog
  }
  return menuItems(editor, [
    [
      { id: 'insert', text: 'drawing.page.insert', icon: 'plus', run: () => addPage(editor, pageId) },
      { id: 'duplicate', text: 'drawing.page.duplicate', icon: 'duplicate', run: () => duplicatePage(editor, pageId) },
      { id: 'rename', text: 'drawing.page.rename', icon: 'data-edit', run: rename },
    ],
    [
      { id: 'reorder', text: 'drawing.page.reorder', icon: 'sort', can: [isNotLast], run: open('page-order') },
      { id: 'alt-text', text: 'drawing.page.description', icon: 'accessibility', run: open('page-description') },
    ],
    [
      {
        id: 'delete',
        text: 'drawing.page.delete',
        icon: 'trash',
        isDanger: true,
        can: [isNotLast],
        // deletePage checks for the last page again, so the rule holds even if the menu has grown
        // stale.
        run: () => deletePage(editor, pageId),
      },
    ],
  ])
}

/** For a background in its list. */
export function backgroundMenuItems(editor: DiagramEditor, pageId: number): CommandItem[] {
  if (editor.isReadOnly.value) return []
  return menuItems(editor, [
    [{ id: 'rename', text: 'drawing.page.rename', icon: 'data-edit', run: () => startRenamePage(editor, pageId) }],
    [
      {
        id: 'delete',
        text: 'drawing.page.delete',
        icon: 'trash',
        isDanger: true,
        // Needs no check for a last page, as backgrounds are not counted there. An id that is no
        // background does nothing.
        run: () => deleteBackgroundPage(editor, pageId),
      },
    ],
  ])
}
