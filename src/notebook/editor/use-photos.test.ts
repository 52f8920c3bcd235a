/*
 * Checks that adjusting a photo ends when the page loses its background, and not when the page is
 * merely replaced by another record. The effect scope owns the watcher and stops it at the end.
 */
import { expect, test } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import { createNotebook, type NotebookPage } from '../model'
import type { OpenNotebook } from './use-notebook'
import { usePhotos } from './use-photos'

test('nothing is left to adjust once the photo behind the page is undone', async () => {
  const [empty] = createNotebook('Beams').pages as [NotebookPage]
  const background = { id: 'a', kind: 'image', src: '', x: 0, y: 0, width: 9, height: 9, opacity: 1 } as const
  const page = shallowRef<NotebookPage>({ ...empty, background })
  const scope = effectScope()
  const photos = scope.run(() => usePhotos({ page } as OpenNotebook, {} as Parameters<typeof usePhotos>[1]))!
  photos.isAdjusting.value = true
  // A new record with the same background leaves the watched boolean true, so the watcher stays
  // quiet.
  page.value = { ...page.value }
  await nextTick()
  expect(photos.isAdjusting.value).toBe(true)
  page.value = empty
  await nextTick()
  expect(photos.isAdjusting.value).toBe(false)
  scope.stop()
})
