import { workOffPage } from '@/core/kernels'

workOffPage(async (photo: Uint8Array) => {
  // A file of its own, which can be replaced.
  const { decodeHeicPixels } = await import('./heic-library')
  return decodeHeicPixels(photo)
})
