import { LEAST_BESIDE } from '../lines/exclusions'
import type { PageGeometry } from '../page'
import type { Exclusion } from '../piece'

type Column = PageGeometry['columns'][number]

/** An object that reaches from one section of a page into the next. Pixels from the top left corner of the latter. */
export interface Overhang {
  readonly left: number
  readonly right: number
  readonly bottom: number
}

/** What reaches out of a section of some height: objects of its last column, and of sections above. */
export function overhangBelow(
  { exclusions, overhang }: { readonly exclusions: readonly Exclusion[]; readonly overhang: readonly Overhang[] },
  { left, width }: Column,
  height: number,
): readonly Overhang[] {
  const own = exclusions.map((one) => {
    const from = left + (one.side === 'right' ? width - one.width : (one.left ?? 0))
    return { left: from, right: from + one.width, bottom: one.bottom }
  })
  return [...overhang, ...own].flatMap((one) => (one.bottom > height ? [{ ...one, bottom: one.bottom - height }] : []))
}

/** The room that it takes from a column, for text that begins at a height. */
export const overhangIn = (overhang: readonly Overhang[], column: Column, top: number): readonly Exclusion[] =>
  overhang.flatMap((one): Exclusion[] => {
    const end = column.left + column.width
    if (one.bottom <= top || one.right <= column.left || one.left >= end) return []
    const [before, after] = [one.left - column.left, end - one.right]
    const reach = { top: 0, bottom: one.bottom - top }
    if (Math.min(before, after) >= LEAST_BESIDE) {
      return [{ side: 'middle', ...reach, left: before, width: one.right - one.left }]
    }
    const isLeft = before <= after
    return [{ side: isLeft ? 'left' : 'right', ...reach, width: isLeft ? one.right - column.left : end - one.left }]
  })
