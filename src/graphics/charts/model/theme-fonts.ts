import type { RenderChart } from './render-chart'

export interface ThemeFonts {
  readonly major?: string
  readonly minor?: string
}

/** A chart with real families where it names the theme's, and none where the theme has no such font. */
export function withThemeFonts(chart: RenderChart, { major, minor }: ThemeFonts): RenderChart {
  const familyOf = (name: string) => {
    if (!name.startsWith('+')) return name
    return name.startsWith('+mj') ? major : minor
  }
  const resolve = (value: unknown): unknown => {
    if (typeof value !== 'object' || value === null) return value
    // Lists of numbers are long.
    if (Array.isArray(value)) return typeof value[0] === 'object' && value[0] ? value.map(resolve) : value
    return Object.fromEntries(
      Object.entries(value).map(([name, part]) => [
        name,
        name === 'fontFamily' && typeof part === 'string' ? familyOf(part) : resolve(part),
      ]),
    )
  }
  return resolve(chart) as RenderChart
}
