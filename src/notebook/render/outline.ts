import { getStroke } from 'perfect-freehand'
import {
  type BrushDefinition,
  type BrushPass,
  type BrushRenderContext,
  clamp,
  getBrushPlugin,
  pointsBounds,
  pointWidth,
  type StrokeElement,
  type StrokePoint,
} from '../model'

const lengthOf = (points: readonly StrokePoint[]) =>
  points.reduce(
    (sum, { x, y }, index) => sum + (index && Math.hypot(x - points[index - 1]!.x, y - points[index - 1]!.y)),
    0,
  )

/** The edge of ink without a hole or a bay, however often the pen went around in it. */
const dotOutline = (points: readonly StrokePoint[], radius: number): number[][] =>
  Array.from({ length: 32 }, (_, step) => {
    const [across, down] = [Math.cos((step * Math.PI) / 16), Math.sin((step * Math.PI) / 16)]
    const farness = ({ x, y }: StrokePoint) => x * across + y * down
    const { x, y } = points.reduce((far, point) => (farness(point) > farness(far) ? point : far))
    return [x + radius * across, y + radius * down]
  })

/** The stroke's edge as a polygon that follows the width at each point. */
export function freehandStrokeOutline(stroke: StrokeElement, factor = 1): number[][] {
  const { points, width, penStyle } = stroke
  const unit = 4 * width
  const length = lengthOf(points)
  // Pens touch and leave the paper lightly, and of a dot that would be all.
  const widestOf = () => points.reduce((most, point) => Math.max(most, pointWidth(stroke, point)), 0)
  const bounds = pointsBounds(points)
  if (Math.max(bounds.width, bounds.height) <= width) return dotOutline(points, (widestOf() * factor) / 2)
  const widest = length < 2 * width ? widestOf() : undefined
  const widthAt = (index: number) => (widest ?? pointWidth(stroke, points[index]!)) * factor
  // Tips as long as the stroke would leave nothing of it.
  const tips = penStyle === 'brush' ? clamp(length / width - 2, 0, 1) * width : 0
  const samples: [number, number, number][] = [[points[0]!.x, points[0]!.y, widthAt(0) / unit]]
  const most = Math.max(1, Math.floor(100_000 / points.length))
  for (let index = 1; index < points.length; index++) {
    const [from, to] = [points[index - 1]!, points[index]!]
    const [before, after] = [widthAt(index - 1), widthAt(index)]
    const length = Math.hypot(to.x - from.x, to.y - from.y)
    const count = Math.min(64, Math.max(points.length === 2 ? 2 : 1, Math.min(Math.ceil(length / 4), most)))
    for (let step = 1; step <= count; step++) {
      const share = step / count
      samples.push([
        from.x + (to.x - from.x) * share,
        from.y + (to.y - from.y) * share,
        (before + (after - before) * share) / unit,
      ])
    }
  }
  // The outliner passes over the first `size` of the way and its last three units, which is half a small letter of a
  // fine pen. So it gets the way enlarged, and of commas and small hooks, which are little more, with a size of one.
  const isLong = length > 8 * width
  const scale = isLong ? Math.max(1, 6 / width) : 100 / width
  return getStroke(
    samples.map(([x, y, share]) => [x * scale, y * scale, share]),
    {
      thinning: 1,
      streamline: 0,
      simulatePressure: false,
      last: true,
      ...(isLong
        ? { size: 2 * width * scale, smoothing: 0.5 }
        : { size: 1, easing: (share) => 200 * share, smoothing: 25 }),
      ...(tips > 0 && { start: { taper: 0.6 * tips * scale }, end: { taper: 2.4 * tips * scale } }),
    },
  ).map(([x, y]) => [x! / scale, y! / scale])
}

const fixed = (value: number) => value.toFixed(2)

/** A smooth path through the middles of the polygon's edges. */
function outlinePath(outline: readonly (readonly number[])[]): string {
  const [first] = outline
  if (!first) return ''
  let path = ''
  for (const [index, point] of outline.entries()) {
    const next = outline[(index + 1) % outline.length]!
    const middle = `${fixed((point[0]! + next[0]!) / 2)},${fixed((point[1]! + next[1]!) / 2)}`
    path += index ? `Q${fixed(point[0]!)},${fixed(point[1]!)} ${middle}` : `M${middle}`
  }
  const second = outline[1] ?? first
  return `${path}Q${fixed(first[0]!)},${fixed(first[1]!)} ${fixed((first[0]! + second[0]!) / 2)},${fixed((first[1]! + second[1]!) / 2)}Z`
}

/** Of shapes, arrows and ink from other programs. Long straight lines get ink one by one: it thins out round corners. */
function lineworkPath(stroke: StrokeElement, factor: number): string {
  const { points, width } = stroke
  const way = (index: number) => {
    const [from, to] = [points[index - 1]!, points[index]!]
    return { x: to.x - from.x, y: to.y - from.y }
  }
  let path = ''
  let start = 0
  for (let index = 1; index < points.length - 1; index++) {
    const [into, out] = [way(index), way(index + 1)]
    const [before, after] = [Math.hypot(into.x, into.y), Math.hypot(out.x, out.y)]
    const isCorner = Math.min(before, after) > 2 * width && into.x * out.x + into.y * out.y < 0.7 * before * after
    if (!isCorner) continue
    path += outlinePath(freehandStrokeOutline({ ...stroke, points: points.slice(start, index + 1) }, factor))
    start = index
  }
  return path + outlinePath(freehandStrokeOutline({ ...stroke, points: points.slice(start) }, factor))
}

export const brushOf = ({ penStyle = 'ballpoint' }: StrokeElement): BrushDefinition =>
  getBrushPlugin(penStyle) ?? getBrushPlugin('ballpoint')!

/** The layers of ink that the stroke's brush makes of it. */
export function strokeRenderPasses(stroke: StrokeElement): readonly BrushPass[] {
  const paths = new Map<number, string>()
  const context: BrushRenderContext = {
    path(factor = 1) {
      let path = paths.get(factor)
      if (path === undefined) {
        path = stroke.penStyle ? outlinePath(freehandStrokeOutline(stroke, factor)) : lineworkPath(stroke, factor)
        paths.set(factor, path)
      }
      return path
    },
    width: (point) => pointWidth(stroke, point),
  }
  return brushOf(stroke).render(stroke, context)
}

/** The area that an eraser's ellipse takes on its way from a to b. */
export function erasureCapsulePath(
  a: { readonly x: number; readonly y: number },
  b: { readonly x: number; readonly y: number },
  width: number,
  height = width,
): string {
  const [rx, ry] = [width / 2, height / 2]
  const [sx, sy] = [(b.x - a.x) / rx, (b.y - a.y) / ry]
  const length = Math.hypot(sx, sy)
  const arc = `A${rx},${ry} 0 0 1 `
  if (length < 1e-9) return `M${a.x + rx},${a.y}${arc}${a.x - rx},${a.y}${arc}${a.x + rx},${a.y}Z`
  const [u, v] = [(sy / length) * rx, (-sx / length) * ry]
  return `M${a.x + u},${a.y + v}L${b.x + u},${b.y + v}${arc}${b.x - u},${b.y - v}L${a.x - u},${a.y - v}${arc}${a.x + u},${a.y + v}Z`
}
