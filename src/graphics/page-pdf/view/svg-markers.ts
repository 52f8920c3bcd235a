/*
 * Places the shapes of start and end markers on the page as path items. For each end the marker is
 * looked up, the line's position and direction there are measured, and a matrix is built from
 * marker content to line and on to the page. Each shape inside then goes through the same
 * conversion as ordinary shapes of a drawing, with the line's colour passed along for shapes that
 * ask for it.
 */
import type { Matrix, PageItem } from '../plan'
import type { ElementFacts } from './element-facts'
import type { PageSpace } from './page-space'
import { shapeItem } from './svg'
import { referenced } from './svg-gradients'

/** Far enough along a line to tell where it goes, near enough to be still at its end. */
const STEP = 0.01

interface LineEnd {
  readonly x: number
  readonly y: number
  /** In degrees, where the line runs there. */
  readonly angle: number
}

function endOf(line: SVGGeometryElement, isStart: boolean): LineEnd | undefined {
  const length = line.getTotalLength()
  if (!(length > 0)) return undefined
  // A hundredth of the length, but at most one unit: 0.5 for a line of 50, 1 for a line of 500.
  const step = Math.min(STEP * length, 1)
  // Both pairs run in the direction of the line, so the angle at the start points into it and the
  // one at the end points out of it.
  const [from, to] = isStart ? [0, step] : [length - step, length]
  const [one, other] = [line.getPointAtLength(from), line.getPointAtLength(to)]
  const { x, y } = isStart ? one : other
  return { x, y, angle: (Math.atan2(other.y - one.y, other.x - one.x) * 180) / Math.PI }
}

/** From the coordinates of a marker's content to those of the line that it stands on. */
function markerMatrix(
  marker: SVGMarkerElement,
  { x, y, angle }: LineEnd,
  isStart: boolean,
  lineWidth: number,
): DOMMatrix {
  const { orientType, orientAngle, markerUnits, markerWidth, markerHeight, refX, refY, viewBox } = marker
  // Only the start is reversed: where the line runs at 30 degrees, the marker stands at 210.
  const isTurned = marker.getAttribute('orient') === 'auto-start-reverse' && isStart
  const isAuto = orientType.baseVal !== SVGMarkerElement.SVG_MARKER_ORIENT_ANGLE || isTurned
  const matrix = new DOMMatrix().translateSelf(x, y)
  matrix.rotateSelf(isAuto ? angle + (isTurned ? 180 : 0) : orientAngle.baseVal.value)
  if (markerUnits.baseVal === SVGMarkerElement.SVG_MARKERUNITS_STROKEWIDTH) matrix.scaleSelf(lineWidth, lineWidth)
  const box = viewBox.baseVal
  if (box && box.width > 0 && box.height > 0) {
    const scales = [markerWidth.baseVal.value / box.width, markerHeight.baseVal.value / box.height]
    const isStretched = marker.getAttribute('preserveAspectRatio') === 'none'
    // The smaller scale serves both directions unless stretching is asked for: a marker of 3 by 6
    // with a view box of 10 by 10 is scaled by 0.3.
    const [across, down] = isStretched ? scales : [Math.min(...scales), Math.min(...scales)]
    matrix.scaleSelf(across!, down!)
  }
  // The last step here is the first to act on the content: it brings the reference point to the
  // origin, so that scaling and turning leave it on the line's end.
  return matrix.translateSelf(-refX.baseVal.value, -refY.baseVal.value)
}

const SHAPES = 'path, line, polyline, polygon, circle, ellipse, rect'

/** Arrowheads and other signs at the ends of a line. */
export function captureMarkers(
  line: SVGGraphicsElement,
  { style, opacity }: ElementFacts,
  transform: Matrix,
  space: PageSpace,
): PageItem[] {
  if (!(line instanceof SVGGeometryElement)) return []
  const toPage = new DOMMatrix([...transform])
  const lineWidth = parseFloat(style.strokeWidth) || 0
  return [style.markerStart, style.markerEnd].flatMap((value, index) => {
    const marker = value === 'none' ? undefined : referenced(line, value)
    const end = marker instanceof SVGMarkerElement ? endOf(line, index === 0) : undefined
    if (!end || !(marker instanceof SVGMarkerElement)) return []
    const matrix = toPage.multiply(markerMatrix(marker, end, index === 0, lineWidth))
    return [...marker.querySelectorAll<SVGGraphicsElement>(SHAPES)].flatMap((shape) => {
      // Without a transform of its own, a shape has nothing to consolidate and takes the marker's
      // matrix as it is.
      const own = shape.transform.baseVal.consolidate()?.matrix
      const { a, b, c, d, e, f } = own ? matrix.multiply(own) : matrix
      const look = getComputedStyle(shape)
      const facts = { style: look, opacity: opacity * Number(look.opacity) }
      return shapeItem(shape, facts, [a, b, c, d, e, f], space, style.stroke) ?? []
    })
  })
}
