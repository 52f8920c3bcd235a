import {
  gluedShape,
  pageUpdateFields,
  type VsdxAction,
  type VsdxConnector,
  vsdxDeepEqual,
  type VsdxElement,
  type VsdxPage,
} from '../model'

type Fields = Readonly<Record<string, unknown>>

/** The fields of the second record that differ from the first, and the names of those that it lacks. */
function changedFields(from: object, to: object, others: readonly string[]) {
  const [old, next] = [from as Fields, to as Fields]
  const differ = [...new Set([...Object.keys(old), ...Object.keys(next)])].filter(
    (field) => !others.includes(field) && !vsdxDeepEqual(old[field], next[field]),
  )
  const unset = differ.filter((field) => next[field] === undefined)
  const changes = Object.fromEntries(differ.filter((field) => next[field] !== undefined).map((one) => [one, next[one]]))
  return differ.length > 0 ? { changes, ...(unset.length > 0 && { unset }) } : undefined
}

/** How one page becomes the other; nothing when no actions say that. */
function diffPage(from: VsdxPage, to: VsdxPage): readonly VsdxAction[] | undefined {
  const pageId = to.id
  const updatable: readonly string[] = pageUpdateFields
  if (changedFields(from, to, ['elements', ...updatable])) return undefined
  const actions: VsdxAction[] = []
  const own = changedFields(from, to, ['elements', ...Object.keys(to).filter((field) => !updatable.includes(field))])
  if (own) actions.push({ type: 'page.update', pageId, ...own } as VsdxAction)

  const known = new Map(from.elements.map((element) => [element.id, element]))
  const wanted = new Set(to.elements.map(({ id }) => id))
  const kept = from.elements.flatMap(({ id }) => (wanted.has(id) ? [id] : []))
  for (const element of to.elements) {
    if (known.has(element.id)) continue
    actions.push({ type: 'element.add', pageId, element })
    kept.push(element.id)
  }
  let inPlace = 0
  for (const id of kept) if (id === to.elements[inPlace]?.id) inPlace++
  for (const { id } of to.elements.slice(inPlace)) {
    actions.push({ type: 'elements.arrange', pageId, elementIds: [id], mode: 'bringToFront' })
  }
  for (const element of to.elements) {
    const old: VsdxElement = known.get(element.id) ?? element
    const changed = changedFields(old, element, ['id', 'kind', 'sourceShapeId', 'zIndex'])
    if (changed) actions.push({ type: 'element.update', pageId, elementId: element.id, ...changed } as VsdxAction)
  }
  return actions
}

/** Actions that turn the first pages into the second; nothing when the change can't be said that way. */
export function diffVsdxPages(from: readonly VsdxPage[], to: readonly VsdxPage[]): readonly VsdxAction[] | undefined {
  const old = new Map(from.map((page) => [page.id, page]))
  const next = new Map(to.map((page) => [page.id, page]))
  const removed = from.filter(({ id }) => !next.has(id))
  const added = to.filter(({ id }) => !old.has(id))
  if (removed.length === from.length && added.length > 0) return undefined
  const actions: VsdxAction[] = from.flatMap((page) => {
    const after = next.get(page.id)
    if (!after || after === page) return []
    const left = new Set(after.elements.map(({ id }) => id))
    const elementIds = page.elements.flatMap(({ id }) => (left.has(id) ? [] : [id]))
    return elementIds.length > 0 ? [{ type: 'elements.delete', pageId: page.id, elementIds }] : []
  })
  for (const { id: pageId } of removed) actions.push({ type: 'page.delete', pageId })
  for (const page of added) actions.push({ type: 'page.add', page })
  for (const page of to) {
    const before = old.get(page.id)
    if (!before || before === page) continue
    const changes = diffPage(before, page)
    if (!changes) return undefined
    actions.push(...changes)
  }
  const order = [...from.flatMap(({ id }) => (next.has(id) ? [id] : [])), ...added.map(({ id }) => id)]
  for (const [index, { id: pageId }] of to.entries()) {
    if (order[index] === pageId) continue
    order.splice(index, 0, ...order.splice(order.indexOf(pageId), 1))
    actions.push({ type: 'page.move', pageId, index })
  }
  return actions
}

/** The pages with a step taken back or made again, and all that others did beside it; nothing when they changed the same. */
export type HistoryStep = (pages: readonly VsdxPage[]) => readonly VsdxPage[] | undefined

export interface HistoryEntry {
  readonly undo: HistoryStep
  readonly redo: HistoryStep
}

const unplaced = (element: VsdxElement | undefined) => element && { ...element, zIndex: 0 }
const isSameElement = (one: VsdxElement | undefined, other: VsdxElement | undefined) =>
  one === other || vsdxDeepEqual(unplaced(one), unplaced(other))
const idsOf = (records: readonly { readonly id: string | number }[]) => records.map(({ id }) => id).join()

/** Which element lies above which counts, not the numbers that say so. */
export function areSamePages(some: readonly VsdxPage[], others: readonly VsdxPage[]): boolean {
  const numbered = (page: VsdxPage) => ({ ...page, elements: page.elements.map(unplaced) })
  return (
    idsOf(some) === idsOf(others) &&
    some.every((page, index) => page === others[index] || vsdxDeepEqual(numbered(page), numbered(others[index]!)))
  )
}

/**
 * The pages that a step leads to, with the lines that others have joined to its shapes since: these follow the shapes, as
 * `made` has them.
 */
export function withLinesJoinedSince(
  wanted: readonly VsdxPage[],
  now: readonly VsdxPage[],
  made: readonly VsdxPage[],
): readonly VsdxPage[] {
  return wanted.map((page) => {
    const [before, after] = [now, made].map((pages) => pages.find(({ id }) => id === page.id)?.elements ?? [])
    if (before!.length === 0 || page.elements === before) return page
    const old = new Map(before!.map((element) => [element.id, element]))
    const next = new Map(after!.map((element) => [element.id, element]))
    const isMoved = (shapeId: number | undefined) => {
      const shape = gluedShape(page.elements, shapeId)
      return shape !== undefined && !isSameElement(shape, old.get(shape.id))
    }
    const elements = page.elements.map((element) => {
      const line = next.get(element.id)
      if (element.kind !== 'connector' || !line || !isSameElement(element, old.get(element.id))) return element
      return isMoved(element.fromShapeId) || isMoved(element.toShapeId) ? { ...line, zIndex: element.zIndex } : element
    })
    return { ...page, elements }
  })
}

/** Where something is that others have moved since: as far from there as the step moved it. */
function movedSince(now: Fields, from: Fields, to: Fields): Readonly<Record<string, number>> {
  const places = ['x', 'y'].flatMap((field) => {
    const [here, old, next] = [now[field], from[field], to[field]]
    if (typeof here !== 'number' || typeof old !== 'number' || typeof next !== 'number') return []
    return here === old || old === next ? [] : [[field, here + next - old] as const]
  })
  return Object.fromEntries(places)
}

/** A record with the fields that differ between the other two; nothing when it has something else in them by now. */
function changedRecord<Whole extends object>(
  now: Whole,
  from: Whole,
  to: Whole,
  others: readonly string[],
): Whole | undefined {
  const { changes = {}, unset = [] } = changedFields(from, to, others) ?? {}
  const moved = movedSince(now as Fields, from as Fields, to as Fields)
  const isHere = (field: string) => field in moved || vsdxDeepEqual((now as Fields)[field], (from as Fields)[field])
  if (![...Object.keys(changes), ...unset].every(isHere)) return undefined
  const left = Object.entries(now).filter(([field]) => !unset.includes(field))
  return { ...(Object.fromEntries(left) as Whole), ...changes, ...moved }
}

/** What a line gets from the shapes that it runs between. */
const WAY: ReadonlySet<string> = new Set([
  'x',
  'y',
  'width',
  'height',
  'path',
  'routePoints',
  'textBox',
  'children',
  'fromConnectionSite',
  'toConnectionSite',
  'fromConnectionPosition',
  'toConnectionPosition',
  'fromConnectionPointIndex',
  'toConnectionPointIndex',
] satisfies (keyof VsdxConnector)[])

/** Whether a line only went along with a shape: it will do so again. */
function wentAlong(line: VsdxElement | undefined, from: readonly VsdxElement[], to: readonly VsdxElement[]): boolean {
  const after = to.find(({ id }) => id === line?.id)
  if (line?.kind !== 'connector' || !after || changedFields(line, after, ['zIndex', ...WAY])) return false
  return [line.fromShapeId, line.toShapeId].some((shapeId) => {
    const shape = gluedShape(from, shapeId)
    return shape !== undefined && !isSameElement(shape, gluedShape(to, shapeId))
  })
}

/** The elements in their order now, as the change between the other two leaves them. */
function changedElements(
  now: readonly VsdxElement[],
  from: readonly VsdxElement[],
  to: readonly VsdxElement[],
): readonly VsdxElement[] | undefined {
  const byId = (elements: readonly VsdxElement[]) => new Map(elements.map((element) => [element.id, element]))
  const [current, old, next] = [byId(now), byId(from), byId(to)]
  const changed = new Map<string, VsdxElement | undefined>()
  for (const id of new Set([...old.keys(), ...next.keys()])) {
    const [here, before, after] = [current.get(id), old.get(id), next.get(id)]
    if (isSameElement(before, after)) continue
    const isUntouched = isSameElement(here, before)
    const done = isUntouched ? after : here && before && after && changedRecord(here, before, after, ['zIndex'])
    if (done || isUntouched) changed.set(id, done)
    else if (!here || !wentAlong(before, from, to)) return undefined
  }
  let order = now.flatMap(({ id }) => (old.has(id) && !next.has(id) ? [] : [id]))
  if (idsOf(from.filter(({ id }) => next.has(id))) !== idsOf(to.filter(({ id }) => old.has(id)))) {
    if (idsOf(now) !== idsOf(from)) return undefined
    order = to.map(({ id }) => id)
  } else {
    let place = 0
    for (const { id } of to) {
      if (!old.has(id)) order.splice(place, 0, id)
      const found = order.indexOf(id)
      if (found >= 0) place = found + 1
    }
  }
  return order.map((id, zIndex) => {
    const element = (changed.get(id) ?? current.get(id))!
    return element.zIndex === zIndex ? element : { ...element, zIndex }
  })
}

function changedPage(now: VsdxPage, from: VsdxPage, to: VsdxPage): VsdxPage | undefined {
  const page = changedRecord(now, from, to, ['elements'])
  const elements = page && changedElements(now.elements, from.elements, to.elements)
  return elements && { ...page, elements }
}

/** Does to any pages what turned the first into the second. */
function stepBetween(from: readonly VsdxPage[], to: readonly VsdxPage[]): HistoryStep {
  const old = new Map(from.map((page) => [page.id, page]))
  const next = new Map(to.map((page) => [page.id, page]))
  const changed = [...new Set([...old.keys(), ...next.keys()])].filter((id) => old.get(id) !== next.get(id))
  const changesOrder = idsOf(from) !== idsOf(to)
  return (pages) => {
    if (changesOrder && idsOf(pages) !== idsOf(from)) return undefined
    const now = new Map(pages.map((page) => [page.id, page]))
    for (const id of changed) {
      const [page, before, after] = [now.get(id), old.get(id), next.get(id)]
      if (page && before && after) {
        const done = changedPage(page, before, after)
        if (!done) return undefined
        now.set(id, done)
      } else if (!vsdxDeepEqual(page, before)) return undefined
      else if (after) now.set(id, after)
    }
    const order = changesOrder ? to : pages
    return order.every(({ id }) => now.has(id)) ? order.map(({ id }) => now.get(id)!) : undefined
  }
}

/** How a change is taken back and made again, whatever others do beside it; nothing when it can't be. */
export function historyEntryOf(before: readonly VsdxPage[], after: readonly VsdxPage[]): HistoryEntry | undefined {
  if (!diffVsdxPages(after, before)?.length || !diffVsdxPages(before, after)?.length) return undefined
  return { undo: stepBetween(after, before), redo: stepBetween(before, after) }
}
