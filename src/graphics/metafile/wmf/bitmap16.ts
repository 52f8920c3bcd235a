/*
 * Turns a bitmap with a header of 10 bytes into one with a header of 40, little-endian, followed
 * by a grey table for up to 8 bits per pixel and the rows. Rows are copied in their order, from a
 * width padded to two bytes to one padded to four.
 */
import type { BinaryReader } from '../binary-reader'
import { MetafileParseError } from '../parse-error'

/** Makes a bitmap of an old device readable like any other. Its colours are shades of grey: it has no table. */
export function bitmap16ToDib(reader: BinaryReader, offset: number): Uint8Array {
  reader.require(offset, 10)
  const width = reader.i16(offset + 2)
  const height = reader.i16(offset + 4)
  const bits = reader.u8(offset + 9)
  const isSound = width > 0 && height > 0 && reader.u8(offset + 8) === 1 && [1, 4, 8, 16, 24, 32].includes(bits)
  if (!isSound) {
    throw new MetafileParseError('Unsupported Bitmap16 dimensions or pixel format', reader.start + offset)
  }
  // A declared row length that's too small is raised to what the pixels need: 10 pixels of 1 bit
  // take 2 bytes here and 4 in the result.
  const rowBytes = Math.max(reader.i16(offset + 6), 2 * Math.floor((width * bits + 15) / 16))
  const rows = reader.slice(offset + 10, rowBytes * height)

  const stride = 4 * Math.floor((width * bits + 31) / 32)
  const colors = bits <= 8 ? 2 ** bits : 0
  const dib = new Uint8Array(40 + colors * 4 + stride * height)
  const view = new DataView(dib.buffer)
  view.setUint32(0, 40, true)
  view.setInt32(4, width, true)
  view.setInt32(8, height, true)
  view.setUint16(12, 1, true)
  view.setUint16(14, bits, true)
  view.setUint32(20, stride * height, true)
  view.setUint32(32, colors, true)
  view.setUint32(36, colors, true)
  for (let index = 0; index < colors; index++) {
    // With 2 bits the formula would give 0, 85, 170 and 255; the fourth byte of an entry stays 0.
    dib.fill(Math.round((index / (colors - 1)) * 255), 40 + index * 4, 43 + index * 4)
  }
  for (let row = 0; row < height; row++) {
    const line = rows.subarray(row * rowBytes, row * rowBytes + Math.min(rowBytes, stride))
    dib.set(line, 40 + colors * 4 + row * stride)
  }
  return dib
}
