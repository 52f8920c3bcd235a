import type { ReferenceChange } from './calculation'
import { changedArea } from './formula'
import type { SheetArea } from './store'

type MovingChange = Extract<ReferenceChange, { axis: unknown } | { type: 'move' }>

/** The last change that moved cells of a workbook, with those before it. */
export interface CellMoves {
  readonly change: MovingChange
  readonly before: CellMoves | undefined
  readonly count: number
}

/** The moves after one more change; the same when it leaves all cells where they are. */
export function withMove(before: CellMoves | undefined, change: ReferenceChange): CellMoves | undefined {
  const isMoving = 'axis' in change || change.type === 'move'
  return isMoving ? { change, before, count: (before?.count ?? 0) + 1 } : before
}

/**
 * Where an area stands after `to`, of which the place after `from` is known; undefined when it is gone. Either may
 * be the later one, or both may have begun as the same workbook.
 */
export function followMoves(
  area: SheetArea,
  from: CellMoves | undefined,
  to: CellMoves | undefined,
): SheetArea | undefined {
  const undone: MovingChange[] = []
  const done: MovingChange[] = []
  while (from !== to) {
    if (from && from.count >= (to?.count ?? 0)) {
      undone.push(from.change)
      from = from.before
    } else {
      done.unshift(to!.change)
      to = to!.before
    }
  }
  let place = area
  for (const [index, change] of undone.entries()) {
    const next = changedArea(place, inverseOf(change))
    if (!next) {
      // It came with this change. Co-authoring takes changes back only to do them again behind those of others.
      const again = done.length - 1 - index
      if (JSON.stringify(done[again]) !== JSON.stringify(change)) return undefined
      done.splice(0, again + 1)
      break
    }
    place = next
  }
  for (const change of done) {
    const next = changedArea(place, change)
    if (!next) return undefined
    place = next
  }
  return place
}

function inverseOf(change: MovingChange): MovingChange {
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
