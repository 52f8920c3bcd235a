import type { VsdxElement, VsdxPage } from '../model'
import type { VsdxLayoutKind, VsdxLayoutProposal } from './layout'

/** The elements as people read the flow: from where it begins along its connectors. */
export function flowOrder(page: VsdxPage, elements: readonly VsdxElement[]): readonly VsdxElement[] {
  const byNumber = new Map(elements.map((element) => [element.sourceShapeId, element]))
  const followers = new Map<VsdxElement, VsdxElement[]>()
  const led = new Set<VsdxElement>()
  for (const line of page.elements) {
    if (line.kind !== 'connector') continue
    const [from, to] = [byNumber.get(line.fromShapeId ?? 0), byNumber.get(line.toShapeId ?? 0)]
    if (!from || !to || from === to) continue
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
  const asPlaced = elements.toSorted((a, b) => a.y - b.y || a.x - b.x)
  for (const element of asPlaced) if (!led.has(element)) follow(element)
  // What is left runs in circles.
  asPlaced.forEach(follow)
  return [...ordered]
}

/** The same places, taken in the order of the flow, with everything in the middle of its place. */
export function inFlowOrder(page: VsdxPage, { kind, elements }: VsdxLayoutProposal): readonly VsdxElement[] {
  const moved = elements.filter((element) => element.kind !== 'connector')
  const isGrid = (['flowchart', 'hierarchy'] satisfies VsdxLayoutKind[] as string[]).includes(kind)
  const [width, height] = [Math.max(...moved.map((one) => one.width)), Math.max(...moved.map((one) => one.height))]
  const byId = new Map(page.elements.map((element) => [element.id, element]))
  const places = moved
    .toSorted((a, b) => a.id.localeCompare(b.id))
    .map((one) => ({
      x: one.x + (isGrid ? width : one.width) / 2,
      y: one.y + (isGrid ? height : one.height) / 2,
    }))
  const order = flowOrder(
    page,
    moved.map(({ id }) => byId.get(id)!),
  )
  const placeOf = new Map(order.map(({ id }, index) => [id, places[index]!]))
  return elements.map((element) => {
    const middle = placeOf.get(element.id)
    return middle ? { ...element, x: middle.x - element.width / 2, y: middle.y - element.height / 2 } : element
  })
}
