import { svgSource } from '@/graphics/pictures/view'
import type { ImageSize } from '../model'

/** What an imported picture may have. */
export const maxImportSide = 8192
export const maxImportPixels = 16_000_000
const vectorSide = 1024

/** Says in the reader's language, with `failure.CODE`, why a picture can't be shown. */
export const importFailure = (code: string, message: string): Error => Object.assign(new Error(message), { code })

/** Hears what of a picture isn't taken over. */
export type TellLoss = (what: string) => void

/** Tells that pixels were lost, which nobody sees on the screen. */
export function tellIfSmaller(from: ImageSize, to: ImageSize, onLoss: TellLoss | undefined): void {
  if (to.width < from.width) onLoss?.('The picture is too large to be edited whole, so it was made smaller')
}

/** A picture that the web view can show, as a PNG of a size that every device can hold. */
export async function decodeToPng(
  picture: Blob,
  mimeType: string,
  { isVector = false, onLoss }: { readonly isVector?: boolean; readonly onLoss?: TellLoss | undefined } = {},
): Promise<Blob> {
  const blob = picture.type === mimeType ? picture : new Blob([picture], { type: mimeType })
  const address = isVector ? await svgSource(blob) : URL.createObjectURL(blob)
  try {
    const image = new Image()
    image.decoding = 'async'
    image.src = address
    await image.decode().catch((cause: unknown) => {
      throw Object.assign(importFailure('damaged', 'The picture could not be decoded.'), { cause })
    })
    const natural = { width: image.naturalWidth, height: image.naturalHeight }
    const size = (isVector && (await viewBoxSize(blob))) || natural
    if (!(size.width > 0 && size.height > 0)) throw importFailure('noSize', '图片没有可用的尺寸。')
    const canvas = document.createElement('canvas')
    Object.assign(canvas, importedSize(size, isVector))
    if (!isVector) tellIfSmaller(size, canvas, onLoss)
    const context = canvas.getContext('2d')!
    context.imageSmoothingQuality = 'high'
    context.drawImage(image, 0, 0, canvas.width, canvas.height)
    return await new Promise((resolve, reject) => {
      canvas.toBlob((png) => {
        if (png) resolve(png)
        else reject(importFailure('conversionFailed', '图片转换失败。'))
      }, 'image/png')
    })
  } finally {
    URL.revokeObjectURL(address)
  }
}

/** Drawings become at least 1024 pixels long; photographs are never enlarged. */
export function importedSize({ width, height }: ImageSize, isVector = false): ImageSize {
  const longest = Math.max(width, height)
  const most = Math.min(maxImportSide / longest, Math.sqrt(maxImportPixels / (width * height)))
  const scale = Math.min(most, isVector ? Math.max(1, vectorSide / longest) : 1)
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) }
}

/** Web views measure a drawing without a size of its own in their own way. */
async function viewBoxSize(svg: Blob): Promise<ImageSize | undefined> {
  const root = new DOMParser().parseFromString(await svg.text(), 'image/svg+xml').documentElement
  if (root.hasAttribute('width') && root.hasAttribute('height')) return undefined
  const numbers = (root.getAttribute('viewBox') ?? '')
    .trim()
    .split(/[\s,]+/)
    .map(Number)
  const [, , width = 0, height = 0] = numbers
  return numbers.length === 4 && width > 0 && height > 0 ? { width, height } : undefined
}
