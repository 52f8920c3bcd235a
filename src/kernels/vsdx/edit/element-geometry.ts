/*
 * Works out boxes of elements and how shapes, members and connectors change when they are resized,
 * turned or mirrored. Functions return records and leave their input alone; several hand back the
 * same record if nothing changed, and callers compare by identity. Members share the coordinates
 * of the group around them, while paths and geometry are measured inside the shape's own box, so
 * the two need different matrices. Resizing goes from `followBox` to `stretchMembers` and back for
 * each nested shape, and mirroring recurses in a similar way through `mirroredLook`.
 */
import {
  formatPathData,
  isBareGroup,
  isRoundedRectangle,
  type LaneBand,
  ownBand,
  type Matrix,
  parsePathData,
  presetOutline,
  rotationAbout,
  roundLength,
  type ShapeGeometry,
  transformPath,
  transformPoint,
  type VsdxAxis,
  type VsdxConnector,
  type VsdxElement,
  type VsdxShape,
  vsdxTextMarginsIn,
  middleOf,
  movePoint,
  placeRoute,
  shiftElement,
} from '@/diagram/model'
import { normalDegrees } from '../read/frame'

export interface Bounds {
  readonly left: number
  readonly top: number
  readonly right: number
  readonly bottom: number
}

/** The upright box around an element as it is seen. */
export function boundsOf({ x, y, width, height, rotation = 0, kind }: VsdxElement): Bounds {
  // A width can be negative, as for a line drawn to the left, so the sides are put in order first.
  const [left, right] = width < 0 ? [x + width, x] : [x, x + width]
  const [top, bottom] = height < 0 ? [y + height, y] : [y, y + height]
  if (!rotation || kind === 'connector') return { left, top, right, bottom }
  // The corners are turned about the middle and a new box is laid around them: 100 by 20 at the
  // origin, turned by 90 degrees, spans 40 to 60 across and -40 to 60 down.
  const matrix = rotationAbout(rotation, (left + right) / 2, (top + bottom) / 2)
  const corners = [
    [left, top],
    [right, top],
    [right, bottom],
    [left, bottom],
  ].map(([cx, cy]) => transformPoint(matrix, cx!, cy!))
  const [xs, ys] = [corners.map((corner) => corner[0]), corners.map((corner) => corner[1])]
  return { left: Math.min(...xs), top: Math.min(...ys), right: Math.max(...xs), bottom: Math.max(...ys) }
}

export function commonBounds(elements: readonly VsdxElement[]): Bounds {
  // An empty list gives infinite bounds, with left greater than right, so callers need at least
  // one element.
  const all = elements.map(boundsOf)
  return {
    left: Math.min(...all.map((one) => one.left)),
    top: Math.min(...all.map((one) => one.top)),
    right: Math.max(...all.map((one) => one.right)),
    bottom: Math.max(...all.map((one) => one.bottom)),
  }
}

/** What stands beside a line goes with the end that it is nearer to. */
export function followEnds(connector: VsdxConnector, before: VsdxConnector): VsdxConnector {
  if (!connector.children) return connector
  const endsOf = ({ x, y, width, height }: VsdxConnector) => [
    { x, y },
    { x: x + width, y: y + height },
  ]
  const [old, next] = [endsOf(before), endsOf(connector)]
  const children = connector.children.map((child) => {
    const middle = middleOf(child)
    // Distances are measured to the old ends, so the members must still stand where they were
    // before the line changed. If the end of a line from (0, 0) to (100, 0) goes down by 40, a
    // text around x = 80 goes down too and one around x = 20 stays. A tie goes to the start.
    const [toStart, toEnd] = old.map((end) => Math.hypot(end.x - middle.x, end.y - middle.y)) as [number, number]
    const end = toStart <= toEnd ? 0 : 1
    return shiftElement(child, next[end]!.x - old[end]!.x, next[end]!.y - old[end]!.y)
  })
  return { ...connector, children }
}

/** The element with other connectors, its own or those of its members. What stays is the same record. */
export function withConnectors(element: VsdxElement, change: (connector: VsdxConnector) => VsdxConnector): VsdxElement {
  // A connector is handed over whole; its own members aren't searched for further connectors.
  if (element.kind === 'connector') return change(element)
  if (element.kind === 'image' || !element.children) return element
  const children = element.children.map((child) => withConnectors(child, change))
  // Callers such as `removeElements` rely on getting the same record to see that nothing changed.
  return children.some((child, i) => child !== element.children![i]) ? { ...element, children } : element
}

interface Box {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

/** In pixels. What is thinner can't be stretched: devices of network plans are lines with members that stand on them. */
const THINNEST = 0.05
/**
 * The factor 1 also avoids a division by zero for boxes without width or height.
 */
const growth = (before: number, after: number) => (Math.abs(before) < THINNEST ? 1 : after / before)

/** What brings a point of one box to the same place in the other. */
export function boxMatrix(from: Box, to: Box): Matrix {
  // From x = 10 and width 100 to x = 30 and width 200 the scale is 2 and the offset 30 - 20 = 10,
  // so the middle at 60 lands on 130, the new middle.
  const [scaleX, scaleY] = [growth(from.width, to.width), growth(from.height, to.height)]
  return [scaleX, 0, 0, scaleY, to.x - from.x * scaleX, to.y - from.y * scaleY]
}

/** A group's members in its new box, at every depth. */
export function stretchMembers(members: readonly VsdxElement[], matrix: Matrix): VsdxElement[] {
  return members.map((member): VsdxElement => {
    // Both corners are moved and the size is their difference, so a connector's negative width
    // keeps its sign.
    const start = movePoint(matrix, member)
    const end = movePoint(matrix, { x: member.x + member.width, y: member.y + member.height })
    const box = { ...start, width: roundLength(end.x - start.x), height: roundLength(end.y - start.y) }
    if (member.kind === 'connector') return placeRoute({ ...member, ...box }, matrix)
    if (member.kind === 'image') return { ...member, ...box }
    const turned = { ...member, ...box }
    // The spread kept the old `children`, `path` and `textMargins`, which tells `followBox` that
    // they still have to be fitted to the new box.
    return followBox(member, turned)
  })
}

/** A shape's members and outline follow its box unless they were changed themselves. */
export function followBox(before: VsdxShape, after: VsdxShape): VsdxShape {
  const isSameSize = before.width === after.width && before.height === after.height
  if (isSameSize && before.x === after.x && before.y === after.y) return after
  let next = after
  // The same reference means that the caller didn't set the members. Were they stretched after
  // being replaced, the change would be applied twice.
  if (before.children && after.children === before.children) {
    next = { ...next, children: stretchMembers(before.children, boxMatrix(before, after)) }
  }
  if (!isSameSize && before.path && after.path === before.path) {
    // Both boxes are put at the origin because the path starts from the shape's own corner: moving
    // a shape shifts its members but not its path.
    const [a, , , d] = boxMatrix({ ...before, x: 0, y: 0 }, { ...after, x: 0, y: 0 })
    next = { ...next, path: formatPathData(transformPath(parsePathData(before.path), [a, 0, 0, d, 0, 0])) }
  }
  if (!isSameSize && before.textMargins && after.textMargins === before.textMargins) {
    // The band is read from the shape as it was, since its depth has to be carried over into the
    // new size.
    const band = ownBand(before)
    next = { ...next, textMargins: vsdxTextMarginsIn(before, after, band?.axis)! }
    if (band && before.geometry && after.geometry === before.geometry) {
      next = { ...next, geometry: withBandOf(before, before.geometry, band, after) }
    }
  }
  return next
}

/** The line at the end of a lane's band stays where it is from the lane's beginning. */
function withBandOf(before: VsdxShape, geometry: ShapeGeometry, { axis, depth }: LaneBand, after: VsdxShape) {
  const side = axis === 'x' ? 'width' : 'height'
  const { minX = 0, minY = 0 } = geometry
  const [start, length] = [axis === 'x' ? minX : minY, geometry[side]]
  // Turns the depth, measured in the box, into the geometry's units. With depth 20 and a geometry
  // 1000 wide, the line goes from 100 to 50 when the box grows from 200 to 400, and still stands
  // 20 from the beginning.
  const place = (size: number) => start + (depth / size) * length
  const [was, is] = [place(before[side]), place(after[side])]
  const first = axis === 'x' ? 0 : 1
  const moved = (points: readonly number[]) =>
    points.map((value, index) => (index % 2 === first && Math.abs(value - was) < length / 500 ? is : value))
  const paths = geometry.paths.map((path) =>
    path.transform
      ? path
      : { ...path, d: formatPathData(parsePathData(path.d).map((one) => ({ ...one, points: moved(one.points) }))) },
  )
  return { ...geometry, paths }
}

/** Turned by so many degrees about the point that the matrix turns about. */
export function turnElement(element: VsdxElement, degrees: number, matrix: Matrix): VsdxElement {
  // Anything but a connector keeps its size: its middle is carried round and its angle grows.
  // `degrees` must be the angle that the matrix turns by, or place and angle would disagree.
  if (element.kind !== 'connector') {
    const [x, y] = [element.x + element.width / 2, element.y + element.height / 2]
    const [centreX, centreY] = transformPoint(matrix, x, y)
    const { rotation: _rotation, ...rest } = shiftElement(element, centreX - x, centreY - y)
    const rotation = normalDegrees((element.rotation ?? 0) + degrees)
    // An angle of zero is left out of the record instead of being stored.
    return (rotation ? { ...rest, rotation } : rest) as VsdxElement
  }
  // Connectors have their ends turned instead of getting an angle, so width and height can change
  // sign.
  const [startX, startY] = transformPoint(matrix, element.x, element.y)
  const [endX, endY] = transformPoint(matrix, element.x + element.width, element.y + element.height)
  const placed = {
    ...placeRoute(element, matrix),
    x: roundLength(startX),
    y: roundLength(startY),
    width: roundLength(endX - startX),
    height: roundLength(endY - startY),
  }
  // A route along the axes can't be slanted.
  const isSlanted = element.connectorType === 'elbow' && degrees % 90 !== 0
  const { routePoints: _points, ...fresh } = placed
  // Dropping the points and emptying the path takes away a route that no longer fits. Turns by
  // multiples of 90 degrees keep it.
  return isSlanted ? { ...fresh, path: '' } : placed
}

/** Mirrored about a line through the given place: `horizontal` swaps left and right. Texts stay readable. */
export function flipElement(element: VsdxElement, axis: VsdxAxis, about: number): VsdxElement {
  const isHorizontal = axis === 'horizontal'
  // Mirroring sends x to 2 · about - x, so with the line at 100 a point at 20 lands on 180.
  const matrix: Matrix = isHorizontal ? [-1, 0, 0, 1, 2 * about, 0] : [1, 0, 0, -1, 0, 2 * about]
  if (element.kind === 'connector') {
    // Start and direction are both reversed: about 100, a line from 20 with width 50 starts at 180
    // with width -50 and ends at 130.
    const start = movePoint(matrix, element)
    const next = {
      ...element,
      ...start,
      width: isHorizontal ? -element.width : element.width,
      height: isHorizontal ? element.height : -element.height,
    }
    return placeRoute(next, matrix)
  }
  // A box keeps its positive size, so its far side becomes the near one: x = 20 with width 50 goes
  // to 130.
  const box = isHorizontal
    ? { x: roundLength(2 * about - element.x - element.width) }
    : { y: roundLength(2 * about - element.y - element.height) }
  // Mirroring reverses the sense of turning, so 30 degrees become 330.
  const turned = element.rotation ? { rotation: (360 - element.rotation) % 360 } : {}
  if (element.kind === 'image') return { ...element, ...box, ...turned }
  return { ...element, ...box, ...turned, ...mirroredLook(element, isHorizontal, axis, about) }
}

function mirroredLook(shape: VsdxShape, isHorizontal: boolean, axis: VsdxAxis, about: number): Partial<VsdxShape> {
  const { width, height, geometry, path, connectionPoints, children, cornerRadius, shapeType } = shape
  // Mirrors within a box that begins at zero, as the outline is measured from the shape itself and
  // not from the page.
  const inside = (w: number, h: number): Matrix => (isHorizontal ? [-1, 0, 0, 1, w, 0] : [1, 0, 0, -1, 0, h])
  const look: { -readonly [K in keyof VsdxShape]?: VsdxShape[K] } = {}
  if (geometry?.paths.length) {
    const { minX = 0, minY = 0 } = geometry
    // Twice the minimum is added so that the drawing maps onto its own range: from 10 with width
    // 100, x becomes 120 - x, which swaps 10 and 110.
    const matrix = inside(geometry.width + 2 * minX, geometry.height + 2 * minY)
    look.geometry = {
      ...geometry,
      paths: geometry.paths.map((one) =>
        one.transform
          ? { ...one, transform: `matrix(${matrix.join(' ')}) ${one.transform}` }
          : { ...one, d: formatPathData(transformPath(parsePathData(one.d), matrix)) },
      ),
    }
  } else if (!isBareGroup(shape)) {
    // A shape without a path is drawn from its preset, which has no mirrored form, so the mirrored
    // outline is stored as geometry.
    const own = path || presetOutline({ shapeType, width, height, cornerRadius })
    const d = formatPathData(transformPath(parsePathData(own), inside(width, height)))
    if (path) look.path = d
    // Rounded rectangles look the same from both sides.
    else if (cornerRadius === undefined || !isRoundedRectangle(shape)) look.geometry = { width, height, paths: [{ d }] }
  }
  if (connectionPoints) {
    // Connection points are fractions of the box, so 0.25 from the left becomes 0.75.
    look.connectionPoints = connectionPoints.map(({ x, y }) => (isHorizontal ? { x: 1 - x, y } : { x, y: 1 - y }))
  }
  // Members are mirrored about the same line as the group because they share its coordinates.
  if (children) look.children = children.map((child) => flipElement(child, axis, about))
  return look
}
