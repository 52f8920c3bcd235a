import type { RenderChart } from '../model/render-chart'

/** What the chart canvas draws. Word documents, Markdown and workbooks bring their charts into this form. */
export interface ChartCanvasRecord {
  /** "column", "bar", "line", "pie", "doughnut", "scatter"; any other kind can't be drawn. */
  readonly kind: string
  /** The file's own name of the kind, which tells rings from pies. */
  readonly rawType?: string
  readonly title?: string
  readonly titleFormat?: ChartTitleFormat
  readonly categoryAxisTitle?: string
  readonly valueAxisTitle?: string
  readonly fontFamily?: string
  readonly fontSizePt?: number
  readonly appearance?: {
    readonly palette?: readonly string[]
    /** Pixels. */
    readonly titleSize?: number
    readonly background?: string
    readonly plotBackground?: string
    /** The colour of the chart's frame. */
    readonly border?: string
    readonly textColor?: string
  }
  readonly legend?: {
    readonly visible?: boolean
    readonly position?: LegendPosition
    readonly overlay?: boolean
    readonly fontFamily?: string
    readonly fontSizePt?: number
  }
  readonly categoryAxis?: ChartAxis
  readonly valueAxis?: ChartAxis
  readonly secondaryValueAxis?: Pick<ChartAxis, 'min' | 'max'>
  /** By their values, or by their shares in the whole. */
  readonly stacked?: boolean | 'percent'
  readonly smooth?: boolean
  /** Percent of a column's width between two categories. */
  readonly gapWidth?: number
  readonly dataLabels?: {
    readonly visible?: boolean
    readonly showValue?: boolean
    readonly showCategoryName?: boolean
    readonly showSeriesName?: boolean
    readonly showPercent?: boolean
    readonly position?: string
  }
  readonly displayBlanksAs?: 'gap' | 'span' | 'zero'
  readonly scatterStyle?: string
  /** The plot of a scatter chart, in fractions of the chart. */
  readonly innerPlot?: { readonly x: number; readonly y: number; readonly width: number; readonly height: number }
  readonly series: readonly ChartCanvasSeries[]
  /** Shown in place of all else where the fields above can't say it, such as areas or combined charts. */
  readonly drawing?: RenderChart
}

export type LegendPosition = 'left' | 'right' | 'topRight' | 'top' | 'bottom'

export interface ChartTitleFormat {
  readonly fontFamily?: string
  readonly fontSizePt?: number
  readonly bold?: boolean
  readonly italic?: boolean
  /** Fractions of the chart, and degrees. */
  readonly edgePosition?: { readonly x: number; readonly y: number; readonly rotation?: number }
  readonly runs?: readonly ChartTextRun[]
}

export interface ChartTextRun {
  readonly text: string
  readonly fontFamily?: string
  readonly fontSizePt?: number
  readonly bold?: boolean
  readonly italic?: boolean
  /** Percent of the font size, positive for superscript. */
  readonly baselinePercent?: number
}

export interface ChartAxis {
  readonly title?: string
  readonly titleFormat?: ChartTitleFormat
  readonly fontFamily?: string
  readonly fontSizePt?: number
  readonly showTickLabels?: boolean
  readonly showMajorGridlines?: boolean
  readonly min?: number
  readonly max?: number
  readonly majorUnit?: number
  readonly numberFormat?: string
}

export interface ChartCanvasSeries {
  readonly id: string
  readonly name?: string
  readonly categories?: readonly string[]
  /** A blank is not a number. */
  readonly values: readonly (number | null | undefined)[]
  readonly xValues?: readonly (number | null | undefined)[]
  readonly color?: string
  readonly pointColors?: Readonly<Record<number, string>> | ReadonlyMap<number, string>
  readonly axis?: 'primary' | 'secondary'
  /** Of lines; "none" leaves out the dots that they have without it. */
  readonly marker?: { readonly symbol?: string }
  readonly scatter?: {
    readonly smooth?: boolean
    readonly lineColor?: string
    readonly lineWidthPt?: number
    readonly marker?: { readonly symbol?: string; readonly sizePt?: number; readonly color?: string }
    /** Points at their places among blanks. */
    readonly pointCache?: {
      readonly points: readonly { readonly index: number; readonly x?: number; readonly y?: number }[]
      readonly trailingBlank?: boolean
    }
  }
  readonly trendline?: {
    readonly type: string
    readonly period?: number
    readonly order?: number
    readonly displayEquation?: boolean
    readonly displayRSquared?: boolean
  }
  readonly errorBars?: {
    /** "percentage", "fixedValue", "standardError" or "standardDeviation". */
    readonly type: string
    readonly value?: number
    readonly direction?: 'plus' | 'minus' | 'both'
  }
}
