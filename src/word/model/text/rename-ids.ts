/** Members that name records by their ids. */
const ID_MEMBERS = new Set([
  'id',
  'blockId',
  'blockIds',
  'rootBlockIds',
  'rowIds',
  'cellId',
  'rowId',
  'tableId',
  'inlineNodeId',
  'contentControlId',
  'parentId',
  'commentId',
  'revisionId',
  'footnoteId',
  'endnoteId',
  'noteId',
  'sectionId',
  'generatedList',
  'generatedListEnd',
  'firstBlockId',
  'secondBlockId',
])

/** Whether a member of a record holds the id of a record, or several. */
export const isIdMember = (key: string): boolean => ID_MEMBERS.has(key)

/** Gives records other ids, by the old ones. What they share stays shared, and what names no changed id stays the same. */
export function idRenamer(names: ReadonlyMap<string, string>): <Value>(value: Value) => Value {
  const done = new WeakMap<object, unknown>()
  const nameOf = (value: unknown): unknown => {
    if (typeof value === 'string') return names.get(value) ?? value
    return Array.isArray(value) ? value.map(nameOf) : value
  }
  const rename = <Value>(value: Value): Value => {
    if (typeof value !== 'object' || value === null) return value
    if (done.has(value)) return done.get(value) as Value
    let next: unknown = value
    if (Array.isArray(value)) {
      const items = value.map(rename)
      if (items.some((item, index) => item !== value[index])) next = items
    } else {
      for (const key in value) {
        const inner: unknown = value[key]
        const renamed = isIdMember(key) ? nameOf(inner) : rename(inner)
        if (renamed === inner) continue
        if (next === value) next = { ...value }
        ;(next as Record<string, unknown>)[key] = renamed
      }
    }
    done.set(value, next)
    return next as Value
  }
  return rename
}
