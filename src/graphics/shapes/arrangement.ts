import type { DrawingElement, Point, TextMargins } from './drawing-element'

/** What people do to a selection as a whole. Every function answers new records in the given order. */

export interface Box {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

/** A side or corner of a box: "nw" is the upper left. */
export type HandleDirection = 'n' | 'ne' | 'e' | 'se' | 's' | 'sw' | 'w' | 'nw'

export type AlignmentMode =
  | 'left'
  | 'center'
  | 'right'
  | 'top'
  | 'middle'
  | 'bottom'
  | 'distributeHorizontal'
  | 'distributeVertical'

/** Without regard to rotation; a connector's box spans its ends. */
export const elementBounds = ({ x, y, width, height }: Box): Box => ({
  x: Math.min(x, x + width),
  y: Math.min(y, y + height),
  width: Math.abs(width),
  height: Math.abs(height),
})

/** Nothing for an empty selection. */
export function selectionBounds(elements: readonly Box[]): Box | undefined {
  if (!elements.length) return undefined
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const { x, y, width, height } of elements) {
    left = Math.min(left, x, x + width)
    top = Math.min(top, y, y + height)
    right = Math.max(right, x, x + width)
    bottom = Math.max(bottom, y, y + height)
  }
  return { x: left, y: top, width: right - left, height: bottom - top }
}

/** The length that all have, for a field that shows several elements at once; nothing when they differ. */
export function commonLength(lengths: readonly number[]): number | undefined {
  const [first] = lengths
  return lengths.every((length) => Math.abs(length - first!) < 0.05) ? first : undefined
}

type Scalable = Omit<DrawingElement, 'id' | 'kind' | 'textFit' | 'dashPattern'>

/** Larger or smaller by a factor, with letters and lines, as seen from an origin that becomes (0, 0). */
export function scaleWithText<T extends Scalable>(element: T, factor: number, origin: Point = { x: 0, y: 0 }): T {
  const { width, height, strokeWidth, routePoints, textBox, textFormat, textMargins, textRuns } = element
  const place = ({ x, y }: Point): Point => ({ x: (x - origin.x) * factor, y: (y - origin.y) * factor })
  const size = (box: Pick<Box, 'width' | 'height'>) => ({ width: box.width * factor, height: box.height * factor })
  const margins = (given: TextMargins): TextMargins =>
    Object.fromEntries(Object.entries(given).map(([side, length]) => [side, length * factor]))
  const format = <F extends DrawingElement['textFormat']>(one: F): F =>
    one?.fontSizePt ? { ...one, fontSizePt: Math.max(1, Math.round(one.fontSizePt * factor * 10) / 10) } : one
  return {
    ...element,
    ...place(element),
    ...size({ width, height }),
    ...(strokeWidth !== undefined && { strokeWidth: strokeWidth * factor }),
    ...(routePoints && { routePoints: routePoints.map(place) }),
    ...(textBox && { textBox: { ...textBox, ...place(textBox), ...size(textBox) } }),
    ...(textFormat && { textFormat: format(textFormat) }),
    ...(textMargins && { textMargins: margins(textMargins) }),
    ...(textRuns && { textRuns: textRuns.map((run) => ({ ...run, format: format(run.format) })) }),
  }
}

const translate = (element: DrawingElement, dx: number, dy: number): DrawingElement => ({
  ...element,
  x: element.x + dx,
  y: element.y + dy,
  ...(element.routePoints && { routePoints: element.routePoints.map(({ x, y }) => ({ x: x + dx, y: y + dy })) }),
})

export const translateElements = (elements: readonly DrawingElement[], dx: number, dy: number): DrawingElement[] =>
  elements.map((element) => translate(element, dx, dy))

/** Lines that hold on to shapes go where these go, and have no place of their own among them. */
export function withoutHeldLines<T>(elements: readonly T[], isHeld: (element: T) => boolean): readonly T[] {
  const placed = elements.filter((element) => !isHeld(element))
  return placed.length ? placed : elements
}

const isHeldLine = ({ kind, fromElementId, toElementId }: DrawingElement): boolean =>
  kind === 'connector' && (fromElementId ?? toElementId) !== undefined

/**
 * Within the bounds of the selection. One element, or two to distribute, stay where they are, and so do connectors that
 * are glued to shapes.
 */
export function alignElements(elements: readonly DrawingElement[], mode: AlignmentMode): DrawingElement[] {
  const placed = withoutHeldLines(elements, isHeldLine)
  if (placed.length < elements.length) {
    const moved = new Map(alignElements(placed, mode).map((element, index) => [placed[index]!, element]))
    return elements.map((element) => moved.get(element) ?? { ...element })
  }
  const all = selectionBounds(elements)
  if (!all) return []
  if (mode === 'distributeHorizontal') return distribute(elements, 'x', 'width')
  if (mode === 'distributeVertical') return distribute(elements, 'y', 'height')
  return elements.map((element) => {
    const box = elementBounds(element)
    const across = all.width - box.width
    const down = all.height - box.height
    const x = { left: 0, center: across / 2, right: across }[mode as string]
    const y = { top: 0, middle: down / 2, bottom: down }[mode as string]
    return translate(element, x === undefined ? 0 : all.x + x - box.x, y === undefined ? 0 : all.y + y - box.y)
  })
}

function distribute(elements: readonly DrawingElement[], start: 'x' | 'y', size: 'width' | 'height') {
  if (elements.length < 3) return elements.map((element) => ({ ...element }))
  const all = selectionBounds(elements)!
  const boxes = elements.map((element) => ({ element, box: elementBounds(element) }))
  const filled = boxes.reduce((sum, { box }) => sum + box[size], 0)
  const gap = (all[size] - filled) / (elements.length - 1)
  const places = new Map<DrawingElement, number>()
  let place = all[start]
  for (const { element, box } of boxes.toSorted((a, b) => a.box[start] - b.box[start])) {
    places.set(element, place - box[start])
    place += box[size] + gap
  }
  return elements.map((element) => {
    const offset = places.get(element)!
    return start === 'x' ? translate(element, offset, 0) : translate(element, 0, offset)
  })
}

/** Clockwise on the page. */
export function rotatePoint(point: Point, centre: Point, degrees: number): Point {
  const angle = (degrees * Math.PI) / 180
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  const [dx, dy] = [point.x - centre.x, point.y - centre.y]
  return { x: centre.x + dx * cos - dy * sin, y: centre.y + dx * sin + dy * cos }
}

/** Shapes turn with the selection; of connectors the ends do. */
export function rotateElements(elements: readonly DrawingElement[], centre: Point, degrees: number): DrawingElement[] {
  return elements.map((element) => {
    const { x, y, width, height } = element
    if (element.kind === 'connector') {
      const start = rotatePoint({ x, y }, centre, degrees)
      const end = rotatePoint({ x: x + width, y: y + height }, centre, degrees)
      return { ...element, ...start, width: end.x - start.x, height: end.y - start.y }
    }
    const middle = rotatePoint({ x: x + width / 2, y: y + height / 2 }, centre, degrees)
    const rotation = ((((element.rotation ?? 0) + degrees) % 360) + 360) % 360
    return { ...element, x: middle.x - width / 2, y: middle.y - height / 2, rotation }
  })
}

/** The new box with the old one's proportions; what lies opposite the handle stays. */
export function resizeKeepingAspect(before: Box, after: Box, direction: HandleDirection): Box {
  const across = after.width / Math.max(1, before.width)
  const down = after.height / Math.max(1, before.height)
  const [west, east, north, south] = ['w', 'e', 'n', 's'].map((side) => direction.includes(side))
  const isCorner = (west || east) && (north || south)
  const wanted = isCorner ? (Math.abs(across - 1) >= Math.abs(down - 1) ? across : down) : west || east ? across : down
  const factor = Math.max(wanted, 1 / Math.max(before.width, before.height, 1))
  const width = Math.max(1, before.width * factor)
  const height = Math.max(1, before.height * factor)
  return {
    x: west ? before.x + before.width - width : east ? before.x : before.x + (before.width - width) / 2,
    y: north ? before.y + before.height - height : south ? before.y : before.y + (before.height - height) / 2,
    width,
    height,
  }
}

/** The elements of one box as they lie in another. */
export function scaleElements(elements: readonly DrawingElement[], before: Box, after: Box): DrawingElement[] {
  const across = before.width ? after.width / before.width : 1
  const down = before.height ? after.height / before.height : 1
  const place = ({ x, y }: Point): Point => ({
    x: after.x + (x - before.x) * across,
    y: after.y + (y - before.y) * down,
  })
  return elements.map((element) => ({
    ...element,
    ...place(element),
    width: element.width * across,
    height: element.height * down,
    ...(element.routePoints && { routePoints: element.routePoints.map(place) }),
  }))
}
