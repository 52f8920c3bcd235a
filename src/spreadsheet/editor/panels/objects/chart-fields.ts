import { chartKind } from '@/graphics/charts'
import { isEqual } from '@/schema'
import { numberKind } from '@/text/numbers'
import {
  cellAt,
  type CellPosition,
  type CellRange,
  type ChartErrorBars,
  type ChartRecord,
  type ChartSeries,
  type ChartTrendline,
  formatRangeAddress,
  parseRangeAddress,
  plainCellValue,
  type SpreadsheetAction,
  type WorkbookState,
  type WorkbookTheme,
  type WorksheetState,
} from '../../../session'
import { lastUsedCell } from '../../grid/sheet-areas'
import { readReferenceTarget, splitReferences } from '../../formula/tokens'
import { isYearHeading } from '../../commands/headings'
import { readRange } from '../data/data-range'

const accentsOf = ({ colors: { accent1, accent2, accent3, accent4, accent5, accent6 } }: WorkbookTheme) => [
  accent1,
  accent2,
  accent3,
  accent4,
  accent5,
  accent6,
]

/** The colours that a chart has: those of its series or slices, else those that it takes in turn. */
function paletteOf({ type, series, style, look }: Partial<ChartRecord>, theme: WorkbookTheme): string[] {
  const isRound = chartKind(type)?.look === 'slices'
  return (style?.palette?.length ? style.palette : accentsOf(theme)).map(
    (color, place) =>
      (isRound ? series?.[0]?.pointColors?.[place] : (series?.[place]?.color ?? look?.series[place]?.color)) ?? color,
  )
}

/** The cells of a chart. Separate ranges have the same rows, or the same columns. */
export type ChartSources = readonly [CellRange, ...CellRange[]]

/** What a new chart begins with. */
export interface NewChart {
  readonly name: string
  readonly type: string
  readonly sources: ChartSources
  /** The last column of the cells around them, which a new chart shall not cover. */
  readonly right?: number
  readonly firstRowAsHeaders?: boolean
  readonly firstColumnAsCategories?: boolean
}

/** Rows and columns as people count them, from 1; sizes in pixels. */
export function readChartFields(chart: ChartRecord | undefined, fresh: NewChart, theme: WorkbookTheme) {
  const { legend, style, anchor, look } = chart ?? {}
  const { name, type, sources } = fresh
  const right = Math.max(fresh.right ?? 0, ...sources.map(({ end }) => end.column))
  const [{ start, end }, next] = sources
  const isStack = next?.start.column === start.column
  const isWide = !chart && !next && end.column - start.column > end.row - start.row
  return {
    name: chart?.name ?? name,
    type: chart?.type ?? type,
    source: chart ? (chart.sourceRange ?? '') : sources.map(formatRangeAddress).join(','),
    seriesIn: chart?.seriesIn ?? (isStack || isWide ? ('rows' as const) : ('columns' as const)),
    firstRowAsHeaders: chart?.firstRowAsHeaders ?? fresh.firstRowAsHeaders ?? true,
    firstColumnAsCategories: chart?.firstColumnAsCategories ?? fresh.firstColumnAsCategories ?? true,
    title: chart?.title ?? '',
    categoryAxisTitle: chart?.categoryAxisTitle ?? '',
    valueAxisTitle: chart?.valueAxisTitle ?? '',
    legend: legend?.visible === false ? ('none' as const) : (legend?.position ?? ('right' as const)),
    showDataLabels: chart?.showDataLabels ?? false,
    stacked: chart?.stacked ?? false,
    smooth: chart?.smooth ?? false,
    background: style?.background ?? '#FFFFFF',
    plotBackground: style?.plotBackground ?? '#FFFFFF',
    textColor: style?.textColor ?? look?.legend?.textStyle?.color ?? look?.titleStyle?.color ?? '#242424',
    palette: paletteOf(chart ?? {}, theme),
    // One column stays free between the data and a new chart.
    row: (anchor?.row ?? sources[0].start.row) + 1,
    column: (anchor?.column ?? right + 2) + 1,
    width: anchor?.width ?? 480,
    height: anchor?.height ?? 288,
  }
}
export type ChartFields = ReturnType<typeof readChartFields>

export function readSeriesFields(chart: ChartRecord | undefined, index: number) {
  const { axis, trendline, errorBars } = chart?.series[index] ?? {}
  return {
    index,
    axis: axis ?? ('primary' as const),
    trend: trendline?.type ?? ('none' as ChartTrendline['type'] | 'none'),
    order: trendline?.order ?? 2,
    period: trendline?.period ?? 2,
    displayEquation: trendline?.displayEquation ?? false,
    displayRSquared: trendline?.displayRSquared ?? false,
    errors: errorBars?.type ?? ('none' as ChartErrorBars['type'] | 'none'),
    errorValue: errorBars?.value ?? 1,
    errorDirection: errorBars?.direction ?? ('both' as const),
  }
}
export type SeriesFields = ReturnType<typeof readSeriesFields>

/** What wasn't changed stays as the file has it: its lines may say more. */
function changedSeries(before: ChartSeries, old: SeriesFields, fields: SeriesFields): ChartSeries {
  const { trendline, errorBars, ...series } = before
  const { trend: type, displayEquation, displayRSquared } = fields
  const [order, period] = [Number(fields.order) || 2, Number(fields.period) || 2]
  const isSame = (...names: (keyof SeriesFields)[]) => names.every((name) => old[name] === fields[name])
  const lines = {
    trendline: isSame('trend', 'order', 'period', 'displayEquation', 'displayRSquared')
      ? trendline
      : type === 'none'
        ? undefined
        : { type, order, period, displayEquation, displayRSquared },
    errorBars: isSame('errors', 'errorValue', 'errorDirection')
      ? errorBars
      : fields.errors === 'none'
        ? undefined
        : {
            type: fields.errors,
            value: Math.max(0, Number(fields.errorValue) || 0),
            direction: fields.errorDirection,
          },
  }
  return {
    ...series,
    axis: fields.axis,
    ...(lines.trendline && { trendline: lines.trendline }),
    ...(lines.errorBars && { errorBars: lines.errorBars }),
  }
}

function recordOf(fields: ChartFields): Partial<ChartRecord> {
  // Everything else has the name and value of the record's own field.
  const { source: _, row, column, width, height, name, legend, ...rest } = fields
  const { background, plotBackground, textColor, palette, ...plain } = rest
  const index = (value: number) => Math.max(0, Math.round(Number(value) || 1) - 1)
  return {
    ...plain,
    ...(name.trim() ? { name: name.trim() } : {}),
    anchor: {
      row: index(row),
      column: index(column),
      width: Math.max(120, Number(width) || 480),
      height: Math.max(80, Number(height) || 288),
    },
    legend: legend === 'none' ? { visible: false } : { visible: true, position: legend },
    style: { background, plotBackground, textColor, palette },
  }
}

/** "A1:C9" or "A1:A9,C1:C9", also with a sheet before each; nothing when it is no range. */
export function readChartSource(text: string): string | undefined {
  const ranges = splitReferences(text).map((reference) => {
    const [, sheet = '', range = ''] = /^(.*!)?([^!]*)$/.exec(reference) ?? []
    const area = readRange(range)
    return area && sheet + formatRangeAddress(area)
  })
  return ranges.length && !ranges.includes(undefined) ? ranges.join(',') : undefined
}

/** As `guessChartHeaders`, of cells as they are written; those without a sheet are on the given one. */
export function guessWrittenHeaders(
  { worksheets }: Pick<WorkbookState, 'worksheets'>,
  sheet: WorksheetState,
  source: string,
  kind?: string,
) {
  const targets = splitReferences(source).map(readReferenceTarget)
  const [first, ...rest] = targets.flatMap((target) => (target ? parseRangeAddress(target.range) : []))
  const name = targets[0]?.sheet?.toLowerCase()
  const named = name === undefined ? sheet : worksheets.find((one) => one.name.toLowerCase() === name)
  return first && named && rest.length === targets.length - 1
    ? guessChartHeaders(named, [first, ...rest], kind)
    : undefined
}

/** A new chart has the colours of the theme unless others were chosen. */
export function createChartAction(sheet: string, fields: ChartFields, usual: ChartFields): SpreadsheetAction {
  const { style = {}, ...options } = recordOf(fields)
  const before = recordOf(usual).style as Readonly<Record<string, unknown>>
  const chosen = Object.entries(style).filter(([name, value]) => !isEqual(before[name], value))
  return {
    type: 'chart.create',
    sheet,
    range: readChartSource(fields.source)!,
    options: { ...options, ...(chosen.length > 0 && { style: Object.fromEntries(chosen) }) },
  }
}

/** Only what was changed: a chart of a file says more than these fields can. */
export function updateChartActions(
  sheet: string,
  chart: ChartRecord,
  before: ChartFields,
  fields: ChartFields,
  series: SeriesFields,
): SpreadsheetAction[] {
  const changes = <Part extends object>(old: Part, next: Part): Partial<Part> =>
    Object.fromEntries(
      Object.entries(next).filter(([key, value]) => !isEqual(old[key as keyof Part], value)),
    ) as Partial<Part>
  const [old, next] = [recordOf(before), recordOf(fields)]
  const { style, ...changed } = changes(old, next)
  const oldSeries = readSeriesFields(chart, series.index)
  const source = fields.source === before.source ? undefined : readChartSource(fields.source)
  const patch: Partial<ChartRecord> = {
    ...changed,
    ...(style && { style: changes(old.style!, style) }),
    ...(source ? { sourceRange: source } : {}),
    ...(isEqual(oldSeries, series)
      ? {}
      : {
          series: chart.series.map((one, index) =>
            index === series.index ? changedSeries(one, oldSeries, series) : one,
          ),
        }),
  }
  return Object.keys(patch).length ? [{ type: 'chart.update', sheet, chart: chart.id, patch }] : []
}

/** Whether points of a kind have places on an axis instead of names. */
export const standsByValue = (kind: string | undefined): boolean =>
  kind !== undefined && chartKind(kind)?.axes === 'values'

/** Cells at the start of a long column that say what is in it. */
const MOST_LOOKED_AT = 100
/** Fewer numbers that count up may be amounts. */
const LEAST_COUNTED = 4

/** Where the filled cells of a range begin: a whole sheet may be selected. */
function filledStart({ cells }: Pick<WorksheetState, 'cells'>, { start, end }: CellRange) {
  const isFilled = (row: number, column: number) => (plainCellValue(cellAt(cells, row, column)) ?? '') !== ''
  const [rows, columns] = (['row', 'column'] as const).map((axis) =>
    Array.from({ length: Math.min(end[axis] - start[axis] + 1, MOST_LOOKED_AT) }, (_, index) => start[axis] + index),
  ) as [number[], number[]]
  const row = rows.find((one) => columns.some((column) => isFilled(one, column))) ?? start.row
  const column = columns.find((one) => rows.some((other) => isFilled(other, one))) ?? start.column
  return { row, column }
}

/** What of a range holds something: whoever selects all cells means the filled ones. */
function filledRange(sheet: WorksheetState, range: CellRange): CellRange {
  const last = lastUsedCell(sheet)
  const { start, end } = range
  if (end.row <= last.row && end.column <= last.column) return range
  if (start.row > last.row || start.column > last.column) return range
  const filled = { start, end: { row: Math.min(end.row, last.row), column: Math.min(end.column, last.column) } }
  return { ...filled, start: filledStart(sheet, filled) }
}

/** The selected ranges where a chart can take them together, else the filled cells of one region. */
export function chartSources(sheet: WorksheetState, ranges: readonly CellRange[], region: CellRange): ChartSources {
  const last = lastUsedCell(sheet)
  // Whole columns end together.
  const [first, ...rest] = ranges.map(({ start, end }) => ({
    start,
    end: {
      row: Math.max(start.row, Math.min(end.row, last.row)),
      column: Math.max(start.column, Math.min(end.column, last.column)),
    },
  }))
  const isAligned = (['row', 'column'] as const).some((axis) =>
    rest.every(({ start, end }) => start[axis] === first!.start[axis] && end[axis] === first!.end[axis]),
  )
  return first && rest.length && isAligned ? [first, ...rest] : [filledRange(sheet, region)]
}

/**
 * Texts, dates and years over or beside numbers are taken for names, and so are numbers beside them that count up. Empty
 * cells say nothing. Points with two values have the first of them in the first column.
 */
export function guessChartHeaders(sheet: Pick<WorksheetState, 'cells'>, sources: ChartSources, kind?: string) {
  const [first, ...rest] = sources
  const start = rest.length ? first.start : filledStart(sheet, first)
  const placesOf = (axis: 'row' | 'column') => {
    const places = [{ start, end: first.end }, ...rest].flatMap(({ start: { [axis]: from }, end }) =>
      Array.from({ length: Math.min(end[axis] - from + 1, MOST_LOOKED_AT) }, (_, index) => from + index),
    )
    return [...new Set(places)]
  }
  const valueAt = ({ row, column }: CellPosition) => plainCellValue(cellAt(sheet.cells, row, column))
  const kindOf = (cell: CellPosition) =>
    typeof valueAt(cell) === 'number'
      ? numberKind(cellAt(sheet.cells, cell.row, cell.column)?.style?.numberFormat)
      : undefined
  const isNamed = (axis: 'row' | 'column') => {
    const places = placesOf(axis)
    const other = axis === 'row' ? 'column' : 'row'
    const cells = (places.length > 1 ? places.slice(1) : places).map((place) => ({ ...start, [axis]: place }))
    const named = cells.find((cell) => (valueAt(cell) ?? '') !== '')
    if (!named) return false
    // Months over or beside amounts name them, too, and so does the first of several dates.
    const kind = kindOf(named)
    const next = axis === 'row' ? placesOf(other).slice(1) : [named[other] + 1]
    const isMonth =
      (kind === 'date' || kind === 'time') && next.some((place) => kindOf({ ...named, [other]: place }) !== kind)
    return isMonth || typeof valueAt(named) === 'string' || isYearHeading(sheet, named, other, start[other])
  }
  const firstRowAsHeaders = placesOf('row').length > 1 && isNamed('column')
  // Below a heading, 1, 2, 3 and so on are months, weeks or places, and 1980, 1985, 1990 are years.
  const isCounted = () => {
    const counted = placesOf('row').flatMap((row) => {
      const value = valueAt({ ...start, row })
      return typeof value === 'number' ? [value] : []
    })
    const [first = 0, second = 0] = counted
    const step = Math.abs(second - first)
    const areYears = counted.every((value) => value >= 1800 && value <= 2100)
    const isStep = step === 1 || (areYears && step > 0 && step <= 10)
    const isEven = counted.every((value, index) => value === first + index * (second - first))
    return counted.length >= LEAST_COUNTED && isStep && isEven
  }
  return {
    firstRowAsHeaders,
    firstColumnAsCategories:
      placesOf('column').length > 1 && (standsByValue(kind) || isNamed('row') || (firstRowAsHeaders && isCounted())),
  }
}
