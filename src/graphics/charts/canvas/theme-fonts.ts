/*
 * Replaces the theme's placeholder family names throughout a chart by the families given. It works
 * on copies, so the chart passed in stays as it was, and a placeholder whose family is not given
 * keeps its name.
 */
import type { ChartCanvasRecord } from './chart-record'

export interface ThemeFonts {
  readonly major?: string
  readonly minor?: string
}

/** A chart with real families where it names the theme's. */
export function withThemeFonts<Record extends ChartCanvasRecord>(chart: Record, { major, minor }: ThemeFonts): Record {
  // Without families the same object comes back, not a copy.
  if (!major && !minor) return chart
  const resolve = (family: string | undefined) =>
    family === '+mj-lt' ? (major ?? family) : family === '+mn-lt' ? (minor ?? family) : family
  /** Families stand beside other fields, in titles also in their runs. */
  const withFont = <Part>(part: Part): Part => {
    const { fontFamily, titleFormat, runs } = (part ?? {}) as {
      fontFamily?: string
      titleFormat?: unknown
      runs?: readonly unknown[]
    }
    if (!part) return part
    return {
      ...part,
      ...(fontFamily && { fontFamily: resolve(fontFamily) }),
      ...(titleFormat ? { titleFormat: withFont(titleFormat) } : {}),
      ...(runs && { runs: runs.map(withFont) }),
    }
  }
  const { categoryAxis, valueAxis, legend } = chart
  const own = withFont(chart)
  // withFont descends only into titleFormat and runs, so axes and legend are resolved here. The
  // minor family also serves a chart that names none.
  return {
    ...own,
    ...(!own.fontFamily && minor && { fontFamily: minor }),
    ...(categoryAxis && { categoryAxis: withFont(categoryAxis) }),
    ...(valueAxis && { valueAxis: withFont(valueAxis) }),
    ...(legend && { legend: withFont(legend) }),
  }
}
