/** Pixels as a canvas has them: red, green, blue, alpha, from the top. */
export interface PixelImage {
  readonly width: number
  readonly height: number
  readonly pixels: Uint8ClampedArray<ArrayBuffer>
}

/** Where the pixels of a bitmap made here start. */
export const RGBA_DIB_BITS = 56

/** A bitmap of 32 bits a pixel from the top: blue, green, red, alpha. */
export function allocateRgbaDib(width: number, height: number, pixelBytes = width * height * 4): Uint8Array {
  const dib = new Uint8Array(RGBA_DIB_BITS + pixelBytes)
  const view = new DataView(dib.buffer)
  view.setUint32(0, RGBA_DIB_BITS, true)
  view.setInt32(4, width, true)
  view.setInt32(8, -height, true)
  view.setUint16(12, 1, true)
  view.setUint16(14, 32, true)
  view.setUint32(16, 3, true)
  view.setUint32(20, pixelBytes, true)
  const masks = [0xff0000, 0xff00, 0xff, 0xff000000]
  masks.forEach((mask, index) => view.setUint32(40 + index * 4, mask, true))
  return dib
}

export function encodeRgbaDib({ width, height, pixels }: PixelImage): Uint8Array {
  const dib = allocateRgbaDib(width, height)
  for (let index = 0; index < pixels.length; index += 4) {
    dib[RGBA_DIB_BITS + index] = pixels[index + 2]!
    dib[RGBA_DIB_BITS + index + 1] = pixels[index + 1]!
    dib[RGBA_DIB_BITS + index + 2] = pixels[index]!
    dib[RGBA_DIB_BITS + index + 3] = pixels[index + 3]!
  }
  return dib
}
