/*
 * Makes the speckled grain that ink is filled with. The dots of each texture are scattered once,
 * when the module loads; `grainMarks` shapes them into ellipses, and `grainPattern` paints these
 * on a tile and keeps the canvas pattern for its colour and texture.
 */
import type { GrainTexture } from '../model'

/** Side of the repeated tile in page points. */
export const GRAIN_TILE = 32

interface Dot {
  readonly x: number
  readonly y: number
  readonly radius: number
  readonly opacity: number
  /** -1 to 1; the wax is pressed into flakes that lie this way or that. */
  readonly turn: number
}

/** Scattered evenly, and the same each time. */
function scatter(count: number, seed: number, radius: readonly [number, number], opacity: readonly [number, number]) {
  let state = seed
  // Each number follows from the one before, so another call to `draw` would shift all later dots.
  // A seed of 0 would give nothing but zeros.
  const draw = () => (state = (state * 48271) % 2147483647) / 2147483647
  // The count is rounded up to a full square: 420 gives 21 columns and 441 dots, one at a random
  // place in each cell.
  const columns = Math.ceil(Math.sqrt(count))
  const cell = GRAIN_TILE / columns
  return Array.from({ length: columns * columns }, (_, index): Dot => ({
    x: ((index % columns) + draw()) * cell,
    y: (Math.floor(index / columns) + draw()) * cell,
    radius: radius[0] + draw() * (radius[1] - radius[0]),
    opacity: opacity[0] + draw() * (opacity[1] - opacity[0]),
    turn: draw() * 2 - 1,
  }))
}

const dots: Readonly<Record<GrainTexture | 'default', readonly Dot[]>> = {
  default: scatter(420, 71, [0.35, 0.75], [0.35, 0.95]),
  paper: scatter(900, 19, [0.25, 0.72], [0.5, 1]),
  wax: scatter(520, 43, [0.5, 1.5], [0.55, 1]),
}

interface GrainMark {
  readonly x: number
  readonly y: number
  readonly rx: number
  readonly ry: number
  /** Radians. */
  readonly angle: number
  readonly opacity: number
}

export function grainMarks(texture?: GrainTexture): readonly GrainMark[] {
  return dots[texture ?? 'default'].map(({ x, y, radius, opacity, turn }) =>
    texture === 'wax'
      ? { x, y, rx: 0.3 + 0.5 * radius, ry: 0.25 + 0.28 * radius, angle: 0.8 * turn, opacity }
      : { x, y, rx: radius, ry: radius, angle: 0, opacity: texture === 'paper' ? opacity * 0.6 : opacity },
  )
}

const patterns = new Map<string, CanvasPattern>()
const KEPT_PATTERNS = 24

/** Twice as fine as the page, so that it stays sharp when it is magnified. */
export function grainPattern(context: CanvasRenderingContext2D, color: string, texture?: GrainTexture) {
  const key = `${color} ${texture ?? ''}`
  const known = patterns.get(key)
  if (known) return known
  const tile = document.createElement('canvas')
  tile.width = tile.height = GRAIN_TILE * 2
  const ink = tile.getContext('2d')
  if (!ink) return undefined
  ink.scale(2, 2)
  ink.fillStyle = color
  for (const { x, y, rx, ry, angle, opacity } of grainMarks(texture)) {
    ink.globalAlpha = opacity
    ink.beginPath()
    ink.ellipse(x, y, rx, ry, angle, 0, 2 * Math.PI)
    ink.fill()
  }
  const pattern = context.createPattern(tile, 'repeat')
  if (!pattern) return undefined
  // The tile is 64 pixels wide and drawn at double scale; halved here, it repeats every 32 units.
  pattern.setTransform(new DOMMatrix().scale(0.5))
  // A Map keeps the order of insertion, so the pattern made first goes, however recently it was
  // used.
  if (patterns.size >= KEPT_PATTERNS) patterns.delete(patterns.keys().next().value!)
  patterns.set(key, pattern)
  return pattern
}
