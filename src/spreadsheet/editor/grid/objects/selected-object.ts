import { computed, shallowRef, watch, type ComputedRef, type Ref } from 'vue'
import {
  type CellPosition,
  cellsIn,
  type ChartRecord,
  type DrawingRecord,
  formatCellAddress,
  formatRangeAddress,
  fromBack,
  type ObjectAnchor,
  parseRangeAddress,
  plainCellValue,
  type PivotTableRecord,
  type TableRecord,
  type WorkbookState,
} from '../../../session'
import { readReferenceTarget, splitReferences } from '../../formula/tokens'
import { cellAtPoint, revealedOffset, startOf } from '../../../session/render'
import type { WorkbookBinding } from '../../workbook-binding'
import { type GridSelection } from '../grid-selection'
import { isInRange } from '../sheet-areas'
import type { GridView } from '../grid-view'
import { objectPlaces } from './object-dragging'
import { deletionOf, groupOf, type PlacedDrawing } from './object-group'

export type ClickedObject =
  | { readonly kind: 'chart'; readonly record: ChartRecord }
  | { readonly kind: 'drawing'; readonly record: DrawingRecord }

/** The objects that the selection points at: by a click, or by the cells that they belong to. */
export interface SelectedObjects {
  /** The chart or drawing that was clicked, until something else is selected. */
  readonly clickedId: Ref<string>
  readonly clicked: ComputedRef<ClickedObject | undefined>
  /** The clicked chart, else the first that draws the active cell. */
  readonly chart: ComputedRef<ChartRecord | undefined>
  /** The clicked drawing, else the first that begins at the active cell and is seen. */
  readonly drawing: ComputedRef<DrawingRecord | undefined>
  readonly table: ComputedRef<TableRecord | undefined>
  readonly pivotTable: ComputedRef<PivotTableRecord | undefined>
  selectChart(chart: ChartRecord): void
  selectDrawing(drawing: DrawingRecord): void
  /** A chart or drawing of the active sheet, as if it had been clicked. */
  select(id: string): void
  /** Selects the chart or drawing of the active sheet that the workbook didn't have before: it came back. */
  selectReturned(before: WorkbookState): void
  /** The nearest place below the anchor's own, or beside it, where the object covers no chart, drawing or filled cell. */
  freePlace(anchor: ObjectAnchor): CellPosition
  /** The cell under the lower right corner of an object. */
  lastCell(anchor: ObjectAnchor): CellPosition
  /** Scrolls until the whole object is in view, if it fits. */
  reveal(anchor: ObjectAnchor): void
  /** The drawings that are copied with one: itself, or those of its group that are seen, each with its place in them. */
  membersOf(drawing: DrawingRecord): readonly PlacedDrawing[]
  /** Deletes what was clicked; false when nothing was. */
  deleteClicked(): boolean
  /** Moves what was clicked by some pixels. */
  nudge(dx: number, dy: number): void
  /** Goes on to the next object of the sheet, or the one before; from the last one back to the cells. */
  selectNext(step: 1 | -1): void
}

/** A new object isn't put further below its place than this. */
const MOST_ROWS_DOWN = 20

/** The cells of a pivot table's report filters, which end one row above it. */
function reportFilters({ outputRange, pageFields = [] }: PivotTableRecord): string | undefined {
  const start = outputRange && parseRangeAddress(outputRange).start
  const last = start ? start.row - 2 : -1
  if (!start || !pageFields.length || last < 0) return undefined
  const first = { row: Math.max(0, last - pageFields.length + 1), column: start.column }
  return formatRangeAddress({ start: first, end: { row: last, column: start.column + 1 } })
}

export function useSelectedObjects(
  workbook: WorkbookBinding,
  selection: GridSelection,
  view: GridView,
): SelectedObjects {
  const { sheet } = workbook
  const clickedId = shallowRef('')
  let isOwnMove = false
  watch(
    () => selection.selection.value,
    () => {
      if (!isOwnMove && !selection.isFollowing()) clickedId.value = ''
    },
    { flush: 'sync' },
  )

  function selectWith(id: string, ranges: readonly string[]) {
    isOwnMove = true
    try {
      // What was clicked is in view already.
      selection.selectRanges(ranges)
    } finally {
      isOwnMove = false
    }
    selection.anchor.value = parseRangeAddress(ranges[0]!).start
    clickedId.value = id
  }

  /** The cells of the active sheet that references name. */
  const ownRanges = (references = '') =>
    splitReferences(references).flatMap((reference) => {
      const target = readReferenceTarget(reference)
      const isOwn = !target?.sheet || target.sheet.toLowerCase() === sheet.value.name.toLowerCase()
      return target && isOwn ? [target.range] : []
    })
  const holdsActive = (references: string | undefined) =>
    ownRanges(references).some((range) => isInRange(parseRangeAddress(range), selection.active.value))
  const clickedOf = <T extends { readonly id: string }>(list: readonly T[]) =>
    list.find(({ id }) => id === clickedId.value)
  const clicked = computed((): ClickedObject | undefined => {
    const { charts, drawings } = sheet.value
    const [chart, drawing] = [clickedOf(charts), clickedOf(drawings)]
    return chart ? { kind: 'chart', record: chart } : drawing && { kind: 'drawing', record: drawing }
  })

  const drawing = computed(() => {
    const { drawings } = sheet.value
    if (clickedId.value) return clickedOf(drawings)
    const { row, column } = selection.active.value
    return drawings.find(({ anchor, hidden }) => !hidden && anchor.row === row && anchor.column === column)
  })
  const chart = computed(() => {
    const { charts } = sheet.value
    return clickedOf(charts) ?? charts.find(({ sourceRange }) => holdsActive(sourceRange))
  })

  function selectChart(chart: ChartRecord) {
    const ranges = ownRanges(chart.sourceRange)
    if (ranges.length) selectWith(chart.id, ranges)
    else clickedId.value = chart.id
  }
  const selectDrawing = ({ id, anchor }: DrawingRecord) => selectWith(id, [formatCellAddress(anchor)])

  const places = objectPlaces(workbook, view)
  function select(id: string) {
    const { charts, drawings } = sheet.value
    const chart = charts.find((one) => one.id === id)
    const drawing = drawings.find((one) => one.id === id)
    if (chart) selectChart(chart)
    else if (drawing) selectDrawing(drawing)
  }
  function selectReturned({ worksheets }: WorkbookState) {
    const had = worksheets.find(({ id }) => id === sheet.value.id)
    if (!had) return
    const known = new Set([...had.charts, ...had.drawings].map(({ id }) => id))
    const returned = [...sheet.value.charts, ...sheet.value.drawings].find(({ id }) => !known.has(id))
    if (returned) select(returned.id)
  }
  function belowOthers(anchor: ObjectAnchor): number {
    const { charts, drawings } = sheet.value
    const others = [...charts, ...drawings]
      .map((one) => places.boxOf(one.anchor))
      .toSorted((one, other) => one.top - other.top)
    let { row } = anchor
    for (const { left, top, width, height } of others) {
      const box = places.boxOf({ ...anchor, row })
      const isBeside = left >= box.left + box.width || left + width <= box.left
      const isAboveOrBelow = top >= box.top + box.height || top + height <= box.top
      // One row stays free between them.
      if (!isBeside && !isAboveOrBelow) row = cellAtPoint(view.geometry.value, left, top + height).row + 2
    }
    return row
  }
  function freePlace(anchor: ObjectAnchor): CellPosition {
    const { column } = anchor
    const first = belowOthers(anchor)
    const filledFrom = (start: CellPosition) =>
      [...cellsIn(sheet.value.cells, { start, end: lastCell({ ...anchor, ...start }) })].filter(
        ({ cell }) => cell.formula !== undefined || plainCellValue(cell) !== null,
      )
    let row = first
    for (let filled = filledFrom({ row, column }); ; filled = filledFrom({ row, column })) {
      if (!filled.length) return { row, column }
      row = Math.max(...filled.map((one) => one.row)) + 2
      if (row > first + MOST_ROWS_DOWN) break
    }
    // A long list stands there.
    let place = { row: first, column }
    for (let filled = filledFrom(place); filled.length; filled = filledFrom(place)) {
      place = { ...place, column: Math.max(...filled.map((one) => one.column)) + 2 }
    }
    return { ...place, row: belowOthers({ ...anchor, ...place }) }
  }
  function lastCell({ row, column, offsetX = 0, offsetY = 0, width, height }: ObjectAnchor): CellPosition {
    const { rows, columns } = view.geometry.value
    const right = startOf(columns, column) + offsetX + width
    const bottom = startOf(rows, row) + offsetY + height
    return cellAtPoint(view.geometry.value, right, bottom)
  }
  function reveal(anchor: ObjectAnchor) {
    const { left, top, width, height } = places.boxOf(anchor)
    const { scroll, geometry } = view
    const { frozenWidth, frozenHeight } = geometry.value
    const isSeen =
      revealedOffset(left, width, scroll.left, scroll.width, frozenWidth) === undefined &&
      revealedOffset(top, height, scroll.top, scroll.height, frozenHeight) === undefined
    if (isSeen) return
    const last = lastCell(anchor)
    view.reveal(last)
    // What begins in frozen rows or columns goes on behind them.
    const { frozenRows, frozenColumns } = sheet.value
    const row = Math.min(last.row, Math.max(anchor.row, frozenRows))
    view.reveal({ row, column: Math.min(last.column, Math.max(anchor.column, frozenColumns)) })
  }

  function membersOf(one: DrawingRecord): readonly PlacedDrawing[] {
    const members = groupOf(sheet.value.drawings, one)
      .filter(({ id, hidden }) => id === one.id || !hidden)
      .map((record) => ({ record, box: places.boxOf(record.anchor) }))
    const left = Math.min(...members.map(({ box }) => box.left))
    const top = Math.min(...members.map(({ box }) => box.top))
    return members.map(({ record, box }) => ({ record, x: box.left - left, y: box.top - top }))
  }

  return {
    clickedId,
    clicked,
    membersOf,
    chart,
    drawing,
    table: computed(() => sheet.value.tables.find(({ range }) => holdsActive(range))),
    pivotTable: computed(() =>
      sheet.value.pivotTables.find((pivot) => holdsActive(pivot.outputRange) || holdsActive(reportFilters(pivot))),
    ),
    selectChart,
    selectDrawing,
    select,
    selectReturned,
    freePlace,
    lastCell,
    reveal,
    nudge(dx, dy) {
      const { value: target } = clicked
      if (!target || !workbook.isEditable.value) return
      const { kind, record } = target
      const object = kind === 'chart' ? { id: record.id, anchor: record.anchor } : record
      const box = places.boxOf(record.anchor)
      const rotation = kind === 'chart' ? 0 : (record.style?.rotation ?? 0)
      const moved = { ...box, left: Math.max(0, box.left + dx), top: Math.max(0, box.top + dy) }
      workbook.apply(places.actionsFor(kind, object, { box: moved, rotation }))
    },
    selectNext(step) {
      const { charts, drawings } = sheet.value
      const shown = drawings.filter(({ hidden }) => !hidden)
      const all = fromBack(charts, shown)
      const next = all[all.findIndex(({ id }) => id === clickedId.value) + step]
      if (!next) {
        clickedId.value = ''
        return
      }
      select(next.id)
      reveal(next.anchor)
    },
    deleteClicked() {
      const { value: target } = clicked
      if (!target || !workbook.isEditable.value) return false
      const { id } = sheet.value
      clickedId.value = ''
      workbook.apply(
        target.kind === 'chart'
          ? [{ type: 'chart.delete', sheet: id, chart: target.record.id }]
          : deletionOf(sheet.value, target.record),
      )
      return true
    },
  }
}
