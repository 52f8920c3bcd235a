/*
 * Turns what people do with sheets, rows and columns into workbook actions, then puts the
 * selection and the view where they belong afterwards. The row and column commands first work out
 * which lines are meant: the whole lines that are selected, or else the span of the active range.
 * Helpers for dimension ranges build the actions from these intervals, and the workbook carries
 * them out. Commands that need an answer wait for it and change nothing when it is refused. Rows,
 * columns and sheet positions count from 0.
 */
import { type Axis, formatRangeAddress, type SpreadsheetAction, type WorksheetState } from '../../session'
import {
  buildAutoFitActions,
  buildDimensionDeleteActions,
  buildDimensionSizeActions,
  buildMoveActions,
  buildOutlineGroupActions,
  buildVisibilityActions,
  countOf,
  type DimensionInterval,
  dimensionRange,
  hasOutlineGroupAt,
  wholeDimensionIntervals,
  withoutRows,
} from '../grid/headers/dimension-ranges'
import { fitColumnActions } from '../grid/headers/fitted-columns'
import type { GridSelection } from '../grid/grid-selection'
import type { GridView } from '../grid/grid-view'
import type { WorkbookBinding } from '../workbook-binding'

/**
 * With 'selection', what lies above and to the left of the first selected cell is frozen, so with
 * A1 selected nothing is.
 */
export type FreezeKind = 'selection' | 'topRow' | 'firstColumn' | 'none'

/** What the editor asks people before it acts. */
export interface SheetQuestions {
  /**
   * False leaves the sheet where it is.
   */
  confirmDelete(sheetName: string): Promise<boolean>
  /**
   * Null, or a name that is blank once trimmed, keeps the old name.
   */
  rename(sheet: WorksheetState): Promise<string | null>
  /** Answers points or characters. */
  size(axis: Axis, current: number): Promise<string | null>
}

/** Changes the sheets of the workbook, and the rows and columns of the active one. */
export interface SheetCommands {
  activate(sheetId: string): void
  /** The next visible sheet so many places away; nothing beyond the ends. */
  activateAdjacent(step: number): void
  add(): void
  rename(sheetId: string, name?: string): Promise<void>
  duplicate(sheetId: string): void
  remove(sheetId: string): Promise<void>
  /**
   * The index counts hidden sheets too and is brought into the range that the workbook has.
   */
  move(sheetId: string, index: number): void
  /** Puts a sheet or a copy of it before another one, or last. Answers why it was refused, or an empty text. */
  place(sheetId: string, before: string | undefined, isCopied: boolean): string
  hide(sheetId: string): void
  unhide(sheetId: string): void
  setTabColor(sheetId: string, color: string | undefined): void
  freeze(kind: FreezeKind): void
  /** So many columns, beside the rows that are frozen. */
  freezeColumns(count: number): void
  setView(view: { readonly showGridLines?: boolean; readonly showRowColHeaders?: boolean }): void
  /** The whole rows or columns that are selected, else those that the selection touches. */
  targets(axis: Axis): readonly DimensionInterval[]
  insert(axis: Axis, side?: 'before' | 'after'): Promise<void>
  /**
   * Does nothing if no row or column would be left.
   */
  delete(axis: Axis): Promise<void>
  moveBy(axis: Axis, step: number): Promise<void>
  askSize(axis: Axis): Promise<void>
  autoFit(axis: Axis): void
  setHidden(axis: Axis, hidden: boolean): void
  group(operation: 'group' | 'ungroup', axis?: Axis): void
  setDetail(collapsed: boolean): void
  clearOutline(): void
}

/** Sizes in points and characters where a sheet has none. */
const DEFAULT_SIZES: Readonly<Record<Axis, number>> = { row: 21, column: 15.3 }

/**
 * State is read from the refs when a command runs, not when this is set up. Several commands look
 * for a new sheet right after apply, so they rely on the snapshot being renewed by the time it
 * returns.
 */
export function useSheetCommands(
  workbook: WorkbookBinding,
  view: GridView,
  selection: GridSelection,
  ask: SheetQuestions,
): SheetCommands {
  const { sheet, snapshot, visibleSheets } = workbook
  const findSheet = (id: string) => snapshot.value.workbook.worksheets.find((other) => other.id === id)

  // The active sheet is left alone, so that its selection and scroll position stay. For another
  // one the anchor goes back to the first cell, as the old one belongs to the sheet that is left.
  // leaveHidden has to follow select, because it is the new sheet's selection that may start in a
  // hidden line.
  function activate(sheetId: string) {
    if (sheet.value.id === sheetId) return
    selection.anchor.value = { row: 0, column: 0 }
    workbook.select({ sheetId, range: 'A1' })
    selection.leaveHidden()
    view.beginAt({ row: 0, column: 0 })
  }

  // Without whole lines the active range gives a single interval: rows 3 to 5 become index 3 and
  // count 3, as both ends belong to it.
  function targets(axis: Axis): readonly DimensionInterval[] {
    const whole = wholeDimensionIntervals(selection.addresses.value, axis, sheet.value)
    if (whole.length) return whole
    const { start, end } = selection.range.value
    return [{ index: start[axis], count: end[axis] - start[axis] + 1 }]
  }

  // Before there is a session, no row counts as filtered out.
  const filteredOut = () => workbook.session.value?.view.getFilteredOutRows(sheet.value.id) ?? []

  /** Rows that a filter hides aren't meant: nobody sees what becomes of them. */
  const shownTargets = (axis: Axis) => (axis === 'row' ? withoutRows(targets(axis), filteredOut()) : targets(axis))

  /** Selects a cell of the next line from there on that is seen, and gives that line. */
  const focusAt = (axis: Axis, index: number, isWhole: boolean) => {
    const { start } = selection.range.value
    // Nobody sees what is typed into a hidden cell.
    const hidden = new Set(axis === 'row' ? [...sheet.value.hiddenRows, ...filteredOut()] : sheet.value.hiddenColumns)
    // Looks only forward. With rows 5 and 6 hidden, index 5 leads to row 7; if the sheet ends at
    // row 6, it falls back to 5, so the result can be a hidden line but not one past the end that
    // the search ran into.
    let seen = index
    while (hidden.has(seen)) seen++
    const cell = { ...start, [axis]: seen < countOf(sheet.value, axis) ? seen : index }
    selection.moveTo(cell)
    // Whole lines are seen wherever the sheet was scrolled to along them.
    view.reveal(isWhole ? { [axis]: cell[axis] } : cell)
    // Callers compare this with the index they asked for, to learn whether hidden lines were
    // skipped.
    return cell[axis]
  }

  const hasWhole = (axis: Axis) => wholeDimensionIntervals(selection.addresses.value, axis, sheet.value).length > 0
  /** Whole lines stay selected, so that the same key makes more of them, or takes more away. */
  const selectLines = (axis: Axis, interval: DimensionInterval) =>
    selection.selectRanges([dimensionRange(sheet.value, axis, interval)], { row: 0, column: 0, [axis]: interval.index })

  return {
    activate,
    activateAdjacent(step) {
      // Beyond either end the lookup gives undefined: from the first sheet, step -1 asks for index
      // -1, and nothing happens.
      const place = visibleSheets.value.findIndex(({ id }) => id === sheet.value.id)
      const next = visibleSheets.value[place + step]
      if (next) activate(next.id)
    },
    add() {
      // Counts on a new sheet being put last.
      if (workbook.apply([{ type: 'sheet.add' }])) activate(snapshot.value.workbook.worksheets.at(-1)!.id)
    },
    async rename(sheetId, typed) {
      const found = findSheet(sheetId)
      if (!found || !workbook.isEditable.value) return
      // A name that is passed in is taken without asking, even an empty one, which then changes
      // nothing.
      const name = (typed ?? (await ask.rename(found)))?.trim()
      if (name && name !== found.name) workbook.apply([{ type: 'sheet.rename', sheet: sheetId, name }])
    },
    duplicate(sheetId) {
      // The ids have to be gathered before the action runs. Afterwards the copy is found as the
      // sheet whose id is not among them, whatever its name or place.
      const before = new Set(snapshot.value.workbook.worksheets.map(({ id }) => id))
      if (!workbook.apply([{ type: 'sheet.duplicate', sheet: sheetId }])) return
      const copy = snapshot.value.workbook.worksheets.find(({ id }) => !before.has(id))
      if (copy) activate(copy.id)
    },
    async remove(sheetId) {
      const found = findSheet(sheetId)
      // The question comes last, so that nobody is asked about a sheet that is gone or a workbook
      // that can't be edited.
      if (!found || !workbook.isEditable.value || !(await ask.confirmDelete(found.name))) return
      workbook.apply([{ type: 'sheet.delete', sheet: sheetId }])
    },
    move(sheetId, index) {
      const { worksheets } = snapshot.value.workbook
      // With four sheets, index -1 becomes 0 and index 9 becomes 3. A sheet that is there already
      // causes no action.
      const wanted = Math.max(0, Math.min(worksheets.length - 1, index))
      if (worksheets.findIndex(({ id }) => id === sheetId) === wanted) return
      workbook.apply([{ type: 'sheet.reorder', sheet: sheetId, index: wanted }])
    },
    place(sheetId, before, isCopied) {
      const { worksheets } = snapshot.value.workbook
      const from = worksheets.findIndex(({ id }) => id === sheetId)
      const found = worksheets.findIndex(({ id }) => id === before)
      if (from < 0) return ''
      // No sheet to go before, or one that isn't found, means the end.
      const target = found < 0 ? worksheets.length : found
      if (isCopied) {
        const known = new Set(worksheets.map(({ id }) => id))
        const reason = workbook.attempt([{ type: 'sheet.duplicate', sheet: sheetId }])
        const copy = snapshot.value.workbook.worksheets.find(({ id }) => !known.has(id))
        if (reason || !copy) return reason
        activate(copy.id)
        // The target was counted without the copy, which is also the place the copy must end up
        // at: before C in A, B, C is index 2, and A, B, copy, C has it there. A second action is
        // needed only if duplicating put it elsewhere.
        const isThere = snapshot.value.workbook.worksheets[target] === copy
        return isThere ? '' : workbook.attempt([{ type: 'sheet.reorder', sheet: copy.id, index: target }])
      }
      // Taking the sheet out moves those behind it forward by one. To put A before C in A, B, C,
      // D, the target is 2 but the index is 1, which gives B, A, C, D.
      const index = target > from ? target - 1 : target
      return index === from ? '' : workbook.attempt([{ type: 'sheet.reorder', sheet: sheetId, index }])
    },
    hide(sheetId) {
      // The last visible sheet can't be hidden, since there would be none left to show.
      if (visibleSheets.value.length < 2) return
      workbook.apply([{ type: 'sheet.visibility.set', sheet: sheetId, visibility: 'hidden' }])
    },
    unhide(sheetId) {
      if (workbook.apply([{ type: 'sheet.visibility.set', sheet: sheetId, visibility: 'visible' }])) activate(sheetId)
    },
    // Without a colour the key is left out altogether, which is how the action takes a colour
    // away.
    setTabColor: (sheetId, color) =>
      void workbook.apply([{ type: 'sheet.tabColor.set', sheet: sheetId, ...(color ? { color } : {}) }]),
    freeze(kind) {
      const { row, column } = selection.range.value.start
      // The first selected cell serves as the two counts: C4 is row 3 and column 2, so three rows
      // and two columns freeze.
      const [rows, columns] = { topRow: [1, 0], firstColumn: [0, 1], none: [0, 0], selection: [row, column] }[kind]
      workbook.apply([{ type: 'sheet.freezePanes.set', sheet: sheet.value.id, rows: rows!, columns: columns! }])
      // The frozen cells may have come to lie over it.
      if (kind === 'selection') view.reveal({ row, column })
    },
    freezeColumns: (columns) =>
      void workbook.apply([
        { type: 'sheet.freezePanes.set', sheet: sheet.value.id, rows: sheet.value.frozenRows, columns },
      ]),
    // A setting that isn't passed is not part of the action.
    setView: (settings) => void workbook.apply([{ type: 'sheet.view.set', sheet: sheet.value.id, view: settings }]),
    targets,
    async insert(axis, side = 'before') {
      const { start, end } = selection.range.value
      // As many as one sees selected.
      const hidden = axis === 'row' ? filteredOut().filter((row) => row >= start.row && row <= end.row).length : 0
      // Rows 2 to 6 with row 4 filtered out make four new rows, not five. They go in at index 2,
      // or at 7 with side 'after'.
      const count = Math.max(1, end[axis] - start[axis] + 1 - hidden)
      const index = side === 'before' ? start[axis] : end[axis] + 1
      const action = { type: `${axis}.insert`, sheet: sheet.value.id, index, count } as SpreadsheetAction
      // Has to be known before the callback runs, because focusAt moves the selection to one cell
      // and the whole lines are no longer selected.
      const isWhole = hasWhole(axis)
      await workbook.run([action], () => {
        focusAt(axis, index, isWhole)
        if (isWhole) selectLines(axis, { index, count })
      })
    },
    async delete(axis) {
      // Filtered rows split the choice: rows 2 to 6 without row 4 become two intervals, 2 to 3 and
      // 5 to 6. If nothing is left, nothing is deleted.
      const intervals = shownTargets(axis)
      if (!intervals.length) return
      const total = countOf(sheet.value, axis)
      const removed = intervals.reduce((sum, { count }) => sum + count, 0)
      if (removed >= total) return
      const isWhole = hasWhole(axis)
      await workbook.run(buildDimensionDeleteActions(axis, sheet.value.id, intervals), () => {
        // Stays inside the shorter sheet. Of ten rows, deleting 8 and 9 leaves 0 to 7, so the
        // index is 7 instead of 8.
        const index = Math.min(intervals[0]!.index, total - removed - 1)
        const next = focusAt(axis, index, isWhole)
        // As many lines are selected again as were deleted, but not beyond the end, so in that
        // example just one. After a choice in several pieces, or when hidden lines were skipped, a
        // single line is selected.
        const areTogether = intervals.length === 1 && next === index
        const count = areTogether ? Math.min(removed, total - removed - index) : 1
        if (isWhole) selectLines(axis, { index: next, count })
        // Nobody chose what follows behind the rows that a filter hides.
        if (next !== index) view.noteSubstitute(selection.active.value)
      })
    },
    async moveBy(axis, step) {
      const { start, end } = selection.range.value
      // Past the next one that is seen.
      const rows = axis === 'row' ? filteredOut() : []
      const hidden = new Set(rows)
      // The search starts just outside the selection. For rows 2 to 3 and step 1 that is row 4, or
      // row 5 if a filter hides row 4. At the edge of the sheet the move is dropped.
      let next = step < 0 ? start[axis] - 1 : end[axis] + 1
      while (hidden.has(next)) next += step
      if (next < 0 || next >= countOf(sheet.value, axis)) return
      const lines = withoutRows([{ index: start[axis], count: end[axis] - start[axis] + 1 }], rows)
      // The destination is the line to go before, so moving down needs one more: past row 4 means
      // before row 5, while moving up past row 1 means before row 1.
      const { actions, first, count } = buildMoveActions(axis, sheet.value.id, lines, step < 0 ? next : next + 1)
      const moved = { start: { ...start, [axis]: first }, end: { ...end, [axis]: first + count - 1 } }
      await workbook.run(actions, () => selection.selectRanges([formatRangeAddress(moved)], moved.start))
    },
    async askSize(axis) {
      const intervals = shownTargets(axis)
      if (!intervals.length) return
      const { rowHeights, columnWidths, id, defaultRowHeight, defaultColumnWidth } = sheet.value
      // The first chosen line stands for all of them: its own size is offered, then the default of
      // the sheet, then the one above. The answer is set on all intervals.
      const own = (axis === 'row' ? rowHeights : columnWidths)[intervals[0]!.index]
      const fallback = (axis === 'row' ? defaultRowHeight : defaultColumnWidth) ?? DEFAULT_SIZES[axis]
      const typed = await ask.size(axis, own ?? fallback)
      if (typed !== null) workbook.apply(buildDimensionSizeActions(axis, id, intervals, Number(typed)))
    },
    autoFit: (axis) =>
      void workbook.run(
        axis === 'row'
          ? buildAutoFitActions(axis, sheet.value.id, targets(axis))
          : fitColumnActions(workbook, targets(axis)),
      ),
    setHidden(axis, hidden) {
      // Showing takes in filtered rows as well, while hiding leaves them out.
      const intervals = hidden ? shownTargets(axis) : targets(axis)
      // Hidden neighbours of the selection count as meant: nobody can select them.
      const wider = intervals.map(({ index, count }) => {
        // Adds one line on each side, cut off at the edges of the sheet. Rows 3 and 4 become index
        // 2 and count 4, which is 2 to 5; row 0 becomes index 0 and count 2.
        const first = Math.max(0, index - 1)
        return { index: first, count: Math.min(countOf(sheet.value, axis) - first, index + count + 1 - first) }
      })
      void workbook.run(buildVisibilityActions(axis, sheet.value.id, hidden ? intervals : wider, hidden))
    },
    group(operation, axis) {
      const columns = wholeDimensionIntervals(selection.addresses.value, 'column', sheet.value)
      const rows = wholeDimensionIntervals(selection.addresses.value, 'row', sheet.value)
      // With no axis given, columns are grouped only if whole columns and no whole rows are
      // selected. A plain block of cells therefore groups its rows.
      const chosen = axis ?? (columns.length && !rows.length ? 'column' : 'row')
      workbook.apply(buildOutlineGroupActions(chosen, sheet.value.id, targets(chosen), operation))
    },
    setDetail(collapsed) {
      const { rowOutlineLevels, columnOutlineLevels, summaryBelow, summaryRight, id } = sheet.value
      const { row, column } = selection.range.value.start
      // Rows are looked at first, so where a row group and a column group meet, the row group
      // opens or closes. A summary setting that is missing counts as below or to the right.
      const axis = hasOutlineGroupAt(rowOutlineLevels, row, summaryBelow !== false)
        ? 'row'
        : hasOutlineGroupAt(columnOutlineLevels, column, summaryRight !== false)
          ? 'column'
          : undefined
      if (!axis) return
      const index = axis === 'row' ? row : column
      // The selection is dealt with only if the change went through.
      if (workbook.apply([{ type: `${axis}.outline.collapse`, sheet: id, index, collapsed }]))
        selection.leaveClosedGroup(axis)
    },
    clearOutline() {
      const { rowOutlineLevels, columnOutlineLevels, id } = sheet.value
      // An axis without outline levels gets no action.
      workbook.apply([
        ...(rowOutlineLevels ? [{ type: 'row.outline.clear', sheet: id } as const] : []),
        ...(columnOutlineLevels ? [{ type: 'column.outline.clear', sheet: id } as const] : []),
      ])
    },
  }
}
