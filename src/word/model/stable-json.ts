/** JSON texts that are equal when two values are: object keys stand in sorted order at every level. */

/** Fields that tie a node to its place in the source package. */
export const SOURCE_IDENTITY_KEYS = [
  'sourcePath',
  'sourceType',
  'sourceParaId',
  'sourceAnchors',
  'relationshipId',
  'svgRelationshipId',
  'partPath',
] as const

type Holder = Readonly<Record<string, unknown>>
type Replacer = (holder: Holder, key: string, value: unknown) => unknown

const isRecord = (value: unknown): value is Holder => typeof value === 'object' && value !== null

export function stableStringify(value: unknown, replace?: Replacer): string {
  return JSON.stringify(value, function (this: Holder, key, inner: unknown) {
    const replaced = replace ? replace(this, key, inner) : inner
    if (!isRecord(replaced) || Array.isArray(replaced)) return replaced
    const keys = Object.keys(replaced)
    for (let i = 1; i < keys.length; i++) if (keys[i - 1]! > keys[i]!) return sorted(replaced, keys)
    return replaced
  })
}

const sorted = (record: Holder, keys: string[]) => Object.fromEntries(keys.sort().map((key) => [key, record[key]]))

const sourceKeys: ReadonlySet<string> = new Set(['sourceId', ...SOURCE_IDENTITY_KEYS])

/**
 * The text that stands for a model value's content: without the place that a node was read from, without the labels of
 * list items, which follow from the items before them, and without a picture's bytes where something else names them.
 */
export function stableModelJson(value: unknown, ignoreLayoutDirty = false): string {
  return stableStringify(value, (holder, key, inner) => {
    if (key === 'src') {
      const hasSource = typeof holder.assetId === 'string' || typeof holder.relationshipId === 'string'
      return hasSource || isRecord(holder.mediaReplacement) ? undefined : inner
    }
    if (sourceKeys.has(key) && typeof holder.id === 'string') return undefined
    if (key === 'numbering' && holder.type === 'paragraph') return undefined
    return ignoreLayoutDirty && key === 'layoutDirty' && holder === value ? undefined : inner
  })
}
