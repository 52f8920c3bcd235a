/*
 * Gives the markup of a chart's part in one of three ways. Without an earlier part or record it is
 * built anew. A chartex part has its references, title and legend changed within its text. Other
 * parts go through ChartEdit, led by what differs between `before` and the new record: first the
 * type, then the series, then what is laid over them. A changed type makes several later steps run
 * even where their own property stayed equal.
 */
import {
  ChartEdit,
  chartKind,
  colorInTurn,
  drawingmlChartLegendPositionToOoxml,
  withExtendedFrame,
} from '@/graphics/charts'
import { escapeXml10Text } from '@/ooxml'
import type { ChartData, ChartRecord, ChartSeries } from '@/spreadsheet/session/model'
import { newSheetChart, newSheetChartMarkup, secondAxisOf, sheetSeries } from '@/spreadsheet/session/model'

/**
 * The part of a chart with what its record says. With the part that it had, everything else in it stays: axes' scales,
 * text formats, unknown children. `before` is the record of that part, `pivotSource` names the chart's pivot table.
 */
export function writeChart(
  chart: ChartRecord,
  data: ChartData | undefined,
  source?: string,
  before?: ChartRecord,
  pivotSource?: string,
): string {
  const { background, plotBackground, textColor } = chart.style ?? {}
  if (source === undefined || before === undefined) {
    if (chartKind(chart.type)?.layoutId) return newSheetChartMarkup(chart, data?.series)
    const made = newSheetChart(chart, data?.series)
    if (textColor) made.setTextColor(textColor)
    made.setPivotSource(pivotSource)
    return made.markup
  }
  const differs = (...names: readonly (keyof ChartRecord)[]) =>
    names.some((name) => JSON.stringify(chart[name]) !== JSON.stringify(before[name]))
  const { visible = true, position = 'right' } = chart.legend ?? {}
  const legendPosition = visible ? drawingmlChartLegendPositionToOoxml(position) : null
  if (source.includes('drawing/2014/chartex')) {
    return withExtendedFrame(followReferences(source, before.series, chart.series), {
      ...(differs('title') && { title: chart.title || null }),
      ...(differs('legend') && { legendPosition }),
    })
  }
  const edit = new ChartEdit(source)
  const isMixed = differs('type') && chart.type === 'combo'
  // A switch to combo starts out as columns, and its last series becomes a line further down. For
  // other types, only a kind with `settings` counts as a change here.
  const isOther = isMixed || (differs('type') && chartKind(chart.type)?.settings !== undefined)
  if (isOther) edit.format({ chartType: isMixed ? 'column' : chart.type })
  if (isOther || differs('stacked')) {
    const { family } = chartKind(chart.type) ?? {}
    if (/^(?:bar|line|area)$/.test(family ?? '')) {
      edit.format({ grouping: chart.stacked ? 'stacked' : family === 'bar' ? 'clustered' : 'standard' })
    }
  }
  if (differs('series') || isOther) writeSeries(edit, chart, data, before, isOther)
  const last = chart.series.length - 1
  // The index counts in the new list, so this has to follow writeSeries: of three series, index 2
  // becomes the line. A single series stays a column.
  if (isMixed && last > 0) edit.formatSeries({ seriesIndex: last, chartType: 'lineChart' })
  if (differs('title')) edit.setTitle(chart.title || null)
  if (differs('legend')) edit.format({ legendPosition })
  if (differs('showDataLabels')) edit.format({ dataLabels: { showValue: chart.showDataLabels === true } })
  const hasAxes = chartKind(chart.type)?.axes !== 'none'
  for (const [which, name] of [
    ['category', 'categoryAxisTitle'],
    ['value', 'valueAxisTitle'],
  ] as const) {
    if (hasAxes && (differs(name) || (isOther && chart[name])))
      edit.format({ axis: { which, title: chart[name] || null } })
  }
  if (differs('smooth') || (isOther && chart.smooth)) edit.setSmooth(chart.smooth === true)
  if (textColor && textColor !== before.style?.textColor) edit.setTextColor(textColor)
  edit.setGround(
    background === before.style?.background ? undefined : background,
    plotBackground === before.style?.plotBackground ? undefined : plotBackground,
  )
  edit.setPivotSource(pivotSource)
  return edit.markup
}

function writeSeries(
  edit: ChartEdit,
  chart: ChartRecord,
  data: ChartData | undefined,
  before: ChartRecord,
  isOther: boolean,
): void {
  const { palette } = chart.style ?? {}
  const isKept = keptSeries(chart, before)
  // Places are those of the old list. With a, b, c before and a, c now, place 1 goes; `known` is
  // then a, c and lines up by index with the new series, which the comparisons below rely on.
  edit.removeSeries(before.series.flatMap((one, place) => (isKept(one) ? [] : place)))
  const known = before.series.filter(isKept)
  const series = chart.series.map((one, index) => sheetSeries(one, data?.series[index]))
  edit.replaceData({
    series: series.map(({ name, values, xValues, bubbleSizes, sources, categories }) => ({
      values,
      ...(name !== undefined && { name }),
      ...(categories && { categories }),
      ...(xValues && { xValues }),
      ...(bubbleSizes && { bubbleSizes }),
      ...(sources && { sources }),
    })),
  })
  for (const [seriesIndex, one] of chart.series.entries()) {
    const old = known[seriesIndex]
    const isSame = (name: keyof ChartSeries) => JSON.stringify(one[name]) === JSON.stringify(old?.[name])
    // A series that was there and has no colour in its record is left as the part has it; one
    // without a predecessor takes its turn from the palette.
    const fill = one.color ?? (old ? undefined : colorInTurn(palette ?? [], seriesIndex))
    if (fill && fill !== old?.color) edit.formatSeries({ seriesIndex, fill })
    if (!isSame('pointColors')) edit.setPointColors(seriesIndex, one.pointColors ?? {})
    if (isOther || !isSame('trendline') || !isSame('errorBars')) {
      const { trendlines = [], errorBars = [] } = series[seriesIndex]!
      edit.setAnalysis(seriesIndex, { trendlines, errorBars })
    }
  }
  // Series may stand elsewhere in the file afterwards.
  const [second, secondBefore] = [secondAxisOf(chart), secondAxisOf({ ...before, series: known })]
  // After a change of type no series counts as having been on the second axis, so the call is made
  // only if one belongs there now.
  if (second.some((one, place) => one !== (!isOther && secondBefore[place] === true))) edit.setSecondAxis(second)
}

/** Some series may have gone from among the others. Those of another range are told by their places. */
function keptSeries({ series }: ChartRecord, before: ChartRecord): (one: ChartSeries) => boolean {
  const known = new Set(before.series.map(({ id }) => id))
  const left = new Set(series.map(({ id }) => id))
  // One unknown id is enough to keep every old series: with a, b before, a alone drops b, but a, x
  // keeps both and x takes the place of b. An empty new list drops them all.
  return series.every(({ id }) => known.has(id)) ? ({ id }) => left.has(id) : () => true
}

function followReferences(text: string, before: readonly ChartSeries[], after: readonly ChartSeries[]): string {
  const moved = new Map<string, string>()
  for (const old of before) {
    const next = after.find(({ id }) => id === old.id)
    for (const name of ['nameSource', 'categoriesSource', 'xValuesSource', 'valuesSource'] as const) {
      // A series that is gone leaves #REF! behind, while one that merely lacks this source now
      // keeps the old reference in the text.
      const [from, to] = [old[name], next ? next[name] : '#REF!']
      if (from !== undefined && to !== undefined && from !== to) moved.set(escapeXml10Text(from), escapeXml10Text(to))
    }
  }
  // Replacing in one pass lets two series swap their ranges without the second change undoing the
  // first.
  return text.replace(
    /(<(?:[\w.-]+:)?f>)([^<]*)/g,
    (_, start: string, reference: string) => start + (moved.get(reference) ?? reference),
  )
}
