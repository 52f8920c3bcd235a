import { computed, shallowRef, watch, type ComputedRef, type ShallowRef } from 'vue'
import { isEqual } from '@/schema'
import {
  type Axis,
  type CellPosition,
  type CellRange,
  type CellRecord,
  cellAt,
  cellsIn,
  filtersOf,
  type FollowCells,
  formatCellAddress,
  formatRangeAddress,
  parseCellAddress,
  parseRangeAddress,
  rangeOf,
  rangesIntersect,
  type WorkbookSelection,
  type WorkbookState,
} from '../../session'
import { type AxisLayout, sizeOf, stepFrom } from '../../session/render'
import type { EarlierCells, WorkbookBinding } from '../workbook-binding'
import { dimensionRange, wholeDimensionIntervals } from './headers/dimension-ranges'
import type { GridView } from './grid-view'
import { canBeSelected, nextOpenCell } from './open-cells'
import { isInRange, expandForMerges, isSameCell, isFilled, lastFilledCell, lastUsedCell } from './sheet-areas'

export interface GridSelection {
  readonly selection: ComputedRef<WorkbookSelection>
  /** The main area. */
  readonly range: ComputedRef<CellRange>
  readonly ranges: ComputedRef<readonly CellRange[]>
  readonly addresses: ComputedRef<readonly string[]>
  readonly active: ComputedRef<CellPosition>
  readonly activeAddress: ComputedRef<string>
  readonly activeCell: ComputedRef<CellRecord>
  /** The cell from which a selection is extended. */
  readonly anchor: ShallowRef<CellPosition>
  /** When others last took the active cell away; 0 when they never did. */
  lostAt(): number
  /** Whether the sheet's protection lets people select it. */
  canSelect(cell: CellPosition): boolean
  /** The next cell that way that can be selected, else the same one. */
  nextSelectable(from: CellPosition, axis: Axis, step: number): CellPosition
  /** Selects one cell, or everything between the anchor and it. */
  moveTo(position: CellPosition, extend?: boolean): void
  selectRanges(ranges: readonly string[], active?: CellPosition): void
  /** Whether it is just moving along with its cells, which somebody else has moved. */
  isFollowing(): boolean
  selectAll(): void
  /** Goes on as Enter and Tab do: inside the selected area, else to the next cell. */
  advance(key: 'Enter' | 'Tab', backwards: boolean): void
  /** A cell was chosen: rows that Tab fills begin there, even if it led there itself. */
  beginRow(): void
  /** The first and the last column of the rows that are being filled by Tab. */
  filledColumns(): readonly [number, number] | undefined
  /** Selects a range and brings it into view; the sheet by id or name. */
  focusRange(range: string, sheet?: string): void
  /** Once the workbook has selected something by itself: brings it into view, unless some of it is. */
  showSelected(): void
  /** Where a filter hides the active cell, the next row of its list that is shown gets what is typed. */
  leaveFilteredOut(): void
  /** Where the group of the active cell was closed, the summary gets what is typed. */
  leaveClosedGroup(axis: Axis): void
  /** Where the active cell isn't seen, the next one that is gets what is typed. */
  leaveHidden(): void
  lastFilled(): CellPosition
}

/** Whoever hasn't gone on for so long may no longer be filling a list, in milliseconds. */
const LONGEST_ENTRY = 30_000

export function useGridSelection(workbook: WorkbookBinding, view: GridView): GridSelection {
  const { snapshot, sheet } = workbook
  const anchor = shallowRef<CellPosition>({ row: 0, column: 0 })
  const selection = computed(() => snapshot.value.selection)
  const addresses = computed(() => selection.value.ranges ?? [selection.value.range])
  const range = computed(() => parseRangeAddress(selection.value.range))
  const ranges = computed(() => addresses.value.map(parseRangeAddress))
  /** Of several selected cells one that is seen gets what is typed, as when the first column of a chosen row is hidden. */
  function shownIn({ start, end }: CellRange, cell: CellPosition): CellPosition {
    if (isSameCell(start, end)) return cell
    const { rows, columns } = view.geometry.value
    const nearest = (layout: AxisLayout, index: number, first: number, last: number) =>
      sizeOf(layout, index) > 0
        ? index
        : ([1, -1].map((step) => stepFrom(layout, index, step)).find((one) => one >= first && one <= last) ?? index)
    return {
      row: nearest(rows, cell.row, start.row, end.row),
      column: nearest(columns, cell.column, start.column, end.column),
    }
  }

  const active = computed(() => {
    const { activeCell } = selection.value
    const position = activeCell === undefined ? undefined : parseCellAddress(activeCell)
    const area = position && ranges.value.find((one) => isInRange(one, position))
    return area ? shownIn(area, position) : shownIn(range.value, range.value.start)
  })
  const activeAddress = computed(() => formatCellAddress(active.value))

  const select = (areas: readonly string[], cell: CellPosition, sheetId = sheet.value.id) =>
    workbook.select({
      sheetId,
      range: areas.at(-1)!,
      ...(areas.length > 1 ? { ranges: areas } : {}),
      activeCell: formatCellAddress(cell),
    })

  /**
   * Where a row began that is filled by Tab, and how far it is: Enter goes on below its first cell. The last column is that of
   * the longest row so far.
   */
  let tabbed: { readonly column: number; readonly last: number; readonly at: CellPosition } | undefined
  const tabbedHere = () => (tabbed && isSameCell(tabbed.at, active.value) ? tabbed : undefined)

  /** Where Enter or Tab led last. */
  let stepped: CellPosition | undefined
  const isStepping = () => stepped !== undefined && isSameCell(stepped, active.value)
  /** When that was, and what filters hid then. Rows that others hide since stay until the list is left, as they come next. */
  let entering: { readonly time: number; readonly hidden: readonly number[] } | undefined
  let areRowsKept = false
  function keepRows(hidden?: readonly number[]) {
    if (!hidden && !areRowsKept) return
    areRowsKept = hidden !== undefined
    view.hideOnly(hidden)
  }
  const filterOn = ({ worksheets }: WorkbookState) =>
    filtersOf(worksheets.find(({ id }) => id === shownId) ?? sheet.value).map(({ columns }) => columns)
  /**
   * Others have sorted, inserted or deleted rows while somebody fills a list row by row. What is typed next belongs to the
   * record that followed then: `row` is the present one, and `column` one of the list, in the workbook as it was.
   */
  let course: { readonly cells: EarlierCells; readonly row: number; readonly column: number } | undefined
  const leaveCourse = () => {
    course?.cells.drop()
    course = undefined
  }

  /** The row to which Enter leads from a cell that ends at row `last`, and which one it was before. */
  function followingRecord({ cells, row, column }: NonNullable<typeof course>, last: number) {
    const { rows } = view.geometry.value
    const { id: sheetId } = sheet.value
    const follow = cells.follow()
    for (let before = row + last - active.value.row + 1; before < rows.count; before++) {
      const place = follow({ sheetId, range: formatCellAddress({ row: before, column }) }, { isSorted: true })
      const next = place?.sheetId === sheetId ? parseCellAddress(place.range).row : undefined
      if (next !== undefined && sizeOf(rows, next) > 0) return { row: next, before }
    }
    return undefined
  }

  let lostAt = 0
  /** The sheet that was shown before a change. */
  let shownId = sheet.value.id
  watch(
    () => sheet.value.id,
    (id) => {
      shownId = id
      stepped = undefined
    },
  )
  watch([activeAddress, () => sheet.value.id], () => {
    if (!isStepping()) keepRows()
  })
  workbook.onChange((before, isOwn) => {
    if (isOwn) {
      if (areRowsKept && !isEqual(filterOn(before), filterOn(snapshot.value.workbook))) keepRows()
    } else if (!areRowsKept && entering && isStepping() && performance.now() - entering.time < LONGEST_ENTRY) {
      keepRows(entering.hidden)
    }
    if (!isOwn && !snapshot.value.workbook.worksheets.some(({ id }) => id === shownId)) lostAt = performance.now()
  })

  let isFollowing = false
  workbook.onCellsMoved((_, isOwn, follow, keep) => {
    // The hidden ones may stand elsewhere.
    if (entering && entering.hidden.length > 0) {
      entering = undefined
      keepRows()
    }
    if (isOwn) return
    const { sheetId } = selection.value
    const isThere = follow({ sheetId, range: activeAddress.value }, { isSorted: true }) !== undefined
    if (!isThere) lostAt = performance.now()
    if (!isThere || !isStepping()) leaveCourse()
    else course ??= { cells: keep(), ...stepped! }
    const followed = followedOn(sheetId, follow)
    const followedCell = (cell: CellPosition) => parseCellAddress(followed(formatCellAddress(cell)))
    anchor.value = followedCell(anchor.value)
    if (tabbed) {
      const { at } = tabbed
      const [column, last] = [tabbed.column, tabbed.last].map((one) => followedCell({ ...at, column: one }).column)
      tabbed = { column: column!, last: last!, at: followedCell(at) }
    }
    stepped = course && stepped && followedCell(stepped)
    isFollowing = true
    workbook.select(followedSelection(selection.value, follow))
    isFollowing = false
  })

  const canSelect = (cell: CellPosition) => canBeSelected(snapshot.value.workbook, sheet.value, cell)
  function nextSelectable(from: CellPosition, axis: Axis, step: number): CellPosition {
    const { rows, columns } = view.geometry.value
    const layout = axis === 'row' ? rows : columns
    const along = (cell: CellPosition) => ({ ...cell, [axis]: stepFrom(layout, cell[axis], step) })
    let cell = along(from)
    if (canSelect(cell)) return cell
    // Behind all that is filled one cell is as the next.
    const last = Math.max(lastUsedCell(sheet.value)[axis], from[axis]) + 1
    for (let before = from; !isSameCell(before, cell) && cell[axis] <= last; cell = along(cell)) {
      if (canSelect(cell)) return cell
      before = cell
    }
    return from
  }

  /** Enter goes down the column, then on as Tab does. */
  function nextFillable(cell: CellPosition, step: 1 | -1, isShown: (cell: CellPosition) => boolean): CellPosition {
    const below = nextSelectable(cell, 'row', step)
    if (!isSameCell(below, cell)) return below
    return nextOpenCell(snapshot.value.workbook, sheet.value, active.value, step, isShown) ?? active.value
  }

  function moveTo(position: CellPosition, extend = false) {
    if (!extend) anchor.value = position
    const area = expandForMerges(sheet.value, rangeOf(anchor.value, position))
    const isOne = !extend && area.start.row === position.row && area.start.column === position.column
    select([formatRangeAddress(area)], isOne ? position : extend ? anchor.value : area.start)
  }

  /** What filters hid when the cells were chosen. Nobody meant those rows, so the selection ends when they come back. */
  let unseen = view.filteredOutRows.value
  watch([() => `${sheet.value.id} ${addresses.value.join()}`, view.filteredOutRows], ([chosen, hidden], [before]) => {
    if (chosen !== before) {
      unseen = hidden
      return
    }
    const areas = ranges.value.filter(({ end }) => end.row < sheet.value.rowCount - 1)
    const stillHidden = new Set(hidden)
    const back = unseen.filter((row) => !stillHidden.has(row))
    if (areas.some(({ start, end }) => back.some((row) => row >= start.row && row <= end.row))) moveTo(active.value)
  })

  function leaveFilteredOut() {
    const { row, column } = active.value
    if (!view.filteredOutRows.value.includes(row)) return
    const { rows } = view.geometry.value
    const lists = filtersOf(sheet.value).map(({ range: list }) => parseRangeAddress(list))
    const list = lists.find(({ start, end }) => row >= start.row && row <= end.row)
    const [above, below] = [stepFrom(rows, row, -1), stepFrom(rows, row, 1)]
    const isAtEnd = list !== undefined && below > list.end.row && above > list.start.row
    const next = { row: isAtEnd ? above : below, column }
    // Several cells stay selected as long as some of them are shown.
    if (isInRange(range.value, next)) workbook.select({ ...selection.value, activeCell: formatCellAddress(next) })
    else moveTo(next)
    view.noteSubstitute(next)
  }

  /** Behind the last cell of a table its next row begins, for which its totals and what stands below make room. */
  function nextTableRow({ row, column }: CellPosition): CellPosition | undefined {
    const { id, cells, tables } = sheet.value
    for (const { range: whole, headerRow, totalsRow } of tables) {
      const { start, end } = parseRangeAddress(whole)
      const isLast = column === end.column && row === end.row - (totalsRow ? 1 : 0)
      if (!isLast || row < start.row + (headerRow ? 1 : 0)) continue
      const first = { row: row + 1, column: start.column }
      const below = { start: first, end: { row: row + 1, column } }
      if (!totalsRow && ![...cellsIn(cells, below)].some(({ cell }) => isFilled(cell))) return first
      return workbook.apply([{ type: 'row.insert', sheet: id, index: row + 1, count: 1 }]) && first
    }
    return undefined
  }

  function advance(key: 'Enter' | 'Tab', backwards: boolean) {
    const step = backwards ? -1 : 1
    const { start, end } = range.value
    const { rows, columns } = view.geometry.value
    const isMerged = sheet.value.merges.includes(selection.value.range)
    const isOne = (start.row === end.row && start.column === end.column) || isMerged
    if (isOne && !selection.value.ranges) {
      const { row, column } = active.value
      const from = step > 0 ? end : start
      const filled = tabbedHere()
      const first = filled?.column ?? column
      if (backwards || !isStepping()) leaveCourse()
      const following = course && followingRecord(course, end.row)
      // What was a table's last row may stand elsewhere by now.
      const inTable = following ? { ...from, row: following.row - 1 } : from
      const isShown = (cell: CellPosition) => sizeOf(rows, cell.row) > 0 && sizeOf(columns, cell.column) > 0
      const open =
        key === 'Tab' ? nextOpenCell(snapshot.value.workbook, sheet.value, { row, column }, step, isShown) : undefined
      const newRow = key === 'Tab' && !backwards && !open ? nextTableRow(inTable) : undefined
      if (newRow) leaveCourse()
      const wanted =
        key === 'Tab'
          ? (open ?? newRow ?? { row, column: stepFrom(columns, from.column, step) })
          : { row: following?.row ?? stepFrom(rows, from.row, step), column: backwards ? column : first }
      const next = canSelect(wanted) ? wanted : nextFillable(wanted, step, isShown)
      if (course && following && key === 'Enter') course = { ...course, row: following.before }
      const last = Math.max(filled?.last ?? column, column)
      // A row of open cells may lead to the next one.
      const begin = open && open.row !== row ? open.column : Math.min(first, next.column)
      tabbed = key === 'Tab' || (filled && !backwards) ? { column: begin, last, at: next } : undefined
      moveTo(next)
      stepped = next
      entering = { time: performance.now(), hidden: view.filteredOutRows.value }
      view.reveal(next)
      return
    }
    const height = end.row - start.row + 1
    const width = end.column - start.column + 1
    const count = height * width
    const cellOf = (place: number) =>
      key === 'Tab'
        ? { row: start.row + Math.floor(place / width), column: start.column + (place % width) }
        : { row: start.row + (place % height), column: start.column + Math.floor(place / height) }
    const merged = sheet.value.merges.map(parseRangeAddress).filter((area) => rangesIntersect(area, range.value))
    // Nobody types into cells that aren't seen: hidden ones, and those that a merged area covers.
    const isShown = (cell: CellPosition) =>
      sizeOf(rows, cell.row) > 0 &&
      sizeOf(columns, cell.column) > 0 &&
      merged.every((area) => !isInRange(area, cell) || isSameCell(area.start, cell))
    const [row, column] = [active.value.row - start.row, active.value.column - start.column]
    const from = key === 'Tab' ? row * width + column : column * height + row
    let place = from
    do place = (place + step + count) % count
    while (place !== from && !isShown(cellOf(place)))
    const cell = cellOf(place)
    workbook.select({ ...selection.value, activeCell: formatCellAddress(cell) })
    view.reveal(cell)
  }

  return {
    beginRow: () => (tabbed = undefined),
    filledColumns() {
      const filled = tabbedHere()
      return filled && [filled.column, filled.last]
    },
    selection,
    range,
    ranges,
    addresses,
    active,
    activeAddress,
    activeCell: computed(() => cellAt(sheet.value.cells, active.value.row, active.value.column) ?? {}),
    anchor,
    canSelect,
    nextSelectable,
    lostAt: () => lostAt,
    moveTo,
    isFollowing: () => isFollowing,
    selectRanges: (areas, cell = parseRangeAddress(areas.at(-1)!).start) => select(areas, cell),
    selectAll() {
      const { rowCount, columnCount } = sheet.value
      anchor.value = { row: 0, column: 0 }
      const end = { row: rowCount - 1, column: columnCount - 1 }
      select([formatRangeAddress({ start: anchor.value, end })], active.value)
    },
    advance,
    focusRange(address, reference) {
      const found = reference ? workbook.session.value?.view.sheet(reference) : sheet.value
      const area = parseRangeAddress(address.replaceAll('$', ''))
      anchor.value = area.start
      select([formatRangeAddress(area)], area.start, found?.id)
      view.scrollTo(area.start)
    },
    leaveFilteredOut,
    leaveClosedGroup(axis) {
      const { rows, columns } = view.geometry.value
      const layout = axis === 'row' ? rows : columns
      const index = active.value[axis]
      if (sizeOf(layout, index) > 0) return
      const { summaryBelow, summaryRight } = sheet.value
      const isAfter = (axis === 'row' ? summaryBelow : summaryRight) !== false
      moveTo({ ...active.value, [axis]: stepFrom(layout, index, isAfter ? 1 : -1) })
    },
    leaveHidden() {
      const { rows, columns } = view.geometry.value
      const seen = (layout: AxisLayout, index: number) =>
        sizeOf(layout, index) > 0 ? index : stepFrom(layout, index, 1)
      const next = { row: seen(rows, active.value.row), column: seen(columns, active.value.column) }
      if (!isSameCell(next, active.value)) moveTo(next)
    },
    showSelected() {
      leaveFilteredOut()
      anchor.value = active.value
      const areSeveral = addresses.value.some((address) => address.includes(':'))
      if (!areSeveral || !ranges.value.some(view.isPartInView)) view.scrollTo(active.value)
    },
    lastFilled: () => lastFilledCell(sheet.value),
  }
}

/** Rows and columns that are selected by their headers, and drags over the headers. */
export interface HeaderSelection {
  select(
    axis: Axis,
    index: number,
    event?: { readonly shiftKey: boolean; readonly ctrlKey: boolean; readonly metaKey: boolean },
  ): void
  extendTo(index: number): void
  finish(): void
}

/** Where cells of a sheet are by now. What is gone leaves the selection where it was. */
function followedOn(sheetId: string, follow: FollowCells): (address: string) => string {
  return (address) => {
    const place = follow({ sheetId, range: address }, { isSorted: true })
    return place?.sheetId === sheetId ? place.range : address
  }
}

/** More rows stay selected by their places. */
const MOST_FOLLOWED_ROWS = 200

/** The same for an area, whose rows may have been sorted: they are still the same ones, wherever each stands by now. */
function followedRows(sheetId: string, follow: FollowCells, address: string): readonly string[] {
  const { start, end } = parseRangeAddress(address)
  const placesOf = (isSorted: 'rows' | false) =>
    Array.from({ length: end.row - start.row + 1 }, (_, index) => {
      const row = start.row + index
      const place = follow(
        { sheetId, range: formatRangeAddress({ start: { ...start, row }, end: { ...end, row } }) },
        { isSorted },
      )
      return place?.sheetId === sheetId ? parseRangeAddress(place.range) : undefined
    }).filter((place) => place !== undefined)
  const isOne = isSameCell(start, end)
  const rows = isOne || end.row - start.row >= MOST_FOLLOWED_ROWS ? [] : placesOf('rows')
  if (rows.length === 0 || isEqual(rows, placesOf(false))) return [followedOn(sheetId, follow)(address)]
  const areas: CellRange[] = []
  for (const row of rows.toSorted((one, other) => one.start.row - other.start.row)) {
    const last = areas.at(-1)
    if (last?.end.row === row.start.row - 1) areas.splice(-1, 1, { start: last.start, end: row.end })
    else areas.push(row)
  }
  return areas.map(formatRangeAddress)
}

export function followedSelection(
  { sheetId, range, ranges = [range], activeCell }: WorkbookSelection,
  follow: FollowCells,
): WorkbookSelection {
  const areas = ranges.flatMap((address) => followedRows(sheetId, follow, address))
  return {
    sheetId,
    range: areas.at(-1)!,
    ...(areas.length > 1 && { ranges: areas }),
    ...(activeCell !== undefined && { activeCell: followedOn(sheetId, follow)(activeCell) }),
  }
}

export function useHeaderSelection(workbook: WorkbookBinding, selection: GridSelection): HeaderSelection {
  const { sheet } = workbook
  /** The header that was pressed last without Shift. */
  let anchor: { axis: Axis; index: number } | undefined
  let drag:
    | { axis: Axis; anchorIndex: number; start: number; kept: readonly string[]; wasSelected: boolean; moved: boolean }
    | undefined

  const spanRange = (axis: Axis, one: number, other: number) =>
    dimensionRange(sheet.value, axis, { index: Math.min(one, other), count: Math.abs(one - other) + 1 })

  const firstCell = (axis: Axis, index: number) =>
    axis === 'row' ? { row: index, column: 0 } : { row: 0, column: index }

  workbook.onCellsMoved((follow, isOwn) => {
    if (isOwn) return
    const followed = followedOn(sheet.value.id, follow)
    const followedIndex = (axis: Axis, index: number) =>
      parseCellAddress(followed(formatCellAddress(firstCell(axis, index))))[axis]
    if (anchor) anchor = { ...anchor, index: followedIndex(anchor.axis, anchor.index) }
    if (drag) {
      const { axis, anchorIndex, kept } = drag
      drag = { ...drag, anchorIndex: followedIndex(axis, anchorIndex), kept: kept.map(followed) }
    }
  })

  function apply(index: number) {
    if (!drag) return
    drag.moved ||= index !== drag.start
    const { axis, anchorIndex, kept } = drag
    const areas = [...kept, spanRange(axis, anchorIndex, index)]
    const cell = firstCell(axis, anchorIndex)
    selection.anchor.value = cell
    selection.selectRanges(areas, cell)
  }

  return {
    select(axis, index, event) {
      const isAdded = !!event && (event.ctrlKey || event.metaKey)
      const from = event?.shiftKey ? (anchor?.axis === axis ? anchor.index : selection.range.value.start[axis]) : index
      if (!event?.shiftKey) anchor = { axis, index }
      const intervals = wholeDimensionIntervals(selection.addresses.value, axis, sheet.value)
      const wasSelected = intervals.some(
        (interval) => index >= interval.index && index < interval.index + interval.count,
      )
      const kept = isAdded ? selection.addresses.value : []
      drag = { axis, anchorIndex: from, start: index, kept, wasSelected: isAdded && wasSelected, moved: false }
      apply(index)
    },
    extendTo: apply,
    finish() {
      if (drag?.wasSelected && !drag.moved) {
        // A second press with Ctrl takes the row or column out again.
        const { axis, start } = drag
        const rest = wholeDimensionIntervals(drag.kept, axis, sheet.value).flatMap(({ index, count }) => {
          if (start < index || start >= index + count) return [{ index, count }]
          return [
            { index, count: start - index },
            { index: start + 1, count: index + count - start - 1 },
          ].filter((interval) => interval.count > 0)
        })
        if (rest.length) selection.selectRanges(rest.map((interval) => dimensionRange(sheet.value, axis, interval)))
      }
      drag = undefined
    },
  }
}
