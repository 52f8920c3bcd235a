import {
  type CellPosition,
  type CellRange,
  type CellRecord,
  cellsIn,
  columnNameToIndex,
  formatCellAddress,
  type ObjectAnchor,
  parseRangeAddress,
  type PlacedCell,
  plainCellValue,
  type WorksheetState,
} from '../../session'
import { type AxisLayout, indexAt, sizeOf, startOf } from '../../session/render'
import { WHOLE_SHEET } from '../workbook-binding'

/** Rows or columns from the first to the last one. */
export interface Span {
  readonly start: number
  readonly end: number
}

/** What one sheet of paper shows: its own cells, and titles that are repeated before them. */
export interface PrintedPage {
  readonly rows: Span
  readonly columns: Span
  readonly titleRows?: Span
  readonly titleColumns?: Span
  /** Texts may run on to the edge of the paper. */
  readonly isLastColumn: boolean
}

/** Pixels. */
export interface PrintLayout {
  readonly paper: { readonly width: number; readonly height: number }
  readonly margins: Readonly<Record<'top' | 'bottom' | 'left' | 'right' | 'header' | 'footer', number>>
  readonly scale: number
  readonly pages: readonly PrintedPage[]
}

const INCH = 96
/** Inches of upright paper, by the number that workbooks store. */
const PAPERS: Readonly<Record<number, readonly [width: number, height: number]>> = {
  1: [8.5, 11],
  3: [11, 17],
  5: [8.5, 14],
  7: [7.25, 10.5],
  8: [11.69, 16.54],
  9: [8.27, 11.69],
  11: [5.83, 8.27],
  12: [9.84, 13.9],
  13: [6.93, 9.84],
}
/** Room for the letters and numbers of columns and rows. */
export const HEADINGS = { width: 40, height: 20 }

const lengthOf = (layout: AxisLayout, { start, end }: Span) => startOf(layout, end + 1) - startOf(layout, start)

/** Cuts rows or columns where a page is full, and behind each break. */
function cut(layout: AxisLayout, whole: Span, room: number, breaks: ReadonlySet<number>, titles?: Span): Span[] {
  const pages: Span[] = []
  for (let start = whole.start; start <= whole.end;) {
    const free = room - (titles && start > titles.end ? lengthOf(layout, titles) : 0)
    let end = start
    let used = sizeOf(layout, start)
    while (end < whole.end && !breaks.has(end) && used + sizeOf(layout, end + 1) <= free) {
      used += sizeOf(layout, ++end)
    }
    if (used > 0) pages.push({ start, end })
    start = end + 1
  }
  return pages
}

const isSeen = ({ cell }: PlacedCell) => {
  const { fill, borders } = cell.style ?? {}
  const value = plainCellValue(cell)
  const hasLines = Object.values(borders ?? {}).some((line) => line?.style && line.style !== 'none')
  return (value !== null && value !== '') || (fill && fill.toUpperCase() !== '#FFFFFF') || hasLines
}

const ALL: CellRange = {
  start: { row: 0, column: 0 },
  end: { row: WHOLE_SHEET.rowCount - 1, column: WHOLE_SHEET.columnCount - 1 },
}

/** Nothing stands so near to a chart's frame. */
const CHART_EDGE = 12

interface PrintedArea {
  readonly rows: Span
  readonly columns: Span
  /** Behind this cell there are only edges of charts, which need no page of their own. */
  readonly last: CellPosition
  /** So far do texts run over the empty cells behind them, in pixels of the sheet. */
  readonly textEnd: number
}

/** Pixels from a cell's left edge to the end of its text, if that may run over empty cells. */
export type TextReach = (cell: CellRecord) => number
/** Over more columns no text runs on. */
const LONGEST_REACH = 12

/** Where the furthest text ends that runs over the empty cells behind it, in pixels of the sheet. */
function textEndOf(
  sheet: WorksheetState,
  rows: AxisLayout,
  columns: AxisLayout,
  area: CellRange,
  reachOf: TextReach,
): number {
  const lastOfRows = new Map<number, PlacedCell>()
  for (const placed of cellsIn(sheet.cells, area)) {
    const isOccupied = placed.cell.formula !== undefined || (plainCellValue(placed.cell) ?? '') !== ''
    if (isOccupied && sizeOf(rows, placed.row) > 0) lastOfRows.set(placed.row, placed)
  }
  const merges = new Set(sheet.merges.map((merge) => merge.split(':')[0]))
  let furthest = 0
  for (const { row, column, cell } of lastOfRows.values()) {
    const most = startOf(columns, column + LONGEST_REACH)
    const end = Math.min(most, startOf(columns, column) + reachOf(cell))
    if (end > furthest && !merges.has(formatCellAddress({ row, column }))) furthest = end
  }
  return furthest
}

/**
 * What is printed of an area: whole rows and columns only as far as something shows there, objects over them too.
 */
function printedArea(
  sheet: WorksheetState,
  rows: AxisLayout,
  columns: AxisLayout,
  area: CellRange,
  reachOf: TextReach,
): PrintedArea[] {
  const { start, end } = area
  const isOpen = { row: end.row >= ALL.end.row, column: end.column >= ALL.end.column }
  let row = isOpen.row ? -1 : Math.min(end.row, rows.count - 1)
  let column = isOpen.column ? -1 : Math.min(end.column, columns.count - 1)
  const last = { row, column }
  if (isOpen.row || isOpen.column) {
    const include = (cell: CellPosition, to = cell, filled = to) => {
      const isInside =
        to.row >= start.row && to.column >= start.column && cell.row <= end.row && cell.column <= end.column
      if (!isInside) return
      if (isOpen.row) [row, last.row] = [Math.max(row, to.row), Math.max(last.row, filled.row)]
      if (isOpen.column) [column, last.column] = [Math.max(column, to.column), Math.max(last.column, filled.column)]
    }
    for (const placed of cellsIn(sheet.cells)) if (isSeen(placed)) include(placed)
    const includeObject = (anchor: ObjectAnchor, edge: number) => {
      const right = startOf(columns, anchor.column) + (anchor.offsetX ?? 0) + anchor.width
      const bottom = startOf(rows, anchor.row) + (anchor.offsetY ?? 0) + anchor.height
      const before = (distance: number) => ({
        row: indexAt(rows, bottom - distance),
        column: indexAt(columns, right - distance),
      })
      include(anchor, before(1), before(1 + edge))
    }
    for (const { anchor } of sheet.charts) includeObject(anchor, CHART_EDGE)
    for (const { anchor, hidden } of sheet.drawings) if (!hidden) includeObject(anchor, 0)
    for (const { anchor } of sheet.slicers) includeObject(anchor, 0)
  }
  if (row < start.row || column < start.column) return []
  const textEnd = isOpen.column ? textEndOf(sheet, rows, columns, area, reachOf) : 0
  return [{ rows: { start: start.row, end: row }, columns: { start: start.column, end: column }, last, textEnd }]
}

function titlesOf(text: string | undefined, indexOf: (name: string) => number): Span | undefined {
  const names = text?.replaceAll('$', '').split(':')
  if (!names?.[0]) return undefined
  return { start: indexOf(names[0]), end: indexOf(names[1] ?? names[0]) }
}

/** Lays a sheet out on paper as its page setup says. */
export function layOutPages(
  sheet: WorksheetState,
  rows: AxisLayout,
  columns: AxisLayout,
  reachOf: TextReach,
): PrintLayout {
  const { pageSetup = {}, pageMargins = {}, printOptions = {}, printArea, rowPageBreaks, columnPageBreaks } = sheet
  const [short, long] = PAPERS[pageSetup.paperSize ?? 1] ?? PAPERS[1]!
  const [width, height] = pageSetup.orientation === 'landscape' ? [long, short] : [short, long]
  const paper = { width: Math.round(width * INCH), height: Math.round(height * INCH) }
  const inches = { top: 0.75, bottom: 0.75, left: 0.7, right: 0.7, header: 0.3, footer: 0.3, ...pageMargins }
  const pixels = Object.entries(inches).map(([side, inch]) => [side, inch * INCH])
  const margins = Object.fromEntries(pixels) as PrintLayout['margins']

  const areas = (printArea?.length ? printArea.map(parseRangeAddress) : [ALL]).flatMap((area) =>
    printedArea(sheet, rows, columns, area, reachOf),
  )
  const titleRows = titlesOf(sheet.printTitleRows, (name) => Number(name) - 1)
  const titleColumns = titlesOf(sheet.printTitleColumns, columnNameToIndex)
  const headings = printOptions.printHeadings ? HEADINGS : { width: 0, height: 0 }
  const across = paper.width - margins.left - margins.right
  const down = paper.height - margins.top - margins.bottom

  const { fitToWidth = 0, fitToHeight = 0 } = pageSetup
  const isFitted = fitToWidth > 0 || fitToHeight > 0
  /** Where a number of pages has to do, breaks count for nothing. */
  const rowBreaks = new Set(fitToHeight > 0 ? [] : rowPageBreaks)
  const columnBreaks = new Set(fitToWidth > 0 ? [] : columnPageBreaks)
  const splitColumns = ({ last, textEnd, columns: { start, end } }: PrintedArea, scale: number) => {
    const room = across / scale - headings.width
    const cutTo = (end: number) => cut(columns, { start, end }, room, columnBreaks, titleColumns)
    const spans = cutTo(end).filter(({ start }) => start <= last.column)
    const span = spans.at(-1)
    if (!span) return spans
    // Behind the last column, texts run on up to the margin, and what goes on behind that on further pages.
    const titles = titleColumns && span.start > titleColumns.end ? lengthOf(columns, titleColumns) : 0
    const spare = (room - titles - lengthOf(columns, span)) / (printOptions.horizontalCentered ? 2 : 1)
    return textEnd > startOf(columns, span.end + 1) + Math.max(0, spare) ? cutTo(indexAt(columns, textEnd - 1)) : spans
  }
  const split = (area: PrintedArea, scale: number) => ({
    rows: cut(rows, area.rows, down / scale - headings.height, rowBreaks, titleRows).filter(
      ({ start }) => start <= area.last.row,
    ),
    columns: splitColumns(area, scale),
  })
  const fits = (percent: number) =>
    areas.every((area) => {
      const pages = split(area, percent / 100)
      return (!fitToWidth || pages.columns.length <= fitToWidth) && (!fitToHeight || pages.rows.length <= fitToHeight)
    })
  let percent = isFitted ? 100 : (pageSetup.scale ?? 100)
  if (isFitted) while (percent > 10 && !fits(percent)) percent--

  const scale = percent / 100
  const pages = areas.flatMap((area) => {
    const parts = split(area, scale)
    return parts.columns.flatMap((columnSpan, index) =>
      parts.rows.map((rowSpan) => ({
        rows: rowSpan,
        columns: columnSpan,
        ...(titleRows && rowSpan.start > titleRows.end ? { titleRows } : {}),
        ...(titleColumns && columnSpan.start > titleColumns.end ? { titleColumns } : {}),
        isLastColumn: index === parts.columns.length - 1,
      })),
    )
  })
  return { paper, margins, scale, pages }
}
