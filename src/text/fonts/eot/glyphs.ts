/*
 * Rebuilds the outline table of a font from three packed streams that are read in step. For a
 * simple glyph the main stream gives contours, point flags and steps, then two counts that say how
 * many pushed values and how many program bytes to take from the other streams. No offsets lead to
 * a glyph, so a read that is left out or moved shifts all that follows. One writer collects the
 * result under a size limit, and the offsets noted on the way tell where each glyph begins.
 */
import { FontReader, FontWriter } from './reader'

/** The parts of a compressed font that its glyphs are made of. */
export interface PackedGlyphs {
  readonly glyf: Uint8Array
  /** Values that the glyphs' programs push first, for all glyphs in order. */
  readonly pushes: Uint8Array
  /** The rest of the programs. */
  readonly code: Uint8Array
}

export interface RebuiltGlyphs {
  readonly glyf: Uint8Array
  /** Where each glyph begins, and the end of the last. */
  readonly offsets: readonly number[]
  readonly longestProgram: number
}

const COMPOSITE = { wordArguments: 1, scale: 8, more: 0x20, twoScales: 0x40, matrix: 0x80, program: 0x100 } as const
const FLAG = { onCurve: 1, byteX: 2, byteY: 4, repeat: 8, sameOrPositiveX: 0x10, sameOrPositiveY: 0x20 } as const

export function rebuildGlyphs(packed: PackedGlyphs, count: number, limit: number): RebuiltGlyphs {
  const glyphs = new FontReader(packed.glyf)
  const pushes = new FontReader(packed.pushes)
  const code = new FontReader(packed.code)
  const writer = new FontWriter(limit)
  const offsets: number[] = []
  let longestProgram = 0

  // Both counts come from the glyph stream, the one for pushes first. Callers must have read
  // everything that stands before these counts, and have written all that precedes the program in
  // the output.
  const program = () => {
    const values = readPushes(pushes, glyphs.packedUnsigned())
    const rest = code.bytes(glyphs.packedUnsigned())
    const bytes = [...pushInstructions(values)]
    const length = bytes.length + rest.length
    if (length > 0xffff) throw new RangeError('A glyph program is too long.')
    longestProgram = Math.max(longestProgram, length)
    writer.u16(length)
    writer.put(bytes)
    writer.put(rest)
  }

  for (let glyph = 0; glyph < count; glyph += 1) {
    // Noted before anything is written, so a glyph with 0 contours shares its offset with the next
    // one and takes no space.
    offsets.push(writer.length)
    // A count of 0x7fff announces that the real count and a ready box of 8 bytes follow. Arguments
    // are evaluated left to right, so the call below reads the count before the box.
    const contours = glyphs.s16()
    if (contours < 0) {
      writer.u16(0xffff)
      writer.put(glyphs.bytes(8))
      if (copyComponents(glyphs, writer)) program()
    } else if (contours === 0x7fff) writeOutline(glyphs, writer, glyphs.s16(), program, glyphs.bytes(8))
    else if (contours > 0) writeOutline(glyphs, writer, contours, program)
    // Offsets may be stored as halves, which needs each glyph to begin at an even byte.
    if (writer.length % 2 === 1) writer.u8(0)
  }
  offsets.push(writer.length)
  return { glyf: writer.done(), offsets, longestProgram }
}

/** Copies the parts of a composite glyph and tells whether a program follows. */
function copyComponents(glyphs: FontReader, writer: FontWriter): boolean {
  for (;;) {
    const flags = glyphs.u16()
    writer.u16(flags)
    // The largest kind of scale wins when several bits are set. Flags of 0x21 mean 2 bytes of
    // glyph number, 4 of arguments, no scale, and another part to follow.
    const scales = flags & COMPOSITE.matrix ? 8 : flags & COMPOSITE.twoScales ? 4 : flags & COMPOSITE.scale ? 2 : 0
    writer.put(glyphs.bytes(2 + (flags & COMPOSITE.wordArguments ? 4 : 2) + scales))
    if (!(flags & COMPOSITE.more)) return (flags & COMPOSITE.program) !== 0
  }
}

function writeOutline(
  glyphs: FontReader,
  writer: FontWriter,
  contours: number,
  program: () => void,
  givenBox?: Uint8Array,
): void {
  if (contours < 1 || contours > glyphs.left) throw new RangeError('A glyph has too many contours.')
  const ends: number[] = []
  // Starting at 1 makes the first number an end index and later ones point counts: 2 and then 4
  // give the ends 2 and 6.
  let points = 1
  for (let contour = 0; contour < contours; contour += 1) {
    points += glyphs.packedUnsigned()
    if (points > 0xffff) throw new RangeError('A glyph has too many points.')
    ends.push(points - 1)
  }
  const flags = glyphs.bytes(points)
  const steps = readSteps(glyphs, flags)
  writer.u16(contours)
  if (givenBox) writer.put(givenBox)
  else for (const edge of boxOf(steps)) writer.u16(edge)
  for (const end of ends) writer.u16(end)
  program()
  writePoints(writer, flags, steps)
}

/** The steps from point to point: x and y in turn. */
function readSteps(glyphs: FontReader, flags: Uint8Array): Int32Array {
  const steps = new Int32Array(2 * flags.length)
  for (let point = 0; point < flags.length; point += 1) {
    // The low 7 bits choose how many bytes follow and how they split into x and y; the top bit
    // marks a point off the curve. Kind 45 with the byte 0x23 gives x = 1 + 16 + 2 = 19 and y = 1
    // + 32 + 3 = 36, and as its second lowest bit is clear, y becomes -36.
    const kind = flags[point]! & 0x7f
    let x = 0
    let y = 0
    if (kind < 20) {
      const length = 256 * ((kind % 10) >> 1) + glyphs.u8()
      const step = kind & 1 ? length : -length
      if (kind < 10) y = step
      else x = step
    } else {
      if (kind < 84) {
        const byte = glyphs.u8()
        x = 1 + 16 * ((kind - 20) >> 4) + (byte >> 4)
        y = 1 + 16 * (((kind - 20) >> 2) & 3) + (byte & 15)
      } else if (kind < 120) {
        x = 1 + 256 * Math.floor((kind - 84) / 12) + glyphs.u8()
        y = 1 + 256 * (((kind - 84) >> 2) % 3) + glyphs.u8()
      } else if (kind < 124) {
        const [first, middle, last] = [glyphs.u8(), glyphs.u8(), glyphs.u8()]
        x = 16 * first + (middle >> 4)
        y = 256 * (middle & 15) + last
      } else {
        x = glyphs.u16()
        y = glyphs.u16()
      }
      if (!(kind & 1)) x = -x
      if (!(kind & 2)) y = -y
    }
    steps[2 * point] = x
    steps[2 * point + 1] = y
  }
  return steps
}

/** Least x and y, greatest x and y of all points. */
function boxOf(steps: Int32Array): [number, number, number, number] {
  let [x, y] = [steps[0]!, steps[1]!]
  let [left, bottom, right, top] = [x, y, x, y]
  for (let at = 2; at < steps.length; at += 2) {
    x += steps[at]!
    y += steps[at + 1]!
    if (x < left) left = x
    else if (x > right) right = x
    if (y < bottom) bottom = y
    else if (y > top) top = y
  }
  return [left, bottom, right, top]
}

function writePoints(writer: FontWriter, packedFlags: Uint8Array, steps: Int32Array): void {
  const count = packedFlags.length
  const flagOf = (point: number) =>
    (packedFlags[point]! & 0x80 ? 0 : FLAG.onCurve) |
    stepFlags(steps[2 * point]!, FLAG.byteX, FLAG.sameOrPositiveX) |
    stepFlags(steps[2 * point + 1]!, FLAG.byteY, FLAG.sameOrPositiveY)
  for (let point = 0; point < count;) {
    const flag = flagOf(point)
    let end = point + 1
    // The longest run is 256 equal flags: the first one, and a repeat count of 255 that just fits
    // in a byte.
    while (end < count && end - point < 256 && flagOf(end) === flag) end += 1
    // A repeat takes two bytes: it pays for three points and more.
    if (end - point > 2) {
      writer.u8(flag | FLAG.repeat)
      writer.u8(end - point - 1)
    } else for (let same = point; same < end; same += 1) writer.u8(flag)
    point = end
  }
  for (const axis of [0, 1]) {
    for (let at = axis; at < steps.length; at += 2) {
      const step = steps[at]!
      // A step of 0 needs no bytes because the flag tells it. A single byte holds the size alone,
      // as the sign is in the flag too.
      if (step === 0) continue
      if (step > -256 && step < 256) writer.u8(Math.abs(step))
      else writer.u16(step)
    }
  }
}

function stepFlags(step: number, byte: number, sameOrPositive: number): number {
  if (step === 0) return sameOrPositive
  if (step <= -256 || step >= 256) return 0
  return step > 0 ? byte | sameOrPositive : byte
}

/** The next values of the common list, where two codes stand for patterns of earlier ones. */
function readPushes(pushes: FontReader, count: number): number[] {
  const values: number[] = []
  while (values.length < count) {
    const first = pushes.u8()
    if (first !== 251 && first !== 252) {
      values.push(readPush(pushes, first))
      continue
    }
    // After 5, 9 the code 251 with a 3 adds 5, 3, 5, and 252 with 3 and 4 adds 5, 3, 5, 4, 5.
    const earlier = values.at(-2)
    if (earlier === undefined) throw new RangeError('A glyph program repeats a value that it lacks.')
    values.push(earlier, readPush(pushes, pushes.u8()), earlier)
    if (first === 252) values.push(readPush(pushes, pushes.u8()), earlier)
  }
  if (values.length > count) throw new RangeError('A glyph program pushes too many values.')
  return values
}

function readPush(pushes: FontReader, first: number): number {
  if (first < 250) return first
  if (first === 253) return pushes.s16()
  if (first === 254) return 500 + pushes.u8()
  if (first === 255) return 250 + pushes.u8()
  // Code 250 negates what follows: 250, 255, 50 gives -300. Codes 251 and 252 are no values, so
  // here they count as a malformed 250; 253 has a sign of its own and is refused after 250.
  const second = first === 250 ? pushes.u8() : 250
  if (second >= 250 && second <= 253) throw new RangeError('A pushed value of a glyph program is malformed.')
  return -readPush(pushes, second)
}

/** Instructions that push the values: neighbours of one size together, at most 255. */
function* pushInstructions(values: readonly number[]): Generator<number> {
  for (let start = 0; start < values.length;) {
    const isByte = (value: number | undefined) => value !== undefined && value >= 0 && value < 256
    const bytes = isByte(values[start])
    let end = start + 1
    while (end < values.length && end - start < 255 && isByte(values[end]) === bytes) end += 1
    const count = end - start
    // Up to 8 values, the count sits in the instruction itself: 7 and 300 become b0 07 and b8 01
    // 2c. Longer runs spend a byte on it.
    if (count <= 8) yield (bytes ? 0xb0 : 0xb8) + count - 1
    else {
      yield bytes ? 0x40 : 0x41
      yield count
    }
    for (const value of values.slice(start, end)) {
      if (!bytes) yield (value >> 8) & 0xff
      yield value & 0xff
    }
    start = end
  }
}
