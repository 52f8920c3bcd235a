/*
 * Replaces the theme references "+mj-lt" and "+mn-lt" in a chart's data by family names. The
 * chart's own theme is asked first and the fallback second, separately for major and minor. The
 * top level, both axes and the legend go through the same recursive step, and the result is a
 * copy, so the given data stays unchanged.
 */
import type { DrawingmlChartModel } from '@/graphics/charts'

interface ThemeFonts {
  readonly major?: unknown
  readonly minor?: unknown
}

const familyOf = (font: unknown): string | undefined => (typeof font === 'string' && font ? font : undefined)

/** A chart's data with real families where it names the theme's: those of its own theme, else of the document's. */
export function resolveChartThemeFonts(
  { data, themeFonts }: { readonly data: DrawingmlChartModel; readonly themeFonts?: ThemeFonts },
  fallback: ThemeFonts | undefined,
): DrawingmlChartModel {
  const major = familyOf(themeFonts?.major) ?? familyOf(fallback?.major)
  const minor = familyOf(themeFonts?.minor) ?? familyOf(fallback?.minor)
  // With neither font known the same object is returned, without a copy.
  if (!major && !minor) return data
  const resolve = (family: string | undefined) =>
    family === '+mj-lt' ? (major ?? family) : family === '+mn-lt' ? (minor ?? family) : family
  /** Families stand beside other fields, in titles also in their runs. */
  const withFont = <Part>(part: Part): Part => {
    const { fontFamily, titleFormat, runs } = (part ?? {}) as {
      fontFamily?: string
      titleFormat?: unknown
      runs?: readonly unknown[]
    }
    // Null and other empty parts go back as they came; the fallback to an empty object above only
    // lets them be destructured.
    if (!part) return part
    return {
      ...part,
      ...(fontFamily && { fontFamily: resolve(fontFamily) }),
      ...(titleFormat ? { titleFormat: withFont(titleFormat) } : {}),
      ...(runs && { runs: runs.map(withFont) }),
    }
  }
  // These parts are taken out because the step descends only into titleFormat and runs.
  const { categoryAxis, valueAxis, legend, ...rest } = data as DrawingmlChartModel & Record<string, unknown>
  const own = withFont(rest) as DrawingmlChartModel & { fontFamily?: string }
  return {
    ...own,
    fontFamily: own.fontFamily ?? minor,
    ...(categoryAxis ? { categoryAxis: withFont(categoryAxis) } : {}),
    ...(valueAxis ? { valueAxis: withFont(valueAxis) } : {}),
    ...(legend ? { legend: withFont(legend) } : {}),
  } as DrawingmlChartModel
}
