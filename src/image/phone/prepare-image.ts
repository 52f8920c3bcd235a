/*
 * Turns a picture of any kind into a blob that the web view can show. The kind is settled first,
 * from the leading bytes, the name and the blob's type; TIFF, metafiles and HEIC then go through
 * decoders of their own, and the rest only through shownUpright. Canvases are made and encoded by
 * two helpers that throw an import failure rather than return something unusable.
 */
import { decodeTiffPage } from '@/core/kernels'
import { isHeic, keepPhotoNotes } from '@/graphics/pictures'
import { shownUpright } from '@/graphics/pictures/view'
import { decodeHeic } from '../import/heic'
import { importFailure, maxImportPixels, maxImportSide } from '../import/decode-to-png'
import { rasterizeMetafileBlob } from '../import'
import { detectImageMimeType, type ImageSize } from '../model'

export interface PreparedImage {
  /** What the web view can show. */
  readonly blob: Blob
  /**
   * The decoder's count for a TIFF, otherwise 1.
   */
  readonly pages: number
}

/** A canvas within what phones can hold. */
export function budgetedCanvas({ width, height }: ImageSize): HTMLCanvasElement {
  // Rounded before the check, so that the limits apply to what the canvas really gets: a side of
  // 0.4 becomes 0 and is refused, as is NaN.
  const size = { width: Math.round(width), height: Math.round(height) }
  const isHeld = size.width > 0 && size.height > 0 && Math.max(size.width, size.height) <= maxImportSide
  if (!isHeld || size.width * size.height > maxImportPixels) {
    throw importFailure('overBudget', '图片处理尺寸超过设备预算，请先缩小图片。')
  }
  return Object.assign(document.createElement('canvas'), size)
}

export async function encodeCanvas(canvas: HTMLCanvasElement, type = 'image/png', quality = 0.9): Promise<Blob> {
  // A canvas that can't be encoded gives null instead of throwing.
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, type, quality))
  if (!blob) throw importFailure('exportFailed', '图片导出失败。')
  return blob
}

/** A picture of any kind, ready to be shown; of a file with pages, one of them. */
export async function prepareMobileImage(source: Blob, fileName: string, page = 0): Promise<PreparedImage> {
  // Clouds hand over photos of phones under the ending of another kind.
  const isPhoto = isHeic(new Uint8Array(await source.slice(0, 12).arrayBuffer()))
  // The bytes win over name and type; the blob's own type is left when nothing else is detected.
  const type = isPhoto ? 'image/heic' : (detectImageMimeType(source.type, fileName) ?? source.type)
  const blob = source.type === type ? source : new Blob([source], { type })
  if (type === 'image/tiff') return prepareTiff(blob, page)
  if (type === 'image/emf' || type === 'image/wmf') {
    const png = await rasterizeMetafileBlob(blob)
    if (!png) throw importFailure('vector', '矢量图片无法读取。')
    return { blob: png, pages: 1 }
  }
  if (type === 'image/heic' || type === 'image/heif') {
    // Only a trial: if the web view can decode the photo itself, the blob goes on unchanged,
    // otherwise decodeHeic converts it.
    const bitmap = await createImageBitmap(blob).catch(() => undefined)
    bitmap?.close()
    return { blob: bitmap ? blob : await decodeHeic(blob), pages: 1 }
  }
  return { blob: await shownUpright(blob), pages: 1 }
}

async function prepareTiff(file: Blob, page: number): Promise<PreparedImage> {
  const { blob, pages, width, height } = await decodeTiffPage(new Uint8Array(await file.arrayBuffer()), page)
  // The tighter limit decides, and nothing is enlarged. Four times the allowed pixels give a scale
  // of 0.5 per side, if the side limit allows it.
  const scale = Math.min(1, Math.sqrt(maxImportPixels / (width * height)), maxImportSide / Math.max(width, height))
  if (scale === 1) return { blob: await keepPhotoNotes(file, blob), pages }
  // Rounding down keeps within the budget that budgetedCanvas enforces; a very thin strip still
  // keeps one pixel.
  const side = (length: number) => Math.max(1, Math.floor(length * scale))
  const canvas = budgetedCanvas({ width: side(width), height: side(height) })
  const bitmap = await createImageBitmap(blob)
  canvas.getContext('2d')!.drawImage(bitmap, 0, 0, canvas.width, canvas.height)
  bitmap.close()
  return { blob: await keepPhotoNotes(file, await encodeCanvas(canvas)), pages }
}
