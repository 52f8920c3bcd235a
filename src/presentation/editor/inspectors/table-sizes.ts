/** A column of another width; the others share what is left, as they did before. Nothing when none is. */
export function columnWidthsWith(widths: readonly number[], index: number, width: number): number[] | undefined {
  const total = widths.reduce((sum, one) => sum + one, 0)
  const others = total - (widths[index] ?? 0)
  const rest = total - width
  if (!(width > 0) || rest <= 0 || widths.length < 2) return undefined
  return widths.map((one, at) =>
    at === index ? width : others > 0 ? (one * rest) / others : rest / (widths.length - 1),
  )
}

/** A row of another height; the others stay, and the table grows or shrinks. */
export function rowHeightsWith(heights: readonly number[], index: number, height: number): number[] | undefined {
  const next = heights.with(index, height)
  return next.every((one) => one > 0) ? next : undefined
}
