/*
 * Turns one picture group into sized, cropped image bytes for a Word package. The bytes come from
 * contentOf, and control words give the size, crop and scale. PNG, JPEG and EMF bytes pass through
 * unchanged, WMF bytes go through placeable, and a bitmap is decoded and written again as PNG. The
 * bitmap has to be decoded before the sizes are worked out, because its pixel count stands in for
 * a missing goal size.
 */
import { decodeDib, DEFAULT_LIMITS } from '@/graphics/metafile'
import { encodePng } from '@/graphics/pictures'
import type { Picture } from '../document/docx-package'
import { placeable } from '../placeable'
import { groupsOf, hasWord, type RtfGroup, type RtfWord } from './syntax'

/** Nothing for kinds that nobody shows any more, and for damaged ones. */
export function readPicture(group: RtfGroup): Picture | undefined {
  const values = new Map(
    group.nodes.filter((node): node is RtfWord => node.kind === 'word').map(({ word, value }) => [word, value]),
  )
  const number = (word: string) => values.get(word) ?? 0
  const bytes = contentOf(group)
  if (!bytes.length) return undefined
  const isDib = values.has('dibitmap')
  const pixels = isDib ? decodedDib(bytes) : undefined
  // At 15 twips to the pixel, a bitmap 100 pixels wide without picwgoal gets a goal of 1500. A
  // goal of 0 counts as missing.
  const goalWidth = number('picwgoal') || (pixels?.width ?? number('picw')) * 15
  const goalHeight = number('pichgoal') || (pixels?.height ?? number('pich')) * 15
  if (goalWidth <= 0 || goalHeight <= 0) return undefined
  // A crop of 300 on a goal of 1500 is a share of 0.2, which leaves 1200; a negative crop adds
  // room. Opposite crops can still add up to the whole picture, so the final size is checked again
  // below.
  const share = (word: string, size: number) => Math.min(Math.max(number(word) / size, -1), 0.99)
  const crop = {
    left: share('piccropl', goalWidth),
    top: share('piccropt', goalHeight),
    right: share('piccropr', goalWidth),
    bottom: share('piccropb', goalHeight),
  }
  const size = {
    width: goalWidth * (1 - crop.left - crop.right) * ((number('picscalex') || 100) / 100),
    height: goalHeight * (1 - crop.top - crop.bottom) * ((number('picscaley') || 100) / 100),
    crop,
  }
  if (size.width <= 0 || size.height <= 0) return undefined
  if (hasWord(group, 'pngblip')) return { ...size, bytes, extension: 'png' }
  if (hasWord(group, 'jpegblip')) return { ...size, bytes, extension: 'jpeg' }
  if (hasWord(group, 'emfblip')) return { ...size, bytes, extension: 'emf' }
  if (hasWord(group, 'wmetafile')) {
    const bounds = [0, 0, Math.min(goalWidth, 32_767), Math.min(goalHeight, 32_767)] as const
    return { ...size, bytes: placeable(bytes, bounds, bounds[2] * 635), extension: 'wmf' }
  }
  if (!pixels) return undefined
  return {
    ...size,
    bytes: encodePng(new Uint8Array(pixels.pixels.buffer), pixels.width, pixels.height),
    extension: 'png',
  }
}

function decodedDib(bytes: Uint8Array) {
  try {
    return decodeDib(bytes, DEFAULT_LIMITS)
  } catch {
    // A damaged picture is one that isn't there.
    return undefined
  }
}

/** Written as hexadecimal digits, or as they are. */
function contentOf(group: RtfGroup): Uint8Array {
  const binary = groupsOf(group).find((one) => hasWord(one, 'bin'))
  const [, plain] = binary?.nodes ?? []
  if (plain?.kind === 'text') return plain.bytes
  const pieces = group.nodes.filter((node) => node.kind === 'text')
  const bytes = new Uint8Array(Math.floor(pieces.reduce((sum, piece) => sum + piece.bytes.length, 0) / 2))
  let [length, high] = [0, -1]
  for (const piece of pieces) {
    for (const byte of piece.bytes) {
      // Setting bit 32 makes capitals small: 'A' is 0x41, becomes 0x61, and less 0x57 gives 10.
      // Line breaks and spaces come out negative and are passed over, even between the two digits
      // of a byte.
      const digit = byte <= 0x39 ? byte - 0x30 : (byte | 32) - 0x57
      if (digit < 0 || digit > 15) continue
      if (high < 0) high = digit
      else {
        bytes[length++] = high * 16 + digit
        high = -1
      }
    }
  }
  return bytes.subarray(0, length)
}
