import {
  boxOf,
  containerOf,
  isContainer,
  isDivider,
  isList,
  isTouching,
  parsePathData,
  type VsdxElement,
  type VsdxPage,
} from '../model'
import { inTopologicalOrder, type Lead } from './layered-places'

/** Steps that stand on lanes are laid out along them: each stays on its own. */

interface Axis {
  readonly along: 'x' | 'y'
  readonly across: 'x' | 'y'
  readonly length: 'width' | 'height'
  readonly depth: 'width' | 'height'
}
const ACROSS_PAGE: Axis = { along: 'x', across: 'y', length: 'width', depth: 'height' }
const DOWN_PAGE: Axis = { along: 'y', across: 'x', length: 'height', depth: 'width' }

/** The band with the lane's name, and the room behind it. */
const BAND = 64
const GAP = 48
const EDGE = 24

const isLane = (element: VsdxElement): boolean => isContainer(element) && !isList(element)

/** How much of a lane lies before the line that divides its name from the steps: it stretches with the lane. */
function bandShare(lane: VsdxElement, along: Axis['along']): number {
  if (lane.kind !== 'shape' || !lane.geometry) return 0
  const { width, height, minX = 0, minY = 0, paths } = lane.geometry
  const [from, size, odd] = along === 'x' ? [minX, width, 0] : [minY, height, 1]
  const places = paths.flatMap(({ d }) =>
    parsePathData(d).flatMap(({ points }) =>
      points.filter((_, i) => i % 2 === odd).map((place) => (place - from) / size),
    ),
  )
  return Math.max(0, ...places.filter((place) => place < 0.25))
}

/** The lane of each element; nothing unless all of them stand on one. */
function lanesOf(page: VsdxPage, elements: readonly VsdxElement[]): ReadonlyMap<VsdxElement, VsdxElement> | undefined {
  const lanes = new Map<VsdxElement, VsdxElement>()
  for (const element of elements) {
    const lane = containerOf(page.elements, element)
    if (lane && isLane(lane)) lanes.set(element, lane)
  }
  return lanes.size === elements.length && lanes.size > 0 ? lanes : undefined
}

/**
 * The lines between phases that go through the lanes, in order. None when others than these steps are joined there: they
 * would lose their phase.
 */
function phaseLines(
  { elements }: VsdxPage,
  steps: readonly VsdxElement[],
  lanes: readonly VsdxElement[],
  { along, length, depth }: Axis,
): readonly VsdxElement[] {
  const numbers = new Set(elements.flatMap((one) => (one.kind === 'connector' ? [one.fromShapeId, one.toShapeId] : [])))
  const known = new Set(steps)
  const isOnLane = (one: VsdxElement) => lanes.some((lane) => isTouching(boxOf(one), boxOf(lane)))
  const isLeft = (one: VsdxElement) => one.kind !== 'connector' && numbers.has(one.sourceShapeId) && !known.has(one)
  if (elements.some((one) => isLeft(one) && isOnLane(one))) return []
  const deepest = Math.min(...lanes.map((lane) => lane[depth]))
  return elements
    .filter((one) => isDivider(one) && !one.hidden && !one.locked && one[length] < one[depth])
    .filter((one) => one[depth] >= deepest && isOnLane(one))
    .toSorted((a, b) => a[along] - b[along])
}

/** Each step behind those that lead to it, and otherwise as they come. */
function inReadingOrder(steps: readonly VsdxElement[], leads: readonly Lead[]): readonly VsdxElement[] {
  const rank = new Map(inTopologicalOrder(steps, leads).map((step, index) => [step, index]))
  const forward = leads.filter(({ from, to }) => rank.get(from)! < rank.get(to)!)
  const waiting = new Set(steps)
  const order: VsdxElement[] = []
  while (waiting.size) {
    const led = new Set(forward.flatMap(({ from, to }) => (waiting.has(from) ? [to] : [])))
    const next = Array.from(waiting).find((step) => !led.has(step))!
    waiting.delete(next)
    order.push(next)
  }
  return order
}

/**
 * The elements in their new places, and lanes that had to become longer for them. `steps` come in the order of the
 * flow. Nothing when they don't stand on lanes.
 */
export function laidOutInLanes(
  page: VsdxPage,
  steps: readonly VsdxElement[],
  leads: readonly Lead[],
): readonly VsdxElement[] | undefined {
  const lanes = lanesOf(page, steps)
  if (!lanes) return undefined
  const used = [...new Set(lanes.values())]
  const axis = used[0]!.width >= used[0]!.height ? ACROSS_PAGE : DOWN_PAGE
  const { along, across, length, depth } = axis
  const middleOf = (one: VsdxElement) => one[along] + one[length] / 2
  const lines = phaseLines(page, steps, used, axis)
  const phaseOf = (step: VsdxElement) => lines.filter((line) => middleOf(line) < middleOf(step)).length

  // A step stands behind those that lead to it, or beside one of another lane, and never before an earlier phase.
  const order = inReadingOrder(steps, leads)
  const places = new Map<VsdxElement, number>()
  const taken = new Map(used.map((lane) => [lane, new Set<number>()]))
  const sizes: number[] = []
  /** The first place of each phase. */
  const starts: number[] = []
  for (let phase = 0; phase <= lines.length; phase++) {
    const start = sizes.length
    starts.push(start)
    for (const step of order) {
      if (phaseOf(step) !== phase) continue
      const lane = lanes.get(step)!
      const earliest = leads.flatMap(({ from, to }) => {
        const place = to === step ? places.get(from) : undefined
        return place === undefined ? [] : place + (lanes.get(from) === lane ? 1 : 0)
      })
      let place = Math.max(start, ...earliest)
      while (taken.get(lane)!.has(place)) place++
      taken.get(lane)!.add(place)
      places.set(step, place)
      while (sizes.length <= place) sizes.push(0)
      sizes[place] = Math.max(sizes[place]!, step[length])
    }
    // An empty one keeps some room.
    if (sizes.length === start) sizes.push(GAP)
  }

  const room = sizes.reduce((sum, size) => sum + size + GAP, EDGE + EDGE - GAP)
  const share = Math.max(...used.map((lane) => bandShare(lane, along)))
  const band = share * Math.max(...used.map((lane) => lane[length]), room / (1 - share)) + EDGE
  const start = Math.max(...used.map((lane) => lane[along])) + Math.max(BAND, band)
  const offsets = sizes.map((_, place) => sizes.slice(0, place).reduce((sum, size) => sum + size + GAP, start))
  const moved = steps.map((step): VsdxElement => {
    const [place, lane] = [places.get(step)!, lanes.get(step)!]
    return {
      ...step,
      [along]: offsets[place]! + (sizes[place]! - step[length]) / 2,
      [across]: lane[across] + (lane[depth] - step[depth]) / 2,
    }
  })
  moved.push(
    ...lines.map((line, phase) => ({ ...line, [along]: offsets[starts[phase + 1]!]! - (GAP + line[length]) / 2 })),
  )

  const missing = offsets.at(-1)! + sizes.at(-1)! + EDGE - Math.min(...used.map((lane) => lane[along] + lane[length]))
  if (missing <= 0) return moved
  // Lanes that lie side by side are as long as each other, and so is what is around them.
  const isLonger = (element: VsdxElement) =>
    isLane(element) && used.some((lane) => Math.abs(element[along] + element[length] - lane[along] - lane[length]) < 30)
  const longer = page.elements.filter(isLonger).map((lane) => ({ ...lane, [length]: lane[length] + missing }))
  return [...longer, ...moved]
}
