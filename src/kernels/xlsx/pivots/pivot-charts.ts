import type { ChartRecord, PivotTableRecord } from '@/spreadsheet/session/model'
import { deriveSeries, sourceRangeText, sourceText } from '../objects/chart-series'
import { parseArea } from '../package/references'
import { childOf, parseXmlTree } from '../package/xml-tree'
import type { Area, Sheet, Workbook } from '../store'
import { buildPivot, builtSource } from './built-pivot'
import type { PivotLayout } from './pivot-layout'

/** The name by which a chart's part knows its pivot table. The book between the brackets may stay out. */
export function pivotSourceOf(sheets: readonly Sheet[], { pivotTable }: ChartRecord): string | undefined {
  for (const { name, settings } of sheets) {
    const table = settings.pivotTables.find(({ id }) => id === pivotTable)
    if (table) return `[]${name}!${table.name}`
  }
  return undefined
}

/** The pivot table that a chart's part names. */
export function findPivotTable(sheets: readonly Sheet[], part: string): Pick<ChartRecord, 'pivotTable'> {
  if (!part.includes('pivotSource')) return {}
  const source = childOf(childOf(parseXmlTree(part), 'c:pivotSource'), 'c:name')?.text ?? ''
  const [, sheetName = '', tableName] = /^'?(?:\[[^\]]*\])?(.*?)'?!([^!]*)$/.exec(source) ?? []
  const isNamed = (one: string, other: string) => one.toLowerCase() === other.replaceAll("''", "'").toLowerCase()
  const found = sheets
    .filter(({ name }) => isNamed(name, sheetName))
    .flatMap(({ settings }) => settings.pivotTables)
    .find(({ name }) => tableName !== undefined && isNamed(name, tableName))
  return found ? { pivotTable: found.id } : {}
}

/** The pivot table whose items, all of them, the series of a new chart show: the chart then follows it. */
export function pivotTableOf(
  workbook: Workbook,
  { settings }: Sheet,
  series: ChartRecord['series'],
): Pick<ChartRecord, 'pivotTable'> {
  const cellsOf = (list: ChartRecord['series']) =>
    list.map((one) => [one.categoriesSource, one.valuesSource, one.xValuesSource].join()).join(';')
  const table = settings.pivotTables.find((one) => {
    const source = one.unsupported ? undefined : pivotChartSource(workbook, one)
    return source && cellsOf(source.series) === cellsOf(series)
  })
  return table ? { pivotTable: table.id } : {}
}

/** Range and series of a chart over the items of a pivot table, without its totals on the right and below. */
export function pivotChartSource(
  workbook: Workbook,
  table: PivotTableRecord,
): (Partial<ChartRecord> & Pick<ChartRecord, 'series'>) | undefined {
  const sheet = workbook.content.sheets.find(({ key }) => `sheet-${key}` === table.destination.sheetId)
  const { layout } = buildPivot(workbook, table, builtSource(workbook, table))
  const output = parseArea(table.outputRange ?? '')
  const isTotal = ({ kind }: PivotLayout['lines'][number]) => kind === 'grand'
  const lines = layout.lines.findLastIndex((line) => !isTotal(line)) + 1
  const columns = layout.columns.findLastIndex((column) => !isTotal(column)) + 1
  if (!sheet || !output || !lines || !columns || !layout.labelColumns) return undefined
  const area: Area = {
    top: output.top + layout.headerRows - 1,
    left: output.left + layout.labelColumns - 1,
    bottom: output.top + layout.headerRows + lines - 1,
    right: output.left + layout.labelColumns + columns - 1,
  }
  const shape = { seriesIn: 'columns', firstRowAsHeaders: true, firstColumnAsCategories: true } as const
  const stretches = innerStretches(layout.lines.slice(0, lines))
  const [[from, to] = [0, lines - 1]] = stretches
  const isWhole = from === 0 && to === lines - 1
  const drawn = { ...area, top: area.top + from, bottom: area.top + 1 + to }
  const sourceOf = (column: number) => {
    const parts = stretches.map(([first, last]) =>
      sourceText(sheet, { top: area.top + 1 + first, bottom: area.top + 1 + last, left: column, right: column }),
    )
    return `(${parts.join(',')})`
  }
  const isSum = (index: number) => layout.columns[index]?.kind === 'subtotal'
  const hasSums = !isWhole || layout.columns.some((_, index) => isSum(index))
  return {
    ...shape,
    sourceRange: hasSums ? undefined : sourceRangeText(sheet, [area]),
    series: deriveSeries(sheet, [drawn], 'column', shape).flatMap((series, index) => {
      if (isSum(index)) return []
      const names = columnNames(layout, index)
      const column = area.left + 1 + index
      const { nameSource: _, ...own } = {
        ...series,
        ...(stretches.length > 1 && { categoriesSource: sourceOf(area.left), valuesSource: sourceOf(column) }),
      }
      if (names.length > 1) return { ...own, name: names.join(' - ') }
      if (isWhole) return series
      const header = { top: area.top, bottom: area.top, left: column, right: column }
      return { ...own, name: names[0] ?? series.name, nameSource: sourceText(sheet, header) }
    }),
  }
}

/**
 * First and last of the lines that stand together without sums of others between them, such as the months of each year:
 * beside what it sums up, a sum makes all other bars small.
 */
function innerStretches(lines: PivotLayout['lines']): (readonly [first: number, last: number])[] {
  const parents = new Set(lines.map(({ node }) => node.parent))
  const stretches: [number, number][] = []
  for (const [index, { kind, node }] of lines.entries()) {
    if (kind !== 'item' || parents.has(node)) continue
    const last = stretches.at(-1)
    if (last?.[1] === index - 1) last[1] = index
    else stretches.push([index, index])
  }
  return stretches
}

/** What stands above a column of values, outer items first. An item stands above the first of its columns only. */
function columnNames({ cells, hasCaptionRow, headerRows, labelColumns }: PivotLayout, index: number): string[] {
  return cells.slice(hasCaptionRow ? 1 : 0, headerRows).flatMap((row) => {
    const name = row.slice(labelColumns, labelColumns + index + 1).findLast(({ value }) => value !== null)
    return name ? [String(name.value)] : []
  })
}
