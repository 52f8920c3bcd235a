/*
 * Measures how much room titles, axis labels and legends need around a chart's plot, and writes a
 * chart's settings on its SVG element as facts. It also draws the plot's background, the data
 * table and the box that stands in for a chart that can't be drawn. Apart from the title band,
 * which is in pixels, measures are in units of a view box 60 high, where text sizes in points are
 * divided by 4 and scaled. The measuring helpers come together in the plot insets, where the left
 * side is settled first because the right side and the names below depend on it. The data table
 * reads its text style back from the facts on the SVG, so these have to be written before it is
 * drawn.
 */
import { chartFamily } from '../kinds'
import {
  isHorizontalBarChart,
  type RenderAxis,
  type RenderChart,
  type RenderLayout,
  type RenderLine,
  type RenderPrint,
  type RenderSeries,
} from '../model/render-chart'
import { formatChartAxisValue, formatChartCategoryAxisValue, formatChartValue } from '../value-formats'
import { scatterAxes } from './axes'
import { standsBetween } from './category-bands'
import { fitCategoryNames } from './category-names'
import {
  applyChartSvgTextStyle,
  chartCategoriesOf,
  chartDataLabelPosition,
  chartDataLabelText,
  chartTextStyleFromDataset,
  LARGEST_LEGEND,
  LARGEST_TEXT,
  mergeChartDataLabels,
  textStyleFacts,
} from './label-texts'
import { legendNames, roomOfRows, USUAL_LEGEND } from './legend'
import { applyChartLineStyle, chartSeriesFillColor } from './series-styles'
import { appendSvg, type ChartBox, type ChartContext, clamped, classes, rounded, setAttributes, setFacts } from './svg'
import { textWidth, truncateChartText, widestOf } from './text-width'
import { LETTERS } from './markers-and-labels'
import { chartTitleLines, sideTitleLines, titleLetters } from './title-lines'
import {
  chartDisplayUnits,
  chartSeriesScales,
  chartTickValues,
  isFiniteValue,
  normalizePercentStackedAxis,
} from './value-scale'

/** Points, where the file doesn't say how large a title is. */
const TITLE_SIZE = 14

/** Pixels: how large a chart's title is, and what it takes above a chart of that width. */
export function titleBand(
  { title = '', titleStyle }: RenderChart,
  width = Infinity,
): { fontSize: number; line: number; height: number } {
  // Points become pixels at 4/3, so the usual 14 points are about 18.7 pixels. One line then takes
  // 28 pixels, while two lines stand closer at 22 each and take 44.
  const fontSize = ((titleStyle?.fontSize ?? TITLE_SIZE) * 4) / 3
  // An empty title still counts as one line, so the band never has a height of 0 because of it.
  // With the default width of Infinity no line is too wide.
  const shown = Math.max(
    1,
    chartTitleLines(title, 0.95 * width, (letter) => textWidth(letter, fontSize, titleStyle)).length,
  )
  const line = Math.round(fontSize * (shown > 1 ? 1.2 : 1.5))
  return { fontSize, line, height: shown * line }
}

/** Charts are as wide as their element; a table under one has one shape. */
export function chartViewBoxSize(
  { chart, width = 0, height = 0 }: { chart?: RenderChart; width?: number; height?: number },
  reservesBand: boolean,
): { width: number; height: number } {
  // The data table is drawn at fixed places between 10 and 94 across, which fit only a box of 100
  // by 60. A size that is missing or 0 gives no shape to follow and ends here too.
  if (!chart || chart.dataTable || !width || !height) return { width: 100, height: 60 }
  // The title's band comes off the height before the shape is taken, and at least 1 pixel is left
  // so that the division holds. A chart of 800 by 400 with a band of 28 gets 60 * 800 / 372, about
  // 129 wide.
  const room = Math.max(1, height - (reservesBand && chart ? titleBand(chart, width).height : 0))
  return { width: rounded(clamped((60 * width) / room, 72, 180)), height: 60 }
}

/**
 * A size of 10 points gives 2.5 at a scale of 1, before the cap. Without a size the result is 2.2
 * whatever the scale.
 */
const labelSize = (axis: Pick<RenderAxis, 'textStyle'> | undefined, textScale: number): number =>
  axis?.textStyle?.fontSize ? Math.min(LARGEST_TEXT, (axis.textStyle.fontSize / 4) * textScale) : 2.2

/** What the longest label of the value axis needs beside the plot. */
export function estimateValueAxisLabelWidth(chart: RenderChart, textScale = 1): number | undefined {
  const axis = chart.axes?.value
  const isBeside = axis && axis.visible !== false && axis.tickLabelPosition !== 'none' && axis.position !== 'r'
  if (!isBeside || chart.barDirection === 'bar') return undefined
  // Starting from undefined rather than 0 tells a chart without any finite value from one whose
  // values are all 0. The first gets no estimate, the second gets room for its label.
  const largest = chart.series
    .flatMap(({ values }) => values.filter(isFiniteValue))
    .reduce<number | undefined>((most, value) => Math.max(most ?? 0, Math.abs(value)), undefined)
  if (largest === undefined) return undefined
  // The label is measured as it is shown, after the display unit: with a factor of 1000, a value
  // of 5000 needs room for 5 only.
  const label = formatChartAxisValue(largest / chartDisplayUnits(axis.displayUnits).factor, axis.numberFormat)
  return 1.1 * textWidth(label, labelSize(axis, textScale), axis.textStyle) + 2.5
}

export function applyChartLayoutDataset(svg: Element, part: 'plot' | 'legend', layout: RenderLayout | undefined): void {
  if (!layout) return
  // The stem keeps the two parts apart on the same element, as in plotLayoutX and legendLayoutX.
  const stem = `${part}Layout`
  setFacts(svg, {
    [`${stem}Target`]: layout.target,
    [`${stem}XMode`]: layout.xMode,
    [`${stem}YMode`]: layout.yMode,
    [`${stem}WidthMode`]: layout.widthMode,
    [`${stem}HeightMode`]: layout.heightMode,
    [`${stem}X`]: layout.x,
    [`${stem}Y`]: layout.y,
    [`${stem}Width`]: layout.width,
    [`${stem}Height`]: layout.height,
  })
}

export function applyChartAxisDataset(svg: Element, role: string, axis: RenderAxis | undefined): void {
  if (!axis) return
  const stem = `${role}Axis`
  // Gives the same three facts for the axis line and both kinds of gridlines. A line that is
  // missing still yields its three names, with undefined as their values.
  const line = (name: string, record: RenderLine | undefined) => ({
    [`${stem}${name}Color`]: record?.color,
    [`${stem}${name}Width`]: record?.width,
    [`${stem}${name}Dash`]: record?.dash,
  })
  setFacts(svg, {
    [`${stem}Id`]: axis.id,
    [`${stem}CrossAxisId`]: axis.crossAxisId,
    [`${stem}Position`]: axis.position,
    [`${stem}Orientation`]: axis.orientation,
    [`${stem}Visible`]: axis.visible,
    ...line('Line', axis.line),
    ...line('MajorGridline', axis.majorGridline),
    ...line('MinorGridline', axis.minorGridline),
    [`${stem}NumberFormat`]: axis.numberFormat,
    [`${stem}NumberFormatSourceLinked`]: axis.numberFormatSourceLinked,
    [`${stem}Crosses`]: axis.crosses,
    [`${stem}CrossesAt`]: axis.crossesAt,
    [`${stem}CrossBetween`]: axis.crossBetween,
    [`${stem}LogBase`]: axis.logBase,
    ...textStyleFacts(`${stem}Text`, axis.textStyle),
  })
}

export function applyChartAxisTickDataset(svg: Element, role: string, axis: RenderAxis | undefined): void {
  // Unlike the other axis facts, these are passed on even without an axis, each as undefined.
  const stem = `${role}Axis`
  setFacts(svg, {
    [`${stem}TickLabelPosition`]: axis?.tickLabelPosition,
    [`${stem}MajorTickMark`]: axis?.majorTickMark,
    [`${stem}MinorTickMark`]: axis?.minorTickMark,
    [`${stem}TickLabelSkip`]: axis?.tickLabelSkip,
    [`${stem}TickMarkSkip`]: axis?.tickMarkSkip,
  })
}

export function applyChartPrintDataset(svg: Element, print: RenderPrint | undefined): void {
  if (!print) return
  // Margins and header settings are nested, so they are taken out here and put back flat under
  // their own names; the rest of the page's settings are flat already.
  const { pageMargins = {}, headerFooter = {}, ...page } = print
  const facts = {
    ...page,
    ...Object.fromEntries(Object.entries(pageMargins).map(([side, value]) => [`margin-${side}`, value])),
    oddHeader: headerFooter.oddHeader,
    oddFooter: headerFooter.oddFooter,
    'header-footer-align-with-margins': headerFooter.alignWithMargins,
    'header-footer-different-odd-even': headerFooter.differentOddEven,
    'header-footer-different-first': headerFooter.differentFirst,
  }
  // Raises the first letter and each letter after a hyphen, and drops the hyphen. So margin-left
  // ends up as chartPrintMarginLeft, and oddHeader as chartPrintOddHeader.
  const camel = (name: string) => name.replaceAll(/(?:^|-)([a-z])/g, (_, letter: string) => letter.toUpperCase())
  setFacts(svg, Object.fromEntries(Object.entries(facts).map(([name, value]) => [`chartPrint${camel(name)}`, value])))
}

export function appendChartPlotArea(
  context: ChartContext,
  svg: Element,
  plot: ChartBox,
  fill: string | undefined,
  line: RenderLine | undefined,
  lineColor: string | undefined,
  prefix: string,
): void {
  // A line or a colour alone is enough for a rectangle. Its fill is then written as none, since
  // SVG would otherwise paint it black.
  if (!fill && !line && !lineColor) return
  const area = appendSvg(context, svg, 'rect', {
    class: classes(prefix, 'chart-plot-area'),
    ...plot,
    fill: fill ?? 'none',
  })
  if (line || lineColor) applyChartLineStyle(area, line, lineColor ?? '#8c959f', 0.45)
}

/** Stands in the place of a chart that can't be drawn, and says why. */
export function appendChartFallback(
  context: ChartContext,
  svg: Element,
  prefix: string,
  label: string,
  detail: string | undefined,
  reason: string,
  chartType?: string,
): void {
  setFacts(svg, { chartFallback: reason, chartFallbackType: chartType })
  const group = appendSvg(context, svg, 'g', {
    class: classes(prefix, 'chart-fallback'),
    'data-chart-fallback-reason': reason,
  })
  // Centred in a box of 100 by 60, which is why the texts are anchored at 50.
  const box = { x: 8, y: 14, width: 84, height: 32, rx: 2 }
  appendSvg(context, group, 'rect', { ...box, fill: '#f6f8fa', stroke: '#8c959f', 'stroke-dasharray': '2 1.5' })
  const text = (name: string, y: number, more: Record<string, string | number>, content: string) =>
    appendSvg(
      context,
      group,
      'text',
      { class: classes(prefix, name), x: 50, y, 'text-anchor': 'middle', ...more },
      content,
    )
  // With a detail below it the label moves up from 32 to 28, so that both lines fit into the
  // frame.
  text('chart-fallback-label', detail ? 28 : 32, { fill: '#24292f', 'font-size': 4.2, 'font-weight': 700 }, label)
  if (detail) {
    text('chart-fallback-detail', 37, { fill: '#57606a', 'font-size': 3.3 }, truncateChartText(detail, 34))
  }
}

export const appendEmptyChartFallback = (context: ChartContext, svg: Element, prefix: string, type?: string): void =>
  appendChartFallback(context, svg, prefix, 'No chart data', type ?? 'chart', 'empty', type)

/** How many categories and series a data table shows. */
const COLUMNS = 6
/**
 * What lies beyond these limits is summed up in one more row or column, so a table has at most 7
 * columns beside the names and 6 rows with its header.
 */
const ROWS = 4

export function appendChartDataTable(
  context: ChartContext,
  svg: Element,
  series: readonly RenderSeries[],
  table: RenderChart['dataTable'],
  prefix: string,
): void {
  const categories = chartCategoriesOf(series)
  if (!table || table.visible === false || series.length === 0 || categories.length === 0) return
  // With 9 categories and 6 series, 3 columns and 2 rows are hidden. That leaves 6 + 1 columns and
  // 4 + 1 + 1 rows, the additional ones being for the header and the marks of what is left out.
  // The column of names is not part of the count.
  const hiddenColumns = Math.max(0, categories.length - COLUMNS)
  const hiddenRows = Math.max(0, series.length - ROWS)
  const shownColumns = categories.length - hiddenColumns
  const shownRows = series.length - hiddenRows
  const columns = shownColumns + (hiddenColumns ? 1 : 0)
  const rows = shownRows + 1 + (hiddenRows ? 1 : 0)
  // Six rows would take 16.8 and are pressed into 12, so each is 2 high and the table begins at
  // 47. Row heights come from the clamped height, so the rows always fill the outline exactly.
  const height = clamped(rows * 2.8, 6.5, 12)
  const top = rounded(60 - height - 1)
  // Names take the strip from 10 to 32, and the other columns share the 62 units from there to 94.
  const columnWidth = 62 / columns
  const rowHeight = height / rows
  const { showHorizontalBorder = true, showVerticalBorder = true, showOutline = true, showKeys = false } = table
  const textStyle = chartTextStyleFromDataset(svg, 'dataTableText')
  const group = appendSvg(context, svg, 'g', {
    class: classes(prefix, 'chart-data-table'),
    'data-row-count': rows,
    'data-column-count': columns + 1,
    'data-total-category-count': categories.length,
    'data-displayed-category-count': shownColumns,
    'data-total-series-count': series.length,
    'data-displayed-series-count': shownRows,
    'data-truncated-categories': hiddenColumns || undefined,
    'data-truncated-series': hiddenRows || undefined,
    'data-show-horizontal-border': showHorizontalBorder,
    'data-show-vertical-border': showVerticalBorder,
    'data-show-outline': showOutline,
    'data-show-keys': showKeys,
  })
  if (showOutline) {
    appendSvg(context, group, 'rect', {
      class: classes(prefix, 'chart-data-table-outline'),
      x: 10,
      y: top,
      width: 84,
      height: rounded(height),
      fill: 'rgba(255,255,255,0.88)',
      stroke: '#8c959f',
      'stroke-width': 0.35,
    })
  }
  const border = (orientation: string, d: string) =>
    appendSvg(context, group, 'path', {
      class: classes(prefix, 'chart-data-table-border'),
      'data-border-orientation': orientation,
      d,
      fill: 'none',
      stroke: '#d0d7de',
      'stroke-width': 0.25,
    })
  // Starts at 1 because row 0 has the outline above it. The vertical lines start at 0, as their
  // first one parts the names from the values.
  for (let row = 1; showHorizontalBorder && row < rows; row++) {
    border('horizontal', `M10 ${rounded(top + row * rowHeight)}H94`)
  }
  for (let column = 0; showVerticalBorder && column < columns; column++) {
    border('vertical', `M${rounded(32 + column * columnWidth)} ${top}V${rounded(top + height)}`)
  }

  const baseline = (row: number) => top + (row + 0.68) * rowHeight
  // Column 0 holds names, set from the left and moved past the colour key when keys are shown.
  // Other columns are centred: the first of 7 has its middle at 32 + 0.5 * 8.86, about 36.4.
  const cell = (row: number, column: number, text: string, cut?: string) => {
    const isName = column === 0
    const x = isName ? (showKeys ? 14.4 : 11.2) : 32 + (column - 0.5) * columnWidth
    const element = appendSvg(context, group, 'text', {
      class: classes(prefix, 'chart-data-table-cell'),
      'data-row-index': row,
      'data-column-index': column,
      'data-truncated': cut,
      x: rounded(x),
      y: rounded(baseline(row)),
      'text-anchor': isName ? 'start' : 'middle',
      'font-size': 2.45,
      fill: '#57606a',
    })
    applyChartSvgTextStyle(element, textStyle)
    // Has to follow the text style, since it reads the size the element has by then. Larger text
    // would not fit the rows, which don't grow with it.
    setAttributes(element, { 'font-size': Math.min(2.45, Number(element.getAttribute('font-size'))) })
    // Reckons 1.25 units for a letter, so names get 14 letters and a column 8.86 wide gets 7.
    element.textContent = truncateChartText(text, Math.max(4, Math.floor((isName ? 18 : columnWidth) / 1.25)))
  }
  for (const [index, category] of categories.slice(0, shownColumns).entries()) cell(0, index + 1, category)
  if (hiddenColumns) cell(0, columns, `... +${hiddenColumns}`, 'categories')
  for (const [index, one] of series.slice(0, shownRows).entries()) {
    const row = index + 1
    if (showKeys) {
      appendSvg(context, group, 'rect', {
        class: classes(prefix, 'chart-data-table-key'),
        'data-row-index': row,
        x: 11.4,
        y: rounded(baseline(row) - 1.45),
        width: 2.1,
        height: 2.1,
        fill: chartSeriesFillColor(one, index),
      })
    }
    cell(row, 0, one.name || `Series ${row}`)
    for (let column = 0; column < shownColumns; column++) {
      const value = column < one.values.length ? one.values[column] : 0
      cell(row, column + 1, isFiniteValue(value) ? formatChartValue(value) : '')
    }
    if (hiddenColumns) cell(row, columns, '...', 'categories')
  }
  if (hiddenRows) {
    // The last row says how many series are missing. Its loop includes the last column, and where
    // rows and columns are both cut, the corner cell is marked for both.
    cell(rows - 1, 0, `... +${hiddenRows} series`, 'series')
    for (let column = 1; column <= columns; column++) {
      cell(rows - 1, column, '...', hiddenColumns && column === columns ? 'series categories' : 'series')
    }
  }
}

/** The labels between the ends of the axis may be longer, such as 0.5 between 0 and 2. */
function tickWidth(chart: RenderChart, role: 'value' | 'secondaryValue', textScale: number): number {
  const axis = chart.axes?.[role]
  if (!axis || axis.visible === false || axis.tickLabelPosition === 'none') return 0
  // The scales are taken after the percent axis is normalized, so that the ticks measured here are
  // those of percentages and not of the raw values.
  const { primaryScale, secondaryScale } = chartSeriesScales(chart.series, normalizePercentStackedAxis(chart))
  const { min, max, majorUnit } = role === 'value' ? primaryScale : secondaryScale
  const { factor } = chartDisplayUnits(axis.displayUnits)
  const isPercent = chart.grouping === 'percentStacked'
  const texts = chartTickValues(min, max, axis.majorUnit ?? majorUnit, axis.logBase).map((value) =>
    formatChartAxisValue(value / factor, axis.numberFormat, isPercent),
  )
  return 1.1 * widestOf(texts, labelSize(axis, textScale), axis.textStyle) + 2.5
}

/** What level bars need beside a plot that begins at `left`: for half the last number below, and those behind bars. */
function roomBehindBars(chart: RenderChart, left: number, width: number, textScale: number): number {
  const { axes, legend, grouping, series, dataLabels } = chart
  // A legend at the right already keeps space free there.
  if (legend?.position === 'r' && legend.visible !== false) return 0
  let room = axes?.value ? tickWidth(chart, 'value', textScale) / 2 : 0
  if (grouping === 'stacked' || grouping === 'percentStacked') return room
  const { min, max } = chartSeriesScales(series, chart).primaryScale
  for (const one of series) {
    const labels = mergeChartDataLabels(dataLabels, one)
    for (const [point, value] of one.values.entries()) {
      const text = isFiniteValue(value) && value > 0 ? chartDataLabelText(labels, one, point, value) : undefined
      if (text === undefined || (chartDataLabelPosition(labels, point) ?? 'outEnd') !== 'outEnd') continue
      // How far along the plot the bar ends, from 0 to 1. Bars that end in the first half are
      // passed over below, as they leave at least half the plot for their label.
      const end = Math.min(1, (value! - min) / (max - min))
      const size = labels?.textStyle?.fontSize ? labelSize(labels, textScale) : LETTERS
      const needed = 1.04 * textWidth(text, size, labels?.textStyle) + 1.9
      // Room taken at the right also shortens the bar, hence the division by its end. On 80 units,
      // a bar ending at 0.95 leaves 4, and a label needing 8 asks for 4 / 0.95, about 4.2. The
      // plot shrinks to 75.8, and 3.8 within it plus 4.2 beside it make 8.
      if (end > 0.5) room = Math.max(room, (needed - (1 - end) * (width - left)) / end)
    }
  }
  return Math.min(room, 0.25 * width)
}

/** The room that the names in a legend at the right need beyond what is usual. */
export function legendShift(chart: RenderChart, width: number, textScale = 1): number {
  const { legend } = chart
  if (!legend || legend.visible === false || legend.position !== 'r') return 0
  // Without a layout the legend starts at 0.83, which leaves 17 of 100 units. A longest name of 20
  // needs 25.5 with its key and edges, so the shift is 8.5; it never exceeds 18 percent of the
  // width.
  const size = Math.min(LARGEST_LEGEND, ((legend.textStyle?.fontSize ?? 9) / 4) * textScale)
  const start = legend.layout?.x ?? 0.83
  const longest = Math.max(4 * size, widestOf(legendNames(chart), size, legend.textStyle))
  return rounded(clamped(longest + 5.5 - width * (1 - start), 0, width * 0.18))
}

const textsOf = (chart: RenderChart, axis: RenderAxis | undefined): string[] =>
  chartCategoriesOf(chart.series).map((text) =>
    String(formatChartCategoryAxisValue(text, axis?.numberFormat, chart.date1904)),
  )

/**
 * An axis that is missing counts as showing its labels; only an explicit setting hides them.
 */
const showsLabels = (axis: RenderAxis | undefined): boolean =>
  axis?.visible !== false && axis?.tickLabelPosition !== 'none'

/** What the title of an axis takes beside its labels; one at the side of a chart of that width may be level. */
function titleRoom(axis: RenderAxis | undefined, textScale: number, width?: number): number {
  // Only a title that is undefined takes nothing; an empty one still gets its room. Without a
  // width, as for the title below a plot, one line's height is enough.
  if (axis?.title === undefined || axis.visible === false) return 0
  const size = Math.min(LARGEST_TEXT, ((axis.titleStyle?.fontSize ?? 10) / 4) * textScale)
  if (!width || !axis.titleRuns) return 1.3 * size
  return 1.5 + Math.max(...sideTitleLines(axis, size, width).map((line) => textWidth(line, size, titleLetters(axis))))
}

/** What a legend below or above takes beyond one row. */
export function legendRowsRoom(chart: RenderChart, width: number, textScale = 1): number {
  const { legend } = chart
  // A legend without a position counts as one below. One with its own layout is placed freely and
  // takes no rows from the plot.
  if (!legend || legend.visible === false || !/^[bt]$/.test(legend.position ?? 'b') || legend.layout) return 0
  const { fontSize } = legend.textStyle ?? {}
  const size = fontSize ? Math.min(LARGEST_LEGEND, (fontSize / 4) * textScale) : USUAL_LEGEND
  return roomOfRows(legendNames(chart), size, width, legend.textStyle)
}

/** Under a plot, for its legend and the edge. */
export const roomUnderAxis = (chart: RenderChart, width: number, textScale?: number): number =>
  chart.legend && chart.legend.visible !== false && (chart.legend.position ?? 'b') === 'b'
    ? 5.5 + legendRowsRoom(chart, width, textScale)
    : 1

/** What the axes need around a plot, so that nothing is cut or lies over a title. */
export function plotInsets(
  chart: RenderChart,
  textScale = 1,
  width = 100,
): { left: number; right: number; bottom: number; labels: number } {
  const isHorizontal = isHorizontalBarChart(chart)
  const family = chartFamily(chart.type)
  const { value, category, date } = chart.axes ?? {}
  const isByValue = chart.type === 'scatterChart' || chart.type === 'bubbleChart'
  const across = isByValue ? scatterAxes(chart).x : (category ?? date)
  // Level bars swap the axes: their categories stand at the side and their values below.
  const [beside, under] = isHorizontal ? [across, value] : [value, across]
  const namesBeside =
    family === 'surface' ? chart.series.map(({ name }) => name ?? '') : chartCategoriesOf(chart.series)
  // Long names may take at most 42 percent of the width, so that a plot remains beside them.
  const names = Math.min(
    0.42 * width,
    1.04 * widestOf(namesBeside, labelSize(beside, textScale), beside?.textStyle) + 2.5,
  )
  const widest = Math.max(
    estimateValueAxisLabelWidth(chart, textScale) ?? 0,
    value?.position === 'r' ? 0 : tickWidth(chart, 'value', textScale),
  )
  const labels = !showsLabels(beside) ? 0 : isHorizontal || family === 'surface' ? names : widest
  const hasAxes = family !== 'pie'
  // A value axis that stands at the right is measured there; otherwise the secondary one is.
  const atRight = value?.position === 'r' ? 'value' : 'secondaryValue'
  const opposite = isHorizontal || isByValue ? 0 : tickWidth(chart, atRight, textScale)
  const hasTitle = chart.axes?.[atRight]?.title !== undefined
  const hasTitles = isByValue || /^(?:bar|line|area)$/.test(family ?? '')
  const besideTitle = hasTitles ? titleRoom(beside, textScale, width) : 0
  // A title gets at least 5, but none stays at 0. Labels of 6 with a title of 3.25 make 6 + 2 + 5
  // = 13, and less than 10 is never used.
  const left = hasAxes ? Math.max(10, labels + 2 + (besideTitle && Math.max(5, besideTitle))) : 10
  const behind = isHorizontal ? roomBehindBars(chart, left, width, textScale) : 0
  const right = opposite > 0 ? opposite + 1 + (hasTitle ? 5 : 0) : behind > 5 ? behind : 0

  const hasNamesBelow = !isHorizontal && /^(?:bar|line|area|surface)$/.test(family ?? '') && showsLabels(across)
  const texts = hasNamesBelow ? textsOf(chart, across) : []
  const size = labelSize(under, textScale)
  const letters = under?.textStyle
  const legendAt = chart.legend?.position
  const atLegend = legendAt === 'r' ? right + legendShift(chart, width, textScale) : 0
  const legendRoom = legendAt === 'r' || legendAt === 'l' ? 0.2 * width + atLegend : 5
  // The first and the last name stand half outside where points begin at the edge.
  const isAtEdge = (family === 'line' || family === 'area') && !standsBetween(chart) && texts.length > 1
  // Where points begin at the edge, names have one gap fewer than their number: 5 names on 80
  // units stand 20 apart, and in bands of their own only 16.
  const gapIn = (across: number) => across / Math.max(1, texts.length - (isAtEdge ? 1 : 0))
  const half = (text = '') =>
    Math.min(gapIn(width - left - legendRoom), 1.04 * textWidth(text, size, letters)) / 2 + 0.5
  const [first, last] = isAtEdge ? [half(texts[0]), half(texts.at(-1))] : [0, 0]
  const end = Math.max(right, last > 5 ? last : 0)
  const bandAt = (from: number) => gapIn(width - from - Math.max(end, legendRoom))
  const upright = Math.max(left, first)
  // Names are fitted to the bands as they are before an angled name may push the start further
  // right.
  const below = texts.length > 0 ? fitCategoryNames(texts, size, letters, bandAt(upright)) : undefined
  // A name at an angle begins further left than its category.
  const reach = below?.angle === 45 ? 0.71 * textWidth(below.lines[0]![0]!, size, letters) + 1 : 0
  // In a band the name hangs from the middle, so half a band is already free to its left. With a
  // reach of 20, a band of 10 and 12 taken so far, the plot starts at 15; with points at the edge
  // it starts at 20.
  const start = Math.max(upright, reach - (isAtEdge ? 0 : bandAt(upright) / 2))
  const depth = below?.depth ?? 0
  const highest = under === value || isByValue ? 5.2 : 4
  const hasLabels = showsLabels(under) && chart.type !== 'radarChart'
  // For the usual size of 2.2 above a category axis this is 4 + 0.66 + 0.7, or 5.36, plus the
  // depth of names that need more than one level line.
  const labelRoom = hasLabels ? Math.max(highest, 1.3 * size) + 0.3 * size + 0.7 + depth : 1
  const room = roomUnderAxis(chart, width, textScale)
  // More than 1 means that a legend lies below, so the least bottom is higher. Pies use this value
  // as it is, since they have no axes to make room for.
  const least = room > 1 ? 12 : 8.5
  return {
    left: rounded(start),
    right: end,
    bottom: hasAxes
      ? rounded(Math.max(least, labelRoom + (hasTitles ? titleRoom(under, textScale) : 0) + room))
      : least,
    labels: hasAxes ? labels : 0,
  }
}
