import { pointWidth } from './brushes/registry'
import {
  elementBounds,
  growBox,
  isErased,
  pointSegmentDistance,
  rectsIntersect,
  segmentsCross,
  unionBoxes,
} from './geometry'
import type { Box, Erasure, NotebookElement, Point, StrokeElement } from './records'

/** The part of the segment inside the box grown by the margin. */
export function clipSegmentToBox(a: Point, b: Point, box: Box, margin: number): readonly [Point, Point] | undefined {
  let [from, to] = [0, 1]
  const slabs = [
    [a.x, b.x, box.x - margin, box.x + box.width + margin],
    [a.y, b.y, box.y - margin, box.y + box.height + margin],
  ] as const
  for (const [start, end, least, most] of slabs) {
    const way = end - start
    if (Math.abs(way) < 1e-10) {
      if (start < least || start > most) return undefined
      continue
    }
    const [one, other] = [(least - start) / way, (most - start) / way]
    from = Math.max(from, Math.min(one, other))
    to = Math.min(to, Math.max(one, other))
    if (from > to) return undefined
  }
  const at = (share: number) => ({ x: a.x + (b.x - a.x) * share, y: a.y + (b.y - a.y) * share })
  return [at(from), at(to)]
}

export const segmentDistance = (a: Point, b: Point, c: Point, d: Point): number =>
  segmentsCross(a, b, c, d)
    ? 0
    : Math.min(
        pointSegmentDistance(a, c, d),
        pointSegmentDistance(b, c, d),
        pointSegmentDistance(c, a, b),
        pointSegmentDistance(d, a, b),
      )

/** Whether an eraser of that width touches ink on its way from a to b. */
export function segmentTouchesStroke(stroke: StrokeElement, a: Point, b: Point, width: number, bounds: Box): boolean {
  const half = width / 2
  if (
    !rectsIntersect(
      growBox(
        unionBoxes([
          { ...a, width: 0, height: 0 },
          { ...b, width: 0, height: 0 },
        ])!,
        half,
      ),
      bounds,
    )
  ) {
    return false
  }
  // Erased areas are round, so both ends inside one and the same band mean that nothing is left between them.
  const isGone = stroke.erasures?.some((erasure) => {
    const alone = { ...stroke, erasures: [erasure] }
    return erasure.points.length < 3 && isErased(alone, a, half) && isErased(alone, b, half)
  })
  if (isGone) return false
  const { points } = stroke
  return points.some((to, index) => {
    const from = points[Math.max(0, index - 1)]!
    const ink = Math.max(pointWidth(stroke, from), pointWidth(stroke, to)) / 2
    return segmentDistance(a, b, from, to) <= half + ink
  })
}

interface GrowingErasure extends Erasure {
  points: Point[]
}

/** Points on a straight way are left out. */
export function appendErasurePoint({ points }: GrowingErasure, point: Point): void {
  const last = points.at(-1)!
  if (Math.hypot(point.x - last.x, point.y - last.y) <= 1e-6) return
  const before = points.at(-2)
  if (before && pointSegmentDistance(last, before, point) <= 0.01) points[points.length - 1] = point
  else points.push(point)
}

/** Whether erasures took all of the ink. */
function isInvisible(stroke: StrokeElement): boolean {
  const { points } = stroke
  return points.every((to, index) => {
    const from = points[Math.max(0, index - 1)]!
    const ink = Math.max(pointWidth(stroke, from), pointWidth(stroke, to)) / 2
    const steps = Math.max(1, Math.ceil(Math.hypot(to.x - from.x, to.y - from.y) / 2))
    return Array.from({ length: steps }, (_, step) => (step + 1) / steps).every((share) =>
      isErased(stroke, { x: from.x + (to.x - from.x) * share, y: from.y + (to.y - from.y) * share }, ink),
    )
  })
}

/** Cuts bands out of strokes instead of deleting them. Each stroke gets one band for as long as the eraser stays on it. */
export class PathEraser {
  /** Strokes with their new bands, by the id. */
  readonly updates = new Map<string, StrokeElement>()
  readonly removed = new Set<string>()
  private readonly strokes: readonly StrokeElement[]
  private readonly bands = new Map<string, GrowingErasure>()

  constructor(
    elements: readonly NotebookElement[],
    private readonly width: number,
  ) {
    this.strokes = elements.filter((element) => element.kind === 'stroke')
  }

  /** Moves the eraser from a to b, or presses it at one point. Answers whether it took anything. */
  add(a: Point, b: Point = a): boolean {
    let hasErased = false
    for (const stroke of this.strokes) {
      const { id } = stroke
      const bounds = elementBounds(stroke)
      const part = clipSegmentToBox(a, b, bounds, this.width / 2)
      if (!part) continue
      const current = this.updates.get(id) ?? stroke
      if (!segmentTouchesStroke(current, ...part, this.width, bounds)) continue
      hasErased = true
      let band = this.bands.get(id)
      const last = band?.points.at(-1)
      if (!band || !last || Math.hypot(last.x - part[0].x, last.y - part[0].y) > 1e-6) {
        band = { width: this.width, points: [part[0]] }
        this.bands.set(id, band)
      } else band = { ...band, points: [...band.points] }
      appendErasurePoint(band, part[1])
      const others = (current.erasures ?? []).filter((erasure) => erasure !== this.bands.get(id))
      this.bands.set(id, band)
      this.updates.set(id, { ...current, erasures: [...others, band] })
    }
    return hasErased
  }

  /** Strokes of which nothing is left go as a whole, so that no invisible ones stay behind. */
  finish(): void {
    for (const [id, stroke] of this.updates) {
      if (!isInvisible(stroke)) continue
      this.removed.add(id)
      this.updates.delete(id)
    }
  }
}
