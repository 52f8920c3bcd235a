import { chartKind } from '@/graphics/charts'
import type { ChartRecord, ChartSeries } from '@/spreadsheet/session/model'
import { numberKind } from '@/text/numbers'
import { columnName, parseArea } from '../package/references'
import { type Area, CellError, encloses, type Sheet, type Workbook } from '../store'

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

/** Whether series are columns or rows: separate ranges settle it. */
export const directionOf = (areas: SourceAreas, { seriesIn }: Pick<SeriesLayout, 'seriesIn'>) =>
  areas.length === 1 ? seriesIn : standSideBySide(areas) ? 'columns' : 'rows'

/** The series of a range: one for each column (row) but that of the categories. */
export function deriveSeries(sheet: Sheet, areas: SourceAreas, type: string, layout: SeriesLayout): ChartSeries[] {
  const { firstRowAsHeaders, firstColumnAsCategories } = layout
  const inColumns = directionOf(areas, layout) === 'columns'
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
  if (/^(?:treemap|sunburst)$/.test(type) && hasCategories && inColumns) {
    // The branches stand before the names of the leaves.
    const line = lines.at(-1)!
    const values = valuesOf(line)
    return [
      {
        id: 'series-0',
        ...(hasNames ? { nameSource: sourceText(sheet, nameOf(line)) } : {}),
        categoriesSource: sourceText(sheet, { ...values, left, right: line - 1 }),
        valuesSource: sourceText(sheet, values),
      },
    ]
  }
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

/** Cells at the start of a long column that say what is in it. */
const MOST_LOOKED_AT = 1000

/**
 * What of one block a new chart draws: columns of texts or dates between the names and the numbers have nothing to draw, and
 * where series are rows, neither have such rows. Ranges that were named one by one stay, and so does a block without numbers.
 */
export function drawnAreas(
  sheet: Sheet,
  areas: SourceAreas,
  { seriesIn, firstRowAsHeaders, firstColumnAsCategories }: SeriesLayout,
  formatOf: (row: number, column: number) => string,
): SourceAreas {
  const [area] = areas
  if (areas.length > 1) return areas
  const body = {
    ...area,
    top: area.top + (firstRowAsHeaders ? 1 : 0),
    left: area.left + (firstColumnAsCategories ? 1 : 0),
  }
  const holdsLabels = ({ top, left, bottom, right }: Area) => {
    let balance = 0
    for (let row = top; row <= Math.min(bottom, top + MOST_LOOKED_AT); row++) {
      for (let column = left; column <= Math.min(right, left + MOST_LOOKED_AT); column++) {
        const value = sheet.cells.value(row, column)
        if (value === null || value === '') continue
        const isValue =
          value instanceof CellError || (typeof value === 'number' && numberKind(formatOf(row, column)) !== 'date')
        balance += isValue ? -1 : 1
      }
    }
    return balance > 0
  }
  for (const axis of seriesIn === 'rows' ? [COLUMNS, ROWS] : [COLUMNS]) {
    const [start, end] = axis
    const lines = Array.from({ length: area[end] - area[start] + 1 }, (_, index) => area[start] + index)
    const kept = lines.filter((line) => line < body[start] || !holdsLabels({ ...body, [start]: line, [end]: line }))
    if (kept.length < lines.length && kept.at(-1)! >= body[start]) return areasOf(area, kept, axis)
  }
  return areas
}

const COLUMNS = ['left', 'right'] as const
const ROWS = ['top', 'bottom'] as const

/** Some columns (rows) of an area, neighbours in one. */
function areasOf(whole: Area, lines: readonly number[], [start, end]: typeof COLUMNS | typeof ROWS): SourceAreas {
  const areas: Area[] = []
  for (const line of lines) {
    const last = areas.at(-1)
    if (last && line === last[end] + 1) areas[areas.length - 1] = { ...last, [end]: line }
    else areas.push({ ...whole, [start]: line, [end]: line })
  }
  return areas as [Area, ...Area[]]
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
  const kindOf = (row: number, column: number) =>
    typeof sheet.cells.value(row, column) === 'number' ? numberKind(formatOf(row, column)) : undefined
  /** Days over or beside other things name them, and so do hours. */
  const isNamed = (row: number, column: number, beside: boolean) => {
    const kind = kindOf(row, column)
    if (kind !== 'date' && kind !== 'time') return isText(row, column)
    if (!beside) return kindOf(row + 1, column) !== kind
    return Array.from({ length: end.right - column }, (_, index) => column + 1 + index).some(
      (other) => kindOf(row, other) !== kind,
    )
  }
  const firstRowAsHeaders = end.bottom > top && isNamed(top, end.right, false)
  // Rows that are still to be filled, and sums without a name, don't take the others theirs.
  let last = bottom
  while (last > top + 1 && (sheet.cells.value(last, left) ?? null) === null) last--
  // Plots 12a, 12b and 14 are names, too.
  let texts = 0
  for (let row = top + 1; row <= Math.min(last, top + MOST_LOOKED_AT); row++) {
    texts += isText(row, left) ? 1 : -1
  }
  const firstColumnAsCategories =
    end.right > left && (texts > 0 || isNamed(last, left, true) || chartKind(type)?.axes === 'values')
  const isHigh = areas.length > 1 ? standSideBySide(areas) : bottom - top >= end.right - left
  return { seriesIn: isHigh ? 'columns' : 'rows', firstRowAsHeaders, firstColumnAsCategories }
}

type Derived = Pick<ChartRecord, 'sourceRange' | 'seriesIn' | 'firstRowAsHeaders' | 'firstColumnAsCategories'>

/** The smallest range that gives back exactly the series of a chart, if there is one. */
export function findSourceRange(workbook: Workbook, chart: ChartRecord): Derived | undefined {
  // Names may have gone with their cells.
  const sourcesOf = (series: ChartSeries) =>
    [
      series.nameSource,
      series.categoriesSource,
      series.xValuesSource,
      series.valuesSource,
      series.bubbleSizesSource,
    ].map((source) => (source?.includes('#REF!') ? undefined : source))
  const sources = chart.series.flatMap(sourcesOf)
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
    series.map((one) => sourcesOf(one).join('|').replaceAll("'", '')).join('\n')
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
  const axis = seriesIn === 'columns' ? COLUMNS : ROWS
  const [first] = chart.series
  const sources = [
    first?.categoriesSource ?? first?.xValuesSource,
    ...chart.series.flatMap((one) => [one.valuesSource, one.bubbleSizesSource]),
  ]
  const lines = sources.flatMap((source) => {
    const area = source && parseArea(source.slice(source.lastIndexOf('!') + 1))
    return area ? area[axis[0]] : []
  })
  const areas = areasOf(bounds, lines, axis)
  return areas.length > 1 ? [areas] : []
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
