/** What an item of a new list is made from. */
export interface Pair {
  /** In the old list; for an added item, the one that it resembles. */
  readonly old: number | undefined
  readonly kind: 'same' | 'changed' | 'added'
}

/** Matches two lists from both ends; what lies between is paired in order. */
export function pairFromEnds<Old, New>(
  old: readonly Old[],
  wanted: readonly New[],
  isSame: (one: Old, other: New) => boolean,
): Pair[] {
  const shorter = Math.min(old.length, wanted.length)
  let start = 0
  while (start < shorter && isSame(old[start]!, wanted[start]!)) start++
  let end = 0
  while (end < shorter - start && isSame(old[old.length - 1 - end]!, wanted[wanted.length - 1 - end]!)) end++
  const left = old.length - start - end
  return wanted.map((_, index): Pair => {
    if (index < start) return { old: index, kind: 'same' }
    if (index >= wanted.length - end) return { old: index - wanted.length + old.length, kind: 'same' }
    const place = index - start
    if (place < left) return { old: index, kind: 'changed' }
    const model = left > 0 ? start + left - 1 : start > 0 ? start - 1 : old.length > 0 ? 0 : undefined
    return { old: model, kind: 'added' }
  })
}
