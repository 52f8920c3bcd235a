/*
 * Decodes an EMF+ pen into a stroke. The flags tell which optional fields are present; a fold runs
 * their readers in bit order, and each returns the offset of the next field after putting what it
 * keeps into one shared settings object. The brush comes last, so where it starts depends on every
 * length before it. Custom caps are decoded on the way and dropped when unsound, while a pen
 * without a readable brush gives undefined.
 */
import type { BinaryReader } from '../binary-reader'
import type { ArrowCap, MetafileStroke, PathCap } from '../drawing-objects'
import type { MetafileLimits } from '../limits'
import { readEmfPlusBrush } from './brush'
import { readEmfPlusPath } from './paths'

type Mutable<T> = { -readonly [Key in keyof T]: T[Key] }
type Settings = Mutable<Omit<MetafileStroke, 'paint' | 'width'>>

/** Takes one optional field at an offset and gives where the next one starts. */
type Field = (reader: BinaryReader, offset: number, settings: Settings) => number

const skip =
  (size: number): Field =>
  (reader, offset) => {
    reader.require(offset, size)
    return offset + size
  }

const integer =
  (name: 'startCap' | 'endCap' | 'join' | 'dashStyle'): Field =>
  (reader, offset, settings) => {
    settings[name] = reader.u32(offset)
    return offset + 4
  }

const real =
  (name: 'miterLimit' | 'dashOffset'): Field =>
  (reader, offset, settings) => {
    settings[name] = reader.f32(offset)
    return offset + 4
  }

const numbers =
  (name?: 'dashPattern'): Field =>
  (reader, offset, settings) => {
    const count = reader.u32(offset)
    // Checked before the list is built, so a huge count throws instead of allocating. Without a
    // name the numbers are passed over, but their length still counts.
    reader.require(offset + 4, count * 4)
    if (name) settings[name] = Array.from({ length: count }, (_, index) => reader.f32(offset + 4 + index * 4))
    return offset + 4 + count * 4
  }

const customCap =
  (name: 'customStartCap' | 'customEndCap'): Field =>
  (reader, offset, settings) => {
    const size = reader.u32(offset)
    const cap = readCustomLineCap(reader.child(offset + 4, size))
    // A refused cap leaves the setting out, and the offset still moves by the stated size.
    if (cap) settings[name] = cap
    return offset + 4 + size
  }

/** In the order of the flags that announce them, from the lowest bit. */
const FIELDS: readonly Field[] = [
  skip(24),
  integer('startCap'),
  integer('endCap'),
  integer('join'),
  real('miterLimit'),
  integer('dashStyle'),
  skip(4),
  real('dashOffset'),
  numbers('dashPattern'),
  skip(4),
  numbers(),
  customCap('customStartCap'),
  customCap('customEndCap'),
]

/** A cap that makes no sense is left out, and the pen remains. */
function readCustomLineCap(reader: BinaryReader): ArrowCap | PathCap | undefined {
  if (reader.length < 60) return undefined
  return reader.i32(4) === 0 ? readPathCap(reader) : readArrowCap(reader)
}

const HAS_FILLED_PATH = 1

function readPathCap(reader: BinaryReader): PathCap | undefined {
  const widthScale = reader.f32(36)
  const size = reader.u32(56)
  const path = reader.contains(60, size) ? readEmfPlusPath(reader.child(60, size)) : undefined
  if (!path || !(widthScale > 0 && Number.isFinite(widthScale))) return undefined
  return { kind: 'path', path, filled: (reader.u32(8) & HAS_FILLED_PATH) !== 0, widthScale }
}

function readArrowCap(reader: BinaryReader): ArrowCap | undefined {
  if (reader.i32(4) !== 1) return undefined
  const cap: ArrowCap = {
    kind: 'arrow',
    width: reader.f32(8),
    height: reader.f32(12),
    middleInset: reader.f32(16),
    filled: reader.u32(20) !== 0,
    widthScale: reader.f32(40),
  }
  // One sum tests all four numbers, since a NaN or an infinity in any of them carries through. The
  // inset alone may be zero or negative.
  const isSound =
    Number.isFinite(cap.width + cap.height + cap.middleInset + cap.widthScale) &&
    cap.width > 0 &&
    cap.height > 0 &&
    cap.widthScale > 0
  return isSound ? cap : undefined
}

/** Throws for a field that runs past the end. */
export function readEmfPlusPen(reader: BinaryReader, limits: MetafileLimits): MetafileStroke | undefined {
  if (reader.length < 32) return undefined
  const flags = reader.u32(8)
  const settings: Settings = {}
  // Flags of 0x0a, for example, announce bits 1 and 3: the start cap is read at 20, the join at
  // 24, and the brush is expected at 28.
  const brushOffset = FIELDS.reduce(
    (offset, field, bit) => (flags & (1 << bit) ? field(reader, offset, settings) : offset),
    20,
  )
  // Some writers leave bytes between the fields and the brush, which then stands at the very end.
  for (const offset of [brushOffset, ...[12, 20, 48].map((size) => reader.length - size)]) {
    // A short pen can make a distance from the end negative, and fields that fill the data leave
    // no room for a brush; both places are passed over.
    if (offset < 0 || offset >= reader.length) continue
    const paint = readEmfPlusBrush(reader.child(offset, reader.length - offset), limits)
    if (paint) return { paint, width: reader.f32(16), ...settings }
  }
  return undefined
}
