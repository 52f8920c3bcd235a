import { encode as encodeJpeg } from 'jpeg-js'
import {
  type Box,
  deflate,
  type ImageSamples,
  imageSamples,
  type Matrix,
  PdfDict,
  type PdfFile,
  PdfName,
  type PdfRef,
  PdfStream,
} from '@/kernels/pdf-core'
import { regionWithin } from './geometry'

/** What a picture keeps. Other forms of it, metadata and private entries may show what is taken out. */
const imageKeys = [
  'Type',
  'Subtype',
  'Width',
  'Height',
  'ColorSpace',
  'BitsPerComponent',
  'Decode',
  'Interpolate',
  'ImageMask',
  'Intent',
  'OC',
]

/** The pixels under the regions; a picture fills the square from 0 to 1, with its first row at the top. */
function pixelBoxes(regions: readonly Box[], matrix: Matrix, { width, height }: { width: number; height: number }) {
  return regions.flatMap((region) => {
    const box = regionWithin(region, matrix)
    if (!box) return []
    const clamp = (value: number, most: number) => Math.min(most, Math.max(0, value))
    const left = clamp(Math.floor(box[0] * width - 0.01), width)
    const right = clamp(Math.ceil(box[2] * width + 0.01), width)
    const top = clamp(Math.floor((1 - box[3]) * height - 0.01), height)
    const bottom = clamp(Math.ceil((1 - box[1]) * height + 0.01), height)
    return right > left && bottom > top ? [{ left, right, top, bottom }] : []
  })
}

function clearSamples(image: ImageSamples, regions: readonly Box[], matrix: Matrix): Uint8Array {
  const { width, components, bits } = image
  const data = image.data.slice()
  const rowBytes = Math.ceil((width * components * bits) / 8)
  for (const { left, right, top, bottom } of pixelBoxes(regions, matrix, image)) {
    const [from, to] = [left * components * bits, right * components * bits]
    const [first, last] = [from >> 3, to >> 3]
    for (let y = top; y < bottom; y++) {
      const row = y * rowBytes
      const before = (0xff << (8 - (from & 7))) & 0xff
      const after = 0xff >> (to & 7)
      if (first === last) data[row + first]! &= before | after
      else {
        data[row + first]! &= before
        data.fill(0, row + first + 1, row + last)
        if (to & 7) data[row + last]! &= after
      }
    }
  }
  return data
}

/** Whether nothing is left of a picture under the regions. */
export function isCleared(file: PdfFile, stream: PdfStream, regions: readonly Box[], matrix: Matrix): boolean {
  const image = imageSamples(file, stream)
  if (!image) return false
  // Packing as JPEG changes black a little.
  const limit = image.filter === 'DCTDecode' ? 24 : 0
  const rowBytes = Math.ceil((image.width * image.components * image.bits) / 8)
  return pixelBoxes(regions, matrix, image).every(({ left, right, top, bottom }) => {
    for (let y = top; y < bottom; y++) {
      const from = Math.ceil((left * image.components * image.bits) / 8)
      const to = Math.floor((right * image.components * image.bits) / 8)
      for (let x = from; x < to; x++) if (image.data[y * rowBytes + x]! > limit) return false
    }
    return true
  })
}

/** A private copy of a picture that is empty under the regions; undefined for one that can't be read. */
export function clearedImage(
  file: PdfFile,
  stream: PdfStream,
  regions: readonly Box[],
  matrix: Matrix,
): PdfRef | undefined {
  const image = imageSamples(file, stream)
  if (!image) return undefined
  const data = clearSamples(image, regions, matrix)
  const dict = new PdfDict()
  for (const key of imageKeys) if (stream.dict.has(key)) dict.entries.set(key, stream.dict.raw(key))
  dict.entries.set('Type', PdfName.of('XObject'))
  dict.entries.set('Subtype', PdfName.of('Image'))
  dict.entries.set('Width', image.width)
  dict.entries.set('Height', image.height)
  if (!dict.has('ImageMask')) {
    dict.entries.set('BitsPerComponent', image.bits)
    // JPEG 2000 brings its own colours.
    if (!dict.has('ColorSpace')) {
      dict.entries.set(
        'ColorSpace',
        PdfName.of(image.components === 1 ? 'DeviceGray' : image.components === 4 ? 'DeviceCMYK' : 'DeviceRGB'),
      )
    }
  }
  const mask = file.get(stream.dict.raw('Mask'))
  if (mask instanceof PdfStream) {
    const cleared = clearedImage(file, mask, regions, matrix)
    if (!cleared) return undefined
    dict.entries.set('Mask', cleared)
  } else if (mask !== null) dict.entries.set('Mask', mask)
  const softMask = file.get(stream.dict.raw('SMask'))
  if (softMask instanceof PdfStream) {
    const cleared = clearedImage(file, softMask, regions, matrix)
    if (!cleared) return undefined
    dict.entries.set('SMask', cleared)
  }
  const isPhoto = image.filter === 'DCTDecode' && image.components === 3 && !dict.has('Decode')
  // Beside light pixels, strong packing leaves more than a trace in the black ones.
  for (const quality of isPhoto ? [92, 100] : []) {
    const photo = new PdfStream(dict.copy({ Filter: PdfName.of('DCTDecode') }), jpeg(image, data, quality))
    if (isCleared(file, photo, regions, matrix)) return file.add(photo)
  }
  return file.add(new PdfStream(dict.copy({ Filter: PdfName.of('FlateDecode') }), deflate(data)))
}

function jpeg({ width, height }: ImageSamples, data: Uint8Array, quality: number): Uint8Array {
  const pixels = new Uint8Array(width * height * 4)
  for (let from = 0, to = 0; from < data.length; from += 3, to += 4) {
    pixels[to] = data[from]!
    pixels[to + 1] = data[from + 1]!
    pixels[to + 2] = data[from + 2]!
  }
  // It hands over one of Node's buffers. On a page, which has none, plain bytes stand in for them.
  const isPage = !('Buffer' in globalThis)
  if (isPage) Object.assign(globalThis, { Buffer: Uint8Array })
  try {
    return new Uint8Array(encodeJpeg({ data: pixels, width, height }, quality).data)
  } finally {
    if (isPage) Reflect.deleteProperty(globalThis, 'Buffer')
  }
}
