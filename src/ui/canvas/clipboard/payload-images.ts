import type { OfficeImagesPayload } from '@/graphics/payloads'
import { isMetafileType } from './clipboard-content'

/** The pictures of a payload as files, in its order; what can't be read is left out. */
export async function collectOfficeImages({ images }: OfficeImagesPayload): Promise<Blob[]> {
  const files: Blob[] = []
  for (const { src, mimeType } of images) {
    try {
      const response = await fetch(src)
      if (!response.ok && !/^(?:data|blob):/i.test(src)) continue
      const file = await response.blob()
      if (/^image\//i.test(file.type)) files.push(file)
      else if (mimeType && /^image\//i.test(mimeType)) files.push(new Blob([file], { type: mimeType }))
    } catch {
      // An address that has expired: its picture is missing, the others are not.
    }
  }
  return files
}

/** Turns an EMF or WMF file into a PNG; nothing when it is neither. Throws when it is damaged. */
type MetafileRasterizer = (
  file: Blob,
  options: { readonly maxOutputDimension: number },
) => Promise<{ readonly blob: Blob } | null | undefined>

const loadRasterizer = async (): Promise<MetafileRasterizer> =>
  (await import('@/graphics/metafile/view')).renderMetafileBlobToPng

/**
 * Puts PNG files in the place of metafiles. Takes the first 100 pictures; what can't be drawn is left out. What draws
 * them is loaded with the first one.
 */
export async function convertMetafileImages(images: readonly Blob[], load = loadRasterizer): Promise<Blob[]> {
  const converted: Blob[] = []
  let rasterize: Promise<MetafileRasterizer> | undefined
  for (const image of images.slice(0, 100)) {
    if (!isMetafileType(image.type)) {
      // Transfers bring whole documents, too.
      if (/^(?:image\/|$)/i.test(image.type)) converted.push(image)
      continue
    }
    try {
      rasterize ??= load()
      const png = (await (await rasterize)(image, { maxOutputDimension: 4096 }))?.blob
      if (png?.size) converted.push(png)
    } catch {
      // A damaged metafile, left out like any picture that can't be read.
    }
  }
  return converted
}
