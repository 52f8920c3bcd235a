import type { ChartTextRun } from './chart-record'

export interface ChartBox {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export interface ChartLine {
  readonly x1: number
  readonly y1: number
  readonly x2: number
  readonly y2: number
}

export interface ChartText {
  readonly text: string
  readonly x: number
  /** Of the baseline. */
  readonly y: number
  readonly anchor: 'start' | 'middle' | 'end'
  /** Pixels. */
  readonly size: number
  readonly family?: string
  /** Degrees, around the text's own place. */
  readonly rotation?: number
  readonly bold?: boolean
  readonly italic?: boolean
  readonly runs?: readonly ChartTextRun[]
  readonly color?: string
  readonly kind?: 'title' | 'category' | 'value' | 'data' | 'trendline' | 'axis-title'
}

/** A shape that stands for values: a column, a slice, a line, a marker. */
export interface ChartMark {
  readonly series: number
  /** Nothing for a line through all points. */
  readonly point?: number
  readonly path: string
  readonly fill: string
  readonly stroke?: string
  readonly strokeWidth?: number
  readonly value?: number
}

export interface LegendEntry {
  readonly series: number
  readonly label: string
  readonly fullLabel: string
  readonly color: string
  readonly x: number
  readonly y: number
}

export interface ChartDrawing {
  readonly plot: ChartBox
  readonly gridlines: readonly ChartLine[]
  readonly axisLines: readonly ChartLine[]
  readonly marks: readonly ChartMark[]
  readonly texts: readonly ChartText[]
  readonly legend?: { readonly entries: readonly LegendEntry[]; readonly size: number; readonly family?: string }
  /** Trend lines and error bars. */
  readonly analysis: readonly ChartMark[]
}
