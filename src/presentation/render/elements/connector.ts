/*
 * Draws lines and connectors as SVG, and gives their way on the slide as path data. Both begin
 * with courseOf, which yields points in the element's own box. connectorWay flips and rotates
 * these into slide coordinates. paintConnector only flips them, shortens the ends for line ends,
 * and adds one path for each stripe of the line. pathOf writes the path data for both, and relies
 * on curved courses having three points after the first for each bend.
 */
import { drawingmlCustomGeometrySvgPath, presetGeometry } from '@/graphics/shapes'
import type { PptxShapeElement } from '../../model'
import { lineEnd } from '../paint/line-ends'
import { createSvg, setFacts } from '../nodes'
import type { SlideContext } from '../rendering'
import { createLayer, type Stroke, strokeAttributes, strokeOf } from '../paint/shape-layer'

interface Place {
  readonly x: number
  readonly y: number
}

/** A course of points; curves have three for each bend, as cubic curves do. */
interface Course {
  readonly points: readonly Place[]
  readonly isCurved: boolean
}

const adjustment = (element: PptxShapeElement, name: string): number | undefined =>
  element.shapeAdjustments?.find((one) => one.name === name)?.value

/** The way from corner to corner of the element's box, before flips. */
function courseOf(element: PptxShapeElement): Course {
  const { width, height, connector } = element
  const end = { x: width, y: height }
  const start = { x: 0, y: 0 }
  if (!connector || connector.type === 'straight') return { points: [start, end], isCurved: false }
  const preset = connector.preset ?? (connector.type === 'elbow' ? 'bentConnector3' : 'curvedConnector3')
  // Flat connectors have a width or height of 0, so the geometry gets at least 0.01.
  const geometry = presetGeometry(preset, Math.max(0.01, width), Math.max(0.01, height), element.shapeAdjustments)
  const points: Place[] = []
  let isCurved = false
  // Only the first path counts. A cubic command adds its two control points and then, like a move
  // or line, its end.
  for (const command of (geometry?.paths?.[0] ?? geometry)?.commands ?? []) {
    if (command.type === 'cubic') {
      isCurved = true
      points.push({ x: command.x1, y: command.y1 }, { x: command.x2, y: command.y2 })
    }
    if (command.type !== 'close') points.push({ x: command.x, y: command.y })
  }
  if (points.length > 1) return { points, isCurved }
  // Without a usable geometry, an elbow is drawn with its bend at adj1, in 100,000ths of the
  // width. The default of 50,000 puts it at 100 for a width of 200.
  const middle = ((adjustment(element, 'adj1') ?? 50_000) / 100_000) * width
  return { points: [start, { x: middle, y: 0 }, { x: middle, y: height }, end], isCurved: false }
}

/** The last point moved back towards the one before it. */
function shortened(points: readonly Place[], by: number): readonly Place[] {
  const end = points.at(-1)!
  // Skips points that coincide with the end, since they would give no direction and a length of 0.
  const before = points.findLast(({ x, y }) => x !== end.x || y !== end.y)
  if (!before || by === 0) return points
  const length = Math.hypot(end.x - before.x, end.y - before.y)
  // Never takes more than 0.95 of the last stretch, so the end can't pass the point before it.
  // Taking 10 from a stretch of 100 gives 0.1; taking 20 from one of 10 gives 0.95.
  const part = Math.min(0.95, by / length)
  return [...points.slice(0, -1), { x: end.x + (before.x - end.x) * part, y: end.y + (before.y - end.y) * part }]
}

function pathOf({ points, isCurved }: Course): string {
  const [first, ...rest] = points as [Place, ...Place[]]
  if (!isCurved) {
    return drawingmlCustomGeometrySvgPath([
      { type: 'move', ...first },
      ...rest.map((point) => ({ type: 'line' as const, ...point })),
    ])
  }
  const curves = []
  // Takes two control points and an end at a time; leftover points that don't fill a bend are
  // dropped.
  for (let i = 0; i + 2 < rest.length; i += 3) {
    const [a, b, end] = [rest[i]!, rest[i + 1]!, rest[i + 2]!]
    curves.push({ type: 'cubic' as const, x1: a.x, y1: a.y, x2: b.x, y2: b.y, ...end })
  }
  return drawingmlCustomGeometrySvgPath([{ type: 'move', ...first }, ...curves])
}

/** The way of a connector or line on its slide, as SVG path data. */
export function connectorWay(element: PptxShapeElement): string {
  const { x, y, width, height, rotation = 0, flipH, flipV } = element
  const { points, isCurved } = courseOf(element)
  const turn = (rotation / 180) * Math.PI
  const [sine, cosine] = [Math.sin(turn), Math.cos(turn)]
  const onSlide = points.map((point) => {
    const right = (point.x - width / 2) * (flipH ? -1 : 1)
    const down = (point.y - height / 2) * (flipV ? -1 : 1)
    return { x: x + width / 2 + right * cosine - down * sine, y: y + height / 2 + right * sine + down * cosine }
  })
  return pathOf({ points: onSlide, isCurved })
}

/** Widths and places of the lines that a compound line is made of, as parts of its width. */
const COMPOUNDS: Readonly<Record<string, readonly (readonly [offset: number, width: number])[]>> = {
  dbl: [
    [-1 / 3, 1 / 3],
    [1 / 3, 1 / 3],
  ],
  thickThin: [
    [-0.2, 0.6],
    [0.4, 0.2],
  ],
  thinThick: [
    [-0.4, 0.2],
    [0.2, 0.6],
  ],
  tri: [
    [-0.39, 0.22],
    [0, 0.34],
    [0.39, 0.22],
  ],
}

/** Draws lines and connectors. */
export function paintConnector(context: SlideContext, node: HTMLElement, element: PptxShapeElement): SVGElement | void {
  const { connector, flipH, flipV } = element
  setFacts(node, { shapeType: 'line', connectorType: connector?.type })
  const stroke = strokeOf(element)
  // Without a stroke nothing is drawn, not even the path for the pointer, but the facts on the
  // node are set.
  if (!stroke) return
  const { document } = context
  const { width: lineWidth, color, line } = stroke
  const layer = createLayer(context, { width: 0, height: 0 }, 'line')
  const head = lineEnd(document, line.headEnd, color, lineWidth, true)
  const tail = lineEnd(document, line.tailEnd, color, lineWidth, false)
  layer.append(...[head?.marker, tail?.marker].filter((one) => one !== undefined))

  const course = courseOf(element)
  // Flips the points themselves rather than the layer. The element's rotation isn't applied here.
  const turned = course.points.map(({ x, y }) => ({
    x: flipH ? element.width - x : x,
    y: flipV ? element.height - y : y,
  }))
  const atTail = shortened(turned, tail?.shortening ?? 0)
  // shortened only works on the last point, so the list is turned round for the head and then
  // back.
  const points = shortened(atTail.toReversed(), head?.shortening ?? 0).toReversed()
  const look = strokeAttributes(context, layer, stroke, element)
  for (const [offset, part] of stripesOf(stroke, course)) {
    const moved = offset === 0 ? points : beside(points, offset * lineWidth)
    layer.append(
      createSvg(document, 'path', {
        d: pathOf({ points: moved, isCurved: course.isCurved }),
        fill: 'none',
        ...look,
        'stroke-width': lineWidth * part,
        'marker-start': head?.reference,
        'marker-end': tail?.reference,
      }),
    )
  }
  // A line is too thin to be hit: this one is there for the pointer only.
  layer.append(
    createSvg(document, 'path', {
      d: pathOf({ points, isCurved: course.isCurved }),
      fill: 'none',
      stroke: 'transparent',
      'stroke-width': Math.max(12, lineWidth),
      'pointer-events': 'stroke',
    }),
  )
  node.append(layer)
  return layer
}

/**
 * Stripes need a width of at least 3 and a course of just two points, as beside moves all points
 * in one direction. Everything else is a single line of full width.
 */
const stripesOf = ({ line, width }: Stroke, { points }: Course): readonly (readonly [number, number])[] =>
  (width >= 3 && points.length === 2 && COMPOUNDS[line.compound ?? '']) || [[0, 1]]

function beside(points: readonly Place[], distance: number): readonly Place[] {
  const [a, b] = [points[0]!, points.at(-1)!]
  const length = Math.hypot(b.x - a.x, b.y - a.y) || 1
  // A step at right angles to the line from first to last point. From (0, 0) to (100, 0), a
  // distance of 2 moves the points down by 2. Should both ends coincide, the length counts as 1
  // and nothing moves.
  const [dx, dy] = [((a.y - b.y) / length) * distance, ((b.x - a.x) / length) * distance]
  return points.map(({ x, y }) => ({ x: x + dx, y: y + dy }))
}
