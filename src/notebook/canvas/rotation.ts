import type { Point } from '../model'

/** How often a page is turned clockwise by a quarter: 0 to 3. */
export const quarterTurns = (rotation: number): number => ((Math.round(rotation) % 4) + 4) % 4

interface Size {
  readonly width: number
  readonly height: number
}

export const turnSize = ({ width, height }: Size, rotation: number): Size =>
  quarterTurns(rotation) % 2 ? { width: height, height: width } : { width, height }

/** A direction on the page as it looks on the turned view. */
export function turnVector({ x, y }: Point, rotation: number): Point {
  return [
    { x, y },
    { x: -y, y: x },
    { x: -x, y: -y },
    { x: y, y: -x },
  ][quarterTurns(rotation)]!
}

/** A point of the turned view, seen from its top left corner, in the page's own frame of that size. */
export function viewToPage({ x, y }: Point, { width, height }: Size, rotation: number): Point {
  return [
    { x, y },
    { x: y, y: height - x },
    { x: width - x, y: height - y },
    { x: width - y, y: x },
  ][quarterTurns(rotation)]!
}

export function pageToView({ x, y }: Point, { width, height }: Size, rotation: number): Point {
  return [
    { x, y },
    { x: height - y, y: x },
    { x: width - x, y: height - y },
    { x: y, y: width - x },
  ][quarterTurns(rotation)]!
}

/** The CSS transform that shows a frame of that size turned. */
export function turnTransform({ width, height }: Size, rotation: number): string | undefined {
  return [
    undefined,
    `matrix(0, 1, -1, 0, ${height}, 0)`,
    `matrix(-1, 0, 0, -1, ${width}, ${height})`,
    `matrix(0, -1, 1, 0, 0, ${width})`,
  ][quarterTurns(rotation)]
}
