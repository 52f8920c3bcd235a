/*
 * Mounts the picture viewer in a browser and checks the types of the files that it exports.
 */
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import ImageViewer from './ImageViewer.vue'

test('whoever only looks at a picture can print it and take it in other formats', async () => {
  const canvas = new OffscreenCanvas(40, 20)
  canvas.getContext('2d')
  const source = await canvas.convertToBlob({ type: 'image/jpeg' })
  const viewer = mount(ImageViewer, { attachTo: document.body, props: { source, fileName: 'quay.jpg' } })
  const { vm } = viewer as unknown as { vm: { ready(): boolean; exportFile(format?: string): Promise<Blob> } }
  // The picture loads after mounting, so exports wait until the viewer reports that it is ready.
  await vi.waitFor(() => expect(vm.ready()).toBe(true))
  const types = await Promise.all(['pdf', 'png', 'image'].map(async (format) => (await vm.exportFile(format)).type))
  // 'image' gives back the source's own type, here JPEG.
  expect(types).toEqual(['application/pdf', 'image/png', 'image/jpeg'])
  viewer.unmount()
})
