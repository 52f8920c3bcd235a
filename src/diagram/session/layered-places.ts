import type { Point, VsdxElement } from '../model'

/** A shape, or the place where a long connector passes by the shapes of a layer. */
interface Node {
  readonly width: number
  readonly element?: VsdxElement
  readonly above: Node[]
  readonly below: Node[]
  /** Of its middle. */
  x: number
}

export interface Lead {
  readonly from: VsdxElement
  readonly to: VsdxElement
  /** The connector's. */
  readonly id: string
}

/** How a connector goes that wouldn't find its way past the shapes between its ends. */
export interface Way {
  /** From 0 for the top, clockwise. */
  readonly fromConnectionSite: number
  readonly toConnectionSite: number
  /** From the start to the end, where the line has to bend. */
  readonly points?: readonly Point[]
}

interface LayeredPlaces {
  /** Upper left corners. */
  readonly places: ReadonlyMap<VsdxElement, Point>
  /** By the connector's id. */
  readonly ways: ReadonlyMap<string, Way>
}

const GAP = 48
const gapOf = (size: number) => Math.max(GAP, 0.55 * size)
const PASSAGE = 24
/** Long connectors run straight, and shapes make way. */
const PASSAGE_PULL = 1e6
const SWEEPS = 6
/** A way so much longer is better than one with a shape in it. */
const BLOCKED = 1e4

/**
 * Places for shapes that lead to each other: each below all that lead to it, and near the middle of them. `elements`
 * come in the order of the flow; leads against it close a circle and count for nothing. Those that lead nowhere stand
 * in rows below. The upper left corner of the whole is at 0, 0.
 */
export function layeredPlaces(elements: readonly VsdxElement[], leads: readonly Lead[]): LayeredPlaces {
  const order = inTopologicalOrder(elements, leads)
  const rank = new Map(order.map((element, index) => [element, index]))
  const forward = leads.filter(({ from, to }) => rank.get(from)! < rank.get(to)!)
  const linked = new Set(forward.flatMap(({ from, to }) => [from, to]))
  const layerOf = new Map(order.map((element) => [element, 0]))
  for (const element of order) {
    for (const { from, to } of forward) {
      if (from === element) layerOf.set(to, Math.max(layerOf.get(to)!, layerOf.get(from)! + 1))
    }
  }
  const layers: Node[][] = []
  const add = (layer: number, element?: VsdxElement): Node => {
    const node = { element, width: element?.width ?? PASSAGE, above: [], below: [], x: 0 }
    ;(layers[layer] ??= []).push(node)
    return node
  }
  const last = linked.size > 0 ? Math.max(...layerOf.values()) + 1 : 0
  const alone = elements.filter((element) => !linked.has(element))
  const perRow = Math.max(3, Math.ceil(Math.sqrt(elements.length)))
  for (const [index, element] of alone.entries()) layerOf.set(element, last + Math.floor(index / perRow))
  const nodes = new Map(elements.map((element) => [element, add(layerOf.get(element)!, element)]))
  const chains = new Map<string, readonly Node[]>()
  for (const { id, from, to } of forward) {
    let node = nodes.get(from)!
    const chain = [node]
    for (let layer = layerOf.get(from)! + 1; layer <= layerOf.get(to)!; layer++) {
      const next = layer === layerOf.get(to) ? nodes.get(to)! : add(layer)
      node.below.push(next)
      next.above.push(node)
      node = next
      chain.push(node)
    }
    chains.set(id, chain)
  }
  arrange(layers)

  const left = Math.min(...elements.map((element) => nodes.get(element)!.x - element.width / 2))
  const places = new Map<VsdxElement, Point>()
  /** Half-way to the next layer. */
  const between: number[] = []
  let top = 0
  for (const layer of layers) {
    const shapes = layer.filter(({ element }) => element)
    const height = Math.max(0, ...shapes.map(({ element }) => element!.height))
    for (const { element, x } of shapes) {
      places.set(element!, { x: x - element!.width / 2 - left, y: top + (height - element!.height) / 2 })
    }
    between.push(top + height + gapOf(height) / 2)
    top += height + gapOf(height)
  }
  const ways = new Map<string, Way>()
  const endOf = (element: VsdxElement, height: number): Point => {
    const { x, y } = places.get(element)!
    return { x: x + element.width / 2, y: y + height }
  }
  /** Where ways back run. */
  const taken = new Map<VsdxElement, Set<number>>()
  for (const { id, from, to } of leads) {
    if (chains.has(id)) continue
    // Up again, beside the others.
    const [upper, lower] = [layerOf.get(to)!, layerOf.get(from)!]
    const site = sideOfWayBack(nodes.get(from)!, nodes.get(to)!, layers.slice(upper, lower + 1))
    ways.set(id, { fromConnectionSite: site, toConnectionSite: site })
    for (const end of [from, to]) taken.set(end, (taken.get(end) ?? new Set()).add(site))
  }
  for (const { id, from, to } of leads) {
    const chain = chains.get(id)
    if (!chain) continue
    if (chain.length === 2) {
      const aside = nodes.get(to)!.x - nodes.get(from)!.x
      const isTaken = Math.abs(aside) > 1 && taken.get(from)?.has(aside > 0 ? 1 : 3)
      if (isTaken) ways.set(id, { fromConnectionSite: 2, toConnectionSite: 0 })
    } else {
      const bends = chain.slice(1).flatMap(({ x }, index) => {
        const before = chain[index]!.x
        const y = between[layerOf.get(from)! + index]!
        return Math.abs(x - before) < 1 ? [] : [before, x].map((one) => ({ x: one - left, y }))
      })
      ways.set(id, {
        fromConnectionSite: 2,
        toConnectionSite: 0,
        ...(bends.length > 0 && { points: [endOf(from, from.height), ...bends, endOf(to, 0)] }),
      })
    }
  }
  return { places, ways }
}

/** The side, 1 right or 3 left, where fewer shapes stand beside the ends, and from where it is less far around the others. */
function sideOfWayBack(from: Node, to: Node, layers: readonly (readonly Node[])[]): number {
  const rows = layers.map((layer) => layer.filter(({ element }) => element))
  const [right, left] = [1, -1].map((side) => {
    const edgeOf = ({ x, width }: Node) => side * x + width / 2
    const farthest = Math.max(...rows.flat().map(edgeOf))
    const effort = (end: Node) => {
      const beside = rows.find((row) => row.includes(end))!.filter((node) => edgeOf(node) > edgeOf(end))
      return beside.length * BLOCKED + farthest - edgeOf(end)
    }
    return effort(from) + effort(to)
  })
  return left! < right! - 1 ? 3 : 1
}

/** Elements that lead to one another, by whatever way; those that lead nowhere are the last part. */
function partsOf(elements: readonly VsdxElement[], leads: readonly Lead[]): readonly (readonly VsdxElement[])[] {
  const partners = new Map<VsdxElement, VsdxElement[]>()
  for (const { from, to } of leads) {
    partners.set(from, [...(partners.get(from) ?? []), to])
    partners.set(to, [...(partners.get(to) ?? []), from])
  }
  const found = new Set<VsdxElement>()
  const parts = elements.flatMap((start) => {
    if (found.has(start) || !partners.has(start)) return []
    const part = new Set([start])
    for (const element of part) for (const other of partners.get(element)!) part.add(other)
    for (const element of part) found.add(element)
    return [elements.filter((element) => part.has(element))]
  })
  const alone = elements.filter((element) => !found.has(element))
  return alone.length > 0 ? [...parts, alone] : parts
}

/** The same, but parts that have nothing to do with each other stand in rows of this width where side by side they don't fit. */
export function layeredPlacesWithin(
  width: number,
  elements: readonly VsdxElement[],
  leads: readonly Lead[],
): LayeredPlaces {
  const whole = layeredPlaces(elements, leads)
  const rightOf = ({ places }: LayeredPlaces) => Math.max(...[...places].map(([one, { x }]) => x + one.width))
  const parts = partsOf(elements, leads)
  if (parts.length < 2 || rightOf(whole) <= width) return whole
  const places = new Map<VsdxElement, Point>()
  const ways = new Map<string, Way>()
  let [left, top, bottom] = [0, 0, 0]
  for (const part of parts) {
    const own = layeredPlaces(
      part,
      leads.filter(({ from }) => part.includes(from)),
    )
    const right = rightOf(own)
    if (left > 0 && left + right > width) [left, top] = [0, bottom + 2 * GAP]
    const [x, y] = [left, top]
    const moved = (point: Point): Point => ({ x: x + point.x, y: y + point.y })
    for (const [element, place] of own.places) {
      places.set(element, moved(place))
      bottom = Math.max(bottom, y + place.y + element.height)
    }
    for (const [id, way] of own.ways) ways.set(id, { ...way, ...(way.points && { points: way.points.map(moved) }) })
    left += right + 2 * GAP
  }
  return { places, ways }
}

/** Each element behind those that lead to it. Circles begin with the first of theirs that is given. */
export function inTopologicalOrder(elements: readonly VsdxElement[], leads: readonly Lead[]): readonly VsdxElement[] {
  const done = new Set<VsdxElement>()
  const open = new Set<VsdxElement>()
  const behind: VsdxElement[] = []
  const visit = (element: VsdxElement) => {
    if (done.has(element) || open.has(element)) return
    open.add(element)
    for (const { from, to } of leads) if (from === element) visit(to)
    open.delete(element)
    done.add(element)
    behind.push(element)
  }
  elements.forEach(visit)
  return behind.toReversed()
}

const pullOf = ({ element }: Node) => (element ? 1 : PASSAGE_PULL)

function middleOf(nodes: readonly Node[]): number {
  const pull = nodes.reduce((sum, node) => sum + pullOf(node), 0)
  return nodes.reduce((sum, node) => sum + node.x * pullOf(node), 0) / pull
}

/** Sets the nodes of each layer side by side, in an order that crosses few lines, near those that they belong to. */
function arrange(layers: readonly (Node[] | undefined)[]): void {
  const rows = layers.filter((layer) => layer !== undefined)
  for (const row of rows) {
    for (const node of row) node.x = 0
    spread(row, () => 0)
  }
  for (let sweep = 0; sweep < SWEEPS; sweep++) {
    const isDown = sweep % 2 === 0
    const wanted = (node: Node) => {
      const related = isDown ? node.above : node.below
      // The first and the last stay beside their neighbours, or all would drift to one side.
      return related.length > 0 ? middleOf(related) : node.x
    }
    for (const row of isDown ? rows : rows.toReversed()) {
      const places = new Map(row.map((node) => [node, wanted(node)]))
      row.sort((a, b) => places.get(a)! - places.get(b)!)
      spread(row, (node) => places.get(node)!)
    }
  }
  for (const row of rows) row.forEach((node, place) => straighten(node, [row[place - 1], row[place + 1]]))
}

/** A shape that stands hardly beside the only one that leads to it comes below that, a little nearer to its neighbours. */
function straighten(node: Node, neighbours: readonly (Node | undefined)[]): void {
  const [above, another] = node.above
  if (!node.element || !above || another || Math.abs(above.x - node.x) > GAP / 2) return
  const isApart = neighbours.every((one) => !one || Math.abs(one.x - above.x) >= (one.width + node.width) / 2 + GAP / 2)
  if (isApart) node.x = above.x
}

/** Puts nodes as near as possible to where they want to be, in their order and with room between them. */
function spread(row: readonly Node[], wanted: (node: Node) => number): void {
  const offsets: number[] = []
  for (const [index, { width }] of row.entries()) {
    const before = row[index - 1]
    offsets.push(before ? offsets[index - 1]! + (before.width + width) / 2 + gapOf(Math.min(before.width, width)) : 0)
  }
  // Neighbours that would overlap stand together, around the middle of what they want.
  const groups: { sum: number; pull: number; count: number }[] = []
  for (const [index, node] of row.entries()) {
    const pull = pullOf(node)
    let group = { sum: pull * (wanted(node) - offsets[index]!), pull, count: 1 }
    for (let last = groups.at(-1); last && last.sum / last.pull > group.sum / group.pull; last = groups.at(-1)) {
      group = { sum: last.sum + group.sum, pull: last.pull + group.pull, count: last.count + group.count }
      groups.pop()
    }
    groups.push(group)
  }
  let index = 0
  for (const { sum, pull, count } of groups) {
    for (const end = index + count; index < end; index++) row[index]!.x = sum / pull + offsets[index]!
  }
}
