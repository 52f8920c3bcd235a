/*
 * Rebuilds the flat run of chart records in a sheet as trees and turns them into ChartRecords.
 * XlsCharts first gathers one tree per chart through begin, read and end; take then hands the
 * trees out in the same order, each to a ChartReader of its own. The readers in the tree keep
 * their position, so fields must be read in the order of the record, and a record that is looked
 * at twice needs a fresh reader.
 */
import type {
  ChartErrorBars,
  ChartRecord,
  ChartSeries,
  ChartTrendline,
  ObjectAnchor,
  WorksheetState,
} from '@/spreadsheet/session/model'
import { formulaText } from './formula'
import { type BiffRecord, RecordReader } from './record'
import type { XlsGlobals } from './sheet'
import { hexColor } from './styles'

/** Numbers of the records of charts. */
const C = {
  series: 0x1003,
  dataFormat: 0x1006,
  lineFormat: 0x1007,
  areaFormat: 0x100a,
  label: 0x100c,
  text: 0x100d,
  group: 0x1014,
  legend: 0x1015,
  bar: 0x1017,
  line: 0x1018,
  pie: 0x1019,
  area: 0x101a,
  scatter: 0x101b,
  title: 0x1025,
  titlePlace: 0x1027,
  begin: 0x1033,
  end: 0x1034,
  radar: 0x103e,
  surface: 0x103f,
  filledRadar: 0x1040,
  axes: 0x1041,
  parent: 0x104a,
  trend: 0x104b,
  groupOfSeries: 0x1045,
  source: 0x1051,
  errorBars: 0x105b,
  smooth: 0x105d,
} as const

interface Node {
  readonly type: number
  readonly reader: RecordReader
  readonly children: Node[]
}

/**
 * Indexed by the kind in the trend record. A linear trend has no entry, because it is kind 0 with
 * an order of at most 1.
 */
const TRENDS: readonly ChartTrendline['type'][] = ['polynomial', 'exponential', 'logarithmic', 'power', 'movingAverage']
/**
 * A kind without an entry, such as 4, gives no error bars.
 */
const ERRORS: Readonly<Record<number, ChartErrorBars['type']>> = {
  1: 'percentage',
  2: 'fixedValue',
  3: 'standardDeviation',
  5: 'standardError',
}

/** The charts of a sheet, in the order of their objects. */
export class XlsCharts {
  /**
   * A queue: begin adds at the end and take removes from the front.
   */
  private readonly charts: Node[] = []
  /**
   * The path from the root to the node whose children are being read. It is empty outside a chart,
   * and read then ignores what it gets.
   */
  private open: Node[] = []

  constructor(private readonly globals: XlsGlobals) {}

  begin(): void {
    const root: Node = { type: 0, reader: new RecordReader(new Uint8Array(0)), children: [] }
    this.charts.push(root)
    this.open = [root]
  }

  end(): void {
    this.open = []
  }

  /** Records between a beginning and its end belong to the record before. */
  read({ type, data, joints }: BiffRecord): void {
    const last = this.open.at(-1)
    if (!last) return
    // A beginning makes no node itself but opens the record just before it: series, begin, source,
    // end puts the source under the series. The path stops growing at 64 nodes, which also bounds
    // the recursion in all.
    if (type === C.begin) {
      const owner = last.children.at(-1)
      if (owner && this.open.length < 64) this.open.push(owner)
    } else if (type === C.end) {
      // The root stays open until end is called, so a surplus end record cannot close the chart.
      if (this.open.length > 1) this.open.pop()
    } else last.children.push({ type, reader: new RecordReader(data, joints), children: [] })
  }

  /**
   * Removes a tree even when no chart comes of it, so it must be called once for each chart
   * object, in their order, or later charts get the wrong tree. Without a name, the id "chart-3-2"
   * gives "Chart 2".
   */
  take(id: string, name: string, anchor: ObjectAnchor): ChartRecord | undefined {
    const root = this.charts.shift()
    return root && new ChartReader(root, this.globals).read(id, name || `Chart ${id.split('-').at(-1)}`, anchor)
  }
}

/**
 * Searches the whole tree in the order of the records and also looks inside nodes that match; own
 * looks at direct children and takes the first.
 */
const all = ({ children }: Node, type: number): Node[] =>
  children.flatMap((child) => [...(child.type === type ? [child] : []), ...all(child, type)])
const own = ({ children }: Node, type: number): Node | undefined => children.find((child) => child.type === type)

class ChartReader {
  constructor(
    private readonly root: Node,
    private readonly globals: XlsGlobals,
  ) {}

  read(id: string, name: string, anchor: ObjectAnchor): ChartRecord | undefined {
    const { root } = this
    const axes = all(root, C.axes)
    // Groups under the first axes record are primary and those under later ones secondary. The
    // flat index is the one that series use to name their group.
    const groups = axes.flatMap((node, index) =>
      node.children.filter(({ type }) => type === C.group).map((group) => ({ group, isSecondary: index > 0 })),
    )
    const [main] = groups
    if (!main) return undefined
    const kind = this.kindOf(main.group)
    const isOther = groups.some(({ group }) => this.kindOf(group).type !== kind.type)
    if (isOther) this.globals.warnings.add('Charts of several kinds are drawn as their first kind')
    const nodes = all(root, C.series)
    const series: ChartSeries[] = []
    // Maps the index of a series record to its position in the result. The two drift apart,
    // because trend lines, error bars and series without values take up an index but no position.
    const places = new Map<number, number>()
    nodes.forEach((node, index) => {
      const parent = own(node, C.parent)
      // A node with a parent adds a trend line or error bars to an earlier series, counted from 1.
      // If record 0 was dropped and record 1 became position 0, parent 2 looks up index 1 and
      // changes position 0. A parent that was dropped or comes later is ignored.
      if (parent) {
        const at = places.get(parent.reader.u16() - 1)
        if (at !== undefined) series[at] = { ...series[at]!, ...this.additions(node) }
        return
      }
      const group = own(node, C.groupOfSeries)?.reader.u16() ?? 0
      const one = this.series(node, series.length, kind.type, groups[group]?.isSecondary ?? false)
      if (!one) return
      places.set(index, series.length)
      series.push(one)
    })
    if (!series.length) return undefined
    // Keyed by what the title belongs to: 1 the chart, 2 the value axis, 3 the category axis. A
    // title without a place gets 0 and is not used.
    const titles = new Map(all(root, C.title).map((node) => [this.placeOf(node), this.titleOf(node)]))
    const legend = all(root, C.legend)[0]
    // The place is the byte after the first 16. An unknown number falls back to the right, as does
    // a chart without a legend, which is marked invisible.
    const place = legend?.reader.skip(16).u8()
    const positions = ['bottom', 'topRight', 'top', 'right', 'left'] as const
    const labels = all(main.group, C.label)[0]
    return {
      id,
      name,
      ...kind,
      anchor,
      ...(titles.get(1) ? { title: titles.get(1)! } : {}),
      ...(titles.get(3) ? { categoryAxisTitle: titles.get(3)! } : {}),
      ...(titles.get(2) ? { valueAxisTitle: titles.get(2)! } : {}),
      legend: { visible: legend !== undefined, position: positions[place ?? 3] ?? 'right' },
      showDataLabels: labels !== undefined && (labels.reader.u16() & 1) === 1,
      smooth: all(root, C.smooth).some(({ reader }) => (reader.u16() & 1) === 1),
      series,
    }
  }

  /**
   * The first child of a known type decides, and a group without one counts as columns.
   */
  private kindOf(group: Node): { readonly type: string; readonly stacked: boolean } {
    for (const { type, reader } of group.children) {
      // Starts a new reader each time, since the same group is asked more than once and shared
      // readers would have moved on.
      const flags = (at: number) => new RecordReader(reader.data).skip(at).u16()
      switch (type) {
        case C.bar:
          // Bit 0 lays the bars flat and bit 1 stacks them: 3 is a stacked bar, 2 a stacked
          // column.
          return { type: flags(4) & 1 ? 'bar' : 'column', stacked: (flags(4) & 2) !== 0 }
        case C.line:
          return { type: 'line', stacked: (flags(0) & 1) !== 0 }
        case C.pie:
          return { type: flags(2) ? 'doughnut' : 'pie', stacked: false }
        case C.area:
          return { type: 'areaChart', stacked: (flags(0) & 1) !== 0 }
        case C.scatter:
          // The length is checked first because a shorter record has no flags at byte 4.
          if (reader.data.length >= 6 && flags(4) & 1) this.globals.warnings.add('Bubble charts are drawn as points')
          return { type: 'scatter', stacked: false }
        case C.radar:
        case C.filledRadar:
          return { type: 'radarChart', stacked: false }
        case C.surface:
          this.globals.warnings.add('Surface charts are drawn as areas')
          return { type: 'areaChart', stacked: false }
      }
    }
    return { type: 'column', stacked: false }
  }

  private series(node: Node, index: number, type: string, isSecondary: boolean): ChartSeries | undefined {
    const sources = new Map<number, string>()
    let name: string | undefined
    // The number of the latest source: 0 name, 1 values, 2 categories. A text record belongs to
    // the source before it, so it is the series name only after source 0.
    let last = -1
    for (const { type: kind, reader } of node.children) {
      if (kind === C.source) {
        last = reader.u8()
        const way = reader.u8()
        // The length is read after the skip and before the bytes left are counted, so a length
        // that is too large is cut to what the record holds.
        const tokens = reader.skip(4).bytes(Math.min(reader.u16(), reader.left))
        const source = way === 2 ? this.reference(tokens) : undefined
        if (source) sources.set(last, source)
      } else if (kind === C.text && last === 0) name = this.textOf(reader)
    }
    const values = sources.get(1)
    // Nothing can be drawn without a reference to values; read then drops the series without
    // giving it a position.
    if (!values) return undefined
    const categories = sources.get(2)
    const formats = node.children.filter((child) => child.type === C.dataFormat)
    const colors = formats.map((format) => [format.reader.u16(), this.colorOf(format, type)] as const)
    // Point number 0xffff stands for the whole series; other numbers color single points, and
    // those with an automatic color are left out.
    const color = colors.find(([point]) => point === 0xffff)?.[1]
    const points = colors.filter(([point, own_]) => point !== 0xffff && own_)
    // For points, source 2 holds the horizontal values and not categories.
    const isPoints = type === 'scatter'
    return {
      id: `series-${index + 1}`,
      ...(name ? { name } : {}),
      ...(sources.get(0) ? { nameSource: sources.get(0)! } : {}),
      ...(categories ? (isPoints ? { xValuesSource: categories } : { categoriesSource: categories }) : {}),
      valuesSource: values,
      ...(color ? { color } : {}),
      ...(points.length ? { pointColors: Object.fromEntries(points) as Record<string, string> } : {}),
      axis: isSecondary ? 'secondary' : 'primary',
    }
  }

  /**
   * A reference that cannot be turned into text counts as missing, so one bad source does not end
   * the conversion.
   */
  private reference(tokens: Uint8Array): string | undefined {
    try {
      return formulaText(tokens, new Uint8Array(0), { row: 0, column: 0 }, this.globals.links)
    } catch {
      return undefined
    }
  }

  private textOf(reader: RecordReader): string {
    return reader.skip(2).text(this.globals.links.coding, true)
  }

  private colorOf(format: Node, type: string): string | undefined {
    // Kinds drawn with lines take their color from the line format, others from the area format.
    const isLine = type === 'line' || type === 'scatter' || type === 'radarChart'
    const part = own(format, isLine ? C.lineFormat : C.areaFormat)
    if (!part) return undefined
    // The first three bytes give the color; the flags stand at byte 8 for lines and 10 for areas.
    // A record too short to have them counts as automatic and gives no color.
    const { data } = part.reader
    // Automatic looks say so with a flag.
    const isAutomatic = ((isLine ? data[8] : data[10]) ?? 1) & 1
    return isAutomatic ? undefined : hexColor(data[0]!, data[1]!, data[2]!)
  }

  private additions(node: Node): Pick<ChartSeries, 'trendline' | 'errorBars'> {
    const trend = own(node, C.trend)?.reader
    if (trend) {
      const kind = trend.u8()
      const order = trend.u8()
      trend.skip(8)
      const [equation, squared] = [trend.u8(), trend.u8()]
      // Kind 0 with order 1 is linear and with order 3 polynomial. For kind 4 the same byte is the
      // period of the moving average. Unknown kinds become linear.
      const type = kind === 0 && order <= 1 ? 'linear' : (TRENDS[kind] ?? 'linear')
      return {
        trendline: {
          type,
          ...(type === 'polynomial' ? { order } : {}),
          ...(type === 'movingAverage' ? { period: order } : {}),
          ...(equation ? { displayEquation: true } : {}),
          ...(squared ? { displayRSquared: true } : {}),
        },
      }
    }
    const bars = own(node, C.errorBars)?.reader
    if (!bars) return {}
    const direction = bars.u8()
    const type = ERRORS[bars.u8()]
    const value = bars.skip(2).f64()
    if (!type) return {}
    // Directions 2 and 4 point down or left; any other number is drawn both ways.
    return { errorBars: { type, value, direction: direction === 2 || direction === 4 ? 'minus' : 'both' } }
  }

  private placeOf(title: Node): number {
    return own(title, C.titlePlace)?.reader.u16() ?? 0
  }

  private titleOf(title: Node): string | undefined {
    const text = own(title, C.text)
    return text && this.textOf(text.reader)
  }
}

type SheetContent = Omit<WorksheetState, 'id' | 'name' | 'visibility'>

/** A sheet that was a chart alone becomes one with that chart on it. */
export function readChartSheet(state: SheetContent, charts: XlsCharts, id: string, name: string): SheetContent {
  // Dropping six characters turns an id such as "sheet-2" into "chart-2-1". Without a chart to
  // take, the sheet stays with an empty list.
  const chart = charts.take(`chart-${id.slice(6)}-1`, name, { row: 1, column: 1, width: 860, height: 520 })
  return { ...state, showGridLines: false, charts: chart ? [chart] : [] }
}
