/**
 * Holds the plane geometry of the metafile code: affine matrices that are multiplied and applied
 * to points, and set operations on lists of rectangles. Values are readonly, and the functions
 * return new objects instead of changing what they are given. Rectangles may come with their edges
 * swapped, so `combineRectangleSets` first sorts them and drops empty ones, then works on a grid
 * made of their edges.
 */
export interface Point {
  readonly x: number
  readonly y: number
}

export interface Size {
  readonly width: number
  readonly height: number
}

/** Edges as a file stores them: left may lie right of right. */
export interface Rect {
  readonly left: number
  readonly top: number
  readonly right: number
  readonly bottom: number
}

/** x' = m11·x + m21·y + dx, y' = m12·x + m22·y + dy */
export interface Matrix {
  readonly m11: number
  readonly m12: number
  readonly m21: number
  readonly m22: number
  readonly dx: number
  readonly dy: number
}

export const IDENTITY_MATRIX: Matrix = Object.freeze({ m11: 1, m12: 0, m21: 0, m22: 1, dx: 0, dy: 0 })

/** The matrix that applies `second` first and `first` after it. */
export function multiplyMatrix(first: Matrix, second: Matrix): Matrix {
  // Example: if `first` doubles and `second` moves by 5, dx is 2·5 + 0 = 10. The point x = 1 then
  // gives 2·1 + 10 = 12, the same as moving it to 6 and doubling that.
  return {
    m11: first.m11 * second.m11 + first.m21 * second.m12,
    m12: first.m12 * second.m11 + first.m22 * second.m12,
    m21: first.m11 * second.m21 + first.m21 * second.m22,
    m22: first.m12 * second.m21 + first.m22 * second.m22,
    dx: first.m11 * second.dx + first.m21 * second.dy + first.dx,
    dy: first.m12 * second.dx + first.m22 * second.dy + first.dy,
  }
}

export function transformPoint(matrix: Matrix, { x, y }: Point): Point {
  return { x: matrix.m11 * x + matrix.m21 * y + matrix.dx, y: matrix.m12 * x + matrix.m22 * y + matrix.dy }
}

export function normalizeRect(rect: Rect): Rect {
  return {
    left: Math.min(rect.left, rect.right),
    top: Math.min(rect.top, rect.bottom),
    right: Math.max(rect.left, rect.right),
    bottom: Math.max(rect.top, rect.bottom),
  }
}

/** Sorted edges only, and no rectangle without an area. */
export function normalizeRects(rects: readonly Rect[]): Rect[] {
  // The sum is finite only if its four edges are, so one test catches NaN and infinity in any of
  // them.
  return rects
    .map(normalizeRect)
    .filter(
      ({ left, top, right, bottom }) => Number.isFinite(left + top + right + bottom) && right > left && bottom > top,
    )
}

const MAX_CELLS = 100_000

/**
 * The area made of all places for which `keep` holds, as rectangles that don't overlap; undefined when the edges cut the
 * plane into too many cells.
 */
export function combineRectangleSets(
  first: readonly Rect[],
  second: readonly Rect[],
  keep: (isInFirst: boolean, isInSecond: boolean) => boolean,
): Rect[] | undefined {
  // `keep` is asked about cells between the outermost edges of both sets, so places beyond them
  // are left out even if it accepts (false, false).
  const a = normalizeRects(first)
  const b = normalizeRects(second)
  const all = [...a, ...b]
  const columns = sortedUnique(all.flatMap(({ left, right }) => [left, right]))
  const rows = sortedUnique(all.flatMap(({ top, bottom }) => [top, bottom]))
  // Tested before the loops, whose work grows with the number of cells. Two empty lists give
  // (-1)·(-1) = 1, pass, and end in an empty result because no loop runs.
  if ((columns.length - 1) * (rows.length - 1) > MAX_CELLS) return undefined
  const result: { left: number; top: number; right: number; bottom: number }[] = []
  for (let row = 0; row + 1 < rows.length; row++) {
    const top = rows[row]!
    const bottom = rows[row + 1]!
    // Rows are cut at each top and bottom edge, so a rectangle spans a band fully or not at all.
    const inBand = ({ top: t, bottom: u }: Rect): boolean => t <= top && bottom <= u
    const aBand = a.filter(inBand)
    const bBand = b.filter(inBand)
    let start: number | undefined
    // Runs up to the last edge, where no cell begins: `isKept` is false there, which closes a run
    // that is still open.
    for (let column = 0; column < columns.length; column++) {
      const left = columns[column]!
      const covers = (rect: Rect): boolean => rect.left <= left && left < rect.right
      const isKept = column + 1 < columns.length && keep(aBand.some(covers), bBand.some(covers))
      if (isKept) start ??= left
      else if (start !== undefined) {
        // A run with the same left and right edges as a rectangle that ends at this band lengthens
        // it. This is why the entries of `result` are mutable.
        const above = result.find((rect) => rect.bottom === top && rect.left === start && rect.right === left)
        if (above) above.bottom = bottom
        else result.push({ left: start, top, right: left, bottom })
        start = undefined
      }
    }
  }
  return result
}

const sortedUnique = (values: readonly number[]): number[] => [...new Set(values)].toSorted((a, b) => a - b)
