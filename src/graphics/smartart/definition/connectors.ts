/*
 * Turns the connector items of a diagram into lines with points or into arrow boxes with a
 * rotation. It reads the boxes of the items, so these must have been placed before. Two passes map
 * each data point to the item that stands for it; then each connector finds its two ends through
 * that map or among its neighbours, and `connect` works out the geometry. One-dimensional
 * connectors become arcs, straight lines or lines with right angles, the others a box in the gap
 * between the shapes. A connector whose ends are missing, identical or too close yields nothing.
 */
import type { Box } from '../placement/scene'
import { isRoundShape, reachOf } from './algorithms'
import { allItems, type Item } from './items'

interface Point {
  readonly x: number
  readonly y: number
}

/** A line, or an arrow with a body that stands between two shapes. */
export type Connector = { readonly item: Item } & (
  | { readonly points: readonly Point[]; readonly hasStart: boolean; readonly hasEnd: boolean }
  | { readonly box: Box; readonly preset: string; readonly rotation: number }
)

const middleOf = ({ x, y, width, height }: Box): Point => ({ x: x + width / 2, y: y + height / 2 })
const isDrawn = ({ shape, shown }: Item) => Boolean(shape?.type && !shape.isHidden && shown.length > 0)

/** The items that connectors of a diagram join. */
export function diagramConnectors(root: Item): Connector[] {
  const items = allItems(root)
  // Keys are the point objects themselves, so lookups work by identity and need the same objects
  // that the items hold.
  const shapes = new Map<unknown, Item>()
  for (const item of items) {
    const [point] = item.shown
    if (!isDrawn(item) || item.algorithm.type === 'conn' || !point) continue
    // The first drawn item keeps its point unless a later one is clearly larger: against an area
    // of 100, one of 140 changes nothing and one of 160 takes over.
    const first = shapes.get(point)
    // The text of a node may stand beside its picture: the larger shape is joined.
    if (!first || areaOf(item) > areaOf(first) * 1.5) shapes.set(point, item)
  }
  // A node without a shape of its own is joined at the item that holds its text.
  for (const item of items) {
    const [point] = item.shown
    if (!point || shapes.has(point) || !item.box || item.shape?.isPicture) continue
    // A composite parent for the same point is preferred, since its box spans the whole node and
    // not just the text.
    shapes.set(point, item.parent?.point === point && item.parent.algorithm.type === 'composite' ? item.parent : item)
  }
  const named = (name: string | undefined, from: Item | undefined) =>
    name && from ? allItems(from).find((item) => item.name === name) : undefined
  return items.flatMap((item): Connector[] => {
    if (item.algorithm.type !== 'conn' || !item.shape?.type) return []
    const { srcNode, dstNode } = item.algorithm.parameters
    const { kind, owner } = item.point
    if (!owner) return []
    let [from, to]: (Item | undefined)[] = []
    // A `parTrans` connector runs from the shape of its owner's parent to the shape of its owner.
    // The other kinds join neighbours in the item list instead.
    if (kind === 'parTrans') {
      // What isn't below the item in the middle is joined to it all the same.
      const ring = item.parent?.algorithm
      const hub = ring?.parameters.ctrShpMap === 'fNode' ? item.parent!.children[0] : undefined
      from = shapes.get(owner.parent) ?? hub
      to = shapes.get(owner)
    } else {
      // Empty spacers and other connectors can't be ends. A spacer that has a shape or children
      // still counts.
      const siblings = (item.parent?.children ?? []).filter(({ algorithm, shape, children }) => {
        const isEmpty = algorithm.type === 'sp' && !shape?.type && children.length === 0
        return algorithm.type !== 'conn' && !isEmpty
      })
      const all = item.parent?.children ?? []
      const at = all.indexOf(item)
      const previous = siblings.findLast((one) => all.indexOf(one) < at)
      // After the last sibling the search wraps round to the first one that isn't for the
      // document, which closes a ring: with A, B, C the connector behind C leads to A.
      const next = siblings.find((one) => all.indexOf(one) > at) ?? siblings.find((one) => one.point.kind !== 'doc')
      from = named(srcNode, previous) ?? shapeOf(previous) ?? shapes.get(owner)
      to = named(dstNode, next) ?? shapeOf(next)
    }
    // With a single sibling the wrap leads back to where it started, so equal ends are dropped
    // here.
    if (!from?.box || !to?.box || from === to) return []
    const helpers = kind === 'parTrans' && owner.kind !== 'asst' ? (owner.parent?.children ?? []) : []
    const bottoms = helpers.flatMap((one) => (one.kind === 'asst' ? (shapes.get(one)?.box ?? []) : []))
    // Only assistants that end above the target count. One that stands beside or below it would
    // push the bend past the target's top.
    const above = bottoms.map(({ y, height }) => y + height).filter((bottom) => bottom <= to.box!.y)
    const lowest = Math.max(from.box.y + from.box.height, ...above)
    const made = connect(item, from, to, root, lowest)
    return made ? [made] : []
  })
}

const areaOf = ({ box }: Item) => (box ? box.width * box.height : 0)

/** What of a sibling is joined: itself, or the largest shape in it. */
function shapeOf(item: Item | undefined): Item | undefined {
  // An undrawn item without any drawn shape inside is returned itself, so its box can still serve
  // as an end.
  if (!item || isDrawn(item)) return item
  const drawn = allItems(item).filter(isDrawn)
  return drawn.toSorted((a, b) => areaOf(b) - areaOf(a))[0] ?? item
}

type Side = 't' | 'b' | 'l' | 'r' | 'bL' | 'bR' | 'auto'

const sideOf = (place: string | undefined): Side =>
  place === 'tCtr'
    ? 't'
    : place === 'bCtr'
      ? 'b'
      : place === 'bL' || place === 'bR'
        ? place
        : place === 'midL'
          ? 'l'
          : place === 'midR'
            ? 'r'
            : 'auto'

function onSide(box: Box, side: Side): Point {
  const { x, y } = middleOf(box)
  if (side === 't') return { x, y: box.y }
  if (side === 'b') return { x, y: box.y + box.height }
  // A line from a corner begins a little beside it.
  if (side === 'bL') return { x: box.x + box.width * 0.1, y: box.y + box.height }
  if (side === 'bR') return { x: box.x + box.width * 0.9, y: box.y + box.height }
  return { x: side === 'l' ? box.x : box.x + box.width, y }
}

/** Lines that bend do so below `lowest`, where assistants stand above. */
function connect(item: Item, from: Item, to: Item, root: Item, lowest: number): Connector | undefined {
  const { dim = '2D', begPts, endPts, connRout = 'stra', begSty, endSty } = item.algorithm.parameters
  const [one, other] = [middleOf(from.box!), middleOf(to.box!)]
  const [dx, dy] = [other.x - one.x, other.y - one.y]
  const distance = Math.hypot(dx, dy)
  if (distance < 0.5) return undefined
  const [ux, uy] = [dx / distance, dy / distance]
  // Both are distances from the middle of `from` along the line between the middles. With 200
  // between them and reaches of 40 and 50, the start is 40, the end 150 and the gap 110.
  const start = reachOf(from.box!, ux, uy, isRoundShape(from))
  const end = distance - reachOf(to.box!, ux, uy, isRoundShape(to))
  if (dim === '1D') {
    const styles = { hasStart: begSty === 'arr', hasEnd: endSty === 'arr' || endSty === undefined }
    const [begin, finish] = [sideOf(begPts), sideOf(endPts)]
    // Without a usable ring the curve falls through to the straight and bent lines below.
    if (connRout === 'curve' || connRout === 'longCurve') {
      const points = alongRing(from, to, item, root)
      if (points) return { item, points, ...styles }
    }
    if (begin === 'auto' && finish === 'auto') {
      if (end - start < 0.5) return undefined
      const at = (length: number) => ({ x: one.x + ux * length, y: one.y + uy * length })
      return { item, points: [at(start), at(end)], ...styles }
    }
    const isUpright = begin === 't' || begin.startsWith('b')
    const first = onSide(from.box!, begin === 'auto' ? (dx > 0 ? 'r' : 'l') : begin)
    const { hierarchyBranch = 'std' } = from.point.node ?? {}
    const isAside = !isUpright || to.point.kind === 'asst' || hierarchyBranch !== 'std'
    // A side that was asked for wins. Otherwise the line enters from the side for assistants, for
    // branches other than `std` and for lines that start sideways, and from above or below for the
    // rest.
    const beside = finish !== 'auto' ? finish : isAside ? (dx > 0 ? 'l' : 'r') : dy > 0 ? 't' : 'b'
    return { item, points: bent(first, onSide(to.box!, beside), isUpright, beside, connRout, lowest), ...styles }
  }
  const gap = end - start
  if (gap < 2) return undefined
  // Padding tied to `connDist` is a share of the gap, other padding is the item's solved value,
  // and without a constraint it is 15 percent: a gap of 100 leaves a body of 70.
  const pad = (type: string, usual: number) => {
    const own = item.constraints.find((constraint) => constraint.type === type)
    return own ? (own.refType === 'connDist' ? own.factor * gap : (item.values[type] ?? 0)) : usual * gap
  }
  const [before, after] = [pad('begPad', 0.15), pad('endPad', 0.15)]
  const width = Math.max(2, gap - before - after)
  const wanted = item.values.h && item.values.h > 1 ? item.values.h : width
  const isBoth = begSty === 'arr' && endSty !== 'noArr'
  const most = Math.min(from.box!.height, from.box!.width) * 0.9
  // The height may not exceed 90 percent of the smaller side of `from`, nor a share of the arrow's
  // own length: at a width of 70 that is 42 with two heads and 112 with one.
  const height = Math.min(wanted, most, width * (isBoth ? 0.6 : 1.6))
  const at = start + before + width / 2
  const preset = item.shape!.type === 'conn' ? (isBoth ? 'leftRightArrow' : 'rightArrow') : item.shape!.type!
  // Degrees, rounded to one decimal.
  return {
    item,
    preset,
    rotation: Math.round((Math.atan2(dy, dx) * 1800) / Math.PI) / 10,
    box: { x: one.x + ux * at - width / 2, y: one.y + uy * at - height / 2, width, height },
  }
}

/** Lines with right angles. */
function bent(from: Point, to: Point, isUpright: boolean, side: Side, route: string, lowest: number): readonly Point[] {
  const isStraight = Math.abs(isUpright ? from.x - to.x : from.y - to.y) < 0.5
  if (route === 'stra' || (isStraight && (side === 't' || side === 'b') === isUpright)) return [from, to]
  if (isUpright && (side === 'l' || side === 'r')) return [from, { x: from.x, y: to.y }, to]
  if (!isUpright && (side === 't' || side === 'b')) return [from, { x: to.x, y: from.y }, to]
  if (isUpright) {
    // Bends halfway between the lowest obstacle and the target: from 100 to 200 with `lowest` at
    // 140 the bend is at 170. Capping `lowest` at the target keeps the bend from passing it.
    const y = (Math.max(from.y, Math.min(lowest, to.y)) + to.y) / 2
    return [from, { x: from.x, y }, { x: to.x, y }, to]
  }
  const x = (from.x + to.x) / 2
  return [from, { x, y: from.y }, { x, y: to.y }, to]
}

const ROUND_STEPS = 14

/** The part of the circle between two shapes on it. */
function alongRing(from: Item, to: Item, item: Item, root: Item): readonly Point[] | undefined {
  const ring = item.parent?.algorithm.type === 'cycle' ? item.parent : root
  if (ring.algorithm.type !== 'cycle') return undefined
  const members = ring.children.filter(({ algorithm, box }) => algorithm.type !== 'conn' && box && box.width > 0)
  const centres = members.map(({ box }) => middleOf(box!))
  const centre = circleThrough(centres)
  if (!centre) return undefined
  const angle = ({ x, y }: Point) => Math.atan2(y - centre.y, x - centre.x)
  const [a, b] = [angle(middleOf(from.box!)), angle(middleOf(to.box!))]
  const isBackwards = Number(ring.algorithm.parameters.spanAng ?? 360) < 0
  // Angles grow clockwise because y points down. `atan2` jumps at half a turn, so whole turns are
  // added until the way is positive: from 3 to -3 gives -6, which becomes about 0.28.
  let turn = isBackwards ? a - b : b - a
  while (turn <= 0) turn += 2 * Math.PI
  const at = (part: number) => {
    const now = a + (isBackwards ? -turn : turn) * part
    return { x: centre.x + centre.radius * Math.cos(now), y: centre.y + centre.radius * Math.sin(now) }
  }
  const isInside = ({ x, y }: Point, { box }: Item) =>
    x > box!.x - 2 && x < box!.x + box!.width + 2 && y > box!.y - 2 && y < box!.y + box!.height + 2
  const parts = Array.from({ length: 121 }, (_, i) => i / 120)
  // The arc is sampled in 120 steps and the samples within 2 units of either shape are left out,
  // so the line starts and ends just outside them. Fewer than two free samples mean no arc.
  const free = parts.filter((part) => !isInside(at(part), from) && !isInside(at(part), to))
  if (free.length < 2) return undefined
  const [first, last] = [free[0]!, free.at(-1)!]
  return Array.from({ length: ROUND_STEPS + 1 }, (_, i) => at(first + ((last - first) * i) / ROUND_STEPS))
}

function circleThrough(points: readonly Point[]): (Point & { readonly radius: number }) | undefined {
  if (points.length < 2) return undefined
  // Points about a third of the list apart keep the calculation steady; six members give indexes
  // 0, 2 and 4. Two members give 0, 0 and 1, which makes `d` zero.
  const [a, b, c] = [points[0]!, points[Math.floor(points.length / 3)]!, points[Math.floor((2 * points.length) / 3)]!]
  const d = 2 * (a.x * (b.y - c.y) + b.x * (c.y - a.y) + c.x * (a.y - b.y))
  // No circle passes through points on one line, so the first two are taken as the ends of a
  // diameter.
  if (Math.abs(d) < 0.01) {
    const [one, other] = [points[0]!, points[1]!]
    const centre = { x: (one.x + other.x) / 2, y: (one.y + other.y) / 2 }
    return { ...centre, radius: Math.hypot(one.x - centre.x, one.y - centre.y) }
  }
  const square = ({ x, y }: Point) => x * x + y * y
  const x = (square(a) * (b.y - c.y) + square(b) * (c.y - a.y) + square(c) * (a.y - b.y)) / d
  const y = (square(a) * (c.x - b.x) + square(b) * (a.x - c.x) + square(c) * (b.x - a.x)) / d
  return { x, y, radius: Math.hypot(a.x - x, a.y - y) }
}
