import {
  accentsOf,
  chartKind,
  colorInTurn,
  drawingmlChartLegendPositionToOoxml,
  isStackedChart,
  readRenderChart,
  regionalChartFormat,
  seriesOfLeaves,
  type RenderAxis,
  type RenderChart,
  type RenderDataLabels,
  type RenderSeries,
  withThemeFonts,
} from '@/graphics/charts'
import { parseXmlElement } from '@/ooxml'
import {
  type ChartData,
  type ChartRecord,
  newSheetChart,
  OFFICE_THEME,
  sheetSeries,
  type WorkbookTheme,
} from '../../../session'

/** Combined charts and those of newer kinds are drawn as their file says; others can be made here. */
export const isDrawnChart = ({ type, look }: ChartRecord): boolean =>
  look !== undefined || chartKind(type)?.settings !== undefined

const schemeColorsOf =
  ({ colors }: WorkbookTheme) =>
  (name: string): string | undefined =>
    /^accent[1-6]$/.test(name) ? colors[name as 'accent1'].slice(1) : undefined

/** A sheet's chart as it is drawn, with the values of the cells as they are now; `locale` says how people write numbers. */
export function sheetChartDrawing(
  chart: ChartRecord,
  data: ChartData['series'],
  theme: WorkbookTheme = OFFICE_THEME,
  locale?: string,
): RenderChart {
  const drawing = chart.look ?? newDrawing(chart, data, theme)
  const accentOf = accentsOf(schemeColorsOf(theme))
  const shown = withValues(drawing, chart, data, accentOf)
  const [{ levels = [] } = {}] = data
  const [series] = shown.series
  const hasBranches = /^(?:treemap|sunburst)Chart$/.test(shown.type ?? '') && levels.length > 1 && series
  return inRegion(
    hasBranches ? { ...shown, series: seriesOfLeaves(series, { levels }, shown.type!, accentOf) } : shown,
    locale,
  )
}

function inRegion(drawing: RenderChart, locale = 'en-US'): RenderChart {
  if (locale === 'en-US') return drawing
  const { dataLabels, series, axes } = drawing
  const written = <Part extends { readonly numberFormat?: string }>(part: Part, format = part.numberFormat): Part => ({
    ...part,
    numberFormat: regionalChartFormat(format, locale),
  })
  const labels = (own: RenderDataLabels): RenderDataLabels => ({
    ...written(own, own.numberFormat ?? dataLabels?.numberFormat),
    ...(own.overrides && { overrides: own.overrides.map((one) => (one.numberFormat ? written(one) : one)) }),
  })
  return {
    ...drawing,
    ...(dataLabels && { dataLabels: labels(dataLabels) }),
    series: series.map((one) => (one.dataLabels ? { ...one, dataLabels: labels(one.dataLabels) } : one)),
    axes: {
      ...axes,
      ...(axes?.value && { value: written(axes.value) }),
      ...(axes?.secondaryValue && { secondaryValue: written(axes.secondaryValue) }),
    },
  }
}

/** A chart that was made here is drawn as it will be read from its file. */
function newDrawing(chart: ChartRecord, data: ChartData['series'], theme: WorkbookTheme): RenderChart {
  const markup = parseXmlElement(newSheetChart(chart, data).markup)
  return withThemeFonts(readRenderChart(markup, schemeColorsOf(theme), true), {
    major: theme.majorFont,
    minor: theme.minorFont,
  })
}

/** The record says which line and bars there are, the file what they look like. */
const mixed = <Part extends object>(shown: readonly Part[] = [], own: readonly Part[] = []): readonly Part[] =>
  own.length > 0 ? [{ ...shown[0], ...own[0]! }, ...shown.slice(1)] : shown.slice(1)

/** Labels without a format of their own write values as the cells do. */
const asCells = (labels: RenderDataLabels, cells: ChartData['series'][number] | undefined): RenderDataLabels =>
  !labels.numberFormat || labels.numberFormatSourceLinked ? { ...labels, numberFormat: cells?.numberFormat } : labels

function withValues(
  drawing: RenderChart,
  chart: ChartRecord,
  data: ChartData['series'],
  accentOf: (place: number) => string | undefined,
): RenderChart {
  const { title, legend, categoryAxisTitle, valueAxisTitle, stacked, showDataLabels, style = {} } = chart
  const { background, plotBackground, textColor, palette = [] } = style
  const inColor = <Style extends object>(textStyle?: Style) =>
    textColor ? { ...textStyle, color: textColor } : textStyle
  const { value, secondaryValue, category, ...axes } = drawing.axes ?? {}
  const isSame = data.length === drawing.series.length
  const isBar = chartKind(drawing.type)?.family === 'bar'
  const variesByPoint = isBar
    ? drawing.varyColors === true && drawing.series.length === 1
    : chartKind(drawing.type)?.look === 'slices' || drawing.type === 'treemapChart'
  const isByValue = chartKind(drawing.type)?.axes === 'values'
  const isFilled = ({ chartType = drawing.type }: RenderSeries) =>
    /^(?:fill|slices)$/.test(chartKind(chartType)?.look ?? '') || drawing.radarStyle === 'filled'
  const series = drawing.series.map((one, index): RenderSeries => {
    const now = isSame ? data[index]! : undefined
    if (!now) return one
    const record = chart.series[index]
    const own = record && sheetSeries(record, now)
    const color = record?.color ?? colorInTurn(palette, index)
    const { name, values, bubbleSizes, categories } = now
    // Names are no places: their points are counted.
    const isPlaced = now.xValues?.some((place) => place !== null)
    const xValues = isByValue && !isPlaced ? values.map((_, place) => place + 1) : now.xValues
    const points = new Map(one.dataPoints?.map((point) => [point.index, point]))
    for (const point of own?.dataPoints ?? []) points.set(point.index, { ...points.get(point.index), ...point })
    // Values that the file doesn't repeat had no colours when it was read.
    if (variesByPoint && (isBar ? !record?.color : !one.color)) {
      // A second plot has a slice of its own in the first one.
      const places = drawing.type === 'ofPieChart' ? values.length + 1 : values.length
      for (let place = 0; place < places; place++) {
        const color = colorInTurn(palette, place) ?? accentOf(place)
        points.set(place, { ...(color && { color }), ...points.get(place), index: place })
      }
    }
    return {
      ...one,
      ...(one.dataLabels && { dataLabels: asCells(one.dataLabels, now) }),
      ...(color && !variesByPoint && { color }),
      // What is filled keeps its own edges, or has none.
      ...(color && !isFilled(one) && one.line?.color !== 'none' && { line: { ...one.line, color } }),
      ...(color && color !== one.color && one.marker && { marker: { ...one.marker, color } }),
      trendlines: mixed(one.trendlines, own?.trendlines),
      errorBars: mixed(one.errorBars, own?.errorBars),
      ...(chart.smooth !== undefined && { smooth: chart.smooth }),
      name,
      values,
      ...(points.size > 0 && { dataPoints: [...points.values()] }),
      ...(bubbleSizes && { bubbleSizes }),
      ...(xValues ? { xValues } : { categories: categories.map((text) => `${text ?? ''}`) }),
    }
  })
  const named = (axis: RenderAxis, text: string | undefined) => ({
    ...axis,
    title: text || undefined,
    textStyle: inColor(axis.textStyle),
  })
  const isShare = drawing.grouping?.startsWith('percent')
  /** Categories come as their cells show them, places as numbers. */
  const placed = (axis: RenderAxis): RenderAxis =>
    axis.numberFormatSourceLinked
      ? { ...axis, numberFormat: isByValue && isSame ? data[0]?.categoryFormat : undefined }
      : axis
  /** An axis of values that writes them as the cells of its first series do. */
  const linked = (axis: RenderAxis): RenderAxis => {
    if (isByValue && (axis.position === 'b' || axis.position === 't')) return placed(axis)
    if (!axis.numberFormatSourceLinked || !isSame || isShare) return axis
    const own = drawing.series.findIndex(({ valueAxisId }) => valueAxisId === axis.id)
    return { ...axis, numberFormat: data[Math.max(0, own)]?.numberFormat }
  }
  const showsValues = drawing.dataLabels?.showValue === true
  // Labels that were switched on just now have the letters of the axis, as they will when the file is opened again.
  const letters = inColor(drawing.axes?.value?.textStyle ?? drawing.legend?.textStyle)
  const labels =
    showDataLabels === undefined || showDataLabels === showsValues
      ? drawing.dataLabels
      : { ...(letters && { textStyle: letters }), ...drawing.dataLabels, showValue: showDataLabels }
  return {
    ...drawing,
    ...(title && { title }),
    titleStyle: inColor(drawing.titleStyle),
    ...(background && background !== drawing.chartFill && { chartFill: background, chartGradient: undefined }),
    ...(plotBackground && { plotFill: plotBackground }),
    ...(labels && { dataLabels: asCells(labels, data[0]) }),
    grouping: isStackedChart(drawing) === stacked ? drawing.grouping : stacked ? 'stacked' : undefined,
    axes: {
      ...axes,
      ...(value && { value: named(linked(value), valueAxisTitle) }),
      ...(secondaryValue && { secondaryValue: linked(secondaryValue) }),
      ...(category && { category: named(placed(category), categoryAxisTitle) }),
    },
    ...(legend && {
      legend: {
        ...drawing.legend,
        textStyle: inColor(drawing.legend?.textStyle),
        visible: legend.visible,
        position: drawingmlChartLegendPositionToOoxml(legend.position ?? 'right'),
      },
    }),
    series,
  } as RenderChart
}
