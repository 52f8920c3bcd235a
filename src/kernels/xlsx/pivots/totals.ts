/*
 * Gathers the values of one pivot cell as they come and answers each aggregation from the same
 * running state, so no second pass over the values is needed. add takes values in, and result only
 * reads, so it can be asked for several aggregations. AGGREGATION_NAMES gives the words for usual
 * captions such as "Sum of Price".
 */
import type { PivotAggregation } from '@/spreadsheet/session/model'
import { ExactSum } from '../exact-sum'
import { CellError, type Scalar } from '../store'

/** What is known of the values that meet in one place of a pivot table. */
export class Totals {
  /**
   * Counts text and errors too, while `numbers` counts numbers alone.
   */
  private filled = 0
  private numbers = 0
  private readonly sum = new ExactSum()
  private least = Infinity
  private most = -Infinity
  private product = 1
  private mean = 0
  private squares = 0
  private error: CellError | undefined

  add(value: Scalar): void {
    if (value === null) return
    this.filled++
    // The first error is kept and later ones are ignored.
    if (value instanceof CellError) this.error ??= value
    if (typeof value !== 'number') return
    this.numbers++
    this.sum.add(value)
    this.product *= value
    if (value < this.least) this.least = value
    if (value > this.most) this.most = value
    // Welford's method: `away` needs the old mean and the last factor the new one, so the order
    // matters. For 2, 4, 6 the mean goes 2, 3, 4 and squares 0, 2, 8, which makes the variance 8 /
    // 2 = 4.
    const away = value - this.mean
    this.mean += away / this.numbers
    this.squares += away * (value - this.mean)
  }

  /** Null when there is nothing to show. */
  result(aggregation: PivotAggregation): number | CellError | null {
    const { filled, numbers, squares } = this
    // Both counts are answered before the error check, so an error among the values doesn't hide
    // them.
    if (aggregation === 'count') return filled || null
    if (aggregation === 'countNumbers') return filled ? numbers : null
    if (this.error) return this.error
    if (!filled) return null
    // A single number has no sample variance, as `others` is 0 then.
    const spread = (others: number) => (others > 0 ? squares / others : CellError.of('#DIV/0!'))
    const root = (value: number | CellError) => (typeof value === 'number' ? Math.sqrt(value) : value)
    switch (aggregation) {
      case 'sum':
        return this.sum.total
      case 'average':
        return numbers ? this.sum.total / numbers : CellError.of('#DIV/0!')
      case 'min':
        // Text alone gives 0 here instead of the starting Infinity.
        return numbers ? this.least : 0
      case 'max':
        return numbers ? this.most : 0
      case 'product':
        return numbers ? this.product : 0
      case 'variance':
        return spread(numbers - 1)
      case 'variancePopulation':
        return spread(numbers)
      case 'standardDeviation':
        return root(spread(numbers - 1))
      case 'standardDeviationPopulation':
        return root(spread(numbers))
    }
  }
}

export const AGGREGATION_NAMES: Readonly<Record<PivotAggregation, string>> = {
  sum: 'Sum',
  count: 'Count',
  countNumbers: 'Count',
  average: 'Average',
  min: 'Min',
  max: 'Max',
  product: 'Product',
  standardDeviation: 'StdDev',
  standardDeviationPopulation: 'StdDevp',
  variance: 'Var',
  variancePopulation: 'Varp',
}
