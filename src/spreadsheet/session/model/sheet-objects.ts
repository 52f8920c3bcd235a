import type { COMPARISON_OPERATORS, FILTER_OPERATORS, PIVOT_AGGREGATIONS } from './format-values'
import type { RenderChart } from '@/graphics/charts'
import type { DrawingmlCustomGeometry } from '@/graphics/shapes'
import type { CellValue } from './cell'
import type { CellStyle, ColorSource } from './cell-style'

/** The frame of an object that floats over the cells. Lengths are pixels, 96 an inch. */
export interface ObjectAnchor {
  /** The cell under the upper left corner, counted from 0. */
  readonly row: number
  readonly column: number
  readonly offsetX?: number
  readonly offsetY?: number
  readonly width: number
  readonly height: number
}

export interface TableColumn {
  readonly name: string
  /** "sum", "average", "count" and the format's other names; "custom" with a formula in the cell. */
  /** One of `TOTALS_FUNCTIONS`, or "custom". */
  readonly totalsFunction?: string
  readonly totalsLabel?: string
  readonly calculatedFormula?: string
}

export interface TableStyle {
  readonly name?: string
  readonly showRowStripes?: boolean
  readonly showColumnStripes?: boolean
  readonly showFirstColumn?: boolean
  readonly showLastColumn?: boolean
}

export interface TableRecord {
  readonly id: string
  readonly name: string
  /** With its header and totals rows. */
  readonly range: string
  readonly headerRow: boolean
  readonly totalsRow: boolean
  readonly columns: readonly TableColumn[]
  readonly style: TableStyle
  /** Whether its headings show no buttons for filters. */
  readonly hidesFilter?: boolean
}

export type ComparisonOperator = (typeof COMPARISON_OPERATORS)[number]

export interface DataValidation {
  readonly id: string
  readonly ranges: readonly string[]
  readonly type: 'any' | 'whole' | 'decimal' | 'list' | 'date' | 'time' | 'textLength' | 'custom'
  readonly operator?: ComparisonOperator
  readonly formula1?: string
  readonly formula2?: string
  readonly allowBlank?: boolean
  /** Whether a list is offered in the cell. */
  readonly showDropDown?: boolean
  readonly showInputMessage?: boolean
  readonly promptTitle?: string
  readonly prompt?: string
  readonly showErrorMessage?: boolean
  readonly errorStyle?: 'stop' | 'warning' | 'information'
  readonly errorTitle?: string
  readonly error?: string
}

/** A point of a colour scale, data bar or icon set: "num", "percent", "percentile", "formula", "min" or "max". */
export interface ScalePoint {
  readonly type: string
  readonly value?: string | number
  /** Whether an icon's level includes its threshold. */
  readonly gte?: boolean
  readonly color?: string
}

export interface ConditionalFormat {
  readonly id: string
  readonly ranges: readonly string[]
  /** The format's rule kinds: "cellIs", "expression", "top10", "colorScale", "dataBar", "iconSet" and others. */
  readonly type: string
  readonly priority: number
  readonly stopIfTrue?: boolean
  readonly style?: CellStyle
  /** The rule stands in the file's newer extension block. */
  readonly x14?: boolean
  readonly operator?: ComparisonOperator
  readonly formula?: string
  readonly formula1?: string
  readonly formula2?: string
  readonly formulas?: readonly string[]
  readonly text?: string
  readonly rank?: number
  readonly percent?: boolean
  readonly bottom?: boolean
  readonly below?: boolean
  readonly equalAverage?: boolean
  readonly stdDev?: number
  readonly period?: string
  readonly stops?: readonly ScalePoint[]
  readonly min?: ScalePoint
  readonly max?: ScalePoint
  readonly color?: string
  readonly negativeColor?: string
  /** How other programs draw the bars beyond that, in the format's own words, such as "gradient" and "borderColor". */
  readonly barLook?: Readonly<Record<string, string>>
  readonly showValue?: boolean
  readonly name?: string
  readonly thresholds?: readonly ScalePoint[]
  /** Chosen one by one from several sets, the lowest level first; those of "NoIcons" are none. `icon` counts from 0. */
  readonly icons?: readonly { readonly set: string; readonly icon: number }[]
  readonly reverse?: boolean
}

/** What the conditional formats add to one cell. */
export interface ConditionalVisual {
  readonly style?: CellStyle
  /** The bar's length as a fraction of the cell. */
  readonly dataBar?: { readonly percent: number; readonly color: string; readonly showValue?: boolean }
  readonly icon?: { readonly symbol: string; readonly showValue?: boolean }
}

export interface ThreadedComment {
  readonly id: string
  readonly address: string
  /** The first comment of the thread, for replies. */
  readonly parentId?: string
  readonly author: { readonly id: string; readonly name: string }
  readonly text: string
  /** ISO 8601. */
  readonly createdAt: string
  readonly resolved?: boolean
}

export interface FilterCondition {
  readonly operator: (typeof FILTER_OPERATORS)[number]
  readonly value: string | number | boolean | null
}

/**
 * A criterion that only the program of the file applies, such as a period, the average or an icon. It hides what it hid
 * there until it is cleared.
 */
export interface ForeignCriterion {
  readonly hiddenRows: readonly number[]
  /** The element that says it in the file. */
  readonly element?: { readonly name: string; readonly attributes: Readonly<Record<string, string>> }
}

/** One of these: values that stay visible, conditions, the highest or lowest, a colour, or what only the file knows. */
export interface FilterCriteria {
  readonly values?: readonly CellValue[]
  readonly includeBlanks?: boolean
  readonly conditions?: readonly FilterCondition[]
  readonly conjunction?: 'and' | 'or'
  readonly top?: { readonly count: number; readonly percent?: boolean; readonly direction?: 'top' | 'bottom' }
  /** A colour, or "none". */
  readonly color?: { readonly target: 'fill' | 'font'; readonly value: string }
  readonly foreign?: ForeignCriterion
}

export interface AutoFilter {
  readonly range: string
  /** True when absent. */
  readonly hasHeader?: boolean
  /** By the column's offset in the range. */
  readonly columns: Readonly<Record<string, FilterCriteria>>
}

export interface ChartTrendline {
  readonly type: 'linear' | 'exponential' | 'logarithmic' | 'polynomial' | 'power' | 'movingAverage'
  readonly order?: number
  readonly period?: number
  readonly displayEquation?: boolean
  readonly displayRSquared?: boolean
}

export interface ChartErrorBars {
  readonly type: 'fixedValue' | 'percentage' | 'standardDeviation' | 'standardError'
  readonly value?: number
  readonly direction?: 'both' | 'plus' | 'minus'
}

export interface ChartSeries {
  readonly id: string
  readonly name?: string
  readonly nameSource?: string
  readonly categoriesSource?: string
  readonly valuesSource: string
  readonly xValuesSource?: string
  readonly bubbleSizesSource?: string
  readonly color?: string
  readonly pointColors?: Readonly<Record<string, string>>
  readonly axis?: 'primary' | 'secondary'
  readonly trendline?: ChartTrendline
  readonly errorBars?: ChartErrorBars
}

export interface ChartRecord {
  readonly id: string
  readonly name: string
  /** The name of its kind, such as "column"; "combo" for combined charts. */
  readonly type: string
  /** Present when the series can be derived from it. */
  readonly sourceRange?: string
  readonly seriesIn?: 'columns' | 'rows'
  readonly firstRowAsHeaders?: boolean
  readonly firstColumnAsCategories?: boolean
  readonly title?: string
  readonly categoryAxisTitle?: string
  readonly valueAxisTitle?: string
  readonly legend?: { readonly visible: boolean; readonly position?: 'left' | 'right' | 'topRight' | 'top' | 'bottom' }
  readonly showDataLabels?: boolean
  readonly stacked?: boolean
  readonly smooth?: boolean
  readonly style?: {
    readonly background?: string
    readonly plotBackground?: string
    readonly textColor?: string
    readonly palette?: readonly string[]
  }
  readonly anchor: ObjectAnchor
  /** Its place among the charts and drawings of the sheet, from the back. */
  readonly layer?: number
  readonly pivotTable?: string
  readonly series: readonly ChartSeries[]
  /** How its file draws it, without the values. The fields above win over it. */
  readonly look?: RenderChart
}

/** The values of a chart's series as they stand now. */
export interface ChartData {
  readonly chart: ChartRecord
  readonly series: readonly {
    readonly id: string
    readonly name: string
    readonly categories: readonly CellValue[]
    /** The texts of each level, the innermost first, where categories have several. */
    readonly levels?: readonly (readonly string[])[]
    readonly values: readonly (number | null)[]
    readonly xValues?: readonly (number | null)[]
    readonly bubbleSizes?: readonly (number | null)[]
    readonly color?: string
    /** Of the cells with the values, where they have one. An axis may show its numbers like them. */
    readonly numberFormat?: string
    /** Of the cells with the categories or places, such as that of dates. */
    readonly categoryFormat?: string
  }[]
}

export interface DrawingStyle {
  /** 0 to 1. */
  readonly opacity?: number
  /** Degrees. */
  readonly rotation?: number
  /** Of a picture: what is cut off at each side, as fractions of all of it. Below 0 the frame reaches beyond it. */
  readonly crop?: { readonly left?: number; readonly top?: number; readonly right?: number; readonly bottom?: number }
  /** Seen in a mirror: left and right, or top and bottom, change places. Text stays as it is. */
  readonly flipH?: boolean
  readonly flipV?: boolean
  readonly shadow?: {
    readonly offsetX: number
    readonly offsetY: number
    readonly blur: number
    readonly color: string
  }
  readonly fillEnabled?: boolean
  readonly fill?: string
  readonly fillGradient?: {
    readonly type?: 'linear' | 'path'
    readonly degree?: number
    readonly stops: readonly { readonly position: number; readonly color: string }[]
  }
  readonly lineEnabled?: boolean
  readonly lineColor?: string
  readonly lineOpacity?: number
  /** Points. */
  readonly lineWidth?: number
  readonly lineCap?: string
  readonly lineJoin?: string
  readonly lineDash?: 'dot' | 'dash' | 'dashDot'
  /** Heads of lines, by the names that files have for them. */
  readonly startArrow?: string
  readonly endArrow?: string
  readonly textColor?: string
  /** Points. */
  readonly fontSize?: number
  readonly fontFamily?: string
  readonly bold?: boolean
  /** Where its text stands in a shape; the middle, unless told otherwise. */
  readonly textAlign?: 'left' | 'center' | 'right'
  readonly verticalAlign?: 'top' | 'middle' | 'bottom'
}

export interface DrawingRecord {
  readonly id: string
  readonly type: 'image' | 'shape'
  readonly name: string
  readonly altText?: string
  readonly anchor: ObjectAnchor
  /** Its place among the charts and drawings of the sheet, from the back. */
  readonly layer?: number
  readonly groupId?: string
  /** Not shown: the stand-in of a control, or something that its author hid. */
  readonly hidden?: boolean
  readonly style?: DrawingStyle
  /** Pictures: a data URL, or a reference to bytes that are held elsewhere. */
  readonly data?: string
  readonly contentType?: string
  /** "rectangle", "roundedRectangle", "ellipse", "line", "arrow", "connector", or the format's preset name. */
  readonly shapeType?: string
  readonly text?: string
  readonly customGeometry?: DrawingmlCustomGeometry
}

type SparklineColor = 'series' | 'negative' | 'axis' | 'markers' | 'first' | 'last' | 'high' | 'low'

export interface SparklineGroup {
  readonly id: string
  readonly type: 'line' | 'column' | 'stacked'
  /** `location` may name several cells, separated by blanks. */
  readonly sparklines: readonly { readonly source: string; readonly location: string }[]
  readonly colors: Readonly<Partial<Record<SparklineColor, string> & Record<`${SparklineColor}Source`, ColorSource>>>
  readonly high?: boolean
  readonly low?: boolean
  readonly first?: boolean
  readonly last?: boolean
  readonly negative?: boolean
  readonly markers?: boolean
  readonly displayAxis?: boolean
  readonly displayEmptyCellsAs?: 'gap' | 'zero' | 'span'
  readonly manualMin?: number
  readonly manualMax?: number
  readonly lineWeight?: number
}

/** A column of a pivot table's source: its header, or its position. */
export type PivotColumn = string | number

export type PivotAggregation = (typeof PIVOT_AGGREGATIONS)[number]

export interface PivotValueField {
  readonly sourceColumn: PivotColumn
  readonly aggregation: PivotAggregation
  readonly showValuesAs?:
    | 'normal'
    | 'percentOfGrandTotal'
    | 'percentOfRowTotal'
    | 'percentOfColumnTotal'
    | 'runningTotal'
    | 'rankLargest'
    | 'rankSmallest'
  /** The field along whose items values run or rank; the innermost row field when absent. */
  readonly baseField?: PivotColumn
  readonly name?: string
  readonly numberFormat?: string
}

/** Puts the values of a column together: dates by month, numbers by tens, or items under a name. */
export interface PivotGroup {
  readonly by: 'items' | 'range' | 'seconds' | 'minutes' | 'hours' | 'days' | 'months' | 'quarters' | 'years'
  /** The column that is grouped, when the groups are a field of their own. */
  readonly base?: PivotColumn
  /** Limits, as numbers; values beyond them make a group at each end. */
  readonly start?: number
  readonly end?: number
  readonly interval?: number
  readonly groups?: readonly { readonly name: CellValue; readonly items: readonly CellValue[] }[]
}

/** How a column takes part in a pivot table, where that isn't the usual way. */
export interface PivotFieldSettings {
  readonly sourceColumn: PivotColumn
  /** Shown in place of the header. */
  readonly caption?: string
  /** Ascending when absent; "manual" keeps the order of `items`. */
  readonly sort?: 'ascending' | 'descending' | 'manual'
  /** Position of the value field by whose totals the items are sorted. */
  readonly sortBy?: number
  readonly items?: readonly CellValue[]
  /** When given, only these are let through; also where the column stands on no axis. */
  readonly shownItems?: readonly CellValue[]
  /** Items whose inner items aren't shown. */
  readonly collapsedItems?: readonly CellValue[]
  readonly captions?: readonly { readonly item: CellValue; readonly caption: string }[]
  /** One total when absent, none when empty. */
  readonly subtotals?: readonly PivotAggregation[]
  readonly subtotalsBelow?: boolean
  readonly layout?: 'compact' | 'outline' | 'tabular'
  readonly repeatsLabels?: boolean
  readonly hasBlankLines?: boolean
  readonly numberFormat?: string
  readonly group?: PivotGroup
  /** Keeps the first or last items by a value field's totals. */
  readonly top?: { readonly count: number; readonly direction: 'top' | 'bottom'; readonly valueField: number }
}

/** A report filter. */
export interface PivotPageField {
  readonly sourceColumn: PivotColumn
  /** Those let through; none for all. */
  readonly items: readonly CellValue[]
  /** Whether people may choose several items at once. */
  readonly allowsSeveral?: boolean
}

export interface PivotTableRecord {
  readonly id: string
  readonly name: string
  /** `name` is the table or defined name that the range follows. */
  readonly source: { readonly sheetId?: string; readonly range?: string; readonly name?: string }
  /** The upper left cell, below the report filters. */
  readonly destination: { readonly sheetId: string; readonly address: string }
  readonly rowFields: readonly { readonly sourceColumn: PivotColumn }[]
  readonly columnFields: readonly { readonly sourceColumn: PivotColumn }[]
  readonly pageFields?: readonly PivotPageField[]
  readonly valueFields: readonly PivotValueField[]
  readonly fields?: readonly PivotFieldSettings[]
  readonly layout: 'compact' | 'outline' | 'tabular'
  /** The row of totals below, and the column of totals on the right. */
  readonly showRowGrandTotals: boolean
  readonly showColumnGrandTotals: boolean
  /** Texts in place of "Row Labels", "Column Labels", "Grand Total" and "Values". */
  readonly captions?: { readonly rows?: string; readonly columns?: string; readonly total?: string }
  readonly hidesHeaders?: boolean
  readonly style?: string
  readonly outputRange?: string
  /** Why the cells can't be built anew here, as a sentence; they stay as they are. */
  readonly unsupported?: string
}

export interface SlicerRecord {
  readonly id: string
  readonly name: string
  readonly title?: string
  readonly pivotTable: string
  /** Further pivot tables over the same data that it filters. */
  readonly otherPivotTables?: readonly string[]
  readonly sourceColumn: PivotColumn
  readonly columns?: number
  /** None: nothing is filtered. */
  readonly selectedItems: readonly CellValue[]
  readonly anchor: ObjectAnchor
}
