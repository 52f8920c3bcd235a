/** A sum that keeps what rounding takes from it, so that the order of its parts changes nothing. */
export class ExactSum {
  sum = 0
  /** What `sum` lacks. */
  rest = 0

  add(value: number): void {
    const next = this.sum + value
    this.rest += Math.abs(this.sum) >= Math.abs(value) ? this.sum - next + value : value - next + this.sum
    this.sum = next
  }

  get total(): number {
    return exactTotal(this)
  }
}

/** Parts that meet in nothing, such as 0.1, 0.3 and -0.4, leave nothing of what binary numbers lack. */
export const exactTotal = ({ sum, rest }: Pick<ExactSum, 'sum' | 'rest'>): number =>
  sum === 0 || !Number.isFinite(sum) ? sum : sum + rest
