import type { LegendPosition } from './chart-xml'
import type { RenderChart } from './render-chart'

export interface DrawingmlChartAxis {
  readonly id?: string
  readonly title?: string
  readonly showTickLabels?: boolean
  readonly showMajorGridlines?: boolean
  readonly min?: number
  readonly max?: number
  readonly majorUnit?: number
  readonly numberFormat?: string
}

export interface DrawingmlChartSeries {
  readonly id: string
  readonly index?: number
  readonly order?: number
  readonly name?: string
  readonly categories: readonly string[]
  /** `null` is a blank. */
  readonly values: readonly (number | null)[]
  readonly xValues?: readonly (number | null)[]
  readonly bubbleSizes?: readonly (number | null)[]
  readonly color?: string
  readonly pointColors?: Readonly<Record<number, string>>
}

/** A chart part in the form in which people edit it. What it leaves out stays in the part. */
export interface DrawingmlChartModel {
  readonly kind: 'column' | 'bar' | 'line' | 'pie' | 'scatter' | 'unsupported'
  /** The element's own name, such as "doughnutChart". */
  readonly rawType?: string
  readonly title?: string
  /** One of the 48 looks that office programs have numbers for. */
  readonly style?: number
  readonly series: readonly DrawingmlChartSeries[]
  readonly gapWidth?: number
  /** Series stand on each other, by their values or by their shares. */
  readonly stacked?: boolean | 'percent'
  readonly legend?: { readonly visible: boolean; readonly position?: LegendPosition; readonly overlay?: boolean }
  readonly categoryAxis?: DrawingmlChartAxis
  readonly valueAxis?: DrawingmlChartAxis
  readonly dataLabels?: DrawingmlChartDataLabels
  readonly embeddedWorkbookRelationshipId?: string
  readonly editable: boolean
  /** What it looks like. */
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
  readonly style?: number
  /** One entry for each series of the chart. */
  readonly series?: readonly {
    readonly name?: string
    readonly categories?: readonly string[]
    readonly xValues?: readonly (number | null)[]
    readonly bubbleSizes?: readonly (number | null)[]
    readonly values: readonly (number | null)[]
  }[]
  readonly legend?: { readonly visible?: boolean; readonly position?: LegendPosition; readonly overlay?: boolean }
  readonly categoryAxis?: AxisPatch
  readonly valueAxis?: AxisPatch
  readonly dataLabels?: DrawingmlChartDataLabels
}
