/** Named values of an outline: "hc" is the middle of its width, others come from formulas. */
export type GuideValues = Map<string, number>

export interface Guide {
  readonly name: string
  /** Such as "*\/ w 1 2": an operation and up to three values, each a number or a name. */
  readonly formula: string
}

/** One turn is 21,600,000 in these files. */
export const FULL_TURN = 21_600_000
const RADIANS = (Math.PI * 2) / FULL_TURN

/** What every outline knows about its box. */
export function boxGuides(width: number, height: number): GuideValues {
  const shorter = Math.min(width, height)
  const values: GuideValues = new Map(
    Object.entries({
      w: width,
      h: height,
      l: 0,
      t: 0,
      r: width,
      b: height,
      hc: width / 2,
      vc: height / 2,
      ss: shorter,
      ls: Math.max(width, height),
      cd2: FULL_TURN / 2,
      cd4: FULL_TURN / 4,
      cd8: FULL_TURN / 8,
      '3cd4': (FULL_TURN * 3) / 4,
      '3cd8': (FULL_TURN * 3) / 8,
      '5cd8': (FULL_TURN * 5) / 8,
      '7cd8': (FULL_TURN * 7) / 8,
    }),
  )
  for (const part of [2, 3, 4, 5, 6, 8, 10, 12, 16, 32]) {
    values.set(`wd${part}`, width / part)
    values.set(`hd${part}`, height / part)
    values.set(`ssd${part}`, shorter / part)
  }
  return values
}

/** A number as it stands, or the value of a name; 0 for an unknown one. */
export function guideValue(values: GuideValues, text: string | undefined): number {
  if (text === undefined) return 0
  const known = values.get(text)
  if (known !== undefined) return known
  const number = Number(text)
  return Number.isFinite(number) ? number : 0
}

type Operation = (x: number, y: number, z: number) => number

const OPERATIONS: Readonly<Record<string, Operation>> = {
  '*/': (x, y, z) => (x * y) / z,
  '+-': (x, y, z) => x + y - z,
  '+/': (x, y, z) => (x + y) / z,
  '?:': (x, y, z) => (x > 0 ? y : z),
  abs: (x) => Math.abs(x),
  at2: (x, y) => Math.atan2(y, x) / RADIANS,
  cat2: (x, y, z) => x * Math.cos(Math.atan2(z, y)),
  cos: (x, y) => x * Math.cos(y * RADIANS),
  max: (x, y) => Math.max(x, y),
  min: (x, y) => Math.min(x, y),
  mod: (x, y, z) => Math.hypot(x, y, z),
  pin: (x, y, z) => (y < x ? x : y > z ? z : y),
  sat2: (x, y, z) => x * Math.sin(Math.atan2(z, y)),
  sin: (x, y) => x * Math.sin(y * RADIANS),
  sqrt: (x) => Math.sqrt(x),
  tan: (x, y) => x * Math.tan(y * RADIANS),
  val: (x) => x,
}

/** Works out the guides in their order and adds them to the values. */
export function evaluateGuides(values: GuideValues, guides: Iterable<Guide>): GuideValues {
  for (const { name, formula } of guides) {
    const [operation = '', ...parts] = formula.trim().split(/\s+/)
    const [x, y, z] = [0, 1, 2].map((at) => guideValue(values, parts[at])) as [number, number, number]
    const result = OPERATIONS[operation]?.(x, y, z) ?? 0
    values.set(name, Number.isFinite(result) ? result : 0)
  }
  return values
}

export interface ArcEnd {
  readonly x: number
  readonly y: number
}

/** An arc that starts at a point, by the radii and angles of the file, as one or two arcs between points. */
export function arcBetweenPoints(
  from: ArcEnd,
  rx: number,
  ry: number,
  start: number,
  swing: number,
): { rx: number; ry: number; largeArc: boolean; sweep: boolean; x: number; y: number }[] {
  // Angles are those that one sees, not those of the stretched circle.
  const parameter = (angle: number) => {
    const radians = angle * RADIANS
    return Math.atan2(rx * Math.sin(radians), ry * Math.cos(radians))
  }
  const first = parameter(start)
  const center = { x: from.x - rx * Math.cos(first), y: from.y - ry * Math.sin(first) }
  const turned = Math.min(FULL_TURN, Math.abs(swing)) * Math.sign(swing)
  const pieces = Math.abs(turned) > FULL_TURN * 0.99 ? 2 : 1
  return Array.from({ length: pieces }, (_, index) => {
    const angle = parameter(start + (turned * (index + 1)) / pieces)
    return {
      rx,
      ry,
      largeArc: Math.abs(turned / pieces) > FULL_TURN / 2,
      sweep: turned > 0,
      x: center.x + rx * Math.cos(angle),
      y: center.y + ry * Math.sin(angle),
    }
  })
}
