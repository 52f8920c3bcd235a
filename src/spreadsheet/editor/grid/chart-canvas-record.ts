/*
 * Joins a sheet's chart record, the current values of its series and the theme's accents into the
 * one record that the chart canvas takes. A chart whose look carries a drawing keeps it, with the
 * values and titles of now laid over it. One without a drawing, of a known kind that the flat
 * record can't fully express, gets one by writing chart markup and reading it back; the others get
 * none. Records and drawings that come in are copied, not changed.
 */
import {
  canvasSaysAll,
  type ChartCanvasRecord,
  chartKind,
  drawingmlChartLegendPositionToOoxml,
  isStackedChart,
  newChartMarkup,
  readRenderChart,
  type RenderChart,
} from '@/graphics/charts'
import { parseXmlString } from '@/ooxml'
import { type ChartData, type ChartRecord, OFFICE_THEME, sheetChart, type WorkbookTheme } from '../../session'

/** Combined charts and those of newer kinds are drawn as their file says; others can be made here. */
export const isDrawnChart = ({ type, look }: ChartRecord): boolean =>
  look?.drawing !== undefined || chartKind(type)?.settings !== undefined

/** A sheet's chart with its values, as the chart canvas takes it. */
export function chartCanvasRecord(
  chart: ChartRecord,
  data: ChartData['series'],
  theme: WorkbookTheme = OFFICE_THEME,
): ChartCanvasRecord {
  const { type, title, categoryAxisTitle, valueAxisTitle, legend, showDataLabels, stacked, smooth, style, look } = chart
  const kind = chartKind(type)
  // The look is spread first so that the fields below win, even when they are undefined: a title
  // that the record no longer has doesn't come back from the look.
  return {
    ...look,
    kind: type,
    title,
    categoryAxisTitle,
    valueAxisTitle,
    series: data.map(({ id, name, categories, values, xValues, color }, index) => {
      // Settings are matched by place, not by id, so the data must come in the order of the
      // record's series.
      const own = chart.series[index]
      // A value that isn't finite becomes 0, and such an x value becomes its place counted from 1:
      // x values 4, NaN, 9 turn into 4, 2, 9. The colour is the first one found in the data, the
      // record and the look, in that order.
      return {
        ...look?.series[index],
        id,
        name,
        categories: categories.map((category) => String(category ?? '')),
        values: values.map((value) => (Number.isFinite(value) ? value : 0)),
        ...(xValues ? { xValues: xValues.map((value, place) => (Number.isFinite(value) ? value : place + 1)) } : {}),
        color: color ?? own?.color ?? look?.series[index]?.color,
        pointColors: own?.pointColors,
        axis: own?.axis,
        trendline: own?.trendline,
        errorBars: own?.errorBars,
      }
    }),
    legend: { ...look?.legend, visible: legend?.visible !== false, position: legend?.position ?? 'right' },
    dataLabels: showDataLabels ? (look?.dataLabels ?? { visible: true, showValue: true }) : undefined,
    valueAxis: look?.valueAxis ?? { showTickLabels: true, showMajorGridlines: true },
    stacked: stacked && (look?.stacked || true),
    smooth,
    appearance: { palette: accentsOf(theme), ...look?.appearance, ...style },
    drawing: look?.drawing
      ? withValues(look.drawing, chart, data, accentsOf(theme))
      : kind && !isPlainKind(kind.name)
        ? newDrawing(chart, data, theme)
        : undefined,
  }
}

/**
 * The order matters: colours are picked by position, accent1 at index 0.
 */
const accentsOf = ({ colors }: WorkbookTheme) => [
  colors.accent1,
  colors.accent2,
  colors.accent3,
  colors.accent4,
  colors.accent5,
  colors.accent6,
]

/**
 * Asks about the type alone; with no series given, the answer is the same for every chart of a
 * kind.
 */
const isPlainKind = (type: string) => canvasSaysAll({ type, series: [] })

/** A chart that was made here is drawn as it will be read from its file. */
function newDrawing(chart: ChartRecord, data: ChartData['series'], theme: WorkbookTheme): RenderChart {
  const markup = newChartMarkup(sheetChart(chart, data))
  const accents = accentsOf(theme)
  // Answers colour names for the reader: "accent2" gives index 1, without the first character of
  // the colour. A name that doesn't match makes the index NaN, so the answer is undefined.
  return readRenderChart(parseXmlString(markup), (name) =>
    accents[Number(/^accent(\d)$/.exec(name)?.[1]) - 1]?.slice(1),
  )
}

/** The chart as its file describes it, with the values of the cells as they are now. */
function withValues(
  drawing: RenderChart,
  chart: ChartRecord,
  data: ChartData['series'],
  accents: readonly string[],
): RenderChart {
  const { title, legend, categoryAxisTitle, valueAxisTitle, stacked } = chart
  // These two axes are taken out to get new titles; the others pass through. An axis that the
  // drawing lacks isn't added.
  const { value, category, ...axes } = drawing.axes ?? {}
  // Series are paired by place, which only holds while both sides have equally many. Otherwise
  // every series stays as the drawing has it.
  const isSame = data.length === drawing.series.length
  const variesByPoint = chartKind(drawing.type)?.look === 'slices' || drawing.type === 'treemapChart'
  const series = drawing.series.map((one, index) => {
    const now = isSame ? data[index]! : undefined
    if (!now) return one
    const { name, values, xValues, bubbleSizes, categories } = now
    const { dataPoints = [] } = one
    // Values that the file doesn't repeat had no colours when it was read.
    const points = variesByPoint && !one.color && dataPoints.length < values.length
    // Gives each value a point: first an accent by turns, so place 7 of six takes the second, then
    // whatever the file says for that place, which may replace the colour.
    const colored = values.map((_, place) => ({
      color: accents[place % accents.length]!,
      ...dataPoints.find((point) => point.index === place),
      index: place,
    }))
    // Parts that don't apply add no key, so what the drawing has for them survives. A series with
    // x values gets no new categories.
    return {
      ...one,
      name,
      values,
      ...(points && { dataPoints: colored }),
      ...(bubbleSizes && { bubbleSizes }),
      ...(xValues ? { xValues } : { categories: categories.map((text) => `${text ?? ''}`) }),
    }
  })
  // Unlike the chart's own title below, an axis title without text is cleared, not kept.
  const named = <Axis extends object>(axis: Axis, text: string | undefined) => ({ ...axis, title: text })
  // The drawing's grouping stays while it agrees with the record on being stacked, so a finer
  // grouping from the file isn't lost.
  return {
    ...drawing,
    ...(title && { title }),
    grouping: isStackedChart(drawing) === stacked ? drawing.grouping : stacked ? 'stacked' : undefined,
    axes: {
      ...axes,
      ...(value && { value: named(value, valueAxisTitle) }),
      ...(category && { category: named(category, categoryAxisTitle) }),
    },
    ...(legend && {
      legend: {
        ...drawing.legend,
        visible: legend.visible,
        position: drawingmlChartLegendPositionToOoxml(legend.position ?? 'right'),
      },
    }),
    series,
  }
}
