/*
 * Resolves a shape into the paths to draw, each with its matrix, fill and stroke. shapeOutline
 * settles the shape's own fill and stroke first; the paths of a geometry may then replace them one
 * by one, while a shape without such paths gets a single outline. An undefined fill or stroke
 * means that nothing is painted there. Connectors take their line from lineStroke, too.
 */
import { type Matrix, multiply, parseSvgTransform, presetOutline, type VsdxShape } from '../model'
import type { FillPaint, PathPaint, StrokePaint } from './surface'
import { dashArray, vsdxFillPattern } from './fill-pattern'

/** One path of a shape's outline, in coordinates that `place` brings onto the page. */
export interface OutlinePath {
  readonly d: string
  readonly place: Matrix
  readonly paint: PathPaint
}

const DEFAULT_STROKE = '#333333'

/**
 * Surrounding blanks and case don't matter: " None " paints nothing, and neither does a missing
 * colour.
 */
export const paints = (color: string | undefined): color is string =>
  color !== undefined && !/^(?:none|transparent)$/i.test(color.trim())

export function lineStroke(
  line: Pick<VsdxShape, 'stroke' | 'strokeWidth' | 'strokeOpacity' | 'lineCap' | 'dashPattern' | 'linePatternCode'>,
  join: CanvasLineJoin = 'round',
): StrokePaint | undefined {
  const { stroke = DEFAULT_STROKE, strokeWidth = 1, strokeOpacity = 1, lineCap = 'round' } = line
  // Written as a negation so that NaN is refused along with negative widths. A width of 0 passes
  // and is drawn 0.5 wide.
  if (!paints(stroke) || !(strokeWidth >= 0)) return undefined
  const dash = dashArray(line.dashPattern, line.linePatternCode, strokeWidth)
  // Round ends would close the gaps of a dashed line.
  const cap = lineCap === 'extended' ? 'square' : dash.length || lineCap === 'square' ? 'butt' : 'round'
  // Programs draw a line without width as thin as the screen allows.
  return { color: stroke, width: Math.max(0.5, strokeWidth), opacity: strokeOpacity, dash, cap, join }
}

function shapeFill(shape: VsdxShape): FillPaint | undefined {
  const { fillGradient, fill = '#ffffff', fillOpacity = 1 } = shape
  // A gradient with stops goes before a pattern, and a pattern before the plain colour, so a
  // gradient counts even where the fill is none.
  if (fillGradient?.stops.length) return gradientFill(shape, fillGradient)
  const pattern = vsdxFillPattern(shape.fillPatternCode)
  if (pattern) {
    return {
      kind: 'pattern',
      pattern,
      color: fill,
      opacity: fillOpacity,
      background: shape.fillBackground ?? '#ffffff',
      backgroundOpacity: shape.fillBackgroundOpacity ?? 1,
    }
  }
  return paints(fill) ? fill : undefined
}

/** Runs through the middle of the box, as long as the box is in that direction. */
function gradientFill(box: VsdxShape, { angle = 0, stops }: NonNullable<VsdxShape['fillGradient']>): FillPaint {
  const radians = (angle * Math.PI) / 180
  const [cos, sin] = [Math.cos(radians), Math.sin(radians)]
  // For a box of 200 by 100 this is 100 at an angle of 0, from the left side to the right, and 50
  // at 90, from top to bottom.
  const half = (Math.abs(box.width * cos) + Math.abs(box.height * sin)) / 2
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2]
  return {
    kind: 'gradient',
    x1: x - cos * half,
    y1: y - sin * half,
    x2: x + cos * half,
    y2: y + sin * half,
    stops: stops.map(({ position, color, opacity = 1 }) => ({
      position: Math.min(1, Math.max(0, position)),
      color,
      opacity,
    })),
  }
}

export function shapeOutline(shape: VsdxShape): OutlinePath[] {
  const { x, y, width, height, geometry } = shape
  const fill = shapeFill(shape)
  const isHatched = typeof fill === 'object' && fill.kind === 'pattern'
  const fillOpacity = isHatched ? undefined : shape.fillOpacity
  const stroke = lineStroke(shape)
  const own = { fill, fillOpacity, stroke }
  const at: Matrix = [1, 0, 0, 1, x, y]
  if (geometry?.paths.length) {
    // A side without length can't be stretched.
    const scaleX = geometry.width ? width / geometry.width : 1
    const scaleY = geometry.height ? height / geometry.height : 1
    const { minX = 0, minY = 0 } = geometry
    // Brings minX, minY of the outline onto the shape's corner. With minX 10, a scale of 2 and x
    // 50 the offset is 30, and the point 10 lands at 2 * 10 + 30 = 50.
    const place: Matrix = [scaleX, 0, 0, scaleY, x - minX * scaleX, y - minY * scaleY]
    // A path's noFill and noLine win over any colour. A missing colour takes the shape's, whereas
    // a fill of none leaves just this path empty.
    return geometry.paths.map((path) => ({
      d: path.d,
      place: path.transform ? multiply(place, parseSvgTransform(path.transform)) : place,
      paint: {
        fill: path.noFill ? undefined : path.fill === undefined ? fill : paints(path.fill) ? path.fill : undefined,
        // A hatch has opacities of its own.
        fillOpacity:
          path.fill === undefined && isHatched
            ? undefined
            : (path.fillOpacity ?? (path.fill === undefined ? fillOpacity : shape.fillOpacity)),
        stroke: path.noLine
          ? undefined
          : lineStroke({
              ...shape,
              stroke: path.stroke ?? shape.stroke,
              strokeWidth: path.strokeWidth ?? shape.strokeWidth,
              strokeOpacity: path.strokeOpacity ?? shape.strokeOpacity,
            }),
      },
    }))
  }
  // An empty path also falls back to the preset outline. This one is only moved, not stretched.
  return [{ d: shape.path || presetOutline(shape), place: at, paint: own }]
}
