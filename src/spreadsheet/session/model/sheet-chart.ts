import {
  ChartEdit,
  chartKind,
  colorInTurn,
  drawingmlChartLegendPositionToOoxml,
  MIXED_CHART_ELEMENTS,
  type NewChart,
  newChartMarkup,
  type NewChartSeries,
  newExtendedMarkup,
} from '@/graphics/charts'
import type { ChartData, ChartErrorBars, ChartRecord, ChartSeries } from './sheet-objects'

const ERROR_BARS: Readonly<Record<ChartErrorBars['type'], string>> = {
  fixedValue: 'fixedVal',
  percentage: 'percentage',
  standardDeviation: 'stdDev',
  standardError: 'stdErr',
}

const texts = (cells: readonly unknown[]) => cells.map((cell) => String(cell ?? ''))

/** A series with its cells, and with the values that these hold now. */
export function sheetSeries(series: ChartSeries, data: ChartData['series'][number] | undefined): NewChartSeries {
  const { nameSource, categoriesSource, valuesSource, xValuesSource, bubbleSizesSource } = series
  const { color, pointColors = {}, trendline, errorBars } = series
  const name = data?.name ?? series.name
  return {
    ...(name !== undefined && { name }),
    values: data?.values ?? [],
    categories: texts(data?.categories ?? []),
    ...(data?.xValues && { xValues: data.xValues }),
    ...(data?.bubbleSizes && { bubbleSizes: data.bubbleSizes }),
    ...(color !== undefined && { color }),
    dataPoints: Object.entries(pointColors).map(([index, paint]) => ({ index: Number(index), color: paint })),
    ...(trendline && { trendlines: [trendline] }),
    ...(errorBars && {
      errorBars: [
        {
          type: errorBars.direction ?? 'both',
          valueType: ERROR_BARS[errorBars.type],
          ...(errorBars.value !== undefined && { value: errorBars.value }),
        },
      ],
    }),
    sources: {
      ...(nameSource !== undefined && { name: nameSource }),
      ...(categoriesSource !== undefined && { categories: categoriesSource }),
      values: valuesSource,
      ...(xValuesSource !== undefined && { xValues: xValuesSource }),
      ...(bubbleSizesSource !== undefined && { bubbleSizes: bubbleSizesSource }),
    },
  }
}

/**
 * The kind and the value axis of each series of a combined chart, which only its look knows. A new one has columns, and a
 * line for its last series.
 */
function partsOf({ type, look, series }: ChartRecord) {
  if (type !== 'combo') return []
  if (look?.series.some(({ chartType }) => chartType !== undefined))
    return look.series.map(({ chartType = look.type, valueAxisId }) => ({ chartType, valueAxisId }))
  const isLine = (place: number) => place > 0 && place === series.length - 1
  return series.map((_, place) => ({ chartType: isLine(place) ? 'lineChart' : 'barChart', valueAxisId: undefined }))
}

/** Whether charts of this kind can be made here. Waterfalls and their like only come along with documents. */
export const isMadeChart = ({ type }: Pick<ChartRecord, 'type'>): boolean =>
  type === 'combo' || chartKind(type)?.settings !== undefined

/** Whether each series stands at the second axis of values; nothing for those that can't. */
export const secondAxisOf = ({ type, series, look }: ChartRecord): readonly (boolean | undefined)[] =>
  series.map(({ axis }, place) => {
    const drawn = type === 'combo' ? look?.series[place] : undefined
    if (chartKind(drawn?.chartType ?? type)?.axes !== 'category') return undefined
    return axis ? axis === 'secondary' : drawn !== undefined && drawn.valueAxisId !== look!.series[0]!.valueAxisId
  })

/** The part of a sheet's chart that has none yet. */
export function newSheetChart(chart: ChartRecord, data?: ChartData['series']): ChartEdit {
  const edit = new ChartEdit(newChartMarkup(sheetChart(chart, data), undefined, false))
  const [main, ...others] = partsOf(chart).slice(0, chart.series.length)
  const isMain = (one: typeof main) => one?.chartType === main?.chartType && one?.valueAxisId === main?.valueAxisId
  const own = 1 + others.findIndex((one) => !isMain(one))
  if (!main) edit.setSecondAxis(secondAxisOf(chart))
  if (!main || own === 0) return edit
  // Series come in the order of their plots: each that gets another one goes behind all others.
  for (const { chartType, valueAxisId } of others.slice(own - 1)) {
    const kind = [...MIXED_CHART_ELEMENTS, 'stockChart'].find((one) => one === chartType)
    if (!kind) break
    edit.formatSeries({ seriesIndex: own, chartType: kind, secondaryAxis: valueAxisId !== main.valueAxisId })
  }
  return edit
}

/** The same as text. Waterfalls and their like come along from other documents, and have a part of another form. */
export function newSheetChartMarkup(chart: ChartRecord, data?: ChartData['series']): string {
  if (!chartKind(chart.type)?.layoutId) return newSheetChart(chart, data).markup
  const { series, ...drawn } = sheetChart(chart, data)
  const subtotalsOf = (place: number) => chart.look?.series[place]?.subtotals ?? []
  return newExtendedMarkup({ ...drawn, series: series.map((one, at) => ({ ...one, subtotals: subtotalsOf(at) })) })
}

/** An axis writes its numbers as the cells do; other programs read from the file how that is. */
const asCells = (numberFormat: string | undefined) =>
  numberFormat && !/^general$/i.test(numberFormat) ? { numberFormat, numberFormatSourceLinked: true } : undefined

/** An axis of values may write them in its own way; that of shares is none for the values themselves. */
const ownFormat = ({ axes, grouping }: Partial<NonNullable<ChartRecord['look']>> = {}) => {
  const { numberFormat, numberFormatSourceLinked } = axes?.value ?? {}
  const isOwn = numberFormat && !/^general$/i.test(numberFormat) && !numberFormatSourceLinked
  return isOwn && grouping !== 'percentStacked' ? { numberFormat } : undefined
}

type Axis = NonNullable<NonNullable<NewChart['axes']>['value']>

/** An axis that runs backwards, by powers, or without labels, and the end of it where the other one stands. */
const courseOf = ({ orientation, crosses, logBase, tickLabelPosition }: Axis = {}) => ({
  ...(logBase && { logBase }),
  ...(orientation && { orientation }),
  ...(crosses && { crosses }),
  ...(tickLabelPosition === 'none' && { tickLabelPosition }),
})

/** A sheet's chart in the form in which charts of all documents are made; a combined one as its first series. */
function sheetChart(chart: ChartRecord, data: ChartData['series'] | undefined): NewChart {
  const { title, categoryAxisTitle, valueAxisTitle, legend, showDataLabels, stacked, smooth, style = {}, look } = chart
  const { palette = [], background, plotBackground } = style
  const type = chart.type === 'combo' ? (partsOf(chart)[0]?.chartType ?? 'column') : chart.type
  const family = chartKind(type)?.family
  const canStack = family === 'bar' || family === 'line' || family === 'area'
  const isRound = family === 'pie'
  // What labels say of slices only its look knows.
  const { showCategoryName: saysNames, showPercent: saysShares } =
    (isRound && (look?.series[0]?.dataLabels ?? look?.dataLabels)) || {}
  // Whether the parts fill up to 100 % only its look knows.
  const isShare = canStack && stacked && look?.grouping === 'percentStacked'
  const { category = look?.axes?.date, value } = look?.axes ?? {}
  const [first] = data ?? []
  // Years alone, which are read as numbers, would be taken for days.
  const hasFormat = first?.xValues || first?.categories.some((text) => Number.isNaN(Number(text)))
  return {
    type,
    ...(title && { title }),
    ...(canStack && stacked && { grouping: isShare ? 'percentStacked' : 'stacked' }),
    ...(legend?.visible !== false && {
      legend: { position: drawingmlChartLegendPositionToOoxml(legend?.position ?? 'right') },
    }),
    ...((showDataLabels || saysNames || saysShares) && {
      dataLabels: {
        showValue: showDataLabels === true,
        ...(saysNames && { showCategoryName: true }),
        ...(saysShares && { showPercent: true }),
      },
    }),
    ...(background && { chartFill: background }),
    ...(plotBackground && { plotFill: plotBackground }),
    axes: {
      category: {
        ...courseOf(category),
        ...(categoryAxisTitle && { title: categoryAxisTitle }),
        ...(hasFormat && asCells(first?.categoryFormat)),
      },
      value: {
        ...courseOf(value),
        ...(valueAxisTitle && { title: valueAxisTitle }),
        ...(isShare ? asCells('0%') : (ownFormat(look) ?? asCells(first?.numberFormat))),
      },
    },
    series: chart.series.map((one, index) => {
      const series = sheetSeries(one, data?.[index])
      // Whoever stays when others go keeps the colour of the place that it had.
      const place = Number(/^series-(\d+)$/.exec(one.id)?.[1] ?? index)
      const color = series.color ?? colorInTurn(palette, index) ?? (place === index ? undefined : `accent${place + 1}`)
      const points = isRound && !series.dataPoints?.length && palette.length ? series.values : []
      return {
        ...series,
        ...(color && !isRound && { color }),
        ...(points.length > 0 && {
          dataPoints: points.map((_, point) => ({ index: point, color: colorInTurn(palette, point)! })),
        }),
        smooth: smooth === true,
      }
    }),
  }
}
