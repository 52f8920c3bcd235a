/*
 * Lays out a whole chart as plain boxes, lines, paths and texts for something else to paint.
 * drawChart first brings the record into one form, with axis titles, the doughnut kind and shares
 * settled, and then builds scales, tick texts, margins and the frame, each needing the one before.
 * Round charts leave early with a pie; the others go on to axes, marks, labels and analysis.
 * Nothing is kept between calls, and the given record is copied, not changed.
 */
import { formatChartAxisValue } from '../value-formats'
import { analysisMarks, trendlineTexts } from './analysis-marks'
import type { ChartDrawing, ChartMark, ChartText, LegendEntry } from './chart-drawing'
import type { ChartCanvasRecord, ChartTitleFormat } from './chart-record'
import { dataLabelTexts, pieLabelTexts } from './data-labels'
import { legendColors, legendFont, legendLabels, legendRows, SWATCH } from './legend'
import { chartCanvasMargins, type ChartMargins, type ChartSize, marginFactors } from './margins'
import { columnMarks, lineMarks, pieFrame, pieMarks, scatterMarks } from './marks'
import { drawAxes, PlotFrame, scalesOf } from './plot-frame'
import { isRound } from './series-values'
import { estimateText, fittedText, type TextMeasure, toPixels, widthOfTexts } from './text-measure'

/**
 * The kinds drawn on axes. A kind that is neither here nor round makes drawChart return undefined,
 * so a new one needs an entry.
 */
const MARKS: Readonly<Record<string, (frame: PlotFrame) => ChartMark[]>> = {
  column: columnMarks,
  bar: columnMarks,
  line: lineMarks,
  scatter: scatterMarks,
}

/** Lays a chart out. Nothing when its kind can't be drawn. */
export function drawChart(
  given: ChartCanvasRecord,
  size: ChartSize,
  measure: TextMeasure = estimateText,
): ChartDrawing | undefined {
  // A title given on the chart itself wins over the one of its axis.
  const titled = {
    ...given,
    categoryAxisTitle: given.categoryAxisTitle ?? given.categoryAxis?.title,
    valueAxisTitle: given.valueAxisTitle ?? given.valueAxis?.title,
  }
  // The kind has to change before anything asks for it, since the place of pie labels depends on
  // "doughnut".
  const ring = given.rawType === 'doughnutChart' ? { ...titled, kind: 'doughnut' } : titled
  // From here on there are two records: chart holds shares for scales and marks, while ring keeps
  // the real values, which the data labels show.
  const chart = ring.stacked === 'percent' ? withShares(ring) : ring
  if (!MARKS[chart.kind] && !isRound(chart)) return undefined
  const scales = scalesOf(chart, size)
  const ticks = scales.value.ticks.map((tick) => formatChartAxisValue(tick, chart.valueAxis?.numberFormat))
  // The margins depend on the tick texts, so these must be formatted before the plot gets its box.
  const margins = chartCanvasMargins(chart, size, ticks, measure)
  const frame = new PlotFrame(chart, scales, size, margins)
  const shared = {
    plot: frame.box,
    ...(chart.legend?.visible && { legend: drawLegend(chart, size, margins, measure) }),
  }
  if (isRound(chart)) {
    const pie = pieFrame(chart, frame.box, margins.legendWidth !== undefined)
    const texts = [...titleTexts(frame, measure), ...pieLabelTexts(chart, pie, measure)]
    return { ...shared, marks: pieMarks(chart, pie), texts, gridlines: [], axisLines: [], analysis: [] }
  }
  const axes = drawAxes(frame, measure)
  // Made before the texts, because data labels are placed by the values of the marks.
  const marks = MARKS[chart.kind]!(frame)
  return {
    ...shared,
    ...axes,
    marks,
    texts: [
      ...axes.texts,
      ...titleTexts(frame, measure),
      ...dataLabelTexts(frame, marks, measure, ring),
      ...trendlineTexts(frame),
    ],
    analysis: analysisMarks(frame),
  }
}

/** Each value as its share in its category; what lies below 0 is counted apart. */
function withShares(chart: ChartCanvasRecord): ChartCanvasRecord {
  // Adds up the values of one sign at a point. For 4, -1 and 1 the positive total is 5 and the
  // negative one 1, so the shares are 0.8, -1 and 0.2.
  const total = (point: number, sign: number) =>
    chart.series.reduce((sum, { values }) => sum + Math.max(0, (values[point] ?? 0) * sign), 0)
  // Blanks and zeros pass through unchanged, so a blank stays a blank and isn't drawn as 0.
  const series = chart.series.map((one) => ({
    ...one,
    values: one.values.map((value, point) => value && value / (total(point, Math.sign(value)) || 1)),
  }))
  const axis = chart.valueAxis
  const numberFormat = axis?.numberFormat?.includes('%') ? axis.numberFormat : '0%'
  // The axis is spread after the default, so its own maximum wins over 1. A number format without
  // a percent sign is replaced, or the shares would read as small fractions.
  return { ...chart, series, valueAxis: { max: 1, ...axis, numberFormat } }
}

function titleTexts({ chart, box, size }: PlotFrame, measure: TextMeasure): ChartText[] {
  const { h, v } = marginFactors(size)
  const { viewWidth, viewHeight } = size
  const isBar = chart.kind === 'bar'
  const centre = { x: box.x + box.width / 2, y: box.y + box.height / 2 }
  const text = (
    title: string | undefined,
    format: ChartTitleFormat | undefined,
    points: number,
    place: Pick<ChartText, 'x' | 'y' | 'anchor' | 'rotation'>,
    kind: 'title' | 'axis-title',
  ): ChartText[] => {
    if (!title) return []
    const family = format?.fontFamily ?? chart.fontFamily
    // An edge position replaces the default place, as it is spread later. An x of 0.5 in a view
    // 480 wide puts an unturned title at 0.5 * 480 + 4 = 244.
    const edge = format?.edgePosition
    const size = toPixels(format?.fontSizePt ?? points)
    const rotation = edge?.rotation ?? place.rotation ?? 0
    // Baselines lie under the top edge at which such a title stands.
    const at = edge && {
      x: edge.x * viewWidth + 4 + (rotation === -90 ? size * 0.8 : 0),
      y: edge.y * viewHeight + 4 + (rotation === -90 ? 0 : size * 0.8),
      anchor: rotation === -90 ? ('end' as const) : ('start' as const),
    }
    // A turned title runs along the height, so that limits its length; 16 pixels stay free in
    // either case.
    const room = (rotation ? viewHeight : viewWidth) - 16
    return [
      {
        text: fittedText(measure, title, room, { size, ...(family && { family }) }),
        kind,
        size,
        ...place,
        ...at,
        ...(rotation && { rotation }),
        ...(family && { family }),
        ...(format?.bold && { bold: true }),
        ...(format?.italic && { italic: true }),
        ...(format?.runs && { runs: format.runs }),
      },
    ]
  }
  // Bars lie on their side, so the two axis titles swap these places: the category title stands
  // upright at the left and the value title goes below.
  const upright = { x: 12 * h, y: centre.y, anchor: 'middle' as const, rotation: -90 }
  const below = { x: centre.x, y: viewHeight - 5 * v, anchor: 'middle' as const }
  // The appearance gives pixels but text() expects points: 16 pixels become 12 points. A missing
  // size or 0 means 14 points.
  const titleSize = chart.appearance?.titleSize ? chart.appearance.titleSize * 0.75 : 14
  const top = {
    x: viewWidth / 2,
    y: 10 * v + toPixels(chart.titleFormat?.fontSizePt ?? titleSize) * 0.8,
    anchor: 'middle' as const,
  }
  const axisTitles = isRound(chart)
    ? []
    : [
        ...text(chart.categoryAxisTitle, chart.categoryAxis?.titleFormat, 10, isBar ? upright : below, 'axis-title'),
        ...text(chart.valueAxisTitle, chart.valueAxis?.titleFormat, 10, isBar ? below : upright, 'axis-title'),
      ]
  return [...text(chart.title, chart.titleFormat, titleSize, top, 'title'), ...axisTitles]
}

function drawLegend(chart: ChartCanvasRecord, size: ChartSize, margins: ChartMargins, measure: TextMeasure) {
  const { h, v } = marginFactors(size)
  const { viewWidth, viewHeight } = size
  const { position = 'right' } = chart.legend ?? {}
  const font = legendFont(chart)
  const labels = legendLabels(chart)
  const colors = legendColors(chart)
  const pitch = font.size * 1.5
  const { legendWidth } = margins

  const entries: LegendEntry[] = []
  // All entries of a round chart belong to its one series, number 0, though label and colour go by
  // slice. The full label is kept beside the one that may have been shortened.
  const add = (index: number, label: string, x: number, y: number) =>
    entries.push({ series: isRound(chart) ? 0 : index, label, fullLabel: labels[index]!, color: colors[index]!, x, y })
  if (position === 'top' || position === 'bottom') {
    const rows = legendRows(chart, viewWidth - margins.left - 8, measure)
    // At the bottom the last row stays in place and earlier ones move up: three rows with a pitch
    // of 18 in a height of 288, with v at 1, stand at 234, 252 and 270.
    const top = position === 'top' ? (chart.title ? 34 : 8) * v : viewHeight - 18 * v - (rows.length - 1) * pitch
    for (const [row, members] of rows.entries()) {
      const last = members.at(-1)
      // The last entry's end is the width of the row, which is centred but never starts left of 4.
      const width = last ? last.x + SWATCH + widthOfTexts(measure, [last.label], font) : 0
      const start = Math.max(4, (viewWidth - width) / 2)
      for (const { index, label, x } of members) add(index, label, start + x, top + row * pitch)
    }
  } else {
    const x =
      position === 'left' ? (legendWidth ? 40 / 3 : 8 * h) : viewWidth - (legendWidth ?? margins.legendRoom ?? 102 * h)
    // Entries that don't fit the height are left out, but one always stays. A height of 288 and a
    // pitch of 18 give floor(280 / 18) = 15.
    const count = Math.min(labels.length, Math.max(1, Math.floor((viewHeight - 8) / pitch)))
    const y0 = position === 'topRight' ? 8 * v : (viewHeight - (count - 1) * pitch - font.size) / 2
    // At the left a label must end before the plot begins, elsewhere before the edge of the view;
    // the swatch and a gap of 4 are taken off.
    const room = (position === 'left' ? margins.left : viewWidth) - x - SWATCH - 4
    for (const [index, label] of labels.slice(0, count).entries())
      add(index, fittedText(measure, label, room, font), x, y0 + index * pitch)
  }
  return { entries, ...font }
}
