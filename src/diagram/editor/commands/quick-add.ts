import { type Box, selectionBounds } from '@/graphics/shapes'
import {
  boxOf,
  containerOf,
  heldShape,
  isBareGroup,
  isDivider,
  isFloor,
  isInside,
  isPainted,
  isTouching,
  laneBand,
  lineAxis,
  type Point,
  shiftElement,
  standingOn,
  type VsdxAction,
  type VsdxConnector,
  type VsdxElement,
  type VsdxImage,
  type VsdxPage,
  type VsdxShape,
} from '../../model'
import type { DiagramEditor } from '../editor-context'
import { textChangesAt } from '../typed-texts'
import { deeperLaneActions, laneAfter, laneBesideActions, longerLaneActions, updatedBy } from '../stage/lanes'
import { boxWithNames, grownPage, growthActions } from '../stage/page-growth'
import { dressedLine, lineLookFrom } from './connectors'
import { asSeen } from './formats'
import { freePlaceNear, obstaclesAround } from './free-place'
import { type GrowDirection, nearestConnectionSite } from './glue'
import type { ElementIdentity } from './shapes'

/** The side that the connector leaves, and the one of the new element at which it arrives. */
const QUICK_ADD_SITES: Readonly<Record<GrowDirection, readonly [from: number, to: number]>> = {
  up: [0, 2],
  right: [1, 3],
  down: [2, 0],
  left: [3, 1],
}

const GAP = 80
const MARGIN = 20
const CLEARANCE = 20
/** So near to the middle of others it stands in one row with them: a line from there would have a step. */
const NEAR_ROW = 10
/** Between two steps with less room than that on both sides it stands nearer to its source, by so much. */
const NEARER = [CLEARANCE, 2 * CLEARANCE]
/** Places beside the first one, nearest first. */
const LANES = [0, 1, -1, 2, -2, 3, -3]

const gapBetween = (a: Box, b: Box): number =>
  Math.max(b.x - a.x - a.width, a.x - b.x - b.width, b.y - a.y - a.height, a.y - b.y - b.height)

/**
 * Where a new element of this size stands beside the source: in the first lane in which nothing is in its way, and on
 * the swimlane or frame of the source if there is a place. On a crowded page it stands farther away, and past the edge of
 * a full one, or of one that grows where it goes on a row of others that the source has.
 */
export function quickAddPosition(
  source: VsdxElement,
  page: VsdxPage,
  direction: GrowDirection,
  { width, height }: Pick<VsdxElement, 'width' | 'height'> = source,
  growsPage = false,
): Point {
  const [x, y] = [source.x + (source.width - width) / 2, source.y + (source.height - height) / 2]
  const isAcross = direction === 'left' || direction === 'right'
  const sign = direction === 'left' || direction === 'up' ? -1 : 1
  const inRow = (place: number, [start, size]: readonly ['x', 'width'] | readonly ['y', 'height']) => {
    const shapes = page.elements.filter(
      (one) => one !== source && one.kind !== 'connector' && !one.hidden && !isFloor(one),
    )
    const offsets = shapes.map((one) => one[start] + one[size] / 2 - place - (size === 'width' ? width : height) / 2)
    const nearest = offsets.toSorted((a, b) => Math.abs(a) - Math.abs(b))[0] ?? 0
    return Math.abs(nearest) < NEAR_ROW ? place + nearest : place
  }
  const first = isAcross
    ? { x: inRow(x + sign * ((source.width + width) / 2 + GAP), ['x', 'width']), y }
    : { x, y: inRow(y + sign * ((source.height + height) / 2 + GAP), ['y', 'height']) }
  const clamp = (value: number, most: number) => Math.max(MARGIN, Math.min(most, value))
  const onPage = (point: Point): Point => ({
    x: clamp(point.x, page.width - width - MARGIN),
    y: clamp(point.y, page.height - height - MARGIN),
  })
  // The source is in the way itself where the page ends beside it.
  const obstacles = [source, ...obstaclesAround(source, page.elements)]
  // The name of a line between phases stands above it, not along it.
  const taken = obstacles.map((one) => (isDivider(one) ? boxOf(one) : boxWithNames(one)))
  // The new one will have its name where the source has it.
  const named = taken[0]!
  const below = named.y + named.height - source.y - source.height
  // As near to a line between phases as the source, so that both stand in one row.
  const clearances = obstacles.map((one, index) =>
    isDivider(one) ? Math.max(0, Math.min(CLEARANCE, gapBetween(boxOf(source), taken[index]!))) : CLEARANCE,
  )
  const isFree = (at: Point) =>
    !taken.some((one, index) => {
      const clearance = clearances[index]!
      return (
        at.x < one.x + one.width + clearance &&
        at.x + width + clearance > one.x &&
        at.y < one.y + one.height + clearance &&
        at.y + height + below + clearance > one.y
      )
    })
  const depth = isAcross ? height : width
  const beside = (by: number) => onPage(isAcross ? { x: first.x, y: first.y + by } : { x: first.x + by, y: first.y })
  const nearer = (by: number) =>
    onPage(isAcross ? { x: first.x - sign * by, y: first.y } : { x: first.x, y: first.y - sign * by })
  const lanes = [
    ...LANES.map((lane) => beside(lane * (depth + 2 * CLEARANCE))),
    // Where a swimlane has no more room, before what is in the way, or close beside it.
    ...NEARER.map(nearer),
    ...[1, -1].map((side) => beside(side * (depth + CLEARANCE))),
  ]
  const free = lanes.filter(isFree)
  const floor = containerOf(page.elements, source)
  const floors = page.elements.filter((one) => isFloor(one) && !one.hidden).map(boxOf)
  const boxAt = (at: Point) => ({ ...at, width, height })
  const middleAt = (at: Point) => ({ x: at.x + width / 2, y: at.y + height / 2, width: 0, height: 0 })
  // What is larger than its lane sticks out of it, and the next one in its row as far.
  const ground = floor && selectionBounds([boxOf(floor), boxOf(source)])
  const sticksOut = floor !== undefined && !isInside(boxOf(source), boxOf(floor))
  const isOnFloor = (at: Point) => ground && isInside(boxAt(at), ground)
  /** Behind what stands in the same row of the floor. */
  const fartherOnFloor = () => {
    if (!floor) return undefined
    const steps = Math.ceil((isAcross ? floor.width : floor.height) / CLEARANCE)
    const row = Array.from({ length: steps }, (_, index) => {
      const by = sign * (index + 1) * CLEARANCE
      return isAcross ? { x: first.x + by, y: first.y } : { x: first.x, y: first.y + by }
    })
    const places = row.filter((at) => isOnFloor(at) && isFree(at))
    // Rather with room for a label on the next line.
    const gap = sign * (GAP - CLEARANCE)
    const isRoomy = ({ x, y }: Point) => isFree(isAcross ? { x: x - gap, y } : { x, y: y - gap })
    return places.find(isRoomy) ?? places[0]
  }
  /** At the end of the row of those to which the source leads already, as people below their manager. */
  const inRowOfOthers = () => {
    const [across, along] = isAcross ? (['x', 'y'] as const) : (['y', 'x'] as const)
    const leadsTo = ({ sourceShapeId }: VsdxElement) =>
      page.elements.some(
        (one) =>
          one.kind === 'connector' && one.fromShapeId === source.sourceShapeId && one.toShapeId === sourceShapeId,
      )
    const row = obstacles.filter((one) => Math.abs(one[across] - first[across]) < NEAR_ROW && leadsTo(one))
    if (!growsPage || floor || row.length < 2) return undefined
    const end = Math.max(...row.map((one) => one[along] + (isAcross ? one.height : one.width)))
    const at = { ...first, [along]: end + 2 * CLEARANCE }
    return isFree(at) ? at : undefined
  }
  const crowd = { page, obstacles: taken, floors }
  const place =
    free.find(isOnFloor) ?? fartherOnFloor() ?? free[0] ?? inRowOfOthers() ?? freePlaceNear(boxAt(first), crowd)
  // On another swimlane it stands in one row with the steps that are there, else in the middle. Farther away only where it
  // would lie across the border and belong to both, or so close to it that nobody would leave it.
  const lane = page.elements.find((one) => one !== floor && laneBand(one) && isInside(middleAt(place), boxOf(one)))
  const isAcrossBorder = (at: Point) =>
    !(sticksOut && isOnFloor(at)) && floors.some((one) => isTouching(boxAt(at), one) && !isInside(boxAt(at), one))
  const settled = (at: Point) => (isAcrossBorder(at) ? freePlaceNear(boxAt(at), crowd) : at)
  if (!lane) return settled(place)
  const isUpright = laneBand(lane)?.axis === 'y'
  const [axis, size, length] = isUpright ? (['x', 'width', width] as const) : (['y', 'height', height] as const)
  const room = boxOf(lane)
  const spare = room[size] - length
  if (spare < 0) return settled(place)
  const middle = room[axis] + spare / 2
  const isNear = (start: number) => Math.abs(start - place[axis]) <= GAP
  const [row] = obstacles
    .filter((one) => isInside(boxOf(one), room))
    .map((one) => one[axis] + (one[size] - length) / 2)
    .filter(isNear)
    .toSorted((one, other) => Math.abs(one - place[axis]) - Math.abs(other - place[axis]))
  const isWithin = place[axis] >= room[axis] + MARGIN && place[axis] <= room[axis] + spare - MARGIN
  const inLane = { ...place, [axis]: row ?? middle }
  return (isWithin && !isNear(inLane[axis])) || !isFree(inLane) ? settled(place) : inLane
}

export interface QuickAdd {
  readonly page: VsdxPage
  readonly source: VsdxShape | VsdxImage
  readonly direction: GrowDirection
  readonly node: ElementIdentity
  readonly line: ElementIdentity
  /** The text of a new shape. */
  readonly text: string
  /** Whether the page makes room for what comes to stand past its edge. */
  readonly growsPage?: boolean
}

/** People and devices are pictures of many members: the next one is a copy with all of them. */
function isCopied(source: VsdxElement): source is VsdxShape {
  if (source.kind !== 'shape') return false
  const isPicture = isBareGroup(source) && source.children!.some(isPainted) && !isFloor(source)
  return lineAxis(source) !== undefined || (isPicture && modelIn(source) === source)
}

function copyBeside({
  page,
  source,
  direction,
  node,
  line,
  growsPage,
}: Omit<QuickAdd, 'text'> & { readonly source: VsdxShape }) {
  const seen = heldShape(source)
  const place = quickAddPosition(seen, page, direction, seen, growsPage)
  const copy = shiftElement(source, place.x - seen.x, place.y - seen.y)
  // Its ends find their places by themselves.
  const connector: VsdxConnector = {
    ...line,
    kind: 'connector',
    connectorType: 'elbow',
    x: seen.x + seen.width / 2,
    y: seen.y + seen.height / 2,
    width: place.x - seen.x,
    height: place.y - seen.y,
    path: '',
    fromShapeId: source.sourceShapeId,
    toShapeId: node.sourceShapeId,
    ...lineLookFrom(page.elements, source),
    zIndex: page.elements.length + 1,
  }
  return { node: { ...copy, ...node }, connector }
}

/** An element like the source beside it, and the connector that leads there. */
export function quickAddNode({ page, source, direction, node, line, text, growsPage }: QuickAdd): {
  readonly node: VsdxShape | VsdxImage
  readonly connector: VsdxConnector
} {
  if (isCopied(source)) return copyBeside({ page, source, direction, node, line, growsPage })
  const model = modelIn(source)
  const place = { ...quickAddPosition(source, page, direction, model, growsPage), zIndex: page.elements.length }
  const added = model.kind === 'image' ? likePicture(model, node, place) : likeShape(model, node, place, text)
  const [from, to] = QUICK_ADD_SITES[direction]
  const start = nearestConnectionSite(source, from)
  const end = nearestConnectionSite(added, to)
  const connector: VsdxConnector = {
    ...line,
    kind: 'connector',
    connectorType: 'elbow',
    x: start.x,
    y: start.y,
    width: end.x - start.x,
    height: end.y - start.y,
    path: '',
    fromShapeId: source.sourceShapeId,
    toShapeId: node.sourceShapeId,
    fromConnectionSite: from,
    toConnectionSite: to,
    fromConnectionPosition: start.position,
    toConnectionPosition: end.position,
    ...(start.index !== undefined && { fromConnectionPointIndex: start.index }),
    ...(end.index !== undefined && { toConnectionPointIndex: end.index }),
    ...lineLookFrom(page.elements, source),
    zIndex: page.elements.length + 1,
  }
  return { node: added, connector }
}

/** The same behind all that stands on a lane that has no more room, for which the lane gets longer. */
function quickAddBehindLane(
  quickAdd: QuickAdd,
  growsPage: boolean,
):
  | (ReturnType<typeof quickAddNode> & {
      readonly longer: readonly VsdxAction[]
      readonly lanes: readonly VsdxElement[]
    })
  | undefined {
  const { page, source, direction } = quickAdd
  const lane = containerOf(page.elements, source)
  const isAcross = lane && laneBand(lane)?.axis === 'x'
  if (!lane || direction !== (isAcross ? 'right' : 'down')) return undefined
  const [from, size] = isAcross ? (['x', 'width'] as const) : (['y', 'height'] as const)
  const { node } = quickAddNode(quickAdd)
  const steps = standingOn(page.elements, [lane]).map(boxOf)
  const end = Math.max(...steps.map((step) => step[from] + step[size]))
  const by = end + GAP + node[size] + MARGIN - lane[from] - lane[size]
  // Pushed back by the page's edge it would leave no room for a label, or stand right at the lane's end.
  const isBehind =
    node[from] >= source[from] + source[size] + GAP - NEAR_ROW &&
    node[from] + node[size] + MARGIN <= lane[from] + lane[size]
  const isBetween = steps.some((step) => step[from] > node[from] + node[size])
  if (
    ((isBehind || isBetween) && isInside(boxOf(node), boxOf(lane))) ||
    by <= 0 ||
    (!growsPage && lane[from] + lane[size] + by > page[size])
  )
    return undefined
  const longer = longerLaneActions(page, lane, by) ?? []
  const lanes = updatedBy(page, longer)
  const elements = page.elements.map((one) => lanes.find(({ id }) => id === one.id) ?? one)
  const after = { ...page, elements, [size]: Math.max(page[size], lane[from] + lane[size] + by + MARGIN) }
  return longer.length ? { ...quickAddNode({ ...quickAdd, page: after }), longer, lanes } : undefined
}

/** The same on the next lane, or on the last one, where that isn't deep enough for it and makes room. */
function quickAddOnNextLane(
  quickAdd: QuickAdd,
  growsPage: boolean,
  after: (actions: readonly VsdxAction[]) => VsdxPage,
) {
  const { page, source, direction } = quickAdd
  const next = laneAfter(page, source, direction)
  if (!next) return undefined
  const isThere = ({ node }: ReturnType<typeof quickAddNode>, lane: VsdxElement) => {
    const [x, y] = [node.x + node.width / 2, node.y + node.height / 2]
    return isInside({ x, y, width: 0, height: 0 }, boxOf(lane))
  }
  const usual = quickAddNode(quickAdd)
  const [start, size] = direction === 'down' ? (['y', 'height'] as const) : (['x', 'width'] as const)
  // On its own lane it comes behind the source.
  const into =
    next === containerOf(page.elements, source) ? source[start] + source[size] + GAP - next[start] : undefined
  const deeper = isThere(usual, next) ? [] : deeperLaneActions(page, next, direction, usual.node, into)
  if (!deeper.length) return undefined
  const roomy = after(deeper)
  const lanes = roomy.elements.filter((one) => isFloor(one) || !page.elements.includes(one))
  const { width, height } = growsPage ? grownPage(page, lanes) : roomy
  const added = quickAddNode({ ...quickAdd, page: { ...roomy, width, height } })
  return isThere(
    added,
    lanes.find(({ id }) => id === next.id)!,
  )
    ? { ...added, longer: deeper, lanes }
    : undefined
}

type Place = Point & { readonly zIndex: number }

const pick = <T extends object, K extends keyof T>(record: T, keys: readonly K[]): Pick<T, K> =>
  Object.fromEntries(keys.flatMap((key) => (record[key] === undefined ? [] : [[key, record[key]]]))) as Pick<T, K>

function likePicture(source: VsdxImage, identity: ElementIdentity, place: Place): VsdxImage {
  const same = pick(source, ['relationshipId', 'src', 'opacity', 'imageFit', 'name', 'altText', 'width', 'height'])
  return { kind: 'image', ...same, ...identity, ...place }
}

/** What a new element takes after: in a group of boxes with names, the first of them. */
function modelIn(source: VsdxShape | VsdxImage): VsdxShape | VsdxImage {
  if (source.kind === 'image' || source.text || !isBareGroup(source) || isFloor(source)) return source
  const isBox = (member: VsdxElement): member is VsdxShape =>
    member.kind === 'shape' && Boolean(member.text) && (member.fill ?? 'none') !== 'none'
  return source.children!.find(isBox) ?? source
}

function likeShape(source: VsdxShape, identity: ElementIdentity, place: Place, text: string): VsdxShape {
  const same = pick(source, [
    'masterId',
    'geometry',
    'connectionPoints',
    'cornerRadius',
    'sourceStencilId',
    'sourceMasterId',
    'sourceMasterGuid',
    'name',
    'semanticRole',
    'width',
    'height',
    'textFormat',
    'textAlignment',
    'verticalAlignment',
    'textMargins',
  ])
  const seen = asSeen(source)
  // Nothing of a group that shows nothing could be taken over.
  const { fill = '#D9EAF7', stroke = '#4472C4', strokeWidth = 1.5 } = isBareGroup(seen) ? {} : seen
  const shapeType = source.shapeType || 'roundedRectangle'
  const like: VsdxShape = { kind: 'shape', shapeType, ...same, ...identity, ...place, fill, stroke, strokeWidth }
  const { geometry } = source
  if (source.text || !geometry?.textSlots?.length) return { ...like, text }
  // The first of several texts is the name.
  return { ...like, ...textChangesAt(source, text, geometry.textSlots[0]!.id) }
}

/** Grows the drawing by one element beside the named or the first selected one, to the right by default. */
export function addConnectedProcess(
  editor: DiagramEditor,
  request?: { readonly elementId: string; readonly direction: GrowDirection },
): void {
  const { value: page } = editor.page
  const source = request
    ? page?.elements.find(({ id }) => id === request.elementId)
    : editor.selection.elements.value[0]
  if (!page || editor.isReadOnly.value || !source || source.kind === 'connector') return
  const { direction = 'right' } = request ?? {}
  const { value: i18n } = editor.i18n
  const identity = editor.nextIdentity(source.kind)
  const growsPage = editor.view.autoSizePage.value
  const add = (element: VsdxElement): VsdxAction => ({ type: 'element.add', pageId: page.id, element })
  const connected = () => {
    const line = editor.nextIdentity('connector')
    const text = i18n.t('drawing.shape.newNode')
    const quickAdd = { page, source, direction, node: identity, line, text, growsPage }
    const after = (actions: readonly VsdxAction[]) =>
      editor.session.value!.probe(actions).pages.find(({ id }) => id === page.id)!
    const onLane = quickAddBehindLane(quickAdd, growsPage) ?? quickAddOnNextLane(quickAdd, growsPage, after)
    const { node, connector } = onLane ?? quickAddNode(quickAdd)
    const growth = growsPage ? growthActions(page, [node, ...(onLane?.lanes ?? [])]) : []
    const [offsetX, offsetY] = [node.x - source.x, node.y - source.y]
    const added: VsdxAction = isCopied(source)
      ? {
          type: 'elements.duplicate',
          pageId: page.id,
          elementIds: [source.id],
          offsetX,
          offsetY,
          identities: [identity],
        }
      : add(node)
    return [...(onLane?.longer ?? []), added, add(dressedLine(editor, connector)), ...growth]
  }
  const text = i18n.t('drawing.shape.newLane')
  const lane = laneBesideActions({ page, lane: source, direction, identity, text, growsPage })
  const result = editor.run(lane ?? connected())
  if (!result || result.noop) return
  // The line may have gone beneath it, to leave a label free.
  const added = editor.page.value?.elements.find(
    ({ id, kind }) => kind !== 'connector' && result.createdIds.includes(id),
  )
  if (added) editor.selection.select([added.id])
}
