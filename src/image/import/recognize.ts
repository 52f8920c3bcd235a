import { pictureTypeOf } from '@/graphics/pictures'

export { isHeic } from '@/graphics/pictures'

/** How the kinds of pictures begin that are imported. */

export const isGif = (bytes: Uint8Array): boolean => pictureTypeOf(bytes) === 'image/gif'
export const isBmp = (bytes: Uint8Array): boolean => bytes.length >= 26 && pictureTypeOf(bytes) === 'image/bmp'
export const isTiff = (bytes: Uint8Array): boolean => pictureTypeOf(bytes) === 'image/tiff'

/** Comments and declarations may stand before the root element. */
export function isSvg(bytes: Uint8Array): boolean {
  const text = new TextDecoder()
    .decode(bytes)
    .replace(/<\?xml[^>]*\?>/i, '')
    .replace(/<!--[\s\S]*?-->/g, '')
    .replace(/<!doctype[^>[]*(?:\[[\s\S]*?\]\s*)?>/i, '')
    .trimStart()
  return /^<svg[\s>]/.test(text)
}
