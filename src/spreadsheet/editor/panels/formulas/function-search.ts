import type { FunctionEntry } from '../../../session'

/** "recent" and "all", else a category. */
export type FunctionGroup = 'recent' | 'all' | FunctionEntry['category']

/** The functions of a group that mention every word, best matches first. Recent ones are searched among all. */
export function filterFunctionCatalog(
  catalog: readonly FunctionEntry[],
  group: FunctionGroup,
  search: string,
  recent: readonly string[],
): readonly FunctionEntry[] {
  const terms = search.trim().toLowerCase().split(/\s+/).filter(Boolean)
  const isRecent = group === 'recent'
  if (isRecent && !terms.length) return recent.flatMap((name) => catalog.filter((entry) => entry.name === name))
  const base = isRecent || group === 'all' ? catalog : catalog.filter(({ category }) => category === group)
  if (!terms.length) return base
  const score = (entry: FunctionEntry) => {
    const name = entry.name.toLowerCase()
    return terms.includes(name) ? 0 : terms.some((term) => name.startsWith(term)) ? 1 : 2
  }
  return base
    .filter(({ name, description }) => {
      const text = `${name} ${description}`.toLowerCase()
      return terms.every((term) => text.includes(term))
    })
    .toSorted((one, other) => score(one) - score(other))
}
