/*
 * Reads numbers, points, rectangles and text from a bounded stretch of bytes. Offsets count from
 * the reader's own start, and each read is checked against its length before the bytes are
 * touched. Child readers and slices share the same bytes; a child keeps its absolute start, so its
 * errors still point into the whole input.
 */
import type { Matrix, Point, Rect, Size } from './geometry'
import { MetafileParseError } from './parse-error'

/** The bytes of a buffer or of any view of one, without a copy. */
export function toUint8Array(input: ArrayBufferLike | ArrayBufferView): Uint8Array {
  if (input instanceof Uint8Array) return input
  // Offset and length are passed on, or a view of part of a buffer would expose all of it.
  if (ArrayBuffer.isView(input)) return new Uint8Array(input.buffer, input.byteOffset, input.byteLength)
  return new Uint8Array(input)
}

/** Reads little-endian fields of a part of the input and never beyond it. Errors name the place in the whole input. */
export class BinaryReader {
  readonly view: DataView

  constructor(
    readonly bytes: Uint8Array,
    readonly start = 0,
    readonly length = bytes.length - start,
  ) {
    // Negative, fractional and NaN values fail here, as does a start beyond the input, whose
    // default length is negative. An empty range at the very end is allowed.
    if (!isCount(start) || !isCount(length) || start + length > bytes.length) {
      throw new MetafileParseError('Reader range is outside input', start)
    }
    // The bytes may themselves be a view into a larger buffer, so their own offset is added.
    this.view = new DataView(bytes.buffer, bytes.byteOffset + start, length)
  }

  get end(): number {
    return this.start + this.length
  }

  contains(offset: number, count: number): boolean {
    return isCount(offset) && isCount(count) && offset + count <= this.length
  }

  /**
   * Turns a read past the end into a parse error at the absolute place: offset 8 in a reader that
   * starts at 100 is reported as 108.
   */
  require(offset: number, count: number): void {
    if (!this.contains(offset, count)) {
      throw new MetafileParseError(
        `Need ${count} bytes but record is truncated`,
        this.start + offset,
        'truncated-record',
      )
    }
  }

  u8(offset: number): number {
    this.require(offset, 1)
    return this.view.getUint8(offset)
  }

  i8(offset: number): number {
    this.require(offset, 1)
    return this.view.getInt8(offset)
  }

  u16(offset: number): number {
    this.require(offset, 2)
    return this.view.getUint16(offset, true)
  }

  i16(offset: number): number {
    this.require(offset, 2)
    return this.view.getInt16(offset, true)
  }

  u32(offset: number): number {
    this.require(offset, 4)
    return this.view.getUint32(offset, true)
  }

  i32(offset: number): number {
    this.require(offset, 4)
    return this.view.getInt32(offset, true)
  }

  f32(offset: number): number {
    this.require(offset, 4)
    return this.view.getFloat32(offset, true)
  }

  /** Shares the input's memory. */
  slice(offset: number, count: number): Uint8Array {
    this.require(offset, count)
    return this.bytes.subarray(this.start + offset, this.start + offset + count)
  }

  /**
   * The range must fit in this reader, not merely in the input, so a nested record can't reach
   * past its parent.
   */
  child(offset: number, count: number): BinaryReader {
    this.require(offset, count)
    return new BinaryReader(this.bytes, this.start + offset, count)
  }

  /**
   * The count is in bytes. All of them must be present, but an odd last one isn't decoded: 7 bytes
   * give three code units.
   */
  utf16le(offset: number, count: number): string {
    this.require(offset, count)
    return withoutTrailingZeros(utf16.decode(this.slice(offset, count & ~1)))
  }

  point(offset: number): Point {
    this.require(offset, 8)
    return { x: this.view.getInt32(offset, true), y: this.view.getInt32(offset + 4, true) }
  }

  /** Two 16-bit values. */
  shortPoint(offset: number): Point {
    this.require(offset, 4)
    return { x: this.view.getInt16(offset, true), y: this.view.getInt16(offset + 2, true) }
  }

  /**
   * Both values are signed and passed on as stored, so they can be negative.
   */
  size(offset: number): Size {
    const { x, y } = this.point(offset)
    return { width: x, height: y }
  }

  /**
   * The corners aren't sorted; right may be less than left.
   */
  rect(offset: number): Rect {
    this.require(offset, 16)
    const { x: left, y: top } = this.point(offset)
    const { x: right, y: bottom } = this.point(offset + 8)
    return { left, top, right, bottom }
  }

  matrix(offset: number): Matrix {
    // Checking all 24 bytes first makes an error name the matrix's start, not the first field that
    // is cut off.
    this.require(offset, 24)
    return {
      m11: this.f32(offset),
      m12: this.f32(offset + 4),
      m21: this.f32(offset + 8),
      m22: this.f32(offset + 12),
      dx: this.f32(offset + 16),
      dy: this.f32(offset + 20),
    }
  }
}

const utf16 = new TextDecoder('utf-16le')

const isCount = (value: number): boolean => Number.isSafeInteger(value) && value >= 0

/**
 * Zeros inside the text stay; only those at its end go.
 */
function withoutTrailingZeros(text: string): string {
  let end = text.length
  while (end > 0 && text.charCodeAt(end - 1) === 0) end--
  return text.slice(0, end)
}

/** 8-bit text in an encoding that the caller names. */
export function decodeMetafileText(bytes: Uint8Array, label = 'windows-1252'): string {
  let decoder: TextDecoder
  try {
    decoder = new TextDecoder(label)
  } catch {
    // TextDecoder throws on a label it doesn't know; such text is read as windows-1252 instead.
    decoder = new TextDecoder('windows-1252')
  }
  return withoutTrailingZeros(decoder.decode(bytes))
}
