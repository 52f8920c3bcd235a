/*
 * Checks that a photo requested while another caller is already loading it still reports to the
 * second caller.
 */
import { expect, test, vi } from 'vitest'
import { createNotebook, type ImageElement } from '../model'
import { PagePhotos } from './photos'

test('who asks for a photo that loads for somebody else hears of it, too', async () => {
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = 4
  const src = canvas.toDataURL()
  const photo: ImageElement = { id: 'p', kind: 'image', src, x: 0, y: 0, width: 4, height: 4, opacity: 1 }
  const [page] = createNotebook('Trip').pages
  const photos = new PagePhotos()
  // Not awaited yet, so the request below meets a load under way.
  const preview = photos.loadAll({ ...page!, background: photo })
  const ready = vi.fn()
  expect(photos.get(src, ready)).toBeUndefined()
  await preview
  // The callback may run slightly after the preview's promise settles.
  await expect.poll(() => ready.mock.calls.length).toBe(1)
  expect(photos.get(src)).toBeInstanceOf(HTMLImageElement)
})
