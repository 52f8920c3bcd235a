/** The narrowest and the widest that a column has use for. Pixels. */
export interface WidthBounds {
  readonly min: number
  readonly max: number
}

export const sum = (numbers: readonly number[]): number => numbers.reduce((total, one) => total + one, 0)

export function scaleTo(widths: readonly number[], total: number): number[] {
  const all = sum(widths)
  return all > 0 ? widths.map((width) => (width * total) / all) : widths.map(() => total / widths.length)
}

/** What columns get of a total that is too small for all of them: the narrow ones stay whole, the wide ones are equal. */
export function sharedShortage(widths: readonly number[], total: number): number[] {
  let room = total
  let level = 0
  const rising = widths.toSorted((a, b) => a - b)
  for (const [index, width] of rising.entries()) {
    level = room / (rising.length - index)
    if (width >= level) break
    room -= width
  }
  return widths.map((width) => Math.min(width, level))
}

/** Shares a width out between columns: each as wide as it needs to be, and as it would like to be where there is room. */
export function distributeByContentBounds(
  bounds: readonly WidthBounds[],
  total: number,
  fixed: readonly boolean[] = [],
): number[] {
  const minimums = sum(bounds.map(({ min }) => min))
  const maximums = sum(bounds.map(({ max }) => max))
  if (maximums <= total) {
    const growing = sum(bounds.map(({ max }, index) => (fixed[index] ? 0 : max)))
    if (growing <= 0) return bounds.map(({ max }) => max * (maximums > 0 ? total / maximums : 1))
    return bounds.map(({ max }, index) => max + (fixed[index] ? 0 : ((total - maximums) * max) / growing))
  }
  const narrowest = bounds.map(({ min }) => min)
  if (minimums >= total) return sharedShortage(narrowest, total)
  const share = (total - minimums) / (maximums - minimums)
  return bounds.map(({ min, max }) => min + share * (max - min))
}

/** Widens columns to their minimums and takes the same from each of the others, as far as they can give. */
export function fitWidthsToMinimums(widths: readonly number[], minimums: readonly number[], total: number): number[] {
  const raised = widths.map((width, index) => Math.max(width, minimums[index] ?? 0))
  let excess = sum(raised) - total
  if (excess <= 0.01) return raised
  if (sum(minimums) > total) return sharedShortage(minimums, total)
  const slack = raised.map((width, index) => width - (minimums[index] ?? 0))
  const giving = slack.filter((one) => one > 0).sort((a, b) => a - b)
  let each = 0
  for (const [index, least] of giving.entries()) {
    const count = giving.length - index
    each = excess / count
    if (least >= each) break
    excess -= least
  }
  return raised.map((width, index) => width - Math.min(each, Math.max(0, slack[index]!)))
}

/** Squeezes content that is too wide for a total in proportion, and leaves its margins. Nothing when it has room. */
export function fitContentWithMargins(
  total: number,
  contents: readonly number[],
  margins: readonly number[],
): number[] | undefined {
  const room = total - sum(margins)
  const wanted = sum(contents)
  if (room <= 0 || wanted <= room) return undefined
  return contents.map((content, index) => (content * room) / wanted + margins[index]!)
}
