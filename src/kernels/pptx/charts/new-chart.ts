/*
 * Writes the DrawingML of a new chart part, and the table of cells for the workbook behind it.
 * newChartMarkup picks a ChartKind by type, lets seriesMarkup write each series with its cached
 * values, and adds axes, title and legend. The formulas in seriesMarkup and the rows from
 * chartSheet share one layout: column 1 for categories or x values, names in row 1, values from
 * row 2. A change to that layout has to be made in both. Elements are joined in the order that the
 * chart schema prescribes, so pieces can't be moved freely.
 */
import type { RenderChart, RenderLine, RenderSeries } from '@/graphics/charts'
import { escapeXml10Attribute, escapeXml10Text } from '@/ooxml'
import { type CellRange, formulaOf } from '../../docx/charts/workbook'

type Value = string | number | null

/** Kinds that can be made, with what stands before and behind their series. */
interface ChartKind {
  readonly before: (chart: RenderChart) => string
  readonly after?: (chart: RenderChart) => string
  /**
   * 'category' gives a category axis and a value axis, 'values' gives two value axes, and 'none'
   * writes neither axes nor their ids.
   */
  readonly axes: 'category' | 'values' | 'none'
  /** Whether a series is a line, a filled shape or a row of points. */
  readonly look: 'line' | 'fill' | 'points' | 'slices'
}

/**
 * An undefined value leaves the element out, so that optional settings can be passed straight on.
 * Booleans become 1 or 0.
 */
const val = (name: string, value: string | number | boolean | undefined): string =>
  value === undefined
    ? ''
    : `<c:${name} val="${typeof value === 'boolean' ? (value ? 1 : 0) : escapeXml10Attribute(String(value))}"/>`

const bars = ({ barDirection = 'col', grouping = 'clustered', varyColors = false }: RenderChart) =>
  val('barDir', barDirection) + val('grouping', grouping) + val('varyColors', varyColors)
const grouped = ({ grouping = 'standard', varyColors = false }: RenderChart) =>
  val('grouping', grouping) + val('varyColors', varyColors)

export const CHART_KINDS: Readonly<Record<string, ChartKind>> = {
  barChart: {
    before: bars,
    // Stacked bars need an overlap of 100 to stand on one another rather than side by side;
    // clustered ones leave the element out. An overlap given by the chart wins, 0 included.
    after: ({ gapWidth = 150, overlap, grouping = 'clustered' }) =>
      val('gapWidth', gapWidth) + val('overlap', overlap ?? (grouping === 'clustered' ? undefined : 100)),
    axes: 'category',
    look: 'fill',
  },
  lineChart: { before: grouped, after: () => val('marker', true), axes: 'category', look: 'line' },
  areaChart: { before: grouped, axes: 'category', look: 'fill' },
  pieChart: {
    before: () => val('varyColors', true),
    after: ({ firstSliceAngle = 0 }) => val('firstSliceAng', firstSliceAngle),
    axes: 'none',
    look: 'slices',
  },
  doughnutChart: {
    before: () => val('varyColors', true),
    after: ({ firstSliceAngle = 0, holeSize = 60 }) =>
      val('firstSliceAng', firstSliceAngle) + val('holeSize', holeSize),
    axes: 'none',
    look: 'slices',
  },
  scatterChart: {
    before: ({ scatterStyle = 'lineMarker' }) => val('scatterStyle', scatterStyle) + val('varyColors', false),
    axes: 'values',
    look: 'points',
  },
  bubbleChart: {
    before: () => val('varyColors', false),
    after: ({ bubbleScale = 100 }) => val('bubbleScale', bubbleScale) + val('showNegBubbles', false),
    axes: 'values',
    look: 'fill',
  },
  radarChart: {
    before: ({ radarStyle = 'marker' }) => val('radarStyle', radarStyle) + val('varyColors', false),
    axes: 'category',
    look: 'line',
  },
}

/**
 * Cells run downwards from the given row: column(2, 2, 3) means three cells in the second column,
 * starting under the heading.
 */
const column = (number: number, row: number, count: number): CellRange => ({
  sheet: 'Sheet1',
  column: number,
  row,
  count,
  isAcross: false,
})

/** Values with the cells of the workbook that they stand in. */
export function cachedCells(range: CellRange, values: readonly Value[]): string {
  // One string among the values makes the whole range a string cache. Nulls don't count as
  // strings, so an empty or all-null list is numeric.
  const isNumeric = values.every((value) => typeof value !== 'string')
  // A gap writes no point but still counts in ptCount: [3, null, 5] gives idx 0 and 2 with a count
  // of 3.
  const points = values
    .map((value, index) =>
      value === null ? '' : `<c:pt idx="${index}"><c:v>${escapeXml10Text(String(value))}</c:v></c:pt>`,
    )
    .join('')
  const kind = isNumeric ? 'num' : 'str'
  const format = isNumeric ? '<c:formatCode>General</c:formatCode>' : ''
  return (
    `<c:${kind}Ref><c:f>${escapeXml10Text(formulaOf(range))}</c:f><c:${kind}Cache>${format}` +
    `<c:ptCount val="${values.length}"/>${points}</c:${kind}Cache></c:${kind}Ref>`
  )
}

/** The columns of the sheet behind a chart: categories or places across first, then each series. */
export function chartSheet(chart: Pick<RenderChart, 'series' | 'type'>): Value[][] {
  // The first series alone supplies the shared first column; for scatter and bubble charts its
  // xValues come before its categories.
  const [first] = chart.series
  const isPoints = CHART_KINDS[chart.type ?? '']?.axes === 'values'
  const across: readonly Value[] = (isPoints && first?.xValues) || first?.categories || []
  const columns: (readonly Value[])[] = [['', ...across]]
  for (const [index, one] of chart.series.entries()) {
    columns.push([one.name ?? `Series ${index + 1}`, ...one.values])
    // A bubble series takes two columns, values and then sizes, and seriesMarkup counts its
    // columns the same way.
    if (chart.type === 'bubbleChart') columns.push(['Size', ...(one.bubbleSizes ?? one.values.map(() => 1))])
  }
  // Shorter columns are padded with null up to the longest, and the result is turned into rows:
  // categories A, B and a series Sales of 3, 4 give ['', 'Sales'], ['A', 3], ['B', 4].
  const length = Math.max(...columns.map((one) => one.length))
  return Array.from({ length }, (_, row) => columns.map((one) => one[row] ?? null))
}

const HEX = /^#?([\da-f]{6})$/i

/**
 * Six hex digits are taken with or without #. An rgba(255, 128, 0, 0.5) becomes FF8000 with an
 * alpha of 50000, as DrawingML counts in thousandths of a percent. Text in neither form becomes
 * black.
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
 * Undefined writes nothing and so leaves the fill open, while 'none' states that there is no fill.
 * Names starting with accent go out as scheme colours, so they follow the theme.
 */
export const solidFill = (color: string | undefined): string =>
  color === undefined
    ? ''
    : color === 'none'
      ? '<a:noFill/>'
      : color.startsWith('accent')
        ? `<a:solidFill><a:schemeClr val="${color}"/></a:solidFill>`
        : `<a:solidFill>${colorMarkup(color)}</a:solidFill>`

/** Widths of chart lines count four to the point. */
export function lineMarkup({ color, width, dash }: RenderLine): string {
  // A point has 12,700 EMU, so a width of 9 is 2.25 points and gives 28575.
  const size = width === undefined ? '' : ` w="${Math.round((width / 4) * 12_700)}"`
  return `<a:ln${size} cap="rnd">${solidFill(color)}${dash && dash !== 'solid' ? `<a:prstDash val="${dash}"/>` : ''}<a:round/></a:ln>`
}

export function seriesMarkup(series: RenderSeries, index: number, type: string): string {
  const kind = CHART_KINDS[type] ?? CHART_KINDS.barChart!
  const isPoints = kind.axes === 'values'
  const isBubble = type === 'bubbleChart'
  // The six accent colours go round: the series at index 6 gets accent1 again.
  const color = series.color ?? `accent${(index % 6) + 1}`
  // Column 1 is taken by the categories or x values. Bubble series at index 0 and 1 therefore
  // stand in columns 2 and 4, with their sizes in 3 and 5; series of other kinds stand in 2 and 3.
  const at = isBubble ? 2 + index * 2 : index + 2
  const { values, name = `Series ${index + 1}` } = series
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
  const look = looks[kind.look] && `<c:spPr>${looks[kind.look]}</c:spPr>`
  // The lineChart kind switches markers on for the whole chart, so a series without one has to
  // switch them off itself.
  const marker = type === 'lineChart' && !series.marker ? '<c:marker><c:symbol val="none"/></c:marker>' : ''
  // Points without x values are placed at 1, 2, 3 and so on. A series of another kind without
  // categories gets no cat element.
  const across: readonly Value[] = isPoints
    ? (series.xValues ?? values.map((_, at_) => at_ + 1))
    : (series.categories ?? [])
  const labels = across.length > 0 ? cachedCells(column(1, 2, across.length), across) : ''
  const [x, y] = isPoints ? ['xVal', 'yVal'] : ['cat', 'val']
  const sizes = series.bubbleSizes ?? values.map(() => 1)
  return (
    `<c:ser>${val('idx', index)}${val('order', index)}<c:tx>${cachedCells(column(at, 1, 1), [name])}</c:tx>${look}` +
    `${type === 'barChart' || isBubble ? val('invertIfNegative', false) : ''}${marker}${labels && `<c:${x}>${labels}</c:${x}>`}` +
    `<c:${y}>${cachedCells(column(at, 2, values.length), values)}</c:${y}>` +
    `${isBubble ? `<c:bubbleSize>${cachedCells(column(at + 1, 2, sizes.length), sizes)}</c:bubbleSize>` : ''}` +
    `${type === 'lineChart' || type === 'scatterChart' ? val('smooth', series.smooth ?? false) : ''}</c:ser>`
  )
}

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
 * axisIds and axesMarkup both use these two, since the ids named in the chart type must match
 * those of the axes.
 */
const [ACROSS, UP] = [111_111_111, 222_222_222]

/**
 * The parameter other is the id of the crossing axis; the two axes of a chart name each other this
 * way.
 */
function axisMarkup(name: string, id: number, other: number, position: string, hasLines: boolean): string {
  return (
    `<c:${name}>${val('axId', id)}<c:scaling><c:orientation val="minMax"/></c:scaling>${val('delete', false)}` +
    `${val('axPos', position)}${hasLines ? '<c:majorGridlines><c:spPr><a:ln w="9525"><a:solidFill><a:schemeClr val="tx1"><a:lumMod val="15000"/><a:lumOff val="85000"/></a:schemeClr></a:solidFill></a:ln></c:spPr></c:majorGridlines>' : ''}` +
    '<c:numFmt formatCode="General" sourceLinked="1"/>' +
    `${val('majorTickMark', 'none')}${val('minorTickMark', 'none')}${val('tickLblPos', 'nextTo')}${val('crossAx', other)}` +
    `${val('crosses', 'autoZero')}${name === 'valAx' ? val('crossBetween', position === 'b' ? 'midCat' : 'between') : ''}</c:${name}>`
  )
}

export function axesMarkup({ axes }: ChartKind, barDirection: string | undefined): string {
  if (axes === 'none') return ''
  // Bars that lie swap the sides: categories go to the left and values to the bottom.
  const isLying = barDirection === 'bar'
  return (
    axisMarkup(axes === 'values' ? 'valAx' : 'catAx', ACROSS, UP, isLying ? 'l' : 'b', false) +
    axisMarkup('valAx', UP, ACROSS, isLying ? 'b' : 'l', true)
  )
}

export const axisIds = ({ axes }: ChartKind): string => (axes === 'none' ? '' : val('axId', ACROSS) + val('axId', UP))

/** The whole part of a chart. Its workbook comes with saving, as relationship rId1. */
export function newChartMarkup(chart: RenderChart): string {
  // Unknown or absent types become bar charts at this point, so that element name, kind and series
  // markup agree.
  const type = CHART_KINDS[chart.type ?? ''] ? chart.type! : 'barChart'
  const kind = CHART_KINDS[type]!
  const series = chart.series.map((one, index) => seriesMarkup(one, index, type)).join('')
  const { title, legend } = chart
  const legendMarkup =
    legend && legend.visible !== false
      ? `<c:legend>${val('legendPos', legend.position ?? 'b')}${val('overlay', legend.overlay ?? false)}</c:legend>`
      : ''
  // Without a title autoTitleDeleted is 1, as PowerPoint could otherwise show the name of a single
  // series as the title.
  return (
    '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n' +
    '<c:chartSpace xmlns:c="http://schemas.openxmlformats.org/drawingml/2006/chart" ' +
    'xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" ' +
    'xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"><c:roundedCorners val="0"/><c:chart>' +
    `${title === undefined ? '' : titleMarkup(title)}${val('autoTitleDeleted', title === undefined)}<c:plotArea><c:layout/>` +
    `<c:${type}>${kind.before(chart)}${series}${kind.after?.(chart) ?? ''}${axisIds(kind)}</c:${type}>` +
    `${axesMarkup(kind, chart.barDirection)}</c:plotArea>${legendMarkup}` +
    '<c:plotVisOnly val="1"/><c:dispBlanksAs val="gap"/></c:chart>' +
    '<c:txPr><a:bodyPr/><a:lstStyle/><a:p><a:pPr><a:defRPr sz="1200"/></a:pPr><a:endParaRPr lang="en-US"/></a:p></c:txPr>' +
    '<c:externalData r:id="rId1"><c:autoUpdate val="0"/></c:externalData></c:chartSpace>'
  )
}
