/*
 * Turns drags, keys and fit requests on the headers into new sizes for rows and columns. A drag
 * holds its provisional size in `current`, which `describe` reads, and stores nothing until it
 * ends; arrow keys store theirs at once. Both go through `commit`, which converts pixels and then,
 * by `isEditable`, applies actions to the workbook or writes to the view's own sizes. `autoFit`
 * parts the same way. `targets` decides beforehand how far a change spreads.
 */
import { shallowRef, type ShallowRef } from 'vue'
import { type Axis, estimateAutoColumnWidth, estimateAutoRowHeights, type WorksheetState } from '../../../session'
import { sizeOf, type ViewSizes } from '../../../session/render'
import type { WorkbookBinding } from '../../workbook-binding'
import {
  buildAutoFitActions,
  buildDimensionSizeActions,
  type DimensionInterval,
  wholeDimensionIntervals,
  withoutRows,
} from './dimension-ranges'
import { fitColumnActions } from './fitted-columns'
import type { GridSelection } from '../grid-selection'
import type { GridView } from '../grid-view'
import { dragOverSheet, type DraggedPointer } from '../pointer-drag'

export interface ResizeState {
  readonly axis: Axis
  readonly index: number
  /** Pixels. */
  readonly size: number
}

/** Changes the sizes of rows and columns from their headers. A reader's sizes stay in the view. */
export interface DimensionResize {
  /**
   * Set from the press until the drag is over, and undefined otherwise.
   */
  readonly current: Readonly<ShallowRef<ResizeState | undefined>>
  readonly isAllowed: () => boolean
  /** The whole rows or columns that are selected with this one, else this one alone. */
  targets(axis: Axis, index: number): readonly DimensionInterval[]
  /** `onTap` hears of a press that moves nothing. */
  start(axis: Axis, index: number, event: PointerEvent, onTap?: () => void): void
  onKeydown(axis: Axis, index: number, event: KeyboardEvent): void
  autoFit(axis: Axis, index: number): void
  /** Such as "15 points, 20 pixels". */
  describe(axis: Axis, index: number): string
}

/**
 * Pixels between which a drag stays. The upper ends fit `sizeFromPixels`: 545 give 408.75 points
 * and 1790 give 255 characters.
 */
const LIMITS: Readonly<Record<Axis, readonly [number, number]>> = { row: [12, 545], column: [20, 1790] }

/** Pixels by which a key on a header's edge changes the size. */
const KEY_STEPS: Readonly<Record<Axis, Readonly<Record<string, number>>>> = {
  row: { ArrowUp: -4, ArrowDown: 4 },
  column: { ArrowLeft: -8, ArrowRight: 8 },
}

const clamp = (axis: Axis, size: number) => Math.max(LIMITS[axis][0], Math.min(LIMITS[axis][1], Math.round(size)))

/** Points for rows, characters for columns. */
export function sizeFromPixels(axis: Axis, pixels: number): number {
  // Rows go by quarters of a point: 20 pixels give 15. Columns lose 5 pixels first: 75 pixels give
  // 70 / 7 = 10 characters, and 5 or fewer give 0.
  return axis === 'row'
    ? Math.min(409, Math.round(pixels * 0.75 * 4) / 4)
    : Math.max(0, Math.min(255, Math.round(((pixels - 5) / 7) * 100) / 100))
}

export function useDimensionResize(
  workbook: WorkbookBinding,
  view: GridView,
  selection: GridSelection,
  isAllowed: () => boolean,
): DimensionResize {
  const { sheet, isEditable } = workbook
  const current = shallowRef<ResizeState>()
  const layoutOf = (axis: Axis) => view.geometry.value[axis === 'row' ? 'rows' : 'columns']

  function targets(axis: Axis, index: number): readonly DimensionInterval[] {
    const whole = wholeDimensionIntervals(selection.addresses.value, axis, sheet.value)
    // With columns 2 to 4 selected whole, index 3 spreads the change over them, while index 5 is
    // changed alone.
    return whole.some((interval) => index >= interval.index && index < interval.index + interval.count)
      ? withoutRows(whole, axis === 'row' ? view.filteredOutRows.value : [])
      : [{ index, count: 1 }]
  }

  /** Keeps sizes in the view; `size` answers that of each row or column that gets another one. */
  function keep(axis: Axis, intervals: readonly DimensionInterval[], size: (index: number) => number | undefined) {
    const { id } = sheet.value
    const name = axis === 'row' ? 'rowHeights' : 'columnWidths'
    const before = view.viewSizes.value.get(id) ?? {}
    const sizes: Record<number, number> = { ...before[name] }
    for (const { index, count } of intervals) {
      for (let place = index; place < index + count; place++) {
        const next = size(place)
        // Undefined leaves the size kept before, if there is one.
        if (next !== undefined) sizes[place] = next
      }
    }
    const next: ViewSizes = { ...before, [name]: sizes }
    // The later entry for the same id wins in the new map, so this replaces the sheet's sizes and
    // carries the other sheets along.
    view.viewSizes.value = new Map([...view.viewSizes.value, [id, next]])
  }

  function commit(axis: Axis, index: number, pixels: number) {
    const size = sizeFromPixels(axis, pixels)
    const intervals = targets(axis, index)
    if (isEditable.value) workbook.apply(buildDimensionSizeActions(axis, sheet.value.id, intervals, size))
    else keep(axis, intervals, () => size)
  }

  function autoFit(axis: Axis, index: number) {
    if (!isAllowed()) return
    const intervals = targets(axis, index)
    if (isEditable.value) {
      const isRow = axis === 'row'
      void workbook.run(
        isRow ? buildAutoFitActions(axis, sheet.value.id, intervals) : fitColumnActions(workbook, intervals),
      )
      return
    }
    const textOf = (address: string) => workbook.session.value!.view.formatCellDisplay(sheet.value.id, address)
    const heights = new Map<number, number>()
    const state: WorksheetState = sheet.value
    if (axis === 'row') {
      for (const interval of intervals) {
        // Heights come for a run of rows, while `keep` asks row by row, so they are gathered
        // first.
        for (const [row, height] of estimateAutoRowHeights(state, interval.index, interval.count, textOf)) {
          heights.set(row, height)
        }
      }
      keep(axis, intervals, (row) => heights.get(row))
    } else keep(axis, intervals, (column) => estimateAutoColumnWidth(state, column, textOf))
  }

  return {
    current,
    isAllowed,
    targets,
    autoFit,
    start(axis, index, event, onTap) {
      if (!isAllowed() || event.button !== 0) return
      event.preventDefault()
      event.stopPropagation()
      const along = (pointer: DraggedPointer) => (axis === 'row' ? pointer.clientY : pointer.clientX)
      // Taken once at the press. Moves are measured from it, so rounding doesn't add up.
      const size = sizeOf(layoutOf(axis), index)
      const origin = along(event)
      let hasMoved = false
      current.value = { axis, index, size }
      dragOverSheet(event, undefined, {
        move(moved) {
          // The pointer travels in screen pixels: at scale 2, a way of 30 takes a column from 100
          // to 115.
          const next = clamp(axis, size + (along(moved) - origin) / view.scale.value)
          // Once two pixels off, the press stays a drag, even if the pointer returns to where it
          // began.
          hasMoved ||= Math.abs(next - size) >= 2
          current.value = { axis, index, size: next }
        },
        // The size is read from `current`, so this has to run before `finally` clears it.
        end: () => (hasMoved ? commit(axis, index, current.value!.size) : onTap?.()),
        finally: () => (current.value = undefined),
      })
    },
    onKeydown(axis, index, event) {
      if (!isAllowed()) return
      const change = KEY_STEPS[axis][event.key]
      // Other keys go on to whoever listens further out. Enter has no step and fits the size
      // instead.
      if (event.key !== 'Enter' && change === undefined) return
      event.preventDefault()
      event.stopPropagation()
      if (change === undefined) autoFit(axis, index)
      else commit(axis, index, sizeOf(layoutOf(axis), index) + change)
    },
    describe(axis, index) {
      const state = current.value
      const pixels = state?.axis === axis && state.index === index ? state.size : sizeOf(layoutOf(axis), index)
      return `${sizeFromPixels(axis, pixels)} ${axis === 'row' ? 'points' : 'characters'}, ${pixels} pixels`
    },
  }
}
