/** Shapes through which something comes into view, as CSS clip paths that change smoothly into one another. */

type Point = readonly [x: number, y: number]

/** Beyond the box, so that shadows and overhanging text aren't cut while an effect ends. */
const OVER = 20

/** Pixels around the box that count as a part of it: a line has no height of its own, and only a share of it would be nothing. */
const EDGE = 20
const rounded = (value: number) => Math.round(value * 100) / 100
/** A part of the way through the box with its edge, from the side that it is measured from. */
const at = (percent: number) => `calc(${rounded(percent)}% + ${rounded((percent / 50 - 1) * EDGE)}px)`

const text = (points: readonly Point[]) => points.map(([x, y]) => `${at(x)} ${at(y)}`).join(', ')
const polygon = (points: readonly Point[]) => `polygon(${text(points)})`

const frame: readonly Point[] = [
  [-OVER, -OVER],
  [100 + OVER, -OVER],
  [100 + OVER, 100 + OVER],
  [-OVER, 100 + OVER],
  [-OVER, -OVER],
]
/** Everything outside of the points. */
const outside = (points: readonly Point[]) => `polygon(evenodd, ${text([...frame, ...points, points[0]!])})`

/** What is left of the box when that much is cut off at each side. */
export const inset = (...sides: readonly [top: number, right: number, bottom: number, left: number]): string =>
  `inset(${sides.map(at).join(' ')})`

/** Covers the box from one side. */
export function wipeClips(direction: string): readonly [string, string] {
  const from = {
    left: inset(0, 100, 0, -OVER),
    right: inset(0, -OVER, 0, 100),
    up: inset(-OVER, 0, 100, 0),
    down: inset(100, 0, -OVER, 0),
  }
  return [from[sideOf(direction)], inset(-OVER, -OVER, -OVER, -OVER)]
}

export type Side = 'left' | 'right' | 'up' | 'down'

/** The side that a direction names; from below when it names none. */
export function sideOf(direction: string): Side {
  if (/^l$|left/.test(direction)) return 'left'
  if (/^r$|right/.test(direction)) return 'right'
  return /^[ut]$|up|top/.test(direction) ? 'up' : 'down'
}

const SHAPES: Readonly<Record<string, (size: number) => Point[]>> = {
  circle: (size) => around(32, () => size),
  diamond: (size) => [
    [50, 50 - size * 1.5],
    [50 + size * 1.5, 50],
    [50, 50 + size * 1.5],
    [50 - size * 1.5, 50],
  ],
  box: (size) => [
    [50 - size, 50 - size],
    [50 + size, 50 - size],
    [50 + size, 50 + size],
    [50 - size, 50 + size],
  ],
  plus: (size) => {
    const [near, far] = [50 - size, 50 + size]
    return [
      [near, -OVER],
      [far, -OVER],
      [far, near],
      [100 + OVER, near],
      [100 + OVER, far],
      [far, far],
      [far, 100 + OVER],
      [near, 100 + OVER],
      [near, far],
      [-OVER, far],
      [-OVER, near],
      [near, near],
    ]
  },
}

function around(count: number, radius: (turn: number) => number): Point[] {
  return Array.from({ length: count }, (_, i) => {
    const angle = (i / count) * 2 * Math.PI - Math.PI / 2
    return [50 + radius(i / count) * Math.cos(angle), 50 + radius(i / count) * Math.sin(angle)]
  })
}

/** A shape that grows from the middle, or closes towards it. */
export function shapeClips(shape: string, isInwards: boolean): readonly [string, string] {
  const points = SHAPES[shape] ?? SHAPES.circle!
  return isInwards ? [outside(points(100)), outside(points(0))] : [polygon(points(0)), polygon(points(100))]
}

/** Two halves that open, or close. */
export function splitClips(direction: string): readonly [string, string] {
  const isVertical = /vert/.test(direction)
  const band = (half: number): Point[] => {
    const [near, far] = [50 - half, 50 + half]
    const [low, high] = [-OVER, 100 + OVER]
    return isVertical
      ? [[near, low], [far, low], [far, high], [near, high]] // prettier-ignore
      : [[low, near], [high, near], [high, far], [low, far]] // prettier-ignore
  }
  const full = 50 + OVER
  return /in/.test(direction) ? [outside(band(full)), outside(band(0))] : [polygon(band(0)), polygon(band(full))]
}

/** Strips side by side, each of which fills its own share. */
export function blindsClips(direction: string, count: number): readonly [string, string] {
  const isVertical = /vert/.test(direction)
  const share = 100 / count
  const strips = (part: number): Point[] =>
    Array.from({ length: count }, (_, i): Point[] => {
      const [from, to] = [i * share, i * share + share * part]
      const strip: Point[] = [
        [0, from],
        [100, from],
        [100, to],
        [0, to],
      ]
      return isVertical ? strip.map(([x, y]): Point => [y, x]) : strip
    }).flat()
  return [polygon(strips(0)), polygon(strips(1.01))]
}

/** Fields of a board that fill one after another. */
export function checkerboardClips(direction: string): readonly [string, string] {
  const isDown = /down|vert/.test(direction)
  const [columns, rows] = [6, 6]
  const fields = (part: number): Point[] =>
    Array.from({ length: rows }, (_, row) =>
      Array.from({ length: columns / 2 }, (_, column): Point[] => {
        const width = 200 / columns
        const x = column * width + (row % 2 ? width / 2 : 0)
        const [y, height] = [(row * 100) / rows, 100 / rows]
        const field: Point[] = [
          [0, y],
          [x, y],
          [x + width * part, y],
          [x + width * part, y + height],
          [x, y + height],
          [0, y + height],
        ]
        return isDown ? field.map(([a, b]): Point => [b, a]) : field
      }).flat(),
    ).flat()
  return [polygon(fields(0)), polygon(fields(1.01))]
}

/** A corner that moves over the box. */
export function stripsClips(direction: string): readonly [string, string] {
  const isRight = /r/.test(direction.replace(/strips?/, ''))
  const isUp = /u/.test(direction)
  const place = ([x, y]: Point): Point => [isRight ? x : 100 - x, isUp ? 100 - y : y]
  const triangle = (size: number): Point[] => [[-OVER, -OVER], [size, -OVER], [-OVER, size]] // prettier-ignore
  return [polygon(triangle(-OVER).map(place)), polygon(triangle(220 + OVER).map(place))]
}

/** How far a sector has opened at its first and last edge, in parts of its turn. */
const FANS = { clockwise: [0, 1], counterclockwise: [0, -1], both: [-0.5, 0.5] } as const

/** Sectors that open like fans, as several frames: a turn has no straight way. */
export function wheelClips(spokes: number, way: keyof typeof FANS = 'clockwise'): string[] {
  const [first, last] = FANS[way]
  const steps = 12
  const points = 8
  return Array.from({ length: steps + 1 }, (_, step) => {
    const sectors = Array.from({ length: spokes }, (_, spoke): Point[] => [
      [50, 50],
      ...Array.from({ length: points + 1 }, (_, i): Point => {
        const turn = (spoke + (step / steps) * (first + (last - first) * (i / points))) / spokes
        const angle = turn * 2 * Math.PI - Math.PI / 2
        return [50 + 110 * Math.cos(angle), 50 + 110 * Math.sin(angle)]
      }),
    ])
    return polygon(sectors.flat())
  })
}

/** Small hexagons that fill one after another, from the middle or from one side, as several frames. */
export function cellClips(from: Side | 'middle'): string[] {
  const steps = 14
  const [columns, rows] = [14, 8]
  const [width, height] = [100 / (columns - 1), 100 / (rows - 1)]
  // Each cell takes this part of the time.
  const share = 0.35
  const cells = Array.from({ length: columns * rows }, (_, i) => {
    const row = Math.floor(i / columns)
    const x = ((i % columns) + (row % 2 ? 0.5 : 0)) * width
    const y = row * height
    const waits = {
      middle: Math.hypot(x - 50, y - 50) / 75,
      left: x / 105,
      right: 1 - x / 105,
      up: y / 100,
      down: 1 - y / 100,
    }[from]
    return { x, y, start: Math.max(0, Math.min(1, waits)) * (1 - share) }
  })
  return Array.from({ length: steps + 1 }, (_, step) => {
    const points = cells.flatMap(({ x, y, start }): Point[] => {
      const size = Math.max(0, Math.min(1, (step / steps - start) / share)) * 0.78
      const corners = Array.from({ length: 7 }, (_, corner): Point => {
        const angle = ((corner % 6) / 6) * 2 * Math.PI + Math.PI / 2
        return [x + width * size * Math.cos(angle), y + height * size * Math.sin(angle)]
      })
      // The way to a cell and back covers nothing.
      return [[0, 0], ...corners]
    })
    return polygon(points)
  })
}
