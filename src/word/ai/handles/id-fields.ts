/** Which strings of commands and answers are ids: the fields that hold them are known by their names. */

const NAMED: ReadonlySet<string> = new Set(['id', 'ids', 'before', 'after', 'target'])

/** Ids of other things than the document's nodes: styles, sources of citations, files, and what hosts name. */
const FOREIGN =
  /(?:^|[a-z])[sS]tyleIds?$|^(?:sourceIds?|assetId|externalId|durableId|relationshipId|storeItemId|zoneId|documentId|snapshotId|manifestId)$/

/** Their contents are the caller's own. */
const UNTOUCHED: ReadonlySet<string> = new Set([
  'values',
  'tag',
  'metadata',
  'style',
  'source',
  'cluster',
  'works',
  'bindings',
  'conditions',
  'resourceEffects',
])

/** Lists whose entries bear ids that the host or the caller gave. */
const HOSTED: ReadonlySet<string> = new Set(['zones'])

const isIdField = (name: string, value: unknown) =>
  NAMED.has(name) || (name === 'path' && Array.isArray(value)) || (/Ids?$/.test(name) && !FOREIGN.test(name))

/** What references can lead to goes by its kind and the id of a node. */
const TARGET = /^((?:heading|numberedItem|caption|footnote|endnote):)(.+)$/

/** A copy with each id mapped. */
export function mapIdFields<Value>(
  value: Value,
  map: (id: string) => string,
  isActive = true,
  isHosted = false,
): Value {
  if (typeof value === 'string') {
    if (!isActive) return value
    const [, kind = '', id = value] = TARGET.exec(value) ?? []
    return (kind + map(id)) as Value
  }
  if (Array.isArray(value)) return value.map((entry) => mapIdFields(entry, map, isActive, isHosted)) as Value
  if (typeof value !== 'object' || value === null || value instanceof Blob) return value
  // Bookmarks are referred to by their names, which may look like ids.
  const isBookmark = 'targetType' in value && value.targetType === 'bookmark'
  return Object.fromEntries(
    Object.entries(value).map(([name, entry]) => [
      name,
      UNTOUCHED.has(name) || (isHosted && name === 'id') || (isBookmark && name === 'targetId')
        ? entry
        : mapIdFields(entry, map, isIdField(name, entry), HOSTED.has(name)),
    ]),
  ) as Value
}
