/*
 * Turns the cell references of a chart's series into the values to draw. Each source goes through
 * the engine to areas, and their cells are read row by row into one flat list, from which the
 * categories, levels and numbers of a series are then shaped. The list of values sets the number
 * of points, which decides how a longer list of categories is split. Where the values can't be
 * read, the series kept by the file steps in, found by its id.
 */
import type { CellValue, ChartData, ChartRecord, ChartSeries } from '@/spreadsheet/session/model'
import type { FormulaEngine } from '../calculation'
import { cellValueOf } from '../records/cell-records'
import { displayText, LAST_ROW, type Sheet, type Workbook } from '../store'

/** Most points of a series that are read: no screen has more. */
const MOST_POINTS = 100_000

/**
 * The values of a chart's series as they stand. A series whose cells are gone or in another workbook has those that the file
 * keeps; undefined when it keeps none.
 */
export function readChartData(
  workbook: Workbook,
  engine: FormulaEngine,
  sheet: Sheet,
  chart: ChartRecord,
  keptData?: () => ChartData | undefined,
  showsHidden = false,
): ChartData | undefined {
  let kept: ChartData | undefined
  const read = (source: string | undefined, isText = false, hasOuterItems = false) =>
    readSource(workbook, engine, sheet, source, showsHidden, isText, hasOuterItems)
  // Columns of the first area only, both ends counted: B to D is 3. It is 0 when the source gives
  // no area.
  const widthOf = (source = '') => {
    const [area] = engine.references(source.replace(/^=/, ''), { sheet: sheet.key, row: 0, column: 0 }) ?? []
    return area ? area.right - area.left + 1 : 0
  }
  const series: ChartData['series'][number][] = []
  for (const [index, one] of chart.series.entries()) {
    const values = read(one.valuesSource)
    if (!values) {
      // The kept data is asked for at the first series that needs it and at most once, since a
      // series that isn't found there ends the whole read with undefined.
      kept ??= keptData?.()
      const own = kept?.series.find(({ id }) => id === one.id)
      if (!own) return undefined
      series.push(own)
      continue
    }
    // An axis of dates counts their days, others show what stands in the cells.
    const cells = read(one.categoriesSource, !chart.look?.axes?.date, chart.pivotTable !== undefined)
    const categories = cells && joinedLevels(cells, values.length, widthOf(one.categoriesSource))
    const width = widthOf(one.categoriesSource)
    // Separate levels need an area of several columns with one row for each point. If hidden cells
    // or the limit made the counts differ, the flat list could not be cut into rows and the levels
    // are left out.
    const levels = cells && width > 1 && cells.length === width * values.length ? levelsOf(cells, width) : undefined
    const xValues = read(one.xValuesSource)
    const bubbleSizes = read(one.bubbleSizesSource)
    const numberFormat = formatOfNumbers(workbook, engine, sheet, one.valuesSource)
    const places = one.categoriesSource ?? one.xValuesSource
    const categoryFormat = places && formatOfNumbers(workbook, engine, sheet, places)
    series.push({
      id: one.id,
      name: seriesName(read(one.nameSource, true), one, index),
      categories: categories ?? values.map((_, place) => place + 1),
      ...(levels ? { levels } : {}),
      values: values.map(toNumber),
      ...(xValues ? { xValues: xValues.map(toNumber) } : {}),
      ...(bubbleSizes ? { bubbleSizes: bubbleSizes.map(toNumber) } : {}),
      ...(one.color ? { color: one.color } : {}),
      ...(numberFormat ? { numberFormat } : {}),
      ...(categoryFormat ? { categoryFormat } : {}),
    })
  }
  return { chart, series }
}

/** How the first number among the cells of a source is written; undefined when it has no format. */
function formatOfNumbers(workbook: Workbook, engine: FormulaEngine, own: Sheet, source: string): string | undefined {
  for (const area of engine.references(source.replace(/^=/, ''), { sheet: own.key, row: 0, column: 0 }) ?? []) {
    const { cells } = workbook.sheet(area.sheet)!
    // An empty sheet gives -1, so no row is visited, and a reference to whole columns ends at the
    // last used row.
    const last = Math.min(area.bottom, area.top + MOST_POINTS, cells.usedArea()?.bottom ?? -1)
    for (let row = area.top; row <= last; row++) {
      for (let column = area.left; column <= area.right; column++) {
        if (typeof cells.value(row, column) !== 'number') continue
        const style = cells.style(row, column)
        // Cells hold the place of their style plus one, with 0 for none; both 0 and 1 lead to the
        // first style.
        const { numberFormat } = workbook.styles.get(style ? style - 1 : 0)
        // The first number decides even when its format is General; later cells are not looked at.
        return numberFormat === 'General' ? undefined : numberFormat
      }
    }
  }
  return undefined
}

/** Categories of several levels, as year and week, with all that belongs to a point in one label. */
function joinedLevels(cells: readonly CellValue[], points: number, width: number): readonly CellValue[] {
  // With 3 points and 6 cells there are 2 levels. A count that doesn't divide evenly, or no points
  // at all, leaves the cells as they are.
  const levels = cells.length / points
  if (levels < 2 || !Number.isInteger(levels)) return cells
  // Levels in columns lie next to each other in the list, those in rows lie a full row apart. For
  // 3 points and 2 levels, the second point takes cells 2 and 3 in the first case, 1 and 4 in the
  // other.
  const isBeside = width === levels
  return Array.from({ length: points }, (_, point) =>
    Array.from({ length: levels }, (__, level) => cells[isBeside ? point * levels + level : level * points + point])
      .filter((cell) => cell !== null && cell !== '')
      .join(' '),
  )
}

/**
 * The rightmost column comes first, as the innermost level: at width 2 the first point has cell 1
 * in level 0 and cell 0 in level 1.
 */
const levelsOf = (cells: readonly CellValue[], width: number): string[][] =>
  Array.from({ length: width }, (_, level) =>
    Array.from({ length: cells.length / width }, (__, point) => String(cells[(point + 1) * width - 1 - level] ?? '')),
  )

/**
 * What isn't a number becomes null instead of being dropped, so the points keep their places
 * beside the categories.
 */
const toNumber = (value: CellValue) => (typeof value === 'number' ? value : null)

/**
 * Joined name cells that come out empty fall through to the stored name, then to a number counted
 * from 1.
 */
function seriesName(cells: readonly CellValue[] | undefined, { name }: ChartSeries, index: number): string {
  return cells?.filter((cell) => cell !== null).join(' ') || name || `Series ${index + 1}`
}

/**
 * Undefined means that the source is missing, can't be resolved or names a sheet that is gone.
 * Cells that are all hidden give an empty list instead, which does not make the caller turn to the
 * kept data.
 */
function readSource(
  workbook: Workbook,
  engine: FormulaEngine,
  own: Sheet,
  source: string | undefined,
  showsHidden: boolean,
  isText: boolean,
  hasOuterItems: boolean,
): CellValue[] | undefined {
  if (!source) return undefined
  const areas = engine.references(source.replace(/^=/, ''), { sheet: own.key, row: 0, column: 0 })
  if (!areas?.length) return undefined
  const values: CellValue[] = []
  for (const area of areas) {
    const sheet = workbook.sheet(area.sheet)
    if (!sheet) return undefined
    // A reference to whole columns stops at the last used row; otherwise the empty cells below
    // would count as points.
    const last = area.bottom === LAST_ROW ? (sheet.cells.usedArea()?.bottom ?? 0) : area.bottom
    const isHiddenColumn = (column: number) =>
      sheet.columns.some(({ first, last: end, hidden }) => hidden && column >= first && column <= end)
    // The limit covers all areas together but is checked between rows, so a last wide row is still
    // read to its end.
    for (let row = area.top; row <= last && values.length < MOST_POINTS; row++) {
      const { hidden, filtered } = workbook.rowFormats.get(sheet.cells.rowFormat(row))
      if ((hidden || filtered) && !showsHidden) continue
      for (let column = area.left; column <= area.right; column++) {
        if (!showsHidden && isHiddenColumn(column)) continue
        const value = sheet.cells.value(row, column)
        // Dates and other formatted numbers stand at the axis as they do in the cells.
        const isShown = isText && typeof value === 'number' && sheet.cells.style(row, column) > 0
        // Only a pivot table's source of several areas gets outer items, which are put before the
        // cell's own text.
        const outer = hasOuterItems && areas.length > 1 ? outerItems(workbook, sheet, row, column) : []
        if (outer.length) values.push([...outer, displayText(workbook, sheet, row, column)].join(' '))
        else values.push(isShown ? displayText(workbook, sheet, row, column) : cellValueOf(value))
      }
    }
  }
  return values
}

/** The items of a pivot table right above the first of those that belong to them, which is set in further. */
function outerItems(workbook: Workbook, sheet: Sheet, row: number, column: number): string[] {
  const indentAt = (at: number) => {
    const style = sheet.cells.style(at, column)
    return workbook.styles.get(style ? style - 1 : 0).indent ?? 0
  }
  const names: string[] = []
  // Climbs while the row above is set in less. From indent 2 under rows of indent 1 and 0 it takes
  // both, outermost first; a second item at the same indent stops at once and gets none.
  for (let inner = row; inner > 0 && indentAt(inner - 1) < indentAt(inner); inner--) {
    names.unshift(displayText(workbook, sheet, inner - 1, column))
  }
  return names
}
