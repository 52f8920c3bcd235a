import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import ImageEditor from './ImageEditor.vue'

test('a new picture is called as the file that it begins with', async () => {
  const canvas = new OffscreenCanvas(40, 20)
  canvas.getContext('2d')!.fillRect(0, 0, 10, 10)
  const wrapper = mount(ImageEditor, { props: { fileName: 'Image.png' }, attachTo: document.body })
  const file = new File([await canvas.convertToBlob()], 'lighthouse.png', { type: 'image/png' })
  const input = document.querySelector<HTMLInputElement>('.vornix-image-empty input')!
  await userEvent.upload(page.elementLocator(input), file)
  await vi.waitFor(() => expect(wrapper.emitted('named')).toEqual([['lighthouse.png']]))
  wrapper.unmount()
})
