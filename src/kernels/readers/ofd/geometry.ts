import { numbersOf } from './markup'

/** x' = a x + c y + e, y' = b x + d y + f. */
export type Matrix = readonly [a: number, b: number, c: number, d: number, e: number, f: number]

/** In millimetres, from the upper left. */
export interface Box {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export const identity: Matrix = [1, 0, 0, 1, 0, 0]

export const moved = (x: number, y: number): Matrix => [1, 0, 0, 1, x, y]

/** What the inner one does first, then the outer one. */
export function within([a, b, c, d, e, f]: Matrix, [g, h, i, j, k, l]: Matrix): Matrix {
  return [a * g + c * h, b * g + d * h, a * i + c * j, b * i + d * j, a * k + c * l + e, b * k + d * l + f]
}

export const pointAt = ([a, b, c, d, e, f]: Matrix, x: number, y: number) => ({
  x: a * x + c * y + e,
  y: b * x + d * y + f,
})

/** How much longer things become, on the whole. */
export const scaleOf = ([a, b, c, d]: Matrix): number => Math.sqrt(Math.abs(a * d - b * c))

export function matrixOf(text: string | undefined): Matrix | undefined {
  const values = numbersOf(text)
  return values.length >= 6 ? (values.slice(0, 6) as unknown as Matrix) : undefined
}

export function boxOf(text: string | undefined): Box | undefined {
  const [x, y, width, height] = numbersOf(text)
  return height === undefined ? undefined : { x: x!, y: y!, width: Math.abs(width!), height: Math.abs(height) }
}

/** The box around a box that was turned or moved. */
export function boxAround(matrix: Matrix, { x, y, width, height }: Box): Box {
  const corners = [
    pointAt(matrix, x, y),
    pointAt(matrix, x + width, y),
    pointAt(matrix, x, y + height),
    pointAt(matrix, x + width, y + height),
  ]
  const [left, top] = [Math.min(...corners.map((corner) => corner.x)), Math.min(...corners.map((corner) => corner.y))]
  return {
    x: left,
    y: top,
    width: Math.max(...corners.map((corner) => corner.x)) - left,
    height: Math.max(...corners.map((corner) => corner.y)) - top,
  }
}

/** Short, for markup. Small values keep four digits: they may be scales of what is enlarged around them. */
export function short(value: number): string {
  if (!Number.isFinite(value)) return '0'
  const size = Math.abs(value)
  return String(size > 1e-9 && size < 0.1 ? Number(value.toPrecision(4)) : Math.round(value * 10_000) / 10_000)
}

export const matrixText = (matrix: Matrix): string => `matrix(${matrix.map(short).join(' ')})`

/** An attribute for an element's place; nothing where it stays as it is. */
export const transformOf = (matrix: Matrix): string =>
  matrix.every((value, index) => value === identity[index]) ? '' : ` transform="${matrixText(matrix)}"`
