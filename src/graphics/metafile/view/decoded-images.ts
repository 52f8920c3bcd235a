import type { BitmapCommand } from '../command'
import { encodeRgbaDib, type PixelImage, RGBA_DIB_BITS } from '../dib/rgba-dib'

const lazyImages = new WeakMap<BitmapCommand, PixelImage>()

/**
 * The command with a bitmap that is made of the pixels when somebody first reads it. Drawing takes the pixels, so that
 * most are never made.
 */
export function attachLazyDib(command: BitmapCommand, image: PixelImage): BitmapCommand {
  const lazy = { ...command }
  const settle = (dib: Uint8Array): void => {
    if (Object.isFrozen(lazy)) throw new TypeError('Cannot assign to read only bitmap DIB.')
    lazyImages.delete(lazy)
    Object.defineProperty(lazy, 'dib', { value: dib, writable: true, enumerable: true, configurable: true })
  }
  Object.defineProperty(lazy, 'dib', {
    enumerable: true,
    configurable: true,
    get() {
      const dib = encodeRgbaDib(image)
      if (!Object.isFrozen(lazy)) settle(dib)
      return dib
    },
    set: settle,
  })
  lazyImages.set(lazy, image)
  return lazy
}

/** The pixels of a picture that came compressed. */
export function decodedPixels(command: BitmapCommand): PixelImage | undefined {
  const isPlain =
    !command.deviceSource &&
    command.bitsOffset === RGBA_DIB_BITS &&
    command.sourceAlpha &&
    !command.colorUsage &&
    command.scanStart === undefined &&
    command.scanCount === undefined
  return isPlain ? lazyImages.get(command) : undefined
}
