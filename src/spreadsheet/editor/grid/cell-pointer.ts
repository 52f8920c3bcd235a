import { formatRangeAddress, rangeOf, type CellPosition } from '../../session'
import type { FormatCommands } from '../commands/format-commands'
import type { CellEditing } from './typing/cell-editing'
import { type GridSelection } from './grid-selection'
import { isInRange } from './sheet-areas'
import type { GridView } from './grid-view'
import { dragOverSheet } from './pointer-drag'

/** A finger that moves further than this scrolls. */
const TAP_DISTANCE = 8

/** Selects cells by mouse and finger, and points at cells while a formula is typed. */
export function createCellPointer(
  view: GridView,
  selection: GridSelection,
  editing: CellEditing,
  formats: FormatCommands,
  /** Says whether the cell has a link. */
  follow: (cell: CellPosition) => boolean,
): (event: PointerEvent) => void {
  const isSame = (one: CellPosition, other: CellPosition) => one.row === other.row && one.column === other.column

  function point(cell: CellPosition, event: PointerEvent) {
    event.preventDefault()
    const anchor = (event.shiftKey && editing.pointed.value?.anchor) || cell
    editing.point(cell, anchor)
    let last = cell
    dragOverSheet(event, view.scroller.value, {
      move(moved) {
        const next = view.cellAt(moved)
        if (isSame(next, last)) return
        last = next
        // Others may have moved the cell where the drag began.
        editing.point(next, editing.pointed.value?.anchor ?? anchor)
        view.reveal(next)
      },
    })
  }

  function drag(cell: CellPosition, event: PointerEvent) {
    const kept = event.ctrlKey || event.metaKey ? selection.addresses.value : []
    if (!event.shiftKey) {
      selection.anchor.value = cell
      selection.beginRow()
    }
    const { value: anchor } = selection.anchor
    const extendTo = (to: CellPosition) => {
      if (kept.length) selection.selectRanges([...kept, formatRangeAddress(rangeOf(anchor, to))], anchor)
      else selection.moveTo(to, !isSame(anchor, to) || event.shiftKey)
    }
    extendTo(cell)
    let last = cell
    dragOverSheet(event, view.scroller.value, {
      move(moved) {
        const next = view.cellAt(moved)
        if (isSame(next, last)) return
        last = next
        extendTo(next)
        view.reveal(next)
      },
      finally() {
        editing.focus()
        formats.paint()
      },
    })
  }

  /** A tap selects; one more on the selected cell edits it. */
  function tap(cell: CellPosition, event: PointerEvent) {
    const wasSelected = isSame(cell, selection.active.value) && selection.ranges.value.length === 1
    // The browser would take the keyboard away.
    event.preventDefault()
    dragOverSheet(event, undefined, {
      move() {
        // A finger that moves scrolls, and the browser cancels the press.
      },
      end(up) {
        const distance = Math.max(Math.abs(up.clientX - event.clientX), Math.abs(up.clientY - event.clientY))
        if (distance > TAP_DISTANCE) return
        if (wasSelected) editing.start(cell)
        else {
          selection.moveTo(cell)
          editing.focus()
          formats.paint()
        }
      },
    })
  }

  return (event) => {
    const cell = view.cellAt(event)
    if (event.button === 2) {
      const isNew = !selection.ranges.value.some((range) => isInRange(range, cell))
      if (isNew && selection.canSelect(cell)) selection.moveTo(cell)
      return
    }
    if (event.button !== 0) return
    if (editing.cell.value) {
      if (editing.canPoint()) {
        point(cell, event)
        return
      }
      if (!editing.commit()) {
        event.preventDefault()
        return
      }
    }
    if (!selection.canSelect(cell)) {
      event.preventDefault()
      // A finger may be about to scroll.
      if (event.pointerType !== 'touch') editing.focus()
      return
    }
    if (event.pointerType === 'touch') {
      tap(cell, event)
      return
    }
    event.preventDefault()
    if ((event.ctrlKey || event.metaKey) && !event.shiftKey && follow(cell)) {
      editing.focus()
      return
    }
    drag(cell, event)
  }
}
