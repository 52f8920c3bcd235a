/*
 * Recognises a picture by its first bytes and gives it back in a form that a web view shows. PNG,
 * JPEG, GIF and WebP pass through as the same array, not decoded or checked further. BMP, TIFF,
 * JBIG2 and JPEG 2000 are unpacked to pixels and written anew as PNG.
 */
import { encodePng } from '@/graphics/pictures'
import { decodeDib, DEFAULT_LIMITS } from '@/graphics/metafile'
import { Jbig2Image, JpxImage } from 'pdf-image-decoders/image_decoders/pdf.image_decoders.min.js'
import { checkJbig2Sizes } from '@/kernels/pdf-core'
import { decodeTiffPage } from './tiff'

export interface WebPicture {
  readonly mediaType: string
  readonly bytes: Uint8Array
}

const mostPixels = 120_000_000

/**
 * Bytes that end too early compare as undefined, so short input simply doesn't match.
 */
const startsWith = (bytes: Uint8Array, ...start: number[]) => start.every((byte, index) => bytes[index] === byte)

/** A picture as every web view can show it; nothing for one in an unknown format or a damaged one. */
export function webPicture(bytes: Uint8Array): WebPicture | undefined {
  if (startsWith(bytes, 0x89, 0x50, 0x4e, 0x47)) return { mediaType: 'image/png', bytes }
  if (startsWith(bytes, 0xff, 0xd8, 0xff)) return { mediaType: 'image/jpeg', bytes }
  if (startsWith(bytes, 0x47, 0x49, 0x46)) return { mediaType: 'image/gif', bytes }
  // RIFF holds other kinds of data too; the letters WEBP after its size tell them apart.
  const isRiff = startsWith(bytes, 0x52, 0x49, 0x46, 0x46)
  if (isRiff && startsWith(bytes.subarray(8), 0x57, 0x45, 0x42, 0x50)) return { mediaType: 'image/webp', bytes }
  try {
    const png = decode(bytes)
    return png && { mediaType: 'image/png', bytes: png }
  } catch {
    return undefined
  }
}

function decode(bytes: Uint8Array): Uint8Array | undefined {
  if (startsWith(bytes, 0x42, 0x4d)) {
    // The file counts the start of the pixels from its own beginning, but decodeDib gets the bytes
    // without the 14 of the file header: 54 becomes 40. A result of zero or less is not passed on.
    const start = new DataView(bytes.buffer, bytes.byteOffset).getUint32(10, true) - 14
    const { pixels, width, height } = decodeDib(bytes.subarray(14), DEFAULT_LIMITS, start > 0 ? start : undefined)
    return encodePng(new Uint8Array(pixels.buffer), width, height)
  }
  if (startsWith(bytes, 0x49, 0x49) || startsWith(bytes, 0x4d, 0x4d)) return decodeTiffPage(bytes, 0).png
  if (startsWith(bytes, 0x97, 0x4a, 0x42, 0x32)) return decodeJbig2(bytes)
  // Either the bare code stream or the boxed file, whose signature follows a length of four bytes.
  if (startsWith(bytes, 0xff, 0x4f) || startsWith(bytes.subarray(4), 0x6a, 0x50, 0x20, 0x20))
    return decodeJpeg2000(bytes)
  return undefined
}

function decodeJbig2(bytes: Uint8Array): Uint8Array {
  // When this flag is set, the four bytes of the page count are left out, so the segments begin at
  // 9 instead of 13.
  const isPageCountKnown = (bytes[8]! & 2) === 0
  checkJbig2Sizes(bytes.subarray(isPageCountKnown ? 13 : 9))
  const image = new Jbig2Image()
  const gray = image.parse(bytes)
  const { width, height } = image
  const pixels = new Uint8Array(width * height * 4)
  gray.forEach((value, index) => pixels.fill(value, 4 * index, 4 * index + 3).fill(255, 4 * index + 3, 4 * index + 4))
  return encodePng(pixels, width, height)
}

function decodeJpeg2000(bytes: Uint8Array): Uint8Array | undefined {
  const image = new JpxImage()
  image.parse(bytes)
  const { width, height, componentsCount: count, tiles } = image
  if (width * height > mostPixels) return undefined
  // Filled with 255 so that pixels stay opaque where no alpha is written below.
  const pixels = new Uint8Array(width * height * 4).fill(255)
  for (const tile of tiles) {
    for (let y = 0; y < tile.height; y++) {
      for (let x = 0; x < tile.width; x++) {
        // With one or two components the first is grey and goes to all three colours; with two or
        // four the last is alpha.
        const from = (y * tile.width + x) * count
        const to = ((tile.top + y) * width + tile.left + x) * 4
        for (let channel = 0; channel < 3; channel++)
          pixels[to + channel] = tile.items[from + (count < 3 ? 0 : channel)]!
        if (count === 2 || count === 4) pixels[to + 3] = tile.items[from + count - 1]!
      }
    }
  }
  return encodePng(pixels, width, height)
}
