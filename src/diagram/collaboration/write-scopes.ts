import { namePlacesMoved, normalizeScopes, scopeId } from '@/core/collaboration'
import { isEqual } from '@/schema'
import type { VsdxAction, VsdxElement, VsdxPage, VsdxShape } from '../model'
import { memberPairs } from './moved-members'

/** Order, number and names of the pages. */
export const PAGE_ORDER_SCOPE = scopeId(['page-order'])

type Size = Pick<VsdxPage, 'width' | 'height'>

interface PageChange {
  readonly before: VsdxPage | undefined
  readonly after: VsdxPage | undefined
}

function pageChanges(before: readonly VsdxPage[], after: readonly VsdxPage[]): ReadonlyMap<number, PageChange> {
  const old = new Map(before.map((page) => [page.id, page]))
  const next = new Map(after.map((page) => [page.id, page]))
  const changes = [...new Set([...old.keys(), ...next.keys()])]
    .map((id) => [id, { before: old.get(id), after: next.get(id) }] as const)
    .filter(([, change]) => change.before !== change.after)
  return new Map(changes)
}

const isSameOrder = (before: readonly VsdxPage[], after: readonly VsdxPage[]) =>
  before.length === after.length && before.every(({ id }, index) => id === after[index]!.id)

const fieldsThatDiffer = (a: object, b: object, others: readonly string[]): readonly string[] => {
  const [old, next] = [a as Readonly<Record<string, unknown>>, b as Readonly<Record<string, unknown>>]
  return [...new Set([...Object.keys(old), ...Object.keys(next)])].filter(
    (field) => !others.includes(field) && old[field] !== next[field],
  )
}

/** The parts that somebody has to hold who turns the first pages into the second. */
export function computeVsdxWriteScopes(before: readonly VsdxPage[], after: readonly VsdxPage[]): readonly string[] {
  let changesOrder = !isSameOrder(before, after)
  const scopes = [...pageChanges(before, after)].flatMap(([id, change]) => {
    const isRenamed = change.before?.name !== change.after?.name
    changesOrder ||= isRenamed
    const isWritten =
      !change.before || !change.after || fieldsThatDiffer(change.before, change.after, ['name']).length > 0
    return isWritten ? [scopeId(['page', id])] : []
  })
  return normalizeScopes(changesOrder ? [...scopes, PAGE_ORDER_SCOPE] : scopes)
}

/** Whether a page has no less room than before. */
export const hasGrown = (before: Size, after: Size) => after.width >= before.width && after.height >= before.height

const isGlued = (element: VsdxElement) =>
  element.kind === 'connector' && (element.fromShapeId !== undefined || element.toShapeId !== undefined)

type Place = readonly (readonly [name: string, key?: string | number])[]

/** What a field holds, by names, if these are things that people add and change each for itself. */
function partsOf(field: string, owner: object): ReadonlyMap<string, unknown> | undefined {
  const { comments = [], shapeData = {} } = owner as Pick<VsdxShape, 'comments' | 'shapeData'>
  if (field === 'comments') return new Map(comments.map((comment) => [comment.id, comment]))
  return field === 'shapeData' ? new Map(Object.entries(shapeData)) : undefined
}

function fieldDetails(before: object, after: object, field: string, place: Place): readonly string[] {
  const [old, next] = [partsOf(field, before), partsOf(field, after)]
  const own: Place = [...place, ['field', field]]
  if (!old || !next) return [scopeId(...own)]
  return [...new Set([...old.keys(), ...next.keys()])]
    .filter((name) => !isEqual(old.get(name), next.get(name)))
    .map((name) => scopeId(...own, ['part', name]))
}

/** The fields of an element that differ, and of a group those of its members. */
function elementDetails(before: VsdxElement, after: VsdxElement, place: Place): readonly string[] {
  // Places in the order shift with everything that is added.
  return fieldsThatDiffer(before, after, ['zIndex']).flatMap((field) => {
    const own: Place = [...place, ['field', field]]
    const pairs = field === 'children' ? memberPairs(before, after) : undefined
    if (!pairs) return fieldDetails(before, after, field, place)
    return pairs.flatMap(([old, next]) =>
      isEqual(old, next) ? [] : elementDetails(old!, next!, [...own, ['member', next!.id]]),
    )
  })
}

/**
 * Every single thing that differs, so that two changes of different things are told from a conflict. Lines that only follow
 * their shapes do so whoever moves these: those count that the actions name.
 */
export function changedDetails(
  before: readonly VsdxPage[],
  after: readonly VsdxPage[],
  actions: readonly VsdxAction[],
): readonly string[] {
  const named = new Set(
    actions.flatMap((action) => {
      const { elementId, elementIds = [] } = action as { readonly elementId?: string; readonly elementIds?: string[] }
      return elementId === undefined ? elementIds : [elementId, ...elementIds]
    }),
  )
  return [...pageChanges(before, after)].flatMap(([id, change]) => {
    if (!change.before || !change.after) return [scopeId(['page', id])]
    const own = fieldsThatDiffer(change.before, change.after, [
      'elements',
      // Pages grow with what is put at their edge, whoever does that.
      ...(hasGrown(change.before, change.after) ? ['width', 'height'] : []),
    ])
    const known = new Map(change.before.elements.map((element) => [element.id, element]))
    const details = change.after.elements.flatMap((element) => {
      const old: VsdxElement | undefined = known.get(element.id)
      known.delete(element.id)
      if (old === element) return []
      if (old && isGlued(element) && isGlued(old) && !named.has(element.id)) return []
      if (!old) return [scopeId(['page', id], ['element', element.id])]
      return elementDetails(old, element, [
        ['page', id],
        ['element', element.id],
      ])
    })
    return [
      ...own.flatMap((field) => fieldDetails(change.before!, change.after!, field, [['page', id]])),
      ...namePlacesMoved(
        details,
        actions.map((action) => (action.type === 'elements.move' ? action.elementIds : undefined)),
      ),
      ...[...known.keys()].map((gone) => scopeId(['page', id], ['element', gone])),
    ]
  })
}
