import { type Box, parsePathData, selectionBounds } from '@/graphics/shapes'
import {
  boxOf,
  isBareGroup,
  isFloor,
  isInside,
  isTouching,
  type Point,
  type VsdxElement,
  type VsdxPage,
} from '../../model'
import type { DiagramEditor } from '../editor-context'
import { isAroundLanes } from '../stage/lanes'

export interface Crowd {
  readonly page: Pick<VsdxPage, 'width' | 'height'>
  readonly obstacles: readonly Box[]
  /** Lanes and frames: nothing lies across their borders. */
  readonly floors: readonly Box[]
}

const MARGIN = 20
/** Places tried along each side of a large page. */
const MOST_TRIES = 60

/**
 * What takes room around an element, or around a place for one. Of a group that lies under it, as the title of a whole
 * page, these are the members, but for those that lie under it, too.
 */
export function obstaclesAround(element: VsdxElement | Box, elements: readonly VsdxElement[]): VsdxElement[] {
  const own = 'kind' in element ? boxOf(element) : element
  const taking = (one: VsdxElement, isMember: boolean): readonly VsdxElement[] => {
    if (one === element || one.kind !== 'shape' || one.hidden || isFloor(one) || isAroundLanes(one)) return []
    const box = boxOf(one)
    if (one.children?.length && isTouching(own, box)) return one.children.flatMap((child) => taking(child, true))
    return isMember && isInside(own, box) ? [] : [one]
  }
  return elements.flatMap((one) => taking(one, false))
}

/** Where a box touches nothing, as near as possible to where it is wanted; behind everything else where the page is full. */
export function freePlaceNear({ x, y, width, height }: Box, { page, obstacles, floors }: Crowd): Point {
  const along = (side: number, size: number, wanted: number) => {
    const apart = Math.max(MARGIN, side / MOST_TRIES)
    const last = side - size - MARGIN
    const tries = Array.from(
      { length: Math.max(0, Math.floor((last - MARGIN) / apart) + 1) },
      (_, index) => MARGIN + index * apart,
    )
    // Straight beside or below the place that was wanted a line to there has no step.
    return wanted >= MARGIN && wanted <= last ? [wanted, ...tries] : tries
  }
  const isFree = (at: Point) => {
    const around = (by: number) => ({ x: at.x - by, y: at.y - by, width: width + 2 * by, height: height + 2 * by })
    const [far, near] = [around(MARGIN), around(MARGIN / 2)]
    return (
      !obstacles.some((one) => isTouching(far, one)) &&
      floors.every((floor) => !isTouching(near, floor) || isInside(near, floor))
    )
  }
  const distance = (at: Point) => Math.hypot(at.x - x, at.y - y)
  const rows = along(page.height, height, y)
  const places = along(page.width, width, x).flatMap((left) => rows.map((top) => ({ x: left, y: top })))
  const bottom = Math.max(page.height, ...[...obstacles, ...floors].map((one) => one.y + one.height))
  return places.toSorted((a, b) => distance(a) - distance(b)).find(isFree) ?? { x, y: bottom + MARGIN }
}

/** The level and upright pieces of a line. */
function linePieces(element: VsdxElement): Box[] {
  if (element.kind !== 'connector' || element.hidden) return []
  const corners = parsePathData(element.path).flatMap(({ points }) =>
    points.length ? [{ x: points.at(-2)!, y: points.at(-1)!, width: 0, height: 0 }] : [],
  )
  const pieces = corners.slice(1).map((end, i) => selectionBounds([corners[i]!, end])!)
  return pieces.filter(({ width, height }) => Math.min(width, height) < 1)
}

/** In shares of what it lies on: smaller things stand there on purpose, as logos and badges do. */
const LARGEST_BADGE = 0.25

const standsOn = (box: Box, area: Box): boolean =>
  isInside(box, area) && box.width * box.height < LARGEST_BADGE * area.width * area.height

/** Groups without a fill are seen by their members only. */
const seenParts = (element: VsdxElement): readonly VsdxElement[] => {
  if (element.kind === 'connector' || element.hidden) return []
  return element.kind === 'shape' && isBareGroup(element) ? element.children!.flatMap(seenParts) : [element]
}

/** The place for elements that come from elsewhere with these bounds: as it is, or near it if they would hide others. */
export function uncoveringPlace(elements: readonly VsdxElement[], bounds: Box, page: VsdxPage): Point {
  const shapes = elements.filter(({ kind }) => kind !== 'connector')
  // A picture that covers most of a page is its ground.
  const pictures = page.elements.filter(
    (one) => one.kind === 'image' && !one.hidden && one.width * one.height < (page.width * page.height) / 2,
  )
  const obstacles = [...obstaclesAround(bounds, page.elements), ...pictures]
    .map(boxOf)
    .filter((one) => !shapes.every((shape) => standsOn(boxOf(shape), one)))
  // A border comes around what is there.
  const isAround = (shape: VsdxElement, one: Box) =>
    shape.kind === 'shape' && shape.fill === 'none' && standsOn(one, boxOf(shape))
  const hides = (shape: VsdxElement) => (one: Box) => isTouching(boxOf(shape), one) && !isAround(shape, one)
  const lines = page.elements.flatMap(linePieces)
  const isHiding = (others: readonly Box[]) => shapes.flatMap(seenParts).some((shape) => others.some(hides(shape)))
  if (!isHiding(obstacles) && !isHiding(lines)) return bounds
  const floors = page.elements.filter((one) => isFloor(one) && !one.hidden).map(boxOf)
  const clear = freePlaceNear(bounds, { page, obstacles: [...obstacles, ...lines], floors })
  if (clear.y + bounds.height <= page.height) return clear
  // On a full page they rather lie on a line than below it.
  return isHiding(obstacles) ? freePlaceNear(bounds, { page, obstacles, floors }) : bounds
}

/** Between two steps, in pixels. */
export const ROOM_FOR_LINE = 48

/** Where a shape comes to stand for which nobody chose a place: where it would be, or after what stands there. */
export function placeAmongOthers(shape: VsdxElement, page: VsdxPage): Point {
  let box: Box = boxOf(shape)
  const isInWay = (one: Box) => isTouching(box, one) && !standsOn(box, one) && !standsOn(one, box)
  const nextInWay = () => obstaclesAround(box, page.elements).map(boxOf).findLast(isInWay)
  const isPastBottom = () => box.y + box.height > page.height - MARGIN
  for (let tries = 0, other = nextInWay(); other && tries < MOST_TRIES; tries++, other = nextInWay()) {
    box = { ...box, x: other.x + (other.width - box.width) / 2, y: other.y + other.height + ROOM_FOR_LINE }
    // The next column begins where the first one did.
    if (isPastBottom()) box = { ...box, x: other.x + other.width + ROOM_FOR_LINE, y: shape.y }
  }
  const isFull = isPastBottom() || box.x + box.width > page.width - MARGIN
  const placed = { ...shape, ...(isFull ? {} : { x: box.x, y: box.y }) } as VsdxElement
  return uncoveringPlace([placed], boxOf(placed), page)
}

const STEP = 24

/** The middle of what people see, or a step beside it for each element that stands there already. */
export function freeMiddle({ stage, page }: Pick<DiagramEditor, 'stage' | 'page'>): Point {
  let { x, y } = stage.visibleMiddle()
  const isTaken = (one: VsdxElement) =>
    Math.abs(one.x + one.width / 2 - x) < STEP / 2 && Math.abs(one.y + one.height / 2 - y) < STEP / 2
  while (page.value?.elements.some(isTaken)) [x, y] = [x + STEP, y + STEP]
  return { x, y }
}
