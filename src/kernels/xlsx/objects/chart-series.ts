import { chartKind } from '@/graphics/charts'
import type { ChartRecord, ChartSeries } from '@/spreadsheet/session/model'
import { isDateFormat } from '@/text/numbers'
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

/** Ranges that a chart takes together: side by side over the same rows, or one above the other in the same columns. */
export type SourceAreas = readonly [Area, ...Area[]]

const standSideBySide = ([first, ...rest]: SourceAreas) =>
  rest.every(({ top, bottom }) => top === first.top && bottom === first.bottom)

/** The range of a chart as people write it; several stand behind each other with commas. */
export const sourceRangeText = (sheet: Sheet, areas: SourceAreas): string =>
  areas.map((area) => sourceText(sheet, area).replaceAll('$', '')).join(',')

/** The series of a range: one for each column (row) but that of the categories. Separate ranges settle the direction. */
export function deriveSeries(sheet: Sheet, areas: SourceAreas, type: string, layout: SeriesLayout): ChartSeries[] {
  const { seriesIn, firstRowAsHeaders, firstColumnAsCategories } = layout
  const inColumns = areas.length > 1 ? standSideBySide(areas) : seriesIn === 'columns'
  // "First row" and "first column" mean the same cells whichever way the series run.
  const [hasNames, hasCategories] = inColumns
    ? [firstRowAsHeaders, firstColumnAsCategories]
    : [firstColumnAsCategories, firstRowAsHeaders]
  const lines = areas.flatMap((area) => {
    const [first, last] = inColumns ? [area.left, area.right] : [area.top, area.bottom]
    return Array.from({ length: last - first + 1 }, (_, index) => first + index)
  })
  const { top, left, bottom, right } = areas[0]
  const nameOf = (line: number): Area =>
    inColumns ? { top, bottom: top, left: line, right: line } : { top: line, bottom: line, left, right: left }
  const valuesOf = (line: number): Area => {
    const [start, skipped] = [nameOf(line), hasNames ? 1 : 0]
    return inColumns ? { ...start, top: top + skipped, bottom } : { ...start, left: left + skipped, right }
  }
  const categories = hasCategories ? sourceText(sheet, valuesOf(lines.shift()!)) : undefined
  const series: ChartSeries[] = []
  // Bubbles have their sizes beside them.
  const step = type === 'bubble' && lines.length > 1 && lines.length % 2 === 0 ? 2 : 1
  for (let index = 0; index < lines.length; index += step) {
    const line = lines[index]!
    const values = valuesOf(line)
    if (values.bottom < values.top || values.right < values.left) break
    const name = nameOf(line)
    series.push({
      id: `series-${series.length}`,
      name: (hasNames && String(sheet.cells.value(name.top, name.left) ?? '')) || `Series ${series.length + 1}`,
      ...(hasNames ? { nameSource: sourceText(sheet, name) } : {}),
      ...(categories
        ? { [chartKind(type)?.axes === 'values' ? 'xValuesSource' : 'categoriesSource']: categories }
        : {}),
      valuesSource: sourceText(sheet, values),
      ...(step === 2 ? { bubbleSizesSource: sourceText(sheet, valuesOf(lines[index + 1]!)) } : {}),
      axis: 'primary',
    })
  }
  return series
}

/**
 * A layout that fits the cells: headers are texts or dates above or beside numbers, and the longer side holds the values.
 * `formatOf` gives the number format of a cell.
 */
export function guessLayout(
  sheet: Sheet,
  areas: SourceAreas,
  type: string,
  formatOf: (row: number, column: number) => string,
): SeriesLayout {
  const [{ top, left, bottom }] = areas
  const end = areas.at(-1)!
  const isText = (row: number, column: number) => {
    const value = sheet.cells.value(row, column)
    return typeof value === 'string' || (value === null && row === top && column === left)
  }
  const isDate = (row: number, column: number) =>
    typeof sheet.cells.value(row, column) === 'number' && isDateFormat(formatOf(row, column))
  const isNamed = (row: number, column: number, beside: boolean) =>
    isText(row, column) || (isDate(row, column) && !isDate(row + (beside ? 0 : 1), column + (beside ? 1 : 0)))
  const firstRowAsHeaders = end.bottom > top && isNamed(top, end.right, false)
  const firstColumnAsCategories =
    end.right > left && (isNamed(bottom, left, true) || chartKind(type)?.axes === 'values')
  const isHigh = areas.length > 1 ? standSideBySide(areas) : bottom - top >= end.right - left
  return { seriesIn: isHigh ? 'columns' : 'rows', firstRowAsHeaders, firstColumnAsCategories }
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
    const lines = seriesIn === 'columns' ? bounds.right - bounds.left : bounds.bottom - bounds.top
    const whole = lines > 2 * chart.series.length + 1 ? [] : [[bounds] as const]
    for (const areas of [...whole, ...separateAreas(chart, bounds, seriesIn)]) {
      for (const firstRowAsHeaders of [true, false]) {
        for (const firstColumnAsCategories of [true, false]) {
          const layout = { seriesIn, firstRowAsHeaders, firstColumnAsCategories }
          if (key(deriveSeries(sheet, areas, chart.type, layout)) === wanted) {
            return { sourceRange: sourceRangeText(sheet, areas), ...layout }
          }
        }
      }
    }
  }
  return undefined
}

/** The lines of a chart's sources where others stand between them: as high (wide) as all, neighbours in one area. */
function separateAreas(chart: ChartRecord, bounds: Area, seriesIn: 'columns' | 'rows'): SourceAreas[] {
  const [start, end] = seriesIn === 'columns' ? (['left', 'right'] as const) : (['top', 'bottom'] as const)
  const [first] = chart.series
  const sources = [
    first?.categoriesSource ?? first?.xValuesSource,
    ...chart.series.flatMap((one) => [one.valuesSource, one.bubbleSizesSource]),
  ]
  const areas: Area[] = []
  for (const source of sources) {
    const area = source && parseArea(source.slice(source.lastIndexOf('!') + 1))
    if (!area) continue
    const last = areas.at(-1)
    if (last && area[start] === last[end] + 1) areas[areas.length - 1] = { ...last, [end]: area[end] }
    else areas.push({ ...bounds, [start]: area[start], [end]: area[end] })
  }
  return areas.length > 1 ? [areas as [Area, ...Area[]]] : []
}

/** The sheet and areas that a chart's source range names; without a sheet it is the chart's own. */
export function readSourceRange(
  workbook: Workbook,
  own: Sheet,
  range: string,
): { readonly sheet: Sheet; readonly areas: SourceAreas } {
  const found = (range.match(/(?:'(?:[^']|'')+'|[^',;])+/g) ?? ['']).map((part) => readArea(workbook, own, part.trim()))
  const [{ sheet, area: first }] = found as [(typeof found)[number]]
  const areas: SourceAreas = [first, ...found.slice(1).map(({ area }) => area)]
  const isAligned =
    standSideBySide(areas) || areas.every(({ left, right }) => left === first.left && right === first.right)
  if (!isAligned || found.some((one) => one.sheet !== sheet)) {
    throw new Error('The ranges of a chart must have the same rows, or the same columns')
  }
  return { sheet, areas }
}

function readArea(workbook: Workbook, own: Sheet, range: string): { readonly sheet: Sheet; readonly area: Area } {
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
