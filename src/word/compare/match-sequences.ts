/** A place in one list and the place in the other that holds the same. */
export type Match = readonly [original: number, revised: number]

interface Window {
  readonly from: number
  readonly to: number
  readonly otherFrom: number
  readonly otherTo: number
}

/** The table that finds the most matches grows with the product of both lengths. */
const MOST_CELLS = 4_000_000

/**
 * What two lists have in common, in order. Short lists are matched as far as possible; long ones are first cut where both
 * have something that occurs only once.
 */
export function matchSequences(original: readonly string[], revised: readonly string[]): readonly Match[] {
  const numbers = new Map<string, number>()
  const numbered = (keys: readonly string[]) =>
    Uint32Array.from(keys, (key) => {
      let number = numbers.get(key)
      if (number === undefined) numbers.set(key, (number = numbers.size))
      return number
    })
  const [a, b] = [numbered(original), numbered(revised)]
  const matches: Match[] = []
  const windows: Window[] = [{ from: 0, to: a.length, otherFrom: 0, otherTo: b.length }]
  for (let window = windows.pop(); window; window = windows.pop()) {
    let { from, to, otherFrom, otherTo } = window
    while (from < to && otherFrom < otherTo && a[from] === b[otherFrom]) matches.push([from++, otherFrom++])
    while (from < to && otherFrom < otherTo && a[to - 1] === b[otherTo - 1]) matches.push([--to, --otherTo])
    if (from === to || otherFrom === otherTo) continue
    const rest = { from, to, otherFrom, otherTo }
    if ((to - from + 1) * (otherTo - otherFrom + 1) <= MOST_CELLS) addMostMatches(a, b, rest, matches)
    else {
      for (const [place, other] of uniqueAnchors(a, b, rest)) {
        matches.push([place, other])
        windows.push({ from, to: place, otherFrom, otherTo: other })
        ;[from, otherFrom] = [place + 1, other + 1]
      }
      if (from > rest.from) windows.push({ from, to, otherFrom, otherTo })
    }
  }
  return matches.sort(([left], [right]) => left - right)
}

/** The longest common subsequence. */
function addMostMatches(a: Uint32Array, b: Uint32Array, window: Window, matches: Match[]): void {
  const { from, to, otherFrom, otherTo } = window
  const width = otherTo - otherFrom + 1
  const most = new Uint32Array((to - from + 1) * width)
  for (let i = to - from - 1; i >= 0; i--) {
    for (let j = width - 2; j >= 0; j--) {
      const at = i * width + j
      most[at] =
        a[from + i] === b[otherFrom + j] ? most[at + width + 1]! + 1 : Math.max(most[at + width]!, most[at + 1]!)
    }
  }
  for (let i = 0, j = 0; i < to - from && j < width - 1;) {
    if (a[from + i] === b[otherFrom + j]) matches.push([from + i++, otherFrom + j++])
    else if (most[(i + 1) * width + j]! >= most[i * width + j + 1]!) i++
    else j++
  }
}

/** Pairs of what occurs once on each side: the most that stand in the same order. */
function uniqueAnchors(a: Uint32Array, b: Uint32Array, { from, to, otherFrom, otherTo }: Window): readonly Match[] {
  const places = uniquePlaces(b, otherFrom, otherTo)
  const pairs = [...uniquePlaces(a, from, to)].flatMap(([key, place]): Match[] => {
    const other = places.get(key)
    return other === undefined ? [] : [[place, other]]
  })
  // Piles whose last pairs grow on both sides; each pair remembers the one that it follows.
  const links: { readonly pair: Match; readonly before: number | undefined }[] = []
  const tops: number[] = []
  for (const pair of pairs) {
    let [low, high] = [0, tops.length]
    while (low < high) {
      const middle = (low + high) >> 1
      if (links[tops[middle]!]!.pair[1] < pair[1]) low = middle + 1
      else high = middle
    }
    tops[low] = links.push({ pair, before: tops[low - 1] }) - 1
  }
  const anchors: Match[] = []
  for (let at = tops.at(-1); at !== undefined; at = links[at]!.before) anchors.push(links[at]!.pair)
  return anchors.reverse()
}

function uniquePlaces(keys: Uint32Array, from: number, to: number): ReadonlyMap<number, number> {
  const places = new Map<number, number>()
  const repeated = new Set<number>()
  for (let place = from; place < to; place++) {
    const key = keys[place]!
    if (places.has(key)) repeated.add(key)
    else places.set(key, place)
  }
  for (const key of repeated) places.delete(key)
  return places
}
