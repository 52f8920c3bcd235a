import { chartKind } from '@/graphics/charts'
import type { ChartRecord, ChartSeries } from '@/spreadsheet/session/model'
import { columnName, parseArea } from '../package/references'
import { type Area, encloses, type Sheet, type Workbook } from '../store'

/** How the cells of a range become series. */
export interface SeriesLayout {
  readonly seriesIn: 'columns' | 'rows'
  readonly firstRowAsHeaders: boolean
  readonly firstColumnAsCategories: boolean
}

/** A reference as charts hold it: with its sheet, and absolute. */
export function sourceText(sheet: Sheet, { top, left, bottom, right }: Area): string {
  const name =
    /^[A-Za-z_][\w.]*$/.test(sheet.name) && !/^[A-Za-z]{1,3}\d+$/.test(sheet.name)
      ? sheet.name
      : `'${sheet.name.replaceAll("'", "''")}'`
  const cell = (row: number, column: number) => `$${columnName(column)}$${row + 1}`
  const first = cell(top, left)
  return `${name}!${top === bottom && left === right ? first : `${first}:${cell(bottom, right)}`}`
}

/** The series of a range: one for each column (row) but that of the categories. */
export function deriveSeries(sheet: Sheet, area: Area, type: string, layout: SeriesLayout): ChartSeries[] {
  const { seriesIn, firstRowAsHeaders, firstColumnAsCategories } = layout
  const inColumns = seriesIn === 'columns'
  // "First row" and "first column" mean the same cells whichever way the series run.
  const top = area.top + (firstRowAsHeaders ? 1 : 0)
  const left = area.left + (firstColumnAsCategories ? 1 : 0)
  const hasNames = inColumns ? firstRowAsHeaders : firstColumnAsCategories
  const hasCategories = inColumns ? firstColumnAsCategories : firstRowAsHeaders
  const line = (index: number): Area =>
    inColumns
      ? { top, bottom: area.bottom, left: index, right: index }
      : { left, right: area.right, top: index, bottom: index }
  const [first, last] = inColumns ? [left, area.right] : [top, area.bottom]
  const categories = hasCategories ? sourceText(sheet, line(inColumns ? area.left : area.top)) : undefined
  const series: ChartSeries[] = []
  // Bubbles have their sizes beside them.
  const step = type === 'bubble' && last > first && (last - first) % 2 === 1 ? 2 : 1
  for (let index = first; index <= last; index += step) {
    const values = line(index)
    if (values.bottom < values.top || values.right < values.left) break
    const name = inColumns
      ? { top: area.top, bottom: area.top, left: index, right: index }
      : { top: index, bottom: index, left: area.left, right: area.left }
    series.push({
      id: `series-${series.length}`,
      name: (hasNames && String(sheet.cells.value(name.top, name.left) ?? '')) || `Series ${series.length + 1}`,
      ...(hasNames ? { nameSource: sourceText(sheet, name) } : {}),
      ...(categories
        ? { [chartKind(type)?.axes === 'values' ? 'xValuesSource' : 'categoriesSource']: categories }
        : {}),
      valuesSource: sourceText(sheet, values),
      ...(step === 2 ? { bubbleSizesSource: sourceText(sheet, line(index + 1)) } : {}),
      axis: 'primary',
    })
  }
  return series
}

/** A layout that fits the cells: headers are texts above or beside numbers, and the longer side holds the values. */
export function guessLayout(sheet: Sheet, area: Area, type: string): SeriesLayout {
  const isText = (row: number, column: number) => {
    const value = sheet.cells.value(row, column)
    return typeof value === 'string' || (value === null && row === area.top && column === area.left)
  }
  const rows = area.bottom - area.top + 1
  const columns = area.right - area.left + 1
  const firstRowAsHeaders = rows > 1 && isText(area.top, area.right)
  const firstColumnAsCategories = columns > 1 && (isText(area.bottom, area.left) || chartKind(type)?.axes === 'values')
  return { seriesIn: rows >= columns ? 'columns' : 'rows', firstRowAsHeaders, firstColumnAsCategories }
}

type Derived = Pick<ChartRecord, 'sourceRange' | 'seriesIn' | 'firstRowAsHeaders' | 'firstColumnAsCategories'>

/** The smallest range that gives back exactly the series of a chart, if there is one. */
export function findSourceRange(workbook: Workbook, chart: ChartRecord): Derived | undefined {
  const sources = chart.series.flatMap((one) => [
    one.nameSource,
    one.categoriesSource,
    one.xValuesSource,
    one.valuesSource,
    one.bubbleSizesSource,
  ])
  let bounds: Area | undefined
  let name: string | undefined
  for (const source of sources) {
    if (source === undefined) continue
    const match = /^(?:'((?:[^']|'')+)'|([^'!()[\]]+))!([^!]+)$/.exec(source)
    const area = match && parseArea(match[3]!)
    const sheetName = match && (match[1]?.replaceAll("''", "'") ?? match[2])
    if (!area || !sheetName || (name !== undefined && name !== sheetName)) return undefined
    name = sheetName
    bounds = bounds
      ? {
          top: Math.min(bounds.top, area.top),
          left: Math.min(bounds.left, area.left),
          bottom: Math.max(bounds.bottom, area.bottom),
          right: Math.max(bounds.right, area.right),
        }
      : area
  }
  const sheet = workbook.content.sheets.find((one) => one.name === name)
  if (!bounds || !sheet) return undefined
  const key = (series: readonly ChartSeries[]) =>
    series
      .map((one) =>
        [one.nameSource, one.categoriesSource, one.xValuesSource, one.valuesSource, one.bubbleSizesSource]
          .join('|')
          .replaceAll("'", ''),
      )
      .join('\n')
  const wanted = key(chart.series)
  for (const seriesIn of ['columns', 'rows'] as const) {
    for (const firstRowAsHeaders of [true, false]) {
      for (const firstColumnAsCategories of [true, false]) {
        const layout = { seriesIn, firstRowAsHeaders, firstColumnAsCategories }
        const lines = seriesIn === 'columns' ? bounds.right - bounds.left : bounds.bottom - bounds.top
        if (lines > 2 * chart.series.length + 1) continue
        if (key(deriveSeries(sheet, bounds, chart.type, layout)) === wanted) {
          return { sourceRange: sourceText(sheet, bounds).replaceAll('$', ''), ...layout }
        }
      }
    }
  }
  return undefined
}

/** The sheet and area that a chart's source range names; without a sheet it is the chart's own. */
export function readSourceRange(
  workbook: Workbook,
  own: Sheet,
  range: string,
): { readonly sheet: Sheet; readonly area: Area } {
  const match = /^(?:'((?:[^']|'')+)'!|([^'!]+)!)?(.+)$/.exec(range.replaceAll('$', ''))
  const name = match?.[1]?.replaceAll("''", "'") ?? match?.[2]
  const sheet =
    name === undefined ? own : workbook.content.sheets.find((one) => one.name.toLowerCase() === name.toLowerCase())
  const area = parseArea(match?.[3] ?? '')
  if (!sheet || !area) throw new Error(`Invalid range address: ${range}`)
  const used = sheet.cells.usedArea()
  // Whole columns and rows end with the used cells.
  return {
    sheet,
    area:
      used && encloses(area, used)
        ? used
        : { ...area, bottom: Math.min(area.bottom, Math.max(used?.bottom ?? 0, area.top)) },
  }
}
