/*
 * Duplicates elements on a page, moves them to another page and takes them away, working on a
 * `DrawingDraft` and not on the stored pages. Duplicating and moving run in two passes: the first
 * gives identities and fills a map from old shape numbers to new ones, the second adds the results
 * with their connectors reglued through that map. The map must be full before the second pass,
 * since a connector can hold on to something later in the list. Origins are noted in
 * `draft.copies` along the way.
 */
import {
  type CarriedGroup,
  copiesBeneathShapes,
  gluedShape,
  movingElements,
  type VsdxActionOf,
  type VsdxConnector,
  type VsdxElement,
  type VsdxPage,
  type VsdxShape,
  vsdxLooksEqual,
  shiftElement,
} from '@/diagram/model'
import { KernelFailure } from '@/kernels/frame'
import { isCopyOf } from '../read/copied-element'
import type { DrawingDraft } from './draft'
import { withConnectors } from './element-geometry'

/**
 * `id` names the element on its page, while `sourceShapeId` is the number that connectors hold on
 * to, so a copy needs both anew.
 */
interface Identity {
  readonly id: string
  readonly sourceShapeId: number
}

const missing = (what: string) => new KernelFailure('InvalidAction', `The action carries no ${what}.`)

type GlueEnd = 'from' | 'to'

/** An end that holds on to nothing stays where it is. */
export function freeEnd(connector: VsdxConnector, end: GlueEnd): VsdxConnector {
  // The shallow copy leaves the caller's record with its glue. For `from`, the keys that go are
  // `fromShapeId`, `fromConnectionSite`, `fromConnectionPosition` and `fromConnectionPointIndex`;
  // the coordinates stay.
  const next: Record<string, unknown> = { ...connector }
  for (const name of ['ShapeId', 'ConnectionSite', 'ConnectionPosition', 'ConnectionPointIndex'])
    delete next[end + name]
  return next as unknown as VsdxConnector
}

/** The connector holding on to the copies of its shapes; ends whose shape wasn't copied become free. */
function regluedTo(connector: VsdxConnector, copied: ReadonlyMap<number, number>): VsdxConnector {
  let next = connector
  for (const end of ['from', 'to'] as const) {
    const shapeId = next[`${end}ShapeId`]
    if (shapeId === undefined) continue
    // Glue may hold a shape's number with a minus sign, so a negative number without an entry is
    // tried again as a positive one: with 7 → -12 in the map, both 7 and -7 lead to -12.
    const copy = copied.get(shapeId) ?? (shapeId < 0 ? copied.get(-shapeId) : undefined)
    next = copy === undefined ? freeEnd(next, end) : { ...next, [`${end}ShapeId`]: copy }
  }
  return next
}

/** Members get numbers of their own, for a later save; `copied` learns them. */
function renumberMembers(element: VsdxElement, draft: DrawingDraft, copied: Map<number, number>): VsdxElement {
  if (element.kind === 'image' || !element.children) return element
  const children = element.children.map((child) => {
    // The draft's counter numbers members even when the action carries identities for the top
    // elements.
    const identity = draft.newIdentity()
    copied.set(child.sourceShapeId, identity.sourceShapeId)
    return renumberMembers({ ...child, ...identity }, draft, copied)
  })
  return { ...element, children }
}

/** Members that keep their numbers. */
function noteMembers(element: VsdxElement, copied: Map<number, number>): void {
  if (element.kind === 'image') return
  for (const child of element.children ?? []) {
    // An entry that maps a number to itself keeps glue to a moved member; without it `regluedTo`
    // would free that end.
    copied.set(child.sourceShapeId, child.sourceShapeId)
    noteMembers(child, copied)
  }
}

export function duplicateElements(draft: DrawingDraft, action: VsdxActionOf<'elements.duplicate'>): void {
  const page = draft.page(action.pageId)
  const { elementIds, offsetX = 16, offsetY = 16, identities, groupIds } = action
  // Looked up before anything is added, so an unknown id throws while the page is still unchanged.
  const sources = elementIds.map((id) => page.get(id))
  const groups = new Map(groupIds?.map(({ from, to }: CarriedGroup) => [from, to]))
  // The first source of a group settles the new group's id and later ones get the same, so the
  // copies are grouped with each other and not with their sources.
  const groupOf = (group: string) => {
    let copy = groups.get(group)
    if (!copy) {
      if (draft.isCarried) throw missing(`group for ${group}`)
      groups.set(group, (copy = draft.newGroup()))
    }
    return copy
  }
  const identityOf = (index: number): Identity => {
    // Carried identities belong to `elementIds` by position, so both lists must keep the same
    // order.
    const carried = identities?.[index]
    if (!carried && draft.isCarried) throw missing(`identity for ${elementIds[index]}`)
    return carried ?? draft.newIdentity()
  }
  const copied = new Map<number, number>()
  const copies = sources.map((source, index): VsdxElement => {
    const identity = identityOf(index)
    copied.set(source.sourceShapeId, identity.sourceShapeId)
    draft.copies.set(`${action.pageId}/${identity.id}`, `${action.pageId}/${source.id}`)
    const { clientId: _clientId, groupId, comments, ...rest } = source
    // The huge `zIndex` sorts a copy behind what is on the page; `finish` later replaces it by the
    // copy's place.
    const copy = {
      ...rest,
      ...identity,
      zIndex: Number.MAX_SAFE_INTEGER,
      ...(groupId !== undefined && { groupId: groupOf(groupId) }),
      ...(comments && { comments: comments.map((comment) => draft.newComment(comment)) }),
    } as VsdxElement
    return shiftElement(renumberMembers(copy, draft, copied), offsetX, offsetY)
  })
  for (const copy of copiesBeneathShapes(page.elements, copies)) {
    // A carried identity didn't come from the counter, which is raised here so that later numbers
    // don't repeat it.
    draft.noteNumbers(copy)
    page.add(withConnectors(copy, (connector) => regluedTo(connector, copied)))
  }
}

/**
 * A group from the clipboard goes on as a copy of the one that it was taken from, which may be gone from its page. Among
 * devices of one kind that is the one whose name has the same box, from which the box for another name is measured.
 */
export function noteSource(draft: DrawingDraft, file: readonly VsdxPage[], pageId: number, element: VsdxElement): void {
  if (element.kind !== 'shape' || !element.children?.length) return
  // Elements come from `elementsOf` because the pages that `current` yields still hold the element
  // list from before the draft's changes.
  const current = Array.from(draft.current(), ({ id }) => ({ id, elements: draft.elementsOf(id) }))
  const alike = [...current, ...file].flatMap(({ id, elements }) =>
    elements.filter((one) => isCopyOf(element, one)).map((source) => ({ id, source: source as VsdxShape })),
  )
  // The draft's pages stand before those of the file, so they win among equal matches. If no
  // margins agree, the first element alike is taken.
  const found = alike.find(({ source }) => vsdxLooksEqual(source.textMargins, element.textMargins)) ?? alike[0]
  if (found) draft.copies.set(`${pageId}/${element.id}`, `${found.id}/${found.source.id}`)
}

export function moveToPage(draft: DrawingDraft, action: VsdxActionOf<'elements.move-to-page'>): void {
  if (action.pageId === action.targetPageId) return
  const source = draft.page(action.pageId)
  const target = draft.page(action.targetPageId)
  // Called for its check alone: an id that isn't on the source page throws before anything moves.
  source.named(action.elementIds)
  const moving = movingElements({ ...source.fields, elements: source.elements } as VsdxPage, action.elementIds)
  const carried = new Map(action.identities?.map((identity) => [identity.elementId, identity]))
  const copied = new Map<number, number>()
  const moved = moving.map((element) => {
    const given = carried.get(element.id)
    if (draft.isCarried && !given?.id) throw missing(`identity for ${element.id}`)
    const made = given?.id ? undefined : draft.newIdentity()
    const identity = { id: given?.id ?? made!.id, sourceShapeId: given?.sourceShapeId ?? made!.sourceShapeId }
    noteMembers(element, copied)
    copied.set(element.sourceShapeId, identity.sourceShapeId)
    draft.copies.set(`${action.targetPageId}/${identity.id}`, `${action.pageId}/${element.id}`)
    // Unlike a duplicate, a moved element keeps its group, its comments and its members' numbers.
    return { ...element, ...identity, zIndex: Number.MAX_SAFE_INTEGER } as VsdxElement
  })
  // `moved` was built from the records as they stood, so freeing ends on the source page doesn't
  // reach the connectors that move along.
  removeElements(draft, action.pageId, new Set(moving.map(({ id }) => id)))
  for (const element of moved) {
    draft.noteNumbers(element)
    target.add(withConnectors(element, (connector) => regluedTo(connector, copied)))
  }
}

/** Connectors that were glued to what goes stay as they stand, with a free end. */
export function removeElements(draft: DrawingDraft, pageId: number, ids: ReadonlySet<string>): void {
  const page = draft.page(pageId)
  const gone = page.elements.filter(({ id }) => ids.has(id))
  const isGone = (shapeId: number | undefined) => shapeId !== undefined && gluedShape(gone, shapeId) !== undefined
  for (const element of page.elements) {
    if (ids.has(element.id)) continue
    const next = withConnectors(element, (connector) => {
      const from = isGone(connector.fromShapeId) ? freeEnd(connector, 'from') : connector
      return isGone(connector.toShapeId) ? freeEnd(from, 'to') : from
    })
    // `withConnectors` returns the same record if no end was freed, so untouched elements aren't
    // written back.
    if (next !== element) page.set(next)
  }
  page.remove(ids)
}
