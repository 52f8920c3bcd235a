/*
 * Works out where elements stand after a drag or a change of size, and leaves its input unchanged.
 * For a drag, each axis is treated on its own: the smallest correction towards a neighbour's edge
 * or centre, or towards the middle of a gap, wins, and the grid steps in when there is none. On a
 * sheet the result is then held inside the page. Scaling maps positions from one box to another
 * and treats each kind of element differently. Connectors take no part in snapping and pass
 * through scaling as they are.
 */
import { isConnector } from './connectors'
import { clamp, elementBounds, mapStrokePoints, unionBoxes } from './geometry'
import {
  type Box,
  isInfiniteBoard,
  type NotebookElement,
  type NotebookPage,
  type Point,
  visibleElements,
} from './records'

/** A line that shows why something snapped: vertical on axis "x", horizontal on "y". */
export interface Guide {
  readonly axis: 'x' | 'y'
  readonly position: number
  readonly start: number
  readonly end: number
  readonly label?: string
}

export const GRID = 20

/**
 * Halves go up on both sides of zero: 30 gives 40, and -30 gives -20.
 */
export const snapToGrid = (value: number): number => Math.floor(value / GRID + 0.5) * GRID

export const elementsBounds = (elements: readonly NotebookElement[]): Box | undefined =>
  unionBoxes(elements.map(elementBounds))

interface SnapRules {
  /** How near is near, in page points. */
  readonly threshold: number
  readonly grid: boolean
  readonly guides: boolean
}

/**
 * Lets one function serve both directions. The `cross` fields name the same measures on the other
 * axis.
 */
const axes = {
  x: { start: 'x', size: 'width', crossStart: 'y', crossSize: 'height', cross: 'y' },
  y: { start: 'y', size: 'height', crossStart: 'x', crossSize: 'width', cross: 'x' },
} as const

/** Corrects the way of a dragged selection by its neighbours or the grid. A sheet's selection stays on the sheet. */
export function snapSelectionMove(
  page: NotebookPage,
  selected: ReadonlySet<string>,
  delta: Point,
  { threshold, grid, guides: withGuides }: SnapRules,
): { dx: number; dy: number; guides: readonly Guide[] } {
  const free = visibleElements(page).filter((element) => !isConnector(element))
  const box = elementsBounds(free.filter(({ id }) => selected.has(id)))
  // A selection of nothing but connectors or hidden elements has no box to align, so its way stays
  // as it is, without the page's limits.
  if (!box) return { dx: delta.x, dy: delta.y, guides: [] }
  const others = withGuides ? free.filter(({ id }) => !selected.has(id)).map(elementBounds) : []
  const guides: Guide[] = []

  const along = (axis: 'x' | 'y'): number => {
    const { start, size, crossStart, crossSize, cross } = axes[axis]
    const [at, length] = [box[start] + delta[axis], box[size]]
    const crossEnd = box[crossStart] + box[crossSize]
    let best: { correction: number; guide: Guide } | undefined
    const consider = (correction: number, guide: () => Guide) => {
      // On a tie the earlier candidate stays, so the order of the calls matters. The guide comes
      // as a function, to be built only for a candidate that is accepted.
      if (Math.abs(correction) > threshold || (best && Math.abs(correction) >= Math.abs(best.correction))) return
      best = { correction, guide: guide() }
    }
    for (const other of others) {
      // Start, middle and end of the selection are each held against the same three places of the
      // neighbour. With the selection at 103, 50 long, and a neighbour's edge at 150, the end
      // gives 150 - 103 - 50 = -3.
      for (const offset of [0, length / 2, length]) {
        for (const target of [other[start], other[start] + other[size] / 2, other[start] + other[size]]) {
          consider(target - at - offset, () => ({
            axis,
            position: target,
            start: Math.min(box[crossStart], other[crossStart]) - 12,
            end: Math.max(crossEnd, other[crossStart] + other[crossSize]) + 12,
          }))
        }
      }
    }
    const beside = others.filter(
      (other) => other[crossStart] <= crossEnd && other[crossStart] + other[crossSize] >= box[crossStart],
    )
    // The nearest neighbours on either side, which may overlap the selection by up to the
    // threshold. With none, `Math.max` and `Math.min` of nothing are infinite, which the next
    // condition sorts out.
    const before = Math.max(...beside.map((other) => other[start] + other[size]).filter((end) => end <= at + threshold))
    const after = Math.min(...beside.map((other) => other[start]).filter((begin) => begin >= at + length - threshold))
    if (Number.isFinite(before) && Number.isFinite(after) && after - before >= length) {
      // Equal gaps on both sides: between 100 and 200 a selection 40 long belongs at 130, and the
      // label says 30 pt.
      consider((before + after - length) / 2 - at, () => ({
        axis: cross,
        position: box[crossStart] + box[crossSize] / 2,
        start: before,
        end: after,
        label: `${Math.round((after - before - length) / 2)} pt`,
      }))
    }
    // The grid has no threshold: when no neighbour is in reach, the start of the selection moves
    // to the nearest line, however far that is.
    if (!best && grid) {
      const position = snapToGrid(at)
      const end = axis === 'x' ? page.height : page.width
      best = { correction: position - at, guide: { axis, position, start: 0, end } }
    }
    if (!best) return delta[axis]
    guides.push(best.guide)
    return delta[axis] + best.correction
  }

  const [dx, dy] = [along('x'), along('y')]
  if (isInfiniteBoard(page)) return { dx, dy, guides }
  // The inner `Math.max` keeps the upper limit from falling below the lower one. A selection wider
  // or higher than the page thus ends up at its left or upper edge.
  return {
    dx: clamp(dx, -box.x, Math.max(-box.x, page.width - box.x - box.width)),
    dy: clamp(dy, -box.y, Math.max(-box.y, page.height - box.y - box.height)),
    guides,
  }
}

/** The elements as they stand when one box becomes the other. The width of ink stays. */
export function scaleElementsToBox(elements: readonly NotebookElement[], from: Box, to: Box): NotebookElement[] {
  // A flat selection, such as a level line, has a height of 0. Counting at least 1 avoids a
  // division by zero.
  const [fx, fy] = [to.width / Math.max(1, from.width), to.height / Math.max(1, from.height)]
  const map = ({ x, y }: Point) => ({ x: to.x + (x - from.x) * fx, y: to.y + (y - from.y) * fy })
  const side = (value: number) => clamp(value, 0.01, 1e6)
  return elements.map((element) => {
    if (isConnector(element)) return element
    if (element.kind === 'text') {
      // Letters have one size for both directions, so the smaller factor counts: a box made twice
      // as wide but no higher leaves them as they are.
      return { ...element, ...map(element), size: clamp(element.size * Math.min(fx, fy), 1, 200) }
    }
    if (element.kind === 'image') {
      return { ...element, ...map(element), width: side(element.width * fx), height: side(element.height * fy) }
    }
    const scaled = mapStrokePoints(element, map)
    if (!scaled.erasures) return scaled
    // An erasure without a height is as high as it is wide. As the factors may differ, both are
    // written out: a width of 10 at factors 2 and 1 becomes 20 by 10.
    const erasures = scaled.erasures.map((erasure) => ({
      ...erasure,
      width: side(erasure.width * fx),
      height: side((erasure.height ?? erasure.width) * fy),
    }))
    return { ...scaled, erasures }
  })
}
