import type { Box } from '@/graphics/shapes'
import {
  boxOf,
  connectorMiddle,
  heldMembers,
  isFloor,
  isInside,
  isTouching,
  type Point,
  roundLength,
  type VsdxConnector,
  type VsdxElement,
} from '@/diagram/model'
import { isLabelled, isLevel, isRunThrough, isUpright, labelBox, nameBoxes, placeOf, spanned } from './label-box'
import { cornersOf, isObstacle } from './route'
import { seenBox } from './seen-part'

/** Where the labels of lines can be read: beside shapes, other lines with their arrows, and other labels. */

/** In pixels, how near to one another the places are that are tried along a line. */
const STEP = 8
/** Farther from its line nobody would know whose label it is. */
const FARTHEST = 56
/** How far arrows and bends reach. */
const [ARROW, BEND] = [8, 5]

/**
 * What is worse about a place: hidden words or arrows, a line through the label, or a lane's border or a bend of its own
 * line under it.
 */
const HIDDEN = 3
const STRUCK = 2
const BENT = 1
/** Right above or below a line that crosses its own, or its label, a label seems to be that one's; less so farther away. */
const MISREAD = 0.5
/** What two shapes add at most that a label just touches between them. */
const TOUCHED = 0.01

function arrowsOf({ startArrow, endArrow }: VsdxConnector, corners: readonly Point[]): Box[] {
  const isDrawn = (arrow: typeof endArrow) => arrow !== undefined && arrow !== 'none'
  const ends = [...(isDrawn(startArrow) ? [corners[0]!] : []), ...(isDrawn(endArrow) ? [corners.at(-1)!] : [])]
  return ends.map((end) => spanned(end, end, ARROW))
}

interface Trace {
  readonly corners: readonly Point[]
  readonly arrows: readonly Box[]
  readonly label: Box | undefined
}

const traces = new WeakMap<VsdxConnector, Trace>()

/** What a line covers; nothing where its way isn't known in pieces. */
function traceOf(line: VsdxConnector): Trace {
  let trace = traces.get(line)
  if (!trace) {
    const corners = line.connectorType === 'curved' ? [] : cornersOf(line.path)
    const label = isLabelled(line) ? labelBox(line, placeOf(line)) : undefined
    trace =
      corners.length < 2 ? { corners: [], arrows: [], label } : { corners, arrows: arrowsOf(line, corners), label }
    traces.set(line, trace)
  }
  return trace
}

/** The box around some boxes. */
function around(boxes: readonly Box[]): Box {
  const [left, top] = [Math.min(...boxes.map(({ x }) => x)), Math.min(...boxes.map(({ y }) => y))]
  const right = Math.max(...boxes.map(({ x, width }) => x + width))
  const bottom = Math.max(...boxes.map(({ y, height }) => y + height))
  return { x: left, y: top, width: right - left, height: bottom - top }
}
const wayOf = (corners: readonly Point[]) => corners.map((corner) => spanned(corner, corner))

const covers = new WeakMap<VsdxElement, Box>()

/** Beyond it nothing of the element is in anybody's way. */
function coverOf(element: VsdxElement): Box {
  let cover = covers.get(element)
  if (!cover) {
    if (element.kind === 'connector') {
      const { corners, arrows, label } = traceOf(element)
      cover = around([...wayOf(corners), ...arrows, ...(label ? [label] : [])])
    } else cover = boxOf(element)
    covers.set(element, cover)
  }
  return cover
}

/** The share of the box that lies on the other. */
function overlap(box: Box, other: Box): number {
  const width = Math.min(box.x + box.width, other.x + other.width) - Math.max(box.x, other.x)
  const height = Math.min(box.y + box.height, other.y + other.height) - Math.max(box.y, other.y)
  return (width * height) / (box.width * box.height)
}

const isOnName = (box: Box, element: VsdxElement): boolean => nameBoxes(element).some((name) => isTouching(box, name))

/** The way of an upright line right above and below a label on it; nothing for a label beside it. */
function wayAround(corners: readonly Point[], { x, y }: Point, { height }: Box): Box | undefined {
  const isOn = (end: Point, start: Point) =>
    isUpright(start, end) && isTouching(spanned(start, end, 1), spanned({ x, y }, { x, y }, 1))
  if (!corners.slice(1).some((end, i) => isOn(end, corners[i]!))) return undefined
  const reach = height / 2 + 2 * STEP
  return { x: x - 1, y: y - reach, width: 2, height: 2 * reach }
}

/** How near to a label another line crosses its own, or has its label there: 1 beside it, 0 from where `around` ends. */
function nearness(around: Box, { y, height }: Box, { corners, label }: Trace): number {
  const crossing = corners.slice(1).map((end, i) => [corners[i]!, end] as const)
  const boxes = crossing.filter((piece) => isRunThrough(around, piece)).map(([start, end]) => spanned(start, end))
  if (label && isTouching(around, label)) boxes.push(label)
  const gaps = boxes.map((box) => Math.max(0, box.y - y - height, y - box.y - box.height))
  return gaps.length ? 1 - Math.min(...gaps) / (y - around.y) : 0
}

/** How badly a label would stand in a place; 0 when nothing is in its way. */
function troubleAt(line: VsdxConnector, place: Point, elements: readonly VsdxElement[]): number {
  const box = labelBox(line, place)
  const own = traceOf(line)
  const around = wayAround(own.corners, place, box)
  /** Frames around a shape that the line joins, and what is behind them all. */
  const isBackground = (area: Box) =>
    [own.corners[0]!, own.corners.at(-1)!].some((end) => isInside(spanned(end, end, 1), area))
  let trouble = own.arrows.some((arrow) => isTouching(box, arrow)) ? HIDDEN : 0
  // Over both bends of a short step the line would seem to be two.
  trouble += BENT * own.corners.slice(1, -1).filter((bend) => isTouching(box, spanned(bend, bend, BEND))).length
  // Between two shapes it rather touches both than lies on one.
  let covered = 0
  for (const other of elements) {
    if (other.id === line.id || other.hidden) continue
    if (isOnName(box, other)) trouble += HIDDEN
    if (around && other.kind === 'connector') trouble += MISREAD * nearness(around, box, traceOf(other))
    if (!isTouching(box, coverOf(other))) continue
    if (other.kind !== 'connector') {
      if (isFloor(other) && !isInside(box, coverOf(other))) trouble += BENT
      // In a group on which the line ends, its members may be in the way.
      for (const shape of isBackground(seenBox(other)) ? heldMembers(other) : [other]) {
        const cover = seenBox(shape)
        const isCovered = isTouching(box, cover) && isObstacle(shape) && !isBackground(cover)
        if (isCovered) covered += overlap(box, cover) ** 2
      }
      continue
    }
    const { corners, arrows, label } = traceOf(other)
    if (arrows.some((arrow) => isTouching(box, arrow))) trouble += HIDDEN
    else if (isRunThrough(box, corners)) trouble += STRUCK
    if (label && isTouching(box, label)) trouble += HIDDEN
  }
  return covered ? trouble + HIDDEN + covered : trouble
}

/** Places along the line, at most so far from each other, those next to `from` first. */
function placesAlong(corners: readonly Point[], from: Point, apart: number): Point[] {
  const places = corners.slice(1).flatMap((end, i) => {
    const start = corners[i]!
    const steps = Math.ceil(Math.hypot(end.x - start.x, end.y - start.y) / apart)
    return Array.from({ length: steps }, (_, step) => {
      const share = (step + 0.5) / steps
      return { x: start.x + (end.x - start.x) * share, y: start.y + (end.y - start.y) * share }
    })
  })
  const distance = ({ x, y }: Point) => Math.hypot(x - from.x, y - from.y)
  return places.toSorted((a, b) => distance(a) - distance(b))
}

/** Above and below level pieces of the line, and beside upright ones, with so much room between. */
function placesBeside(line: VsdxConnector, corners: readonly Point[], from: Point, room: number): Point[] {
  return corners.slice(1).flatMap((end, i) => {
    const start = corners[i]!
    const isAcross = isLevel(start, end)
    if (!isAcross && !isUpright(start, end)) return []
    // Beside a short piece there may be enough room in its middle only.
    const middle = { x: (start.x + end.x) / 2, y: (start.y + end.y) / 2 }
    return [...placesAlong([start, end], from, STEP), middle].flatMap((on) => {
      const { width, height } = labelBox(line, on)
      const [dx, dy] = isAcross ? [0, -height / 2 - room] : [width / 2 + room, 0]
      return [
        { x: on.x + dx, y: on.y + dy },
        { x: on.x - dx, y: on.y - dy },
      ]
    })
  })
}

/** Above and below, and on either side. */
const SIDES = [
  [0, -1],
  [0, 1],
  [1, 0],
  [-1, 0],
] as const

/** A label that stood beside its line and got longer grows away from it. */
function withLabelBeside(line: VsdxConnector, before: VsdxConnector): VsdxConnector {
  const { textBox } = line
  const isThere = textBox && textBox.x === before.textBox?.x && textBox.y === before.textBox.y
  if (!isThere || line.path !== before.path || line.text === before.text || !isLabelled(before)) return line
  const { corners } = traceOf(line)
  const old = labelBox(before, textBox)
  if (isRunThrough(old, corners) || !isRunThrough(labelBox(line, textBox), corners)) return line
  for (const [dx, dy] of SIDES) {
    let place: Point = textBox
    // Its lines may break elsewhere there.
    for (let round = 0; round < 3; round++) {
      const { width, height } = labelBox(line, place)
      place = { x: textBox.x + (dx * (width - old.width)) / 2, y: textBox.y + (dy * (height - old.height)) / 2 }
    }
    if (isRunThrough(labelBox(line, place), corners)) continue
    return { ...line, textBox: { ...textBox, x: roundLength(place.x), y: roundLength(place.y) } }
  }
  return line
}

/** The nearest place along the line, or else beside it, where its label stands better than here with this trouble. */
function betterPlace(line: VsdxConnector, place: Point, trouble: number, elements: readonly VsdxElement[]): Point {
  const { corners } = traceOf(line)
  const { width, height } = labelBox(line, place)
  const { x, y, ...way } = around(wayOf(corners))
  const reach = Math.max(width, height)
  const area = { x: x - reach, y: y - reach, width: way.width + 2 * reach, height: way.height + 2 * reach }
  const near = elements.filter((one) => isTouching(area, coverOf(one)) || isOnName(area, one))
  let [best, least] = [place, trouble]
  for (const next of placesAlong(corners, place, STEP)) {
    const there = troubleAt(line, next, near)
    if (there < least) [best, least] = [next, there]
    if (!least) break
  }
  // A gap that has just enough room for the label may lie between these.
  if (least) {
    for (const next of placesAlong(corners, place, STEP / 4)) {
      const there = troubleAt(line, next, near)
      if (there < Math.min(least, BENT)) [best, least] = [next, there]
    }
  }
  const lookBeside = (room: number) => {
    for (const next of placesBeside(line, corners, place, room)) {
      const there = troubleAt(line, next, near)
      if (there < least) [best, least] = [next, there]
    }
  }
  // A word that is longer than its line would hide the arrow.
  if (least >= HIDDEN) lookBeside(ARROW)
  // Where it would still hide the corner of a shape, it goes past that.
  if (least > HIDDEN + TOUCHED)
    for (let room = ARROW + STEP; least >= HIDDEN && room <= FARTHEST; room += STEP) lookBeside(room)
  return best
}

/** A label that found its place by itself looks for one from the middle again where its line gets another form. */
function fromMiddle(
  line: VsdxConnector,
  before: { readonly line: VsdxConnector; readonly elements: readonly VsdxElement[] },
): VsdxConnector {
  const { textBox, text } = before.line
  const [known, corners] = [traceOf(before.line).corners, traceOf(line).corners]
  const isTravelled = ({ x, y }: Point, i: number) =>
    Math.abs(x - known[i]!.x - line.x + before.line.x) < 0.01 &&
    Math.abs(y - known[i]!.y - line.y + before.line.y) < 0.01
  const isAlike = corners.length === known.length && corners.every(isTravelled)
  if (isAlike || !textBox || !line.textBox || line.text !== text || !isLabelled(before.line)) return line
  const middle = connectorMiddle(before.line)
  const old = { ...before.line, textBox: { ...textBox, ...middle } }
  const trouble = troubleAt(old, middle, before.elements)
  const found = trouble ? betterPlace(old, middle, trouble, before.elements) : middle
  if (Math.abs(found.x - textBox.x) > 1 || Math.abs(found.y - textBox.y) > 1) return line
  const { x: _x, y: _y, ...format } = line.textBox
  if (Object.keys(format).length) return { ...line, textBox: { ...format, ...connectorMiddle(line) } }
  const { textBox: _, ...bare } = line
  return bare
}

/**
 * The line with its label in the nearest place along it where it stands better, if a change brought something into its
 * way. `before` is how the line and its page were, `changed` what isn't as it was.
 */
export function withFreeLabel(
  given: VsdxConnector,
  elements: readonly VsdxElement[],
  before: { readonly line: VsdxConnector; readonly elements: readonly VsdxElement[] },
  changed: readonly VsdxElement[],
): VsdxConnector {
  if (!isLabelled(given) || !traceOf(given).corners.length) return given
  const line = withLabelBeside(fromMiddle(given, before), before.line)
  const place = placeOf(line)
  if (line === before.line && !troubleAt(line, place, changed)) return line
  const trouble = troubleAt(line, place, elements)
  if (!trouble) return line
  // In the middle of a line that goes elsewhere it moves in any case.
  const isKept = isLabelled(before.line) && (line.textBox !== undefined || line.path === before.line.path)
  const known = isKept ? troubleAt(before.line, placeOf(before.line), before.elements) : 0
  if (known >= trouble) return line
  const best = betterPlace(line, place, trouble, elements)
  if (best === place) return line
  return { ...line, textBox: { ...line.textBox, x: roundLength(best.x), y: roundLength(best.y) } }
}

/** Whether another line runs through the label. */
export const isStruckThrough = (line: VsdxConnector, elements: readonly VsdxElement[]): boolean =>
  isLabelled(line) &&
  elements.some(
    (one) =>
      one.kind === 'connector' &&
      one.id !== line.id &&
      !one.hidden &&
      isRunThrough(labelBox(line, placeOf(line)), traceOf(one).corners),
  )

/** A new line beneath those whose labels it would strike through, unless it has one of its own. */
export function beneathLabels(line: VsdxConnector, elements: readonly VsdxElement[]): VsdxConnector {
  if (line.text) return line
  const { corners } = traceOf(line)
  const struck = elements.filter(
    (one) =>
      isLabelled(one) &&
      one.id !== line.id &&
      one.zIndex < line.zIndex &&
      isRunThrough(labelBox(one, placeOf(one)), corners),
  )
  return struck.length ? { ...line, zIndex: Math.min(...struck.map(({ zIndex }) => zIndex)) - 0.5 } : line
}
