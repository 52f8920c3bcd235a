const COLORS = ['#2a62c4', '#c2410c', '#7346b5', '#0f7d5c', '#b3266b', '#8f5a00', '#0b7285']

/** The colour of a person in shared documents: always the same one for the same id. Meant for light pages. */
export function personColor(id: string): string {
  let hash = 0x811c9dc5
  for (let i = 0; i < id.length; i++) hash = Math.imul(hash ^ id.charCodeAt(i), 0x01000193)
  return COLORS[(hash >>> 8) % COLORS.length]!
}

/** One Han or Kana character, or the first letters of the first and the last word; an empty text for no name. */
export function personInitials(name: string): string {
  const words = name.trim().split(/\s+/u).filter(Boolean)
  const first = (word: string | undefined) => /[\p{L}\p{N}]/u.exec(word ?? '')?.[0] ?? ''
  const initial = first(words[0])
  if (words.length < 2 || /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}]/u.test(initial)) return initial.toUpperCase()
  return (initial + first(words.at(-1))).toUpperCase()
}
