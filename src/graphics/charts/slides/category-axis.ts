/*
 * Finds where the categories of a chart stand and writes their names and tick marks there. Centres
 * are computed first and passed in, so marks, names and callers work from the same places. They
 * follow the order of the data, so on a reversed axis they run backwards. One function serves both
 * directions: names along the bottom or top may be wrapped, turned or cut by fitCategoryNames,
 * while names beside lying bars stay on one line and are merely shortened or thinned.
 */
import { chartFamily } from '../kinds'
import { isCombinationChart, type RenderAxis, type RenderChart, type RenderSeries } from '../model/render-chart'
import { formatChartCategoryAxisValue } from '../value-formats'
import {
  type AxisPlace,
  appendAxisTicks,
  type Direction,
  fontSizeOf,
  isHidden,
  LABEL,
  skipOf,
  underAxis,
} from './axis-parts'
import { barBands, chartCategoryPlotIndex, linePointX } from './category-bands'
import { applyChartSvgTextStyle, chartCategoriesOf } from './label-texts'
import { fitCategoryNames, lineHeight } from './category-names'
import {
  appendSvg,
  type ChartBox,
  type ChartPaper,
  chartSize,
  classes,
  numberFact,
  rounded,
  setAttributes,
} from './svg'
import { lettersIn, truncateChartText } from './text-width'
import { chartCategoryCount } from './value-scale'

/**
 * A date axis stands in when there is no category axis.
 */
export const categoryAxisOf = (chart: RenderChart): RenderAxis | undefined => chart.axes?.category ?? chart.axes?.date

/** The middle of each category, in the order of the file. */
export function chartCategoryCenters(plot: ChartBox, series: readonly RenderSeries[], chart: RenderChart): number[] {
  const count = chartCategoryCount(series)
  // Bars need the middle of a band, and so do lines drawn together with them. Lines alone may go
  // from edge to edge: three categories in a plot 90 wide from x 10 lie at 25, 55 and 85 with
  // bars, but at 10, 55 and 100 without, unless the axis puts points between its marks.
  const hasBars = chartFamily(chart.type) === 'bar' || isCombinationChart({ series })
  const bands = barBands(plot.width, series, chart)
  return Array.from({ length: count }, (_, index) => {
    const place = chartCategoryPlotIndex(index, count, chart)
    return hasBars ? bands.categoryCenter(place, plot.x) : linePointX(plot, place, count, chart)
  })
}

/** The same for bars that lie on their side. */
export function horizontalCenters(plot: ChartBox, series: readonly RenderSeries[], chart: RenderChart): number[] {
  // Bands are laid along the height here, and the plot index puts the first category lowest unless
  // the axis is reversed.
  const count = chartCategoryCount(series)
  const bands = barBands(plot.height, series, chart)
  return Array.from({ length: count }, (_, index) =>
    bands.categoryCenter(chartCategoryPlotIndex(index, count, chart), plot.y),
  )
}

export function appendCategoryTicks(
  paper: ChartPaper,
  axis: RenderAxis | undefined,
  place: AxisPlace,
  centers: readonly number[],
): void {
  // Days of a year would make one grey bar.
  const isCrowded = centers.length > 2 && Math.abs(centers[1]! - centers[0]!) < 1.2
  if (isHidden(axis) || isCrowded) return
  const skip = skipOf(axis?.tickMarkSkip)
  // The skip counts in data order: with 3, the categories 0, 3 and 6 keep their marks.
  const ticks = centers.flatMap((center, index) => (index % skip === 0 ? [{ value: index, place: center }] : []))
  appendAxisTicks(paper, place, 'major', axis, ticks)
}

/** As many names as have room, else every second or third. */
function appendCategoryLabels(runs: Direction) {
  return (
    { context, svg, plot, prefix }: ChartPaper,
    series: readonly RenderSeries[],
    centers: readonly number[],
    axis: RenderAxis | undefined,
    date1904 = false,
  ): void => {
    const categories = chartCategoriesOf(series)
    if (isHidden(axis) || axis?.tickLabelPosition === 'none' || categories.length === 0) return
    const texts = categories.map((category) =>
      String(formatChartCategoryAxisValue(category, axis?.numberFormat, date1904)),
    )
    const size = fontSizeOf(svg, axis?.textStyle)
    const isAcross = runs === 'across'
    const band = (isAcross ? plot.width : plot.height) / Math.max(1, categories.length)
    // Places are rounded, which counts between two of thousands.
    const gap = centers.length < 2 ? band : Math.abs(centers.at(-1)! - centers[0]!) / (centers.length - 1)
    const title = axis?.title ? 1.3 * fontSizeOf(svg, axis.titleStyle) : 0
    const lowest = (numberFact(svg, 'roomUnderAxis') ?? 1) + title
    // What is left below the first baseline once the axis title and the reserved strip are taken
    // off. In a drawing 100 high, with the plot ending at 80, letters of 2.2, no title and 1
    // reserved, that is 100 - 1 - 80 - 3.96 = 15.04.
    const room = chartSize(svg).height - lowest - plot.y - plot.height - underAxis(size)
    const names = isAcross
      ? fitCategoryNames(texts, size, axis?.textStyle, gap, skipOf(axis?.tickLabelSkip), room)
      : undefined
    // Names beside the plot need 1.1 times their size from line to line: at 2.2 and a gap of 1
    // every third is written. A larger skip set on the axis wins.
    const skip = names?.skip ?? Math.max(skipOf(axis?.tickLabelSkip), Math.ceil((size * 1.1) / gap))
    const isFar = axis?.position === (isAcross ? 't' : 'r')
    // The title stands at the edge.
    const edge = title && 4.4 + title / 2
    // How many letters fit between the drawing's left edge, or the title there, and the plot. At
    // least 6 are kept, even if that is too long for the space.
    const longest = Math.max(6, lettersIn(plot.x - 2 - edge, size, axis?.textStyle))
    for (const [index, text] of texts.entries()) {
      const center = centers[index]
      // There may be more names than centres; those without a place are passed over.
      if (index % skip !== 0 || center === undefined) continue
      const place = isAcross
        ? { x: center, y: isFar ? plot.y - 2 : plot.y + plot.height + underAxis(size), 'text-anchor': 'middle' }
        : {
            x: isFar ? plot.x + plot.width + 2 : plot.x - 2,
            y: center,
            'text-anchor': isFar ? 'start' : 'end',
            'dominant-baseline': 'middle',
          }
      const element = appendSvg(context, svg, 'text', {
        class: classes(prefix, 'chart-category'),
        'data-category-index': index,
        'data-tick-label-position': axis?.tickLabelPosition ?? 'nextTo',
        'data-number-format': axis?.numberFormat || undefined,
        'data-number-format-source-linked': axis?.numberFormatSourceLinked,
        ...place,
        x: rounded(place.x),
        y: rounded(place.y),
        ...LABEL,
      })
      applyChartSvgTextStyle(element, axis?.textStyle)
      // Names beside the plot have no fitted lines, so the default applies: cut on the left, in
      // full on the right.
      const [first = isAcross || isFar ? text : truncateChartText(text, longest), ...others] = names?.lines[index] ?? []
      // Must come before the tspans are added, as setting textContent removes all children.
      element.textContent = first
      // The name ends at the point it is turned about, so it hangs down to the left of its
      // category. The point is nudged in proportion to the letters: at 45 degrees and a size of
      // 2.2, by 0.66 to the right and 0.88 up.
      if (names?.angle) {
        const [x, y] = [rounded(place.x + 0.3 * size), rounded(place.y - (names.angle === 90 ? 0.7 : 0.4) * size)]
        setAttributes(element, { x, y, 'text-anchor': 'end', transform: `rotate(-${names.angle} ${x} ${y})` })
      }
      // Further lines occur with unturned names only, so the plain x of the category is right for
      // them. Each is set one line height below the one before, 2.53 for letters of 2.2.
      for (const line of others) {
        appendSvg(context, element, 'tspan', { x: rounded(place.x), dy: rounded(lineHeight(size)) }, line)
      }
    }
  }
}
export const appendCategoryAxisLabels = appendCategoryLabels('across')
export const appendHorizontalCategoryAxisLabels = appendCategoryLabels('up')
