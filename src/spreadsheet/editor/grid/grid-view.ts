import {
  computed,
  nextTick,
  onScopeDispose,
  reactive,
  ref,
  shallowRef,
  watch,
  type ComputedRef,
  type Ref,
  type ShallowRef,
} from 'vue'
import { FontArrivals } from '@/text/fonts'
import {
  type CellPosition,
  type CellRange,
  formatCellAddress,
  formatRangeAddress,
  parseCellAddress,
  parseRangeAddress,
  type WorksheetState,
} from '../../session'
import {
  type AxisLayout,
  type Box,
  cellAtPoint,
  CellPresentation,
  createAutomaticHeights,
  createGridGeometry,
  forgetTextWidths,
  type GridGeometry,
  indexAt,
  keptOffset,
  layoutColumns,
  layoutRows,
  measuredFonts,
  type PresentationFrame,
  rangeBox,
  revealedOffset,
  type RowView,
  sizeOf,
  sparklinesOf,
  startOf,
  totalOf,
  type ViewSizes,
} from '../../session/render'
import type { EarlierCells, WorkbookBinding } from '../workbook-binding'
import { useConditionalVisuals } from './conditional-visuals'
import { lastFilledRow, lastUsedCell } from './sheet-areas'

const ROW_OVERSCAN = 6
const COLUMN_OVERSCAN = 2
export const LEAST_ZOOM = 10
export const MOST_ZOOM = 200

/** The visible part of the sheet, in unzoomed pixels. */
export interface ScrollState {
  left: number
  top: number
  width: number
  height: number
}

export interface GridView {
  readonly scroller: ShallowRef<HTMLElement | undefined>
  readonly scroll: Readonly<ScrollState>
  /** Percent. */
  readonly zoom: Ref<number>
  readonly scale: ComputedRef<number>
  readonly geometry: ComputedRef<GridGeometry>
  /** The rows that filters hide; the same list until others are hidden. */
  readonly filteredOutRows: ComputedRef<readonly number[]>
  /** Somebody fills the sheet row by row: of the rows that filters hide now, only these go until called with nothing. */
  hideOnly(rows: readonly number[] | undefined): void
  /** Columns to draw: the frozen ones, then those in view. */
  readonly columns: ComputedRef<readonly number[]>
  /** Rows to draw beside the frozen ones. */
  readonly rows: ComputedRef<readonly RowView[]>
  readonly frozenRows: ComputedRef<readonly RowView[]>
  readonly showFormulas: Ref<boolean>
  readonly showFormulaBar: Ref<boolean>
  /** Sizes that readers gave, by sheet id. */
  readonly viewSizes: ShallowRef<ReadonlyMap<string, ViewSizes>>
  /** Measures all texts anew where fonts have arrived that they are set in. */
  measureAgain(): void
  updateScroll(): void
  /** Whoever turns the wheel on at the last row or column finds more of them. */
  growBy(wheel: { readonly deltaX: number; readonly deltaY: number; readonly shiftKey: boolean }): void
  setZoom(zoom: number): void
  /** So that a range fills the view. */
  zoomToSelection(): void
  boxOf(range: CellRange): Box | undefined
  /** The cell under a pointer; beyond the edges the nearest one that way. */
  cellAt(event: PointerPlace): CellPosition
  /**
   * The cell that is pressed counts until the pointer moves: what was typed into a field before may make rows higher
   * meanwhile. It is the one that was there before others moved the cells, where nobody could see that yet. Nothing once
   * the pointer is let go.
   */
  notePress(event?: PointerPlace & Pick<Event, 'timeStamp'>): void
  /** A filter hid the active cell, and this one took its place: nobody looked for it. */
  noteSubstitute(cell: CellPosition): void
  /** Whether nothing of the cell lies outside. */
  isInView(position: CellPosition): boolean
  /** Whether any of the range can be seen. */
  isPartInView(range: CellRange): boolean
  /** Scrolls as little as is needed. */
  reveal(position: Partial<CellPosition>): void
  /** Scrolls so that the cell is the first in view, beside what is frozen. */
  beginAt(position: CellPosition): void
  /** Scrolls to where `scroll` was. */
  returnTo(place: Pick<ScrollState, 'left' | 'top'>): void
  /**
   * Scrolls so that the cell stands near the upper left corner, or where the sheet's content ends in view. A row or column
   * that is in view stays where it is.
   */
  scrollTo(position: CellPosition): void
}

interface PointerPlace {
  readonly clientX: number
  readonly clientY: number
}
/** No hand holds a pointer quite still. */
const SHAKING_PX = 3

/** So long a hand goes on to what the eye has seen before, in milliseconds. */
const REACTION = 250

/** The cells where they were on the screen before others moved them. */
interface SeenCells {
  readonly sheetId: string
  readonly geometry: GridGeometry
  readonly scroll: Pick<ScrollState, 'left' | 'top'>
  readonly cells: EarlierCells
  /** When people have noticed that the cells stand elsewhere, as a time stamp of events. */
  until: number
}

export function useGridView({ session, snapshot, sheet, fillWindow, onCellsMoved }: WorkbookBinding): GridView {
  const scroller = shallowRef<HTMLElement>()
  const scroll = reactive<ScrollState>({ left: 0, top: 0, width: 0, height: 0 })
  const zoom = ref(100)
  const scale = computed(() => zoom.value / 100)
  const zooms = new Map<string, number>()
  const showFormulas = ref(false)
  const showFormulaBar = ref(true)
  const viewSizes = shallowRef<ReadonlyMap<string, ViewSizes>>(new Map())
  const automaticHeights = shallowRef(createAutomaticHeights())
  const arrivals = new FontArrivals()

  /** The sheet as it was when one of these fields changed last: an edit of cells leaves the layout alone. */
  const sheetBy = (...fields: readonly (keyof WorksheetState)[]) =>
    computed<WorksheetState>((before) =>
      before && fields.every((field) => before[field] === sheet.value[field]) ? before : sheet.value,
    )
  const sizes = computed(() => viewSizes.value.get(sheet.value.id))
  const columnSheet = sheetBy('id', 'columnCount', 'columnWidths', 'defaultColumnWidth', 'hiddenColumns')
  const columnLayout = computed(() => layoutColumns(columnSheet.value, sizes.value))
  const hideable = shallowRef<ReadonlySet<number>>()
  const filteredOutRows = computed<readonly number[]>((before) => {
    const filtered = session.value?.view.getFilteredOutRows(sheet.value.id) ?? []
    const { value: only } = hideable
    const rowsNow = only ? filtered.filter((row) => only.has(row)) : filtered
    return before && isSameList(before, rowsNow) ? before : rowsNow
  })
  const needed = computed<ReadonlyMap<number, number>>((before) => {
    const next = automaticHeights.value(sheet.value, columnLayout.value, snapshot.value.workbook.theme)
    const isSame = before?.size === next.size && [...next].every(([row, height]) => before.get(row) === height)
    return isSame ? before : next
  })
  const rowSheet = sheetBy('id', 'rowCount', 'rowHeights', 'defaultRowHeight', 'hiddenRows')
  const rowLayout = computed(() => layoutRows(rowSheet.value, filteredOutRows.value, needed.value, sizes.value))
  const paneSheet = sheetBy('frozenRows', 'frozenColumns', 'showRowColHeaders')
  const geometry = computed(() => createGridGeometry(rowLayout.value, columnLayout.value, paneSheet.value))

  /** As many as fill the window, unless the last ones are hidden. */
  const fillingCount = (layout: AxisLayout, length: number) => {
    const size = sizeOf(layout, layout.count - 1)
    return layout.count + (size > 0 ? Math.max(0, Math.ceil((length - totalOf(layout)) / size)) : 0)
  }
  watch(
    () => ({
      rowCount: fillingCount(geometry.value.rows, scroll.height),
      columnCount: fillingCount(geometry.value.columns, scroll.width),
    }),
    (counts) => {
      const isFull = counts.rowCount <= sheet.value.rowCount && counts.columnCount <= sheet.value.columnCount
      if (!isFull) fillWindow(counts)
    },
  )

  const firstRow = computed(() => Math.max(0, indexAt(geometry.value.rows, scroll.top) - ROW_OVERSCAN))
  const lastRow = computed(() => {
    const { rows } = geometry.value
    return Math.min(rows.count - 1, indexAt(rows, scroll.top + scroll.height) + ROW_OVERSCAN)
  })
  const firstColumn = computed(() => Math.max(0, indexAt(geometry.value.columns, scroll.left) - COLUMN_OVERSCAN))
  const lastColumn = computed(() => {
    const { columns } = geometry.value
    return Math.min(columns.count - 1, indexAt(columns, scroll.left + scroll.width) + COLUMN_OVERSCAN)
  })

  const merges = computed(() => sheet.value.merges)
  /** Merged areas that begin before the window and reach into it. */
  const reaching = computed(() => {
    const { frozenRows, frozenColumns } = geometry.value
    return merges.value
      .map(parseRangeAddress)
      .filter(
        ({ start, end }) =>
          start.row <= lastRow.value &&
          start.column <= lastColumn.value &&
          (end.row >= firstRow.value || start.row < frozenRows) &&
          (end.column >= firstColumn.value || start.column < frozenColumns),
      )
  })

  function listOf(first: number, last: number, frozen: number, begin: readonly number[], layout: GridGeometry['rows']) {
    const list = new Set<number>()
    for (let index = 0; index < Math.min(frozen, layout.count); index++) list.add(index)
    for (const index of begin) list.add(index)
    for (let index = first; index <= last; index++) if (sizeOf(layout, index) > 0) list.add(index)
    return [...list].toSorted((one, other) => one - other)
  }
  const columnKey = computed(() => {
    const { columns, frozenColumns } = geometry.value
    const begins = reaching.value.map(({ start }) => start.column)
    return listOf(firstColumn.value, lastColumn.value, frozenColumns, begins, columns).join()
  })
  const columns = computed<readonly number[]>(() => (columnKey.value ? columnKey.value.split(',').map(Number) : []))
  const rowKey = computed(() => {
    const { rows } = geometry.value
    return listOf(
      firstRow.value,
      lastRow.value,
      0,
      reaching.value.map(({ start }) => start.row),
      rows,
    ).join()
  })

  const sparklines = computed<PresentationFrame['sparklines']>((before) => {
    // Their numbers may stand anywhere in the workbook.
    if (!sheet.value.sparklineGroups?.length) return before?.size === 0 ? before : new Map()
    return sparklinesOf(snapshot.value.workbook, sheet.value)
  })

  const conditions = useConditionalVisuals((address) =>
    session.value?.view.getConditionalCellVisual(snapshot.value.selection.sheetId, address),
  )

  let presentation: CellPresentation | undefined
  watch(automaticHeights, () => (presentation = undefined), { flush: 'sync' })
  const presented = computed(() => {
    const { workbook } = snapshot.value
    const current = sheet.value
    void automaticHeights.value
    const frame: PresentationFrame = {
      workbook,
      sheet: current,
      rows: geometry.value.rows,
      columns: geometry.value.columns,
      visibleColumns: columns.value,
      showFormulas: showFormulas.value,
      sparklines: sparklines.value,
      conditionalVisual: conditions.visual,
    }
    if (!presentation?.accepts(frame)) presentation = new CellPresentation(frame)
    return { presentation, current }
  })
  const viewsOf = (indexes: readonly number[]) => {
    const { presentation: maker, current } = presented.value
    conditions.begin(current.id, snapshot.value.workbook)
    return indexes.map((row) => maker.row(row, current))
  }
  const rows = computed(() => (rowKey.value ? viewsOf(rowKey.value.split(',').map(Number)) : []))
  const frozenRows = computed(() =>
    viewsOf(Array.from({ length: Math.min(geometry.value.frozenRows, geometry.value.rows.count) }, (_, row) => row)),
  )

  /** Where the page will scroll to once it has been updated: cells that were added aren't on it before. In its pixels. */
  let awaited: { readonly left?: number; readonly top?: number } | undefined

  function scrollPage(to: { readonly left?: number; readonly top?: number }) {
    const { value: element } = scroller
    if (!element) return
    awaited = { ...awaited, ...to }
    const isTooFar =
      (awaited.left ?? 0) + element.clientWidth > element.scrollWidth + 1 ||
      (awaited.top ?? 0) + element.clientHeight > element.scrollHeight + 1
    if (!isTooFar) scrollAwaited()
    else {
      element.scrollTo(awaited)
      updateScroll()
      void nextTick(scrollAwaited)
    }
  }

  function scrollAwaited() {
    if (!awaited) return
    scroller.value?.scrollTo(awaited)
    awaited = undefined
    updateScroll()
  }

  function updateScroll() {
    const { value: element } = scroller
    if (!element) return
    const { rowHeaderWidth, columnHeaderHeight } = geometry.value
    scroll.left = (awaited?.left ?? element.scrollLeft) / scale.value
    scroll.top = (awaited?.top ?? element.scrollTop) / scale.value
    scroll.width = element.clientWidth / scale.value - rowHeaderWidth
    scroll.height = element.clientHeight / scale.value - columnHeaderHeight
  }

  /** Of a list that was filtered, half the window shows rows; where some were hidden, at least one is left to see. */
  function offsetWithRows(top: number, before: Layout): number {
    const shownAfter = ({ sheet: shown, geometry: { rows: layout, frozenHeight } }: Layout, offset: number) =>
      startOf(layout, lastFilledRow(shown) + 1) - offset - frozenHeight
    const isFiltered = before.filteredOut !== laidOut.filteredOut
    const left = shownAfter(laidOut, top)
    const isLost = isFiltered
      ? left < (scroll.height - laidOut.geometry.frozenHeight) / 2
      : left <= 0 && shownAfter(before, scroll.top) > 0
    return isLost ? Math.max(0, top + left + laidOut.geometry.frozenHeight - scroll.height) : top
  }

  const layoutNow = () => ({
    sheet: sheet.value,
    geometry: geometry.value,
    filteredOut: filteredOutRows.value.length,
  })
  type Layout = ReturnType<typeof layoutNow>
  /** To which `scroll` belongs. */
  let laidOut = layoutNow()

  /** A row and a column that were in view, and where they are since others have inserted or deleted some. */
  let moved: { readonly from: CellPosition; readonly to: CellPosition } | undefined

  let seen: SeenCells | undefined
  function forgetSeen() {
    seen?.cells.drop()
    seen = undefined
  }
  onScopeDispose(forgetSeen)

  onCellsMoved((follow, isOwn, _, keep) => {
    const { id: sheetId } = laidOut.sheet
    if (isOwn || sheetId !== sheet.value.id) return
    forgetSeen()
    const { left, top } = scroll
    const before = { sheetId, geometry: laidOut.geometry, scroll: { left, top }, cells: keep(), until: Infinity }
    seen = before
    requestAnimationFrame(() => (before.until = performance.now() + REACTION))
    const from = moved?.from ?? cellInView()
    const { row, column } = moved?.to ?? from
    const last = { row: laidOut.geometry.rows.count - 1, column: laidOut.geometry.columns.count - 1 }
    const followed = (start: CellPosition, end: CellPosition) => {
      const place = follow({ sheetId, range: formatRangeAddress({ start, end }) })
      return place && parseRangeAddress(place.range).start
    }
    const rowNow = followed({ row, column: 0 }, { row, column: last.column })?.row
    const columnNow = followed({ row: 0, column }, { row: last.row, column })?.column
    moved = { from, to: { row: rowNow ?? row, column: columnNow ?? column } }
    void nextTick(() => {
      keepPlace()
      scrollAwaited()
    })
  })

  function activeCellNow(): CellPosition {
    const { activeCell, range } = snapshot.value.selection
    return activeCell === undefined ? parseRangeAddress(range).start : parseCellAddress(activeCell)
  }

  /** The active cell, or the first one behind what is frozen where that isn't in view. */
  function cellInView(): CellPosition {
    const { rows: rowsThen, columns: columnsThen, frozenHeight, frozenWidth } = laidOut.geometry
    const active = activeCellNow()
    const inView = (layout: AxisLayout, index: number, from: number, length: number, frozen: number) => {
      const place = startOf(layout, index) - from
      return place >= frozen && place < length ? index : indexAt(layout, from + frozen)
    }
    return {
      row: inView(rowsThen, active.row, scroll.top, scroll.height, frozenHeight),
      column: inView(columnsThen, active.column, scroll.left, scroll.width, frozenWidth),
    }
  }

  let substitute: CellPosition | undefined
  /** Who found a row by a filter sees it among all others, too, and so does who went to one that it hid. */
  function offsetWithFound(top: number, { geometry: { rows: rowsThen, frozenHeight: edge } }: Layout): number {
    const { row, column } = activeCellNow()
    const { rows: rowsNow, frozenHeight } = laidOut.geometry
    const wasHidden = sizeOf(rowsThen, row) === 0
    const place = wasHidden ? (edge + scroll.height) / 2 : startOf(rowsThen, row) - scroll.top
    const isFound = sizeOf(rowsNow, row) > 0 && place >= edge && place < scroll.height
    if (!isFound || (substitute?.row === row && substitute.column === column)) return top
    const start = startOf(rowsNow, row)
    const isSeen = revealedOffset(start, sizeOf(rowsNow, row), top, scroll.height, frozenHeight) === undefined
    return isSeen ? top : start - place
  }

  /** People go on seeing the same rows and columns whatever happens to those before them. */
  function keepPlace() {
    const before = laidOut
    const shift = moved
    laidOut = layoutNow()
    moved = undefined
    if ((before.geometry === laidOut.geometry && !shift) || !scroller.value) return
    const { rows: rowsNow, columns: columnsNow, frozenRows: frozenTop, frozenColumns: frozenLeft } = laidOut.geometry
    let { left, top } = scroll
    if (before.sheet.id === laidOut.sheet.id) {
      left = keptOffset(
        before.geometry.columns,
        columnsNow,
        left,
        frozenLeft,
        shift && [shift.from.column, shift.to.column],
      )
      top = keptOffset(before.geometry.rows, rowsNow, top, frozenTop, shift && [shift.from.row, shift.to.row])
      if (top > 0) top = offsetWithRows(top, before)
      if (before.filteredOut && !laidOut.filteredOut) top = offsetWithFound(top, before)
    }
    left = Math.max(0, Math.min(left, totalOf(columnsNow) - scroll.width))
    top = Math.max(0, Math.min(top, totalOf(rowsNow) - scroll.height))
    if (Math.abs(left - scroll.left) < 0.5 && Math.abs(top - scroll.top) < 0.5) return
    awaited = { left: left * scale.value, top: top * scale.value }
    Object.assign(scroll, { left, top })
  }
  watch(geometry, keepPlace)
  watch(geometry, scrollAwaited, { flush: 'post' })

  function isColumnInView(column: number) {
    const { columns: layout, frozenColumns, frozenWidth } = geometry.value
    const [start, size] = [startOf(layout, column), sizeOf(layout, column)]
    return column < frozenColumns || revealedOffset(start, size, scroll.left, scroll.width, frozenWidth) === undefined
  }
  function isRowInView(row: number) {
    const { rows: layout, frozenRows: count, frozenHeight } = geometry.value
    const [start, size] = [startOf(layout, row), sizeOf(layout, row)]
    return row < count || revealedOffset(start, size, scroll.top, scroll.height, frozenHeight) === undefined
  }

  /** Where all that the sheet holds ends. */
  function contentEnd(): { readonly right: number; readonly bottom: number } {
    const { rows: rowsNow, columns: columnsNow } = geometry.value
    const { charts, drawings } = sheet.value
    const anchors = [...charts, ...drawings].map(({ anchor }) => anchor)
    return {
      right: Math.max(
        startOf(columnsNow, lastUsedCell(sheet.value).column + 1),
        ...anchors.map(({ column, offsetX = 0, width }) => startOf(columnsNow, column) + offsetX + width),
      ),
      bottom: Math.max(
        startOf(rowsNow, lastFilledRow(sheet.value) + 1),
        ...anchors.map(({ row, offsetY = 0, height }) => startOf(rowsNow, row) + offsetY + height),
      ),
    }
  }

  function setZoom(wanted: number) {
    const { value: element } = scroller
    const { left, top } = scroll
    const active = activeCellNow()
    const { rows: rowsNow, columns: columnsNow, frozenRows: above, frozenColumns: before } = geometry.value
    /** Also a cell of which the edge of the window cuts off something. */
    const isAmong = (layout: AxisLayout, index: number, from: number, length: number) =>
      startOf(layout, index + 1) > from && startOf(layout, index) < from + length
    const isSeen =
      (active.row < above || isAmong(rowsNow, active.row, top, scroll.height)) &&
      (active.column < before || isAmong(columnsNow, active.column, left, scroll.width))
    zoom.value = Math.max(LEAST_ZOOM, Math.min(MOST_ZOOM, Math.round(wanted)))
    zooms.set(sheet.value.id, zoom.value)
    // The same cells stay in the corner, as far as that leaves the chosen one in sight.
    requestAnimationFrame(() => {
      element?.scrollTo(left * scale.value, top * scale.value)
      updateScroll()
      if (isSeen) reveal(active)
    })
  }

  function reveal({ row, column }: Partial<CellPosition>) {
    keepPlace()
    const { rows: rowsNow, columns: columnsNow, frozenRows: top, frozenColumns: left, ...sizesNow } = geometry.value
    const to: { left?: number; top?: number } = {}
    if (column !== undefined && column >= left) {
      const size = sizeOf(columnsNow, column)
      const next = revealedOffset(startOf(columnsNow, column), size, scroll.left, scroll.width, sizesNow.frozenWidth)
      if (next !== undefined) to.left = next * scale.value
    }
    if (row !== undefined && row >= top) {
      const size = sizeOf(rowsNow, row)
      const next = revealedOffset(startOf(rowsNow, row), size, scroll.top, scroll.height, sizesNow.frozenHeight)
      if (next !== undefined) to.top = next * scale.value
    }
    scrollPage(to)
  }

  watch(
    () => sheet.value.id,
    (id) => {
      const wanted = zooms.get(id) ?? sheet.value.zoom
      if (wanted) zoom.value = Math.max(LEAST_ZOOM, Math.min(MOST_ZOOM, Math.round(wanted)))
    },
    { immediate: true },
  )

  let pressed: (PointerPlace & { readonly cell: CellPosition }) | undefined
  function cellUnder(
    { clientX, clientY }: PointerPlace,
    shown: Pick<SeenCells, 'geometry' | 'scroll'> = { geometry: geometry.value, scroll },
  ): CellPosition {
    const { left, top } = scroller.value!.getBoundingClientRect()
    const { rowHeaderWidth, columnHeaderHeight, frozenWidth, frozenHeight } = shown.geometry
    const x = (clientX - left) / scale.value - rowHeaderWidth
    const y = (clientY - top) / scale.value - columnHeaderHeight
    return cellAtPoint(
      shown.geometry,
      x < frozenWidth && x >= 0 ? x : x + shown.scroll.left,
      y < frozenHeight && y >= 0 ? y : y + shown.scroll.top,
    )
  }
  function cellMeant(event: PointerPlace & Pick<Event, 'timeStamp'>): CellPosition {
    if (!seen || seen.sheetId !== sheet.value.id || event.timeStamp >= seen.until) {
      forgetSeen()
      return cellUnder(event)
    }
    const range = formatCellAddress(cellUnder(event, seen))
    const now = seen.cells.follow()({ sheetId: seen.sheetId, range }, { isSorted: true })
    return now?.sheetId === seen.sheetId ? parseRangeAddress(now.range).start : cellUnder(event)
  }

  return {
    scroller,
    scroll,
    zoom,
    scale,
    geometry,
    filteredOutRows,
    hideOnly: (only) => (hideable.value = only && new Set(only)),
    columns,
    rows,
    frozenRows,
    showFormulas,
    showFormulaBar,
    viewSizes,
    measureAgain() {
      if (!arrivals.concern(measuredFonts, document.fonts)) return
      forgetTextWidths()
      automaticHeights.value = createAutomaticHeights()
    },
    updateScroll,
    growBy({ deltaX, deltaY, shiftKey }) {
      const { rows: rowsNow, columns: columnsNow } = geometry.value
      const { start, end } = parseRangeAddress(snapshot.value.selection.range)
      const isAtEnd = (layout: AxisLayout, from: number, length: number) => from + length >= totalOf(layout) - 1
      // Whole rows and columns that are selected would no longer be whole.
      const takesRows = !(start.row === 0 && end.row === rowsNow.count - 1)
      const takesColumns = !(start.column === 0 && end.column === columnsNow.count - 1)
      const down = shiftKey ? 0 : deltaY
      const right = shiftKey ? deltaX || deltaY : deltaX
      const isDown = down > 0 && takesRows && isAtEnd(rowsNow, scroll.top, scroll.height)
      const isRight = right > 0 && takesColumns && isAtEnd(columnsNow, scroll.left, scroll.width)
      if (!isDown && !isRight) return
      fillWindow({ rowCount: rowsNow.count + (isDown ? 50 : 0), columnCount: columnsNow.count + (isRight ? 13 : 0) })
    },
    setZoom,
    zoomToSelection() {
      const range = parseRangeAddress(snapshot.value.selection.range)
      const box = rangeBox(geometry.value, range)
      if (!box) return
      const share = Math.min(scroll.width / box.width, scroll.height / box.height) * scale.value
      setZoom(Math.floor(share * 100))
      requestAnimationFrame(() => scroller.value?.scrollTo(box.left * scale.value, box.top * scale.value))
    },
    boxOf: (range) => rangeBox(geometry.value, range),
    cellAt(event) {
      const isStill =
        pressed && Math.hypot(event.clientX - pressed.clientX, event.clientY - pressed.clientY) <= SHAKING_PX
      return isStill ? pressed!.cell : cellUnder(event)
    },
    notePress: (event) =>
      (pressed = event && { clientX: event.clientX, clientY: event.clientY, cell: cellMeant(event) }),
    noteSubstitute: (cell) => (substitute = cell),
    isInView(position) {
      keepPlace()
      return isRowInView(position.row) && isColumnInView(position.column)
    },
    isPartInView({ start, end }) {
      keepPlace()
      const { rows: rowsNow, columns: columnsNow, frozenRows: top, frozenColumns: left } = geometry.value
      const isSeen = (layout: AxisLayout, first: number, last: number, frozen: number, from: number, length: number) =>
        first < frozen ||
        (startOf(layout, last + 1) > from + startOf(layout, frozen) && startOf(layout, first) < from + length)
      return (
        isSeen(rowsNow, start.row, end.row, top, scroll.top, scroll.height) &&
        isSeen(columnsNow, start.column, end.column, left, scroll.left, scroll.width)
      )
    },
    reveal,
    beginAt({ row, column }) {
      keepPlace()
      const { rows: rowsNow, columns: columnsNow, frozenHeight, frozenWidth } = geometry.value
      const left = Math.max(0, startOf(columnsNow, column) - frozenWidth)
      const top = Math.max(0, startOf(rowsNow, row) - frozenHeight)
      scrollPage({ left: left * scale.value, top: top * scale.value })
    },
    returnTo({ left, top }) {
      keepPlace()
      scrollPage({ left: left * scale.value, top: top * scale.value })
    },
    scrollTo({ row, column }) {
      keepPlace()
      if (isRowInView(row) && isColumnInView(column)) return
      const { rows: rowsNow, columns: columnsNow, frozenHeight, frozenWidth } = geometry.value
      const [x, width] = [startOf(columnsNow, column), sizeOf(columnsNow, column)]
      const [y, height] = [startOf(rowsNow, row), sizeOf(rowsNow, row)]
      const { right, bottom } = contentEnd()
      // At the end of a list one sees the rest of it, not what is empty behind.
      const left = Math.min(x - frozenWidth - width, Math.max(right, x + width) + width - scroll.width)
      const top = Math.min(y - frozenHeight - 2 * height, Math.max(bottom, y + height) + height - scroll.height)
      scrollPage({
        ...(isColumnInView(column) ? {} : { left: Math.max(0, left) * scale.value }),
        ...(isRowInView(row) ? {} : { top: Math.max(0, top) * scale.value }),
      })
    },
  }
}

const isSameList = (one: readonly unknown[], other: readonly unknown[]) =>
  one.length === other.length && one.every((item, index) => item === other[index])
