/** The known command types that a caller may have meant, best first, as they are written in `known`. */
export function suggestAiCommandTypes(requested: string, known: readonly string[], count = 3): string[] {
  const wanted = requested.toLowerCase()
  const first = wanted.split('.', 1)[0]!
  const last = wanted.slice(wanted.lastIndexOf('.') + 1)
  const words = wordsOf(requested)
  const tolerance = Math.max(2, Math.floor(wanted.length / 4))
  return known
    .map((type) => {
      const candidate = type.toLowerCase()
      if (candidate === wanted) return { type, score: 0 }
      const distance = editDistance(wanted, candidate)
      const score =
        (first && candidate.startsWith(`${first}.`) ? 3 : 0) +
        (candidate.endsWith(last) ? 2 : 0) +
        (distance <= tolerance ? 3 - distance / 2 : 0) +
        sharedWords(words, wordsOf(type))
      return { type, score }
    })
    .filter(({ score }) => score > 0)
    .toSorted((a, b) => b.score - a.score || a.type.localeCompare(b.type))
    .slice(0, count)
    .map(({ type }) => type)
}

/**
 * The field that a caller may have meant by a wrong name: one that is only misspelt, or says all of it and more. Where
 * several would do, none is named: the wrong one leads astray.
 */
export function suggestAiField(requested: string, known: readonly string[]): string | undefined {
  const wanted = requested.toLowerCase()
  const words = wordsOf(requested)
  const tolerance = Math.min(2, Math.floor(wanted.length / 3))
  const [best, next] = known
    .map((name) => {
      const candidate = name.toLowerCase()
      const others = wordsOf(name)
      const distance = editDistance(wanted, candidate)
      const score =
        (distance <= tolerance ? 3 - distance : 0) +
        (words.every((word) => others.includes(word)) ? (3 * words.length) / others.length : 0) +
        (candidate.startsWith(wanted) ? 1 : 0)
      return { name, score }
    })
    .filter(({ score }) => score > 0)
    .toSorted((a, b) => b.score - a.score)
  return best?.score === next?.score ? undefined : best?.name
}

/** Words that callers take for one another. */
const SYNONYMS: Readonly<Record<string, string>> = {
  insert: 'add',
  create: 'add',
  append: 'add',
  remove: 'delete',
  set: 'update',
  change: 'update',
  edit: 'update',
  image: 'picture',
  colour: 'color',
}

/** The words of a name in any writing, in the singular. */
const wordsOf = (name: string): readonly string[] =>
  name.split(/[^a-zA-Z0-9]+|(?<=[a-z0-9])(?=[A-Z])/).map((part) => {
    const word = part.toLowerCase().replace(/(?<=[^s]{2})s$/, '')
    return SYNONYMS[word] ?? word
  })

const VERBS = /^(?:add|delete|get|update)$/

/** From 0 to 5: how much of two names is the same, in whatever order. Less than half is nothing, and so is a verb alone. */
function sharedWords(one: readonly string[], other: readonly string[]): number {
  const shared = one.filter((word) => other.includes(word))
  const share = (2 * shared.length) / (one.length + other.length)
  return share >= 0.5 && shared.some((word) => !VERBS.test(word)) ? 5 * share : 0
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
