/*
 * Unpacks a picture of a PDF into raw samples, leaving their colours as they are. The file undoes
 * the filters it can, and the one left over picks the way on: none means plain samples, the others
 * lead to a decoder for JPEG, JPEG 2000, JBIG2 or fax data. Some of those formats name their own
 * size, so the pixel limit is checked again beyond the dictionary's numbers. A KernelFailure
 * reaches the caller, while any other error in a decoder gives undefined.
 */
import {
  Jbig2Image,
  JpegImage,
  JpxImage,
  setVerbosityLevel,
} from 'pdf-image-decoders/image_decoders/pdf.image_decoders.min.js'
import * as UTIF from 'utif2'
import { KernelFailure } from '@/kernels/frame'
import type { PdfFile } from './file'
import { isName, type PdfDict, PdfStream } from './objects'

const mostPixels = 120_000_000

// The decoders report what is odd about a picture to the console.
setVerbosityLevel(0)

/** A picture's samples as its colour space and bits have them, in rows that end with a whole byte. */
export interface ImageSamples {
  readonly width: number
  readonly height: number
  readonly components: number
  readonly bits: number
  readonly data: Uint8Array
  /** The file's own name for how the picture was packed. */
  readonly filter: string
}

/** How many numbers a colour has; 0 for a colour space that isn't known. */
function colorComponents(file: PdfFile, dict: PdfDict): number {
  if (file.get(dict.raw('ImageMask')) === true) return 1
  const space = file.get(dict.raw('ColorSpace'))
  // A colour space is a bare name or a list that begins with one, as in [/ICCBased 5 0 R].
  const name = isName(space) ? space.text : file.name(file.list(space)[0])
  switch (name) {
    case 'DeviceGray':
    case 'CalGray':
    // One number for each pixel, an index into a palette, however many the palette's own colours
    // have.
    case 'Indexed':
    case 'Separation':
      return 1
    case 'DeviceRGB':
    case 'CalRGB':
    case 'Lab':
      return 3
    case 'DeviceCMYK':
      return 4
    case 'ICCBased':
      return file.number(file.dict(file.list(space)[1])?.raw('N')) ?? 0
    case 'DeviceN':
      return file.list(file.list(space)[1]).length
    default:
      return 0
  }
}

/** Unpacks a picture; undefined for one in a format that can't be read. */
export function imageSamples(file: PdfFile, stream: PdfStream): ImageSamples | undefined {
  const { dict } = stream
  const width = file.number(dict.raw('Width')) ?? 0
  const height = file.number(dict.raw('Height')) ?? 0
  // Comes before the decoding, so that too large a declared size is refused before any data is
  // unpacked.
  if (width * height > mostPixels) {
    throw new KernelFailure('LimitExceeded', `A picture has ${width * height} pixels; ${mostPixels} are possible.`)
  }
  const { data, filter, parameters } = file.decode(stream)
  const components = colorComponents(file, dict)
  const bits = file.get(dict.raw('ImageMask')) === true ? 1 : (file.number(dict.raw('BitsPerComponent')) ?? 8)
  try {
    switch (filter) {
      case undefined: {
        if (!components || width < 1 || height < 1) return undefined
        // Each row is rounded up before it is multiplied: 5 pixels of 3 components at 4 bits are
        // 60 bits, so 8 bytes, and 10 rows take 80 bytes, not 75.
        return {
          width,
          height,
          components,
          bits,
          data: filled(data, Math.ceil((width * components * bits) / 8) * height),
          filter: '',
        }
      }
      case 'DCTDecode':
      case 'DCT':
        return jpegSamples(data, file.number(parameters?.raw('ColorTransform')))
      case 'JPXDecode':
        return jpxSamples(data)
      case 'JBIG2Decode':
        return { width, height, components: 1, bits: 1, data: jbig2Samples(file, data, parameters), filter }
      case 'CCITTFaxDecode':
      case 'CCF':
        return faxSamples(file, data, parameters, width, height)
      default:
        return undefined
    }
  } catch (error) {
    // Exceeded limits have to stay apart from broken data, which only makes the picture
    // unreadable.
    if (error instanceof KernelFailure) throw error
    return undefined
  }
}

/** Data that ends too early goes on with zeros. */
function filled(data: Uint8Array, length: number): Uint8Array {
  if (data.length >= length) return data.subarray(0, length)
  const whole = new Uint8Array(length)
  whole.set(data)
  return whole
}

function jpegSamples(data: Uint8Array, colorTransform: number | undefined): ImageSamples {
  const image = new JpegImage(colorTransform === undefined ? {} : { colorTransform })
  image.parse(data)
  const { width, height, numComponents } = image
  // The size in the JPEG data can differ from the dictionary's, so it is checked before samples of
  // that size are made.
  if (width * height > mostPixels) throw new KernelFailure('LimitExceeded', `A picture has ${width * height} pixels.`)
  // Without forced RGB the samples keep their own number of components, 4 for CMYK, which has to
  // agree with numComponents.
  const samples = image.getData({ width, height, forceRGB: false, isSourcePDF: true })
  return {
    width,
    height,
    components: numComponents,
    bits: 8,
    data: new Uint8Array(samples.buffer),
    filter: 'DCTDecode',
  }
}

function jpxSamples(data: Uint8Array): ImageSamples {
  const image = new JpxImage()
  image.parse(data)
  const { width, height, componentsCount: components, tiles } = image
  const whole = new Uint8Array(width * height * components)
  for (const tile of tiles) {
    const row = tile.width * components
    for (let y = 0; y < tile.height; y++) {
      // Tiles are copied row by row to their place in the whole: with a width of 100 and 3
      // components, row 2 of a tile at left 64, top 0 begins at (2 * 100 + 64) * 3 = 792.
      const target = ((tile.top + y) * width + tile.left) * components
      whole.set(tile.items.subarray(y * row, (y + 1) * row), target)
    }
  }
  return { width, height, components, bits: 8, data: whole, filter: 'JPXDecode' }
}

function jbig2Samples(file: PdfFile, data: Uint8Array, parameters: PdfDict | undefined): Uint8Array {
  const shared = file.get(parameters?.raw('JBIG2Globals'))
  // Segments shared between pictures go first, as the picture's own may refer to them.
  const chunks = shared instanceof PdfStream ? [file.decode(shared).data, data] : [data]
  for (const chunk of chunks) checkJbig2Sizes(chunk)
  const samples = new Jbig2Image().parseChunks(chunks.map((chunk) => ({ data: chunk, start: 0, end: chunk.length })))
  // The format writes black as 1.
  return samples.map((byte) => byte ^ 0xff)
}

/** The data names the sizes of its page and parts itself, and a few bytes can ask for gigabytes. */
export function checkJbig2Sizes(data: Uint8Array): void {
  const view = new DataView(data.buffer, data.byteOffset, data.byteLength)
  // Walks from segment to segment. The shortest header has 11 bytes: number 4, flags 1, count 1,
  // page 1 and length 4.
  for (let at = 0; at + 11 <= data.length;) {
    const number = view.getUint32(at)
    const flags = data[at + 4]!
    const kind = flags & 63
    let count = data[at + 5]! >> 5
    at += 6
    // A count of 7 marks the long form: 29 bits of count in four bytes, then one bit for each
    // reference and one more. For 10 references those 11 bits take (10 + 8) >> 3 = 2 bytes.
    if (count === 7) {
      count = view.getUint32(at - 1) & 0x1fffffff
      at += 3 + ((count + 8) >> 3)
    }
    // References are as wide as this segment's own number requires, and a flag widens the page
    // number from 1 byte to 4.
    at += count * (number <= 256 ? 1 : number <= 65536 ? 2 : 4) + (flags & 64 ? 4 : 1)
    if (at + 4 > data.length) return
    const length = view.getUint32(at)
    at += 4
    const hasSize = kind === 48 || (kind >= 4 && kind <= 43 && kind !== 16)
    if (hasSize && at + 8 <= data.length) {
      // A page height of 0xffffffff stands for an unknown one; the remainder makes it 0 and leaves
      // other heights alone.
      const pixels = view.getUint32(at) * (view.getUint32(at + 4) % 0xffffffff)
      if (pixels > mostPixels) {
        throw new KernelFailure('LimitExceeded', `A picture has ${pixels} pixels; ${mostPixels} are possible.`)
      }
    }
    at += length
  }
}

/** Reads fax data by putting it into a picture file of one strip. */
function faxSamples(
  file: PdfFile,
  data: Uint8Array,
  parameters: PdfDict | undefined,
  imageWidth: number,
  imageHeight: number,
): ImageSamples {
  const kind = file.number(parameters?.raw('K')) ?? 0
  const width = file.number(parameters?.raw('Columns')) ?? 1728
  // A height of 0 counts as missing too, hence no ??.
  const height = imageHeight || file.number(parameters?.raw('Rows')) || 0
  // TIFF tags in ascending order. Tag 259 tells Group 4 from Group 3, and 292 whether Group 3 is
  // two-dimensional; the 0 of 273, where the strip begins, is replaced below.
  const entries: [number, number][] = [
    [256, width],
    [257, height],
    [258, 1],
    [259, kind < 0 ? 4 : 3],
    [262, 0],
    [273, 0],
    [277, 1],
    [278, height],
    [279, data.length],
    [292, kind > 0 ? 1 : 0],
  ]
  // File header, entry count, 12 bytes for each entry and an empty link to a next directory: 8 + 2
  // + 120 + 4 = 134, where the fax data begins.
  const header = 8 + 2 + entries.length * 12 + 4
  const bytes = new Uint8Array(header + data.length)
  const view = new DataView(bytes.buffer)
  bytes.set([0x49, 0x49, 42, 0, 8, 0, 0, 0])
  view.setUint16(8, entries.length, true)
  for (const [index, [tag, value]] of entries.entries()) {
    const at = 10 + index * 12
    view.setUint16(at, tag, true)
    view.setUint16(at + 2, 4, true)
    view.setUint32(at + 4, 1, true)
    view.setUint32(at + 8, tag === 273 ? header : value, true)
  }
  bytes.set(data, header)
  const [page] = UTIF.decode(bytes.buffer)
  UTIF.decodeImage(bytes.buffer, page!)
  const row = (width + 7) >> 3
  // Filled up before the bits are turned round, so that missing rows come out white either way.
  const samples = filled(new Uint8Array(page!.data as ArrayLike<number>), row * height)
  // The fax library gives black as 1; so does the file only when it says so.
  const isBlackOne = file.get(parameters?.raw('BlackIs1')) === true
  return {
    width: imageWidth || width,
    height,
    components: 1,
    bits: 1,
    data: isBlackOne ? samples : samples.map((byte) => byte ^ 0xff),
    filter: 'CCITTFaxDecode',
  }
}
