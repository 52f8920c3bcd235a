import { containerOf, isDivider, isFloor, isSwimlane, type VsdxElement, type VsdxPage, withContents } from '../model'

/** The class that a row belongs to, or the frame in which a server stands: they are laid out as one. */
export function unitOf(elements: readonly VsdxElement[], element: VsdxElement): VsdxElement {
  const holder = containerOf(elements, element)
  const isLane = holder?.kind === 'shape' && (isSwimlane(holder) || holder.shapeType.startsWith('CFF'))
  return holder && !isLane ? unitOf(elements, holder) : element
}

const unitsOf = (page: VsdxPage, some: readonly VsdxElement[]) => [
  ...new Set(some.map((one) => unitOf(page.elements, one).id)),
]

const isSeen = (color: string | undefined) => color !== 'none' && color !== 'transparent'

/** Steps that nothing leads to yet, on the same lanes: others would be put upon them. Notes stay. */
function besideOnLanes({ elements }: VsdxPage, steps: readonly VsdxElement[]): readonly VsdxElement[] {
  const laneOf = (one: VsdxElement) => {
    const holder = containerOf(elements, one)
    return holder && isSwimlane(holder) ? holder : undefined
  }
  const lanes = new Set(steps.flatMap((step) => laneOf(step) ?? []))
  if (!lanes.size) return []
  const isNote = (one: VsdxElement) => one.kind === 'shape' && !isSeen(one.fill) && !isSeen(one.stroke) && !one.children
  return elements.filter((one) => {
    if (one.kind === 'connector' || one.hidden || isFloor(one) || isDivider(one) || isNote(one)) return false
    const lane = laneOf(one)
    return lane !== undefined && lanes.has(lane) && !steps.includes(one)
  })
}

/**
 * What a layout is about: the chosen elements, else those that connectors hold on to. Titles and frames stay. Nothing where
 * a page has no two of them.
 */
export function laidOutIds(page: VsdxPage, chosen: readonly VsdxElement[] = []): readonly string[] | undefined {
  const selected = unitsOf(page, chosen)
  if (selected.length > 1) return selected
  // Somebody lays out what stands in one frame.
  if (chosen.length > 1) return chosen.map(({ id }) => id)
  const { elements } = page
  const numbers = new Set(elements.flatMap((one) => (one.kind === 'connector' ? [one.fromShapeId, one.toShapeId] : [])))
  const connected = elements.filter(({ kind, sourceShapeId }) => kind !== 'connector' && numbers.has(sourceShapeId))
  const units = unitsOf(page, [...connected, ...besideOnLanes(page, connected)])
  if (units.length > 1) return units
  return connected.length > 1 ? connected.map(({ id }) => id) : undefined
}

/** With what stands in or on the elements that move, as when they are dragged. */
export function withWhatTheyHold({ elements }: VsdxPage, moved: readonly VsdxElement[]): readonly VsdxElement[] {
  const ids = new Set(moved.map(({ id }) => id))
  const held = moved.flatMap((next) => {
    const before = elements.find(({ id }) => id === next.id)
    const [right, down] = before ? [next.x - before.x, next.y - before.y] : [0, 0]
    if (!before || next.kind === 'connector' || (right === 0 && down === 0)) return []
    return withContents(elements, [before])
      .filter(({ id, kind }) => !ids.has(id) && kind !== 'connector')
      .map((one) => ({ ...one, x: one.x + right, y: one.y + down }))
  })
  return held.length > 0 ? [...moved, ...held] : moved
}
