/** Neighbouring rows or columns that come or go, counted as they stand while they are there. */
export interface Interval {
  readonly index: number
  readonly count: number
  /** How many others come or go before them. */
  readonly before: number
}

/** Intervals from separate stretches in any order. */
export function intervalsOf(
  stretches: readonly { readonly index: number; readonly count: number }[],
): readonly Interval[] {
  let before = 0
  return stretches
    .toSorted((one, other) => one.index - other.index)
    .map(({ index, count }) => {
      before += count
      return { index, count, before: before - count }
    })
}

/** Where a row or column stands once the intervals are gone. One of theirs: where its gap closed. */
export function closedUp(at: number, intervals: readonly Interval[]): number {
  const last = lastBefore(at, intervals, false)
  return last ? at - last.before - Math.min(at - last.index, last.count) : at
}

/** Where a row or column stands once the intervals are there. */
export function spreadOut(at: number, intervals: readonly Interval[]): number {
  const last = lastBefore(at, intervals, true)
  return last ? at + last.before + last.count : at
}

/** The last interval that begins at or before a place, which is counted with the earlier ones or without them. */
function lastBefore(at: number, intervals: readonly Interval[], isWithout: boolean): Interval | undefined {
  let [low, high] = [0, intervals.length]
  while (low < high) {
    const middle = (low + high) >>> 1
    const { index, before } = intervals[middle]!
    if (index - (isWithout ? before : 0) <= at) low = middle + 1
    else high = middle
  }
  return intervals[low - 1]
}
