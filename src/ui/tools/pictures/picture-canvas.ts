import { pictureBitmap } from '@/graphics/pictures/view'

/** A file, or an address that the web view can fetch. */
export type PictureSource = Blob | string

export interface PictureSize {
  readonly width: number
  readonly height: number
}

/** Close it once it is drawn. */
export interface DecodedPicture extends PictureSize {
  readonly source: CanvasImageSource
  close(): void
}

export type PictureFormat = 'original' | 'png' | 'jpeg' | 'webp'

/** The pixels that a web view can be asked to hold at once. */
export const MAX_PIXELS = 40_000_000

export function checkAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new DOMException('The operation was aborted.', 'AbortError')
}

/** A failure that `image.failure.CODE` says in the reader's language. */
export const pictureFailure = (code: string, message: string): Error => Object.assign(new Error(message), { code })

export const isAbort = (error: unknown): boolean => error instanceof Error && error.name === 'AbortError'

export function checkSize({ width, height }: PictureSize, name: string): void {
  if (Number.isFinite(width) && Number.isFinite(height) && width > 0 && height > 0) return
  throw new RangeError(`${name} width and height must be positive finite numbers`)
}

/** What a format means for a picture of the given type: one that can't be written again becomes PNG. */
export function outputType(format: PictureFormat, inputType: string): string {
  if (format !== 'original') return `image/${format}`
  const type = inputType.toLowerCase().replace('image/jpg', 'image/jpeg')
  return /^image\/(?:png|jpeg|webp)$/.test(type) ? type : 'image/png'
}

export const hasQuality = (type: string): boolean => type === 'image/jpeg' || type === 'image/webp'

/** For types that have one; others carry none. */
export const qualityFor = (type: string, quality: number | undefined, usual: number): { readonly quality?: number } =>
  hasQuality(type) ? { quality: Math.min(1, Math.max(0.1, Number.isFinite(quality) ? quality! : usual)) } : {}

export async function loadImageBlob(source: PictureSource, signal?: AbortSignal): Promise<Blob> {
  if (source instanceof Blob) return source
  if (typeof fetch !== 'function') throw new Error('Image optimization requires Fetch.')
  const response = await fetch(source, { signal })
  if (!response.ok && !/^(?:data|blob):/i.test(source)) {
    throw pictureFailure('unreachable', `Could not load the selected image (${response.status}).`)
  }
  const blob = await response.blob()
  if (!blob.size) throw pictureFailure('empty', 'The selected image is empty.')
  return blob
}

export async function decodeImageForCanvas(blob: Blob, signal?: AbortSignal): Promise<DecodedPicture> {
  checkAborted(signal)
  // A drawing has no pixels yet, and only an image element makes some.
  if (typeof createImageBitmap === 'function' && !blob.type.startsWith('image/svg')) {
    const bitmap = await pictureBitmap(blob)
    const { width, height } = bitmap
    const close = () => bitmap.close()
    if (signal?.aborted) close()
    checkAborted(signal)
    return { source: bitmap, width, height, close }
  }
  if (typeof document === 'undefined' || typeof Image !== 'function') {
    throw new Error('Image optimization requires browser image decoding.')
  }
  const address = URL.createObjectURL(blob)
  const close = () => URL.revokeObjectURL(address)
  const image = new Image()
  try {
    await new Promise((resolve, reject) => {
      image.onload = resolve
      image.onerror = () => reject(pictureFailure('undecodable', 'The selected image could not be decoded.'))
      image.src = address
    })
    checkAborted(signal)
  } catch (error) {
    close()
    throw error
  }
  return { source: image, width: image.naturalWidth, height: image.naturalHeight, close }
}

export function createCanvas({ width, height }: PictureSize): HTMLCanvasElement {
  const canvas = document.createElement('canvas')
  canvas.width = width
  canvas.height = height
  return canvas
}

/** JPEG has no transparency: what shines through is this colour. */
export function fillBackground(context: CanvasRenderingContext2D, type: string, background: string | undefined): void {
  if (type !== 'image/jpeg') return
  context.fillStyle = background?.trim() || '#FFFFFF'
  context.fillRect(0, 0, context.canvas.width, context.canvas.height)
}

/** Fails when the web view can't write the type; it would quietly give a PNG. */
export async function encodeCanvas(canvas: HTMLCanvasElement, type: string, quality?: number): Promise<Blob> {
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, type, quality))
  if (blob?.type !== type) throw pictureFailure('unwritable', `This browser cannot encode ${type}.`)
  return blob
}

const ENDINGS: Readonly<Record<string, string>> = { 'image/jpeg': 'jpg', 'image/svg+xml': 'svg' }

/** "Boat.heic" as a JPEG becomes "Boat.jpg", with a suffix "Boat-cropped.jpg". */
export function pictureFile(blob: Blob, sourceName: string | undefined, suffix = ''): File {
  const base = sourceName?.trim().replace(/\.[a-z\d]{2,5}$/i, '') || 'Picture'
  const ending = ENDINGS[blob.type] ?? blob.type.replace(/^image\//, '')
  return new File([blob], `${base}${suffix && `-${suffix}`}.${ending}`, { type: blob.type })
}
