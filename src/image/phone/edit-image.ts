import { keepPhotoNotes } from '@/graphics/pictures'
import { pictureBitmap } from '@/graphics/pictures/view'
import { openImageArtifactSession } from '../artifact-plugin'
import { importedPicture } from '../import'
import { importFailure } from '../import/decode-to-png'
import { fileExtension, isAnimation, type ImageCrop, type ImageWriteCommand } from '../model'
import { encodeCanvas, prepareMobileImage } from './prepare-image'

/** A part of a picture, in percent of its sides. */
export interface CropSelection {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export function cropOfSelection({ x, y, width, height }: CropSelection): ImageCrop {
  const isInside = [x, y, width, height].every(Number.isFinite) && x >= 0 && y >= 0 && width > 0 && height > 0
  const [right, bottom] = [100 - x - width, 100 - y - height]
  // Shares of a picture that reach to its edge may add up to a trifle more than all of it.
  if (!isInside || Math.min(right, bottom) < -1e-6) {
    throw importFailure('crop', '裁剪范围必须在图片内，宽高须大于零。')
  }
  return { left: x / 100, top: y / 100, right: Math.max(0, right / 100), bottom: Math.max(0, bottom / 100) }
}

/** A picture of any kind after the commands, as a PNG. */
export async function applyMobileImageCommands(
  picture: Blob,
  commands: readonly ImageWriteCommand[],
  signal?: AbortSignal,
): Promise<Blob> {
  const session = await openImageArtifactSession(
    { source: (await importedPicture(picture)) ?? picture, fileName: 'Image.png', access: 'readWrite' },
    signal ? { signal } : {},
  )
  try {
    if (!session.execute) throw new Error('Image kernel does not support editing.')
    await session.execute({ commands, baseRevision: session.getState().revision })
    return await session.export({ format: 'png', ...(signal && { signal }) })
  } finally {
    await session.close()
  }
}

export interface MobileExport {
  /** The picture as it is now; the source itself while nothing was cut away. */
  readonly picture: Blob
  readonly source: Blob
  readonly fileName: string
  /** Of JPEG and WebP, in percent. */
  readonly quality: number
  readonly page: number
}

const unwritable = ['png', 'gif', 'svg', 'tif', 'tiff', 'emf', 'wmf']

export async function exportMobileImage(
  format: string | undefined,
  { picture, source, fileName, quality, page }: MobileExport,
): Promise<Blob> {
  const extension = fileExtension(fileName)
  const isOwn = !format || format === 'image' || format === 'original'
  if (isOwn && picture === source) return picture
  // What was cut from an animation must not go over it.
  const ofAnimation = (await isAnimation(source)) && (extension === 'png' ? 'webp' : 'png')
  if (isOwn && !ofAnimation && unwritable.includes(extension)) return picture
  const target = isOwn ? ofAnimation || extension : format
  const type = /^jpe?g$/.test(target) ? 'image/jpeg' : target === 'webp' ? 'image/webp' : 'image/png'
  const name = picture === source ? fileName : 'Image.png'
  const { blob } = await prepareMobileImage(picture, name, page)
  const bitmap = await pictureBitmap(blob)
  // Without a limit of its own: what could be cut out must also reach a file.
  const canvas = Object.assign(document.createElement('canvas'), { width: bitmap.width, height: bitmap.height })
  const context = canvas.getContext('2d')!
  if (type === 'image/jpeg') {
    context.fillStyle = '#fff'
    context.fillRect(0, 0, canvas.width, canvas.height)
  }
  context.drawImage(bitmap, 0, 0)
  bitmap.close()
  return keepPhotoNotes(picture, await encodeCanvas(canvas, type, quality / 100))
}
