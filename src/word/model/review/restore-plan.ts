/*
 * Compares two states of a document and describes the way between them as removals, insertions
 * with anchors, and replaced or cleared units, together with the values that the plan was based
 * on. Before a plan is applied, the document at hand is checked against those values, and a
 * mismatch throws a history conflict. The plan can first be adjusted to blocks that have moved
 * since. The remaining functions carry source places and source ids over from an earlier state by
 * matching ids, and share whatever they don't change.
 */
import type { WordComment, WordRevision } from '../records/annotation'
import { assertAuthorIdentitiesExpected, type AuthorIdentityPatch } from './author-identity'
import type { WordBlock } from '../records/block'
import { type DocumentUnit, documentUnits, type WordDocument } from '../records/document'
import { WordEditorError } from '../error'
import { SOURCE_IDENTITY_KEYS, stableModelJson, stableStringify } from '../stable-json'

/**
 * How to bring a document from one state to another, and what must still hold for that to be safe. Undo, redo and
 * synchronisation travel as plans.
 */

export const RESTORE_UNIT_KEYS = documentUnits

/**
 * These units are compared item by item, so that changes to different comments or revisions don't
 * conflict; the others are replaced and checked as a whole.
 */
type Collected = 'comments' | 'revisions'
type WholeUnit = Exclude<DocumentUnit, Collected>

export interface CollectionChange<Item> {
  readonly removeIds: readonly string[]
  /** `anchors`: items that precede it and stay, the nearest last. */
  readonly insert: readonly { readonly anchors: readonly string[]; readonly value: Item }[]
  /** What must stand there now; without a value, nothing. */
  readonly expected: readonly { readonly id: string; readonly value?: Item }[]
}

export interface DocumentRestorePlan {
  readonly removeBlockIds: readonly string[]
  /** A block that stays where it is has itself as its nearest anchor. */
  readonly insert: readonly { readonly anchors: readonly string[]; readonly block: WordBlock }[]
  readonly units: { readonly [Key in WholeUnit]?: WordDocument[Key] }
  /**
   * Units that the target lacks. They are listed apart because a missing key in `units` means that
   * the unit doesn't change.
   */
  readonly clearUnits: readonly WholeUnit[]
  readonly collections?: {
    readonly comments?: CollectionChange<WordComment>
    readonly revisions?: CollectionChange<WordRevision>
  }
  /**
   * A key with an empty object means that the unit must be absent; a missing key means that it
   * isn't checked.
   */
  readonly expectedUnits?: { readonly [Key in WholeUnit]?: { readonly value?: WordDocument[Key] } }
  readonly expectedBlocks?: readonly { readonly id: string; readonly value?: WordBlock }[]
  /**
   * When given, the body must have exactly these blocks in this order, so even an added block
   * refuses the plan.
   */
  readonly expectedBodyIds?: readonly string[]
  readonly authorIdentities?: AuthorIdentityPatch
}

const ANCHORS = 32

/**
 * Identity comes first, which spares serialising what both states share.
 */
const differ = (a: unknown, b: unknown) => a !== b && stableStringify(a) !== stableStringify(b)
const byId = <Item extends { readonly id: string }>(items: readonly Item[]) =>
  new Map(items.map((item) => [item.id, item]))

/** The plan that turns `current` into `target` where blocks touch the affected ids, and in all that isn't a block. */
export function planDocumentRestore(
  target: WordDocument,
  current: WordDocument,
  affected: ReadonlySet<string>,
): DocumentRestorePlan {
  // Only top-level blocks are collected: a change in a nested cell replaces its whole table.
  // Blocks of both states count, so that those to be removed and those to be brought back are
  // found alike.
  const touched = new Set(
    [...target.blocks, ...current.blocks].filter((block) => touches(block, affected)).map((block) => block.id),
  )
  const currentBlocks = byId(current.blocks)
  const units: Record<string, unknown> = {}
  const expectedUnits: Record<string, unknown> = {}
  const clearUnits: WholeUnit[] = []
  const collections: Record<string, unknown> = {}
  for (const key of RESTORE_UNIT_KEYS) {
    const [to, from] = [target[key], current[key]]
    if (!differ(to, from)) continue
    if (key === 'comments' || key === 'revisions') {
      collections[key] = diffCollectionById<{ id: string }>(target[key] ?? [], current[key] ?? [])
      continue
    }
    // The former value is kept for the later check. Without one the entry is still written, as its
    // key is what demands that the unit be absent.
    expectedUnits[key] = from === undefined ? {} : { value: from }
    if (to === undefined) clearUnits.push(key)
    else units[key] = to
  }
  return {
    removeBlockIds: [...touched],
    insert: insertions(target.blocks, touched).map(({ anchors, value }) => ({ anchors, block: value })),
    units,
    clearUnits,
    ...(Object.keys(collections).length > 0 && { collections }),
    ...(Object.keys(expectedUnits).length > 0 && { expectedUnits }),
    ...(touched.size > 0 && { expectedBlocks: expectedItems(touched, currentBlocks) }),
  }
}

/**
 * Tells whether a block or anything inside it has one of the ids, going down through rows, cells
 * and tables within cells. A section break also answers to the id of its section.
 */
function touches(block: WordBlock, ids: ReadonlySet<string>): boolean {
  if (ids.has(block.id)) return true
  if (block.type === 'sectionBreak') return ids.has(block.section.id)
  if (block.type !== 'table') return false
  return block.rows.some(
    (row) =>
      ids.has(row.id) || row.cells.some((cell) => ids.has(cell.id) || cell.blocks.some((inner) => touches(inner, ids))),
  )
}

/**
 * Pairs each chosen item with the unchosen ones between it and the chosen item before it. With b,
 * c and e chosen from a, b, c, d, e, the anchors are [a] for b, none for c and [d] for e. An empty
 * list thus means either the start or a place right behind another chosen item.
 */
function insertions<Item extends { readonly id: string }>(items: readonly Item[], chosen: ReadonlySet<string>) {
  const found: { anchors: string[]; value: Item }[] = []
  let anchors: string[] = []
  for (const value of items) {
    if (chosen.has(value.id)) {
      found.push({ anchors, value })
      // A new array, not an emptied one, since the item just found holds the old one.
      anchors = []
    } else {
      anchors.push(value.id)
      // Dropping the first keeps the nearest ones.
      if (anchors.length > ANCHORS) anchors.shift()
    }
  }
  return found
}

/**
 * A plan whose blocks stay where they stand in `current`, also behind those that others have put before them since. Only
 * for plans that put nothing in another order.
 */
export function keepPlaces(
  plan: DocumentRestorePlan,
  target: WordDocument,
  from: WordDocument,
  current: WordDocument,
): DocumentRestorePlan {
  const [to, former] = [byId(target.blocks), byId(from.blocks)]
  const stay = target.blocks.filter(({ id }) => former.has(id))
  const stood = from.blocks.filter(({ id }) => to.has(id))
  // The blocks that both states have must come in the same order. If one was moved, its present
  // place would undo the move, so the plan is returned as it is.
  if (plan.insert.length === 0 || stay.some(({ id }, index) => id !== stood[index]!.id)) return plan
  const inserted = new Set(plan.insert.map(({ block }) => block.id))
  // Blocks that are removed and inserted again are only replaced, so they still mark a place;
  // those removed for good can't serve as anchors.
  const gone = new Set(plan.removeBlockIds.filter((id) => !inserted.has(id)))
  const kept = current.blocks.filter(({ id }) => !gone.has(id))
  const places = new Map(insertions(kept, inserted).map(({ anchors, value }) => [value.id, anchors]))
  // A block that `current` still has gets the anchors found there and then itself as the nearest.
  // If x was put before a in the list a, b, a replaced b gets [x, a, b]. A block that is absent
  // from `current` keeps the anchors of the plan.
  const insert = plan.insert.map((one) => {
    const place = places.get(one.block.id)
    return place ? { ...one, anchors: [...place, one.block.id] } : one
  })
  return { ...plan, insert }
}

/**
 * An id without an item gets no value, which demands that it still be absent when the plan is
 * applied.
 */
const expectedItems = <Item>(ids: Iterable<string>, current: ReadonlyMap<string, Item>) =>
  [...ids].map((id) => (current.has(id) ? { id, value: current.get(id)! } : { id }))

/**
 * Finds added, dropped and changed items by id; a mere change of order isn't noticed. From 2, 3 to
 * 1 and a changed 2, all three ids are removed, 1 and 2 are inserted, and 1 is expected to be
 * absent.
 */
export function diffCollectionById<Item extends { readonly id: string }>(
  target: readonly Item[],
  current: readonly Item[],
): CollectionChange<Item> {
  const [to, from] = [byId(target), byId(current)]
  const removeIds = [...new Set([...to.keys(), ...from.keys()])].filter((id) => differ(to.get(id), from.get(id)))
  return {
    removeIds,
    insert: insertions(target, new Set(removeIds)),
    expected: expectedItems(removeIds, from),
  }
}

/**
 * Conflicts are judged by the model JSON, which leaves out the places that content was read from.
 * A document that was only read anew therefore still meets the expectations.
 */
const isEqual = (a: unknown, b: unknown, ignoreLayoutDirty = false) =>
  a === b || stableModelJson(a, ignoreLayoutDirty) === stableModelJson(b, ignoreLayoutDirty)

function conflict(message: string, details: Readonly<Record<string, unknown>> = {}): WordEditorError {
  return new WordEditorError('PermissionDenied', message, { reason: 'historyConflict', ...details })
}

/** Refuses a plan that would overwrite what somebody else has changed since. */
export function assertHistoryExpectations(document: WordDocument, plan: DocumentRestorePlan): void {
  const { expectedBodyIds: bodyIds, collections, authorIdentities } = plan
  const isSameBody =
    !bodyIds ||
    (bodyIds.length === document.blocks.length && document.blocks.every((block, index) => block.id === bodyIds[index]))
  if (!isSameBody) throw conflict('The document body changed before the replacement could be applied.')

  // Ids of blocks, comments and revisions are gathered in one list, so that the error names
  // everything that has changed.
  const blockIds = [
    ...changedItems(document.blocks, plan.expectedBlocks),
    ...changedItems(document.comments, collections?.comments?.expected),
    ...changedItems(document.revisions, collections?.revisions?.expected),
  ]
  if (blockIds.length > 0) {
    throw conflict('History cannot overwrite content changed by another transaction.', { blockIds })
  }
  if (authorIdentities) assertAuthorIdentitiesExpected(document, authorIdentities)
  for (const [unit, expected] of Object.entries(plan.expectedUnits ?? {})) {
    // An expected value of undefined matches only a unit that is absent. Metadata alone is
    // compared with `ignoreLayoutDirty`.
    if (isEqual(document[unit as WholeUnit], expected.value, unit === 'metadata')) continue
    throw conflict('History cannot overwrite document state changed by another transaction.', { unit })
  }
}

function changedItems<Item extends { readonly id: string }>(
  items: readonly Item[],
  expected: readonly { readonly id: string; readonly value?: Item }[] | undefined,
): string[] {
  if (!expected?.length) return []
  const current = byId(items)
  // An expectation without a value holds only while no item has the id.
  return expected.filter(({ id, value }) => !isEqual(current.get(id), value)).map(({ id }) => id)
}

type Node = Readonly<Record<string, unknown>>

const isNode = (value: unknown): value is Node => typeof value === 'object' && value !== null

/** Every record with an id, however deep; the last one found wins. */
export function indexNodes(value: unknown, index = new Map<string, Node>()): Map<string, Node> {
  // Arrays are walked as well, through their values; primitives and null end the descent.
  if (!isNode(value)) return index
  if (typeof value.id === 'string') index.set(value.id, value)
  for (const inner of Object.values(value)) indexNodes(inner, index)
  return index
}

const RELATIONSHIP_KEYS: readonly string[] = ['relationshipId', 'svgRelationshipId', 'partPath']

/**
 * A value whose nodes take the place in the source package that their namesakes in `index` have. What doesn't change is
 * shared.
 */
export function restoreSourceIdentity<Value>(
  value: Value,
  index: ReadonlyMap<string, Node>,
  skipRelationships = false,
): Value {
  if (!isNode(value)) return value
  if (Array.isArray(value)) {
    const items = value.map((item: unknown) => restoreSourceIdentity(item, index, skipRelationships))
    return items.some((item, i) => item !== value[i]) ? (items as Value) : value
  }
  const changes = new Map<string, unknown>()
  // Inner values come first, and the source keys of the node itself are set afterwards, so the
  // namesake has the last word on them.
  for (const [key, inner] of Object.entries(value)) {
    const restored = restoreSourceIdentity(inner, index, skipRelationships)
    if (restored !== inner) changes.set(key, restored)
  }
  if (typeof value.id === 'string') {
    const namesake = index.get(value.id)
    // An id alone isn't enough: a node of another type under the same id counts as no namesake.
    const reference = namesake?.type === value.type ? namesake : undefined
    for (const key of SOURCE_IDENTITY_KEYS) {
      if (skipRelationships && RELATIONSHIP_KEYS.includes(key)) continue
      // Without a namesake the key becomes undefined and is deleted below, so a new node doesn't
      // keep a place copied from elsewhere. Nodes without an id keep theirs.
      if (reference?.[key] !== value[key]) changes.set(key, reference?.[key])
    }
  }
  if (changes.size === 0) return value
  const next: Record<string, unknown> = { ...value }
  for (const [key, inner] of changes) {
    // The key is deleted rather than set to undefined, so that the node looks as if it had never
    // had one.
    if (inner === undefined) delete next[key]
    else next[key] = inner
  }
  return next as Value
}

/** Items whose `sourceId` is that of their namesake in `reference`; the list itself when nothing changes. */
export function alignSourceIds<Item extends { readonly id: string; readonly sourceId?: string }>(
  items: readonly Item[],
  reference: readonly Item[],
  map: (item: Item, namesake: Item | undefined) => Item = (item) => item,
): readonly Item[] {
  const namesakes = byId(reference)
  const aligned = items.map((item) => {
    // `map` runs even without a namesake and may replace the item before the ids are compared.
    const namesake = namesakes.get(item.id)
    const mapped = map(item, namesake)
    if (mapped.sourceId === namesake?.sourceId) return mapped
    const { sourceId: _, ...rest } = mapped
    // A source id of 3 becomes 5 if the namesake has 5, and is left out if there is no namesake or
    // it has none.
    return (namesake?.sourceId === undefined ? rest : { ...rest, sourceId: namesake.sourceId }) as Item
  })
  return aligned.some((item, index) => item !== items[index]) ? aligned : items
}
