import type { ChartRecord, WorkbookTheme } from '@/spreadsheet/session/model'
import { lookOfNewChart, readChart } from '../objects/chart-reader'

/** What charts look like under another theme than the one that they were read or made with. */
export class ChartLooks {
  private readonly known = new WeakMap<readonly ChartRecord[], readonly ChartRecord[]>()

  constructor(
    /** The part of a chart that came with the file. */
    private readonly source: (id: string) => string | undefined,
    private readonly original: WorkbookTheme,
    private readonly theme: WorkbookTheme,
  ) {}

  follow(charts: readonly ChartRecord[]): readonly ChartRecord[] {
    if (this.theme === this.original) return charts
    let followed = this.known.get(charts)
    if (!followed) this.known.set(charts, (followed = charts.map((chart) => this.chart(chart))))
    return followed
  }

  private chart(chart: ChartRecord): ChartRecord {
    if (!chart.look) return chart
    const source = this.source(chart.id)
    const read = (theme: WorkbookTheme) =>
      source === undefined ? lookOfNewChart(chart, theme) : readChart(source, chart, theme).look
    return { ...chart, look: replaced(chart.look, read(this.original), read(this.theme)) as ChartRecord['look'] }
  }
}

/** The value with what it shares with `from` as `to` has it. */
function replaced(value: unknown, from: unknown, to: unknown): unknown {
  if (value === from) return to
  if (!isObject(value) || !isObject(from) || !isObject(to)) return value
  if (Array.isArray(value)) return value.map((item, index) => replaced(item, from[index], to[index]))
  return Object.fromEntries(Object.entries(value).map(([name, item]) => [name, replaced(item, from[name], to[name])]))
}

const isObject = (value: unknown): value is Readonly<Record<string | number, unknown>> =>
  typeof value === 'object' && value !== null
