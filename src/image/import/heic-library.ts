import createLibrary from 'libheif-js/libheif-wasm/libheif-bundle.mjs'
import { importFailure, maxImportPixels, importedSize } from './decode-to-png'
import { heicColourSpace } from './heic-colours'

interface HeifImage {
  get_width(): number
  get_height(): number
  display(target: ImageData, done: (target: ImageData | null) => void): void
  free(): void
}

interface HeifLibrary {
  readonly HeifDecoder: new () => { decode(bytes: Uint8Array): readonly HeifImage[] }
}

let library: HeifLibrary | undefined

/** The first picture of a HEIC file as a PNG. */
export async function decodeHeicPixels(bytes: Uint8Array): Promise<Blob> {
  library ??= (await createLibrary()) as HeifLibrary
  const images = new library.HeifDecoder().decode(bytes)
  const [image] = images
  if (!image) throw importFailure('damaged', 'The HEIC file holds no picture.')
  try {
    const size = { width: image.get_width(), height: image.get_height() }
    if (size.width * size.height > 8 * maxImportPixels) {
      throw importFailure('tooLarge', 'The HEIC picture is too large.')
    }
    const pixels = await new Promise<ImageData>((resolve, reject) => {
      image.display(new ImageData(size.width, size.height, { colorSpace: heicColourSpace(bytes) }), (shown) => {
        if (shown) resolve(shown)
        else reject(importFailure('damaged', 'The HEIC picture could not be decoded.'))
      })
    })
    const target = importedSize(size)
    const bitmap = await createImageBitmap(pixels, {
      resizeWidth: target.width,
      resizeHeight: target.height,
      resizeQuality: 'high',
    })
    return await writePng(bitmap)
  } finally {
    for (const each of images) each.free()
  }
}

async function writePng(bitmap: ImageBitmap): Promise<Blob> {
  const { width, height } = bitmap
  if (typeof document === 'undefined') {
    const canvas = new OffscreenCanvas(width, height)
    canvas.getContext('2d')!.drawImage(bitmap, 0, 0)
    return canvas.convertToBlob({ type: 'image/png' })
  }
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  canvas.getContext('2d')!.drawImage(bitmap, 0, 0)
  return new Promise((resolve, reject) => {
    canvas.toBlob((png) => (png ? resolve(png) : reject(new Error('The picture could not be written.'))), 'image/png')
  })
}
