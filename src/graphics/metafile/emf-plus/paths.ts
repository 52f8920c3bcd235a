/*
 * Decodes EMF+ paths and regions, and builds line and curve paths from bare points. A path comes
 * out as two parallel lists, the points and one type number for each, with the close flag ORed
 * into the last type of a closed figure. The region reader walks its tree depth first, hands path
 * leaves to the path reader and merges the two sides of an operator as soon as both are read, so
 * its caller gets one simple shape and no tree. Input that can't be read or merged gives undefined
 * for the whole object, not a partial result.
 */
import type { BinaryReader } from '../binary-reader'
import type { VectorPath } from '../drawing-objects'
import { combineRectangleSets, type Point } from '../geometry'
import { readEmfPlusPoints, readEmfPlusRect } from './fields'
import type { EmfPlusRegionShape } from './parse-state'

const START = 0
const LINE = 1
const CURVE = 3
export const CLOSE = 0x80

/** The types of the points come as runs. */
const RUN_LENGTH_TYPES = 0x1000

/**
 * The points start at byte 12 and the types follow them directly, so the types can be found only
 * from the bytes that the points took.
 */
export function readEmfPlusPath(reader: BinaryReader): VectorPath | undefined {
  if (reader.length < 12) return undefined
  const count = reader.u32(4)
  const flags = reader.u16(8)
  const read = readEmfPlusPoints(reader, 12, count, flags)
  if (!read) return undefined
  const offset = 12 + read.bytesRead
  const pointTypes =
    flags & RUN_LENGTH_TYPES
      ? readTypeRuns(reader, offset, count)
      : reader.contains(offset, count)
        ? Array.from(reader.slice(offset, count))
        : undefined
  return pointTypes && { points: read.points, pointTypes }
}

/**
 * Each run is two bytes: the length in the low six bits of the first, the type in the second. The
 * top bit of the first makes the low four type bits those of a curve and keeps the high ones. With
 * a count of 4, the bytes 03 01 81 80 give 1, 1, 1, 0x83.
 */
function readTypeRuns(reader: BinaryReader, start: number, count: number): number[] | undefined {
  const types: number[] = []
  for (let offset = start; types.length < count; offset += 2) {
    if (!reader.contains(offset, 2)) return undefined
    const run = reader.u8(offset)
    const length = run & 0x3f
    // A run of no points, or of more than are still due, is refused, so the list can't outgrow the
    // count.
    if (length === 0 || length > count - types.length) return undefined
    const type = reader.u8(offset + 1)
    const stored = run & 0x80 ? (type & 0xf0) | CURVE : type
    for (let index = 0; index < length; index++) types.push(stored)
  }
  return types
}

/** Straight lines through the points. */
export function linePath(points: readonly Point[], isClosed: boolean): VectorPath {
  const pointTypes = points.map((_, index) => (index === 0 ? START : LINE))
  if (isClosed) pointTypes[points.length - 1]! |= CLOSE
  return { points, pointTypes }
}

/** A smooth curve through the points, as Bézier curves. */
export function cardinalSplineToBezierPath(
  points: readonly Point[],
  tension: number,
  isClosed: boolean,
  offset = 0,
  segments = isClosed ? points.length : points.length - 1,
): VectorPath | undefined {
  const count = points.length
  // An open curve through n points has n - 1 segments and a closed one n; asking for more is
  // refused.
  const isSound =
    Number.isFinite(tension) &&
    count >= (isClosed ? 3 : 2) &&
    offset >= 0 &&
    segments >= 1 &&
    (isClosed ? segments <= count : offset + segments <= count - 1)
  if (!isSound) return undefined
  // Beyond the ends a closed curve wraps round, while an open one repeats its end point.
  const at = (index: number): Point =>
    points[isClosed ? (index + count) % count : Math.min(count - 1, Math.max(0, index))]!
  const factor = tension / 3
  // Moves from a point along the chord between its neighbours. For an open curve through (0, 0),
  // (3, 0), (6, 3) with tension 0.5 the factor is 1/6, and the first segment's control points are
  // (0.5, 0) and (2, -0.5).
  const control = (near: Point, ahead: Point, behind: Point): Point => ({
    x: near.x + factor * (ahead.x - behind.x),
    y: near.y + factor * (ahead.y - behind.y),
  })
  const path: Point[] = [at(offset)]
  const pointTypes = [START]
  for (let index = offset; index < offset + segments; index++) {
    path.push(
      control(at(index), at(index + 1), at(index - 1)),
      control(at(index + 1), at(index), at(index + 2)),
      at(index + 1),
    )
    pointTypes.push(CURVE, CURVE, CURVE)
  }
  if (isClosed) pointTypes[pointTypes.length - 1]! |= CLOSE
  return { points: path, pointTypes }
}

const AND = 1
const OR = 2
const XOR = 3
const EXCLUDE = 4
const COMPLEMENT = 5
const RECTANGLE = 0x10000000
const PATH = 0x10000001
const EMPTY = 0x10000002
const INFINITE = 0x10000003
const MAX_DEPTH = 64

/** A region is a tree of shapes and how they are combined. */
export function readEmfPlusRegion(reader: BinaryReader): EmfPlusRegionShape | undefined {
  if (reader.length < 12) return undefined
  const nodeCount = reader.u32(4)
  if (nodeCount > 10_000) return undefined
  // The calls of readNode share this cursor. A finished call leaves it behind its own subtree, so
  // the left side must be read before the right.
  let position = 8
  let nodesRead = 0
  const readNode = (depth: number): EmfPlusRegionShape | undefined => {
    if (depth > MAX_DEPTH || nodesRead++ > nodeCount + 1 || !reader.contains(position, 4)) return undefined
    const type = reader.u32(position)
    position += 4
    if (type >= AND && type <= COMPLEMENT) {
      const left = readNode(depth + 1)
      const right = left && readNode(depth + 1)
      return right && combineShapes(type, left, right)
    }
    if (type === EMPTY) return { kind: 'empty' }
    if (type === INFINITE) return { kind: 'infinite' }
    if (type === RECTANGLE && reader.contains(position, 16)) {
      position += 16
      return { kind: 'rects', rects: [readEmfPlusRect(reader, position - 16, false)] }
    }
    if (type !== PATH || !reader.contains(position, 4)) return undefined
    const length = reader.i32(position)
    if (length < 12 || !reader.contains(position + 4, length)) return undefined
    const path = readEmfPlusPath(reader.child(position + 4, length))
    position += 4 + length
    return path && { kind: 'path', path }
  }
  return readNode(0)
}

const RULES: Readonly<Record<number, (left: boolean, right: boolean) => boolean>> = {
  [AND]: (left, right) => left && right,
  [OR]: (left, right) => left || right,
  [XOR]: (left, right) => left !== right,
  [EXCLUDE]: (left, right) => left && !right,
  [COMPLEMENT]: (left, right) => right && !left,
}

function combineShapes(
  type: number,
  left: EmfPlusRegionShape,
  right: EmfPlusRegionShape,
): EmfPlusRegionShape | undefined {
  // Rectangle sets are combined as areas. For the other kinds just the cases with an empty or
  // infinite side are solved; two paths give undefined, which makes the whole region undefined.
  if (left.kind === 'rects' && right.kind === 'rects') {
    const rects = combineRectangleSets(left.rects, right.rects, RULES[type]!)
    return rects && { kind: 'rects', rects }
  }
  const is = (kind: EmfPlusRegionShape['kind']): boolean => left.kind === kind || right.kind === kind
  const empty: EmfPlusRegionShape = { kind: 'empty' }
  switch (type) {
    case AND:
      if (is('empty')) return empty
      return left.kind === 'infinite' ? right : right.kind === 'infinite' ? left : undefined
    case OR:
      if (is('infinite')) return { kind: 'infinite' }
      return left.kind === 'empty' ? right : right.kind === 'empty' ? left : undefined
    case XOR:
      return left.kind === 'empty' ? right : right.kind === 'empty' ? left : undefined
    case EXCLUDE:
      if (left.kind === 'empty' || right.kind === 'infinite') return empty
      return right.kind === 'empty' ? left : undefined
    default:
      // Reached for COMPLEMENT, which is EXCLUDE with the sides swapped; the inner call can't come
      // back here.
      return combineShapes(EXCLUDE, right, left)
  }
}
