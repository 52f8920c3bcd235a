import { decodeImageNatively } from '@/core/host'
import { decodeToPng, importFailure } from './decode-to-png'

/** Photographs of phones: the web view decodes them, else the phone, else a decoder that is fetched for it. */
export async function decodeHeic(photo: Blob): Promise<Blob> {
  try {
    return await decodeToPng(photo, 'image/heic')
  } catch {
    const jpeg = await decodeImageNatively(photo)
    if (jpeg) return decodeToPng(jpeg, 'image/jpeg')
  }
  try {
    const { decodeHeicPixels } = await import('./heic-library')
    return await decodeToPng(await decodeHeicPixels(new Uint8Array(await photo.arrayBuffer())), 'image/png')
  } catch (cause) {
    throw Object.assign(importFailure('heic', '这台设备无法解码 HEIC 照片。'), { cause })
  }
}
