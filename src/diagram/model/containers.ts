import {
  type Box,
  elementBounds,
  frameOf,
  outerBox,
  parsePathData,
  pathBounds,
  type Point,
  selectionBounds,
} from '@/graphics/shapes'
import type { VsdxElement } from './element'
import { movingElements, withMembers } from './element-sets'
import { mountedIn } from './held-places'

export const boxOf = (element: VsdxElement): Box =>
  element.kind === 'connector' ? elementBounds(element) : outerBox(frameOf(element))

/** The area has to take in the whole of it. */
export const isInside = (box: Box, area: Box): boolean =>
  box.x >= area.x &&
  box.y >= area.y &&
  box.x + box.width <= area.x + area.width &&
  box.y + box.height <= area.y + area.height

/** Whether they share more than an edge. */
export const isTouching = (a: Box, b: Box): boolean =>
  a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height

/** The lanes of the built-in stencil, and those of opened files by their master's name. */
const LANE = /^(crossFunctionalSwimlane|Swimlane\b(?! List)|CFF Container)/

/** A lane among others, not a frame in which others may stand. */
export const isSwimlane = (element: VsdxElement): boolean =>
  element.kind === 'shape' && LANE.test(element.shapeType) && !element.shapeType.startsWith('CFF')

/** Classes with their attributes, legends and the like: one thing with its members, as the file has it. */
export const isList = (element: VsdxElement): boolean => element.kind === 'shape' && element.semanticRole === 'list'

/** Whether other shapes are kept in it and move along: lanes, and what the file calls a container or a list. */
export const isContainer = (element: VsdxElement): boolean =>
  element.kind === 'shape' && (element.semanticRole === 'container' || isList(element) || LANE.test(element.shapeType))

/** Lanes and frames, on which the rest of a page stands. */
export const isFloor = (element: VsdxElement): boolean => isContainer(element) && !isList(element)

/** A straight line, such as the one between two phases of a process, whatever fill it has. */
export function isDivider(element: VsdxElement): boolean {
  const paths = (element.kind === 'shape' && !element.children?.length && element.geometry?.paths) || []
  const isStraight = (d: string) => {
    const bounds = pathBounds(parsePathData(d))
    return bounds !== undefined && Math.min(bounds.right - bounds.left, bounds.bottom - bounds.top) < 0.01
  }
  return paths.length > 0 && paths.every(({ d, noFill }) => noFill && isStraight(d))
}

/** How far up the floor of a page reaches at a place: lanes, frames and what is behind them all. */
function groundAt(elements: readonly VsdxElement[], box: Box): number {
  const isBehind = (one: VsdxElement) => isFloor(one) || (one.kind !== 'connector' && isInside(box, boxOf(one)))
  const near = elements.filter((one) => isTouching(boxOf(one), box))
  const highest = (some: readonly VsdxElement[]) => Math.max(-1, ...some.map((one) => one.zIndex))
  const ground = highest(near.filter(isBehind))
  // Lanes elsewhere may lie above what this one would hide.
  const hidden = near.filter((one) => one.zIndex > ground).map((one) => one.zIndex)
  const limit = Math.min(...hidden)
  return highest(elements.filter((one) => isBehind(one) && one.zIndex < limit))
}

/**
 * The element as it comes onto a page: new lanes, frames and dividers lie on the others and on what is behind them all, but
 * beneath the shapes and lines, which they would hide or run through.
 */
export function beneathShapes<T extends VsdxElement>(elements: readonly VsdxElement[], element: T): T {
  if (!isFloor(element) && !isDivider(element)) return element
  return { ...element, zIndex: groundAt(elements, boxOf(element)) }
}

/**
 * Copies as they come onto a page together. Lanes with shapes of their own lie on those that stand there already, such as
 * their originals; else beneath the lines that run through.
 */
export function copiesBeneathShapes<T extends VsdxElement>(
  elements: readonly VsdxElement[],
  copies: readonly T[],
): readonly T[] {
  if (!isArrangement(copies)) return copies.map((copy) => beneathShapes(elements, copy))
  const isStep = (one: VsdxElement) => one.kind !== 'connector' && !isFloor(one) && !isDivider(one)
  const floors = copies.filter(isFloor).map(boxOf)
  const isCovered = (one: VsdxElement) => {
    const { x, y, width, height } = boxOf(one)
    const middle = { x: x + width / 2, y: y + height / 2, width: 0, height: 0 }
    return floors.some((floor) => isInside(middle, floor) && width * height < floor.width * floor.height)
  }
  const place = selectionBounds(floors)
  // Of a title that lies under the whole page, its members count.
  if (!place || withMembers(elements).some((one) => isStep(one) && isCovered(one))) return copies
  const zIndex = groundAt(elements, place)
  const first = copies.findIndex(isStep)
  // Lines that were drawn upon steps stay there.
  const isLow = (copy: T, index: number) => isFloor(copy) || (index < first && isDivider(copy))
  return copies.map((copy, index) => (isLow(copy, index) ? { ...copy, zIndex } : copy))
}

/** Whether it is a phase of a process as other programs have it: a box across all the lanes. */
export const isPhase = (element: VsdxElement): boolean =>
  element.kind === 'shape' && element.semanticRole === 'container' && element.shapeType.startsWith('Separator')

/** Lanes and phases of other programs have their name in a member. */
function nameBox(element: VsdxElement): Box | undefined {
  if (element.kind !== 'shape' || element.text || !(isSwimlane(element) || isPhase(element))) return undefined
  const name = element.children?.find((member) => member.kind === 'shape' && member.text)
  return name && boxOf(name)
}

/** Where the name of a lane or container stands on the page. */
function titleBox(element: VsdxElement): Box | undefined {
  if (element.kind !== 'shape' || !element.textMargins || isList(element) || !isContainer(element)) return undefined
  const { left = 0, right = 0, top = 0, bottom = 0 } = element.textMargins
  const [width, height] = [element.width - left - right, element.height - top - bottom]
  return outerBox({
    x: element.x + left,
    y: element.y + top,
    width,
    height,
    rotation: element.textRotation ?? 0,
  })
}

/** How deep the band is in which a lane has its name: at its left along `x`, or at its top along `y`. */
export interface LaneBand {
  readonly axis: 'x' | 'y'
  readonly depth: number
}

/** The band of a lane, wherever its name is kept. */
export const laneBand = (element: VsdxElement): LaneBand | undefined =>
  isPhase(element) ? undefined : (bandAt(element, nameBox(element)) ?? ownBand(element))

/** The band of a lane that has its name as its own text. */
export const ownBand = (element: VsdxElement): LaneBand | undefined => bandAt(element, titleBox(element))

function bandAt(element: VsdxElement, title: Box | undefined): LaneBand | undefined {
  if (!title) return undefined
  const { x, y, width, height } = element
  const depths = { x: title.x + title.width - x, y: title.y + title.height - y }
  const isAtLeft = Math.abs(title.x - x) < 2 && title.height > height * 0.9 && depths.x < width / 2
  const isAtTop = Math.abs(title.y - y) < 2 && title.width > width * 0.9 && depths.y < height / 2
  if (isAtLeft === isAtTop) return undefined
  const axis = isAtLeft ? 'x' : 'y'
  return { axis, depth: depths[axis] }
}

/**
 * Whether a point of the page lies on the floor of a lane, where people choose what stands on it: more than `reach` from
 * its edges and not on its title, by which it is moved. Containers without a title in a band of its own have none.
 */
export function isOnLaneFloor(element: VsdxElement, { x, y }: Point, reach: number): boolean {
  const title = element.rotation ? undefined : (nameBox(element) ?? titleBox(element))
  if (!title || title.width * title.height > (element.width * element.height) / 2) return false
  const isAt = (box: Box, by: number) =>
    x >= box.x - by && x <= box.x + box.width + by && y >= box.y - by && y <= box.y + box.height + by
  return isAt(boxOf(element), -reach) && !isAt(title, reach)
}

/** How far a divider may stick out of what it stands on. */
const STICKING_OUT = 8

/**
 * Shapes may stick out a little: their middle decides. Lines to other containers belong to neither, nor do dividers that
 * go through several.
 */
function standsOn(element: VsdxElement, box: Box, area: Box): boolean {
  if (element.kind === 'connector') return isInside(box, area)
  const isAround = (width: number, height: number) =>
    isInside({ x: box.x + (box.width - width) / 2, y: box.y + (box.height - height) / 2, width, height }, area)
  const inner = (length: number) => Math.max(0, length - 2 * STICKING_OUT)
  return (
    box.width * box.height < area.width * area.height &&
    isAround(0, 0) &&
    (isAround(inner(box.width), inner(box.height)) || !isDivider(element))
  )
}

/**
 * Whether a container may hold an element that lies on it. Phases go through the lanes and hold neither these nor steps.
 * The lists of lanes and of phases, on which these lie in other programs' files, hold nothing else.
 */
function mayHold(container: VsdxElement, element: VsdxElement): boolean {
  if (isPhase(container) || (isPhase(element) && isSwimlane(container))) return false
  if (container.kind !== 'shape' || !isList(container)) return true
  const { shapeType } = container
  if (shapeType.startsWith('Swimlane List')) return isSwimlane(element)
  return !shapeType.startsWith('Phase List') || isPhase(element)
}

type Holders = ReadonlyMap<VsdxElement, VsdxElement>
const known = new WeakMap<readonly VsdxElement[], Holders>()

/**
 * For each element of a page the container that it stands on: the innermost one, and of those that overlap the upper
 * one. What lies beneath a container belongs to it only when it stands on nothing else.
 */
function holdersIn(elements: readonly VsdxElement[]): Holders {
  let holders = known.get(elements)
  if (holders) return holders
  const containers = elements.flatMap((element, place) =>
    isContainer(element) && !element.hidden ? { element, place, box: boxOf(element) } : [],
  )
  const found = new Map<VsdxElement, VsdxElement>()
  for (const [place, element] of containers.length ? elements.entries() : []) {
    const box = boxOf(element)
    const all = containers.filter(
      (one) => one.element !== element && mayHold(one.element, element) && standsOn(element, box, one.box),
    )
    const beneath = all.filter((one) => one.place < place)
    const near = beneath.length ? beneath : all
    const inner = near.filter((one) => !near.some((other) => standsOn(other.element, other.box, one.box)))
    if (inner.length) found.set(element, inner.at(-1)!.element)
  }
  known.set(elements, (holders = found))
  return holders
}

/** The steps in a phase, as other programs name them. */
export const inPhase = (elements: readonly VsdxElement[], phase: VsdxElement): VsdxElement[] =>
  elements.filter((one) => one.kind !== 'connector' && !isContainer(one) && standsOn(one, boxOf(one), boxOf(phase)))

/** What an element of a page stands on. */
export const containerOf = (elements: readonly VsdxElement[], element: VsdxElement): VsdxElement | undefined =>
  holdersIn(elements).get(element)

/** Those of a page's elements that stand on one of the containers, or on another one that does. */
export function standingOn(elements: readonly VsdxElement[], containers: readonly VsdxElement[]): VsdxElement[] {
  const holders = holdersIn(elements)
  const wanted = new Set(containers)
  const isHeld = (element: VsdxElement): boolean => {
    const holder = holders.get(element)
    return holder !== undefined && (wanted.has(holder) || isHeld(holder))
  }
  return elements.filter((element) => !wanted.has(element) && isHeld(element))
}

/**
 * Whether some of the elements stand on others of them. Copied together they keep their order, as do the dividers and
 * empty lanes among them.
 */
const isArrangement = (elements: readonly VsdxElement[]): boolean =>
  elements.some((element) => isContainer(element) && standingOn(elements, [element]).length > 0)

/** What a list consists of, from top to bottom. */
export function membersOfList(elements: readonly VsdxElement[], list: VsdxElement): VsdxElement[] {
  const holders = holdersIn(elements)
  return elements.filter((element) => holders.get(element) === list).sort((a, b) => a.y - b.y || a.x - b.x)
}

/** The list's member with a text at a point of the page, also beside its letters. */
export const rowAt = (elements: readonly VsdxElement[], list: VsdxElement, point: Point): VsdxElement | undefined =>
  membersOfList(elements, list).findLast(
    (member) => member.kind === 'shape' && member.text && isInside({ ...point, width: 0, height: 0 }, boxOf(member)),
  )

/** The chosen elements with the members of lists among them, which are deleted with it; in the page's order. */
export function withListMembers(
  elements: readonly VsdxElement[],
  chosen: readonly VsdxElement[],
): readonly VsdxElement[] {
  if (!chosen.some(isList)) return chosen
  const taken = new Set(chosen)
  // A set also goes through what is added on the way: lists may be members of lists.
  for (const element of taken) {
    if (isList(element)) for (const member of membersOfList(elements, element)) taken.add(member)
  }
  return elements.filter((element) => taken.has(element))
}

/**
 * The chosen elements with what stands on lanes, in containers and racks among them, which is copied with it, and the lines from one
 * to another; in the page's order.
 */
export function withContents(elements: readonly VsdxElement[], chosen: readonly VsdxElement[]): readonly VsdxElement[] {
  const containers = chosen.filter(isContainer)
  const mounted = mountedIn(elements, chosen)
  if (!containers.length && !mounted.length) return chosen
  const standing = [...standingOn(elements, containers).filter(({ hidden }) => !hidden), ...mounted]
  const ids = [...chosen, ...standing].map(({ id }) => id)
  return withListMembers(elements, movingElements({ elements }, ids))
}
