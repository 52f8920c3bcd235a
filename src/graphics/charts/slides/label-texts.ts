/*
 * Turns series data and label settings into the words beside points, and text styles into SVG
 * attributes. Label settings pass through layers: the series over the chart, then the override of
 * a single point, and the result decides which parts are joined. Points, categories and box
 * summaries are derived from the same values, with gaps left out. Text styles are kept as facts on
 * the drawing under a stem and read back from there, then sized in units of the drawing.
 */
import { expandFontFamilyStack } from '@/text/fonts'
import {
  LABEL_FIELDS,
  type LabelField,
  type RenderDataLabels,
  type RenderLabelSettings,
  type RenderSeries,
  type RenderTextStyle,
} from '../model/render-chart'
import { formatChartPercent, formatChartValue } from '../value-formats'
import { defined } from './series-styles'
import { clamped, factOf, numberFact, rounded, setAttributes } from './svg'
import { isFiniteValue } from './value-scale'

/** The series' own settings over those of the chart. */
export function mergeChartDataLabels(
  chart: RenderDataLabels | undefined,
  series: RenderSeries | undefined,
): RenderDataLabels | undefined {
  const own = series?.dataLabels
  if (!chart || !own) return own ?? chart
  // Overrides are joined by point index, so a position from the chart and a number format from the
  // series can both hold for one point.
  const overrides = new Map((chart.overrides ?? []).map((override) => [override.index, override]))
  for (const override of own.overrides ?? []) {
    overrides.set(override.index, { ...overrides.get(override.index), ...defined(override), index: override.index })
  }
  const merged = { ...chart, ...defined(own) }
  // The joined list must replace the one that came with the spread, which would hold the series'
  // overrides alone.
  return overrides.size > 0 ? { ...merged, overrides: [...overrides.values()] } : merged
}

export const labelOverride = (labels: RenderDataLabels | undefined, point: number | undefined) =>
  labels?.overrides?.find(({ index }) => index === point)

export function applyDataLabelOverride<Labels extends RenderDataLabels | undefined>(
  labels: Labels,
  point: number | undefined,
): Labels {
  const override = labelOverride(labels, point)
  return labels && override ? { ...labels, ...defined(override) } : labels
}

export const chartDataLabelPosition = (labels: RenderDataLabels | undefined, point: number): string | undefined =>
  applyDataLabelOverride(labels, point)?.position

/**
 * Nulls, gaps and negative values add nothing, so the sum is 0 when there is nothing positive.
 */
export const chartPositiveTotal = (values: readonly (number | null)[]): number =>
  values.reduce<number>((sum, value) => (isFiniteValue(value) && value > 0 ? sum + value : sum), 0)

/** What stands beside a point; nothing for no label. */
export function chartDataLabelText(
  labels: RenderDataLabels | undefined,
  series: RenderSeries,
  point: number,
  value: number,
  given?: number,
): string | undefined {
  if (!labels) return undefined
  const settings: RenderLabelSettings = applyDataLabelOverride(labels, point)
  if (settings.deleted) return undefined
  // Gives false for a number that is missing or not finite; the label then leaves that part out,
  // or a placeholder becomes empty.
  const formatted = (number: number | null | undefined) =>
    isFiniteValue(number) && formatChartValue(number, settings.numberFormat)
  const says: Readonly<Record<LabelField, () => string | false | undefined>> = {
    VALUE: () => formatted(value),
    YVALUE: () => formatted(value),
    XVALUE: () => formatted(series.xValues?.[point]) || series.categories?.[point],
    PERCENTAGE: () => {
      // A value of 30 in a total of 120 gives 25 percent. A total of 0 yields no part instead of a
      // division by zero.
      const total = given ?? chartPositiveTotal(series.values)
      return total > 0 && formatChartPercent((value / total) * 100)
    },
    CATEGORYNAME: () => series.categories?.[point],
    SERIESNAME: () => series.name,
    BUBBLESIZE: () => formatted(series.bubbleSizes?.[point]),
  }
  // Text of its own wins over all the show flags, and an empty one gives an empty label rather
  // than none. The replacement is a function, so a `$` in a series name is not read as a
  // replacement pattern.
  if (settings.text !== undefined)
    return LABEL_FIELDS.reduce((text, field) => text.replaceAll(`[${field}]`, () => says[field]() || ''), settings.text)
  const parts = [
    settings.showLegendKey && '■',
    settings.showSeriesName && says.SERIESNAME(),
    settings.showCategoryName && says.CATEGORYNAME(),
    settings.showValue && says.VALUE(),
    settings.showBubbleSize && says.BUBBLESIZE(),
    settings.showPercent && says.PERCENTAGE(),
  ].filter((part) => typeof part === 'string' && part !== '')
  return parts.length > 0 ? parts.join(settings.separator ?? ' ') : undefined
}

export const chartPointLabelText = (
  labels: RenderDataLabels | undefined,
  series: RenderSeries,
  point: number,
  value: number,
  total?: number,
): string | undefined => chartDataLabelText(mergeChartDataLabels(labels, series), series, point, value, total)

export interface ChartPointValue {
  readonly value: number
  readonly categoryIndex: number
  readonly category: string
}

/**
 * Gaps are dropped but the index stays that of the source: [5, null, 7] without categories gives
 * indexes 0 and 2, named "Point 1" and "Point 3".
 */
export const chartPointsOf = (series: RenderSeries): ChartPointValue[] =>
  series.values.flatMap((value, categoryIndex) =>
    isFiniteValue(value)
      ? [{ value, categoryIndex, category: series.categories?.[categoryIndex] || `Point ${categoryIndex + 1}` }]
      : [],
  )
export const chartPositivePointsOf = (series: RenderSeries): ChartPointValue[] =>
  chartPointsOf(series).filter(({ value }) => value > 0)

/** Places without names are numbered. */
export function chartCategoriesOf(series: readonly RenderSeries[]): readonly string[] {
  // The first series that has categories names them for all; the longest series decides the count
  // only when none has any.
  const named = series.find(({ categories }) => categories?.length)?.categories
  const count = Math.max(0, ...series.map(({ values }) => values.length))
  return named ?? Array.from({ length: count }, (_, index) => String(index + 1))
}

/**
 * Interpolates between the two nearest values: in [1, 2, 3, 10] a fraction of 0.25 has place 0.75
 * and gives 1.75. The list must be ascending and not empty.
 */
export function chartQuantile(sorted: readonly number[], fraction: number): number {
  const place = (sorted.length - 1) * fraction
  const below = sorted[Math.floor(place)]!
  return below + (sorted[Math.ceil(place)]! - below) * (place - Math.floor(place))
}

export interface ChartBoxSummary {
  readonly min: number
  readonly q1: number
  readonly median: number
  readonly q3: number
  readonly max: number
}

export function chartBoxSummary(values: readonly (number | null)[]): ChartBoxSummary | undefined {
  const sorted = values.filter(isFiniteValue).toSorted((a, b) => a - b)
  if (sorted.length === 0) return undefined
  const [min, q1, median, q3, max] = [0, 0.25, 0.5, 0.75, 1].map((fraction) => chartQuantile(sorted, fraction))
  return { min: min!, q1: q1!, median: median!, q3: q3!, max: max! }
}

/** Text settings as facts about the chart; the readers of a stem find them again. */
export const textStyleFacts = (stem: string, style: RenderTextStyle | undefined) => ({
  [`${stem}FontSize`]: style?.fontSize,
  [`${stem}Color`]: style?.color,
  [`${stem}FontFamily`]: style?.fontFamily,
  [`${stem}Bold`]: style?.bold,
  [`${stem}Italic`]: style?.italic,
})

export function chartTextStyleFromDataset(svg: Element, stem: string): RenderTextStyle | undefined {
  // Facts are text, so only 'true' counts as true, while a missing fact stays undefined and leaves
  // the style's flag unset.
  const flag = (name: string) => {
    const text = factOf(svg, stem + name)
    return text === undefined ? undefined : text === 'true'
  }
  const style = defined({
    fontSize: numberFact(svg, `${stem}FontSize`),
    color: factOf(svg, `${stem}Color`),
    fontFamily: factOf(svg, `${stem}FontFamily`),
    bold: flag('Bold'),
    italic: flag('Italic'),
  })
  // With no fact under the stem the result is undefined, so callers can tell "no style" from a
  // style.
  return Object.keys(style).length > 0 ? (style as RenderTextStyle) : undefined
}

/** In units of the drawing: larger texts would leave no room for the plot. */
export const LARGEST_TEXT = 6
/** The entries of a legend stand six units apart. */
export const LARGEST_LEGEND = 4.4

/**
 * The height of a text in units of the drawing: a quarter of its points, which is its size on the screen in a chart 320
 * pixels high. Others say by `chartTextScale` how much larger their texts must be.
 */
export function drawnFontSize(element: Element, points: number, largest = LARGEST_TEXT): number {
  // The nearest element upwards that has a scale decides, so the text must already be in the
  // drawing to find one. Under a scale of 1.5, 12 points become 4.5, and 40 points are held at
  // `largest`. Without a scale there are no limits: 12 points are 3.
  let node: Node | null = element
  while (node?.nodeType === 1) {
    const scale = numberFact(node as Element, 'chartTextScale')
    if (scale !== undefined) return rounded(clamped((points / 4) * scale, 1.2, largest))
    node = node.parentNode
  }
  return points / 4
}

/** Comes after a text's own looks and wins over them. */
export function applyChartSvgTextStyle(element: Element, style: RenderTextStyle | undefined): void {
  if (!style) return
  const { fontSize, color, fontFamily, bold, italic } = style
  // False is written out as 400 or normal so that it can undo a bold or italic look, whereas
  // undefined states no wish.
  setAttributes(element, {
    'font-size': fontSize === undefined ? undefined : drawnFontSize(element, fontSize),
    fill: color,
    'font-family': fontFamily && chartFontStack(fontFamily),
    'font-weight': bold === undefined ? undefined : bold ? 700 : 400,
    'font-style': italic === undefined ? undefined : italic ? 'italic' : 'normal',
  })
}

/** A font and what stands in for it, for emoji and the letters of further scripts, too. */
export const chartFontStack = (family: string): string => expandFontFamilyStack(JSON.stringify(family))
