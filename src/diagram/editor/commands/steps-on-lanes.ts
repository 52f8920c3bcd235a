import {
  boxOf,
  containerOf,
  isDivider,
  isSwimlane,
  laneBand,
  type Point,
  type VsdxAction,
  type VsdxElement,
  type VsdxPage,
} from '../../model'
import { deeperLaneActions, LEFT_AROUND, longerLaneActions, withLaneContents } from '../stage/lanes'
import { ROOM_FOR_LINE } from './free-place'

/** So much of a lane is left before its first step and behind its last one. */
const AT_ENDS = 20

export interface NewStep {
  readonly page: VsdxPage
  readonly step: VsdxElement
  /** What is chosen, if nobody said where the step goes: it follows there. */
  readonly follows?: readonly VsdxElement[]
  readonly growsPage: boolean
  /** The page as it would be after the actions. */
  readonly after: (actions: readonly VsdxAction[]) => VsdxPage
}

/** The swimlane on which people are at work: the chosen one, or that of the chosen step. */
function laneAtWork({ elements }: VsdxPage, [only, another]: readonly VsdxElement[]): VsdxElement | undefined {
  const lane = only && !another ? (isSwimlane(only) ? only : containerOf(elements, only)) : undefined
  return lane && isSwimlane(lane) ? lane : undefined
}

/**
 * Where a new step stands on a swimlane, and the actions by which the lane gets long and deep enough for it. Nothing for
 * one that goes elsewhere.
 */
export function stepOnLane({
  page,
  step,
  follows,
  growsPage,
  after,
}: NewStep): { readonly place: Point; readonly room: readonly VsdxAction[] } | undefined {
  const lane = (follows && laneAtWork(page, follows)) ?? containerOf([...page.elements, step], step)
  const band = lane && isSwimlane(lane) ? laneBand(lane) : undefined
  if (!lane || !band || lane.rotation || lane.locked || lane.hidden) return undefined
  const isAcross = band.axis === 'x'
  const [along, length, across, depth] = isAcross
    ? (['x', 'width', 'y', 'height'] as const)
    : (['y', 'height', 'x', 'width'] as const)
  const contents = withLaneContents(page, [lane]).filter((one) => one !== lane && !isDivider(one))
  const endOf = (one: VsdxElement) => boxOf(one)[along] + boxOf(one)[length]
  const [last] = contents.filter(({ kind }) => kind !== 'connector').toSorted((a, b) => endOf(b) - endOf(a))
  const first = lane[along] + band.depth + AT_ENDS
  const start = !follows ? step[along] : last ? endOf(last) + ROOM_FOR_LINE : first
  const end = lane[along] + lane[length]
  const missing = start + step[length] + AT_ENDS - end
  const isLonger = missing > (follows ? 0 : AT_ENDS)
  if (isLonger && !growsPage && end + missing > page[length]) return undefined
  const longer = (isLonger && longerLaneActions(page, lane, missing)) || []
  const placeAt = (beside: number): Point => (isAcross ? { x: start, y: beside } : { x: beside, y: start })

  if (step[depth] + 2 * LEFT_AROUND <= lane[depth]) {
    const [from, to] = [lane[across] + LEFT_AROUND, lane[across] + lane[depth] - LEFT_AROUND - step[depth]]
    const level = last ? boxOf(last)[across] + boxOf(last)[depth] / 2 : lane[across] + lane[depth] / 2
    const beside = follows ? Math.max(from, Math.min(to, level - step[depth] / 2)) : step[across]
    return { place: placeAt(beside), room: longer }
  }
  const long = longer.length ? after(longer) : page
  const deeper = deeperLaneActions(
    long,
    long.elements.find(({ id }) => id === lane.id)!,
    isAcross ? 'down' : 'right',
    step,
  )
  const roomy = after([...longer, ...deeper]).elements.find(({ id }) => id === lane.id)!
  const by = (roomy[depth] - lane[depth]) / 2
  const elementIds = contents.map(({ id }) => id)
  // All steps stay in one row.
  const level: VsdxAction[] = elementIds.length
    ? [{ type: 'elements.move', pageId: page.id, elementIds, dx: isAcross ? 0 : by, dy: isAcross ? by : 0 }]
    : []
  return { place: placeAt(roomy[across] + (roomy[depth] - step[depth]) / 2), room: [...longer, ...deeper, ...level] }
}
