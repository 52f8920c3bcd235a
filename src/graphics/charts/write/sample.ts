import { chartKind } from '../kinds'

export interface SampleChart {
  readonly categories: readonly string[]
  readonly series: readonly {
    readonly name: string
    readonly values: readonly number[]
    readonly xValues?: readonly number[]
    readonly bubbleSizes?: readonly number[]
  }[]
}

const VALUES = [
  [4.3, 2.5, 3.5, 4.5],
  [2.4, 4.4, 1.8, 2.8],
  [2, 2, 3, 5],
]
/** The highest, the lowest and the last price of each day. */
const PRICES = [
  [55, 57, 57, 58],
  [11, 12, 13, 11],
  [32, 35, 34, 35],
]

/** What a new chart shows until people type their own numbers: `numbers`, where its kind shows any. */
export function sampleChart(
  kind: string,
  words: { readonly category: (number: number) => string; readonly series: (number: number) => string },
  numbers: readonly (readonly number[])[] = VALUES,
): SampleChart {
  const { axes, look, name } = chartKind(kind) ?? {}
  const rows =
    look === 'slices'
      ? [[8.2, 3.2, 1.4, 1.2]]
      : name === 'stock'
        ? PRICES
        : axes === 'values'
          ? VALUES.slice(0, 1)
          : numbers
  return {
    categories: [1, 2, 3, 4].map(words.category),
    series: rows.map((values, index) => ({
      name: words.series(index + 1),
      values,
      ...(axes === 'values' && { xValues: [0.7, 1.8, 2.6, 3.4] }),
      ...(name === 'bubble' && { bubbleSizes: [10, 4, 8, 6] }),
    })),
  }
}
