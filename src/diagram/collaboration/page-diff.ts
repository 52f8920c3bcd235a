import { pageUpdateFields, type VsdxAction, vsdxDeepEqual, type VsdxElement, type VsdxPage } from '../model'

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

/** One direction of a step: what it does, and when it may. */
export interface HistoryStep {
  readonly intents: readonly VsdxAction[]
  /** The pages are as the step expects them. */
  matches(pages: readonly VsdxPage[]): boolean
  /** The step gave exactly what it should, and left everything else alone. */
  restores(before: readonly VsdxPage[], after: readonly VsdxPage[]): boolean
}

export interface HistoryEntry {
  readonly undo: HistoryStep
  readonly redo: HistoryStep
}

/** How a change is taken back and made again, whatever others do on other pages; nothing when it can't be. */
export function createVsdxUndoRedoIntents(
  before: readonly VsdxPage[],
  after: readonly VsdxPage[],
): HistoryEntry | undefined {
  const old = new Map(before.map((page) => [page.id, page]))
  const next = new Map(after.map((page) => [page.id, page]))
  const changed = [...new Set([...old.keys(), ...next.keys()])].filter((id) => old.get(id) !== next.get(id))
  const orderOf = (pages: readonly VsdxPage[]) => pages.map(({ id }) => id).join()
  const changesOrder = orderOf(before) !== orderOf(after)
  const isState = (expected: ReadonlyMap<number, VsdxPage>, order: string) => (pages: readonly VsdxPage[]) => {
    if (changesOrder && orderOf(pages) !== order) return false
    const now = new Map(pages.map((page) => [page.id, page]))
    return changed.every((id) => vsdxDeepEqual(now.get(id), expected.get(id)))
  }
  const [wasBefore, isAfter] = [isState(old, orderOf(before)), isState(next, orderOf(after))]
  const restores = (isWanted: typeof isAfter) => (from: readonly VsdxPage[], to: readonly VsdxPage[]) => {
    const now = new Map(to.map((page) => [page.id, page]))
    const isSame = (page: VsdxPage) => changed.includes(page.id) || vsdxDeepEqual(page, now.get(page.id))
    return isWanted(to) && from.every(isSame) && (changesOrder || orderOf(from) === orderOf(to))
  }
  const [undo, redo] = [diffVsdxPages(after, before), diffVsdxPages(before, after)]
  if (!undo?.length || !redo?.length) return undefined
  return {
    undo: { intents: undo, matches: isAfter, restores: restores(wasBefore) },
    redo: { intents: redo, matches: wasBefore, restores: restores(isAfter) },
  }
}
