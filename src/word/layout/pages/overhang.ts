import { LEAST_BESIDE, type ObjectBox } from '../lines/exclusions'
import type { PageGeometry } from '../page'
import type { Exclusion } from '../piece'

type Column = PageGeometry['columns'][number]

/**
 * An object that reaches into text which isn't below it in its own column: that of another section of the page, of
 * another column, or above its paragraph. Pixels from the top left corner of the section.
 */
export interface Overhang {
  readonly left: number
  readonly right: number
  readonly top: number
  readonly bottom: number
  /** The only column that it counts for. */
  readonly column?: number
  /** No text stands beside it. */
  readonly isBand?: boolean
}

/** An object with the column of its paragraph, and where the text of that begins. Pixels as above. */
export interface PlacedBox extends ObjectBox {
  readonly column: number
  readonly text: number
}

/** What text must flow around that was placed before the object was. */
export const reachingObjects = (
  objects: readonly PlacedBox[],
  columns: readonly Column[],
): readonly (Overhang & PlacedBox)[] =>
  objects.flatMap((box) =>
    columns.flatMap(({ left, width }, column) => {
      const bottom = column === box.column ? Math.min(box.text, box.bottom) : box.bottom
      const top = Math.max(0, box.top)
      const isThere = box.left < left + width && box.right > left && bottom - top >= 1
      return isThere ? [{ ...box, top, bottom, column }] : []
    }),
  )

/** Whether text that flows around the one flows around the other. */
export const isSameReach = (one: readonly Overhang[], other: readonly Overhang[]): boolean =>
  one.length === other.length &&
  one.every((a, index) => {
    const b = other[index]!
    const isNear = (key: 'left' | 'right' | 'top' | 'bottom') => Math.abs(a[key] - b[key]) < 1
    return a.column === b.column && isNear('left') && isNear('right') && isNear('top') && isNear('bottom')
  })

/** What reaches out of a section of some height: objects of its last column, and of sections above. */
export function overhangBelow(
  { exclusions, overhang }: { readonly exclusions: readonly Exclusion[]; readonly overhang: readonly Overhang[] },
  { left, width }: Column,
  height: number,
): readonly Overhang[] {
  const own = exclusions.map((one) => {
    const from = left + (one.side === 'right' ? width - one.width : (one.left ?? 0))
    return { left: from, right: from + one.width, top: one.top, bottom: one.bottom }
  })
  return [...overhang, ...own].flatMap((one) =>
    one.bottom > height ? [{ ...one, top: Math.max(0, one.top - height), bottom: one.bottom - height }] : [],
  )
}

/** The room that it takes from a column, for text that begins at a height. */
export const overhangIn = (overhang: readonly Overhang[], column: Column, top: number): readonly Exclusion[] =>
  overhang.flatMap((one): Exclusion[] => {
    const end = column.left + column.width
    if (one.bottom <= top || one.right <= column.left || one.left >= end) return []
    const [before, after] = [one.left - column.left, end - one.right]
    const reach = { top: Math.max(0, one.top - top), bottom: one.bottom - top }
    if (one.isBand) return [{ side: 'left', ...reach, width: column.width }]
    if (Math.min(before, after) >= LEAST_BESIDE) {
      return [{ side: 'middle', ...reach, left: before, width: one.right - one.left }]
    }
    const isLeft = before <= after
    return [{ side: isLeft ? 'left' : 'right', ...reach, width: isLeft ? one.right - column.left : end - one.left }]
  })
