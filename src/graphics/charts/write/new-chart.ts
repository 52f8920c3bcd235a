/*
 * Builds the XML of a chart part as plain strings from a description of the chart. The entry point
 * settles the kind first, which may refuse the chart, then writes the series, wraps them in the
 * plot of that kind and adds axes, legend and text size around them. Smaller builders return an
 * empty string for what doesn't apply, so callers join results without checks. The order of the
 * joined pieces is the element order that the chart format demands, so it can't be changed freely.
 * Nothing is kept between calls; plot and axes are tied together only by shared axis ids.
 */
import { attributeText, declaredPrefixes, escapeXml10Text } from '@/ooxml'
import {
  type ChartKind,
  chartKind,
  is3DChart,
  isStackedGrouping,
  labelPositionsOf,
  type PlotFacts,
  plotFacts,
} from '../kinds'
import type {
  RenderAxis,
  RenderChart,
  RenderLine,
  RenderMarker,
  RenderSeries,
  RenderTrendline,
} from '../model/render-chart'
import { accentMarkup } from '../model/drawing-colors'
import { type CellRange, formulaOf } from './workbook'

/**
 * Null is a blank cell: it keeps its place in the list but gets no cached point.
 */
type Value = string | number | null

/** Formulas of the cells behind a series. Without them the series gets columns in a workbook of the chart's own. */
export interface SeriesSources {
  /**
   * Formula as text, with or without a leading "=". When sources is set but one of its members is
   * left out, that member counts as having no cells, and no column is made up for it.
   */
  readonly name?: string
  readonly categories?: string
  readonly values?: string
  readonly xValues?: string
  readonly bubbleSizes?: string
}

export interface NewChartSeries extends RenderSeries {
  readonly sources?: SeriesSources
}

/** What a new chart says; all else is as office programs have it. */
export interface NewChart extends Omit<RenderChart, 'series'> {
  readonly series: readonly NewChartSeries[]
}

/**
 * An undefined value gives no element at all, which is how optional settings disappear from the
 * output. Booleans become 1 or 0, and text is escaped for an attribute.
 */
export const val = (name: string, value: string | number | boolean | undefined): string =>
  value === undefined
    ? ''
    : `<c:${name} val="${typeof value === 'boolean' ? (value ? 1 : 0) : attributeText(String(value))}"/>`

/** What the settings of a plot say when the chart doesn't. */
const SETTINGS: Readonly<Record<string, (chart: NewChart, kind: ChartKind) => string>> = {
  ...Object.fromEntries(
    plotFacts.map(([fact, name]) => [
      name,
      (chart: NewChart, { says }: ChartKind) => val(name, chart[fact] ?? says?.[fact]),
    ]),
  ),
  // This entry and those below stand after the spread, so they win over a plain fact of the same
  // name.
  grouping: ({ grouping }, { family }) => val('grouping', grouping ?? (family === 'bar' ? 'clustered' : 'standard')),
  // The comparison binds tighter than ??, so an explicit false is kept and only a missing value
  // falls back to whether the kind is drawn as slices.
  varyColors: ({ varyColors }, { look }) => val('varyColors', varyColors ?? look === 'slices'),
  gapWidth: ({ gapWidth }, { family }) => val('gapWidth', gapWidth ?? (family === 'pie' ? 100 : 150)),
  // Stacked bars need an overlap of 100 to stand on one another instead of side by side. Otherwise
  // nothing is written unless the chart gives a number.
  overlap: (chart) => val('overlap', chart.overlap ?? (isStackedGrouping(chart.grouping) ? 100 : undefined)),
  shape: () => val('shape', 'box'),
  marker: () => val('marker', true),
  firstSliceAng: ({ firstSliceAngle = 0 }) => val('firstSliceAng', firstSliceAngle),
  holeSize: ({ holeSize = 60 }) => val('holeSize', holeSize),
  scatterStyle: ({ scatterStyle = 'lineMarker' }) => val('scatterStyle', scatterStyle),
  bubbleScale: ({ bubbleScale = 100 }) => val('bubbleScale', bubbleScale),
  showNegBubbles: () => val('showNegBubbles', false),
  secondPieSize: ({ secondPieSize = 75 }) => val('secondPieSize', secondPieSize),
  serLines: () => '<c:serLines/>',
  hiLowLines: () => '<c:hiLowLines/>',
  // Four prices begin with the one at which the day opened.
  upDownBars: ({ series }) =>
    series.length === 4 ? `<c:upDownBars>${val('gapWidth', 150)}<c:upBars/><c:downBars/></c:upDownBars>` : '',
  wireframe: () => val('wireframe', false),
}

/** The plot of a kind around its series. */
export function plotMarkup(kind: ChartKind, chart: NewChart, series = ''): string {
  // The settings are two lists of names parted by spaces, one for before the series and one for
  // after. A name without an entry in SETTINGS adds nothing. The assertion relies on the kind
  // having settings, which madeKind checks.
  const [before, after] = kind.settings!.map((names) =>
    names
      .split(' ')
      .map((name) => SETTINGS[name]?.(chart, kind) ?? '')
      .join(''),
  )
  return `<c:${kind.element}>${before}${series}${after}${axisIds(kind)}</c:${kind.element}>`
}

/** The kind that a new chart has. */
export const madeKind = (
  type: string | undefined,
  chart: PlotFacts & Partial<Pick<NewChart, 'series'>> = {},
): ChartKind => {
  // A missing type means a bar chart. The other facts of the chart go along because the kind may
  // depend on more than the type.
  const kind = chartKind(type ?? 'barChart', chart)
  if (!kind?.settings) throw new ChartRefusal('NotSupported', `Charts of the type "${type}" are not supported.`)
  // Callers that pass only plot facts, without series, skip the count check.
  if (chart.series) checkSeriesCount(kind, chart.series.length)
  return kind
}

/** Stock prices are the highest, the lowest and the last of a day, with or without the first. */
export function checkSeriesCount(kind: ChartKind | undefined, count: number): void {
  if (kind?.name === 'stock' && count !== 3 && count !== 4) {
    throw new ChartRefusal('StockSeries', 'Stock prices need three or four series.')
  }
}

/** Says why a chart can't be made or changed as asked. */
export class ChartRefusal extends Error {
  /**
   * The code lets callers tell refusals apart without reading the message.
   */
  constructor(
    readonly code: 'NotSupported' | 'InvalidAction' | 'RangeError' | 'StockSeries',
    message: string,
  ) {
    super(message)
  }
}

/**
 * A downward range on the sheet of the chart's own workbook. Names stand in row 1 and data starts
 * in row 2, with categories or x values in column 1.
 */
const column = (number: number, row: number, count: number): CellRange => ({
  sheet: 'Sheet1',
  column: number,
  row,
  count,
  isAcross: false,
})

/** Values with the cells that they stand in. */
export function cachedCells(source: CellRange | string, values: readonly Value[]): string {
  const formula = typeof source === 'string' ? source.replace(/^=/, '') : formulaOf(source)
  // One string turns the whole list into text: [1, "a"] is cached as strings "1" and "a". Nulls
  // don't count against numbers, and an empty list is numeric too.
  const isNumeric = values.every((value) => typeof value !== 'string')
  // Blanks are left out but the others keep their index, so [3, null, 5] gives points 0 and 2 with
  // a count of 3.
  const points = values
    .map((value, index) =>
      value === null ? '' : `<c:pt idx="${index}"><c:v>${escapeXml10Text(String(value))}</c:v></c:pt>`,
    )
    .join('')
  const kind = isNumeric ? 'num' : 'str'
  const format = isNumeric ? '<c:formatCode>General</c:formatCode>' : ''
  return (
    `<c:${kind}Ref><c:f>${escapeXml10Text(formula)}</c:f><c:${kind}Cache>${format}` +
    `<c:ptCount val="${values.length}"/>${points}</c:${kind}Cache></c:${kind}Ref>`
  )
}

/** Numbers that no cells hold. */
export const literalNumbers = (values: readonly (number | null)[]) =>
  `<c:numLit><c:formatCode>General</c:formatCode><c:ptCount val="${values.length}"/>` +
  `${values.map((value, index) => `<c:pt idx="${index}"><c:v>${value ?? 1}</c:v></c:pt>`).join('')}</c:numLit>`

const HEX = /^#?([\da-f]{6})$/i

/**
 * Takes six hex digits, with or without "#", and rgb() or rgba() with plain numbers. Anything
 * else, such as a colour name, becomes black. For example, rgba(255, 0, 0, 0.5) gives FF0000 with
 * an alpha of 50000.
 */
export function colorMarkup(color: string): string {
  const digits = HEX.exec(color)?.[1]
  if (digits) return `<a:srgbClr val="${digits.toUpperCase()}"/>`
  const match = /^rgba?\(([\d.]+)[, ]+([\d.]+)[, ]+([\d.]+)(?:[, ]+([\d.]+))?\)$/.exec(color)
  if (!match) return '<a:srgbClr val="000000"/>'
  const hex = match
    .slice(1, 4)
    .map((channel) => Math.round(Number(channel)).toString(16).padStart(2, '0'))
    .join('')
    .toUpperCase()
  const alpha = match[4] === undefined ? 1 : Number(match[4])
  return alpha < 1
    ? `<a:srgbClr val="${hex}"><a:alpha val="${Math.round(alpha * 100_000)}"/></a:srgbClr>`
    : `<a:srgbClr val="${hex}"/>`
}

/**
 * Undefined writes no fill, leaving the choice to the reading program, while "none" explicitly
 * writes an empty one. Accents count from 1 here but from 0 in accentMarkup, so "accent1" passes
 * 0.
 */
export const solidFill = (color: string | undefined): string =>
  color === undefined
    ? ''
    : color === 'none'
      ? '<a:noFill/>'
      : color.startsWith('accent')
        ? `<a:solidFill>${accentMarkup(Number(color.slice('accent'.length)) - 1)}</a:solidFill>`
        : `<a:solidFill>${colorMarkup(color)}</a:solidFill>`

/** Widths of chart lines count four to the point. */
export function lineMarkup({ color, width, dash }: RenderLine): string {
  // A point is 12,700 units of the format. A width of 9 is 2.25 points and gives 28575.
  const size = width === undefined ? '' : ` w="${Math.round((width / 4) * 12_700)}"`
  return `<a:ln${size} cap="rnd">${solidFill(color)}${dash && dash !== 'solid' ? `<a:prstDash val="${dash}"/>` : ''}<a:round/></a:ln>`
}

const TRENDLINES: Readonly<Record<string, string>> = {
  exponential: 'exp',
  linear: 'linear',
  logarithmic: 'log',
  movingAverage: 'movingAvg',
  polynomial: 'poly',
  power: 'power',
}

/**
 * Order is written only for polynomials and period only for moving averages, both 2 by default. A
 * type that TRENDLINES doesn't list becomes linear.
 */
export const trendlineMarkup = ({
  type = 'linear',
  order,
  period,
  displayEquation,
  displayRSquared,
}: RenderTrendline) =>
  `<c:trendline>${val('trendlineType', TRENDLINES[type] ?? 'linear')}` +
  `${type === 'polynomial' ? val('order', order ?? 2) : ''}${type === 'movingAverage' ? val('period', period ?? 2) : ''}` +
  `${val('dispRSqr', displayRSquared ?? false)}${val('dispEq', displayEquation ?? false)}</c:trendline>`

export function errorBarsMarkup(
  { type = 'both', valueType = 'fixedVal', value }: NonNullable<RenderSeries['errorBars']>[number],
  kind: ChartKind,
): string {
  // Only kinds with two value axes could have bars in either direction, so only they name one.
  const direction = kind.axes === 'values' ? val('errDir', 'y') : ''
  // A standard error is computed from the data and takes no amount. The other types get 1 when
  // none is given.
  const amount = valueType === 'stdErr' ? '' : val('val', value ?? 1)
  return `<c:errBars>${direction}${val('errBarType', type)}${val('errValType', valueType)}${val('noEndCap', false)}${amount}</c:errBars>`
}

/**
 * The marks that points of a series have, for kinds that have some: its own, else the usual ones. Of prices only the
 * closing ones are marked.
 */
export function markerMarkup({ element }: ChartKind, fill: string, isLast: boolean, own?: RenderMarker): string {
  const looks: Readonly<Record<string, string>> = {
    lineChart: '<c:symbol val="none"/>',
    stockChart: isLast
      ? `<c:symbol val="dash"/><c:size val="8"/><c:spPr>${fill}<a:ln w="19050">${fill}</a:ln></c:spPr>`
      : '<c:symbol val="none"/>',
    scatterChart: `<c:symbol val="circle"/><c:size val="6"/><c:spPr>${fill}</c:spPr>`,
  }
  const look = looks[element]
  // A marker of the series' own is ignored for kinds that have no marks, such as bars. Radar
  // charts have no usual mark here but still accept one.
  if (own && (look || element === 'radarChart')) {
    const { symbol = 'circle', size, color } = own
    // Sizes are scaled by 4 and kept within the 2 to 72 that the format allows: 5 gives 20, and 20
    // gives 72 instead of 80.
    const points = size === undefined ? undefined : Math.min(72, Math.max(2, Math.round(size * 4)))
    const paint = color === undefined ? fill : solidFill(color)
    return `<c:marker>${val('symbol', symbol)}${val('size', points)}<c:spPr>${paint}</c:spPr></c:marker>`
  }
  return look ? `<c:marker>${look}</c:marker>` : ''
}

export function seriesMarkup(series: NewChartSeries, index: number, kind: ChartKind, isLast = false): string {
  const isPoints = kind.axes === 'values'
  const isBubble = kind.element === 'bubbleChart'
  const color = series.color ?? `accent${index + 1}`
  // A bubble series takes two columns, values and then sizes, so series 0 and 1 start at columns 2
  // and 4. Other kinds take one each: 2, 3 and so on. Column 1 stays free for what the series
  // share.
  const at = isBubble ? 2 + index * 2 : index + 2
  const { values, name = `Series ${index + 1}`, sources } = series
  const looks = {
    line: lineMarkup({
      ...series.line,
      color: series.lineColor ?? series.line?.color ?? color,
      width: series.line?.width ?? 9,
    }),
    fill: solidFill(color),
    points: '<a:ln w="19050"><a:noFill/></a:ln>',
    // Each slice has a colour of its own.
    slices: '',
  }
  // An empty look, as for slices, stays an empty string, so no hollow element is written.
  const look = looks[kind.look] && `<c:spPr>${looks[kind.look]}</c:spPr>`
  const points = (series.dataPoints ?? []).flatMap((point) =>
    point.color
      ? `<c:dPt>${val('idx', point.index)}${val('bubble3D', false)}<c:spPr>${solidFill(point.color)}</c:spPr></c:dPt>`
      : [],
  )
  // Points without x values are numbered from 1.
  const across: readonly Value[] = isPoints
    ? (series.xValues ?? values.map((_, place) => place + 1))
    : (series.categories ?? [])
  // Series without cells of their own get columns in a workbook that is made for them.
  const cellsOf = (own: string | undefined, range: CellRange, list: readonly Value[]) =>
    sources === undefined ? cachedCells(range, list) : own === undefined ? '' : cachedCells(own, list)
  // With no sources and nothing to list, the element is left out rather than pointing at an empty
  // range. With sources, only a formula for these cells brings it in, even if the list is empty.
  const labels =
    across.length > 0 || sources
      ? cellsOf(isPoints ? sources?.xValues : sources?.categories, column(1, 2, across.length), across)
      : ''
  const [x, y] = isPoints ? ['xVal', 'yVal'] : ['cat', 'val']
  const sizes = series.bubbleSizes ?? values.map(() => 1)
  // Bubbles can't do without sizes. If the sources name no cells for them, the numbers are written
  // into the chart itself, with 1 for each blank.
  const bubbles = !isBubble
    ? ''
    : cellsOf(sources?.bubbleSizes, column(at + 1, 2, sizes.length), sizes) || literalNumbers(sizes)
  // A name without a cell is written as plain text.
  const title = cellsOf(sources?.name, column(at, 1, 1), [name]) || `<c:v>${escapeXml10Text(name)}</c:v>`
  return (
    `<c:ser>${val('idx', index)}${val('order', index)}<c:tx>${title}</c:tx>${look}` +
    `${kind.element === 'barChart' || isBubble ? val('invertIfNegative', false) : ''}` +
    `${markerMarkup(kind, solidFill(color), isLast, series.marker)}${points.join('')}` +
    `${(series.trendlines ?? []).map(trendlineMarkup).join('')}` +
    `${(series.errorBars ?? []).map((bars) => errorBarsMarkup(bars, kind)).join('')}${labels && `<c:${x}>${labels}</c:${x}>`}` +
    `<c:${y}>${cellsOf(sources?.values, column(at, 2, values.length), values)}</c:${y}>` +
    `${bubbles && `<c:bubbleSize>${bubbles}</c:bubbleSize>`}` +
    `${canBeSmooth(kind) ? val('smooth', series.smooth ?? false) : ''}</c:ser>`
  )
}

/** Programs round the lines of these kinds unless the file says otherwise. */
export const canBeSmooth = ({ element }: ChartKind): boolean => element === 'lineChart' || element === 'scatterChart'

/**
 * Each line of the text becomes a paragraph of its own.
 */
export const titleMarkup = (text: string): string =>
  '<c:title><c:tx><c:rich><a:bodyPr/><a:lstStyle/>' +
  text
    .split('\n')
    .map((line) => `<a:p><a:r><a:rPr lang="en-US"/><a:t>${escapeXml10Text(line)}</a:t></a:r></a:p>`)
    .join('') +
  '</c:rich></c:tx><c:overlay val="0"/></c:title>'

/**
 * The numbers only have to differ from each other and be the same in the plot and in the axes.
 */
const [ACROSS, UP] = [111_111_111, 222_222_222]

/** Faint on light and on dark grounds. */
const FAINT_FILL = '<a:solidFill><a:schemeClr val="tx1"><a:alpha val="15000"/></a:schemeClr></a:solidFill>'
export const GRIDLINES = `<c:majorGridlines><c:spPr><a:ln w="9525">${FAINT_FILL}</a:ln></c:spPr></c:majorGridlines>`

function axisMarkup(
  name: string,
  id: number,
  other: number,
  position: string,
  axis: RenderAxis,
  /** Whether points stand on the ticks, not between them. */
  isOnTicks = false,
): string {
  const { min, max, majorUnit, numberFormat, numberFormatSourceLinked, title, majorGridlines, visible } = axis
  const { orientation = 'minMax', crosses = 'autoZero', logBase, tickLabelPosition } = axis
  const format = attributeText(numberFormat ?? 'General')
  // A number format that is given counts only if it isn't linked to the cells, so the link is on
  // just when no format is given or the chart asks for it.
  const isLinked = numberFormat === undefined || numberFormatSourceLinked === true
  // Below the plot, as they are drawn: beside the axis, other programs write names across the columns of negative values.
  const usual = name === 'catAx' && crosses === 'autoZero' ? 'low' : 'nextTo'
  // Of the positions that a chart can give, only "none" has an effect here.
  const labels = tickLabelPosition === 'none' ? 'none' : usual
  return (
    `<c:${name}>${val('axId', id)}<c:scaling>${val('logBase', logBase)}${val('orientation', orientation)}${val('max', max)}${val('min', min)}</c:scaling>` +
    `${val('delete', visible === false)}${val('axPos', position)}${majorGridlines ? GRIDLINES : ''}${title ? titleMarkup(title) : ''}` +
    `<c:numFmt formatCode="${format}" sourceLinked="${isLinked ? 1 : 0}"/>` +
    `${val('majorTickMark', 'none')}${val('minorTickMark', 'none')}${val('tickLblPos', labels)}${val('crossAx', other)}` +
    `${val('crosses', crosses)}${name === 'valAx' ? val('crossBetween', isOnTicks ? 'midCat' : 'between') + val('majorUnit', majorUnit) : ''}</c:${name}>`
  )
}

const DEPTH = 333_333_330

export function axesMarkup(
  { axes, family, says }: ChartKind,
  { axes: given, barDirection = says?.barDirection }: NewChart,
): string {
  if (axes === 'none') return ''
  // Lying bars swap the sides: categories go to the left and values to the bottom.
  const isLying = barDirection === 'bar'
  const across = given?.category ?? given?.date
  // In files each axis says at which end of the other one it stands.
  const crosses = given?.value?.crosses
  // The crossings are exchanged on purpose: a value axis that crosses at "max" has this written in
  // the element of the category axis, and the other way round. They come after the spreads so that
  // they replace an axis's own setting.
  return (
    axisMarkup(axes === 'values' ? 'valAx' : 'catAx', ACROSS, UP, isLying ? 'l' : 'b', { ...across, crosses }) +
    axisMarkup(
      'valAx',
      UP,
      ACROSS,
      isLying ? 'b' : 'l',
      { majorGridlines: true, ...given?.value, crosses: across?.crosses },
      axes === 'values' || family === 'area',
    ) +
    (axes === 'depth' ? axisMarkup('serAx', DEPTH, ACROSS, 'b', { visible: false }) : '')
  )
}

/**
 * These must name the same axes as axesMarkup writes, or the plot would refer to an axis that
 * isn't there.
 */
export const axisIds = ({ axes }: ChartKind): string =>
  axes === 'none' ? '' : val('axId', ACROSS) + val('axId', UP) + (axes === 'depth' ? val('axId', DEPTH) : '')

/**
 * Pies are tilted more and not turned, and they have no axes to keep at right angles.
 */
export const view3DMarkup = (kind: ChartKind): string =>
  is3DChart(kind.element)
    ? `<c:view3D>${val('rotX', kind.family === 'pie' ? 30 : 15)}${val('rotY', kind.family === 'pie' ? 0 : 20)}${val('rAngAx', kind.family !== 'pie')}</c:view3D>`
    : ''

/**
 * The whole part of a chart, with letters of that many points. A chart with a workbook of its own has relationship rId1
 * to it.
 */
export function newChartMarkup(
  chart: NewChart,
  points = 10,
  hasOwnWorkbook = chart.series.every(({ sources }) => sources === undefined),
): string {
  const kind = madeKind(chart.type, chart)
  const series = chart.series
    .map((one, index) => seriesMarkup(one, index, kind, index === chart.series.length - 1))
    .join('')
  const { title, legend, dataLabels, plotFill, chartFill, chartLine } = chart
  // A legend without a visible setting is shown.
  const legendMarkup =
    legend && legend.visible !== false
      ? `<c:legend>${val('legendPos', legend.position ?? 'b')}${val('overlay', legend.overlay ?? false)}</c:legend>`
      : ''
  // Programs draw a frame unless the file says otherwise.
  const frame = chartLine?.color && chartLine.color !== 'none' ? lineMarkup(chartLine) : '<a:ln><a:noFill/></a:ln>'
  // Data labels join the series text so that they follow the last series inside the plot. Without
  // a title the automatic one is switched off, since programs may otherwise show the name of a
  // single series. Text size is in hundredths of a point, so 10 gives 1000.
  return (
    '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n' +
    `<c:chartSpace${declaredPrefixes('c a r')}><c:roundedCorners val="0"/>${val('style', chart.style)}<c:chart>` +
    `${title === undefined ? '' : titleMarkup(title)}${val('autoTitleDeleted', title === undefined)}${view3DMarkup(kind)}` +
    `<c:plotArea><c:layout/>${plotMarkup(kind, chart, series + (dataLabels ? labelsMarkup(dataLabels, kind, chart.grouping) : ''))}` +
    `${axesMarkup(kind, chart)}${plotFill ? `<c:spPr>${solidFill(plotFill)}</c:spPr>` : ''}</c:plotArea>${legendMarkup}` +
    `<c:plotVisOnly val="1"/>${val('dispBlanksAs', chart.displayBlanksAs ?? 'gap')}</c:chart><c:spPr>${chartFill ? solidFill(chartFill) : ''}${frame}</c:spPr>` +
    `<c:txPr><a:bodyPr/><a:lstStyle/><a:p><a:pPr><a:defRPr sz="${points * 100}"/></a:pPr><a:endParaRPr lang="en-US"/></a:p></c:txPr>` +
    `${hasOwnWorkbook ? '<c:externalData r:id="rId1"><c:autoUpdate val="0"/></c:externalData>' : ''}</c:chartSpace>`
  )
}

function labelsMarkup(
  { position, ...shown }: NonNullable<NewChart['dataLabels']>,
  kind: ChartKind,
  grouping: string | undefined,
): string {
  if (kind.family === 'surface') return ''
  // Which positions are allowed depends on kind and grouping. One that isn't allowed is replaced
  // by the usual position of the kind, as programs may reject the file otherwise.
  const canStand = position !== undefined && labelPositionsOf(kind, grouping).includes(position)
  return (
    `<c:dLbls>${val('dLblPos', canStand ? position : kind.usualLabelPosition)}${val('showLegendKey', shown.showLegendKey ?? false)}` +
    `${val('showVal', shown.showValue ?? false)}${val('showCatName', shown.showCategoryName ?? false)}` +
    `${val('showSerName', shown.showSeriesName ?? false)}${val('showPercent', shown.showPercent ?? false)}` +
    `${val('showBubbleSize', shown.showBubbleSize ?? false)}</c:dLbls>`
  )
}
