type Place = readonly [x: number, y: number]
/** A line, or a curve with its one or two handles in between. */
type Segment = readonly Place[]

const LETTERS = ['', '', 'L', 'Q', 'C']

/** The lines and curves of a path that goes on without a gap; nothing when it has gaps or arcs. */
function segmentsOf(d: string): Segment[] | undefined {
  const [first, ...rest] = d.match(/[a-z][^a-z]*/gi) ?? []
  const placesOf = (command = '') => {
    const numbers = command
      .slice(1)
      .trim()
      .split(/[\s,]+/)
      .map(Number)
    return Array.from({ length: numbers.length / 2 }, (_, i): Place => [numbers[2 * i]!, numbers[2 * i + 1]!])
  }
  let at = placesOf(first)[0]
  const segments: Segment[] = []
  for (const command of rest) {
    const places = placesOf(command)
    if (!at || LETTERS[places.length + 1] !== command[0]) return undefined
    segments.push([at, ...places])
    at = places.at(-1)
  }
  return first?.startsWith('M') ? segments : undefined
}

const distance = ([x, y]: Place, [x2, y2]: Place) => Math.hypot(x2 - x, y2 - y)

/** The part of a line or curve before a share of its way. */
function beginning(segment: Segment, share: number): Segment {
  const found: Place[] = []
  for (let places = segment; places.length;) {
    found.push(places[0]!)
    places = places.slice(1).map(([x, y], i): Place => {
      const [x0, y0] = places[i]!
      return [x0 + (x - x0) * share, y0 + (y - y0) * share]
    })
  }
  return found
}

function withoutEnd(segments: readonly Segment[], length: number): readonly Segment[] {
  const last = segments.at(-1)
  if (!last || length <= 0) return segments
  const end = last.at(-1)!
  const whole = distance(last[0]!, end)
  if (whole <= length && segments.length > 1) return withoutEnd(segments.slice(0, -1), length - whole)
  let [low, high] = [0.05, 1]
  for (let round = 0; round < 16; round++) {
    const middle = (low + high) / 2
    if (distance(beginning(last, middle).at(-1)!, end) > length) low = middle
    else high = middle
  }
  return [...segments.slice(0, -1), beginning(last, low)]
}

const reversed = (segments: readonly Segment[]) => segments.map((segment) => segment.toReversed()).toReversed()

/** An open path without so many pixels at its start and end; nothing when it has gaps or arcs. */
export function cutPath(d: string, atStart: number, atEnd: number): string | undefined {
  const segments = segmentsOf(d)
  if (!segments?.length) return undefined
  const left = reversed(withoutEnd(reversed(withoutEnd(segments, atEnd)), atStart))
  const commands = left.map((places) => `${LETTERS[places.length]} ${places.slice(1).flat().join(' ')}`)
  return [`M ${left[0]![0]!.join(' ')}`, ...commands].join(' ')
}
