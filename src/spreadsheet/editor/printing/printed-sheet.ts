import { type ChartRecord, type ChartSheet, parseRangeAddress, type WorksheetState } from '../../session'
import {
  type AxisLayout,
  CellPresentation,
  createAutomaticHeights,
  layoutColumns,
  layoutRows,
  type RowView,
  sizeOf,
  sparklinesOf,
  textReach,
} from '../../session/render'
import type { GridView } from '../grid/grid-view'
import type { WorkbookBinding } from '../workbook-binding'
import { layOutPages, type PrintLayout, type Span } from './print-pages'

/** Columns behind the last printed one into which its texts may run. */
const MOST_TRAILING = 12

/** A sheet on its way to paper. */
export interface PrintedSheet {
  readonly sheet: WorksheetState
  readonly rows: AxisLayout
  readonly columns: AxisLayout
  readonly layout: PrintLayout
  /** Rows with all cells up to the last printed column, and those above whose merged cells reach into them. */
  readonly rowsOf: (span: Span) => readonly RowView[]
}

/** Lays out any sheet of the workbook, whether it is shown or not. */
export function preparePrintedSheet(
  { snapshot, session }: WorkbookBinding,
  { viewSizes, showFormulas }: GridView,
  sheet: WorksheetState,
): PrintedSheet {
  const { workbook } = snapshot.value
  const read = session.value!.view
  const sizes = viewSizes.value.get(sheet.id)
  const columns = layoutColumns(sheet, sizes)
  const filteredOut = read.getFilteredOutRows(sheet.id)
  const rows = layoutRows(sheet, filteredOut, createAutomaticHeights()(sheet, columns, workbook.theme), sizes)
  const layout = layOutPages(sheet, rows, columns, (cell) => textReach(cell, workbook))

  const last = Math.max(0, ...layout.pages.map((page) => page.columns.end))
  const presentation = new CellPresentation({
    workbook,
    sheet,
    rows,
    columns,
    visibleColumns: Array.from({ length: Math.min(columns.count, last + 1 + MOST_TRAILING) }, (_, index) => index),
    showFormulas: showFormulas.value,
    hasMarks: false,
    sparklines: sparklinesOf(workbook, sheet),
    conditionalVisual: (address) => read.getConditionalCellVisual(sheet.id, address),
  })
  const merges = sheet.merges.map(parseRangeAddress)
  /** Wide sheets print the same rows on several pages. */
  const known = new Map<number, RowView>()
  function viewOf(row: number): RowView {
    let view = known.get(row)
    if (!view) known.set(row, (view = presentation.row(row, sheet)))
    return view
  }
  return {
    sheet,
    rows,
    columns,
    layout,
    rowsOf({ start, end }) {
      const reaching = merges.filter((merge) => merge.start.row < start && merge.end.row >= start)
      const above = [...new Set(reaching.map((merge) => merge.start.row))]
      const own = Array.from({ length: end - start + 1 }, (_, index) => start + index)
      // A filtered list may have thousands of hidden rows between two that are printed.
      return [...above, ...own].filter((row) => sizeOf(rows, row) > 0).map(viewOf)
    },
  }
}

/** A chart sheet fills a broad page. */
export const CHART_PAPER = {
  paper: { width: 1056, height: 816 },
  margins: { top: 72, bottom: 72, left: 67, right: 67, header: 29, footer: 29 },
} as const

/** The chart of a chart sheet, as large as its page allows. */
export function printedChart({ chart }: ChartSheet): ChartRecord {
  const { paper, margins } = CHART_PAPER
  const width = paper.width - margins.left - margins.right
  const height = paper.height - margins.top - margins.bottom
  return { ...chart, anchor: { row: 0, column: 0, width, height } }
}
