import { isTextBeside, type Point, type VsdxConnector, type VsdxElement, type VsdxPage } from '../model'
import { laidOutInLanes } from './lane-layout'
import { layeredPlacesWithin, type Lead, type Way } from './layered-places'
import type { VsdxLayoutKind, VsdxLayoutProposal } from './layout'

/** Pixels at both sides of the page. */
const EDGE = 20

const ENDS = ['from', 'to'] as const
const endOf = ({ x, y, width, height }: VsdxConnector, end: 'from' | 'to'): Point =>
  end === 'from' ? { x, y } : { x: x + width, y: y + height }

/** Which of the elements a connector leads to which. */
function leadsOf(page: VsdxPage, elements: readonly VsdxElement[]): readonly Lead[] {
  const byNumber = new Map(elements.map((element) => [element.sourceShapeId, element]))
  const lines = new Map(page.elements.flatMap((one) => (one.kind === 'connector' ? [[one.sourceShapeId, one]] : [])))
  /** What holds on to another line belongs to the shape at the nearer end of that. */
  const heldAt = (line: VsdxConnector, end: 'from' | 'to', passed: readonly VsdxConnector[] = []) => {
    const number = line[`${end}ShapeId`] ?? 0
    const other = lines.get(number)
    if (!other || passed.includes(other)) return byNumber.get(number)
    const { x, y } = endOf(line, end)
    const [start, goal] = ENDS.map((one) => Math.hypot(endOf(other, one).x - x, endOf(other, one).y - y))
    return heldAt(other, start! <= goal! ? 'from' : 'to', [...passed, line])
  }
  return page.elements.flatMap((line): Lead[] => {
    if (line.kind !== 'connector') return []
    const [from, to] = [heldAt(line, 'from'), heldAt(line, 'to')]
    return from && to && from !== to ? [{ from, to, id: line.id }] : []
  })
}

/** The elements as people read the flow: from where it begins along its connectors. */
export function flowOrder(page: VsdxPage, elements: readonly VsdxElement[]): readonly VsdxElement[] {
  const followers = new Map<VsdxElement, VsdxElement[]>()
  const led = new Set<VsdxElement>()
  for (const { from, to } of leadsOf(page, elements)) {
    followers.set(from, [...(followers.get(from) ?? []), to])
    led.add(to)
  }
  const ordered = new Set<VsdxElement>()
  const follow = (start: VsdxElement) => {
    const waiting = [start]
    for (let element = waiting.pop(); element; element = waiting.pop()) {
      if (ordered.has(element)) continue
      ordered.add(element)
      waiting.push(...(followers.get(element) ?? []).toReversed())
    }
  }
  // Decisions are higher than the steps beside them.
  const rowOf = ({ y, height }: VsdxElement) => Math.round(y + height / 2)
  const asPlaced = elements.toSorted((a, b) => rowOf(a) - rowOf(b) || a.x - b.x)
  for (const element of asPlaced) if (!led.has(element)) follow(element)
  // What is left runs in circles.
  asPlaced.forEach(follow)
  return [...ordered]
}

/**
 * The proposal as people read a flow: shapes that lead to each other from top to bottom, and all others in the same
 * places but in the order of the flow, in the middle of their places.
 */
export function inFlowOrder(page: VsdxPage, { kind, elements }: VsdxLayoutProposal): readonly VsdxElement[] {
  const moved = elements.filter((element) => element.kind !== 'connector')
  if (moved.length === 0) return elements
  const isGrid = (['flowchart', 'hierarchy'] satisfies VsdxLayoutKind[] as string[]).includes(kind)
  const byId = new Map(page.elements.map((element) => [element.id, element]))
  const order = flowOrder(
    page,
    moved.map(({ id }) => byId.get(id)!),
  )
  const leads = isGrid ? leadsOf(page, order) : []
  const inLanes = isGrid ? laidOutInLanes(page, order, leads) : undefined
  if (inLanes) return [...inLanes, ...elements.filter((element) => element.kind === 'connector')]
  const width = page.width - 2 * EDGE
  if (leads.length > 0) return layered(elements, moved, order, leads, { width, isUpright: kind === 'hierarchy' })
  const middles = inPlaces(moved, order, isGrid)
  return elements.map((element) => {
    const middle = middles.get(element.id)
    return middle ? { ...element, x: middle.x - element.width / 2, y: middle.y - element.height / 2 } : element
  })
}

/** As with people and devices: a line that leaves below would run through the name. */
function isNamedBelow(element: VsdxElement): boolean {
  const { top = 0, bottom = 0 } = (element.kind === 'shape' && element.text && element.textMargins) || {}
  return top > bottom && isTextBeside(element.height, top, bottom)
}

const downwardsFrom = (element: VsdxElement): Partial<Way> => ({
  ...(!isNamedBelow(element) && { fromConnectionSite: 2 }),
  toConnectionSite: 0,
})

interface LayeredLook {
  /** What the page has room for. */
  readonly width: number
  /** All lines leave below, unless a name stands there, and arrive above. */
  readonly isUpright: boolean
}

function layered(
  elements: readonly VsdxElement[],
  moved: readonly VsdxElement[],
  order: readonly VsdxElement[],
  leads: readonly Lead[],
  { width, isUpright }: LayeredLook,
): readonly VsdxElement[] {
  const [left, top] = [Math.min(...moved.map(({ x }) => x)), Math.min(...moved.map(({ y }) => y))]
  const inPage = ({ x, y }: Point): Point => ({ x: left + x, y: top + y })
  const { places, ways } = layeredPlacesWithin(width, order, leads)
  const placeOf = new Map([...places].map(([{ id }, place]) => [id, inPage(place)]))
  return elements.map((element): VsdxElement => {
    if (element.kind !== 'connector') return { ...element, ...placeOf.get(element.id) }
    const lead = isUpright ? leads.find(({ id }) => id === element.id) : undefined
    const { points, ...sites }: Partial<Way> = ways.get(element.id) ?? (lead ? downwardsFrom(lead.from) : {})
    if (!points || element.connectorType !== 'elbow') return { ...element, ...sites }
    const line = points.map(inPage)
    const [start, end] = [line[0]!, line.at(-1)!]
    const size = { width: end.x - start.x, height: end.y - start.y }
    return { ...element, ...sites, ...start, ...size, routePoints: line.slice(1, -1), routeMode: 'manual' }
  })
}

function inPlaces(
  moved: readonly VsdxElement[],
  order: readonly VsdxElement[],
  isGrid: boolean,
): ReadonlyMap<string, Point> {
  const [width, height] = [Math.max(...moved.map((one) => one.width)), Math.max(...moved.map((one) => one.height))]
  const places = moved
    .toSorted((a, b) => a.id.localeCompare(b.id))
    .map((one) => ({
      x: one.x + (isGrid ? width : one.width) / 2,
      y: one.y + (isGrid ? height : one.height) / 2,
    }))
  return new Map(order.map(({ id }, index) => [id, places[index]!]))
}
