import { chartKind } from '../kinds'
import type { RenderSeries } from '../model'
import { plainNumber } from '../typed-number'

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

/** The texts of a chart's table: series side by side under their names, categories in the first column. */
export type ChartCells = readonly (readonly string[])[]

const YEAR = /^(19|20)\d\d$/
/** "Sales", "Q1", or a year over other numbers. */
const isName = (text: string, below: readonly string[]) =>
  YEAR.test(text.trim())
    ? !below.every((other) => YEAR.test(other.trim()))
    : text.trim() !== '' && (/^\p{L}\d/u.test(text.trim()) || !/\d/.test(plainNumber(text)))

/**
 * The table after cells were pasted at a place in it. A whole table, whose first row has names, replaces everything;
 * others go from the place on, which makes room.
 */
export function withPastedCells(table: ChartCells, pasted: ChartCells, row: number, column: number): ChartCells {
  const lines = pasted.filter((line) => line.some((text) => text.trim()))
  const filled = Math.max(0, ...lines.map((line) => line.findLastIndex((text) => text.trim()) + 1))
  const [first = []] = lines
  const isWhole =
    column === 0 &&
    row <= 1 &&
    lines.length > 1 &&
    filled > 1 &&
    first.slice(1, filled).every((text, index) =>
      isName(
        text,
        lines.slice(1).map((line) => line[index + 1] ?? ''),
      ),
    )
  const [top, left] = isWhole ? [0, 0] : [row, column]
  const height = isWhole ? lines.length : Math.max(table.length, top + lines.length)
  const width = isWhole ? filled : Math.max(table[0]!.length, left + filled)
  return Array.from({ length: height }, (_, y) =>
    Array.from({ length: width }, (__, x) => {
      const text = x - left < filled ? lines[y - top]?.[x - left] : undefined
      if (text === undefined) return table[y]?.[x] ?? ''
      return y > 0 && x > 0 ? plainNumber(text) : text.trim()
    }),
  )
}
