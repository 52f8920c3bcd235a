/** The known command types that a caller may have meant, best first, as they are written in `known`. */
export function suggestAiCommandTypes(requested: string, known: readonly string[], count = 3): string[] {
  const wanted = requested.toLowerCase()
  const first = wanted.split('.', 1)[0]!
  const last = wanted.slice(wanted.lastIndexOf('.') + 1)
  const tolerance = Math.max(2, Math.floor(wanted.length / 4))
  return known
    .map((type) => {
      const candidate = type.toLowerCase()
      if (candidate === wanted) return { type, score: 0 }
      const distance = editDistance(wanted, candidate)
      const score =
        (first && candidate.startsWith(`${first}.`) ? 3 : 0) +
        (candidate.endsWith(last) ? 2 : 0) +
        (distance <= tolerance ? 3 - distance / 2 : 0)
      return { type, score }
    })
    .filter(({ score }) => score > 0)
    .toSorted((a, b) => b.score - a.score || a.type.localeCompare(b.type))
    .slice(0, count)
    .map(({ type }) => type)
}

/** What to add to the refusal of an unknown command type. */
export function aiCommandTypeHint(suggestions: readonly string[]): string {
  return suggestions.length
    ? ` Did you mean ${suggestions.join(', ')}?`
    : ' Query manifest.get with groups to discover valid command types.'
}

/** Characters to insert, delete or replace. */
function editDistance(a: string, b: string): number {
  let row = Array.from({ length: b.length + 1 }, (_, index) => index)
  for (let i = 1; i <= a.length; i++) {
    const next = [i]
    for (let j = 1; j <= b.length; j++) {
      const replaced = row[j - 1]! + (a[i - 1] === b[j - 1] ? 0 : 1)
      next.push(Math.min(replaced, row[j]! + 1, next[j - 1]! + 1))
    }
    row = next
  }
  return row[b.length]!
}
