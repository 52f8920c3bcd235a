/*
 * Turns single EMF+ records into drawing commands. The dispatcher looks the record's type up in
 * one table merged from figures, images, texts and state changes, and runs the decoder found there
 * on the record and the parse state. That state lasts from record to record: objects are found in
 * it by number, saves and containers share one stack, and the header's resolution serves later
 * page transforms. Records therefore have to be dispatched in their order. Undefined stands for a
 * record that can't be decoded, while a noop command carries a reason and counts as an answer.
 */
import { emfPlusColor } from '../color'
import { type MetafileCommand, SOURCE_COPY } from '../command'
import type { ImageAttributes, MetafilePaint, MetafileStroke, VectorPath } from '../drawing-objects'
import { IDENTITY_MATRIX, type Matrix, type Point, type Rect } from '../geometry'
import { COMPRESSED, MAX_COUNT, readEmfPlusPoints, readEmfPlusRect, readTsClipInteger, rectSize } from './fields'
import { readEmfPlusImageEffect } from './image-effect'
import { parseEmfPlusObject } from './objects'
import type { EmfPlusDecoder, EmfPlusObjectEntry, EmfPlusParseState, EmfPlusRecord } from './parse-state'
import { cardinalSplineToBezierPath, linePath } from './paths'

/** The data holds a colour in place of a brush's number. */
const SOLID_COLOR = 0x8000
/** Closed figure, winding fill, transform applied after, image effect: each record has its own use of it. */
const OWN_FLAG = 0x2000

type Entry<Kind extends EmfPlusObjectEntry['kind']> = Extract<EmfPlusObjectEntry, { readonly kind: Kind }>

/**
 * Only the low byte of the id counts, so callers may pass a whole flags word. A slot that holds
 * another kind gives undefined, as an empty one does.
 */
function objectOf<Kind extends EmfPlusObjectEntry['kind']>(
  state: EmfPlusParseState,
  id: number,
  kind: Kind,
): Entry<Kind> | undefined {
  const entry = state.objects.get(id & 255)
  return entry?.kind === kind ? (entry as Entry<Kind>) : undefined
}

/**
 * The same four bytes are either a colour or a brush number, as the flag tells; a number with no
 * brush behind it gives undefined.
 */
function emfPlusRecordBrush(
  { flags, data }: EmfPlusRecord,
  state: EmfPlusParseState,
  offset: number,
): MetafilePaint | undefined {
  const value = data.u32(offset)
  return flags & SOLID_COLOR ? { kind: 'solid', color: emfPlusColor(value) } : objectOf(state, value, 'brush')?.paint
}

const strokeOf = (state: EmfPlusParseState, id: number): MetafileStroke | undefined =>
  objectOf(state, id, 'pen')?.stroke

/** Fills with the brush of the record's first field. */
const fills =
  (make: (record: EmfPlusRecord, state: EmfPlusParseState, fill: MetafilePaint) => MetafileCommand | undefined) =>
  (record: EmfPlusRecord, state: EmfPlusParseState): MetafileCommand | undefined => {
    const fill = emfPlusRecordBrush(record, state, 0)
    return fill && make(record, state, fill)
  }

/** Draws with the pen that the flags name. */
const strokes =
  (make: (record: EmfPlusRecord, state: EmfPlusParseState, stroke: MetafileStroke) => MetafileCommand | undefined) =>
  (record: EmfPlusRecord, state: EmfPlusParseState): MetafileCommand | undefined => {
    const stroke = strokeOf(state, record.flags)
    return stroke && make(record, state, stroke)
  }

function readRects({ flags, data }: EmfPlusRecord, offset: number): Rect[] | undefined {
  const count = data.u32(offset)
  const size = rectSize(flags)
  // The size of a rectangle depends on the flags, so the room is worked out with it and checked
  // before a list of that length is made.
  if (count > MAX_COUNT || !data.contains(offset + 4, count * size)) return undefined
  return Array.from({ length: count }, (_, index) =>
    readEmfPlusRect(data, offset + 4 + index * size, (flags & COMPRESSED) !== 0),
  )
}

const readRect = ({ flags, data }: EmfPlusRecord, offset: number): Rect =>
  readEmfPlusRect(data, offset, (flags & COMPRESSED) !== 0)

/** A number of points, then the points. */
function readPoints({ flags, data }: EmfPlusRecord, offset: number): Point[] | undefined {
  return readEmfPlusPoints(data, offset + 4, data.u32(offset), flags)?.points
}

/**
 * Passes an undefined path through, so that a decoder can hand over a lookup or a curve without
 * testing it first.
 */
const draw = (
  path: VectorPath | undefined,
  paint: { readonly fill: MetafilePaint } | { readonly stroke: MetafileStroke },
): MetafileCommand | undefined => path && { kind: 'draw-vector-path', path, ...paint }

const rectPath = ({ left, top, right, bottom }: Rect): VectorPath =>
  linePath(
    [
      { x: left, y: top },
      { x: right, y: top },
      { x: right, y: bottom },
      { x: left, y: bottom },
    ],
    true,
  )

/**
 * A fill spends its first four bytes on the brush, while the decoders wrapped in strokes find the
 * pen through the flags. Fields of the same figure therefore lie four bytes further on when it is
 * filled: an ellipse's rectangle is at 4 in the fill and at 0 in the stroke.
 */
const figures: Readonly<Record<number, EmfPlusDecoder>> = {
  0x4009: ({ data }) => ({ kind: 'clear', color: emfPlusColor(data.u32(0)) }),
  0x400a(record, state) {
    // Set by the terminal graphics records further down; of the decoders written out here, this
    // one alone gives way to it.
    if (state.tsGraphicsUnsupported) return { kind: 'noop', reason: 'EMF+ terminal graphics fallback' }
    const paint = emfPlusRecordBrush(record, state, 0)
    const rects = paint && readRects(record, 4)
    return rects && { kind: 'fill-rects', rects, paint }
  },
  0x400b: strokes((record, _, stroke) => {
    const rects = readRects(record, 0)
    return (
      rects && {
        kind: 'group',
        commands: rects.map((rect) => ({ kind: 'draw-vector-path', path: rectPath(rect), stroke })),
      }
    )
  }),
  0x400c: fills((record, _, fill) => {
    const points = readPoints(record, 4)
    // Fewer than two points make no line, and the test also keeps an empty list away from
    // linePath, which marks the last point.
    return points && points.length > 1 ? draw(linePath(points, true), { fill }) : undefined
  }),
  0x400d: strokes((record, _, stroke) => {
    const points = readPoints(record, 0)
    return points && points.length > 1 ? draw(linePath(points, (record.flags & OWN_FLAG) !== 0), { stroke }) : undefined
  }),
  0x400e: fills((record, _, fill) => ({ kind: 'paint-ellipse', rect: readRect(record, 4), fill })),
  0x400f: strokes((record, _, stroke) => ({ kind: 'paint-ellipse', rect: readRect(record, 0), stroke })),
  0x4010: fills((record, _, fill) => ({
    kind: 'paint-angle-arc',
    rect: readRect(record, 12),
    startAngle: record.data.f32(4),
    sweepAngle: record.data.f32(8),
    mode: 'pie',
    fill,
  })),
  0x4011: strokes((record, _, stroke) => angleArc(record, 'pie', stroke)),
  0x4012: strokes((record, _, stroke) => angleArc(record, 'arc', stroke)),
  0x4013: fills((record, state, fill) => {
    const shape = objectOf(state, record.flags, 'region')?.shape
    if (!shape) return undefined
    if (shape.kind === 'rects') return { kind: 'fill-rects', rects: shape.rects, paint: fill }
    if (shape.kind === 'path') return draw(shape.path, { fill })
    return { kind: 'noop', reason: `EMF+ ${shape.kind} region fill` }
  }),
  0x4014: fills((record, state, fill) => draw(objectOf(state, record.flags, 'path')?.path, { fill })),
  0x4015(record, state) {
    // The flags already carry the path's number here, so the pen's number stands in the data.
    const stroke = strokeOf(state, record.data.u32(0))
    return stroke && draw(objectOf(state, record.flags, 'path')?.path, { stroke })
  },
  0x4016: fills((record, _, fill) => {
    const points = readPoints(record, 8)
    const path = points && cardinalSplineToBezierPath(points, record.data.f32(4), true)
    const fillRule = record.flags & OWN_FLAG ? 'nonzero' : 'evenodd'
    return path && { kind: 'draw-vector-path', path, fill, fillRule }
  }),
  0x4017: strokes((record, _, stroke) => {
    const points = readPoints(record, 4)
    return points && draw(cardinalSplineToBezierPath(points, record.data.f32(0), true), { stroke })
  }),
  0x4018: strokes((record, _, stroke) => {
    const { data } = record
    const points = readPoints(record, 12)
    // The data gives the tension at 0, the first segment at 4 and the number of segments at 8.
    // With 5 points, an offset of 1 and 3 segments fit; an offset of 2 doesn't, and the path is
    // undefined.
    const path = points && cardinalSplineToBezierPath(points, data.f32(0), false, data.u32(4), data.u32(8))
    return draw(path, { stroke })
  }),
  0x4019: strokes((record, _, stroke) => {
    const points = readPoints(record, 0)
    // One start point and three more for each curve: 4, 7 or 10 points fit, 6 don't.
    if (!points || points.length < 4 || points.length % 3 !== 1) return undefined
    return draw({ points, pointTypes: points.map((__, index) => (index ? 3 : 0)) }, { stroke })
  }),
}

function angleArc(record: EmfPlusRecord, mode: 'arc' | 'pie', stroke: MetafileStroke): MetafileCommand {
  const { data } = record
  return {
    kind: 'paint-angle-arc',
    rect: readRect(record, 8),
    startAngle: data.f32(0),
    sweepAngle: data.f32(4),
    mode,
    stroke,
  }
}

const PIXEL_UNIT = 2

/** An image in a rectangle, or in a parallelogram when three corners are given. */
function drawImage(
  { flags, data }: EmfPlusRecord,
  state: EmfPlusParseState,
  destination: Rect,
  points?: readonly Point[],
): MetafileCommand | undefined {
  // Looked up without asking for a kind, because three kinds can be drawn; the switch below sorts
  // them.
  const image = state.objects.get(flags & 255)
  if (!image || data.u32(4) !== PIXEL_UNIT) return undefined
  const source = readEmfPlusRect(data, 8, false)
  // Attributes are optional: a number that finds none leaves the key out of the command, and the
  // image is still drawn.
  const attributes = objectOf(state, data.u32(0), 'image-attributes')
  const imageAttributes: ImageAttributes | undefined = attributes && {
    wrapMode: attributes.wrapMode,
    clampColor: attributes.clampColor,
    objectClamp: attributes.objectClamp,
  }
  // The image effect needs three things at once: corner points, the record's own flag and an
  // effect kept in the state.
  const common = {
    source,
    destination,
    ...(points && { destinationPoints: points }),
    ...(imageAttributes && { imageAttributes }),
    ...(points && flags & OWN_FLAG && state.imageEffect && { imageEffect: state.imageEffect }),
  }
  switch (image.kind) {
    case 'bitmap':
      return { kind: 'bitmap', ...common, dib: image.dib, bitsOffset: 56, sourceAlpha: true, rop: SOURCE_COPY }
    case 'compressed-image':
      return { kind: 'encoded-bitmap', ...common, data: image.data, mimeType: image.mimeType }
    case 'metafile': {
      const { left, top, right, bottom } = destination
      // A nested metafile is placed by three corners: top left, top right and bottom left. A plain
      // rectangle is put into that form here, while given points are used as they are.
      const corners = [
        { x: left, y: top },
        { x: right, y: top },
        { x: left, y: bottom },
      ]
      return { kind: 'nested-metafile', data: image.data, source, destination: points ?? corners }
    }
    default:
      return { kind: 'noop', reason: 'Unsupported compressed EMF+ image' }
  }
}

const images: Readonly<Record<number, EmfPlusDecoder>> = {
  0x401a: (record, state) => drawImage(record, state, readRect(record, 24)),
  0x401b(record, state) {
    const points = record.data.u32(24) === 3 ? readPoints(record, 24) : undefined
    if (!points) return undefined
    const [first, second, third] = points
    // For corners (0, 0), (10, 2) and (1, 8) the rectangle runs from (0, 0) to (10, 8). Any slant
    // is lost in it, so the points go along too.
    return drawImage(record, state, { left: first!.x, top: first!.y, right: second!.x, bottom: third!.y }, points)
  },
}

const texts: Readonly<Record<number, EmfPlusDecoder>> = {
  0x401c(record, state) {
    const { flags, data } = record
    const font = objectOf(state, flags, 'font')?.font
    const paint = emfPlusRecordBrush(record, state, 0)
    const length = data.u32(8)
    // Each UTF-16 unit takes two bytes, so a length of 3 needs 6 bytes from 28 on. Font and brush
    // are required, the format below isn't.
    if (!font || !paint || length > MAX_COUNT || !data.contains(28, length * 2)) return undefined
    const format = objectOf(state, data.u32(4), 'string-format')
    return {
      kind: 'draw-string',
      text: data.utf16le(28, length * 2),
      rect: readEmfPlusRect(data, 12, false),
      font,
      paint,
      ...(format && { alignment: format.alignment, lineAlignment: format.lineAlignment }),
    }
  },
  0x4036(record, state) {
    const { flags, data } = record
    const font = objectOf(state, flags, 'font')?.font
    const paint = emfPlusRecordBrush(record, state, 0)
    const options = data.u32(4)
    const count = data.u32(12)
    const isOfCharacters = (options & 1) !== 0
    if (!font || !paint || !isOfCharacters || count > MAX_COUNT || !data.contains(16, count * 2)) return undefined
    const realizedAdvance = (options & 4) !== 0
    const places = 16 + count * 2
    // With realized advance one position serves the whole text, and an empty text has none. Five
    // characters put the positions at byte 26. The last argument is 0, so the record's own flags
    // have no say in how these points are read.
    const positions = readEmfPlusPoints(data, places, realizedAdvance ? Math.min(1, count) : count, 0)
    if (!positions) return undefined
    const hasTransform = data.u32(8) !== 0
    const end = places + positions.bytesRead
    // The matrix follows the positions, so it can be located only after they are read; its six
    // numbers take 24 bytes.
    if (hasTransform && !data.contains(end, 24)) return undefined
    return {
      kind: 'draw-driver-string',
      text: data.utf16le(16, count * 2),
      font,
      paint,
      positions: positions.points,
      ...(hasTransform && { transform: data.matrix(end) }),
      ...(realizedAdvance && { realizedAdvance }),
      ...(options & 2 && { vertical: true }),
    }
  },
}

/**
 * Bits 8 to 11 pick the mode: flags of 0x0000 give 5, 0x0100 gives 1, 0x0500 gives 6, and a value
 * of 6 or more in these bits gives undefined.
 */
function combineMode(flags: number): number | undefined {
  return [5, 1, 2, 3, 4, 6][(flags >>> 8) & 15]
}

/** Undoes the newest save with a number, and all that came after it. */
function restoreEmfPlusStackEntry(
  { graphicsStack }: EmfPlusParseState,
  id: number,
  kind: 'save' | 'container',
): MetafileCommand | undefined {
  const index = graphicsStack.findLastIndex((entry) => entry.id === id && entry.kind === kind)
  if (index < 0) return undefined
  // Each entry was pushed along with one save command, so the number removed is the number of
  // saves to undo. With 1, 2, 3 on the stack, restoring 2 drops 2 and 3 and gives -2.
  const removed = graphicsStack.splice(index)
  return { kind: 'restore', relative: -removed.length }
}

const transform =
  (read: (record: EmfPlusRecord) => Matrix): EmfPlusDecoder =>
  (record) => ({
    kind: 'modify-world-transform',
    matrix: read(record),
    mode: record.flags & OWN_FLAG ? 3 : 2,
  })

const INCH_UNIT = 4

const states: Readonly<Record<number, EmfPlusDecoder>> = {
  0x4001({ flags, data }, state) {
    data.require(0, 16)
    // A resolution of zero would make later inch scales zero, so 96 takes its place.
    state.dpiX = data.u32(8) || 96
    state.dpiY = data.u32(12) || 96
    state.isDual = (flags & 1) !== 0
    return { kind: 'noop', reason: 'EMF+ header' }
  },
  0x4003: () => ({ kind: 'noop', reason: 'EMF+ private comment' }),
  0x4008: parseEmfPlusObject,
  0x401d: ({ data }) => ({ kind: 'set-brush-origin', point: data.point(0) }),
  0x4021: ({ flags }) => ({ kind: 'set-image-smoothing', mode: flags & 255 }),
  0x4023: ({ flags }) => ({ kind: 'set-compositing-mode', mode: flags & 255 }),
  0x4038: readEmfPlusImageEffect,
  0x4025({ data }, state) {
    state.graphicsStack.push({ id: data.u32(0), kind: 'save' })
    return { kind: 'save' }
  },
  0x4026: ({ data }, state) =>
    restoreEmfPlusStackEntry(state, data.u32(0), 'save') ?? {
      kind: 'noop',
      reason: 'Missing EMF+ saved graphics state',
    },
  0x4027({ data }, state) {
    const destination = readEmfPlusRect(data, 0, false)
    const source = readEmfPlusRect(data, 16, false)
    const id = data.u32(32)
    const width = source.right - source.left
    const height = source.bottom - source.top
    // Refused before the push, so that the stack gains no entry without a save command, and the
    // divisions below have no zero divisor.
    if (width === 0 || height === 0) return undefined
    state.graphicsStack.push({ id, kind: 'container' })
    // Maps the source rectangle onto the destination. Source x from 20 to 120 and destination x
    // from 10 to 60 give m11 = 0.5 and dx = 10 - 20 * 0.5 = 0, so 20 lands on 10 and 120 on 60.
    const m11 = (destination.right - destination.left) / width
    const m22 = (destination.bottom - destination.top) / height
    const matrix: Matrix = {
      m11,
      m12: 0,
      m21: 0,
      m22,
      dx: destination.left - source.left * m11,
      dy: destination.top - source.top * m22,
    }
    // The save comes first, so the restore that ends the container also takes the matrix back.
    return { kind: 'group', commands: [{ kind: 'save' }, { kind: 'modify-world-transform', matrix, mode: 3 }] }
  },
  0x4028({ data }, state) {
    state.graphicsStack.push({ id: data.u32(0), kind: 'container' })
    return { kind: 'save' }
  },
  0x4029: ({ data }, state) => restoreEmfPlusStackEntry(state, data.u32(0), 'container'),
  0x402a: ({ data }) => ({ kind: 'set-world-transform', matrix: data.matrix(0) }),
  0x402b: () => ({ kind: 'set-world-transform', matrix: IDENTITY_MATRIX }),
  0x402c: transform(({ data }) => data.matrix(0)),
  0x402d: transform(({ data }) => ({ ...IDENTITY_MATRIX, dx: data.f32(0), dy: data.f32(4) })),
  0x402e: transform(({ data }) => ({ ...IDENTITY_MATRIX, m11: data.f32(0), m22: data.f32(4) })),
  0x402f: transform(({ data }) => {
    // The record holds degrees; 90 gives an m12 of 1 and an m21 of -1.
    const angle = (data.f32(0) * Math.PI) / 180
    const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
    return { m11: cos, m12: sin, m21: -sin, m22: cos, dx: 0, dy: 0 }
  }),
  0x4030({ flags, data }, state) {
    // Data too short for a number counts as a scale of 0 and ends in the noop below.
    const scale = data.length < 4 ? 0 : data.f32(0)
    if (!Number.isFinite(scale) || scale <= 0) return { kind: 'noop', reason: 'Invalid EMF+ page transform' }
    // For inches the resolution multiplies the scale: 96 dots and a scale of 2 give 192.
    const isInches = (flags & 255) === INCH_UNIT
    return {
      kind: 'set-page-transform',
      scale: isInches ? { width: state.dpiX * scale, height: state.dpiY * scale } : { width: 1, height: 1 },
    }
  },
  0x4031: () => ({ kind: 'reset-clip' }),
  0x4032(record) {
    const mode = combineMode(record.flags)
    return mode === undefined ? undefined : { kind: 'select-clip-region', rects: [readRect(record, 0)], mode }
  },
  // One flags word carries both the path's number, in its low byte, and the mode, in the bits
  // above it.
  0x4033({ flags }, state) {
    const mode = combineMode(flags)
    const path = objectOf(state, flags, 'path')?.path
    if (mode === undefined || !path) return undefined
    return { kind: 'select-clip-vector-path', path, mode }
  },
  0x4034({ flags }, state) {
    const mode = combineMode(flags)
    if (!mode) return undefined
    const shape = objectOf(state, flags, 'region')?.shape
    if (!shape) return { kind: 'noop', reason: 'Missing EMF+ clip region' }
    if (shape.kind === 'path') return { kind: 'select-clip-vector-path', path: shape.path, mode }
    if (shape.kind !== 'infinite') {
      // An empty region is passed on as no rectangles, so that its mode still takes effect.
      return { kind: 'select-clip-region', rects: shape.kind === 'rects' ? shape.rects : [], mode }
    }
    return mode === 5 ? { kind: 'reset-clip' } : { kind: 'noop', reason: 'Intersect infinite EMF+ clip' }
  },
  0x4035: ({ data }) => ({ kind: 'offset-clip', point: { x: data.f32(0), y: data.f32(4) } }),
  0x4039({ data }, state) {
    data.require(0, 36)
    state.tsGraphicsUnsupported = true
    return { kind: 'noop', reason: 'Unsupported EMF+ terminal graphics' }
  },
  0x403a(record, state) {
    // Set before the check, so a clip record that then gives undefined still leaves its mark on
    // the state.
    state.tsGraphicsUnsupported = true
    return hasSoundTsClip(record) ? { kind: 'noop', reason: 'Unsupported EMF+ terminal clip' } : undefined
  },
}

/**
 * The low 15 flag bits count the rectangles and the top bit tells that their numbers are packed.
 * Unpacked rectangles take 8 bytes each, so 3 need exactly 24. Packed numbers vary in length and
 * have to be walked one by one, four to a rectangle, until they end exactly where the data does.
 */
function hasSoundTsClip({ flags, data }: EmfPlusRecord): boolean {
  const count = flags & 0x7fff
  if (!(flags & 0x8000)) return data.length === 8 * count
  let offset = 0
  for (let index = 0; index < count * 4; index++) {
    const read = readTsClipInteger(data, offset, data.length)
    if (!read) return false
    offset += read.bytesRead
  }
  return offset === data.length
}

/** Settings of the drawing system that a canvas doesn't have. */
const IGNORED = [0x4002, 0x4004, 0x4005, 0x4006, 0x4007, 0x401e, 0x401f, 0x4020, 0x4022, 0x4024]
const GET_DEVICE_CONTEXT = 0x4004

/**
 * The parts share no type number, so the order of the spreads doesn't matter. Ignored types get a
 * noop of their own, which sets them apart from unknown types, for which the dispatcher gives
 * undefined.
 */
const DECODERS: Readonly<Record<number, EmfPlusDecoder>> = {
  ...figures,
  ...images,
  ...texts,
  ...states,
  ...Object.fromEntries(
    IGNORED.map((type) => [
      type,
      (): MetafileCommand => ({ kind: 'noop', reason: `EMF+ state record 0x${type.toString(16)}` }),
    ]),
  ),
}

/** The commands of one record; nothing when it can't be understood. */
export function dispatchEmfPlusRecord(
  record: EmfPlusRecord,
  state: EmfPlusParseState,
): readonly MetafileCommand[] | undefined {
  // Written anew for each record, so the next one of another type clears it.
  state.sharesDeviceContext = record.type === GET_DEVICE_CONTEXT
  const answer = DECODERS[record.type]?.(record, state)
  // A single command has a kind and a list doesn't, so both forms come out as a list.
  return answer && ('kind' in answer ? [answer] : answer)
}
