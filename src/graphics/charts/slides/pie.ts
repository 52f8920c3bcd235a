import { is3DChart } from '../kinds'
import type { RenderChart, RenderDataLabels, RenderSeries } from '../model/render-chart'
import { appendFace } from './depth'
import {
  applyDataLabelOverride,
  chartDataLabelText,
  type ChartPointValue,
  chartPositivePointsOf,
  chartPositiveTotal,
  drawnFontSize,
  mergeChartDataLabels,
} from './label-texts'
import { appendCategoryLegend } from './legend'
import { appendChartDataLabel, type ChartLabelPlace } from './markers-and-labels'
import { applyChartLineStyle, applyPointLineStyle, chartDataPoint, chartPointColor } from './series-styles'
import {
  appendSvg,
  type ChartContext,
  type ChartPaper,
  chartSize,
  clamped,
  classes,
  factOf,
  numberFact,
  rounded,
} from './svg'
import { textWidth } from './text-width'

type Place = { readonly x: number; readonly y: number }

/** An ellipse where the pie lies on its back. */
interface Disc extends Place {
  readonly radius: number
  readonly height: number
  /** Where a ring begins. */
  readonly hole: number
  /** What is seen of its edge. */
  readonly rim: number
}

const sumOf = (list: readonly ChartPointValue[]) => list.reduce((sum, { value }) => sum + value, 0)

const at = ({ x, y, radius, height }: Disc, distance: number, angle: number): Place => ({
  x: x + radius * distance * Math.cos(angle),
  y: y + height * distance * Math.sin(angle),
})

interface Slice {
  readonly series: RenderSeries
  readonly disc: Disc
  readonly start: number
  readonly sweep: number
  readonly color: string
  /** Absent for the slice that stands for the second plot. */
  readonly point?: ChartPointValue
}

/** The first series as a pie or a pie with a second plot beside it, or all series as rings, the first one innermost. */
export function appendPieChart(
  context: ChartContext,
  svg: Element,
  series: readonly RenderSeries[],
  holeSize: number | undefined,
  dataLabels: RenderDataLabels | undefined,
  prefix: string,
  firstSliceAngle: number | undefined,
  chart: RenderChart,
): void {
  const [first] = series
  const total = first ? chartPositiveTotal(first.values) : 0
  if (!first || total === 0) return
  const paper = { context, svg, prefix, plot: { x: 0, y: 0, ...chartSize(svg) } }
  const points = chartPositivePointsOf(first)
  const second = chart.type === 'ofPieChart' ? secondPlotPoints(points, total, chart) : []
  const hasLabels = mergeChartDataLabels(dataLabels, first) !== undefined
  const whole = mainDisc(svg, chart, hasLabels, second.length > 0)
  const turn = (((firstSliceAngle ?? 0) - 90) * Math.PI) / 180
  const { radius: outermost } = whole
  const drawnLabels: SliceLabel[] = []
  const { width: chartWidth, height: chartHeight } = chartSize(svg)
  // A legend takes as much at one side as the pie has moved to the other.
  const [leftEdge, rightEdge] = second.length
    ? [0, chartWidth]
    : [Math.max(0, 2 * whole.x - chartWidth), Math.min(chartWidth, 2 * whole.x)]
  const slicesOf = (
    one: RenderSeries,
    disc: Disc,
    list: readonly ChartPointValue[],
    from: number,
    sum = sumOf(list),
  ): Slice[] => {
    const places = chartPositivePointsOf(one).map(({ categoryIndex }) => categoryIndex)
    let angle = from
    return list.map((point) => {
      const sweep = (2 * Math.PI * point.value) / sum
      angle += sweep
      const color = chartPointColor(one, point.categoryIndex, places.indexOf(point.categoryIndex))
      return { series: one, disc, start: angle - sweep, sweep, color, point }
    })
  }

  if (second.length > 0) {
    const main = points.filter((point) => !second.includes(point))
    const others = (2 * Math.PI * sumOf(second)) / total
    const color = chartPointColor(first, first.values.length, points.length)
    appendSecondPlot(paper, chart, whole, others / 2, first, second, (disc) => {
      for (const slice of slicesOf(first, disc, second, -Math.PI / 2)) drawSlice(slice, total)
    })
    // What the second plot shows lies beside it.
    for (const slice of [
      ...slicesOf(first, whole, main, others / 2, total),
      { series: first, disc: whole, start: -others / 2, sweep: others, color },
    ])
      drawSlice(slice, total)
  } else if (holeSize === undefined) {
    const slices = slicesOf(first, whole, points, turn)
    if (whole.rim > 0) for (const slice of slices) appendRim(paper, explode(slice))
    for (const slice of slices) drawSlice(slice, total)
  } else {
    const rings = series.filter(({ values }) => chartPositiveTotal(values) > 0)
    const hole = (whole.radius * clamped(holeSize, 0, 90)) / 100
    const edgeOf = (index: number) => hole + ((whole.radius - hole) * index) / rings.length
    // Each ring covers the middle of the one around it.
    for (const [index, ring] of [...rings.entries()].toReversed()) {
      const radius = edgeOf(index + 1)
      const own = chartPositivePointsOf(ring)
      for (const slice of slicesOf(ring, { ...whole, radius, height: radius, hole: edgeOf(index) }, own, turn))
        drawSlice(slice, sumOf(own))
    }
    appendSvg(context, svg, 'circle', { cx: whole.x, cy: whole.y, r: rounded(hole), fill: '#ffffff' })
  }
  for (const { place, draw } of apart(drawnLabels, chartHeight)) draw(place)
  appendCategoryLegend(context, svg, [first])

  function explode(slice: Slice): Slice {
    const { series: one, disc: own, start, sweep, point } = slice
    const explosion = (point && chartDataPoint(one, point.categoryIndex)?.explosion) ?? one.explosion ?? 0
    if (explosion <= 0) return slice
    const share = Math.min(400, explosion) / 400
    return { ...slice, disc: { ...own, ...at(own, share, start + sweep / 2) } }
  }

  function drawSlice(given: Slice, whole: number): void {
    const slice = explode(given)
    const { series: one, point, color } = slice
    const own = point && chartDataPoint(one, point.categoryIndex)?.explosion
    const explosion = own ?? one.explosion ?? 0
    const path = appendSvg(context, svg, 'path', {
      class: classes(prefix, 'chart-series'),
      'data-chart-type': one.chartType ?? factOf(svg, 'chartType') ?? 'pieChart',
      'data-chart-series-index': series.indexOf(one),
      'data-chart-point-index': point?.categoryIndex,
      'data-chart-point-explosion': explosion || own,
      'data-chart-series-explosion': own === undefined ? one.explosion : undefined,
      d: slicePath(slice),
      fill: color,
    })
    applyPointLineStyle(path, one, point?.categoryIndex ?? -1, '#ffffff', slice.disc.rim > 0 ? 0.15 : 0.4, true)
    const label = point && sliceLabel(slice, point, whole)
    if (label) drawnLabels.push(label)
  }

  function sliceLabel(slice: Slice, { categoryIndex, value }: ChartPointValue, whole: number): SliceLabel | undefined {
    const { series: one, disc: own, start, sweep, color: ground } = slice
    const labels = mergeChartDataLabels(dataLabels, one)
    const written = chartDataLabelText(labels, one, categoryIndex, value, whole)
    // Thin slices have no room for a label: it stands beside the pie, with a line to it.
    const isThin = sweep < 0.12
    if (written === undefined || (isThin && holeSize !== undefined && own.radius < outermost)) return undefined
    const isRing = holeSize !== undefined && !isThin
    const middle = start + sweep / 2
    const { textStyle: ownStyle, offset, position } = applyDataLabelOverride(labels, categoryIndex) ?? {}
    const { fontSize } = ownStyle ?? {}
    const size = fontSize ? drawnFontSize(svg, fontSize, LARGEST_LABEL) : 3.4
    const widthOfText = (text: string) => textWidth(text, size, ownStyle)
    if (offset) {
      // It was moved away from where it stands elsewhere: at the edge, or in the middle of its slice.
      const lines = written.split('\n').flatMap((line) => inLines(line, 0.3 * chartWidth, 4, widthOfText))
      const height = lines.length * size * 1.15
      const [across, down] = [Math.max(...lines.map(widthOfText)) / 2, height / 2]
      const side = position === 'inEnd' ? -1 : position === 'ctr' ? 0 : 1
      const edge = at(own, side ? 1 : 0.5, middle)
      const x = edge.x + side * Math.cos(middle) * across
      const y = edge.y + side * Math.sin(middle) * down
      const seen = { x: x + offset.x * chartSize(svg).width - own.x, y: y + offset.y * chartSize(svg).height - own.y }
      const isOnPie = Math.hypot(seen.x / own.radius, seen.y / own.height) < 1
      const textStyle = { color: isOnPie && isDark(ground) ? '#ffffff' : '#24292f', ...ownStyle }
      const overrides = labels?.overrides?.map((one) => (one.index === categoryIndex ? { ...one, textStyle } : one))
      const settings = { ...labels, ...(overrides && { overrides }) }
      const facts = { settings, point: categoryIndex, source: at(own, 0.97, middle), ...(fontSize && { size }) }
      return {
        place: { x, y, anchor: 'middle', baseline: 'middle' },
        sweep,
        height,
        draw: (found) => appendChartDataLabel(context, svg, found, lines.join('\n'), prefix, facts),
      }
    }
    const half = Math.min(sweep, Math.PI) / 2
    // Where its label stands, a narrow slice is narrower than further out.
    const across = own.radius * Math.min(1.45 * Math.sin(half), 1.24 * Math.tan(half))
    // At the left and at the right a line soon reaches the edge.
    const [x, y] = [0.62 * Math.cos(middle), 0.62 * Math.sin(middle)]
    const chord = sweep > Math.PI ? across : Math.min(across, 2.1 * own.radius * (Math.sqrt(1 - y * y) - Math.abs(x)))
    const widthOf = (lines: readonly string[]) => Math.max(...lines.map(widthOfText))
    const thickness = own.radius - own.hole
    const longest = widthOf(written.split(/\s+/))
    // In a broad slice a label may be as high as it is wide.
    const rows = sweep > 1.2 ? Math.max(3, Math.floor((0.6 * own.radius) / size)) : 3
    const within = inLines(written, isRing ? Math.max(thickness, longest) : chord, rows, widthOfText)
    const isAcross =
      isRing || (!isThin && (widthOf(within) < chord || (sweep > Math.PI && widthOf(within) < 1.6 * chord)))
    const along = isAcross || isThin ? undefined : distanceWithin(slice, textWidth(written, size, ownStyle), size)
    const isInside = isAcross || along !== undefined
    // A long name has more room near the middle of the pie.
    const isLong = sweep > Math.PI && widthOf(within) > 0.7 * chord
    const distance = along ?? (isRing ? (own.hole / own.radius + 1) / 2 : isLong ? 0.35 : 0.62)
    const outside = besideSlice(at(own, isThin ? 1.2 : 1.08, middle), middle)
    const room = along
      ? Infinity
      : isInside
        ? chord
        : outside.anchor === 'end'
          ? outside.x - leftEdge - 1
          : rightEdge - outside.x - 1
    const lines = isInside ? within : inLines(written, Math.max(room, longest), 5, widthOfText)
    const [text, width] = [lines.join('\n'), widthOf(lines)]
    // More lines begin further out, so that none lies over the pie.
    const lift = (Math.sin(middle) * (lines.length - 1) * size) / 2
    const place = isInside
      ? ({ ...at(own, distance, middle), anchor: 'middle', baseline: 'middle' } as const)
      : { ...outside, y: outside.y + lift }
    const source = at(own, isRing ? 1.05 : isInside ? 0.82 : 0.97, middle)
    const color = isInside && isDark(ground) ? '#ffffff' : '#24292f'
    // A label that is too long for its place is written smaller.
    const fitted = fontSize && !isRing ? size * clamped(room / width, 0.5, 1) : size
    const textStyle = { color, ...ownStyle }
    const overrides = labels?.overrides?.map((one) => (one.index === categoryIndex ? { ...one, textStyle } : one))
    const settings = labels && { ...labels, textStyle, ...(overrides && { overrides }) }
    const facts = { settings, point: categoryIndex, source, ...(fontSize && { size: rounded(fitted) }) }
    return {
      place,
      sweep,
      height: lines.length * size * 1.15,
      ...(!isInside && { beside: own }),
      draw: (found) => {
        const needsLine = isThin || Math.abs(found.y - place.y) > size / 2
        appendChartDataLabel(context, svg, found, text, prefix, { ...facts, needsLine })
      },
    }
  }
}

/** Labels in slices take no room from the plot, so they may be larger than other texts. */
const LARGEST_LABEL = 14

interface SliceLabel extends Pick<Slice, 'sweep'> {
  readonly place: ChartLabelPlace
  readonly height: number
  /** The pie that it stands outside of. */
  readonly beside?: Disc
  readonly draw: (place: ChartLabelPlace) => void
}

/** Labels beside a pie one below another, as near to their slices as there is room; the thinnest have none where all is full. */
function apart(labels: readonly SliceLabel[], height: number): readonly SliceLabel[] {
  const sideOf = (side: string) => {
    const column = labels
      .filter(({ beside, place }) => beside && place.anchor === side)
      .toSorted((one, other) => other.sweep - one.sweep)
    let room = height
    const shown = column.filter((one) => (room -= one.height) >= 0)
    const inOrder = shown.toSorted((one, other) => one.place.y - other.place.y)
    let edge = 0
    const pushed = inOrder.map((one) => {
      const y = Math.max(one.place.y, edge + one.height / 2)
      edge = y + one.height / 2
      return { ...one, place: { ...one.place, y } }
    })
    edge = height
    return pushed.toReversed().map((one): SliceLabel => {
      const { x, y: wanted } = one.place
      const y = Math.min(wanted, edge - one.height / 2)
      edge = y - one.height / 2
      const disc = one.beside!
      // Further down or up, the pie may be broader.
      const reach = 1.08 * disc.radius * Math.sqrt(Math.max(0, 1 - ((y - disc.y) / (1.08 * disc.height)) ** 2))
      const free = side === 'end' ? Math.min(x, disc.x - reach) : Math.max(x, disc.x + reach)
      return { ...one, place: { ...one.place, x: free, y } }
    })
  }
  return [...labels.filter(({ beside }) => !beside), ...sideOf('start'), ...sideOf('end')]
}

/** How far out in a slice a line of text lies whole within it, as a share of the radius. Those at the sides are long, not high. */
function distanceWithin({ disc, start, sweep }: Slice, width: number, height: number): number | undefined {
  const middle = start + sweep / 2
  const isWithin = (distance: number) =>
    [-1, 1].every((side) =>
      [-1, 1].every((end) => {
        const x = distance * Math.cos(middle) + (side * width) / 2 / disc.radius
        const y = distance * Math.sin(middle) + (end * height) / 2 / disc.height
        const [out, away] = [x * Math.cos(middle) + y * Math.sin(middle), y * Math.cos(middle) - x * Math.sin(middle)]
        return Math.hypot(x, y) < 0.96 && Math.abs(Math.atan2(away, out)) < Math.min(sweep, Math.PI) / 2
      }),
    )
  return [0.62, 0.66, 0.7, 0.58, 0.54].find(isWithin)
}

/** The words of a label in lines of that width, where so many lines are enough. */
function inLines(text: string, room: number, count: number, widthOf: (text: string) => number): string[] {
  const given = text.split('\n')
  const fits = (line: string) => widthOf(line) <= room
  if (given.every(fits)) return given
  const lines = ['']
  for (const word of text.split(/\s+/)) {
    const longer = `${lines.at(-1)} ${word}`.trim()
    if (fits(longer) || !lines.at(-1)) lines[lines.length - 1] = longer
    else lines.push(word)
  }
  return lines.length <= count && lines.every(fits) ? lines : given
}

/** Between a pie and its second plot. */
const BETWEEN = 7
const secondRadius = ({ secondPieSize = 75 }: RenderChart, radius: number): number =>
  (radius * clamped(secondPieSize, 5, 120)) / 100

/** In the middle of what the legend leaves. */
function mainDisc(svg: Element, chart: RenderChart, hasLabels: boolean, hasSecondPlot: boolean): Disc {
  const { width, height } = chartSize(svg)
  const { legend } = chart
  const position = legend && legend.visible !== false && !legend.overlay ? (legend.position ?? 'r') : undefined
  const isBelow = position === 'b'
  const rows = numberFact(svg, 'legendRows') ?? 0
  const top = position === 't' ? 7 + rows : position === 'tr' ? 7 : 4
  const room = height - top - (isBelow ? 7 + rows : 4)
  // Names at a side take about a sixth of the chart, long ones more.
  const shift = position === 'r' ? (numberFact(svg, 'legendShift') ?? 0) : 0
  const beside = position === 'r' || position === 'l' ? 0.16 * width + shift : 0
  const x = width / 2 + (position === 'r' ? -beside / 2 : position === 'l' ? beside / 2 : 0)
  const largest = Math.min(room / 2, 26) * (hasLabels ? 0.86 : 1)
  const y = top + room / 2
  if (hasSecondPlot) {
    const second = secondRadius(chart, 1) * (chart.ofPieType === 'bar' ? 0.9 : 2)
    const across = width - beside - 12 - BETWEEN
    const radius = Math.min(largest, across / (2 + second))
    return { x: x - (BETWEEN + second * radius) / 2, y, radius, height: radius, hole: 0, rim: 0 }
  }
  const radius = Math.min(largest, (width - beside) / 2 - 3)
  if (!is3DChart(chart.type)) return { x, y, radius, height: radius, hole: 0, rim: 0 }
  const tilt = (clamped(chart.view3D?.rotationX ?? 30, 15, 80) * Math.PI) / 180
  const rim = 0.34 * radius * Math.cos(tilt)
  const wide = Math.min(1.25 * radius, (width - beside) / 2 - 6)
  return { x, y: y - rim / 2, radius: wide, height: wide * clamped(Math.sin(tilt), 0.35, 1), hole: 0, rim }
}

/** Where a label stands that has no room in its slice. */
const besideSlice = ({ x, y }: Place, angle: number): ChartLabelPlace => ({
  x,
  y,
  anchor: Math.cos(angle) >= 0 ? 'start' : 'end',
  baseline: 'middle',
})

function isDark(color: string): boolean {
  const [red, green, blue] = [1, 3, 5].map((from) => parseInt(color.slice(from, from + 2), 16))
  return /^#[\da-f]{6}$/i.test(color) && 0.3 * red! + 0.59 * green! + 0.11 * blue! < 140
}

function slicePath({ disc, start, sweep }: Slice): string {
  const { radius, height } = disc
  const [from, to] = [at(disc, 1, start), at(disc, 1, start + sweep)]
  if (sweep >= 2 * Math.PI - 1e-6) {
    // A whole disc needs two arcs: one would end where it starts, and vanish.
    const opposite = { x: 2 * disc.x - from.x, y: 2 * disc.y - from.y }
    const arc = (end: Place) => `A ${radius} ${height} 0 1 1 ${end.x} ${end.y}`
    return `M ${from.x} ${from.y} ${arc(opposite)} ${arc(from)} Z`
  }
  const large = sweep > Math.PI ? 1 : 0
  return `M ${disc.x} ${disc.y} L ${from.x} ${from.y} A ${radius} ${height} 0 ${large} 1 ${to.x} ${to.y} Z`
}

/** The edge of a slice, as far as it looks at the reader: between three and nine o'clock. */
function appendRim(paper: ChartPaper, { disc, start, sweep, color }: Slice): void {
  const turn = 2 * Math.PI
  const first = start - Math.floor(start / turn) * turn
  for (const shift of [0, -turn]) {
    const [from, to] = [Math.max(0, first + shift), Math.min(Math.PI, first + shift + sweep)]
    if (to - from < 1e-3) continue
    const steps = Math.max(2, Math.ceil((to - from) / 0.08))
    const edge = Array.from({ length: steps + 1 }, (_, step) => at(disc, 1, from + ((to - from) * step) / steps))
    const lower = edge.toReversed().map(({ x, y }) => [x, y + disc.rim] as const)
    appendFace(paper, [...edge.map(({ x, y }) => [x, y] as const), ...lower], color, 'side')
  }
}

/** What the second plot shows: the last points, or the small ones. */
function secondPlotPoints(
  points: readonly ChartPointValue[],
  total: number,
  { splitType = 'auto', splitPosition }: RenderChart,
): ChartPointValue[] {
  const small =
    splitType === 'val' && splitPosition !== undefined
      ? points.filter(({ value }) => value < splitPosition)
      : splitType === 'percent' && splitPosition !== undefined
        ? points.filter(({ value }) => (100 * value) / total < splitPosition)
        : points.slice(-(splitType === 'pos' && splitPosition ? splitPosition : Math.ceil(points.length / 3)))
  return small.length < points.length ? small : points.slice(1)
}

/** A smaller pie, or a column, with the lines that lead to it. */
function appendSecondPlot(
  paper: ChartPaper,
  chart: RenderChart,
  disc: Disc,
  half: number,
  first: RenderSeries,
  second: readonly ChartPointValue[],
  drawSlices: (disc: Disc) => void,
): void {
  const { context, svg, prefix } = paper
  const radius = secondRadius(chart, disc.radius)
  const isBar = chart.ofPieType === 'bar'
  const x = disc.x + disc.radius + (isBar ? 0.45 : 1) * radius + BETWEEN
  const edgeX = isBar ? x - 0.45 * radius : x
  for (const [index, edge] of ['upper', 'lower'].entries()) {
    const side = index === 0 ? -1 : 1
    const from = at(disc, 1, side * half)
    const line = appendSvg(context, svg, 'path', {
      class: classes(prefix, 'chart-series-line', 'chart-of-pie-series-line'),
      'data-chart-analysis-line': 'series',
      'data-chart-of-pie-edge': edge,
      'data-chart-series-line-index': index,
      'data-chart-of-pie-type': chart.ofPieType,
      'data-chart-split-type': chart.splitType,
      'data-chart-split-position': chart.splitPosition,
      'data-chart-second-pie-size': chart.secondPieSize,
      d: `M${rounded(from.x)} ${rounded(from.y)}L${rounded(edgeX)} ${rounded(disc.y + side * radius)}`,
      fill: 'none',
    })
    applyChartLineStyle(line, chart.seriesLine, '#404040', 0.19)
  }
  if (!isBar) {
    drawSlices({ ...disc, x, radius, height: radius })
    return
  }
  const places = chartPositivePointsOf(first).map(({ categoryIndex }) => categoryIndex)
  let y = disc.y - radius
  for (const point of second) {
    const height = (2 * radius * point.value) / sumOf(second)
    const part = appendSvg(context, svg, 'rect', {
      class: classes(prefix, 'chart-series'),
      'data-chart-type': 'ofPieChart',
      'data-chart-point-index': point.categoryIndex,
      x: rounded(edgeX),
      y: rounded(y),
      width: rounded(0.9 * radius),
      height: rounded(height),
      fill: chartPointColor(first, point.categoryIndex, places.indexOf(point.categoryIndex)),
    })
    applyPointLineStyle(part, first, point.categoryIndex, '#ffffff', 0.4, true)
    y += height
  }
}
