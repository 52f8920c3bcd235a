/*
 * Draws the glyphs of TrueType tables as SVG path data. The place table says where a glyph's bytes
 * lie; these are decoded to contours of points, either directly or by joining other glyphs, which
 * goes through the same lookup again. Only then are the contours turned into lines and quadratic
 * curves. Decoding happens anew with each call of outline, and a glyph that can't be read gives an
 * empty path.
 */
import type { FontData } from './font-data'
import { OutlinePath } from './outline-path'

export interface GlyphOutlines {
  readonly glyphCount: number
  outline(glyph: number): string
}

interface Point {
  readonly x: number
  readonly y: number
  readonly isOn: boolean
}

type Contour = readonly Point[]

/** Parts within parts of a glyph, and points in all of them. */
const deepest = 8
const mostPoints = 100_000

export function trueTypeOutlines(tables: ReadonlyMap<string, FontData>): GlyphOutlines | undefined {
  const [glyphs, places] = [tables.get('glyf'), tables.get('loca')]
  if (!glyphs || !places) return undefined
  const isLong = isLongIndex(tables.get('head'), places, glyphs)
  // There is one offset more than there are glyphs, because a glyph ends where the next begins: 12
  // bytes of short offsets make six entries and five glyphs.
  const glyphCount = Math.max(0, (places.length >> (isLong ? 2 : 1)) - 1)
  // Short offsets are stored halved.
  const place = (glyph: number) => (isLong ? places.uint32(4 * glyph) : 2 * places.uint16(2 * glyph))

  const contours = (glyph: number, depth: number): Contour[] => {
    // The depth also stops a glyph that contains itself, directly or through others.
    if (glyph < 0 || glyph >= glyphCount || depth > deepest) return []
    const [start, end] = [place(glyph), place(glyph + 1)]
    // Equal offsets are the usual mark of a blank glyph, such as the space.
    if (end <= start || start >= glyphs.length) return []
    const data = glyphs.part(start, end)
    const count = data.int16(0)
    // A negative count marks a glyph joined from others.
    return count >= 0 ? simpleGlyph(data, count) : joinedGlyph(data, (part) => contours(part, depth + 1))
  }
  return { glyphCount, outline: (glyph) => outlineOf(contours(glyph, 0)) }
}

/** The header says it; where that is missing, the last offset must lie within the glyphs. */
function isLongIndex(head: FontData | undefined, places: FontData, glyphs: FontData): boolean {
  // A shorter header would read as 0 at this place and pass for a statement that the offsets are
  // short.
  if (head && head.length >= 52) return head.int16(50) !== 0
  return places.length >= 8 && places.uint32(places.length - 4) <= glyphs.length && places.uint32(0) === 0
}

function simpleGlyph(data: FontData, count: number): Contour[] {
  const ends = Array.from({ length: count }, (_, index) => data.uint16(10 + 2 * index))
  // Each entry is the index of a contour's last point, so the last entry gives the number of
  // points.
  const points = count ? ends.at(-1)! + 1 : 0
  if (points > mostPoints) return []
  let at = 10 + 2 * count
  // Skips the hinting instructions, whose length stands before them.
  at += 2 + data.uint16(at)
  const flags: number[] = []
  while (flags.length < points && at < data.length) {
    const flag = data.byte(at++)
    // The byte behind such a flag counts further points with the same flag: 3 makes four in all.
    const repeats = flag & 8 ? data.byte(at++) : 0
    for (let index = 0; index <= repeats; index++) flags.push(flag)
  }
  const axis = (short: number, same: number): number[] => {
    let value = 0
    return flags.slice(0, points).map((flag) => {
      // Coordinates are steps from the previous point. In a one-byte step the second bit is the
      // sign: with flag 18 a byte of 5 means +5 on the x axis, with flag 2 it means -5. Without
      // the short bit, the second bit says that the value stays and takes no bytes.
      if (flag & short) value += flag & same ? data.byte(at++) : -data.byte(at++)
      else if (!(flag & same)) {
        value += data.int16(at)
        at += 2
      }
      return value
    })
  }
  // All x steps are stored before the y steps and both calls move the same position, so their
  // order matters.
  const [xs, ys] = [axis(2, 16), axis(4, 32)]
  const all = xs.map((x, index): Point => ({ x, y: ys[index]!, isOn: (flags[index]! & 1) !== 0 }))
  return ends.map((end, index) => all.slice(index ? ends[index - 1]! + 1 : 0, end + 1))
}

/** A glyph that is put together from others, such as a letter and its accent. */
function joinedGlyph(data: FontData, part: (glyph: number) => Contour[]): Contour[] {
  const result: Contour[] = []
  let points = 0
  // Starts with the bit that says "another part follows", so that the first part is read.
  for (let at = 10, flags = 32; flags & 32 && at < data.length;) {
    flags = data.uint16(at)
    const glyph = data.uint16(at + 2)
    at += 4
    const isWide = flags & 1
    const [first, second] = isWide
      ? [data.int16(at), data.int16(at + 2)]
      : [(data.byte(at) << 24) >> 24, (data.byte(at + 1) << 24) >> 24]
    at += isWide ? 4 : 2
    // Moves on first, then reads the two bytes just passed; 8192 gives 0.5. The calls below must
    // run in the order of the data.
    const fraction = () => data.int16((at += 2) - 2) / 16_384
    let [a, b, c, d] = [1, 0, 0, 1]
    if (flags & 8) a = d = fraction()
    else if (flags & 64) [a, d] = [fraction(), fraction()]
    else if (flags & 128) [a, b, c, d] = [fraction(), fraction(), fraction(), fraction()]
    const turned = part(glyph).map((contour) =>
      contour.map(({ x, y, isOn }) => ({ x: a * x + c * y, y: b * x + d * y, isOn })),
    )
    // Else the two numbers name points that are to meet.
    const isOffset = flags & 2
    const [own, other] = [result.flat()[first & 0xffff], turned.flat()[second & 0xffff]]
    // The shift carries the new part's point onto the one already placed: from (20, 10) to (100,
    // 50) it is 80 and 40.
    const dx = isOffset ? first : (own?.x ?? 0) - (other?.x ?? 0)
    const dy = isOffset ? second : (own?.y ?? 0) - (other?.y ?? 0)
    const moved = turned.map((contour) => contour.map(({ x, y, isOn }) => ({ x: x + dx, y: y + dy, isOn })))
    points += moved.reduce((sum, { length }) => sum + length, 0)
    // Parts joined so far are kept; the one that goes beyond the limit is left out.
    if (points > mostPoints) return result
    result.push(...moved)
  }
  return result
}

const middle = (a: Point, b: Point): Point => ({ x: (a.x + b.x) / 2, y: (a.y + b.y) / 2, isOn: true })

function outlineOf(contours: readonly Contour[]): string {
  const path = new OutlinePath()
  for (const contour of contours) if (contour.length > 1) drawContour(contour, path)
  return path.data
}

/** Between two points off the curve lies one on it, halfway. */
function drawContour(contour: Contour, path: OutlinePath): void {
  const firstOn = contour.findIndex(({ isOn }) => isOn)
  // A path must begin on the curve. If no point is on it, it begins halfway between the last and
  // the first, and the loop then visits every point instead of skipping the start.
  const start = firstOn < 0 ? middle(contour.at(-1)!, contour[0]!) : contour[firstOn]!
  const from = firstOn < 0 ? 0 : firstOn + 1
  const count = firstOn < 0 ? contour.length : contour.length - 1
  path.moveTo(start.x, start.y)
  let control: Point | undefined
  const curveTo = ({ x, y }: Point) => (control ? path.curveTo(control.x, control.y, x, y) : path.lineTo(x, y))
  for (let index = 0; index < count; index++) {
    const point = contour[(from + index) % contour.length]!
    if (point.isOn) {
      curveTo(point)
      control = undefined
    } else {
      // With controls at (0, 0) and (10, 20) the first curve ends at (5, 10), and the second
      // control waits for its own end.
      if (control) curveTo(middle(control, point))
      control = point
    }
  }
  // A control still waiting bends the way back to the start; without one, closing the path draws
  // the straight line.
  if (control) curveTo(start)
  path.close()
}
