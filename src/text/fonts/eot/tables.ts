/*
 * Unpacks three tables whose numbers were stored as differences: control values against the value
 * before, pixel widths and heights against a prediction scaled from other numbers. The two metrics
 * functions take their corrections from a bit reader that draws bytes from the same FontReader as
 * the header fields. Those fields therefore have to be read before the first correction is asked
 * for.
 */
import { viewOf } from '../sfnt'
import { FontReader, FontWriter } from './reader'

/** Control values, packed as steps from one to the next. */
export function unpackControlValues(packed: Uint8Array): Uint8Array {
  const reader = new FontReader(packed)
  const count = reader.u16()
  if (count > reader.left) throw new RangeError('The control values are cut off.')
  const table = new Uint8Array(2 * count)
  const view = viewOf(table)
  let value = 0
  for (let index = 0; index < count; index += 1) {
    // A step is one byte for 0 to 237, else a code with one or two bytes more: 248, 5 adds 238 + 5
    // = 243, and 241, 24 subtracts 2 * 238 + 24 = 500.
    const first = reader.u8()
    if (first < 238) value += first
    else if (first === 238) value += reader.s16()
    else if (first < 248) value -= 238 * (first - 239) + reader.u8()
    else value += 238 * (first - 247) + reader.u8()
    // `value` may leave the 16-bit range. Storing keeps the low 16 bits, so -33018 becomes 32518,
    // and later steps still add up.
    view.setInt16(2 * index, value)
  }
  return table
}

/** Small corrections: as many 1 bits as their amount, a 0, then the sign. Bits come lowest first. */
function correctionsOf(reader: FontReader): () => number {
  let byte = 0
  let bits = 0
  const bit = () => {
    if (bits === 0) {
      byte = reader.u8()
      bits = 8
    }
    const next = byte & 1
    byte >>= 1
    bits -= 1
    return next
  }
  return () => {
    let amount = 0
    while (bit()) amount += 1
    // Bits 1, 1, 0, 1 give -2. An amount of 0 has no sign bit, so none may be read for it.
    return amount > 0 && bit() ? -amount : amount
  }
}

export interface DeviceMetricsContext {
  readonly glyphs: number
  readonly unitsPerEm: number
  readonly hmtx: Uint8Array
  /** How many glyphs have an advance width of their own; the last one holds for the rest. */
  readonly advances: number
}

/** `hdmx`: the widths of all glyphs at some pixel sizes. */
export function unpackDeviceMetrics(packed: Uint8Array, context: DeviceMetricsContext, limit: number): Uint8Array {
  const { glyphs, unitsPerEm, hmtx, advances } = context
  const reader = new FontReader(packed)
  const writer = new FontWriter(limit)
  const version = reader.u16()
  const records = reader.u16()
  const recordSize = reader.u32()
  if (version !== 0) throw new RangeError('Unknown version of the device metrics.')
  // The record size is rounded up to a multiple of 4: 2 glyphs give 4, 3 glyphs give 8.
  if (recordSize !== ((glyphs + 2 + 3) & ~3)) throw new RangeError('The device metrics do not fit the glyphs.')
  if (unitsPerEm === 0 || advances === 0) throw new RangeError('The font has no widths.')
  const heads = Array.from({ length: records }, () => reader.bytes(2))
  if (records * glyphs > 8 * reader.left) throw new RangeError('The device metrics are cut off.')
  writer.u16(version)
  writer.u16(records)
  writer.u32(recordSize)
  const correction = correctionsOf(reader)
  const widths = viewOf(hmtx)
  const half = unitsPerEm >> 1
  for (const head of heads) {
    writer.put(head)
    for (let glyph = 0; glyph < glyphs; glyph += 1) {
      const advance = widths.getUint16(4 * Math.min(glyph, advances - 1))
      // The width is first rounded to 1/64 pixel, then to whole pixels: size 10, an advance of 500
      // and 1000 units give 320, then 5.
      const scaled = Math.floor((64 * head[0]! * advance + half) / unitsPerEm)
      writer.u8(((scaled + 32) >> 6) + correction())
    }
    for (let pad = glyphs + 2; pad < recordSize; pad += 1) writer.u8(0)
  }
  return writer.done()
}

/** `VDMX`: greatest and least heights at each pixel size. */
export function unpackVerticalMetrics(packed: Uint8Array, limit: number): Uint8Array {
  const reader = new FontReader(packed)
  const writer = new FontWriter(limit)
  const version = reader.u16()
  // A mark of 0xffff gives back version 0, and 0xfffe version 1.
  if (version > 1) {
    // This mark means that the table was left as it is.
    writer.u16(0xffff - version)
    writer.put(reader.bytes(reader.left))
    return writer.done()
  }
  const groups = reader.u16()
  const ratios = reader.u16()
  writer.u16(version)
  writer.u16(groups)
  writer.u16(ratios)
  writer.put(reader.bytes(6 * ratios))
  for (let group = 0; group < groups; group += 1) {
    const records = reader.u16()
    const up = reader.u16()
    const down = reader.u16()
    if (3 * records > 8 * reader.left) throw new RangeError('The vertical metrics are cut off.')
    // A fresh bit reader for each group drops the unused bits, so the next group begins on a whole
    // byte.
    const correction = correctionsOf(reader)
    const rows: [height: number, top: number, bottom: number][] = []
    let height = 7
    for (let record = 0; record < records; record += 1) {
      height += 1 + correction()
      const top = ((height * up + 1024) >> 11) + correction()
      // The bits hold the corrections as height, top, bottom, so this one must be read last. With
      // `down` at 507 and height 8 the scaled depth is 2, and a correction of -1 gives -3.
      rows.push([height, top, correction() - ((height * down + 1024) >> 11)])
    }
    writer.u16(records)
    writer.u8(rows[0]?.[0] ?? 0)
    writer.u8(rows.at(-1)?.[0] ?? 0)
    for (const row of rows) for (const value of row) writer.u16(value)
  }
  return writer.done()
}
