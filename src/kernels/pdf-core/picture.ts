/*
 * Stores a PNG or JPEG as an image stream of a PDF and reports its size and orientation. A JPEG
 * goes in whole once its headers have told size and colours. A PNG whose rows a PDF reader can
 * restore itself keeps its packed data; otherwise the pixels are unpacked into colours and a
 * separate opacity mask, and both are packed again. The pixels are never turned: the orientation
 * is reported, and `uprightMatrix` holds the matrix for each.
 */
import { unzlibSync } from 'fflate'
import { KernelFailure } from '@/kernels/frame'
import { joinChunks } from '@/ooxml'
import type { PdfFile } from './file'
import { deflate, nearest } from './filters'
import { PdfDict, PdfName, type PdfRef, PdfStream, type PdfValue } from './objects'

/** A picture within a file. */
export interface EmbeddedPicture {
  readonly ref: PdfRef
  /** Pixels as stored. */
  readonly width: number
  readonly height: number
  /** How a camera held the picture, from 1 (upright) to 8. */
  readonly orientation: number
}

/**
 * Unpacking takes four bytes for each pixel in its results, so 480,000,000 bytes at this limit.
 */
const mostPixels = 120_000_000
const damaged = () => new KernelFailure('InvalidArgument', 'The picture is damaged, or is neither PNG nor JPEG.')

/** Puts a PNG or JPEG picture into a file, without unpacking it where the file can hold it as it is. */
export function addPicture(file: PdfFile, bytes: Uint8Array): EmbeddedPicture {
  if (bytes[0] === 0xff && bytes[1] === 0xd8) return addJpeg(file, bytes)
  if (bytes[0] === 0x89 && bytes[1] === 0x50) return addPng(file, bytes)
  throw damaged()
}

/**
 * `PdfDict.of` leaves out undefined entries, so a picture without a mask can pass `SMask` as
 * undefined.
 */
const imageDict = (width: number, height: number, entries: Readonly<Record<string, PdfValue | undefined>>): PdfDict =>
  PdfDict.of({ Type: PdfName.of('XObject'), Subtype: PdfName.of('Image'), Width: width, Height: height, ...entries })

function checkSize(width: number, height: number): void {
  if (!width || !height) throw damaged()
  if (width * height > mostPixels) {
    throw new KernelFailure('LimitExceeded', `The picture has ${width * height} pixels; ${mostPixels} are possible.`)
  }
}

/**
 * Walks the segments and returns at the first frame header, so orientation and inversion count
 * only from segments that stand before it.
 */
function addJpeg(file: PdfFile, bytes: Uint8Array): EmbeddedPicture {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  let orientation = 1
  let isInverted = false
  for (let at = 2; at + 10 < bytes.length;) {
    if (bytes[at] !== 0xff) {
      at++
      continue
    }
    const marker = bytes[at + 1]!
    // A repeated 0xff is filler, so a single step lets the second one begin the marker. The other
    // markers here have no length field.
    if (marker === 0xff || marker === 0 || (marker >= 0xd0 && marker <= 0xd9)) {
      at += marker === 0xff ? 1 : 2
      continue
    }
    // The length counts its own two bytes but not the marker: 16 at offset 2 leads on to 2 + 2 +
    // 16 = 20.
    const length = view.getUint16(at + 2)
    const isFrame = marker >= 0xc0 && marker <= 0xcf && marker !== 0xc4 && marker !== 0xc8 && marker !== 0xcc
    if (isFrame) {
      const [height, width, components] = [view.getUint16(at + 5), view.getUint16(at + 7), bytes[at + 9]!]
      checkSize(width, height)
      // With four components and the 0xee mark the inks are stored inverted; `Decode` pairs from 1
      // to 0 turn them back.
      const dict = imageDict(width, height, {
        BitsPerComponent: bytes[at + 4]!,
        ColorSpace: PdfName.of(components === 1 ? 'DeviceGray' : components === 4 ? 'DeviceCMYK' : 'DeviceRGB'),
        Filter: PdfName.of('DCTDecode'),
        ...(components === 4 && isInverted && { Decode: [1, 0, 1, 0, 1, 0, 1, 0] }),
      })
      return { ref: file.add(new PdfStream(dict, bytes)), width, height, orientation }
    }
    if (marker === 0xee && bytes[at + 4] === 0x41) isInverted = true // written by the maker of the format's extension
    // The 0x45 tells Exif data from other uses of this marker. Offsets within it count from after
    // "Exif" and two zero bytes, hence `at + 10`.
    if (marker === 0xe1 && bytes[at + 4] === 0x45) orientation = readOrientation(view, at + 10, at + 2 + length)
    at += 2 + length
  }
  throw damaged()
}

/**
 * Offsets count from `start`, in little-endian order where it begins with 0x4949. Without an
 * orientation from 1 to 8 the answer is 1.
 */
function readOrientation(view: DataView, start: number, end: number): number {
  const isLittle = view.getUint16(start) === 0x4949
  const directory = start + view.getUint32(start + 4, isLittle)
  if (directory + 2 > end) return 1
  const count = view.getUint16(directory, isLittle)
  // An entry has 12 bytes, with its tag at 0 and its value at 8. The bound by `end` holds even
  // where `count` claims more.
  for (let entry = directory + 2, index = 0; index < count && entry + 12 <= end; index++, entry += 12) {
    if (view.getUint16(entry, isLittle) !== 0x0112) continue
    const value = view.getUint16(entry + 8, isLittle)
    return value >= 1 && value <= 8 ? value : 1
  }
  return 1
}

interface PngFile {
  readonly width: number
  readonly height: number
  readonly bits: number
  /** 0 gray, 2 colours, 3 palette, 4 gray with opacity, 6 colours with opacity. */
  readonly kind: number
  readonly isInterlaced: boolean
  readonly palette: Uint8Array
  readonly transparency: Uint8Array | undefined
  readonly data: Uint8Array
}

/**
 * Samples in each pixel. A kind that is missing here, such as 1 or 5, is refused by `readPng`.
 */
const samplesOf: Readonly<Record<number, number>> = { 0: 1, 2: 3, 3: 1, 4: 2, 6: 4 }

/**
 * Walks the chunks that follow the eight signature bytes. The IDAT pieces are joined because
 * together they form one zlib stream.
 */
function readPng(bytes: Uint8Array): PngFile {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const data: Uint8Array[] = []
  let palette: Uint8Array = new Uint8Array()
  let transparency: Uint8Array | undefined
  for (let at = 8; at + 8 <= bytes.length;) {
    const length = view.getUint32(at)
    const type = String.fromCharCode(...bytes.subarray(at + 4, at + 8))
    const chunk = bytes.subarray(at + 8, at + 8 + length)
    if (type === 'PLTE') palette = chunk
    else if (type === 'tRNS') transparency = chunk
    else if (type === 'IDAT') data.push(chunk)
    else if (type === 'IEND') break
    at += 12 + length
  }
  const [width, height] = [view.getUint32(16), view.getUint32(20)]
  const [bits, kind] = [bytes[24]!, bytes[25]!]
  if (!data.length || !samplesOf[kind]) throw damaged()
  checkSize(width, height)
  return { width, height, bits, kind, isInterlaced: bytes[28] === 1, palette, transparency, data: joinChunks(data) }
}

function addPng(file: PdfFile, bytes: Uint8Array): EmbeddedPicture {
  const png = readPng(bytes)
  const { width, height, bits, kind, palette, transparency } = png
  const place = { width, height, orientation: 1 }
  // Rows can stay packed only if they aren't interlaced and carry no opacity, which a PDF image
  // keeps in a separate mask.
  if (!png.isInterlaced && !transparency && kind < 4) {
    const colors = kind === 2 ? 3 : 1
    // An Indexed space states its highest index: a palette of 768 bytes gives 768 / 3 - 1 = 255.
    const space: PdfValue =
      kind === 3
        ? [
            PdfName.of('Indexed'),
            PdfName.of('DeviceRGB'),
            palette.length / 3 - 1,
            file.add(new PdfStream(new PdfDict(), palette)),
          ]
        : PdfName.of(kind === 2 ? 'DeviceRGB' : 'DeviceGray')
    // Predictor 15 says that each row begins with a PNG filter byte; the other parameters let the
    // reader work out the row's length.
    const dict = imageDict(width, height, {
      BitsPerComponent: bits,
      ColorSpace: space,
      Filter: PdfName.of('FlateDecode'),
      DecodeParms: PdfDict.of({ Predictor: 15, Colors: colors, BitsPerComponent: bits, Columns: width }),
    })
    return { ref: file.add(new PdfStream(dict, png.data)), ...place }
  }
  const { colors, opacity } = unpackPng(png)
  const mask = opacity.every((value) => value === 255)
    ? undefined
    : file.add(
        new PdfStream(
          imageDict(width, height, {
            BitsPerComponent: 8,
            ColorSpace: PdfName.of('DeviceGray'),
            Filter: PdfName.of('FlateDecode'),
          }),
          deflate(opacity),
        ),
      )
  const dict = imageDict(width, height, {
    BitsPerComponent: 8,
    ColorSpace: PdfName.of('DeviceRGB'),
    Filter: PdfName.of('FlateDecode'),
    SMask: mask,
  })
  return { ref: file.add(new PdfStream(dict, deflate(colors))), ...place }
}

/** Where the pixels of each pass of an interlaced picture stand: first column and row, and the steps between them. */
const passes = [
  [0, 0, 8, 8],
  [4, 0, 8, 8],
  [0, 4, 4, 8],
  [2, 0, 4, 4],
  [0, 2, 2, 4],
  [1, 0, 2, 2],
  [0, 1, 1, 2],
] as const

/** Red, green and blue, and the opacity, each of 8 bits. */
function unpackPng({ width, height, bits, kind, isInterlaced, palette, transparency, data }: PngFile) {
  let packed: Uint8Array
  try {
    packed = unzlibSync(data)
  } catch (error) {
    throw new KernelFailure('InvalidArgument', 'The picture is damaged.', undefined, { cause: error })
  }
  const samples = samplesOf[kind]!
  // Filters look back by a whole pixel, but at least by one byte: 6 for 16-bit colours, 1 for
  // 1-bit gray.
  const pixelBytes = Math.max(1, (samples * bits) >> 3)
  const colors = new Uint8Array(width * height * 3)
  const opacity = new Uint8Array(width * height).fill(255)
  const most = 2 ** bits - 1
  // Without a palette, transparency names one clear colour in 16-bit values, of which gray uses
  // the first. It is compared with raw samples, before they are scaled.
  const clear =
    transparency && kind !== 3
      ? [0, 2, 4].map((at) => (transparency[at]! << 8) | (transparency[at + 1] ?? 0))
      : undefined
  let position = 0
  for (const [left, top, stepX, stepY] of isInterlaced ? passes : ([[0, 0, 1, 1]] as const)) {
    const columns = Math.ceil((width - left) / stepX)
    const rows = Math.ceil((height - top) / stepY)
    // A pass without pixels has no filter bytes either. At width 4 the second pass gets ceil((4 -
    // 4) / 8) = 0 columns.
    if (columns <= 0 || rows <= 0) continue
    const rowBytes = Math.ceil((columns * samples * bits) / 8)
    let above = new Uint8Array(rowBytes)
    for (let row = 0; row < rows; row++) {
      const filter = packed[position]!
      const line = packed.slice(position + 1, position + 1 + rowBytes)
      position += 1 + rowBytes
      unfilter(line, above, filter, pixelBytes)
      // The filters of the next row need this row restored, not as it was packed.
      above = line
      const first = (top + row * stepY) * width + left
      if (bits === 8 && kind === 6) {
        for (let from = 0, to = first; from < line.length; from += 4, to += stepX) {
          colors[to * 3] = line[from]!
          colors[to * 3 + 1] = line[from + 1]!
          colors[to * 3 + 2] = line[from + 2]!
          opacity[to] = line[from + 3]!
        }
        continue
      }
      for (let column = 0; column < columns; column++) {
        // Small samples fill a byte from its high end: with 2 bits and one sample, column 5 starts
        // at bit 10, so byte 1 is shifted by 8 - 2 - 2 = 4.
        const raw = Array.from({ length: samples }, (_, sample) => {
          const at = (column * samples + sample) * bits
          const byte = line[at >> 3] ?? 0
          return bits === 16
            ? (byte << 8) | (line[(at >> 3) + 1] ?? 0)
            : bits === 8
              ? byte
              : (byte >> (8 - bits - (at & 7))) & most
        })
        const to = first + column * stepX
        // Scales a sample to 8 bits: with 4 bits, 5 of 15 becomes 85.
        const level = (value: number) => Math.round((value / most) * 255)
        // Here transparency lists an opacity for each palette index; indexes past its end are
        // opaque.
        if (kind === 3) {
          colors.set(palette.subarray(raw[0]! * 3, raw[0]! * 3 + 3), to * 3)
          opacity[to] = transparency?.[raw[0]!] ?? 255
          continue
        }
        const isGray = kind === 0 || kind === 4
        const [red, green, blue] = (isGray ? [raw[0], raw[0], raw[0]] : raw) as [number, number, number]
        colors.set([level(red), level(green), level(blue)], to * 3)
        if (kind >= 4) opacity[to] = level(raw.at(-1)!)
        else if (clear && red === clear[0] && (isGray || (green === clear[1] && blue === clear[2]))) opacity[to] = 0
      }
    }
  }
  return { colors, opacity }
}

/**
 * Restores a row in place from left to right, so `left` is already restored. Sums wrap as bytes:
 * 200 + 100 gives 44. Filter 0 changes nothing.
 */
function unfilter(line: Uint8Array, above: Uint8Array, filter: number, pixelBytes: number): void {
  for (let index = 0; index < line.length; index++) {
    const left = index >= pixelBytes ? line[index - pixelBytes]! : 0
    const up = above[index]!
    if (filter === 1) line[index]! += left
    else if (filter === 2) line[index]! += up
    else if (filter === 3) line[index]! += (left + up) >> 1
    else if (filter === 4) line[index]! += nearest(left, up, index >= pixelBytes ? above[index - pixelBytes]! : 0)
  }
}

/** Leads from the unit square to a picture that lies upright, as its orientation tells. */
export const uprightMatrix: Readonly<Record<number, readonly [number, number, number, number, number, number]>> = {
  1: [1, 0, 0, 1, 0, 0],
  2: [-1, 0, 0, 1, 1, 0],
  3: [-1, 0, 0, -1, 1, 1],
  4: [1, 0, 0, -1, 0, 1],
  5: [0, -1, -1, 0, 1, 1],
  6: [0, -1, 1, 0, 0, 1],
  7: [0, 1, 1, 0, 0, 0],
  8: [0, 1, -1, 0, 1, 0],
}
