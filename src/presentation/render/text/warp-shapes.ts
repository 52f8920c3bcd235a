import type { PptxAdjustment } from '../../model'

/** Where a place of the flat text goes. Both are parts of the box, from its top left corner. */
export type Warp = (u: number, v: number) => readonly [x: number, y: number]

type Edge = (u: number, amount: number) => number

/** Highest in the middle, 0 at both ends. */
const bulge = (u: number) => 4 * u * (1 - u)
const peak = (u: number) => 1 - Math.abs(2 * u - 1)

interface Shape {
  /** The first adjustment when the file has none, as a part. */
  readonly usual: number
  readonly warp: (u: number, v: number, amount: number) => readonly [x: number, y: number]
}

const between = (usual: number, top: Edge, bottom: Edge): Shape => ({
  usual,
  warp(u, v, amount) {
    const [high, low] = [top(u, amount), bottom(u, amount)]
    return [u, high + (low - high) * v]
  },
})
const none: Edge = () => 0
const full: Edge = () => 1

const wave = (usual: number, turns: number): Shape =>
  between(
    usual,
    (u, a) => a - a * Math.sin(u * turns * 2 * Math.PI),
    (u, a) => 1 - a - a * Math.sin(u * turns * 2 * Math.PI),
  )

/** Between two arcs around the middle of the box; the inner one has a part of the outer one's size. */
const ring = (from: number, sweep: number): Shape => ({
  usual: 0.5,
  warp(u, v, inner) {
    const angle = ((from + sweep * u) * Math.PI) / 180
    const reach = sweep > 0 ? 1 - v * (1 - inner) : inner + v * (1 - inner)
    return [0.5 + 0.5 * reach * Math.cos(angle), 0.5 + 0.5 * reach * Math.sin(angle)]
  },
})

const SHAPES: Readonly<Record<string, Shape>> = {
  textPlain: between(0, none, full),
  textStop: between(0.25, (u, a) => a * Math.max(0, 1 - 3 * Math.min(u, 1 - u)), (u, a) => 1 - a * Math.max(0, 1 - 3 * Math.min(u, 1 - u))), // prettier-ignore
  textTriangle: between(0.5, (u, a) => a * (1 - peak(u)), full),
  textTriangleInverted: between(0.5, none, (u, a) => a + (1 - a) * peak(u)),
  textChevron: between(
    0.25,
    (u, a) => a * (1 - peak(u)),
    (u, a) => 1 - a * peak(u),
  ),
  textChevronInverted: between(
    0.75,
    (u, a) => (1 - a) * peak(u),
    (u, a) => a + (1 - a) * peak(u),
  ),
  textCurveUp: between(0.46, (u, a) => a * (1 - Math.sin((u * Math.PI) / 2)), (u, a) => 1 - a * Math.sin((u * Math.PI) / 2)), // prettier-ignore
  textCurveDown: between(0.46, (u, a) => a * (1 - Math.cos((u * Math.PI) / 2)), (u, a) => 1 - a * Math.cos((u * Math.PI) / 2)), // prettier-ignore
  textCanUp: between(
    0.857,
    (u, a) => (1 - a) * (1 - bulge(u)),
    (u, a) => 1 - (1 - a) * bulge(u),
  ),
  textCanDown: between(
    0.143,
    (u, a) => a * bulge(u),
    (u, a) => 1 - a + a * bulge(u),
  ),
  textWave1: wave(0.125, 1),
  textWave2: wave(0.125, -1),
  textDoubleWave1: wave(0.0625, 2),
  textWave4: wave(0.0625, -2),
  textInflate: between(
    0.1875,
    (u, a) => a * (1 - bulge(u)),
    (u, a) => 1 - a * (1 - bulge(u)),
  ),
  textDeflate: between(
    0.1875,
    (u, a) => a * bulge(u),
    (u, a) => 1 - a * bulge(u),
  ),
  textInflateBottom: between(0.6, none, (u, a) => a + (1 - a) * bulge(u)),
  textDeflateBottom: between(0.5, none, (u, a) => 1 - (1 - a) * bulge(u)),
  textInflateTop: between(0.4, (u, a) => a * (1 - bulge(u)), full),
  textDeflateTop: between(0.5, (u, a) => a * bulge(u), full),
  textFadeRight: between(
    0.333,
    (u, a) => a * u,
    (u, a) => 1 - a * u,
  ),
  textFadeLeft: between(
    0.333,
    (u, a) => a * (1 - u),
    (u, a) => 1 - a * (1 - u),
  ),
  textFadeUp: { usual: 0.333, warp: (u, v, a) => [0.5 + (u - 0.5) * (1 - 2 * a * (1 - v)), v] },
  textFadeDown: { usual: 0.333, warp: (u, v, a) => [0.5 + (u - 0.5) * (1 - 2 * a * v), v] },
  textSlantUp: between(
    0.556,
    (u, a) => a * (1 - u),
    (u, a) => 1 - a * u,
  ),
  textSlantDown: between(
    0.444,
    (u, a) => (1 - a) * u,
    (u, a) => a + (1 - a) * u,
  ),
  textCascadeUp: between(
    0.444,
    (u, a) => (1 - a) * (1 - u),
    (u, a) => 1 - 0.25 * a * u,
  ),
  textCascadeDown: between(
    0.444,
    (u, a) => 0.25 * a * u,
    (u, a) => 1 - (1 - a) * u,
  ),
  textArchUpPour: ring(180, 180),
  textArchDownPour: ring(180, -180),
  textCirclePour: ring(180, 359),
  textButtonPour: ring(180, 359),
  textRingInside: ring(180, 359),
  textRingOutside: ring(180, 359),
}

/** Texts that run along a line and keep their size: where the line begins, and how far it goes around the box. */
const LINES: Readonly<Record<string, readonly [from: number, sweep: number]>> = {
  textArchUp: [180, 180],
  textArchDown: [180, -180],
  textCircle: [180, 359],
  textButton: [180, 180],
}

export interface TextCourse {
  readonly from: number
  readonly sweep: number
}

/** How a preset bends text: between two edges, or along a line. Nothing for presets that leave it as it is. */
export function warpOf(
  type: string,
  adjustments: readonly PptxAdjustment[] = [],
): { readonly warp: Warp } | { readonly course: TextCourse } | undefined {
  const line = LINES[type]
  if (line) return { course: { from: line[0], sweep: line[1] } }
  const shape = SHAPES[type]
  if (!shape) return undefined
  const isRing = /Pour$|Ring/.test(type)
  const given = adjustments.find(
    ({ name }) => name === (isRing ? 'adj2' : 'adj') || (!isRing && name === 'adj1'),
  )?.value
  const amount = given === undefined ? shape.usual : given / 100_000
  return { warp: (u, v) => shape.warp(u, v, amount) }
}
