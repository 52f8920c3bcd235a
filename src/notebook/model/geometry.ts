/*
 * Measures, hits, selects and moves what lies on a page. Boxes are the common ground:
 * elementBounds works out one per element record and keeps it, and page bounds, lasso and hit
 * tests use it, the latter two to dismiss distant strokes before the costly work on segments.
 * Functions that move or transform elements return new records and leave the old ones alone, which
 * the kept boxes depend on. Angles of tapes and pictures are in degrees.
 */
import { widthEstimate } from '@/text/fonts'
import { pointWidth } from './brushes/registry'
import {
  type Box,
  type ImageElement,
  isInfiniteBoard,
  type NotebookElement,
  type NotebookPage,
  type Point,
  type StrokeElement,
  type StrokePoint,
  type StrokeShape,
  type Tape,
  visibleElements,
} from './records'

export const FARTHEST = 1e9

/**
 * Should min exceed max, min wins.
 */
export const clamp = (value: number, min: number, max: number): number => Math.max(min, Math.min(max, value))

export const clampBoardCoordinate = (value: number): number => clamp(value, -FARTHEST, FARTHEST)

/**
 * Without points the box is infinite and inside out, so callers have to rule out an empty list, as
 * unionBoxes does.
 */
export function pointsBounds(points: readonly Point[]): Box {
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const { x, y } of points) {
    if (x < left) left = x
    if (x > right) right = x
    if (y < top) top = y
    if (y > bottom) bottom = y
  }
  return { x: left, y: top, width: right - left, height: bottom - top }
}

export const growBox = ({ x, y, width, height }: Box, by: number): Box => ({
  x: x - by,
  y: y - by,
  width: width + 2 * by,
  height: height + 2 * by,
})

export function unionBoxes(boxes: readonly Box[]): Box | undefined {
  if (!boxes.length) return undefined
  return pointsBounds(
    boxes.flatMap(({ x, y, width, height }) => [
      { x, y },
      { x: x + width, y: y + height },
    ]),
  )
}

/**
 * Filled by elementBounds and never cleared: an element changed in place would keep its old box.
 */
const boundsOf = new WeakMap<NotebookElement, Box>()

/** Encloses the element as it is drawn. */
export function elementBounds(element: NotebookElement): Box {
  let bounds = boundsOf.get(element)
  if (!bounds) boundsOf.set(element, (bounds = measureElement(element)))
  return bounds
}

/**
 * Pictures are measured by their turned corners, texts by estimated line widths, strokes by their
 * points and widest spot.
 */
function measureElement(element: NotebookElement): Box {
  if (element.kind === 'image') return pointsBounds(frameCorners(element))
  if (element.kind === 'text') {
    const lines = element.text.split('\n')
    // Fonts that nobody knows are as wide as the one that stands in for them.
    const font = `${element.font ?? ''}, Arial`
    // Widths are in units of the text size. The minimum gives empty text a box too: at size 20 it
    // is 10 wide and 27 high.
    const longest = Math.max(0.5, ...lines.map((line) => widthEstimate(line, font)))
    return {
      x: element.x,
      y: element.y,
      width: longest * element.size,
      height: lines.length * element.size * 1.35,
    }
  }
  let widest = 0
  for (const point of element.points) widest = Math.max(widest, pointWidth(element, point))
  // Half the widest width on each side, even where the outermost point itself is thinner.
  return growBox(pointsBounds(element.points), widest / 2)
}

/**
 * Corners come in order round the frame, from the top left of the unturned one. With y downwards,
 * positive angles turn clockwise: for 40 by 20 about the origin at 90 degrees, the first corner
 * goes from -20,-10 to 10,-20.
 */
function turnedCorners(center: Point, width: number, height: number, angle: number): Point[] {
  const radians = (angle * Math.PI) / 180
  const [cos, sin] = [Math.cos(radians), Math.sin(radians)]
  const [w, h] = [width / 2, height / 2]
  return [
    [-1, -1],
    [1, -1],
    [1, 1],
    [-1, 1],
  ].map(([i, j]) => ({ x: center.x + i! * w * cos - j! * h * sin, y: center.y + i! * w * sin + j! * h * cos }))
}

export const boxCenter = ({ x, y, width, height }: Box): Point => ({ x: x + width / 2, y: y + height / 2 })

const frameCorners = (image: ImageElement): Point[] =>
  turnedCorners(boxCenter(image), image.width, image.height, image.angle ?? 0)

/**
 * A tape's x and y are its centre, whereas a picture's are the top left corner before turning.
 */
export const tapeCorners = (tape: Tape): Point[] => turnedCorners(tape, tape.width, tape.height, tape.angle)

/** The sheet, or what a board holds with a margin round it. */
export function pageContentBounds(page: NotebookPage): Box {
  const whole = { x: 0, y: 0, width: page.width, height: page.height }
  if (!isInfiniteBoard(page)) return whole
  const elements = [...(page.background ? [page.background] : []), ...visibleElements(page)]
  // Strokes get a margin of twice their width, the rest 8; another 24 on each side follows below.
  const union = unionBoxes(
    elements.map((element) => growBox(elementBounds(element), element.kind === 'stroke' ? 2 * element.width : 8)),
  )
  // An empty board falls back to its own width and height.
  if (!union) return whole
  return {
    x: union.x - 24,
    y: union.y - 24,
    width: Math.max(72, union.width + 48),
    height: Math.max(72, union.height + 48),
  }
}

/** Edges count as inside. */
export const pointInRect = ({ x, y }: Point, box: Box): boolean =>
  x >= box.x && x <= box.x + box.width && y >= box.y && y <= box.y + box.height

/**
 * Boxes that merely touch count as intersecting.
 */
export const rectsIntersect = (a: Box, b: Box): boolean =>
  a.x <= b.x + b.width && b.x <= a.x + a.width && a.y <= b.y + b.height && b.y <= a.y + a.height

/**
 * Counts the edges that a ray to the right of the point crosses; an odd number means inside. Where
 * a polygon overlaps itself, an area enclosed twice is therefore outside.
 */
export function pointInPolygon({ x, y }: Point, polygon: readonly Point[]): boolean {
  let inside = false
  for (let index = 0, previous = polygon.length - 1; index < polygon.length; previous = index++) {
    const [a, b] = [polygon[index]!, polygon[previous]!]
    // The first comparison leaves out horizontal edges, which would divide by zero, and counts a
    // corner that the ray passes through just once.
    if (a.y > y !== b.y > y && x < ((b.x - a.x) * (y - a.y)) / (b.y - a.y) + a.x) inside = !inside
  }
  return inside
}

export function pointSegmentDistance(point: Point, a: Point, b: Point): number {
  const [dx, dy] = [b.x - a.x, b.y - a.y]
  // This is the squared length, as the projection below needs it.
  const length = dx * dx + dy * dy
  // Clamping makes the nearest end count beyond the segment: from 13,4 to the segment 0,0 to 10,0
  // the share is 1 and the distance 5. A segment without length is taken as the point a.
  const share = length ? clamp(((point.x - a.x) * dx + (point.y - a.y) * dy) / length, 0, 1) : 0
  return Math.hypot(point.x - a.x - share * dx, point.y - a.y - share * dy)
}

/**
 * 1 or -1 for the two sides of the line through a and b, 0 on it. The zero is why segments that
 * only touch don't cross.
 */
const sideOf = (a: Point, b: Point, p: Point) => Math.sign((b.x - a.x) * (p.y - a.y) - (b.y - a.y) * (p.x - a.x))

/** Whether the ends of each segment lie strictly on both sides of the other. */
export const segmentsCross = (a: Point, b: Point, c: Point, d: Point): boolean =>
  sideOf(a, b, c) * sideOf(a, b, d) < 0 && sideOf(c, d, a) * sideOf(c, d, b) < 0

/** Ids of the elements that the polygon takes, in the order of the list. */
export function lassoSelect(elements: readonly NotebookElement[], polygon: readonly Point[]): string[] {
  if (polygon.length < 3) return []
  const frame = pointsBounds(polygon)
  // The remainder closes the polygon with an edge from its last corner to the first.
  const edges = polygon.map((point, index) => [point, polygon[(index + 1) % polygon.length]!] as const)
  // A picture is taken by its centre, a text by a spot at the left of its first line, a stroke as
  // soon as one point is inside or one segment crosses an edge. The latter finds long segments
  // that pass through with both ends outside.
  const isTaken = (element: NotebookElement) => {
    if (element.kind === 'image') return pointInPolygon(boxCenter(element), polygon)
    if (element.kind === 'text') return pointInPolygon({ x: element.x, y: element.y + element.size / 2 }, polygon)
    if (!rectsIntersect(elementBounds(element), frame)) return false
    const { points } = element
    return (
      points.some((point) => pointInPolygon(point, polygon)) ||
      points.some((point, index) => index > 0 && edges.some(([a, b]) => segmentsCross(points[index - 1]!, point, a, b)))
    )
  }
  return elements.filter(isTaken).map(({ id }) => id)
}

export function shapeStrokePoints(shape: StrokeShape, start: Point, end: Point): StrokePoint[] {
  const at = (x: number, y: number): StrokePoint => ({ x, y, pressure: 0.5 })
  if (shape === 'line') return [at(start.x, start.y), at(end.x, end.y)]
  if (shape === 'rectangle') {
    const first = at(start.x, start.y)
    return [first, at(end.x, start.y), at(end.x, end.y), at(start.x, end.y), first]
  }
  const center = { x: (start.x + end.x) / 2, y: (start.y + end.y) / 2 }
  const [rx, ry] = [Math.abs(end.x - start.x) / 2, Math.abs(end.y - start.y) / 2]
  // 64 steps make a full turn; the 65th point closes the ellipse.
  return Array.from({ length: 65 }, (_, step) => {
    const angle = (step * Math.PI) / 32
    return at(center.x + rx * Math.cos(angle), center.y + ry * Math.sin(angle))
  })
}

/** Whether an eraser went over the point, or over all that lies within a margin of it. */
export function isErased(stroke: StrokeElement, point: Point, margin = 0): boolean {
  return !!stroke.erasures?.some(({ width, height = width, points }) => {
    // The margin shrinks the eraser: one 10 wide with a margin of 2 has a radius of 3, and with 5
    // it covers nothing.
    const [rx, ry] = [width / 2 - margin, height / 2 - margin]
    if (rx <= 0 || ry <= 0) return false
    // Dividing by the radii turns the elliptical eraser into a circle of radius 1, so that a plain
    // distance to its path is enough.
    const scaled = ({ x, y }: Point) => ({ x: x / rx, y: y / ry })
    const target = scaled(point)
    return points.some(
      (to, index) => pointSegmentDistance(target, scaled(points[Math.max(0, index - 1)]!), scaled(to)) <= 1,
    )
  })
}

/** Whether visible ink lies within the radius of the point. */
export function strokeHitTest(stroke: StrokeElement, point: Point, radius: number): boolean {
  if (!pointInRect(point, growBox(elementBounds(stroke), radius)) || isErased(stroke, point)) return false
  const { points } = stroke
  return points.some((to, index) => {
    // Segments are tested from their end point. Only a stroke of one point is tested at index 0,
    // as a segment from the point to itself.
    if (index === 0 && points.length > 1) return false
    const from = points[Math.max(0, index - 1)]!
    // The wider end counts for the whole segment.
    const width = Math.max(pointWidth(stroke, from), pointWidth(stroke, to))
    return pointSegmentDistance(point, from, to) <= radius + width / 2
  })
}

/** The element with each of its points put elsewhere; sizes of texts and pictures stay. */
export function mapStrokePoints(stroke: StrokeElement, map: (point: Point) => Point): StrokeElement {
  // Cutouts and erasures go through the same map, or the holes would stay behind when the ink
  // moves. Pressure, widths and eraser sizes stay.
  return {
    ...stroke,
    points: stroke.points.map((point) => ({ ...point, ...map(point) })),
    ...(stroke.cutouts && { cutouts: stroke.cutouts.map((corners) => corners.map(map)) }),
    ...(stroke.erasures && {
      erasures: stroke.erasures.map((erasure) => ({ ...erasure, points: erasure.points.map(map) })),
    }),
  }
}

export function translateElement<Element extends NotebookElement>(element: Element, dx: number, dy: number): Element
export function translateElement(element: NotebookElement, dx: number, dy: number): NotebookElement {
  if (element.kind === 'stroke') return mapStrokePoints(element, ({ x, y }) => ({ x: x + dx, y: y + dy }))
  return { ...element, x: element.x + dx, y: element.y + dy }
}

const fixed = (value: number) => value.toFixed(3)

export const polygonPathData = (polygon: readonly Point[]): string =>
  `M${polygon.map(({ x, y }) => `${fixed(x)},${fixed(y)}`).join('L')}Z`

/** From -180 up to 180. */
export const normalizeAngle = (angle: number): number => ((((angle + 180) % 360) + 360) % 360) - 180

/** The picture scaled and turned about the pivot, then moved. Its sides stay between 12 and a million points. */
export function transformImageFrame(
  image: ImageElement,
  pivot: Point,
  factor: number,
  turn: number,
  offset: Point = { x: 0, y: 0 },
): ImageElement {
  const { width, height } = image
  // One factor for both sides keeps the proportions. At 100 by 50 a factor of 0.1 is raised to
  // 0.24, which gives 24 by 12.
  const scale = Math.max(Math.min(factor, 1e6 / width, 1e6 / height), 12 / width, 12 / height)
  const center = boxCenter(image)
  const [cos, sin] = [Math.cos((turn * Math.PI) / 180), Math.sin((turn * Math.PI) / 180)]
  // The centre's way from the pivot is scaled, then turned. The corner is found from the new
  // centre afterwards, since x and y belong to the unturned frame.
  const [dx, dy] = [(center.x - pivot.x) * scale, (center.y - pivot.y) * scale]
  const next = { x: pivot.x + offset.x + dx * cos - dy * sin, y: pivot.y + offset.y + dx * sin + dy * cos }
  return {
    ...image,
    width: width * scale,
    height: height * scale,
    x: clampBoardCoordinate(next.x - (width * scale) / 2),
    y: clampBoardCoordinate(next.y - (height * scale) / 2),
    angle: normalizeAngle((image.angle ?? 0) + turn),
  }
}
