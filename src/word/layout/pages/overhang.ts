import { isFull, LEAST_BESIDE, type ObjectBox } from '../lines/exclusions'
import type { PageGeometry } from '../page'
import type { Exclusion } from '../piece'
import type { PageFlow } from './page-flow'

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
  /** Text knows it from this height on, and not only where it begins. */
  readonly from?: number
  /** No text stands beside it. */
  readonly isBand?: boolean
}

/** An object with the column of its paragraph, and where the text of that begins. Pixels as above. */
export interface PlacedBox extends ObjectBox {
  readonly column: number
  readonly text: number
}

/** An object of a later section of the page. Pixels from the top left corner of the page's text. */
export interface ReachFromBelow extends Overhang {
  readonly nodeId: string
}

/** Pages round heights: room that is kept until an object's own paragraph begins would push the object to its side. */
const CLEAR = 1

/** What text must flow around that was placed before the object was. */
export const reachingObjects = (
  objects: readonly PlacedBox[],
  columns: readonly Column[],
): readonly (Overhang & PlacedBox)[] =>
  objects.flatMap((box) =>
    columns.flatMap(({ left, width }, column) => {
      const bottom = column === box.column ? Math.min(box.text - CLEAR, box.bottom) : box.bottom
      const top = Math.max(0, box.top)
      const isThere = box.left < left + width && box.right > left && bottom - top >= 1
      return isThere ? [{ ...box, top, bottom, column }] : []
    }),
  )

/** Objects that the page places beside text of the sections above theirs, from the top left corner of the page's text. */
export const reachingAbove = (objects: readonly PlacedBox[], bandTop: number): readonly ReachFromBelow[] =>
  objects.flatMap(({ nodeId, left, right, isBand, isOnPage, ...box }) => {
    const [top, bottom] = [Math.max(0, box.top + bandTop), Math.min(box.bottom, -CLEAR) + bandTop]
    return isOnPage && bottom - top >= 1 ? [{ nodeId, left, right, top, bottom, isBand }] : []
  })

/**
 * Objects that the page couldn't draw where they belong if each kept its room free from the top of its own paragraph on:
 * one that hangs down from a paragraph leaves no room for those of the next ones, nor for a table above it. All of them
 * are told with the first.
 */
export function objectsInTheWay(
  objects: readonly PlacedBox[],
  columns: readonly Column[],
  tables: PageFlow['tables'],
): readonly (Overhang & PlacedBox)[] {
  const hangsBelowTable = ({ column, text, top }: PlacedBox) =>
    tables.some((table) => table.column === column && table.bottom > text && table.bottom <= top)
  return columns.flatMap(({ left, width }, column) => {
    // Text above its paragraph and in other columns knows an object where that begins.
    const here = objects
      .filter((box) => box.allowsOverlap && box.left < left + width && box.right > left)
      .map((box) => {
        const top = Math.max(0, box.top)
        const isBelowTable = hangsBelowTable(box)
        const text = box.column === column && !isBelowTable ? Math.min(box.text, top) : top
        return { ...box, top, column, text, isBelowTable }
      })
    const groups: { readonly from: number; bottom: number; readonly boxes: typeof here }[] = []
    for (const box of here.toSorted((a, b) => a.text - b.text)) {
      const last = groups.at(-1)
      if (!last || last.bottom <= box.text) groups.push({ from: box.text, bottom: box.bottom, boxes: [box] })
      else {
        last.boxes.push(box)
        last.bottom = Math.max(last.bottom, box.bottom)
      }
    }
    const takes = ({ left: from, right, isBand }: PlacedBox) => {
      const [before, after] = [from - left, left + width - right]
      if (isBand) return { isLeft: true, width }
      return before <= after ? { isLeft: true, width: width - after } : { isLeft: false, width: width - before }
    }
    const areInTheWay = (one: PlacedBox, other: PlacedBox) => {
      const [a, b] = [takes(one), takes(other)]
      return one.text < other.text && one.bottom > other.text && (a.isLeft === b.isLeft || a.width + b.width > width)
    }
    return groups
      .filter(({ boxes }) => boxes.some((one) => one.isBelowTable || boxes.some((other) => areInTheWay(one, other))))
      .flatMap(({ from, boxes }) => boxes.map((box) => ({ ...box, from })))
  })
}

/** Whether text that flows around the one flows around the other. */
export const isSameReach = (one: readonly Overhang[], other: readonly Overhang[]): boolean =>
  one.length === other.length &&
  one.every((a, index) => {
    const b = other[index]!
    const isNear = (key: 'left' | 'right' | 'top' | 'bottom') => Math.abs(a[key] - b[key]) < 1
    if (a.from !== b.from && !(Math.abs(a.from! - b.from!) < 1)) return false
    return a.column === b.column && isNear('left') && isNear('right') && isNear('top') && isNear('bottom')
  })

/** What reaches out of a section of some height: objects of its columns, and of sections above. */
export function overhangBelow(
  /** In its last column. */
  flow: Pick<PageFlow, 'exclusions' | 'column' | 'objects' | 'reaching' | 'knownTo' | 'overhang'>,
  { left, width }: Column,
  height: number,
): readonly Overhang[] {
  const { exclusions, overhang } = flow
  const others = flow.objects.filter(({ column }) => column !== flow.column)
  // No text of the column has come to them.
  const unmet = flow.reaching.filter(({ column, from = -Infinity }) => column === flow.column && from >= flow.knownTo)
  const objects = [...others, ...unmet].map(({ left, right, top, bottom, isBand }): Overhang => {
    return { left, right, top, bottom, ...(isBand && { isBand }) }
  })
  const own = exclusions.map((one) => {
    const from = left + (one.side === 'right' ? width - one.width : (one.left ?? 0))
    return { left: from, right: from + one.width, top: one.top, bottom: one.bottom }
  })
  return [...overhang, ...objects, ...own].flatMap((one) =>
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
    const width = isLeft ? one.right - column.left : end - one.left
    if (isFull(width, column.width)) return [{ side: 'left', ...reach, width: column.width }]
    return [{ side: isLeft ? 'left' : 'right', ...reach, width }]
  })
