import { chartFamily, isStackedGrouping } from '../kinds'

/** A chart as slides draw it. Lengths are units of the drawing, a quarter of a point. */
export interface RenderChart {
  /** The file's name of the kind: "barChart", "treemapChart" and so on. */
  readonly type?: string
  /** All kinds of a combined chart. */
  readonly chartTypes?: readonly string[]
  readonly title?: string
  readonly titleStyle?: RenderTextStyle
  /** Of titles like "H₂O": positive numbers raise. */
  readonly titleRuns?: readonly { readonly text: string; readonly baseline?: number }[]
  readonly series: readonly RenderSeries[]
  readonly grouping?: string
  readonly barDirection?: string
  /** Percent of a bar's thickness. */
  readonly gapWidth?: number
  readonly overlap?: number
  /** Of columns and bars with depth. */
  readonly barShape?: RenderBarShape
  readonly varyColors?: boolean
  readonly displayBlanksAs?: string
  readonly date1904?: boolean
  readonly style?: number
  readonly holeSize?: number
  readonly firstSliceAngle?: number
  readonly radarStyle?: string
  readonly scatterStyle?: string
  readonly bubbleScale?: number
  readonly showNegativeBubbles?: boolean
  readonly sizeRepresents?: string
  readonly ofPieType?: string
  readonly splitType?: string
  readonly splitPosition?: number
  readonly secondPieSize?: number
  readonly upDownBars?: {
    readonly gapWidth?: number
    readonly upFill?: string
    readonly downFill?: string
    readonly upLine?: RenderLine
    readonly downLine?: RenderLine
  }
  readonly dropLine?: RenderLine
  readonly highLowLine?: RenderLine
  readonly seriesLine?: RenderLine
  readonly dataLabels?: RenderDataLabels
  readonly dataTable?: {
    readonly visible?: boolean
    readonly showHorizontalBorder?: boolean
    readonly showVerticalBorder?: boolean
    readonly showOutline?: boolean
    readonly showKeys?: boolean
    readonly textStyle?: RenderTextStyle
  }
  readonly axes?: {
    readonly value?: RenderAxis
    readonly secondaryValue?: RenderAxis
    readonly category?: RenderAxis
    readonly date?: RenderAxis
  }
  /** Absent when the file declares none. */
  readonly legend?: {
    readonly visible?: boolean
    readonly fill?: string
    readonly position?: string
    readonly overlay?: boolean
    readonly hiddenEntries?: readonly number[]
    readonly layout?: RenderLayout
    readonly textStyle?: RenderTextStyle
  }
  readonly plotLayout?: RenderLayout
  readonly plotFill?: string
  readonly plotLine?: RenderLine
  readonly chartFill?: string
  readonly chartGradient?: RenderGradient
  readonly chartLine?: RenderLine
  readonly view3D?: {
    readonly rotationX?: number
    readonly rotationY?: number
    readonly depthPercent?: number
    readonly heightPercent?: number
  }
  readonly floor?: RenderSurface
  readonly sideWall?: RenderSurface
  readonly backWall?: RenderSurface
  readonly print?: RenderPrint
  /** The workbook that the chart comes from, as the part's owner finds it. */
  readonly externalData?: { readonly src?: string; readonly target?: string; readonly targetMode?: string }
}

/** Those "ToMax" would end in a point at the largest value of the chart, and are cut off at their own. */
export type RenderBarShape = 'box' | 'cylinder' | 'cone' | 'coneToMax' | 'pyramid' | 'pyramidToMax'

export interface RenderSurface {
  readonly fill?: string
  readonly lineColor?: string
}

export interface RenderPrint {
  readonly orientation?: string
  readonly paperSize?: number
  readonly firstPageNumber?: number
  readonly useFirstPageNumber?: boolean
  readonly blackAndWhite?: boolean
  readonly draft?: boolean
  readonly horizontalDpi?: number
  readonly verticalDpi?: number
  readonly copies?: number
  readonly pageMargins?: Readonly<Partial<Record<'left' | 'right' | 'top' | 'bottom' | 'header' | 'footer', number>>>
  readonly headerFooter?: {
    readonly oddHeader?: string
    readonly oddFooter?: string
    readonly alignWithMargins?: boolean
    readonly differentOddEven?: boolean
    readonly differentFirst?: boolean
  }
}

export interface RenderSeries {
  readonly name?: string
  /** `null` is a blank. */
  readonly values: readonly (number | null)[]
  /** How the cells of the values write them, if in a way of their own. */
  readonly numberFormat?: string
  readonly categories?: readonly string[]
  readonly xValues?: readonly (number | null)[]
  readonly bubbleSizes?: readonly (number | null)[]
  readonly color?: string
  readonly lineColor?: string
  /** Drawn in place of `color`. */
  readonly fillGradient?: RenderGradient
  readonly line?: RenderLine
  readonly marker?: RenderMarker
  readonly dataPoints?: readonly RenderDataPoint[]
  readonly dataLabels?: RenderDataLabels
  readonly trendlines?: readonly RenderTrendline[]
  readonly errorBars?: readonly RenderErrorBars[]
  /** In combined charts, the kind of plot that the series belongs to. */
  readonly chartType?: string
  readonly valueAxisId?: string
  readonly invertIfNegative?: boolean
  readonly smooth?: boolean
  readonly barShape?: RenderBarShape
  /** Points of a waterfall that say the total so far instead of adding to it. */
  readonly subtotals?: readonly number[]
  /** Percent of the radius, of slices moved outward. */
  readonly explosion?: number
}

export interface RenderGradient {
  /** CSS degrees: 0 goes up, 90 to the right. */
  readonly angle?: number
  readonly stops: readonly { readonly position: number; readonly color: string }[]
}

export interface RenderDataPoint {
  readonly index: number
  readonly color?: string
  readonly lineColor?: string
  readonly line?: RenderLine
  readonly marker?: RenderMarker
  readonly explosion?: number
}

export interface RenderMarker {
  readonly symbol?: string
  readonly size?: number
  readonly color?: string
  readonly lineColor?: string
  readonly line?: RenderLine
}

export interface RenderLine {
  /** "none" when the file switches the line off. */
  readonly color?: string
  readonly width?: number
  readonly dash?: string
  readonly cap?: string
  readonly join?: string
}

export interface RenderTextStyle {
  /** Points. */
  readonly fontSize?: number
  readonly color?: string
  readonly fontFamily?: string
  readonly bold?: boolean
  readonly italic?: boolean
}

/** What a label that was written by hand may say of its point: "[VALUE]" and so on in its text. */
export const LABEL_FIELDS = [
  'VALUE',
  'XVALUE',
  'YVALUE',
  'PERCENTAGE',
  'CATEGORYNAME',
  'SERIESNAME',
  'BUBBLESIZE',
] as const
export type LabelField = (typeof LABEL_FIELDS)[number]

export interface RenderLabelSettings {
  readonly showValue?: boolean
  readonly showCategoryName?: boolean
  readonly showSeriesName?: boolean
  readonly showPercent?: boolean
  readonly showLegendKey?: boolean
  readonly showBubbleSize?: boolean
  readonly position?: string
  readonly separator?: string
  readonly numberFormat?: string
  readonly numberFormatSourceLinked?: boolean
  readonly fill?: string
  readonly line?: RenderLine
  readonly textStyle?: RenderTextStyle
  readonly showLeaderLines?: boolean
  readonly leaderLine?: RenderLine
  readonly leaderLineColor?: string
  readonly deleted?: boolean
  /** Written by hand, with `LABEL_FIELDS` in brackets. */
  readonly text?: string
  /** How far somebody moved it from its usual place, as shares of the drawing. */
  readonly offset?: { readonly x: number; readonly y: number }
}

export interface RenderDataLabels extends RenderLabelSettings {
  /** Labels of single points that differ. */
  readonly overrides?: readonly (RenderLabelSettings & { readonly index: number })[]
}

export interface RenderTrendline {
  readonly type?: string
  /** Of a polynomial. */
  readonly order?: number
  /** Of a moving average. */
  readonly period?: number
  readonly displayEquation?: boolean
  readonly displayRSquared?: boolean
  readonly name?: string
  readonly line?: RenderLine
  readonly lineColor?: string
  /** How far it goes on, in categories or in units of the x axis. */
  readonly forward?: number
  readonly backward?: number
}

export interface RenderErrorBars {
  readonly type?: string
  readonly direction?: string
  readonly valueType?: string
  readonly value?: number
  readonly noEndCap?: boolean
  readonly line?: RenderLine
  readonly lineColor?: string
}

export interface RenderAxis {
  readonly id?: string
  readonly crossAxisId?: string
  /** "l", "r", "t" or "b". */
  readonly position?: string
  readonly visible?: boolean
  readonly orientation?: string
  readonly line?: RenderLine
  readonly majorGridlines?: boolean
  readonly minorGridlines?: boolean
  readonly majorGridline?: RenderLine
  readonly minorGridline?: RenderLine
  readonly numberFormat?: string
  readonly numberFormatSourceLinked?: boolean
  readonly crosses?: string
  readonly crossesAt?: number
  readonly crossBetween?: string
  readonly logBase?: number
  readonly min?: number
  readonly max?: number
  readonly majorUnit?: number
  readonly minorUnit?: number
  readonly displayUnits?: {
    readonly builtInUnit?: string
    readonly customUnit?: number
    readonly label?: string
    readonly labelStyle?: RenderTextStyle
  }
  /** Of an axis of dates: what one place on it stands for. */
  readonly baseUnit?: 'days' | 'months' | 'years'
  readonly tickLabelPosition?: string
  readonly majorTickMark?: string
  readonly minorTickMark?: string
  readonly tickLabelSkip?: number
  readonly tickMarkSkip?: number
  readonly title?: string
  readonly titleStyle?: RenderTextStyle
  /** Titles beside a plot run along it, unless their lines are level or their letters stand below each other. */
  readonly titleRuns?: 'level' | 'stacked'
  readonly textStyle?: RenderTextStyle
}

/** A place by hand, in fractions of the chart. */
export interface RenderLayout {
  readonly target?: string
  readonly xMode?: string
  readonly yMode?: string
  readonly widthMode?: string
  readonly heightMode?: string
  readonly x?: number
  readonly y?: number
  readonly width?: number
  readonly height?: number
}

/** A chart on a slide. */
export interface ChartElementRecord {
  readonly name?: string
  readonly chart?: RenderChart
  readonly chartPath?: string
  readonly chartLoadError?: string
  /** Pixels. */
  readonly width?: number
  readonly height?: number
}

export const isStackedChart = ({ grouping }: Pick<RenderChart, 'grouping'>): boolean => isStackedGrouping(grouping)

/** Columns with depth whose series stand behind each other instead of side by side. */
export const isDeepBarChart = ({ type, grouping }: Pick<RenderChart, 'type' | 'grouping'>): boolean =>
  type === 'bar3DChart' && grouping === 'standard'

/** Columns and lines in one plot. */
export const isCombinationChart = ({ series }: Pick<RenderChart, 'series'>): boolean =>
  new Set(series.map(({ chartType }) => chartType)).size > 1

/** How a series of a combined chart is drawn. */
export function combinedRole({ chartType }: Pick<RenderSeries, 'chartType'>): 'area' | 'bar' | 'line' {
  const family = chartFamily(chartType)
  return family === 'area' ? 'area' : family === 'line' || chartType === 'scatterChart' ? 'line' : 'bar'
}

export const isHorizontalBarChart = (chart: RenderChart): boolean =>
  chartFamily(chart.type) === 'bar' && chart.barDirection === 'bar' && !isCombinationChart(chart)
