/*
 * Builds the finished element for a chart: an SVG drawing, set in a frame with the title above it
 * where one is needed. Sizes worked out from the element's box are first written onto the SVG as
 * facts, then the chart is drawn into it, and last the line widths are scaled by one of those
 * facts. That order matters, since the scaling reaches only what has already been drawn. An
 * element without a chart still gets an SVG.
 */
import { FURTHER_LETTERS } from '@/text/fonts'
import type { ChartElementRecord } from '../model/render-chart'
import { appendChartAnalysisMetadata } from './analysis'
import { withDateGaps } from './date-gaps'
import { applyChartDepth } from './depth'
import {
  applyChartAxisDataset,
  applyChartAxisTickDataset,
  applyChartLayoutDataset,
  applyChartPrintDataset,
  chartViewBoxSize,
  legendRowsRoom,
  legendShift,
  plotInsets,
  roomUnderAxis,
  titleBand,
} from './frame'
import { chartFontStack, textStyleFacts } from './label-texts'
import { renderDrawingmlChartSvg } from './render-chart-svg'
import { type ChartContext, classes, numberFact, rounded, setAttributes, setFacts } from './svg'

/** Lines are as thick on the screen as the file says, whatever the size of the chart, like its texts. */
function scaleLines(svg: Element): void {
  // Multiplies the widths in place, so it must run just once for a drawing. At a scale of 1.5,
  // dashes of "4 2" become "6 3". A drawing without the fact is left as it is.
  const scale = numberFact(svg, 'chartTextScale') ?? 1
  if (scale === 1) return
  for (const element of Array.from(svg.getElementsByTagName('*'))) {
    const width = element.getAttribute('stroke-width')
    if (width === null) continue
    element.setAttribute('stroke-width', String(rounded(Number(width) * scale)))
    const dashes = element.getAttribute('stroke-dasharray')?.split(' ').map(Number)
    // A dash list with a part that isn't a number, such as "none", stays unchanged.
    if (dashes?.every(Number.isFinite)) {
      element.setAttribute('stroke-dasharray', dashes.map((dash) => rounded(dash * scale)).join(' '))
    }
  }
}

/** A chart of a slide as an element that fills its box: the title, and the drawing under it. */
export function renderChartNode(
  context: ChartContext,
  element: ChartElementRecord,
  { className = 'qrn-kit-pptx' }: { readonly className?: string } = {},
): Element {
  const { name } = element
  // From here on this chart replaces the element's own, also in the call that draws it.
  const chart = element.chart && withDateGaps(element.chart)
  const { document } = context
  const svg = document.createElementNS('http://www.w3.org/2000/svg', 'svg')
  const { width, height } = chartViewBoxSize(element, !!chart?.title)
  setAttributes(svg, {
    class: classes(className, 'chart'),
    viewBox: `0 0 ${width} ${height}`,
    preserveAspectRatio: 'xMidYMid meet',
    role: 'img',
    'aria-label': chart?.title || name || undefined,
    style: `display: block; width: 100%; height: 100%; font-family: Calibri, Carlito, Arial, "Liberation Sans", "${FURTHER_LETTERS}", sans-serif`,
  })
  if (chart) {
    const { legend, axes = {}, dataLabels } = chart
    // A point is 4/3 pixels, and a quarter of a unit where a unit has 16/3 pixels.
    const room = (element.height ?? 0) - (chart.title ? titleBand(chart, element.width).height : 0)
    // The drawing keeps its proportions, so the tighter direction decides how many pixels a unit
    // gets.
    const unit = Math.min((element.width ?? 0) / width, room / height)
    // A chart with 8/3 pixels to a unit has the scale 2, so its texts and lines take twice as many
    // units. Without a usable width or height there is no scale.
    const textScale = unit > 0 ? rounded(16 / 3 / unit) : undefined
    const insets = plotInsets(chart, textScale, width)
    setFacts(svg, {
      className,
      chartType: chart.type,
      chartLegendVisible: legend?.visible,
      chartLegendDeclared: legend !== undefined,
      chartLegendPosition: legend?.position,
      chartLegendOverlay: legend?.overlay,
      chartLegendFill: legend?.fill,
      chartLegendHiddenEntries: legend?.hiddenEntries?.join(' '),
      dataLabelPosition: dataLabels?.position,
      dataLabelShowLegendKey: dataLabels?.showLegendKey,
      chartTextScale: textScale,
      legendShift: legendShift(chart, width, textScale) || undefined,
      plotLabelRoom: rounded(insets.labels),
      plotInsetLeft: insets.left,
      plotInsetRight: rounded(insets.right),
      plotInsetBottom: insets.bottom,
      roomUnderAxis: roomUnderAxis(chart, width, textScale),
      legendRows: legendRowsRoom(chart, width, textScale) || undefined,
      ...textStyleFacts('legendText', legend?.textStyle),
      ...textStyleFacts('dataTableText', chart.dataTable?.textStyle),
    })
    applyChartDepth(svg, chart)
    applyChartLayoutDataset(svg, 'plot', chart.plotLayout)
    applyChartLayoutDataset(svg, 'legend', legend?.layout)
    applyChartPrintDataset(svg, chart.print)
    for (const role of ['value', 'secondaryValue', 'category', 'date'] as const) {
      if (!axes[role]) continue
      applyChartAxisDataset(svg, role, axes[role])
      applyChartAxisTickDataset(svg, role, axes[role])
    }
  }
  renderDrawingmlChartSvg(context, svg, { ...element, ...(chart && { chart }) }, { className })
  if (chart) {
    // Series without values are left out of the analysis, and if none remains it isn't added at
    // all.
    const drawn = chart.series.filter(({ values }) => values.length > 0)
    if (drawn.length > 0) appendChartAnalysisMetadata(context, svg, drawn, className, chart)
  }
  scaleLines(svg)
  const border = chart?.chartLine?.color === 'none' ? undefined : chart?.chartLine?.color
  // Without a title, a plain fill or a border, the drawing itself is returned, so a caller may get
  // either an svg or a div.
  if (!chart || (!chart.title && !chart.chartFill && !border)) return svg

  const box = document.createElement('div')
  box.setAttribute('class', classes(className, 'chart-frame'))
  const { chartFill, chartGradient } = chart
  const stops = chartGradient?.stops.map(({ position, color }) => `${color} ${rounded(position)}%`).join(', ')
  // A gradient goes before the plain fill, and an empty list of stops falls back to that fill. In
  // CSS, 180deg runs from top to bottom.
  const ground = stops ? `linear-gradient(${chartGradient!.angle ?? 180}deg, ${stops})` : chartFill
  // An inset shadow serves as the border because it takes no room from the title or the drawing.
  const fill = (ground ? `; background: ${ground}` : '') + (border ? `; box-shadow: inset 0 0 0 1px ${border}` : '')
  box.setAttribute('style', `display: flex; flex-direction: column; width: 100%; height: 100%${fill}`)
  if (chart.title) {
    const title = document.createElement('div')
    title.setAttribute('class', classes(className, 'chart-title'))
    const { color = '#404040', bold, fontFamily = 'Calibri' } = chart.titleStyle ?? {}
    // The same call gave the height subtracted from the room above, so the band drawn here matches
    // the one the text scale reckoned with.
    const { fontSize, line, height } = titleBand(chart, element.width)
    // A band taller than one line may wrap and keeps the title's own line breaks; a single line is
    // cut off with an ellipsis.
    const wraps = height > line ? 'pre-line' : 'nowrap'
    const look = `font: ${rounded(fontSize)}px/${line}px ${chartFontStack(fontFamily)}; text-align: center; white-space: ${wraps}; overflow-wrap: anywhere; overflow: hidden; text-overflow: ellipsis; unicode-bidi: plaintext`
    title.setAttribute(
      'style',
      `flex: none; height: ${height}px; color: ${color}; ${look}${bold ? '; font-weight: 700' : ''}`,
    )
    // A title without runs is treated as one run. A positive baseline raises the text, a negative
    // one lowers it, and 0 or none leaves it at full size.
    for (const { text, baseline } of chart.titleRuns ?? [{ text: chart.title }]) {
      const run = document.createElement('span')
      if (baseline) run.setAttribute('style', `font-size: 70%; vertical-align: ${baseline > 0 ? 'super' : 'sub'}`)
      run.textContent = text
      title.appendChild(run)
    }
    box.appendChild(title)
  }
  // The drawing takes the height left under the title. A minimum of 0 lets it shrink below its
  // natural size, which a flex item otherwise wouldn't do. The earlier style is kept in front, as
  // it holds the fonts.
  svg.setAttribute('style', `${svg.getAttribute('style')}; flex: 1; min-height: 0`)
  box.appendChild(svg)
  return box
}
