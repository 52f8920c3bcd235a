import type { CustomGeometryCommand, CustomGeometryPath } from '../custom-geometry'
import { arcBetweenPoints, FULL_TURN } from '../guides'

/** How light a part of a shape is painted; "none" is an outline without a fill. */
export type Shade = 'norm' | 'none' | 'lighten' | 'lightenLess' | 'darken' | 'darkenLess'

export interface SketchPoint {
  readonly x: number
  readonly y: number
}

export interface PresetGeometry {
  readonly width: number
  readonly height: number
  /** Those of all paths, one after another. */
  readonly commands: readonly CustomGeometryCommand[]
  readonly paths: readonly CustomGeometryPath[]
  readonly textRect: { readonly left: number; readonly top: number; readonly right: number; readonly bottom: number }
  /** Where connectors can be glued, in the order of the file format. */
  readonly connectionSites: readonly SketchPoint[]
}

export interface Adjustment {
  readonly name: string
  readonly value: number
}

/** Draws one shape; everything that isn't said stays as with a rectangle. */
export type Outline = (sketch: Sketch) => void

/** Where the sketch lies on the shape: (a x + c y + e, b x + d y + f). */
type Matrix = readonly [a: number, b: number, c: number, d: number, e: number, f: number]

interface Drawn {
  readonly paths: { fill?: Shade; stroke?: false; commands: CustomGeometryCommand[] }[]
  text?: readonly number[]
  sites?: readonly SketchPoint[]
}

const DEGREE = Math.PI / 180

/** Short enough to be written down, and 0 where a handle leaves nothing to divide by. */
const tidy = (value: number): number => (Number.isFinite(value) ? Math.round(value * 10_000) / 10_000 + 0 : 0)

export const cos = (degrees: number): number => Math.cos(degrees * DEGREE)
export const sin = (degrees: number): number => Math.sin(degrees * DEGREE)
/** In which direction a point lies, seen from 0, 0. */
export const direction = (x: number, y: number): number => Math.atan2(y, x) / DEGREE
export const pin = (low: number, value: number, high: number): number =>
  value < low ? low : value > high ? high : value
/** From one direction clockwise to another, more than 0 and at most a whole turn. */
export const turnBetween = (from: number, to: number): number => {
  const turn = (((to - from) % 360) + 360) % 360
  return turn === 0 ? 360 : turn
}

/**
 * A shape being drawn in a box from 0, 0 to w, h. Points are given as flat lists of x and y, angles in degrees
 * clockwise from the right.
 */
export class Sketch {
  /** The middle of the box. */
  readonly hc: number
  readonly vc: number
  /** The shorter side. */
  readonly ss: number
  private at = { x: 0, y: 0 }

  constructor(
    readonly w: number,
    readonly h: number,
    private readonly adjustments: ReadonlyMap<string, number>,
    private readonly drawn: Drawn = { paths: [] },
    private readonly matrix: Matrix = [1, 0, 0, 1, 0, 0],
  ) {
    this.hc = w / 2
    this.vc = h / 2
    this.ss = Math.min(w, h)
  }

  /** A handle's value, kept between limits. */
  value(name: string, initial: number, least = -Infinity, most = Infinity): number {
    return pin(least, this.adjustments.get(name) ?? initial, most)
  }

  /** The same as a part of 1, from a file's 100,000ths. */
  share(name: string, initial: number, most = 100_000, least = 0): number {
    return this.value(name, initial, least, most) / 100_000
  }

  /** The same in degrees. */
  angle(name: string, initial: number, least = 0, most = FULL_TURN - 1): number {
    return this.value(name, initial, least, most) / 60_000
  }

  /** The same shape in a box of another size that is stretched over this one. */
  grid(width: number, height = width): Sketch {
    return this.seen(width, height, [this.w / width, 0, 0, this.h / height, 0, 0])
  }

  /** Left and right change places. */
  mirrored(): Sketch {
    return this.seen(this.w, this.h, [-1, 0, 0, 1, this.w, 0])
  }

  /** Top and bottom change places. */
  upsideDown(): Sketch {
    return this.seen(this.w, this.h, [1, 0, 0, -1, 0, this.h])
  }

  /** x and y change places: what points right then points down. */
  transposed(): Sketch {
    return this.seen(this.h, this.w, [0, 1, 1, 0, 0, 0])
  }

  withAdjustments(values: Readonly<Record<string, number>>): Sketch {
    return new Sketch(this.w, this.h, new Map(Object.entries(values)), this.drawn, this.matrix)
  }

  /** Begins a part with a fill or an outline of its own. */
  path(fill: Shade = 'norm', stroke = true): this {
    this.drawn.paths.push({
      ...(fill === 'norm' ? {} : { fill }),
      ...(stroke ? {} : { stroke: false as const }),
      commands: [],
    })
    return this
  }

  move(x: number, y: number): this {
    return this.add({ type: 'move', ...this.place(x, y) }, x, y)
  }

  line(...points: number[]): this {
    for (let i = 0; i < points.length; i += 2) {
      const [x, y] = [points[i]!, points[i + 1]!]
      this.add({ type: 'line', ...this.place(x, y) }, x, y)
    }
    return this
  }

  quad(x1: number, y1: number, x: number, y: number): this {
    const control = this.place(x1, y1)
    return this.add({ type: 'quad', x1: control.x, y1: control.y, ...this.place(x, y) }, x, y)
  }

  cubic(x1: number, y1: number, x2: number, y2: number, x: number, y: number): this {
    const [one, two] = [this.place(x1, y1), this.place(x2, y2)]
    return this.add({ type: 'cubic', x1: one.x, y1: one.y, x2: two.x, y2: two.y, ...this.place(x, y) }, x, y)
  }

  /** Goes on along an ellipse of these radii: the present point lies on it in the direction `start`. */
  arc(rx: number, ry: number, start: number, swing: number): this {
    const [a, b, c, d] = this.matrix
    const isTurned = a === 0
    for (const piece of arcBetweenPoints(this.at, rx, ry, start * 60_000, swing * 60_000)) {
      this.add(
        {
          type: 'arc',
          rx: tidy(isTurned ? Math.abs(c) * ry : Math.abs(a) * rx),
          ry: tidy(isTurned ? Math.abs(b) * rx : Math.abs(d) * ry),
          largeArc: piece.largeArc,
          sweep: piece.sweep === a * d - b * c > 0,
          ...this.place(piece.x, piece.y),
        },
        piece.x,
        piece.y,
      )
    }
    return this
  }

  close(): this {
    return this.add({ type: 'close' }, this.at.x, this.at.y)
  }

  polygon(...points: number[]): this {
    return this.move(points[0]!, points[1]!)
      .line(...points.slice(2))
      .close()
  }

  /** Lines that aren't connected, each of two points. */
  lines(...points: number[]): this {
    for (let i = 0; i < points.length; i += 4) {
      this.move(points[i]!, points[i + 1]!).line(points[i + 2]!, points[i + 3]!)
    }
    return this
  }

  rectangle(left = 0, top = 0, right = this.w, bottom = this.h): this {
    return this.polygon(left, top, right, top, right, bottom, left, bottom)
  }

  ellipse(rx = this.hc, ry = this.vc, x = this.hc, y = this.vc, swing = 360): this {
    return this.move(x - rx, y)
      .arc(rx, ry, 180, swing)
      .close()
  }

  /** Where text goes. */
  text(left: number, top: number, right: number, bottom: number): this {
    const [one, two] = [this.place(left, top), this.place(right, bottom)]
    const [xs, ys] = [
      [one.x, two.x],
      [one.y, two.y],
    ]
    this.drawn.text = [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)]
    return this
  }

  /** Text in what an ellipse leaves to a rectangle. */
  textInEllipse(rx = this.hc, ry = this.vc): this {
    const [x, y] = [rx * Math.SQRT1_2, ry * Math.SQRT1_2]
    return this.text(this.hc - x, this.vc - y, this.hc + x, this.vc + y)
  }

  sites(...points: number[]): this {
    this.drawn.sites = Array.from({ length: points.length / 2 }, (_, i) =>
      this.place(points[i * 2]!, points[i * 2 + 1]!),
    )
    return this
  }

  finished(): PresetGeometry {
    const { w, h, hc, vc, drawn } = this
    const [left = 0, top = 0, right = w, bottom = h] = drawn.text ?? []
    return {
      width: w,
      height: h,
      commands: drawn.paths.flatMap(({ commands }) => commands),
      paths: drawn.paths,
      textRect: { left, top, right, bottom },
      connectionSites: drawn.sites ?? [
        { x: hc, y: 0 },
        { x: 0, y: vc },
        { x: hc, y: h },
        { x: w, y: vc },
      ],
    }
  }

  private place(x: number, y: number): SketchPoint {
    const [a, b, c, d, e, f] = this.matrix
    return { x: tidy(a * x + c * y + e), y: tidy(b * x + d * y + f) }
  }

  private seen(width: number, height: number, [a, b, c, d, e, f]: Matrix): Sketch {
    const [A, B, C, D, E, F] = this.matrix
    return new Sketch(width, height, this.adjustments, this.drawn, [
      A * a + C * b,
      B * a + D * b,
      A * c + C * d,
      B * c + D * d,
      A * e + C * f + E,
      B * e + D * f + F,
    ])
  }

  private add(command: CustomGeometryCommand, x: number, y: number): this {
    if (this.drawn.paths.length === 0) this.path()
    this.drawn.paths.at(-1)!.commands.push(command)
    this.at = { x, y }
    return this
  }
}

/** The same shape pointing elsewhere. */
export const leftwards =
  (outline: Outline): Outline =>
  (sketch) =>
    outline(sketch.mirrored())
export const downwards =
  (outline: Outline): Outline =>
  (sketch) =>
    outline(sketch.transposed())
export const upwards =
  (outline: Outline): Outline =>
  (sketch) =>
    outline(sketch.upsideDown().transposed())
export const upsideDown =
  (outline: Outline): Outline =>
  (sketch) =>
    outline(sketch.upsideDown())
