/** The entries that lead to the one at `index` in a flat outline, outermost first, that one included. */
export function outlineAncestors<Entry extends { level: number }>(
  entries: readonly (Entry | undefined)[],
  index: number,
): Entry[] {
  const chain: Entry[] = []
  let lowest = Infinity
  for (let position = index; position >= 0 && lowest > 0; position--) {
    const entry = entries[position]
    if (!entry || entry.level >= lowest) continue
    lowest = entry.level
    chain.unshift(entry)
  }
  return chain
}
