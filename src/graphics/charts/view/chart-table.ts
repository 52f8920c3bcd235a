import { chartKind } from '../kinds'
import type { RenderSeries } from '../model'

/** What people change of a chart in a table: its numbers by category and series, its kind and title. */
export interface ChartTableData {
  readonly title: string
  /** The name of the kind. */
  readonly kind: string
  /** Of charts whose points have two values: those across. */
  readonly categories: readonly string[]
  readonly series: readonly ChartTableSeries[]
}

export interface ChartTableSeries {
  readonly name: string
  readonly values: readonly (number | null)[]
  readonly color?: string
  readonly bubbleSizes?: readonly (number | null)[]
}

/** Whether points have a place of their own instead of a category. */
export const standsByValue = (kind: string): boolean => chartKind(kind)?.axes === 'values'

const asText = (value: unknown) => (value === undefined || value === null ? '' : String(value))

export function chartTableOf(
  kind: string,
  title: unknown,
  series: readonly (Pick<RenderSeries, 'name' | 'values'> &
    Partial<Pick<RenderSeries, 'categories' | 'xValues' | 'bubbleSizes' | 'color'>>)[],
): ChartTableData {
  const length = Math.max(1, ...series.map(({ values }) => values.length))
  const across = standsByValue(kind)
    ? series.find(({ xValues }) => xValues?.length)?.xValues
    : series.find(({ categories }) => categories?.length)?.categories
  return {
    kind,
    title: typeof title === 'string' ? title : '',
    categories: Array.from({ length }, (_, index) => asText(across?.[index])),
    series: series.map(({ name, values, color, bubbleSizes }) => ({
      name: asText(name),
      values: Array.from({ length }, (_, index) => values[index] ?? null),
      ...(color && { color }),
      ...(bubbleSizes && { bubbleSizes }),
    })),
  }
}
