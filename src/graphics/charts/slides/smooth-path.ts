/**
 * Turns points into SVG path data that passes through each of them: a move to the first, then a
 * cubic curve to every later one, shaped by the points around it. No points give an empty text.
 */
interface Place {
  readonly x: number
  readonly y: number
}

/** A round line through points. */
export const smoothPath = (points: readonly Place[]): string =>
  points
    .map((point, index) => {
      const from = points[index - 1]
      if (!from) return `M ${point.x} ${point.y}`
      // Past either end a neighbour is mirrored: with `from` at 0 and `point` at 6, `before` is -6
      // and the handle (6 + 6) / 6 = 2, a third of the segment.
      const before = points[index - 2] ?? mirrored(point, from)
      const after = points[index + 1] ?? mirrored(from, point)
      const [one, two] = controls(before, from, point, after)
      return `C ${one.x} ${one.y} ${two.x} ${two.y} ${point.x} ${point.y}`
    })
    .join(' ')

const mirrored = (point: Place, about: Place): Place => ({ x: 2 * about.x - point.x, y: 2 * about.y - point.y })

/** No control point lies farther from its end than half the segment, so that the line never loops. */
function controls(before: Place, from: Place, to: Place, after: Place): [one: Place, two: Place] {
  const a = { x: (to.x - before.x) / 6, y: (to.y - before.y) / 6 }
  const b = { x: (after.x - from.x) / 6, y: (after.y - from.y) / 6 }
  const longer = Math.max(Math.hypot(a.x, a.y), Math.hypot(b.x, b.y))
  const most = Math.hypot(to.x - from.x, to.y - from.y) / 2
  // One factor shortens both handles, so their proportion stays. If all four points coincide, 0 >
  // 0 fails and nothing is divided by 0.
  const factor = longer > most ? most / longer : 1
  return [
    { x: from.x + a.x * factor, y: from.y + a.y * factor },
    { x: to.x - b.x * factor, y: to.y - b.y * factor },
  ]
}
