import { elementBounds, resizeKeepingAspect } from '@/graphics/shapes'
import type { Box, DrawingElement, HandleDirection } from '@/graphics/shapes'

/*
 * How what people drag finds its place: at the edges and middles of the canvas and of other elements, at equal gaps,
 * and at sizes that are there already. All distances are canvas units.
 */

const REACH = 5

type Axis = 'x' | 'y'
const SIZE = { x: 'width', y: 'height' } as const
const ACROSS = { x: 'y', y: 'x' } as const

export interface Spacing {
  readonly axis: Axis
  /** The two boxes whose gap is repeated, in the order of the axis. */
  readonly left: Box
  readonly right: Box
  readonly placement: 'after' | 'before' | 'between'
}

export interface SpacingCandidate {
  /** What to add to the way the box has gone. */
  readonly distance: number
  /** Where its edge comes to lie. */
  readonly target: number
  readonly spacing: Spacing
}

/** A line that measures something. */
export interface MeasureLine {
  readonly x1: number
  readonly y1: number
  readonly x2: number
  readonly y2: number
}

/** What the canvas draws while something is dragged. */
export interface SnapGuides {
  /** Where a vertical line stands. */
  readonly vertical?: number
  readonly horizontal?: number
  /** The gaps that are equal now. */
  readonly spacing?: readonly MeasureLine[]
  /** Boxes that are as wide or as high as what is dragged. */
  readonly matches?: readonly Box[]
  readonly sizeRelations?: readonly MeasureLine[]
}

const touchAcross = (a: Box, b: Box, axis: Axis, shift = 0): boolean => {
  const start = ACROSS[axis]
  const size = SIZE[start]
  return a[start] < b[start] + shift + b[size] && b[start] + shift < a[start] + a[size]
}

/** The boxes that gaps are measured between, in the orders in which they are looked up. */
interface GapIndex {
  readonly axis: Axis
  readonly byStart: readonly Box[]
  readonly starts: readonly number[]
  readonly byEnd: readonly { readonly box: Box; readonly position: number }[]
  readonly ends: readonly number[]
}

function indexGaps(references: readonly Box[], axis: Axis): GapIndex {
  const size = SIZE[axis]
  const byStart = references.toSorted((a, b) => a[axis] - b[axis])
  const byEnd = byStart
    .map((box, position) => ({ box, position }))
    .toSorted((a, b) => a.box[axis] + a.box[size] - b.box[axis] - b.box[size])
  return {
    axis,
    byStart,
    starts: byStart.map((box) => box[axis]),
    byEnd,
    ends: byEnd.map(({ box }) => box[axis] + box[size]),
  }
}

/** The first place in a sorted list whose number isn't below `least`. */
function firstAtLeast(sorted: readonly number[], least: number): number {
  let [low, high] = [0, sorted.length]
  while (low < high) {
    const middle = (low + high) >> 1
    if (sorted[middle]! < least) low = middle + 1
    else high = middle
  }
  return low
}

/**
 * All places within `reach` at which the moving box would repeat a gap. Told in no particular order; `order` grows with
 * the boxes along the axis. Looks only at pairs that can lead there, so that thousands of boxes cost little.
 */
function visitSpacings(
  { axis, byStart, starts, byEnd, ends }: GapIndex,
  moving: Box,
  delta: number,
  deltaAcross: number,
  reach: number,
  visit: (candidate: SpacingCandidate, order: number) => void,
): void {
  const size = SIZE[axis]
  const length = moving[size]
  const start = moving[axis] + delta
  const end = start + length
  const count = byStart.length
  const isBeside = (box: Box) => touchAcross(box, moving, axis, deltaAcross)
  const report = (placement: Spacing['placement'], a: number, b: number, target: number, edge: number) => {
    const distance = target - edge
    if (Math.abs(distance) > reach) return
    const kind = placement === 'after' ? 0 : placement === 'before' ? 1 : 2
    const spacing = { axis, left: byStart[a]!, right: byStart[b]!, placement }
    visit({ distance, target, spacing }, (a * count + b) * 3 + kind)
  }
  for (let one = 0; one < count; one++) {
    const box = byStart[one]!
    if (!isBeside(box)) continue
    const boxStart = box[axis]
    const boxEnd = boxStart + box[size]
    // After the box, by the gap to one before it: that one's end is settled by the place.
    for (let i = firstAtLeast(ends, boxStart + boxEnd - start - reach); i < count; i++) {
      const { box: before, position } = byEnd[i]!
      if (ends[i]! > Math.min(boxStart, boxStart + boxEnd - start + reach)) break
      if (position < one && touchAcross(before, box, axis)) {
        report('after', position, one, boxEnd + boxStart - ends[i]!, start)
      }
    }
    // Before the box, by the gap to one after it.
    for (
      let i = Math.max(one + 1, firstAtLeast(starts, Math.max(boxEnd, boxStart + boxEnd - end - reach)));
      i < count;
      i++
    ) {
      if (starts[i]! > boxStart + boxEnd - end + reach) break
      if (touchAcross(box, byStart[i]!, axis)) report('before', one, i, boxStart - (starts[i]! - boxEnd), end)
    }
    // In the middle between the box and one after it.
    const middle = 2 * start + length - boxEnd
    for (
      let i = Math.max(one + 1, firstAtLeast(starts, Math.max(boxEnd + length, middle - 2 * reach)));
      i < count;
      i++
    ) {
      if (starts[i]! > middle + 2 * reach) break
      const after = byStart[i]!
      if (touchAcross(box, after, axis) && isBeside(after)) {
        report('between', one, i, boxEnd + (starts[i]! - boxEnd - length) / 2, start)
      }
    }
  }
}

/**
 * Where a moving box repeats a gap between two others beside it. `delta` and `deltaAcross` say how far it has gone
 * along the axis and across it.
 */
export function equalSpacingCandidates(
  references: readonly Box[],
  moving: Box,
  delta: number,
  deltaAcross: number,
  axis: Axis,
): SpacingCandidate[] {
  const found: { candidate: SpacingCandidate; order: number }[] = []
  visitSpacings(indexGaps(references, axis), moving, delta, deltaAcross, Infinity, (candidate, order) =>
    found.push({ candidate, order }),
  )
  return found.toSorted((a, b) => a.order - b.order).map(({ candidate }) => candidate)
}

/** What stays in place while others move: worked out once for a drag. */
export interface SnapReferences {
  readonly lines: Readonly<Record<Axis, readonly number[]>>
  readonly gaps: Readonly<Record<Axis, GapIndex>> | undefined
}

function snapLines(others: readonly Box[], canvasLength: number, axis: Axis): number[] {
  const size = SIZE[axis]
  const lines = [0, canvasLength / 2, canvasLength]
  for (const box of others) lines.push(box[axis], box[axis] + box[size] / 2, box[axis] + box[size])
  return lines
}

export function prepareMoveSnapping(
  elements: readonly DrawingElement[],
  movingIds: ReadonlySet<string>,
  canvasWidth: number,
  canvasHeight: number,
  /** The originals stay where they are, so that copies line up with them too. */
  isCopying = false,
): SnapReferences {
  const others = isCopying ? elements : elements.filter(({ id }) => !movingIds.has(id))
  const boxes = others.map(elementBounds)
  const movesOnlyConnectors = elements.every(({ id, kind }) => !movingIds.has(id) || kind === 'connector')
  const spaced = boxes.filter((_, index) => others[index]!.kind !== 'connector' && !others[index]!.hidden)
  return {
    lines: { x: snapLines(boxes, canvasWidth, 'x'), y: snapLines(boxes, canvasHeight, 'y') },
    gaps: movesOnlyConnectors ? undefined : { x: indexGaps(spaced, 'x'), y: indexGaps(spaced, 'y') },
  }
}

export interface MoveSnap {
  readonly dx: number
  readonly dy: number
  readonly vertical?: number
  readonly horizontal?: number
  /** The axis found an equal gap, not a line. */
  readonly verticalSpacing?: boolean
  readonly horizontalSpacing?: boolean
  readonly spacingGuides?: readonly MeasureLine[]
}

/** The way that a dragged box really goes. A straight one, with a distance of 0, isn't led aside. */
export function snapMoveTo(
  { lines, gaps }: SnapReferences,
  bounds: Box,
  dx: number,
  dy: number,
  isStraight = false,
): MoveSnap {
  const x = isStraight && !dx ? undefined : snapAxis(lines.x, gaps?.x, bounds, 'x', dx, dy)
  const y = isStraight && !dy ? undefined : snapAxis(lines.y, gaps?.y, bounds, 'y', dy, dx)
  const moved = { ...bounds, x: bounds.x + dx + (x?.distance ?? 0), y: bounds.y + dy + (y?.distance ?? 0) }
  const guides = [x?.spacing, y?.spacing].flatMap((spacing) => (spacing ? spacingGuides(spacing, moved) : []))
  return {
    dx: dx + (x?.distance ?? 0),
    dy: dy + (y?.distance ?? 0),
    ...(x && { vertical: x.target }),
    ...(y && { horizontal: y.target }),
    ...(x?.spacing && { verticalSpacing: true }),
    ...(y?.spacing && { horizontalSpacing: true }),
    ...(guides.length > 0 && { spacingGuides: guides }),
  }
}

/** A line between two elements, from its start to its end. */
export interface JoiningLine {
  readonly from?: string
  readonly to?: string
  readonly width: number
  readonly height: number
}

/** Less than this is straight. */
const STRAIGHT = 0.5
/** So far beside its way a hand still moves straight, in pixels on the screen. */
const UNSTEADY = 6

/**
 * Whether elements go along a straight line that joins them to others. Whoever moves a part of a flow like that means to
 * keep the line straight.
 */
export function isAlongLine(
  joins: readonly JoiningLine[],
  movingIds: ReadonlySet<string>,
  dx: number,
  dy: number,
  zoom: number,
): boolean {
  const isAcross = Math.abs(dx) > Math.abs(dy)
  if (Math.abs(isAcross ? dy : dx) * zoom > UNSTEADY) return false
  return joins.some(
    ({ from, to, width, height }) =>
      from !== undefined &&
      to !== undefined &&
      movingIds.has(from) !== movingIds.has(to) &&
      Math.abs(isAcross ? height : width) < STRAIGHT,
  )
}

interface Snap {
  readonly distance: number
  readonly target: number
  readonly spacing?: Spacing
}

function snapAxis(
  targets: readonly number[],
  gaps: GapIndex | undefined,
  bounds: Box,
  axis: Axis,
  delta: number,
  deltaAcross: number,
): Snap | undefined {
  const start = bounds[axis] + delta
  const length = bounds[SIZE[axis]]
  let target = 0
  let distance = Infinity
  for (const line of [start, start + length / 2, start + length]) {
    for (const candidate of targets) {
      const correction = candidate - line
      if (Math.abs(correction) > REACH || Math.abs(correction) >= Math.abs(distance)) continue
      distance = correction
      target = candidate
    }
  }
  let best: Snap | undefined = Number.isFinite(distance) ? { distance, target } : undefined
  let bestOrder = -1
  if (gaps) {
    visitSpacings(gaps, bounds, delta, deltaAcross, REACH, (candidate, order) => {
      const gain = Math.abs(best?.distance ?? Infinity) - Math.abs(candidate.distance)
      // An equal gap wins over a line as near, and a later gap over an earlier one.
      if (gain < 0 || (gain === 0 && order < bestOrder)) return
      best = candidate
      bestOrder = order
    })
  }
  return best
}

export interface SnapMoveOptions {
  readonly bounds: Box
  readonly dx: number
  readonly dy: number
  readonly elements: readonly DrawingElement[]
  readonly movingIds: ReadonlySet<string>
  readonly canvasWidth: number
  readonly canvasHeight: number
  readonly snapEnabled: boolean
}

export function snapMove({
  bounds,
  dx,
  dy,
  elements,
  movingIds,
  canvasWidth,
  canvasHeight,
  snapEnabled,
}: SnapMoveOptions) {
  if (!snapEnabled) return { dx, dy }
  return snapMoveTo(prepareMoveSnapping(elements, movingIds, canvasWidth, canvasHeight), bounds, dx, dy)
}

/** A short line in each of the gaps that are equal now. */
function spacingGuides({ axis, left, right, placement }: Spacing, moved: Box): MeasureLine[] {
  const inOrder =
    placement === 'after' ? [left, right, moved] : placement === 'before' ? [moved, left, right] : [left, moved, right]
  return inOrder.slice(1).map((box, index) => gapLine(inOrder[index]!, box, axis))
}

function gapLine(first: Box, second: Box, axis: Axis): MeasureLine {
  const across = ACROSS[axis]
  const from = Math.max(first[across], second[across])
  const to = Math.min(first[across] + first[SIZE[across]], second[across] + second[SIZE[across]])
  const middle = (from + to) / 2
  const [start, end] = [first[axis] + first[SIZE[axis]], second[axis]]
  return axis === 'x' ? { x1: start, y1: middle, x2: end, y2: middle } : { x1: middle, y1: start, x2: middle, y2: end }
}

export interface ResizeSnap {
  readonly bounds: Box
  readonly vertical?: number
  readonly horizontal?: number
  /** The box whose width was taken. */
  readonly widthMatch?: Box
  readonly heightMatch?: Box
}

export interface SnapResizeOptions extends Omit<SnapMoveOptions, 'dx' | 'dy'> {
  readonly direction: HandleDirection
  /** At a corner, the nearer of both sides decides, and the other follows. */
  readonly keepsAspect?: boolean
}

/** The box that a resized one really gets. */
export function snapResize({
  bounds,
  direction,
  elements,
  movingIds,
  canvasWidth,
  canvasHeight,
  snapEnabled,
  keepsAspect,
}: SnapResizeOptions): ResizeSnap {
  if (!snapEnabled) return { bounds }
  const others = elements.filter(({ id, hidden }) => !movingIds.has(id) && !hidden)
  const boxes = others.map(elementBounds)
  const sizes = boxes.filter((_, index) => others[index]!.kind !== 'connector')
  const x = resizeAxis(bounds, 'x', direction, snapLines(boxes, canvasWidth, 'x'), sizes)
  const y = resizeAxis(x.bounds, 'y', direction, snapLines(boxes, canvasHeight, 'y'), sizes)
  const inProportion = () => {
    const side = (y.distance ?? Infinity) < (x.distance ?? Infinity) ? 'height' : 'width'
    const factor = y.bounds[side] / bounds[side]
    const size = { width: bounds.width * factor, height: bounds.height * factor }
    return resizeKeepingAspect(bounds, { ...bounds, ...size }, direction)
  }
  return {
    bounds: keepsAspect && direction.length === 2 ? inProportion() : y.bounds,
    ...(x.line !== undefined && { vertical: x.line }),
    ...(y.line !== undefined && { horizontal: y.line }),
    ...(x.match && { widthMatch: x.match }),
    ...(y.match && { heightMatch: y.match }),
  }
}

function resizeAxis(
  bounds: Box,
  axis: Axis,
  direction: HandleDirection,
  lines: readonly number[],
  sizes: readonly Box[],
): { readonly bounds: Box; readonly line?: number; readonly match?: Box; readonly distance?: number } {
  const size = SIZE[axis]
  const movesStart = direction.includes(axis === 'x' ? 'w' : 'n')
  if (!movesStart && !direction.includes(axis === 'x' ? 'e' : 's')) return { bounds }
  const length = bounds[size]
  const edge = movesStart ? bounds[axis] : bounds[axis] + length
  const line = nearest(lines, (candidate) => candidate - edge)
  const match = nearest(sizes, (box) => (movesStart ? length - box[size] : box[size] - length))
  const isMatch = match && (!line || Math.abs(match.distance) <= Math.abs(line.distance))
  const winner = isMatch ? match : line
  if (!winner) return { bounds }
  const newLength = movesStart ? length - winner.distance : length + winner.distance
  if (newLength < 1) return { bounds }
  const start = movesStart ? bounds[axis] + winner.distance : bounds[axis]
  const snapped = { ...bounds, [axis]: start, [size]: newLength }
  const distance = Math.abs(winner.distance)
  return { bounds: snapped, distance, ...(isMatch ? { match: match.candidate } : { line: line!.candidate }) }
}

function nearest<Candidate>(candidates: readonly Candidate[], distanceOf: (candidate: Candidate) => number) {
  let best: { readonly candidate: Candidate; readonly distance: number } | undefined
  for (const candidate of candidates) {
    const distance = distanceOf(candidate)
    if (Math.abs(distance) <= REACH && Math.abs(distance) < Math.abs(best?.distance ?? Infinity)) {
      best = { candidate, distance }
    }
  }
  return best
}

/** A line from the resized box to one that is as wide, or as high. */
export function sizeRelationLine(
  resized: Box,
  matched: Box,
  dimension: 'width' | 'height',
  direction: HandleDirection,
): MeasureLine {
  const [axis, side] = dimension === 'width' ? (['x', 'n'] as const) : (['y', 'w'] as const)
  const size = SIZE[axis]
  const across = ACROSS[axis]
  const level = direction.includes(side) ? resized[across] : resized[across] + resized[SIZE[across]]
  const isAfter = matched[axis] + matched[size] / 2 >= resized[axis] + resized[size] / 2
  const from = isAfter ? resized[axis] + resized[size] : resized[axis]
  const to = isAfter ? matched[axis] : matched[axis] + matched[size]
  return axis === 'x' ? { x1: from, y1: level, x2: to, y2: level } : { x1: level, y1: from, x2: level, y2: to }
}

/** The guides for a resize, as far as the box still has what it snapped to. */
export function resizeGuides(snap: ResizeSnap, bounds: Box, direction: HandleDirection): SnapGuides {
  const isSame = (a: number, b: number) => Math.abs(a - b) <= 0.01
  const edgeOf = (axis: Axis, side: string) =>
    direction.includes(side) ? bounds[axis] : bounds[axis] + bounds[SIZE[axis]]
  const { vertical, horizontal, widthMatch, heightMatch } = snap
  const isWide = widthMatch && isSame(widthMatch.width, bounds.width)
  const isHigh = heightMatch && isSame(heightMatch.height, bounds.height)
  return {
    ...(vertical !== undefined && isSame(vertical, edgeOf('x', 'w')) && { vertical }),
    ...(horizontal !== undefined && isSame(horizontal, edgeOf('y', 'n')) && { horizontal }),
    matches: [...new Set([...(isWide ? [widthMatch] : []), ...(isHigh ? [heightMatch] : [])])],
    sizeRelations: [
      ...(isWide ? [sizeRelationLine(bounds, widthMatch, 'width', direction)] : []),
      ...(isHigh ? [sizeRelationLine(bounds, heightMatch, 'height', direction)] : []),
    ],
  }
}
