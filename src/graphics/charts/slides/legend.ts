/*
 * Divides the drawing between plot and legend, and draws the legend. Both sides read the same
 * facts on the SVG element, so the plot box gives way to a legend placed by hand or by default.
 * Drawing a legend tries several rows, then a single row, then fixed steps with a "+n more" entry,
 * and settles the letter size before anything is appended. Series and category legends share this
 * path and differ in the source that supplies their indices, colours and texts. Counts of shown
 * and cut entries are written back as facts.
 */
import { chartFamily } from '../kinds'
import type { RenderChart, RenderSeries, RenderTextStyle } from '../model/render-chart'
import { chartDepth, frontOf } from './depth'
import {
  applyChartSvgTextStyle,
  chartCategoriesOf,
  chartTextStyleFromDataset,
  drawnFontSize,
  LARGEST_LEGEND,
} from './label-texts'
import { chartPointColor, chartSeriesFillColor } from './series-styles'
import {
  appendSvg,
  type ChartBox,
  type ChartContext,
  chartSize,
  clamped,
  classes,
  factOf,
  numberFact,
  removeFact,
  rounded,
  setAttributes,
  setFacts,
} from './svg'
import { chartTitleLines } from './title-lines'
import { lettersIn, textWidth, truncateChartText, widestOf } from './text-width'
import { isFiniteValue } from './value-scale'

type Size = Pick<ChartBox, 'width' | 'height'>
type LegendBox = Pick<ChartBox, 'x' | 'y'> & Partial<Size>

/** A place by hand in fractions of the chart. Files may name the far edges instead of the extent. */
function layoutOf(svg: Element, part: 'plot' | 'legend') {
  const [x, y, width, height] = ['X', 'Y', 'Width', 'Height'].map((name) => numberFact(svg, `${part}Layout${name}`))
  // In edge mode the value is the far edge: x 0.1 and width 0.9 mean an extent of 0.8. An edge
  // before the start gives 0, not a negative size.
  const extent = (value: number | undefined, name: string, start = 0) =>
    value !== undefined && factOf(svg, `${part}Layout${name}Mode`) === 'edge' ? Math.max(0, value - start) : value
  return { x, y, width: extent(width, 'Width', x), height: extent(height, 'Height', y) }
}

/** Where the series are drawn. */
export const chartPlotAreaBox = (svg: Element): ChartBox => frontOf(plotRoom(svg), chartDepth(svg))

/** The room for the plot: by hand, or beside the legend. */
function plotRoom(svg: Element): ChartBox {
  const size = chartSize(svg)
  const left = numberFact(svg, 'plotInsetLeft') ?? 10
  const bottom = numberFact(svg, 'plotInsetBottom') ?? 12
  const opposite = numberFact(svg, 'plotInsetRight') ?? 0
  // Only a legend at the top pushes the plot down: `legendRows` of 3 moves its top from 5 to 9.5.
  const rows = factOf(svg, 'chartLegendPosition') === 't' ? numberFact(svg, 'legendRows') : undefined
  const top = rows ? 6.5 + rows : 5
  const inner = {
    x: left,
    y: top,
    width: rounded(size.width - left - Math.max(5, opposite)),
    height: rounded(size.height - top - bottom),
  }
  const { x, y, width, height } = layoutOf(svg, 'plot')
  // One value by hand is enough to take this path; the missing ones come from `base`, and the
  // legend's default room is no longer taken off.
  if ([x, y, width, height].some((value) => value !== undefined)) {
    const isInner = factOf(svg, 'plotLayoutTarget') === 'inner'
    const base = isInner ? inner : { x: 4, y: 3, width: size.width - 8, height: size.height - 8 }
    const box = {
      x: x === undefined ? base.x : rounded(x * size.width),
      y: y === undefined ? base.y : rounded(y * size.height),
      width: width === undefined ? base.width : rounded(width * size.width),
      height: height === undefined ? base.height : rounded(height * size.height),
    }
    // The outer box also holds the labels of the axes.
    const labels = left - 4
    if (isInner) {
      // Moves the left edge right to `plotLabelRoom`, by a third of the width at most and never to
      // the left. For x 8 and width 60, a room of 12 cuts 4 and one of 40 cuts 20.
      const cut = clamped(numberFact(svg, 'plotLabelRoom') ?? 0, box.x, box.x + box.width / 3) - box.x
      const shift = numberFact(svg, 'legendShift')
      // The legend limits the right edge only if it was shifted; otherwise the drawing's edge
      // does.
      const end = shift ? (chartLegendLayoutBox(svg)?.x ?? 0.83 * size.width) - shift - 2 : size.width
      // The right edge keeps at least half the box. As the cut takes a third at most, a sixth of
      // the width remains whatever the other facts say.
      const right = Math.max(box.x + box.width / 2, Math.min(box.x + box.width, end - opposite))
      return { ...box, x: rounded(box.x + cut), width: rounded(right - box.x - cut) }
    }
    // With the default left inset of 10 the labels take 6, so a box narrower than 18 is left as it
    // is rather than squeezed further.
    return box.width < 3 * labels
      ? box
      : { ...box, x: rounded(box.x + labels), width: rounded(box.width - labels), height: rounded(box.height - 5) }
  }

  // A hidden legend, or one that lies over the plot, takes no room.
  if (factOf(svg, 'chartLegendVisible') === 'false' || factOf(svg, 'chartLegendOverlay') === 'true') return inner
  const legend = chartLegendLayoutBox(svg)
  const position = factOf(svg, 'chartLegendPosition')
  if (position === 'r') {
    const shift = numberFact(svg, 'legendShift') ?? 0
    // In a drawing 100 wide with the default insets, the legend's place at 82 less a gap of 2 ends
    // the plot at 80, so it is 70 wide instead of 85.
    const right = Math.min(
      inner.x + inner.width,
      (legend?.x ?? 0.82 * size.width) - 0.02 * size.width - shift - opposite,
    )
    // If 24 units or fewer would remain, the plot keeps its full width and the legend may overlap
    // it.
    return right > inner.x + 24 ? { ...inner, width: rounded(right - inner.x) } : inner
  }
  if (position === 'l') {
    // By default the legend ends at 3 + 16 + 2 = 21 percent of the width. The next line adds
    // whatever the left inset has beyond its usual 10, so wide axis labels still fit between
    // legend and plot.
    const after = (legend?.x ?? 0.03 * size.width) + (legend?.width ?? 0.16 * size.width) + 0.02 * size.width
    const start = Math.max(inner.x, after + inner.x - 10)
    const end = inner.x + inner.width
    return start < end - 24 ? { ...inner, x: rounded(start), width: rounded(end - start) } : inner
  }
  return inner
}

export function chartLegendLayoutBox(svg: Element): LegendBox | undefined {
  const size = chartSize(svg)
  const { x, y, width, height } = layoutOf(svg, 'legend')
  if ([x, y, width, height].every((value) => value === undefined)) return undefined
  // The usual first place fills in a missing x or y. It is asked for without a box, as this
  // function is what makes the box.
  const first = chartLegendEntryPosition(factOf(svg, 'chartLegendPosition') ?? 'b', 0, 1, undefined, size)
  // Width and height stay absent when not given, because later steps choose their spacing by
  // whether they exist.
  return {
    x: x === undefined ? first.x : rounded(x * size.width),
    y: y === undefined ? first.y : rounded(y * size.height),
    ...(width !== undefined && { width: rounded(width * size.width) }),
    ...(height !== undefined && { height: rounded(height * size.height) }),
  }
}

const isAcross = (position: string): boolean => position !== 'l' && position !== 'r'

/**
 * Gives the top left corner of an entry by even steps. `count` must include the "+n more" entry,
 * or the steps come out too wide for all of them.
 */
export function chartLegendEntryPosition(
  position: string,
  entry: number,
  count = 1,
  box?: LegendBox,
  { width, height }: Size = { width: 100, height: 60 },
): { x: number; y: number } {
  if (box) {
    if (['t', 'b', 'tr'].includes(position)) {
      // Three entries in a box 60 wide stand 20 apart; without a width, or for a single entry, the
      // step is 22.
      const step = box.width !== undefined && count > 1 ? Math.max(8, box.width / count) : 22
      return { x: rounded(box.x + entry * step), y: rounded(box.y) }
    }
    const step = box.height !== undefined && count > 1 ? clamped(box.height / count, LEAST_LINE, 7) : 6
    // A box of known height gets a fifth of a step as space above its first entry.
    return { x: rounded(box.x + 0.5), y: rounded(box.y + entry * step + (box.height === undefined ? 0 : step * 0.2)) }
  }
  // Many names at a side stand closer together.
  const line = clamped((height - 8) / Math.max(1, count), LEAST_LINE, 6)
  // The column is centred but starts no higher than 8: five entries in a height of 60 have lines
  // of 6 and start at 15.
  const top = Math.max(8, (height - line * count) / 2)
  // Steps stay between 12 and 24. Five entries in a width of 100 get 17.6 each and start at 6.
  const step = Math.min(24, Math.max(12, (width - 12) / Math.max(1, count)))
  const left = Math.max(6, (width - step * count) / 2)
  if (position === 'l') return { x: rounded(0.03 * width), y: rounded(top + line * entry) }
  if (position === 'r') return { x: rounded(0.83 * width), y: rounded(top + line * entry) }
  if (position === 't') return { x: rounded(left + entry * step), y: 2.5 }
  if (position === 'tr') return { x: rounded(0.55 * width + entry * Math.min(18, step)), y: 2.5 }
  return { x: rounded(left + entry * step), y: rounded(height - 4.5) }
}

/**
 * The indices are the source's own numbers of series or points; they go into the entry attributes
 * and are matched against the hidden entries. The family only picks the default position, bottom
 * for series and right for categories.
 */
interface LegendSource {
  readonly family: 'series' | 'category'
  indices(): readonly number[]
  color(index: number): string
  text(index: number): string
  /** How the series looks in the plot; slices and bars are squares. */
  look?(index: number): 'line' | 'dot' | undefined
}

/** The least distance between two lines. */
const LEAST_LINE = 2.2

/** As many names as there is room for. */
const roomFor = (position: string, { width, height }: Size, box: LegendBox | undefined): number =>
  isAcross(position)
    ? Math.floor((width - 12) / 12)
    : box && box.height === undefined
      ? Math.floor((height - 8) / 6)
      : Math.floor((height - (box?.y ?? 8)) / LEAST_LINE)

const gapOf = (fontSize: number) => fontSize / 2
const swatchOf = (fontSize: number) => rounded(Math.min(2.2, fontSize * 0.9))

/** The height of letters that have none of their own. */
export const USUAL_LEGEND = 2.35

/** Smaller letters than this share of the wanted size are for names that fit in no other way. */
const LEAST_SHARE = 0.85
/**
 * Names that would need more rows than this fall back to a single row, or to fixed steps.
 */
const MOST_ROWS = 3
const rowHeight = (fontSize: number) => 1.4 * fontSize

/**
 * The last term is the space after a name, so widths can be added up without separate gaps.
 */
const entryWidth = (name: string, fontSize: number, look: RenderTextStyle | undefined): number =>
  swatchOf(fontSize) + gapOf(fontSize) + textWidth(name, fontSize, look) + fontSize * 0.8

/** The rows below or above a chart of that width in which names stand that need more than one: how many are in each. */
function rowsBelow(names: readonly string[], wanted: number, width: number, look: RenderTextStyle | undefined) {
  const widths = names.map((name) => entryWidth(name, wanted, look))
  const room = width - 4
  // Undefined also means that one row will do: in a room of 96, a total of up to about 112 fits
  // once the letters shrink to 85 percent.
  if (widths.reduce((sum, one) => sum + one, 0) * LEAST_SHARE <= room) return undefined
  const rows: number[] = []
  let left = 0
  // Fills each row in order until a name no longer fits. `left` starts at 0 so that the first name
  // opens the first row.
  for (const one of widths) {
    // A single name wider than a whole row can't be helped by more rows.
    if (one > room) return undefined
    if (one > left) {
      rows.push(0)
      left = room
    }
    rows[rows.length - 1]!++
    left -= one
  }
  return rows.length <= MOST_ROWS ? rows : undefined
}

/** What the rows of a legend below or above take beyond one. */
export function roomOfRows(names: readonly string[], size: number, width: number, look?: RenderTextStyle): number {
  const rows = rowsBelow(names, size, width, look)
  return rows ? rounded((rows.length - 1) * rowHeight(size)) : 0
}

/**
 * The places of names in several rows; nothing for those that stand in one. Below a chart the last row is where a single
 * one stands, elsewhere the first.
 */
function rowsOf(
  names: readonly string[],
  wanted: number,
  look: RenderTextStyle | undefined,
  { width, box, isBelow }: { readonly width: number; readonly box?: LegendBox | undefined; readonly isBelow: boolean },
) {
  const [from, to] = box?.width ? [box.x, box.x + box.width] : [2, width - 2]
  // `rowsBelow` takes 4 off the width it gets, so adding 4 makes its room exactly the span from
  // `from` to `to`.
  const rows = rowsBelow(names, wanted, to - from + 4, look)
  // Rows may exceed the height of a box by one letter size. A box without a height counts as 0
  // high and so never gets several rows.
  if (!rows || (box && rows.length * rowHeight(wanted) > (box.height ?? 0) + wanted)) return undefined
  const widths = names.map((name) => entryWidth(name, wanted, look))
  const places: number[] = []
  const rises: number[] = []
  for (const [row, count] of rows.entries()) {
    // `places` holds the names already placed, so its length is where this row starts in `widths`.
    const own = widths.slice(places.length, places.length + count)
    let next = (from + to - own.reduce((sum, one) => sum + one, 0)) / 2
    for (const one of own) {
      places.push(rounded(next))
      // A rise is subtracted from y later. Three rows below a chart rise by 2, 1 and 0 row
      // heights; elsewhere they go 0, 1 and 2 heights down.
      rises.push((isBelow ? rows.length - 1 - row : -row) * rowHeight(wanted))
      next += one
    }
  }
  return { places, rises, fontSize: rounded(wanted) }
}

/** The places of a row in which each name takes the room that it needs; nothing when they don't all fit. */
function rowOf(
  names: readonly string[],
  wanted: number,
  box: LegendBox | undefined,
  { width }: Size,
  look: RenderTextStyle | undefined,
) {
  const [from, to] = box?.width ? [box.x, box.x + box.width] : [2, width - 2]
  const placesAt = (fontSize: number, apart = 0.8) => {
    // `entryWidth` already includes 0.8 of a letter size as space, so only the difference is
    // added; an `apart` of 0.3 takes half a letter size off each entry.
    const widths = names.map((name) => entryWidth(name, fontSize, look) + fontSize * (apart - 0.8))
    const total = widths.reduce((sum, one) => sum + one, 0)
    if (total > to - from) return undefined
    let next = (from + to - total) / 2
    const places = widths.map((one) => {
      const place = rounded(next)
      next += one
      return place
    })
    return { places, fontSize: rounded(fontSize) }
  }
  const least = Math.min(wanted, 1.2)
  // Tries the wanted size first and goes down by 0.15, so the first hit is the largest of these
  // sizes that fits. The least size is left to the last line, with normal and then with tight
  // spacing.
  for (let fontSize = wanted; fontSize > least; fontSize -= 0.15) {
    const row = placesAt(fontSize)
    if (row) return row
  }
  // The smallest letters may stand close together.
  return placesAt(least) ?? placesAt(least, 0.3)
}

/** Of letters, between two lines of one name. */
const LINE = 1.1

interface Beside {
  /**
   * The letter size to start from, and below it the width there is for a name.
   */
  readonly given: number
  readonly beside: number
  /** From one name to the next. */
  readonly line: number
  readonly look: RenderTextStyle | undefined
}

/** Names at a side on several lines each, in the largest letters in which all are whole. */
function wrappedNames(names: readonly string[], { given, beside, line, look }: Beside) {
  // Sizes of 1.5 and less are not tried; the caller then keeps names on one line and shortens them
  // where needed.
  for (let fontSize = given; fontSize > 1.5; fontSize -= 0.15) {
    const lines = names.map((name) => chartTitleLines(name, beside, (letter) => textWidth(letter, fontSize, look)))
    const most = Math.max(...lines.map(({ length }) => length))
    // The lines joined by spaces must give the name back, which rules out sizes at which a name
    // was cut or a word was split.
    const isWhole = lines.every((parts, index) => parts.join(' ') === names[index]!.trim())
    // Two lines at size 2 need (2.2 + 0.2) * 2 = 4.8 and fit a distance of 6; three need 7 and
    // don't.
    if (isWhole && (most * LINE + 0.2) * fontSize <= line) return { lines, fontSize: rounded(fontSize) }
  }
  return undefined
}

export function renderChartLegend(context: ChartContext, svg: Element, source: LegendSource): void {
  if (factOf(svg, 'chartLegendVisible') === 'false' || factOf(svg, 'chartLegendDeclared') === 'false') return
  const prefix = factOf(svg, 'className') ?? ''
  const position = factOf(svg, 'chartLegendPosition') ?? (source.family === 'series' ? 'b' : 'r')
  const textStyle = chartTextStyleFromDataset(svg, 'legendText')
  const box = chartLegendLayoutBox(svg)
  const size = chartSize(svg)
  // Empty pieces must go before the conversion, since `Number('')` is 0 and would hide the first
  // entry.
  const hidden = new Set((factOf(svg, 'chartLegendHiddenEntries') ?? '').split(/\s+/).filter(Boolean).map(Number))
  const visible = source.indices().filter((index) => !hidden.has(index))
  const wanted = textStyle?.fontSize ? Math.min(LARGEST_LEGEND, drawnFontSize(svg, textStyle.fontSize)) : USUAL_LEGEND
  const names = visible.map((index) => source.text(index))
  const isInRows = position === 'b' || position === 't'
  const isBelow = position === 'b' && !box
  const rows = isInRows ? rowsOf(names, wanted, textStyle, { width: size.width, box, isBelow }) : undefined
  const row = rows ?? (isInRows ? rowOf(names, wanted, box, size, textStyle) : undefined)
  // A row that fits shows every entry; otherwise the room is estimated, with four places as the
  // least.
  const room = row ? visible.length : Math.max(4, roomFor(position, size, box))
  // When entries are cut, one place is kept for the note: ten entries in a room of eight show
  // seven and "+3 more".
  const shown = visible.slice(0, visible.length > room ? room - 1 : room)
  const cut = visible.length - shown.length
  setFacts(svg, { chartLegendTotalVisibleEntries: visible.length, chartLegendDisplayedEntries: shown.length })
  // The fact is removed when nothing is cut, so an earlier drawing can't leave a stale count.
  if (cut) setFacts(svg, { chartLegendTruncatedEntries: cut })
  else removeFact(svg, 'chartLegendTruncatedEntries')

  const color = box ? '#57606a' : '#373d3f'
  const ground = factOf(svg, 'chartLegendFill')
  const shift = numberFact(svg, 'legendShift') ?? 0
  const count = shown.length + (cut ? 1 : 0)
  const placeOf = (entry: number) => {
    const { x, y } = chartLegendEntryPosition(position, entry, count, box, size)
    // Places from a row are final, so the shift applies only to evenly stepped entries. Only
    // several rows have rises.
    return { x: row?.places[entry] ?? rounded(x - shift), y: rounded(y - (rows?.rises[entry] ?? 0)) }
  }
  // Lines stand as close as their letters need.
  const line = !isAcross(position) && count > 1 ? placeOf(1).y - placeOf(0).y : Infinity
  // In a column, letters take at most 85 percent of the distance between entries; across, `line`
  // is infinite and sets no limit.
  const given = row?.fontSize ?? Math.min(wanted, line * 0.85)
  const swatch = swatchOf(given)
  const dx = rounded(swatch + gapOf(given))
  // In a column at the side, all names have the size in which the longest fits, if it stays legible.
  const beside = isAcross(position) ? Infinity : size.width - placeOf(0).x - dx - 0.5
  // Measured at letter size 1, so dividing the room by it gives the size at which the longest name
  // just fits. The floor of 0.5 avoids a division by zero when names are empty.
  const longest = Math.max(
    0.5,
    widestOf(
      shown.map((index) => source.text(index)),
      1,
      textStyle,
    ),
  )
  // A room of 14 and a longest name of 10 would give 1.4, which is raised to 1.5; names that still
  // don't fit are shortened below.
  const whole = rounded(clamped(beside / longest, Math.min(given, 1.5), given))
  // Breaking names into lines is tried only when fitting them on one would shrink the letters
  // below 85 percent.
  const wrapped =
    whole < LEAST_SHARE * given ? wrappedNames(names, { given, beside, line, look: textStyle }) : undefined
  const fontSize = wrapped?.fontSize ?? whole
  if (ground && ground !== 'none' && box?.width && box.height) {
    // Names that need more room than the file gives them stand on the ground, too.
    const name = isAcross(position) ? 0 : dx + longest * fontSize + 1
    const last = isAcross(position) ? 0 : placeOf(count - 1).y + swatch + 0.5 - box.y
    // Must be appended before the entries, or it would cover them.
    appendSvg(context, svg, 'rect', {
      x: rounded(box.x - shift - 0.5),
      y: box.y,
      width: rounded(Math.max(box.width, name)),
      height: rounded(Math.max(box.height, last)),
      fill: ground,
    })
  }
  const classOf = (name: string) => (prefix ? classes(prefix, name) : undefined)
  for (const [entry, index] of shown.entries()) {
    const { x, y } = placeOf(entry)
    // An entry's room ends where the next begins, with the "+n more" note counted as an entry; a
    // column reaches to the edge of the drawing.
    const next = isAcross(position) && entry + 1 < count ? placeOf(entry + 1).x : size.width
    const room = row ? Infinity : Math.max(4, lettersIn(next - x - dx - 0.5, fontSize, textStyle))
    const shape = source.look?.(index)
    // A line's sample is a thin bar, moved down by half the difference so that it is centred where
    // a square would stand.
    const height = shape === 'line' ? 0.6 : swatch
    appendSvg(context, svg, 'rect', {
      class: classOf('chart-legend'),
      'data-legend-entry-index': index,
      x,
      y: rounded(y + (swatch - height) / 2),
      width: swatch,
      height,
      rx: shape === 'dot' ? rounded(swatch / 2) : undefined,
      fill: source.color(index),
    })
    const label = appendSvg(context, svg, 'text', {
      class: classOf('chart-legend-label'),
      'data-legend-entry-index': index,
      x: rounded(x + dx),
      y: rounded(y + swatch / 2 + fontSize * 0.36),
      'font-size': fontSize,
      fill: color,
    })
    applyChartSvgTextStyle(label, textStyle)
    // The style has just set its own size, so the fitted one must be written again after it;
    // otherwise the letters would no longer match the measured room.
    setAttributes(label, { 'font-size': fontSize })
    const lines = wrapped?.lines[entry] ?? []
    if (lines.length < 2) label.textContent = truncateChartText(source.text(index), room)
    else {
      // Lifts the first line by half the height of the others, which centres the block: three
      // lines at size 2 start 2.2 higher, and each next one goes 2.2 down.
      const up = rounded(-((lines.length - 1) * LINE * fontSize) / 2)
      for (const [at, text] of lines.entries()) {
        const dy = at ? rounded(LINE * fontSize) : up
        // The space at the end keeps words of neighbouring lines apart in the label's text
        // content.
        appendSvg(context, label, 'tspan', { x: rounded(x + dx), dy }, at + 1 < lines.length ? `${text} ` : text)
      }
    }
  }
  if (!cut) return
  // The note stands where the next entry would, the place that was kept free when the entries were
  // cut.
  const { x, y } = placeOf(shown.length)
  const more = appendSvg(context, svg, 'text', {
    class: classOf('chart-legend-more'),
    'data-legend-truncated': cut,
    'data-total-entry-count': visible.length,
    'data-displayed-entry-count': shown.length,
    x,
    y: rounded(y + swatch / 2 + fontSize * 0.36),
    fill: '#373d3f',
  })
  applyChartSvgTextStyle(more, textStyle)
  setAttributes(more, { 'font-size': fontSize })
  more.textContent = `+${cut} more`
}

/** One entry for each series. */
export function appendChartLegend(
  context: ChartContext,
  svg: Element,
  series: readonly RenderSeries[],
  type = '',
): void {
  renderChartLegend(context, svg, {
    family: 'series',
    indices: () => series.map((_, index) => index),
    color: (index) => chartSeriesFillColor(series[index]!, index),
    text: (index) => series[index]!.name || `Series ${index + 1}`,
    look: (index) => {
      // A series' own type goes before that of the chart, so mixed charts show a fitting sample
      // for each. Types that start with `line3D` are excluded and get squares.
      const own = series[index]!.chartType ?? type
      return /^(?:line(?!3D)|radar)/.test(own) ? 'line' : /^(?:scatter|bubble)/.test(own) ? 'dot' : undefined
    },
  })
}

/** Slices have an entry each, and so have the bars of a single series if each has a colour of its own. */
const hasPointEntries = ({ type, series: [first, another], varyColors }: RenderChart): boolean =>
  chartFamily(type) === 'pie' ||
  (chartFamily(type) === 'bar' && varyColors === true && !another && first?.dataPoints?.length === first?.values.length)

/** What stands in the legend of a chart. */
export const legendNames = (chart: RenderChart): readonly string[] =>
  hasPointEntries(chart) ? chartCategoriesOf(chart.series) : chart.series.map(({ name }) => name ?? '')

export function appendBarLegend(
  context: ChartContext,
  svg: Element,
  series: readonly RenderSeries[],
  chart: RenderChart,
): void {
  // Point entries cover all values of the first series, even gaps and zeros, so `series` must not
  // be empty here.
  if (hasPointEntries(chart)) appendCategoryLegend(context, svg, series, [...series[0]!.values.keys()])
  else appendChartLegend(context, svg, series, chart.type)
}

/**
 * Only positive values make a slice: [4, 0, 6] gives entries 0 and 2, which remain the indexes of
 * the source.
 */
const slicesOf = ({ values }: RenderSeries): readonly number[] =>
  values.flatMap((value, index) => (isFiniteValue(value) && value > 0 ? [index] : []))

/** One entry for each slice of a pie, or for the given points. */
export function appendCategoryLegend(
  context: ChartContext,
  svg: Element,
  series: readonly RenderSeries[],
  points?: readonly number[],
): void {
  const [first] = series
  if (!first) return
  const entries = points ?? slicesOf(first)
  const categories = chartCategoriesOf(series)
  renderChartLegend(context, svg, {
    family: points ? 'series' : 'category',
    indices: () => entries,
    // The colour gets both the point's index and its rank among the entries: with entries 0 and 2,
    // point 2 has rank 1.
    color: (index) => chartPointColor(first, index, entries.indexOf(index)),
    text: (index) => categories[index] || `Point ${index + 1}`,
  })
}
