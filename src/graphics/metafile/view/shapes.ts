/*
 * Turns the drawing commands of a metafile into canvas calls. `drawShape` takes the commands that
 * lean on renderer state such as the current point, pen and brush, and sends most outlines through
 * `draw`, which adds them to the open path bracket or paints them at once. What a bracket has
 * gathered is painted when `drawPath` receives a fill or stroke command. `drawVector` takes
 * commands that bring their own paint and works without the bracket or the current point. Points
 * are mapped to canvas units on their way into a path, while `state.current` stays in logical
 * units and is mapped again at each use.
 */
import { parseRgbColor } from '../color'
import type { ArcMode, CommandOf, PathCommand, ShapeCommand, VectorCommand } from '../command'
import type { MetafilePaint, MetafileStroke } from '../drawing-objects'
import { normalizeRect, type Point, type Rect } from '../geometry'
import { fillFlood } from './flood-fill'
import { addPolygon, vectorOutline } from './outline'
import { createPixelImage, toImageData } from './pixels'
import type { MetafileCanvasRenderer } from './renderer'
import { surfaceContext2d } from './surface'

/** Fills and strokes an outline, or adds it to the open path. */
function draw(
  renderer: MetafileCanvasRenderer,
  build: (path: Path2D) => void,
  { isFilled = false, continues = false } = {},
): void {
  // `continues` marks outlines that start at the current point, such as a line-to. `isFilled`
  // matters only when painting happens here, because inside a bracket the later path command
  // decides between fill and stroke.
  const { path: bracket, state } = renderer
  const path = bracket.open ?? new Path2D()
  // A self-contained shape ends the running figure, so the next line-to in the bracket starts with
  // a fresh move to the current point instead of joining on to this shape.
  if (!continues) bracket.hasFigure = false
  else if (!bracket.open || !bracket.hasFigure) {
    // Without a figure there is nothing to continue from, so one is started at the current point.
    // Callers must therefore change `state.current` only after this call if they want the old
    // point as the start.
    const { x, y } = renderer.map(state.current)
    path.moveTo(x, y)
    if (bracket.open) bracket.hasFigure = true
  }
  build(path)
  // Inside a bracket the outline is only collected; painting it here as well would draw it twice.
  if (bracket.open) return
  const { context, paints, fillRule } = renderer
  // The fill goes first so that the stroke lies over its edge. Either step is skipped when its
  // paint reports that there is nothing to apply.
  if (isFilled && paints.applyBrush()) context.fill(path, fillRule)
  if (paints.applyPen()) context.stroke(path)
}

const centerOf = ({ left, top, right, bottom }: Rect): Point => ({ x: (left + right) / 2, y: (top + bottom) / 2 })

/** The angle at which the ray through a point meets the ellipse. */
function radialAngle(point: Point, rect: Rect): number {
  // Dividing by the radii turns the ellipse into a unit circle, which gives the parameter that
  // `Path2D.ellipse` expects rather than the plain geometric angle. For a rect of 200 by 100 at
  // the origin, the point (200, 100) becomes (1, 1) and yields π/4.
  const center = centerOf(rect)
  // A rect with no width or height would divide by zero, so 1 stands in for the radius.
  const rx = (rect.right - rect.left) / 2 || 1
  const ry = (rect.bottom - rect.top) / 2 || 1
  return Math.atan2((point.y - center.y) / ry, (point.x - center.x) / rx)
}

function pointOnEllipse(rect: Rect, angle: number): Point {
  const { x, y } = centerOf(rect)
  return {
    x: x + ((rect.right - rect.left) / 2) * Math.cos(angle),
    y: y + ((rect.bottom - rect.top) / 2) * Math.sin(angle),
  }
}

function addArc(path: Path2D, rect: Rect, start: number, end: number, isAntiClockwise: boolean): void {
  const { x, y } = centerOf(rect)
  path.ellipse(x, y, (rect.right - rect.left) / 2, (rect.bottom - rect.top) / 2, 0, start, end, isAntiClockwise)
}

function drawArc(renderer: MetafileCanvasRenderer, command: CommandOf<'arc'>): void {
  const rect = renderer.mapRect(command.rect)
  const { mode } = command
  const start = radialAngle(renderer.map(command.start), rect)
  // Any arc direction other than 2 runs anticlockwise.
  const isAntiClockwise = renderer.state.arcDirection !== 2
  // Two equal ends mean the whole way round.
  const isWhole = command.start.x === command.end.x && command.start.y === command.end.y
  // With equal angles `ellipse` would draw nothing, so a whole turn is written as a difference of
  // 2π in the drawing direction. A start of 0 gives an end of -2π when anticlockwise.
  const end = isWhole ? start + (isAntiClockwise ? -2 : 2) * Math.PI : radialAngle(renderer.map(command.end), rect)
  const isFilled: Readonly<Record<ArcMode, boolean>> = { arc: false, 'arc-to': false, chord: true, pie: true }
  draw(
    renderer,
    (path) => {
      const from = mode === 'pie' ? centerOf(rect) : pointOnEllipse(rect, start)
      // `ellipse` adds a straight line from the last point of the path to the start of the arc.
      // For a pie that line is the first radius, and `closePath` adds the second. An arc-to skips
      // the move, so the line comes from the current point.
      if (mode !== 'arc-to') path.moveTo(from.x, from.y)
      addArc(path, rect, start, end, isAntiClockwise)
      if (isFilled[mode]) path.closePath()
    },
    { isFilled: isFilled[mode], continues: mode === 'arc-to' },
  )
  if (mode !== 'arc-to') return
  // The end is worked out again on the logical rect because the current point is kept in logical
  // units; the mapped angle cannot be reused when the axes scale differently.
  const logical = normalizeRect(command.rect)
  renderer.state.current = pointOnEllipse(logical, radialAngle(command.end, logical))
}

function drawAngleArc(renderer: MetafileCanvasRenderer, command: CommandOf<'angle-arc'>): void {
  const { center, radius } = command
  const radians = (degrees: number): number => (degrees * Math.PI) / 180
  const start = radians(command.startAngle)
  const end = start + radians(command.sweepAngle)
  // Angles here grow anticlockwise while y grows downwards, hence the minus sign. A start of 0
  // with a sweep of 90 ends straight above the centre.
  const at = (angle: number): Point => ({
    x: center.x + radius * Math.cos(angle),
    y: center.y - radius * Math.sin(angle),
  })
  const middle = renderer.map(center)
  // Each radius is measured between two mapped points, so unequal scales on the axes turn the
  // circle into an ellipse.
  const rx = Math.abs(renderer.map({ x: center.x + radius, y: center.y }).x - middle.x)
  const ry = Math.abs(renderer.map({ x: center.x, y: center.y + radius }).y - middle.y)
  draw(
    renderer,
    (path) => {
      const first = renderer.map(at(start))
      path.lineTo(first.x, first.y)
      // Canvas angles grow clockwise, so both are negated and a positive sweep is drawn
      // anticlockwise. A sweep of 90 from 0 runs from 0 to -π/2.
      path.ellipse(middle.x, middle.y, rx, ry, 0, -start, -end, command.sweepAngle > 0)
    },
    { continues: true },
  )
  renderer.state.current = at(end)
}

function addRoundRectangle(
  path: Path2D,
  renderer: MetafileCanvasRenderer,
  { rect, corner }: CommandOf<'round-rectangle'>,
): void {
  const { left, top, right, bottom } = renderer.mapRect(rect)
  const scale = renderer.logicalScale()
  // The corner size is the full width and height of the rounding ellipse, so it is halved after
  // scaling. The cap at half a side keeps opposite corners from crossing: a side of 100 with a
  // corner of 300 gets a radius of 50.
  const rx = Math.min((right - left) / 2, Math.abs(corner.width * scale.width) / 2)
  const ry = Math.min((bottom - top) / 2, Math.abs(corner.height * scale.height) / 2)
  path.moveTo(left + rx, top)
  path.lineTo(right - rx, top)
  // Each corner is one quadratic curve with the sharp corner as its control point, which is close
  // to a quarter of an ellipse but not equal to it.
  path.quadraticCurveTo(right, top, right, top + ry)
  path.lineTo(right, bottom - ry)
  path.quadraticCurveTo(right, bottom, right - rx, bottom)
  path.lineTo(left + rx, bottom)
  path.quadraticCurveTo(left, bottom, left, bottom - ry)
  path.lineTo(left, top + ry)
  path.quadraticCurveTo(left, top, left + rx, top)
  path.closePath()
}

const rectangleCorners = ({ left, top, right, bottom }: Rect): Point[] => [
  { x: left, y: top },
  { x: right, y: top },
  { x: right, y: bottom },
  { x: left, y: bottom },
]

function addCurves(renderer: MetafileCanvasRenderer, path: Path2D, points: readonly Point[], start: number): void {
  // Each curve takes two control points and an end point, and an incomplete group at the tail is
  // dropped. Seven points from a start of 1 give curves at 1 and 4.
  for (let index = start; index + 2 < points.length; index += 3) {
    // `renderer.map` is passed as a bare callback here and elsewhere, so it has to work when
    // called without its renderer.
    const [first, second, end] = points.slice(index, index + 3).map(renderer.map)
    path.bezierCurveTo(first!.x, first!.y, second!.x, second!.y, end!.x, end!.y)
  }
}

/**
 * The three kinds use the two upper bits, and `CLOSE` is a separate lowest bit that can be added
 * to them. A type of 3 is thus a line that also closes its figure.
 */
const MOVE = 6
const LINE = 2
const CURVE = 4
const CLOSE = 1

function polyDraw(renderer: MetafileCanvasRenderer, path: Path2D, command: CommandOf<'poly-draw'>): void {
  const { points, pointTypes } = command
  const { state } = renderer
  const count = Math.min(points.length, pointTypes.length)
  // Tells whether a figure is running within this command. It starts out false, so a leading line
  // or curve first moves to the current point.
  let isOpen = false
  for (let index = 0; index < count; index++) {
    const type = pointTypes[index]! & 6
    const isCurve = type === CURVE
    // A curve counts only if its two further points exist; otherwise a stray move would be added
    // for a curve that is never drawn.
    if (!isOpen && (type === LINE || (isCurve && index + 2 < count))) {
      const { x, y } = renderer.map(state.current)
      path.moveTo(x, y)
      isOpen = true
    }
    const { x, y } = renderer.map(points[index]!)
    if (type === MOVE) {
      path.moveTo(x, y)
      isOpen = true
    } else if (type === LINE) path.lineTo(x, y)
    else if (isCurve && index + 2 < count) {
      addCurves(renderer, path, points.slice(index, index + 3), 0)
      // The loop now stands on the end point of the curve, so that point becomes the current one
      // and its type decides whether the figure closes.
      index += 2
    } else continue
    state.current = points[index]!
    if (pointTypes[index]! & CLOSE) {
      path.closePath()
      // After `closePath` the canvas would go on from the start of the closed figure. Clearing the
      // flag makes the next line or curve move to the last point drawn instead.
      isOpen = false
    }
  }
}

export function drawShape(renderer: MetafileCanvasRenderer, command: ShapeCommand): void {
  const { state, path: bracket } = renderer
  const mapped = (points: readonly Point[]): Point[] => points.map(renderer.map)
  switch (command.kind) {
    case 'move-to': {
      const { x, y } = renderer.map(command.point)
      bracket.open?.moveTo(x, y)
      // Outside a bracket only the current point needs recording, since `draw` begins each new
      // path there itself.
      bracket.hasFigure = bracket.open !== undefined
      state.current = command.point
      return
    }
    case 'line-to': {
      const { x, y } = renderer.map(command.point)
      draw(renderer, (path) => path.lineTo(x, y), { continues: true })
      state.current = command.point
      return
    }
    case 'polyline': {
      const { points, to } = command
      if (points.length === 0) return
      if (!to) return draw(renderer, (path) => addPolygon(path, mapped(points), false))
      draw(renderer, (path) => mapped(points).forEach(({ x, y }) => path.lineTo(x, y)), { continues: true })
      state.current = points.at(-1)!
      return
    }
    case 'polygon':
      return draw(renderer, (path) => addPolygon(path, mapped(command.points)), { isFilled: true })
    case 'poly-polygon':
      // All polygons share one path, so the fill rule decides how overlaps and holes come out.
      return draw(renderer, (path) => command.polygons.forEach((points) => addPolygon(path, mapped(points))), {
        isFilled: true,
      })
    case 'bezier': {
      const { points, to } = command
      if (to) {
        draw(renderer, (path) => addCurves(renderer, path, points, 0), { continues: true })
        // Finds the end of the last complete curve: 7 points give index 5. Fewer than three points
        // give index -1, which holds nothing, so the current point stays.
        state.current = points[Math.floor(points.length / 3) * 3 - 1] ?? state.current
        return
      }
      if (points.length === 0) return
      return draw(renderer, (path) => {
        const { x, y } = renderer.map(points[0]!)
        path.moveTo(x, y)
        addCurves(renderer, path, points, 1)
      })
    }
    case 'poly-draw':
      return draw(renderer, (path) => polyDraw(renderer, path, command))
    case 'rectangle':
      return draw(renderer, (path) => addPolygon(path, mapped(rectangleCorners(command.rect))), { isFilled: true })
    case 'round-rectangle':
      return draw(renderer, (path) => addRoundRectangle(path, renderer, command), { isFilled: true })
    case 'ellipse':
      return draw(renderer, (path) => addEllipse(path, renderer.mapRect(command.rect)), { isFilled: true })
    case 'arc':
      return drawArc(renderer, command)
    case 'angle-arc':
      return drawAngleArc(renderer, command)
    case 'set-pixel': {
      const { x, y } = renderer.map(command.point)
      // Painted straight onto the canvas, even while a bracket is open, and one canvas unit in
      // size whatever the mapping scale.
      renderer.context.fillStyle = command.color
      renderer.context.fillRect(Math.round(x), Math.round(y), 1, 1)
      return
    }
    case 'flood-fill':
      return fillFlood(renderer, command)
    case 'gradient-fill':
      return drawGradient(renderer, command)
    case 'pat-blt':
      return renderer.patternBlt(command)
    default:
      return drawPath(renderer, command)
  }
}

function addEllipse(path: Path2D, rect: Rect): void {
  // Angle 0 lies at the middle of the right edge. Moving there first keeps `ellipse` from drawing
  // a line over from an earlier figure in the same path.
  path.moveTo(rect.right, centerOf(rect).y)
  addArc(path, rect, 0, 2 * Math.PI, false)
  path.closePath()
}

function drawPath(renderer: MetafileCanvasRenderer, { kind }: PathCommand): void {
  const { path: bracket, context, paints, fillRule } = renderer
  switch (kind) {
    case 'begin-path':
      return bracket.begin()
    case 'end-path':
      return bracket.end()
    case 'close-path':
      return bracket.closeFigure()
    case 'abort-path':
      return bracket.abort()
    case 'widen-path':
      return bracket.widen()
    case 'flatten-path':
      return
  }
  // Only the kinds that paint get this far, and they do nothing when there is no path to take.
  const ready = bracket.takeWidened()
  if (!ready) return
  const { path, isWidened } = ready
  if (kind !== 'stroke-path') {
    const brush = paints.brushStyle(renderer.state.brush)
    // A widened outline is filled by stroking the line in the colour of the brush.
    if (brush !== undefined && isWidened && paints.applyPen()) {
      // The brush colour has to be set after `applyPen`, which prepares the stroke and could
      // otherwise replace it. The outline step below calls `applyPen` again, so the pen gets its
      // own colour back.
      context.strokeStyle = brush
      context.stroke(path)
    } else if (paints.applyBrush()) context.fill(path, fillRule)
  }
  if (kind !== 'fill-path' && paints.applyPen()) context.stroke(path)
}

function drawGradient(renderer: MetafileCanvasRenderer, { vertices, meshes, mode }: CommandOf<'gradient-fill'>): void {
  const { context } = renderer
  for (const mesh of meshes) {
    const corners = mesh.map((index) => vertices[index])
    // A mesh that refers to a vertex outside the list is skipped whole, and the others are still
    // drawn.
    if (!corners.every((corner) => corner !== undefined)) continue
    const points = corners.map(({ point }) => renderer.map(point))
    const [a, b] = points
    if (mode === 'triangle') {
      drawGradientTriangle(
        renderer,
        points,
        corners.map(({ color }) => parseRgbColor(color)),
      )
      continue
    }
    // The gradient line runs along one axis only. From (10, 20) to (110, 70), horizontal mode ends
    // at (110, 20) and vertical mode at (10, 70).
    const end = mode === 'horizontal' ? { x: b!.x, y: a!.y } : { x: a!.x, y: b!.y }
    const gradient = context.createLinearGradient(a!.x, a!.y, end.x, end.y)
    gradient.addColorStop(0, corners[0]!.color)
    gradient.addColorStop(1, corners[1]!.color)
    context.fillStyle = gradient
    // The corners may come in either order, so the rect is sorted for filling while the gradient
    // keeps the order of the vertices and each colour stays at its own corner.
    const { left, top, right, bottom } = normalizeRect({ left: a!.x, top: a!.y, right: b!.x, bottom: b!.y })
    context.fillRect(left, top, right - left, bottom - top)
  }
}

/** Mixes the colours of the corners by how near each of them is. */
function drawGradientTriangle(
  renderer: MetafileCanvasRenderer,
  points: readonly Point[],
  colors: readonly (readonly number[])[],
): void {
  const { context } = renderer
  const [a, b, c] = points as [Point, Point, Point]
  const xs = points.map(({ x }) => x)
  const ys = points.map(({ y }) => y)
  // The bounding box is cut to the canvas so that no pixels are computed outside it.
  const left = Math.max(0, Math.floor(Math.min(...xs)))
  const top = Math.max(0, Math.floor(Math.min(...ys)))
  const width = Math.min(renderer.width, Math.ceil(Math.max(...xs))) - left
  const height = Math.min(renderer.height, Math.ceil(Math.max(...ys))) - top
  // Twice the signed area of the triangle. The sign cancels out in the weights below, so the
  // corners may run either way round.
  const area = (b.y - c.y) * (a.x - c.x) + (c.x - b.x) * (a.y - c.y)
  if (width <= 0 || height <= 0 || Math.abs(area) < Number.EPSILON) {
    // A triangle without area has no usable weights, so it is filled with the plain mean of its
    // three colours.
    const mean = [0, 1, 2].map((channel) => Math.round(colors.reduce((sum, color) => sum + color[channel]!, 0) / 3))
    const path = new Path2D()
    addPolygon(path, points)
    context.fillStyle = `rgb(${mean.join(', ')})`
    return context.fill(path)
  }
  const image = createPixelImage(width, height)
  for (let row = 0, index = 0; row < height; row++) {
    for (let column = 0; column < width; column++, index += 4) {
      // Samples the centre of the pixel, relative to `c`. With corners (0, 0), (10, 0) and (0,
      // 10), the pixel at column 2, row 2 gets the weights 0.5, 0.25 and 0.25.
      const x = left + column + 0.5 - c.x
      const y = top + row + 0.5 - c.y
      const wa = ((b.y - c.y) * x + (c.x - b.x) * y) / area
      const wb = ((c.y - a.y) * x + (a.x - c.x) * y) / area
      const wc = 1 - wa - wb
      // A negative weight means the pixel lies outside. The small tolerance keeps rounding from
      // dropping pixels on an edge, and `index` still advances because it moves in the loop
      // header.
      if (Math.min(wa, wb, wc) < -0.0001) continue
      for (let channel = 0; channel < 3; channel++) {
        image.pixels[index + channel] =
          wa * colors[0]![channel]! + wb * colors[1]![channel]! + wc * colors[2]![channel]!
      }
      image.pixels[index + 3] = 255
    }
  }
  // `putImageData` ignores clipping and overwrites what is there, so the pixels go to a surface of
  // their own and `drawImage` then blends them in under the clip of the context.
  const surface = renderer.createSurface(width, height)
  surfaceContext2d(surface).putImageData(toImageData(image), 0, 0)
  context.drawImage(surface, left, top)
}

function fillAndStroke(
  renderer: MetafileCanvasRenderer,
  path: Path2D,
  fill: MetafilePaint | undefined,
  stroke: MetafileStroke | undefined,
  rule: CanvasFillRule = 'nonzero',
): void {
  const { context, paints } = renderer
  // Works like the end of `draw`, but with paints taken from the command rather than the pen and
  // brush of the state. A missing paint leaves out its step.
  if (fill && paints.applyPaint(fill)) context.fill(path, rule)
  if (stroke && paints.applyStroke(stroke)) context.stroke(path)
}

export function drawVector(renderer: MetafileCanvasRenderer, command: VectorCommand): void {
  const { context, paints } = renderer
  switch (command.kind) {
    case 'draw-vector-path': {
      const { path, fill, stroke, fillRule } = command
      fillAndStroke(renderer, vectorOutline(path, renderer.map), fill, stroke, fillRule)
      // The caps get the unmapped path, unlike the outline above, and are drawn after the stroke.
      if (stroke) paints.drawVectorCaps(path, stroke)
      return
    }
    case 'paint-ellipse': {
      const path = new Path2D()
      addEllipse(path, renderer.mapRect(command.rect))
      return fillAndStroke(renderer, path, command.fill, command.stroke)
    }
    case 'paint-angle-arc': {
      const rect = renderer.mapRect(command.rect)
      const start = (command.startAngle * Math.PI) / 180
      const sweep = (command.sweepAngle * Math.PI) / 180
      const path = new Path2D()
      const center = centerOf(rect)
      if (command.mode === 'pie') path.moveTo(center.x, center.y)
      // A positive sweep runs clockwise here, the opposite of the angle-arc shape. Without the pie
      // move the path is still empty, so the arc begins at its own start with no line leading to
      // it.
      addArc(path, rect, start, start + sweep, sweep < 0)
      if (command.mode === 'pie') path.closePath()
      return fillAndStroke(renderer, path, command.fill, command.stroke)
    }
    case 'fill-rects': {
      // One paint serves all the rects, so it is applied once, and nothing is drawn if it cannot
      // be applied.
      if (!paints.applyPaint(command.paint)) return
      for (const { left, top, right, bottom } of command.rects.map(renderer.mapRect)) {
        context.fillRect(left, top, right - left, bottom - top)
      }
      return
    }
    case 'clear':
      context.fillStyle = command.color
      // The size is already in canvas units, so no mapping is needed.
      context.fillRect(0, 0, renderer.width, renderer.height)
  }
}
