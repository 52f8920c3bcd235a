import type { GrowDirection } from '../commands/glue'
import {
  boxOf,
  containerOf,
  isContainer,
  isDivider,
  isFloor,
  isList,
  isPhase,
  isSwimlane,
  isTouching,
  laneBand,
  membersOfList,
  mountedIn,
  ownBand,
  type Point,
  shiftElement,
  standingOn,
  type VsdxAction,
  type VsdxElement,
  type VsdxPage,
  withContents,
  withListMembers,
} from '../../model'
import { growthActions } from './page-growth'

/** What goes along when the elements are moved: all that stands on a lane, in a container or in a rack among them. */
export function withLaneContents(
  { elements }: Pick<VsdxPage, 'elements'>,
  moved: readonly VsdxElement[],
): readonly VsdxElement[] {
  const lanes = moved.filter(isContainer)
  const mounted = mountedIn(elements, moved)
  if (!lanes.length && !mounted.length) return moved
  const known = new Set(moved)
  // Members of lists are held fast only against being taken out.
  const members = new Set(withListMembers(elements, moved.filter(isList)))
  const isFree = (element: VsdxElement) =>
    !element.hidden && (!element.locked || members.has(element)) && !known.has(element)
  const standing = new Set([...(lanes.length ? standingOn(elements, lanes) : []), ...mounted])
  return [...moved, ...[...standing].filter(isFree)]
}

const isLane = (element: VsdxElement) => isFloor(element) && !element.rotation

/** The one lane among the elements, if the others stand on it. */
export function laneWithContents(
  { elements }: Pick<VsdxPage, 'elements'>,
  moved: readonly VsdxElement[],
): VsdxElement | undefined {
  const [lane, another] = moved.filter(isLane)
  if (!lane || another) return undefined
  const contents = new Set(withContents(elements, [lane]))
  return moved.every((one) => contents.has(one)) ? lane : undefined
}

/** What moved elements are lined up with: lanes with each other, not with the many shapes that stand on them. */
export function snapPartners(elements: readonly VsdxElement[], moved: readonly VsdxElement[]): readonly VsdxElement[] {
  if (!moved.every(isLane)) return elements
  const lanes = elements.filter(isLane)
  return lanes.some((lane) => !moved.includes(lane)) ? lanes : elements
}

/** Lanes belong together when they are equally long and touch, give or take so many pixels. */
const NEAR = 2
const isNear = (a: number, b: number) => Math.abs(a - b) <= NEAR

interface Slot {
  readonly lane: VsdxElement
  readonly start: number
  readonly end: number
}

/** The lanes that lie side by side with this one, in order. */
function neighboursOf(elements: readonly VsdxElement[], lane: VsdxElement, isBelow: boolean): readonly Slot[] {
  const slotOf = (one: VsdxElement): Slot =>
    isBelow ? { lane: one, start: one.y, end: one.y + one.height } : { lane: one, start: one.x, end: one.x + one.width }
  const [across, length] = isBelow ? (['x', 'width'] as const) : (['y', 'height'] as const)
  const free = elements.filter(
    (one) =>
      one !== lane &&
      isLane(one) &&
      !one.hidden &&
      !one.locked &&
      isNear(one[across], lane[across]) &&
      isNear(one[length], lane[length]),
  )
  const slots = free.map(slotOf)
  const found = [slotOf(lane)]
  const next = (isNext: (slot: Slot) => boolean) => slots.find((slot) => !found.includes(slot) && isNext(slot))
  for (let one; (one = next(({ start }) => isNear(start, found.at(-1)!.end)));) found.push(one)
  for (let one; (one = next(({ end }) => isNear(end, found[0]!.start)));) found.unshift(one)
  return found
}

/** The lanes among which it lies, and whether these lie below each other. */
function laneRow({ elements }: VsdxPage, lane: VsdxElement): readonly [boolean, readonly Slot[]] {
  const [below, beside] = [neighboursOf(elements, lane, true), neighboursOf(elements, lane, false)]
  return below.length >= beside.length ? [true, below] : [false, beside]
}

/** What is dropped by eye and hardly leaves a gap, at most so many pixels, is meant to lie beside the others. */
const gapByEye = ({ width, height }: VsdxElement) => Math.min(width, height) / 3

/**
 * A lane that is dropped among its neighbours takes its place in their order, and those that it passed make room. One that
 * passed none goes back to its place, without any action. Nothing when it goes elsewhere.
 */
export function laneOrderActions(page: VsdxPage, lane: VsdxElement, way: Point): VsdxAction[] | undefined {
  if (!isLane(lane)) return undefined
  const [isBelow, slots] = laneRow(page, lane)
  const from = slots.findIndex((slot) => slot.lane === lane)
  const [along, across] = isBelow ? [way.y, way.x] : [way.x, way.y]
  const [start, end] = [slots[from]!.start + along, slots[from]!.end + along]
  const others = slots.toSpliced(from, 1)
  const gap = gapByEye(lane)
  const isAmongThem = others.length > 0 && end > others[0]!.start - gap && start < others.at(-1)!.end + gap
  if (!isAmongThem || Math.abs(across) > (isBelow ? lane.width : lane.height) / 2) return undefined
  const middleOf = (slot: Slot) => (slot.start + slot.end) / 2
  const to =
    along > 0 ? slots.findLastIndex((slot) => middleOf(slot) < end) : slots.findIndex((slot) => middleOf(slot) > start)
  if (to === from) return []
  const order = others.toSpliced(to, 0, slots[from]!)
  let place = slots[0]!.start
  return order.flatMap((slot, index): VsdxAction[] => {
    const shift = place - slot.start
    const gap = (slots[index + 1]?.start ?? 0) - slots[index]!.end
    place += slot.end - slot.start + gap
    if (!shift) return []
    const elementIds = withLaneContents(page, [slot.lane]).map(({ id }) => id)
    return [{ type: 'elements.move', pageId: page.id, elementIds, dx: isBelow ? 0 : shift, dy: isBelow ? shift : 0 }]
  })
}

/** The frame of a process as other programs have it, and the boxes and lists in it that reach over all the lanes. */
export const isAroundLanes = (one: VsdxElement): boolean =>
  isPhase(one) || (one.kind === 'shape' && /^(CFF Container|Swimlane List|Phase List)/.test(one.shapeType))

/** The lines between phases that go through all the lanes, which move and get longer with these, as do frames. */
function dividersThrough(
  { id: pageId, elements }: Pick<VsdxPage, 'id' | 'elements'>,
  slots: readonly Slot[],
  isBelow: boolean,
) {
  const [from, size] = isBelow ? (['y', 'height'] as const) : (['x', 'width'] as const)
  const [across, length] = isBelow ? (['x', 'width'] as const) : (['y', 'height'] as const)
  const [first, last] = [slots[0]!, slots.at(-1)!]
  const dividers = elements.filter(
    (one) =>
      one[from] < (first.start + first.end) / 2 &&
      one[from] + one[size] > (last.start + last.end) / 2 &&
      ((one[across] >= first.lane[across] &&
        one[across] + one[length] <= first.lane[across] + first.lane[length] &&
        isDivider(one)) ||
        (isAroundLanes(one) && isTouching(boxOf(one), boxOf(first.lane)))) &&
      !one.rotation &&
      !one.hidden &&
      !one.locked,
  )
  return {
    elementIds: dividers.map(({ id }) => id),
    /** By how much the lanes begin elsewhere, and how much longer they all are. */
    actions: (way: number, growth: number): VsdxAction[] =>
      Math.abs(way) < NOTHING && Math.abs(growth) < NOTHING
        ? []
        : dividers.map((one) => {
            const changes = { [from]: one[from] + way, [size]: one[size] + growth }
            // The name of a phase stays on the first lane.
            const margins = !isBelow && one.kind === 'shape' && isDivider(one) ? one.textMargins : undefined
            const textMargins = margins && { ...margins, right: (margins.right ?? 0) + growth }
            return {
              type: 'element.update',
              pageId,
              elementId: one.id,
              changes: { ...changes, ...(margins && { textMargins }) },
            }
          }),
    /** What becomes of frames when the lanes begin and end elsewhere along their length. */
    lengthened: (next: LaneBox): VsdxAction[] => {
      const { lane } = first
      const [before, after] = [next[across] - lane[across], next[across] + next[length] - lane[across] - lane[length]]
      return dividers.filter(isAroundLanes).flatMap((one): VsdxAction[] => {
        const start = one[across] < lane[across] + NEAR ? before : 0
        const end = one[across] + one[length] > lane[across] + lane[length] - NEAR ? after : 0
        const changes = { [across]: one[across] + start, [length]: one[length] + end - start }
        return start || end ? [{ type: 'element.update', pageId, elementId: one.id, changes }] : []
      })
    },
  }
}

/** What stands so near to the lanes keeps its distance; the rest moves only when they would come nearer than that. */
const NEAR_LANES = 48

/** What stands beyond the last of the lanes, as the legend below them, makes room when they reach farther out. */
function footBeyond(
  { id: pageId, elements }: Pick<VsdxPage, 'id' | 'elements'>,
  slots: readonly Slot[],
  isBelow: boolean,
) {
  const { lane, end } = slots.at(-1)!
  const [from, across, length] = isBelow ? (['y', 'x', 'width'] as const) : (['x', 'y', 'height'] as const)
  const beyond = elements.filter((one) => !one.hidden && !one.locked && boxOf(one)[from] > end - NEAR)
  const facing = beyond.filter((one) => {
    const box = boxOf(one)
    return box[across] < lane[across] + lane[length] && box[across] + box[length] > lane[across]
  })
  const gap = Math.min(...facing.map((one) => boxOf(one)[from] - end))
  const elementIds = facing.length ? beyond.map(({ id }) => id) : []
  return {
    elementIds,
    /** By how much farther out the lanes end. */
    actions(growth: number): VsdxAction[] {
      const way = gap <= NEAR_LANES ? growth : Math.max(0, growth + NEAR_LANES - gap)
      if (!elementIds.length || Math.abs(way) < NOTHING) return []
      return [{ type: 'elements.move', pageId, elementIds, dx: isBelow ? 0 : way, dy: isBelow ? way : 0 }]
    },
  }
}

/** The lanes that lie side by side where a line between phases is. */
function lanesAround({ elements }: VsdxPage, line: VsdxElement): readonly Slot[] | undefined {
  const middle = { x: line.x + line.width / 2, y: line.y + line.height / 2, width: 0, height: 0 }
  const isBeneath = (one: VsdxElement) => isSwimlane(one) && isLane(one) && isTouching(boxOf(one), middle)
  const lane = isDivider(line) ? elements.find(isBeneath) : undefined
  return lane && neighboursOf(elements, lane, isUpright(line))
}
const isUpright = ({ width, height }: VsdxElement) => height > width

/** How long a line between phases gets that comes onto a lane: it goes through all that lie side by side there. */
export function throughLanes(page: VsdxPage, line: VsdxElement): Partial<LaneBox> | undefined {
  const slots = lanesAround(page, line)
  if (!slots) return undefined
  const [start, length] = [slots[0]!.start, slots.at(-1)!.end - slots[0]!.start]
  return isUpright(line) ? { y: start, height: length } : { x: start, width: length }
}

/** How a line is moved that goes through all the lanes: it stays in them, unless it is led farther out than `reach`. */
export function phaseWay(
  page: VsdxPage,
  [line, another]: readonly VsdxElement[],
): { readonly isAcross: boolean; readonly reach: number } | undefined {
  const slots = line && !another ? lanesAround(page, line) : undefined
  if (!slots || !dividersThrough(page, slots, isUpright(line!)).elementIds.includes(line!.id)) return undefined
  return { isAcross: isUpright(line!), reach: Math.max(line!.width, line!.height) / 2 }
}

const COPY_STEP = 16

/** The copy of a line between phases beside it, in the same lanes. Nothing for anything else. */
export function phaseCopyActions(page: VsdxPage, line: VsdxElement): VsdxAction[] | undefined {
  const way = phaseWay(page, [line])
  const [offsetX, offsetY] = way?.isAcross ? [COPY_STEP, 0] : [0, COPY_STEP]
  return way && [{ type: 'elements.duplicate', pageId: page.id, elementIds: [line.id], offsetX, offsetY }]
}

type LaneBox = Pick<VsdxElement, 'x' | 'y' | 'width' | 'height'>

/** What becomes of the others when lanes or a list get another size. */
export interface LaneRoom {
  /** Of all that may be moved. */
  readonly elementIds: readonly string[]
  /** With the new boxes, in the order in which the elements were given. */
  actions(next: readonly LaneBox[]): VsdxAction[]
}

/** Less than this, in pixels, comes from reckoning. */
const NOTHING = 0.01

/** So much of a lane is left around its steps where it gets smaller, unless there was less. */
export const LEFT_AROUND = 12

/** Where in a lane its steps stand, from above or from the left, with what is left around them. Nothing for an empty lane. */
function stepsWithin(lane: VsdxElement, contents: readonly VsdxElement[], isFromAbove: boolean) {
  const [from, size] = isFromAbove ? (['y', 'height'] as const) : (['x', 'width'] as const)
  const boxes = contents.filter((one) => one.kind !== 'connector' && !isDivider(one)).map(boxOf)
  if (!boxes.length) return undefined
  const end = lane[from] + lane[size]
  const first = Math.max(lane[from], Math.min(...boxes.map((box) => box[from])) - LEFT_AROUND)
  const last = Math.min(end, Math.max(...boxes.map((box) => box[from] + box[size])) + LEFT_AROUND)
  return last > first ? { first, last, depth: last - first } : undefined
}

const SIDES = ['x', 'y', 'width', 'height'] as const

/**
 * The lanes beside those that are resized make room for them and stay as long as they are. All keep what stands on them,
 * where it is as far as that can be: no lane gets too small for its steps. Nothing for lanes that have none beside them, or
 * that lie apart.
 */
function roomBesideLanes(page: VsdxPage, lanes: readonly VsdxElement[]): LaneRoom | undefined {
  if (!lanes.length || !lanes.every(isLane)) return undefined
  const [isBelow, slots] = laneRow(page, lanes[0]!)
  if (slots.length < 2 || lanes.some((lane) => !slots.some((slot) => slot.lane === lane))) return undefined
  const [from, size] = isBelow ? (['y', 'height'] as const) : (['x', 'width'] as const)
  const [across, length] = isBelow ? (['x', 'width'] as const) : (['y', 'height'] as const)
  const { id: pageId } = page
  const row = slots.map(({ lane }) => {
    const [, ...contents] = withLaneContents(page, [lane])
    const own = lanes.indexOf(lane)
    const steps = own < 0 ? undefined : stepsWithin(lane, contents, isBelow)
    return { lane, contents, own, steps }
  })
  /** Of all the lanes, which are equally long. */
  const along = stepsWithin(
    lanes[0]!,
    row.flatMap(({ contents }) => contents),
    !isBelow,
  )
  const band = laneBand(lanes[0]!)?.depth ?? 0
  const longEnough = (box: LaneBox): LaneBox => {
    const [old] = lanes
    if (!along || box[length] >= old![length]) return box
    const start = Math.min(box[across], Math.max(old![across], along.first - band))
    return { ...box, [across]: start, [length]: Math.max(box[across] + box[length], along.last) - start }
  }
  const dividers = dividersThrough(page, slots, isBelow)
  const foot = footBeyond(page, slots, isBelow)
  const update = ({ id: elementId }: VsdxElement, changes: Partial<LaneBox>): VsdxAction => ({
    type: 'element.update',
    pageId,
    elementId,
    changes,
  })
  return {
    elementIds: [
      ...row.flatMap(({ lane, contents }) => [lane, ...contents].map(({ id }) => id)),
      ...dividers.elementIds,
      ...foot.elementIds,
    ],
    actions(wanted) {
      const next = wanted.map(longEnough).map((box, index): LaneBox => {
        const lane = lanes[index]!
        const depth = row.find(({ own }) => own === index)?.steps?.depth ?? 0
        const missing = Math.min(depth, lane[size]) - box[size]
        if (missing < NOTHING) return box
        const isAtStart = Math.abs(box[from] - lane[from]) >= NOTHING
        return { ...box, [from]: box[from] - (isAtStart ? missing : 0), [size]: box[size] + missing }
      })
      const first = row.find(({ own }) => own >= 0)!
      const before = next[first.own]![from] - first.lane[from]
      const growth = lanes.reduce((sum, lane, index) => sum + next[index]![size] - lane[size], 0)
      // The side of all the lanes that stays where it is; with none, their middle.
      const anchor = Math.abs(before) < NOTHING ? 0 : Math.abs(before + growth) < NOTHING ? 1 : 0.5
      const [box, old] = [next[0]!, lanes[0]!]
      const isLonger = box[across] !== old[across] || box[length] !== old[length]
      let shift = before
      const moves = row.flatMap(({ lane, contents, own, steps }): VsdxAction[] => {
        const start = shift
        const resized = next[own]
        if (resized) shift += resized[size] - lane[size]
        const place = lane[from] + start
        const kept = start + (shift - start) * anchor
        const way =
          resized && steps && resized[size] < lane[size]
            ? Math.max(place, Math.min(place + resized[size] - steps.depth, steps.first + kept)) - steps.first
            : kept
        const elementIds = (resized ? contents : [lane, ...contents]).map(({ id }) => id)
        const isMoved = Math.abs(way) >= NOTHING && elementIds.length > 0
        const found = resized && { ...resized, [from]: place }
        const others = found && SIDES.filter((side) => Math.abs(found[side] - wanted[own]![side]) >= NOTHING)
        return [
          ...(isMoved
            ? [{ type: 'elements.move', pageId, elementIds, dx: isBelow ? 0 : way, dy: isBelow ? way : 0 } as const]
            : []),
          ...(others?.length ? [update(lane, Object.fromEntries(others.map((side) => [side, found![side]])))] : []),
          ...(isLonger && !resized ? [update(lane, { [across]: box[across], [length]: box[length] })] : []),
        ]
      })
      return [
        ...moves,
        ...dividers.actions(before, growth),
        ...(isLonger ? dividers.lengthened(box) : []),
        ...foot.actions(before + growth),
      ]
    },
  }
}

/** Members of a list that reach from one of its sides to the other, or to equal margins there, from top to bottom. */
export const rowsOf = (elements: readonly VsdxElement[], list: VsdxElement): readonly VsdxElement[] =>
  membersOfList(elements, list).filter(
    ({ rotation, x, width }) =>
      !rotation && isNear(x - list.x, list.x + list.width - x - width) && width > list.width * 0.8,
  )

/** They stay as wide as the list. */
function widthOfMembers({ id: pageId, elements }: VsdxPage, list: VsdxElement): LaneRoom | undefined {
  const members = rowsOf(elements, list)
  if (!members.length || list.rotation) return undefined
  return {
    elementIds: members.map(({ id }) => id),
    actions([next]) {
      const { x, width } = next!
      if (x === list.x && width === list.width) return []
      return members.map((one) => {
        const changes = { x: x + one.x - list.x, width: width + one.width - list.width }
        return { type: 'element.update', pageId, elementId: one.id, changes }
      })
    },
  }
}

/** What else changes with the size of elements: the members of a class, the lanes beside lanes. */
export function roomAround(page: VsdxPage, elements: readonly VsdxElement[]): LaneRoom | undefined {
  const [only, another] = elements
  return only && !another && isList(only) ? widthOfMembers(page, only) : roomBesideLanes(page, elements)
}

/** The lane becomes longer, and with it those that lie beside it. Nothing for what has no band with its name. */
export function longerLaneActions(page: VsdxPage, lane: VsdxElement, by: number): VsdxAction[] | undefined {
  const band = laneBand(lane)
  if (!band || !isLane(lane)) return undefined
  const length = band.axis === 'x' ? 'width' : 'height'
  const changes = { [length]: lane[length] + by }
  return [
    { type: 'element.update', pageId: page.id, elementId: lane.id, changes },
    ...(roomAround(page, [lane])?.actions([{ ...lane, ...changes }]) ?? []),
  ]
}

/** The lane to which a way leads from that of a step, downwards or to the right; the last of several leads nowhere else. */
export function laneAfter(
  { elements }: Pick<VsdxPage, 'elements'>,
  step: VsdxElement,
  direction: GrowDirection,
): VsdxElement | undefined {
  const lane = containerOf(elements, step)
  const band = lane && laneBand(lane)
  if (!band || !isLane(lane) || direction !== (band.axis === 'x' ? 'down' : 'right')) return undefined
  const slots = neighboursOf(elements, lane, band.axis === 'x')
  const next = slots[slots.findIndex((slot) => slot.lane === lane) + 1]
  return next?.lane ?? (slots.length > 1 ? lane : undefined)
}

/** So much room is left between a step and the borders of its lane, and a line to it. */
const AROUND_STEP = 32

/** The lane becomes deep enough for a step that comes to it `down` or `right`, so far into it; those beyond make room. */
export function deeperLaneActions(
  page: VsdxPage,
  lane: VsdxElement,
  direction: GrowDirection,
  step: Pick<VsdxElement, 'width' | 'height'>,
  into = AROUND_STEP,
): readonly VsdxAction[] {
  const depth = direction === 'down' ? 'height' : 'width'
  const changes = { [depth]: into + step[depth] + AROUND_STEP }
  if (changes[depth]! <= lane[depth]) return []
  return [
    { type: 'element.update', pageId: page.id, elementId: lane.id, changes },
    ...(roomAround(page, [lane])?.actions([{ ...lane, ...changes }]) ?? []),
  ]
}

/** The elements of the page that such actions change, as they are afterwards. */
export function updatedBy({ elements }: Pick<VsdxPage, 'elements'>, actions: readonly VsdxAction[]): VsdxElement[] {
  const changes = new Map(
    actions.flatMap((one) => (one.type === 'element.update' ? [[one.elementId, one.changes]] : [])),
  )
  return elements.flatMap((one) => (changes.has(one.id) ? [{ ...one, ...changes.get(one.id) } as VsdxElement] : []))
}

/** So much of a lane is left behind its last step. */
const BEHIND_LAST = 20

/**
 * Lanes get longer for steps that were moved past their end, given as they are now. What lies farther away than it is
 * long has left them.
 */
export function laneEndActions(page: VsdxPage, moved: readonly VsdxElement[], growsPage: boolean): VsdxAction[] {
  const ids = new Set(moved.map(({ id }) => id))
  const before = new Map(page.elements.flatMap((one) => (ids.has(one.id) ? [[one.id, one]] : [])))
  /** By the first lane of each row. */
  const growth = new Map<VsdxElement, number>()
  for (const step of moved) {
    const old = before.get(step.id)
    const lane = old && containerOf(page.elements, old)
    const band = lane && laneBand(lane)
    if (!band || !isLane(lane) || ids.has(lane.id) || lane.locked) continue
    if (step.kind === 'connector' || isFloor(step) || isDivider(step)) continue
    const isBelow = band.axis === 'x'
    const [from, size, across, depth] = isBelow
      ? (['x', 'width', 'y', 'height'] as const)
      : (['y', 'height', 'x', 'width'] as const)
    const [box, was] = [boxOf(step), boxOf(old)]
    const [reach, end] = [box[from] + box[size], lane[from] + lane[size]]
    const slots = neighboursOf(page.elements, lane, isBelow)
    const middle = box[across] + box[depth] / 2
    const isBeside = middle > slots[0]!.start && middle < slots.at(-1)!.end
    if (!isBeside || reach <= Math.max(end, was[from] + was[size]) || box[from] > end + box[size]) continue
    const by = reach + BEHIND_LAST - end
    if (!growsPage && end + by > page[size]) continue
    growth.set(slots[0]!.lane, Math.max(by, growth.get(slots[0]!.lane) ?? 0))
  }
  return [...growth].flatMap(([lane, by]) => longerLaneActions(page, lane, by) ?? [])
}

export interface NewLane {
  readonly page: VsdxPage
  /** Whose look and size it gets. */
  readonly lane: VsdxElement
  readonly direction: GrowDirection
  readonly identity: { readonly id: string; readonly sourceShapeId: number }
  readonly text: string
  readonly growsPage: boolean
}

/** Beside which lane of a page another one goes that is put upon others or right at their edge, and on which side. */
export function laneBeneath(
  { elements }: Pick<VsdxPage, 'elements'>,
  added: VsdxElement,
  /** How far from the edge that is, at most. */
  gap = NEAR,
): Pick<NewLane, 'lane' | 'direction'> | undefined {
  const band = laneBand(added)
  if (!band || !isSwimlane(added)) return undefined
  const middleOf = ({ x, y, width, height }: VsdxElement) => ({ x: x + width / 2, y: y + height / 2 })
  const middle = middleOf(added)
  const { x, y, width, height } = added
  const reach = { x: x - gap, y: y - gap, width: width + 2 * gap, height: height + 2 * gap }
  const isAcross = (lane: VsdxElement) =>
    band.axis === 'x'
      ? middle.x > lane.x && middle.x < lane.x + lane.width
      : middle.y > lane.y && middle.y < lane.y + lane.height
  const way = (lane: VsdxElement) => (band.axis === 'x' ? middle.y - middleOf(lane).y : middle.x - middleOf(lane).x)
  const [lane] = elements
    .filter(
      (one) =>
        isSwimlane(one) &&
        !one.rotation &&
        !one.hidden &&
        !one.locked &&
        laneBand(one)?.axis === band.axis &&
        isAcross(one) &&
        isTouching(boxOf(one), reach),
    )
    .toSorted((a, b) => Math.abs(way(a)) - Math.abs(way(b)))
  if (!lane) return undefined
  const [before, after] = band.axis === 'x' ? (['up', 'down'] as const) : (['left', 'right'] as const)
  return { lane, direction: way(lane) < 0 ? before : after }
}

/** The same for a new one, which is dropped by eye. */
export const laneBesideDropped = (page: Pick<VsdxPage, 'elements'>, added: VsdxElement) =>
  laneBeneath(page, added, gapByEye(added))

/** The chosen lane, if one like it may follow there. */
export function followedLane(added: VsdxElement, [only, another]: readonly VsdxElement[]): VsdxElement | undefined {
  const isFollowed = only && !another && isSwimlane(added) && isSwimlane(only) && !only.rotation && !only.locked
  return isFollowed && laneBand(only)?.axis === laneBand(added)?.axis ? only : undefined
}

/** The same for one that gets no place: it follows the chosen lane, or the last one of those upon which it would be put. */
export function laneBefore(
  page: Pick<VsdxPage, 'elements'>,
  added: VsdxElement,
  chosen: readonly VsdxElement[],
): Pick<NewLane, 'lane' | 'direction'> | undefined {
  const isAcross = laneBand(added)?.axis === 'x'
  const direction = isAcross ? 'down' : 'right'
  const followed = followedLane(added, chosen)
  if (followed) return { lane: followed, direction }
  const beneath = laneBeneath(page, added)
  return beneath && { lane: neighboursOf(page.elements, beneath.lane, isAcross).at(-1)!.lane, direction }
}

/** The elements that such actions move, where they are afterwards. */
const movedBy = (elements: readonly VsdxElement[], actions: readonly VsdxAction[]): VsdxElement[] =>
  actions.flatMap((action) =>
    action.type === 'elements.move'
      ? elements
          .filter(({ id }) => action.elementIds.includes(id))
          .map((one) => shiftElement(one, action.dx, action.dy))
      : [],
  )

/** Room of this size right beside a lane, for which those beyond are moved with all that stands on them. */
function roomBeside(
  { id: pageId, elements }: Pick<VsdxPage, 'id' | 'elements'>,
  lane: VsdxElement,
  direction: GrowDirection,
  size: Pick<VsdxElement, 'width' | 'height'>,
) {
  const isBelow = direction === 'up' || direction === 'down'
  const isBefore = direction === 'up' || direction === 'left'
  const slots = neighboursOf(elements, lane, isBelow)
  const beyond = slots.slice(slots.findIndex((slot) => slot.lane === lane) + (isBefore ? 0 : 1))
  const step = isBelow ? { dx: 0, dy: size.height } : { dx: size.width, dy: 0 }
  const moved = withLaneContents(
    { elements },
    beyond.map((slot) => slot.lane),
  )
  const elementIds = moved.map(({ id }) => id)
  const { lane: last } = slots.at(-1)!
  const foot = footBeyond({ id: pageId, elements }, slots, isBelow).actions(step.dx + step.dy)
  return {
    x: lane.x + (isBefore || isBelow ? 0 : lane.width),
    y: lane.y + (isBefore || !isBelow ? 0 : lane.height),
    moves: [
      ...(elementIds.length ? [{ type: 'elements.move', pageId, elementIds, ...step } as const] : []),
      ...dividersThrough({ id: pageId, elements }, slots, isBelow).actions(0, step.dx + step.dy),
      ...foot,
    ],
    // The last lane first, then all that moves with it: steps may hang over its edge.
    farthest: [
      ...[last, ...moved.filter((one) => one !== last)].map((one) => shiftElement(one, step.dx, step.dy)),
      ...movedBy(elements, foot),
    ],
  }
}

/** One more lane right beside another: those beyond make room. Nothing for what has no band with its name. */
export function laneBesideActions(added: NewLane): VsdxAction[] | undefined {
  const { page, lane, direction, identity, text } = added
  if (!isLane(lane) || !laneBand(lane)) return undefined
  const { id: pageId } = page
  const { x, y, moves, farthest } = roomBeside(page, lane, direction, lane)
  const offset = { offsetX: x - lane.x, offsetY: y - lane.y }
  return [
    { type: 'elements.duplicate', pageId, elementIds: [lane.id], ...offset, identities: [identity] },
    // Where the name stands in a member, people type the new one over the old one.
    ...(ownBand(lane)
      ? [{ type: 'element.update', pageId, elementId: identity.id, changes: { text, textRuns: undefined } } as const]
      : []),
    ...moves,
    ...(added.growsPage ? growthActions(page, farthest) : []),
  ]
}

/** The lanes beside those that go close up, unless something stays where these were. */
export function laneRemovalActions(page: VsdxPage, gone: readonly VsdxElement[]): VsdxAction[] {
  const left = { ...page, elements: page.elements.filter((one) => !gone.includes(one)) }
  const isLeft = (one: VsdxElement) => one.kind !== 'connector' && !gone.includes(one)
  const emptied = gone.filter(
    (one) => isSwimlane(one) && !one.rotation && laneBand(one) && !withContents(page.elements, [one]).some(isLeft),
  )
  const [first] = emptied
  if (!first) return []
  const isBelow = laneBand(first)!.axis === 'x'
  const slots = neighboursOf(page.elements, first, isBelow)
  let room = 0
  const moves = slots.flatMap(({ lane, start, end }): VsdxAction[] => {
    if (emptied.includes(lane)) room += end - start
    if (!room || gone.includes(lane)) return []
    const elementIds = withLaneContents(left, [lane]).map(({ id }) => id)
    return [{ type: 'elements.move', pageId: page.id, elementIds, dx: isBelow ? 0 : -room, dy: isBelow ? -room : 0 }]
  })
  const isAnyLeft = slots.some(({ lane }) => !gone.includes(lane))
  return isAnyLeft
    ? [
        ...moves,
        ...dividersThrough(left, slots, isBelow).actions(0, -room),
        ...footBeyond(left, slots, isBelow).actions(-room),
      ]
    : []
}

/** A place among lanes for one that is copied there with all that stands on it. */
export interface LanePlace extends Point {
  /** Makes room, and comes before the copy. */
  readonly actions: readonly VsdxAction[]
  /** How long the copy gets, where it is shorter than the others. */
  readonly changes?: Partial<LaneBox>
}

/**
 * Right after the given lane, else between those upon which the copy would lie, where it begins. Nothing for what isn't a
 * swimlane, nor where no others are.
 */
export function placeForLaneCopy(
  page: VsdxPage,
  copy: VsdxElement,
  growsPage: boolean,
  followed?: VsdxElement,
): LanePlace | undefined {
  const band = laneBand(copy)
  if (!band || !isSwimlane(copy) || copy.rotation) return undefined
  const [start, length, size] =
    band.axis === 'x' ? (['y', 'width', 'height'] as const) : (['x', 'height', 'width'] as const)
  const [before, after] = band.axis === 'x' ? (['up', 'down'] as const) : (['left', 'right'] as const)
  const lane = followed ?? laneBeneath(page, copy)?.lane
  if (!lane) return undefined
  const isBefore = !followed && copy[start] < lane[start] + lane[size] / 2
  const { x, y, moves, farthest } = roomBeside(page, lane, isBefore ? before : after, copy)
  const [last, ...others] = farthest
  const longest = { ...last!, [length]: Math.max(copy[length], lane[length]) }
  const by = copy[length] - lane[length]
  const growth = growsPage ? growthActions(page, [longest, ...others]) : []
  // A page that grows to the left or upwards takes the place along with all that is there.
  const { dx = 0, dy = 0 } = growth.find((one) => one.type === 'elements.move') ?? {}
  return {
    x: x + dx,
    y: y + dy,
    actions: [...moves, ...((by > 0 && longerLaneActions(page, lane, by)) || []), ...growth],
    ...(by < 0 && { changes: { [length]: lane[length] } }),
  }
}

/** The copy of a swimlane with all that stands on it: right after it, or where `way` leads among lanes. Nothing for anything else. */
export function laneCopyActions(
  page: VsdxPage,
  lane: VsdxElement,
  growsPage: boolean,
  way?: Point,
): VsdxAction[] | undefined {
  const copy = way ? { ...lane, x: lane.x + way.x, y: lane.y + way.y } : lane
  const place = placeForLaneCopy(page, copy, growsPage, way ? undefined : lane)
  if (!place) return undefined
  const elementIds = withContents(page.elements, [lane]).map(({ id }) => id)
  // It may have made room itself.
  const moved = place.actions.flatMap((one) =>
    one.type === 'elements.move' && one.elementIds.includes(lane.id) ? [one] : [],
  )
  const [x, y] = [moved.reduce((sum, { dx }) => sum + dx, lane.x), moved.reduce((sum, { dy }) => sum + dy, lane.y)]
  return [
    ...place.actions,
    { type: 'elements.duplicate', pageId: page.id, elementIds, offsetX: place.x - x, offsetY: place.y - y },
  ]
}

/** So much room below an attribute, by which its class becomes higher. Nothing for anything else. */
export function roomBelowRow(
  page: VsdxPage,
  row: VsdxElement,
  dy: number,
  growsPage: boolean,
): VsdxAction[] | undefined {
  const { id: pageId, elements } = page
  const list = containerOf(elements, row)
  if (!list || !isList(list) || list.rotation || !rowsOf(elements, list).includes(row)) return undefined
  const below = membersOfList(elements, list).filter((one) => one.y > row.y + row.height - NEAR)
  const moved = withLaneContents(page, below).map(({ id }) => id)
  const height = list.height + dy
  return [
    ...(moved.length ? [{ type: 'elements.move', pageId, elementIds: moved, dx: 0, dy } as const] : []),
    { type: 'element.update', pageId, elementId: list.id, changes: { height } },
    ...(growsPage ? growthActions(page, [{ ...list, height }]) : []),
  ]
}

/** The copy of an attribute of a class right below it, for which the class makes room. Nothing for anything else. */
export function rowCopyActions(page: VsdxPage, row: VsdxElement, growsPage: boolean): VsdxAction[] | undefined {
  const room = roomBelowRow(page, row, row.height, growsPage)
  const elementIds = withContents(page.elements, [row]).map(({ id }) => id)
  const copy = { type: 'elements.duplicate', pageId: page.id, elementIds, offsetX: 0, offsetY: row.height } as const
  return room && [copy, ...room]
}

/** An attribute of a class gets higher for its text, and those below it make room. Nothing for anything else. */
export function rowGrowthActions(
  page: VsdxPage,
  row: VsdxElement,
  height: number,
  growsPage: boolean,
): VsdxAction[] | undefined {
  const room = roomBelowRow(page, row, height - row.height, growsPage)
  return room && [{ type: 'element.update', pageId: page.id, elementId: row.id, changes: { height } }, ...room]
}

/** What is left of classes from which attributes go moves up, and the classes become smaller by as much. */
export function rowRemovalActions(page: VsdxPage, gone: readonly VsdxElement[]): VsdxAction[] {
  const { id: pageId, elements } = page
  const lists = new Set(gone.flatMap((one) => containerOf(elements, one) ?? []))
  return [...lists].flatMap((list): VsdxAction[] => {
    if (!isList(list) || list.rotation || gone.includes(list)) return []
    const rows = rowsOf(elements, list).filter((row) => gone.includes(row) && !isFloor(row))
    if (!rows.length) return []
    const heightAbove = (bottom: number) => rows.reduce((sum, { y, height }) => (y < bottom ? sum + height : sum), 0)
    const moves = membersOfList(elements, list).flatMap((one): VsdxAction[] => {
      const dy = -heightAbove(one.y)
      if (!dy || gone.includes(one)) return []
      return [
        { type: 'elements.move', pageId, elementIds: withLaneContents(page, [one]).map(({ id }) => id), dx: 0, dy },
      ]
    })
    const changes = { height: list.height - heightAbove(Infinity) }
    return [...moves, { type: 'element.update', pageId, elementId: list.id, changes }]
  })
}

/** So many pixels beside another one nobody leaves a gap on purpose. */
const HARDLY_APART = 12

/**
 * A swimlane that lay apart and is dropped on others, or right beside them, gets its place beside the nearest one, as long
 * as that one; those beyond make room.
 */
export function laneJoinActions(
  page: VsdxPage,
  lane: VsdxElement,
  way: Point,
  growsPage: boolean,
): VsdxAction[] | undefined {
  if (laneRow(page, lane)[1].length > 1) return undefined
  const own = new Set(withLaneContents(page, [lane]))
  const elements = page.elements.filter((one) => !own.has(one))
  const beneath = laneBeneath({ elements }, { ...lane, x: lane.x + way.x, y: lane.y + way.y }, HARDLY_APART)
  if (!beneath) return undefined
  const { x, y, moves, farthest } = roomBeside({ id: page.id, elements }, beneath.lane, beneath.direction, lane)
  const elementIds = [...own].map(({ id }) => id)
  const length = laneBand(lane)?.axis === 'x' ? 'width' : 'height'
  const isShorter = lane[length] < beneath.lane[length]
  const changes = { [length]: beneath.lane[length] }
  return [
    { type: 'elements.move', pageId: page.id, elementIds, dx: x - lane.x, dy: y - lane.y },
    ...(isShorter ? [{ type: 'element.update', pageId: page.id, elementId: lane.id, changes } as const] : []),
    ...moves,
    ...(growsPage ? growthActions(page, farthest) : []),
  ]
}
