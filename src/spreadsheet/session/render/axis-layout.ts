import type { IndexMap } from '../model'

/** Where the rows or the columns of a sheet lie, in unzoomed pixels from the first one. Hidden ones take no room. */
export interface AxisLayout {
  readonly count: number
  /** Where each begins, and behind the last one where it ends. */
  readonly offsets: Float64Array
}

export interface AxisSizes {
  readonly count: number
  /** Pixels of those without a size of their own. */
  readonly defaultSize: number
  /** By index, in the unit that `toPixels` takes. */
  readonly sizes: IndexMap
  readonly toPixels: (size: number) => number
  readonly hidden: readonly (readonly number[])[]
  /** Pixels that their content needs, for those without a size of their own. */
  readonly needed?: ReadonlyMap<number, number>
}

export function createAxisLayout({ count, defaultSize, sizes, toPixels, hidden, needed }: AxisSizes): AxisLayout {
  const offsets = new Float64Array(count + 1).fill(defaultSize)
  const set = (index: number, size: number) => {
    if (index < count) offsets[index + 1] = size
  }
  needed?.forEach((size, index) => set(index, Math.max(size, defaultSize)))
  for (const index in sizes) set(Number(index), toPixels(sizes[index]!))
  for (const list of hidden) for (const index of list) set(index, 0)
  offsets[0] = 0
  for (let index = 1; index <= count; index++) offsets[index]! += offsets[index - 1]!
  return { count, offsets }
}

export const startOf = ({ offsets, count }: AxisLayout, index: number): number =>
  offsets[Math.max(0, Math.min(index, count))]!

export const sizeOf = (layout: AxisLayout, index: number): number =>
  index >= 0 && index < layout.count ? layout.offsets[index + 1]! - layout.offsets[index]! : 0

export const totalOf = ({ offsets, count }: AxisLayout): number => offsets[count]!

/** The shown row or column at an offset; the first or last one beyond the ends. */
export function indexAt(layout: AxisLayout, offset: number): number {
  const { offsets, count } = layout
  let low = 0
  let high = count - 1
  while (low < high) {
    const middle = (low + high + 1) >> 1
    if (offsets[middle]! <= offset) low = middle
    else high = middle - 1
  }
  if (low >= 0 && sizeOf(layout, low) === 0) return stepFrom(layout, low, -1)
  return Math.max(0, low)
}

/** The shown index so many places away, stopping at the first and last one; the index itself when nothing is shown. */
export function stepFrom(layout: AxisLayout, index: number, step: number): number {
  const direction = Math.sign(step)
  let found = index
  let left = Math.abs(step)
  for (let next = index + direction; left > 0 && next >= 0 && next < layout.count; next += direction) {
    if (sizeOf(layout, next) === 0) continue
    found = next
    left--
  }
  if (sizeOf(layout, found) > 0) return found
  // Nothing that way: the nearest one the other way.
  for (let next = found - direction; next >= 0 && next < layout.count; next -= direction || 1) {
    if (sizeOf(layout, next) > 0) return next
  }
  return index
}
