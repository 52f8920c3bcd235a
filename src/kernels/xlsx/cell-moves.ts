import { MOST_SORTED_ROWS } from '@/spreadsheet/session/model'
import type { ReferenceChange } from './calculation'
import { changedArea } from './formula'
import type { SheetArea } from './store'

type ShapeChange = Extract<ReferenceChange, { axis: unknown } | { type: 'move' }>

/** What stands in rows of an area changed places. References stay; what somebody types beside the rest goes along. */
interface SortedRows {
  readonly type: 'sort'
  readonly area: SheetArea
  /** The last column that was sorted. Those behind it were free, and are new ones of the list where others fill them. */
  readonly last: number
  /** For each row of the area, the one from which its cells came. */
  readonly sources: Int32Array
}

type MovingChange = ShapeChange | SortedRows

/** The last change that moved cells of a workbook, with those before it. */
export interface CellMoves {
  readonly change: MovingChange
  /** Names the batch of a co-author that it belongs to. */
  readonly token: string | undefined
  readonly before: CellMoves | undefined
  readonly count: number
}

/** The moves after one more change; the same when it leaves all cells where they are. */
export function withMove(
  before: CellMoves | undefined,
  change: ReferenceChange,
  token?: string,
): CellMoves | undefined {
  const isMoving = 'axis' in change || change.type === 'move'
  return isMoving ? { change, token, before, count: (before?.count ?? 0) + 1 } : before
}

/** The moves after rows of an area were sorted. */
export const withSortedRows = (
  before: CellMoves | undefined,
  sorted: Omit<SortedRows, 'type'>,
  token?: string,
): CellMoves | undefined =>
  sorted.sources.length > MOST_SORTED_ROWS
    ? before
    : { change: { type: 'sort', ...sorted }, token, before, count: (before?.count ?? 0) + 1 }

/** Whether cells go along with sorted rows; with "rows", also those that reach over the sorted columns, as whole rows do. */
export type GoesAlong = boolean | 'rows'

/** Where cells of one row stand after rows were sorted, or before; undefined when they are gone. */
function amongSorted(
  place: SheetArea,
  { area, last, sources }: SortedRows,
  isBack: boolean,
  isFilled: (column: SheetArea) => boolean,
  isRow: boolean,
): SheetArea | undefined {
  const { sheet, top, bottom, left, right } = place
  const isAcross = isRow && left <= last && right >= area.left
  const isWithin = sheet === area.sheet && (isAcross || (left >= area.left && right <= area.right))
  if (!isWithin || top !== bottom || top < area.top || top > area.bottom) return place
  // Behind a gap begins something else.
  if (left > last + 1 && !isFilled({ ...area, left: left - 1, right: left - 1 })) return place
  const source = sources[top - area.top]!
  const row = isBack ? (source < 0 ? top : source) : area.top + sources.indexOf(top)
  return row < area.top ? undefined : { ...place, top: row, bottom: row }
}

/** Where that was done again which had been taken back; -1 when it wasn't. Of a batch with several changes, in order. */
function doneAgain(undone: readonly CellMoves[], index: number, done: readonly CellMoves[]): number {
  const { token, change } = undone[index]!
  if (token === undefined) {
    const again = done.length - 1 - index
    return JSON.stringify(done[again]?.change) === JSON.stringify(change) ? again : -1
  }
  const later = undone.slice(0, index).filter((one) => one.token === token).length
  const places = done.flatMap((one, place) => (one.token === token ? [place] : []))
  return places.at(-1 - later) ?? -1
}

/** A place among inserted rows or columns where they stand elsewhere; undefined when these can't be the same. */
function movedAlong(place: SheetArea, from: MovingChange, to: MovingChange): SheetArea | undefined {
  if (JSON.stringify(from) === JSON.stringify(to)) return place
  const areInsertions = from.type === 'insert' && to.type === 'insert'
  if (!areInsertions || from.axis !== to.axis || from.sheet !== to.sheet) return undefined
  const [one, another] = [from.intervals, to.intervals]
  if (one.length !== 1 || another.length !== 1 || one[0]!.count !== another[0]!.count) return undefined
  const by = another[0]!.index - one[0]!.index
  return from.axis === 'row'
    ? { ...place, top: place.top + by, bottom: place.bottom + by }
    : { ...place, left: place.left + by, right: place.right + by }
}

/** The part of an area that came with inserted rows or columns, where the rest was there before. */
function insertedPart(place: SheetArea, change: MovingChange): SheetArea | undefined {
  if (change.type !== 'insert' || change.intervals.length !== 1 || change.sheet !== place.sheet) return undefined
  const { index, count } = change.intervals[0]!
  const [start, end] = change.axis === 'row' ? (['top', 'bottom'] as const) : (['left', 'right'] as const)
  const [first, last] = [Math.max(place[start], index), Math.min(place[end], index + count - 1)]
  return first > last ? undefined : { ...place, [start]: first, [end]: last }
}

/** An area that reaches as far along an axis as another one does, too. */
const reaching = (place: SheetArea, { top, bottom, left, right }: SheetArea, axis: 'row' | 'column'): SheetArea =>
  axis === 'row'
    ? { ...place, top: Math.min(place.top, top), bottom: Math.max(place.bottom, bottom) }
    : { ...place, left: Math.min(place.left, left), right: Math.max(place.right, right) }

/**
 * Where an area stands after `to`, of which the place after `from` is known; undefined when it is gone. Either may
 * be the later one, or both may have begun as the same workbook. `isSorted` takes cells along with sorted rows, also those
 * of new columns, which reach as far as `isFilled` tells.
 */
export function followMoves(
  area: SheetArea,
  from: CellMoves | undefined,
  to: CellMoves | undefined,
  isSorted: GoesAlong = false,
  isFilled: (column: SheetArea) => boolean = () => true,
): SheetArea | undefined {
  const undone: CellMoves[] = []
  const done: CellMoves[] = []
  while (from !== to) {
    if (from && from.count >= (to?.count ?? 0)) {
      undone.push(from)
      from = from.before
    } else {
      done.unshift(to!)
      to = to!.before
    }
  }
  const placeAfter = (place: SheetArea, change: MovingChange, isBack = false) => {
    if (change.type === 'sort')
      return isSorted ? amongSorted(place, change, isBack, isFilled, isSorted === 'rows') : place
    return changedArea(place, isBack ? inverseOf(change) : change)
  }
  const placeNow = (
    start: SheetArea,
    back: readonly CellMoves[],
    forth: readonly CellMoves[],
  ): SheetArea | undefined => {
    let [place, first] = [start, 0]
    /** What of the area comes back with later changes. */
    const parts = new Map<number, SheetArea>()
    for (const [index, { change }] of back.entries()) {
      const next = placeAfter(place, change, true)
      const part = next && insertedPart(place, change)
      if (part) {
        const again = doneAgain(back, index, forth)
        const along = again < 0 ? undefined : movedAlong(part, change, forth[again]!.change)
        if (along) parts.set(again, along)
      }
      if (!next) {
        // It came with this change. Co-authoring takes changes back only to do them again behind those of others.
        const again = doneAgain(back, index, forth)
        const along = again < 0 ? undefined : movedAlong(place, change, forth[again]!.change)
        // New rows cross all columns, and those may have moved before.
        const isAcross = ({ change: other }: CellMoves) =>
          'axis' in change && 'axis' in other && other.axis !== change.axis
        const across =
          along && placeNow(along, back.slice(index + 1).filter(isAcross), forth.slice(0, again).filter(isAcross))
        if (!across) return undefined
        place = across
        first = again + 1
        break
      }
      place = next
    }
    for (const [index, { change }] of forth.entries()) {
      if (index < first) continue
      const next = placeAfter(place, change)
      if (!next) return undefined
      const part = parts.get(index)
      place = part && 'axis' in change ? reaching(next, part, change.axis) : next
    }
    return place
  }
  return placeNow(area, undone, done)
}

function inverseOf(change: ShapeChange): ShapeChange {
  if (change.type === 'reorder') return { ...change, index: change.destination, destination: change.index }
  if (change.type !== 'move') return { ...change, type: change.type === 'insert' ? 'delete' : 'insert' }
  const { source, target } = change
  return {
    type: 'move',
    source: {
      sheet: target.sheet,
      top: target.row,
      left: target.column,
      bottom: target.row + source.bottom - source.top,
      right: target.column + source.right - source.left,
    },
    target: { sheet: source.sheet, row: source.top, column: source.left },
  }
}
