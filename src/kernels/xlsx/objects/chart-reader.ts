/*
 * Translates chart parts into chart records and gives changed charts a matching look. A record
 * holds where the series take their cells, while the look holds how they are drawn, so the values
 * are stripped from the look of ordinary charts. A new look is made by writing markup for the
 * record and reading it back through the same reader, after which the series are put on their
 * axes. Series of a record and of its look are matched by position throughout, so both lists must
 * keep the same order.
 */
import {
  accentsOf,
  describedKind,
  drawingmlChartLegendPositionFromOoxml,
  isAccentOf,
  parseDrawingmlChart,
  readRenderChart,
  type RenderChart,
  type RenderSeries,
  seriesAnalysis,
  withThemeFonts,
} from '@/graphics/charts'
import {
  newSheetChartMarkup,
  secondAxisOf,
  type ChartData,
  type ChartErrorBars,
  type ChartRecord,
  type ChartSeries,
  type ChartTrendline,
  type WorkbookTheme,
} from '@/spreadsheet/session/model'
import {
  childOf,
  childrenOf,
  descendantsOf,
  hasSwitch,
  numberOf,
  parseXmlTree,
  valueOf,
  type XmlNode,
} from '../package/xml-tree'
import { readDrawingColor, schemeColorOf } from './drawing-color'

/**
 * The part itself doesn't supply these; the caller does, and they are copied into the record.
 */
type ChartFrame = Pick<ChartRecord, 'id' | 'name' | 'anchor'>

/** Reads a chart part. What the record can't say is in its look, and stays in the file as it is. */
export function readChart(source: string, frame: ChartFrame, theme: WorkbookTheme): ChartRecord {
  const root = parseXmlTree(source)
  const schemeColors = (name: string) => schemeColorOf(theme, name)
  const fonts = { major: theme.majorFont, minor: theme.minorFont }
  const read = parseDrawingmlChart(root, schemeColors, true)
  const look = read.drawing && withThemeFonts(read.drawing, fonts)
  const area = childOf(childOf(root, 'c:chart'), 'c:plotArea')
  // Takes the plots, such as c:barChart, and passes over the axes and the layout that stand beside
  // them. Without any plot the part is read as one of the newer kinds.
  const plots = (area?.children ?? []).filter(({ name }) => /^c:\w+Chart$/.test(name))
  const [first] = plots
  if (!first) {
    const { title, legend } = look ?? {}
    return {
      ...frame,
      type: extendedKind(root),
      series: extendedSeries(root),
      ...(title && { title }),
      legend: legend
        ? { visible: true, position: drawingmlChartLegendPositionFromOoxml(legend.position) }
        : { visible: false },
      ...(look && { look }),
    }
  }
  // The first plot's axis id stands for the primary axes: series of a plot with another id count
  // as secondary.
  const primaryAxis = valueOf(first, 'c:axId')
  // Series are numbered across all plots in file order, and that number picks the entry of the
  // look whose trendline and error bars are added.
  const nodes = plots.flatMap((plot) => childrenOf(plot, 'c:ser').map((node) => ({ plot, node })))
  const series = nodes.map(({ plot, node }, index) => ({
    ...readSeries(node, index, valueOf(plot, 'c:axId') !== primaryAxis, theme),
    ...(look?.series[index] && analysisOf(look.series[index])),
  }))
  const { title, legend, categoryAxis, valueAxis, dataLabels, stacked } = read
  const { chartFill: background, plotFill: plotBackground } = look ?? {}
  // Two plots of the same kind, as on two axes, are no combo. When the kind has no described name,
  // the element's name serves without its prefix: c:barChart gives barChart.
  return {
    ...frame,
    type: plots.some(({ name }) => name !== first.name) ? 'combo' : (describedKind(read)?.name ?? first.name.slice(2)),
    series,
    ...(title ? { title } : {}),
    ...(categoryAxis?.title ? { categoryAxisTitle: categoryAxis.title } : {}),
    ...(valueAxis?.title ? { valueAxisTitle: valueAxis.title } : {}),
    legend: legend?.visible ? { visible: true, position: legend.position ?? 'right' } : { visible: false },
    showDataLabels: dataLabels?.visible === true && dataLabels.showValue === true,
    stacked: stacked !== undefined,
    smooth: nodes.some(({ node }) => hasSwitch(node, 'c:smooth')),
    ...(background || plotBackground
      ? { style: { ...(background ? { background } : {}), ...(plotBackground ? { plotBackground } : {}) } }
      : {}),
    ...(look && { look: withoutValues(look, accentsOf(schemeColors)) }),
  }
}

/** The values are those of the cells. */
function withoutValues(look: RenderChart, accentOf: (place: number) => string | undefined): RenderChart {
  // The renamed fields are taken out only to keep them from the rest, and the values become an
  // empty list.
  return {
    ...look,
    series: look.series.map(
      ({
        categories: _categories,
        xValues: _places,
        bubbleSizes: _sizes,
        numberFormat: _format,
        dataPoints = [],
        ...series
      }) => {
        // Slices get the theme's colours again with their values.
        const own = dataPoints.filter(
          ({ index, color, ...more }) => color !== accentOf(index) || Object.keys(more).length > 0,
        )
        // A point stays if its colour differs from the accent of its index or if it carries
        // anything beyond a colour; when none stays, the field is left out.
        return { ...series, values: [], ...(own.length > 0 && { dataPoints: own }) }
      },
    ),
  }
}
/** The look that a chart will have when it is read from a file again. */
export function lookOfNewChart(chart: ChartRecord, theme: WorkbookTheme): ChartRecord['look'] {
  // In files those at the second axis come last.
  const series = chart.series.map((one) => {
    // Without their axes the series are written in the record's order, so the look read back lines
    // up with it by position. The axes are set again afterwards.
    const { axis: _, ...plain } = one
    return plain
  })
  const { look } = readChart(newSheetChartMarkup({ ...chart, series }), chart, theme)
  // A combo keeps the axes that the reader found; other kinds get theirs from the record.
  return chart.type === 'combo' ? look : atAxes(look, chart)
}

/** A look whose series are measured on the axes that the record says. */
function atAxes(look: ChartRecord['look'], chart: ChartRecord): ChartRecord['look'] {
  // One flag for each series: true for the second axis, false for the first, undefined to leave
  // the series where it is. The same look comes back when it has no value axis or the flags
  // already agree with it.
  const second = secondAxisOf(chart)
  const { value, secondaryValue: known, ...axes } = look?.axes ?? {}
  if (!look || !value || !second.some((one, place) => one !== (look.series[place]?.valueAxisId !== value.id)))
    return look
  // A second axis that has to be made takes over these properties of the first and nothing else of
  // it.
  const { numberFormat, numberFormatSourceLinked, majorTickMark, minorTickMark, textStyle } = value
  const like = { numberFormat, numberFormatSourceLinked, majorTickMark, minorTickMark, textStyle }
  const made = { ...like, id: 'second', position: 'r' }
  // An axis that the look already has goes before the made one and keeps its own id and format.
  const secondaryValue = known ?? made
  const series = look.series.map((one, place) =>
    second[place] === undefined ? one : { ...one, valueAxisId: second[place] ? secondaryValue.id : value.id },
  )
  // When the last series leaves the second axis, the axis goes too, since it was taken out of the
  // other axes above.
  const isUsed = series.some(({ valueAxisId }) => valueAxisId === secondaryValue.id)
  return { ...look, series, axes: { ...axes, value, ...(isUsed && { secondaryValue }) } }
}

/** The look of a chart after a change: another kind has other looks, and series that came look as new ones do. */
export function lookAfterChange(before: ChartRecord, chart: ChartRecord, theme: WorkbookTheme): ChartRecord['look'] {
  // A title that was taken away isn't drawn any more.
  const look = before.look && before.title && !chart.title ? { ...before.look, title: undefined } : before.look
  // The same kind with as many series keeps its look, and only the axes may have changed.
  if (look && chart.type === before.type && look.series.length === chart.series.length) return atAxes(look, chart)
  const fresh = lookOfNewChart(chart, theme)
  if (!look || !fresh || chart.type !== before.type) return fresh
  // The fresh look sets the number of series. With 2 known looks and 3 series the third gets the
  // fresh one; with fewer series the surplus looks fall away.
  return atAxes({ ...look, series: fresh.series.map((series, index) => look.series[index] ?? series) }, chart)
}

/** Newer kinds stand in a part of another shape. */
function extendedKind(root: XmlNode): string {
  // The first series names the kind even when others follow.
  const series = [...descendantsOf(root, 'cx:series')][0]
  return series?.attributes.layoutId ?? 'unknown'
}

/** Where a newer chart takes its values, if its part doesn't hold them: the drawing then has none of its own. */
function extendedSeries(root: XmlNode): readonly ChartSeries[] {
  // A single level in the part means that it holds values, and then no sources are given.
  if ([...descendantsOf(root, 'cx:lvl')].length) return []
  const data = [...descendantsOf(root, 'cx:data')]
  // The ids below are counted after this filter, so series that aren't shown leave no gap in them.
  const isShown = ({ attributes }: XmlNode) => attributes.layoutId !== 'paretoLine' && attributes.hidden !== '1'
  return [...descendantsOf(root, 'cx:series')].filter(isShown).map((node, index) => {
    // A series points to its data by id; if none fits, the first data of the part is used.
    const own = data.find(({ attributes }) => attributes.id === valueOf(node, 'cx:dataId')) ?? data[0]
    const formula = (parent: XmlNode | undefined, name: string) =>
      [...descendantsOf(childOf(parent, name), 'cx:f')][0]?.text
    const [categoriesSource, nameSource] = [formula(own, 'cx:strDim'), formula(node, 'cx:tx')]
    return {
      id: `series-${index}`,
      valuesSource: formula(own, 'cx:numDim') ?? '',
      ...(categoriesSource ? { categoriesSource } : {}),
      ...(nameSource ? { nameSource } : {}),
    }
  })
}

/** The cells of a series, and the colours that it was given. */
function readSeries(node: XmlNode, position: number, isSecondary: boolean, theme: WorkbookTheme): ChartSeries {
  const reference = (name: string) => [...descendantsOf(childOf(node, name), 'c:f')][0]?.text
  const nameSource = reference('c:tx')
  const name = [...descendantsOf(childOf(node, 'c:tx'), 'c:v')][0]?.text
  // Charts with y values, such as scatter charts, keep their places in xVal and yVal, others in
  // cat and val. This choice also decides whether the places become x values or categories in the
  // record.
  const isScatter = childOf(node, 'c:yVal') !== undefined
  const categories = reference(isScatter ? 'c:xVal' : 'c:cat')
  const sizes = reference('c:bubbleSize')
  const shape = childOf(node, 'c:spPr')
  // The fill of the shape goes first; a series drawn only as a line has its colour in the outline.
  const fill = childOf(shape, 'a:solidFill') ?? childOf(childOf(shape, 'a:ln'), 'a:solidFill')
  // The accent that a series has by its number is no colour of its own: it follows the theme.
  const place = numberOf(valueOf(node, 'c:idx')) ?? position
  const isUsual = fill?.children.some((color) => isAccentOf(place, color))
  const color = isUsual ? undefined : readDrawingColor(fill, theme)?.color
  // Points without a readable solid fill are skipped. The others become pairs of index and colour,
  // and of two with the same index the later wins.
  const points = childrenOf(node, 'c:dPt').flatMap((point) => {
    const pointColor = readDrawingColor(childOf(childOf(point, 'c:spPr'), 'a:solidFill'), theme)?.color
    return pointColor ? [[valueOf(point, 'c:idx') ?? '0', pointColor]] : []
  })
  // The id comes from the file's own index where there is one, not from the position, so the two
  // can differ when plots are mixed.
  return {
    id: `series-${valueOf(node, 'c:idx') ?? position}`,
    ...(name ? { name } : {}),
    ...(nameSource ? { nameSource } : {}),
    ...(categories ? { [isScatter ? 'xValuesSource' : 'categoriesSource']: categories } : {}),
    valuesSource: reference(isScatter ? 'c:yVal' : 'c:val') ?? '',
    ...(sizes ? { bubbleSizesSource: sizes } : {}),
    ...(color ? { color } : {}),
    ...(points.length ? { pointColors: Object.fromEntries(points) } : {}),
    axis: isSecondary ? 'secondary' : 'primary',
  }
}

/**
 * The two switches stand before the spread, so they are false only where the trendline doesn't set
 * them itself.
 */
function analysisOf(series: RenderSeries): Pick<ChartSeries, 'trendline' | 'errorBars'> {
  const { trendline, errorBars } = seriesAnalysis(series)
  return {
    ...(trendline
      ? { trendline: { displayEquation: false, displayRSquared: false, ...(trendline as ChartTrendline) } }
      : {}),
    ...(errorBars ? { errorBars: errorBars as ChartErrorBars } : {}),
  }
}

/** The values that a chart's part keeps of its sources, which may lie in another workbook. */
export function readCachedData(source: string, chart: ChartRecord): ChartData {
  const { series } = readRenderChart(parseXmlTree(source))
  return {
    chart,
    series: series.map(({ name, categories = [], values, xValues, bubbleSizes }, index) => {
      // The record at the same position lends its id, by which the kept series is later found. It
      // also fills in a missing name and gives the colour; a series beyond the record's gets a
      // numbered id.
      const record = chart.series[index]
      return {
        id: record?.id ?? `series-${index}`,
        name: name ?? record?.name ?? `Series ${index + 1}`,
        categories,
        values,
        ...(xValues ? { xValues } : {}),
        ...(bubbleSizes ? { bubbleSizes } : {}),
        ...(record?.color ? { color: record.color } : {}),
      }
    }),
  }
}
