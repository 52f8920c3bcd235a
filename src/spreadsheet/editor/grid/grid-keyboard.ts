import type { FileDeliveryIntent } from '@/core/host'
import type { DataCommands } from '../commands/data-commands'
import type { FormatCommands } from '../commands/format-commands'
import { numberPresetCode } from '../commands/format-commands'
import type { SheetCommands } from '../commands/sheet-commands'
import { shiftSelectedCells } from '../commands/shift-cells'
import type { DataPanels } from '../panels/data-panels'
import type { WorkbookBinding } from '../workbook-binding'
import type { GridClipboard } from '../clipboard/grid-clipboard'
import { arrowStep, type CellEditing } from './typing/cell-editing'
import { findDataEdge, type GridSelection, type HeaderSelection } from './grid-selection'
import type { GridView } from './grid-view'
import type { SelectedObjects } from './objects/selected-object'
import { stepFrom } from '../../session/render'
import { countOf } from './headers/dimension-ranges'

export interface GridKeyboardPorts {
  readonly workbook: WorkbookBinding
  readonly view: GridView
  readonly selection: GridSelection
  readonly headers: HeaderSelection
  readonly editing: CellEditing
  readonly clipboard: GridClipboard
  readonly sheets: SheetCommands
  readonly formats: FormatCommands
  readonly data: DataCommands
  readonly panels: DataPanels
  readonly objects: SelectedObjects
  /** The editor's own save, so that it knows what was saved. */
  readonly save: (intent: FileDeliveryIntent) => void
  readonly openFind: () => void
  readonly openContextMenu: () => void
  readonly focusNameBox: () => void
  /** Opens the list of the active cell, or the filter of its column; false when it has neither. */
  readonly openChoices: () => boolean
}

type Key = Pick<KeyboardEvent, 'key' | 'code' | 'shiftKey' | 'altKey'> & { readonly isCommand: boolean }

/** Keys of the grid, while no cell is being edited. Each row says whether it took the key. */
export function createGridKeyboard(ports: GridKeyboardPorts): (event: KeyboardEvent) => void {
  const { workbook, view, selection, headers, editing, clipboard, sheets, formats, data, panels, objects } = ports
  const { sheet, isEditable } = workbook

  function goTo(target: { row: number; column: number }, extend: boolean) {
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
    if (key.altKey && key.key === 'ArrowDown' && ports.openChoices()) return true
    const [down, right] = step
    const from = origin(key.shiftKey)
    const { rows, columns } = view.geometry.value
    const target = key.isCommand
      ? findDataEdge(sheet.value, from, down, right)
      : { row: stepFrom(rows, from.row, down), column: stepFrom(columns, from.column, right) }
    goTo(target, key.shiftKey)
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
    const index = from[axis] + direction * Math.max(1, shown - 1)
    goTo({ ...from, [axis]: Math.max(0, Math.min(countOf(sheet.value, axis) - 1, index)) }, shiftKey)
    return true
  }

  function jump({ key, shiftKey, isCommand }: Key): boolean {
    if (key === 'Home') goTo(isCommand ? { row: 0, column: 0 } : { ...origin(shiftKey), column: 0 }, shiftKey)
    else if (key === 'End' && isCommand) goTo(selection.lastUsed(), shiftKey)
    else return false
    return true
  }

  function select({ key, code, shiftKey, isCommand }: Key): boolean {
    const header = (axis: 'row' | 'column') => {
      headers.select(axis, selection.range.value.start[axis])
      headers.extendTo(selection.range.value.end[axis])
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

  function command(key: Key): boolean {
    const { code, shiftKey, isCommand, altKey } = key
    const letter = key.key.toLowerCase()
    if (!isCommand || altKey) return false
    switch (letter) {
      case 'z':
        if (shiftKey) workbook.redo()
        else workbook.undo()
        return true
      case 'y':
        workbook.redo()
        return true
      case 's':
        ports.save(shiftKey ? 'save-as' : 'save')
        return true
      case 'f':
      case 'h':
        ports.openFind()
        return true
      case 'g':
        ports.focusNameBox()
        return true
    }
    if (code === 'Backquote' && !shiftKey) {
      view.showFormulas.value = !view.showFormulas.value
      return true
    }
    return false
  }

  /** Keys with Ctrl and Shift that give the usual number formats. */
  const formatKeys: Readonly<Record<string, string>> = {
    Backquote: 'General',
    Digit1: '#,##0.00',
    Digit2: 'h:mm AM/PM',
    Digit3: 'd-mmm-yy',
    Digit4: '"$"#,##0.00_);[Red]\\("$"#,##0.00\\)',
    Digit5: numberPresetCode('percentage', 'en').replace('.00', ''),
    Digit6: '0.00E+00',
  }

  function edit(key: Key): boolean {
    if (!isEditable.value) return false
    const { code, shiftKey, altKey, isCommand } = key
    const letter = key.key.toLowerCase()
    if (objects.clicked.value) {
      if (key.key === 'Delete' || key.key === 'Backspace') return objects.deleteClicked()
      // Other keys that change cells leave those behind the object alone.
      return isCommand && !/^(?:[acvx ]|Arrow.*|Home|End|Page.*)$/i.test(key.key)
    }
    if (altKey && shiftKey && !isCommand && /^Arrow(?:Left|Right)$/.test(key.key)) {
      sheets.group(key.key === 'ArrowRight' ? 'group' : 'ungroup')
      return true
    }
    if (altKey && !isCommand && (code === 'Equal' || letter === '=')) {
      data.aggregate('SUM')
      return true
    }
    if (key.key === 'Delete' || (key.key === 'Backspace' && !isCommand)) {
      formats.clear('contents')
      return true
    }
    if (isCommand && altKey && code === 'KeyV') {
      panels.open('pasteSpecial')
      return true
    }
    if (!isCommand || altKey) return false
    if (shiftKey) {
      if (formatKeys[code]) formats.setNumberFormat(formatKeys[code])
      else if (code === 'Digit7') formats.setBorders('outside')
      else if (code === 'Minus') formats.setBorders('none')
      else if (code === 'Digit9') sheets.setHidden('row', false)
      else if (code === 'Digit0') sheets.setHidden('column', false)
      else if (code === 'Semicolon') data.stamp('time')
      else if (letter === 'l') data.toggleFilter()
      else if (code === 'Equal') shiftSelectedCells(ports, 'insert')
      else return false
      return true
    }
    if (code === 'Digit1') {
      panels.open('numberFormat')
      return true
    }
    const toggles = { b: 'bold', i: 'italic', u: 'underline', 5: 'strike' } as const
    if (letter in toggles) formats.toggle(toggles[letter as keyof typeof toggles])
    else if (letter === 'k') panels.open('hyperlink')
    else if (letter === 'd') data.fill('down')
    else if (letter === 'r') data.fill('right')
    else if (code === 'Semicolon') data.stamp('date')
    else if (code === 'Digit9') sheets.setHidden('row', true)
    else if (code === 'Digit0') sheets.setHidden('column', true)
    else if (letter === '+') shiftSelectedCells(ports, 'insert')
    else if (letter === '-') shiftSelectedCells(ports, 'delete')
    else return false
    return true
  }

  /** Keys that a clicked chart, picture or shape takes for itself. */
  function onObject({ key, shiftKey, altKey, isCommand }: Key): boolean {
    const { value: clicked } = objects.clicked
    if (!clicked || isCommand || altKey) return false
    const step = arrowStep(key)
    if (step) {
      const pixels = shiftKey ? 10 : 1
      objects.nudge(step[1] * pixels, step[0] * pixels)
    } else if (key === 'Tab') objects.selectNext(shiftKey ? -1 : 1)
    else if (key === 'Enter') panels.open(clicked.kind, { id: clicked.record.id })
    // What one types isn't meant for the cell behind it.
    else return key.length === 1
    return true
  }

  function act(key: Key): boolean {
    const { shiftKey, isCommand, altKey } = key
    if (key.key === 'Escape' && clipboard.source.value) {
      clipboard.source.value = undefined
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
      ports.openContextMenu()
      return true
    }
    if (key.key === 'F5') {
      ports.focusNameBox()
      return true
    }
    if (key.key === 'F9' && !shiftKey && !isCommand) {
      workbook.recalculate()
      return true
    }
    if (key.key === 'F2' && shiftKey && !isCommand) {
      panels.open('comments')
      return true
    }
    if (key.key === 'F3' && shiftKey && !isCommand) {
      panels.open('insertFunction')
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
    return command(key) || edit(key) || select(key) || move(key) || page(key) || jump(key)
  }

  return (event) => {
    if (event.isComposing || event.keyCode === 229 || event.defaultPrevented || editing.cell.value) return
    const { key, code, shiftKey, altKey, ctrlKey, metaKey } = event
    if (!act({ key, code, shiftKey, altKey, isCommand: ctrlKey || metaKey })) return
    event.preventDefault()
    event.stopPropagation()
  }
}
