/*
 * Turns a series' values into points and the points into the text of SVG paths and polylines, with
 * one treatment of blanks throughout. A value that isn't shown becomes a point whose y is NaN, and
 * the code that splits points into runs reads that NaN as a gap. Coordinates keep their full
 * precision until text is written from them.
 */
import type { RenderSeries } from '../model/render-chart'
import { smoothPath } from './smooth-path'
import { rounded, setAttributes } from './svg'
import { isFiniteValue } from './value-scale'

export interface ChartSeriesPoint {
  readonly x: number
  /** Not a number when the point isn't shown. */
  readonly y: number
  readonly index: number
  /**
   * True for any value that isn't finite, even one shown as 0, so a blank point can still have a
   * finite y.
   */
  readonly blank: boolean
}

/** Blanks are left out, or shown as 0. */
export const chartDisplayedValue = (value: number | null | undefined, blanksAs?: string): number | undefined =>
  isFiniteValue(value) ? value : blanksAs === 'zero' ? 0 : undefined

export const chartBlankIndices = ({ values }: RenderSeries): number[] =>
  values.flatMap((value, index) => (isFiniteValue(value) ? [] : [index]))

export function chartSeriesPoints(
  series: RenderSeries,
  blanksAs: string | undefined,
  x: (index: number) => number,
  y: (value: number, index: number) => number,
): ChartSeriesPoint[] {
  return series.values.map((value, index) => {
    const shown = chartDisplayedValue(value, blanksAs)
    return { x: x(index), y: shown === undefined ? NaN : y(shown, index), index, blank: !isFiniteValue(value) }
  })
}

export const isPlaced = ({ x, y }: Pick<ChartSeriesPoint, 'x' | 'y'>): boolean =>
  Number.isFinite(x) && Number.isFinite(y)

/** The points between the gaps; a line that spans gaps is one run. */
export function chartPointRuns<Point extends Pick<ChartSeriesPoint, 'x' | 'y'>>(
  points: readonly Point[],
  blanksAs?: string,
): Point[][] {
  // A gap opens a new run, so gaps at either end or side by side leave empty runs for the filter
  // to drop: y values NaN, 3, NaN, NaN, 5 give [3] and [5].
  const runs: Point[][] = [[]]
  for (const point of points) {
    if (isPlaced(point)) runs.at(-1)!.push(point)
    else if (blanksAs !== 'span') runs.push([])
  }
  return runs.filter((run) => run.length > 0)
}

type Place = Pick<ChartSeriesPoint, 'x' | 'y'>

export const chartPolylinePath = (run: readonly Place[]): string =>
  run.map(({ x, y }, index) => `${index === 0 ? 'M' : 'L'} ${rounded(x)} ${rounded(y)}`).join(' ')

/**
 * The exponent belongs to the match; otherwise 1.2345e-7 would be rounded without its "e-7", which
 * would stay behind in the path.
 */
export const chartSmoothPath = (run: readonly Place[]): string =>
  smoothPath(run).replaceAll(/-?\d+\.\d{3,}(?:e-?\d+)?/g, (number) => String(rounded(Number(number))))

export const chartBlankAwarePath = (points: readonly Place[], blanksAs?: string, smooth = false): string =>
  chartPointRuns(points, blanksAs)
    .map(smooth ? chartSmoothPath : chartPolylinePath)
    .join(' ')

/** Each run forward along its top and back along its foot. */
export const chartAreaPath = (points: readonly (Place & { readonly baseline: number })[], blanksAs?: string): string =>
  chartPointRuns(points, blanksAs)
    .map((run) => {
      // Going back in reverse keeps the outline from crossing itself: (0, 5) and (10, 3) over
      // baseline 20 give "M 0 5 L 10 3 L 10 20 L 0 20 Z".
      const foot = run.toReversed().map(({ x, baseline }) => `L ${rounded(x)} ${rounded(baseline)}`)
      return `${chartPolylinePath(run)} ${foot.join(' ')} Z`
    })
    .join(' ')

export const blankFacts = (blanks: readonly number[], blanksAs?: string) =>
  blanks.length > 0
    ? { 'data-chart-blank-indices': blanks.join(' '), 'data-chart-display-blanks-as': blanksAs ?? 'gap' }
    : {}

/** The element that a series' line needs: a path for what a polyline can't say. */
export const lineElementName = (blanks: readonly number[], smooth = false): 'path' | 'polyline' =>
  blanks.length > 0 || smooth ? 'path' : 'polyline'

/**
 * The element must have the name that lineElementName gives for the same blanks and smooth,
 * because that choice decides between "d" and "points".
 */
export function applyChartPolylinePoints(
  element: Element,
  points: readonly ChartSeriesPoint[],
  blanks: readonly number[],
  blanksAs?: string,
  smooth = false,
): void {
  setAttributes(element, {
    ...blankFacts(blanks, blanksAs),
    ...(lineElementName(blanks, smooth) === 'path'
      ? { d: chartBlankAwarePath(points, blanksAs, smooth) }
      : { points: points.map(({ x, y }) => `${rounded(x)},${rounded(y)}`).join(' ') }),
    fill: 'none',
    'stroke-linejoin': 'round',
    'stroke-linecap': 'round',
  })
}
