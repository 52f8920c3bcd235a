/*
 * Turns a stroke into the SVG path text of one closed band. Its points are interpolated into dense
 * samples, kept per stroke, so that several bands over one stroke share that work. A stroke that
 * hardly moves is replaced by a short straight piece. Then two edge points are set off along the
 * normal of each sample that trimming leaves, and one edge is joined to the other in reverse.
 * Widths are asked of the context at that moment and aren't kept with the samples.
 */
import type { StrokeElement, StrokePoint } from '../records'
import type { BrushRenderContext } from './brush'

/**
 * Whole numbers lose their fraction, other zeros stay: 3 gives "3", 2.5 gives "2.50".
 */
const fixed = (value: number) => {
  const text = value.toFixed(2)
  return text.endsWith('.00') ? text.slice(0, -3) : text
}

export const pathPoint = (x: number, y: number): string => `${fixed(x)},${fixed(y)}`

/** Smooth from -1 to 1 along the stroke, other for each seed. */
export const ribbonNoise = (distance: number, seed: number): number =>
  Math.sin(distance * 0.113 + seed * 12.9898) * 0.52 +
  Math.sin(distance * 0.271 + seed * 78.233) * 0.31 +
  Math.sin(distance * 0.617 + seed * 37.719) * 0.17

interface RibbonSample extends StrokePoint {
  readonly distance: number
}

export interface RibbonOptions {
  /** Distance of the ribbon's middle from the stroke's, in widths. */
  readonly offset?: number
  /**
   * Factor on the stroke's width: 0.5 makes a band half as wide.
   */
  readonly scale?: number
  /**
   * At 1 the middle strays by up to 0.09 widths, and the band gets up to 40 % wider or narrower.
   */
  readonly wobble?: number
  readonly seed?: number
  /** So much is left out at the start, a little less at the end. */
  readonly trim?: number
}

/**
 * Keyed by the record itself: points changed in place would still give the old samples, so a
 * changed stroke has to be a new record.
 */
const samplesOf = new WeakMap<StrokeElement, readonly RibbonSample[]>()

function ribbonSamples(stroke: StrokeElement): readonly RibbonSample[] {
  const known = samplesOf.get(stroke)
  if (known) return known
  const { points } = stroke
  // Long strokes get fewer steps between points: 1000 points allow 5, and from 2501 points on it
  // is 1.
  const most = Math.max(1, Math.floor(5000 / points.length))
  const samples: RibbonSample[] = [{ ...points[0]!, distance: 0 }]
  let travelled = 0
  for (let index = 1; index < points.length; index++) {
    const [from, to] = [points[index - 1]!, points[index]!]
    const length = Math.hypot(to.x - from.x, to.y - from.y)
    // Steps are about 3 long: a length of 10 gives 4 steps of 2.5. Equal points still give one
    // step, which keeps the division below from being by zero.
    const steps = Math.max(1, Math.min(64, Math.ceil(length / 3), most))
    // Begins at 1, for the segment's start is already there as the end of the one before.
    for (let step = 1; step <= steps; step++) {
      const share = step / steps
      const between = (a: number, b: number) => a + (b - a) * share
      samples.push({
        x: between(from.x, to.x),
        y: between(from.y, to.y),
        pressure: between(from.pressure, to.pressure),
        ...(from.width !== undefined && to.width !== undefined && { width: between(from.width, to.width) }),
        distance: travelled + length * share,
      })
    }
    travelled += length
  }
  samplesOf.set(stroke, samples)
  return samples
}

/** Share of its width that a dot is long. */
const DOT = 0.24

/** Pens tremble while they make a dot. Its band is as long as that of a still one, and as wide as it was pressed. */
function dotSamples(samples: readonly RibbonSample[], context: BrushRenderContext): readonly RibbonSample[] {
  const [first, last] = [samples[0]!, samples.at(-1)!]
  const widest = samples.reduce((most, sample) => (context.width(sample) > context.width(most) ? sample : most))
  const length = DOT * context.width(widest)
  // The way travelled counts, not how far the ends are apart. At width 10, a stroke is a dot below
  // 2.4.
  if (last.distance >= length) return samples
  const angle = Math.atan2(last.y - first.y, last.x - first.x)
  return [0, length].map((distance) => ({
    ...widest,
    x: (first.x + last.x) / 2 + (distance - length / 2) * Math.cos(angle),
    y: (first.y + last.y) / 2 + (distance - length / 2) * Math.sin(angle),
    distance,
  }))
}

/** A band that runs along the stroke with its widths; the textured brushes are made of such bands. */
export function ribbonPath(
  stroke: StrokeElement,
  context: BrushRenderContext,
  { offset = 0, scale = 1, wobble = 0, seed = 0, trim = 0 }: RibbonOptions = {},
): string {
  const known = ribbonSamples(stroke)
  // One point has no direction, so the band is an upright box: at width 10 it is 2.4 wide and 10
  // high. Wobble and trim play no part.
  if (known.length === 1) {
    const [point] = known
    const width = context.width(point!)
    const left = point!.x - (DOT / 2) * width
    const top = point!.y + (offset - scale / 2) * width
    const [right, bottom] = [left + DOT * width, top + scale * width]
    return `M${pathPoint(left, top)}L${pathPoint(right, top)}L${pathPoint(right, bottom)}L${pathPoint(left, bottom)}Z`
  }
  const samples = dotSamples(known, context)
  const end = samples.at(-1)!.distance
  const one: string[] = []
  const other: string[] = []
  for (const [index, sample] of samples.entries()) {
    const { distance } = sample
    // With a trim of 10 on a length of 100, samples from 10 to 93 stay.
    if (trim && (distance < trim || distance > end - 0.7 * trim)) continue
    const before = samples[Math.max(0, index - 1)]!
    const after = samples[Math.min(samples.length - 1, index + 1)]!
    // Where both neighbours coincide, 1 avoids a division by zero; the normal is then zero and the
    // edges meet in the sample.
    const length = Math.hypot(after.x - before.x, after.y - before.y) || 1
    const normal = { x: -(after.y - before.y) / length, y: (after.x - before.x) / length }
    const width = context.width(sample)
    const middle = (offset + (wobble && ribbonNoise(distance, seed) * wobble * 0.09)) * width
    const half = ((scale * width) / 2) * (1 + (wobble && ribbonNoise(distance, seed + 4) * wobble * 0.4))
    one.push(pathPoint(sample.x + normal.x * (middle - half), sample.y + normal.y * (middle - half)))
    other.push(pathPoint(sample.x + normal.x * (middle + half), sample.y + normal.y * (middle + half)))
  }
  // The second edge runs backwards, so that the outline goes round the band. A trim that leaves no
  // sample gives an empty path.
  return one.length ? `M${one.join('L')}L${other.toReversed().join('L')}Z` : ''
}
