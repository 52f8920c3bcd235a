import type { AuthorIdentity } from '../records/annotation'
import type { WordDocument } from '../records/document'
import { WordEditorError } from '../error'

/** The names that actors have borne over time, kept with the document. */

type Names = AuthorIdentity['names']
type Identities = readonly AuthorIdentity[]

export interface AuthorIdentityPatch {
  readonly entries: readonly {
    readonly actorId: string
    /** Absent: the actor is removed. */
    readonly names?: Names
    /** What must stand there before; absent: nothing. */
    readonly expected?: Names
  }[]
  /** All actors in their new order. */
  readonly order?: readonly string[]
}

export function findAuthorIdentity(identities: Identities | undefined, actorId: string): AuthorIdentity | undefined {
  return identities?.find((one) => one.actorId === actorId)
}

/** The name at a time in milliseconds, or the newest one. */
export function authorNameAt(identities: Identities | undefined, actorId: string, time?: number): string | undefined {
  const names = findAuthorIdentity(identities, actorId)?.names
  if (time === undefined || !Number.isFinite(time)) return names?.at(-1)?.name
  return (names?.findLast(({ since }) => since <= time) ?? names?.[0])?.name
}

/** The list with a name from a time on. An empty name only makes sure that the actor is known. */
export function recordAuthorName(identities: Identities, actorId: string, name: string, since = 0): Identities {
  const known = findAuthorIdentity(identities, actorId)
  const list = known ? identities : [...identities, { actorId, names: [] }]
  const from = Number.isFinite(since) ? since : 0
  const text = name.trim()
  if (!text || authorNameAt(list, actorId, from) === text) return list
  const names = [...(known?.names ?? []).filter((one) => one.since !== from), { name: text, since: from }]
    .sort((a, b) => a.since - b.since)
    .filter((one, index, all) => all[index - 1]?.name !== one.name)
  return list.map((one) => (one.actorId === actorId ? { actorId, names } : one))
}

export function isSameAuthorIdentity(a: AuthorIdentity | undefined, b: AuthorIdentity | undefined): boolean {
  if (!a || !b) return a === b
  return (
    a.actorId === b.actorId &&
    a.names.length === b.names.length &&
    a.names.every(({ name, since }, index) => b.names[index]!.name === name && b.names[index]!.since === since)
  )
}

/** The list with entries replaced, removed (without names) and added; nothing when that leaves none and no order is set. */
export function mergeAuthorIdentities(
  identities: Identities,
  entries: AuthorIdentityPatch['entries'],
  order?: readonly string[],
): Identities | undefined {
  const changes = new Map(entries.map((entry) => [entry.actorId, entry.names]))
  const known = new Set(identities.map((one) => one.actorId))
  const kept = identities.flatMap((one): AuthorIdentity[] => {
    if (!changes.has(one.actorId)) return [one]
    const names = changes.get(one.actorId)
    return names ? [{ actorId: one.actorId, names }] : []
  })
  const added = entries.flatMap(({ actorId, names }) => (names && !known.has(actorId) ? [{ actorId, names }] : []))
  const merged = [...kept, ...added]
  if (!order) return merged.length > 0 ? merged : undefined
  const places = new Map(order.map((actorId, index) => [actorId, index]))
  const placeOf = (one: AuthorIdentity) => places.get(one.actorId) ?? order.length
  return merged.sort((a, b) => placeOf(a) - placeOf(b))
}

export function diffAuthorIdentities(before: Identities = [], after: Identities = []): AuthorIdentityPatch | undefined {
  const actorIds = new Set([...before, ...after].map((one) => one.actorId))
  const entries = [...actorIds].flatMap((actorId) => {
    const [from, to] = [findAuthorIdentity(before, actorId), findAuthorIdentity(after, actorId)]
    if (isSameAuthorIdentity(from, to)) return []
    return [{ actorId, ...(to && { names: to.names }), ...(from && { expected: from.names }) }]
  })
  return entries.length > 0 ? { entries, order: after.map((one) => one.actorId) } : undefined
}

export function assertAuthorIdentitiesExpected(document: WordDocument, patch: AuthorIdentityPatch): void {
  const actorIds = patch.entries
    .filter(({ actorId, expected }) => {
      const current = findAuthorIdentity(document.authorIdentities, actorId)
      return !isSameAuthorIdentity(current, expected && { actorId, names: expected })
    })
    .map((entry) => entry.actorId)
  if (actorIds.length === 0) return
  throw new WordEditorError(
    'PermissionDenied',
    'History cannot overwrite author names recorded by another transaction.',
    { reason: 'historyConflict', actorIds },
  )
}

export function applyAuthorIdentityPatch(document: WordDocument, patch: AuthorIdentityPatch | undefined): WordDocument {
  if (!patch) return document
  assertAuthorIdentitiesExpected(document, patch)
  const { authorIdentities = [], ...rest } = document
  const merged = mergeAuthorIdentities(authorIdentities, patch.entries, patch.order)
  return merged ? { ...rest, authorIdentities: merged } : rest
}

const AUTHOR_ID = /^(?:[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}|agent:[^:]+:.+)$/i

/** Whether a host may name this actor even when the document doesn't know it: a UUID, or "agent:KIND:ID". */
export const isAuthorId = (actorId: string) => AUTHOR_ID.test(actorId)

/** Names that the host gives to actors without one. Names that the document has stay. */
export function applyHostAuthorNames(
  identities: Identities,
  hostNames: readonly { readonly actorId?: unknown; readonly name?: unknown }[],
  accepts: (actorId: string) => boolean,
  isValidName: (name: string) => boolean = (name) => name.length <= 1000,
): Identities {
  let list = identities
  for (const { actorId, name } of hostNames) {
    if (typeof actorId !== 'string' || typeof name !== 'string') continue
    const text = name.trim()
    if (!text || !isValidName(text) || !accepts(actorId) || authorNameAt(list, actorId) !== undefined) continue
    list = recordAuthorName(list, actorId, text, 0)
  }
  return list
}
