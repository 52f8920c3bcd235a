const COLORS = ['#2a62c4', '#c2410c', '#7346b5', '#0f7d5c', '#b3266b', '#8f5a00', '#0b7285']

/** The colour of a person in shared documents: always the same one for the same id. Meant for light pages. */
export const personColor = (id: string): string => COLORS[personSlot(id)]!

/** Which of the colours that is; hosts find it as `--qrn-kit-docx-presence-` and the number. */
export function personSlot(id: string): number {
  let hash = 0x811c9dc5
  for (let i = 0; i < id.length; i++) hash = Math.imul(hash ^ id.charCodeAt(i), 0x01000193)
  return (hash >>> 8) % COLORS.length
}

/**
 * Colours for people who are seen together: no two the same, as long as there are enough. Each has their usual one where
 * it is free, or that of the number given for them. Who comes later, by any measure of time, takes nobody's colour away;
 * nor does anybody take one that was given before.
 */
export function personColors(
  people: readonly { readonly id: string; readonly slot?: number | undefined; readonly since?: number }[],
  given: ReadonlyMap<string, string> = new Map(),
) {
  const colors = new Map(given)
  const taken = new Set(given.values())
  const open = people.filter(({ id }) => !given.has(id))
  for (const { id, slot } of open.toSorted((a, b) => (a.since ?? 0) - (b.since ?? 0) || (a.id < b.id ? -1 : 1))) {
    const first = Number.isSafeInteger(slot) ? Math.abs(slot!) : personSlot(id)
    const order = COLORS.map((_, index) => COLORS[(first + index) % COLORS.length]!)
    const color = order.find((one) => !taken.has(one)) ?? order[0]!
    colors.set(id, color)
    taken.add(color)
  }
  return colors
}

/** One Han or Kana character, or the first letters of the first and the last word; an empty text for no name. */
export function personInitials(name: string): string {
  const words = name.trim().split(/\s+/u).filter(Boolean)
  const first = (word: string | undefined) => /[\p{L}\p{N}]/u.exec(word ?? '')?.[0] ?? ''
  const initial = first(words[0])
  if (words.length < 2 || /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}]/u.test(initial)) return initial.toUpperCase()
  return (initial + first(words.at(-1))).toUpperCase()
}
