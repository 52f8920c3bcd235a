import { decodeImageNatively } from '@/core/host'
import { runOffPage } from '@/core/kernels'
import { keepPhotoNotes } from '@/graphics/pictures'
import { decodeToPng, importFailure, tellIfSmaller, type TellLoss } from './decode-to-png'
import type { DecodedHeic, DecodedType, HeicPhoto } from './heic-library'

const startDecoder = () =>
  new Worker(new URL('./heic-worker.ts', import.meta.url), { type: 'module', name: 'heic-photo' })

async function decodeOnPage(photo: HeicPhoto): Promise<DecodedHeic> {
  const { decodeHeicPixels } = await import('./heic-library')
  return decodeHeicPixels(photo)
}

/** Photographs of phones, with what their cameras noted. */
export const decodeHeic = async (photo: Blob, onLoss?: TellLoss): Promise<Blob> =>
  keepPhotoNotes(photo, await decodePixels(photo, 'image/png', onLoss))

/** The same without the notes, sooner there: as a JPEG where a decoder had to be fetched. */
export const decodeHeicSoon = (photo: Blob): Promise<Blob> => decodePixels(photo, 'image/jpeg')

/** The web view decodes them, else the phone, else a decoder that is fetched for it. */
async function decodePixels(photo: Blob, type: DecodedType, onLoss?: TellLoss): Promise<Blob> {
  try {
    return await decodeToPng(photo, 'image/heic', { onLoss })
  } catch {
    const jpeg = await decodeImageNatively(photo)
    // Some phones give something that is no picture.
    const decoded = jpeg && (await decodeToPng(jpeg, 'image/jpeg', { onLoss }).catch(() => undefined))
    if (decoded) return decoded
  }
  try {
    const file = { bytes: new Uint8Array(await photo.arrayBuffer()), type }
    const { picture, size, whole } =
      typeof OffscreenCanvas === 'function'
        ? await runOffPage(startDecoder, decodeOnPage, file)
        : await decodeOnPage(file)
    tellIfSmaller(whole, size, onLoss)
    return picture
  } catch (cause) {
    if ((cause as { readonly code?: string }).code === 'damaged') throw cause
    throw Object.assign(importFailure('heic', '这台设备无法解码 HEIC 照片。'), { cause })
  }
}
