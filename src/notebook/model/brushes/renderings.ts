/*
 * Turns a stroke into layers of ink, each a path text with an opacity that is a share of the
 * stroke's own. The shapes come from the context's outline, from wobbling ribbons, or from
 * polygons and dots worked out here. Irregular parts are drawn from seeds instead of
 * `Math.random`, so that a stroke can keep its look when it is drawn again. The renderings depend
 * on the stroke and context alone, except that `stipple` also keeps the dots of recent strokes at
 * module level to continue them.
 */
import type { StrokeElement } from '../records'
import type { BrushPass, BrushRenderContext } from './brush'
import { pathPoint, ribbonNoise, ribbonPath } from './ribbon'

type Rendering = (stroke: StrokeElement, context: BrushRenderContext) => readonly BrushPass[]

/**
 * Settings are percentages, so 40 becomes 0.4. A stored 0 counts as a value and doesn't fall back
 * on the initial one.
 */
const setting = (stroke: StrokeElement, name: string, initial: number): number =>
  (stroke.brushSettings?.[name] ?? initial) / 100

/** Mixes the colour with white for positive shares and with black for negative ones. */
function shade(color: string, share: number): string {
  // Expects a colour as #rrggbb. A channel of 100 becomes 134 at a share of 0.22 and 95 at -0.05;
  // shares beyond 1 end at pure white or black.
  const target = share > 0 ? 255 : 0
  const channels = [1, 3, 5].map((start) => {
    const value = Number.parseInt(color.slice(start, start + 2), 16)
    return Math.round(value + (target - value) * Math.min(1, Math.abs(share)))
  })
  return `#${channels.map((value) => value.toString(16).padStart(2, '0')).join('')}`
}

export const plain: Rendering = ({ opacity }, context) => [{ path: context.path(), opacity }]

export const dryBrush: Rendering = (stroke, context) => {
  const { opacity } = stroke
  const dryness = setting(stroke, 'dryness', 40)
  // Without this, a dryness of 0 would still draw the streaks at half the opacity.
  if (!dryness) return plain(stroke, context)
  const outline = context.path()
  // At a dryness of 0.4 and full opacity the outline gets 0.66, each streak 0.7 and the grain
  // 0.048. The 17 streaks lie from -0.46 to 0.46 across the stroke and are clipped, since their
  // wobble could carry them over its edge.
  return [
    { path: outline, opacity: opacity * (1 - 0.85 * dryness) },
    ...Array.from({ length: 17 }, (_, streak) => ({
      path: ribbonPath(stroke, context, {
        offset: -0.46 + (streak / 16) * 0.92,
        scale: 0.035,
        wobble: 0.35,
        seed: streak + 16,
      }),
      opacity: opacity * (0.5 + 0.5 * dryness),
      clip: outline,
    })),
    { path: outline, opacity: opacity * dryness * 0.12, grain: true },
  ]
}

export const firstDryBrush: Rendering = (stroke, context) => {
  const { opacity } = stroke
  // Unlike in `dryBrush`, a stroke without this setting counts as not dry at all and comes out
  // plain. Another initial value would change how such strokes look.
  const dryness = setting(stroke, 'dryness', 0)
  if (!dryness) return plain(stroke, context)
  const path = context.path()
  return [
    { path, opacity: opacity * (1 - 0.8 * dryness) },
    { path, opacity: opacity * dryness, grain: true },
  ]
}

export const washes: Rendering = (stroke, context) => {
  const { opacity } = stroke
  const water = setting(stroke, 'water', 75)
  const ribbon = (scale: number, wobble: number, offset = 0) =>
    ribbonPath(stroke, context, { offset, scale, wobble, seed: 11 })
  // Six ribbons of falling width lie on each other, so colour gathers in the middle and thins out
  // to the edge. With water at 0.75 their shares rise from about 0.017 to 0.072. They have one
  // seed in common, as do the grain and the two darker rims.
  return [
    ...[1, 0.96, 0.91, 0.85, 0.78, 0.68].map((scale, index) => ({
      path: ribbon(scale, 0.4 + 0.4 * water),
      opacity: opacity * (0.018 + 0.012 * index) * (1.3 - 0.5 * water),
    })),
    { path: ribbon(0.88, 0.5), opacity: opacity * 0.14, grain: true, texture: 'paper' as const },
    ...[-0.44, 0.44].map((offset) => ({
      path: ribbon(0.035, 0.35, offset),
      opacity: opacity * 0.14 * (1 - 0.5 * water),
    })),
  ]
}

/**
 * Pairs of a width factor and a share of the opacity. The narrower the layer, the more it covers,
 * and in the middle all eight add up.
 */
const firstWashFactors = [
  [1, 0.015],
  [0.98, 0.025],
  [0.94, 0.04],
  [0.9, 0.06],
  [0.86, 0.09],
  [0.81, 0.14],
  [0.75, 0.19],
  [0.68, 0.24],
] as const

export const firstWashes: Rendering = ({ opacity }, context) => [
  ...firstWashFactors.map(([width, share]) => ({ path: context.path(width), opacity: opacity * share })),
  { path: context.path(0.86), opacity: opacity * 0.1, grain: true },
]

/** How strongly the first pencils and crayons cover, for which strokes of that time kept no value. */
const FIRST_STRENGTH = 0.5

/**
 * With the fixed strength, the even layer comes to 0.115 of the opacity and the grain to 0.65.
 */
export const firstPencil: Rendering = ({ opacity }, context) => {
  const path = context.path()
  return [
    { path, opacity: opacity * (0.045 + 0.14 * FIRST_STRENGTH) },
    { path, opacity: opacity * (0.3 + 0.7 * FIRST_STRENGTH), grain: true },
  ]
}

/**
 * The same strength gives 0.28 for the even layer and 0.675 for the grain, with a narrower second
 * grain in the middle.
 */
export const firstCrayon: Rendering = ({ opacity }, context) => {
  const path = context.path()
  return [
    { path, opacity: opacity * (0.16 + 0.24 * FIRST_STRENGTH) },
    { path, opacity: opacity * (0.4 + 0.55 * FIRST_STRENGTH), grain: true },
    { path: context.path(0.7), opacity: opacity * 0.16, grain: true },
  ]
}

/** Soft lead: an even tone below, paper grain above, darker towards the middle. */
export const pencilTexture: Rendering = ({ opacity }, context) => {
  const path = context.path()
  return [
    { path, opacity: opacity * 0.34 },
    { path, opacity: opacity * 0.8, grain: true, texture: 'paper' },
    { path: context.path(0.62), opacity: opacity * 0.3 },
  ]
}

/** Wax that catches on the paper and is thicker in the middle. */
export const crayonTexture: Rendering = (stroke, context) => {
  const { opacity } = stroke
  // The tone and the wax above it take the same seed, so their edges are meant to run alike; the
  // core has a seed of its own.
  const ribbon = (scale: number, seed: number) => ribbonPath(stroke, context, { scale, wobble: 0.5, seed })
  return [
    { path: ribbon(0.96, 5), opacity: opacity * 0.42 },
    { path: ribbon(1, 5), opacity: opacity * 0.9, grain: true, texture: 'wax' },
    { path: ribbon(0.7, 8), opacity: opacity * 0.28 },
  ]
}

interface Nib {
  readonly angle: number
  /** Half the nib's thickness for half its width. */
  thickness(half: number): number
}

/** The area that a flat nib sweeps. */
function sweptNib(stroke: StrokeElement, context: BrushRenderContext, { angle, thickness }: Nib): readonly BrushPass[] {
  const [cos, sin] = [Math.cos((angle * Math.PI) / 180), Math.sin((angle * Math.PI) / 180)]
  // The nib is a rectangle around each point, with its long side at the given angle. The signs
  // take the corners in turn around it: -1 1, 1 1, 1 -1, -1 -1.
  const corners = stroke.points.map((point) => {
    const long = context.width(point) / 2
    const short = thickness(long)
    return [-1, 1, 1, -1].map((side, index): readonly [number, number] => {
      const other = index < 2 ? 1 : -1
      return [point.x + side * cos * long - other * sin * short, point.y + side * sin * long + other * cos * short]
    })
  })
  // Each piece is the hull of two neighbouring nibs. The first nib is paired with itself, so a
  // single point still leaves a mark. All pieces wind the same way, so overlaps stay filled under
  // the nonzero rule.
  const path = corners.map((nib, index) => hullPath([...corners[Math.max(0, index - 1)]!, ...nib])).join('')
  return [{ path, opacity: stroke.opacity }]
}

/**
 * Convex hull by the monotone chain: sorted by x, then y, the corners are walked once forwards and
 * once backwards, which gives the two halves.
 */
function hullPath(corners: readonly (readonly [number, number])[]): string {
  const sorted = corners.toSorted(([ax, ay], [bx, by]) => ax - bx || ay - by)
  const chain = (ordered: typeof sorted) => {
    const kept: (readonly [number, number])[] = []
    for (const corner of ordered) {
      while (kept.length > 1) {
        const [a, b] = [kept.at(-2)!, kept.at(-1)!]
        // The cross product is positive only for a turn in the wanted direction. At 0 the middle
        // corner is dropped too, which removes duplicates and points on a straight line, such as
        // 1,0 between 0,0 and 2,0.
        if ((b[0] - a[0]) * (corner[1] - a[1]) - (b[1] - a[1]) * (corner[0] - a[0]) > 0) break
        kept.pop()
      }
      kept.push(corner)
    }
    // The last corner of one half is the first of the other, so it is left out here.
    return kept.slice(0, -1)
  }
  const hull = [...chain(sorted), ...chain(sorted.toReversed())]
  return `M${hull.map(([x, y]) => pathPoint(x, y)).join('L')}Z`
}

export const chiselNib: Rendering = (stroke, context) =>
  sweptNib(stroke, context, { angle: 35, thickness: (half) => half * 0.3 })

/**
 * The angle is in degrees and is read directly, because `setting` would divide it by 100.
 */
export const angledNib: Rendering = (stroke, context) =>
  sweptNib(stroke, context, {
    angle: stroke.brushSettings?.angle ?? 45,
    // Keeps thin strokes visible: half a width of 2 would give 0.24 and is raised to 0.25, while 5
    // gives 0.6.
    thickness: (half) => Math.max(0.25, 0.12 * half),
  })

export const bristles: Rendering = (stroke, context) => {
  const { opacity, color, width } = stroke
  const strength = setting(stroke, 'bristles', 65)
  // A slightly darkened body, 27 bristles from -0.48 to 0.48 across it, and one light streak. The
  // remainders by 4 and 5 vary thickness and trim, so that neighbouring bristles differ without
  // any random numbers. At a strength of 0.65 each bristle has 0.494 of the opacity.
  return [
    {
      path: ribbonPath(stroke, context, { scale: 0.94, wobble: 0.15, seed: 4 }),
      opacity,
      color: shade(color, -0.05),
    },
    ...Array.from({ length: 27 }, (_, bristle) => ({
      path: ribbonPath(stroke, context, {
        offset: -0.48 + (bristle / 26) * 0.96,
        scale: (0.016 + (bristle % 4) * 0.007) * (1 + 0.5 * strength),
        wobble: 0.25,
        seed: bristle + 13,
        trim: (bristle % 5) * width * 0.06,
      }),
      opacity: opacity * strength * (0.5 + 0.4 * strength),
      color: shade(color, ribbonNoise(11 * bristle, 3) * 0.13),
    })),
    {
      path: ribbonPath(stroke, context, { offset: -0.2, scale: 0.012, wobble: 0.25, seed: 31, trim: width * 0.15 }),
      opacity: opacity * strength * 0.35,
      color: shade(color, 0.22),
    },
  ]
}

function fineLine({ points, width, pressure }: StrokeElement, offset: number): string {
  const one: string[] = []
  const other: string[] = []
  for (const [index, point] of points.entries()) {
    // At both ends the missing neighbour is replaced by the point itself, so the direction there
    // comes from one segment alone.
    const before = points[Math.max(0, index - 1)]!
    const after = points[Math.min(points.length - 1, index + 1)]!
    // Where the neighbours coincide the length is 0. Dividing by 1 instead gives a normal of zero
    // rather than NaN.
    const length = Math.hypot(after.x - before.x, after.y - before.y) || 1
    const normal = { x: -(after.y - before.y) / length, y: (after.x - before.x) / length }
    // Pressures of 0, 0.5 and 1 spread the lines to 0.6, 1 and 1.4 of the width.
    const spread = width * (pressure ? 0.6 + 0.8 * point.pressure : 1)
    // A slight waver along the stroke. The offset shifts its phase, so that the five lines don't
    // sway in step.
    const middle = spread * (offset + Math.sin(0.37 * index + 8 * offset) * 0.008)
    // No line gets thinner than 0.4 in all; this limit holds up to a spread of 12.5.
    const half = Math.max(0.2, 0.016 * spread)
    one.push(pathPoint(point.x + normal.x * (middle - half), point.y + normal.y * (middle - half)))
    other.push(pathPoint(point.x + normal.x * (middle + half), point.y + normal.y * (middle + half)))
  }
  // One edge forwards and the other backwards make a closed outline.
  return `M${one.join('L')}L${other.toReversed().join('L')}Z`
}

/** Several fine lines side by side, as a music pen draws them. */
export const parallelLines: Rendering = (stroke) => [
  { path: [-0.48, -0.24, 0, 0.24, 0.48].map((offset) => fineLine(stroke, offset)).join(''), opacity: stroke.opacity },
]

/**
 * Where the spraying of a stroke stopped: how many points are done, the random state, and the
 * finished dots in three groups by opacity. `first` and `last` are kept to recognize the stroke by
 * the identity of its points.
 */
interface Stipple {
  points: number
  first: StrokeElement['points'][number]
  last: StrokeElement['points'][number]
  readonly signature: string
  readonly groups: [string[], string[], string[]]
  state: number
  stamps: number
  /** Way to go until the next stamp. */
  rest: number
}

/** The dots of a stroke that is being drawn are kept by its seed, so that a longer one only adds its own. */
const stipples = new Map<string, Stipple>()
const KEPT_STIPPLES = 8

/**
 * Without a seed, or with 0, an FNV-1a hash of the ID serves, so the same stroke gets the same
 * dots. The result must not be 0, since the generator in `draw` would never leave that state.
 */
function seedOf({ brushSeed, id }: StrokeElement): number {
  if (brushSeed) return brushSeed >>> 0
  let hash = 2166136261
  for (let index = 0; index < id.length; index++) hash = Math.imul(hash ^ id.charCodeAt(index), 16777619)
  return hash >>> 0 || 1831565813
}

/**
 * An xorshift generator that gives numbers from 0 up to, but not including, 1. Each call moves the
 * state on, so the number and order of calls decide where later dots fall. The unsigned shift is
 * needed because bit operations give signed numbers.
 */
function draw(stipple: Stipple): number {
  let { state } = stipple
  state ^= state << 13
  state ^= state >>> 17
  state ^= state << 5
  stipple.state = state
  return (state >>> 0) / 2 ** 32
}

function stamp(stipple: Stipple, stroke: StrokeElement, point: StrokeElement['points'][number], dots: number): void {
  const radius = (stroke.width / 2) * (stroke.pressure ? 0.7 + 0.6 * point.pressure : 1)
  for (let dot = 0; dot < dots; dot++) {
    const angle = draw(stipple) * 2 * Math.PI
    // The root spreads dots evenly over the disc: a quarter of them falls within half the radius.
    // Without it they would crowd in the middle.
    const distance = Math.sqrt(draw(stipple)) * radius
    const size = 0.25 + draw(stipple) * Math.max(0.5, stroke.width / 45)
    const [x, y] = [point.x + Math.cos(angle) * distance, point.y + Math.sin(angle) * distance]
    const round = size.toFixed(2)
    // Two half circles, there and back, make one round dot.
    const arc = (to: number) => `a${round},${round} 0 1 0 ${to.toFixed(2)},0`
    stipple.groups[Math.floor(draw(stipple) * 3)]!.push(`M${pathPoint(x - size, y)}${arc(2 * size)}${arc(-2 * size)}Z`)
  }
  stipple.stamps++
}

/** Sprayed dots. A growing stroke costs only its new part. */
export const stipple: Rendering = (stroke) => {
  const { points, opacity, width } = stroke
  const density = stroke.brushSettings?.density ?? 55
  // The usual density of 55 gives 9 dots for each stamp, and even the lowest gives 1.
  const dots = Math.max(1, Math.round(density / 6))
  const seed = seedOf(stroke)
  // Holds what shapes dots that are already placed, so a change here starts the stroke anew.
  // Opacity isn't among it, as it is applied only on return.
  const signature = [seed, width, stroke.pressure, density].join(' ')
  const key = stroke.id
  let known = stipples.get(key)
  // Points are compared as objects, not by their values. A growing stroke must therefore keep its
  // point objects and only append to them; a shortened one, or one whose first or last known point
  // was replaced, is sprayed from the start.
  const goesOn =
    known?.signature === signature &&
    known.points <= points.length &&
    known.first === points[0] &&
    known.last === points[known.points - 1]
  if (!known || !goesOn) {
    const [first] = points
    // Needs a stroke with at least one point, which gets its stamp at once, so that a mere tap is
    // visible.
    known = { points: 1, first: first!, last: first!, signature, groups: [[], [], []], state: seed, stamps: 0, rest: 0 }
    stamp(known, stroke, first!, dots)
    known.rest = Math.max(1, width / 10)
    // A map keeps the place of a key that is set again. Deleting it first makes this stroke the
    // newest, and the one removed below is that which was begun longest ago.
    stipples.delete(key)
    stipples.set(key, known)
    if (stipples.size > KEPT_STIPPLES) stipples.delete(stipples.keys().next().value!)
  }
  for (let index = known.points; index < points.length; index++) {
    const [from, to] = [points[index - 1]!, points[index]!]
    const length = Math.hypot(to.x - from.x, to.y - from.y)
    let position = known.rest
    // `position` is above 0 here, so points that coincide, with a length of 0, skip the loop and
    // the division by the length.
    while (position <= length) {
      const share = position / length
      const pressure = from.pressure + (to.pressure - from.pressure) * share
      stamp(known, stroke, { x: from.x + (to.x - from.x) * share, y: from.y + (to.y - from.y) * share, pressure }, dots)
      // Stamps stand a tenth of the width apart, at least 1, and the gap doubles after every 1024
      // of them: at a width of 20 it is 2, then 4, then 8. This slows the growth of very long
      // strokes.
      position += Math.max(1, width / 10) * 2 ** Math.floor(known.stamps / 1024)
    }
    // What is left over goes into the next segment, so spacing doesn't depend on where the points
    // lie. With a gap of 2 and a length of 5, stamps at 2 and 4 leave 1.
    known.rest = position - length
  }
  known.points = points.length
  known.last = points.at(-1)!
  // Three paths, for faint, middling and full dots, take the place of one for each dot.
  return known.groups.map((group, index) => ({ path: group.join(''), opacity: opacity * [0.5, 0.75, 1][index]! }))
}
