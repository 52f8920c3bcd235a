import { type Command, commandKeys, runCommand, whyNot } from '@/ui/commands'
import { cellCommands } from '../commands/cells'
import { dataCommands } from '../commands/data'
import { contentCommands } from '../commands/edit'
import { WORKBOOK_COMMANDS } from '../commands'
import { insertCommands } from '../commands/insert'
import { lookCommands } from '../commands/look'
import type { CellPosition } from '../../session'
import type { WorkbookEditor } from '../editor-context'
import { arrowStep } from './typing/cell-editing'
import { findDataEdge } from './sheet-areas'
import { type AxisLayout, sizeOf, stepFrom } from '../../session/render'

export interface GridKeyboardPorts {
  readonly editor: WorkbookEditor
  readonly openContextMenu: () => void
  /** Opens the list of the active cell, or the filter of its column; false when it has neither. */
  readonly openChoices: () => boolean
}

const commandOf = commandKeys(WORKBOOK_COMMANDS)
/** The keys of these are meant for the selected cells. */
const CHANGE_CELLS = {
  ...cellCommands,
  ...contentCommands,
  ...dataCommands,
  ...insertCommands,
  ...lookCommands,
}

/** These also work on marked letters, while a text is typed. */
const LETTERS: ReadonlySet<string> = new Set(['format.bold', 'format.italic', 'format.underline', 'format.strike'])

type Key = Pick<KeyboardEvent, 'key' | 'code' | 'shiftKey' | 'altKey'> & { readonly isCommand: boolean }

/** Keys of the grid, while no cell is being edited. Each row says whether it took the key. */
export function createGridKeyboard({
  editor,
  openContextMenu,
  openChoices,
}: GridKeyboardPorts): (event: KeyboardEvent) => void {
  const { workbook, view, selection, headers, editing, clipboard, sheets, formats, panels, objects } = editor
  const { sheet, isEditable } = workbook

  /** What is typed next must not land in a cell that nobody sees: the next one shown that way is taken for it. */
  function goTo(wanted: CellPosition, extend: boolean, step: 1 | -1 = 1) {
    const { rows, columns } = view.geometry.value
    const seen = (layout: AxisLayout, index: number) =>
      extend || sizeOf(layout, index) > 0 ? index : stepFrom(layout, index, step)
    const target = { row: seen(rows, wanted.row), column: seen(columns, wanted.column) }
    if (!extend && !selection.canSelect(target)) return
    selection.moveTo(target, extend)
    view.reveal(target)
  }

  /** The corner opposite the anchor, from which an extended selection moves. */
  function origin(extend: boolean) {
    if (!extend) return selection.active.value
    const { start, end } = selection.range.value
    const { row, column } = selection.anchor.value
    return { row: row === start.row ? end.row : start.row, column: column === start.column ? end.column : start.column }
  }

  function move(key: Key): boolean {
    const step = arrowStep(key.key)
    if (!step) return false
    if (key.altKey && key.key === 'ArrowDown' && openChoices()) return true
    const [down, right] = step
    const from = origin(key.shiftKey)
    const { rows, columns } = view.geometry.value
    const axis = down ? 'row' : 'column'
    // A selection grows along the data of the cell that it began with: beyond it there may be none.
    const along = key.shiftKey ? { ...selection.anchor.value, [axis]: from[axis] } : from
    const index = key.isCommand
      ? findDataEdge(sheet.value, view.geometry.value, along, down, right)[axis]
      : key.shiftKey
        ? stepFrom(down ? rows : columns, from[axis], down || right)
        : selection.nextSelectable(from, axis, down || right)[axis]
    if (!key.shiftKey && !selection.canSelect({ ...from, [axis]: index })) return true
    selection.moveTo({ ...from, [axis]: index }, key.shiftKey)
    view.reveal(key.shiftKey ? { [axis]: index } : { ...from, [axis]: index })
    return true
  }

  function page({ key, shiftKey, altKey, isCommand }: Key): boolean {
    if (!/^Page(?:Up|Down)$/.test(key)) return false
    const direction = key === 'PageDown' ? 1 : -1
    if (isCommand) {
      sheets.activateAdjacent(direction)
      return true
    }
    const from = origin(shiftKey)
    const axis = altKey ? 'column' : 'row'
    const shown = altKey ? view.columns.value.length : view.rows.value.length - 12
    const { rows, columns } = view.geometry.value
    const index = stepFrom(altKey ? columns : rows, from[axis], direction * Math.max(1, shown - 1))
    goTo({ ...from, [axis]: index }, shiftKey)
    return true
  }

  function jump({ key, shiftKey, isCommand }: Key): boolean {
    if (key === 'Home') {
      goTo(isCommand ? { row: 0, column: 0 } : { ...origin(shiftKey), column: 0 }, shiftKey)
      // Frozen cells are in view anyway: what moves goes back to its beginning, too.
      const { frozenRows: row, frozenColumns: column } = view.geometry.value
      view.reveal(isCommand ? { row, column } : { column })
    } else if (key === 'End' && isCommand) goTo(selection.lastFilled(), shiftKey, -1)
    else return false
    return true
  }

  function select({ key, code, shiftKey, isCommand }: Key): boolean {
    const header = (axis: 'row' | 'column') => {
      const { start, end } = selection.range.value
      headers.select(axis, start[axis])
      headers.extendTo(end[axis])
      headers.finish()
      return true
    }
    if (code === 'Space' && isCommand) return header('column')
    if (code === 'Space' && shiftKey) return header('row')
    if (isCommand && key.toLowerCase() === 'a') {
      selection.selectAll()
      return true
    }
    return false
  }

  function runByKey(command: Command<WorkbookEditor>): boolean {
    if (command.id in CHANGE_CELLS) {
      // The browser has uses of its own for these keys.
      if (!isEditable.value) return false
      // They would change the cells behind the object.
      if (objects.clicked.value) return true
      workbook.message.value = whyNot(editor, command) ?? ''
    }
    void runCommand(editor, command)
    return true
  }

  function remove({ key, isCommand }: Key): boolean {
    if (!isEditable.value || (key !== 'Delete' && (key !== 'Backspace' || isCommand))) return false
    if (!objects.deleteClicked()) formats.clear('contents')
    return true
  }

  /** Keys that a clicked chart, picture or shape takes for itself. */
  function onObject({ key, shiftKey, altKey, isCommand }: Key): boolean {
    const { value: clicked } = objects.clicked
    if (!clicked) return false
    const step = arrowStep(key)
    if (step) {
      const pixels = shiftKey ? 10 : 1
      objects.nudge(step[1] * pixels, step[0] * pixels)
    } else if (isCommand || altKey) return false
    else if (key === 'Tab') objects.selectNext(shiftKey ? -1 : 1)
    else if (key === 'Enter') panels.open(clicked.kind, { id: clicked.record.id })
    // What one types isn't meant for the cell behind it.
    else return key.length === 1
    return true
  }

  function act(key: Key): boolean {
    const { shiftKey, isCommand, altKey } = key
    const { value: marked } = clipboard.source
    if (key.key === 'Escape' && marked && (marked.isCut || !marked.isQuiet)) {
      // What was copied can still be pasted, also in parts.
      clipboard.source.value = { ...marked, isCut: false, isQuiet: true }
      return true
    }
    if (key.key === 'Escape' && formats.painter.value) {
      formats.painter.value = undefined
      return true
    }
    if (key.key === 'Escape' && objects.clickedId.value) {
      objects.clickedId.value = ''
      return true
    }
    if (key.key === 'ContextMenu' || (key.key === 'F10' && shiftKey)) {
      openContextMenu()
      return true
    }
    if (key.key === 'F2' && !shiftKey) {
      const { clicked } = objects
      if (clicked.value) panels.open(clicked.value.kind, { id: clicked.value.record.id })
      else editing.start()
      return true
    }
    if (onObject(key)) return true
    if ((key.key === 'Tab' || key.key === 'Enter') && !isCommand && !altKey) {
      selection.advance(key.key, shiftKey)
      return true
    }
    return remove(key) || select(key) || move(key) || page(key) || jump(key)
  }

  return (event) => {
    if (event.isComposing || event.keyCode === 229 || event.defaultPrevented) return
    const { key, code, shiftKey, altKey, ctrlKey, metaKey } = event
    const command = commandOf(event)
    const isForLetters = command && LETTERS.has(command.id) && editing.hasMarkedPart()
    if (editing.cell.value && !isForLetters) return
    const isDone = command ? runByKey(command) : act({ key, code, shiftKey, altKey, isCommand: ctrlKey || metaKey })
    if (!isDone) return
    event.preventDefault()
    event.stopPropagation()
  }
}
