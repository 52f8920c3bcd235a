/*
 * Lays out extended charts as a flat list of shapes and texts, in two passes, because text sizes
 * are known only to the page. The first pass builds a `ChartPlan` and hands out its texts; the
 * second builds the same plan again and draws it with the measured sizes. Both passes must
 * therefore add the same texts in the same order. While planning, each piece adds its texts at
 * once and leaves a closure for drawing. The closures run in order and share `area`: title and
 * legend cut their part off, and the plot fills the rest.
 */
import { chartTitleLines, type RenderChart, type RenderSeries } from '@/graphics/charts'
import type { ExtendedChart } from '@/word/model'
import type { ExtendedChartText } from '@/word/session/model'
import { type Box, type Graphic, Scene, type TextMetric, TextSheet } from './scene'

const GREY = '#595959'
const GRID = '#D9D9D9'
const PALETTE = ['#4472C4', '#ED7D31', '#A5A5A5', '#FFC000', '#5B9BD5', '#70AD47']

type TextKind = 'title' | 'category_ticks' | 'value_ticks' | 'labels' | 'legend'
const SIZES: Readonly<Record<TextKind, number>> = { title: 14, category_ticks: 9, value_ticks: 9, labels: 9, legend: 9 }

/** Draws into the room that is left. */
type Draw = (scene: Scene, area: Box) => void

const numbers = new Intl.NumberFormat('en-US', { maximumFractionDigits: 2 })
const shown = (value: number): string => numbers.format(value)

/** Round steps over a range that holds all values. */
function scaleOf(values: readonly number[]): {
  readonly low: number
  readonly high: number
  readonly ticks: readonly number[]
} {
  // Both searches start at 0, so zero is on the scale even when no value is near it. Bars need
  // that as their base.
  const least = values.reduce((low, value) => Math.min(low, value), 0)
  const most = values.reduce((high, value) => Math.max(high, value), 0)
  // When the values are all zero the span would be 0 and its logarithm useless, so 1 stands in.
  const span = most - least || 1
  const power = 10 ** Math.floor(Math.log10(span / 5))
  // Takes the smallest round step that needs at most six steps. For values up to 7 the power is 1;
  // a step of 1 would need seven, so 2 is chosen, with ticks 0, 2, 4, 6 and 8.
  const step = [1, 2, 2.5, 5, 10].map((factor) => factor * power).find((one) => span / one <= 6) ?? 10 * power
  const low = Math.floor(least / step) * step
  // With no value above zero the upper end would be 0; one step of room is added instead.
  const high = Math.ceil(most / step) * step || step
  const count = Math.round((high - low) / step)
  // Rounding to 12 digits removes the residue of binary fractions, such as 0.30000000000000004 for
  // three steps of 0.1.
  return {
    low,
    high,
    ticks: Array.from({ length: count + 1 }, (_, index) => Number((low + index * step).toPrecision(12))),
  }
}

/**
 * Holds the texts of one chart and the closures that draw it. The constructor does the planning,
 * so `sheet` is complete before `draw` is called.
 */
class ChartPlan {
  readonly sheet = new TextSheet()
  private readonly draws: Draw[] = []

  constructor(
    private readonly chart: ExtendedChart,
    private readonly record: RenderChart,
  ) {
    // The order counts twice: it fixes the order of the texts, and it lets title and legend claim
    // their room before the plot.
    this.title()
    this.legend()
    // `plot` runs now, to add its texts; just the closure it returns waits for `draw`.
    this.draws.push(this.plot())
  }

  /**
   * `metrics` must match `sheet.texts` in order, since sizes are looked up by the ids given out
   * while planning.
   */
  draw(width: number, height: number, metrics: readonly TextMetric[]): Graphic[] {
    const scene = new Scene(this.sheet.texts, metrics)
    this.area = { x: 8, y: 8, width: width - 16, height: height - 16 }
    // `area` is read afresh for each closure, because the one before may have replaced it.
    for (const draw of this.draws) draw(scene, this.area)
    return scene.graphics
  }

  /**
   * The room still free. Closures replace the box rather than change it.
   */
  private area: Box = { x: 0, y: 0, width: 0, height: 0 }

  /**
   * Adds a text and returns the id under which its size is found later. A style from the chart
   * wins over the defaults, also over the colour passed in. A style colour may come without its
   * `#` and then gets one.
   */
  private text(value: string, kind: TextKind, color = GREY): number {
    const { fontFamily = 'Calibri', bold, italic, fontSize = SIZES[kind], color: own } = this.chart.style?.[kind] ?? {}
    return this.sheet.add(value, {
      fontFamily,
      fontSize,
      color: own ? (own.startsWith('#') ? own : `#${own}`) : color,
      ...(bold && { bold }),
      ...(italic && { italic }),
    })
  }

  /**
   * The colour of the point wins, then that of the series, then the palette, which starts over
   * after its last entry: index 6 gives the first colour again.
   */
  private color(index: number, series?: RenderSeries, point?: number): string {
    const own = series?.dataPoints?.find((one) => one.index === point)?.color
    return own ?? series?.color ?? PALETTE[index % PALETTE.length]!
  }

  private title(): void {
    const { title } = this.chart
    if (!title) return
    const id = this.text(title, 'title')
    // Wrapping needs the widths of single letters, so each distinct letter is added as a text of
    // its own. The ellipsis is added too, so that a shortened line can be measured.
    const letters = new Map([...new Set(`${title}…`)].map((letter) => [letter, this.text(letter, 'title')]))
    this.draws.push((scene, { x, y, width, height }) => {
      const line = scene.size(id).height
      const lines = chartTitleLines(title, width, (letter) => scene.size(letters.get(letter)!).width)
      // The lines are parts of the one title text and share its id, which also gives the line
      // height.
      for (const [index, value] of lines.entries()) scene.part(id, value, x + width / 2, y + index * line)
      // Two lines of height 10 take 28 from the top of the area: 20 for the text and 8 as a gap.
      const band = lines.length * line + 8
      this.area = { x, y: y + band, width, height: height - band }
    })
  }

  private legend(): void {
    const { legend, series, type } = this.record
    if (!legend) return
    // A waterfall colours its bars by direction, so its legend explains palette entries 0, 1 and
    // 2, the same that `waterfall` picks. Other charts list their series, in the colour of the
    // first point if it has one.
    const entries =
      type === 'waterfallChart'
        ? [
            ['Increase', this.color(0)],
            ['Decrease', this.color(1)],
            ['Total', this.color(2)],
          ]
        : series.map((one, index) => [one.name ?? `Series ${index + 1}`, this.color(index, one, 0)])
    const ids = entries.map(([name, color]) => ({ id: this.text(name!, 'legend'), color: color! }))
    this.draws.push((scene, { x, y, width, height }) => {
      // The 24 beside the text are the square of 8, a gap of 4 and 12 before the next entry.
      const widths = ids.map(({ id }) => scene.size(id).width + 24)
      const total = widths.reduce((sum, one) => sum + one, 0)
      const line = Math.max(...ids.map(({ id }) => scene.size(id).height))
      const isBelow = legend.position === 'b'
      const middle = isBelow ? y + height - line / 2 : y + line / 2
      // Centred when it fits. A legend that is too wide starts at the left edge and runs on.
      let left = x + Math.max(0, (width - total) / 2)
      for (const [index, { id, color }] of ids.entries()) {
        scene.rect({ x: left, y: middle - 4, width: 8, height: 8 }, color)
        scene.text(id, left + 12, middle)
        left += widths[index]!
      }
      // Only position `b` puts the legend below; the others all draw it on top, and just then does
      // the plot move down.
      this.area = { x, y: isBelow ? y : y + line + 8, width, height: height - line - 8 }
    })
  }

  /**
   * Each method called here adds its texts right away and returns the drawing. Types without a
   * drawing of their own become a table.
   */
  private plot(): Draw {
    switch (this.record.type) {
      case 'waterfallChart':
        return this.waterfall()
      case 'treemapChart':
        return this.treemap()
      case 'sunburstChart':
        return this.sunburst()
      case 'histogramChart':
        return this.histogram()
      case 'boxWhiskerChart':
        return this.boxes()
      case 'funnelChart':
        return this.funnel()
      case 'barChart':
        return this.pareto()
      default:
        return this.table()
    }
  }

  /** Two axes; `marks` draws between them, given how values become heights and which band each category has. */
  private axes(
    categories: readonly string[],
    values: readonly number[],
    marks: (scene: Scene, y: (value: number) => number, band: (index: number) => Box) => void,
    right?: readonly string[],
  ): Draw {
    // Tick, category and right-hand texts are added here, outside the closure, so that they can be
    // measured before drawing.
    const { low, high, ticks } = scaleOf(values)
    const tickIds = ticks.map((tick) => this.text(shown(tick), 'value_ticks'))
    const nameIds = categories.map((name) => this.text(name, 'category_ticks'))
    const rightIds = right?.map((name) => this.text(name, 'value_ticks')) ?? []
    return (scene) => {
      const { area } = this
      const widest = (ids: readonly number[]) => ids.reduce((most, id) => Math.max(most, scene.size(id).width), 0)
      const left = widest(tickIds) + 8
      const after = right ? widest(rightIds) + 8 : 0
      // What the labels on both sides leave is split evenly. Without categories it counts as one
      // band, which avoids a division by zero.
      const bandWidth = (area.width - left - after) / Math.max(1, categories.length)
      // Names are slanted together as soon as the widest leaves less than 2 of its band free. With
      // a widest name of 50 and a line of 10 they then take 46 below the plot, instead of 16 when
      // level.
      const isSlanted = widest(nameIds) > bandWidth - 2
      const line = nameIds.length > 0 ? scene.size(nameIds[0]!).height : 0
      const below = isSlanted ? widest(nameIds) * 0.72 + line : line + 6
      const plot = {
        x: area.x + left,
        y: area.y + 6,
        width: area.width - left - after,
        height: area.height - below - 6,
      }
      // Turns a value into a height, with `low` at the bottom and `high` at the top. On a scale
      // from 0 to 8, the value 2 lies three quarters of the way down.
      const y = (value: number) => plot.y + plot.height * (1 - (value - low) / (high - low || 1))
      for (const [index, tick] of ticks.entries()) {
        scene.line([plot.x, y(tick)], [plot.x + plot.width, y(tick)], GRID)
        scene.text(tickIds[index]!, plot.x - 6, y(tick), 'right')
      }
      for (const [index, id] of rightIds.entries()) {
        // Right-hand labels are spread evenly from bottom to top and do not follow the value
        // scale. Of six, the first is at the bottom and the last at the top.
        const at = plot.y + plot.height * (1 - index / Math.max(1, rightIds.length - 1))
        scene.text(id, plot.x + plot.width + 6, at)
      }
      // A band has the full height of the plot; just its place and width depend on the category.
      const band = (index: number): Box => ({ ...plot, x: plot.x + index * bandWidth, width: bandWidth })
      marks(scene, y, band)
      for (const [index, id] of nameIds.entries()) {
        const center = plot.x + (index + 0.5) * bandWidth
        if (isSlanted) scene.slanted(id, center, plot.y + plot.height + 4)
        else scene.text(id, center, plot.y + plot.height + 4 + line / 2, 'center')
      }
    }
  }

  /** Labels of points, when the chart shows them. */
  private labels(series: RenderSeries | undefined, texts: readonly string[]): readonly number[] {
    // Without shown values the list is empty, and callers skip the label when they find no id at
    // an index.
    return series?.dataLabels?.showValue ? texts.map((text) => this.text(text, 'labels')) : []
  }

  private waterfall(): Draw {
    const [series] = this.record.series
    const totals = new Set(series?.subtotals)
    let reached = 0
    // Bars start where the one before ended; a total starts at 0 and resets the sum to its own
    // value. For 4, 2, -1 and a total of 5 the bars run 0 to 4, 4 to 6, 6 to 5 and 0 to 5. A null
    // counts as 0.
    const bars = (series?.values ?? []).map((value, index) => {
      const from = totals.has(index) ? 0 : reached
      reached = totals.has(index) ? (value ?? 0) : reached + (value ?? 0)
      return { from, to: reached, isTotal: totals.has(index) }
    })
    const ids = this.labels(
      series,
      (series?.values ?? []).map((value) => shown(value ?? 0)),
    )
    const names = bars.map((_, index) => series?.categories?.[index] ?? String(index + 1))
    // Both ends of the bars go into the scale, since the running sum can reach further than any
    // single value.
    return this.axes(
      names,
      bars.flatMap(({ from, to }) => [from, to]),
      (scene, y, band) => {
        for (const [index, { from, to, isTotal }] of bars.entries()) {
          const { x, width } = band(index)
          // A falling bar starts at its upper end, so the ends are sorted before the rectangle is
          // made.
          const [top, bottom] = [Math.min(y(from), y(to)), Math.max(y(from), y(to))]
          const own = series?.dataPoints?.find((one) => one.index === index)?.color
          // A bar without change counts as an increase. The colour of the series is not used, so
          // that it cannot hide the three meanings.
          const color = own ?? this.color(isTotal ? 2 : to < from ? 1 : 0)
          // The bar leaves 0.17 of its band free on both sides. It is at least 1 high, so a change
          // of 0 still shows.
          scene.rect({ x: x + width * 0.17, y: top, width: width * 0.66, height: Math.max(1, bottom - top) }, color)
          // Joins this bar to the next at the level reached: from 0.83 of this band to 0.17 of the
          // next. The last bar has none.
          if (index + 1 < bars.length) scene.line([x + width * 0.83, y(to)], [x + width * 1.17, y(to)], '#A6A6A6', 0.75)
          if (ids[index] !== undefined) scene.text(ids[index], x + width / 2, top - 8, 'center')
        }
      },
    )
  }

  private pareto(): Draw {
    const { series } = this.record
    // The `lineChart` series is drawn as a curve of shares over the bars of the other series, and
    // adds the percent labels on the right.
    const bars = series.filter((one) => one.chartType !== 'lineChart')
    const line = series.find((one) => one.chartType === 'lineChart')
    const names = bars[0]?.categories ?? []
    const shares = line && ['0%', '20%', '40%', '60%', '80%', '100%']
    // Just the bars set the value scale; the shares are measured against the height of the plot.
    const values = bars.flatMap((one) => one.values.map((value) => value ?? 0))
    const draw = (scene: Scene, y: (value: number) => number, band: (index: number) => Box) => {
      for (const [at, one] of bars.entries()) {
        for (const [index, value] of one.values.entries()) {
          const { x, width } = band(index)
          // Several bar series share a band side by side: with two, each gets half, less 1 on both
          // sides.
          const bar = width / bars.length
          // The top is whichever is higher, the zero line or the value, so negative bars hang
          // below zero.
          const top = Math.min(y(0), y(value ?? 0))
          const box = {
            x: x + at * bar + 1,
            y: top,
            width: Math.max(1, bar - 2),
            height: Math.abs(y(0) - y(value ?? 0)),
          }
          scene.rect(box, this.color(at, one, index))
        }
      }
      // Shares run from 0 to 1, matching 0% to 100% on the right: 0.8 lies a fifth of the way
      // down.
      const points = line?.values.map((share, index): readonly [string, ...number[]] => {
        const { x, y: top, width, height } = band(index)
        return [index === 0 ? 'move' : 'line', x + width / 2, top + height * (1 - (share ?? 0))]
      })
      if (points?.length) scene.path(points, 'none', { paint: this.color(1, line), width: 2 })
    }
    return this.axes(names, values, draw, shares)
  }

  private histogram(): Draw {
    // Empty points are dropped rather than counted as zeros.
    const values = this.record.series.flatMap((one) => one.values.filter((value) => value !== null))
    const low = values.reduce((least, value) => Math.min(least, value), Infinity)
    const high = values.reduce((most, value) => Math.max(most, value), -Infinity)
    const spread = deviation(values)
    // As wide as keeps the noise of so many values low.
    const wanted = spread > 0 ? (3.49 * spread) / Math.cbrt(values.length) : high - low
    // Between 1 and 50 bins, or none without values. For 1 to 5 the spread is about 1.58 and the
    // wanted width about 3.23, so the range of 4 gives two bins.
    const count = values.length === 0 ? 0 : Math.max(1, Math.min(50, Math.ceil((high - low) / (wanted || 1))))
    // Equal values have a range of 0; they share one bin of width 1, so three times 7 gives "[7,
    // 8]".
    const step = (high - low) / (count || 1) || 1
    // With `low` 1 and a step of 2, the value 3 gives place 0 and 4 gives place 1. The lowest
    // value would give -1 and is lifted to 0.
    const bins = Array.from({ length: count }, () => 0)
    // A value on a border belongs to the range before it.
    for (const value of values) bins[Math.max(0, Math.min(count - 1, Math.ceil((value - low) / step) - 1))]!++
    const names = bins.map((_, index) => {
      // The first range includes its lower border, as the lowest value is counted there; the
      // others exclude theirs.
      return `${index === 0 ? '[' : '('}${shown(low + index * step)}, ${shown(low + (index + 1) * step)}]`
    })
    return this.axes(names, bins, (scene, y, band) => {
      for (const [index, amount] of bins.entries()) {
        const { x, width } = band(index)
        const box = { x: x + 0.5, y: y(amount), width: Math.max(1, width - 1), height: y(0) - y(amount) }
        scene.rect(box, this.color(0, this.record.series[0], index))
      }
    })
  }

  private boxes(): Draw {
    const { series } = this.record
    // The categories of all series, each once and in the order first met. Series without
    // categories share one nameless band.
    const names = [...new Set(series.flatMap((one) => one.categories ?? ['']))]
    const groups = series.flatMap((one, at) =>
      names.flatMap((name, place) => {
        // Values belong to a category by position, so one category may hold many values, which
        // together form a box.
        const own = one.values.filter((value, index) => value !== null && (one.categories?.[index] ?? '') === name)
        const summary = boxOf(own as readonly number[])
        // A series without values in a category draws nothing there, but its slot stays free
        // because `at` is kept.
        return summary ? [{ ...summary, at, place, one }] : []
      }),
    )
    const values = groups.flatMap(({ low, high, outliers }) => [low, high, ...outliers])
    return this.axes(names, values, (scene, y, band) => {
      for (const { at, place, one, low, first, middle, third, high, mean, outliers } of groups) {
        const { x, width } = band(place)
        // The series share 0.8 of the band, and a box fills 0.8 of its slot. In a band of 100 with
        // two series a slot is 40, and the second box runs from 54 to 86.
        const slot = (width * 0.8) / series.length
        const left = x + width * 0.1 + at * slot + slot * 0.1
        const [right, center] = [left + slot * 0.8, left + slot * 0.4]
        const color = this.color(at, one)
        const line = { paint: GREY, width: 1 }
        // The whiskers stop at the edges of the box instead of running through it.
        scene.line([center, y(high)], [center, y(third)], GREY)
        scene.line([center, y(first)], [center, y(low)], GREY)
        for (const end of [low, high]) scene.line([center - slot * 0.2, y(end)], [center + slot * 0.2, y(end)], GREY)
        scene.rect({ x: left, y: y(third), width: right - left, height: Math.max(1, y(first) - y(third)) }, color, line)
        scene.line([left, y(middle)], [right, y(middle)], GREY)
        // A small cross marks the mean, next to the line for the middle value.
        const [my, size] = [y(mean), 3]
        scene.line([center - size, my - size], [center + size, my + size], GREY)
        scene.line([center - size, my + size], [center + size, my - size], GREY)
        for (const value of outliers) scene.circle([center, y(value)], 2, color, line)
      }
    })
  }

  private funnel(): Draw {
    const [series] = this.record.series
    const values = (series?.values ?? []).map((value) => value ?? 0)
    const names = values.map((_, index) => this.text(series?.categories?.[index] ?? '', 'category_ticks'))
    const amounts = values.map((value) => this.text(shown(value), 'labels', '#FFFFFF'))
    // The longest bar belongs to the largest amount, whatever its sign. If all are zero, 1 avoids
    // a division by zero.
    const most = values.reduce((high, value) => Math.max(high, Math.abs(value)), 0) || 1
    return (scene) => {
      const { x, y, width, height } = this.area
      const left = names.reduce((widest, id) => Math.max(widest, scene.size(id).width), 0) + 10
      const step = height / Math.max(1, values.length)
      for (const [index, value] of values.entries()) {
        // Bars share one centre, in the room right of the names: an amount half as large as the
        // largest gets half the width.
        const bar = ((width - left) * Math.abs(value)) / most
        const middle = y + (index + 0.5) * step
        const center = x + left + (width - left) / 2
        scene.rect(
          { x: center - bar / 2, y: middle - step * 0.47, width: bar, height: step * 0.94 },
          this.color(0, series, index),
        )
        scene.text(names[index]!, x + left - 8, middle, 'right')
        // The amount is written just when it fits inside its bar.
        if (scene.size(amounts[index]!).width < bar) scene.text(amounts[index]!, center, middle, 'center')
      }
    }
  }

  private treemap(): Draw {
    // Each series is a group whose area is the sum of its values. Negative and empty values count
    // as 0, which `divide` relies on.
    const groups = this.record.series.map((series, at) => ({
      series,
      at,
      name: series.name ? this.text(series.name, 'labels', '#FFFFFF') : undefined,
      total: series.values.reduce<number>((sum, value) => sum + Math.max(0, value ?? 0), 0),
      names: series.values.map((_, index) => this.text(series.categories?.[index] ?? '', 'labels', '#FFFFFF')),
    }))
    return (scene) => {
      const white = { paint: '#FFFFFF', width: 1 }
      for (const [index, group] of divide(
        this.area,
        groups.map(({ total }) => total),
      ).entries()) {
        const { series, at, name, names } = groups[index]!
        // A heading makes sense only beside other groups. It is also dropped when the name is too
        // wide or would take half the height or more; the leaves then get the whole box.
        const head = name !== undefined && groups.length > 1 ? scene.size(name).height + 4 : 0
        const isNamed = head > 0 && scene.size(name!).width + 8 < group.width && head * 2 < group.height
        if (isNamed) scene.rect({ ...group, height: head }, this.color(at, series, 0), white)
        if (isNamed) scene.text(name!, group.x + 4, group.y + head / 2)
        const top = isNamed ? head : 0
        const room = { ...group, y: group.y + top, height: group.height - top }
        const leaves = series.values.map((value) => Math.max(0, value ?? 0))
        // The boxes come back in the order of the values, so `leaf` also fits the names and
        // colours.
        for (const [leaf, box] of divide(room, leaves).entries()) {
          scene.rect(box, this.color(at, series, leaf), white)
          const size = scene.size(names[leaf]!)
          if (size.width + 6 < box.width && size.height < box.height)
            scene.text(names[leaf]!, box.x + 3, box.y + size.height / 2 + 1)
        }
      }
    }
  }

  private sunburst(): Draw {
    // Each series becomes a ring, the first one innermost.
    const rings = this.record.series.map((series) => ({
      series,
      names: series.values.map((_, index) => this.text(series.categories?.[index] ?? '', 'labels', '#FFFFFF')),
    }))
    return (scene) => {
      const { x, y, width, height } = this.area
      const [cx, cy] = [x + width / 2, y + height / 2]
      // The hole in the middle takes 0.6 of a ring. With two rings and a radius of 130 a step is
      // 50: the hole ends at 30 and the rings at 80 and 130.
      const step = Math.min(width, height) / 2 / (rings.length + 0.6)
      for (const [ring, { series, names }] of rings.entries()) {
        // Each ring is shared out by its own total, so it closes fully whatever the others hold. A
        // total of 0 becomes 1, and no piece is drawn.
        const total = series.values.reduce<number>((sum, value) => sum + Math.max(0, value ?? 0), 0) || 1
        const [inner, outer] = [(ring + 0.6) * step, (ring + 1.6) * step]
        // Starts at the top. As `y` grows downwards, growing angles run clockwise.
        let start = -Math.PI / 2
        for (const [index, value] of series.values.entries()) {
          const end = start + (2 * Math.PI * Math.max(0, value ?? 0)) / total
          if (end - start > 0.0001) {
            scene.path(sector(cx, cy, inner, outer, start, end), this.color(index, series, index), {
              paint: '#FFFFFF',
              width: 1,
            })
            const angle = (start + end) / 2
            const size = scene.size(names[index]!)
            const radius = (inner + outer) / 2
            // The name is written level, and just when it is shorter than the arc in the middle of
            // the ring, or fits across the ring with its height within that arc.
            const isRoomy =
              size.width < (end - start) * radius * 0.9 ||
              (size.width < step - 2 && size.height < (end - start) * radius)
            if (isRoomy)
              scene.text(names[index]!, cx + radius * Math.cos(angle), cy + radius * Math.sin(angle), 'center')
          }
          // Moves on even when a piece was too thin to draw.
          start = end
        }
      }
    }
  }

  /** Maps need borders of countries; their values are told instead. */
  private table(): Draw {
    const [series] = this.record.series
    const rows = (series?.values ?? []).map((value, index) => ({
      name: this.text(series?.categories?.[index] ?? '', 'category_ticks'),
      value: this.text(value === null ? '' : shown(value), 'value_ticks'),
    }))
    return (scene) => {
      const { x, y, width, height } = this.area
      const step = rows.length > 0 ? Math.max(scene.size(rows[0]!.name).height + 4, 1) : 1
      // Rows that do not fit are left out. With a text height of 10 a row takes 14, so a height of
      // 200 holds 14 rows.
      for (const [index, { name, value }] of rows.slice(0, Math.floor(height / step)).entries()) {
        const middle = y + (index + 0.5) * step
        scene.line([x, middle + step / 2], [x + width, middle + step / 2], GRID)
        scene.text(name, x + 4, middle)
        scene.text(value, x + width - 4, middle, 'right')
      }
    }
  }
}

/**
 * The deviation of a sample, dividing by one less than the count: 1 to 5 gives the root of 10 / 4,
 * about 1.58. Fewer than two values have no spread and give 0.
 */
function deviation(values: readonly number[]): number {
  const mean = values.reduce((sum, value) => sum + value, 0) / (values.length || 1)
  const squares = values.reduce((sum, value) => sum + (value - mean) ** 2, 0)
  return values.length > 1 ? Math.sqrt(squares / (values.length - 1)) : 0
}

/** Quarters, with the middle left out of both halves; values far from the box stand alone. */
function boxOf(values: readonly number[]) {
  if (values.length === 0) return undefined
  // `toSorted` makes a copy, so the values of the caller keep their order.
  const sorted = values.toSorted((a, b) => a - b)
  const at = (share: number) => {
    // Places between two values are interpolated. For 1 to 5 the first quarter is at place 0.5 and
    // gives 1.5, the middle is 3 and the third quarter 4.5. Very short lists are held to their
    // first and last value.
    const place = Math.max(0, Math.min(sorted.length - 1, share * (sorted.length + 1) - 1))
    const below = Math.floor(place)
    return sorted[below]! + (place - below) * ((sorted[below + 1] ?? sorted[below]!) - sorted[below]!)
  }
  const [first, middle, third] = [at(0.25), at(0.5), at(0.75)]
  const reach = 1.5 * (third - first)
  // The whiskers end at real values within 1.5 box heights of the box, not at that limit itself.
  // In the same example the limits are -3 and 9, so the whiskers end at 1 and 5 and nothing stands
  // alone.
  const near = sorted.filter((value) => value >= first - reach && value <= third + reach)
  return {
    low: near[0] ?? first,
    first,
    middle,
    third,
    high: near.at(-1) ?? third,
    mean: values.reduce((sum, value) => sum + value, 0) / values.length,
    outliers: sorted.filter((value) => value < first - reach || value > third + reach),
  }
}

/** Shares a box out in areas, each as near to a square as it gets. Shares come in any order and keep it. */
function divide(box: Box, shares: readonly number[]): Box[] {
  const total = shares.reduce((sum, share) => sum + share, 0)
  // A share of 0 keeps this box without size, so the result has an entry for each share.
  const boxes: Box[] = shares.map(() => ({ ...box, width: 0, height: 0 }))
  const order = [...shares.keys()].filter((index) => shares[index]! > 0).toSorted((a, b) => shares[b]! - shares[a]!)
  let { x, y, width, height } = box
  let left = total
  while (order.length > 0 && width > 0 && height > 0) {
    const side = Math.min(width, height)
    const scale = (width * height) / left
    // The worst ratio of sides if the next `count` shares formed one row; 1 is a square and larger
    // is longer.
    const worst = (count: number) => {
      const row = order.slice(0, count).map((index) => shares[index]! * scale)
      const sum = row.reduce((all, area) => all + area, 0)
      return Math.max(
        ...row.map((area) => Math.max((side * side * area) / (sum * sum), (sum * sum) / (side * side * area))),
      )
    }
    let count = 1
    // The row grows as long as its worst box does not get longer. For shares 1, 6 and 3 in 300 by
    // 200, the 6 alone has a ratio of 1.11 and with the 3 it would be 4.05, so the 6 stays alone
    // as a box of 180 by 200.
    while (count < order.length && worst(count + 1) <= worst(count)) count++
    const row = order.splice(0, count)
    const sum = row.reduce((all, index) => all + shares[index]!, 0)
    const thick = (sum * scale) / side
    let along = 0
    for (const index of row) {
      const length = (side * shares[index]!) / sum
      // Written back under the original index, which undoes the sorting. A wide rest gets its row
      // as a column on the left, a tall one along the top.
      boxes[index] =
        width >= height
          ? { x, y: y + along, width: thick, height: length }
          : { x: x + along, y, width: length, height: thick }
      along += length
    }
    // The row is cut off the rest, here 120 by 200, and its shares leave `left` so that the scale
    // from share to area stays the same.
    if (width >= height) [x, width] = [x + thick, width - thick]
    else [y, height] = [y + thick, height - thick]
    left -= sum
  }
  return boxes
}

/** A piece of a ring, its arcs as curves. */
function sector(cx: number, cy: number, inner: number, outer: number, start: number, end: number) {
  const point = (radius: number, angle: number) =>
    [cx + radius * Math.cos(angle), cy + radius * Math.sin(angle)] as const
  const arc = (radius: number, from: number, to: number): [string, ...number[]][] => {
    // No curve covers more than a quarter turn, because a single cubic follows a longer arc badly.
    // A full ring takes four.
    const count = Math.max(1, Math.ceil(Math.abs(to - from) / (Math.PI / 2)))
    const step = (to - from) / count
    // The distance of the control points along the tangents. It turns negative when the arc runs
    // backwards, so the same formulas serve both directions.
    const reach = (4 / 3) * Math.tan(step / 4) * radius
    return Array.from({ length: count }, (_, index) => {
      const [a, b] = [from + index * step, from + (index + 1) * step]
      const [[ax, ay], [bx, by]] = [point(radius, a), point(radius, b)]
      return [
        'cubic',
        ax - reach * Math.sin(a),
        ay + reach * Math.cos(a),
        bx + reach * Math.sin(b),
        by - reach * Math.cos(b),
        bx,
        by,
      ]
    })
  }
  // Out along the outer arc, straight in, and back along the inner arc, so the outline encloses
  // just the piece of the ring.
  const commands: [string, ...number[]][] = [
    ['move', ...point(outer, start)],
    ...arc(outer, start, end),
    ['line', ...point(inner, end)],
    ...arc(inner, end, start),
    ['close'],
  ]
  return commands
}

/**
 * Uses the plot record when the chart has one. Otherwise a record is made from its own series,
 * which share the categories of the chart; a layout of `funnel` becomes the type `funnelChart`.
 * Such a record has no legend.
 */
const planOf = (chart: ExtendedChart): ChartPlan => {
  const series = chart.series?.map((one) => ({ ...one, categories: chart.categories ?? [] })) ?? []
  return new ChartPlan(chart, (chart.plot as RenderChart | undefined) ?? { type: `${chart.layout}Chart`, series })
}

/** All texts of a chart, for the page to measure. */
export const extendedChartTexts = (chart: ExtendedChart): readonly ExtendedChartText[] => planOf(chart).sheet.texts

/** The chart as shapes and texts at their places. */
export function layoutExtendedChart(
  chart: ExtendedChart,
  width: number,
  height: number,
  metrics: readonly TextMetric[],
) {
  // The plan is built anew, so `metrics` must come from the texts of the same, unchanged chart.
  return { width, height, graphics: planOf(chart).draw(width, height, metrics) }
}
