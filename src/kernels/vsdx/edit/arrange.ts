/*
 * Moves, spaces, turns, mirrors and restacks elements of a page draft. Aligning and spacing work
 * on units, a unit being a single element or the members of one group: offsets come from the
 * units' bounds and go through one helper that also moves what stands on a shifted container.
 * Turning and mirroring take the centre of the bounds that all named elements share. Restacking
 * leaves positions alone and numbers the stack anew.
 */
import { withoutHeldLines } from '@/graphics/shapes'
import {
  boxOf,
  isContainer,
  isFloor,
  isTouching,
  standingOn,
  type VsdxActionOf,
  type VsdxArrangement,
  type VsdxAxis,
  type VsdxElement,
  rotationAbout,
  shiftElement,
} from '@/diagram/model'
import type { PageDraft } from './draft'
import { commonBounds, flipElement, turnElement } from './element-geometry'

/** What has a place of its own: connectors follow the shapes that they are glued to. */
const placedOf = (page: PageDraft, elementIds: readonly string[]) =>
  withoutHeldLines(
    page.named(elementIds),
    (element) => element.kind === 'connector' && (element.fromShapeId ?? element.toShapeId) !== undefined,
  )

/**
 * Distances to move by, not a target. A shift of 0, 0 still counts, since it marks the element as
 * having a shift of its own.
 */
type Shift = readonly [element: VsdxElement, dx: number, dy: number]

/** Lanes, containers and lists take along what stands on them. */
function shiftAll(page: PageDraft, shifts: readonly Shift[]): void {
  const named = new Set(shifts.map(([element]) => element))
  // All contents are gathered from this list before the first `page.set`, so they are told from
  // where things stood before the move.
  const elements = [...page.elements]
  const moves = new Map<VsdxElement, Shift>()
  for (const [element, dx, dy] of shifts) {
    const contents = isContainer(element) ? standingOn(elements, [element]) : []
    // Contents with a shift of their own aren't carried as well. What stands on two shifted
    // containers is moved once, by the later shift: 10 and then 20 gives 20, not 30.
    for (const one of contents) if (!named.has(one)) moves.set(one, [one, dx, dy])
  }
  for (const [element, dx, dy] of [...moves.values(), ...shifts]) page.set(shiftElement(element, dx, dy))
}

/** What keeps its shape while others come into line with it: single elements, and groups among them. */
function unitsOf(elements: readonly VsdxElement[]): (readonly VsdxElement[])[] {
  // Two members of one group and a single element make two units. The two members alone would make
  // one, with nothing to line up against, so they are split below.
  const units = new Map<string, VsdxElement[]>()
  for (const element of elements) {
    const key = element.groupId ?? element.id
    units.set(key, [...(units.get(key) ?? []), element])
  }
  // The members of one group come into line with one another.
  return units.size > 1 ? [...units.values()] : elements.map((element) => [element])
}

/** The others come into line with the element that is named first, which stays. */
export function alignElements(page: PageDraft, { elementIds, alignment }: VsdxActionOf<'elements.align'>): void {
  if (alignment === 'distributeHorizontal') return spaceElements(page, elementIds, 'horizontal')
  if (alignment === 'distributeVertical') return spaceElements(page, elementIds, 'vertical')
  const units = unitsOf(placedOf(page, elementIds))
  const order = new Map(elementIds.map((id, index) => [id, index]))
  // A group ranks by its earliest named member: with b, a, c named and a and c grouped, b has
  // place 0 and the group 1, so b stays.
  const placeOf = (unit: readonly VsdxElement[]) => Math.min(...unit.map(({ id }) => order.get(id)!))
  const [first, ...others] = units.toSorted((a, b) => placeOf(a) - placeOf(b))
  if (!first || !others.length) return
  const to = commonBounds(first)
  const shifts = others.flatMap((unit) => {
    const own = commonBounds(unit)
    // For `center`, a target from 0 to 100 and a unit from 20 to 60 give (0 + 100 - 20 - 60) / 2 =
    // 10, which puts the unit at 30 to 70.
    const offsets: Record<typeof alignment, readonly [number, number]> = {
      left: [to.left - own.left, 0],
      center: [(to.left + to.right - own.left - own.right) / 2, 0],
      right: [to.right - own.right, 0],
      top: [0, to.top - own.top],
      middle: [0, (to.top + to.bottom - own.top - own.bottom) / 2],
      bottom: [0, to.bottom - own.bottom],
    }
    return unit.map((element): Shift => [element, ...offsets[alignment]])
  })
  // The first unit is passed with zero shifts so that it stays even when it stands on a container
  // that moves.
  shiftAll(page, [...first.map((element): Shift => [element, 0, 0]), ...shifts])
}

/** Equal gaps between the outermost two, or the given one from the first on. */
export function spaceElements(page: PageDraft, elementIds: readonly string[], axis: VsdxAxis, spacing?: number): void {
  const [low, high] = axis === 'horizontal' ? (['left', 'right'] as const) : (['top', 'bottom'] as const)
  const placed = unitsOf(placedOf(page, elementIds)).map((unit) => ({ unit, bounds: commonBounds(unit) }))
  placed.sort((a, b) => a.bounds[low] - b.bounds[low])
  // Without a given spacing the outermost two stay, so a third is needed between them. This also
  // keeps the division below from dividing by zero.
  if (placed.length < (spacing === undefined ? 3 : 2)) return
  const [first, last] = [placed[0]!.bounds, placed.at(-1)!.bounds]
  const taken = placed.reduce((sum, { bounds }) => sum + bounds[high] - bounds[low], 0)
  // Units at 0 to 10, 20 to 30 and 90 to 100 take 30, so the gap is (100 - 0 - 30) / 2 = 35 and
  // they start at 0, 45 and 90. Overlapping units can make it negative.
  const gap = spacing ?? (last[high] - first[low] - taken) / (placed.length - 1)
  let place = first[low]
  const shifts = placed.flatMap(({ unit, bounds }) => {
    const offset = place - bounds[low]
    place += bounds[high] - bounds[low] + gap
    return unit.map((element): Shift => (axis === 'horizontal' ? [element, offset, 0] : [element, 0, offset]))
  })
  shiftAll(page, shifts)
}

export function rotateElements(page: PageDraft, { elementIds, degrees }: VsdxActionOf<'elements.rotate'>): void {
  const elements = page.named(elementIds)
  if (!elements.length || !degrees) return
  const common = commonBounds(elements)
  // One matrix serves all elements, so they turn as a whole and not each about its own centre.
  const matrix = rotationAbout(degrees, (common.left + common.right) / 2, (common.top + common.bottom) / 2)
  for (const element of elements) page.set(turnElement(element, degrees, matrix))
}

export function flipElements(page: PageDraft, { elementIds, axis }: VsdxActionOf<'elements.flip'>): void {
  const elements = page.named(elementIds)
  if (!elements.length) return
  const common = commonBounds(elements)
  // A horizontal flip needs an x coordinate to mirror about, a vertical one a y coordinate.
  const about = axis === 'horizontal' ? (common.left + common.right) / 2 : (common.top + common.bottom) / 2
  for (const element of elements) page.set(flipElement(element, axis, about))
}

export function arrangeElements(page: PageDraft, elementIds: readonly string[], mode: VsdxArrangement): void {
  page.named(elementIds)
  const ids = new Set(elementIds)
  // Back to front: the last one is drawn on top.
  const order = page.elements.toSorted((a, b) => a.zIndex - b.zIndex)
  const named = order.filter(({ id }) => ids.has(id))
  const others = order.filter(({ id }) => !ids.has(id))
  /** Lanes and frames on which the element lies: it would vanish behind them. */
  const liesOn = (element: VsdxElement, other: VsdxElement) =>
    isFloor(other) && !isFloor(element) && other.zIndex < element.zIndex && isTouching(boxOf(element), boxOf(other))
  let next = order
  if (mode === 'bringToFront') next = [...others, ...named]
  else if (mode === 'sendToBack') {
    const [floors, rest] = [named.filter(isFloor), named.filter((one) => !isFloor(one))]
    // The rest goes right above the highest floor that any of it lies on. With others A, lane, B
    // and an element on the lane, `ground` is 2 and the result is A, lane, element, B. With no
    // such floor it is 0, the very back.
    const ground = others.findLastIndex((other) => rest.some((one) => liesOn(one, other))) + 1
    next = [...floors, ...others.slice(0, ground), ...rest, ...others.slice(ground)]
  } else {
    // Each passes the next one that isn't named.
    const way = mode === 'bringForward' ? order.toReversed() : [...order]
    // A swapped element lands behind the scan and moves one place at most. Bringing a and b
    // forward in a, b, c scans c, b, a, gets b, a, c and ends as c, a, b, so neighbours keep their
    // order.
    for (let i = 1; i < way.length; i++) {
      const [passed, element] = [way[i - 1]!, way[i]!]
      const isStuck = mode === 'sendBackward' && liesOn(element, passed)
      if (ids.has(element.id) && !ids.has(passed.id) && !isStuck) [way[i - 1], way[i]] = [element, passed]
    }
    next = mode === 'bringForward' ? way.toReversed() : way
  }
  // Indexes become 0, 1, 2 and so on without gaps; elements that already have the right one stay
  // the same objects.
  page.reorder(next.map((element, zIndex) => (element.zIndex === zIndex ? element : { ...element, zIndex })))
}
