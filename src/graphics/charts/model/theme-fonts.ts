import type { RenderChart } from './render-chart'

export interface ThemeFonts {
  readonly major?: string
  readonly minor?: string
}

const VALUES = ['series', 'values']

/** A chart with real families where it names the theme's. */
export function withThemeFonts(chart: RenderChart, { major, minor }: ThemeFonts): RenderChart {
  if (!major && !minor) return chart
  const families: Readonly<Record<string, string | undefined>> = { '+mj-lt': major, '+mn-lt': minor }
  const resolve = (value: unknown): unknown => {
    if (typeof value !== 'object' || value === null || Array.isArray(value)) return value
    return Object.fromEntries(
      Object.entries(value).map(([name, part]) => [
        name,
        name === 'fontFamily' ? (families[String(part)] ?? part) : VALUES.includes(name) ? part : resolve(part),
      ]),
    )
  }
  return { ...(resolve(chart) as RenderChart), series: chart.series }
}
