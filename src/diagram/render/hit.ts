import {
  boxOf,
  connectorLine,
  isBareGroup,
  isInside,
  isPlaced,
  type Matrix,
  type Point,
  rotationAbout,
  transformPoint,
  type VsdxElement,
  type VsdxShape,
} from '../model'
import { vsdxPaintBounds } from './paint-bounds'
import { paints, shapeOutline } from './shape-outline'
import { vsdxTextBounds } from './text-bounds'

let shared: OffscreenCanvasRenderingContext2D | null | undefined
const measure = () => (shared ??= new OffscreenCanvas(1, 1).getContext('2d'))!

const moved = (matrix: Matrix, { x, y }: Point): Point => {
  const [left, top] = transformPoint(matrix, x, y)
  return { x: left!, y: top! }
}
const isIn = ({ x, y }: Point, box: { x: number; y: number; width: number; height: number }, by = 0) =>
  x >= Math.min(box.x, box.x + box.width) - by &&
  x <= Math.max(box.x, box.x + box.width) + by &&
  y >= Math.min(box.y, box.y + box.height) - by &&
  y <= Math.max(box.y, box.y + box.height) + by

/** "inside" is the empty middle of something that is only an outline, "hole" that of something painted, as a screen. */
type Hit = 'paint' | 'inside' | 'hole' | undefined

export interface VsdxHit {
  readonly element: VsdxElement
  /** False in the empty middle of an outline, where people may mean what lies around. */
  readonly isPainted: boolean
}

/**
 * The topmost element at a point of the page. What is painted there wins over the empty middle of an outline, so that a
 * frame doesn't hide what lies in it, and of connectors side by side the nearest is meant. `reach` is how far beside a
 * line people may press, in page units.
 */
export function vsdxElementAt(elements: readonly VsdxElement[], point: Point, reach = 4): VsdxHit | undefined {
  let inside: VsdxElement | undefined
  const connectors: VsdxElement[] = []
  for (let i = elements.length - 1; i >= 0; i--) {
    const element = elements[i]!
    const bounds = vsdxPaintBounds(element)
    if (!bounds || !isIn(point, bounds, reach)) continue
    const hit = hitOf(element, point, reach)
    if (hit === 'paint' || (hit === 'hole' && !isAround(element, elements))) {
      if (element.kind !== 'connector') {
        const meant = nearest(connectors, point, reach) ?? lettersBeside(element, elements.slice(0, i), point)
        return { element: meant ?? element, isPainted: true }
      }
      connectors.push(element)
    }
    // Of several frames, the smallest is meant.
    else if (hit && (!inside || areaOf(element) < areaOf(inside))) inside = element
  }
  const connector = nearest(connectors, point, reach)
  if (connector) return { element: connector, isPainted: true }
  return inside && { element: inside, isPainted: false }
}

/** Whether others stand in it: then its empty middle is their place. */
const isAround = (element: VsdxElement, elements: readonly VsdxElement[]): boolean =>
  elements.some((one) => one !== element && one.kind !== 'connector' && isInside(boxOf(one), boxOf(element)))

/** Letters that are hit win over something above them that is only near. */
function lettersBeside(near: VsdxElement, below: readonly VsdxElement[], point: Point): VsdxElement | undefined {
  if (hitOf(near, point, 0) === 'paint') return undefined
  const next = below.findLast((one) => {
    const bounds = vsdxPaintBounds(one)
    return bounds && isIn(point, bounds) && hitOf(one, point, 0) === 'paint'
  })
  return next && hasLettersAt(next, point) ? next : undefined
}

function hasLettersAt(element: VsdxElement, point: Point): boolean {
  if (element.kind === 'image') return false
  const own = turnedBack(element, point)
  return isOnText(element, own) || (element.children ?? []).some((child) => !child.hidden && hasLettersAt(child, own))
}

/** The first of those that are all within reach which is still hit when people may press less far beside it. */
function nearest(connectors: readonly VsdxElement[], point: Point, reach: number): VsdxElement | undefined {
  if (connectors.length < 2) return connectors[0]
  const hits = [0, 0.25, 0.5].map((share) => connectors.find((one) => hitOf(one, point, reach * share) === 'paint'))
  return hits.find(Boolean) ?? connectors[0]
}

const areaOf = ({ width, height }: VsdxElement) => Math.abs(width * height)

/** The point as the element sees it, whose own box isn't turned. */
function turnedBack(element: VsdxElement, point: Point): Point {
  const { kind, x, y, width, height, rotation } = element
  if (kind === 'connector' || !rotation) return point
  return moved(rotationAbout(-rotation, x + width / 2, y + height / 2), point)
}

function hitOf(element: VsdxElement, point: Point, reach: number): Hit {
  if (element.kind === 'connector') {
    const context = measure()
    context.lineWidth = Math.max(element.strokeWidth ?? 1, 1) + 2 * reach
    if (context.isPointInStroke(new Path2D(connectorLine(element)), point.x, point.y)) return 'paint'
    if (element.children?.some((child) => hitOf(child, point, reach) === 'paint')) return 'paint'
    return isOnText(element, point) ? 'paint' : undefined
  }
  const own = turnedBack(element, point)
  if (element.kind === 'image') return isIn(own, element) ? 'paint' : undefined
  const hit = shapeHit(element, own, reach)
  if (hit === 'paint' || isOnText(element, own)) return 'paint'
  return hit
}

function isOnText(element: VsdxElement, point: Point): boolean {
  const text = vsdxTextBounds(element)
  if (!text) return false
  const { content, turn } = text
  return isIn(turn ? moved(rotationAbout(-turn.degrees, turn.x, turn.y), point) : point, content, 2)
}

/** `point` is turned back with the shape. */
function shapeHit(shape: VsdxShape, point: Point, reach: number): Hit {
  let isInHole = false
  for (const child of shape.children ?? []) {
    const hit = child.hidden ? undefined : hitOf(child, point, reach)
    if (hit === 'paint') return 'paint'
    isInHole ||= hit === 'hole'
  }
  const context = measure()
  let isInMiddle = false
  for (const { d, place, paint } of shapeOutline(shape)) {
    const pathOf = (data: string) => {
      const path = new Path2D()
      path.addPath(new Path2D(data), new DOMMatrix([...place]))
      return path
    }
    const path = pathOf(d)
    const isWithin = context.isPointInPath(path, point.x, point.y)
    if (isWithin && paint.fill) return 'paint'
    // Pictures of several parts have small gaps between them.
    context.lineWidth = Math.max(paint.stroke?.width ?? 0, 1) + 2 * reach
    if ((paint.stroke || paint.fill) && context.isPointInStroke(path, point.x, point.y)) return 'paint'
    isInMiddle ||= isWithin
    isInHole ||=
      paint.fill !== undefined && d.split(/(?=M)/).some((part) => context.isPointInPath(pathOf(part), point.x, point.y))
  }
  if (isInHole) return 'hole'
  return isInMiddle && !isBareGroup(shape) ? 'inside' : undefined
}

/**
 * The member of a group whose text people mean at a point of the page: the one whose letters are seen there, else the
 * topmost that has a text, or was placed there and may get one. Nothing where the group's own text stands. `reach` is
 * how far beside a connector people may press, in page units.
 */
export function vsdxMemberWithText(group: VsdxElement, point: Point, reach: number): VsdxElement | undefined {
  const hits = membersAt(group, point, reach)
  const lettersHit = hits.find(({ element, at, isCovered }) => !isCovered && isOnText(element, at))
  return lettersHit?.element ?? (isOnText(group, turnedBack(group, point)) ? undefined : hits[0]?.element)
}

interface MemberHit {
  readonly element: VsdxElement
  /** Where the point is for it. */
  readonly at: Point
  /** Another one lies over it there that takes a text as well. */
  readonly isCovered: boolean
}

/** Members with a text, or for one, the topmost first. */
function membersAt(
  group: VsdxElement,
  point: Point,
  reach: number,
  { isGroupCovered = false, isPart = false } = {},
): MemberHit[] {
  if (group.kind === 'image') return []
  const inGroup = turnedBack(group, point)
  const arePart = isPart || isPlaced(group)
  let isCovered = isGroupCovered
  return (group.children ?? []).toReversed().flatMap((child) => {
    if (child.hidden) return []
    // Boxes often stand side by side, where a reach would find the neighbour.
    const hit = hitOf(child, inGroup, child.kind === 'connector' ? reach : 0)
    const hasText = child.kind !== 'image' && Boolean(child.text)
    const takesText = hit && (hasText || (hit === 'paint' && isPlaced(child) && !arePart))
    const own = takesText ? [{ element: child, at: turnedBack(child, inGroup), isCovered }] : []
    const hits = [...membersAt(child, inGroup, reach, { isGroupCovered: isCovered, isPart: arePart }), ...own]
    isCovered ||= hit === 'paint' && own.length > 0 && isOpaque(child)
    return hits
  })
}

const isOpaque = (element: VsdxElement): boolean =>
  element.kind === 'shape' && paints(element.fill) && (element.fillOpacity ?? 1) === 1

function hides(element: VsdxElement, point: Point): boolean {
  if (element.hidden) return false
  if (element.kind === 'image' || isOpaque(element)) return hitOf(element, point, 0) === 'paint'
  const own = turnedBack(element, point)
  return Boolean(element.children?.some((child) => hides(child, own)))
}

/** In shares of the lines of a text, where it is looked whether they can be read. */
const LOOKS = [0.1, 0.3, 0.5, 0.7, 0.9].flatMap((across) => [0.2, 0.5, 0.8].map((down) => [across, down] as const))

/** The share of an element's words, or of those of a member, that stand beneath what lies on it. */
export function hiddenVsdxWords(elements: readonly VsdxElement[], id: string): number {
  const place = elements.findIndex((element) => element.id === id)
  if (place < 0) {
    return Math.max(0, ...elements.map((one) => (one.kind === 'image' ? 0 : hiddenVsdxWords(one.children ?? [], id))))
  }
  const element = elements[place]!
  const text = vsdxTextBounds(element)
  if (!text || element.kind !== 'shape') return 0
  const { content, turn } = text
  const middle = { x: element.x + element.width / 2, y: element.y + element.height / 2 }
  const points = LOOKS.map(([across, down]) => {
    const point = { x: content.x + content.width * across, y: content.y + content.height * down }
    const turned = turn ? moved(rotationAbout(turn.degrees, turn.x, turn.y), point) : point
    return moved(rotationAbout(element.rotation ?? 0, middle.x, middle.y), turned)
  })
  const above = elements.slice(place + 1)
  return points.filter((point) => above.some((one) => hides(one, point))).length / points.length
}

const OUTWARDS: readonly Point[] = [
  { x: 0, y: -1 },
  { x: 1, y: 0 },
  { x: 0, y: 1 },
  { x: -1, y: 0 },
]

/**
 * The point of a shape's outer outline that is nearest to a point of the page, in fractions of the shape's box; nothing
 * when none is within reach.
 */
export function vsdxOutlinePoint(element: VsdxElement, point: Point, reach: number): Point | undefined {
  if (element.kind === 'connector' || !element.width || !element.height) return undefined
  const { x, y, width, height, rotation = 0 } = element
  const own = rotation ? moved(rotationAbout(-rotation, x + width / 2, y + height / 2), point) : point
  if (!isIn(own, element, reach)) return undefined
  const outlines =
    element.kind === 'shape'
      ? shapeOutline(element).map(({ d, place }) => ({ d, place }))
      : [{ d: `M 0 0 H ${width} V ${height} H 0 Z`, place: [1, 0, 0, 1, x, y] as Matrix }]
  const areas = outlines.map(({ d, place }) => {
    const area = new Path2D()
    area.addPath(new Path2D(d), new DOMMatrix([...place]))
    return area
  })
  const context = measure()
  const isWithin = (at: Point) => areas.some((area) => context.isPointInPath(area, at.x, at.y))
  // Lines within a picture, as around the windows of a house, have more of it on all sides.
  const isOuter = (at: Point) =>
    OUTWARDS.some((way) => {
      for (let away = 2; ; away += 4) {
        const next = { x: at.x + way.x * away, y: at.y + way.y * away }
        if (!isIn(next, element)) return true
        if (isWithin(next)) return false
      }
    })
  let nearest: Point | undefined
  let distance = reach
  for (const { d, place } of outlines) {
    const path = document.createElementNS('http://www.w3.org/2000/svg', 'path')
    path.setAttribute('d', d)
    const length = path.getTotalLength()
    const steps = Math.min(600, Math.max(24, Math.ceil(length)))
    for (let step = 0; length && step < steps; step++) {
      const at = moved(place, path.getPointAtLength((length * step) / steps))
      const away = Math.hypot(at.x - own.x, at.y - own.y)
      if (away >= distance || !isOuter(at)) continue
      distance = away
      nearest = { x: (at.x - x) / width, y: (at.y - y) / height }
    }
  }
  return nearest
}
