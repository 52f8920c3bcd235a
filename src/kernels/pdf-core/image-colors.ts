/*
 * Turns a picture's samples into four bytes a pixel. The colour space is resolved once into a
 * function, recursively where a palette or tint builds on another space; the samples of each pixel
 * are then unpacked, scaled by Decode and passed to it, with results cached by raw value. A mask
 * fills in the opacity last, stretched to the picture's size. Colour spaces that aren't recognised
 * fall back on the number of components.
 */
import type { PdfFile } from './file'
import { readFunction } from './functions'
import { imageSamples, type ImageSamples } from './images'
import { isList, isName, PdfStream, PdfString, type PdfValue } from './objects'

/** Turns a colour's parts, from 0 to 1, into red, green and blue from 0 to 255. */
type ToRgb = (parts: readonly number[]) => readonly [number, number, number]

const byte = (value: number) => Math.min(255, Math.max(0, Math.round(value * 255)))
const gray: ToRgb = ([value = 0]) => [byte(value), byte(value), byte(value)]
const rgb: ToRgb = ([r = 0, g = 0, b = 0]) => [byte(r), byte(g), byte(b)]
const cmyk: ToRgb = ([c = 0, m = 0, y = 0, k = 0]) => [
  byte((1 - c) * (1 - k)),
  byte((1 - m) * (1 - k)),
  byte((1 - y) * (1 - k)),
]
const byCount = (count: number): ToRgb => (count === 1 ? gray : count === 4 ? cmyk : rgb)

function lab([l = 0, a = 0, b = 0]: readonly number[]): readonly [number, number, number] {
  // The parts span 0 to 100 for lightness and −100 to 100 for a and b, then go through XYZ to
  // sRGB. Parts of 1, 0.5 and 0.5 make fy 1 and come out white.
  const fy = (l * 100 + 16) / 116
  const curve = (value: number) => (value > 6 / 29 ? value ** 3 : (108 / 841) * (value - 4 / 29))
  const [x, y, z] = [0.9505 * curve(fy + (a * 200 - 100) / 500), curve(fy), 1.089 * curve(fy - (b * 200 - 100) / 200)]
  const gamma = (value: number) => (value <= 0.0031308 ? 12.92 * value : 1.055 * value ** (1 / 2.4) - 0.055)
  return [
    byte(gamma(Math.max(0, 3.2406 * x - 1.5372 * y - 0.4986 * z))),
    byte(gamma(Math.max(0, -0.9689 * x + 1.8758 * y + 0.0415 * z))),
    byte(gamma(Math.max(0, 0.0557 * x - 0.204 * y + 1.057 * z))),
  ]
}

/** A palette's entries are whole numbers, not parts. */
interface ColorReader {
  readonly toRgb: ToRgb
  readonly isIndexed?: boolean
}

function readColorSpace(file: PdfFile, value: PdfValue, count: number, depth = 0): ColorReader {
  const space = file.get(value)
  const list = isList(space) ? space : []
  const name = isName(space) ? space.text : file.name(list[0])
  switch (name) {
    case 'DeviceGray':
    case 'CalGray':
      return { toRgb: gray }
    case 'DeviceCMYK':
      return { toRgb: cmyk }
    case 'Lab':
      return { toRgb: lab }
    case 'ICCBased':
      // The profile itself isn't applied; its component count picks gray, RGB or CMYK.
      return { toRgb: byCount(file.number(file.dict(list[1])?.raw('N')) ?? count) }
    case 'Indexed': {
      const base = file.get(list[1])
      const baseCount = isName(base) ? { DeviceGray: 1, DeviceCMYK: 4 }[base.text as 'DeviceGray'] : undefined
      const iccCount = file.number(file.dict(file.list(base)[1])?.raw('N'))
      // Bytes per palette entry: with 3, index 2 takes bytes 6 to 8 of the table.
      const parts = baseCount ?? iccCount ?? 3
      const table = file.get(list[3])
      const colors =
        table instanceof PdfString
          ? table.bytes
          : table instanceof PdfStream
            ? file.decode(table).data
            : new Uint8Array()
      // The depth limit stops spaces that refer back to themselves.
      const { toRgb } = depth < 8 ? readColorSpace(file, list[1] ?? null, parts, depth + 1) : { toRgb: rgb }
      return {
        isIndexed: true,
        toRgb: ([index = 0]) =>
          toRgb(Array.from(colors.subarray(index * parts, (index + 1) * parts), (part) => part / 255)),
      }
    }
    case 'Separation':
    case 'DeviceN': {
      const tint = readFunction(file, list[3] ?? null)
      // Without a usable function the first tint counts as black ink: 0 is white, 1 is black.
      if (!tint || depth >= 8) return { toRgb: ([value = 0]) => gray([1 - value]) }
      const { toRgb } = readColorSpace(file, list[2] ?? null, 3, depth + 1)
      return { toRgb: (parts) => toRgb(tint(parts)) }
    }
    default:
      return { toRgb: byCount(count) }
  }
}

/** A picture as red, green, blue and opacity; undefined for one that can't be read. */
export function imagePixels(file: PdfFile, stream: PdfStream) {
  const image = imageSamples(file, stream)
  if (!image) return undefined
  const { width, height, components, bits, data } = image
  const { dict } = stream
  const isStencil = file.get(dict.raw('ImageMask')) === true
  const { toRgb, isIndexed = false } = isStencil
    ? { toRgb: gray }
    : readColorSpace(file, dict.raw('ColorSpace'), components)
  const most = 2 ** bits - 1
  const decode = file.list(dict.raw('Decode')).map((value) => file.number(value) ?? 0)
  // Rows start on whole bytes: 10 one-bit samples take 16 bits.
  const rowBits = Math.ceil((width * components * bits) / 8) * 8
  const pixels = new Uint8Array(width * height * 4)
  const known = new Map<number, readonly [number, number, number]>()
  // Reused for each pixel, so toRgb mustn't keep it.
  const parts = Array.from({ length: components }, () => 0)
  for (let y = 0, to = 0; y < height; y++) {
    for (let x = 0; x < width; x++, to += 4) {
      let key = 0
      for (let part = 0; part < components; part++) {
        const at = y * rowBits + (x * components + part) * bits
        // Samples are packed from the high bits down: a 2-bit sample at bit 2 of its byte is
        // shifted right by 4.
        let raw = data[at >> 3]!
        if (bits === 16) raw = raw * 256 + data[(at >> 3) + 1]!
        else if (bits < 8) raw = (raw >> (8 - bits - (at & 7))) & most
        // Raw values are enough as a key, because Decode and the colour space stay the same for
        // the whole picture. For 16 bits only the high bytes count, so colours that differ by less
        // share one result.
        key = key * 256 + (bits === 16 ? raw >> 8 : raw)
        // A palette index must survive the scaling, so its default range ends at the highest raw
        // value: with 4 bits, 9 / 15 × 15 is 9 again.
        const [low, high] =
          decode.length > part * 2 + 1 ? [decode[part * 2]!, decode[part * 2 + 1]!] : [0, isIndexed ? most : 1]
        parts[part] = low + (raw / most) * (high - low)
      }
      let color = known.get(key)
      if (!color) {
        // Keeps a picture with very many colours from growing the cache without end.
        if (known.size > 65536) known.clear()
        known.set(key, (color = toRgb(parts)))
      }
      pixels.set(color, to)
      pixels[to + 3] = 255
    }
  }
  // SMask wins over Mask. A Mask that isn't a stream leaves the picture opaque.
  const mask = file.get(dict.has('SMask') ? dict.raw('SMask') : dict.raw('Mask'))
  const alpha = mask instanceof PdfStream ? maskSamples(file, mask) : undefined
  if (alpha) {
    for (let y = 0, to = 3; y < height; y++) {
      // Picks a mask row by proportion, without blending: for 100 picture rows and 50 mask rows,
      // row 99 reads row 49.
      const row = Math.floor((y * alpha.height) / height) * alpha.width
      for (let x = 0; x < width; x++, to += 4) pixels[to] = alpha.values[row + Math.floor((x * alpha.width) / width)]!
    }
  }
  return { image, pixels, hasAlpha: alpha !== undefined }
}

/** Opacity from 0 to 255. A stencil lets through where it is 0. */
function maskSamples(file: PdfFile, mask: PdfStream) {
  const image: ImageSamples | undefined = imageSamples(file, mask)
  if (!image) return undefined
  const { width, height, bits, data, components } = image
  const isStencil = file.get(mask.dict.raw('ImageMask')) === true
  const inverted = file.number(file.list(mask.dict.raw('Decode'))[0]) === 1
  const most = 2 ** bits - 1
  const rowBits = Math.ceil((width * components * bits) / 8) * 8
  const values = new Uint8Array(width * height)
  for (let y = 0, to = 0; y < height; y++) {
    for (let x = 0; x < width; x++, to++) {
      const at = y * rowBits + x * components * bits
      const raw = bits >= 8 ? data[at >> 3]! / 255 : ((data[at >> 3]! >> (8 - bits - (at & 7))) & most) / most
      // Being a stencil and having a reversed Decode each flip the value, and together they cancel
      // out. A 0 in a plain stencil gives 255.
      values[to] = byte(isStencil !== inverted ? 1 - raw : raw)
    }
  }
  return { width, height, values }
}
