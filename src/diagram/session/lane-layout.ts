import { containerOf, isContainer, isList, parsePathData, type VsdxElement, type VsdxPage } from '../model'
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
  const { along, across, length, depth } = used[0]!.width >= used[0]!.height ? ACROSS_PAGE : DOWN_PAGE

  // A step stands behind those that lead to it, or beside one of another lane.
  const order = inReadingOrder(steps, leads)
  const places = new Map<VsdxElement, number>()
  const taken = new Map(used.map((lane) => [lane, new Set<number>()]))
  for (const step of order) {
    const lane = lanes.get(step)!
    const earliest = leads.flatMap(({ from, to }) => {
      const place = to === step ? places.get(from) : undefined
      return place === undefined ? [] : place + (lanes.get(from) === lane ? 1 : 0)
    })
    let place = Math.max(0, ...earliest)
    while (taken.get(lane)!.has(place)) place++
    taken.get(lane)!.add(place)
    places.set(step, place)
  }

  const sizes: number[] = []
  for (const [step, place] of places) sizes[place] = Math.max(sizes[place] ?? 0, step[length])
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

  const missing = offsets.at(-1)! + sizes.at(-1)! + EDGE - Math.min(...used.map((lane) => lane[along] + lane[length]))
  if (missing <= 0) return moved
  // Lanes that lie side by side are as long as each other, and so is what is around them.
  const isLonger = (element: VsdxElement) =>
    isLane(element) && used.some((lane) => Math.abs(element[along] + element[length] - lane[along] - lane[length]) < 30)
  const longer = page.elements.filter(isLonger).map((lane) => ({ ...lane, [length]: lane[length] + missing }))
  return [...longer, ...moved]
}
