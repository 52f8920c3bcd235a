/**
 * Peels off what both lists begin and end with, then searches the middle in rounds, one more edit
 * in each, and walks back through the saved rounds to collect the steps. Equal and delete steps
 * together spell the original, equal and insert steps the modified list.
 */
export interface EditStep {
  readonly kind: 'equal' | 'insert' | 'delete'
  readonly text: string
}

/** Beyond so many changes the rest counts as replaced: the search grows with their square. */
const MOST_EDITS = 4000

/** The shortest way from one list of lines, words or letters to another. */
export function shortestEditScript(
  original: readonly string[],
  modified: readonly string[],
  mostEdits = MOST_EDITS,
): EditStep[] {
  // Lines that both begin and end with need no search.
  let head = 0
  while (head < original.length && head < modified.length && original[head] === modified[head]) head++
  let tail = 0
  // Subtracting `head` keeps an item from counting at both ends: from 'aa' to 'a' the head takes
  // one, so the tail must stay 0.
  while (
    tail < Math.min(original.length, modified.length) - head &&
    original[original.length - 1 - tail] === modified[modified.length - 1 - tail]
  ) {
    tail++
  }
  const equal = (text: string): EditStep => ({ kind: 'equal', text })
  return [
    ...original.slice(0, head).map(equal),
    ...searchEdits(
      original.slice(head, original.length - tail),
      modified.slice(head, modified.length - tail),
      mostEdits,
    ),
    ...original.slice(original.length - tail).map(equal),
  ]
}

function searchEdits(original: readonly string[], modified: readonly string[], mostEdits: number): EditStep[] {
  const [n, m] = [original.length, modified.length]
  // Maps a diagonal, x - y, to the furthest x reached on it. The entry for 1 lets round 0 start at
  // x = 0.
  const reach = new Map<number, number>([[1, 0]])
  const furthest = (table: ReadonlyMap<number, number>, diagonal: number) => table.get(diagonal) ?? -1
  // Down inserts and keeps x; right deletes and adds one to x. A tie goes right.
  const goesDown = (table: ReadonlyMap<number, number>, diagonal: number, round: number) =>
    diagonal === -round || (diagonal !== round && furthest(table, diagonal - 1) < furthest(table, diagonal + 1))
  const rounds: ReadonlyMap<number, number>[] = []
  // n + m rounds always suffice, as deleting and inserting everything takes that many; only a
  // lower `mostEdits` ends the loop without a path.
  for (let round = 0; round <= Math.min(n + m, mostEdits); round++) {
    // Copied before the round changes it, since `traceBack` must repeat the same `goesDown`
    // choices.
    rounds.push(new Map(reach))
    for (let diagonal = -round; diagonal <= round; diagonal += 2) {
      let x = goesDown(reach, diagonal, round) ? (reach.get(diagonal + 1) ?? 0) : (reach.get(diagonal - 1) ?? 0) + 1
      while (x < n && x - diagonal < m && original[x] === modified[x - diagonal]) x++
      reach.set(diagonal, x)
      if (x >= n && x - diagonal >= m) return traceBack(original, modified, rounds, goesDown)
    }
  }
  return [
    ...original.map((text): EditStep => ({ kind: 'delete', text })),
    ...modified.map((text): EditStep => ({ kind: 'insert', text })),
  ]
}

function traceBack(
  original: readonly string[],
  modified: readonly string[],
  rounds: readonly ReadonlyMap<number, number>[],
  goesDown: (table: ReadonlyMap<number, number>, diagonal: number, round: number) => boolean,
): EditStep[] {
  const steps: EditStep[] = []
  let x = original.length
  let y = modified.length
  for (let round = rounds.length - 1; round >= 0; round--) {
    const table = rounds[round]!
    const diagonal = x - y
    const previous = goesDown(table, diagonal, round) ? diagonal + 1 : diagonal - 1
    const previousX = round ? (table.get(previous) ?? 0) : 0
    const previousY = round ? previousX - previous : 0
    while (x > previousX && y > previousY) {
      steps.push({ kind: 'equal', text: original[--x]! })
      y--
    }
    if (!round) break
    // The equal run stops one edit past the previous point: an unchanged x means that y moved, so
    // an insertion.
    if (x === previousX) steps.push({ kind: 'insert', text: modified[--y]! })
    else steps.push({ kind: 'delete', text: original[--x]! })
  }
  return steps.toReversed()
}
