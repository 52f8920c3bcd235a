import type { ChartAxis, ChartCanvasRecord, ChartCanvasSeries, ChartTitleFormat, LegendPosition } from '../canvas'
import type { RenderChart } from './render-chart'

export type DrawingmlChartTitleFormat = ChartTitleFormat

export interface DrawingmlChartAxis extends ChartAxis {
  readonly id?: string
}

/** The points of a scatter series as the file keeps them, with their gaps. */
export interface DrawingmlChartPointCache {
  readonly points: readonly { readonly index: number; readonly x?: number; readonly y?: number }[]
  /** The file counts more points than it has. */
  readonly trailingBlank?: boolean
}

export interface DrawingmlChartSeries extends Pick<ChartCanvasSeries, 'marker' | 'trendline' | 'errorBars'> {
  readonly id: string
  readonly index?: number
  readonly order?: number
  readonly name?: string
  readonly categories: readonly string[]
  /** `null` is a blank. */
  readonly values: readonly (number | null)[]
  readonly xValues?: readonly (number | null)[]
  readonly scatter?: {
    readonly smooth?: boolean
    /** "none" when the file switches the line off. */
    readonly lineColor?: string
    readonly lineWidthPt?: number
    readonly marker?: { readonly symbol?: string; readonly sizePt?: number; readonly color?: string }
    readonly pointCache?: DrawingmlChartPointCache
  }
  readonly color?: string
  readonly pointColors?: Readonly<Record<number, string>>
}

/** A chart part in the form in which people edit it. What it leaves out stays in the part. */
export interface DrawingmlChartModel {
  readonly kind: 'column' | 'bar' | 'line' | 'pie' | 'scatter' | 'unsupported'
  /** The element's own name, such as "doughnutChart". */
  readonly rawType?: string
  readonly scatterStyle?: string
  readonly displayBlanksAs?: 'gap' | 'span' | 'zero'
  readonly title?: string
  readonly titleFormat?: DrawingmlChartTitleFormat
  /** Fractions of the chart. */
  readonly innerPlot?: { readonly x: number; readonly y: number; readonly width: number; readonly height: number }
  readonly fontFamily?: string
  readonly fontSizePt?: number
  readonly style?: number
  readonly series: readonly DrawingmlChartSeries[]
  readonly gapWidth?: number
  /** Series stand on each other, by their values or by their shares. */
  readonly stacked?: boolean | 'percent'
  readonly legend?: {
    readonly visible: boolean
    readonly position?: LegendPosition
    readonly overlay?: boolean
    readonly fontFamily?: string
    readonly fontSizePt?: number
  }
  readonly categoryAxis?: DrawingmlChartAxis
  readonly valueAxis?: DrawingmlChartAxis
  readonly dataLabels?: DrawingmlChartDataLabels
  readonly appearance?: ChartCanvasRecord['appearance']
  readonly embeddedWorkbookRelationshipId?: string
  readonly editable: boolean
  /** How it is drawn where the fields above can't say it all, such as combined charts. */
  readonly drawing?: RenderChart
}

export interface DrawingmlChartDataLabels {
  readonly visible?: boolean
  readonly showValue?: boolean
  readonly showCategoryName?: boolean
  readonly showSeriesName?: boolean
  readonly showPercent?: boolean
  /** The format's own code, such as "outEnd". */
  readonly position?: string
}

type AxisPatch = Pick<DrawingmlChartAxis, 'min' | 'max' | 'majorUnit' | 'numberFormat'> & {
  readonly title?: string | null
}

/** What an edit changes. */
export interface DrawingmlChartPatch {
  /** `null` removes the title. */
  readonly title?: string | null
  /** One entry for each series of the chart. */
  readonly series?: readonly {
    readonly name?: string
    readonly categories?: readonly string[]
    readonly xValues?: readonly (number | null)[]
    readonly values: readonly (number | null)[]
  }[]
  readonly legend?: { readonly visible?: boolean; readonly position?: LegendPosition; readonly overlay?: boolean }
  readonly categoryAxis?: AxisPatch
  readonly valueAxis?: AxisPatch
  readonly dataLabels?: DrawingmlChartDataLabels
}
