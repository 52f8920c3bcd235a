import {
  type Box,
  connectorPath,
  connectorRoutePoints,
  detour,
  type DrawingElement,
  runsThrough,
} from '@/graphics/shapes'
import {
  boxOf,
  formatPathData,
  gluedShape,
  heldMembers,
  heldShape,
  isBareGroup,
  isDivider,
  isFloor,
  isTouching,
  laneBand,
  type LaneBand,
  lineAxis,
  type Matrix,
  parsePathData,
  pathBounds,
  type Point,
  pointOn,
  positionOn,
  rotationAbout,
  roundLength,
  transformPoint,
  type VsdxConnector,
  type VsdxElement,
  vsdxLooksEqual,
  type VsdxShape,
  placeRoute,
} from '@/diagram/model'
import { isNoPaint } from '../sheet/palette'
import { followEnds } from './element-geometry'
import { freeWay, isOnOutline } from './free-way'
import { isLabelled, isRunThrough, labelBox, nameBoxes, namedSide, placeOf, spanned, titlesOn } from './label-box'
import { heldPart, seenBox } from './seen-part'

/** How connectors find their way again when something about them changed. */

const SIDES: readonly Point[] = [
  { x: 0.5, y: 0 },
  { x: 1, y: 0.5 },
  { x: 0.5, y: 1 },
  { x: 0, y: 0.5 },
]

interface End {
  readonly point: Point
  /** In which the line leaves the shape, along x or y. */
  readonly direction?: Point
  readonly shape?: VsdxElement
}

/** What a line finds its way among. */
interface Around {
  others(): readonly VsdxElement[]
  isSettled(line: VsdxConnector): boolean
}

interface Glue {
  readonly site?: number
  readonly position?: Point
  readonly index?: number
}

const middleOf = ({ x, y, width, height }: VsdxElement): Point => ({ x: x + width / 2, y: y + height / 2 })

function turn(point: Point, about: Point, degrees: number): Point {
  if (!degrees) return point
  const [x, y] = transformPoint(rotationAbout(degrees, about.x, about.y), point.x, point.y)
  return { x, y }
}

function attach(
  held: VsdxElement,
  { site, position, index }: Glue,
  towards: Point,
  known: Point | undefined,
  isTaken: IsTaken,
  traits: EndTraits = {},
): End {
  const isFixed = (position ?? index ?? site) !== undefined
  const shape = isFixed || held.rotation ? held : heldPart(held)
  const middle = middleOf(shape)
  const rotation = shape.rotation ?? 0
  const indexed = index === undefined || shape.kind !== 'shape' ? undefined : shape.connectionPoints?.[index]
  const fixed = position ?? indexed ?? (site === undefined ? undefined : SIDES[site])
  const place =
    fixed ??
    (known && outlineAt(shape, known)) ??
    facingSide(shape, turn(towards, middle, -rotation), isTaken, namedSide(held), traits)
  const point = pointOn(shape, place)
  const edge = edgeAt(shape, point)
  const on = edge === shape ? place : positionOn(edge, point)
  const [dx, dy] = [on.x - 0.5, on.y - 0.5]
  const nearest = Math.abs(dx) >= Math.abs(dy) ? { x: Math.sign(dx), y: 0 } : { x: 0, y: Math.sign(dy) }
  const free = position && edge.kind === 'shape' ? freeWay(edge.geometry, on, nearest) : nearest
  const away = turn(free, ORIGIN, edge.rotation ?? 0)
  const [across, down] = [Math.abs(away.x), Math.abs(away.y)]
  // Out of the slanted side of a turned shape a line may leave either way, and takes the one to the other shape.
  const isAcross =
    Math.abs(across - down) < SLANTED
      ? (towards.x - point.x) * away.x >= (towards.y - point.y) * away.y
      : across >= down
  const direction = isAcross ? { x: Math.sign(away.x), y: 0 } : { x: 0, y: Math.sign(away.y) }
  return { point, shape: edge, ...((dx || dy) && { direction }) }
}

/** The shape on whose edge people see a place of another: a member that is held there, or a device above its line. */
function edgeAt(shape: VsdxElement, point: Point): VsdxElement {
  if (shape.kind === 'shape' && lineAxis(shape)) return heldShape(shape)
  const { x, y } = positionOn(shape, point)
  if (Math.min(x, y, 1 - x, 1 - y) < ON_EDGE) return shape
  const isAt = (member: VsdxElement) => {
    const at = positionOn(member, point)
    return Math.min(at.x, at.y, 1 - at.x, 1 - at.y) > -ON_EDGE
  }
  return heldMembers(shape).findLast(isAt) ?? shape
}

/** In shares of a box. */
const ON_EDGE = 0.01

/** How much the two parts of a side's direction differ at most, from 0 to 1, for it to be slanted. */
const SLANTED = 0.4

const ORIGIN: Point = { x: 0, y: 0 }

interface EndTraits {
  /** At this end, rather than leaving there. */
  readonly arrives?: boolean
  readonly isStraight?: boolean
}

/**
 * The side that faces the place, or one beside it if another line leaves there, or if the line would run through the
 * shape's name and the place lies beyond that one, too.
 */
function facingSide(
  shape: VsdxElement,
  towards: Point,
  isTaken: IsTaken,
  named: number | undefined,
  { arrives = false, isStraight = false }: EndTraits,
): Point {
  const middle = middleOf(shape)
  const [dx, dy] = [towards.x - middle.x, towards.y - middle.y]
  const isNamed = named === (dy < 0 ? 0 : 2) && Math.abs(dx) > shape.width / 2 + LEEWAY
  // The side that a slanted shape turns to the other one may be a short one.
  const isSlanted = (shape.rotation ?? 0) % 90 !== 0
  const [wide, high] = isSlanted ? [1, 1] : [Math.abs(shape.width || 1), Math.abs(shape.height || 1)]
  // A straight line crosses least of what stands around the shape when it ends at the nearest side.
  const isNearer = Math.hypot(Math.abs(dx) - wide / 2, dy) <= Math.hypot(dx, Math.abs(dy) - high / 2)
  const isBeside = isNamed || (isStraight ? isNearer : Math.abs(dx) * high >= Math.abs(dy) * wide)
  // Between shapes that are level, both ends turn to the same side.
  const [first, next] = isBeside ? [dx < 0 ? 3 : 1, dy < -LEEWAY ? 0 : 2] : [dy < 0 ? 0 : 2, dx < -LEEWAY ? 3 : 1]
  const placeAt = (side: number) => outlineAt(shape, SIDES[side]!)
  // To what lies straight ahead a line may branch off, as below a manager; the ways out of a decision stay apart.
  const isAhead = isBeside ? Math.abs(dy) * 2 < Math.abs(shape.height) : Math.abs(dx) * 2 < Math.abs(shape.width)
  const mayBranch = isAhead && shape.kind === 'shape' && !/decision|diamond/i.test(shape.shapeType)
  // Better beside another line than away from the place and back, but not against one that leaves there.
  const isAway = !arrives && (isBeside ? Math.abs(dy) > Math.abs(shape.height) : Math.abs(dx) > Math.abs(shape.width))
  // A straight line would run through its own shape from a side that is turned away.
  const isTurnedTo = (side: number) =>
    side % 2 ? Math.abs(dx) * 2 > wide && dx > 0 === (side === 1) : Math.abs(dy) * 2 > high && dy > 0 === (side === 2)
  const free = [first, next, ...(isAway ? [] : [(next + 2) % 4])].find(
    (side) => (!isStraight || isTurnedTo(side)) && !isTaken(pointOn(shape, placeAt(side)), side === first && mayBranch),
  )
  // Better beside another line than through the name.
  return placeAt(free === undefined || free === named ? first : free)
}

/**
 * Whether another line is there; with `mayBranch` not one that leaves there, too, and turns off to another shape, and
 * with "aside", for a line that turns off itself, none that leaves for another one.
 */
type IsTaken = (point: Point, mayBranch?: boolean | 'aside') => boolean

/**
 * Lines that hold on to the same point can't be told apart, unless they both arrive there, or run straight from there in
 * different directions.
 */
function isSharedBy(line: VsdxConnector, end: 'from' | 'to', { others, isSettled }: Around): IsTaken {
  const shapeId = line[`${end}ShapeId`]
  let held: readonly VsdxConnector[] | undefined
  const isHeld = (one: VsdxElement): one is VsdxConnector =>
    one.kind === 'connector' && (one.fromShapeId === shapeId || one.toShapeId === shapeId)
  const partsFrom = (one: VsdxConnector, { x, y }: Point) => {
    if (line.connectorType !== 'straight' || one.connectorType !== 'straight') return false
    const other = gluedShape(others(), line[end === 'from' ? 'toShapeId' : 'fromShapeId'])
    if (!other) return false
    const [goal, way] = [middleOf(other), one.fromShapeId === shapeId ? 1 : -1]
    const [own, its] = [Math.atan2(goal.y - y, goal.x - x), Math.atan2(one.height * way, one.width * way)]
    return Math.cos(own - its) < APART
  }
  return ({ x, y }, mayBranch = false) => {
    held ??= others().filter((one) => isHeld(one) && one.id !== line.id && isSettled(one)) as VsdxConnector[]
    return held.some((one) => {
      if (partsFrom(one, { x, y })) return false
      const isAt = (dx: number, dy: number) => Math.abs(one.x + dx - x) < 1 && Math.abs(one.y + dy - y) < 1
      const turnsOff = mayBranch === 'aside' || Math.min(Math.abs(one.width), Math.abs(one.height)) >= LEEWAY
      const isBranch = mayBranch && turnsOff && end === 'from' && one.toShapeId !== line.toShapeId
      const leaves = one.fromShapeId === shapeId && isAt(0, 0) && !isBranch
      return leaves || (end === 'from' && one.toShapeId === shapeId && isAt(one.width, one.height))
    })
  }
}

/** The cosine of 15 degrees: lines closer to each other seem to be one. */
const APART = 0.966

/** How far apart shapes stand at least, in pixels, for a line to run between them. */
const LEEWAY = 16

/**
 * The side that a line without a place of its own left before, or the opposite one if the shapes have passed each other
 * and no other line is there, as long as the other shape lies beyond that and not much more elsewhere: lines that came
 * from different sides would share one after a move.
 */
function keptSide(
  shape: VsdxElement,
  other: VsdxElement,
  [end, next]: readonly Point[],
  isTaken: IsTaken,
): Point | undefined {
  if (!end || !next || shape.rotation || other.rotation) return undefined
  const [a, b] = [heldPart(shape), heldPart(other)]
  const gaps = [a.y - b.y - b.height, b.x - a.x - a.width, b.y - a.y - a.height, a.x - b.x - b.width]
  const [dx, dy] = [next.x - end.x, next.y - end.y]
  if (Math.min(Math.abs(dx), Math.abs(dy)) >= 1) return undefined
  const side = Math.abs(dx) > Math.abs(dy) ? (dx > 0 ? 1 : 3) : dy > 0 ? 2 : 0
  const isFacing = (one: number) => gaps[one]! >= LEEWAY && gaps[one]! * 2 >= Math.max(...gaps)
  // Lines that left beside each other go on doing that.
  const isOpen = (one: number) => !isTaken(pointOn(a, outlineAt(a, SIDES[one]!)), one === side && 'aside')
  const kept = [side, (side + 2) % 4].find((one) => isFacing(one) && isOpen(one))
  return kept === undefined ? undefined : SIDES[kept]
}

/** Slanted and round shapes lie inside their box: their connection point in the middle of the side is on the outline. */
function outlineAt(shape: VsdxElement, side: Point): Point {
  const points = (shape.kind === 'shape' && shape.connectionPoints) || []
  const isAhead = ({ x, y }: Point) =>
    side.y === 0.5
      ? Math.abs(y - 0.5) < 0.001 && (x - 0.5) * (side.x - 0.5) > 0
      : Math.abs(x - 0.5) < 0.001 && (y - 0.5) * (side.y - 0.5) > 0
  const reach = ({ x, y }: Point) => Math.abs(x - 0.5) + Math.abs(y - 0.5)
  return (
    points
      .filter(isAhead)
      .reduce<Point | undefined>(
        (outer, point) => (outer && reach(outer) >= reach(point) ? outer : point),
        undefined,
      ) ?? side
  )
}

/**
 * The connector on its way between the shapes that it is glued to. `before` is how it stood when its path was right;
 * a connector that only travelled keeps the way it had.
 */
export function routeConnector(
  connector: VsdxConnector,
  from: VsdxElement | undefined,
  to: VsdxElement | undefined,
  before: VsdxConnector,
  /** The other shapes, which the line doesn't cross where it can pass them by. */
  others: () => readonly VsdxElement[] = () => [],
  /** Which of them that are lines stay as they are. */
  isSettled: (line: VsdxConnector) => boolean = () => true,
  /** How a shape was before. */
  was: (shape: VsdxElement) => VsdxElement | undefined = () => undefined,
): VsdxConnector {
  const around: Around = { others, isSettled }
  const oldStart = { x: connector.x, y: connector.y }
  const oldEnd = { x: connector.x + connector.width, y: connector.y + connector.height }
  const isHeldAlike = before.fromShapeId === connector.fromShapeId && before.toShapeId === connector.toShapeId
  const way = isHeldAlike && connector.connectorType === 'elbow' ? cornersOf(before.path) : []
  const isStraight = connector.connectorType === 'straight'
  const [isStartTaken, isEndTaken] = [isSharedBy(connector, 'from', around), isSharedBy(connector, 'to', around)]
  const usualStart = from
    ? attach(
        from,
        {
          site: connector.fromConnectionSite,
          position: connector.fromConnectionPosition,
          index: connector.fromConnectionPointIndex,
        },
        to ? middleOf(to) : oldEnd,
        to && keptSide(from, to, way, isStartTaken),
        isStartTaken,
        { isStraight },
      )
    : { point: oldStart }
  const usualEnd = to
    ? attach(
        to,
        {
          site: connector.toConnectionSite,
          position: connector.toConnectionPosition,
          index: connector.toConnectionPointIndex,
        },
        from ? middleOf(from) : oldStart,
        from && keptSide(to, from, way.toReversed(), isEndTaken),
        isEndTaken,
        { arrives: true, isStraight },
      )
    : { point: oldEnd }
  const [start, end] =
    from && to && findsItsWay(connector)
      ? withoutStep(connector, [usualStart, usualEnd], [from, to], way, was)
      : [usualStart, usualEnd]
  const placed = withEnds(connector, start.point, end.point)
  if (before.path && keepsItsWay(before, connector)) {
    const matrix = travel(before, placed)
    if (matrix) {
      const { children, ...line } = placed
      const travelled = { ...placeRoute({ ...line, path: before.path }, matrix), ...endsOf(placed) }
      return children ? followEnds({ ...travelled, children }, before) : travelled
    }
  }
  const usual = newRoute(placed, before, start, end, around)
  const routeAt: RouteAt = (fromSide, toSide, mayBranch) => {
    if (!from || !to) return undefined
    const [first, last] = [
      attach(from, {}, middleOf(to), fromSide, isStartTaken),
      attach(to, {}, middleOf(from), toSide, isEndTaken, { arrives: true }),
    ]
    if (isStartTaken(first.point, mayBranch) || isEndTaken(last.point)) return undefined
    return newRoute(withEnds(connector, first.point, last.point), before, first, last, around)
  }
  const hasFreeEnds = from && to && !from.rotation && !to.rotation && mayTurn(usual)
  const aside = hasFreeEnds
    ? (roundName(usual, others, routeAt) ?? fromOtherSides(usual, from, to, around, routeAt))
    : undefined
  const routed = followEnds(aside ?? usual, before)
  const { textBox } = routed
  if (!textBox || !before.path || textBox !== before.textBox) return routed
  const place = followLine(textBox, cornersOf(before.path), cornersOf(routed.path))
  return { ...routed, textBox: { ...textBox, x: roundLength(place.x), y: roundLength(place.y) } }
}

/**
 * People and devices are held at the level of a shape that stands nearly straight beside them. A line that was straight
 * stays so for longer, as when both are drawn larger; and at a box as long as its side reaches the line, unless the box was
 * moved away from it.
 */
function withoutStep(
  line: VsdxConnector,
  [start, end]: readonly [End, End],
  [from, to]: readonly [VsdxElement, VsdxElement],
  way: readonly Point[],
  was: (shape: VsdxElement) => VsdxElement | undefined,
): readonly [End, End] {
  const wasStraight = way.length === 2
  const [a, b] = [start.direction, end.direction]
  if (!a || !b || a.x + b.x !== 0 || a.y + b.y !== 0) return [start, end]
  const [across, size] = a.x ? (['y', 'height'] as const) : (['x', 'width'] as const)
  const step = Math.abs(end.point[across] - start.point[across])
  const isFigure = (shape: VsdxElement) => {
    const part = heldPart(shape)
    return mayTurn(line) && part !== shape && step < Math.min(wasStraight ? Infinity : LEEWAY, part[size] / 4)
  }
  const levelWith = (one: End, other: End): End => ({
    ...one,
    point: { ...one.point, [across]: other.point[across] },
  })
  const isHeldBeside = (shape: VsdxElement, one: End, other: End) => {
    const old = was(shape)
    const isMoved = old?.[size] === shape[size] && old[across] !== shape[across]
    if (!wasStraight || !old || isMoved || Math.abs(way[0]![across] - other.point[across]) >= 1) return false
    const isOnSide = step < shape[size] / 2 - LEAST_CORNER && shape.kind === 'shape' && !shape.rotation
    return isOnSide && isOnOutline(shape, positionOn(shape, levelWith(one, other).point))
  }
  const isFromHeld = isFigure(from) || (isFreeEnd(line, 'from') && isHeldBeside(from, start, end))
  if (isFromHeld) return [levelWith(start, end), end]
  const isToHeld = isFigure(to) || (isFreeEnd(line, 'to') && isHeldBeside(to, end, start))
  return isToHeld ? [start, levelWith(end, start)] : [start, end]
}

/** Pixels: nearer to a corner no line holds on to a side. */
const LEAST_CORNER = 8

/** The line as it would leave and come from these sides; nothing where others are there. */
type RouteAt = (fromSide: Point, toSide: Point, mayBranch?: 'aside') => VsdxConnector | undefined

const findsItsWay = (line: VsdxConnector): boolean => line.connectorType === 'elbow' && !line.routePoints

/** Whether people didn't choose where on its shape an end holds on. */
const isFreeEnd = (line: VsdxConnector, end: 'from' | 'to'): boolean =>
  (line[`${end}ConnectionSite`] ?? line[`${end}ConnectionPosition`] ?? line[`${end}ConnectionPointIndex`]) === undefined

/** Whether a line found its way by itself, and people didn't choose where it holds on to shapes either. */
const mayTurn = (line: VsdxConnector): boolean => findsItsWay(line) && isFreeEnd(line, 'from') && isFreeEnd(line, 'to')

/**
 * A line that would wind itself round the name between two shapes, or run through it, leaves and comes from the same side
 * of both instead.
 */
function roundName(
  usual: VsdxConnector,
  others: () => readonly VsdxElement[],
  routeAt: RouteAt,
): VsdxConnector | undefined {
  const corners = cornersOf(usual.path)
  const { words } = boxesIn(others())
  if (corners.length < 6 && !words.some((box) => runsThrough(corners, box))) return undefined
  const between = spanned(corners[0]!, corners.at(-1)!, 1)
  if (!words.some((box) => isTouching(box, between))) return undefined
  const isUpright = corners[0]!.x === corners[1]!.x
  const shortest = (mayBranch?: 'aside') => {
    const ways = (isUpright ? [1, 3] : [0, 2]).flatMap((side) => {
      const line = routeAt(SIDES[side]!, SIDES[side]!, mayBranch)
      const way = line ? cornersOf(line.path) : []
      const isPlain = way.length === 4 && !words.some((box) => runsThrough(way, box))
      return line && isPlain ? { line, length: wholeLength(way) } : []
    })
    return ways.toSorted((a, b) => a.length - b.length)[0]?.line
  }
  // Better beside another line than through the name.
  return shortest() ?? shortest('aside')
}

const withinBorder = ({ x, y, width, height }: Box): Box => {
  const [across, down] = [width, height].map((side) => Math.min(LEEWAY / 2, side / 4)) as [number, number]
  return { x: x + across, y: y + down, width: width - 2 * across, height: height - 2 * down }
}

/** Whether a line leaves downwards for the top of a shape that isn't below its own, or alike elsewhere. */
function windsBetween(way: readonly Point[]): boolean {
  if (way.length < 6) return false
  const [start, bend, last, end] = [way[0]!, way[1]!, way.at(-2)!, way.at(-1)!]
  const axis = isLevel([start, bend]) ? 'x' : 'y'
  const sign = Math.sign(bend[axis] - start[axis])
  return sign === Math.sign(end[axis] - last[axis]) && (end[axis] - start[axis]) * sign < 0
}

/**
 * A line that finds no way past the shapes between its ends, or runs on another line for a piece, looks for the shortest
 * one from other sides of its shapes; one that winds itself, or turns off three times, for one with fewer bends.
 */
function fromOtherSides(
  usual: VsdxConnector,
  from: VsdxElement,
  to: VsdxElement,
  around: Around,
  routeAt: RouteAt,
): VsdxConnector | undefined {
  // Others may stand close to an end, or overlap it a little.
  const ends = [from, to].map((shape) => withinBorder(boxOf(shape)))
  const between = boxesIn(around.others()).seen.filter((box) => !ends.some((end) => isTouching(box, end)))
  const isBlocked = (way: readonly Point[]) => between.some((box) => runsThrough(way, box))
  const isShared = (way: readonly Point[]) =>
    linesNear(way, usual, around.others).strangers.some(
      (other) =>
        around.isSettled(other) &&
        piecesOf(wayOf(other).corners).some((piece) => piecesOf(way).some((one) => sharedPlace(one, piece, NEAR_LINE))),
    )
  const way = cornersOf(usual.path)
  const hasNoWay = isBlocked(way)
  const isTroubled = hasNoWay || isShared(way)
  if (!isTroubled && way.length !== 5 && !windsBetween(way)) return undefined
  const waysFrom = (mayBranch?: 'aside') =>
    SIDES.flatMap((fromSide) =>
      SIDES.flatMap((toSide) => {
        const line = routeAt(fromSide, toSide, mayBranch)
        const way = line ? cornersOf(line.path) : []
        return line && !isBlocked(way) ? { line, way, length: wholeLength(way) } : []
      }),
    ).toSorted((a, b) => a.length - b.length)
  const { words } = boxesIn(around.others())
  const isReadable = ({ way }: { readonly way: readonly Point[] }) => !words.some((box) => runsThrough(way, box))
  const ways = waysFrom()
  const free = ways.filter((one) => !isShared(one.way))
  if (isTroubled) {
    const [shortest = hasNoWay ? ways[0] : undefined] = free
    if (!shortest || isReadable(shortest)) return shortest?.line
    // Better beside another line than through a name.
    return (waysFrom('aside').find((one) => isReadable(one) && !isShared(one.way)) ?? shortest).line
  }
  const most = wholeLength(way) + 2 * FARTHEST_BESIDE
  const plain = free.filter((one) => one.way.length < 5 && one.length < most && isReadable(one))
  const leavesAlike = ([start]: readonly Point[]) => start!.x === way[0]!.x && start!.y === way[0]!.y
  return (plain.find((one) => leavesAlike(one.way)) ?? plain[0])?.line
}

/** Shapes that were moved on a page, and the page's elements before and after. */
export interface Moves {
  /** Nothing is `from` where it's new, or `to` where it's gone. */
  readonly moved: readonly { readonly from?: Box; readonly to?: Box; readonly isCrossed: boolean }[]
  readonly before: readonly VsdxElement[]
  readonly after: readonly VsdxElement[]
}

/** The only shape that is new on a page, as one that was dropped there or added to another, with the line that joins them. */
export function onlyNewShape(
  elements: readonly VsdxElement[],
  known: ReadonlyMap<string, VsdxElement>,
): VsdxShape | undefined {
  const added = elements.filter(({ id }) => !known.has(id))
  const [shape, another] = added.filter(({ kind }) => kind !== 'connector')
  if (shape?.kind !== 'shape' || another) return undefined
  const number = shape.sourceShapeId
  const isJoined = (one: VsdxElement) =>
    one.kind !== 'connector' || one.fromShapeId === number || one.toShapeId === number
  return added.every(isJoined) ? shape : undefined
}

/** What lines avoid that isn't where it was. */
export function movesOf(
  before: readonly VsdxElement[],
  after: readonly VsdxElement[],
  known: ReadonlyMap<string, VsdxElement>,
): Moves {
  const added = onlyNewShape(after, known)
  const moved = after.flatMap((element) => {
    const old = known.get(element.id)
    if (old === element || (!old && element !== added)) return []
    const isCrossed = !element.hidden && (isDivider(element) || isFloor(element))
    if (!isCrossed && !isObstacle(element)) return []
    const [from, to] = [old && boxOf(old), boxOf(element)]
    return from && vsdxLooksEqual(from, to) ? [] : { ...(from && { from }), to, isCrossed }
  })
  const ids = new Set(after.map(({ id }) => id))
  const gone = before.filter((element) => !ids.has(element.id) && isObstacle(element)).map(boxOf)
  // Names get longer, too, when they are typed anew.
  const titles = after.flatMap((element) => {
    const old = known.get(element.id)
    if (!old || old === element) return []
    const [from, to] = [titlesOn(old, before), titlesOn(element, after)]
    return vsdxLooksEqual(from, to) ? [] : to.map((box, i) => ({ from: from[i], to: box, isCrossed: false }))
  })
  return { before, after, moved: [...moved, ...titles, ...gone.map((from) => ({ from, isCrossed: false }))] }
}

/** A line that found its way by itself finds it again when shapes were moved onto it or out of its way. */
export function pastMovedShapes(
  line: VsdxConnector,
  from: VsdxElement | undefined,
  to: VsdxElement | undefined,
  { moved, before, after }: Moves,
): VsdxConnector {
  const held = [from, to].flatMap((shape) => (shape && shape.kind !== 'connector' ? boxOf(shape) : []))
  const isByHand = line.routePoints && line.routeMode !== 'auto'
  if (line.connectorType !== 'elbow' || isByHand || held.length < 2 || !moved.length) return line
  const bounds = pathBounds(parsePathData(line.path))
  if (!bounds) return line
  const { left, top, right, bottom } = bounds
  const way = withBorder({ x: left, y: top, width: right - left, height: bottom - top }, NEAR_BORDER)
  // What an end stands on can't be passed.
  const isInTheWay = (box?: Box) => box && isTouching(box, way) && !held.some((one) => isTouching(box, one))
  const corners = cornersOf(line.path)
  const runsOn = (box?: Box) =>
    box && corners.slice(2, -1).some((end, i) => borderAt([corners[i + 1]!, end], [box]) !== undefined)
  const near = moved.filter((one) => (one.isCrossed ? runsOn(one.to) : isInTheWay(one.from) || isInTheWay(one.to)))
  if (!near.length) return line
  const among = (elements: readonly VsdxElement[]) =>
    routeConnector({ ...line, path: '' }, from, to, line, () => elements)
  const isSame = (other: VsdxConnector, within = 0.5) => vsdxLooksEqual(cornersOf(other.path), corners, within)
  // It may have been moved beside a line that went elsewhere since.
  const isOwnWay = (other: VsdxConnector) => isSame(other, FARTHEST_BESIDE + 0.5)
  const isMet = ({ to }: Moves['moved'][number]) =>
    to &&
    (runsThrough(corners, to) ||
      endsRunThrough(corners, withBorder(to)) ||
      endsOfWay(corners).some((piece) => borderAt(piece, [to]) !== undefined))
  const isFree = !near.some(isMet) && isOwnWay(among([]))
  const covers = (box?: Box) => box && runsThrough(corners, box)
  const isCovered = near.some(({ from, to, isCrossed }) => !isCrossed && covers(to) && !covers(from))
  if (isFree || (!isCovered && !isOwnWay(among(before)))) return line
  const next = among(after)
  return isSame(next) ? line : next
}

export const cornersOf = (path: string): Point[] =>
  parsePathData(path).flatMap(({ points }) => (points.length ? [{ x: points.at(-2)!, y: points.at(-1)! }] : []))

/** A label keeps its share of the way along the line, and its distance from it. */
function followLine(label: Point, before: readonly Point[], after: readonly Point[]): Point {
  const lengths = (corners: readonly Point[]) =>
    corners.slice(1).map((corner, i) => Math.hypot(corner.x - corners[i]!.x, corner.y - corners[i]!.y))
  const [old, next] = [lengths(before), lengths(after)]
  const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0)
  let nearest = { distance: Infinity, way: 0, x: label.x, y: label.y }
  let passed = 0
  for (const [i, length] of old.entries()) {
    const [a, b] = [before[i]!, before[i + 1]!]
    const along = length ? ((label.x - a.x) * (b.x - a.x) + (label.y - a.y) * (b.y - a.y)) / length ** 2 : 0
    const share = Math.min(1, Math.max(0, along))
    const [x, y] = [a.x + (b.x - a.x) * share, a.y + (b.y - a.y) * share]
    const distance = Math.hypot(label.x - x, label.y - y)
    if (distance < nearest.distance) nearest = { distance, way: passed + share * length, x, y }
    passed += length
  }
  const [beside, above] = [label.x - nearest.x, label.y - nearest.y]
  let rest = (nearest.way / (sum(old) || 1)) * sum(next)
  for (const [i, length] of next.entries()) {
    if (rest <= length + 0.001 && length > 0) {
      const [a, b] = [after[i]!, after[i + 1]!]
      const share = Math.min(1, rest / length)
      return { x: a.x + (b.x - a.x) * share + beside, y: a.y + (b.y - a.y) * share + above }
    }
    rest -= length
  }
  return label
}

const endsOf = ({ x, y, width, height }: VsdxConnector) => ({ x, y, width, height })

function withEnds(connector: VsdxConnector, start: Point, end: Point): VsdxConnector {
  return {
    ...connector,
    x: roundLength(start.x),
    y: roundLength(start.y),
    width: roundLength(end.x - start.x),
    height: roundLength(end.y - start.y),
  }
}

function keepsItsWay(before: VsdxConnector, now: VsdxConnector): boolean {
  return (
    now.path !== '' &&
    before.connectorType === now.connectorType &&
    before.routePoints === now.routePoints &&
    before.textBox === now.textBox
  )
}

/** Both ends went the same way, or the line is drawn freely and is stretched between its ends. */
function travel(before: VsdxConnector, now: VsdxConnector): Matrix | undefined {
  const [dx, dy] = [now.x - before.x, now.y - before.y]
  const isShifted = Math.abs(now.width - before.width) < 0.01 && Math.abs(now.height - before.height) < 0.01
  if (isShifted) return [1, 0, 0, 1, dx, dy]
  const isFree = before.edgeKind === 'line' && /[CL][^CL]*[CL]/.test(before.path)
  const length = before.width ** 2 + before.height ** 2
  if (!isFree || !length) return undefined
  const cos = (before.width * now.width + before.height * now.height) / length
  const sin = (before.width * now.height - before.height * now.width) / length
  return [cos, sin, -sin, cos, now.x - before.x * cos + before.y * sin, now.y - before.x * sin - before.y * cos]
}

function newRoute(
  connector: VsdxConnector,
  before: VsdxConnector,
  start: End,
  end: End,
  around: Around,
): VsdxConnector {
  const { others } = around
  const { connectorType, routePoints, routeMode } = connector
  const isManual = connectorType === 'elbow' && routePoints?.length && routeMode !== 'auto'
  const slid = isManual ? slideBends(connector, before) : undefined
  const turned = (line: VsdxConnector, points: readonly Point[]) =>
    turnsBack(line, start, points[0]!) || turnsBack(line, end, points.at(-1)!, true)
  // Bends that were laid by hand lead nowhere once a shape has passed them.
  const isPassed =
    slid && before.routePoints === routePoints && turned(connector, slid) && !turned(before, routePoints!)
  const bends = isPassed ? undefined : slid
  const element: DrawingElement = {
    id: connector.id,
    kind: 'connector',
    x: connector.x,
    y: connector.y,
    width: connector.width,
    height: connector.height,
    connectorType,
    routePoints: bends,
    startDirection: start.direction,
    endDirection: end.direction,
  }
  const { routePoints: _dropped, ...whole } = connector
  const { routeMode: _mode, ...automatic } = whole
  const rest = isPassed ? automatic : whole
  // Written as it is bent, for only here both sides are known.
  if (connectorType === 'curved') return { ...rest, path: formatPathData(parsePathData(connectorPath(element))) }
  const usual = connectorRoutePoints(element)
  const isAutomatic = connectorType === 'elbow' && !bends
  const automatically = () => {
    const wayPast = (lines?: readonly Box[]) => {
      const round = roundShapes(start, end, usual, others, lines)
      const way = crossingSeen(
        besideLines(besideBorders(withinLane(round ?? usual, others), others), connector, around),
        connector,
        around,
      )
      return { way, isDetour: round !== undefined }
    }
    return pastLines(wayPast(), connector, around, (lines) => wayPast(lines).way)
  }
  const points = isAutomatic ? automatically() : usual
  return { ...rest, ...(bends && { routePoints: bends }), path: pathOf(points) }
}

const pathOf = (points: readonly Point[]) =>
  points.map(({ x, y }, i) => `${i ? 'L' : 'M'} ${roundLength(x)} ${roundLength(y)}`).join(' ')

/** Drawn devices and people have the colours in their outlines, and no fill of their own. */
const isFilled = ({ fill, geometry }: VsdxShape): boolean =>
  !isNoPaint(fill) || Boolean(geometry?.paths.some((path) => !isNoPaint(path.fill ?? 'none')))

/** Shapes with something to see; lines run on lanes, across dividers and under labels that stand alone. */
export const isObstacle = (element: VsdxElement): boolean =>
  !element.hidden &&
  element.kind !== 'connector' &&
  !isFloor(element) &&
  !isDivider(element) &&
  (element.kind === 'image' || isBareGroup(element) || isFilled(element))

interface Boxes {
  readonly obstacles: readonly Box[]
  /** What is seen of the obstacles. */
  readonly seen: readonly Box[]
  /** Obstacles with members that lines hold on to. */
  readonly plans: readonly VsdxElement[]
  /** Lanes and dividers: lines may cross their borders, but not run on them. */
  readonly borders: readonly Box[]
  /** Where lanes have their names, at their left or top. */
  readonly names: readonly (LaneBand & { readonly box: Box })[]
  /** The names above and beneath people and devices, and those at the top of boxes that hold others. */
  readonly words: readonly Box[]
  /** Obstacles and names: no piece of a line is moved onto them. */
  readonly kept: readonly Box[]
  /** The places of lines among the elements. */
  readonly lines: readonly number[]
}
const known = new WeakMap<readonly VsdxElement[], Boxes>()

/** Only lines change while lines are routed, so that this is looked up once for all of them. */
function boxesIn(elements: readonly VsdxElement[]): Boxes {
  let boxes = known.get(elements)
  if (!boxes) {
    const lanes = elements.filter((element) => isFloor(element) && !element.hidden)
    const obstacles = elements.filter(isObstacle).map(boxOf)
    const names = lanes.flatMap((lane) => {
      const band = laneBand(lane)
      return band ? { ...band, box: { ...boxOf(lane), [band.axis === 'x' ? 'width' : 'height']: band.depth } } : []
    })
    const words = [...elements.flatMap(nameBoxes), ...elements.flatMap((element) => titlesOn(element, elements))]
    boxes = {
      obstacles,
      seen: elements.filter(isObstacle).map(seenBox),
      plans: elements.filter((element) => isObstacle(element) && heldMembers(element).length > 0),
      borders: [...lanes, ...elements.filter((element) => isDivider(element) && !element.hidden)].map(boxOf),
      names,
      words,
      kept: [...obstacles, ...names.map(({ box }) => box), ...words],
      lines: elements.flatMap(({ kind }, place) => (kind === 'connector' ? place : [])),
    }
    known.set(elements, boxes)
  }
  return boxes
}

/** Lines that hold on to a shape's middle leave it the way they usually do. */
const directionTo = (from: Point, to: Point): Point =>
  Math.abs(to.x - from.x) > Math.abs(to.y - from.y)
    ? { x: Math.sign(to.x - from.x), y: 0 }
    : { x: 0, y: Math.sign(to.y - from.y) }

/** The way of a line with a free end, when the usual one runs through the shape that it holds on to. */
function roundOwnShape(start: End, end: End, usual: readonly Point[]): readonly Point[] | undefined {
  const leaving = ({ point, direction, shape }: End, next: Point) => ({
    point,
    direction: direction ?? directionTo(point, next),
    ...(shape && { box: boxOf(shape) }),
  })
  const bends = detour(leaving(start, usual[1]!), leaving(end, usual.at(-2)!), usual)
  return bends && [start.point, ...bends, end.point]
}

/** The way past the shapes, when the usual one runs through them. */
function roundShapes(
  start: End,
  end: End,
  usual: readonly Point[],
  others: () => readonly VsdxElement[],
  /** What else it passes. */
  more: readonly Box[] = [],
): readonly Point[] | undefined {
  if (!start.shape || !end.shape) return roundOwnShape(start, end, usual)
  const [a, b] = [boxOf(start.shape), boxOf(end.shape)]
  const leaving = ({ point, direction }: End, box: Box, next: Point) => ({
    point,
    direction: direction ?? directionTo(point, next),
    box,
  })
  const [from, to] = [leaving(start, a, usual[1]!), leaving(end, b, usual.at(-2)!)]
  const isHeld = (box: Box) => isTouching(box, a) || isTouching(box, b)
  const { obstacles, seen: shapes, names, words, plans } = boxesIn(others())
  // A line to a member of a group passes the others.
  const members = plans.flatMap((plan) => (isHeld(boxOf(plan)) ? heldMembers(plan).filter(isObstacle) : []))
  const whole = [...obstacles, ...members.map(boxOf), ...more]
  const seen = [...shapes, ...members.map(seenBox), ...more]
  // Between a shape on a lane and one beyond its name, the line has to cross that.
  const isBesideBoth = ({ axis, depth, box }: (typeof names)[number]) =>
    a[axis] >= box[axis] + depth && b[axis] >= box[axis] + depth
  const past = (way: readonly Point[], boxes: readonly Box[]) => {
    const bends = detour(from, to, way, boxes)
    return bends && [start.point, ...bends, end.point]
  }
  const wayPast = (shapes: readonly Box[]) => {
    const obstacles = [...shapes, ...names.filter(isBesideBoth).map(({ box }) => box)].filter((box) => !isHeld(box))
    const way = past(usual, obstacles)
    // Its first and last piece lie where the shapes are held and can't be moved aside, so that the line takes another way.
    const wayBeside = (roomBeside: (box: Box) => number) => {
      const wide = obstacles.map((box) => {
        const room = roomBeside(box)
        const grown = withBorder(box, room)
        return room && !isHeld(grown) ? grown : box
      })
      const beside = wide.every((box, i) => box === obstacles[i]) ? undefined : past(way ?? usual, wide)
      const isWorse = beside && obstacles.some((box) => runsThrough(beside, box) && !runsThrough(way ?? usual, box))
      return isWorse ? undefined : beside
    }
    const isMet = (box: Box, border: number) => endsRunThrough(way ?? usual, withBorder(box, border))
    const runsAlong = (box: Box) =>
      endsOfWay(way ?? usual).some((piece) => borderAt(piece, [box]) !== undefined) && shapes.includes(box)
    const roomy = wayBeside((box) => (runsAlong(box) ? NEAR_BORDER : 0))
    if (roomy && roomy.length <= (way ?? usual).length) return roomy
    const isTight = (box: Box) => isMet(box, TIGHT) && runsAlong(box)
    return wayBeside((box) => (isTight(box) ? TIGHT : isMet(box, ON_BORDER) ? ON_BORDER : 0)) ?? way
  }
  const isFree = (line: readonly Point[]) => !seen.some((box) => !isHeld(box) && runsThrough(line, box))
  const way = wayPast(whole)
  // Where it is narrow, a line may use the room around a picture.
  const closer = isFree(way ?? usual) ? way : (wayPast(seen) ?? usual)
  const found = isFree(closer ?? usual) ? closer : way
  const struckBy = (line: readonly Point[]) => words.filter((box) => runsThrough(line, box)).length
  const struck = struckBy(found ?? usual)
  if (!struck) return found
  const hasRoom = (line: readonly Point[]) =>
    [line.slice(0, 2), line.slice(-2)].every((piece) => lengthOf(piece) > ON_BORDER)
  const shown = seen.filter((box) => !isHeld(box))
  const wide = shown.map((box) => (isHeld(withBorder(box, NEAR_BORDER)) ? box : withBorder(box, NEAR_BORDER)))
  // Names under the shapes themselves can't be passed, others still can.
  for (const names of [words, words.filter((box) => !isHeld(box))]) {
    const most = names === words ? 0 : struck - 1
    for (const boxes of [wide, shown]) {
      const readable = past(found ?? usual, [...boxes, ...names])
      const isBetter = readable && hasRoom(readable) && struckBy(readable) <= most
      if (isBetter && (isFree(readable) || !isFree(found ?? usual))) return readable
    }
  }
  return found
}

const lengthOf = ([a, b]: readonly Point[]) => Math.abs(a!.x - b!.x) + Math.abs(a!.y - b!.y)

/** On the border of a shape, or this near to it, a line looks like a part of its outline. */
const ON_BORDER = 4
/** A line that would run so near along a shape is worth a longer way. */
const TIGHT = 6
const withBorder = ({ x, y, width, height }: Box, border = ON_BORDER): Box => ({
  x: x - border,
  y: y - border,
  width: width + 2 * border,
  height: height + 2 * border,
})
const endsOfWay = (way: readonly Point[]): readonly Piece[] => [
  [way[0]!, way[1]!],
  [way.at(-2)!, way.at(-1)!],
]
const endsRunThrough = (way: readonly Point[], box: Box): boolean =>
  endsOfWay(way).some((piece) => runsThrough(piece, box))

/** Nearer to the border of a lane, a divider or a shape, a line can't be told from its outline. */
const NEAR_BORDER = 8
const BESIDE_BORDER = 12

/** So much room between a step and its lane's border shows a line and its arrow between them. */
const LEAST_INSIDE = 20

/** The line within the lane of both its ends, where it would leave that for a piece and there is room for it inside. */
function withinLane(route: readonly Point[], others: () => readonly VsdxElement[]): readonly Point[] {
  if (route.length < 4) return route
  const { borders, kept } = boxesIn(others())
  const [start, end] = [route[0]!, route.at(-1)!]
  const holds = ({ x, y, width, height }: Box, point: Point) =>
    point.x >= x && point.x <= x + width && point.y >= y && point.y <= y + height
  const [lane] = borders
    .filter((box) => holds(box, start) && holds(box, end))
    .toSorted((a, b) => a.width * a.height - b.width * b.height)
  if (!lane) return route
  let points = route
  for (let i = 1; i < route.length - 2; i++) {
    const [across, size] = isLevel([points[i]!, points[i + 1]!])
      ? (['y', 'height'] as const)
      : (['x', 'width'] as const)
    const [at, first, last] = [points[i]![across], lane[across], lane[across] + lane[size]]
    if (at >= first && at <= last) continue
    const beside = [points[i - 1]![across], points[i + 2]![across]]
    const [border, nearest] = at < first ? [first, Math.min(...beside)] : [last, Math.max(...beside)]
    if (Math.abs(nearest - border) < LEAST_INSIDE) continue
    points = withPieceAt(points, i, [(border + nearest) / 2], kept) ?? points
  }
  return points
}

/** The line with its pieces between two bends beside the borders of lanes and shapes, where they would run on them. */
function besideBorders(route: readonly Point[], others: () => readonly VsdxElement[]): readonly Point[] {
  if (route.length < 4) return route
  const { borders, obstacles, kept } = boxesIn(others())
  let points = route
  for (let i = 1; i < route.length - 2; i++) {
    for (const boxes of [borders, obstacles]) {
      const piece = [points[i]!, points[i + 1]!] as const
      const border = borderAt(piece, boxes)
      if (border === undefined) continue
      const side = piece[0][isLevel(piece) ? 'y' : 'x'] > border ? BESIDE_BORDER : -BESIDE_BORDER
      points = withPieceAt(points, i, [border + side, border - side], kept) ?? points
    }
  }
  return points
}

/** The place across a piece of a line of the first side of a box that it can't be told from. */
function borderAt(piece: readonly [Point, Point], boxes: readonly Box[]): number | undefined {
  const [a, b] = piece
  const [across, along, size, length] = isLevel(piece)
    ? (['y', 'x', 'height', 'width'] as const)
    : (['x', 'y', 'width', 'height'] as const)
  const [from, to] = [Math.min(a[along], b[along]), Math.max(a[along], b[along])]
  for (const box of boxes) {
    if (to <= box[along] || from >= box[along] + box[length]) continue
    if (Math.abs(box[across] - a[across]) < NEAR_BORDER) return box[across]
    if (Math.abs(box[across] + box[size] - a[across]) < NEAR_BORDER) return box[across] + box[size]
  }
  return undefined
}

const isLevel = ([a, b]: readonly [Point, Point]) => Math.abs(a.y - b.y) < 0.01

/**
 * The line with the piece after a bend at the first of some places, where the pieces before and after it go the same way
 * as before, and no further shape is met.
 */
function withPieceAt(
  points: readonly Point[],
  bend: number,
  places: readonly number[],
  obstacles: readonly Box[],
  isFree: (next: readonly Point[]) => boolean = () => true,
): readonly Point[] | undefined {
  const across = isLevel([points[bend]!, points[bend + 1]!]) ? 'y' : 'x'
  const moved = places.map((place) =>
    points.map((point, at) => (at === bend || at === bend + 1 ? { ...point, [across]: place } : point)),
  )
  const isAlike = (next: readonly Point[]) =>
    [bend - 1, bend + 1].every((at) => {
      const [was, is] = [points, next].map((line) => line[at + 1]![across] - line[at]![across]) as [number, number]
      return was * is > 0
    }) && !obstacles.some((box) => runsThrough(next, box) && !runsThrough(points, box))
  return moved.find((next) => isFree(next) && isAlike(next))
}

const ARROW_LENGTH = 14
/** What the arrow at a line's end covers. */
function arrowOf(corners: readonly Point[]): Box | undefined {
  const [bend, end] = corners.slice(-2)
  if (!bend || !end) return undefined
  const back = { x: Math.sign(bend.x - end.x) * ARROW_LENGTH, y: Math.sign(bend.y - end.y) * ARROW_LENGTH }
  return spanned(end, { x: end.x + back.x, y: end.y + back.y }, ON_BORDER)
}

/** Nearer to one another, lines can't be told apart. */
const NEAR_LINE = 6
const BESIDE_LINE = 8
const FARTHEST_BESIDE = 5 * BESIDE_LINE
/** Where one turns off and, so near to it, the other begins on about the same level, they look like one line. */
const [NEAR_END, NEAR_LEVEL] = [4 * BESIDE_LINE, 2 * BESIDE_LINE]
/** Where there is less room, this has to do between two on the very same level. */
const NEAR_TURN = 3 * BESIDE_LINE - 1
/** Between a line and the label of another. */
const LEAST_ROOM = 3

function extentOf(corners: readonly Point[]) {
  const [xs, ys] = [corners.map(({ x }) => x), corners.map(({ y }) => y)]
  return { left: Math.min(...xs), top: Math.min(...ys), right: Math.max(...xs), bottom: Math.max(...ys) }
}

interface Way {
  readonly corners: readonly Point[]
  readonly extent: ReturnType<typeof extentOf>
  readonly label: Box | undefined
  readonly arrow: Box | undefined
}
const ways = new WeakMap<VsdxConnector, Way>()
function wayOf(line: VsdxConnector): Way {
  let way = ways.get(line)
  if (!way) {
    const corners = cornersOf(line.path)
    const label = isLabelled(line) ? labelBox(line, placeOf(line)) : undefined
    const arrow = line.endArrow && line.endArrow !== 'none' ? arrowOf(corners) : undefined
    ways.set(line, (way = { corners, extent: extentOf(corners), label, arrow }))
  }
  return way
}

/** The lines around a route; kin are those that come from or lead to the same place. */
function linesNear(route: readonly Point[], line: VsdxConnector, others: () => readonly VsdxElement[]) {
  const [start, end] = [route[0]!, route.at(-1)!]
  const { left, top, right, bottom } = extentOf(route)
  const isFar = ({ extent }: Way) =>
    extent.left > right + FARTHEST_BESIDE ||
    extent.right < left - FARTHEST_BESIDE ||
    extent.top > bottom + FARTHEST_BESIDE ||
    extent.bottom < top - FARTHEST_BESIDE
  const isNear = (a: Point, b: Point) => Math.abs(a.x - b.x) < 1 && Math.abs(a.y - b.y) < 1
  const strangers: VsdxConnector[] = []
  const kin: VsdxConnector[] = []
  const elements = others()
  for (const place of boxesIn(elements).lines) {
    const other = elements[place] as VsdxConnector
    if (other.connectorType !== 'elbow' || other.id === line.id) continue
    const way = wayOf(other)
    if (isFar(way)) continue
    const { corners } = way
    if (corners.length < 2) continue
    const isKin = isNear(corners[0]!, start) || isNear(corners.at(-1)!, end)
    if (isKin) kin.push(other)
    else strangers.push(other)
  }
  return { strangers, kin }
}

type Piece = readonly [Point, Point]

const piecesOf = (corners: readonly Point[]): readonly Piece[] =>
  corners.slice(1).map((end, i) => [corners[i]!, end] as const)

const boxOfPiece = ([a, b]: Piece): Box =>
  withBorder(
    { x: Math.min(a.x, b.x), y: Math.min(a.y, b.y), width: Math.abs(a.x - b.x), height: Math.abs(a.y - b.y) },
    1,
  )

/** Where two pieces run on the same place, for longer than lines do that turn off beside one another. */
function sharedPlace(piece: Piece, other: Piece, most = NEAR_TURN): Box | undefined {
  if (isLevel(piece) !== isLevel(other)) return undefined
  const [across, along, length] = isLevel(piece) ? (['y', 'x', 'width'] as const) : (['x', 'y', 'height'] as const)
  const [a, b] = [boxOfPiece(piece), boxOfPiece(other)]
  const start = Math.max(a[along], b[along])
  const shared = Math.min(a[along] + a[length], b[along] + b[length]) - start
  const isThere = Math.abs(a[across] - b[across]) < NEAR_LINE && shared > most
  return isThere ? { ...b, [along]: start, [length]: shared } : undefined
}

/** The other piece, if this one crosses it. */
const crossedPiece = (piece: Piece, other: Piece): Box | undefined =>
  isLevel(piece) !== isLevel(other) && runsThrough(piece, boxOfPiece(other)) ? boxOfPiece(other) : undefined

/**
 * The way that leaves room for other lines: where its first or last piece, which can't be moved aside, would run on
 * another line, or where it crosses others on its way round a shape, though that is as short on the other side.
 */
function pastLines(
  { way: usual, isDetour }: { readonly way: readonly Point[]; readonly isDetour: boolean },
  line: VsdxConnector,
  { others, isSettled }: Around,
  wayPast: (lines: readonly Box[]) => readonly Point[],
): readonly Point[] {
  const met = (way: readonly Point[], own: readonly Piece[], meeting: typeof sharedPlace) =>
    linesNear(way, line, others).strangers.flatMap((other) => {
      const pieces = piecesOf(wayOf(other).corners)
      const places = own.flatMap((one) => pieces.flatMap((piece) => meeting(one, piece) ?? []))
      return places.length && isSettled(other) ? places : []
    })
  const sharedBy = (way: readonly Point[]) => met(way, endsOfWay(way), sharedPlace)
  const crossedBy = (way: readonly Point[]) => met(way, piecesOf(way), crossedPiece)
  const { kept } = boxesIn(others())
  const isWorse = (way: readonly Point[]) =>
    endsOfWay(way).some((piece) => lengthOf(piece) < 2 * NEAR_BORDER) ||
    sharedBy(way).length > 0 ||
    kept.some((box) => runsThrough(way, box) && !runsThrough(usual, box))

  const shared = sharedBy(usual)
  if (shared.length) {
    const way = wayPast(shared)
    if (!isWorse(way)) return way
  }
  const crossed = isDetour ? crossedBy(usual) : []
  if (!crossed.length) return usual
  const way = wayPast(crossed)
  const isAsShort = way.length <= usual.length && wholeLength(way) < wholeLength(usual) + 2 * NEAR_LINE
  return isAsShort && !isWorse(way) && crossedBy(way).length < crossed.length ? way : usual
}

const wholeLength = (route: readonly Point[]) => piecesOf(route).reduce((sum, piece) => sum + lengthOf(piece), 0)

/**
 * The line with its pieces between two bends beside those of others, and off their labels. With lines that come from or
 * lead to the same place it shares the way.
 */
function besideLines(route: readonly Point[], line: VsdxConnector, { others, isSettled }: Around): readonly Point[] {
  if (route.length < 4) return route
  const { strangers, kin } = linesNear(route, line, others)
  const { borders, obstacles, kept } = boxesIn(others())
  /** How near the pieces of another line run beside this one, and how long; a negative length is a gap. */
  const besides = ({ corners }: Way, piece: readonly [Point, Point]) => {
    const [across, along] = isLevel(piece) ? (['y', 'x'] as const) : (['x', 'y'] as const)
    const [from, to] = [Math.min(piece[0][along], piece[1][along]), Math.max(piece[0][along], piece[1][along])]
    return corners.slice(1).map((b, i) => {
      const a = corners[i]!
      return {
        place: a[across],
        distance: Math.max(Math.abs(a[across] - piece[0][across]), Math.abs(b[across] - piece[0][across])),
        length: Math.min(to, Math.max(a[along], b[along])) - Math.max(from, Math.min(a[along], b[along])),
      }
    })
  }
  const isApart = (piece: readonly [Point, Point], ends: readonly [number, number] = [NEAR_END, NEAR_LEVEL]) => {
    const [nearEnd, nearLevel] = ends
    return !strangers.some((other) => {
      const isShared = besides(wayOf(other), piece).some(({ distance, length }) =>
        length > 0 ? distance < NEAR_LINE : distance < nearLevel && length > -nearEnd,
      )
      return isShared && isSettled(other)
    })
  }
  const isOffLabels = (piece: readonly [Point, Point], room = 0) =>
    ![...strangers, ...kin].some((other) => {
      const { label } = wayOf(other)
      return label && isRunThrough(withBorder(label, room), piece) && isSettled(other)
    })
  const isOffArrows = (piece: readonly [Point, Point]) =>
    !strangers.some((other) => {
      const { arrow } = wayOf(other)
      return arrow && isRunThrough(arrow, piece) && isSettled(other)
    })
  let points = route
  for (let i = 1; i < route.length - 2; i++) {
    const piece = [points[i]!, points[i + 1]!] as const
    const isUsual = isApart(piece)
    if (isUsual && isOffLabels(piece)) continue
    const across = isLevel(piece) ? 'y' : 'x'
    const places = [0, 1, -1, 2, -2, 3, -3, 4, -4, 5, -5].map((step) => piece[0][across] + step * BESIDE_LINE)
    const near = places.slice(0, 7)
    const isOff = (boxes: readonly Box[], place: number) => {
      const [a, b] = piece.map((point) => ({ ...point, [across]: place }))
      return borderAt([a!, b!], boxes) === undefined
    }
    const isOffBorders = (place: number) => isOff(borders, place)
    const isClear = (place: number) => isOffBorders(place) && isOff(obstacles, place)
    /** With the pieces before and after it, which became longer or shorter, apart from others as well. */
    const freed = (among: readonly number[], pieces: readonly number[], ends?: readonly [number, number]) =>
      withPieceAt(points, i, among, kept, (next) => pieces.every((at) => isApart([next[at]!, next[at + 1]!], ends)))
    const all = [i, i - 1, i + 1]
    const moved = (among: readonly number[]) =>
      freed(among, all) ?? freed(among, all, [NEAR_TURN, NEAR_LINE]) ?? freed(among, all, [NEAR_LINE, NEAR_LINE])
    const apart = isUsual
      ? points
      : (moved(near.filter(isClear)) ??
        moved(places.filter(isClear)) ??
        moved(near.filter(isOffBorders)) ??
        moved(places.filter(isOffBorders)) ??
        moved(near) ??
        freed(near, [i], [NEAR_LINE, NEAR_LINE]) ??
        points)
    const isReadable = (place: number, room: number) => {
      const [a, b] = piece.map((point) => ({ ...point, [across]: place }))
      return isClear(place) && isOffLabels([a!, b!], room) && isOffArrows([a!, b!])
    }
    points = apart
    if (isOffLabels([apart[i]!, apart[i + 1]!])) continue
    // Between a label and a shape near it there may be room in between these only.
    const between = places.map((place) => place + BESIDE_LINE / 2)
    const readable = (among: readonly number[], room: number) => moved(among.filter((at) => isReadable(at, room)))
    points = readable(places, 0) ?? readable(between, LEAST_ROOM) ?? apart
  }
  // So near beside each other, two lines to one place would look like a thick one.
  for (let i = 1; i < route.length - 2; i++) {
    const piece = [points[i]!, points[i + 1]!] as const
    const places = kin.flatMap((other) =>
      besides(wayOf(other), piece).flatMap(({ place, distance, length }) =>
        length > 0 && distance < NEAR_LINE && isSettled(other) ? place : [],
      ),
    )
    if (places.length > 0) points = withPieceAt(points, i, places, kept) ?? points
  }
  const settled = kin.filter(isSettled).map((other) => wayOf(other).corners)
  for (const other of settled) points = besideFacing(points, other, kept)
  const isFree = (piece: Piece) => isApart(piece) && borderAt(piece, borders) === undefined
  return line.text ? withRoomForLabel(points, line, settled, kept, isFree) : points
}

/** Where lines to one place share their way, a label would seem to be that of both: its line runs beside the others. */
function withRoomForLabel(
  points: readonly Point[],
  line: VsdxConnector,
  others: readonly (readonly Point[])[],
  obstacles: readonly Box[],
  isFree: (piece: Piece) => boolean,
): readonly Point[] {
  const lengths = piecesOf(points).slice(1, -1).map(lengthOf)
  const bend = 1 + lengths.indexOf(Math.max(...lengths))
  const pieceOf = (way: readonly Point[]): Piece => [way[bend]!, way[bend + 1]!]
  const isReadable = (way: readonly Point[]) => {
    const [a, b] = pieceOf(way)
    const label = labelBox({ ...line, path: pathOf(way) }, { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 })
    return !others.some((other) => isRunThrough(label, other))
  }
  if (isReadable(points)) return points
  const place = points[bend]![isLevel(pieceOf(points)) ? 'y' : 'x']
  const places = [1, -1, 2, -2, 3, -3, 4, -4, 5, -5].map((step) => place + step * BESIDE_LINE)
  return withPieceAt(points, bend, places, obstacles, (way) => isReadable(way) && isFree(pieceOf(way))) ?? points
}

/** Two lines to one place that come towards each other don't meet: they would look like a line between their shapes. */
function besideFacing(points: readonly Point[], other: readonly Point[], obstacles: readonly Box[]): readonly Point[] {
  const [start, bend, from, turn] = [points[0]!, points[1]!, other[0]!, other[1]!]
  const [across, along] = isLevel([start, bend]) ? (['y', 'x'] as const) : (['x', 'y'] as const)
  const sign = Math.sign(bend[along] - start[along])
  const isAhead = Math.abs(from[across] - start[across]) < NEAR_LINE && (from[along] - start[along]) * sign > 0
  const comesNear = (turn[along] - from[along]) * sign < 0 && (turn[along] - bend[along]) * sign < BESIDE_LINE
  if (!isAhead || !comesNear) return points
  const places = [2, 1].map((times) => turn[along] - sign * times * BESIDE_LINE)
  return withPieceAt(points, 1, places, obstacles, ([, next]) => lengthOf([start, next!]) > NEAR_BORDER) ?? points
}

/** How far from the level of another line one that crosses it turns off, rather the first. */
const CROSSING_LEVELS = [4, 3, 2, 1].map((times) => times * BESIDE_LINE)

/**
 * Where two lines between the same rows change sides, each begins right above the other's end, and however they turn off
 * they share a piece there. With one more step in its middle the line crosses the other where people see it.
 */
function crossingSeen(route: readonly Point[], line: VsdxConnector, { others, isSettled }: Around): readonly Point[] {
  const [start, bend, , end] = route as readonly [Point, Point, Point, Point]
  if (route.length !== 4) return route
  const [along, across] = isLevel([start, bend]) ? (['x', 'y'] as const) : (['y', 'x'] as const)
  const sign = Math.sign(end[along] - start[along])
  const { strangers } = linesNear(route, line, others)
  /** On which level another line goes over from this one's end to its start. */
  const levelOf = (other: VsdxConnector) => {
    const { corners } = wayOf(other)
    if (corners.length !== 4 || !isSettled(other)) return []
    const isAlike = Math.sign(corners[3]![along] - corners[0]![along]) === sign
    const [first, turn, next, last] = isAlike ? corners : corners.toReversed()
    const changesSides =
      Math.abs(first![across] - end[across]) < NEAR_LINE && Math.abs(last![across] - start[across]) < NEAR_LINE
    return changesSides && Math.abs(turn![along] - next![along]) < 0.01 ? turn![along] : []
  }
  const [level] = strangers.flatMap(levelOf)
  if (level === undefined || Math.abs(end[across] - start[across]) < NEAR_END) return route
  const { kept } = boxesIn(others())
  const at = (place: number, beside: number) => ({ [along]: place, [across]: beside }) as unknown as Point
  for (const apart of CROSSING_LEVELS) {
    const [from, to] = [level - sign * apart, level + sign * apart]
    const hasRoom = Math.min((from - start[along]) * sign, (end[along] - to) * sign) >= 2 * NEAR_BORDER
    if (!hasRoom) continue
    for (const share of [1 / 2, 1 / 3, 2 / 3]) {
      const middle = start[across] + (end[across] - start[across]) * share
      const steps = [at(from, start[across]), at(from, middle), at(to, middle), at(to, end[across])]
      const next = [start, ...steps, end]
      const isShared = strangers.some((other) =>
        piecesOf(wayOf(other).corners).some((piece) => piecesOf(next).some((one) => sharedPlace(one, piece))),
      )
      if (!isShared && !kept.some((box) => runsThrough(next, box) && !runsThrough(route, box))) return next
    }
  }
  return route
}

/** Whether the line goes back into the shape that it comes from at this end. */
function turnsBack({ x, y, width, height }: VsdxConnector, { direction }: End, bend: Point, isEnd = false): boolean {
  const [fromX, fromY] = isEnd ? [x + width, y + height] : [x, y]
  return direction !== undefined && (bend.x - fromX) * direction.x + (bend.y - fromY) * direction.y < -1
}

/** The first and last bend keep the direction of the line's first and last piece. */
function slideBends(connector: VsdxConnector, before: VsdxConnector): Point[] {
  const bends = [...connector.routePoints!]
  if (before.routePoints !== connector.routePoints) return bends
  const slide = (index: number, was: Point, is: Point) => {
    const bend = bends[index]!
    const isUpright = Math.abs(bend.x - was.x) < Math.abs(bend.y - was.y)
    bends[index] = isUpright ? { x: is.x, y: bend.y } : { x: bend.x, y: is.y }
  }
  const endOf = ({ x, y, width, height }: VsdxConnector) => ({ x: roundLength(x + width), y: roundLength(y + height) })
  slide(0, before, connector)
  slide(bends.length - 1, endOf(before), endOf(connector))
  return bends
}
