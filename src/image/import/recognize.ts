import { pictureTypeOf } from '@/graphics/pictures'

/** How the kinds of pictures begin that are imported. */

const textAt = (bytes: Uint8Array, from: number, to: number): string => String.fromCharCode(...bytes.subarray(from, to))

export const isGif = (bytes: Uint8Array): boolean => pictureTypeOf(bytes) === 'image/gif'
export const isBmp = (bytes: Uint8Array): boolean => bytes.length >= 26 && pictureTypeOf(bytes) === 'image/bmp'
export const isTiff = (bytes: Uint8Array): boolean => pictureTypeOf(bytes) === 'image/tiff'

const heicBrands = ['heic', 'heix', 'heim', 'heis', 'hevc', 'hevx', 'mif1', 'msf1']
export const isHeic = (bytes: Uint8Array): boolean =>
  bytes.length >= 12 && textAt(bytes, 4, 8) === 'ftyp' && heicBrands.includes(textAt(bytes, 8, 12))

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
