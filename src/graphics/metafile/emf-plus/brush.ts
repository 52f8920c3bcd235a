/*
 * Decodes a brush object into a paint: solid, hatch, texture, or linear or radial gradient. The
 * number at offset 4 picks the reader, after a length check that covers the fixed fields. Optional
 * parts have no offsets of their own, so each reader has to step over those present, in stored
 * order, to find the next. A brush that can't be read gives undefined, but a texture's bitmap
 * outside the limits throws.
 */
import type { BinaryReader } from '../binary-reader'
import { emfPlusColor, mixArgbColors } from '../color'
import type { GradientStop, MetafilePaint } from '../drawing-objects'
import type { Matrix, Point } from '../geometry'
import type { MetafileLimits } from '../limits'
import { decodeEmfPlusBitmap } from './bitmap'
import { MAX_COUNT, sniffImageMimeType } from './fields'
import { readEmfPlusPath } from './paths'

const HAS_PATH = 0x1
const HAS_TRANSFORM = 0x2
const HAS_PRESET_COLORS = 0x4
const HAS_BLEND_FACTORS = 0x8
const HAS_FOCUS_SCALES = 0x40

export function readEmfPlusBrush(reader: BinaryReader, limits: MetafileLimits): MetafilePaint | undefined {
  if (reader.length < 12) return undefined
  const type = reader.u32(4)
  if (type === 0) return { kind: 'solid', color: emfPlusColor(reader.u32(8)) }
  if (type === 1 && reader.length >= 20) {
    const foreground = emfPlusColor(reader.u32(12))
    return { kind: 'hatch', hatch: reader.u32(8), foreground, background: emfPlusColor(reader.u32(16)) }
  }
  if (type === 2 && reader.length >= 24) return readTexture(reader, limits)
  // The 36 bytes include the first edge color at offset 32, so a gradient without one is turned
  // away here or by its count.
  if (type === 3 && reader.length >= 36) return readPathGradient(reader)
  if (type === 4 && reader.length >= 48) return readLinearGradient(reader)
  return undefined
}

/** Undefined when the brush has no transform; false when there's no room for it. */
function readTransform(reader: BinaryReader, offset: number, flags: number): Matrix | undefined | false {
  if (!(flags & HAS_TRANSFORM)) return undefined
  // Gives false, not undefined, when the 24 bytes aren't there, so callers must compare with false
  // before they treat the matrix as merely absent.
  return reader.contains(offset, 24) && reader.matrix(offset)
}

function readTexture(reader: BinaryReader, limits: MetafileLimits): MetafilePaint | undefined {
  const matrix = readTransform(reader, 16, reader.u32(8))
  // The image follows the optional matrix: 16 + 24 = 40 with one, 16 without.
  const start = matrix ? 40 : 16
  if (matrix === false || start >= reader.length) return undefined
  // The child reader makes offsets count from the start of the image, as the bitmap decoder
  // expects.
  const image = reader.child(start, reader.length - start)
  const common = { wrapMode: reader.i32(12), ...(matrix && { matrix }) }
  const bitmap = decodeEmfPlusBitmap(image, limits)
  if (bitmap) return { kind: 'texture', ...bitmap, ...common }
  // Not plain pixels, so only compressed data is left: kind 1 at offset 24, with at least one byte
  // after the 28 of the header.
  if (image.length < 29 || image.u32(4) !== 1 || image.u32(24) !== 1) return undefined
  const data = image.slice(28, image.length - 28)
  return { kind: 'encoded-texture', data, mimeType: sniffImageMimeType(data), ...common }
}

function readLinearGradient(reader: BinaryReader): MetafilePaint | undefined {
  const matrix = readTransform(reader, 48, reader.u32(8))
  if (matrix === false) return undefined
  // The third and fourth numbers are a size, and become edges below: left 10 and width 30 give
  // right 40.
  const [left, top, width, height] = [16, 20, 24, 28].map((offset) => reader.f32(offset))
  return {
    kind: 'linear-gradient',
    rect: { left: left!, top: top!, right: left! + width!, bottom: top! + height! },
    startColor: emfPlusColor(reader.u32(32)),
    endColor: emfPlusColor(reader.u32(36)),
    wrapMode: reader.i32(12),
    ...(matrix && { matrix }),
  }
}

/** A number of positions, then as many values. */
function readBlend<Value>(
  reader: BinaryReader,
  offset: number,
  readValue: (offset: number) => Value,
): { positions: number[]; values: Value[]; end: number } | undefined {
  if (!reader.contains(offset, 4)) return undefined
  const count = reader.u32(offset)
  // The count is capped before anything is allocated; 8 bytes an entry cover a 4-byte position and
  // a 4-byte value.
  if (count < 1 || count > MAX_COUNT || !reader.contains(offset + 4, 8 * count)) return undefined
  // With 3 entries at offset 100, positions lie at 104, 108 and 112, values at 116, 120 and 124,
  // and the end is 128.
  const places = Array.from({ length: count }, (_, index) => offset + 4 + index * 4)
  return {
    positions: places.map((place) => reader.f32(place)),
    values: places.map((place) => readValue(place + count * 4)),
    end: offset + 4 + 8 * count,
  }
}

/** A gradient from a point to a boundary, drawn as a round one. */
function readPathGradient(reader: BinaryReader): MetafilePaint | undefined {
  const flags = reader.u32(8)
  const centerColor = reader.u32(16)
  const center = { x: reader.f32(20), y: reader.f32(24) }
  const colorCount = reader.u32(28)
  if (colorCount < 1 || colorCount > MAX_COUNT || !reader.contains(32, colorCount * 4)) return undefined
  // Just the first edge color is used; the others are stepped over to reach the boundary.
  const edgeColor = reader.u32(32)
  const boundary = readBoundary(reader, 32 + colorCount * 4, flags)
  if (!boundary) return undefined
  let offset = boundary.end
  const matrix = readTransform(reader, offset, flags)
  if (matrix === false) return undefined
  if (matrix) offset += 24

  let stops: GradientStop[] | undefined
  if (flags & HAS_PRESET_COLORS) {
    const blend = readBlend(reader, offset, (place) => emfPlusColor(reader.u32(place)))
    // A NaN or infinite position rejects the whole brush; the optional chaining makes a failed
    // read take the same way out.
    if (!blend?.positions.every(Number.isFinite)) return undefined
    stops = blend.positions.map((position, index) => ({ offset: position, color: blend.values[index]! }))
    offset = blend.end
  }
  if (flags & HAS_BLEND_FACTORS) {
    const blend = readBlend(reader, offset, (place) => reader.f32(place))
    if (!blend || ![...blend.positions, ...blend.values].every(Number.isFinite)) return undefined
    // Preset colors win over blend factors, yet the factors are still read and checked, because
    // the offset has to move past them. A factor is held within 0 and 1 before the two colors are
    // mixed.
    stops ??= blend.positions.map((position, index) => ({
      offset: position,
      color: mixArgbColors(centerColor, edgeColor, Math.min(1, Math.max(0, blend.values[index]!))),
    }))
    offset = blend.end
  }
  // Focus scales are checked for room and for their count of 2, but their values don't affect the
  // paint.
  if (flags & HAS_FOCUS_SCALES && !(reader.contains(offset, 12) && reader.u32(offset) === 2)) return undefined

  // The circle reaches the farthest boundary point: from a center at 0, 0, the points 3, 4 and 1,
  // 0 give a radius of 5.
  const radius = boundary.points.reduce((most, { x, y }) => Math.max(most, Math.hypot(x - center.x, y - center.y)), 0)
  // The sum turns non-finite if one of its parts is, so a single test covers all three.
  if (!Number.isFinite(radius + center.x + center.y) || radius === 0) return undefined
  return {
    kind: 'radial-gradient',
    center,
    radius,
    startColor: emfPlusColor(centerColor),
    endColor: emfPlusColor(edgeColor),
    ...(stops && { stops }),
    ...(matrix && { matrix }),
  }
}

function readBoundary(
  reader: BinaryReader,
  offset: number,
  flags: number,
): { points: readonly Point[]; end: number } | undefined {
  if (!reader.contains(offset, 4)) return undefined
  // The number is a length in bytes when the boundary is a path, but a count of points otherwise.
  const size = reader.i32(offset)
  if (flags & HAS_PATH) {
    const path = reader.contains(offset + 4, size) ? readEmfPlusPath(reader.child(offset + 4, size)) : undefined
    return path && { points: path.points, end: offset + 4 + size }
  }
  if (size < 1 || size > MAX_COUNT || !reader.contains(offset + 4, size * 8)) return undefined
  const points = Array.from({ length: size }, (_, index) => {
    const place = offset + 4 + index * 8
    return { x: reader.f32(place), y: reader.f32(place + 4) }
  })
  return { points, end: offset + 4 + size * 8 }
}
