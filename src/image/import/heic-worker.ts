import { workOffPage } from '@/core/kernels'
import type { HeicPhoto } from './heic-library'

workOffPage(async (photo: HeicPhoto) => {
  // A file of its own, which can be replaced.
  const { decodeHeicPixels } = await import('./heic-library')
  return decodeHeicPixels(photo)
})
